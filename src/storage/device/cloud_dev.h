// A device whose volume is a bucket. Each backed-up file is an object, named by its job and its path, with the file's
// records as content (storage/volume/cloud/cloud_objects.h). There are no blocks, labels or positions, and jobs neither acquire
// nor mount the device: they open objects on it, any number of jobs at a time.
//
// The name of an object: JOBID/PATH without a second slash between them, "7/etc/hosts" and "7/C:/a.txt". Of a Windows
// path the backslashes become slashes. Stores take only UTF-8, their documents can't hold control characters, and no name
// has more than 1,023 bytes. So
// - a control character, or a byte that belongs to no character, becomes the character U+F700 plus its value, and so does
//   each byte of a character from that range;
// - of a longer name the first 950 bytes or a few less remain, then "~" and the SHA-256 of the whole in hexadecimal.
// So two paths share an object only when they differ by their first slash alone.
#pragma once

#include <deque>
#include <future>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "objstore/object_reader.h"
#include "objstore/object_writer.h"
#include "storage/device/device.h"

// Empty for an empty path. Of two slashes at the end, which stand for a folder without what is below it, one counts.
std::string makeObjectName(uint32_t JobId, const char* path);
bool is_whole_folder(std::string_view path); // with all below it

class cloud_dev : public DEVICE {
public:
    // --- There is nothing to open or to position.
    int d_ioctl(int, unsigned long, void*) override { return -1; }
    int d_open(const char*, int) override { return -1; }
    int d_close(int) override { return -1; }
    ssize_t d_read(int, void*, size_t) override { return -1; }
    ssize_t d_write(int, const void*, size_t) override { return -1; }
    boffset_t lseek(DCR*, boffset_t, int) override { return -1; }

    int init_device(const char* node, const char* key_id, const char* key_info, const char* bucket) override;

    // An object stays open for the job that opened it, until it closes or abandons it. OPEN_WRITE_ONLY begins a new one;
    // all other modes read, and then a name that ends in a single '/' stands for all objects below that folder. That an
    // object isn't there shows when it is read.
    // Before a job's first object the store is asked whether it has any under the job's number, which begins their names:
    // they belong to another catalog that uses the bucket, or to one that was lost, and stay. Two such jobs may begin at
    // the same time, so each leaves a mark, an empty object that no reader takes notice of, before it looks again.
    // After a failure (-1) the job's errmsg says why.
    int cloud_open(uint32_t JobId, const char* path, int mode) override;
    // The object will be opened for reading soon: its start is fetched meanwhile. Without effect on a folder. cloud_abandon
    // drops what isn't wanted any more.
    void cloud_prepare(uint32_t JobId, const char* path) override;
    int cloud_read(uint32_t JobId, const char* path, char* buffer, uint32_t length) override; // 0 at the end
    int cloud_write(uint32_t JobId, const char* path, const char* buffer, uint32_t length) override;
    bool cloud_ends(uint32_t JobId, const char* path) override;
    // After a failed read, or records that are damaged: the next read begins the next object of the folder, or finds the
    // end. -1: the trouble is with the store, so that it may meet the others as well.
    int cloud_skip(uint32_t JobId, const char* path) override;
    std::string cloud_object(uint32_t JobId, const char* path);   // in a folder, the one that was read last
    int cloud_close(uint32_t JobId, const char* path) override;   // -1: an object that was written isn't there
    int cloud_abandon(uint32_t JobId, const char* path) override; // nothing of a written object remains
    // Small objects are completed while the job goes on, several at a time. Only this call tells that all are there; -1: one
    // isn't, or the job's mark has gone, and others may have gone with it. Each job that has written calls it at its end.
    int cloud_finish(bool has_failed) override;

    // More bytes than this make the first part of an object; stores take no smaller ones.
    size_t first_part_size = 5 << 20;

protected:
    explicit cloud_dev(const char* device_class) : device_class_(device_class) {}
    ~cloud_dev() override;
    virtual std::unique_ptr<StoreLink> new_link(const OssUserInfo& user, const ObjectPlace& place,
                                                std::shared_ptr<AskingJob> job) = 0;

private:
    struct OpenObject {
        ObjectPlace place;
        std::unique_ptr<StoreLink> link;
        std::unique_ptr<ObjectWriter> writer; // one of the two
        std::unique_ptr<ObjectReader> reader;
        std::future<bool> opening; // of the reader, when it was prepared
        ~OpenObject();
    };
    // What a job has closed and what isn't complete yet.
    struct Closing {
        std::string mark; // empty: it has none
        static constexpr size_t MOST = 8;
        std::deque<std::future<std::optional<std::string>>> errors; // none, if all is well
        std::deque<size_t> sizes;
        std::deque<std::string> names;
        size_t bytes = 0;
    };
    ObjectPlace place_of(uint32_t JobId, const std::string& name) const;
    std::unique_ptr<StoreLink> link_for(const ObjectPlace& place); // which ends with the calling job
    bool owns_number(uint32_t JobId);
    bool take_number(uint32_t JobId, const std::string& number);
    bool has_mark(const std::string& mark);
    std::unique_ptr<OpenObject> new_object(uint32_t JobId, const std::string& name, bool writes);
    Closing& closing_of_job();
    int complete_beside(std::unique_ptr<OpenObject> object);
    static std::optional<std::string> wait_for_oldest(Closing& closing);
    using Key = std::pair<const JCR*, std::string>; // several jobs may read the same object
    OpenObject* getOssObject(const std::string& name, const char* operation);
    std::unique_ptr<OpenObject> take_object(const std::string& name);

    const char* const device_class_;
    std::string endpoint_, key_id_, key_secret_, bucket_;
    // Guards only the maps: what is in them belongs to the jobs.
    pthread_mutex_t objects_mutex_ = PTHREAD_MUTEX_INITIALIZER;
    std::map<Key, std::unique_ptr<OpenObject>> objects_;
    std::map<const JCR*, Closing> closing_;
    std::map<uint32_t, std::pair<uint32_t, uint32_t>> owners_; // by JobId the session that writes such objects
};
