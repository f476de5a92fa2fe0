// The shared words of the job world: display texts of the status, type, level and volume letters, the expansion of
// %-codes in configured commands, blanks inside protocol words, file modes and times in listings, the secret of a job's
// data connection. Any thread may call everything but set_working_directory.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <string>

#include "lib/core/pool.h"
#include "lib/core/types.h"

struct s_last_job; // lib/job/jcr.h

// --- Letters to texts -----------------------------------------------------------------------------------------------

// Copy the text of a job status into the buffer, cut to size - 1 characters, and return the buffer. The second has the
// friendlier texts of the management displays.
char* jobstatus_to_ascii(int status, char* buffer, int size);
char* jobstatus_to_ascii_gui(int status, char* buffer, int size);

// Constant texts, never null.
const char* job_status_to_str(int status); // how a job ended, for reports
const char* job_type_to_str(int type);
const char* job_level_to_str(int level);
const char* volume_status_to_str(const char* status); // translates the catalog's word

// "Nightly" of the unique job name "Nightly.2014-05-01_10.00.05_07".
std::string job_name_of(std::string unique_name);

// A finished job as a line of a daemon's status report, with tabs between its columns for a program that reads it. Of the
// level's text four characters are shown.
std::string finished_job_line(const s_last_job& job, bool with_tabs, const char* level_text(int) = job_level_to_str);

// "Truncate" or "None" into `buffer`, which stays as it is for other flags. Returns its text.
inline constexpr uint32_t ON_PURGE_TRUNCATE = 1;
const char* action_on_purge_to_string(uint32_t flags, POOL_MEM& buffer);

// --- Protocol words -------------------------------------------------------------------------------------------------

// A name with blanks travels as one word: each blank becomes the byte 0x01, and back. In place.
void bash_spaces(char* text);
void bash_spaces(POOL_MEM& text);
void unbash_spaces(char* text);
void unbash_spaces(POOL_MEM& text);

void lcase(char* text); // lowers the letters A to Z in place

// --- Listings -------------------------------------------------------------------------------------------------------

// "drwxr-xr-x" and a NUL, 11 bytes in all; returns the address of the NUL.
char* encode_mode(mode_t mode, char* buffer);

// The local time as "2023-12-21 13:45:07" and a NUL, 20 bytes; returns the address of the NUL. A year of more than four
// digits, which a file may claim, costs the last characters.
char* encode_time(utime_t time, char* buffer);

bool is_buf_zero(const char* buffer, int length); // all bytes are 0; length is at least 1

// --- Paths ----------------------------------------------------------------------------------------------------------

// Records the daemon's working directory. The text stays the caller's and must live as long as the daemon. Ends the
// daemon when it isn't a directory.
void set_working_directory(const char* directory);

// Expands tilde, variables and file patterns in a configured name, in place, within `size` bytes. Commands inside the
// text are never run. A text that can't be expanded stays as it is. Always true.
bool do_shell_expansion(char* text, int size);

// --- Keys -----------------------------------------------------------------------------------------------------------

// A secret of 16 random bytes: as text ("ABCD-EFGH-..." of the letters A to P, 40 bytes with the NUL), or as they are.
inline constexpr int SESSION_KEY_SIZE = 40;
void make_session_key(char* key, const char* seed, bool text_mode);

// Shift the letters of a text-mode key by the characters of a second one, and back.
void encode_session_key(char* output, const char* session_key, const char* key, int size);
void decode_session_key(char* output, const char* session_key, const char* key, int size);

// --- Codes in configured commands -----------------------------------------------------------------------------------

// Supplies a daemon's own codes: gets the character behind '%', returns its text or null when it isn't one.
using job_code_callback_t = const char*(JCR* jcr, const char* code);

// Replaces the %-codes of `input` and returns the output buffer, which may have moved: go on with what is returned.
//
//   %%  a percent sign            %b  bytes of the job        %i  JobId                   %r  `recipients`
//   %F  files of the job          %c  client                  %j  unique job name         %s  since time
//   %P  process id                %d  daemon                  %l  level                   %t  type
//                                 %e  how the job ended       %n  job name                %v  volume
//
// Without a record the job's codes give "*none*". A code that neither this table nor the callback knows stays.
[[nodiscard]] POOLMEM* edit_job_codes(JCR* jcr, POOLMEM* output, const char* input, const char* recipients,
                                      job_code_callback_t* callback = nullptr);
