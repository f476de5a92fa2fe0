// The root, the instances and the pieces of an Oracle job.
#include "plugins/oracle/piece_nodes.h"

#include <fcntl.h>
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "plugins/oracle/build.h"
#include "plugins/oracle/instances.h"
#include "plugins/oracle/piece_map.h"
#include "plugins/oracle/whole_backup.h"

namespace {

// The steps of the root and of an instance: nothing begun, the child's turn, the folder's own
// record. An instance goes back to START for each further piece.
enum State : int { START, CHILD_ACTIVE, OWN_ENTRY };

constexpr char ROOT_NAME[] = "@SBTLINK";
constexpr int PIPE_SECONDS = 1800; // that the other side has to come

// Reports the state before it overwrites it. FAILED sticks, so later calls that check the state
// end here again.
bRC fail_state(OracleNode* node, sbtlink_fd_context_t* context, const char* entry) {
    JOB_MESSAGE(context->context, JOB_FATAL, "%s: invalid internal state %d", entry, node->state);
    PLUGIN_LOG(PL_ERROR, "%s: invalid internal state %d", entry, node->state);
    node->state = OracleNode::FAILED;
    return bRC_Error;
}

bRC report_cancel(sbtlink_fd_context_t* context) {
    PLUGIN_LOG(PL_DEBUG, " job cancel.");
    JOB_MESSAGE(context->context, JOB_INFO, "Job cancel aready.\n");
    return bRC_Cancel;
}

// Who may have made a pipe: root, and the user that runs RMAN for the instance.
std::vector<uid_t> owners_of_pipes(const std::string& instance) {
    Conf_Item item;
    instances().get_ConfItem(instance, item);
    // The user that this process runs as counts too, which differs from root when the daemon runs
    // under another account.
    std::vector<uid_t> owners = {0, geteuid()};
    const std::string user = item.strOraUser.empty() ? "oracle" : item.strOraUser;
    passwd entry, *found = nullptr;
    char buffer[16384];
    // For an unknown user getpwnam_r returns 0 and leaves `found` null. The list then holds only
    // root and the process's own user.
    if (getpwnam_r(user.c_str(), &entry, buffer, sizeof buffer, &found) == 0 && found) owners.push_back(found->pw_uid);
    return owners;
}

} // namespace

// --- A backup piece -----------------------------------------------------------------------------------------------------

namespace {

// A piece as a file whose data runs through its pipe. In a backup pluginIoOpen connects,
// pluginIoRead goes on until it gets 0 bytes, and endBackupFile decides by `is_whole` whether the
// piece was lost. In a restore the data goes the other way, through pluginIoWrite.
class bakpiece_node_t : public OracleNode {
public:
    bakpiece_node_t(const char* name, OracleNode* parent) : OracleNode(name, BACKUP_PIECE, parent) {}
    // Closes the pipe of a job that broke off before pluginIoClose.
    ~bakpiece_node_t() override { close_pipe(); }

    bRC startBackupFile(sbtlink_fd_context_t*, save_pkt* sp) override {
        // Points into the node, so the packet's names are good only as long as the node lives.
        sp->fname = sp->link = full_path.data();
        sp->type = FT_REG_FILE;
        sp->statp.st_mode = 0100700;
        // The length isn't known before the pipe has been read to its end.
        sp->statp.st_size = -1;
        sp->statp.st_atime = sp->statp.st_mtime = sp->statp.st_ctime = time(nullptr);
        return bRC_OK;
    }

    bRC endBackupFile(sbtlink_fd_context_t* context) override {
        // Reached after a failed open or a broken read as well; `is_whole` is false then, and the
        // piece can't pass for saved.
        if (!is_whole) lose_piece(context, name, was_opened);
        context->current_node = parent;
        return bRC_OK;
    }

    bRC createFile(sbtlink_fd_context_t*, restore_pkt* rp) override {
        rp->create_status = CREATE_WITH_DATA;
        return bRC_OK;
    }

    bRC endRestoreFile(sbtlink_fd_context_t* context) override {
        context->current_node = parent;
        return bRC_OK;
    }

    bRC pluginIoOpen(sbtlink_fd_context_t* context, io_pkt* io) override {
        TRACE_STEP(context->context, "pluginIoOpen_FILE - filename = %s", io->fname ? io->fname : "");
        if (context->job_type == NO_JOB) {
            JOB_MESSAGE(context->context, JOB_ERROR, "pluginIoOpen:invalid job type!\n");
            return answer_io(io, -1, EINVAL);
        }
        // Kept in the node because each read and write asks it again. A restore doesn't look at
        // the script, as only a backup has one that feeds its pipe.
        gives_up = [context] {
            note_end();
            return context->jobend || context->jobcancel || is_job_stopped(context->context) ||
                   (context->job_type == BACKUP_JOB && is_script_over(context));
        };
        // Asked before connecting, so that a job that is already over doesn't begin to wait for
        // the other side.
        if (context->jobend || context->jobcancel) return stop(context, io);
        const bool is_backup = context->job_type == BACKUP_JOB;
        // RMAN's side writes in a backup and reads in a restore, so this side opens the opposite
        // end. The parent is the instance, whose name leads to the permitted owners.
        pipe_fd = connect_namepipe(name.c_str(), PIPE_SECONDS, is_backup ? O_RDONLY : O_WRONLY,
                                   owners_of_pipes(parent->name), gives_up);
        if (pipe_fd >= 0) {
            was_opened = true;
            // From here on the script's closing work waits for this job too. For the job that runs
            // the script itself nothing changes, as it is in the set from the start.
            if (is_backup) take_part(context->script_jobid(), context->jobid);
            return answer_io(io, 0, 0);
        }
        // A cancelled job isn't a failed connection. Giving up for another reason, such as the end
        // of the script, is reported as one.
        if (context->jobcancel) return stop(context, io);
        JOB_MESSAGE(context->context, JOB_FATAL, "Connect to namepipe(piecename=%s) failed!\n", name.c_str());
        PLUGIN_LOG(PL_ERROR, "connect_namepipe(piecename=%s) failed!", name.c_str());
        return answer_io(io, -1, EIO);
    }

    // At most one piece of the media library's own size, and never more than the daemon has room for.
    bRC pluginIoRead(sbtlink_fd_context_t* context, io_pkt* io) override {
        if (pipe_fd < 0) return refuse(context, io);
        if (context->jobcancel) return stop(context, io);
        // The smaller of the two limits counts: the daemon's buffer must not overflow, even when
        // it is smaller than MOST_PER_READ.
        int count = oraso_read_namepipe(pipe_fd, io->buf, std::min(io->count, MOST_PER_READ), gives_up);
        if (count < 0) return context->jobcancel ? stop(context, io) : answer_io(io, -1, EIO);
        // Set anew by each read, and true only after the one that met the end of the data. Reads
        // of 5120, 300 and 0 bytes leave it true; stopping after the 300 leaves it false.
        is_whole = count == 0;
        size += static_cast<size_t>(count);
        return answer_io(io, count, 0);
    }

    bRC pluginIoWrite(sbtlink_fd_context_t* context, io_pkt* io) override {
        if (pipe_fd < 0) return refuse(context, io);
        if (context->jobcancel) return stop(context, io);
        int count = oraso_write_namepipe(pipe_fd, io->buf, io->count, gives_up);
        if (count < 0) return context->jobcancel ? stop(context, io) : answer_io(io, -1, EPIPE);
        size += static_cast<size_t>(count);
        return answer_io(io, count, 0);
    }

    bRC pluginIoClose(sbtlink_fd_context_t*, io_pkt* io) override {
        // In a restore this is also what tells the reader that the data has ended.
        close_pipe();
        return answer_io(io, 0, 0);
    }

private:
    bRC refuse(sbtlink_fd_context_t* context, io_pkt* io) {
        JOB_MESSAGE(context->context, JOB_FATAL, "Invalid pipehandle!\n");
        return answer_io(io, -1, EBADF);
    }

    // Serves a job that has ended as well as a cancelled one, but only the latter gets the
    // message. The result is bRC_Cancel whatever answer_io returns.
    bRC stop(sbtlink_fd_context_t* context, io_pkt* io) {
        PLUGIN_LOG(PL_DEBUG, "job canceled!");
        close_pipe();
        if (context->jobcancel) JOB_MESSAGE(context->context, JOB_ERROR, "job canceled!\n");
        answer_io(io, -1, ECANCELED);
        return bRC_Cancel;
    }

    // Both sides have the pipe by now, or one of them has gone: nobody needs its name any more.
    void close_pipe() {
        // pluginIoClose, stop and the destructor may all come here; only the first finds a
        // descriptor. The name of a pipe that was never opened isn't touched.
        if (pipe_fd < 0) return;
        remove_namepipe(name.c_str());
        close_namepipe(pipe_fd);
        pipe_fd = -1;
    }

    int pipe_fd = -1;
    // Stays true after the pipe is closed, because endBackupFile still needs it when `pipe_fd` is
    // -1 again.
    bool was_opened = false;
    bool is_whole = false; // read to its end
    GivesUp gives_up;
};

} // namespace

// --- An instance --------------------------------------------------------------------------------------------------------

class instance_node_t : public OracleNode {
public:
    instance_node_t(const char* name, OracleNode* parent) : OracleNode(name, INSTANCE, parent) {}

    bRC startBackupFile(sbtlink_fd_context_t* context, save_pkt* sp) override {
        TRACE_STEP(context->context, "startBackupNode_INSTANCE state = %d", state);
        switch (state) {
        case START:
            // Empty at the first piece, which must be waited for here. Later endBackupFile has
            // already taken the next name and left it in the context.
            if (context->piece_name.empty()) {
                Next next = take_next(context);
                if (next == Next::CANCELLED) return report_cancel(context);
                // No piece came at all: the folder's record is saved alone, and endBackupFile goes
                // on from OWN_ENTRY.
                if (next == Next::OVER) {
                    if (!context->piece_seen) report_no_piece(context);
                    state = OWN_ENTRY;
                    return save_folder(sp);
                }
            } else {
                JOB_MESSAGE(context->context, JOB_INFO, "Start to backup piece: %s.\n", context->piece_name.c_str());
            }
            bakpiece_node = std::make_unique<bakpiece_node_t>(context->piece_name.c_str(), this);
            // Cleared only after the node has been made from it. Left in place, it would look like
            // a further piece at the next START.
            context->piece_name.clear();
            state = CHILD_ACTIVE;
            [[fallthrough]];
        case CHILD_ACTIVE: context->current_node = bakpiece_node.get(); return bRC_OK;
        case OWN_ENTRY: return save_folder(sp);
        default: return fail_state(this, context, "startBackupFile");
        }
    }

    bRC endBackupFile(sbtlink_fd_context_t* context) override {
        TRACE_STEP(context->context, "endBackupNode_INSTANCE state = %d", state);
        switch (state) {
        // bRC_More asks for another startBackupFile, which saves the folder's record now that the
        // piece is done.
        case CHILD_ACTIVE: state = OWN_ENTRY; return bRC_More;
        case OWN_ENTRY:
            // Waits for the next piece. When there is one, the states run through START,
            // CHILD_ACTIVE and OWN_ENTRY again, so two pieces give piece, folder, piece, folder.
            switch (take_next(context)) {
            case Next::CANCELLED: return report_cancel(context);
            case Next::PIECE: state = START; return bRC_More;
            case Next::OVER: break;
            }
            // The last piece's node lives until here, and goes before control returns to the root.
            bakpiece_node.reset();
            context->current_node = parent;
            return bRC_OK;
        default: return fail_state(this, context, "endBackupFile");
        }
    }

    bRC createFile(sbtlink_fd_context_t* context, restore_pkt* rp) override {
        TRACE_STEP(context->context, "createNode_INSTANCE state = %d", state);
        const char* piece = name_of_child(context);
        // The path ends at the instance, so this is the folder's own record and there is nothing
        // to write.
        if (!piece || !*piece) {
            rp->create_status = CREATE_DONE;
            return bRC_OK;
        }
        JOB_MESSAGE(context->context, JOB_INFO, "Start to restore piece: %s.\n", piece);
        // Makes the root turn down whatever piece comes after this one in the same job.
        context->piece_seen = true;
        bakpiece_node = std::make_unique<bakpiece_node_t>(piece, this);
        context->current_node = bakpiece_node.get();
        return bRC_OK;
    }

    bRC endRestoreFile(sbtlink_fd_context_t* context) override {
        TRACE_STEP(context->context, "endRestoreNode_INSTANCE state = %d", state);
        bakpiece_node.reset();
        context->current_node = parent;
        return bRC_OK;
    }

private:
    // Leaves the name in the context, where startBackupFile finds it. `piece_seen` later tells
    // conclude_pieces that an unknown script is an error.
    static Next take_next(sbtlink_fd_context_t* context) {
        Next next = next_piece(context, context->piece_name);
        PLUGIN_LOG(PL_DEBUG, "getpiecename pjobid=%d.name = %s.", static_cast<int>(context->script_jobid()),
                   next == Next::PIECE ? context->piece_name.c_str() : "none any more");
        if (next == Next::PIECE) context->piece_seen = true;
        return next;
    }

    std::unique_ptr<bakpiece_node_t> bakpiece_node;
};

// --- The root -----------------------------------------------------------------------------------------------------------

root_node_t::root_node_t(const char* name) : OracleNode(name, ROOT) {}
// Defined here because unique_ptr needs the whole of instance_node_t to delete it, and the header
// only declares its name.
root_node_t::~root_node_t() = default;

bRC root_node_t::startBackupFile(sbtlink_fd_context_t* context, save_pkt* sp) {
    TRACE_STEP(context->context, "startBackupNode_ROOT state = %d", state);
    switch (state) {
    case START:
        // Other roots are refused before a node is made, and FAILED keeps later calls from going
        // on.
        if (name != ROOT_NAME) {
            JOB_MESSAGE(context->context, JOB_FATAL, "Invalid backup path specified, must start with '/@SBTLINK/'\n");
            state = FAILED;
            return bRC_Error;
        }
        if (context->jobend) {
            JOB_MESSAGE(context->context, JOB_FATAL, "Job end aready.\n");
            return bRC_Error;
        }
        if (context->jobcancel) return report_cancel(context);
        instance_node = std::make_unique<instance_node_t>(name_of_child(context), this);
        state = CHILD_ACTIVE;
        [[fallthrough]];
    case CHILD_ACTIVE: context->current_node = instance_node.get(); return bRC_OK;
    case OWN_ENTRY: return save_folder(sp);
    default: return fail_state(this, context, "startBackupFile");
    }
}

bRC root_node_t::endBackupFile(sbtlink_fd_context_t* context) {
    TRACE_STEP(context->context, "endBackupNode_ROOT state = %d", state);
    switch (state) {
    // The instance is through. bRC_More brings one more startBackupFile, for the root's own
    // record.
    case CHILD_ACTIVE: state = OWN_ENTRY; return bRC_More;
    case OWN_ENTRY:
        instance_node.reset();
        // Comes before end_command, so that a failure found here is already noted when the command
        // is concluded.
        conclude_pieces(context);
        context->job_end.end_command(context->context);
        return bRC_OK;
    default: return fail_state(this, context, "endBackupFile");
    }
}

// A job restores one piece: RMAN asks for them one by one, each when it has read the last. Folders go by.
bRC root_node_t::createFile(sbtlink_fd_context_t* context, restore_pkt* rp) {
    TRACE_STEP(context->context, "createNode_ROOT state = %d", state);
    if (state == FAILED) return fail_state(this, context, "createFile");
    if (name != ROOT_NAME) {
        JOB_MESSAGE(context->context, JOB_FATAL, "Invalid restore path specified, must start with '/@SBTLINK/'\n");
        state = FAILED;
        return bRC_Error;
    }
    const char* instance = name_of_child(context);
    // Passes over the root's own record and all that follows the first piece. Folder records go by
    // silently, anything else is reported, and CREATE_DONE means that no data is expected.
    if (!instance || !*instance || context->piece_seen) {
        if (rp->type != FT_DIR_END)
            JOB_MESSAGE(context->context, JOB_ERROR, "%s is not restored: a job restores one backup piece.\n",
                        rp->ofname);
        rp->create_status = CREATE_DONE;
        return bRC_OK;
    }
    instance_node = std::make_unique<instance_node_t>(instance, this);
    context->current_node = instance_node.get();
    return bRC_OK;
}

bRC root_node_t::endRestoreFile(sbtlink_fd_context_t* context) {
    TRACE_STEP(context->context, "endRestoreNode_ROOT state = %d", state);
    if (state == FAILED) return fail_state(this, context, "endRestore");
    // Looked up before the reset, which empties the pointer. bRC_More follows an entry that got an
    // instance node, bRC_OK one that was passed over.
    bRC result = instance_node ? bRC_More : bRC_OK;
    instance_node.reset();
    return result;
}
