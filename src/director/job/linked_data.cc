// Tells the client of a restore which files are read only for the data of hard links.
#include "director/job/linked_data.h"

#include "director/director.h"
#include "director/job/job_record.h"
#include "lib/net/socket.h"

bool send_linked_data(DirJcr* jcr, const std::vector<LinkedData>& files) {
    if (files.empty()) return true;
    BSOCK* client = jcr->file_bsock;
    client->fsend("accurate files=%d\n", static_cast<int>(files.size()));
    for (const LinkedData& file : files) {
        std::string entry = std::to_string(file.VolSessionId) + " " + std::to_string(file.VolSessionTime) + " " +
                            std::to_string(file.FileIndex);
        entry.append(2, '\0').append(file.link).append(1, '\0').append("0");
        client->msglen = pm_memcpy(client->msg, entry.data(), static_cast<int32_t>(entry.size()));
        if (!client->send()) return false;
    }
    return client->signal(BNET_EOD);
}
