// The file handle: plain system calls, or the plug-in hooks for a file that a command plug-in serves.
#include "findlib/bfile.h"

#include <cerrno>
#include <cstring>
#include <type_traits>

#include <fcntl.h>
#include <unistd.h>

#include "findlib/system_name.h"
#include "findlib/write_behind.h"
#include "lib/messages/report.h"

// Gives opening, reading, writing, seeking and closing one interface, whether a hook or a system
// call does the work. Each of these looks at cmd_plugin and its own hook, and makes the system
// call when either is missing. bopen goes through bopenat to btake, which resets the handle's
// counters. A WriteBehind can be lent only after that, and bclose lets it finish before the
// descriptor goes. The functions at the end give fixed answers.
int (*plugin_bopen)(BFILE* bfd, const char* fname, uint64 flags, mode_t mode) = nullptr;
int (*plugin_bclose)(BFILE* bfd) = nullptr;
ssize_t (*plugin_bread)(BFILE* bfd, void* buffer, size_t count) = nullptr;
ssize_t (*plugin_bwrite)(BFILE* bfd, void* buffer, size_t count) = nullptr;
int64 (*plugin_blseek)(BFILE* bfd, int64 offset, int whence) = nullptr;

// binit clears the handle with memset, which needs such a type.
static_assert(std::is_trivially_copyable_v<BFILE>);

void binit(BFILE* bfd) {
    memset(bfd, 0, sizeof(*bfd));
    // 0 would be a valid descriptor.
    bfd->fid = -1;
}

// Belongs behind binit, which clears the mark, and is needed again after bclose, which takes it
// away.
bool set_cmd_plugin(BFILE* bfd, JCR* jcr) {
    bfd->cmd_plugin = true;
    bfd->jcr = jcr;
    return true;
}

// --- Opening and closing --------------------------------------------------------------------------------------------

// Only a file's owner may ask for reads that leave the access time alone; others read it without. It is asked for after
// the file is open, since an open with it would fail.
static int keep_access_time(int fid, uint64 flags) {
    if (fid < 0 || !(flags & O_NOATIME)) return fid;
    int status = fcntl(fid, F_GETFL);
    // F_SETFL sets the status flags as a whole, so the old ones must go along.
    if (status >= 0 && (fcntl(fid, F_SETFL, status | O_NOATIME) == 0 || errno == EPERM)) return fid;
    int error = errno;
    close(fid);
    errno = error;
    return -1;
}

int bopenat(BFILE* bfd, int folder, const char* name, const char* fname, uint64 flags, mode_t mode) {
    if (bfd->cmd_plugin && plugin_bopen) {
        DMSG(400, "call plugin_bopen fname=%s\n", fname);
        bfd->fid = plugin_bopen(bfd, fname, flags, mode);
        DMSG(400, "Plugin bopen fid=%d file=%s\n", bfd->fid, fname);
        return bfd->fid;
    }
    return btake(bfd, openat(folder, name, (static_cast<int>(flags) & ~O_NOATIME) | O_CLOEXEC, mode), flags);
}

int btake(BFILE* bfd, int file, uint64 flags) {
    bfd->fid = keep_access_time(file, flags);
    bfd->berrno = errno;
    bfd->m_flags = flags;
    bfd->block = 0;
    bfd->total_bytes = 0;
    bfd->win32DecompContext = {};
    bfd->replaces = 0;
    bfd->behind = nullptr;
    errno = bfd->berrno;
    return bfd->fid;
}

int bopen(BFILE* bfd, const char* fname, uint64 flags, mode_t mode) {
    // The temporary SystemName lives until bopenat has returned, so the name is valid during the
    // open.
    return bopenat(bfd, AT_FDCWD, SystemName(fname), fname, flags, mode);
}

int bclose(BFILE* bfd) {
    if (bfd->fid == -1) return 0;
    int result;
    if (bfd->cmd_plugin && plugin_bclose) {
        result = plugin_bclose(bfd);
    } else {
        // Before close, as the writer still needs the descriptor. If it failed, its error stays in
        // berrno and becomes the result, however close ends.
        const int written = bfinish(bfd);
        result = close(bfd->fid);
        if (written == 0) bfd->berrno = errno;
        if (written != 0) result = written;
    }
    // Also after a failed close, so a second bclose does nothing.
    bfd->fid = -1;
    bfd->cmd_plugin = false;
    bfd->replaces = 0;
    bfd->behind = nullptr;
    return result;
}

// --- Data -----------------------------------------------------------------------------------------------------------

static ssize_t counted(BFILE* bfd, ssize_t result) {
    bfd->berrno = errno;
    // Failed calls and the read that finds the end count too.
    bfd->block++;
    if (result > 0) bfd->total_bytes += static_cast<uint64>(result);
    return result;
}

ssize_t bread(BFILE* bfd, void* buffer, size_t count) {
    if (bfd->cmd_plugin && plugin_bread) return plugin_bread(bfd, buffer, count);
    return counted(bfd, read(bfd->fid, buffer, count));
}

ssize_t bwrite(BFILE* bfd, const void* buffer, size_t count) {
    if (bfd->cmd_plugin && plugin_bwrite) return plugin_bwrite(bfd, const_cast<void*>(buffer), count);
    if (!bfd->behind) return counted(bfd, write(bfd->fid, buffer, count));
    const bool taken = bfd->behind->write(static_cast<const char*>(buffer), count);
    return counted(bfd, taken ? static_cast<ssize_t>(count) : -1);
}

void bwrite_behind(BFILE* bfd, WriteBehind* behind) {
    // If begin refuses, behind stays null and bwrite writes directly.
    if (behind->begin(bfd->fid)) bfd->behind = behind;
}

int bfinish(BFILE* bfd) {
    if (!bfd->behind || bfd->behind->finish()) return 0;
    bfd->berrno = errno;
    return -1;
}

int64 blseek(BFILE* bfd, int64 offset, int whence) {
    if (bfd->cmd_plugin && plugin_blseek) return plugin_blseek(bfd, offset, whence);
    // Only the writer learns the new position; the descriptor isn't moved. Other seeks need the
    // data in the file first: with 4096 bytes still waiting, SEEK_END could give too small a size.
    if (bfd->behind && whence == SEEK_SET) {
        bfd->behind->seek(offset);
        return offset;
    }
    if (bfinish(bfd) != 0) return -1;
    int64 position = lseek(bfd->fid, offset, whence);
    bfd->berrno = errno;
    return position;
}

// --- What other systems have ----------------------------------------------------------------------------------------

bool set_portable_backup(BFILE*) {
    return true;
}

bool is_portable_backup(const BFILE*) {
    // Keeps select_data_stream off the Windows streams.
    return true;
}

bool have_win32_api() {
    return false;
}

int enable_backup_privileges(JCR*, int) {
    return 0;
}

bool set_win32_backup(BFILE*) {
    return false;
}

bool set_prog(BFILE*, const char*, JCR*) {
    return false;
}

int bopen_rsrc(BFILE*, const char*, uint64, mode_t) {
    return -1;
}
