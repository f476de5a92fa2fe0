// The requests about the instances, which come on threads of the daemon's management connections. So do the announcements of
// the media library inside RMAN.
#pragma once

#include <string>

// Serves a request, whose parts stand between '$':
//
//    L                                       the instances: the fields, each with '&' behind it, and a '$' behind the last
//    A$INSTANCE$HOME$USER$PASSWORD[$SYSUSER] adds one; "M" in its place changes it
//    D$INSTANCE                              removes one
//    P$JOBID$PIECE                           the script of that job is about to write this piece
//    S$INSTANCE$PREFIX$OPTIONS               writes the backup script ahead of a job
//
// Empty parts don't count. False when it is none of these, or couldn't be done.
bool parsebrowse(const std::string& request, std::string& reply);
