// Lists folders of this host for the management console.
#include "filed/browse_files.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstring>
#include <ctime>
#include <memory>
#include <sstream>
#include <string>

#include <json/json.h>

#include "applog/clog.h"
#include "lib/net/socket.h"
#include "lib/text/numbers.h"

namespace {

// Writes values on one line each and sends them.
class JsonSender {
public:
    explicit JsonSender(BSOCK* socket) : socket_(socket) {
        Json::StreamWriterBuilder settings;
        settings["indentation"] = "";
        settings["emitUTF8"] = true; // and with it whatever else a name holds
        // The builder hands over a writer that the caller has to delete; `writer_` does so.
        writer_.reset(settings.newStreamWriter());
    }

    bool send(const Json::Value& value) {
        // The stream is used again for each value; without this a line would repeat the ones
        // before it.
        text_.str("");
        writer_->write(value, &text_);
        // Ends the value. Line breaks within names are escaped in JSON, so they can't be mistaken
        // for it.
        text_ << '\n';
        const std::string line = text_.str();
        LOGMSG(AL_DEBUG, "file list json:%s", line.c_str());
        return socket_->send_data(line.data(), static_cast<int32_t>(line.size()));
    }

private:
    BSOCK* socket_;
    std::unique_ptr<Json::StreamWriter> writer_;
    std::ostringstream text_;
};

} // namespace

static char type_letter(mode_t mode) {
    // FIFOs and sockets get '-' like regular files.
    return S_ISCHR(mode) ? 'c' : S_ISDIR(mode) ? 'd' : S_ISBLK(mode) ? 'b' : S_ISLNK(mode) ? 'l' : '-';
}

static std::string attributes(mode_t mode) {
    std::string text = "-rwxrwxrwx";
    text[0] = type_letter(mode);
    // Starts from all permissions and blanks those that are missing. Bit 0, execute for others, is
    // the last character, and bit 8, read for the owner, is at 1: a regular file with 0640 gives
    // "-rw-r-----".
    for (size_t bit = 0; bit < 9; bit++) {
        if (!(mode & (1U << bit))) text[9 - bit] = '-';
    }
    return text;
}

static Json::Value describe(const char* name, const struct stat& status) {
    char size[50], time[50] = "";
    // The text ends with a line break, which stays in the value.
    ctime_r(&status.st_mtime, time);
    Json::Value entry;
    entry["type"] = S_ISDIR(status.st_mode) ? 1 : 0;
    entry["file_name"] = name;
    entry["file_size"] = edit_uint64_with_suffix_ex(static_cast<uint64>(status.st_size), size);
    entry["file_attr"] = attributes(status.st_mode);
    entry["file_mtime"] = static_cast<const char*>(time);
    return entry;
}

bool get_file_list(BSOCK* socket, const char* path) {
    LOGMSG(AL_DEBUG, "get_filelist:msg=[%s]", path);
    JsonSender sender(socket);
    if (!*path) {
        Json::Value root;
        root["ostype"] = 1;
        root["fileinfo"] = "/";
        return sender.send(root);
    }
    // Closes the folder on every return from here on.
    std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(path), closedir);
    if (!folder) {
        LOGMSG(AL_ERROR, "opendir Err");
        return false;
    }
    // Begun only once the folder is open, so that the return above leaves no gathering behind.
    socket->start_gathering();
    bool ok = true;
    while (ok) {
        // readdir returns null both at the end and on an error, and only errno tells them apart.
        // It is cleared each time because a failed fstatat leaves its own error there.
        errno = 0;
        const dirent* entry = readdir(folder.get());
        if (!entry) break;
        const char* name = entry->d_name;
        if (strcmp(name, ".") == 0 || strcmp(name, "..") == 0) continue;
        struct stat status;
        // Follows links first, so a link to a folder is listed as a folder. A link whose target is
        // missing is then described itself. An entry that fails both ways, such as one deleted
        // meanwhile, is left out and the listing goes on.
        if (fstatat(dirfd(folder.get()), name, &status, 0) != 0 &&
            fstatat(dirfd(folder.get()), name, &status, AT_SYMLINK_NOFOLLOW) != 0) {
            LOGMSG(AL_ERROR, "readdir Err %s,errno=%d", name, errno);
            continue;
        }
        ok = sender.send(describe(name, status));
    }
    // After a failed send errno isn't readdir's, hence the test of `ok`.
    if (ok && errno != 0) {
        LOGMSG(AL_ERROR, "readdir Err %s,errno=%d", path, errno);
        ok = false;
    }
    LOGMSG(AL_TRACE, "End GetDirectory!");
    // stop_gathering stands first so that it is called even when `ok` is false.
    return socket->stop_gathering() && ok;
}
