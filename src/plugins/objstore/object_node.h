// One object of a bucket as an item of a job. Its data in a backup:
//
//     4 bytes     the length of the next part, big-endian
//     headers     {"Content-Length":"...","Content-Type":"...",...} and a line end: all that the store says of the object
//     content     the object's bytes
//
// The store's requests run on helper threads, some MiB ahead of the job or behind it.
#pragma once

#include <memory>
#include <string>

#include "objstore/object_reader.h"
#include "objstore/object_writer.h"
#include "plugins/objstore/job.h"

class ObjectNodeInfo {
public:
    static constexpr int32_t RECORD_SIZE = 65536; // most bytes that one read gives
    static constexpr int64_t PART_SIZE = 1 << 20; // more than this make a part of a restored object,
    static constexpr int64_t MOST_PARTS = 8000;   // and still more where there would be more parts than these

    explicit ObjectNodeInfo(oss_fd_context_t* job); // for the object that the job's command names
    ~ObjectNodeInfo();                              // ends requests that still run, and an upload that isn't complete

    // The steps of an item, in the order of the daemon's calls. What fails is told to the job, once.
    bRC startBackupFile(save_pkt* sp);
    bRC endBackupFile();
    // Refuses another place than the object's own, and skips one that the job's replace rule keeps.
    bRC createFile(restore_pkt* rp);
    // The backup took the object back behind its data, which may belong to two different ones.
    void drop_restore() { is_created_ = false; }
    // Only now the object is in the store, and only if all of it has come. A cancelled job leaves the old one.
    bRC endRestoreFile();

    bRC pluginIoOpen(io_pkt* io);
    bRC pluginIoRead(io_pkt* io);
    bRC pluginIoWrite(io_pkt* io);
    bRC pluginIoClose(io_pkt* io);

private:
    // Asks the store also for what only this plug-in wants to know.
    class ObjectLink : public HelperLink<OssHelper> {
    public:
        using HelperLink::HelperLink;
        bool read_headers(MetaInfoMap& headers, HttpStatus& status);
        bool make_bucket(HttpStatus& status); // unless it is there
        bool begin_upload(HttpStatus& status) override;
        MetaInfoMap headers; // of the object to be uploaded
    };

    const char* over() const; // why there is nothing more to do; null: go on
    bRC fail(const char* operation, const std::string& why);
    bRC fail_io(io_pkt* io, int error, const char* operation, const std::string& why);
    bool is_unchanged();
    bool is_kept(const restore_pkt* rp, const MetaInfoMap& existing); // by the replace rule
    bool begin_restore();

    oss_fd_context_t* const job_;
    const std::string name_; // of the item
    const ObjectPlace place_;
    ObjectLink link_;
    bool has_failed_ = false;
    bool is_created_ = false; // a restore has begun

    std::string head_;    // the first two parts of the data
    int64_t size_ = -1;   // of the content; -1: nobody has said
    int64_t moved_ = 0;   // bytes of the content so far
    size_t position_ = 0; // backup: in the head
    MetaInfoMap headers_; // backup
    std::unique_ptr<ObjectReader> reader_;
    std::unique_ptr<ObjectWriter> writer_;
};

// The headers as the data's second part has them, and back. False: the text is no such thing.
std::string turnJson(const MetaInfoMap& headers);
bool turnMap(const std::string& text, MetaInfoMap& headers);
