// Reads, writes, lists and deletes the objects of an S3 store.
#include <fcntl.h>
#include <sys/stat.h>

#include <cstdio>

#include "objstore/local_file.h"
#include "objstore/s3/managers.h"

namespace {

// Moves objects between the store and local files or memory, and asks for their headers or deletes
// them. Each method builds a request, lets the client send it and turns the reply into the
// caller's status. Downloads, header queries and deletions are repeated on passing trouble, while
// a file is uploaded in one attempt. File transfers also print the length of each piece to
// standard output, for uploads through this body class.
class ShownFileBody : public FileBody {
public:
    using FileBody::FileBody;
    size_t read(char* to, size_t room) override {
        size_t length = FileBody::read(to, room);
        // Counts what is handed over for sending, which says nothing yet about what the store has
        // accepted.
        printf("send %d bytes\n", static_cast<int>(length));
        return length;
    }
};

} // namespace

bool S3ObjectMgr::putObjectFromFile(const std::string& bucket, const std::string& object, const std::string& path,
                                    HttpStatus& status) {
    struct stat now;
    // Only the success of `stat` matters, to tell a path that can't be examined from a file that
    // can't be opened. The length comes from the opened file below.
    if (stat(path.c_str(), &now) != 0) {
        status.setErrorMsg("stat local file failed!");
        return false;
    }
    LocalFile file(path, O_RDONLY, status);
    if (!file.is_open()) {
        status.setErrorMsg("open local file failed!");
        return false;
    }
    ShownFileBody body(file.fd(), 0, file.size());
    StoreRequest request{.method = "PUT", .bucket = bucket, .object = object, .body = &body};
    request.headers["Content-Type"] = "application/octet-stream"; // without it some stores take no empty object
    return set_status(client_.send(request), status);
}

bool S3ObjectMgr::getObjectToBuffer(const std::string& bucket, const std::string& object, const BlockInfo& range,
                                    std::string& buffer, int64_t* size, HttpStatus& status) {
    StoreRequest request{.bucket = bucket, .object = object};
    // `size` may be null, as it is for callers that only want the bytes.
    return set_status(client_.repeat([&] { return client_.read_range(request, range, buffer, size); }), status);
}

bool S3ObjectMgr::getObjectToFile(const std::string& bucket, const std::string& object, const std::string& path,
                                  HttpStatus& status) {
    // Opening has a status of its own: when it fails, the caller's stays as it was and the reason
    // goes to standard error. An existing file loses its content here, before the store has been
    // asked.
    HttpStatus opening;
    LocalFile file(path, O_WRONLY | O_CREAT | O_TRUNC, opening);
    if (!file.is_open()) {
        perror("open local file failed");
        return false;
    }
    StoreRequest request{.bucket = bucket, .object = object};
    request.receive = [&file](const StoreReply&, const char* data, size_t length) {
        printf("recv %d bytes\n", static_cast<int>(length));
        return file.write(data, length);
    };
    StoreReply reply = client_.repeat([&] {
        // An attempt that broke off may have written some bytes already. Without this, the next
        // one would put the object behind them.
        file.empty();
        return client_.send(request);
    });
    // A write error may show only on closing, so the result of `close` decides too.
    return set_status(reply, status) && file.close(status);
}

bool S3ObjectMgr::getMetaInfo(const std::string& bucket, const std::string& object, MetaInfoMap& headers,
                              HttpStatus& status) {
    StoreReply reply = client_.send_patiently({.method = "HEAD", .bucket = bucket, .object = object});
    if (!set_status(reply, status)) return false;
    std::string length = reply.header("Content-Length");
    // `emplace` keeps an entry that is already there, so a map used for a second object still
    // holds the length of the first.
    if (!length.empty() && length != "0") headers.emplace("Content-Length", length);
    return true;
}

bool S3ObjectMgr::deleteObject(const std::string& bucket, const std::string& object, HttpStatus& status) {
    return set_status(client_.send_patiently({.method = "DELETE", .bucket = bucket, .object = object}), status);
}
