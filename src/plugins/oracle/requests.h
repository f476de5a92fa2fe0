// The form of the requests about the instances: parts between '$', of which empty ones don't count, and the first is the word.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "plugins/oracle/instances.h"

using Parts = std::vector<std::string>;

struct Request {
    const char* word;
    size_t least, most; // parts
    bool (*serve)(const Parts& parts, std::string& reply);
};
inline constexpr size_t ANY = SIZE_MAX;

// False for a request that isn't among the known ones, or couldn't be served.
bool serve_request(std::span<const Request> known, const std::string& request, std::string& reply);

Conf_Item instance_of(const Parts& parts);    // of the parts behind the word
bool log_result(const char* what, bool done); // the result
