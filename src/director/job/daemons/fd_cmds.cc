// What a file daemon is told about a backup before it begins: level and since time, the file set, its scripts.
#include "cats/client_state.h"
#include "director/job/daemon_links.h"
#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/job/jobtext.h"
#include "lib/job/runscript.h"
#include "lib/messages/report.h"
#include "lib/process/child.h"
#include "lib/text/numbers.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <string>
#include <vector>

// --- Level ----------------------------------------------------------------------------------------------------------

namespace {

// Prepares a file daemon for a backup by sending it the level, the file set and the scripts, and
// checks its answer to each. get_level_since_time() has to run before send_level_command(): it may
// raise the job's level, and it leaves the start time and name of the earlier job in stime and
// PrevJob, which the command then sends. The file set goes out as one stream of coded lines with a
// single answer at its end, whereas each script is answered on its own. Failures are reported to
// the job here, so callers need only the returned bool.
struct LevelWord {
    int32_t level;
    const char* word;
    bool since;
};
// A level missing here makes send_level_command() fail the job. The flag marks levels that build
// on an earlier job: these alone get the "accurate_" prefix and a second command with the since
// time.
constexpr LevelWord level_words[] = {
    {L_FULL, "full", false},
    {L_NONE, "full", false},
    {L_BASE, "base", false},
    {L_DIFFERENTIAL, "differential", true},
    {L_INCREMENTAL, "incremental", true},
    {'L', "SqlserverLog", false},
    {'s', "SqlserverFile", false},
    {L_ORACLE_FULL, "OracleFull", false},
    {L_ORACLE_LEVEL0, "OracleLevel0", false},
    {L_ORACLE_LEVEL1, "OracleLevel1", false},
};

// Serves two commands. An accurate Incremental gives "level = accurate_incremental  mtime_only=0 "
// and then "level = since_utime 1700000000 mtime_only=0 prev_job=" with the name of the earlier
// job.
constexpr char LEVEL_COMMAND[] = "level = %s%s%s mtime_only=%d %s%s\n";

// When the last job of this level began; 0: there is none.
utime_t last_start(DirJcr* jcr, int level) {
    POOL_MEM stime(PM_MESSAGE);
    char job[MAX_NAME_LENGTH];
    return db_find_last_job_start_time(jcr, jcr->db, &jcr->jr, stime.addr(), job, level) ? str_to_utime(stime.c_str())
                                                                                         : 0;
}

// A Differential holds everything since the Full, whatever Incrementals came between.
void upgrade_level(DirJcr* jcr, int level, char* since, int since_len) {
    // Has to be read before setJobLevel() below, since the text for the caller names the level
    // that the job had.
    const int from = jcr->getJobLevel();
    jcr->jr.JobLevel = level;
    // The search works from the record, so the record gets its new level first. It replaces stime,
    // which so far may hold the start of an Incremental, and PrevJob; if it finds nothing, the
    // Differential becomes a Full.
    if (level == L_DIFFERENTIAL && !db_find_job_start_time(jcr, jcr->db, &jcr->jr, &jcr->stime, jcr->PrevJob)) {
        Jmsg(jcr, M_INFO, 0, "%sDoing FULL backup.\n", db_strerror(jcr->db));
        jcr->jr.JobLevel = level = L_FULL;
    }
    jcr->setJobLevel(level);
    bsnprintf(since, since_len, " (upgraded from %s)", level_to_str(from));
}

// An accurate job compares with what earlier ones had: without their files it would save nearly everything anew, and never
// tell what is gone. False, with the reason: the catalog doesn't know these files any more.
bool knows_earlier_files(DirJcr* jcr, std::string* reason) {
    Foundation foundation;
    std::vector<JobId_t> unlisted;
    // A failing query counts like missing files: the caller then makes a Full backup, with the
    // catalog's error as the reason.
    if (!db_get_foundation(jcr, jcr->db, jcr->jr, &foundation) ||
        !db_find_unlisted(jcr->db, foundation.jobs, &unlisted)) {
        *reason = db_strerror(jcr->db);
        return false;
    }
    if (unlisted.empty()) return true;
    *reason = "The catalog doesn't know the files of JobId " + list_of(unlisted) + ", on which this job would build.\n";
    return false;
}

constexpr char DOING_FULL[] = "No prior or suitable Full backup found in catalog. Doing FULL backup.\n";

void choose_oracle_level(DirJcr* jcr, char* since, int since_len) {
    if (!lacks_oracle_full(jcr)) return;
    Jmsg(jcr, M_INFO, 0, "%s%s", db_strerror(jcr->db), DOING_FULL);
    upgrade_level(jcr, L_ORACLE_FULL, since, since_len);
}

} // namespace

bool lacks_oracle_full(DirJcr* jcr) {
    const int level = jcr->getJobLevel();
    // A cloned job is left at the level it was given, whatever the catalog holds.
    const bool needs_full = (level == L_ORACLE_LEVEL0 || level == L_ORACLE_LEVEL1) && !jcr->cloned;
    return needs_full && !last_start(jcr, L_ORACLE_FULL);
}

// Writes a text such as ", since=..." or " (upgraded from ...)" into since, which stays empty if
// there is nothing to tell. The decision itself goes into the job: its level, stime and PrevJob.
void get_level_since_time(DirJcr* jcr, char* since, int since_len) {
    since[0] = 0;
    // A clone that was handed a time keeps it, so that it covers the same span; the catalog isn't
    // asked.
    if (jcr->cloned && jcr->stime && *jcr->stime) {
        bsnprintf(since, since_len, ", since=%s", jcr->stime);
        return;
    }
    if (!jcr->stime) jcr->stime = get_pool_memory(PM_MESSAGE);
    *jcr->stime = 0;
    jcr->PrevJob[0] = 0;
    int level = jcr->getJobLevel();
    // Levels that don't build on a since time leave here, before the record's JobId is cleared
    // below.
    if (level == L_ORACLE_LEVEL0 || level == L_ORACLE_LEVEL1) return choose_oracle_level(jcr, since, since_len);
    if (level != L_DIFFERENTIAL && level != L_INCREMENTAL) return;

    const JOB* job = jcr->job;
    utime_t now = time(nullptr);
    jcr->jr.JobId = 0; // asks for the job that this one builds on
    bool has_base = db_find_job_start_time(jcr, jcr->db, &jcr->jr, &jcr->stime, jcr->PrevJob);
    std::string reason = has_base ? "" : db_strerror(jcr->db);
    // A since time ahead of the clock would make the client skip files changed from now until
    // then, so the job falls back to a Full. Small differences within CLOCK_TOLERANCE are let
    // pass.
    if (has_base && str_to_utime(jcr->stime) > now + CLOCK_TOLERANCE) {
        // Another Job has made a Full since, but this one's last start tells no time.
        has_base = false;
        reason = "The last backup began in the future: the clock has been set back since.\n";
    }
    if (has_base && jcr->accurate) has_base = knows_earlier_files(jcr, &reason);
    const utime_t last_full = last_start(jcr, L_FULL);
    // An interval of 0 sets no limit. With maxfullinterval at 604800 seconds (7 days), a Full that
    // began 8 days ago, 691200 seconds, makes this job a Full.
    bool full = !has_base || !last_full || (job->maxfullinterval > 0 && now - last_full >= job->maxfullinterval);
    bool differential = false;
    if (!full && level == L_INCREMENTAL && job->maxdiffinterval > 0) {
        // The age counts from the later of the two, as a new Full makes a Differential needless
        // for a while. With a limit of 5 days, a Full 10 days ago and a Differential 3 days ago
        // leave the job Incremental. Without an earlier Differential its start is 0, and the Full
        // counts.
        differential = now - std::max(last_full, last_start(jcr, L_DIFFERENTIAL)) >= job->maxdiffinterval;
    }

    int failed_level = 0;
    if (full) {
        // Empty when the Full is due only because of its age or because no start of a Full was
        // found.
        if (!reason.empty()) Jmsg(jcr, M_INFO, 0, "%s", reason.c_str());
        Jmsg(jcr, M_INFO, 0, "%s", DOING_FULL);
        upgrade_level(jcr, L_FULL, since, since_len);
    } else if (differential) {
        Jmsg(jcr, M_INFO, 0, "No prior or suitable Differential backup found in catalog. Doing Differential backup.\n");
        upgrade_level(jcr, L_DIFFERENTIAL, since, since_len);
    } else if (job->rerunfailedlevels && db_find_failed_job_since(jcr, jcr->db, &jcr->jr, jcr->stime, failed_level)) {
        Jmsg(jcr, M_INFO, 0, "Prior failed job found in catalog. Upgrading to %s.\n", level_to_str(failed_level));
        upgrade_level(jcr, failed_level, since, since_len);
    } else {
        bsnprintf(since, since_len, ", since=%s", jcr->stime);
    }
    // Waits until here because upgrade_level() may search the catalog once more and needs the
    // cleared JobId for that.
    jcr->jr.JobId = jcr->JobId;
}

bool send_level_command(DirJcr* jcr) {
    BSOCK* fd = jcr->file_bsock;
    int32_t level = jcr->getJobLevel();
    const LevelWord* entry = nullptr;
    for (const LevelWord& known : level_words) {
        if (known.level == level) entry = &known;
    }
    if (!entry) {
        Jmsg(jcr, M_FATAL, 0, "Unimplemented backup level %d %c\n", level, level);
        return false;
    }

    SilenceLimit limit(fd);
    fd->fsend(LEVEL_COMMAND, entry->since && jcr->accurate ? "accurate_" : "", entry->word,
              jcr->rerunning ? " rerunning " : " ", 0, "", "");
    // The since time follows as a command of its own. The client may then send lines about the
    // clocks, which go into the job's messages; the loop stops at the first signal, and the reply
    // to the level is read after that.
    if (entry->since) {
        char since[EDIT_BUFFER_SIZE];
        fd->fsend(LEVEL_COMMAND, "", "since_utime ", edit_int64(str_to_utime(jcr->stime), since), 0,
                  "prev_job=", jcr->PrevJob);
        // The client compares the clocks until its end of data.
        while (bget_dirmsg(fd) >= 0) pass_on_client_message(jcr, M_INFO, 0, fd->msg + std::string("\n"));
    }
    return response(jcr, fd, "2000 OK level\n", "Level", true);
}

// --- File set -------------------------------------------------------------------------------------------------------

namespace {

bool send_line(DirJcr* jcr, BSOCK* fd, const char* code, const char* line) {
    if (fd->fsend("%s%s", code, line)) return true;
    Jmsg(jcr, M_FATAL, 0, ">filed: write error on socket\n");
    return false;
}

// Edits the job's codes into the command and runs it on the director's machine, not at the client.
// A nonzero exit status fails the job even though its lines have gone out, since the list may be
// incomplete.
bool send_program_output(DirJcr* jcr, BSOCK* fd, const char* code, const char* program) {
    POOL_MEM command(PM_FNAME);
    *command.addr() = edit_job_codes(jcr, command.c_str(), program, "");
    BPIPE* pipe = open_bpipe(command.c_str(), 0, "r");
    if (!pipe) {
        berrno error;
        Jmsg(jcr, M_FATAL, 0, "Cannot run program: %s. ERR=%s\n", command.c_str(), error.bstrerror());
        return false;
    }
    bool sent = true;
    // Ends the reading early once a line couldn't be sent or the job was canceled, so a program
    // that keeps running can't hold up the job.
    OutputLines output(pipe, [&] { return !sent || jcr->is_job_canceled(); });
    for (std::string line; output.next(line);) sent = sent && send_line(jcr, fd, code, (line + "\n").c_str());
    // Closed on every path, and before the checks, because the exit status comes from here.
    int status = close_bpipe(pipe);
    // A failed send has been reported by send_line(), and a canceled job needs no error about its
    // program.
    if (!sent || jcr->is_job_canceled()) return false;
    if (status == 0) return true;
    berrno error;
    Jmsg(jcr, M_FATAL, 0, "Error running program: %s. ERR=%s\n", command.c_str(), error.bstrerror(status));
    return false;
}

bool send_file_lines(DirJcr* jcr, BSOCK* fd, const char* code, const char* name) {
    // The "e" closes the file in programs that other threads start meanwhile.
    FILE* file = fopen(name, "re");
    if (!file) {
        berrno error;
        Jmsg(jcr, M_FATAL, 0, "Cannot open included file: %s. ERR=%s\n", name, error.bstrerror());
        return false;
    }
    POOL_MEM line(PM_MESSAGE);
    bool sent = true;
    while (sent && bfgets(*line.addr(), file)) sent = send_line(jcr, fd, code, line.c_str());
    // The loop ends in the same way at the end of the file and at a read error. Without this test
    // a list cut short would pass for a whole one.
    if (sent && ferror(file)) {
        berrno error;
        Jmsg(jcr, M_FATAL, 0, "Error reading included file: %s. ERR=%s\n", name, error.bstrerror());
        sent = false;
    }
    fclose(file);
    return sent;
}

// "|program" and "<file" stand for the lines that they give; a backslash in front takes such a sign literally.
bool send_list_item(DirJcr* jcr, BSOCK* fd, const char* code, const char* item) {
    // Only the first character counts: "\|odd" sends the name "|odd". Lines that come from a
    // program or a file go out as they are, so a "<" in front of one of them opens nothing.
    switch (*item) {
    case '|': return send_program_output(jcr, fd, code, item + 1);
    case '<': return send_file_lines(jcr, fd, code, item + 1);
    case '\\': return send_line(jcr, fd, code, item + 1);
    default: return send_line(jcr, fd, code, item);
    }
}

// The letters without 'Z' and the compression level behind it.
std::string without_compression(const char* letters) {
    std::string kept;
    for (const char* p = letters; *p; p++) {
        // "MZ6V" becomes "MV". A "Z" at the very end has no level behind it, and skipping one
        // there would carry the loop past the terminator.
        if (*p != 'Z') {
            kept += *p;
        } else if (p[1]) {
            p++;
        }
    }
    return kept;
}

void send_patterns(BSOCK* fd, const char* code, const alist& patterns) {
    for (const char* pattern : items_of<char>(patterns)) fd->fsend("%s %s\n", code, pattern);
}

void send_options(DirJcr* jcr, BSOCK* fd, const FOPTS* options) {
    std::string letters = options->opts;
    // A job without a storage to write to keeps its letters. The message appears only if something
    // was taken out, and again for each set of options that this happens to.
    if (jcr->wstore && !jcr->wstore->allowcompression) {
        letters = without_compression(options->opts);
        if (letters != options->opts) {
            Jmsg(jcr, M_INFO, 0,
                 "FD compression disabled for this Job because AllowCompress=No in Storage resource.\n");
        }
    }
    fd->fsend("O %s\n", letters.c_str());
    send_patterns(fd, "R", options->regex);
    send_patterns(fd, "RD", options->regexdir);
    send_patterns(fd, "RF", options->regexfile);
    send_patterns(fd, "W", options->wild);
    send_patterns(fd, "WD", options->wilddir);
    send_patterns(fd, "WF", options->wildfile);
    // The same patterns go out under another code, depending on whether the options contain the
    // letter "W".
    send_patterns(fd, strchr(options->opts, 'W') ? "WB" : "WF", options->wildbase);
    send_patterns(fd, "B", options->base);
    send_patterns(fd, "X", options->fstype);
    send_patterns(fd, "XD", options->drivetype);
    if (options->plugin) fd->fsend("G %s\n", options->plugin);
    fd->fsend("N\n");
}

// The order is fixed, as the codes "N" only separate the parts: the sets of options, each closed
// by its own "N", then the files, then the plug-ins. A failing item leaves the block open, and
// send_include_list() then sends no end of data.
bool send_block(DirJcr* jcr, BSOCK* fd, const char* kind, const INCEXE* block) {
    fd->fsend("%s\n", kind);
    if (block->excludedircontaining) fd->fsend("Z %s\n", block->excludedircontaining);
    for (int i = 0; i < block->num_opts; i++) send_options(jcr, fd, block->opts_list[i]);
    for (const char* file : items_of<char>(block->name_list)) {
        if (!send_list_item(jcr, fd, "F ", file)) return false;
    }
    fd->fsend("N\n");
    for (const char* plugin : items_of<char>(block->plugin_list)) {
        if (!send_list_item(jcr, fd, "P ", plugin)) return false;
    }
    fd->fsend("N\n");
    return true;
}

bool send_blocks(DirJcr* jcr, BSOCK* fd, const FILESET* fileset) {
    for (int i = 0; i < fileset->num_includes; i++) {
        if (!send_block(jcr, fd, "I", fileset->include_items[i])) return false;
    }
    for (int i = 0; i < fileset->num_excludes; i++) {
        if (!send_block(jcr, fd, "E", fileset->exclude_items[i])) return false;
    }
    return true;
}

} // namespace

bool send_include_list(DirJcr* jcr) {
    const FILESET* fileset = jcr->fileset;
    BSOCK* fd = jcr->file_bsock;
    // Nothing is sent for an empty file set, so there is no answer to wait for either.
    if (fileset->num_includes == 0 && fileset->num_excludes == 0) return true;

    SilenceLimit limit(fd);
    fd->start_gathering();
    fd->fsend("fileset%s\n", fileset->enablevss ? " vss=1" : "");
    bool sent = send_blocks(jcr, fd, fileset);
    // Tells the client that the list is complete, so it must not follow a list that broke off.
    if (sent) fd->signal(BNET_EOD);
    // Has to happen after a failure too, and before response() waits for the client.
    fd->stop_gathering();
    if (sent && response(jcr, fd, "2000 OK include\n", "Include", true)) return true;
    jcr->setJobStatus(JS_ERROR_TERMINATED);
    return false;
}

bool send_exclude_list(DirJcr*) {
    // The excludes have already gone out as "E" blocks of send_include_list().
    return true;
}

// --- Scripts --------------------------------------------------------------------------------------------------------

namespace {

bool runs_at_once(const RUNSCRIPT* script) {
    return script->old_proto && script->when & SCRIPT_Before;
}

bool send_script(DirJcr* jcr, BSOCK* fd, const RUNSCRIPT* script) {
    std::string command = script->command ? script->command : "";
    // Keeps the command one word of the line, in the script's own copy of the text rather than in
    // the resource.
    bash_spaces(command.data());
    if (!script->old_proto) {
        fd->fsend("Run OnSuccess=%u OnFailure=%u AbortOnError=%u When=%u Command=%s\n", script->on_success,
                  script->on_failure, script->fail_on_error, script->when, command.c_str());
        return response(jcr, fd, "2000 OK RunScript\n", "RunScript", true);
    }
    // Scripts of the old protocol carry no conditions on the wire: the name of the command alone
    // says when they run. One without the Before flag goes out as RunAfterJob.
    if (runs_at_once(script)) {
        fd->fsend("RunBeforeJob %s\n", command.c_str());
        return response(jcr, fd, "2000 OK RunBefore\n", "ClientRunBeforeJob", true);
    }
    fd->fsend("RunAfterJob %s\n", command.c_str());
    return response(jcr, fd, "2000 OK RunAfter\n", "ClientRunAfterJob", true);
}

} // namespace

bool send_runscripts_commands(DirJcr* jcr) {
    BSOCK* fd = jcr->file_bsock;
    POOL_MEM target(PM_FNAME);
    auto failed = [&] {
        Jmsg(jcr, M_FATAL, 0, "Client \"%s\" RunScript failed.\n", target.c_str());
        return false;
    };
    bool start_now = false;
    // One that runs at once ends the connection when it fails. By then the client has to know what runs after a failed job.
    for (bool at_once : {false, true}) {
        for (const RUNSCRIPT* script : items_of<RUNSCRIPT>(jcr->runscripts)) {
            if (script->is_local() || at_once != runs_at_once(script)) continue;
            *target.addr() = edit_job_codes(jcr, target.c_str(), script->target, "");
            if (strcmp(target.c_str(), jcr->client->hdr.name) != 0) continue;
            if (!send_script(jcr, fd, script)) return failed();
            // Scripts of the new protocol are only announced by "Run", so the client needs
            // "RunBeforeNow" to begin. Old ones don't: "RunBeforeJob" starts its script by itself.
            start_now = start_now || !script->old_proto;
        }
    }
    if (!start_now) return true;
    fd->fsend("RunBeforeNow\n");
    // failed() reports and returns false, so the whole expression is true only after the right
    // answer.
    return response(jcr, fd, "2000 OK RunBeforeNow\n", "RunBeforeNow", true) || failed();
}
