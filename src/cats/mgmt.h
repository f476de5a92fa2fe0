// All headers of the management tables: what a management console creates and edits, what the director's configuration is
// written from, and the lists of jobs and volumes that such a console shows.
//
// All operations work alike. They lock the handle themselves, find a row by its `Name`, and report in two ways: the
// return value, and db_strerror. A password is stored and read as it was given; no text that shows a statement has it.
//
//    create   inserts the row and sets the record's id. False when the name exists.
//    update   changes the row of that name. False when there is none.
//    delete   deletes the row of that name; the record's id then holds the number of rows deleted. False when there is
//             no such row or a statement failed (-1).
//    list     appends a new record for each row to the caller's list, by their ids. The records are tracked memory:
//             an alist that owns its items frees them. False when the list is null or the query failed: what the list
//             holds then is not the answer. No rows are a true answer.
//
// Every record has clear(), which makes it all zero and empty.
#pragma once

#include "cats/mgmt/clients.h"  // hosts that are backed up, and their groups
#include "cats/mgmt/lists.h"    // jobs, job logs, volumes, settings of the system's own backup
#include "cats/mgmt/policies.h" // backup and copy policies
#include "cats/mgmt/pools.h"    // pools
#include "cats/mgmt/storage.h"  // storage servers and their units
#include "cats/mgmt/users.h"    // users and their groups
