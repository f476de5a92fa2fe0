// The tape libraries of this host: the management requests that scan for them, move and erase their tapes and tell their
// status. Outside scripts below the installation folder do what depends on the hardware:
//
//   scripts/tsg.sh                       finds the libraries; writes etc/nvchnger.conf and the links in tapelibrary/
//   scripts/stapeinfo.sh erasetape PATH  erases the tape in a drive
//   scripts/stapeinfo.sh listlib PATH    says what lies in a changer's slots and drives
//   scripts/stapeinfo.sh tapesize PATH   prints the capacity of the tape in a drive, in bytes
//
// etc/nvchnger.conf, a line for each device: "NAME PATH SERIAL" for a library, whose name contains "Change", and "NAME
// PATH WORD WORD" for a drive, whose name contains "Drive", the serial numbers of its libraries and its index at the end.
//
// Nothing here touches a tape that a job uses: loading and unloading go the way of the director's own mount commands,
// and a tape is erased only in an idle drive that is kept from everybody else meanwhile.
#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstring>
#include <fstream>
#include <set>
#include <sstream>
#include <vector>

#include "applog/clog.h"
#include "config/parse_conf.h"
#include "config/res.h"
#include "lib/core/system.h"
#include "lib/process/child.h"
#include "lib/process/install.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"
#include "storage/daemon/commands.h"
#include "storage/daemon/management/config_blocks.h"
#include "storage/daemon/management/management.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/device/autochanger.h"

struct TapeDrive {
    std::string vDrivePath; // its name, and that of its link
    std::string real_path;
    int32_t DriveIndex; // the last digit of the name
};

struct sChangerInfo {
    std::string name, real_path, ChangerSN;
    std::vector<TapeDrive> drives; // in the file's order; a drive may be in several libraries
};

static constexpr int SCRIPT_SECONDS = 300; // for scripts that nobody watches

// --- Outside programs -----------------------------------------------------------------------------------------------

static std::string base_folder() {
    char folder[256];
    if (get_base_exepath(folder, sizeof(folder))) return folder;
    LOGMSG(AL_ERROR, "get_base_exepath failed.");
    return {};
}

// As one word of a command line.
static std::string word(const std::string& text) {
    if (text.find_first_of(" \t\"'") == text.npos) return text;
    const char quote = text.find('"') == text.npos ? '"' : '\'';
    return quote + text + quote;
}

// The script's path as a word. Empty: it isn't there.
static std::string info_script(const std::string& base) {
    const std::string path = base + "/scripts/stapeinfo.sh";
    LOGMSG(AL_DEBUG, "scantapesh = %s.", path.c_str());
    if (is_file_exist(path.c_str())) return word(path);
    LOGMSG(AL_ERROR, "scantapesh = %s is not exsit.", path.c_str());
    return {};
}

// Calls take_line(line) until it returns true, and drops the rest. Returns the program's status; -1: it didn't start, and
// errno says why.
template<class F>
static int read_output(const std::string& command, int seconds, F take_line) {
    BPIPE* pipe = open_bpipe(command.c_str(), seconds, "r");
    if (!pipe) return -1;
    bool has_enough = false;
    const timespec end = deadline_in(seconds);
    OutputLines lines(pipe, [&] { return seconds > 0 && deadline_in(0).tv_sec > end.tv_sec; });
    for (std::string line; lines.next(line);) has_enough = has_enough || take_line(line);
    return close_bpipe(pipe);
}

// Its output lines are the request's.
static bool run_cmd(const std::string& command, BSOCK* connection) {
    LOGMSG(AL_DEBUG, "cmd = %s.", command.c_str());
    const int status = read_output(command, 0, [&](const std::string& line) {
        DMSG(120, "%s\n", line.c_str());
        connection->fsend("%s\n", line.c_str());
        return false;
    });
    if (status == 0) return true;
    berrno be;
    if (status < 0) {
        DMSG(120, "Runscript: %s could not execute. ERR=%s\n", command.c_str(), be.bstrerror());
        connection->fsend("Runscript: %s could not execute. ERR=%s.\n", command.c_str(), be.bstrerror());
        return false;
    }
    connection->fsend("Runscript: %s returned non-zero status=%d. ERR=%s\n", command.c_str(), be.code(status),
                      be.bstrerror(status));
    LOGMSG(AL_ERROR, "run_cmd:%s failed.", command.c_str());
    return false;
}

static bool run_scripts(const std::string& script) {
    LOGMSG(AL_DEBUG, "run_scripts:%s", script.c_str());
    if (!is_file_exist(script.c_str())) {
        LOGMSG(AL_ERROR, "open script:%s failed.", script.c_str());
        return false;
    }
    read_output(word(script), SCRIPT_SECONDS, [](const std::string& line) {
        LOGMSG(AL_TRACE, "scripts_run_result:%s", line.c_str());
        return false;
    });
    return true;
}

bool get_tape_capacity(uint64& bytes, const char* archive_device) {
    bytes = 0;
    LOGMSG(AL_TRACE, "get_tape_capacity.");
    const std::string base = base_folder();
    const std::string script = base.empty() ? "" : info_script(base);
    if (script.empty()) return false;
    const std::string command = script + " tapesize " + word(archive_device);
    LOGMSG(AL_DEBUG, "cmd = %s.", command.c_str());
    read_output(command, SCRIPT_SECONDS, [&](const std::string& line) {
        LOGMSG(AL_DEBUG, "scripts_run_result:%s", line.c_str());
        bytes = static_cast<uint64>(std::max<int64>(str_to_int64(line.c_str()), 0));
        return bytes > 0;
    });
    if (bytes > 0) LOGMSG(AL_DEBUG, "get_tape_capacity ok:%llu", bytes);
    return bytes > 0;
}

// --- The result of a scan -------------------------------------------------------------------------------------------

// They become names of resources, links and files, which the next start has to read.
static bool are_names(const std::vector<std::string>& words) {
    return std::all_of(words.begin(), words.end(), [](const std::string& text) {
        return text.size() < MAX_NAME_LENGTH &&
               std::all_of(text.begin(), text.end(), [](unsigned char c) { return isalnum(c) || strchr(":.-_/", c); });
    });
}

// What the last scan has found. False: there is no result.
static bool get_autochangerlist(std::vector<sChangerInfo>& changers) {
    const std::string base = base_folder();
    if (base.empty()) return false;
    std::ifstream file(base + "/etc/nvchnger.conf");
    LOGMSG(AL_DEBUG, "nvchnger.conf:%s.", (base + "/etc/nvchnger.conf").c_str());
    if (!file) {
        LOGMSG(AL_ERROR, "open nvchnger.conf:%s faild.", (base + "/etc/nvchnger.conf").c_str());
        return false;
    }
    std::vector<TapeDrive> drives;
    for (std::string line; std::getline(file, line);) {
        LOGMSG(AL_TRACE, "nvchnger.conf:Line=%s.", line.c_str());
        std::istringstream text(line);
        std::vector<std::string> words;
        for (std::string each; text >> each;) words.push_back(each);
        const bool is_changer = line.find("Change") != line.npos;
        const bool is_drive = !is_changer && line.find("Drive") != line.npos;
        if (is_changer && words.size() >= 3 && are_names(words)) {
            changers.push_back({words[0], words[1], words[2], {}});
        } else if (is_drive && words.size() >= 4 && are_names(words)) {
            const char last = words[0].back();
            drives.push_back({words[0], words[1], isdigit(static_cast<unsigned char>(last)) ? last - '0' : 0});
            LOGMSG(AL_TRACE, "Tape DriveIndex=%d.", drives.back().DriveIndex);
        } else {
            LOGMSG(AL_WARNING, "nvchnger.conf:Invalid Line=%s.", line.c_str());
        }
    }
    LOGMSG(AL_DEBUG, "Autochangers=%d,Tapes=%d", static_cast<int>(changers.size()), static_cast<int>(drives.size()));
    for (sChangerInfo& changer : changers) {
        std::copy_if(drives.begin(), drives.end(), std::back_inserter(changer.drives), [&](const TapeDrive& drive) {
            LOGMSG(AL_DEBUG, "pTapeInfo->vDrivePath=%s,pChangerInfo->ChangerSN=%s", drive.vDrivePath.c_str(),
                   changer.ChangerSN.c_str());
            return drive.vDrivePath.find(changer.ChangerSN) != drive.vDrivePath.npos;
        });
    }
    return true;
}

// The drives' device files may have other numbers since the last start.
void reinit_all_tapelibrary() {
    LOGMSG(AL_TRACE, "reinit_all_tapelibrary.");
    const std::string base = base_folder();
    if (base.empty()) return;
    std::vector<sChangerInfo> changers;
    if (!run_scripts(base + "/scripts/tsg.sh")) {
        LOGMSG(AL_ERROR, "run_scripts failed.");
    } else if (!get_autochangerlist(changers)) {
        LOGMSG(AL_ERROR, "get_autochangerlist failed.");
    }
    if (changers.empty()) return;
    ResLockGuard guard;
    for (const sChangerInfo& changer : changers) {
        for (const TapeDrive& drive : changer.drives) {
            for (DEVRES* device = next_device(nullptr); device; device = next_device(device)) {
                if (strcasecmp(device->media_type, "Disk") == 0 || device->hdr.name != drive.vDrivePath) continue;
                bfree_and_null(device->real_device_name);
                device->real_device_name = bstrdup(drive.real_path.c_str());
                LOGMSG(AL_DEBUG, "check after:device name=%s,tapeinfo name=%s,device realname=%s,tapeinfo=%s.",
                       device->hdr.name, drive.vDrivePath.c_str(), device->real_device_name, drive.real_path.c_str());
            }
        }
    }
}

// --- Scan -----------------------------------------------------------------------------------------------------------

// In a configuration: plain where that reads the same.
static std::string config_value(const std::string& text) {
    return text.find_first_of(" \t\"\\#;{}=,") == text.npos ? text : quoted(text);
}

// Two libraries may name one drive, which has one resource all the same.
static void write_a_tapelibrary(const sChangerInfo& changer, const std::string& base, std::set<std::string>& devices,
                                std::string& config) {
    const std::string links = base + "/tapelibrary/";
    const std::string command = word(base + "/scripts/device_scripts/mtx-changer") + " %c %o %S %a %d";
    LOGMSG(AL_DEBUG, "write_a_tapelib.");
    LOGMSG(AL_DEBUG, "change_name:%s.", changer.name.c_str());
    LOGMSG(AL_DEBUG, "change_command:%s.", command.c_str());
    LOGMSG(AL_DEBUG, "change_device:%s%s.", links.c_str(), changer.name.c_str());
    LOGMSG(AL_DEBUG, "change_realdevice:%s.", changer.real_path.c_str());
    config += "Autochanger {\n  Name = \"" + changer.name + "\"\n";
    for (const TapeDrive& drive : changer.drives) config += "  Device = " + drive.vDrivePath + "\n";
    config += "  Changer Command = " + quoted(command) + "\n  Changer Device = " + config_value(links + changer.name) +
              "\n}\n\n";
    for (const TapeDrive& drive : changer.drives) {
        if (!devices.insert(drive.vDrivePath).second) continue;
        LOGMSG(AL_DEBUG, "tape_device:%s. DriveIndex=%d.", (links + drive.vDrivePath).c_str(), drive.DriveIndex);
        config += "Device {\n  Name = " + drive.vDrivePath + "\n  Drive Index = " + std::to_string(drive.DriveIndex) +
                  "\n  Media Type = Tape\n  Archive Device = " + config_value(links + drive.vDrivePath) +
                  "\n"
                  "  AutomaticMount = yes;\n"
                  "  AlwaysOpen = no;\n"
                  "  RemovableMedia = yes;\n"
                  "  RandomAccess = no;\n"
                  "  Maximum File Size = 2GB\n"
                  "  AutoChanger = yes\n"
                  "  Autoselect = yes\n"
                  "  Block Checksum = no\n"
                  "  Maximum Concurrent Jobs = 1\n"
                  "}\n\n";
    }
}

// The names that resources of the running configuration bear.
template<class T>
static std::set<std::string> names_of(T* next(T*)) {
    std::set<std::string> names;
    for (T* resource = next(nullptr); resource; resource = next(resource)) names.insert(resource->hdr.name);
    return names;
}

// The running configuration as it was written, but for its tape libraries. `devices` and `changers` are the names that
// stay in use. False: it can't be read.
static bool copy_other_resources(std::string& config, std::set<std::string>& devices, std::set<std::string>& changers) {
    std::vector<ConfigBlock> blocks;
    if (!read_own_config(blocks)) return false;
    std::set<std::string> drives;
    for (AUTOCHANGER* changer = next_autochanger(nullptr); changer; changer = next_autochanger(changer)) {
        for (const DEVRES* drive : items_of<DEVRES>(changer->device)) drives.insert(drive->hdr.name);
    }
    devices = names_of(next_device);
    changers = names_of(next_autochanger);
    std::erase_if(blocks, [&](const ConfigBlock& block) {
        const bool is_changer = block.kind == "autochanger";
        const bool is_drive = block.kind == "device" && drives.contains(block.name);
        if (is_changer) changers.erase(block.name);
        if (is_drive) devices.erase(block.name);
        return is_changer || is_drive;
    });
    config = text_of(blocks);
    return true;
}

// Makes the configuration for the next start, which puts it in the place of the present one. `say` gets what the console
// is to know.
static bool save_new_config(const std::string& base, std::vector<std::string>& say) {
    const std::string saved = base + "/etc/dozuze-tmp.conf";
    LOGMSG(AL_DEBUG, "dozuze-tmp.conf full path:%s.", saved.c_str());
    ResLockGuard guard; // no other request changes the configuration meanwhile
    unlink(saved.c_str());
    say.push_back("Open temporary configuration file.");
    say.push_back("Update the memory data to the configuration file.");
    std::string config;
    std::set<std::string> devices, names;
    if (!copy_other_resources(config, devices, names)) {
        LOGMSG(AL_ERROR, "write_base_serverinfo failed.");
        say.push_back("Update the memory base serverinfo data to the configuration file failure.");
        return false;
    }
    say.push_back("Access to tape device configuration information.");
    std::vector<sChangerInfo> changers;
    if (!get_autochangerlist(changers)) {
        say.push_back("Access to tape device configuration information failure.");
        return false;
    }
    // A library without drives, or one that takes the name of another resource, would keep the daemon from starting.
    std::erase_if(changers, [&](const sChangerInfo& changer) {
        return changer.drives.empty() || !names.insert(changer.name).second ||
               std::any_of(changer.drives.begin(), changer.drives.end(),
                           [&](const TapeDrive& drive) { return devices.contains(drive.vDrivePath); });
    });
    if (changers.empty()) {
        LOGMSG(AL_DEBUG, "No tapelibary find.");
        say.push_back("Did not find the tape library configuration.");
        return false;
    }
    say.push_back(std::to_string(changers.size()) + " tape libraries are found.");
    say.push_back("Update the tape library device information to the configuration file.");
    for (const sChangerInfo& changer : changers) write_a_tapelibrary(changer, base, devices, config);
    if (replace_file(saved, config)) return true;
    LOGMSG(AL_ERROR, "open file:%s failed.", saved.c_str());
    say.push_back("Open temporary configuration file[" + saved + "] failed.");
    return false;
}

void update_saved_scan() {
    const std::string base = base_folder();
    std::vector<std::string> nobody_asks;
    if (is_file_exist((base + "/etc/dozuze-tmp.conf").c_str())) save_new_config(base, nobody_asks);
}

bool ScanTapeLib(BSOCK* dir, const std::string&, uint32_t&) {
    LOGMSG(AL_DEBUG, "ScanTapeLib.");
    dir->fsend("Start scanning tape library device.");
    const std::string base = base_folder();
    if (base.empty()) {
        dir->fsend("Get the program base path failure.");
        return false;
    }
    run_scripts(base + "/scripts/tsg.sh");
    std::vector<std::string> lines;
    const bool ok = save_new_config(base, lines);
    for (const std::string& line : lines) dir->fsend("%s", line.c_str());
    if (!ok) return false;
    LOGMSG(AL_DEBUG, "End scan tape library.");
    dir->fsend("End scan tape library.");
    return true;
}

// --- Tapes ----------------------------------------------------------------------------------------------------------

struct TapeRequest {
    char changer[MAX_NAME_LENGTH]; // its blanks are coded, as in the director's own commands
    int32_t drives, slot;          // of an unload: the drive's index
};

static bool scan_request(const char* name, const std::string& argument, TapeRequest& request) {
    wait_for_init_done();
    char parameter[100];
    LOGMSG(AL_DEBUG, "%s. cmd=%s", name, argument.c_str());
    if (bsscanf(argument.c_str(), "devname=%127s cmdparam=%99s", request.changer, parameter) != 2) {
        LOGMSG(AL_ERROR, "Invalid cmd format cmdbuf=%s.", argument.c_str());
        return false;
    }
    LOGMSG(AL_DEBUG, "devname=%s,cmdparam=%s", request.changer, parameter);
    if (bsscanf(parameter, "drives:%d,slot:%d", &request.drives, &request.slot) == 2) return true;
    LOGMSG(AL_ERROR, "Invalid msg format=%s", parameter);
    return false;
}

// Both run a director's own command, whose answers are the request's lines.
static bool mount_slot(BSOCK* dir, const TapeRequest& request, int drive) {
    SD_JCR* jcr = sd(dir->jcr());
    Mmsg(dir->msg, "mount %s drive=%d slot=%d", request.changer, drive, request.slot);
    const bool ok = mount_cmd_ex(jcr);
    dequeue_messages(jcr);
    LOGMSG(ok ? AL_DEBUG : AL_WARNING, "mount %s drive=%d slot=%d %s!", request.changer, drive, request.slot,
           ok ? "success" : "failed");
    return ok;
}
static bool unmount_drive(BSOCK* dir, const TapeRequest& request, int drive) {
    SD_JCR* jcr = sd(dir->jcr());
    Mmsg(dir->msg, "unmount %s drive=%d", request.changer, drive);
    const bool ok = unmount_cmd_ex(jcr);
    dequeue_messages(jcr);
    return ok;
}

bool LoadTape(BSOCK* dir, const std::string& argument, uint32_t&) {
    TapeRequest request;
    if (!scan_request("LoadTape", argument, request)) return false;
    for (int drive = request.drives - 1; drive >= 0; drive--) {
        if (mount_slot(dir, request, drive)) return true;
    }
    LOGMSG(AL_DEBUG, "load tape failed.");
    return false;
}

bool UnLoadTape(BSOCK* dir, const std::string& argument, uint32_t&) {
    TapeRequest request;
    if (!scan_request("UnLoadTape", argument, request)) return false;
    if (unmount_drive(dir, request, request.drives)) return true;
    LOGMSG(AL_DEBUG, "unload tape failed.");
    return false;
}

// The drive is kept from everybody else. Why the tape in it may not be erased; empty: it may. Its label says which volume
// it is, and that one mustn't belong to a job that writes to it or is going to read it.
static std::string find_objection(DCR* dcr, int slot) {
    DEVICE* dev = dcr->dev;
    dev->clear_slot(); // the changer itself must say so
    if (get_autochanger_loaded_slot(dcr) != slot) return "the drive holds another tape\n";
    if (!dev->open(dcr, OPEN_READ_ONLY)) return dev->bstrerror();
    const int status = read_dev_volume_label(dcr);
    dev->close();
    free_volume(dev);
    const bool is_known = status != VOL_NAME_ERROR && status != VOL_IO_ERROR && status != VOL_NO_MEDIA;
    return is_known ? "" : dcr->jcr->errmsg;
}

static bool erase_unwatched(SD_JCR* jcr, DEVICE* dev, int slot, const std::string& script) {
    DCR* dcr = new_dcr(jcr, nullptr, dev, true);
    const std::string objection = find_objection(dcr, slot);
    free_dcr(dcr);
    if (objection.empty()) return run_cmd(script + " erasetape " + word(dev->archive_name()), jcr->dir_bsock);
    jcr->dir_bsock->fsend("Nothing is erased in Device %s: %s", dev->print_name(), objection.c_str());
    return false;
}

static bool erase_in_drive(SD_JCR* jcr, DEVICE* dev, int slot, const std::string& script) {
    bool ok = false;
    dev->lock();
    const bool idle = !dev->is_busy() && !dev->is_blocked();
    if (idle) {
        WorkWithoutMutex work(dev, BST_WRITING_LABEL);
        ok = erase_unwatched(jcr, dev, slot, script);
    }
    dev->unlock();
    if (!idle) send_dir_busy_message(jcr->dir_bsock, dev);
    return ok;
}

bool EraseTape(BSOCK* dir, const std::string& argument, uint32_t&) {
    TapeRequest request;
    if (!scan_request("EraseTape", argument, request)) return false;
    const std::string base = base_folder();
    const std::string script = base.empty() ? "" : info_script(base);
    if (script.empty()) return false;
    AUTOCHANGER* changer = next_autochanger(nullptr);
    while (changer && changer->hdr.name != with_blanks(request.changer)) changer = next_autochanger(changer);
    if (!changer) return false;
    for (int index = request.drives - 1; index >= 0; index--) {
        const bool is_mounted = mount_slot(dir, request, index);
        LOGMSG(AL_DEBUG, is_mounted ? "mount ok." : "mount failed.");
        if (!is_mounted) continue;
        bool ok = false;
        for (DEVRES* drive : items_of<DEVRES>(changer->device)) {
            LOGMSG(AL_DEBUG, "ndrive=%d,drive_index=%d.", index, static_cast<int>(drive->drive_index));
            if (!drive->dev || drive->drive_index != static_cast<uint32_t>(index)) continue;
            LOGMSG(AL_DEBUG, "device_realname:%s.", drive->real_device_name ? drive->real_device_name : "");
            LOGMSG(AL_DEBUG, "device_name:%s.", drive->device_name);
            ok = erase_in_drive(sd(dir->jcr()), drive->dev, request.slot, script);
            if (ok) LOGMSG(AL_DEBUG, "Erase Ok.");
            break;
        }
        unmount_drive(dir, request, index);
        if (ok) return true;
    }
    return false;
}

bool ListTapeStatus(BSOCK* dir, const std::string& argument, uint32_t&) {
    static constexpr std::string_view field = "devname=";
    LOGMSG(AL_DEBUG, "ListTapeStatus,cmd=%s.", argument.c_str());
    if (!argument.starts_with(field)) LOGMSG(AL_ERROR, "Invalid cmd format,cmd=%s.", argument.c_str());
    const std::string name = argument.starts_with(field) ? with_blanks(argument.substr(field.size())) : "";
    LOGMSG(AL_DEBUG, "DevName=%s.", name.c_str());
    const char* path = nullptr;
    for (AUTOCHANGER* changer = next_autochanger(nullptr); changer; changer = next_autochanger(changer)) {
        if (changer->hdr.name == name) path = changer->changer_name;
    }
    if (!path) {
        LOGMSG(AL_ERROR, "find changer dirve path failed. ChangerRes=%s.", name.c_str());
        return false;
    }
    LOGMSG(AL_DEBUG, "changer drive path = %s.", path);
    const std::string base = base_folder();
    const std::string script = base.empty() ? "" : info_script(base);
    return !script.empty() && run_cmd(script + " listlib " + word(path), dir);
}
