#include "storage/volume/sent_files.h"

#include <string>

#include "storage/storage.h"

void SentFiles::report(SD_JCR* jcr) const {
    constexpr size_t LONGEST_TEXT = 4000;
    auto send = [jcr](const auto& session, const std::string& indexes) {
        jcr->dir_bsock->fsend("Progress Job=%s sent VolSessionId=%u VolSessionTime=%u FileIndex=%s\n", jcr->Job,
                              session.second, session.first, indexes.c_str());
    };
    if (sessions_.empty()) send(std::pair(0u, 0u), "");
    for (const auto& [session, indexes] : sessions_) {
        std::string text;
        for (const auto& [first, last] : indexes) {
            if (text.size() > LONGEST_TEXT) {
                send(session, text);
                text.clear();
            }
            text += (text.empty() ? "" : ",") + std::to_string(first);
            if (last != first) text += "-" + std::to_string(last);
        }
        send(session, text);
    }
}
