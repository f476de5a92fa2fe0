// Saves and restores the binary logs of an instance.
#include "plugins/mysql/binlog_nodes.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>

#include "plugins/mysql/commands.h"
#include "plugins/mysql/log_replay.h"

// A server names its logs: a name that leads out of their folder is none.
static bool is_log_name(const std::string& name) {
    // log_path puts the name behind the folder as it stands, so "../x" would lead elsewhere. Both
    // read_log_time and pluginIoOpen ask this first.
    return !name.empty() && name != "." && name != ".." && name.find('/') == name.npos;
}

static std::string log_folder(const Conf_Item& item) {
    std::string folder = item.strBinLogPath;
    TrimPath(folder);
    return folder;
}

std::string log_path(const Conf_Item& item, const std::string& log) {
    return log_folder(item) + "/" + log;
}

// Reads 8 bytes: 4 that mark a binary log, then the time of its first event. 0 stands for each
// failure: a bad name, a file that can't be opened or one that is shorter.
uint32_t read_log_time(const Conf_Item& item, const std::string& log) {
    unsigned char head[8];
    int file = is_log_name(log) ? open(log_path(item, log).c_str(), O_RDONLY | O_CLOEXEC) : -1;
    if (file < 0) return 0;
    bool whole = read(file, head, sizeof head) == static_cast<ssize_t>(sizeof head);
    close(file);
    // Lowest byte first: 10 20 30 65 in hex gives 0x65302010. The top byte is made unsigned before
    // its shift, since from 0x80 on the result wouldn't fit into an int.
    return whole ? static_cast<uint32_t>(head[4] | head[5] << 8 | head[6] << 16) | static_cast<uint32_t>(head[7]) << 24
                 : 0;
}

// --- The folder ---------------------------------------------------------------------------------------------------------

log_node_t::log_node_t(mysql_node_t* parent, std::deque<BinLog> logs)
    : mysql_node_t(LOGS_NAME, LOGS_NODE, parent), m_vtNames(std::move(logs)) {}

// Runs once for each log and once more for the folder. With two logs, state 0 becomes 1 and the
// first log gets a node; endBackupFile asks for more; the second log empties the list, so
// endBackupFile sets state 2; the last call saves the folder itself.
bRC log_node_t::startBackupFile(mysql_fd_context_t* context, save_pkt* sp) {
    trace_state(context, "startBackupFile_Log_Node", state);
    if (state == 0) {
        JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Begin to backup mysql bin logs.\n");
        if (m_vtNames.empty()) {
            JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: No mysql bin logs need to backup.\n");
        } else {
            JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: All mysql bin logs list size=%d.\n",
                        static_cast<int>(m_vtNames.size()));
        }
        state = m_vtNames.empty() ? 2 : 1;
    }
    if (state == 2) return save_folder(sp);
    if (state != 1) return fail_state(context, this, "Log Node");
    const BinLog& log = m_vtNames.front();
    // Made before pop_front, as log refers to the entry that goes.
    log_file_node = std::make_unique<log_file_node_t>(log.name.c_str(), this, log.size);
    m_vtNames.pop_front();
    context->current_node = log_file_node.get();
    return bRC_OK;
}

bRC log_node_t::endBackupFile(mysql_fd_context_t* context) {
    trace_state(context, "endBackupFile_Log_Node", state);
    if (state == 1) {
        // The log's node can't delete itself in its own endBackupFile, so its owner does it here.
        log_file_node.reset();
        if (m_vtNames.empty()) state = 2;
        return bRC_More;
    }
    if (state != 2) return fail_state(context, this, "Log Node");
    context->current_node = parent;
    return bRC_OK;
}

bRC log_node_t::createFile(mysql_fd_context_t* context, restore_pkt* rp) {
    trace_state(context, "createFile_Log_Node", state);
    // No name of a child means the folder itself, which has no data to write.
    const char* log = name_of_child(context);
    if (!log) {
        rp->create_status = CREATE_DONE;
        return bRC_OK;
    }
    // Replaces the node of the log before, if it is still there, and its own_file_ goes with it.
    log_file_node = std::make_unique<log_file_node_t>(log, this);
    context->current_node = log_file_node.get();
    return bRC_OK;
}

bRC log_node_t::endRestoreFile(mysql_fd_context_t* context) {
    trace_state(context, "endRestoreFile_Log_Node", state);
    log_file_node.reset();
    context->current_node = parent;
    return bRC_OK;
}

// --- A log --------------------------------------------------------------------------------------------------------------

log_file_node_t::~log_file_node_t() {
    // Only for a file that pluginIoClose hasn't closed: that one sets m_hFile to -1.
    if (m_hFile >= 0) close(m_hFile);
}

bRC log_file_node_t::startBackupFile(mysql_fd_context_t* context, save_pkt* sp) {
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Begin to backup mysql bin logfile. LogName = [%s].\n",
                name.c_str());
    return save_data_item(sp, full_path);
}

bRC log_file_node_t::endBackupFile(mysql_fd_context_t* context) {
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: End to backup mysql bin logfile. LogName = [%s].\n",
                name.c_str());
    context->current_node = parent;
    return bRC_OK;
}

bRC log_file_node_t::createFile(mysql_fd_context_t*, restore_pkt* rp) {
    rp->create_status = CREATE_WITH_DATA;
    return bRC_OK;
}

bRC log_file_node_t::endRestoreFile(mysql_fd_context_t* context) {
    context->current_node = parent;
    return bRC_OK;
}

bRC log_file_node_t::pluginIoOpen(mysql_fd_context_t* context, io_pkt* io) {
    if (bRC result = check_open(context, io); result != bRC_OK) return result;
    // In a restore the name comes with the item and not from the server, so it is checked before a
    // path is made of it.
    if (!is_log_name(name)) return fail_io(context, io, EINVAL, "[" + name + "] is no name of a log.");
    switch (context->job_type) {
    case BACKUP_JOB: return open_to_save(context, io);
    case RESTORE_JOB: return open_to_restore(context, io);
    default: return fail_io(context, io, EPERM, "Log File Node Invalid job type specified!");
    }
}

// Opens the server's file and compares its length with the one that the server gave. They must be
// equal, so a log that has grown since is refused too. After a failure an opened file stays open
// until pluginIoClose or the destructor.
bRC log_file_node_t::open_to_save(mysql_fd_context_t* context, io_pkt* io) {
    strFullPath = log_path(context->sConf_Item, name);
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Open mysql log file to backup. FilePath = [%s].\n",
                strFullPath.c_str());
    m_hFile = open(strFullPath.c_str(), O_RDONLY | O_CLOEXEC);
    struct stat status;
    if (m_hFile < 0 || fstat(m_hFile, &status) != 0)
        return fail_io(context, io, errno, "Open [" + strFullPath + "] Error:" + strerror(errno) + ".");
    // Another server's folder would have logs of the same names.
    if (static_cast<unsigned long long>(status.st_size) != expected_size_)
        return fail_io(context, io, ESTALE, "[" + strFullPath + "] is not as long as the server's log of that name.");
    // Length 0 means up to the end. This is only a hint for reading ahead, so its result doesn't
    // matter.
    posix_fadvise(m_hFile, 0, 0, POSIX_FADV_SEQUENTIAL);
    return bRC_OK;
}

// Where the log goes: the folder of the restore options or that of the instance. The server's own logs there must stay as
// they are, and it would write later ones over a file of that name without emptying it: so a log that is to be replayed is
// kept elsewhere until then.
bool log_file_node_t::choose_folder(mysql_fd_context_t* context, std::string& folder, std::string& error) {
    std::string own = log_folder(context->sConf_Item);
    folder = context->strNewBinLogPath;
    TrimPath(folder);
    if (folder.empty()) folder = own;
    struct stat chosen = {}, servers = {};
    // Compared by device and inode, so a link to the server's folder or another spelling of it is
    // recognised. A folder that can't be looked at counts as a different one.
    bool is_own = folder.empty() || (stat(folder.c_str(), &chosen) == 0 && stat(own.c_str(), &servers) == 0 &&
                                     chosen.st_ino == servers.st_ino && chosen.st_dev == servers.st_dev);
    if (!is_own) return true;
    if (!context->res_log) {
        BinLogList logs;
        if (!context->m_SqlWrapper.GetBinLogs(logs)) {
            error = context->m_SqlWrapper.getSqlErrorLog();
            return false;
        }
        const std::string& current = logs.current;
        // With binlog.000007 as the current log, binlog.000009 is still to come and is refused,
        // while binlog.000003 may go there if the server no longer lists it. Without logging
        // current is empty, and no such name counts as later.
        const bool is_later = name.substr(0, name.rfind('.')) == current.substr(0, current.rfind('.')) &&
                              log_number(name) > log_number(current);
        if (!folder.empty() && !logs.has(name) && !is_later) return true;
        error =
            "The server has a log of its own of that name, or will have one. Restore this one to another folder, or "
            "have it replayed: pluginoptions=\"mysql:I&A&NO\".";
        return false;
    }
    // Kept in the node, because the file has to last until pluginIoClose has replayed it.
    own_file_ = std::make_unique<OwnFile>(REPLAYED_LOG);
    if (!own_file_->path().empty()) return true;
    error = std::string("No file can be made for it: ") + strerror(errno);
    return false;
}

bRC log_file_node_t::open_to_restore(mysql_fd_context_t* context, io_pkt* io) {
    std::string folder, error;
    if (!choose_folder(context, folder, error)) return fail_io(context, io, EEXIST, "[" + name + "]: " + error);
    strFullPath = own_file_ ? own_file_->path() : folder + "/" + name;
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Open mysql log file to restore. FilePath = [%s].\n",
                strFullPath.c_str());
    // O_EXCL makes opening fail where the file exists already; it works together with O_CREAT,
    // which has to come in io->flags. own_file_ is exempt, as it is no earlier file that somebody
    // wants to keep.
    const int rule = context->keeps_existing && !own_file_ ? O_EXCL : 0;
    // O_NOFOLLOW refuses a symbolic link in place of the file, which would lead the data
    // elsewhere.
    m_hFile = open(strFullPath.c_str(), io->flags | O_CLOEXEC | O_NOFOLLOW | rule, io->mode);
    if (m_hFile >= 0) return bRC_OK;
    return fail_io(context, io, errno, "Open [" + strFullPath + "] Error:" + strerror(errno) + ".");
}

bRC log_file_node_t::pluginIoRead(mysql_fd_context_t* context, io_pkt* io) {
    ssize_t count;
    do count = read(m_hFile, io->buf, static_cast<size_t>(io->count));
    while (count < 0 && errno == EINTR && !context->is_cancelled());
    if (count < 0) return fail_io(context, io, errno, std::string("Read Error:") + strerror(errno) + ".");
    size += static_cast<size_t>(count);
    check_.pass(io->buf, static_cast<size_t>(count));
    if (!check_.problem().empty()) return fail_io(context, io, EINVAL, "[" + strFullPath + "]: " + check_.problem());
    // At the end the bytes must add up to the expected length: for 1000 bytes in blocks of 512
    // that is 512 + 488, then a read of 0. Otherwise the item fails instead of being saved short.
    if (count == 0 && size != expected_size_) return fail_io(context, io, EIO, "[" + strFullPath + "] became shorter.");
    return answer_io(io, static_cast<int>(count), 0);
}

bRC log_file_node_t::pluginIoWrite(mysql_fd_context_t* context, io_pkt* io) {
    // write may take less than it was given: of 4096 bytes perhaps 4000, and the next round writes
    // the other 96.
    for (size_t written = 0; written < static_cast<size_t>(io->count);) {
        ssize_t count = write(m_hFile, io->buf + written, static_cast<size_t>(io->count) - written);
        if (count < 0 && errno == EINTR && !context->is_cancelled()) continue;
        if (count < 0) {
            // Keeps pluginIoClose from replaying a log that lacks data.
            failed_ = true;
            return fail_io(context, io, errno, std::string("Log File Write Error:") + strerror(errno) + ".");
        }
        written += static_cast<size_t>(count);
    }
    return answer_io(io, io->count, 0);
}

bRC log_file_node_t::pluginIoClose(mysql_fd_context_t* context, io_pkt* io) {
    JOB_MESSAGE(context->context, JOB_INFO, "Mysql_Log: Close mysql log file. name = [%s].\n", name.c_str());
    // close can report a write that failed late. m_hFile is reset whatever it says, or the
    // destructor might close a number that belongs to another file by then.
    int result = m_hFile >= 0 ? close(m_hFile) : 0;
    m_hFile = -1;
    if (result != 0) return fail_io(context, io, errno, std::string("Log File Write Error:") + strerror(errno) + ".");
    if (context->job_type == RESTORE_JOB && context->res_log && !failed_) {
        // Replaying changes the server's data, so it needs the whole log and a job that still
        // runs. It comes after close, when everything has been written, and its failure becomes
        // that of the item.
        if (!context->is_item_whole || is_job_stopped(context->context))
            return fail_io(context, io, EIO, name + " is not restored whole, nor replayed.");
        std::string error;
        if (!replay_log(context, strFullPath, name, error)) return fail_io(context, io, EIO, error);
    }
    return answer_io(io, 0, 0);
}
