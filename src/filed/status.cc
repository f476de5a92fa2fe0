// What the daemon is doing: a report for people ("status"), and its parts in a form that programs read (".status").
#include "filed/status.h"

#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <ctime>
#include <string>

#include "filed/filed.h"
#include "lib/core/list.h"
#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/core/times.h"
#include "lib/core/version.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"
#include "lib/process/plugin.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"

// `length` doesn't count the zero byte. A connection gets one byte more, a callback the bare
// length.
void sendit(const char* text, int length, STATUS_PKT* output) {
    if (output->bs) {
        output->bs->send_data(text, length + 1); // with the zero byte
    } else {
        output->callback(text, length, output->context);
    }
}

template<class... A>
static void print(STATUS_PKT* output, checked_format<A...> format, A... args) {
    // The line is formatted in pool memory that is released on return, so a callback that wants
    // the text for longer has to copy it.
    POOL_MEM line(PM_MESSAGE);
    int length = Mmsg(line, runtime_format(format.text), args...);
    sendit(line.c_str(), length, output);
}

// Returns the whole buffer by value, so `.text` is valid until the end of the statement that calls
// it. Don't keep the pointer.
static EditedNumber plain(uint64 value) {
    EditedNumber number;
    edit_uint64(value, number.text);
    return number;
}

// --- The daemon -----------------------------------------------------------------------------------------------------

void list_status_header(STATUS_PKT* output) {
    char started[MAX_TIME_LENGTH];
    print(output, "%s Version: %s (%s) %s %s %s %s\n", my_name, DOZUZE_VERSION, DOZUZE_RELEASE_DATE, "", host_os,
          distname, distver);
    print(output, "Daemon started %s. Jobs: run=%d running=%d.\n",
          bstrftime_nc(started, sizeof(started), daemon_start_time), num_jobs_run.load(), job_count());
    // It may also have shrunk: what was needed to read the configuration goes back to the system.
    const auto heap =
        static_cast<uint64>(std::max<int64>(static_cast<char*>(sbrk(0)) - static_cast<char*>(start_heap), 0));
    print(output, " Heap: heap=%s smbytes=%s max_bytes=%s bufs=%s max_bufs=%s\n", commas(heap).text,
          commas(sm_bytes).text, commas(sm_max_bytes).text, commas(sm_buffers).text, commas(sm_max_buffers).text);
    // The bandwidth limit is divided by 1024 for display: 2097152 is shown as 2048 kB/s.
    print(output, " Sizes: boffset_t=%d size_t=%d debug=%s trace=%d mode=%d,%d bwlimit=%skB/s\n",
          static_cast<int>(sizeof(boffset_t)), static_cast<int>(sizeof(size_t)),
          plain(static_cast<uint64>(debug_level)).text, get_trace(), 0, 0,
          commas(static_cast<uint64>(me->max_bandwidth_per_job.get()) / 1024).text);
    if (!bplugin_list || bplugin_list->empty()) return;
    std::string plugins = " Plugin: ";
    for (auto* plugin : items_of<Plugin>(bplugin_list)) {
        plugins += plugin->file;
        if (debug_level > 0 && plugin->pinfo) {
            // A plugin may come without a version, and a null must not reach std::string, which
            // can't be made from one.
            const char* version = static_cast<pInfo*>(plugin->pinfo)->plugin_version;
            plugins += std::string("(") + (version ? version : "*None*") + ")";
        }
        plugins += plugins.size() > 80 ? "\n   " : " ";
    }
    plugins += "\n";
    sendit(plugins.c_str(), static_cast<int>(plugins.size()), output);
}

// --- Running jobs ---------------------------------------------------------------------------------------------------

static uint64 per_second(uint64 bytes, utime_t seconds) {
    // Counts at least one second, so a job that has just begun causes no division by zero, and a
    // clock that was set back no negative number made huge by the cast. 500 bytes in 0 seconds are
    // 500 per second.
    return bytes / static_cast<uint64>(std::max<utime_t>(1, seconds));
}

// The rates of the whole job and of its last seconds. The latter is smoothed, and taken anew every 10 seconds.
static void list_rates(FD_JCR* jcr, utime_t now, STATUS_PKT* output) {
    constexpr utime_t SAMPLE_SECONDS = 10;
    // The first report measures from the start of the job.
    if (jcr->last_time == 0) jcr->last_time = jcr->start_time;
    const uint64 bytes = jcr->JobBytes;
    // Kept from exceeding `bytes`, since the difference in the next line is unsigned and would
    // wrap.
    const uint64 before = std::min<uint64>(jcr->LastJobBytes, bytes);
    const auto recent = static_cast<uint32_t>(per_second(bytes - before, now - jcr->last_time));
    // Without an earlier rate the new one stands in for it, so the first smoothed value equals it
    // and isn't just a third of it.
    if (jcr->LastRate == 0) jcr->LastRate = recent;
    // Two parts old rate and one part new: 900 before and 600 now give 800. The 64 bits keep the
    // doubling from overflowing.
    const auto smoothed = static_cast<uint32_t>((uint64{2} * jcr->LastRate + recent) / 3);
    print(output, "    Files=%s Bytes=%s AveBytes/sec=%s LastBytes/sec=%s Errors=%d\n    Bwlimit=%s\n",
          commas(jcr->JobFiles).text, commas(bytes).text, commas(per_second(bytes, now - jcr->start_time)).text,
          commas(smoothed).text, jcr->JobErrors.get(), commas(static_cast<uint64>(jcr->max_bandwidth)).text);
    // The sample is stored in the job, so one report changes what the next one shows, whoever
    // asks. At 10 seconds it stays, at 11 it is renewed. Reports in between measure from the same
    // old sample, so asking often doesn't smooth the rate more.
    if (now - jcr->last_time > SAMPLE_SECONDS) {
        jcr->LastRate = smoothed;
        jcr->LastJobBytes = bytes;
        jcr->last_time = now;
    }
}

static void list_files(FD_JCR* jcr, STATUS_PKT* output) {
    const uint64 examined = jcr->num_files_examined;
    const uint32_t expected = jcr->ExpectedFiles;
    // A restore that doesn't know its number of files takes the other form, which also keeps 0 out
    // of the division.
    if (jcr->is_JobType(JT_RESTORE) && expected > 0) {
        // Multiplied first, because the division drops the remainder: 199 of 200 give 99, and 100
        // is reached only when the count is full.
        print(output, "    Files: Restored=%s Expected=%s Completed=%d%%\n", commas(examined).text,
              commas(expected).text, static_cast<int>(100 * examined / expected));
    } else {
        print(output, "    Files: Examined=%s Backed up=%s\n", commas(examined).text, commas(jcr->JobFiles).text);
    }
}

// What belongs to the job's thread is copied under the record's lock, and sent without it.
struct InHand {
    std::string job;
    std::string fname;
    bool is_connected;
    int64 read_seqno;
    int fd;
};
static InHand look_at(FD_JCR* jcr) {
    // Starts with everything zero or empty. Without a connection the number and the descriptor
    // stay 0, so callers have to go by `is_connected`.
    InHand now{};
    jcr->lock();
    now.job = jcr->Job;
    // This copies the text, as the job's thread may change the name once the lock is gone.
    if (jcr->JobFiles > 0 && jcr->last_fname) now.fname = jcr->last_fname;
    if (jcr->store_bsock) {
        now.is_connected = true;
        now.read_seqno = static_cast<int64>(jcr->store_bsock->read_seqno);
        now.fd = jcr->store_bsock->m_fd;
    }
    jcr->unlock();
    return now;
}

static void list_running_jobs_plain(STATUS_PKT* output) {
    const utime_t now = time(nullptr);
    bool any = false;
    DMSG(1000, "Begin status jcr loop.\n");
    print(output, "\nRunning Jobs:\n");
    JCR* common;
    foreach_jcr(common) {
        FD_JCR* jcr = fd(common);
        char started[MAX_TIME_LENGTH];
        bstrftime_nc(started, sizeof(started), jcr->start_time);
        // A record without a job number is shown as a director's connection. It doesn't set `any`,
        // so with nothing else in the list the report still says "No Jobs running."
        if (jcr->JobId == 0) {
            print(output, "Director connected at: %s\n", started);
            continue;
        }
        any = true;
        const InHand in_hand = look_at(jcr);
        print(output, "JobId %d Job %s is running.\n", jcr->JobId.get(), in_hand.job.c_str());
        print(output, "    %s%s %s Job started: %s\n", "", job_level_to_str(jcr->getJobLevel()),
              job_type_to_str(jcr->getJobType()), started);
        list_rates(jcr, now, output);
        list_files(jcr, output);
        if (jcr->JobFiles > 0) print(output, "    Processing file: %s\n", in_hand.fname.c_str());
        if (in_hand.is_connected) {
            print(output, "    SDReadSeqNo=%lld fd=%d\n", in_hand.read_seqno, in_hand.fd);
        } else {
            print(output, "    SDSocket closed.\n");
        }
    }
    endeach_jcr(common);
    if (!any) print(output, "No Jobs running.\n");
    print(output, "====\n");
}

// Writes the same jobs as key=value lines: the first line of a job begins at the margin, its
// others with a blank. The rate is that of the whole job. list_rates isn't called, so such a query
// leaves the stored samples as they were.
static void list_running_jobs_api(STATUS_PKT* output) {
    const utime_t now = time(nullptr);
    JCR* common;
    foreach_jcr(common) {
        FD_JCR* jcr = fd(common);
        char started[MAX_TIME_LENGTH];
        bstrutime(started, sizeof(started), jcr->start_time);
        if (jcr->JobId == 0) {
            print(output, "DirectorConnected=%s\n", started);
            continue;
        }
        const InHand in_hand = look_at(jcr);
        print(output, "JobId=%d\n Job=%s\n", jcr->JobId.get(), in_hand.job.c_str());
        print(output, " VSS=%d\n Level=%c\n JobType=%c\n JobStarted=%s\n", 0, jcr->getJobLevel(), jcr->getJobType(),
              started);
        // Read once, so that Bytes and Bytes/sec in one answer agree while the job goes on.
        const uint64 bytes = jcr->JobBytes;
        print(output, " Files=%s\n Bytes=%s\n Bytes/sec=%s\n Errors=%d\n", plain(jcr->JobFiles).text, plain(bytes).text,
              plain(per_second(bytes, now - jcr->start_time)).text, jcr->JobErrors.get());
        print(output, " Files Examined=%s\n", plain(jcr->num_files_examined).text);
        if (jcr->JobFiles > 0) print(output, " Processing file=%s\n", in_hand.fname.c_str());
        if (in_hand.is_connected) {
            print(output, " SDReadSeqNo=%lld\n fd=%d\n", in_hand.read_seqno, in_hand.fd);
        } else {
            print(output, " SDSocket=closed\n");
        }
    }
    endeach_jcr(common);
}

void list_running_jobs(STATUS_PKT* output) {
    output->api != 0 ? list_running_jobs_api(output) : list_running_jobs_plain(output);
}

// --- Terminated jobs ------------------------------------------------------------------------------------------------

void list_terminated_jobs(STATUS_PKT* output) {
    // Collected first: a reader that is slow must not keep other jobs from ending.
    std::string lines[max_last_jobs];
    int count = 0;
    lock_last_jobs_list();
    for (auto* job : items_of<s_last_job>(last_jobs)) {
        // The array's size bounds the copies, whatever number of entries the list holds.
        if (count < max_last_jobs) lines[count++] = finished_job_line(*job, output->api == 1);
    }
    unlock_last_jobs_list();

    if (output->api == 0) print(output, "\nTerminated Jobs:\n");
    if (output->api == 0 && count > 0) {
        print(output, " JobId  Level    Files      Bytes   Status   Finished        Name \n");
        print(output, "%s\n", std::string(67, '=').c_str());
    }
    for (int i = 0; i < count; i++) sendit(lines[i].c_str(), static_cast<int>(lines[i].size()), output);
    if (output->api == 0) print(output, "====\n");
}

// --- The commands ---------------------------------------------------------------------------------------------------

void output_status(STATUS_PKT* output) {
    list_status_header(output);
    list_running_jobs(output);
    list_terminated_jobs(output);
}

// `output` starts zeroed, so `api` is 0 and all three parts come in the form for people. BNET_EOD
// marks the end of the answer.
bool status_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    dir->fsend("\n");
    STATUS_PKT output{};
    output.bs = dir;
    output_status(&output);
    dir->signal(BNET_EOD);
    return true;
}

static constexpr char DotStatusJob[] = "JobId=%d JobStatus=%c JobErrors=%d\n";

static void send_current_jobs(BSOCK* dir) {
    JCR* job;
    foreach_jcr(job) {
        if (job->JobId != 0) dir->fsend(DotStatusJob, job->JobId.get(), job->getJobStatus(), job->JobErrors.get());
    }
    endeach_jcr(job);
}

static void send_last_job(BSOCK* dir) {
    lock_last_jobs_list();
    auto* newest = last_jobs ? static_cast<s_last_job*>(last_jobs->last()) : nullptr;
    const bool any = newest != nullptr;
    // The copy lets the lock go before the line is sent, and nothing points into the list
    // afterwards. With an empty or absent list the director gets the "2000 OK" line and the end
    // signal, with nothing between them.
    const s_last_job job = any ? *newest : s_last_job{};
    unlock_last_jobs_list();
    if (any) dir->fsend(DotStatusJob, job.JobId, job.JobStatus, job.Errors);
}

// Sends its own BNET_EOD, so qstatus_cmd must return the result at once and not reach the signal
// at its end, which would end the answer twice.
static bool refuse(FD_JCR* jcr, const char* reason) {
    BSOCK* dir = jcr->dir_bsock;
    pm_strcpy(jcr->errmsg, dir->msg);
    Jmsg(jcr, M_FATAL, 0, "Bad .status command: %s\n", jcr->errmsg);
    dir->fsend("2900 Bad .status command, %s argument.\n", reason);
    dir->signal(BNET_EOD);
    return false;
}

bool qstatus_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    STATUS_PKT output{};
    output.bs = dir;
    char word[MAX_NAME_LENGTH];
    int32_t api = 0;
    // Three items mean the long form, such as ".status terminated api=2 api_opts=x". Otherwise the
    // scan may have filled `api` before it stopped, so it is set back to 0 before the short form,
    // such as ".status running", is tried. With the zero byte, a width of 127 needs 128 bytes in
    // each target.
    if (bsscanf(dir->msg, ".status %127s api=%d api_opts=%127s", word, &api, output.api_opts) != 3) {
        api = 0;
        if (bsscanf(dir->msg, ".status %127s\n", word) != 1 || !*word) return refuse(jcr, "missing");
    }
    unbash_spaces(word);
    // The parts asked for by name come in the form for programs, whatever `api` the line had. Only
    // "terminated" uses that number.
    output.api = 1;
    if (strcasecmp(word, "current") == 0) {
        dir->fsend("2000 OK .status\n");
        send_current_jobs(dir);
    } else if (strcasecmp(word, "last") == 0) {
        dir->fsend("2000 OK .status\n");
        send_last_job(dir);
    } else if (strcasecmp(word, "header") == 0) {
        // No "2000 OK" line goes out here, nor for "running" and "terminated": their text begins
        // at once.
        list_status_header(&output);
    } else if (strcasecmp(word, "running") == 0) {
        list_running_jobs(&output);
    } else if (strcasecmp(word, "terminated") == 0) {
        // The number from the line counts here, so 2 stays 2. A 0 or none becomes 1, as 0 would
        // bring the headings for people.
        output.api = std::max(api, 1);
        list_terminated_jobs(&output);
    } else {
        return refuse(jcr, "wrong");
    }
    dir->signal(BNET_EOD);
    return true;
}
