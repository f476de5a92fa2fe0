// Whether the backup that a job has a part in is whole.
#pragma once

#include <string>

#include "plugins/oracle/context.h"

// Whether the script that writes the job's pieces runs no more: nobody comes to a pipe then.
bool is_script_over(const sbtlink_fd_context_t* context);

// The job couldn't save a piece that it had taken. When nobody has opened its pipe, the media library would wait for ever.
void lose_piece(sbtlink_fd_context_t* context, const std::string& piece, bool opened);

// After the last piece: makes the job fail when the backup isn't whole.
void conclude_pieces(sbtlink_fd_context_t* context);
