// Makes the views of all databases that a restore has loaded.
#pragma once

#include "plugins/mysql/job.h"

// What fails is told in messages of that type.
void load_views(mysql_fd_context_t* context, JobMessageType type);
