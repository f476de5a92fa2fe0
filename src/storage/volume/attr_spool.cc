// Attribute spooling: what the catalog shall know of the saved files waits in a file until the data is on the volume.
// The director then reads the file itself, or gets its messages over the connection when it can't, as on another host.
//
// The file holds the messages as they would have gone over the connection: the length, 4 bytes big-endian, and the body.
// A disk that is full costs nothing: the director gets everything at once then, as without a spool.
#include <arpa/inet.h>
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string>

#include "lib/job/jobtext.h"
#include "lib/text/numbers.h"
#include "storage/daemon/catalog_requests.h"
#include "storage/storage.h"
#include "storage/volume/spool.h"

static constexpr size_t BUFFER_SIZE = 256 * 1024;
static constexpr size_t HEAD_SIZE = 4;

struct AttributeSpool {
    std::string name;
    int fd;
    uint64 size;        // of what is in the file
    std::string buffer; // follows it; whole messages
    uint64 counted = 0; // in attribute_spools
};

// --- The file -------------------------------------------------------------------------------------------------------

static bool fail(SD_JCR* jcr, const char* what, const char* name, int error) {
    berrno be;
    Jmsg(jcr, M_FATAL, 0, "%s %s failed: ERR=%s\n", what, name, be.bstrerror(error));
    jcr->setJobStatus(JS_FATAL_ERROR);
    return false;
}

static bool close_attr_spool_file(SD_JCR* jcr) {
    AttributeSpool* spool = jcr->attribute_spool;
    if (!spool) return true;
    attribute_spools.add(-static_cast<int64>(spool->counted));
    close(spool->fd);
    unlink(spool->name.c_str());
    delete spool;
    jcr->attribute_spool = nullptr;
    attribute_spools.end_job();
    return true;
}

bool begin_attribute_spool(SD_JCR* jcr) {
    if (jcr->no_attributes || !jcr->spool_attributes) return true;
    // The director knows its job's file by this name.
    const std::string name = std::string(me->working_directory) + "/" + my_name + ".attr." + jcr->Job + "." +
                             std::to_string(jcr->dir_bsock->m_fd) + ".spool";
    if (!is_safe_file_name(jcr->Job)) return fail(jcr, "fopen attr spool file", name.c_str(), EINVAL);
    unlink(name.c_str());
    const int fd = open(name.c_str(), O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, 0640);
    if (fd < 0) return fail(jcr, "fopen attr spool file", name.c_str(), errno);
    jcr->attribute_spool = new AttributeSpool{name, fd, 0, ""};
    jcr->attribute_spool->buffer.reserve(BUFFER_SIZE);
    attribute_spools.begin_job();
    return true;
}

bool are_attributes_spooled(SD_JCR* jcr) {
    return jcr->attribute_spool != nullptr;
}

bool discard_attribute_spool(SD_JCR* jcr) {
    return close_attr_spool_file(jcr);
}

static void begin_handing_over(AttributeSpool* spool) {
    spool->counted = spool->size;
    attribute_spools.add(static_cast<int64>(spool->counted));
}

// Moves the buffer into the file. False: the disk doesn't take it, and it stays where it is.
static bool flush(AttributeSpool* spool) {
    const auto length = static_cast<ssize_t>(spool->buffer.size());
    const ssize_t count =
        pwrite(spool->fd, spool->buffer.data(), spool->buffer.size(), static_cast<off_t>(spool->size));
    if (count != length) {
        if (count >= 0) errno = ENOSPC;
        return false;
    }
    spool->size += spool->buffer.size();
    spool->buffer.clear();
    return true;
}

// --- To the director ------------------------------------------------------------------------------------------------

// Sends the whole messages at the start of the text, and removes them from it.
static bool send_messages(BSOCK* dir, std::string& text) {
    size_t end = 0;
    uint32_t count = 0;
    while (text.size() - end >= HEAD_SIZE) {
        uint32_t length;
        memcpy(&length, text.data() + end, HEAD_SIZE);
        length = ntohl(length);
        if (text.size() - end - HEAD_SIZE < length) break;
        end += HEAD_SIZE + length;
        count++;
    }
    const bool ok = count == 0 || dir->send_framed(text.data(), static_cast<int32_t>(end), count);
    text.erase(0, end);
    return ok;
}

// False: the job has been told.
static bool send_over_connection(SD_JCR* jcr) {
    AttributeSpool* spool = jcr->attribute_spool;
    std::string text;
    for (uint64 position = 0; position < spool->size;) {
        const size_t old = text.size();
        text.resize(old + BUFFER_SIZE);
        const ssize_t count = pread(spool->fd, text.data() + old, BUFFER_SIZE, static_cast<off_t>(position));
        if (count <= 0) return fail(jcr, "Reading attr spool file", spool->name.c_str(), count < 0 ? errno : EIO);
        const auto length = std::min(static_cast<uint64>(count), spool->size - position);
        text.resize(old + length);
        position += length;
        if (!send_messages(jcr->dir_bsock, text) || jcr->is_job_canceled()) return false;
        attribute_spools.add(-static_cast<int64>(length));
        spool->counted -= length;
    }
    return send_messages(jcr->dir_bsock, spool->buffer);
}

bool spool_attributes(SD_JCR* jcr, const char* message, int32_t length) {
    AttributeSpool* spool = jcr->attribute_spool;
    const uint32_t head = htonl(static_cast<uint32_t>(length));
    spool->buffer.append(reinterpret_cast<const char*>(&head), HEAD_SIZE);
    spool->buffer.append(message, static_cast<size_t>(length));
    if (spool->buffer.size() < BUFFER_SIZE || flush(spool)) return true;
    berrno be;
    Jmsg(jcr, M_WARNING, 0, "Error writing attr spool file %s: ERR=%s. The Director gets the attributes now.\n",
         spool->name.c_str(), be.bstrerror());
    begin_handing_over(spool);
    const bool ok = send_over_connection(jcr);
    close_attr_spool_file(jcr);
    return ok;
}

bool commit_attribute_spool(SD_JCR* jcr) {
    AttributeSpool* spool = jcr->attribute_spool;
    if (!spool) return true;
    const uint64 size = spool->size + spool->buffer.size();
    const bool is_written = flush(spool);
    begin_handing_over(spool);
    jcr->sendJobStatus(JS_ATTR_DESPOOLING);
    Jmsg(jcr, M_INFO, 0, "Sending spooled attrs to the Director. Despooling %s bytes ...\n", commas(size).text);
    AttributeFile answer = is_written ? dir_read_attribute_file(jcr, spool->name) : AttributeFile::refused;
    bool ok = answer == AttributeFile::taken;
    if (answer == AttributeFile::refused) ok = send_over_connection(jcr);
    if (!ok) jcr->setJobStatus(JS_FATAL_ERROR);
    close_attr_spool_file(jcr);
    return ok;
}
