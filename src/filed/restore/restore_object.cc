// Objects that a plug-in saved beside its files, such as its settings. The director keeps them in the catalog and gives
// them back before the files. For each one it sends three messages, and behind the last one "restoreobject end\n":
//
//    restoreobject JobId=<id> <length>,<full length>,<index>,<type>,<compression>,<file index>,<plug-in command>
//    <name>
//    <bytes>
//
// Blanks in the command are in disguise (bash_spaces); older directors leave it out, and then all plug-ins get the object.
#include <cstring>
#include <string>
#include <vector>

#include "filed/plugins/plugin_host.h"
#include "lib/core/pool.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"
#include "lib/text/codec.h"
#include "lib/text/scan.h"

static constexpr int64 MAX_EXPANSION = 1032; // of anything that zlib has compressed

static bool refuse(BSOCK* dir) {
    dir->fsend("2909 Bad RestoreObject command.\n");
    return false;
}

static bool scan_line(const BSOCK* dir, restore_object_pkt& object, POOL_MEM& command) {
    int32_t file_index;
    command.check_size(dir->msglen + 1); // no word is longer than the line
    *command.c_str() = 0;
    POOL_MEM format;
    Mmsg(format, "restoreobject JobId=%%u %%d,%%d,%%d,%%d,%%d,%%d,%%%ds", dir->msglen);
    if (bsscanf_unchecked(dir->msg, format.c_str(), &object.JobId, &object.object_len, &object.object_full_len,
                          &object.object_index, &object.object_type, &object.object_compression, &file_index,
                          command.c_str()) == 8) {
        return true;
    }
    *command.c_str() = 0;
    return bsscanf(dir->msg, "restoreobject JobId=%u %d,%d,%d,%d,%d,%d\n", &object.JobId, &object.object_len,
                   &object.object_full_len, &object.object_index, &object.object_type, &object.object_compression,
                   &file_index) == 7;
}

// Expands the object into `content`. What comes out at another length than it should is given to the plug-in all the
// same, after a message; false when there can't be anything.
static bool expand(FD_JCR* jcr, restore_object_pkt& object, std::vector<char>& content) {
    if (object.object_compression != 1) return true;
    const int64 wanted = object.object_full_len;
    const bool possible = wanted >= 0 && wanted <= MAX_EXPANSION * object.object_len;
    int length = 0;
    if (possible) {
        content.resize(static_cast<size_t>(wanted) + 100);
        length = static_cast<int>(content.size());
        int status = Zinflate(object.object, object.object_len, content.data(), length);
        DMSG(100, "Zinflate stat=%d\n", status);
    }
    if (length != wanted) {
        Jmsg(jcr, M_ERROR, 0, "Decompression failed. Len wanted=%d got=%d. Object=%s\n", object.object_full_len, length,
             object.object_name);
    }
    object.object = content.data();
    object.object_len = length;
    return possible;
}

// An object that nobody takes is lost, and the job has to say so.
static bool has_taker(FD_JCR* jcr, const restore_object_pkt& object) {
    const bool found = *object.plugin_name
                           ? select_plugin(jcr, object.plugin_name) && !is_plugin_disabled(jcr->plugin_ctx)
                           : jcr->plugin_ctx_list != nullptr;
    deselect_plugin(jcr);
    if (!found) {
        Jmsg(jcr, M_ERROR, 0, "Plugin=%s not found. Its object %s is not restored.\n", object.plugin_name,
             object.object_name);
    }
    return found;
}

bool restore_object_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    if (strcmp(dir->msg, "restoreobject end\n") == 0) {
        generate_plugin_event(jcr, bEventRestoreObject);
        return dir->fsend("2000 OK ObjectRestored\n");
    }
    restore_object_pkt object = {};
    POOL_MEM command(PM_FNAME);
    if (!scan_line(dir, object, command)) {
        pm_strcpy(jcr->errmsg, dir->msg);
        Jmsg(jcr, M_FATAL, 0, "Bad RestoreObject command: %s\n", jcr->errmsg);
        return refuse(dir);
    }
    unbash_spaces(command);
    if (dir->recv() < 0) return refuse(dir);
    std::string name = dir->msg;
    if (dir->recv() < 0) return refuse(dir);
    std::vector<char> bytes(dir->msg, dir->msg + dir->msglen); // messages of the job take its place in the connection

    object.pkt_size = object.pkt_end = sizeof(object);
    object.object_name = name.data();
    object.plugin_name = command.c_str();
    object.object = bytes.data();
    if (object.object_len < 0 || static_cast<size_t>(object.object_len) > bytes.size()) {
        Jmsg(jcr, M_ERROR, 0, "Object %s has %d bytes instead of %d, and is not restored.\n", object.object_name,
             static_cast<int>(bytes.size()), object.object_len);
        return true;
    }
    std::vector<char> content;
    if (name == "job_metadata.xml") jcr->got_metadata = true;
    if (expand(jcr, object, content) && has_taker(jcr, object))
        generate_plugin_event(jcr, bEventRestoreObject, &object);
    return true;
}
