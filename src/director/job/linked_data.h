// Files that a restore reads only for the data of hard links. Their own names weren't chosen and may belong to other files
// by now, so the client is told, in front of the restore, which link gets the data first. It hears it as the list that
// accurate backups begin with, which older clients take as well, and then restore such files under their own names:
//
//    accurate files=<count>
//    <session id> <session time> <file index>^@^@<full name of the link>^@0      for each of them
//
// The bootstrap file has them in its lines "Exclude", which storage daemons ignore.
#pragma once

#include <string>
#include <string_view>

struct DirJcr;

std::string coded_name(std::string_view name); // without blanks, quotes and line ends: "%20" stands for a blank

// Sends what the job's bootstrap file says of them, if anything. False when the connection is lost.
bool send_linked_data(DirJcr* jcr);
