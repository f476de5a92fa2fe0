// Tells the client of a restore which files are read only for the data of hard links.
#include "director/job/linked_data.h"

#include <charconv>
#include <cstdio>
#include <cstring>
#include <vector>

#include "director/director.h"
#include "director/job/files.h"
#include "director/job/job_record.h"
#include "lib/core/system.h"
#include "lib/net/socket.h"
#include "lib/text/scan.h"

std::string coded_name(std::string_view name) {
    std::string coded;
    for (const char letter : name) {
        const auto byte = static_cast<unsigned char>(letter);
        if (byte > ' ' && byte < 0x7F && !strchr("%\"#;", letter)) {
            coded += letter;
        } else {
            char text[4];
            snprintf(text, sizeof(text), "%%%02X", byte);
            coded += text;
        }
    }
    return coded;
}

static std::string decoded_name(std::string_view coded) {
    std::string name;
    for (size_t i = 0; i < coded.size(); i++) {
        unsigned byte = 0;
        if (coded[i] == '%' && i + 2 < coded.size() &&
            std::from_chars(coded.data() + i + 1, coded.data() + i + 3, byte, 16).ec == std::errc()) {
            name += static_cast<char>(byte);
            i += 2;
        } else {
            name += coded[i];
        }
    }
    return name;
}

bool send_linked_data(DirJcr* jcr) {
    File file(jcr->RestoreBootstrap ? fopen(jcr->RestoreBootstrap, "re") : nullptr);
    if (!file) return true; // the job fails when it reads the file
    std::vector<std::string> entries;
    std::string id, time;
    POOL_MEM line(PM_MESSAGE);
    while (bfgets(*line.addr(), file.get())) {
        strip_trailing_newline(line.c_str());
        const std::string_view text = line.c_str();
        const size_t equals = text.find('=');
        if (equals == text.npos) continue;
        const std::string_view keyword = text.substr(0, equals), value = text.substr(equals + 1);
        if (keyword == "VolSessionId") id = value;
        if (keyword == "VolSessionTime") time = value;
        const size_t blank = value.find(' ');
        if (keyword != "Exclude" || blank == value.npos) continue;
        std::string entry = id + " " + time + " " + std::string(value.substr(0, blank));
        entry.append(2, '\0').append(decoded_name(value.substr(blank + 1))).append(1, '\0').append("0");
        entries.push_back(entry);
    }
    if (entries.empty()) return true;
    BSOCK* client = jcr->file_bsock;
    client->fsend("accurate files=%d\n", static_cast<int>(entries.size()));
    for (const std::string& entry : entries) {
        client->msglen = pm_memcpy(client->msg, entry.data(), static_cast<int32_t>(entry.size()));
        if (!client->send()) return false;
    }
    return client->signal(BNET_EOD);
}
