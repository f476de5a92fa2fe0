// Compares what the client reports in a verify job with the catalog's files.
#include "director/job/verify_compare.h"

#include <sys/stat.h>

#include <cstring>
#include <string>

#include "cats/cats.h"
#include "director/job/client_record.h"
#include "director/job/daemon_links.h"
#include "director/job/jobs.h"
#include "findlib/attribs.h"
#include "lib/crypto/crypto.h"
#include "lib/messages/report.h"

// --- The earlier files ----------------------------------------------------------------------------------------------

namespace {
// Indexes into the rows that add() gets, so the order must be that of the columns that
// db_get_file_list delivers.
enum Column { PATH, NAME, FILE_INDEX, JOB_ID, ATTRIBUTES, DELTA_SEQ, CHECKSUM };
} // namespace

// Copies both texts, one directly after the other, into memory_, which gives nothing back before
// the object goes. So the views stay valid as long as the list does, and data() can go where a C
// string is wanted.
std::string_view EarlierFiles::keep(const char* text, const char* more) {
    const size_t length = strlen(text), more_length = strlen(more);
    auto* place = static_cast<char*>(memory_.allocate(length + more_length + 1, 1));
    memcpy(place, text, length);
    // The one byte more is the NUL of the second text, copied even if that text is empty. The
    // returned length leaves it out.
    memcpy(place + length, more, more_length + 1);
    return {place, length + more_length};
}

void EarlierFiles::add(char** row) {
    const std::string_view name = keep(row[PATH], row[NAME]);
    // The key is a view too, so the name must be kept before it goes in. Entries of an
    // unordered_map don't move when it grows, which is why first_, last_, next and the results of
    // find() may point at them.
    auto [place, is_new] = files_.try_emplace(name, EarlierFile{name, {}, {}, false, nullptr});
    EarlierFile& file = place->second;
    // For a name that comes again the later row wins, but the entry keeps its first place in the
    // list.
    file.attributes = keep(row[ATTRIBUTES]);
    file.digest = keep(row[CHECKSUM] ? row[CHECKSUM] : "");
    if (!is_new) return; // saved twice: the file set names it, and a folder above it
    (last_ ? last_->next : first_) = &file;
    last_ = &file;
}

bool EarlierFiles::load(DirJcr* jcr, const char* jobs) {
    // Only a hint for the size. Without it each growth would leave its old bucket array behind in
    // memory_, which reuses nothing.
    files_.reserve(jcr->previous_jr.JobFiles);
    // On a connection of the job's own: others needn't wait for a long list.
    if (!db_open_batch_connexion(jcr, jcr->db)) {
        Jmsg(jcr, M_FATAL, 0, "Can't get batch sql connexion");
        return false;
    }
    // The lambda captures nothing; the object reaches it through the first argument, for which
    // `this` is passed below.
    const auto take_row = [](void* files, int, char** row) {
        static_cast<EarlierFiles*>(files)->add(row);
        return 0;
    };
    if (db_get_file_list(jcr, jcr->db_batch, jobs, true, false, take_row, this)) return true;
    Jmsg(jcr, M_FATAL, 0, "%s", db_strerror(jcr->db_batch));
    return false;
}

// The result points to the stored entry itself, so the caller can mark it as seen.
EarlierFile* EarlierFiles::find(std::string_view name) {
    auto found = files_.find(name);
    return found == files_.end() ? nullptr : &found->second;
}

// --- Attributes -----------------------------------------------------------------------------------------------------

namespace {

// How the two values appear in a message about a difference; for `nothing` it only says that they
// differ.
enum class Shown { decimal, hexadecimal, nothing };

struct Attribute {
    char letter;
    const char* name;
    uint64 (*value)(const struct stat& status);
    Shown shown;
};

// Makes a plain function for each member of stat, so that fields of different types fit one table
// and are compared as uint64.
template<auto FIELD>
uint64 value_of(const struct stat& status) {
    return static_cast<uint64>(status.*FIELD);
}

// The times need lambdas because st_atime and its like may be macros for a nested field, to which
// no member pointer can be formed. The letters d, 1 and 5 aren't here: compare() treats d itself,
// and take_file() looks for the digits.
constexpr Attribute attributes[] = {
    {'i', "st_ino", value_of<&stat::st_ino>, Shown::decimal},
    {'p', "st_mode", value_of<&stat::st_mode>, Shown::hexadecimal},
    {'n', "st_nlink", value_of<&stat::st_nlink>, Shown::decimal},
    {'u', "st_uid", value_of<&stat::st_uid>, Shown::decimal},
    {'g', "st_gid", value_of<&stat::st_gid>, Shown::decimal},
    {'s', "st_size", value_of<&stat::st_size>, Shown::decimal},
    {'a', "st_atime", [](const struct stat& status) { return uint64(status.st_atime); }, Shown::nothing},
    {'m', "st_mtime", [](const struct stat& status) { return uint64(status.st_mtime); }, Shown::nothing},
    {'c', "st_ctime", [](const struct stat& status) { return uint64(status.st_ctime); }, Shown::nothing},
};

// For a file set that doesn't say what to compare: then there is only the "V" that begins the letters.
constexpr std::string_view USUAL_LETTERS = "pinsug5";

// Hexadecimal is cut to 32 bits, which is enough for a mode: 33188, a plain file with rights 0644,
// becomes "81a4".
std::string number(uint64 value, Shown shown) {
    char text[30];
    if (shown == Shown::hexadecimal) {
        bsnprintf(text, sizeof(text), "%x", static_cast<uint32_t>(value));
        return text;
    }
    return std::to_string(value);
}

// --- The comparison -------------------------------------------------------------------------------------------------

class Comparison {
public:
    explicit Comparison(DirJcr* jcr) : jcr_(jcr) {}
    void run(const char* jobs);

private:
    bool take_record(char* message, int32_t length);
    bool take_file(const ClientRecord& record);
    bool take_digest(const ClientRecord& record);
    void compare(const char* cat_text, const char* file_text, std::string_view letters);
    void difference();
    void report_missing();

    DirJcr* jcr_;
    // Filled before the first record is read. take_file() marks what the client names, and
    // report_missing() lists what is left unmarked.
    EarlierFiles files_;
    EarlierFile* file_ = nullptr; // the current one, while its digest is to be compared
};

// In front of the first difference of a file stands its name.
void Comparison::difference() {
    // Call this before the message about the difference itself, or the file's name would stand
    // below it.
    jcr_->setJobStatus(JS_DIFFERENCES);
    if (jcr_->fn_printed) return;
    Jmsg(jcr_, M_INFO, 0, "File: %s\n", jcr_->fname);
    jcr_->fn_printed = true;
}

// Goes through the letters in their order, so the messages follow it. A letter without a meaning
// here, such as the leading V, matches nothing and is passed over.
void Comparison::compare(const char* cat_text, const char* file_text, std::string_view letters) {
    struct stat cat, file;
    int32_t LinkFI;
    decode_stat(cat_text, &cat, sizeof(cat), &LinkFI);
    decode_stat(file_text, &file, sizeof(file), &LinkFI);
    for (char letter : letters) {
        // Only shrinking counts: 500 bytes in the catalog and 400 now are reported, 400 and then
        // 500 are not.
        if (letter == 'd' && file.st_size < cat.st_size) {
            difference();
            Jmsg(jcr_, M_INFO, 0, "      st_size  decrease. Cat: %s File: %s\n",
                 number(value_of<&stat::st_size>(cat), Shown::decimal).c_str(),
                 number(value_of<&stat::st_size>(file), Shown::decimal).c_str());
        }
        for (const Attribute& attribute : attributes) {
            if (attribute.letter != letter || attribute.value(cat) == attribute.value(file)) continue;
            difference();
            if (attribute.shown == Shown::nothing) {
                Jmsg(jcr_, M_INFO, 0, "      %s differs\n", attribute.name);
            } else {
                Jmsg(jcr_, M_INFO, 0, "      %-8s differ. Cat: %s File: %s\n", attribute.name,
                     number(attribute.value(cat), attribute.shown).c_str(),
                     number(attribute.value(file), attribute.shown).c_str());
            }
        }
    }
}

bool Comparison::take_file(const ClientRecord& record) {
    const char* file_text = record.attributes();
    if (!file_text) return false;
    // The file before may have had no digest record; its entry must not be compared with the
    // digest of this one.
    file_ = nullptr;
    // Set even for index 0, as take_digest() checks the next digest against it.
    jcr_->FileIndex = static_cast<uint32_t>(record.file_index);
    if (record.file_index == 0) return true; // a volume's record that a file was deleted
    jcr_->JobFiles = jcr_->FileIndex;
    jcr_->fn_printed = false;
    pm_strcpy(jcr_->fname, record.rest);

    EarlierFile* file = files_.find(record.rest);
    if (!file) {
        Jmsg(jcr_, M_INFO, 0, "New file: %s\n", jcr_->fname);
        jcr_->setJobStatus(JS_DIFFERENCES);
        return true;
    }
    file->seen = true;
    std::string_view letters = record.word;
    // True for "V" and for an empty word. With "Vps5" the p is found, and the letters stay as they
    // came.
    if (letters.find_first_not_of('V') == letters.npos) letters = USUAL_LETTERS;
    compare(file->attributes.data(), file_text, letters);
    // The digest comes in a record of its own, so the entry is only remembered here. Either digit
    // will do; the usual letters contain the 5.
    if (letters.find_first_of("15") != letters.npos) file_ = file;
    return true;
}

// Relies on the digest following the attributes of its file. If file_ is null, because the file is
// new or no digest was asked for, the record is accepted without a comparison.
bool Comparison::take_digest(const ClientRecord& record) {
    if (static_cast<uint32_t>(record.file_index) != jcr_->FileIndex) {
        Jmsg(jcr_, M_FATAL, 0, "MD5/SHA1 index %d not same as attributes %d\n", record.file_index, jcr_->FileIndex);
        return false;
    }
    // Compared as text. A file without a checksum in the catalog has an empty one here, so it
    // differs from every digest that isn't empty.
    if (file_ && file_->digest != record.word) {
        difference();
        Jmsg(jcr_, M_INFO, 0, "      %s differs. File=%s Cat=%s\n", stream_to_ascii(record.stream), record.word,
             file_->digest.data());
    }
    file_ = nullptr;
    return true;
}

// False after a fatal message.
bool Comparison::take_record(char* message, int32_t length) {
    ClientRecord record(message, length);
    const bool is_file = record.stream == STREAM_UNIX_ATTRIBUTES || record.stream == STREAM_UNIX_ATTRIBUTES_EX;
    // The count is checked first, so take_file() doesn't see an incomplete record. If it finds no
    // attributes, the same message serves.
    if (record.fields < 3 || (is_file && !take_file(record))) {
        Jmsg(jcr_, M_FATAL, 0, "bird<filed: bad attributes, expected 3 fields got %d\n mslen=%d msg=%s\n",
             record.fields, length, message);
        return false;
    }
    // Streams that are neither attributes nor a digest are accepted and ignored.
    return crypto_digest_stream_type(record.stream) == CRYPTO_DIGEST_NONE || take_digest(record);
}

void Comparison::report_missing() {
    bool any = false;
    // In the order of saving. A cancellation ends the list early, but what was already named still
    // sets the status.
    for (const EarlierFile* file = files_.first(); file && !jcr_->is_job_canceled(); file = file->next) {
        if (file->seen) continue;
        if (!any) {
            Jmsg(jcr_, M_WARNING, 0, "The following files are in the Catalog but not on %s:\n",
                 jcr_->getJobLevel() == L_VERIFY_VOLUME_TO_CATALOG ? "the Volume(s)" : "disk");
        }
        any = true;
        Jmsg(jcr_, M_INFO, 0, "      %s\n", file->name.data());
    }
    if (any) jcr_->setJobStatus(JS_DIFFERENCES);
}

void Comparison::run(const char* jobs) {
    BSOCK* fd = jcr_->file_bsock;
    jcr_->FileIndex = 0;
    if (!files_.load(jcr_, jobs)) return;
    // An empty list is an error only if the earlier job had files. If it had none, the comparison
    // goes on and each file of the client is reported as new.
    if (!files_.first() && jcr_->previous_jr.JobFiles > 0) {
        Jmsg(jcr_, M_FATAL, 0, "The Catalog has no files of JobId=%u any more: there is nothing to compare with.\n",
             jcr_->previous_jr.JobId);
        return;
    }
    int32_t result;
    while ((result = bget_dirmsg(fd)) >= 0) {
        // No message is needed here: take_record() has already given its own, and a cancelled job
        // needs none.
        if (jcr_->is_job_canceled() || !take_record(fd->msg, fd->msglen)) return;
    }
    if (jcr_->is_job_canceled()) return;
    if (result != -1 || fd->msglen != BNET_EOD) { // what is still to come isn't missing
        Jmsg(jcr_, M_FATAL, 0, "pdird<filed: bad attributes from filed n=%d : %s\n", result, fd->bstrerror());
        return;
    }
    report_missing();
}

} // namespace

void get_attributes_and_compare_to_catalog(DirJcr* jcr, const char* jobs) {
    // The list lives in this temporary, so its memory is released as soon as the run is over.
    Comparison(jcr).run(jobs);
}
