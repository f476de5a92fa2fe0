// A configuration file as text, cut into its resources. Whoever changes some of them writes all others back as they were:
// the memory no longer knows how they were written, and a password only as its digest.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct ConfigBlock {
    std::string kind; // "device", "autochanger" ... in small letters without blanks; empty: text outside a resource
    std::string name; // of the resource
    std::string text; // with what stands before it; all texts in a row are the file
};

// False: a resource has no end.
bool split_config(std::string_view config, std::vector<ConfigBlock>& blocks);
