// Where the jobs that save one script's pieces meet: the names that the media library has announced and nobody has taken
// yet, and what became of the script. Both go by the JobId of the job that runs the script. Any thread.
//
// A piece that RMAN believes to be saved must be. So whatever goes wrong with one, in whatever job, spoils the script's
// whole backup, and every job that has a part in it and is still there fails.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

struct sbtlink_fd_context_t;

void initMap(); // forgets everything

// False for a name that is no plain file name, or that a piece of another running script has: both would come from one pipe.
bool addPieceNameToMap(const std::string& piece, uint32_t jobid);
bool getOraclePieceName(std::string& piece, uint32_t jobid); // takes the oldest one
bool returnPieceName(const std::string& piece,
                     uint32_t jobid); // to be the oldest again, unopened; false: its script has ended
void delPieceNameFromMap(uint32_t jobid);
// Whether a script of the instance that runs has announced a piece whose name begins so.
bool is_at_work_on(const std::string& instance, const std::string& beginning);

enum class ScriptState { UNKNOWN, RUNNING, DONE, FAILED };

// Work that must wait until the catalog has all jobs that have a part in the backup. It is done once, on the thread of the last of
// them, which can't tell the job anything any more.
using WhenWhole = std::function<void()>;

void script_began(uint32_t jobid, const std::string& instance, WhenWhole when_whole = {});
void script_ended(uint32_t jobid, bool well); // pieces that are left have been announced for nothing
void spoil_script(uint32_t jobid);            // one that runs may go on, but will have failed
ScriptState script_state(uint32_t jobid);
std::string spoiling_reason(uint32_t jobid); // behind a blank; empty when it isn't known

// The job that runs the script has a part in its backup from the start, another one once it has opened a piece.
void take_part(uint32_t script, uint32_t jobid);
// A job has ended, `saved` or not. Returns the work that is to be done now, if any. Once it has ended, nothing more happens.
WhenWhole end_part(uint32_t script, uint32_t jobid, bool saved);

// Waits until something of this has changed since `seen`, a former change_count(), or a second has passed: nobody tells
// when a job has ended.
unsigned change_count();
void wait_for_change(unsigned seen);
void wake_all(); // lets everybody look at his job again
