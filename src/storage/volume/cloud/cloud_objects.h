// Where the device is a bucket there are no blocks, labels and volumes: each file becomes one object, which holds its
// records whole, one after another. The movers leave their work to these two.
//
// A record in an object: session id, session time, file index, stream, length of the data, each a big-endian word of 4
// bytes; the data follows at once. DCR::write_cloud_record and read_cloud_record know nothing else.
//
// Failures end the job, which is told why; the application log has the steps that led there.
#pragma once

#include <string>
#include <vector>

#include "lib/job/attr.h"
#include "storage/storage.h"

inline constexpr uint32_t CLOUD_RECORD_HEADER = 20;

inline bool is_bucket(const DEVICE* dev) {
    return dev->is_alidev() || dev->is_s3dev();
}

// Stores one backup session (cloud_append.cc).
class CloudWriter {
public:
    CloudWriter(SD_JCR* jcr, DCR* dcr);
    ~CloudWriter();
    CloudWriter(const CloudWriter&) = delete;
    CloudWriter& operator=(const CloudWriter&) = delete;

    // A file's attributes begin its object; everything else goes into the one that is open. The data must be followed
    // by a zero byte.
    bool store(DEV_RECORD* record);
    bool finish();  // closes the last object; false: not all objects are complete
    void abandon(); // drops the last object, in whose place nothing remains

private:
    bool begin_object(DEV_RECORD* record);
    bool close_object(); // which may still be on its way then
    bool store_plugin_name(DEV_RECORD* record);
    bool write(DEV_RECORD* record);
    bool fail();

    SD_JCR* jcr_;
    DCR* dcr_;
    ATTR* attr_; // of the file whose object is open; ofname is the object's name
    bool is_open_ = false;
    DEV_RECORD held_{}; // names the plug-in of the file whose attributes come next
    std::string held_data_;
    bool is_held_ = false;
};

// What a restore reads of one backup. Each list comes in a message "cloudflist VolSessionId=5 VolSessionTime=1700000000
// jobid=7 " and one for each name; a name that ends in '/' stands for all below that folder, in "//" for the folder alone.
struct ChosenObjects {
    uint32_t JobId = 0, VolSessionId = 0, VolSessionTime = 0;
    std::vector<std::string> names;
    bool take_head(const char* message); // false: it is no such message
};

int saved_file_type(const DEV_RECORD* record); // FT_REG and the like, from a record of attributes

// Reads the objects of jcr->cloudflist, which holds all these messages, in order and hands their records to `send`. False:
// something stopped the job. With jcr->read_incomplete all went on, but an object is missing or damaged (cloud_read.cc).
bool read_cloud_objects(DCR* dcr, bool send(DCR* dcr, DEV_RECORD* record));
