// Names of users and groups by their ids, each looked up once. A job keeps one cache in its record, made on first use;
// it belongs to the job's thread and has no lock.
#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>

#include "lib/core/memory.h"
#include "lib/core/types.h"

struct guid_list : public SMARTALLOC {
    // Copy the name, or the id in decimal when the system doesn't know it, into the buffer, cut to its size. They
    // return the buffer.
    char* uid_to_name(uint32_t uid, char* buffer, int size);
    char* gid_to_name(uint32_t gid, char* buffer, int size);

private:
    std::unordered_map<uint32_t, std::string> uid_list;
    std::unordered_map<uint32_t, std::string> gid_list;
};

guid_list* new_guid_list();
void free_guid_list(guid_list* list);
