// The plug-in exists in two builds, an older one beside this folder's own. They share all files here but for those that
// define what stands below: build.cc, store_browse.cc, and what these need.
#pragma once

#include <string>

#include "plugins/oracle/context.h"

extern const char BUILD_DATE[], BUILD_VERSION[];
inline constexpr unsigned LOG_STARTUP = 1, LOG_SHUTDOWN = 2;
extern const int MOST_PER_READ; // bytes of a piece, and so the size of the records that a backup consists of

void load_build(); // the log line, and the store
void unload_build();

// Runs the script that the command's fields ask for, or joins the one of another job. bRC_Error after a fatal message.
bRC begin_pieces(sbtlink_fd_context_t* context);

// Waits until there is a piece for the job, whose name it takes, or until there can't be one any more.
enum class Next { PIECE, OVER, CANCELLED };
Next next_piece(sbtlink_fd_context_t* context, std::string& piece);

void note_end(); // learns of the script's end, where nobody tells; whoever waits for more than a piece's name calls it

void report_no_piece(sbtlink_fd_context_t* context); // there wasn't even a first one

void stopRmanScript(uint32_t jobid); // kills the job's script, if it runs, and all that it has started

// Frees the context, and stops its script if that still runs: nobody would read its pieces.
void release_context(sbtlink_fd_context_t* context);
