// The tests' object stores (tests/support/object_store.h) for the real daemons: one of each kind, with a bucket "backup".
// The first line that it prints holds the end points of the OSS and the S3 store, the key id and the secret. Then it obeys
// lines "oss COMMAND" or "s3 COMMAND" with a line of answer each, until its input ends:
//    trouble KIND TIMES TEXT   the next TIMES requests that hold TEXT go wrong (-1: all). KIND: error denied cut silence
//                              whole_object short_range other_range late_error lost_part replaced hurried slow cut_request blanks
//                              damaged lost
//    calm                      no more trouble
//    page SIZE                 lists this many keys or parts at a time
//    keys TEXT                 the number of objects whose names hold TEXT
//    requests TEXT             the number of requests so far that hold TEXT
//    put SIZE NAME             an object of random bytes with some headers of its own, in the bucket "data"
//    show NAME                 what is in "data" under this name: its size, a checksum and those headers
//    clear                     no bucket "data" any more
//    measured                  before the first request: it needs no signature, and of what is sent only the size stays
//    uploads                   the number of uploads in parts that aren't complete
#include <algorithm>
#include <cstring>
#include <iostream>
#include <random>
#include <sstream>

#include "support/object_store.h"

static const char* const kinds[] = {"error",       "denied",     "cut",       "silence",  "whole_object", "short_range",
                                    "other_range", "late_error", "lost_part", "replaced", "hurried",      "slow",
                                    "cut_request", "blanks",     "damaged",   "lost"};

static std::string show(ObjectStore& store, const std::string& name) {
    const std::string content = store.content("data", name);
    std::string text = std::to_string(content.size()) + " " + std::to_string(std::hash<std::string>()(content));
    for (const auto& [header, value] : store.headers("data", name)) {
        if (header != "ETag") text += " " + header + "=" + value;
    }
    return text;
}

static void put(ObjectStore& store, const std::string& name, size_t size) {
    static std::mt19937_64 random(7);
    std::string content(size, '\0');
    for (size_t i = 0; i < size; i += 8) {
        const uint64_t word = random();
        memcpy(&content[i], &word, std::min<size_t>(8, size - i));
    }
    store.put("data", name, content,
              {{"content-type", "text/" + std::to_string(size)},
               {"x-oss-meta-owner", "a \"b\" \u00fc"},
               {"ETag", "\"first\""}});
}

static std::string obey(ObjectStore& store, std::istringstream& words) {
    std::string command, kind, text;
    int number = 0;
    words >> command;
    if (command == "trouble") words >> kind;
    if (command == "trouble" || command == "page" || command == "put") words >> number;
    std::getline(words >> std::ws, text);
    if (command == "trouble") {
        auto found = std::find(std::begin(kinds), std::end(kinds), kind);
        store.trouble(static_cast<ObjectStore::Trouble>(found - std::begin(kinds)), text, number);
    }
    if (command == "calm") store.no_more_trouble();
    if (command == "page") store.longest_page = static_cast<size_t>(number);
    if (command == "put") put(store, text, static_cast<size_t>(number));
    if (command == "show") return show(store, text);
    if (command == "measured") store.is_measured = true;
    if (command == "clear") store.remove_bucket("data");
    if (command == "uploads") return std::to_string(store.unfinished_uploads());
    if (command == "requests") return std::to_string(store.count_requests(text));
    if (command != "keys") return "0";
    auto keys = store.keys("backup");
    return std::to_string(
        std::count_if(keys.begin(), keys.end(), [&](const std::string& key) { return key.find(text) != key.npos; }));
}

int main() {
    ObjectStore oss(ObjectStore::Kind::oss), s3(ObjectStore::Kind::s3);
    oss.create_bucket("backup");
    s3.create_bucket("backup");
    s3.region = "own-1";
    std::cout << oss.endpoint(ObjectStore::REGION_HOST) << " " << s3.endpoint() << " " << oss.key_id << " "
              << oss.key_secret << std::endl;
    for (std::string line; std::getline(std::cin, line);) {
        std::istringstream words(line);
        std::string store;
        words >> store;
        std::cout << obey(store == "s3" ? s3 : oss, words) << std::endl;
    }
}
