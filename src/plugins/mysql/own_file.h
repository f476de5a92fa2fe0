// Files of this process below the client's "data" folder: passwords for the server's tools, and logs that are about to be
// replayed. Each one is locked as long as it is needed, so that it outlives the start of another file daemon with the same
// folder, but not that of its own.
#pragma once

#include <string>

class OwnFile {
public:
    // Makes an empty file that only its owner may read. `kind` begins its name.
    explicit OwnFile(const char* kind);
    ~OwnFile(); // removes it
    OwnFile(const OwnFile&) = delete;
    OwnFile& operator=(const OwnFile&) = delete;

    const std::string& path() const { return path_; } // empty with errno when it can't be made
    bool write(const std::string& text);              // false with errno

private:
    std::string path_;
    int file_ = -1; // holds the lock
};

inline constexpr char PASSWORD_FILE[] = "mysql_client.", REPLAYED_LOG[] = "mysql_replay.";

// At the start: what was left behind when a daemon or the host went down.
void remove_remains();
