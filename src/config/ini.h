// The options of a plug-in in two small text files: one that describes them, one with their values. Both are read by
// the configuration lexer, without includes.
//
//     # Plugin configuration file                    # Plugin configuration file
//     # Version 1                                    # Version 1
//     OptPrompt="Folder of the data"                 # Folder of the data
//     OptDefault="/var/lib"                          folder=/srv/data
//     OptRequired=yes
//     folder=@STR@
//
// A ConfigFile belongs to one thread. Errors are messages of its job, or of the daemon without one; none ends the
// process. The system's own plug-ins have no such files.
#pragma once

#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/core/types.h"
#include "lib/text/lex.h"

class ConfigFile;
struct ini_items;

// Reads the option's value, or without a lexer writes the current one into `file->value_text`. False after an error.
using INI_ITEM_HANDLER = bool(LEX* lexer, ConfigFile* file, ini_items* item);

inline constexpr int MAX_INI_ITEMS = 32;

// One option. A table of them is zero-filled but for what describes the options, and ends with a null name.
struct ini_items {
    const char* option_name; // matched without regard to case
    INI_ITEM_HANDLER* kind_handler;
    const char* prompt_text;  // or null
    int32_t is_required;      // the value file must set it
    const char* default_text; // or null; for the caller to apply
    bool is_set;              // a value was read
    union {
        int32_t int32val;
        uint32_t pint32val;
        int64 int64val;
        uint64 pint64val;
        bool boolval;
        char nameval[MAX_NAME_LENGTH];
        char* strval;    // owned by the ConfigFile
        alist* alistval; // of owned texts; the same
    } option_value;
};

INI_ITEM_HANDLER ini_store_int32;     // @INT32@
INI_ITEM_HANDLER ini_store_pint32;    // @PINT32@
INI_ITEM_HANDLER ini_store_int64;     // @INT64@
INI_ITEM_HANDLER ini_store_pint64;    // @PINT64@
INI_ITEM_HANDLER ini_store_name;      // @NAME@   at most 127 characters
INI_ITEM_HANDLER ini_store_str;       // @STR@
INI_ITEM_HANDLER ini_store_bool;      // @BOOL@   yes, true, on, no, false, off
INI_ITEM_HANDLER ini_store_alist_str; // @ALIST@  one text for each statement

// The kind codes in a description file, and a text for people; ends with a null code.
struct ini_kind {
    const char* code;
    const char* description;
    INI_ITEM_HANDLER* handler;
};
extern const ini_kind funcs[];
const char* ini_get_store_code(INI_ITEM_HANDLER* handler); // null for a stranger
INI_ITEM_HANDLER* ini_get_store_handler(const char* code); // null for an unknown code

class ConfigFile : public SMARTALLOC {
public:
    ConfigFile();
    ~ConfigFile(); // frees the values, and the table if it is its own
    ConfigFile(const ConfigFile&) = delete;
    ConfigFile& operator=(const ConfigFile&) = delete;

    // Writes the description of the options into the buffer and returns its length, or into a file.
    int serialize(POOL_MEM& output) const;
    bool serialize(const char* filename) const;

    // Reads a description into a table of its own, of at most MAX_INI_ITEMS options. False, without any option, when
    // something is wrong with it.
    bool unserialize(const char* filename);

    // Reads option values. False at the first mistake, and when a required option is missing or the file says nothing.
    bool parse(const char* filename);

    // Writes the values that are set, as parse reads them; returns the length.
    int dump_results(POOL_MEM& output);

    // Writes the text into the object's own temporary file, `dump_file_name`.
    bool dump_string(const char* text, int32_t length);

    int get_item(const char* name) const; // index of the option, or -1
    void clear_items();                   // forgets all values
    void free_items();                    // and the table

    LEX* lexer = nullptr;    // of the file being read
    bool owns_items = false; // unserialize made the table
    JCR* job = nullptr;      // errors go to its messages, if there is one
    int32_t header_version = 0;
    ini_items* option_table = nullptr; // the caller's, or made by unserialize
    POOLMEM* dump_file_name = nullptr; // named by the first dump_string
    POOLMEM* value_text;               // text of one value

private:
    bool open(const char* filename);
    bool read_description(int* count);
    bool read_values();
};
