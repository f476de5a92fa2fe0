// Commands that run SQL for an operator: "query" offers the administrator's ready-made questions from the query file,
// "sqlquery" takes statements as they are typed. Both work on a connection of their own; ready-made questions see what the
// console may see, and typed ones everything.
//
// The query file, line by line:
//
//    :List the jobs of a client          title in the menu; begins a query
//    # remark
//    *Client name?                       a question; its answer stands for %1, the next one's for %2, ... up to %9
//    SELECT * FROM Job JOIN Client       SQL, on as many lines as needed
//      USING (ClientId) WHERE Client.Name='%1';
//    !SELECT ...;                        with '!' one line for each column; %% is one '%'
#include "director/console/commands.h"
#include "director/console/reports/catalog_view.h"
#include "director/director.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"

#include <cstdio>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

namespace {

constexpr size_t MOST_PROMPTS = 9;

struct Query {
    std::string title;
    std::vector<std::string> prompts;
    std::vector<std::string> statements;
    bool too_many_prompts = false;
    bool unfinished = false; // the last statement has no ';'
};

void add_line(Query* query, const char* line) {
    if (*line == '#') return;
    if (*line == '*') {
        if (query->prompts.size() < MOST_PROMPTS) {
            query->prompts.push_back(std::string(line + 1) + " ");
        } else {
            query->too_many_prompts = true;
        }
        return;
    }
    if (!query->unfinished) {
        if (!*line) return;
        query->statements.emplace_back();
    } else {
        query->statements.back() += ' ';
    }
    std::string& statement = query->statements.back();
    statement += line;
    query->unfinished = statement.back() != ';';
    if (!query->unfinished) statement.pop_back();
}

// False: the file can't be opened.
bool read_queries(const char* file, std::vector<Query>* queries) {
    std::unique_ptr<FILE, int (*)(FILE*)> stream(fopen(file, "re"), fclose);
    if (!stream) return false;
    char line[1000];
    while (bfgets(line, sizeof(line), stream.get())) {
        strip_trailing_junk(line);
        if (*line == ':') {
            queries->emplace_back();
            queries->back().title = line + 1;
        } else if (!queries->empty()) {
            add_line(&queries->back(), line);
        }
    }
    return true;
}

const Query* choose_query(UAContext* ua, const std::vector<Query>& queries) {
    char title[1000];
    start_prompt(ua, "Available queries:\n");
    for (const Query& query : queries) add_prompt(ua, query.title.c_str());
    if (do_prompt(ua, "", "Choose a query", title, sizeof(title)) < 0) return nullptr;
    for (const Query& query : queries) {
        if (query.title == title) return &query;
    }
    ua->error_msg("Could not find query.\n");
    return nullptr;
}

// Follows a statement's text to know in which quotes it stands.
class QuoteState {
public:
    void follow(char c) {
        if (escaped_) {
            escaped_ = false;
        } else if (quote_) {
            escaped_ = c == '\\' && quote_ != '`';
            if (c == quote_) quote_ = 0;
        } else if (strchr("'\"`", c)) {
            quote_ = c;
        }
    }
    char quote() const { return quote_; } // 0: none

private:
    char quote_ = 0;
    bool escaped_ = false;
};

bool is_list_of_numbers(const std::string& answer) {
    return answer.find(',') != answer.npos && answer.find_first_not_of("0123456789, ") == answer.npos;
}

// An answer is a value, never a part of the statement: outside quotes it gets its own, unless it is made of numbers.
std::string as_value(UAContext* ua, const std::string& answer, char quote) {
    CatalogLock lock(ua->db);
    std::string escaped = EscapedText(ua->jcr, ua->db, answer.c_str()).c_str();
    if (quote == '`') std::erase(escaped, '`');
    return quote || is_a_number(answer.c_str()) || is_list_of_numbers(answer) ? escaped : "'" + escaped + "'";
}

std::string substitute_prompts(UAContext* ua, const std::string& statement, const std::vector<std::string>& prompts) {
    std::string result;
    std::string answers[MOST_PROMPTS];
    bool answered[MOST_PROMPTS] = {};
    QuoteState quotes;
    for (size_t i = 0; i < statement.size(); i++) {
        char next = statement[i] == '%' && i + 1 < statement.size() ? statement[i + 1] : 0;
        if (next < '1' || next > '9') {
            quotes.follow(statement[i]);
            result += statement[i];
            i += next == '%';
            continue;
        }
        i++;
        size_t number = static_cast<size_t>(next - '1');
        if (number >= prompts.size()) {
            ua->error_msg("Warning prompt %d missing.\n", next - '0');
            continue;
        }
        if (!answered[number]) {
            if (!get_cmd(ua, prompts[number].c_str())) continue;
            answers[number] = ua->cmd;
            answered[number] = true;
        }
        result += as_value(ua, answers[number], quotes.quote());
    }
    return result;
}

void run_query(UAContext* ua, B_DB* db, const Query& query) {
    if (query.too_many_prompts) ua->error_msg("Too many prompts in query, max is 9.\n");
    for (const std::string& text : query.statements) {
        std::string statement = query.prompts.empty() ? text : substitute_prompts(ua, text, query.prompts);
        if (statement.empty()) continue;
        if (statement[0] == '!') {
            db_list_sql_query(ua->jcr, db, statement.c_str() + 1, prtit, ua, false, LIST_VERTICAL);
        } else if (db_list_sql_query(ua->jcr, db, statement.c_str(), prtit, ua, true, LIST_HORIZONTAL)) {
            continue;
        } else if (query.unfinished && &text == &query.statements.back()) {
            ua->error_msg("%s\n", statement.c_str());
        } else {
            ua->send_msg("%s\n", statement.c_str());
        }
    }
}

} // namespace

int querycmd(UAContext* ua, const char*) {
    if (!open_client_db(ua)) return 1;
    std::string file = director->queryfile;
    std::vector<Query> queries;
    if (!read_queries(file.c_str(), &queries)) {
        berrno be;
        ua->error_msg("Could not open %s: ERR=%s\n", file.c_str(), be.bstrerror());
        return 1;
    }
    const Query* query = choose_query(ua, queries);
    if (!query) return 1;
    CatalogView view(ua);
    if (!view.db()) return 1;
    if (view.hide_stretches()) {
        run_query(ua, view.db(), *query);
    } else {
        ua->error_msg("%s\n", db_strerror(view.db()));
    }
    return 1;
}

int sqlquerycmd(UAContext* ua, const char*) {
    if (!open_new_client_db(ua)) return 1;
    ua->send_msg("Entering SQL query mode.\nTerminate each query with a semicolon.\nTerminate query mode with a "
                 "blank line.\n");
    std::string statement;
    while (get_cmd(ua, statement.empty() ? "Enter SQL query: " : "Add to SQL query: ") && *ua->cmd) {
        if (!statement.empty()) statement += ' ';
        statement += ua->cmd;
        if (statement.back() != ';') continue;
        statement.pop_back();
        db_list_sql_query(ua->jcr, ua->db, statement.c_str(), prtit, ua, true, LIST_HORIZONTAL);
        statement.clear();
    }
    ua->send_msg("End query mode.\n");
    return 1;
}
