// Parses the attribute record of a file, builds the names that a restore writes it under, and lists it.
#include "lib/job/attr.h"

#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <string_view>

#include "lib/core/pool.h"
#include "lib/job/idcache.h"
#include "lib/job/jcr.h"
#include "lib/job/jobtext.h"
#include "lib/messages/report.h"
#include "lib/text/codec.h"
#include "lib/text/numbers.h"
#include "lib/text/rename.h"

namespace {

// Turns an attribute record of zero-terminated fields into an ATTR, works out the path and link
// target for a restore, and prints a listing line. unpack_attributes_record empties ofname and
// olname, build_attr_output_fnames fills them from fname, lname and the job's settings, and
// print_ls_output reads them, so the calls belong in that order. fname, attr and lname point into
// the caller's record, which must outlive their use; ofname, olname and attrEx are pool buffers
// that new_attr takes and free_attr returns.
constexpr int debug = 150;

// The file types that matter here; findlib/streams.h has them all.
constexpr int FT_LNKSAVED = 1;
constexpr int FT_LNK = 4;
constexpr int FT_DELETED = 23;
constexpr int FT_RESTORE_FIRST = 25;

// Cuts one field, ended by a zero byte, off the front of a record.
struct Fields {
    char* position;
    char* end;

    // Null when the record ends before the field does.
    char* next() {
        // The search is bounded by end, so a field without its zero byte isn't followed beyond the
        // record.
        auto* zero = static_cast<char*>(memchr(position, 0, end - position));
        if (!zero) return nullptr;
        char* field = position;
        position = zero + 1;
        return field;
    }
    int32_t left() const { return static_cast<int32_t>(end - position); }
};

// Reads a number and the blank behind it; null when there is none.
char* skip_number(char* text, int32_t& number) {
    auto [end, error] = std::from_chars(text, text + strlen(text), number);
    // The blank must directly follow the digits. From "7 3 /a b" two calls take 7 and 3 and leave
    // "/a b", so blanks within a name survive.
    return error == std::errc() && *end == ' ' ? text + (end - text) + 1 : nullptr;
}

// Copies `length` bytes, whatever they are, and a zero byte behind them.
void copy_bytes(POOLMEM*& buffer, const char* bytes, int32_t length) {
    buffer = check_pool_memory_size(buffer, length + 1);
    memcpy(buffer, bytes, length);
    buffer[length] = 0;
}

// What follows the link target of an ordinary file.
void unpack_extended(Fields fields, ATTR* attr, bool has_data_stream) {
    int32_t length = static_cast<int32_t>(strnlen(fields.position, fields.left()));
    copy_bytes(attr->attrEx, fields.position, length);
    // If the zero byte behind this field is absent, the step stops at the end of the record and no
    // digits are left to read.
    fields.position += std::min(length + 1, fields.left());
    char last[30];
    // The trailing number need not end in a zero byte, so at most 29 bytes of it are copied and
    // terminated for the parsers below.
    int32_t digits = std::min<int32_t>(fields.left(), sizeof(last) - 1);
    memcpy(last, fields.position, digits);
    last[digits] = 0;
    if (has_data_stream) {
        int64 stream = 0;
        from_base64(&stream, last);
        attr->data_stream = static_cast<int32_t>(stream);
    } else if (digits > 0) {
        attr->delta_seq = static_cast<int32_t>(str_to_int64(last));
    }
}

} // namespace

ATTR* new_attr(JCR* jcr) {
    auto* attr = static_cast<ATTR*>(bcalloc(1, sizeof(ATTR)));
    for (POOLMEM** buffer : {&attr->ofname, &attr->olname, &attr->attrEx}) {
        *buffer = get_pool_memory(PM_FNAME);
        **buffer = 0;
    }
    attr->jcr = jcr;
    attr->uid = getuid();
    return attr;
}

void free_attr(ATTR* attr) {
    free_pool_memory(attr->ofname);
    free_pool_memory(attr->olname);
    free_pool_memory(attr->attrEx);
    bfree(attr);
}

bool unpack_attributes_record(JCR* jcr, int32_t stream, char* record, int32_t length, ATTR* attr) {
    attr->stream = stream;
    Fields fields = {record, record + length};
    char* head = fields.next();
    // A field is cut off only when the one before it was found, so a non-null link means that all
    // three are there.
    char* status = head ? fields.next() : nullptr;
    char* link = status ? fields.next() : nullptr;
    int32_t file_index = 0, type = 0;
    char* name = link ? skip_number(head, file_index) : nullptr;
    name = name ? skip_number(name, type) : nullptr;
    if (!name) {
        // The record need not end in a zero byte, so the messages print a terminated copy.
        POOL_MEM text(PM_FNAME);
        pm_memcpy(text, record, length);
        text.check_size(length + 1)[length] = 0;
        Jmsg(jcr, M_FATAL, 0, "Error scanning attributes: %s\n", text.c_str());
        DMSG(debug, "\nError scanning attributes. %s\n", text.c_str());
        return false;
    }
    DMSG(debug, "Attr: %s\n", record);
    DMSG(debug, "Got Attr: FilInx=%d type=%d\n", file_index, type);
    attr->file_index = file_index;
    // The type keeps the low 16 bits; AR_DATA_STREAM is tested below on the number as it was read.
    attr->type = type & 0xFFFF;
    attr->data_stream = 0;
    attr->delta_seq = 0;
    attr->fname = name;
    attr->attr = status;
    attr->lname = link;
    if (attr->type == FT_RESTORE_FIRST) {
        // For this type the whole rest of the record is kept, zero bytes included, and no number
        // is looked for behind it.
        copy_bytes(attr->attrEx, fields.position, fields.left());
    } else {
        unpack_extended(fields, attr, (type & AR_DATA_STREAM) != 0);
    }
    DMSG(debug, "unpack_attr FI=%d Type=%d fname=%s attr=%s lname=%s attrEx=%s datastr=%d delta_seq=%d\n",
         attr->file_index, attr->type, attr->fname, attr->attr, attr->lname, attr->attrEx, attr->data_stream,
         attr->delta_seq);
    *attr->ofname = 0;
    *attr->olname = 0;
    return true;
}

// --- Output names ---------------------------------------------------------------------------------------------------

namespace {

// Appends the name. One with ".." is resolved first, so that it can't lead out of the folder that it is put into.
void append_inside(POOLMEM*& path, const char* name) {
    if (!strstr(name, "..")) {
        pm_strcat(path, name);
        return;
    }
    int32_t length = static_cast<int32_t>(strlen(path));
    path = check_pool_memory_size(path, length + static_cast<int32_t>(strlen(name)) + 1);
    char* begin = path + length;
    char* out = begin;
    // Goes component by component, each with the slashes before it. A ".." takes back the
    // component before it but stops at begin, so the folder's own part stays whole: "a/../../b"
    // ends as "/b" behind the folder. A name such as "a..b" is copied unchanged.
    while (*name) {
        size_t slashes = strspn(name, "/");
        size_t component = slashes + strcspn(name + slashes, "/");
        if (std::string_view(name + slashes, component - slashes) == "..") {
            while (out > begin && *--out != '/') {
            }
        } else {
            memcpy(out, name, component);
            out += component;
        }
        name += component;
    }
    *out = 0;
}

void put_below(POOLMEM*& path, const char* where, const char* name) {
    // where must not be empty, since its last character is read; the caller checks that. The
    // branches below leave one separator at the joint: "/tmp/" with "/etc/x" and "/tmp" with
    // "etc/x" both give "/tmp/etc/x".
    int32_t length = pm_strcpy(path, where);
    if (!IsPathSeparator(path[length - 1])) {
        if (!IsPathSeparator(*name)) pm_strcat(path, "/");
    } else if (IsPathSeparator(*name)) {
        name++;
    }
    append_inside(path, name);
}

} // namespace

void build_attr_output_fnames(JCR* jcr, ATTR* attr) {
    bool is_link = attr->type == FT_LNKSAVED || attr->type == FT_LNK;
    // The target of an FT_LNKSAVED entry is renamed along with the file, that of an FT_LNK only if
    // the job sets prefix_links.
    bool moves_target = attr->type == FT_LNKSAVED || jcr->prefix_links;
    // The expressions take precedence: when they are set, where is ignored.
    if (jcr->where_bregexp) {
        char* name;
        apply_bregexps(attr->fname, jcr->where_bregexp, &name);
        pm_strcpy(attr->ofname, name);
        if (is_link) {
            if (moves_target) {
                apply_bregexps(attr->lname, jcr->where_bregexp, &name);
                pm_strcpy(attr->olname, name);
            } else {
                pm_strcpy(attr->olname, attr->lname);
            }
        }
        return;
    }
    if (!jcr->where || !*jcr->where) {
        pm_strcpy(attr->ofname, attr->fname);
        // Here the target is copied for other types too, while the other branches leave olname
        // empty unless the entry is a link.
        pm_strcpy(attr->olname, attr->lname);
        return;
    }
    put_below(attr->ofname, jcr->where, attr->fname);
    if (is_link) {
        // A relative target stays as recorded even when targets move; with where "/tmp", "/etc/x"
        // becomes "/tmp/etc/x" and "../x" remains "../x".
        if (moves_target && IsPathSeparator(*attr->lname)) {
            put_below(attr->olname, jcr->where, attr->lname);
        } else {
            pm_strcpy(attr->olname, attr->lname);
        }
    }
}

// --- Listing --------------------------------------------------------------------------------------------------------

void print_ls_output(JCR* jcr, ATTR* attr) {
    constexpr int LINE_SIZE = 5000;
    constexpr int NAME_LIMIT = 4990;
    char line[LINE_SIZE];
    int length;
    // Needs length to be set by bsnprintf first. Text is cut so that length ends at 4990 at most,
    // which leaves room in the line for the newline and the zero byte.
    auto append = [&](const char* text) {
        int count = std::min<int>(strlen(text), NAME_LIMIT - length);
        memcpy(line + length, text, count);
        length += count;
    };
    if (attr->type == FT_DELETED) {
        // Fixed placeholders stand in for the status, so statp isn't read for a deleted file.
        length = bsnprintf(line, NAME_LIMIT, "----------   - -        -                  - ---------- --------  ");
        append(attr->ofname);
    } else {
        // The name list is made at the job's first listing and kept in the job for the next ones.
        if (!jcr->id_list) jcr->id_list = new_guid_list();
        const struct stat& status = attr->statp;
        char mode[20], time[40], size[30], user[30], group[30];
        encode_mode(status.st_mode, mode);
        encode_time(status.st_ctime, time);
        length = bsnprintf(line, NAME_LIMIT, "%s  %2d %-8.8s %-8.8s%12s %s  ", mode, static_cast<int>(status.st_nlink),
                           jcr->id_list->uid_to_name(status.st_uid, user, sizeof(user)),
                           jcr->id_list->gid_to_name(status.st_gid, group, sizeof(group)),
                           edit_int64(status.st_size, size), time);
        append(attr->ofname);
        // Only FT_LNK shows its target; an FT_LNKSAVED entry is listed by its own name alone.
        if (attr->type == FT_LNK) {
            append(" -> ");
            append(attr->olname);
        }
    }
    line[length++] = '\n';
    line[length] = 0;
    DMSG(debug, "%s", line);
    Jmsg(jcr, M_RESTORED, 1, "%s", line);
}
