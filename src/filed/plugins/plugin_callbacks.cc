// What a plug-in may ask of the daemon: the table that it gets when it is loaded. A plug-in calls from the job's thread,
// from threads of its own, and from that of a cancel command; only the file set is the job's thread's alone.
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <set>
#include <string>

#include "applog/clog.h"
#include "filed/plugins/plugin_host.h"
#include "filed/plugins/plugin_script.h"
#include "lib/core/memory.h"
#include "lib/messages/report.h"

static constexpr int debug = 150;

// The job of a usable context, else null.
static FD_JCR* job_of(const bpContext* context) {
    const dozuze_ctx* own = own_context(context);
    return own ? own->jcr : nullptr;
}

static bRC dozuzeRegisterEvents(bpContext* context, ...) {
    if (!context) return bRC_Error;
    va_list events;
    va_start(events, context);
    while (uint32_t event = va_arg(events, uint32_t)) DMSG(debug, "Plugin wants event=%u\n", event);
    va_end(events);
    return bRC_OK; // each gets every event
}

// --- Variables ------------------------------------------------------------------------------------------------------

// `name`: what the debug log calls it, for those who write plug-ins.
static void give(void* value, const char* text, const char* name = nullptr) {
    *static_cast<const char**>(value) = text;
    if (name) DMSG(debug, "Dozuze: return %s=%s\n", name, text);
}

static void give(void* value, int number, const char* name = nullptr) {
    *static_cast<int*>(value) = number;
    if (name) DMSG(debug, "Dozuze: return %s=%d\n", name, number);
}

// The director takes leave of a backup that is in the catalog.
static bool is_in_catalog(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    while (dir && !jcr->is_job_canceled() && !dir->is_stop()) {
        dir->recv();
        if (dir->msglen == BNET_TERMINATE) return true;
    }
    return false;
}

static bRC dozuzeGetValue(bpContext* context, bVariable variable, void* value) {
    if (!value) return bRC_Error;
    switch (variable) { // what is the same for all jobs is there without one
    case bVarFDName: give(value, my_name); break;
    case bVarWorkingDir: give(value, me->working_directory); break;
    case bVarExePath: give(value, exepath); break;
    case bVarVersion: give(value, version); break;
    case bVarDistName: give(value, dist_name); break;
    case bVarBEEF: give(value, 0); break;
    default: break;
    }
    FD_JCR* jcr = job_of(context);
    if (!jcr) return bRC_Error;
    switch (variable) {
    case bVarJobId: give(value, static_cast<int>(jcr->JobId.get()), "bVarJobId"); break;
    case bVarLevel: give(value, jcr->getJobLevel(), "bVarJobLevel"); break;
    case bVarType: give(value, jcr->getJobType(), "bVarJobType"); break;
    case bVarClient: give(value, jcr->client_name, "Client_name"); break;
    case bVarJobName: give(value, jcr->Job, "Job name"); break;
    case bVarJobStatus:
        give(value, own_context(context)->gave_up ? int{JS_FATAL_ERROR} : jcr->getJobStatus(), "bVarJobStatus");
        break;
    case bVarSinceTime: give(value, static_cast<int>(jcr->mtime), "since"); break;
    case bVarAccurate: give(value, int{jcr->accurate}, "accurate"); break;
    case bVarVssObject:
    case bVarVssDllHandle: return bRC_Error;
    case bVarWhere: give(value, jcr->where); break;
    case bVarRegexWhere: give(value, jcr->RegexWhere); break;
    case bVarPrevJobName: give(value, jcr->PrevJob, "Previous Job name"); break;
    case bVarPrefixLinks: give(value, int{jcr->prefix_links}); break;
    case bVarParentJobId:
        give(value, static_cast<int>(jcr->ParentJobId), "ParentJobId");
        LOGMSG(AL_DEBUG, "Dozuze: return ParentJobId=%u", jcr->ParentJobId);
        break;
    case bVarIsInCatalog: give(value, int{is_in_catalog(jcr)}); break;
    default: break;
    }
    return bRC_OK;
}

static bRC dozuzeSetValue(bpContext* context, bVariable variable, void* value) {
    FD_JCR* jcr = job_of(context);
    if (!jcr || !value) return bRC_Error;
    if (variable != bVarFileSeen) return bRC_OK;
    return accurate_mark_file_as_seen(jcr, static_cast<const char*>(value)) ? bRC_OK : bRC_Error;
}

// --- Messages -------------------------------------------------------------------------------------------------------

static constexpr int MESSAGE_SIZE = 2000;

static bRC dozuzeJobMsg(bpContext* context, const char*, int, int type, int64_t mtime, const char* format, ...) {
    char text[MESSAGE_SIZE];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    // These would end the daemon, and with it everybody's jobs.
    if (type == M_ABORT || type == M_ERROR_TERM) type = M_FATAL;
    FD_JCR* jcr = job_of(context);
    // It would also end the saving of everything else, and the director would drop what it is still being told of the
    // items that were saved. So it only ends the plug-in's command, and the job fails at its end.
    if (type == M_FATAL && jcr && jcr->saves_data) {
        type = M_ERROR;
        own_context(context)->gave_up = true;
        jcr->plugin_failed = true;
    }
    if (!jcr) { // not even for the record of the connection that a browse request has come on
        EMSG(type, -1, "%s", static_cast<const char*>(text));
    } else if (get_jcr_from_tsd() == jcr) { // the job's connections are its own thread's
        Jmsg(jcr, type, mtime, "%s", static_cast<const char*>(text));
    } else {
        Qmsg(jcr, type, mtime, "%s", static_cast<const char*>(text));
    }
    return bRC_OK;
}

static bRC dozuzeDebugMsg(bpContext*, const char* file, int line, int level, const char* format, ...) {
    if (!debug_wanted(level)) return bRC_OK;
    char text[MESSAGE_SIZE];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    d_msg(file, line, level, "%s", static_cast<const char*>(text));
    return bRC_OK;
}

// --- Memory ---------------------------------------------------------------------------------------------------------

// A copy of the name that outlives the plug-in: the list of what was never freed is made after it has gone.
static const char* lasting_name(const char* file) {
    static pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
    static std::set<std::string> names;
    MutexGuard guard(mutex);
    return names.emplace(file ? file : "plugin").first->c_str();
}

static void* dozuzeMalloc(bpContext*, const char* file, int line, size_t size) {
    return sm_try_malloc(lasting_name(file), line, size);
}

static void dozuzeFree(bpContext*, const char* file, int line, void* block) {
    if (block) sm_free(file, line, block);
}

// --- The file set ---------------------------------------------------------------------------------------------------

// The context's job while its file set can still change. Once the walk has begun, what is added would never be walked.
static FD_JCR* job_with_fileset(const bpContext* context) {
    FD_JCR* jcr = job_of(context);
    return jcr && jcr->ff && jcr->ff->fileset && !jcr->ff->file_save ? jcr : nullptr;
}

static FD_JCR* job_with_block(const bpContext* context) {
    FD_JCR* jcr = job_with_fileset(context);
    return jcr && get_incexe(jcr) ? jcr : nullptr;
}

static bRC dozuzeAddExclude(bpContext* context, const char* file) {
    FD_JCR* jcr = job_with_block(context);
    if (!jcr || !file) return bRC_Error;
    findINCEXE* current = get_incexe(jcr);
    findINCEXE*& own = own_context(context)->exclude;
    if (!own) own = new_exclude(jcr);
    append_file(jcr, own, file, true);
    set_incexe(jcr, current);
    DMSG(100, "Add exclude file=%s\n", file);
    return bRC_OK;
}

static bRC dozuzeAddInclude(bpContext* context, const char* file) {
    FD_JCR* jcr = job_with_block(context);
    if (!jcr || !file) return bRC_Error;
    findINCEXE*& own = own_context(context)->include;
    if (!own) own = get_incexe(jcr);
    append_file(jcr, own, file, true);
    DMSG(100, "Add include file=%s\n", file);
    return bRC_OK;
}

static bRC dozuzeAddOptions(bpContext* context, const char* letters) {
    FD_JCR* jcr = job_with_block(context);
    if (!jcr || !letters) return bRC_Error;
    add_options_to_fileset(jcr, letters);
    DMSG(1000, "Add options=%s\n", letters);
    return bRC_OK;
}

static bRC dozuzeAddRegex(bpContext* context, const char* expression, int type) {
    FD_JCR* jcr = job_with_block(context);
    if (!jcr || !expression) return bRC_Error;
    add_regex_to_fileset(jcr, expression, type);
    DMSG(100, "Add regex=%s\n", expression);
    return bRC_OK;
}

static bRC dozuzeAddWild(bpContext* context, const char* pattern, int type) {
    FD_JCR* jcr = job_with_block(context);
    if (!jcr || !pattern) return bRC_Error;
    add_wild_to_fileset(jcr, pattern, type);
    DMSG(100, "Add wild=%s\n", pattern);
    return bRC_OK;
}

static bRC dozuzeNewOptions(bpContext* context) {
    FD_JCR* jcr = job_with_block(context);
    if (!jcr) return bRC_Error;
    new_options(jcr, nullptr);
    return bRC_OK;
}

static bRC dozuzeNewInclude(bpContext* context) {
    FD_JCR* jcr = job_with_fileset(context);
    if (!jcr) return bRC_Error;
    new_include(jcr);
    return bRC_OK;
}

static bRC dozuzeNewPreInclude(bpContext* context) {
    FD_JCR* jcr = job_with_fileset(context);
    if (!jcr) return bRC_Error;
    findINCEXE* block = new_preinclude(jcr);
    new_options(jcr, block);
    own_context(context)->include = block;
    return bRC_OK;
}

// --- Questions about a file -----------------------------------------------------------------------------------------

namespace {

// Puts a plug-in's file in the place of the walk's current one for as long as a question about it takes.
class OtherFile {
public:
    OtherFile(FF_PKT* ff, const save_pkt& file)
        : ff_(ff), fname_(ff->fname), link_(ff->link), statp_(ff->statp), type_(ff->type), flags_(ff->flags),
          algorithm_(ff->Compress_algo), level_(ff->Compress_level), strip_path_(ff->strip_path), fstypes_(ff->fstypes),
          drivetypes_(ff->drivetypes), own_fname_(file.fname), own_link_(file.link ? file.link : file.fname) {
        ff->fname = own_fname_.data();
        ff->link = own_link_.data();
        ff->statp = file.statp;
    }
    ~OtherFile() {
        ff_->fname = fname_;
        ff_->link = link_;
        ff_->statp = statp_;
        ff_->type = type_;
        ff_->flags = flags_;
        ff_->Compress_algo = algorithm_;
        ff_->Compress_level = level_;
        ff_->strip_path = strip_path_;
        ff_->fstypes = fstypes_;
        ff_->drivetypes = drivetypes_;
    }
    OtherFile(const OtherFile&) = delete;
    OtherFile& operator=(const OtherFile&) = delete;

private:
    FF_PKT* ff_;
    char *fname_, *link_;
    struct stat statp_;
    int type_;
    uint32_t flags_, algorithm_;
    int level_, strip_path_;
    alist *fstypes_, *drivetypes_;
    std::string own_fname_, own_link_;
};

} // namespace

static bRC dozuzeCheckChanges(bpContext* context, save_pkt* file) {
    FD_JCR* jcr = job_of(context);
    if (!jcr || !jcr->ff || !file) return bRC_Error;
    if (!file->fname) {
        Jmsg(jcr, M_FATAL, 0, "Command plugin: no fname in dozuzeCheckChanges packet.\n");
        return bRC_Error;
    }
    FF_PKT* ff = jcr->ff;
    const OtherFile other(ff, *file);
    ff->type = file->type;
    // What only the plug-in can read has no digest to compare: where the file set asks for that, it may have changed.
    const bool by_digest = ff->cmd_plugin && ff->flags & FO_ANY_DIGEST && strpbrk(ff->AccurateOpts, "15");
    if (ff->cmd_plugin) ff->flags &= ~FO_ANY_DIGEST;
    bool changed = check_changes(jcr, ff);
    if (by_digest && ff->accurate_found) changed = true;
    file->delta_seq = static_cast<uint32_t>(ff->delta_seq);
    file->accurate_found = ff->accurate_found;
    const bRC answer = changed ? bRC_OK : bRC_Seen;
    DMSG(100, "checkChanges=%i\n", int{answer});
    return answer;
}

static bRC dozuzeAcceptFile(bpContext* context, save_pkt* file) {
    FD_JCR* jcr = job_of(context);
    if (!jcr || !file || !file->fname || !get_incexe(jcr)) return bRC_Error;
    const OtherFile other(jcr->ff, *file);
    return accept_file(jcr->ff) ? bRC_OK : bRC_Skip;
}

// --- Scripts and other jobs -----------------------------------------------------------------------------------------

static int dozuze_start_scripts(bpContext* context, const char* command) {
    FD_JCR* jcr = job_of(context);
    return jcr && command && start_plugin_script(jcr, command) ? 1 : 0;
}

static bool dozuze_stop_scripts(bpContext* context) {
    FD_JCR* jcr = job_of(context);
    return jcr && stop_plugin_scripts(jcr);
}

static bool dozuze_check_parentjob_end(uint32_t JobId) {
    return JobId == 0 || !JcrRef(get_jcr_by_id(JobId));
}

bFuncs bfuncs = {
    sizeof(bFuncs),
    FD_PLUGIN_INTERFACE_VERSION,
    dozuzeRegisterEvents,
    dozuzeGetValue,
    dozuzeSetValue,
    dozuzeJobMsg,
    dozuzeDebugMsg,
    dozuzeMalloc,
    dozuzeFree,
    dozuzeAddExclude,
    dozuzeAddInclude,
    dozuzeAddOptions,
    dozuzeAddRegex,
    dozuzeAddWild,
    dozuzeNewOptions,
    dozuzeNewInclude,
    dozuzeNewPreInclude,
    dozuzeCheckChanges,
    dozuzeAcceptFile,
    dozuze_start_scripts,
    plugin_scripts_finished,
    dozuze_stop_scripts,
    dozuze_check_parentjob_end,
};
