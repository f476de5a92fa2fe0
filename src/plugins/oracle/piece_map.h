// Where the jobs that save one script's pieces meet: the names that the media library has announced and nobody has taken
// yet, and what became of the script. Both go by the JobId of the job that runs the script. Any thread.
//
// A piece that RMAN believes to be saved must be. So whatever goes wrong with one, in whatever job, spoils the script's
// whole backup, and every job that has a part in it fails.
#pragma once

#include <cstdint>
#include <string>

void initMap(); // forgets everything

bool addPieceNameToMap(const std::string& piece, uint32_t jobid); // false for a name that is no plain file name
bool getOraclePieceName(std::string& piece, uint32_t jobid);      // takes the oldest one
void returnPieceName(const std::string& piece, uint32_t jobid);   // to be the oldest again: nobody has opened its pipe
void delPieceNameFromMap(uint32_t jobid);

enum class ScriptState { UNKNOWN, RUNNING, DONE, FAILED };

void script_began(uint32_t jobid);
void script_ended(uint32_t jobid, bool well); // pieces that are left have been announced for nothing
void spoil_script(uint32_t jobid);            // one that runs may go on, but will have failed
ScriptState script_state(uint32_t jobid);

// Waits until something of this has changed since `seen`, a former change_count(), or a second has passed: nobody tells
// when a job has ended.
unsigned change_count();
void wait_for_change(unsigned seen);
void wake_all(); // lets everybody look at his job again
