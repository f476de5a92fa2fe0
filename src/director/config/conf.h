// Inside this folder: how a configuration is read, checked and freed. Others use resources.h and generation.h.
#pragma once

#include <strings.h>

#include <string>
#include <vector>

#include "config/parse_conf.h"
#include "director/config/resources.h"
#include "lib/text/format.h"

// What is wrong with a configuration. Collected while locks are held under which no message may be delivered, reported
// by the caller afterwards.
class ConfigProblems {
public:
    template<class... A>
    void add(checked_format<A...> format, A... args) {
        add_unchecked(format.text, args...);
    }
    void add_unchecked(const char* format, ...);
    bool empty() const { return texts_.empty(); }
    const std::vector<std::string>& texts() const { return texts_; }

    void report() const; // one daemon message for each
    void print() const;  // to standard output

    int line = 0; // of the file, where the parser found the first one; 0 for any other

    int type = M_FATAL; // of the messages; M_ERROR for what the parser finds

private:
    std::vector<std::string> texts_;
};

// Parses the file into the lists of this thread (lists_in_use), which are empty; one parse at a time. False after a fault;
// the lists then hold what was read before it.
bool parse_dir_config(CONFIG* parser, const char* file, ConfigProblems& problems);

// Checks the resources of these lists against each other, and gives each Job what its JobDefs has and it hasn't. Names
// all problems, not only the first one. `file` is for the messages.
bool check_resources(const char* file, ConfigProblems& problems);

enum cat_op {
    CAT_TEST = 0,           // open each catalog, change nothing
    CAT_UPDATE = 1,         // create and update the rows of pools, clients, storages, media types and counters
    CAT_UPDATE_AND_FIX = 2, // and end the jobs that an earlier run of the director has left created or running
};

// Opens every Catalog of these lists on a connection of its own and prepares it. Called without any lock; the lists
// belong to the caller or are pinned. Also fills in the StorageId of storages and the values of counters.
bool check_catalog(RES* const* heads, cat_op operation, ConfigProblems& problems);

// Names the jobs that CAT_UPDATE_AND_FIX has ended, in one message of the daemon: nobody else tells how they did.
void report_ended_jobs();

// check_catalog for the configuration in force, at the director's start. A fault ends the process with a message.
void prepare_catalogs(cat_op operation);

// The rename rules that strip prefix, add prefix and add suffix stand for, when the Job has them and no rules of its
// own. Rules take the place of `where`.
void set_regexwhere(JOB* job);

// --- Records --------------------------------------------------------------------------------------------------------

int resource_size(int type);                 // of a record of that type; 0 for a number that is none
void insert_resource(int type, RES* record); // at the end of its list; the debug output names it

extern RES_ITEM dir_items[], cli_items[], job_items[], store_items[], cat_items[], sch_items[], fs_items[],
    pool_items[], counter_items[], con_items[];

// Whether the block gives the item, by whichever of the keywords that fill its field.
bool is_given(const RES& header, const RES_ITEM* items, const RES_ITEM& item);

// --- Handlers -------------------------------------------------------------------------------------------------------
// As the item handlers in config/parse_conf.h. The comment names the field.

MSG_RES_HANDLER store_jobtype;         // int32_t: letter
MSG_RES_HANDLER store_level;           // int32_t: letter
MSG_RES_HANDLER store_agenttype;       // int32_t: letter
MSG_RES_HANDLER store_migtype;         // int32_t: selection type
MSG_RES_HANDLER store_replace;         // int32_t: letter
MSG_RES_HANDLER store_actiononpurge;   // int32_t: bits
MSG_RES_HANDLER store_device;          // alist* of names; makes a Device record of each
MSG_RES_HANDLER store_acl;             // alist*[]: list number `code`
MSG_RES_HANDLER store_short_runscript; // the Job's runscript list: a shell command
MSG_RES_HANDLER store_runscript;       // the same: a block of commands with their conditions
MSG_RES_HANDLER store_run;             // a line of a Schedule
MSG_RES_HANDLER store_inc;             // an Include (code 0) or Exclude (1) block of a FileSet

// For handlers that read a block. next_keyword is true with the keyword in lexer->str, and false at the closing brace,
// at the end of the file and after an error. Both others report what they miss.
bool next_keyword(LEX* lexer);
bool expect_equals(LEX* lexer);
bool expect_brace(LEX* lexer);

// The row with that name, without regard to case; null when there is none. The table ends with a null name.
template<class Row>
const Row* find_row(const Row* rows, const char* Row::*name, const char* text) {
    while (rows->*name && strcasecmp(rows->*name, text) != 0) {
        rows++;
    }
    return rows->*name ? rows : nullptr;
}

// --- Freeing --------------------------------------------------------------------------------------------------------

void free_incexe(INCEXE* block);
void free_runs(RUN* runs);
