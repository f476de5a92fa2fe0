// All headers of the catalog that jobs and consoles use. The management tables (users, resource clients,
// storage units, policies, job lists) and the browsing of saved files have headers of their own beside this one.
#pragma once

#include "cats/client_state.h" // which backups hold a client's state
#include "cats/clients.h"      // clients, file sets, counters
#include "cats/files.h"        // saved files
#include "cats/handle.h"       // opening, closing, locks, escaping, plain statements
#include "cats/helpers.h"      // lists of ids, row handlers, checks
#include "cats/jobs.h"         // jobs and the volumes that they wrote
#include "cats/listing.h"      // results as text
#include "cats/media.h"        // volumes
#include "cats/pools.h"        // pools, storages, devices, media types
#include "cats/records.h"      // the records of all these
#include "cats/sqltexts.h"     // statements that several files share
