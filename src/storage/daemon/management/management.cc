// Takes the management requests and finds their handlers.
#include "storage/daemon/management/management.h"

#include <array>

#include "applog/clog.h"
#include "lib/job/jobtext.h"
#include "lib/text/scan.h"
#include "storage/daemon/commands.h"

namespace {

struct MasterRequest {
    const char* name; // in the log
    MasterHandler* handler;
    std::array<const char*, 3> fields = {}; // between the first one and the user; only the last holds any text
};

// By their types, from 1 on.
constexpr MasterRequest REQUESTS[] = {
    {"GetServerInfo", GetServerInfo},
    {"RebootServer", RebootServer},
    {"GetAllDevice", GetAllDevice},
    {"AddDiskDevice", AddDiskDevice, {"devpath="}},
    {"DelDiskDevice", DelDiskDevice},
    {"GetDiskDeviceSize", GetDiskDeviceSize},
    {"GetDiskFileInfo", GetDiskFileInfo},
    {"DelDiskMediaFile", DelDiskMediaFile},
    {"ScanTapeDevice", ScanTapeLib},
    {"MtxLoadTape", LoadTape, {"cmdparam="}},
    {"MtxUnLoadTape", UnLoadTape, {"cmdparam="}},
    {"MtxEraseTape", EraseTape, {"cmdparam="}},
    {"ListTapeStatus", ListTapeStatus},
    {"AddCloudDevice", AddCloudDevice, {"devobj=", "type=", "keyinfo="}},
};

// A director codes all blanks of an argument, or only those inside its values. The latter stay coded.
std::string with_blanks_between_fields(const MasterRequest& request, std::string argument) {
    if (argument.find(' ') != argument.npos) return argument;
    auto separate = [&](size_t blank) {
        if (blank != argument.npos) argument[blank] = ' ';
    };
    for (const char* field : request.fields) {
        if (field) separate(argument.find(std::string("\1") + field));
    }
    separate(argument.rfind("\1userid="));
    return argument;
}

// False: the line isn't a request, or it failed. No log gets the key of a bucket.
bool serve(BSOCK* dir, const std::string& line, uint32_t& error) {
    LOGMSG(AL_TRACE, "master_cmd:%.*s", shown_length(line.c_str()), line.c_str());
    int32_t type = 0;
    char argument[1025] = "";
    // A scan without libraries has nothing behind "cmd=".
    if (bsscanf(line.c_str(), "Master type=%d cmd=%s", &type, argument) < 1 ||
        line.find(" cmd=") == std::string::npos) {
        LOGMSG(AL_ERROR, "Invalid master_cmd format:%.*s.", shown_length(line.c_str()), line.c_str());
        return false;
    }
    if (type < 1 || type > static_cast<int32_t>(std::size(REQUESTS))) {
        LOGMSG(AL_WARNING, "No handle cmdtype:%d,cmd:%.*s", type, shown_length(argument), argument);
        return false;
    }
    const MasterRequest& request = REQUESTS[type - 1];
    const std::string whole = with_blanks_between_fields(request, line.substr(line.find(" cmd=") + 5));
    LOGMSG(AL_DEBUG, "cmdtype:%d,cmd:%.*s", type, shown_length(whole.c_str()), whole.c_str());
    LOGMSG(AL_TRACE, " %s", request.name);
    LOGMSG(AL_TRACE, "Begin %s.", request.name);
    if (request.handler(dir, whole, error)) {
        LOGMSG(AL_TRACE, "End %s.", request.name);
        return true;
    }
    LOGMSG(AL_ERROR, "%s faild.", request.name);
    return false;
}

} // namespace

int handle_master_request(SD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    std::string line = dir->msg;
    line.erase(line.find_last_not_of("\r\n") + 1);
    uint32_t error = 0;
    if (serve(dir, line, error)) {
        dir->fsend("Master cmd handle ok\n");
    } else if (error != 0) {
        dir->fsend("Master cmd handle failed. ErrorNo=%d.\n", static_cast<int32_t>(error));
    } else {
        dir->fsend("Master cmd handle failed.");
    }
    return 0;
}

std::string with_blanks(std::string text) {
    unbash_spaces(text.data());
    return text;
}
