// Finds what can't be replayed in a binary log that goes by.
#include "plugins/mysql/log_check.h"

#include <algorithm>

#include "plugins/mysql/log_events.h"

void LogCheck::pass(const char* data, size_t size) {
    constexpr size_t LOOKED_AT = HEAD + 11; // up to a statement's error
    while (size > 0 && problem_.empty()) {
        size_t count = std::min<uint64_t>(size, skip_);
        if (count == 0) {
            count = std::min(size, LOOKED_AT - begin_.size());
            begin_.append(data, count);
            if (begin_.size() == LOOKED_AT) look_at_event();
        } else {
            skip_ -= count;
        }
        data += count;
        size -= count;
    }
}

void LogCheck::look_at_event() {
    static constexpr char RUN_A_FULL[] = " Run a Full backup of the instance.";
    switch (static_cast<uint8_t>(begin_[4])) {
    case START_ENCRYPTION:
        problem_ = "It is enciphered, and logs of such a server can't be replayed: only Full backups save its changes.";
        return;
    case EXECUTE_LOAD:
        problem_ =
            std::string("A file was loaded by a statement, which can't be replayed; with binlog_format = MIXED its "
                        "rows are logged.") +
            RUN_A_FULL;
        return;
    case QUERY:
    case PACKED_QUERY:
        if (!is_broken_off(static_cast<unsigned>(number(begin_, HEAD + 9, 2)))) break;
        problem_ =
            std::string("A statement was broken off in the middle of its rows, which can't be replayed.") + RUN_A_FULL;
        return;
    case STOP:
    case ROTATE: skip_ = UINT64_MAX; return; // a server may write over an older file, whose end then follows
    default: break;
    }
    // Smaller events are rare: their successor's beginning is here already.
    const uint64_t length = number(begin_, 9, 4);
    if (length < HEAD) {
        skip_ = UINT64_MAX; // the torn end of a server that went down
    } else if (length < begin_.size()) {
        begin_.erase(0, length);
        return;
    } else {
        skip_ = length - begin_.size();
    }
    begin_.clear();
}
