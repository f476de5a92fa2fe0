// The application log: reads log.ini, builds one line under the lock and hands it to the daily file and the system log.
#include "applog/clog.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "applog/inifile.h"

namespace {

// A log call has two steps on one thread: GenericLogImpl stores the place of the call and returns
// CLog::Output, which is then called with the level and the text. OutputImpl refreshes the
// settings, drops unwanted levels, and under lock_ builds the line in a shared buffer and writes
// it to its targets. A second lock, settings_lock_, covers reading log.ini. The place and the
// error collector belong to a thread, the rest to the one CLog of the process. After a fork the
// child drops the inherited file and watch before it logs.
constexpr unsigned to_file = 2, to_syslog = 4;                                        // output targets
constexpr unsigned with_time = 1, with_thread = 2, with_place = 4, with_function = 8; // header parts

constexpr char HEADER_TIMESTAMP[] = "[%02u:%02u:%02u.%03u]|";
constexpr char HEADER_THREADID[] = "[%04x]|";
constexpr char HEADER_FILELINE[] = "[%s:%d]|";
constexpr char HEADER_LOGLEVEL[] = "[%s]|";
constexpr char HEADER_FUNCTION[] = "[%s]|";
// Year, month and day have fixed widths, so names sort by date as plain text. ClearOldLogFile
// depends on that.
constexpr char LOGFILE_NAME[] = "%04u%02u%02u.log";
constexpr char DEFAULT_NAME[] = "logapp";
// Directories end in a slash here, because file names are appended to them directly.
constexpr char SHARED_DIRECTORY[] = "/tmp/";

// Read in both directions: LoadLogCfg looks up each name in log.ini and falls back to the last
// column, and LogLevelString turns a level into its name for the line.
constexpr struct {
    const char* name;
    unsigned level;
    bool on_when_absent;
} level_keys[] = {
    {"Startup", AL_STARTUP, true}, {"Shutdown", AL_SHUTDOWN, true}, {"Info", AL_INFO, true},
    {"Warning", AL_WARNING, true}, {"Trace", AL_TRACE, false},      {"Error", AL_ERROR, true},
    {"Debug", AL_DEBUG, false},
};

// Per thread, so that lines written at the same time each carry their own place.
struct CallSite {
    const char* file = "";
    unsigned line = 0;
    const char* function = "";
};
thread_local CallSite call_site;

// The newest LoggedErrors of this thread, or null when nobody collects.
thread_local LoggedErrors* collector = nullptr;

std::atomic<LogHome> log_home{LogHome::beside_program};

class Guard {
public:
    explicit Guard(CLock& lock) : lock_(lock) { lock_.Lock(); }
    ~Guard() { lock_.Unlock(); }
    Guard(const Guard&) = delete;
    Guard& operator=(const Guard&) = delete;

private:
    CLock& lock_;
};

// Logging must leave the caller's errno as it was. restore can also be called in between, before a
// step that formats the caller's text.
class KeepErrno {
public:
    KeepErrno() : number_(errno) {}
    ~KeepErrno() { restore(); }
    void restore() const { errno = number_; }

private:
    int number_;
};

// How many forks lead to this process. A child goes on with its parent's values, of which thread ids and descriptors
// are no longer true: a daemon closes all descriptors when it leaves its parent, and their numbers come back as sockets
// and volumes.
std::atomic<unsigned> forks{0};
// The third handler runs in the child. The variable exists only so that the registration happens
// during static initialization.
[[maybe_unused]] const int counts_forks = pthread_atfork(nullptr, nullptr, [] { forks++; });

// Caches the id, to spare a system call for each line. After a fork the child's thread inherits
// its parent's cached id; the fork count has then gone from, say, 0 to 1, and the id is fetched
// again.
unsigned thread_id() {
    thread_local unsigned process = 0;
    thread_local unsigned id = 0;
    if (id == 0 || process != forks) {
        process = forks;
        id = static_cast<unsigned>(gettid());
    }
    return id;
}

// tm counts years from 1900 and months from 0: 131, 2 and 7 give 20310307.log.
std::string day_name(const tm& time) {
    char name[64];
    snprintf(name, sizeof(name), LOGFILE_NAME, static_cast<unsigned>(time.tm_year + 1900),
             static_cast<unsigned>(time.tm_mon + 1), static_cast<unsigned>(time.tm_mday));
    return name;
}

// Expects a path that ends in a slash and cuts it off. With the slash, lstat would follow a
// symbolic link and report on its target.
bool owned_directory(const std::string& path) {
    struct stat status;
    std::string name = path.substr(0, path.size() - 1);
    return lstat(name.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid();
}

} // namespace

// The place is kept until the returned function is called, so both calls have to be made on the
// same thread. Only the pointers are stored; the strings must outlive the line.
extern "C" LogOutput GenericLogImpl(const char* file, unsigned line, const char* function) {
    CLog::SetCurFileLine(file, line, function);
    return &CLog::Output;
}

extern "C" const char* SetAppName(const char* name) {
    if (name) CLog::Instance().SetAppName(name);
    return name;
}

// Read once, when the log's only object is made. It has to be set before anything uses the log, or
// it has no effect.
void SetLogHome(LogHome home) {
    log_home = home;
}

void LogSetOutputLevel(unsigned mask) {
    CLog::Instance().OutputLevel(mask);
}

// `size` is the greatest length without the final zero byte. The result has exactly that many
// characters: with 5, "abc" is followed by two zero bytes, and longer text is cut. A negative size
// gives an empty string.
std::string LogFormatString(int size, const char* format, ...) {
    std::string text(static_cast<size_t>(std::max(size, 0)) + 1, '\0');
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text.data(), text.size(), format, arguments);
    va_end(arguments);
    text.pop_back();
    return text;
}

bool LogWanted(unsigned level) {
    return CLog::Instance().Wants(level);
}

// Collectors nest: the newest takes the thread's errors, and the one before gets its place back
// when the newest goes. They must therefore be destroyed in reverse order, on the thread that made
// them.
LoggedErrors::LoggedErrors() : older_(collector) {
    collector = this;
}
LoggedErrors::~LoggedErrors() {
    collector = older_;
}

// The object isn't deleted, so destructors and exit handlers can still write to the log while the
// process ends.
CLog& CLog::Instance() {
    static CLog* log = new CLog;
    return *log;
}

CLog::CLog()
    : targets_(to_file), header_parts_(with_time | with_thread), level_mask_(47), save_days_(7),
      process_(forks.load()) {
    // The order counts: the settings path is built from the directory, and refresh_settings needs
    // both, as well as the mark for a shared directory.
    application_ = GetAppName();
    GetLogPath();
    settings_path_ = directory_ + "log.ini";
    refresh_settings();
}

// The command name of the process, as its status file shows it in parentheses.
std::string CLog::GetAppName() {
    char path[32], line[512] = "";
    snprintf(path, sizeof(path), "/proc/%u/stat", static_cast<unsigned>(getpid()));
    FILE* file = fopen(path, "re");
    if (!file) return DEFAULT_NAME;
    bool read = fgets(line, sizeof(line), file) != nullptr;
    fclose(file);
    const char* start = read ? strrchr(line, '(') : nullptr;
    const char* end = start ? strchr(start, ')') : nullptr;
    // Never an empty name: clearing old files would then take every application's.
    return end && end > start + 1 ? std::string(start + 1, end) : DEFAULT_NAME;
}

// Puts the log beside the folder that holds the program: /opt/app/bin/tool is cut to /opt/app/bin,
// then to /opt/app/, and gives /opt/app/log/. A working directory loses only its last part, so
// /srv/app/run gives /srv/app/log/. If no path can be found, /tmp/log/ is tried.
void CLog::GetLogPath() {
    char path[1024];
    std::string base;
    if (log_home == LogHome::beside_working_directory) {
        base = getcwd(path, sizeof(path)) ? path : "";
    } else {
        // readlink adds no final zero byte, so the length decides where the path ends.
        ssize_t length = readlink("/proc/self/exe", path, sizeof(path));
        base.assign(path, length > 0 ? static_cast<size_t>(length) : 0);
        size_t slash = base.rfind('/');
        base.resize(slash == std::string::npos ? 0 : slash);
    }
    size_t slash = base.rfind('/');
    base.resize(slash == std::string::npos ? 0 : slash + 1);
    shared_directory_ = base.empty();
    directory_ = (base.empty() ? SHARED_DIRECTORY : base) + "log/";

    // A directory that is already there will do, but under /tmp it must be a real one of our own.
    // Otherwise the files go straight into /tmp, and the shared mark turns on the ownership checks
    // for log.ini and the day's file.
    bool usable = mkdir(directory_.c_str(), 0775) == 0 || errno == EEXIST;
    if (!usable || (shared_directory_ && !owned_directory(directory_))) {
        directory_ = SHARED_DIRECTORY;
        shared_directory_ = true;
    }
}

void CLog::SetCurFileLine(const char* file, unsigned line, const char* function) {
    call_site = {file ? file : "", line, function ? function : ""};
}

CLog& CLog::OutputLevel(unsigned mask) {
    level_mask_ = mask;
    return *this;
}

// Taken under the lock that OutputImpl holds while it uses the name. A day's file that is already
// open stays in use; the new name counts from the next opening.
void CLog::SetAppName(const char* name) {
    Guard guard(lock_);
    application_ = *name ? name : DEFAULT_NAME;
}

const char* CLog::LogLevelString(unsigned level) {
    for (const auto& key : level_keys) {
        if (key.level == level) return key.name;
    }
    return "Unkown";
}

unsigned CLog::LoadLogCfg(const char* path) {
    CInifile settings;
    settings.SetIniFile(path);
    // Only the value 1 turns a key on. Any other number turns it off, and a missing key takes the
    // default given by the caller.
    auto is_one = [&settings](const char* key, bool when_absent) {
        int value;
        return settings.GetPrivateProfileInt("Cfg", key, value) ? value == 1 : when_absent;
    };

    unsigned mask = 0;
    for (const auto& key : level_keys) {
        mask |= is_one(key.name, key.on_when_absent) ? key.level : 0;
    }
    header_parts_ |= (is_one("FileLine", false) ? with_place : 0) | (is_one("Function", false) ? with_function : 0);
    int days;
    // A missing, zero or negative number leaves the days as they were, 7 at the start.
    if (settings.GetPrivateProfileInt("Cfg", "SaveDays", days) && days > 0) save_days_ = days;
    if (is_one("SysLog", false)) targets_ |= to_syslog;
    if (is_one("DiskFile", true)) {
        targets_ |= to_file;
    } else {
        targets_ &= ~to_file;
    }
    return mask;
}

// Makes the settings of this moment the current ones. Where the file can't be watched, it is read again only when it
// may have changed; one that was touched less than two seconds before it was read may have changed since without a new
// time stamp.
void CLog::refresh_settings() {
    // The fork check comes first, because a child can't rely on the watch that it inherited. After
    // it, a quiet watch is the quick way out, without a lock or a look at the file.
    if (process_ != forks) leave_parent();
    if (watch_.quiet()) return;
    Guard guard(settings_lock_);
    // Begins before the file is looked at, so that a change made while it is being read falls into
    // the watched time.
    watch_.start_reading(directory_, settings_path_);
    struct stat status;
    Seen now;
    // Where anybody may place files, only our own settings count.
    bool present = stat(settings_path_.c_str(), &status) == 0 && (!shared_directory_ || status.st_uid == geteuid());
    if (present) {
        // A file changed at second 100 counts as settled from 103 on. Until then the comparison
        // below fails on purpose, and the file is read again.
        now = {status.st_dev, status.st_ino, status.st_size, status.st_ctim, status.st_ctim.tv_sec + 2 < time(nullptr)};
    } else {
        now.settled = true;
    }
    // Device and inode notice a file that was replaced by another, size and change time one that
    // was edited in place.
    bool same = seen_.settled && seen_.device == now.device && seen_.inode == now.inode && seen_.size == now.size &&
                seen_.changed.tv_sec == now.changed.tv_sec && seen_.changed.tv_nsec == now.changed.tv_nsec;
    if (!same) {
        level_mask_ = LoadLogCfg(present ? settings_path_.c_str() : "");
        seen_ = now;
    }
}

// The descriptors of the parent process aren't closed: their numbers may belong to something else by now.
void CLog::leave_parent() {
    Guard guard(lock_);
    process_ = forks.load();
    watch_.forget();
    file_ = -1;
    // No day matches an empty name, so the child's next line opens a file of its own.
    open_day_.clear();
}

int CLog::Output(unsigned level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Instance().OutputImpl(level, format, arguments);
    va_end(arguments);
    return 0;
}

void CLog::OutputImpl(unsigned level, const char* format, va_list arguments) {
    KeepErrno keep;
    // Comes before the level check, so a collector gets errors even where the log has them turned
    // off. Its lines are cut to 1023 characters.
    if (level == AL_ERROR && collector) {
        char line[1024];
        va_list again;
        // A va_list can be walked only once, and build_line still needs the original.
        va_copy(again, arguments);
        vsnprintf(line, sizeof(line), format, again);
        va_end(again);
        collector->text_ += std::string(line) + "\n";
        keep.restore();
    }
    refresh_settings();
    if ((level & level_mask_) == 0) return;
    Guard guard(lock_);
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    tm local;
    localtime_r(&now.tv_sec, &local);
    keep.restore(); // for a "%m" of the caller
    int length = build_line(level, local, static_cast<int>(now.tv_nsec / 1000000), format, arguments);
    if (targets_ & to_file) write_file(local, length);
    if (targets_ & to_syslog) {
        // openlog keeps the pointer to the name instead of copying it. The name must not change
        // before closelog, which the held lock ensures.
        openlog(application_.c_str(), 0, LOG_DAEMON);
        // The finished line may contain percent signs, so it goes in as an argument and not as the
        // format.
        syslog(LOG_ERR, "%s", line_);
        closelog();
    }
}

// Fills line_ and returns its length. Every part is cut to the room that is left before the final newline.
int CLog::build_line(unsigned level, const tm& time, int milliseconds, const char* format, va_list arguments) {
    int length = 0;
    auto append = [this, &length](const char* part, auto... values) {
        // snprintf returns the length that the whole part would have had, which may be more than
        // fitted. Cutting it to MAX_LINE - 1 keeps the next write inside the buffer, with room for
        // at least its zero byte.
        length += snprintf(line_ + length, static_cast<size_t>(MAX_LINE - length), part, values...);
        length = std::min(length, MAX_LINE - 1);
    };
    // Copied once, so that new settings from another thread can't change the header halfway
    // through a line.
    unsigned parts = header_parts_;
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
#pragma GCC diagnostic ignored "-Wformat-security"
    if (parts & with_time) append(HEADER_TIMESTAMP, time.tm_hour, time.tm_min, time.tm_sec, milliseconds);
    if (parts & with_thread) append(HEADER_THREADID, thread_id());
    if (parts & with_place) append(HEADER_FILELINE, call_site.file, call_site.line);
    append(HEADER_LOGLEVEL, LogLevelString(level));
    if (parts & with_function) append(HEADER_FUNCTION, call_site.function);
#pragma GCC diagnostic pop
    int message = vsnprintf(line_ + length, static_cast<size_t>(MAX_LINE - length), format, arguments);
    // A failed conversion returns a negative number and counts as an empty message. At its longest
    // the text ends at MAX_LINE - 1; the newline then takes that place and the zero byte the one
    // at MAX_LINE, so line_ needs MAX_LINE + 1 bytes.
    length = std::min(length + std::max(message, 0), MAX_LINE - 1);
    line_[length++] = '\n';
    line_[length] = '\0';
    return length;
}

void CLog::write_file(const tm& time, int length) {
    std::string day = day_name(time);
    // The first line after midnight switches files; there is no timer.
    if (day != open_day_) open_day_file(day);
    const char* at = line_;
    // A write may take only part of the line, so it goes on from there. An interrupted one is
    // repeated; after any other failure the rest of the line is dropped.
    while (file_ >= 0 && length > 0) {
        ssize_t count = write(file_, at, static_cast<size_t>(length));
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) break;
        at += count;
        length -= static_cast<int>(count);
    }
}

void CLog::open_day_file(const std::string& day) {
    if (file_ >= 0) close(file_);
    ClearOldLogFile(static_cast<unsigned>(save_days_));
    std::string path = directory_ + application_ + day;
    // O_APPEND puts each write at the end even if several processes share the file. In a shared
    // directory, O_NOFOLLOW refuses a symbolic link and O_NONBLOCK keeps open from waiting on a
    // named pipe.
    int flags = O_RDWR | O_CREAT | O_APPEND | O_CLOEXEC | O_NOCTTY | (shared_directory_ ? O_NOFOLLOW | O_NONBLOCK : 0);
    file_ = open(path.c_str(), flags, 0666);
    struct stat status;
    // Asks about the open descriptor instead of the path, so the file that is checked is the one
    // that gets written. A link count of 1 means that it has no second name elsewhere.
    if (file_ >= 0 && shared_directory_ &&
        (fstat(file_, &status) != 0 || !S_ISREG(status.st_mode) || status.st_uid != geteuid() ||
         status.st_nlink != 1)) {
        close(file_); // somebody else put it there under the name that we would use
        file_ = -1;
    }
    // Set even if the opening failed, so it isn't tried again for each line but on the next day.
    open_day_ = day;
}

// Compares names as text, not the files' times. With 7 days, the name bench and 15 March 2031, the
// threshold is bench20310308.log: that file and older ones go, and the 9th to the 15th stay.
void CLog::ClearOldLogFile(unsigned days) {
    time_t then = time(nullptr) - static_cast<time_t>(days) * 86400;
    tm local;
    localtime_r(&then, &local);
    std::string threshold = application_ + day_name(local);

    DIR* directory = opendir(directory_.c_str());
    if (!directory) return;
    while (dirent* entry = readdir(directory)) {
        std::string name = entry->d_name;
        if (name.find(".log") != std::string::npos && name.find(application_) != std::string::npos &&
            name <= threshold) {
            unlink((directory_ + name).c_str());
        }
    }
    closedir(directory);
}
