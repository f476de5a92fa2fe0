// Accurate mode: the director's list of the files that earlier jobs have saved. The walk compares each file with its
// entry; at the end, what the walk didn't meet is recorded as deleted, or, on top of base jobs, what it did meet
// unchanged as taken from them.
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <compare>
#include <cstring>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "filed/backup/later_files.h"
#include "filed/backup/marked_names.h"
#include "filed/filed.h"
#include "findlib/attribs.h"
#include "findlib/system_name.h"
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
    bool saved;     // anew, by a Full on top of base jobs
    bool was_other; // in between it was another file, or gone
    char fname[1];  // as the catalog has it: a directory ends with "/"

    const char* lstat() const { return fname + lstat_at; }
    const char* chksum() const { return fname + chksum_at; }
};

// What tells a file from others when its name may have changed.
struct Identity {
    ino_t inode;
    off_t size;
    time_t modified, changed;
    explicit Identity(const struct stat& status)
        : inode(status.st_ino), size(status.st_size), modified(status.st_mtime), changed(status.st_ctime) {}
    auto operator<=>(const Identity&) const = default;
};

// A file that was left out as unchanged. Others may show at the walk's end that it must be saved after all.
struct LeftOut {
    PrivateCurFile* file;
    uint32_t name_at; // its full name, in `AccurateList::stripped`; NOT_STRIPPED: the listed one
    uint32_t top;     // in `AccurateList::tops`
    dev_t device, folder_device;
    ino_t inode, folder_inode;
};
constexpr uint32_t NOT_STRIPPED = ~uint32_t{0};

struct AccurateList : htable {
    explicit AccurateList(int files) : htable(&PrivateCurFile::link, files) {}
    MarkedNames unreadable; // nobody knows what is left at and below these
    // Nor what is left anywhere: files may be listed without the folder that can't be read.
    bool unreadable_names = false;
    std::vector<LeftOut> doubtful;
    std::vector<Identity> under_new_names;
    std::vector<std::pair<findINCEXE*, char*>> tops; // blocks of the file set, with the names walked in them
    std::vector<std::string> stripped;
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
    file->seen = file->saved = file->was_other = false;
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
    if (list->insert(file->fname, file)) return;
    // Of two entries of one name the first counts. The second, a name alone, may tell more about it.
    if (*file->lstat() == 0 && file->delta_seq != 0) {
        static_cast<PrivateCurFile*>(list->lookup(file->fname))->was_other = true;
    }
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
    AccurateList& list = *list_of(jcr);
    list.unreadable.add(ff->fname);
    if (!ff->fileset || !ff->fileset->incexe) return;
    for (const findFOPTS* options : items_of<findFOPTS>(ff->fileset->incexe->opts_list)) { // any may have let files in
        if (!(options->flags & FO_PATH_STRIP) || options->strip_path <= 0) continue;
        std::string name = ff->fname;
        if (do_strip(options->strip_path, name.data())) {
            list.unreadable.add(name.c_str());
        } else {
            list.unreadable_names = true;
        }
    }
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
        Jmsg(jcr, M_WARNING, 0, "Cannot verify checksum for %s\n", shown_name(ff->fname));
        return true;
    }
    DIGEST* digest = new_file_digest(jcr, choose_digest(ff->flags));
    if (!digest) return false;
    bool differs = false;
    uint8_t bytes[CRYPTO_DIGEST_MAX_SIZE];
    uint32_t length = sizeof(bytes);
    if (digest_file(jcr, ff, digest) != 0) {
        differs = true; // nobody knows: the backup tries again, and notes it for the next job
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

// With the usual options a digest shows what has changed since a base job. It knows nothing of links and devices, nor of
// lists and attributes; there the change time has to tell.
static bool differs_from_base(const FF_PKT* ff, const struct stat& listed) {
    const bool digest_tells =
        S_ISREG(ff->statp.st_mode) && ff->flags & FO_ANY_DIGEST && !(ff->flags & (FO_SAVE_ACL | FO_SAVE_XATTR));
    return !digest_tells && strcmp(ff->BaseJobOpts, DEFAULT_BASE_JOB_OPTIONS) == 0 &&
           listed.st_ctime != ff->statp.st_ctime;
}

static bool has_changed(FD_JCR* jcr, FF_PKT* ff, const PrivateCurFile& file, const struct stat& listed) {
    const struct stat& now = ff->statp;
    if (is_read_as_data(ff) || link_to_folder(ff) != 0) return true;
    // The data may lie under a name that has gone since, which every restore would bring back with them.
    if (!S_ISDIR(now.st_mode) && now.st_nlink < listed.st_nlink) return true;
    bool by_base_jobs = jcr->getJobLevel() == L_FULL && !jcr->rerunning;
    if (by_base_jobs && differs_from_base(ff, listed)) return true;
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
            if (ff->type == FT_LNKSAVED || !S_ISREG(now.st_mode)) break;
            differs = ff->flags & FO_ANY_DIGEST ? digest_differs(jcr, ff, file)
                                                : time_differs(ff, listed.st_mtime, now.st_mtime) ||
                                                      time_differs(ff, listed.st_ctime, now.st_ctime);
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

// Remembers a file that the list calls unchanged, when others may show that it isn't.
static void doubt(AccurateList& list, const FF_PKT* ff, PrivateCurFile* file, const struct stat& listed) {
    const struct stat& now = ff->statp;
    const bool may_need_link = now.st_nlink > 1 && !(ff->flags & FO_NO_HARDLINKS);
    if (S_ISDIR(now.st_mode) || (!may_need_link && listed.st_ino == now.st_ino) || !ff->fileset) return;
    const std::pair top(ff->fileset->incexe, ff->top_fname);
    if (list.tops.empty() || list.tops.back() != top) list.tops.push_back(top);
    uint32_t name_at = NOT_STRIPPED;
    if (ff->flags & FO_PATH_STRIP) {
        name_at = static_cast<uint32_t>(list.stripped.size());
        list.stripped.emplace_back(ff->fname);
    }
    const struct stat* folder = ff->folder_status;
    list.doubtful.push_back({file, name_at, static_cast<uint32_t>(list.tops.size() - 1), now.st_dev,
                             folder ? folder->st_dev : NO_DEVICE, now.st_ino, folder ? folder->st_ino : 0});
}

// Whether the folder is the bare place of the file system that was saved there, as after a start without its disk. A backup
// that took that one's files for deleted would hide them from restores just when they are needed.
static bool lacks_file_system(FD_JCR* jcr, const FF_PKT* ff, const PrivateCurFile& file, const struct stat& listed) {
    const struct stat& now = ff->statp;
    if (!S_ISDIR(now.st_mode) || listed.st_dev == now.st_dev || listed.st_ino == now.st_ino) return false;

    const int place = ff->folder_entry ? ff->folder : AT_FDCWD;
    const char* entry = ff->folder_entry ? ff->folder_entry : ff->fname;
    const int fd = openat(place, SystemName(entry), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(fd < 0 ? nullptr : fdopendir(fd), closedir);
    struct stat above;
    if (!folder || fstatat(fd, "..", &above, 0) != 0 || above.st_dev != now.st_dev) return false;
    while (const dirent* content = readdir(folder.get())) {
        if (strcmp(content->d_name, ".") != 0 && strcmp(content->d_name, "..") != 0) return false;
    }

    // With the folder above in the list it shows whether one was mounted here at all.
    const std::string_view name = file.fname;
    const std::string name_above(name.substr(0, name.rfind('/', name.size() - 2) + 1));
    const auto* listed_above = static_cast<PrivateCurFile*>(jcr->file_list->lookup(name_above.c_str()));
    if (listed_above && *listed_above->lstat()) {
        int32_t LinkFI;
        decode_stat(listed_above->lstat(), &above, sizeof(above), &LinkFI);
        if (above.st_dev == listed.st_dev) return false;
    }
    for (void* item = jcr->file_list->first(); item; item = jcr->file_list->next()) {
        const auto* other = static_cast<PrivateCurFile*>(item);
        if (other != &file && *other->lstat() && std::string_view(other->fname).starts_with(name)) return true;
    }
    return false;
}

bool accurate_check_file(JCR* job, FF_PKT* ff) {
    FD_JCR* jcr = fd(job);
    ff->delta_seq = 0;
    ff->accurate_found = false;
    if ((!jcr->accurate && !jcr->rerunning) || !jcr->file_list) return true;
    PrivateCurFile* file = find_file(jcr, ff);
    if (file && !*file->lstat()) { // only its name is known, so that it can be found to be gone
        file->seen = true;
        file = nullptr;
    }
    if (!file) {
        if (!S_ISDIR(ff->statp.st_mode)) list_of(jcr)->under_new_names.emplace_back(ff->statp);
        return true;
    }

    ff->accurate_found = true;
    ff->delta_seq = file->delta_seq;
    struct stat listed = {};
    int32_t LinkFI;
    decode_stat(file->lstat(), &listed, sizeof(listed), &LinkFI);
    if (lacks_file_system(jcr, ff, *file, listed)) {
        Jmsg(jcr, M_NOTSAVED, 0,
             "     The file system of \"%s\" isn't mounted. Its files stay as earlier jobs have them.\n",
             shown_name(ff->fname));
        ++jcr->JobErrors;
        file->seen = true;
        accurate_keep_unreadable(jcr, ff);
        return false;
    }
    if (listed.st_ino != ff->statp.st_ino && !S_ISDIR(ff->statp.st_mode)) {
        list_of(jcr)->under_new_names.emplace_back(ff->statp);
    }
    bool changed = file->was_other || has_changed(jcr, ff, *file, listed) || was_missed(jcr, ff);
    if (!changed) doubt(*list_of(jcr), ff, file, listed);
    if (jcr->getJobLevel() != L_FULL) {
        file->seen = true;
    } else if (changed) {
        file->saved = true;
    } else {
        file->seen = true;
        jcr->base_size += static_cast<uint64>(ff->statp.st_size);
    }
    return changed;
}

// For a file that must be saved whatever the list says.
static bool save_after_all(JCR* job, FF_PKT* ff) {
    FD_JCR* jcr = fd(job);
    PrivateCurFile* file = jcr->file_list ? find_file(jcr, ff) : nullptr;
    if (file && !*file->lstat()) file = nullptr;
    ff->accurate_found = file != nullptr;
    ff->delta_seq = file ? file->delta_seq : 0;
    if (file && file->seen && jcr->getJobLevel() == L_FULL) {
        file->seen = false;
        file->saved = true;
        jcr->base_size -= static_cast<uint64>(ff->statp.st_size);
    }
    return true;
}

void accurate_doubt_unchanged(FD_JCR* jcr) {
    if (!jcr->file_list) return;
    AccurateList& list = *list_of(jcr);
    set_find_changed_function(jcr->ff, save_after_all);
    if (list.doubtful.empty()) return;

    list.unreadable.sort();
    // Names that have gone: the data of their files' other names may lie under them.
    std::set<std::pair<dev_t, ino_t>> gone;
    struct stat listed = {};
    int32_t LinkFI;
    for (void* item = list.first(); item; item = list.next()) {
        const auto* file = static_cast<PrivateCurFile*>(item);
        if (file->seen || !*file->lstat() || list.unreadable.covers(file->fname)) continue;
        decode_stat(file->lstat(), &listed, sizeof(listed), &LinkFI);
        if (listed.st_nlink > 1 && !S_ISDIR(listed.st_mode)) gone.emplace(listed.st_dev, listed.st_ino);
    }
    std::sort(list.under_new_names.begin(), list.under_new_names.end());
    for (const LeftOut& left : list.doubtful) {
        decode_stat(left.file->lstat(), &listed, sizeof(listed), &LinkFI);
        // The file that was saved under this name has another one now, so this is another file. All numbers are new after
        // a move to another disk; but then no other file looks like the old one.
        const bool exchanged =
            listed.st_ino != left.inode &&
            std::binary_search(list.under_new_names.begin(), list.under_new_names.end(), Identity(listed));
        if (!exchanged && !is_saved(jcr->ff, left.device, left.inode) &&
            !gone.contains({listed.st_dev, listed.st_ino})) {
            continue;
        }
        const auto& [block, top] = list.tops[left.top];
        const std::string& name = left.name_at == NOT_STRIPPED ? left.file->fname : list.stripped[left.name_at];
        jcr->later_files->places.push_back({block, top, name, left.folder_device, left.folder_inode});
    }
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
    if (AccurateList* list = list_of(jcr)) {
        list->unreadable.sort();
        const auto may_be_left = [&](const PrivateCurFile& file) {
            return (list->unreadable_names && !file.saved) || list->unreadable.covers(file.fname);
        };
        if (!full) {
            send_list(jcr, FT_DELETED, [&](PrivateCurFile& file) {
                return !file.seen && !may_be_left(file) && !plugin_check_file(jcr, file.fname);
            });
        } else if (!jcr->rerunning) {
            send_list(jcr, FT_BASE, [&](PrivateCurFile& file) { return file.seen || may_be_left(file); });
        }
    }
    accurate_free(jcr);
    if (full) Jmsg(jcr, M_INFO, 0, "Space saved with Base jobs: %lld MB\n", jcr->base_size / (1024 * 1024));
    return true;
}
