// The parser of resource files. A daemon hands in a table of its resource types, each with a table of items; the parser
// reads the file twice. In pass 1 the item handlers (declared below) fill the daemon's scratch record with plain values
// and the daemon keeps a copy of it for each block; in pass 2 they resolve references to other resources, which may
// stand anywhere in the file, and the daemon adds those to its copies.
//
//     Storage {                      # type keyword
//       Name = disk1                 # item = value, up to ';' or the end of the line
//       Maximum Concurrent Jobs = 5  # blanks and case of a keyword don't count
//       @more.conf
//     }
//
// The first error ends the parse. It is reported with file, line and column; its message type decides whether the
// process goes on: M_ERROR_TERM at start-up, M_ERROR on a reload, after which the daemon puts its old resources back.
#pragma once

#include "config/res.h"
#include "lib/core/memory.h"
#include "lib/core/restypes.h"
#include "lib/core/types.h"
#include "lib/text/lex.h"

// --- What the program must define -----------------------------------------------------------------------------------
// The library binds these by name in the program that loads it. Each program has its own union URES, whose members all
// begin with a RES.

using PRINT_HANDLER = void(void* context, const char* format, ...);

union URES;
extern URES res_all;            // the scratch record: the item tables point into it
extern int32_t res_all_size;    // sizeof(res_all)
extern RES_TABLE resources[];   // ends with a null name
extern RES** res_head;          // list of each type, at index type - r_first
extern int32_t r_first, r_last; // resource type numbers

// Called at the closing brace of each block, in both passes. Checks the required items. Pass 1: appends a copy of the
// scratch record to the type's list, and refuses a name that is there already. Pass 2: copies the references into the
// record of that name and frees the scratch record's name and description. Reports what is wrong with CONFIG_ERROR.
void save_resource(int32_t type, RES_ITEM* items, int32_t pass);

// Prints a resource and those behind it through `print(context, format, ...)`.
void dump_resource(int32_t type, RES* resource, PRINT_HANDLER* print, void* context);

// Frees a resource and those behind it.
void free_resource(RES* resource, int32_t type);

// --- The parser -----------------------------------------------------------------------------------------------------

struct CONFIG : SMARTALLOC {
    const char* m_cf;                // file name as given; the caller's
    LEX_ERROR_HANDLER* m_scan_error; // null: the lexer's default handler
    int32_t m_err_type;              // message type of errors
    void* m_res_all;
    int32_t m_res_all_size;
    int32_t m_r_first;
    int32_t m_r_last;
    RES_TABLE* m_resources;
    RES** m_res_head;

    void init(const char* cf, LEX_ERROR_HANDLER* scan_error, int32_t err_type, void* res_all, int32_t res_all_size,
              int32_t r_first, int32_t r_last, RES_TABLE* resources, RES** res_head);

    // Reads the file into the (empty) lists of `res_head`. A name without '/' is looked up in /etc/dozuze.
    // 1 when everything was right. 0 after an error, which has been reported: the lists then hold the blocks before it,
    // for free_resources.
    int parse_config();

    void free_resources(); // frees all lists with free_resource

    // Takes the lists out into a new array (free it with bfree) and leaves them empty for the next parse.
    RES** save_resources();
    RES** new_res_head(); // a new array of empty lists
};

CONFIG* new_config_parser(); // zero-filled; `delete` it

// Reports an error in the block that is being saved, with the place in the file, and ends the parse:
// CONFIG_ERROR(format, ...). For save_resource; outside a parse it is an error message of the daemon.
void config_error_unchecked(const char* file, int line, const char* format, ...);
template<class... A>
void config_error(const char* file, int line, checked_format<A...> format, A... args) {
    config_error_unchecked(file, line, format.text, args...);
}
#define CONFIG_ERROR(...) config_error(__FILE__, __LINE__, __VA_ARGS__)

// The folder of configuration files: "/etc/dozuze". Also for programs that link this library and look for theirs there.
const char* get_default_configdir();

// The path that a configuration file's name stands for, into a buffer of 1,025 bytes. A name without '/' lies in
// /etc/dozuze. Ends the process when the path is too long.
inline constexpr int MAX_CONFIG_PATH = 1025;
void find_config_file(const char* name, char* path, int size);

void prtmsg(void* context, const char* format, ...); // prints to standard output; a PRINT_HANDLER

// --- For save_resource ----------------------------------------------------------------------------------------------
// What most daemons do with a block. `quote` stands around keywords in the messages. GetResWithName finds the record for
// pass 2.

// True when the scratch record has all required items of the table. An error names the first that is missing.
bool check_required_items(int type, const RES_ITEM* items, const char* quote = "");

// Pass 1: appends a copy of the scratch record, which takes over all texts, to the list of its type, whose records have
// `size` bytes. A name that is there already is an error.
void keep_scratch_record(int type, size_t size, const char* quote = "");

// --- Item handlers --------------------------------------------------------------------------------------------------
// They read the value of an item, store it where `item->value` points, and see that the statement ends there. Comments
// name the field. A daemon's own handler keeps the same contract: read with lex_get_token, report with LEX_ERROR and
// return, store in the pass that suits it, call lex_end_whole_value, then mark_item_present. The address handlers are in
// lib/net/address.h.

MSG_RES_HANDLER store_name;      // char*: the resource's Name, checked
MSG_RES_HANDLER store_strname;   // char*: at most 127 characters
MSG_RES_HANDLER store_str;       // char*
MSG_RES_HANDLER store_dir;       // char*: tilde and variables expanded, unless it begins with '|'
MSG_RES_HANDLER store_password;  // char*: MD5 of the text as 32 hex digits
MSG_RES_HANDLER store_res;       // pointer to the resource of type `code`
MSG_RES_HANDLER store_alist_res; // alist* of resources of type `code`; alist*[default_value] when that isn't 0
MSG_RES_HANDLER store_alist_str; // alist* of owned char*
MSG_RES_HANDLER store_defs;      // nothing: a resource of type `code` must have that name
MSG_RES_HANDLER store_int32;     // int32_t
MSG_RES_HANDLER store_pint32;    // uint32_t
MSG_RES_HANDLER store_port;      // uint32_t: at most 65535
MSG_RES_HANDLER store_int64;     // int64
MSG_RES_HANDLER store_size32;    // uint32_t: "10 MB", cut to 32 bits
MSG_RES_HANDLER store_size64;    // uint64
MSG_RES_HANDLER store_speed;     // uint64, bytes per second
MSG_RES_HANDLER store_time;      // utime_t: "1 day 2 hours"
MSG_RES_HANDLER store_bit;       // uint32_t: the bits of `code`
MSG_RES_HANDLER store_bool;      // bool
MSG_RES_HANDLER store_label;     // int32_t: tape label type
MSG_RES_HANDLER store_msgs;      // MSGS: destination `code` of the Messages resource

// Marks the item as given in the scratch record. The last step of every handler.
void mark_item_present(int index);

extern RES_ITEM msgs_items[]; // the Messages resource, for every daemon's resource table

// Keywords of the tables below are compared without regard to case; a null name ends them.
struct KEYWORD_CODE {
    const char* name;
    int32_t code;
};
extern const KEYWORD_CODE tapelabels[];
extern const KEYWORD_CODE msg_types[];
