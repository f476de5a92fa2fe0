// Plug-ins in a backup. A plug-in command of the file set makes its plug-in hand out one item after another, and each is
// saved as a file is; an option plug-in is asked about every file that the walk finds. In the data, a record with the
// command stands before each item of a plug-in and another one behind it:
//
//    <index> 1 <portable> <command>^@        <index> 0
#include <cstring>
#include <string>

#include "filed/backup/send_data.h"
#include "filed/plugins/plugin_host.h"
#include "lib/core/pool.h"
#include "lib/job/attr.h"
#include "lib/messages/report.h"
#include "lib/process/plugin.h"

static constexpr int debug = 150;
static constexpr int FT_PLUGIN_OBJECT = 28; // no job saves it

// --- What goes wrong ------------------------------------------------------------------------------------------------

// Something that the command should have saved is missing. The other commands and files are still saved; then the job
// fails (end_plugin_backup).
static void report_missing(FD_JCR* jcr, const char* command, const char* what) {
    if (jcr->is_job_canceled()) return;
    Jmsg(jcr, M_ERROR, 0, "Command plugin \"%s\": %s\n", command, what);
    jcr->plugin_failed = true;
}

// Not by a fatal message, after which the director drops what it is still being told of the saved items.
static void fail_if_missing(FD_JCR* jcr) {
    if (!jcr->plugin_failed || jcr->is_job_canceled()) return;
    Jmsg(jcr, M_ERROR, 0, "Data of plug-ins is missing in this backup.\n");
    jcr->setJobStatus(JS_ERROR_TERMINATED);
}

void end_plugin_backup(FD_JCR* jcr) {
    fail_if_missing(jcr);
    generate_plugin_event(jcr, bEventEndBackupJob);
    fail_if_missing(jcr); // what they have to do now may fail, too
}

// --- The items of a command -----------------------------------------------------------------------------------------

static bool is_object(int type) {
    return type == FT_RESTORE_FIRST || type == FT_PLUGIN_CONFIG || type == FT_PLUGIN_OBJECT;
}

// False after a fatal message: the plug-in doesn't keep to the rules.
static bool is_complete(FD_JCR* jcr, const save_pkt& item) {
    const char* missing = item.type == 0         ? "type"
                          : is_object(item.type) ? (item.object_name ? nullptr : "object_name")
                          : item.fname           ? nullptr
                                                 : "fname";
    if (!missing) return true;
    Jmsg(jcr, M_FATAL, 0, "Command plugin \"%s\": no %s in startBackupFile packet.\n", item.cmd, missing);
    return false;
}

// Has the job's current plug-in hand out the items of the command, and gives each to `handle_item`.
template<class Handler>
static void run_command(FD_JCR* jcr, char* command, bEventType event, Handler handle_item) {
    const pFuncs* functions = functions_of(jcr->plugin);
    bpContext* context = jcr->plugin_ctx;
    if (is_plugin_disabled(context)) return report_missing(jcr, command, "the plug-in could not start for this job.");
    DMSG(debug, "Command plugin = %s\n", command);
    dozuze_ctx* own = own_context(context);
    own->gave_up = false;
    bEvent record = {event};
    bRC answer = call_entry(functions->handlePluginEvent, context, &record, command);
    if (answer != bRC_OK) {
        if (is_failure(answer)) report_missing(jcr, command, "the plug-in refused the command.");
        return;
    }
    do {
        if (jcr->is_job_canceled() || own->gave_up) return;
        save_pkt item = {};
        item.pkt_size = item.pkt_end = sizeof(item);
        item.portable = true;
        item.cmd = command;
        answer = call_entry(functions->startBackupFile, context, &item);
        if (answer != bRC_OK) {
            if (is_failure(answer)) report_missing(jcr, command, "the plug-in failed before its last item.");
            return;
        }
        if (!is_complete(jcr, item)) return;
        handle_item(item);
        answer = call_entry(functions->endBackupFile, context);
        if (is_failure(answer)) report_missing(jcr, command, "the plug-in failed at the end of an item.");
    } while (answer == bRC_More);
}

// --- Saving ---------------------------------------------------------------------------------------------------------

static void copy_flags(FF_PKT* ff, const save_pkt& item, uint32_t flags) {
    ff->flags = (ff->flags & ~flags) | (item.flags & flags);
}

// Takes over what a plug-in has answered about a file.
static void update_ff_pkt(FF_PKT* ff, const save_pkt& item) {
    ff->no_read = item.no_read;
    copy_flags(ff, item, FO_DELTA_SEQ | FO_KEEP_OFFSETS | FO_SPARSE_DATA | FO_PLUGIN_PORTABLE);
    ff->flags |= FO_PLUGIN_DATA;
    ff->delta_seq = item.flags & FO_DELTA_SEQ ? static_cast<int32_t>(item.delta_seq + 1) : 0;
}

namespace {

// Saves the items of one command through the walk's packet, which the last file of the walk has left as it was.
class ItemSaver {
public:
    ItemSaver(FD_JCR* jcr, FF_PKT* ff) : jcr_(jcr), ff_(ff), options_(ff->flags & ~FO_CHANGE_CHECK) {
        ff->linked = nullptr;
        ff->LinkFI = 0;
        ff->link_strip_path = ff->flags & FO_PATH_STRIP ? ff->strip_path : 0;
        ff->digest = nullptr;
        ff->digest_len = 0;
        ff->folder_entry = nullptr;
    }
    ~ItemSaver() {
        jcr_->plugin_sp = nullptr;
        ff_->fname = ff_->link = ff_->top_fname;
    }
    ItemSaver(const ItemSaver&) = delete;
    ItemSaver& operator=(const ItemSaver&) = delete;

    void save(save_pkt& item) {
        ff_->type = item.type;
        ff_->statp = item.statp;
        ff_->flags = options_;
        if (is_object(item.type) ? !take_object(item) : !take_file(item)) return;
        DMSG(debug, "startBackup returned type=%d, fname=%s\n", item.type, ff_->fname);
        if (item.object_name) DMSG(debug, "index=%d object=%s\n", item.index, item.object_name);

        jcr_->plugin_sp = &item;
        dozuze_ctx* own = own_context(jcr_->plugin_ctx);
        own->io_failed = false;
        const uint32_t files = jcr_->JobFiles, errors = jcr_->JobErrors;
        save_file(jcr_, ff_, true);
        const bool left_out = jcr_->JobFiles == files && jcr_->JobErrors != errors;
        if (own->io_failed || left_out) report(is_object(item.type) ? item.object_name : ff_->fname);
        if (!is_object(item.type)) mark_as_seen();
    }

private:
    void report(const char* name) {
        report_missing(jcr_, ff_->top_fname, (std::string(name) + " is not saved whole.").c_str());
    }

    bool take_object(const save_pkt& item) {
        // The receivers would take a larger one for nonsense, and with it the whole connection.
        constexpr int32_t most = MAX_RECV_LENGTH - 10000;
        if (item.object_len < 0 || item.object_len > most || (item.object_len > 0 && !item.object)) {
            Jmsg(jcr_, M_ERROR, 0, "Restore object \"%s\" of %d bytes is too large and was not saved.\n",
                 item.object_name, item.object_len);
            report(item.object_name);
            return false;
        }
        ff_->fname = ff_->link = ff_->top_fname;
        ff_->object_name = item.object_name;
        ff_->object = item.object;
        ff_->object_len = item.object_len;
        ff_->object_index = item.index;
        ff_->object_compression = 0;
        return true;
    }

    bool take_file(const save_pkt& item) {
        const bool is_link = item.type == FT_LNK || item.type == FT_LNKSAVED;
        pm_strcpy(fname_, item.fname);
        pm_strcpy(link_, item.link ? item.link : is_link ? "" : item.fname);
        ff_->fname = fname_.c_str();
        ff_->link = link_.c_str();
        update_ff_pkt(ff_, item);
        return true;
    }

    // By the name that its record has: a folder's is in `link`. On top of base jobs, what is seen would be taken from them.
    void mark_as_seen() {
        if (!jcr_->accurate || jcr_->getJobLevel() == L_FULL) return;
        strip_path(ff_);
        accurate_mark_file_as_seen(jcr_, ff_->type == FT_DIREND ? ff_->link : ff_->fname);
        unstrip_path(ff_);
    }

    FD_JCR* jcr_;
    FF_PKT* ff_;
    const uint32_t options_; // of the file set; some records change those of the packet
    POOL_MEM fname_{PM_FNAME};
    POOL_MEM link_{PM_FNAME};
};

} // namespace

// What is to be said behind a message that a command's plug-in isn't there.
static std::string why_missing(FD_JCR* jcr, const char* command) {
    int length = 0;
    if (!get_plugin_name(jcr, command, &length)) return "";
    const std::string reason = why_not_loaded({command, static_cast<size_t>(length)});
    return reason.empty() ? "" : " This client could not load it: " + reason;
}

// Makes the plug-in of a command the current one. False after a fatal message.
static bool begin_command(FD_JCR* jcr, const char* command) {
    if (!bplugin_list || !jcr->plugin_ctx_list) {
        Jmsg(jcr, M_FATAL, 0, "Command plugin \"%s\" requested, but is not loaded.%s\n", command,
             why_missing(jcr, command).c_str());
        return false;
    }
    if (!select_plugin(jcr, command)) {
        Jmsg(jcr, M_FATAL, 0, "Command plugin \"%s\" not found.%s\n", command, why_missing(jcr, command).c_str());
        return false;
    }
    jcr->cmd_plugin = true;
    return true;
}

static int end_command(FD_JCR* jcr) {
    jcr->cmd_plugin = false;
    deselect_plugin(jcr);
    return 1;
}

int plugin_save(JCR* job, FF_PKT* ff, bool) {
    FD_JCR* jcr = fd(job);
    if (jcr->is_job_canceled() || !begin_command(jcr, ff->top_fname)) return 1;
    ItemSaver saver(jcr, ff);
    run_command(jcr, ff->top_fname, bEventBackupCommand, [&](save_pkt& item) { saver.save(item); });
    return end_command(jcr);
}

// --- Counting -------------------------------------------------------------------------------------------------------

static void count_item(FD_JCR* jcr, const save_pkt& item) {
    if (is_object(item.type)) return;
    if ((item.type >= FT_LNKSAVED && item.type <= FT_SPEC) || item.type == FT_RAW || item.type == FT_FIFO) {
        ++jcr->JobFiles;
    }
    ++jcr->num_files_examined;
    if (item.type != FT_LNKSAVED && S_ISREG(item.statp.st_mode) && item.statp.st_size > 0) {
        jcr->JobBytes += static_cast<uint64>(item.statp.st_size);
    }
    if (!jcr->listing) return;
    ATTR* attr = new_attr(jcr);
    attr->type = item.type;
    attr->statp = item.statp;
    pm_strcpy(attr->ofname, item.fname);
    pm_strcpy(attr->olname, item.link ? item.link : "");
    print_ls_output(jcr, attr);
    free_attr(attr);
}

int plugin_estimate(JCR* job, FF_PKT* ff, bool) {
    FD_JCR* jcr = fd(job);
    if (!begin_command(jcr, ff->top_fname)) return 1;
    run_command(jcr, ff->top_fname, bEventEstimateCommand, [&](const save_pkt& item) { count_item(jcr, item); });
    return end_command(jcr);
}

// --- The records around an item -------------------------------------------------------------------------------------

bool send_plugin_name(FD_JCR* jcr, BSOCK* sd, bool start) {
    const save_pkt* item = jcr->plugin_sp;
    if (!item) {
        Jmsg(jcr, M_FATAL, 0, "Plugin save packet not found.\n");
        return false;
    }
    if (jcr->is_job_canceled()) return false;

    // Both have the number of the item's attributes, which come next. Those of an item that can't be read don't come, but
    // the numbers in the stream never go back.
    int32_t& index = own_context(jcr->plugin_ctx)->item_index;
    if (start) index = static_cast<int32_t>(jcr->JobFiles.get()) + 1;
    POOL_MEM text(PM_FNAME);
    int32_t length = start ? Mmsg(text, "%ld 1 %d %s", index, int{item->portable}, item->cmd) + 1 // with its zero byte
                           : Mmsg(text, "%ld 0", index);
    DMSG(debug, "send plugin name hdr: %ld %d 0\n", index, int{STREAM_PLUGIN_NAME});
    DMSG(debug, "send plugin start/end: %s\n", text.c_str());
    bool sent;
    if (length + RECORD_HEAD <= RecordBatch::MAX_ROOM) {
        sent = begin_record(jcr, index, STREAM_PLUGIN_NAME, 0, length);
        if (sent) {
            memcpy(jcr->record_batch->begin_message(), text.c_str(), static_cast<size_t>(length));
            jcr->record_batch->end_message(length);
            jcr->record_batch->end_record();
        }
    } else {
        sent = sd->fsend("%ld %d 0", index, int{STREAM_PLUGIN_NAME}) && sd->send_data(text.c_str(), length) &&
               sd->end_record();
    }
    return sent || report_send_error(jcr);
}

// --- Option plug-ins ------------------------------------------------------------------------------------------------

bRC plugin_option_handle_file(FD_JCR* jcr, FF_PKT* ff, save_pkt* sp) {
    char* command = ff->plugin;
    *sp = {};
    sp->pkt_size = sp->pkt_end = sizeof(*sp);
    sp->portable = true;
    sp->cmd = command;
    sp->fname = ff->fname;
    sp->link = ff->link;
    sp->statp = ff->statp;
    sp->delta_seq = static_cast<uint32_t>(ff->delta_seq);
    sp->accurate_found = ff->accurate_found;

    if (jcr->is_job_canceled()) return bRC_Error;
    if (!bplugin_list || !jcr->plugin_ctx_list) {
        Jmsg(jcr, M_FATAL, 0, "Command plugin \"%s\" requested, but is not loaded.\n", command);
    }
    if (!select_plugin(jcr, command)) {
        Jmsg(jcr, M_FATAL, 0, "Options plugin \"%s\" not found.\n", command);
        return bRC_Error;
    }
    bRC answer = bRC_Error;
    if (!is_plugin_disabled(jcr->plugin_ctx)) {
        bEvent record = {bEventHandleBackupFile};
        answer = call_entry(functions_of(jcr->plugin)->handlePluginEvent, jcr->plugin_ctx, &record, sp);
    } else if (!jcr->warned_of_plugin) {
        jcr->warned_of_plugin = true;
        Jmsg(jcr, M_WARNING, 0, "Options plugin \"%s\" could not start for this job: files are saved without it.\n",
             command);
    }
    if (answer != bRC_OK) {
        deselect_plugin(jcr);
        return answer;
    }
    jcr->opt_plugin = true;
    jcr->plugin_sp = sp;
    update_ff_pkt(ff, *sp);
    return bRC_OK;
}
