// What the daemon, its jobs, devices and volumes are doing: a report for people ("status"), and single sections of it
// for programs (".status").
//
// Everything is looked at while jobs go on, and nothing is sent under a lock: a slow reader must hold up nobody.
#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <ctime>
#include <string>
#include <vector>

#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/core/version.h"
#include "lib/job/jobtext.h"
#include "lib/process/plugin.h"
#include "lib/process/process.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"
#include "storage/daemon/commands.h"
#include "storage/daemon/reservation/reservation.h"
#include "storage/daemon/reservation/volume_list.h"
#include "storage/storage.h"
#include "storage/volume/spool.h"

// --- Sending --------------------------------------------------------------------------------------------------------

void sendit(const char* text, int length, STATUS_PKT* sp) {
    // A connection gets the text with its zero byte, so `text` must end in one right after
    // `length` characters. A callback gets the bare length, and it must be set whenever `bs` is
    // null.
    if (sp->bs) {
        sp->bs->send_data(text, length + 1); // with the zero byte
    } else {
        sp->callback(text, length, sp->context);
    }
}

// For callers that know the packet only as an untyped context. The cast picks the overload above;
// without it this function would call itself.
void sendit(const char* text, int length, void* sp) {
    sendit(text, length, static_cast<STATUS_PKT*>(sp));
}

static void send(STATUS_PKT* sp, const std::string& text) {
    sendit(text.c_str(), static_cast<int>(text.size()), sp);
}

// The pool memory ends with this function, so the line is returned as a string of its own.
// Pointers among the arguments need to live only as long as the call.
template<class... A>
static std::string text(checked_format<A...> format, A... args) {
    POOL_MEM line(PM_MESSAGE);
    Mmsg(line, runtime_format(format.text), args...);
    return line.c_str();
}

// The line is complete before it goes out, so each print makes exactly one call of sendit. As that
// may block on a slow reader, no lock may be held here.
template<class... A>
static void print(STATUS_PKT* sp, checked_format<A...> format, A... args) {
    send(sp, text(runtime_format(format.text), args...));
}

// Reports of other files, which may hold a lock while they write.
static void collect(const char* text, int length, void* lines) {
    // The context must be a vector of strings. Each text is copied with its given length, so the
    // reporting function may reuse its buffer at once, and the lines can be sent after its lock is
    // gone.
    static_cast<std::vector<std::string>*>(lines)->emplace_back(text, static_cast<size_t>(length));
}
static void send(STATUS_PKT* sp, const std::vector<std::string>& lines) {
    for (const std::string& line : lines) send(sp, line);
}

// Names and small values that belong to a job's thread. It may be changing them, and it may keep its device for hours:
// a name that is half the old one is better than a report that doesn't come.
__attribute__((no_sanitize("thread"), noipa)) static std::string seen(const char (&name)[MAX_NAME_LENGTH]) {
    // The copy goes byte by byte over the full length, and the last byte is set to zero. A string
    // function would look for an end that another thread may just be overwriting, and could run
    // past the array. The attributes keep the thread sanitizer quiet about this intended race and
    // the compiler from optimising across the call.
    char copy[MAX_NAME_LENGTH];
    for (size_t i = 0; i < sizeof(copy); i++) copy[i] = name[i];
    copy[sizeof(copy) - 1] = 0;
    return copy;
}
// The same for single values: one plain read, returned as a copy. Two calls may give two different
// values, so keep the result where a test and a print have to agree.
template<class T>
__attribute__((no_sanitize("thread"), noipa)) static T seen(const T& value) {
    return value;
}

// --- The daemon -----------------------------------------------------------------------------------------------------

static void list_status_header(STATUS_PKT* sp) {
    char started[MAX_TIME_LENGTH];
    print(sp, "%s Version: %s (%s) %s %s %s\n", my_name, DOZUZE_VERSION, DOZUZE_RELEASE_DATE, host_os, distname,
          distver);
    print(sp, "Daemon started %s. Jobs: run=%d, running=%d.\n",
          bstrftime_nc(started, sizeof(started), daemon_start_time), num_jobs_run.load(), job_count());
    // The distance from the remembered start to the present program break. Memory that the
    // allocator has mapped elsewhere isn't part of it, so this can be less than what the process
    // uses.
    const auto heap = static_cast<uint64>(static_cast<char*>(sbrk(0)) - static_cast<char*>(start_heap));
    // Each commas() makes a temporary with its own buffer, which lives until the end of the whole
    // statement. That is why several can stand in one call, and why their text mustn't be kept in
    // a pointer for later.
    print(sp, " Heap: heap=%s smbytes=%s max_bytes=%s bufs=%s max_bufs=%s\n", commas(heap).text, commas(sm_bytes).text,
          commas(sm_max_bytes).text, commas(sm_buffers).text, commas(sm_max_buffers).text);
    print(sp, " Sizes: boffset_t=%d size_t=%d int32_t=%d int64_t=%d mode=%d,%d\n", static_cast<int>(sizeof(boffset_t)),
          static_cast<int>(sizeof(size_t)), static_cast<int>(sizeof(int32_t)), static_cast<int>(sizeof(int64_t)), 0, 0);
    if (!bplugin_list || bplugin_list->empty()) return;
    std::string plugins = " Plugin: ";
    for (auto* plugin : items_of<Plugin>(bplugin_list)) {
        plugins += plugin->file;
        plugins += plugins.size() > 80 ? "\n   " : " ";
    }
    send(sp, plugins + "\n");
}

// --- Running jobs ---------------------------------------------------------------------------------------------------

struct DcrView {
    // False in an empty view, when the job has no such record or the record has no device. The
    // other members mean nothing then.
    bool is_there;
    std::string volume, pool, device;
    int spooling, despooling, despool_wait;
};
// Holds copies only, so that it can be printed after the job's lock has been released and its
// device records are gone.
struct JobView {
    std::string job;
    DcrView reading, writing;
    std::string socket;
};

// Call it with the job's lock held. A record may name a device resource whose DEVICE isn't there;
// the view then shows the configured device name instead.
static DcrView look_at(const DCR* dcr) {
    if (!dcr || !dcr->device) return {};
    const DEVICE* dev = dcr->dev;
    return {true,
            seen(dcr->VolumeName),
            seen(dcr->pool_name),
            dev ? dev->print_name() : dcr->device->device_name,
            seen(dcr->spooling),
            seen(dcr->despooling),
            seen(dcr->despool_wait)};
}

// The device records and connections of a job live only as long as its lock is held.
static JobView look_at(SD_JCR* jcr) {
    JobView view{};
    jcr->lock();
    view.job = jcr->Job;
    view.reading = look_at(jcr->read_dcr);
    view.writing = look_at(jcr->dcr);
    // The connection may be taken away once the lock is released, so its line is put together here
    // and sent later by list_running_jobs.
    if (const BSOCK* fd = jcr->file_bsock) {
        view.socket = text("    FDReadSeqNo=%s in_msg=%u out_msg=%d fd=%d\n", commas(fd->read_seqno).text,
                           seen(fd->in_msg_no), static_cast<int32_t>(seen(fd->out_msg_no)), seen(fd->m_fd));
    } else {
        view.socket = "    FDSocket closed\n";
    }
    jcr->unlock();
    return view;
}

// Volume, pool, device and job name come from the view. Level, type and JobId are read from the
// job only now, so they can be a little newer.
static void list_dcr(STATUS_PKT* sp, const char* what, SD_JCR* jcr, const JobView& view, const DcrView& dcr) {
    print(sp, "%s: %s %s job %s JobId=%d Volume=\"%s\"\n    pool=\"%s\" device=%s\n", what,
          job_level_to_str(jcr->getJobLevel()), job_type_to_str(jcr->getJobType()), job_name_of(view.job).c_str(),
          jcr->JobId.get(), dcr.volume.c_str(), dcr.pool.c_str(), dcr.device.c_str());
}

// The last rate is that since the previous report.
static void list_rates(STATUS_PKT* sp, SD_JCR* jcr) {
    const utime_t now = time(nullptr);
    // The first report on a job has no earlier one to compare with, so it counts from the start of
    // the run.
    if (jcr->last_time == 0) jcr->last_time = jcr->run_time;
    // Read once, because the job keeps counting while this runs. The same number has to serve for
    // the rate, for the line and as the start of the next report.
    const uint64 bytes = jcr->JobBytes;
    // Never more than `bytes`: the numbers are unsigned, and a count that had fallen would
    // otherwise give a huge difference. The rate is 0 in that case.
    const uint64 before = std::min<uint64>(jcr->LastJobBytes, bytes);
    // At least one second, for two reports within the same second or a clock that was set back.
    const uint64 seconds = std::max<utime_t>(1, now - jcr->last_time);
    const uint64 rate = (bytes - before) / seconds;
    // The first rate starts the average as it is. Averaged with 0, it would show only half.
    if (jcr->LastRate == 0) jcr->LastRate = static_cast<uint32_t>(rate);
    // With 400,000 bytes at the last report, 1,000,000 now, 30 seconds between them and a LastRate
    // of 10,000, the rate is 600,000 / 30 = 20,000 and the average (10,000 + 20,000) / 2 = 15,000.
    // The 15,000 is kept, so older rates lose half their weight with each report.
    const uint64 average = (jcr->LastRate + rate) / 2;
    print(sp, "    Files=%s Bytes=%s AveBytes/sec=%s LastBytes/sec=%s\n", commas(jcr->JobFiles).text,
          commas(bytes).text, commas(average).text, commas(rate).text);
    // These three belong to the job, not to whoever asks. Each report moves them on, so people who
    // ask in turn shorten each other's interval.
    jcr->LastRate = static_cast<uint32_t>(average);
    jcr->LastJobBytes = bytes;
    jcr->last_time = now;
}

static void list_running_jobs(STATUS_PKT* sp) {
    bool any = false;
    if (sp->api == 0) print(sp, "\nRunning Jobs:\n");
    JCR* record;
    foreach_jcr(record) {
        SD_JCR* jcr = sd(record);
        // Taken once per job, so that the tests and the lines below speak of the same moment.
        const JobView view = look_at(jcr);
        // Stands before the test for devices, as a job that waits for its client may hold none
        // yet. Such a job gets this line but doesn't count for `any`.
        if (jcr->is_JobStatus(JS_WAIT_FD)) {
            print(sp, "%s Job %s waiting for Client connection.\n", job_type_to_str(jcr->getJobType()),
                  view.job.c_str());
        }
        if (!view.reading.is_there && !view.writing.is_there) continue;
        any = true;
        if (view.reading.is_there) list_dcr(sp, "Reading", jcr, view, view.reading);
        if (view.writing.is_there) {
            list_dcr(sp, "Writing", jcr, view, view.writing);
            print(sp, "    spooling=%d despooling=%d despool_wait=%d\n", view.writing.spooling, view.writing.despooling,
                  view.writing.despool_wait);
        }
        list_rates(sp, jcr);
        send(sp, view.socket);
    }
    // Closes the walk over the jobs, and so has to come before the return that the output for
    // programs takes.
    endeach_jcr(record);
    if (sp->api != 0) return;
    if (!any) print(sp, "No Jobs running.\n");
    print(sp, "====\n");
}

static void list_jobs_waiting_on_reservation(STATUS_PKT* sp) {
    if (sp->api == 0) print(sp, "\nJobs waiting to reserve a drive:\n");
    JCR* record;
    foreach_jcr(record) {
        // Fresh for each job: the messages are collected first and sent when
        // send_drive_reserve_messages has returned, with whatever lock it takes released again.
        std::vector<std::string> lines;
        send_drive_reserve_messages(sd(record), collect, &lines);
        send(sp, lines);
    }
    endeach_jcr(record);
    if (sp->api == 0) print(sp, "====\n");
}

// --- Terminated jobs ------------------------------------------------------------------------------------------------

static void list_terminated_jobs(STATUS_PKT* sp) {
    std::vector<std::string> lines;
    // The lines are formatted under the lock, as the entries belong to the list, and sent only
    // after it. A reader that stalls thus doesn't hold up a job that wants to enter its own end.
    lock_last_jobs_list();
    for (auto* job : items_of<s_last_job>(last_jobs)) lines.push_back(finished_job_line(*job, sp->api == 1));
    unlock_last_jobs_list();

    if (sp->api == 0) print(sp, "\nTerminated Jobs:\n");
    if (sp->api == 0 && !lines.empty()) {
        print(sp, " JobId  Level    Files      Bytes   Status   Finished        Name \n");
        print(sp, "===================================================================\n");
    }
    send(sp, lines);
    if (sp->api == 0) print(sp, "====\n");
}

// --- Devices --------------------------------------------------------------------------------------------------------

static void send_device_status(DEVICE* dev, STATUS_PKT* sp) {
    // Puts a "!" before what doesn't hold: an open disk device shows "OPENED !TAPE".
    auto no = [](bool is) { return is ? "" : "!"; };
    if (debug_level >= 5) {
        auto cap = [&](uint32_t bit) { return no(dev->has_cap(bit)); };
        print(sp, "Configured device capabilities:\n");
        print(sp, "  %sEOF %sBSR %sBSF %sFSR %sFSF %sEOM %sREM %sRACCESS %sAUTOMOUNT %sLABEL %sANONVOLS %sALWAYSOPEN\n",
              cap(CAP_EOF), cap(CAP_BSR), cap(CAP_BSF), cap(CAP_FSR), cap(CAP_FSF), cap(CAP_EOM), cap(CAP_REM),
              cap(CAP_RACCESS), cap(CAP_AUTOMOUNT), cap(CAP_LABEL), cap(CAP_ANONVOLS), cap(CAP_ALWAYSOPEN));
    }
    // One copy for all flags tested by bit, so these agree with one another. Those asked through
    // methods are read separately and may already be newer.
    const uint32_t state = dev->state;
    print(sp, "Device state:\n");
    print(sp, "  %sOPENED %sTAPE %sLABEL %sMALLOC %sAPPEND %sREAD %sEOT %sWEOT %sEOF %sNEXTVOL %sSHORT %sMOUNTED\n",
          no(dev->is_open()), no(dev->is_tape()), no(dev->is_labeled()), no(state & ST_MALLOC), no(dev->can_append()),
          no(dev->can_read()), no(dev->at_eot()), no(state & ST_WEOT), no(dev->at_eof()), no(state & ST_NEXTVOL),
          no(state & ST_SHORT), no(state & ST_MOUNTED));
    print(sp, "  num_writers=%d reserves=%d block=%d\n", dev->num_writers.get(), dev->num_reserved(), dev->blocked());

    std::string ids;
    // Guards the list of attached records while it is walked. Only the string is built meanwhile,
    // and the printing waits for the unlock. Jobs 12 and 15 give "12,15", and a record without a
    // job is left out.
    dev->Lock_dcrs();
    for (const DCR* dcr : dev->attached_dcrs) {
        if (dcr->jcr) ids += text(runtime_format(ids.empty() ? "%d" : ",%d"), dcr->jcr->JobId.get());
    }
    dev->Unlock_dcrs();
    print(sp, "Attached JobsIds: %s\n", ids.c_str());

    print(sp, "Device parameters:\n");
    print(sp, "  Archive name: %s Device name: %s\n", dev->archive_name(), dev->name());
    print(sp, "  File=%u block=%u\n", dev->file.get(), dev->block_num.get());
    print(sp, "  Min block=%u Max block=%u\n", dev->min_block_size, seen(dev->max_block_size));
}

// The jobs that wait for an operator. One that does sleeps without the device's lock, so its record stands still here.
static std::string waiting_jobs(DEVICE* dev) {
    std::string lines;
    // The device's lock comes first, then that of its list, and they are released in reverse. Both
    // are free again before the caller sends the text.
    dev->lock();
    dev->Lock_dcrs();
    // Several jobs may wait for the same device, and each adds its own paragraph.
    for (const DCR* dcr : dev->attached_dcrs) {
        if (!dcr->jcr) continue;
        if (dcr->jcr->is_JobStatus(JS_WAIT_MOUNT)) {
            lines += text("    Device is BLOCKED waiting for mount of volume \"%s\",\n       Pool:        %s\n"
                          "       Media type:  %s\n",
                          seen(dcr->VolumeName).c_str(), seen(dcr->pool_name).c_str(), seen(dcr->media_type).c_str());
        } else if (dcr->jcr->is_JobStatus(JS_WAIT_MEDIA)) {
            lines += text("    Device is BLOCKED waiting to create a volume for:\n       Pool:        %s\n"
                          "       Media type:  %s\n",
                          seen(dcr->pool_name).c_str(), seen(dcr->media_type).c_str());
        }
    }
    dev->Unlock_dcrs();
    dev->unlock();
    // The device can be blocked for an operator without any attached job having one of the two
    // states, for instance when the job has just moved on. The general line then stands in.
    return lines.empty() ? "    Device is BLOCKED waiting for media.\n" : lines;
}

static void send_blocked_status(DEVICE* dev, STATUS_PKT* sp) {
    if (!dev) {
        print(sp, "No DEVICE structure.\n\n");
        return;
    }
    // A device that isn't blocked, or is blocked for a reason not listed here, adds no line.
    switch (dev->blocked()) {
    case BST_UNMOUNTED: print(sp, "    Device is BLOCKED. User unmounted.\n"); break;
    case BST_WAITING_FOR_SYSOP: send(sp, waiting_jobs(dev)); break;
    case BST_DOING_ACQUIRE: print(sp, "    Device is being initialized.\n"); break;
    case BST_WRITING_LABEL: print(sp, "    Device is blocked labeling a Volume.\n"); break;
    case BST_UNMOUNTED_WAITING_FOR_SYSOP:
        print(sp, "    Device is BLOCKED. User unmounted during wait for media/mount.\n");
        break;
    default: break;
    }
    if (dev->is_autochanger()) {
        // Only a slot above 0 counts as loaded. With slot 5 in drive 0, an open device shows "Slot
        // 5 is loaded in drive 0", a closed one "was last loaded", since nothing was checked
        // since.
        if (dev->get_slot() > 0) {
            print(sp, "    Slot %d %s loaded in drive %d.\n", dev->get_slot(), dev->is_open() ? "is" : "was last",
                  dev->drive_index);
        } else {
            print(sp, "    Drive %d is not loaded.\n", dev->drive_index);
        }
    }
    if (debug_level >= 1) send_device_status(dev, sp);
}

static void list_open_device(DEVICE* dev, STATUS_PKT* sp) {
    if (dev->is_labeled()) {
        // Copied once, so that the test for an empty name and the printed name can't differ.
        const std::string pool = seen(dev->pool_name);
        print(sp, "\nDevice %s is %s:\n    Volume:      %s\n    Pool:        %s\n    Media type:  %s\n",
              dev->print_name(), dev->is_blocked() ? "waiting for" : "mounted with", dev->label_name().c_str(),
              pool.empty() ? "*unknown*" : pool.c_str(), dev->device->media_type);
    } else {
        print(sp, "\nDevice %s open but no Dozuze volume is currently mounted.\n", dev->print_name());
    }
    send_blocked_status(dev, sp);

    // Bytes and blocks are taken under one lock so that they belong together; read apart, they
    // would give a wrong size per block. The lock is released before anything is printed.
    dev->lock_VolCatInfo();
    // Asked once, because it chooses both the counters here and the wording below. A device that
    // changes from reading to writing in between would otherwise get the wrong label.
    const bool writing = dev->can_append();
    const uint64 bytes = writing ? dev->VolCatInfo.VolCatBytes : dev->VolCatInfo.VolCatRBytes;
    const uint64 blocks = writing ? dev->VolCatInfo.VolCatBlocks : dev->VolCatInfo.VolCatReads;
    dev->unlock_VolCatInfo();
    // A volume with no blocks yet would divide by zero, hence the 1. For example, 64,512,000 bytes
    // in 1,000 blocks give 64,512.
    const uint64 per_block = bytes / std::max<uint64>(1, blocks);
    if (writing) {
        print(sp, "    Total Bytes=%s Blocks=%s Bytes/block=%s\n", commas(bytes).text, commas(blocks).text,
              commas(per_block).text);
    } else {
        print(sp, "    Total Bytes Read=%s Blocks Read=%s Bytes/block=%s\n", commas(bytes).text, commas(blocks).text,
              commas(per_block).text);
    }
    print(sp, "    Positioned at File=%s Block=%s\n", commas(dev->file).text, commas(dev->block_num).text);
}

static void list_devices(STATUS_PKT* sp) {
    if (sp->api == 0) print(sp, "\nDevice status:\n");
    for (AUTOCHANGER* changer = next_autochanger(nullptr); changer; changer = next_autochanger(changer)) {
        print(sp, "Autochanger \"%s\" with devices:\n", changer->hdr.name);
        for (const DEVRES* drive : items_of<DEVRES>(changer->device)) {
            // A drive has no DEVICE until the start-up thread has built it, and none if that
            // failed. Its configured name is shown then.
            print(sp, "   %s\n", drive->dev ? drive->dev->print_name() : drive->hdr.name);
        }
    }
    for (DEVRES* device = next_device(nullptr); device; device = next_device(device)) {
        // Null for a device that is still to be built or couldn't be, as the daemon already
        // answers while device_initialization is at work. This gives three cases: open, closed and
        // not there.
        DEVICE* dev = device->dev;
        if (dev && dev->is_open()) {
            list_open_device(dev, sp);
        } else if (dev) {
            print(sp, "\nDevice %s is not open.\n", dev->print_name());
            send_blocked_status(dev, sp);
        } else {
            print(sp, "\nDevice \"%s\" is not open or does not exist.\n", device->hdr.name);
        }
        if (sp->api == 0) print(sp, "==\n");
    }
    if (sp->api == 0) print(sp, "====\n\n");
}

// --- Volumes and spooling -------------------------------------------------------------------------------------------

static void send_volumes(STATUS_PKT* sp) {
    // list_volumes writes into the vector, so sending begins only after it has returned and no
    // lock of its own is held.
    std::vector<std::string> lines;
    list_volumes(collect, &lines);
    send(sp, lines);
}

static void send_spool_stats(STATUS_PKT* sp) {
    std::vector<std::string> lines;
    list_spool_stats(collect, &lines);
    send(sp, lines);
}

static void list_resources(STATUS_PKT*) {} // programs may ask for it, and nothing is told

// --- The commands ---------------------------------------------------------------------------------------------------

void output_status(STATUS_PKT* sp) {
    list_status_header(sp);
    list_running_jobs(sp);
    list_jobs_waiting_on_reservation(sp);
    list_terminated_jobs(sp);
    list_devices(sp);
    // Unlike the other sections, send_volumes and send_spool_stats print no heading or closing
    // line of their own. They come from here, and ".status volumes" gets the bare lines.
    if (sp->api == 0) print(sp, "Used Volume status:\n");
    send_volumes(sp);
    if (sp->api == 0) print(sp, "====\n\n");
    send_spool_stats(sp);
    if (sp->api == 0) print(sp, "====\n\n");
}

bool status_cmd(SD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    dir->fsend("\n");
    // Zeroed, so `api` is 0 and the sections print their headings for people. With `bs` set,
    // sendit writes to the director and needs no callback.
    STATUS_PKT sp{};
    sp.bs = dir;
    output_status(&sp);
    // Marks the end of the answer, whose number of lines the director can't know beforehand.
    dir->signal(BNET_EOD);
    return true;
}

static constexpr char OKqstatus[] = "3000 OK .status\n";
static constexpr char DotStatusJob[] = "JobId=%d JobStatus=%c JobErrors=%d\n";

static void send_current_jobs(BSOCK* dir) {
    dir->fsend(OKqstatus);
    JCR* job;
    foreach_jcr(job) {
        // A record has no JobId until job_cmd has read the job line and set it, so 0 means that
        // there is no job to report.
        if (job->JobId != 0) dir->fsend(DotStatusJob, job->JobId.get(), job->getJobStatus(), job->JobErrors.get());
    }
    endeach_jcr(job);
}

static void send_last_job(BSOCK* dir) {
    dir->fsend(OKqstatus);
    lock_last_jobs_list();
    const auto* newest = last_jobs ? static_cast<s_last_job*>(last_jobs->last()) : nullptr;
    // A copy, because the entry belongs to the list and may go once the lock is released. If no
    // job has ended yet, the empty record has JobId 0 and only the OK line is sent.
    const s_last_job job = newest ? *newest : s_last_job{};
    unlock_last_jobs_list();
    if (job.JobId != 0) dir->fsend(DotStatusJob, job.JobId, job.JobStatus, job.Errors);
}

// A new section needs only a row here. "current" and "last" aren't among them, because they write
// to the connection directly, in a format of their own that begins with an OK line.
static constexpr struct {
    const char* keyword;
    void (*list)(STATUS_PKT* sp);
} sections[] = {
    {"header", list_status_header}, {"running", list_running_jobs},
    {"devices", list_devices},      {"waitreservation", list_jobs_waiting_on_reservation},
    {"volumes", send_volumes},      {"spooling", send_spool_stats},
    {"resources", list_resources},  {"terminated", list_terminated_jobs},
};

// False: there is no such keyword.
static bool answer_keyword(BSOCK* dir, const char* keyword) {
    // Keywords are compared without regard to case, so "Current" works as well.
    if (strcasecmp(keyword, "current") == 0) {
        send_current_jobs(dir);
        return true;
    }
    if (strcasecmp(keyword, "last") == 0) {
        send_last_job(dir);
        return true;
    }
    for (const auto& section : sections) {
        if (strcasecmp(keyword, section.keyword) != 0) continue;
        STATUS_PKT sp{};
        sp.bs = dir;
        // Tells the section to leave out headings and separators, which a program would have to
        // skip.
        sp.api = 1;
        section.list(&sp);
        return true;
    }
    return false;
}

bool qstatus_cmd(SD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    char keyword[MAX_NAME_LENGTH];
    const char* refusal = nullptr;
    // The width in the format has to stay below MAX_NAME_LENGTH, to leave room for the zero byte.
    // A bare ".status" fills nothing and is refused as "No arg".
    if (bsscanf(dir->msg, ".status %127s\n", keyword) != 1 || !*keyword) {
        refusal = "No arg";
    } else {
        unbash_spaces(keyword);
        if (!answer_keyword(dir, keyword)) refusal = "Unknown arg";
    }
    if (refusal) {
        // The command still lies in the connection's own buffer. It is copied out first, so that
        // the answer doesn't quote from the buffer of the connection it is sent on.
        pm_strcpy(jcr->errmsg, dir->msg);
        dir->fsend("3900 %s in .status command: %s\n", refusal, jcr->errmsg);
    }
    // Sent after a refusal as well, so that the director finds the end of the answer in either
    // case.
    dir->signal(BNET_EOD);
    return refusal == nullptr;
}
