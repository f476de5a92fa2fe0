// The lines that tell the director what a restore has sent.
#include "storage/volume/sent_files.h"

#include <string>

#include "storage/storage.h"

void SentFiles::report(SD_JCR* jcr) const {
    report(jcr, "bare", bare_);
    report(jcr, "damaged", damaged_);
    // With nothing sent, one made-up session 0/0 without ranges still yields a "sent" line, its
    // FileIndex empty.
    report(jcr, "sent", sessions_.empty() ? Sessions{{{0, 0}, {}}} : sessions_);
}

void SentFiles::report(SD_JCR* jcr, const char* word, const Sessions& sessions) {
    constexpr size_t LONGEST_TEXT = 4000;
    auto send = [jcr, word](const auto& session, const std::string& indexes) {
        // The key holds the time first, so the id is its second half.
        jcr->dir_bsock->fsend("Progress Job=%s %s VolSessionId=%u VolSessionTime=%u FileIndex=%s\n", jcr->Job, word,
                              session.second, session.first, indexes.c_str());
    };
    for (const auto& [session, indexes] : sessions) {
        std::string text;
        for (const auto& [first, last] : indexes) {
            // Checked before a range is added: a line may pass the limit by one range, but none is
            // cut in two.
            if (text.size() > LONGEST_TEXT) {
                send(session, text);
                text.clear();
            }
            text += (text.empty() ? "" : ",") + std::to_string(first);
            if (last != first) text += "-" + std::to_string(last);
        }
        // Never empty after a split, since a range always follows the clearing.
        send(session, text);
    }
}
