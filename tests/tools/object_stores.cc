// The tests' object stores (tests/support/object_store.h) for the real daemons: one of each kind, with a bucket "backup".
// The first line that it prints holds the end points of the OSS and the S3 store, the key id and the secret. Then it obeys
// lines "oss COMMAND" or "s3 COMMAND" with a line of answer each, until its input ends:
//    trouble KIND TIMES TEXT   the next TIMES requests that hold TEXT go wrong (-1: all). KIND: error denied cut silence
//                              whole_object short_range other_range late_error lost_part
//    calm                      no more trouble
//    page SIZE                 lists this many keys or parts at a time
//    keys TEXT                 the number of objects whose names hold TEXT
//    requests TEXT             the number of requests so far that hold TEXT
#include <algorithm>
#include <iostream>
#include <sstream>

#include "support/object_store.h"

static const char* const kinds[] = {"error",       "denied",      "cut",        "silence",  "whole_object",
                                    "short_range", "other_range", "late_error", "lost_part"};

static size_t obey(ObjectStore& store, std::istringstream& words) {
    std::string command, kind, text;
    int number = 0;
    words >> command;
    if (command == "trouble") words >> kind;
    if (command == "trouble" || command == "page") words >> number;
    std::getline(words >> std::ws, text);
    if (command == "trouble") {
        auto found = std::find(std::begin(kinds), std::end(kinds), kind);
        store.trouble(static_cast<ObjectStore::Trouble>(found - std::begin(kinds)), text, number);
    }
    if (command == "calm") store.no_more_trouble();
    if (command == "page") store.longest_page = static_cast<size_t>(number);
    if (command == "requests") return store.count_requests(text);
    if (command != "keys") return 0;
    auto keys = store.keys("backup");
    return static_cast<size_t>(
        std::count_if(keys.begin(), keys.end(), [&](const std::string& key) { return key.find(text) != key.npos; }));
}

int main() {
    ObjectStore oss(ObjectStore::Kind::oss), s3(ObjectStore::Kind::s3);
    oss.create_bucket("backup");
    s3.create_bucket("backup");
    std::cout << oss.endpoint() << " " << s3.endpoint() << " " << oss.key_id << " " << oss.key_secret << std::endl;
    for (std::string line; std::getline(std::cin, line);) {
        std::istringstream words(line);
        std::string store;
        words >> store;
        std::cout << obey(store == "s3" ? s3 : oss, words) << std::endl;
    }
}
