// Plug-ins in a restore. The record before each item names the plug-in and its command (plugin_save.cc); from there to the
// record behind it, the plug-in creates the item and takes its data.
#include <cstring>

#include <fcntl.h>

#include "filed/plugins/plugin_host.h"
#include "findlib/attribs.h"
#include "findlib/create_file.h"
#include "lib/core/pool.h"
#include "lib/job/attr.h"
#include "lib/messages/report.h"
#include "lib/text/scan.h"

static constexpr int debug = 150;

// The current plug-in while an item passes whose own one can't take it. Without a context it refuses every file: written
// into the file system they would be taken for files of the host.
static Plugin nobody;

// --- The records around an item -------------------------------------------------------------------------------------

// Says it once for the items of one command that follow each other; the others only count.
static void report_unserved(FD_JCR* jcr, const char* command, checked_format<const char*> message) {
    if (jcr->unserved_command && strcmp(jcr->unserved_command, command) == 0) {
        ++jcr->JobErrors;
        return;
    }
    if (!jcr->unserved_command) jcr->unserved_command = get_pool_memory(PM_FNAME);
    pm_strcpy(jcr->unserved_command, command);
    Jmsg(jcr, M_ERROR, 0, message, command);
}

// The one plug-in that may begin its next item before it was told the end of the last one.
static bool may_begin_twice(const Plugin* plugin) {
    return strstr(plugin->file, "SbtLink");
}

// False after a message: the command's plug-in doesn't take the item.
static bool begin_restored_item(FD_JCR* jcr, const char* command) {
    if (!select_plugin(jcr, command)) {
        report_unserved(jcr, command, "Plugin=%s not found. The files that it saved are not restored.\n");
        return false;
    }
    const pFuncs* functions = functions_of(jcr->plugin);
    dozuze_ctx* own = own_context(jcr->plugin_ctx);
    bEvent record = {bEventRestoreCommand};
    if (own->disabled) {
        DMSG(debug, "Plugin %s disabled\n", jcr->plugin->file);
        report_unserved(jcr, command, "Plugin=%s could not start for this job. Its files are not restored.\n");
        return false;
    }
    if (call_entry(functions->handlePluginEvent, jcr->plugin_ctx, &record, const_cast<char*>(command)) != bRC_OK) {
        DMSG(debug, "Handle event failed. Plugin=%s\n", jcr->plugin->file);
        report_unserved(jcr, command, "Plugin=%s refused the command. Its files are not restored.\n");
        return false;
    }
    if (own->restoreFileStarted && !may_begin_twice(jcr->plugin)) {
        Jmsg(jcr, M_FATAL, 0, "Second call to startRestoreFile. plugin=%s cmd=%s\n", jcr->plugin->file, command);
        own->restoreFileStarted = false;
        return false;
    }
    if (call_entry(functions->startRestoreFile, jcr->plugin_ctx, command) != bRC_OK) {
        DMSG(debug, "startRestoreFile failed. plugin=%s\n", jcr->plugin->file);
        report_unserved(jcr, command, "Plugin=%s refused an item, which is not restored.\n");
        return false;
    }
    own->restoreFileStarted = true;
    return true;
}

void end_restored_item(FD_JCR* jcr) {
    if (!jcr->plugin_ctx) return;
    dozuze_ctx* own = own_context(jcr->plugin_ctx);
    if (!own->restoreFileStarted) return;
    own->restoreFileStarted = false;
    if (is_failure(call_entry(functions_of(jcr->plugin)->endRestoreFile, jcr->plugin_ctx))) {
        Jmsg(jcr, M_ERROR, 0, "Plugin=%s could not complete %s\n", jcr->plugin->file, jcr->last_fname);
    }
}

bool plugin_name_stream(FD_JCR* jcr, char* name) {
    char* rest = name;
    skip_nonspaces(&rest);
    skip_spaces(&rest);
    if (*rest != '1') {
        DMSG(debug, "End plugin data plugin=%p ctx=%p\n", jcr->plugin, jcr->plugin_ctx);
        end_restored_item(jcr);
        deselect_plugin(jcr);
        return false;
    }
    for (int words = 0; words < 2; words++) {
        skip_nonspaces(&rest);
        skip_spaces(&rest);
    }
    if (!begin_restored_item(jcr, rest)) {
        jcr->plugin = &nobody;
        jcr->plugin_ctx = nullptr;
    }
    return true;
}

// --- The files of an item -------------------------------------------------------------------------------------------

static restore_pkt describe(const FD_JCR* jcr, const ATTR* attr) {
    restore_pkt file = {};
    file.pkt_size = file.pkt_end = sizeof(file);
    file.stream = attr->stream;
    file.data_stream = attr->data_stream;
    file.type = attr->type;
    file.file_index = attr->file_index;
    file.LinkFI = attr->LinkFI;
    file.uid = attr->uid;
    file.statp = attr->statp;
    file.attrEx = attr->attrEx;
    file.ofname = attr->ofname;
    file.olname = attr->olname;
    file.where = jcr->where ? jcr->where : "";
    file.RegexWhere = jcr->RegexWhere ? jcr->RegexWhere : "";
    file.replace = jcr->replace;
    file.create_status = CF_ERROR;
    return file;
}

// Has the plug-in create the file, and opens it when data follow.
static int create_item(FD_JCR* jcr, ATTR* attr, BFILE* bfd) {
    dozuze_ctx* own = own_context(jcr->plugin_ctx);
    restore_pkt file = describe(jcr, attr);
    file.delta_seq = static_cast<uint32_t>(attr->delta_seq);
    DMSG(debug, "call plugin createFile stream=%d type=%d LinkFI=%d File=%s\n", file.stream, file.type, file.LinkFI,
         file.ofname);
    DMSG(debug, "attrEx=\"%s\"\n", file.attrEx);
    if (!own->restoreFileStarted) {
        Jmsg(jcr, M_FATAL, 0, "Unbalanced call to createFile=%d %d\n", 0, int{own->restoreFileStarted});
        return CF_ERROR;
    }
    if (bRC answer = call_entry(functions_of(jcr->plugin)->createFile, jcr->plugin_ctx, &file); answer != bRC_OK) {
        Qmsg(jcr, M_ERROR, 0, "Plugin createFile call failed. Stat=%d file=%s\n", int{answer}, attr->ofname);
        return CF_ERROR;
    }
    switch (file.create_status) {
    case CF_ERROR:
        Qmsg(jcr, M_ERROR, 0, "Plugin createFile call failed. Returned CF_ERROR file=%s\n", attr->ofname);
        return CF_ERROR;
    case CF_SKIPPED:
    case CF_CREATED:
    case CF_BY_DAEMON: return file.create_status;
    default: break;
    }
    DMSG(debug, "call bopen\n");
    const int status = bopen(bfd, attr->ofname, O_CREAT | O_WRONLY | O_TRUNC, S_IRUSR | S_IWUSR);
    DMSG(debug, "bopen status=%d\n", status);
    if (status >= 0) return CF_OPEN_FOR_DATA;
    berrno error;
    Qmsg(jcr, M_ERROR, 0, "Could not create %s: ERR=%s\n", attr->ofname, error.bstrerror(bfd->berrno));
    return CF_ERROR;
}

int plugin_create_file(FD_JCR* jcr, ATTR* attr, BFILE* bfd, int) {
    if (!jcr->plugin_ctx || jcr->is_job_canceled()) return CF_ERROR;
    if (attr->type == FT_TAKEN_BACK) {
        Jmsg(jcr, M_ERROR, 0, "Original file %s not saved: type=%d\n", attr->fname, attr->type);
        restore_pkt file = describe(jcr, attr); // which the plug-in has taken for whole
        call_entry(functions_of(jcr->plugin)->setFileAttributes, jcr->plugin_ctx, &file);
        return CF_ERROR;
    }
    set_cmd_plugin(bfd, jcr);
    const int result = create_item(jcr, attr, bfd);
    if (result != CF_OPEN_FOR_DATA) bfd->cmd_plugin = false; // the next file may be the daemon's
    return result;
}

bool plugin_set_attributes(FD_JCR* jcr, ATTR* attr, BFILE* ofd, const SetRest& set_rest) {
    DMSG(debug, "plugin_set_attributes\n");
    if (!jcr->plugin_ctx) return false;
    if (!take_place(jcr, attr, ofd)) { // the plug-in looks for it under its name
        pm_strcpy(attr->ofname, "*none*");
        return false;
    }
    restore_pkt file = describe(jcr, attr);
    if (is_failure(call_entry(functions_of(jcr->plugin)->setFileAttributes, jcr->plugin_ctx, &file))) {
        Jmsg(jcr, M_ERROR, 0, "Plugin=%s could not set the attributes of %s\n", jcr->plugin->file, attr->ofname);
    }
    const bool by_daemon = file.create_status == CF_BY_DAEMON;
    // One that the plug-in has open is closed first: that may change its times, and its size is the plug-in's affair.
    if (is_bopen(ofd) && (ofd->cmd_plugin || !by_daemon) && bclose(ofd) != 0) {
        berrno error;
        Jmsg(jcr, M_ERROR, 0, "Could not finish writing file %s: ERR=%s\n", attr->ofname, error.bstrerror(ofd->berrno));
    }
    if (by_daemon) {
        set_attributes(jcr, attr, ofd, set_rest);
    } else {
        pm_strcpy(attr->ofname, "*none*");
    }
    return true;
}
