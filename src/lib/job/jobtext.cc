// Words of the job world, and the small text services around them.
#include "lib/job/jobtext.h"

#include <libintl.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>
#include <wordexp.h>

#include <cstring>
#include <ctime>
#include <span>
#include <string>

#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/job/jcr.h"
#include "lib/messages/report.h"
#include "lib/text/ascii.h"
#include "lib/text/numbers.h"
#include "lib/text/scan.h"

// --- Letters to texts -----------------------------------------------------------------------------------------------

namespace {

// Turns the numeric and letter codes of jobs into readable texts and gathers small helpers for
// listings, paths and session keys. The Word tables pair a code with an English text; find_word
// searches one and translates the hit, while its callers supply the table and the fallback.
// job_code builds on those functions and on job_name_of, and edit_job_codes asks it for codes it
// doesn't settle itself, then the caller's callback. make_session_key produces the text that
// encode_session_key and decode_session_key shift back and forth. set_working_directory changes a
// global, working_directory, and stores just the pointer.
struct Word {
    int letter;
    const char* text;
};

// The widest status table, and the fallback of the GUI one. Two codes may share a text:
// JS_ERROR_TERMINATED and JS_FATAL_ERROR both read "Error" here, so the text can't be turned back
// into the code.
constexpr Word status_words[] = {
    {JS_CANCELED, "Canceled"},
    {JS_BLOCKED, "Blocked"},
    {JS_CREATED, "Created"},
    {JS_DIFFERENCES, "Verify differences"},
    {JS_ERROR_TERMINATED, "Error"},
    {JS_WAIT_FD, "Waiting on FD"},
    {JS_DATA_COMMITTING, "SD committing Data"},
    {JS_WAIT_MOUNT, "Waiting for mount"},
    {JS_RUNNING, "Running"},
    {JS_WAIT_SD, "Wait on SD"},
    {JS_TERMINATED, "OK"},
    {JS_WARNINGS, "OK -- with warnings"},
    {JS_ATTR_DESPOOLING, "SD despooling Attributes"},
    {JS_WAIT_CLIENT_RES, "Waiting for Client resource"},
    {JS_WAIT_MAX_JOBS, "Waiting on Max Jobs"},
    {JS_ERROR, "Non-fatal error"},
    {JS_FATAL_ERROR, "Error"},
    {JS_ATTR_INSERTING, "Dir inserting Attributes"},
    {JS_WAIT_JOB_RES, "Waiting for Job resource"},
    {JS_DATA_DESPOOLING, "SD despooling Data"},
    {JS_WAIT_MEDIA, "Wait for new Volume"},
    {JS_WAIT_PRIORITY, "Waiting on Priority"},
    {JS_WAIT_STORE_RES, "Waiting for Storage resource"},
    {JS_WAIT_START_TIME, "Waiting for Start Time"},
};

// Holds just the statuses that get a different wording for the GUI. A status left out, such as
// JS_BLOCKED, is looked up in status_words by jobstatus_to_ascii_gui.
constexpr Word gui_status_words[] = {
    {JS_CANCELED, "Canceled by user"},
    {JS_CREATED, "Created, not yet running"},
    {JS_DIFFERENCES, "Verify found differences"},
    {JS_ERROR_TERMINATED, "Terminated with errors"},
    {JS_WAIT_FD, "Waiting for File daemon"},
    {JS_WAIT_SD, "Waiting for Storage daemon"},
    {JS_TERMINATED, "Completed successfully"},
    {JS_WARNINGS, "Completed with warnings"},
    {JS_FATAL_ERROR, "Fatal error"},
    {JS_ATTR_INSERTING, "Batch inserting file records"},
    {JS_WAIT_PRIORITY, "Waiting for higher priority jobs"},
};

// End states only. A job that is still running or waiting has no entry, so job_status_to_str gives
// its fallback text for it.
constexpr Word end_words[] = {
    {JS_CANCELED, "Canceled"},       {JS_DIFFERENCES, "Differences"},
    {JS_ERROR_TERMINATED, "Error"},  {JS_ERROR, "Error"},
    {JS_TERMINATED, "OK"},           {JS_WARNINGS, "OK -- with warnings"},
    {JS_FATAL_ERROR, "Fatal Error"},
};

constexpr Word type_words[] = {
    {JT_ARCHIVE, "Archive"},
    {JT_BACKUP, "Backup"},
    {JT_JOB_COPY, "Job Copy"},
    {JT_ADMIN, "Admin"},
    {JT_SYSTEM, "System or Console"},
    {JT_MIGRATED_JOB, "Migrated Job"},
    {JT_RESTORE, "Restore"},
    {JT_SCAN, "Scan"},
    {JT_CONSOLE, "Console"},
    {JT_VERIFY, "Verify"},
    {JT_COPY, "Copy"},
    {JT_MIGRATE, "Migrate"},
};

// L_NONE is absent on purpose of the lookup: job_level_to_str answers it before searching here.
constexpr Word level_words[] = {
    {L_VERIFY_DATA, "Verify Data"},
    {L_BASE, "Base"},
    {L_VERIFY_CATALOG, "Verify Catalog"},
    {L_DIFFERENTIAL, "Differential"},
    {L_FULL, "Full"},
    {L_INCREMENTAL, "Incremental"},
    {L_VERIFY_VOLUME_TO_CATALOG, "Verify Volume to Catalog"},
    {L_SINCE, "Since"},
    {L_VERIFY_INIT, "Verify Init Catalog"},
    {L_ORACLE_FULL, "OracleFull"},
    {L_ORACLE_LEVEL0, "OracleLevel0"},
    {L_ORACLE_LEVEL1, "OracleLevel1"},
    {L_VERIFY_DISK_TO_CATALOG, "Verify Disk to Catalog"},
    {L_VIRTUAL_FULL, "Virtual Full"},
};

// Must match the status words handed to volume_status_to_str letter for letter, since they are
// compared with strcmp before being translated.
constexpr const char* volume_words[] = {
    "Append", "Archive", "Disabled", "Full", "Used", "Cleaning", "Purged", "Recycle", "Read-Only", "Error",
};

// The first entry with the letter wins. The tables hold untranslated text, so the hit is
// translated at each call. `otherwise` is returned untouched: a caller that wants it translated
// does that itself, and one that passes null can tell a miss from a hit.
const char* find_word(std::span<const Word> words, int letter, const char* otherwise) {
    for (const Word& word : words) {
        if (word.letter == letter) return gettext(word.text);
    }
    return otherwise;
}

} // namespace

char* jobstatus_to_ascii(int status, char* buffer, int size) {
    // Status 0 counts as known and gives an empty text; null is left to mean that the table has no
    // entry, which leads to the numbered message below.
    const char* text = status == 0 ? "" : find_word(status_words, status, nullptr);
    if (text) return bstrncpy(buffer, text, size);
    char unknown[100];
    // The format comes from the translation catalog at run time, so a translation must keep its
    // single %d.
    bsnprintf(unknown, sizeof(unknown), runtime_format(gettext("Unknown Job termination status=%d")), status);
    return bstrncpy(buffer, unknown, size);
}

char* jobstatus_to_ascii_gui(int status, char* buffer, int size) {
    const char* text = find_word(gui_status_words, status, nullptr);
    // A miss isn't an error yet: JS_RUNNING isn't in the GUI table and comes out as "Running" from
    // the general one.
    return text ? bstrncpy(buffer, text, size) : jobstatus_to_ascii(status, buffer, size);
}

const char* job_status_to_str(int status) {
    return find_word(end_words, status, gettext("Unknown term code"));
}
const char* job_type_to_str(int type) {
    return find_word(type_words, type, gettext("Unknown Type"));
}

const char* job_level_to_str(int level) {
    // The single blank is returned without translation and is not an unknown level.
    return level == L_NONE ? " " : find_word(level_words, level, gettext("Unknown Job Level"));
}

const char* volume_status_to_str(const char* status) {
    for (const char* word : volume_words) {
        // A null status matches nothing and ends in the invalid text, as does a word in other
        // letter case, such as "append".
        if (status && strcmp(word, status) == 0) return gettext(word);
    }
    return gettext("Invalid volume status");
}

// Three parts were added: ".2014-05-01_10", ".00" and ".05_07".
std::string job_name_of(std::string name) {
    // Cutting from the end keeps dots inside the job's own name: "a.b.2014-05-01_10.00.05_07"
    // loses ".05_07", then ".00", then ".2014-05-01_10", and "a.b" is left. A name with fewer dots
    // loses what it has, so "a.b" alone becomes "a".
    for (int part = 0; part < 3; part++) {
        if (size_t dot = name.rfind('.'); dot != std::string::npos) name.resize(dot);
    }
    return name;
}

std::string finished_job_line(const s_last_job& job, bool with_tabs, const char* level_text(int)) {
    // A separate set of short, untranslated words for the status column. The column width is a
    // minimum, so the long warnings text pushes the rest of its line to the right.
    auto ending = [&] {
        switch (job.JobStatus) {
        case JS_CREATED: return "Created";
        case JS_ERROR_TERMINATED:
        case JS_FATAL_ERROR: return "Error";
        case JS_DIFFERENCES: return "Diffs";
        case JS_CANCELED: return "Cancel";
        case JS_TERMINATED: return "OK";
        case JS_WARNINGS: return "OK -- with warnings";
        default: return "Other";
        }
    };
    // Admin and restore jobs show four blanks instead of a level, which keeps the later columns in
    // place. Otherwise "Incremental" is cut to "Incr".
    const bool has_level = job.JobType != JT_ADMIN && job.JobType != JT_RESTORE;
    const std::string level = has_level ? std::string(level_text(job.JobLevel)).substr(0, 4) : "    ";
    char finished[MAX_TIME_LENGTH], bytes[EDIT_BUFFER_SIZE];
    POOL_MEM line(PM_MESSAGE);
    // Both formats take the same arguments in the same order, so a change to one must be made in
    // the other. The string from job_name_of lives until the end of this statement, long enough
    // for its pointer to be used.
    Mmsg(line,
         runtime_format(with_tabs ? "%6d\t%-6s\t%8s\t%10s\t%-7s\t%-8s\t%s\n" : "%6d  %-6s %8s %10s  %-7s  %-8s %s\n"),
         job.JobId, level.c_str(), commas(job.JobFiles).text, edit_uint64_with_suffix(job.JobBytes, bytes), ending(),
         bstrftime_nc(finished, sizeof(finished), job.end_time), job_name_of(job.Job).c_str());
    // The return type makes a std::string copy of the text before `line` gives up its memory.
    return line.c_str();
}

const char* action_on_purge_to_string(uint32_t flags, POOL_MEM& buffer) {
    // Tests the one bit, so flags 3 still gives "Truncate", while flags 2 matches neither branch
    // and the old content of the buffer is returned.
    if (flags & ON_PURGE_TRUNCATE) {
        buffer.strcpy(gettext("Truncate"));
    } else if (flags == 0) {
        buffer.strcpy(gettext("None"));
    }
    return buffer.c_str();
}

// --- Protocol words -------------------------------------------------------------------------------------------------

void bash_spaces(char* text) {
    // One byte replaces one byte, so the length stays the same and no buffer has to grow. A byte 1
    // already in the text can't be told apart later: unbash_spaces turns it into a blank too.
    char_replace(text, ' ', 1);
}
void bash_spaces(POOL_MEM& text) {
    bash_spaces(text.c_str());
}
void unbash_spaces(char* text) {
    char_replace(text, 1, ' ');
}
void unbash_spaces(POOL_MEM& text) {
    unbash_spaces(text.c_str());
}

void lcase(char* text) {
    for (; *text; text++) *text = to_lower(*text);
}

// --- Listings -------------------------------------------------------------------------------------------------------

static char type_letter(mode_t mode) {
    // The file type is a number within the S_IFMT bits, not a set of flags. The value for a block
    // device includes the bit of a directory, so testing single bits would confuse them; the whole
    // field is compared. Regular files take the default.
    switch (mode & S_IFMT) {
    case S_IFDIR: return 'd';
    case S_IFCHR: return 'c';
    case S_IFBLK: return 'b';
    case S_IFIFO: return 'f';
    case S_IFLNK: return 'l';
    case S_IFSOCK: return 's';
    default: return '-';
    }
}

// The execute place of a triplet: `both` with the special bit and execution, `special` with that bit alone.
static char execute_letter(bool execute, bool special_bit, char both, char special) {
    // The special bit hides the execute bit's own letter, so case tells them apart: mode 04755
    // gives 's' for the owner, 04644 gives 'S'.
    if (special_bit) return execute ? both : special;
    return execute ? 'x' : '-';
}

// Writes ten letters and moves `buffer` along, so at the end it points at the NUL and a caller can
// go on appending there. A directory with mode 04755 gives "drwsr-xr-x".
char* encode_mode(mode_t mode, char* buffer) {
    *buffer++ = type_letter(mode);
    *buffer++ = mode & S_IRUSR ? 'r' : '-';
    *buffer++ = mode & S_IWUSR ? 'w' : '-';
    *buffer++ = execute_letter(mode & S_IXUSR, mode & S_ISUID, 's', 'S');
    *buffer++ = mode & S_IRGRP ? 'r' : '-';
    *buffer++ = mode & S_IWGRP ? 'w' : '-';
    *buffer++ = execute_letter(mode & S_IXGRP, mode & S_ISGID, 's', 'S');
    *buffer++ = mode & S_IROTH ? 'r' : '-';
    *buffer++ = mode & S_IWOTH ? 'w' : '-';
    *buffer++ = execute_letter(mode & S_IXOTH, mode & S_ISVTX, 't', 'T');
    *buffer = 0;
    return buffer;
}

char* encode_time(utime_t time, char* buffer) {
    // sizeof of the sample text counts its NUL, which gives the 20 bytes that callers must
    // provide.
    constexpr int size = sizeof("2023-12-21 13:45:07");
    time_t seconds = static_cast<time_t>(time);
    tm local;
    if (!localtime_r(&seconds, &local)) return buffer;
    // tm_year counts from 1900 and tm_mon from 0, so 123 and 11 become 2023-12.
    bsnprintf(buffer, size, "%04d-%02d-%02d %02d:%02d:%02d", local.tm_year + 1900, local.tm_mon + 1, local.tm_mday,
              local.tm_hour, local.tm_min, local.tm_sec);
    return buffer + strlen(buffer);
}

// For the bytes 0, 0, 5 the comparison sets 0, 0 against 0, 5 and fails. With length 1 it covers
// no bytes and the first byte decides. A length of 0 would wrap to a huge count, hence the minimum
// of 1.
bool is_buf_zero(const char* buffer, int length) {
    // Every byte equals the next one, and the first is 0: the library compares many at a time.
    return buffer[0] == 0 && memcmp(buffer, buffer + 1, static_cast<size_t>(length - 1)) == 0;
}

// --- Paths ----------------------------------------------------------------------------------------------------------

void set_working_directory(const char* directory) {
    // The checks rely on M_ERROR_TERM not returning: stat would otherwise get the null pointer,
    // and a bad directory would be recorded.
    if (!directory) EMSG(M_ERROR_TERM, 0, "Working directory not defined. Cannot continue.\n");
    struct stat status;
    if (stat(directory, &status) != 0) {
        EMSG(M_ERROR_TERM, 0, "Working Directory: \"%s\" not found. Cannot continue.\n", directory);
    }
    if (!S_ISDIR(status.st_mode)) {
        EMSG(M_ERROR_TERM, 0, "Working Directory: \"%s\" is not a directory. Cannot continue.\n", directory);
    }
    working_directory = directory;
}

bool do_shell_expansion(char* text, int size) {
    // Plain names skip wordexp, which would split them at blanks; a name with two blanks in a row
    // therefore keeps both.
    if (!strpbrk(text, "~\\$[]*?`'<>\"")) return true;
    // Values may come over the network, so nothing that would run a command is accepted.
    wordexp_t words;
    int error = wordexp(text, &words, WRDE_NOCMD);
    if (error == 0) {
        std::string line;
        // A pattern may match several files; their names are joined with single blanks into one
        // line, which bstrncpy then cuts to the buffer.
        for (size_t i = 0; i < words.we_wordc; i++) {
            line += i == 0 ? "" : " ";
            line += words.we_wordv[i];
        }
        bstrncpy(text, line.c_str(), size);
    }
    // wordexp fills `words` on success and, in part, when memory runs out. After other errors the
    // structure is still uninitialised and must not be freed.
    if (error == 0 || error == WRDE_NOSPACE) wordfree(&words);
    return true;
}

// --- Keys -----------------------------------------------------------------------------------------------------------

void make_session_key(char* key, const char*, bool text_mode) {
    unsigned char bytes[16];
    // getrandom may deliver fewer bytes than asked or be interrupted by a signal, so the loop asks
    // for the rest. Any other failure aborts, so no key is made from unfilled bytes.
    for (size_t have = 0; have < sizeof(bytes);) {
        ssize_t count = getrandom(bytes + have, sizeof(bytes) - have, 0);
        if (count > 0) {
            have += static_cast<size_t>(count);
        } else if (errno != EINTR) {
            berrno be;
            EMSG(M_ABORT, 0, "No random numbers for a session key. ERR=%s\n", be.bstrerror());
        }
    }
    // The binary form is exactly 16 bytes without a NUL, so it must not be handled as a string.
    if (!text_mode) {
        memcpy(key, bytes, sizeof(bytes));
        return;
    }
    // Each byte gives two letters, high half first: 0x3F becomes "DP". A dash precedes every
    // second byte except the first, so 16 bytes make 32 letters, 7 dashes and the NUL, the 40 of
    // SESSION_KEY_SIZE.
    for (size_t i = 0; i < sizeof(bytes); i++) {
        if (i > 0 && i % 2 == 0) *key++ = '-';
        *key++ = static_cast<char>('A' + (bytes[i] >> 4));
        *key++ = static_cast<char>('A' + (bytes[i] & 15));
    }
    *key = 0;
}

static void shift_key(char* output, const char* session_key, const char* key, int size, int sign) {
    int i = 0;
    // Leaves room for the NUL, so `size` must be at least 1 and a longer key is cut.
    for (; i < size - 1 && session_key[i]; i++) {
        int letter = session_key[i];
        // The sum is taken modulo 16, which keeps letters within A to P. 'B' with key character
        // 'C' (67) gives 1 + 67 = 68, & 15 = 4, 'E'; decoding gives 4 - 67 = -63, & 15 = 1, 'B'
        // again. Dashes pass unchanged but still use up a key character, in both directions alike.
        output[i] = letter == '-' ? '-' : static_cast<char>('A' + ((letter - 'A' + sign * *key) & 15));
        if (*key) key++; // a shorter key leaves the rest as it is
    }
    output[i] = 0;
}

void encode_session_key(char* output, const char* session_key, const char* key, int size) {
    shift_key(output, session_key, key, size, 1);
}

void decode_session_key(char* output, const char* session_key, const char* key, int size) {
    shift_key(output, session_key, key, size, -1);
}

// --- Codes in configured commands -----------------------------------------------------------------------------------

// The text of a code that needs the job; false when `code` is none.
static bool job_code(JCR* jcr, char code, std::string& text) {
    // Checked before the job, so an unknown code is refused even without a record and the callback
    // gets its turn. The list must name every case of the switch below: a case missing here is
    // never reached. strchr would also accept a NUL, which edit_job_codes doesn't pass.
    if (!strchr("Fbceijlnstv", code)) return false;
    const char* none = gettext("*none*");
    if (!jcr) {
        text = none;
        return true;
    }
    char number[30];
    switch (code) {
    case 'F': text = edit_uint64(jcr->JobFiles, number); break;
    case 'b': text = edit_uint64(jcr->JobBytes, number); break;
    case 'c': text = jcr->client_name ? jcr->client_name : none; break;
    case 'e': text = job_status_to_str(jcr->getJobStatus()); break;
    case 'i': text = edit_uint64(jcr->JobId, number); break;
    case 'j': text = jcr->Job; break;
    case 'l': text = job_level_to_str(jcr->getJobLevel()); break;
    case 'n': text = job_name_of(jcr->Job); break;
    case 's': text = jcr->stime ? jcr->stime : none; break;
    case 't': text = job_type_to_str(jcr->getJobType()); break;
    // A missing volume gives an empty text, unlike client and since time, which give "*none*".
    case 'v': text = jcr->VolumeName ? jcr->VolumeName : ""; break;
    }
    return true;
}

POOLMEM* edit_job_codes(JCR* jcr, POOLMEM* output, const char* input, const char* recipients,
                        job_code_callback_t* callback) {
    DMSG(200, "edit_job_codes: %s\n", input);
    std::string edited;
    for (const char* p = input; *p; p++) {
        // A percent sign at the very end has no code behind it and is copied as it is.
        if (*p != '%' || !p[1]) {
            edited += *p;
            continue;
        }
        p++;
        std::string text;
        if (*p == '%') {
            text = "%";
        } else if (*p == 'P') {
            text = std::to_string(getpid());
        } else if (*p == 'd') {
            text = my_name;
        } else if (*p == 'r') {
            text = recipients ? recipients : "";
        } else if (!job_code(jcr, *p, text)) {
            // Asked last, so a daemon can add codes but not redefine the built-in ones. A refused
            // code is put back with its percent sign.
            const char* own = callback ? callback(jcr, p) : nullptr;
            text = own ? own : std::string{'%', *p};
        }
        DMSG(1200, "add_str %s\n", text.c_str());
        // Inserted text isn't scanned again: "%%b" ends as "%b", and a percent sign in a job name
        // stays literal.
        edited += text;
    }
    pm_strcpy(output, edited.c_str());
    DMSG(1200, "omsg=%s\n", output);
    return output;
}
