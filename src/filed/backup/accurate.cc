// Accurate mode: the director's list of the files that earlier jobs have saved. The walk compares each file with its
// entry; at the end, what the walk didn't meet is recorded as deleted, or, on top of base jobs, what it did meet
// unchanged as taken from them.
#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>

#include "filed/backup/marked_names.h"
#include "filed/filed.h"
#include "findlib/attribs.h"
#include "lib/core/hash.h"
#include "lib/messages/report.h"
#include "lib/text/codec.h"
#include "lib/text/scan.h"
#include "lib/text/shown_name.h"

namespace {

// One file of the list, in the table's own memory: "name NUL status NUL digest NUL" behind the fixed fields.
struct PrivateCurFile {
    hlink link;
    int32_t delta_seq;
    uint32_t lstat_at;
    uint32_t chksum_at;
    bool seen;
    char fname[1]; // as the catalog has it: a directory ends with "/"

    const char* lstat() const { return fname + lstat_at; }
    const char* chksum() const { return fname + chksum_at; }
};

struct AccurateList : htable {
    explicit AccurateList(int files) : htable(&PrivateCurFile::link, files) {}
    MarkedNames unreadable; // nobody knows what is left at and below these
};

AccurateList* list_of(JCR* jcr) {
    return static_cast<AccurateList*>(fd(jcr)->file_list);
}

constexpr int MAX_ANNOUNCED = 100'000'000; // more make the table grow

// --- Receiving the list ---------------------------------------------------------------------------------------------

// A field and its NUL within the message; empty behind its end.
std::string_view next_field(std::string_view& message) {
    std::string_view field = message.substr(0, message.find('\0'));
    message.remove_prefix(std::min(field.size() + 1, message.size()));
    return field;
}

void add_file(AccurateList* list, std::string_view message) {
    if (message.find('\0') == std::string_view::npos) return;
    std::string_view fname = next_field(message);
    std::string_view lstat = next_field(message);
    std::string_view chksum = next_field(message);
    std::string_view delta_seq = next_field(message);

    size_t texts = fname.size() + lstat.size() + chksum.size() + 3;
    auto* file = static_cast<PrivateCurFile*>(list->hash_malloc(static_cast<int>(sizeof(PrivateCurFile) + texts)));
    file->seen = false;
    file->delta_seq = static_cast<uint16_t>(atoi(std::string(delta_seq).c_str()));
    char* end = file->fname;
    auto put = [&](std::string_view text) {
        auto at = static_cast<uint32_t>(end - file->fname);
        end = std::copy(text.begin(), text.end(), end);
        *end++ = 0;
        return at;
    };
    put(fname);
    file->lstat_at = put(lstat);
    file->chksum_at = put(chksum);
    list->insert(file->fname, file); // of two entries of one name the first counts
}

// Names in the list are stripped as the job strips them.
class StrippedNames {
public:
    explicit StrippedNames(FF_PKT* ff) : ff_(ff->flags & FO_PATH_STRIP && ff->strip_path > 0 ? ff : nullptr) {
        if (ff_) strip_path(ff_);
    }
    ~StrippedNames() {
        if (ff_) unstrip_path(ff_);
    }

private:
    FF_PKT* ff_;
};

} // namespace

void accurate_keep_unreadable(JCR* jcr, FF_PKT* ff) {
    if (!fd(jcr)->file_list) return;
    StrippedNames stripped(ff);
    list_of(jcr)->unreadable.add(ff->fname);
}

bool accurate_cmd(FD_JCR* jcr) {
    BSOCK* dir = jcr->dir_bsock;
    if (jcr->is_job_canceled()) {
        while (bget_msg(dir) >= 0) {
        }
        return true;
    }
    int32_t files;
    if (bsscanf(dir->msg, "accurate files=%ld", &files) != 1) {
        dir->fsend("2991 Bad accurate command\n");
        return false;
    }
    accurate_free(jcr);
    jcr->accurate = true;
    auto* list = new AccurateList(std::clamp(files, 1, MAX_ANNOUNCED));
    jcr->file_list = list;
    job_end_push(
        jcr, [](JCR* ended, void*) { accurate_free(fd(ended)); }, nullptr); // when no backup follows
    jcr->ff->unreadable_fct = accurate_keep_unreadable;
    while (bget_msg(dir) >= 0) {
        add_file(list, {dir->msg, static_cast<size_t>(std::max(dir->msglen, 0))});
    }
    return true;
}

char* accurate_name_for_data(FD_JCR* jcr, uint32_t session_id, uint32_t session_time, int32_t file_index) {
    if (!jcr->file_list) return nullptr;
    char key[50];
    bsnprintf(key, sizeof(key), "%u %u %d", session_id, session_time, file_index);
    auto* file = static_cast<PrivateCurFile*>(jcr->file_list->lookup(key));
    return file && *file->chksum() ? file->fname + file->chksum_at : nullptr;
}

void accurate_free(FD_JCR* jcr) {
    delete list_of(jcr);
    jcr->file_list = nullptr;
}

// --- Comparing a file -----------------------------------------------------------------------------------------------

static bool digest_differs(FD_JCR* jcr, FF_PKT* ff, const PrivateCurFile& file) {
    if (!*file.chksum() && !jcr->rerunning) {
        Jmsg(jcr, M_WARNING, 0, N_("Cannot verify checksum for %s\n"), shown_name(ff->fname));
        return true;
    }
    DIGEST* digest = new_file_digest(jcr, choose_digest(ff->flags));
    if (!digest) return false;
    bool differs = false;
    uint8_t bytes[CRYPTO_DIGEST_MAX_SIZE];
    uint32_t length = sizeof(bytes);
    if (digest_file(jcr, ff, digest) != 0) {
        ++jcr->JobErrors;
    } else if (crypto_digest_finalize(digest, bytes, &length)) {
        char text[2 * CRYPTO_DIGEST_MAX_SIZE];
        bin_to_base64(text, sizeof(text), reinterpret_cast<char*>(bytes), static_cast<int>(length), true);
        differs = strcmp(text, file.chksum()) != 0;
        if (differs) DMSG(100, "%s digest differs: %s, was %s\n", ff->fname, text, file.chksum());
    }
    crypto_digest_free(digest);
    return differs;
}

// Times count in whole seconds. A file that changed after the last job had read it may show the second in which it was
// saved, so an equal time says nothing from that job's start on.
static bool time_differs(const FF_PKT* ff, time_t listed, time_t now) {
    return listed != now || (ff->incremental && now >= ff->save_time);
}

static bool has_changed(FD_JCR* jcr, FF_PKT* ff, const PrivateCurFile& file, const struct stat& listed) {
    const struct stat& now = ff->statp;
    // The data may lie under a name that has gone since, which every restore would bring back with them.
    if (!S_ISDIR(now.st_mode) && now.st_nlink < listed.st_nlink) return true;
    bool by_base_jobs = jcr->getJobLevel() == L_FULL && !jcr->rerunning;
    for (const char* letter = by_base_jobs ? ff->BaseJobOpts : ff->AccurateOpts; *letter; letter++) {
        bool differs = false;
        switch (*letter) {
        case 'i': differs = listed.st_ino != now.st_ino; break;
        case 'p': differs = listed.st_mode != now.st_mode; break;
        case 'n': differs = listed.st_nlink != now.st_nlink; break;
        case 'u': differs = listed.st_uid != now.st_uid; break;
        case 'g': differs = listed.st_gid != now.st_gid; break;
        case 's': differs = listed.st_size != now.st_size; break;
        case 'd': differs = listed.st_size > now.st_size; break;
        case 'a': differs = listed.st_atime != now.st_atime; break;
        case 'm': differs = time_differs(ff, listed.st_mtime, now.st_mtime); break;
        case 'c': differs = time_differs(ff, listed.st_ctime, now.st_ctime); break;
        case 'A': differs = true; break;
        case '5':
        case '1':
            differs = ff->type != FT_LNKSAVED && S_ISREG(now.st_mode) && ff->flags & FO_ANY_DIGEST &&
                      digest_differs(jcr, ff, file);
            break;
        default: break;
        }
        if (differs) {
            DMSG(200, "%s has changed by option %c\n", ff->fname, *letter);
            return true;
        }
    }
    return false;
}

static PrivateCurFile* find_file(FD_JCR* jcr, FF_PKT* ff) {
    StrippedNames stripped(ff);
    return static_cast<PrivateCurFile*>(jcr->file_list->lookup(S_ISDIR(ff->statp.st_mode) ? ff->link : ff->fname));
}

bool accurate_check_file(JCR* job, FF_PKT* ff) {
    FD_JCR* jcr = fd(job);
    ff->delta_seq = 0;
    ff->accurate_found = false;
    if ((!jcr->accurate && !jcr->rerunning) || !jcr->file_list) return true;
    PrivateCurFile* file = find_file(jcr, ff);
    if (!file) return true;

    ff->accurate_found = true;
    ff->delta_seq = file->delta_seq;
    struct stat listed = {};
    int32_t LinkFI;
    decode_stat(file->lstat(), &listed, sizeof(listed), &LinkFI);
    bool changed = has_changed(jcr, ff, *file, listed);
    if (jcr->getJobLevel() != L_FULL) {
        file->seen = true;
    } else if (!changed) {
        file->seen = true;
        jcr->base_size += static_cast<uint64>(ff->statp.st_size);
    }
    return changed;
}

bool accurate_mark_file_as_seen(FD_JCR* jcr, const char* fname) {
    if (!jcr->accurate || !jcr->file_list) return false;
    if (auto* file = static_cast<PrivateCurFile*>(jcr->file_list->lookup(fname))) file->seen = true;
    return true;
}

void accurate_keep_listed(FD_JCR* jcr, FF_PKT* ff) {
    if (!jcr->file_list) return;
    if (PrivateCurFile* file = find_file(jcr, ff)) file->seen = true;
}

// --- The end of the backup ------------------------------------------------------------------------------------------

// Sends a record of this type for each listed file that `wanted` names.
template<class Wanted>
static void send_list(FD_JCR* jcr, int type, Wanted wanted) {
    FF_PKT* ff = init_find_files();
    ff->type = type;
    for (void* item = jcr->file_list->first(); item && !jcr->is_job_canceled(); item = jcr->file_list->next()) {
        auto* file = static_cast<PrivateCurFile*>(item);
        if (!wanted(*file)) continue;
        struct stat listed = {};
        int32_t LinkFI;
        decode_stat(file->lstat(), &listed, sizeof(listed), &LinkFI);
        if (type == FT_DELETED) {
            ff->statp = {};
            ff->statp.st_mtime = listed.st_mtime;
            ff->statp.st_ctime = listed.st_ctime;
        } else {
            ff->statp = listed;
        }
        ff->fname = ff->link = file->fname;
        int data_stream;
        if (!encode_and_send_attributes(jcr, ff, data_stream)) break;
    }
    term_find_files(ff);
}

bool accurate_finish(FD_JCR* jcr) {
    if (jcr->is_job_canceled() || !jcr->accurate) {
        accurate_free(jcr);
        return true;
    }
    bool full = jcr->getJobLevel() == L_FULL;
    if (jcr->file_list) list_of(jcr)->unreadable.sort();
    if (jcr->file_list && !full) {
        send_list(jcr, FT_DELETED, [&](PrivateCurFile& file) {
            return !file.seen && !list_of(jcr)->unreadable.covers(file.fname) && !plugin_check_file(jcr, file.fname);
        });
    } else if (jcr->file_list && !jcr->rerunning) {
        send_list(jcr, FT_BASE,
                  [&](PrivateCurFile& file) { return file.seen || list_of(jcr)->unreadable.covers(file.fname); });
    }
    accurate_free(jcr);
    if (full) {
        Jmsg(jcr, M_INFO, 0, N_("Space saved with Base jobs: %lld MB\n"), jcr->base_size / (1024 * 1024));
    }
    return true;
}
