// The named pipes "/tmp/" + piece name, through which the media library inside RMAN and the file daemon pass a piece: its
// bytes as they are, with no frame around them. /tmp is open to everybody, so a pipe counts only with its right owner.
//
// The functions of the plug-in's side wait without blocking: `gives_up` is asked after every signal and once a second.
#pragma once

#include <sys/types.h>

#include <functional>
#include <string>
#include <vector>

inline constexpr int PIPE_CHUNK = 5120; // that the media library moves at a time, and at most one read here

using GivesUp = std::function<bool()>;

bool is_plain_name(const std::string& name); // of a file in a folder: no '/', no "." and "..", not empty
void remove_namepipe(const char* name);      // when it is a pipe

// --- The plug-in's side -------------------------------------------------------------------------------------------------

// Waits up to `waitsecs` for the pipe, or for its reader, and then for the first byte: RMAN may look for changes for hours.
// `flags`: O_RDONLY or O_WRONLY.
// A descriptor, or -1: no name; -2: it took too long; -3: there is something else than a pipe of one of the `owners`, or it
// can't be opened; -4: given up.
int connect_namepipe(const char* name, int waitsecs, int flags, const std::vector<uid_t>& owners,
                     const GivesUp& gives_up);

// The bytes of one read, 0 at the end of the data; -1 for bad arguments, -2 for an error, -4 when given up.
int oraso_read_namepipe(int pipe, char* buffer, int size, const GivesUp& gives_up);

// Writes all of it. The results are the same.
int oraso_write_namepipe(int pipe, const char* buffer, int length, const GivesUp& gives_up);

int close_namepipe(int pipe);

// --- The media library's side -------------------------------------------------------------------------------------------
// These block.

// Makes the pipe and opens it for writing. A descriptor, or -1: no name; -2: it can't be made; -3: something of that name
// is there; -4: it can't be opened.
int create_namepipe(const char* name);
int orasbt_write_namepipe(int pipe, const char* buffer, int length); // the bytes written, all but after an error
int orasbt_read_namepipe(int pipe, char* buffer, int length);        // the bytes read, all but at the end of the data
