// The walk through what a plug-in saves: a tree of nodes, of which one at a time is the current one. The daemon's calls go
// to the current node; a node hands over by making another one current, and the same call then goes on there.
//
//     descend   a node makes its child, keeps it and makes it current; it returns bRC_OK
//     item      the leaf fills the packet; its endBackupFile makes its parent current
//     ascend    the parent deletes the finished child and returns bRC_More while there is more, itself current;
//               then it saves its own folder record, and its endBackupFile makes its own parent current
//
// A restore goes the same way, led by the parts of the file's name. A node in state FAILED refuses every call.
//
// The job's context, a class of the plug-in, has these members: bpContext* context, std::vector<std::string> path_bits,
// and pointers to nodes root_node (which it owns) and current_node.
#pragma once

#include <ctime>
#include <string>
#include <vector>

#include "plugins/common/daemon.h"
#include "plugins/common/plugin_util.h"

// LEAF: the type of those nodes whose path has no final '/'.
template<class Context, int LEAF>
class node_t {
public:
    static constexpr int FAILED = 999;

    node_t(const char* name, int type, node_t* parent = nullptr)
        : type(type), parent(parent), name(name), level(parent ? parent->level + 1 : 0) {
        full_path = make_full_path();
    }
    virtual ~node_t() = default;
    node_t(const node_t&) = delete;
    node_t& operator=(const node_t&) = delete;

    std::string make_full_path() const {
        std::string path = (parent ? parent->make_full_path() : "/") + name;
        return type == LEAF ? path : path + "/";
    }

    virtual bRC startBackupFile(Context* context, save_pkt* sp) = 0;
    virtual bRC endBackupFile(Context* context) = 0;
    virtual bRC createFile(Context* context, restore_pkt* rp) = 0;
    virtual bRC endRestoreFile(Context* context) = 0;

    // A node without data has nothing to read and takes none.
    virtual bRC pluginIoOpen(Context*, io_pkt* io) { return answer_io(io, 0, 0); }
    virtual bRC pluginIoRead(Context*, io_pkt* io) { return answer_io(io, 0, 0); }
    virtual bRC pluginIoWrite(Context*, io_pkt* io) { return answer_io(io, -1, 1); }
    virtual bRC pluginIoClose(Context*, io_pkt* io) { return answer_io(io, 0, 0); }

    int type;
    int state = 0;
    node_t* parent;
    std::string name;
    std::string full_path; // lives as long as the node: packets point to it
    size_t size = 0;
    int level;

protected:
    static bRC answer_io(io_pkt* io, int status, int error) {
        io->status = status;
        io->io_errno = error;
        return status < 0 ? bRC_Error : bRC_OK;
    }

    // The record of the node itself, after all that is below it.
    bRC save_folder(save_pkt* sp) {
        sp->fname = sp->link = full_path.data();
        sp->type = FT_DIR_END;
        sp->statp.st_mode = 040700;
        sp->statp.st_atime = sp->statp.st_mtime = sp->statp.st_ctime = time(nullptr);
        sp->statp.st_size = 0;
        return bRC_OK;
    }

    // The part of the restored name that names a child of this node; null when the name ends here.
    const char* name_of_child(const Context* context) const {
        size_t index = static_cast<size_t>(level) + 1;
        return index < context->path_bits.size() ? context->path_bits[index].c_str() : nullptr;
    }
};

// How the entries of a plug-in differ. Texts end up in job messages.
struct WalkTexts {
    size_t name_parts;         // that are taken from a restored name, the empty one before the first '/' included
    size_t path_bits;          // that are kept
    bool new_root_each_time;   // createFile starts from a new root
    bool stops_on_error;       // else a failed node only ends the walk
    JobMessageType error_type; // of the message then
    bool checks_packets;       // refuses those of another size
};

// --- Entries ------------------------------------------------------------------------------------------------------------
// What the plug-in's functions for the daemon call.

template<class Packet>
bool fits(bpContext* context, const Packet* packet, const char* name) {
    if (packet->pkt_size == sizeof(Packet) && packet->pkt_end == sizeof(Packet)) return true;
    JOB_MESSAGE(context, JOB_FATAL, "%s size mismatch - sizeof(struct %s) = %d, pkt_size = %d, pkt_end = %d\n", name,
                name, static_cast<int>(sizeof(Packet)), packet->pkt_size, packet->pkt_end);
    PLUGIN_LOG(PL_ERROR, "%s size mismatch - sizeof(struct %s) = %d, pkt_size = %d, pkt_end = %d.", name, name,
               static_cast<int>(sizeof(Packet)), packet->pkt_size, packet->pkt_end);
    return false;
}

// Calls the current node until it has stayed the current one.
template<class Context, class Call>
bRC walk(Context* context, const WalkTexts& texts, const char* entry, Call call) {
    bRC result = bRC_Error;
    decltype(context->current_node) before;
    do {
        before = context->current_node;
        if (!before) return bRC_Error;
        result = call(before);
        if (result == bRC_Error) {
            if (!texts.stops_on_error) break;
            JOB_MESSAGE(context->context, texts.error_type, "%s Failed\n", entry);
            return bRC_Error;
        }
    } while (context->current_node != before);
    return result;
}

template<class Context>
bRC walk_endBackupFile(Context* context, const WalkTexts& texts) {
    DEBUG_MESSAGE(context->context, 100, "endBackupFile\n");
    bRC result = walk(context, texts, "endBackupFile", [&](auto* node) { return node->endBackupFile(context); });
    DEBUG_MESSAGE(context->context, 100, "endBackupFile done - retval = %d\n", result);
    return result;
}

template<class Context>
bRC walk_startBackupFile(Context* context, save_pkt* sp, const WalkTexts& texts) {
    DEBUG_MESSAGE(context->context, 100, "startBackupFile, type = %d\n", sp->type); // the command may hold a password
    if (texts.checks_packets && !fits(context->context, sp, "save_pkt")) return bRC_Error;
    bRC result = walk(context, texts, "startBackupFile", [&](auto* node) {
        bRC of_node = node->startBackupFile(context, sp);
        if (of_node == bRC_Seen) walk_endBackupFile(context, texts);
        return of_node;
    });
    DEBUG_MESSAGE(context->context, 100, "startBackupFile done - type = %d, fname = %s, retval = %d\n", sp->type,
                  sp->fname ? sp->fname : "", result);
    return result;
}

template<class Context>
bRC walk_pluginIO(Context* context, io_pkt* io, const WalkTexts& texts) {
    if (texts.checks_packets) fits(context->context, io, "io_pkt");
    auto* node = context->current_node;
    io->status = -1;
    io->io_errno = EINVAL;
    if (!node) return bRC_Error;
    switch (io->func) {
    case IO_OPEN: return node->pluginIoOpen(context, io);
    case IO_READ: return node->pluginIoRead(context, io);
    case IO_WRITE: return node->pluginIoWrite(context, io);
    case IO_CLOSE: return node->pluginIoClose(context, io);
    default: DEBUG_MESSAGE(context->context, 100, "...Unkown IO\n"); return bRC_Error;
    }
}

// `new_root` makes a root node of that name.
template<class Context, class NewRoot>
bRC walk_createFile(Context* context, restore_pkt* rp, const WalkTexts& texts, NewRoot new_root) {
    DEBUG_MESSAGE(context->context, 100, "createFile - type = %d, ofname = %s\n", rp->type, rp->ofname);
    if (!fits(context->context, rp, "restore_pkt") && texts.checks_packets) return bRC_Error;
    std::vector<std::string> parts = splitString(rp->ofname, '/', texts.name_parts);
    if (parts.empty()) return bRC_Error;
    context->path_bits.assign(parts.begin() + 1,
                              parts.begin() + static_cast<long>(std::min(parts.size(), texts.path_bits + 1)));
    if (context->path_bits.empty()) return bRC_Error;
    if (texts.new_root_each_time || !context->current_node) {
        delete context->root_node;
        context->current_node = context->root_node = nullptr;
        context->current_node = context->root_node = new_root(context->path_bits[0].c_str());
    }
    bRC result = walk(context, texts, "createFile", [&](auto* node) { return node->createFile(context, rp); });
    DEBUG_MESSAGE(context->context, 100, "createFile done - retval = %d\n", result);
    return result;
}

template<class Context>
bRC walk_endRestoreFile(Context* context, const WalkTexts& texts) {
    DEBUG_MESSAGE(context->context, 100, "endRestoreFile\n");
    bRC result = walk(context, texts, "endRestoreFile", [&](auto* node) { return node->endRestoreFile(context); });
    DEBUG_MESSAGE(context->context, 100, "endRestoreFile done - retval = %d\n", result);
    return result;
}
