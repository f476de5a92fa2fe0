// The tests' object store (tests/support/object_store.h) as a program, for the real daemons.
//   object_store oss|s3 BUCKET
// It prints "127.0.0.1:PORT", the key id and the secret in one line, serves until its input ends, and obeys these lines:
//   trouble KIND TIMES TEXT   the next TIMES requests that hold TEXT go wrong (-1: all). KIND: error denied cut silence
//                             whole_object short_range other_range late_error lost_part
//   calm                      no more trouble
//   keys                      prints the number of objects, then their names, one a line
//   count TEXT                prints the number of requests so far that hold TEXT
//   uploads                   prints the number of unfinished ones
//   page SIZE                 lists this many keys or parts at a time
#include <cstdio>
#include <cstring>
#include <iostream>
#include <sstream>

#include "support/object_store.h"

static const char* const kinds[] = {"error",       "denied",      "cut",        "silence",  "whole_object",
                                    "short_range", "other_range", "late_error", "lost_part"};

int main(int argc, char** argv) {
    if (argc != 3) return 2;
    ObjectStore store(strcmp(argv[1], "s3") == 0 ? ObjectStore::Kind::s3 : ObjectStore::Kind::oss);
    store.create_bucket(argv[2]);
    std::cout << store.endpoint() << " " << store.key_id << " " << store.key_secret << std::endl;

    for (std::string line; std::getline(std::cin, line);) {
        std::istringstream words(line);
        std::string command, kind, text;
        words >> command;
        if (command == "trouble") {
            int times = 0;
            words >> kind >> times >> std::ws;
            std::getline(words, text);
            for (size_t i = 0; i < std::size(kinds); i++) {
                if (kind == kinds[i]) store.trouble(static_cast<ObjectStore::Trouble>(i), text, times);
            }
        } else if (command == "calm") {
            store.no_more_trouble();
        } else if (command == "keys") {
            auto keys = store.keys(argv[2]);
            std::cout << keys.size() << std::endl;
            for (const std::string& key : keys) std::cout << key << std::endl;
        } else if (command == "count") {
            words >> std::ws;
            std::getline(words, text);
            std::cout << store.count_requests(text) << std::endl;
        } else if (command == "uploads") {
            std::cout << store.unfinished_uploads() << std::endl;
        } else if (command == "page") {
            words >> store.longest_page;
        }
    }
    return 0;
}
