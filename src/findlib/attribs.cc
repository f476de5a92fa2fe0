// The stat packet's writer and readers, the choice of a file's data stream, and the last step of a restored file: its
// owner, mode and times.
#include "findlib/attribs.h"

#include <algorithm>
#include <cerrno>

#include <fcntl.h>
#include <unistd.h>

#include "findlib/bfile.h"
#include "findlib/create_file.h"
#include "findlib/find.h"
#include "findlib/restored_folders.h"
#include "findlib/target_folder.h"
#include "lib/job/attr.h"
#include "lib/messages/report.h"
#include "lib/text/codec.h"
#include "lib/text/numbers.h"

// --- The packet -----------------------------------------------------------------------------------------------------

void encode_stat(char* buffer, const struct stat* statp, int stat_size, int32_t LinkFI, int data_stream) {
    ASSERT(stat_size == (int)sizeof(struct stat));
    // The order is the packet's format. decode_stat, decode_LinkFI and replace_LinkFI count on
    // these places, so nothing may be moved or put in between.
    const int64 numbers[] = {
        static_cast<int64>(statp->st_dev),
        static_cast<int64>(statp->st_ino),
        static_cast<int64>(statp->st_mode),
        static_cast<int64>(static_cast<uint32_t>(statp->st_nlink)),
        static_cast<int64>(statp->st_uid),
        static_cast<int64>(statp->st_gid),
        static_cast<int64>(statp->st_rdev),
        statp->st_size,
        statp->st_blksize,
        statp->st_blocks,
        statp->st_atime,
        statp->st_mtime,
        statp->st_ctime,
        LinkFI,
        0, // file flags: this system has none
        data_stream,
    };
    for (int64 number : numbers) {
        buffer += to_base64(number, buffer);
        *buffer++ = ' ';
    }
    // The end goes over the blank behind the last number.
    buffer[-1] = 0;
}

namespace {

// Reads a packet's numbers in turn; behind its end they are 0.
class PacketReader {
public:
    explicit PacketReader(const char* text) : at_(text) {}
    int64 next() {
        int64 value = 0;
        at_ += from_base64(&value, at_);
        // Only a blank is stepped over, so the reader stays on the NUL at the end and can be asked
        // again.
        if (*at_ == ' ') at_++;
        return value;
    }
    void skip(int count) {
        for (; count > 0 && *at_; at_++) {
            if (*at_ == ' ') count--;
        }
    }

private:
    const char* at_;
};

} // namespace

int decode_stat(const char* buffer, struct stat* statp, int stat_size, int32_t* LinkFI) {
    ASSERT(stat_size == (int)sizeof(struct stat));
    PacketReader packet(buffer);
    statp->st_dev = static_cast<dev_t>(packet.next());
    statp->st_ino = static_cast<ino_t>(packet.next());
    statp->st_mode = static_cast<mode_t>(packet.next());
    statp->st_nlink = static_cast<nlink_t>(packet.next());
    statp->st_uid = static_cast<uid_t>(packet.next());
    statp->st_gid = static_cast<gid_t>(packet.next());
    statp->st_rdev = static_cast<dev_t>(packet.next());
    statp->st_size = packet.next();
    statp->st_blksize = static_cast<blksize_t>(packet.next());
    statp->st_blocks = packet.next();
    statp->st_atime = packet.next();
    statp->st_mtime = packet.next();
    statp->st_ctime = packet.next();
    *LinkFI = static_cast<int32_t>(packet.next());
    // The file flags. In a packet that ends before them, skip stops at the NUL and the result is
    // 0.
    packet.skip(1);
    return static_cast<int>(packet.next());
}

int32_t decode_LinkFI(const char* buffer, struct stat* statp, int stat_size) {
    ASSERT(stat_size == (int)sizeof(struct stat));
    PacketReader packet(buffer);
    packet.skip(2);
    statp->st_mode = static_cast<mode_t>(packet.next());
    // With the two skipped and the mode, 2 + 1 + 10 = 13 numbers are passed, and LinkFI is the
    // 14th.
    packet.skip(10);
    return static_cast<int32_t>(packet.next());
}

void replace_LinkFI(std::string& packet, int32_t LinkFI) {
    constexpr int BEFORE = 13; // numbers
    size_t start = 0;
    for (int i = 0; i < BEFORE; i++) {
        const size_t blank = packet.find(' ', start);
        if (blank == packet.npos) return; // an older packet, without that number
        start = blank + 1;
    }
    char number[BASE64_INT64_SIZE];
    to_base64(LinkFI, number);
    // The new number may be longer or shorter, so what follows moves. When the old one is the
    // packet's last, find gives npos, and min takes the packet's end instead.
    packet.replace(start, std::min(packet.find(' ', start), packet.size()) - start, number);
}

// --- Streams --------------------------------------------------------------------------------------------------------

int select_data_stream(FF_PKT* ff_pkt) {
    if (ff_pkt->type == FT_RESTORE_FIRST) {
        ff_pkt->flags = 0;
        return STREAM_FILE_DATA;
    }
    // The order of these steps settles which option wins. Encryption drops the sparse form first,
    // but FO_KEEP_OFFSETS then forces the sparse stream, and that drops encryption. So encrypted
    // and sparse ends as plain data, encrypted; with FO_KEEP_OFFSETS as well, it ends as sparse
    // data, not encrypted.
    if (ff_pkt->flags & FO_ENCRYPT_DATA) ff_pkt->flags &= ~FO_SPARSE_DATA;

    int stream = STREAM_FILE_DATA;
    if (!is_portable_backup(&ff_pkt->bfd)) {
        stream = STREAM_WIN32_DATA;
        ff_pkt->flags &= ~FO_SPARSE_DATA;
    } else if (ff_pkt->flags & FO_SPARSE_DATA) {
        stream = STREAM_SPARSE_DATA;
    }
    if (ff_pkt->flags & FO_KEEP_OFFSETS) stream = STREAM_SPARSE_DATA;

    if (stream == STREAM_SPARSE_DATA) ff_pkt->flags &= ~FO_ENCRYPT_DATA;
    // Only gzip changes the stream's type here; with another algorithm it stays as chosen above.
    if (!(ff_pkt->flags & FO_COMPRESS) || ff_pkt->Compress_algo != COMPRESS_GZIP) return stream;
    switch (stream) {
    case STREAM_SPARSE_DATA: return STREAM_SPARSE_GZIP_DATA;
    case STREAM_WIN32_DATA: return STREAM_WIN32_GZIP_DATA;
    default: return STREAM_GZIP_DATA;
    }
}

int encode_attribsEx(JCR*, char* attribsEx, FF_PKT*) {
    *attribsEx = 0;
    return STREAM_UNIX_ATTRIBUTES;
}

// --- Restored files -------------------------------------------------------------------------------------------------

// Other users can't give files away, so their failures are expected and count for nothing.
static bool failures_count() {
    // Asked at the first call and kept for the whole process; the debug level is asked anew.
    static const bool super_user = getuid() == 0;
    return super_user || debug_wanted(100);
}

// Works on one descriptor throughout: the handle's own, or the one of restored_entry when the
// handle is closed or a plug-in's. The two results differ: the returned one tells whether a
// failure was reported, is_whole whether room ran out.
static bool set_rights_and_times(JCR* jcr, BFILE* ofd, ATTR* attr, const SetRest& set_rest, bool& is_whole) {
    const struct stat& saved = attr->statp;
    const timespec times[] = {{saved.st_atime, 0}, {saved.st_mtime, 0}};
    mode_t mode = saved.st_mode & 07777;
    const int fd = is_bopen(ofd) && !ofd->cmd_plugin ? ofd->fid : restored_entry(jcr);
    bool ok = true;
    // Must follow the call it judges directly, since the reason is taken from errno. Where
    // failures don't count, it says nothing and leaves ok alone.
    auto check = [&](int result, checked_format<const char*, const char*> message) {
        if (result == 0) return;
        berrno error;
        if (!failures_count()) return;
        Jmsg(jcr, M_ERROR, 0, message, static_cast<const char*>(attr->ofname), error.bstrerror());
        ok = false;
    };
    if (fd < 0) {
        // No system call has failed here, so the message gets its reason by hand.
        errno = ENOENT;
        check(-1, "Unable to set file owner %s: ERR=%s\n");
        return ok;
    }
    // The owner first: changing it clears the set-id bits of the mode.
    const int owned = set_owner(fd, saved.st_uid, saved.st_gid);
    if (owned != 0) {
        is_whole = errno != EDQUOT; // its owner may have no room for two
        // On a file that didn't get its saved owner, a set-id bit would lend out the rights of
        // somebody else.
        mode &= ~SET_ID_BITS;
    }
    check(owned, "Unable to set file owner %s: ERR=%s\n");
    // May change the mode, which is therefore set only below. This failure doesn't go through
    // check, so it counts for ordinary users too.
    if (set_rest && !set_rest(mode)) {
        Jmsg(jcr, M_ERROR, 0, "There is no room for the lists and attributes of %s\n", attr->ofname);
        is_whole = ok = false;
    }
    if (attr->type == FT_LNK) return ok; // has no more of its own
    check(set_mode(fd, mode), "Unable to set file modes %s: ERR=%s\n");
    check(set_times(fd, times), "Unable to set file times %s: ERR=%s\n");
    return ok;
}

bool set_mod_own_time(JCR* jcr, BFILE* ofd, ATTR* attr) {
    bool is_whole = true;
    return set_rights_and_times(jcr, ofd, attr, {}, is_whole);
}

// Only reports: the result of set_attributes doesn't depend on it. With 1000 bytes saved, 0
// restored gives a warning and 600 an error; a saved size of 0 isn't compared. The seek to the end
// also makes blseek wait for data still to be written.
static void check_size(JCR* jcr, const ATTR* attr, BFILE* ofd) {
    int64 restored = blseek(ofd, 0, SEEK_END);
    int64 saved = attr->statp.st_size;
    if (attr->type != FT_REG || saved <= 0 || restored < 0 || restored == saved) return;
    if (restored == 0) {
        Jmsg(jcr, M_WARNING, 0, "File %s has been restored empty: the backup has no data of it.\n", attr->ofname);
        return;
    }
    char original[50], now[50];
    Jmsg(jcr, M_ERROR, 0, "File size of restored file %s not correct. Original %s, restored %s.\n", attr->ofname,
         edit_uint64(static_cast<uint64>(saved), original), edit_uint64(static_cast<uint64>(restored), now));
}

bool set_attributes(JCR* jcr, ATTR* attr, BFILE* ofd) {
    return set_attributes(jcr, attr, ofd, {});
}

// The order matters: the file gets its rights before take_place puts it where it belongs, its size
// is checked while the handle is still open, and the close comes last, where its error can still
// be reported under the file's name.
bool set_attributes(JCR* jcr, ATTR* attr, BFILE* ofd, const SetRest& set_rest) {
    bool ok = true, is_whole = true;
    const bool is_open = is_bopen(ofd) && !ofd->cmd_plugin;
    // Nothing was created for a socket; a hard link is only a name for a file that has its attributes.
    const bool has_none = (attr->type == FT_SPEC && S_ISSOCK(attr->statp.st_mode)) || attr->type == FT_LNKSAVED;
    // -1 stands for no entry, so nothing below acts on one for a socket or a hard link.
    if (!is_open) hold_restored_entry(jcr, has_none ? -1 : open_restored(jcr, attr));

    if (!has_none) ok = set_rights_and_times(jcr, ofd, attr, set_rest, is_whole);
    if (S_ISDIR(attr->statp.st_mode) && restored_entry(jcr) >= 0) restored_folders(jcr).claim(restored_entry(jcr));
    // Stands in front of the && so that it runs even after a failure; it is told when the file
    // isn't whole.
    if (is_bopen(ofd)) ok = take_place(jcr, attr, ofd, !is_whole) && ok;
    if (is_bopen(ofd)) check_size(jcr, attr, ofd);
    // Quotas and network file systems report a failed write only here.
    if (is_bopen(ofd) && bclose(ofd) != 0) {
        berrno error;
        // Not errno: bclose keeps the error of bfinish in the handle, even when close itself
        // succeeds.
        error.set_errno(ofd->berrno);
        Jmsg(jcr, M_ERROR, 0, "Could not finish writing file %s: ERR=%s\n", attr->ofname, error.bstrerror());
        ok = false;
    }
    // Last, since the messages above need the name.
    pm_strcpy(attr->ofname, "*none*");
    return ok;
}
