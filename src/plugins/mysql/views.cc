// Makes the views of restored databases, each of which a server takes only when it can open those that it reads.
#include "plugins/mysql/views.h"

#include <algorithm>
#include <cstring>

#include "plugins/mysql/loader.h"

namespace {

using Order = std::vector<const View*>;

// Puts a view behind those that it reads.
void put(const View& view, const std::map<FullName, const View*>& all, std::set<const View*>& seen, Order& order) {
    if (!seen.insert(&view).second) return;
    Words words(view.statements);
    std::string database;
    for (Words::Word word = words.next(); !word.is_end(); word = words.next()) {
        if (word.is(".")) continue;
        for (const std::string& each : {view.name.first, database}) {
            if (auto found = all.find({each, word.text}); found != all.end()) put(*found->second, all, seen, order);
        }
        database = word.text; // if it is one
    }
    order.push_back(&view);
}

Order sort(const std::vector<View>& views) {
    std::map<FullName, const View*> all;
    for (const View& view : views) all[view.name] = &view;
    std::set<const View*> seen;
    Order order;
    for (const View& view : views) put(view, all, seen, order);
    return order;
}

// With the rights of who asks, in the place of the owner's.
std::string without_owner(std::string statements) {
    static constexpr char OWNERS[] = " SQL SECURITY DEFINER */", ASKERS[] = " SQL SECURITY INVOKER */";
    if (size_t at = statements.find(OWNERS); at != statements.npos) statements.replace(at, strlen(OWNERS), ASKERS);
    return statements;
}

// Returns what is missing then.
std::string run(mysql_fd_context_t* context, const Conf_Item& instance, const std::string& statements) {
    Loader loader(context, instance);
    if (!loader.start() || !loader.write(statements) || !loader.finish()) return loader.error();
    const Refusals refusals = loader.take_refusals();
    return refusals.empty() ? "" : "the server refuses " + refusals.text();
}

} // namespace

// A view that checks rows needs those that it reads as they are in the end. Any other one only needs their columns, which the
// dump has made already, but can't be made above one whose owner isn't on this server. So they are made from below with the
// rights of who asks, where that matters, and then from above as they were.
void load_views(mysql_fd_context_t* context, JobMessageType type) {
    for (auto& [name, rest] : context->rest) {
        const std::vector<View> views = std::move(rest.views);
        rest.views.clear();
        if (views.empty() || context->is_cancelled()) continue;
        Order order = sort(views);
        std::string first, last;
        for (const View* view : order) first += without_owner(view->statements);
        std::reverse(order.begin(), order.end());
        for (const View* view : order) last += view->statements;
        if (last.find(" CHECK OPTION */") != last.npos) run(context, rest.instance, first);
        if (std::string errors = run(context, rest.instance, last); !errors.empty())
            JOB_MESSAGE(context->context, type, "Mysql_Log: Not all views of %s are restored: %s\n", name.c_str(),
                        errors.c_str());
    }
}
