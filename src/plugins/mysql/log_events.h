// Events of a server's binary log.
//
//     log       4 bytes "\xfe" "bin", then events
//     event     time 4, type 1, server 4, length 4, next position 4, flags 2; the type's own head; content; CRC32 4 if the
//               first event says so. Numbers are little-endian.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

enum EventType : uint8_t {
    QUERY = 2,
    STOP = 3,
    ROTATE = 4,
    INTVAR = 5,
    RAND = 13,
    USER_VAR = 14,
    FORMAT = 15,
    XID = 16,
    APPEND_BLOCK = 9, // these three: the file of a LOAD DATA
    DELETE_FILE = 11,
    BEGIN_LOAD = 17,
    EXECUTE_LOAD = 18,
    TABLE_MAP = 19,
    ROWS_FIRST = 23, // to 25
    ROWS_QUERY = 29,
    ROWS2_FIRST = 30, // to 32
    GTID = 33,        // these three: numbers by which a server takes what it has executed once for done
    NO_GTID = 34,
    EARLIER_GTIDS = 35,
    XA_PREPARE = 38,
    PARTIAL_ROWS = 39,
    PACKED_TRANSACTION = 40,
    ANNOTATE_ROWS = 160,
    CHECKPOINT = 161,
    GROUP = 162, // begins a transaction, or announces a single statement
    GROUP_LIST = 163,
    START_ENCRYPTION = 164,
    PACKED_QUERY = 165,
    PACKED_ROWS_FIRST = 166, // to 171
};

inline constexpr char LOG_MAGIC[4] = {'\xfe', 'b', 'i', 'n'};
inline constexpr size_t HEAD = 19;
// In the first event, 4 bytes: 0 unless the server started with this log
inline constexpr size_t STARTED = HEAD + 2 + 50;
inline constexpr size_t ROWS_END = 1; // flags: the last event of a change of rows
// In a row, the last TIMESTAMP(6) of servers whose times end in 2038, and of those that know later ones
inline constexpr char PRESENT[] = "\x7f\xff\xff\xff\x0f\x42\x3f", LATER_PRESENT[] = "\xff\xff\xff\xff\x0f\x42\x3f";
inline constexpr unsigned PREPARED = 64;       // of a transaction that only another statement ends
inline constexpr unsigned NOT_CLOSED = 1;      // the server went down with this log
inline constexpr unsigned OF_A_SESSION = 4;    // the statement needs what only its session has
inline constexpr unsigned NO_FOREIGN_KEYS = 4; // in the last byte of the options that a statement ran with
inline constexpr unsigned WITHOUT_USE = 8;     // it doesn't need the chosen database

// Statements that were ended from outside in the middle of their rows: nobody knows how far they came.
inline bool is_broken_off(unsigned error) {
    return error == 1053 || error == 1317 || error == 1927 || error == 1969;
}

inline uint64_t number(const std::string& bytes, size_t at, size_t size) {
    uint64_t value = 0;
    for (size_t i = size; i-- > 0;)
        value = value << 8 | (at + i < bytes.size() ? static_cast<uint8_t>(bytes[at + i]) : 0);
    return value;
}
