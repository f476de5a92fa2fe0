// Requests that are passed on to storage servers.
#include <algorithm>
#include <cstring>

#include "cats/mgmt.h"
#include "director/mgmt/relay/relay.h"
#include "lib/core/list.h"
#include "lib/core/system.h"
#include "lib/job/jobtext.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"

using namespace NET_PROTO;

namespace {

enum { NO_CONNECTION = 1013, NOT_SENT = 1024 };

// Types of the daemon's management lines
enum MasterType : int {
    SERVER_INFO = 1,
    RESTART = 2,
    DEVICES = 3,
    ADD_DISK = 4,
    DELETE_DISK = 5,
    DISK_SIZE = 6,
    DISK_FILES = 7,
    DELETE_FILE = 8,
    TAPE_SCAN = 9, // those of tape libraries follow each other, as do the console's command types
    TAPE_LIST = 13,
    ADD_CLOUD = 14,
};

template<class Request>
RelayOrder order_for(const Request& request, int type, std::string command, int refused) {
    return {.kind = DaemonKind::storage,
            .address = text_of(request.serverip()),
            .port = text_of(request.serverport()),
            .type = type,
            .command = std::move(command),
            .errors = {NO_CONNECTION, NOT_SENT, refused}};
}

std::string user(int32_t userid) {
    return "userid=" + std::to_string(userid);
}

template<class Request, class Reply, class Work>
int answer_relayed(UAContext* ua, uint32_t code, const ExchangeTexts& texts, Work work) {
    return answer_request<Request, Reply, device_process_retinfo<Reply>>(ua, code, texts, work);
}

// The requests whose answer is only "ok" or "failed".
template<class Request, class Reply, class Command>
int pass_on(UAContext* ua, uint32_t code, const ExchangeTexts& texts, int type, int refused, bool secret,
            Command command) {
    return answer_relayed<Request, Reply>(ua, code, texts, [&](const Request& request, Reply&) {
        RelayOrder order = order_for(request, type, without_blanks(command(request)), refused);
        order.secret = secret;
        return relay(ua, order, [](const char*) {});
    });
}

constexpr ExchangeTexts texts_of(const char* parse_failed, const char* request, const char* reply, const char* done,
                                 bool needs_catalog = false) {
    return {
        .parse_failed = parse_failed, .request = request, .reply = reply, .done = done, .needs_catalog = needs_catalog};
}

} // namespace

int process_search_deviceserver_request(UAContext* ua) {
    static constexpr ExchangeTexts texts =
        texts_of("Parse the search deviceserver message failed.", "SearchResStorageServerReq",
                 "SearchResStorageServerResp", "Get deviceinfo success.");
    using Request = SearchResStorageServerReq;
    using Reply = SearchResStorageServerResp;
    constexpr int REFUSED = 1025;
    return answer_relayed<Request, Reply>(ua, 0x0028, texts, [&](const Request& request, Reply& reply) {
        RelayOrder order = order_for(request, SERVER_INFO, "\"\"", REFUSED);
        bool complete = false;
        SearchStorageServer* found = reply.mutable_searchstorageserver();
        int error = relay(ua, order, [&](const char* line) {
            if (!read_description(ua, line, found)) return;
            found->set_ipaddr(order.address);
            found->set_port(order.port);
            complete = true;
        });
        return error || complete ? error : failure("Get deviceinfo failed.", REFUSED);
    });
}

int process_reboot_deviceserver_request(UAContext* ua) {
    static constexpr ExchangeTexts texts =
        texts_of("Parse the reboot deviceserver message failed.", "RebootStorageServerReq", "RebootStorageServerResp",
                 "Reboot deviceserver success.");
    using Request = RebootStorageServerReq;
    return answer_relayed<Request, RebootStorageServerResp>(ua, 0x0044, texts, [&](const Request& request, auto&) {
        RelayOrder order = order_for(request, RESTART, "\"\"", 1026);
        order.end_is_success = true;
        if (int error = relay(ua, order, [](const char*) {})) return error;
        bmicrosleep(3, 0); // the daemon that goes must not be taken for the one that comes
        for (int times = 1; times <= 5; times++) {
            LOGMSG(AL_DEBUG, "reconect server times:%d", times);
            bool back =
                connect_deviceserver(ua, order.address.c_str(), static_cast<uint32_t>(atoi(order.port.c_str())));
            distconnect_deviceserver(ua);
            if (back) return static_cast<int>(MGMT_OK);
            bmicrosleep(10, 0);
        }
        return failure("Reboot deviceserver fail.", NO_CONNECTION);
    });
}

namespace {

// Cuts the last word off, if it is a number. A name or path in front of it may have blanks.
bool take_number(std::string& line, const char* before, int64_t& number) {
    line.erase(line.find_last_not_of(" \r\n") + 1);
    size_t at = line.rfind(before);
    if (at == std::string::npos) return false;
    const std::string digits = line.substr(at + strlen(before));
    if (!is_an_integer(digits.c_str())) return false;
    number = str_to_int64(digits.c_str());
    line.resize(at);
    return true;
}

// "NAME TYPE PATH TOTAL FREE". Other lines are passed over.
void add_device(std::string line, GetDeviceInfoResp& reply) {
    int64_t total, unused;
    if (!take_number(line, " ", unused) || !take_number(line, " ", total)) return;
    size_t type = line.find(' '), path = line.find(' ', type + 1);
    if (type == std::string::npos || path == std::string::npos) return;
    DeviceInfo* device = reply.add_deviceinfo();
    device->set_devicename(line.substr(0, type));
    device->set_mediatype(line.substr(type + 1, path - type - 1));
    device->set_devicepath(line.substr(path + 1));
    device->set_totalsize(total);
    device->set_freesize(unused);
}

} // namespace

int process_get_all_deviceinfo_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = texts_of("Parse the get all deviceinfo message failed.", "GetDeviceInfoReq",
                                                    "GetDeviceInfoResp", "Get all deviceinfo success.");
    return answer_relayed<GetDeviceInfoReq, GetDeviceInfoResp>(
        ua, 0x0045, texts, [&](const GetDeviceInfoReq& request, GetDeviceInfoResp& reply) {
            return relay(ua, order_for(request, DEVICES, user(request.userid()), 1027),
                         [&](const char* line) { add_device(line, reply); });
        });
}

int process_add_diskdevice_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = texts_of("Parse the add diskdevice message failed.", "AddDiskDeviceReq",
                                                    "AddDiskDeviceResp", "Add disk device success.");
    return pass_on<AddDiskDeviceReq, AddDiskDeviceResp>(
        ua, 0x0046, texts, ADD_DISK, 1028, false, [](const AddDiskDeviceReq& request) {
            return "devname=" + text_of(request.devicename()) + " devpath=" + text_of(request.devicepath()) + " " +
                   user(request.userid());
        });
}

int process_add_clouddevice_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = texts_of("Parse the add diskdevice message failed.", "AddCloudDeviceReq",
                                                    "AddCloudDeviceResp", "Add disk device success.");
    return pass_on<AddCloudDeviceReq, AddCloudDeviceResp>(
        ua, 0x0151, texts, ADD_CLOUD, 1028, true, [](const AddCloudDeviceReq& request) {
            return "devname=" + text_of(request.cloud_devname()) + " devobj=" + text_of(request.cloud_devobj()) +
                   " type=" + std::to_string(request.cloud_type()) + " keyinfo=" + text_of(request.cloud_keyinfo()) +
                   " " + user(request.userid());
        });
}

int process_del_diskdevice_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = texts_of("Parse the del diskdevice message failed.", "DelDiskDeviceReq",
                                                    "DelDiskDeviceResp", "Del disk device success.");
    return pass_on<DelDiskDeviceReq, DelDiskDeviceResp>(
        ua, 0x0047, texts, DELETE_DISK, 1029, false, [](const DelDiskDeviceReq& request) {
            return "devname=" + text_of(request.devicename()) + " " + user(request.userid());
        });
}

int process_get_diskdevicesize_request(UAContext* ua) {
    static constexpr ExchangeTexts texts =
        texts_of("Parse the get diskdevicesize message failed.", "GetDiskDeviceSizeReq", "GetDiskDeviceSizeResp",
                 "Get diskdevicesize success.");
    using Request = GetDiskDeviceSizeReq;
    using Reply = GetDiskDeviceSizeResp;
    return answer_relayed<Request, Reply>(ua, 0x0048, texts, [&](const Request& request, Reply& reply) {
        RelayOrder order = order_for(request, DISK_SIZE, "devpath=" + text_of(request.devicepath()), 1030);
        return relay(ua, order, [&](const char* line) {
            std::string text = line;
            size_t comma = text.find(','), second = text.find(",free=");
            if (!text.starts_with("total=") || second == std::string::npos) return;
            text.erase(text.find_last_not_of("\r\n") + 1);
            reply.set_totalspace(text.substr(6, comma - 6));
            reply.set_freespace(text.substr(second + 6));
        });
    });
}

namespace {

// What the catalog knows of a file in a device's folder.
void add_volume(UAContext* ua, const char* server, DiskFileInfo* file) {
    MEDIA_DBR mr;
    copy_text(mr.VolumeName, file->filename());
    bstrncpy(mr.StorageServer, server);
    if (db_get_disk_media_labelinfo_record(ua->jcr, ua->db, &mr)) {
        file->set_medianame(file->filename());
        file->set_poolname(mr.PoolName);
        file->set_mediacapacity(short_size(mr.VolCapacityBytes));
        file->set_nmediacapacity(static_cast<int64_t>(mr.VolCapacityBytes));
    } else {
        file->set_medianame("---");
        file->set_poolname("---");
        file->set_mediacapacity("---");
        file->set_nmediacapacity(0);
    }
}

} // namespace

int process_get_diskfileinfo_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = texts_of("Parse the get diskfileinfo message failed.", "GetDiskFileInfoReq",
                                                    "GetDiskFileInfoResp", "Get diskfileinfo success.", true);
    using Request = GetDiskFileInfoReq;
    using Reply = GetDiskFileInfoResp;
    return answer_relayed<Request, Reply>(ua, 0x0049, texts, [&](const Request& request, Reply& reply) {
        std::string folder = text_of(request.devicepath()), server = text_of(request.servername());
        RelayOrder order = order_for(request, DISK_FILES, "devpath=" + folder, 1031);
        if (!folder.ends_with('/')) folder += '/';
        return relay(ua, order, [&](const char* line) {
            constexpr char NAME[] = "filename=", SIZE[] = " filesize=";
            std::string text = line;
            int64_t bytes;
            size_t at;
            if (!take_number(text, " nfilesize=", bytes) || !text.starts_with(NAME) ||
                (at = text.rfind(SIZE)) == std::string::npos)
                return;
            std::string name = text.substr(strlen(NAME), at - strlen(NAME)), size = text.substr(at + strlen(SIZE));
            size.erase(size.find_last_not_of(' ') + 1);
            unbash_spaces(size.data());
            DiskFileInfo* file = reply.add_diskfileinfo();
            file->set_filename(name);
            file->set_filesize(size);
            file->set_nfilesize(bytes);
            file->set_filepath(folder + name);
            add_volume(ua, server.c_str(), file);
        });
    });
}

int process_del_diskmediafile_request(UAContext* ua) {
    static constexpr ExchangeTexts texts =
        texts_of("Parse the del diskmediafile message failed.", "DelDiskMediaFileReq", "DelDiskMediaFileResp",
                 "del diskmediafile success.");
    return pass_on<DelDiskMediaFileReq, DelDiskMediaFileResp>(
        ua, 0x0050, texts, DELETE_FILE, 1032, false,
        [](const DelDiskMediaFileReq& request) { return "filepath=" + text_of(request.filepath()); });
}

// --- Tape libraries -----------------------------------------------------------------------------------------------------

namespace {

void add_labels(UAContext* ua, int32_t userid, TapeManagerCmdResp& reply) {
    MEDIA_DBR filter;
    filter.UserId = static_cast<uint32_t>(userid);
    alist rows(100);
    if (!db_get_tape_media_labelinfo_record(ua->jcr, ua->db, &rows, &filter)) return;
    for (int i = 0; i < rows.size(); i++) {
        auto* mr = static_cast<const MEDIA_DBR*>(rows.get(i));
        LOGMSG(AL_DEBUG, "tapelabelinfo VolumeName=%s Barcode=%s Pool=%s.", mr->VolumeName, mr->Barcode, mr->PoolName);
        TapeLabelInfo* label = reply.add_tapelabelinfo();
        label->set_barcode(mr->Barcode);
        label->set_labelname(mr->VolumeName);
        label->set_labelpool(mr->PoolName);
    }
}

} // namespace

int process_tapemanager_cmd_request(UAContext* ua) {
    static constexpr ExchangeTexts texts = texts_of("Parse the tapemanagercmd message failed.", "TapeManagerCmdReq",
                                                    "TapeManagerCmdResp", "tapemanagercmd success.", true);
    using Request = TapeManagerCmdReq;
    using Reply = TapeManagerCmdResp;
    return answer_relayed<Request, Reply>(ua, 0x0055, texts, [&](const Request& request, Reply& reply) {
        if (request.cmdtype() < 1 || request.cmdtype() > TAPE_LIST - TAPE_SCAN + 1) {
            LOGMSG(AL_DEBUG, "Invalid cmdtype=%d.", request.cmdtype());
            return static_cast<int>(NO_CONNECTION);
        }
        const int type = TAPE_SCAN + request.cmdtype() - 1;
        std::string command;
        if (type != TAPE_SCAN) command = "devname=" + text_of(request.devname());
        if (type != TAPE_SCAN && type != TAPE_LIST) command += " cmdparam=" + text_of(request.cmdparam());
        if (type == TAPE_LIST) add_labels(ua, request.userid(), reply);
        return relay(ua, order_for(request, type, without_blanks(command), 1032), [&](const char* line) {
            reply.add_logcontext(line);
            reply.add_resultcontext(line);
        });
    });
}
