// Files that a restore reads only for the data of hard links. Their own names weren't chosen and may belong to other files
// by now, so the client is told, in front of the restore, which link gets the data first. It hears it as the list that
// accurate backups begin with, which older clients take as well, and then restore such files under their own names:
//
//    accurate files=<count>
//    <session id> <session time> <file index>^@^@<full name of the link>^@0      for each of them
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct DirJcr;

struct LinkedData {
    uint32_t VolSessionId, VolSessionTime;
    int32_t FileIndex;
    std::string link; // its full name
};

// False when the connection is lost.
bool send_linked_data(DirJcr* jcr, const std::vector<LinkedData>& files);
