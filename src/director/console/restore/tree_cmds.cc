// The command language in which an operator picks the files of a restore, and the selection of a program that names
// them all at once.
#include <libintl.h>
#include <strings.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>

#include "applog/clog.h"
#include "director/console/console.h"
#include "director/console/restore/tree.h"
#include "director/job/restore_check.h"
#include "lib/job/idcache.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/match.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"

namespace {

// --- Nodes ----------------------------------------------------------------------------------------------------------

constexpr int PATH_SIZE = 10240;

struct Path {
    char text[PATH_SIZE];
    explicit Path(const TREE_NODE* node) { tree_getpath(node, text, sizeof(text)); }
};

const char* marker(const TREE_NODE* node) {
    return node->extract ? "*" : node->extract_dir ? "+" : "";
}

const char* slash(const TREE_NODE* node) {
    return node->child.empty() ? "" : "/";
}

// A file may be called "a[1]": its own name means the file itself.
bool matches(const char* pattern, const TREE_NODE* node) {
    return strcmp(pattern, node->fname) == 0 || fnmatch(pattern, node->fname, 0) == 0;
}

template<class Action>
void for_children(TREE_NODE* folder, const char* pattern, Action action) { // a null pattern: all of them
    for (void* item = folder->child.first(); item; item = folder->child.next(item)) {
        auto* child = static_cast<TREE_NODE*>(item);
        if (!pattern || matches(pattern, child)) action(child);
    }
}

template<class Action>
void for_entries(TREE_ROOT* root, Action action) {
    for (TREE_NODE* node = root->first; node; node = node->next) {
        if (is_entry(node)) action(node);
    }
}

const char* first_pattern(UAContext* ua) {
    return ua->argc > 1 ? ua->argk[1] : nullptr;
}

// One of many lines.
template<class... A>
void send_line(UAContext* ua, checked_format<A...> format, A... args) {
    POOL_MEM line(PM_MESSAGE);
    Mmsg(line, format, args...);
    prtit(ua, line.c_str());
}

// --- Marking --------------------------------------------------------------------------------------------------------

int markcmd_with(UAContext* ua, TREE_CTX* tree, bool extract) {
    const char* done = extract ? "marked" : "unmarked";
    int count = 0;
    for (int i = 1; i < ua->argc; i++) {
        strip_trailing_slashes(ua->argk[i]);
        for_children(tree->node, ua->argk[i], [&](TREE_NODE* node) { count += set_extract(tree, node, extract); });
    }
    if (count == 0) {
        ua->send_msg("No files %s.\n", done);
    } else if (count == 1) {
        ua->send_msg("1 file %s.\n", done);
    } else {
        ua->send_msg("%s files %s.\n", commas(static_cast<uint64>(count)).text, done);
    }
    return 1;
}

int markcmd(UAContext* ua, TREE_CTX* tree) {
    return markcmd_with(ua, tree, true);
}

int unmarkcmd(UAContext* ua, TREE_CTX* tree) {
    return markcmd_with(ua, tree, false);
}

// Sets the mark of folders alone.
int mark_folders(UAContext* ua, TREE_CTX* tree, bool extract_dir) {
    int count = 0;
    for (int i = 1; i < ua->argc; i++) {
        strip_trailing_slashes(ua->argk[i]);
        for_children(tree->node, ua->argk[i], [&](TREE_NODE* node) {
            if (node->type != TREE_TYPE_DIR && node->type != TREE_TYPE_TOPDIR) return;
            node->extract_dir = extract_dir;
            count++;
        });
    }
    return count;
}

int markdircmd(UAContext* ua, TREE_CTX* tree) {
    if (ua->argc < 2 || tree->node->child.empty()) {
        ua->send_msg("No files marked.\n");
        return 1;
    }
    int count = mark_folders(ua, tree, true);
    if (count == 0) {
        ua->send_msg("No directories marked.\n");
    } else if (count == 1) {
        ua->send_msg("1 directory marked.\n");
    } else {
        ua->send_msg("%s directories marked.\n", commas(static_cast<uint64>(count)).text);
    }
    return 1;
}

int unmarkdircmd(UAContext* ua, TREE_CTX* tree) {
    int count = mark_folders(ua, tree, false);
    if (count == 0) {
        ua->send_msg("No directories unmarked.\n");
    } else if (count == 1) {
        ua->send_msg("1 directory unmarked.\n");
    } else {
        ua->send_msg("%d directories unmarked.\n", count);
    }
    return 1;
}

// --- Moving about ---------------------------------------------------------------------------------------------------

int dot_pwdcmd(UAContext* ua, TREE_CTX* tree) {
    ua->send_msg("%s", Path(tree->node).text);
    return 1;
}

int pwdcmd(UAContext* ua, TREE_CTX* tree) {
    if (ua->api) return dot_pwdcmd(ua, tree);
    ua->send_msg("cwd is: %s\n", Path(tree->node).text);
    return 1;
}

int cdcmd(UAContext* ua, TREE_CTX* tree) {
    if (ua->argc != 2) {
        ua->error_msg("Too few or too many arguments. Try using double quotes.\n");
        return 1;
    }
    const char* path = ua->argk[1];
    TREE_NODE* node = tree_cwd(path, tree->root, tree->node);
    if (!node && path[0] && path[1] == ':') { // a drive
        node = tree_cwd(("/" + std::string(path)).c_str(), tree->root, tree->node);
    }
    if (node) {
        tree->node = node;
    } else {
        ua->warning_msg("Invalid path given.\n");
    }
    return pwdcmd(ua, tree);
}

// --- Listing --------------------------------------------------------------------------------------------------------

int lscmd(UAContext* ua, TREE_CTX* tree) {
    for_children(tree->node, first_pattern(ua),
                 [ua](const TREE_NODE* node) { send_line(ua, "%s%s%s\n", marker(node), node->fname, slash(node)); });
    return 1;
}

int dot_lscmd(UAContext* ua, TREE_CTX* tree) {
    for_children(tree->node, first_pattern(ua),
                 [ua](const TREE_NODE* node) { send_line(ua, "%s%s\n", node->fname, slash(node)); });
    return 1;
}

int dot_lsdircmd(UAContext* ua, TREE_CTX* tree) {
    for_children(tree->node, first_pattern(ua), [ua](const TREE_NODE* node) {
        if (!node->child.empty()) send_line(ua, "%s/\n", node->fname);
    });
    return 1;
}

int dot_lsmarkcmd(UAContext* ua, TREE_CTX* tree) {
    for_children(tree->node, first_pattern(ua), [ua](const TREE_NODE* node) {
        if (is_marked(node)) send_line(ua, "%s%s\n", node->fname, slash(node));
    });
    return 1;
}

void list_marked(UAContext* ua, TREE_NODE* folder, const char* pattern, int level) {
    constexpr int MOST_BLANKS = 200;
    for_children(folder, pattern, [=](TREE_NODE* node) {
        if (!is_marked(node)) return;
        send_line(ua, "%*s%s%s%s\n", std::min(level * 2, MOST_BLANKS), "", marker(node), node->fname, slash(node));
        list_marked(ua, node, pattern, level + 1);
    });
}

int lsmarkcmd(UAContext* ua, TREE_CTX* tree) {
    list_marked(ua, tree->node, first_pattern(ua), 0);
    return 1;
}

int findcmd(UAContext* ua, TREE_CTX* tree) {
    if (ua->argc == 1) ua->send_msg("No file specification given.\n");
    for (int i = 1; i < ua->argc; i++) {
        for (const TREE_NODE* node = tree->root->first; node; node = node->next) {
            if (node->type != 0 && matches(ua->argk[i], node)) send_line(ua, "%s%s\n", marker(node), Path(node).text);
        }
    }
    return 1;
}

int list_long(UAContext* ua, TREE_CTX* tree, bool for_program) {
    if (tree->node->child.empty()) {
        ua->send_msg("Node %s has no children.\n", tree->node->fname);
        return 1;
    }
    std::unique_ptr<guid_list, decltype(&free_guid_list)> names(new_guid_list(), free_guid_list);
    for_children(tree->node, first_pattern(ua), [&](const TREE_NODE* node) {
        Path path(node);
        char mode[11], time[20], size[EDIT_BUFFER_SIZE], user[MAX_NAME_LENGTH], group[MAX_NAME_LENGTH];
        const tree_kind& kind = tree_kind_of(tree->root, node);
        encode_mode(kind.mode, mode);
        encode_time(node->time, time);
        edit_int64(node->size, size);
        names->uid_to_name(kind.user, user, sizeof(user));
        names->gid_to_name(kind.group, group, sizeof(group));
        int links = static_cast<int>(kind.links);
        const char* mark = is_marked(node) ? marker(node) : " ";
        if (for_program) {
            send_line(ua, "%s,%d,%s,%s,%s,%s,%s,%s\n", mode, links, user, group, size, time, mark, path.text);
        } else {
            send_line(ua, "%s  %2d %-8.8s %-8.8s%12.12s  %s %s%s\n", mode, links, user, group, size, time, mark,
                      path.text);
        }
    });
    return 1;
}

int dircmd(UAContext* ua, TREE_CTX* tree) {
    return list_long(ua, tree, false);
}

int dot_dircmd(UAContext* ua, TREE_CTX* tree) {
    return list_long(ua, tree, true);
}

// --- Counting -------------------------------------------------------------------------------------------------------

int countcmd(UAContext* ua, TREE_CTX* tree) {
    uint64 total = 0, marked = 0;
    for_entries(tree->root, [&](const TREE_NODE* node) {
        total++;
        marked += is_marked(node);
    });
    ua->send_msg("%s total files/dirs. %s marked to be restored.\n", commas(total).text, commas(marked).text);
    return 1;
}

int estimatecmd(UAContext* ua, TREE_CTX* tree) {
    int total = 0, marked = 0;
    for_entries(tree->root, [&](const TREE_NODE* node) {
        total++;
        marked += is_marked(node);
    });
    ua->send_msg("%d total files; %d marked to be restored; %s bytes.\n", total, marked,
                 commas(marked_bytes(tree)).text);
    return 1;
}

// --- The table ------------------------------------------------------------------------------------------------------

int donecmd(UAContext*, TREE_CTX*) {
    return 0;
}

int quitcmd(UAContext* ua, TREE_CTX*) {
    ua->quit = true;
    return 0;
}

int helpcmd(UAContext* ua, TREE_CTX* tree);
int dot_helpcmd(UAContext* ua, TREE_CTX* tree);

struct TreeCommand {
    const char* keyword;
    int (*handler)(UAContext* ua, TREE_CTX* tree); // 0 ends the selection
    const char* help;
};

// The order decides what an abbreviation means: the first keyword that begins with it.
constexpr TreeCommand commands[] = {
    {"add", markcmd, "add dir/file to be restored recursively, wildcards allowed"},
    {"cd", cdcmd, "change current directory"},
    {"count", countcmd, "count marked files in and below the cd"},
    {"delete", unmarkcmd, "delete dir/file to be restored recursively in dir"},
    {"dir", dircmd, "long list current directory, wildcards allowed"},
    {".dir", dot_dircmd, "long list current directory, wildcards allowed"},
    {"done", donecmd, "leave file selection mode"},
    {"estimate", estimatecmd, "estimate restore size"},
    {"exit", donecmd, "same as done command"},
    {"find", findcmd, "find files, wildcards allowed"},
    {"help", helpcmd, "print help"},
    {"ls", lscmd, "list current directory, wildcards allowed"},
    {".ls", dot_lscmd, "list current directory, wildcards allowed"},
    {".lsdir", dot_lsdircmd, "list subdir in current directory, wildcards allowed"},
    {"lsmark", lsmarkcmd, "list the marked files in and below the cd"},
    {".lsmark", dot_lsmarkcmd, "list the marked files in"},
    {"mark", markcmd, "mark dir/file to be restored recursively, wildcards allowed"},
    {"markdir", markdircmd, "mark directory name to be restored (no files)"},
    {"pwd", pwdcmd, "print current working directory"},
    {".pwd", dot_pwdcmd, "print current working directory"},
    {"unmark", unmarkcmd, "unmark dir/file to be restored recursively in dir"},
    {"unmarkdir", unmarkdircmd, "unmark directory name only no recursion"},
    {"quit", quitcmd, "quit and do not do restore"},
    {".help", dot_helpcmd, "print help"},
    {"?", helpcmd, "print help"},
};

int helpcmd(UAContext* ua, TREE_CTX*) {
    ua->send_msg("  Command    Description\n  =======    ===========\n");
    for (const TreeCommand& command : commands) {
        if (*command.keyword != '.') ua->send_msg("  %-10s %s\n", command.keyword, gettext(command.help));
    }
    ua->send_msg("\n");
    return 1;
}

int dot_helpcmd(UAContext* ua, TREE_CTX*) {
    for (const TreeCommand& command : commands) {
        if (*command.keyword != '.') ua->send_msg("%s\n", command.keyword);
    }
    return 1;
}

// --- The dialogue ---------------------------------------------------------------------------------------------------

// Runs the line in ua->cmd. False: the selection is over.
bool run_tree_command(UAContext* ua, TREE_CTX* tree) {
    const char* typed = ua->argc > 0 ? ua->argk[0] : "";
    size_t length = strlen(typed);
    if (length > 0) {
        for (const TreeCommand& command : commands) {
            if (strncasecmp(typed, command.keyword, length) != 0) continue;
            bool go_on = command.handler(ua, tree) != 0;
            ua->signal_kind(BNET_COMMAND_DONE);
            return go_on;
        }
        if (*typed == '.') return true;
    }
    ua->warning_msg("Invalid command \"%s\". Enter \"done\" to exit.\n", ua->cmd);
    ua->signal_kind(BNET_COMMAND_FAILED);
    return true;
}

// A session of its own on the owner's connection: the arguments of the restore command stay as they are.
class TreeSession {
public:
    explicit TreeSession(const UAContext* owner) : ua_(new_ua_context(owner->jcr)) {
        ua_->sock = owner->sock;
        ua_->api = owner->api;
        ua_->batch = owner->batch;
        ua_->console_res = owner->console_res;
    }
    ~TreeSession() {
        ua_->sock = nullptr;
        free_ua_context(ua_);
    }
    TreeSession(const TreeSession&) = delete;
    TreeSession& operator=(const TreeSession&) = delete;
    UAContext* get() const { return ua_; }

private:
    UAContext* ua_;
};

bool select_files(UAContext* ua, TREE_CTX* tree) {
    ua->signal_kind(BNET_TREE_BEGIN);
    tree->node = tree->root;
    ua->send_msg("cwd is: %s\n", Path(tree->node).text);
    bool go_on = true;
    while (go_on && get_cmd(ua, "$ ", true)) {
        ua->signal_kind(BNET_COMMAND_START);
        parse_ua_args(ua, false);
        go_on = run_tree_command(ua, tree);
    }
    ua->signal_kind(BNET_TREE_END);
    return !ua->quit;
}

} // namespace

bool user_select_files_from_tree(TREE_CTX* tree) {
    TreeSession session(tree->ua);
    session.get()->send_msg(
        "\nYou are now entering file selection mode where you add (mark) and\nremove (unmark) files to be restored. No "
        "files are initially added, unless\nyou used the \"all\" keyword on the command line.\nEnter \"done\" to leave "
        "this mode.\n\n");
    return select_files(session.get(), tree);
}

bool px_user_select_files_from_tree(TREE_CTX* tree) {
    TreeSession session(tree->ua);
    return select_files(session.get(), tree);
}

// --- The selection of a program -------------------------------------------------------------------------------------

// Marks one path: the entry of exactly that name, else those that it matches as a pattern. False: there is none.
static bool mark_path(TREE_CTX* tree, const std::string& path) {
    size_t name = path.rfind('/') + 1;
    TREE_NODE* folder = tree_cwd(path.substr(0, name).c_str(), tree->root, tree->root);
    if (!folder) return false;
    if (name == path.size()) {
        if (is_object(tree->root, folder)) {
            for_children(folder, nullptr, [&](TREE_NODE* node) { set_extract(tree, node, true); });
        } else {
            set_extract(tree, folder, true);
        }
        return true;
    }
    if (TREE_NODE* node = tree_child(folder, path.c_str() + name)) {
        if (is_object(tree->root, node)) {
            node->extract = true;
        } else {
            set_extract(tree, node, true);
        }
        return true;
    }
    int count = 0;
    for_children(folder, path.c_str() + name, [&](TREE_NODE* node) { count += set_extract(tree, node, true); });
    return count > 0;
}

// Whether there is an entry of exactly this full path.
static bool has_path(const TREE_CTX* tree, std::string_view path) {
    const TREE_NODE* node = tree->root;
    while (node && path.size() > 1) {
        path.remove_prefix(1);
        const size_t slash = std::min(path.find('/'), path.size());
        node = tree_child(node, path.substr(0, slash));
        path.remove_prefix(slash);
    }
    return node != nullptr;
}

// The next name of the list. A folder's name may end with ';' as well: when nothing has the full path that seems to
// follow, but this one with it has, it is one.
static std::string next_path(const TREE_CTX* tree, std::string_view& list) {
    std::string path(next_listed_name(list));
    while (list.starts_with('/')) {
        std::string_view rest = list;
        const std::string_view next = next_listed_name(rest);
        const std::string longer = path + ";" + std::string(next);
        if (has_path(tree, next) || !has_path(tree, longer)) break;
        path = longer;
        list = rest;
    }
    return path;
}

bool user_select_files_from_tree2(TREE_CTX* tree, const char* paths) {
    std::string text = paths;
    if (text.ends_with('\n')) text.pop_back();
    if (text.empty()) return false;
    LOGMSG(AL_DEBUG, "user_select_files_from_tree2 include:%s ...  ", text.c_str());
    tree->node = tree->root;
    std::string_view list(text.data(), text.rfind(';') + 1); // without an end it is no path; npos + 1 is 0
    while (!list.empty()) {
        const std::string path = next_path(tree, list);
        if (path.empty()) continue; // the root is "/"
        if (mark_path(tree, path)) continue;
        LOGMSG(AL_WARNING, "Not in the backup, so not restored: %s", path.c_str());
        restore_check(tree->ua->jcr).lost.add(path);
    }
    return true;
}
