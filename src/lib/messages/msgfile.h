// Opens the files that messages are written to. The daemons run as root and their names are known beforehand, some in
// folders where anybody may write, so a symbolic link that somebody else has planted there is not followed.
#pragma once

#include <sys/types.h>

#include <cstdio>

// Opens as fopen does: mode "w+" empties the file, "a" and "a+" append. `permissions` apply to a new file. Links are
// followed when root or the daemon's own user made them; otherwise null with errno ELOOP. Nobody waits for the reader of a
// pipe: without one it is null with errno ENXIO, and writing fails when he is a megabyte behind.
FILE* open_message_file(const char* path, const char* mode, mode_t permissions);

// A new file that replaces whatever had the name, readable by the daemon alone, for writing and reading.
FILE* create_private_file(const char* path);
