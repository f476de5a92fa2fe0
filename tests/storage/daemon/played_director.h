// A director with a small catalog, for jobs that run inside the test's process: it sends the job's request and answers
// what the storage daemon asks. Included by one file of a test program.
#pragma once
#include <map>
#include <mutex>
#include <regex>

#include "lib/job/jobtext.h"
#include "support/sd_harness.h"

// The volumes of each pool, shared by all directors of the test.
class Catalog {
public:
    void clear() {
        std::lock_guard guard(mutex_);
        volumes_.clear();
    }
    void add(const std::string& pool, const std::string& volume) {
        std::lock_guard guard(mutex_);
        volumes_.push_back({pool, volume, "0"});
    }
    // The answer to a request, or "" when none is expected.
    std::string answer(const std::string& line) {
        static const std::regex job_volume("CatReq Job=\\S+ (GetVolInfo|UpdateMedia) VolName=(\\S+) .*");
        static const std::regex find("CatReq Job=\\S+ FindMedia=(\\d+) pool_name=(\\S+) .*");
        static const std::regex bytes(".* VolBytes=(\\d+) .*");
        std::string text = line.substr(0, line.find('\n'));
        std::smatch match, number;
        std::lock_guard guard(mutex_);
        if (std::regex_match(text, match, job_volume)) {
            for (Volume& volume : volumes_) {
                if (volume.name != match[2]) continue;
                if (std::regex_match(text, number, bytes)) volume.bytes = number[1];
                return volume_line(volume);
            }
            return "1997 Volume not in catalog.\n";
        }
        if (std::regex_match(text, match, find)) {
            int index = std::stoi(match[1]);
            for (const Volume& volume : volumes_) {
                if (volume.pool == match[2] && --index == 0) return volume_line(volume);
            }
            return "1901 No Media.\n";
        }
        return text.find(" CreateJobMedia ") != std::string::npos ? "1000 OK CreateJobMedia\n" : "";
    }

private:
    struct Volume {
        std::string pool, name, bytes;
    };
    static std::string volume_line(const Volume& volume) {
        return "1000 OK VolName=" + volume.name + " VolJobs=0 VolFiles=0 VolBlocks=0 VolBytes=" + volume.bytes +
               " VolMounts=0 VolErrors=0 VolWrites=0 MaxVolBytes=0 VolCapacityBytes=0 VolStatus=Append Slot=0 "
               "MaxVolJobs=0 MaxVolFiles=0 InChanger=0 VolReadTime=0 VolWriteTime=0 EndFile=0 EndBlock=0 VolParts=0 "
               "LabelType=0 MediaId=1 ScratchPoolId=0\n";
    }
    std::mutex mutex_;
    std::vector<Volume> volumes_;
};
inline Catalog catalog;

inline std::string storage_line(const std::string& pool, bool append, const std::string& media_type = "Disk") {
    return "use storage=st media_type=" + media_type + " pool_name=" + pool +
           " pool_type=Backup append=" + (append ? "1" : "0") + " copy=0 stripe=0\n";
}

// A job of the daemon with its director.
class PlayedJob {
public:
    explicit PlayedJob(uint32_t JobId, bool prefer_mounted = true) {
        int ends[2];
        if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) abort();
        sockaddr_storage nobody{};
        auto* address = reinterpret_cast<sockaddr*>(&nobody);
        jcr = new_jcr<SD_JCR>(stored_free_jcr);
        pthread_cond_init(&jcr->job_start_wait, nullptr);
        BSOCK* director = init_bsock(jcr, ends[0], "director", "test", 0, address);
        jcr->lock(); // the watchdog looks at a job's connections
        jcr->dir_bsock = director;
        jcr->unlock();
        jcr->set_job_name(("job." + std::to_string(JobId)).c_str());
        jcr->setJobType(JT_BACKUP);
        jcr->PreferMountedVols = prefer_mounted;
        set_job_key(jcr, "key");
        jcr->JobId = JobId;
        socket_ = init_bsock(nullptr, ends[1], "storage", "test", 0, address);
        requests_ = init_bsock(nullptr, dup(ends[1]), "storage", "test", 0, address);
        director_ = std::thread([this] { serve(); });
    }
    ~PlayedJob() { end(); }
    PlayedJob(const PlayedJob&) = delete;
    PlayedJob& operator=(const PlayedJob&) = delete;

    // Frees the job, and all that it holds.
    void end() {
        if (jcr) free_jcr(jcr);
        jcr = nullptr;
        if (director_.joinable()) director_.join();
        for (BSOCK** socket : {&socket_, &requests_}) {
            if (*socket) (*socket)->destroy();
            *socket = nullptr;
        }
    }

    // Runs the request as the daemon's command loop does. Lines are separated by BNET_EOD where "" stands.
    bool use(const std::vector<std::string>& lines) {
        {
            std::lock_guard guard(sending_);
            for (const std::string& line : lines) {
                line.empty() ? requests_->signal(BNET_EOD)
                             : requests_->send_data(line.data(), static_cast<int32_t>(line.size()));
            }
        }
        jcr->my_thread_id = pthread_self();
        jcr->set_killable(true);
        bool ok = jcr->dir_bsock->recv() > 0 && use_cmd(jcr);
        jcr->set_killable(false);
        return ok;
    }
    bool append_to(const std::vector<std::string>& devices, const std::string& pool = "A") {
        return use(request(devices, storage_line(pool, true)));
    }
    bool read_from(const std::vector<std::string>& devices) { return use(request(devices, storage_line("A", false))); }

    // What came from the daemon: replies and job messages. After end() all of them.
    std::vector<std::string> replies() {
        std::lock_guard guard(received_);
        return replies_;
    }

    SD_JCR* jcr;
    std::atomic<bool> silent = false; // the director answers nothing any more

private:
    static std::vector<std::string> request(const std::vector<std::string>& devices, const std::string& storage) {
        std::vector<std::string> lines{storage};
        for (std::string device : devices) {
            bash_spaces(device.data());
            lines.push_back("use device=" + device + "\n");
        }
        lines.insert(lines.end(), {"", ""});
        return lines;
    }
    void serve() {
        while (!socket_->is_stop()) {
            int32_t length = socket_->recv();
            if (length <= 0) continue;
            std::string line(socket_->msg, static_cast<size_t>(length));
            std::string answer = catalog.answer(line);
            if (answer.empty() || silent) {
                std::lock_guard guard(received_);
                replies_.push_back(line);
            } else {
                std::lock_guard guard(sending_);
                socket_->send_data(answer.data(), static_cast<int32_t>(answer.size()));
            }
        }
    }

    BSOCK* socket_;   // the director's thread
    BSOCK* requests_; // the same connection, for the test's thread
    std::thread director_;
    std::mutex sending_, received_;
    std::vector<std::string> replies_;
};

inline DEVICE* device(const std::string& name) {
    for (DEVRES* resource = next_device(nullptr); resource; resource = next_device(resource)) {
        if (name == resource->hdr.name) return resource->dev;
    }
    return nullptr;
}
