// Bootstrap records as the files that storage daemons read, and as the list of volumes that an operator sees before a
// restore. One block for each stretch of a volume:
//
//    Storage="File"                  which storage daemon; only the director reads this line
//    Volume="Vol0001"
//    MediaType="Disk"
//    FileRegex=^/etc                 when there is one
//    Device="Disk1"                  of the Storage, when it is configured
//    Slot=3                          in an autochanger
//    VolSessionId=7
//    VolSessionTime=1700000000
//    VolAddr=200-5000
//    FileIndex=3-5                   one line for each wanted range
//    Exclude=4 /etc/a%20link         its name is left out: it is read for the data of this link (linked_data.h)
//    Count=3
//
// Backups in a cloud have no such blocks: their file lists the objects, a line for each.
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "applog/clog.h"
#include "director/console/console.h"
#include "director/job/bootstrap.h"
#include "director/job/linked_data.h"
#include "director/job/restore_check.h"
#include "lib/core/memory.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"

namespace {

// Every record in the order in which it is to be read: that of the list of JobIds, or of the chain when there is none.
template<class F>
void for_each_record(const BootstrapRequest& request, F use) {
    if (!request.JobIds || !*request.JobIds) {
        for (RBSR* record = request.bsr; record; record = record->next) use(record);
        return;
    }
    const char* position = request.JobIds;
    for (uint32_t JobId; get_next_jobid_from_list(&position, &JobId) > 0;) {
        for (RBSR* record = request.bsr; record; record = record->next) {
            if (record->JobId == JobId) use(record);
        }
    }
}

std::string first_device(UAContext* ua, const char* storage) {
    if (!*storage) return "";
    const auto* store = reinterpret_cast<const STORE*>(find_resource(ua->jcr->config, R_STORAGE, storage));
    return store && store->device && !store->device->empty() ? static_cast<const char*>(store->device->get(0)) : "";
}

// --- Blocks ---------------------------------------------------------------------------------------------------------

class BlockWriter {
public:
    BlockWriter(UAContext* ua, BootstrapRequest& request, FILE* file) : ua_(ua), request_(request), file_(file) {}

    // The number of files.
    uint32_t write() {
        for_each_record(request_, [this](RBSR* record) {
            last_index_ = 0;
            for (int i = 0; i < record->NumVolParams; i++) write_stretch(record, record->VolParams[i]);
        });
        return total_;
    }

private:
    void write_stretch(const RBSR* record, VOL_PARAMS& part) {
        auto first = static_cast<int32_t>(part.FirstIndex), last = static_cast<int32_t>(part.LastIndex);
        const RBSR_RANGE* range = record->FileIndexes;
        while (range && range->last < first) range = range->next;
        if (!range || range->first > last) {
            *part.VolumeName = 0; // nothing of it is read
            return;
        }
        if (!request_.store) {
            find_storage_resource(ua_, request_, part.Storage, part.MediaType);
            LOGMSG(AL_DEBUG, "find_storage_resource:%s.", part.Storage);
        }
        replace_missing_storage(part);
        write_place(record, part);
        uint32_t count = 0;
        for (; range && range->first <= last; range = range->next) {
            count += write_range(std::max(range->first, first), std::min(range->last, last));
        }
        if (record->linked_data) {
            auto& data = *record->linked_data;
            for (auto file = data.lower_bound(first); file != data.end() && file->first <= last; ++file) {
                if (file->second.empty()) continue;
                fprintf(file_, "Exclude=%d %s\n", file->first, coded_name(file->second).c_str());
            }
        }
        fprintf(file_, "Count=%u\n", count);
        total_ += count;
    }

    // Volumes outlive the name of their Storage: then one that has the same media reads them.
    void replace_missing_storage(VOL_PARAMS& part) {
        const ConfigGeneration* config = ua_->jcr->config;
        if (!*part.Storage || !request_.store || find_resource(config, R_STORAGE, part.Storage)) return;
        auto has_media = [&part](const STORE* store) { return strcmp(store->mediatype, part.MediaType) == 0; };
        const STORE* chosen = request_.store;
        for (RES* res = first_resource(config, R_STORAGE); res && !has_media(chosen); res = res->next) {
            const auto* store = reinterpret_cast<const STORE*>(res);
            if (has_media(store)) chosen = store;
        }
        bstrncpy(part.Storage, chosen->hdr.name);
    }

    void write_place(const RBSR* record, const VOL_PARAMS& part) {
        fprintf(file_, "Storage=\"%s\"\nVolume=\"%s\"\nMediaType=\"%s\"\n", part.Storage, part.VolumeName,
                part.MediaType);
        if (record->fileregex) {
            // The expression comes from the operator and must stay on its line: "." finds a line break as well.
            std::string pattern = record->fileregex;
            std::replace(pattern.begin(), pattern.end(), '\n', '.');
            fprintf(file_, "FileRegex=%s\n", pattern.c_str());
        }
        std::string device = first_device(ua_, part.Storage);
        if (!device.empty()) fprintf(file_, "Device=\"%s\"\n", device.c_str());
        if (part.Slot > 0) fprintf(file_, "Slot=%d\n", part.Slot);
        fprintf(file_, "VolSessionId=%u\nVolSessionTime=%u\nVolAddr=%llu-%llu\n", record->VolSessionId,
                record->VolSessionTime, part.StartAddr, part.EndAddr);
    }

    uint32_t write_range(int32_t first, int32_t last) {
        first == last ? fprintf(file_, "FileIndex=%d\n", first) : fprintf(file_, "FileIndex=%d-%d\n", first, last);
        if (first == last_index_) total_--; // the file began in the job's previous stretch
        last_index_ = last;
        return static_cast<uint32_t>(last - first) + 1;
    }

    UAContext* ua_;
    BootstrapRequest& request_;
    FILE* file_;
    uint32_t total_ = 0;
    int32_t last_index_ = 0; // written last for the current record
};

// --- Files ----------------------------------------------------------------------------------------------------------

std::string make_unique_restore_filename(UAContext* ua) {
    int argument = find_arg_with_value(ua, "bootstrap");
    ua->jcr->unlink_bsr = argument < 0;
    if (argument >= 0) return ua->argv[argument];
    static pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
    static uint32_t uniq = 0;
    MutexGuard guard(mutex);
    return std::string(working_directory) + "/" + my_name + ".restore." + std::to_string(++uniq) + ".bsr";
}

// The new, empty file, which the control job of the console keeps the name of. Null: the console knows why.
File create_file(UAContext* ua) {
    std::string name = make_unique_restore_filename(ua);
    if (!ua->jcr->RestoreBootstrap) ua->jcr->RestoreBootstrap = get_pool_memory(PM_FNAME);
    pm_strcpy(ua->jcr->RestoreBootstrap, name.c_str());
    File file(fopen(name.c_str(), "w+b"));
    if (!file) {
        berrno error;
        ua->error_msg("Unable to create bootstrap file %s. ERR=%s\n", name.c_str(), error.bstrerror());
    }
    return file;
}

// Closes the file. False: it lacks something, and the console knows.
bool finish(UAContext* ua, File file) {
    bool complete = fflush(file.get()) == 0 && !ferror(file.get());
    berrno error;
    if (fclose(file.release()) == 0 && complete) return true;
    ua->error_msg("%s: ERR=%s\n", ua->jcr->RestoreBootstrap, error.bstrerror());
    ua->error_msg("Error writing bsr file.\n");
    return false;
}

} // namespace

uint32_t write_bsr_file(UAContext* ua, BootstrapRequest& request) {
    request.failed = true;
    File file = create_file(ua);
    if (!file) return 0;
    uint32_t count = BlockWriter(ua, request, file.get()).write();
    bool complete = finish(ua, std::move(file));
    if (!note_files_without_volume(ua->jcr, ua->db, request.bsr)) {
        ua->error_msg("%s\n", db_strerror(ua->db));
        return 0;
    }
    if (!complete) return 0;
    request.failed = false;
    if (count == 0) {
        ua->info_msg("No files found to read. No bootstrap file written.\n");
        return 0;
    }
    ua->send_msg("Bootstrap records written to %s\n", ua->jcr->RestoreBootstrap);
    if (debug_wanted(10)) print_bsr(ua, request);
    return count;
}

int create_restore_bootstrap_file(DirJcr* jcr) {
    BootstrapRequest request = {};
    request.bsr = new_bsr();
    request.bsr->JobId = jcr->previous_jr.JobId;
    UAContext* ua = new_ua_context(jcr);
    int files = -1;
    if (complete_bsr(ua, request.bsr)) {
        auto* all = static_cast<RBSR_RANGE*>(bcalloc(1, sizeof(RBSR_RANGE)));
        all->first = 1;
        all->last = static_cast<int32_t>(jcr->previous_jr.JobFiles);
        request.bsr->FileIndexes = all;
        jcr->ExpectedFiles = write_bsr_file(ua, request);
        if (!request.failed) files = static_cast<int>(jcr->ExpectedFiles);
    }
    close_db(ua);
    free_ua_context(ua);
    free_bsr(request.bsr);
    return files;
}

File open_bootstrap_file(DirJcr* jcr) {
    File file(fopen(jcr->RestoreBootstrap, "re"));
    if (!file) {
        berrno error;
        Jmsg(jcr, M_FATAL, 0, "Could not open bootstrap file %s: ERR=%s\n", jcr->RestoreBootstrap, error.bstrerror());
        jcr->setJobStatus(JS_ERROR_TERMINATED);
    }
    return file;
}

uint32_t print_bsr(UAContext* ua, BootstrapRequest& request, FILE* file) {
    return BlockWriter(ua, request, file).write();
}

std::string_view next_listed_name(std::string_view& list) {
    size_t end = list.find(';');
    auto is_part_of_path = [&] { return end + 1 < list.size() && list[end + 1] != '/'; };
    while (list.starts_with('/') && end != std::string_view::npos && is_part_of_path()) end = list.find(';', end + 1);
    std::string_view name = list.substr(0, end);
    list.remove_prefix(std::min(name.size() + 1, list.size()));
    return name;
}

uint32_t write_cloud_bsr_file(UAContext* ua, BootstrapRequest&, const char* list) {
    File file = create_file(ua);
    if (!file) return 0;
    uint32_t count = 0;
    std::string_view rest = list ? list : "";
    if (LogWanted(AL_DEBUG)) {
        for (char character : rest) LOGMSG(AL_DEBUG, "*p:%c", character);
    }
    while (!rest.empty()) {
        std::string_view name = next_listed_name(rest);
        if (name.empty()) continue;
        fwrite(name.data(), 1, name.size(), file.get());
        putc('\n', file.get());
        count++;
    }
    return finish(ua, std::move(file)) ? count : 0;
}

// --- What an operator sees ------------------------------------------------------------------------------------------

void display_bsr_info(UAContext* ua, BootstrapRequest& request) {
    ua->send_msg("\n");
    ua->send_msg("The Job will require the following (*=>InChanger):\n"
                 "   Volume(s)                 Storage(s)                SD Device(s)\n"
                 "===========================================================================\n");
    std::vector<std::string> lines; // a volume may hold several stretches
    for_each_record(request, [&](const RBSR* record) {
        for (int i = 0; i < record->NumVolParams; i++) {
            const VOL_PARAMS& part = record->VolParams[i];
            if (!*part.VolumeName) continue;
            POOL_MEM line(PM_MESSAGE);
            Mmsg(line, "%c%-25s %-25s %-25s", part.InChanger && part.Slot ? '*' : ' ', part.VolumeName, part.Storage,
                 first_device(ua, part.Storage).c_str());
            if (std::find(lines.begin(), lines.end(), line.c_str()) == lines.end()) lines.push_back(line.c_str());
        }
    });
    for (const std::string& line : lines) ua->send_msg("   %s\n", line.c_str());
    if (lines.empty()) {
        ua->send_msg("No Volumes found to restore.\n");
    } else {
        ua->send_msg("\nVolumes marked with \"*\" are in the Autochanger.\n");
    }
    ua->send_msg("\n");
}
