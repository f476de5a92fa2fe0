// Which files a restore has sent to its client. The director compares them with what was chosen.
#pragma once

#include <map>
#include <utility>

#include "lib/core/index_ranges.h"
#include "storage/volume/record.h"

struct SD_JCR;

class SentFiles {
public:
    // For each record that was sent: the attributes stand for their file.
    void add(const DEV_RECORD* record) {
        if (record->StreamType != STREAM_UNIX_ATTRIBUTES && record->StreamType != STREAM_UNIX_ATTRIBUTES_EX) return;
        const auto index = static_cast<uint32_t>(record->FileIndex);
        sessions_[{record->VolSessionTime, record->VolSessionId}].add(index, index);
    }
    // A file of the record's session of which a part was damaged or is missing on the volume.
    void add_damaged(const DEV_RECORD* record, int32_t file_index) {
        const auto index = static_cast<uint32_t>(file_index);
        damaged_[{record->VolSessionTime, record->VolSessionId}].add(index, index);
    }
    // Of the session that the record belongs to: regular files from a bucket that came without a digest. Whether they
    // had one is what the catalog knows.
    void add_bare(const DEV_RECORD* record, const IndexRanges& indexes) {
        IndexRanges& bare = bare_[{record->VolSessionTime, record->VolSessionId}];
        for (const auto& [first, last] : indexes) bare.add(first, last);
    }
    // Tells the director, in as many lines as it takes; those with the words "bare" and "damaged" first:
    //    Progress Job=<name> sent VolSessionId=5 VolSessionTime=1700000000 FileIndex=1-35,40-62
    void report(SD_JCR* jcr) const;

private:
    using Sessions = std::map<std::pair<uint32_t, uint32_t>, IndexRanges>; // by the time and the id of the session
    static void report(SD_JCR* jcr, const char* word, const Sessions& sessions);
    Sessions sessions_, bare_, damaged_;
};
