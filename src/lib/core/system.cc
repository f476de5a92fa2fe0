// The small system helpers. Nothing here keeps state.
#include "lib/core/system.h"

#include <cctype>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <memory>
#include <strings.h>

#include <dirent.h>
#include <fcntl.h>
#include <poll.h>
#include <regex.h>
#include <unistd.h>

#include "lib/messages/report.h"

// --- Texts ----------------------------------------------------------------------------------------------------------

char* bstrncpy(char* target, const char* source, int size) {
    if (size > 0) {
        // The length is measured before anything moves, because source may lie inside target;
        // memmove copes with that overlap. With size 5, "abcdefg" gives length 4, so four letters
        // are copied and one byte is cleared.
        const size_t length = strnlen(source, static_cast<size_t>(size) - 1);
        memmove(target, source, length);
        memset(target + length, 0, static_cast<size_t>(size) - length);
    }
    return target;
}

char* bstrncpy(char* target, const POOL_MEM& source, int size) {
    return bstrncpy(target, source.c_str(), size);
}

char* bstrncat(char* target, const char* source, int size) {
    if (size > 0) {
        // The search for the end stops at size bytes: a target without a terminator there gives
        // length = size, nothing is appended, and its last byte becomes zero. With size 8, "abc"
        // and "defghij", length 3 leaves room for 4 letters, and the result is "abcdefg".
        int length = static_cast<int>(strnlen(target, static_cast<size_t>(size)));
        if (length < size - 1) strncat(target, source, static_cast<size_t>(size - length - 1));
        target[size - 1] = 0;
    }
    return target;
}

char* bstrncat(char* target, const POOL_MEM& source, int size) {
    return bstrncat(target, source.c_str(), size);
}

bool bstrcmp(const char* a, const char* b) {
    return a == b || (a && b && strcmp(a, b) == 0);
}

bool bstrcasecmp(const char* a, const char* b) {
    return a == b || (a && b && strcasecmp(a, b) == 0);
}

// Steps from lead byte to lead byte without checking the bytes between. "a€" is 61 E2 82 AC: one
// step of 1 byte and one of 3, so 2 characters. A continuation byte found where a lead byte should
// be counts as one character.
int32_t cstrlen(const char* text) {
    if (!text) return 0;
    int32_t characters = 0;
    for (auto p = reinterpret_cast<const unsigned char*>(text); *p;) {
        if (*p >= 0xFE) { // never part of UTF-8
            p++;
            continue;
        }
        int bytes = *p < 0xC0 ? 1 : *p < 0xE0 ? 2 : *p < 0xF0 ? 3 : *p < 0xF8 ? 4 : *p < 0xFC ? 5 : 6;
        characters++;
        while (bytes-- > 0 && *p) {
            p++;
        }
    }
    return characters;
}

// With split_at_blanks, a b becomes "a","b", and two blanks in a row give an empty word between.
// One blank grows to 3 bytes and an escaped character to 2, which sets the room that callers must
// provide.
static char* quote(char* output, const char* text, bool split_at_blanks) {
    if (!text) return strcpy(output, "null");
    char* out = output;
    *out++ = '"';
    for (; *text; text++) {
        if (split_at_blanks && *text == ' ') {
            out = stpcpy(out, "\",\"");
            continue;
        }
        if (*text == '"' || *text == '\\') *out++ = '\\';
        *out++ = *text;
    }
    *out++ = '"';
    *out = 0;
    return output;
}

char* quote_string(char* output, const char* text) {
    return quote(output, text, false);
}

char* quote_where(char* output, const char* text) {
    return quote(output, text, true);
}

std::string quoted(const std::string& text) {
    std::string output(2 * text.size() + 3, '\0');
    quote_string(output.data(), text.c_str());
    output.resize(strlen(output.c_str()));
    return output;
}

char* escape_filename(const char* name) {
    if (!name || !strpbrk(name, "\"\\")) return nullptr;
    char* escaped = static_cast<char*>(bmalloc(2 * strlen(name) + 1));
    char* out = escaped;
    for (; *name; name++) {
        if (*name == '"' || *name == '\\') *out++ = '\\';
        *out++ = *name;
    }
    *out = 0;
    return escaped;
}

// --- Errors and time ------------------------------------------------------------------------------------------------

int b_strerror(int error, char* buffer, size_t size) {
    if (!strerrordesc_np(error)) {
        bstrncpy(buffer, "Bad errno", static_cast<int>(size));
        return -1;
    }
    char room[200];
    // This strerror_r returns the address of the text, which need not be room, so the returned
    // pointer is what gets copied.
    bstrncpy(buffer, strerror_r(error, room, sizeof(room)), static_cast<int>(size));
    return 0;
}

int bmicrosleep(int32_t seconds, int32_t microseconds) {
    // nanosleep refuses a nanosecond part of a full second or more, so whole seconds are carried
    // over: 2 s and 1,500,000 microseconds become 3 s and 500,000,000 ns.
    timespec time{seconds + microseconds / 1'000'000, microseconds % 1'000'000 * 1000L};
    return nanosleep(&time, nullptr);
}

// --- Lines of a file ------------------------------------------------------------------------------------------------

// The next character or EOF. An interrupted read goes on, and leaves no error behind.
static int next_character(FILE* file) {
    for (;;) {
        // Cleared so that an EINTR or EAGAIN seen below comes from this read: an old one would
        // make a lasting error look like an interruption.
        errno = 0;
        int ch = getc_unlocked(file);
        if (ch != EOF || !ferror_unlocked(file) || (errno != EINTR && errno != EAGAIN)) return ch;
        if (errno == EAGAIN) {
            pollfd readable{fileno_unlocked(file), POLLIN, 0};
            poll(&readable, 1, -1);
        }
        clearerr_unlocked(file);
    }
}

// After a CR: takes the LF of a CR LF too.
static void skip_line_feed(FILE* file) {
    int ch = next_character(file);
    if (ch != '\n' && ch != EOF) ungetc(ch, file);
}

char* bfgets(char* buffer, int size, FILE* file) {
    int length = 0;
    buffer[0] = 0;
    // size must be at least 1. With size 4, "abcdef" and a newline come as "abc", "def" and the
    // newline alone.
    while (length < size - 1) {
        int ch = next_character(file);
        if (ch == EOF) return length > 0 ? buffer : nullptr;
        buffer[length++] = ch == '\r' ? '\n' : static_cast<char>(ch);
        buffer[length] = 0;
        if (ch == '\r') skip_line_feed(file);
        if (ch == '\r' || ch == '\n') break;
    }
    return buffer;
}

char* bfgets(POOLMEM*& buffer, FILE* file) {
    constexpr int reserve = 10;
    constexpr int step = 10'000;
    constexpr int longest = 1'000'000;
    // The reserve leaves space for the terminator behind the last character. A buffer of 256 bytes
    // starts with room 246; one growth makes it 10,256 bytes with room 10,246.
    int room = sizeof_pool_memory(buffer) - reserve;
    int length = 0;
    buffer[0] = 0;
    for (;;) {
        int ch = next_character(file);
        if (ch == EOF) return length > 0 ? buffer : nullptr;
        if (length >= room) {
            if (room > longest) {
                ungetc(ch, file);
                return buffer;
            }
            buffer = realloc_pool_memory(buffer, room + reserve + step);
            room += step;
        }
        buffer[length++] = ch == '\r' ? '\n' : static_cast<char>(ch);
        buffer[length] = 0;
        if (ch == '\r') skip_line_feed(file);
        if (ch == '\r' || ch == '\n') return buffer;
    }
}

// --- Files ----------------------------------------------------------------------------------------------------------

bool replace_file(const std::string& path, std::string_view text) {
    std::unique_ptr<char, decltype(&free)> target(realpath(path.c_str(), nullptr), free); // a link stays one
    const std::string place = target ? target.get() : path;
    // realpath fails for a file that doesn't exist yet, and the given path is used then. The
    // temporary file goes into the same folder because rename can't cross file systems.
    std::string fresh = place + ".XXXXXX";
    int fd = mkostemp(fresh.data(), O_CLOEXEC);
    if (fd < 0) return false;
    bool good = true;
    while (good && !text.empty()) {
        ssize_t written = write(fd, text.data(), text.size());
        good = written > 0;
        text.remove_prefix(good ? static_cast<size_t>(written) : 0);
    }
    // fsync and close stand before good so that they run after a failed write too. The data must
    // be on disk before the rename, or a crash could leave the new name on incomplete content.
    good = fsync(fd) == 0 && good;
    good = close(fd) == 0 && good;
    if (good && rename(fresh.c_str(), place.c_str()) == 0) return true;
    unlink(fresh.c_str());
    return false;
}

bool is_file_exist(const char* path) {
    return path && access(path, F_OK) == 0;
}

bool is_dir_exist(const char* path) {
    DIR* folder = path ? opendir(path) : nullptr;
    if (folder) closedir(folder);
    return folder != nullptr;
}

int make_unique_filename(POOLMEM*& name, int id, const char* kind) {
    return Mmsg(name, "%s/%s.%s.%d.tmp", working_directory, my_name, kind, id);
}

// open returns the lowest free number, so the loop fills the gaps. With 0 and 2 closed it gets 0,
// 2 and then 3; the last is one too many and is closed.
void open_standard_descriptors() {
    int fd;
    do {
        fd = open("/dev/null", O_RDWR);
    } while (fd >= 0 && fd <= STDERR_FILENO);
    if (fd >= 0) close(fd);
}

// True for a path below the folder that can't climb out of it again.
static bool lies_in(const char* path, const char* folder) {
    size_t length = folder ? strlen(folder) : 0;
    // Trailing slashes are dropped so that the next character of the path has to be the separator:
    // /data/ accepts /data/x but not /data2/x.
    while (length > 0 && folder[length - 1] == '/') {
        length--;
    }
    if (!folder || !*folder || strncmp(path, folder, length) != 0 || path[length] != '/') return false;
    for (const char* part = path + length; part; part = strchr(part, '/')) {
        part++;
        if (strncmp(part, "..", 2) == 0 && (part[2] == '/' || part[2] == 0)) return false;
    }
    return true;
}

int safer_unlink(const char* path, const char* expression) {
    if (!lies_in(path, working_directory)) {
        PMSG(0, "Safe_unlink excluded: %s\n", path);
        return EROFS;
    }
    regex_t compiled;
    int error = regcomp(&compiled, expression, REG_EXTENDED | REG_NOSUB);
    if (error != 0) {
        char text[501];
        regerror(error, &compiled, text, sizeof(text));
        PMSG(0, "safe_unlink could not compile regex pattern \"%s\" ERR=%s\n", expression, text);
        return ENOENT;
    }
    bool matches = regexec(&compiled, path, 0, nullptr, 0) == 0;
    regfree(&compiled);
    if (!matches) {
        PMSG(0, "safe_unlink regex failed: regex=%s file=%s\n", expression, path);
        return EROFS;
    }
    DMSG(100, "safe_unlink unlinking: %s\n", path);
    // Nothing runs between unlink and the return, so errno is still its own when the result is -1.
    return unlink(path);
}
