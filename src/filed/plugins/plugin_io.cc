// The file handle of a plug-in's item: each operation becomes one call of pluginIO.
#include <cerrno>

#include "filed/plugins/plugin_host.h"
#include "lib/messages/report.h"

// Turns the open, close, read, write and seek of a file handle into packets for the job's current
// plug-in. Each operation fills a zeroed packet and hands it to one common call, which judges the
// answer and leaves errors in the handle and in the plug-in's context. Handles reach these
// operations through function pointers that are set at the end.
static constexpr int debug = 150;

// Has the job's current plug-in do it. False when it couldn't: whatever the plug-in has left in the packet, the handle's
// error number then says so.
static bool call_plugin(BFILE* bfd, io_pkt& io) {
    FD_JCR* jcr = fd(bfd->jcr);
    io.pkt_size = io.pkt_end = sizeof(io);
    // Set to failure beforehand, so that a plug-in which answers well but sets no status for an
    // open, read or write still counts as failed.
    io.status = -1;
    const bRC answer = call_entry(functions_of(jcr->plugin)->pluginIO, jcr->plugin_ctx, &io);
    // Some have nothing to say about a close or a seek but their answer.
    const bool counts = io.func == IO_OPEN || io.func == IO_READ || io.func == IO_WRITE;
    // A transfer can't exceed its request: with 100 bytes asked for, a status of 120 fails, while
    // 0 passes. An open has no count to compare with.
    const bool done =
        !is_failure(answer) && !(counts && io.status < 0) && !(counts && io.func != IO_OPEN && io.status > io.count);
    if (!done && io.io_errno == 0) io.io_errno = EIO;
    bfd->berrno = io.io_errno;
    errno = io.win32 ? 0 : io.io_errno;
    if (!io.win32) bfd->lerror = io.lerror;
    // An interrupted call leaves the item unmarked; after another failure the backup reports the
    // item as not saved whole.
    if (!done && io.io_errno != EINTR) own_context(jcr->plugin_ctx)->io_failed = true;
    return done;
}

static bool has_plugin(const BFILE* bfd) {
    return bfd->jcr && bfd->jcr->plugin && bfd->jcr->plugin_ctx;
}

static int my_plugin_bopen(BFILE* bfd, const char* fname, uint64 flags, mode_t mode) {
    if (!has_plugin(bfd)) return 0;
    io_pkt io = {};
    io.func = IO_OPEN;
    io.fname = fname;
    io.flags = static_cast<int32_t>(flags);
    io.mode = mode;
    DMSG(debug, "plugin_bopen flags=%x\n", io.flags);
    bfd->block = 0;
    bfd->total_bytes = 0;
    const int status = call_plugin(bfd, io) ? io.status : -1;
    DMSG(debug, "Return from plugin open status=%d\n", status);
    return status;
}

static int my_plugin_bclose(BFILE* bfd) {
    if (!has_plugin(bfd)) return 0;
    DMSG(debug, "===== plugin_bclose\n");
    io_pkt io = {};
    io.func = IO_CLOSE;
    const int status = call_plugin(bfd, io) ? 0 : -1;
    DMSG(debug, "plugin_bclose stat=%d\n", status);
    return status;
}

static ssize_t transfer(BFILE* bfd, PluginIo function, void* buffer, size_t count) {
    DMSG(debug, "%s\n", function == IO_READ ? "plugin_bread" : "plugin_bwrite");
    io_pkt io = {};
    io.func = function;
    io.count = static_cast<int32_t>(count);
    io.buf = static_cast<char*>(buffer);
    const ssize_t status = call_plugin(bfd, io) ? io.status : -1;
    // Failed calls count here too, whereas the byte total grows only by a positive status.
    bfd->block++;
    if (status > 0) bfd->total_bytes += static_cast<uint64>(status);
    if (function == IO_READ) bfd->offset = io.offset;
    return status;
}

static ssize_t my_plugin_bread(BFILE* bfd, void* buffer, size_t count) {
    return has_plugin(bfd) ? transfer(bfd, IO_READ, buffer, count) : 0;
}

static ssize_t my_plugin_bwrite(BFILE* bfd, void* buffer, size_t count) {
    if (has_plugin(bfd)) return transfer(bfd, IO_WRITE, buffer, count);
    DMSG(0, "No plugin context\n");
    return 0;
}

static int64 my_plugin_blseek(BFILE* bfd, int64 offset, int whence) {
    if (!has_plugin(bfd)) return 0;
    DMSG(debug, "plugin_bseek\n");
    io_pkt io = {};
    io.func = IO_SEEK;
    io.offset = offset;
    io.whence = whence;
    // The packet starts with the wanted offset, so a plug-in that leaves it alone reports that one
    // as reached.
    return call_plugin(bfd, io) ? io.offset : -1;
}

void install_plugin_hooks() {
    plugin_bopen = my_plugin_bopen;
    plugin_bclose = my_plugin_bclose;
    plugin_bread = my_plugin_bread;
    plugin_bwrite = my_plugin_bwrite;
    plugin_blseek = my_plugin_blseek;
}
