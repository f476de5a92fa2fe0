// The attribute record of one file, as it travels between the daemons: its parser, the names under which a restore
// writes the file, and the line that a restore reports.
//
// The record as text (^@ is a zero byte):
//
//    <file index> <type> <file name>^@<encoded status>^@<link target>^@<extended attributes>^@[<last field>]
//
// Bit 16 of the type says that the last field is the data stream in base64 digits; otherwise it is the delta sequence
// number in decimal, if there is one. In a record of type 25 (restore object) everything behind the link target is
// data.
#pragma once

#include <sys/stat.h>

#include "lib/core/memory.h"
#include "lib/core/types.h"

inline constexpr int AR_DATA_STREAM = 1 << 16; // bit of the type: a data stream number follows

// One for each job or reader, reused for every record.
struct ATTR {
    int32_t stream;      // stream of the record
    int32_t data_stream; // stream of the file's data; 0 when the record names none
    int32_t type;        // FT_ code (findlib/streams.h)
    int32_t file_index;
    int32_t LinkFI; // file index of a hard link's first name; filled in by the caller
    int32_t delta_seq;
    uid_t uid;         // of this process
    struct stat statp; // decoded from `attr` by the caller (findlib/attribs.h)
    POOLMEM* attrEx;   // extended attributes, or the data of a restore object
    POOLMEM* ofname;   // output name
    POOLMEM* olname;   // output link target
    char* attr;        // these three point into the record and are valid as long as it is
    char* fname;
    char* lname;
    JCR* jcr;
};

ATTR* new_attr(JCR* jcr);
void free_attr(ATTR* attr);

// Parses record[0, length). A record that isn't whole is a fatal job message and false. `record` needs a zero byte at
// record[length], as every received message has.
bool unpack_attributes_record(JCR* jcr, int32_t stream, char* record, int32_t length, ATTR* attr);

// Fills `ofname` and `olname` by the job's restore prefix or its rename rules.
void build_attr_output_fnames(JCR* jcr, ATTR* attr);

// Reports the file as a job message in the manner of "ls -l".
void print_ls_output(JCR* jcr, ATTR* attr);

inline bool IsPathSeparator(int character) {
    return character == '/';
}
