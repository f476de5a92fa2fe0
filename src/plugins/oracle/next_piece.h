// What a job that saves backup pieces has to do next.
#pragma once

#include <string>

#include "plugins/oracle/context.h"

enum class Next { PIECE, OVER, CANCELLED };

// Waits until there is a piece for the job, whose name it takes, or until there can't be one any more.
Next next_piece(sbtlink_fd_context_t* context, std::string& piece);

// Whether the script that writes the job's pieces runs no more: nobody comes to a pipe then.
bool is_script_over(const sbtlink_fd_context_t* context);

// The job couldn't save a piece that it had taken. When nobody has opened its pipe, the media library would wait for ever.
void lose_piece(sbtlink_fd_context_t* context, const std::string& piece, bool opened);

// After the last piece: makes the job fail when the backup that it has a part in isn't whole.
void conclude_pieces(sbtlink_fd_context_t* context);
