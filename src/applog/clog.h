// The application log: one levelled text log per process, in daily files and, when so set, in the system log.
//
//    LOGMSG(AL_INFO, "Prune volumes PoolId=%d", 3);
//
// writes "[14:03:07.215]|[6a3f]|[Info]|Prune volumes PoolId=3" to log/NAMEyyyymmdd.log. What is written is decided by
// log.ini in the same folder, section "Cfg"; an edited file counts from the next line on:
//
//    Startup Shutdown Info Warning Error    levels, on unless present and not 1
//    Trace Debug                            levels, off unless 1
//    FileLine Function                      1 adds the place in the source or the function to every line, for good
//    SysLog                                 1 also sends every line to the system log, for good
//    DiskFile                               anything but 1 stops the daily file
//    SaveDays                               days whose files are kept (7)
//
// A line that isn't wanted costs a look at the kernel's notices about log.ini: no file is touched, nothing formatted.
// Nothing here ever fails towards the caller, and `errno` is kept. Any thread may log at any time, also while the
// process ends. Formats are those of the C library.
#pragma once

#include <sys/types.h>

#include <atomic>
#include <cstdarg>
#include <ctime>
#include <string>

#include "applog/clock.h"
#include "applog/file_watch.h"

enum AppLogLevel : unsigned {
    AL_STARTUP = 1,
    AL_SHUTDOWN = 2,
    AL_INFO = 4,
    AL_WARNING = 8,
    AL_TRACE = 16,
    AL_ERROR = 32,
    AL_DEBUG = 64,
};

using LogOutput = int (*)(unsigned level, const char* format, ...);

extern "C" {

// Records the call site for the calling thread's next line and returns the output function, which the caller calls at
// once. The two texts must live until that call returns. Plug-ins bind it by this name.
LogOutput GenericLogImpl(const char* file, unsigned line, const char* function);

// Names the log's files and its lines in the system log from now on (the open daily file keeps its name until
// midnight). Null is ignored. Returns `name`.
const char* SetAppName(const char* name);
}

#define LOGMSG(level, ...) (GenericLogImpl(__FILE__, __LINE__, __func__)(level, __VA_ARGS__))

// Where the folder "log" stands: beside the folder of the program (the start value), or beside the working folder.
// Counts only before the first line of the process.
enum class LogHome { beside_program, beside_working_directory };
void SetLogHome(LogHome home);

// Sets the level mask until the next line, which reads it from the settings again. For programs that link libplxlog, as
// is LogFormatString.
void LogSetOutputLevel(unsigned mask);

// A text of exactly `size` characters: the formatted text, cut or filled up with NULs.
std::string LogFormatString(int size, const char* format, ...) __attribute__((format(printf, 2, 3)));

// Whether lines of this level are written, by the settings that the last line found. For places that are passed so
// often that even LOGMSG's look at the settings would cost too much.
bool LogWanted(unsigned level);

// The errors that the calling thread logs while this lives, one to a line, for somebody else who has to hear why his request
// was refused. They are collected whatever the settings say. The newer of two in a thread takes all.
class LoggedErrors {
public:
    LoggedErrors();
    ~LoggedErrors();
    LoggedErrors(const LoggedErrors&) = delete;
    LoggedErrors& operator=(const LoggedErrors&) = delete;

    const std::string& text() const { return text_; }

private:
    friend class CLog;
    LoggedErrors* older_;
    std::string text_;
};

class CLog {
public:
    static constexpr int MAX_LINE = 6138; // characters of a written line, its newline included

    // The one log of the process, made on first use and never destroyed, because other threads may still log at exit.
    static CLog& Instance();

    static int Output(unsigned level, const char* format, ...) __attribute__((format(printf, 2, 3)));
    void OutputImpl(unsigned level, const char* format, va_list arguments);

    static void SetCurFileLine(const char* file, unsigned line, const char* function);
    CLog& OutputLevel(unsigned mask);
    bool Wants(unsigned level) const { return (level_mask_.load(std::memory_order_relaxed) & level) != 0; }
    void SetAppName(const char* name);
    static const char* LogLevelString(unsigned level);

    // Reads the settings and returns their level mask.
    unsigned LoadLogCfg(const char* path);

private:
    CLog();
    static std::string GetAppName();
    void GetLogPath();
    void refresh_settings();
    void leave_parent();
    int build_line(unsigned level, const tm& time, int milliseconds, const char* format, va_list arguments);
    void open_day_file(const std::string& day);
    void ClearOldLogFile(unsigned days); // removes this application's files that are `days` days old or older
    void write_file(const tm& time, int length);

    CLock lock_; // guards the names, the line buffer and the day file
    std::atomic<unsigned> targets_;
    std::atomic<unsigned> header_parts_;
    std::atomic<unsigned> level_mask_;
    std::atomic<int> save_days_;
    std::string directory_; // with its final '/'
    std::string application_;
    std::string settings_path_;
    bool shared_directory_ = false; // the log fell back to a folder where anybody may place files

    char line_[MAX_LINE + 2];
    std::string open_day_; // the date part of the open file's name, also when opening it failed
    int file_ = -1;

    // What the settings file looked like when it was last read.
    struct Seen {
        dev_t device = 0;
        ino_t inode = 0;
        off_t size = -1;
        timespec changed = {};
        bool settled = false; // it was old enough then that a later change shows in `changed`
    };
    CLock settings_lock_; // guards seen_, and the watch while the file is read
    Seen seen_;
    FileWatch watch_;
    std::atomic<unsigned> process_; // number of the fork since which the descriptors are this process's
};
