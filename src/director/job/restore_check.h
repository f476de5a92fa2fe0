// Whether a restore has brought what was chosen: counted from the choice over the volumes or the bucket to the client.
//
// Each step leaves what it knows in the job's record. The command that chooses files notes those that no backup or no volume
// has. Each storage daemon tells which files it has sent, in lines of its own before the end of its job:
//
//    Progress Job=<name> sent VolSessionId=5 VolSessionTime=1700000000 FileIndex=1-35,40-62
//
// and the same with "bare" for regular files from a bucket that came without a digest: where the catalog has one, the end of
// their object is missing. With "damaged" it is those of which a part was wrong or missing on a volume.
//
// What a rule of the restore skips on the client has been sent and counts as there.
#pragma once

#include <map>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "director/job/lost_files.h"

struct LinkedData;
struct RBSR;

// What a restore reads from a bucket of one backup: files, folders with all that is below them, which have a '/' at their
// end, and folders alone, with two of them.
struct ObjectsOfBackup {
    uint32_t JobId, VolSessionId, VolSessionTime;
    std::vector<std::string> names;
};

struct RestoreCheck {
    LostFiles lost;                                              // before the restore began
    std::map<std::pair<uint32_t, uint32_t>, IndexRanges> wanted; // of volumes, as BootstrapFile::files
    std::vector<std::string> objects;                            // what was chosen of a backup in a bucket
    std::vector<ObjectsOfBackup> backups;                        // where that lies

    std::mutex mutex; // guards the rest, which comes on the thread that serves the storage daemon
    std::map<std::pair<uint32_t, uint32_t>, IndexRanges> sent;    // by the time and the id of the session
    std::map<std::pair<uint32_t, uint32_t>, IndexRanges> bare;    // of them, those that came without a digest
    std::map<std::pair<uint32_t, uint32_t>, IndexRanges> damaged; // whether they were sent or not
    bool is_told = false;                                         // an older storage daemon doesn't tell
};

// The record's own, made at the first call. The control record of a console keeps it until the restore starts, which takes
// it over. Freed with the record.
RestoreCheck& restore_check(DirJcr* jcr);
void free_restore_check(DirJcr* jcr);

// Notes the chosen files that lie in no stretch of a volume; the records must be complete. False: the catalog can't tell,
// see db_strerror.
bool note_files_without_volume(DirJcr* jcr, B_DB* db, const RBSR* bsr);

// For the dispatcher of messages: `text` begins behind the job's name. False: it is another message.
bool take_sent_files(DirJcr* jcr, const char* text);

// Notes what the job will read from a bucket. What hasn't changed since a base job lies among the objects of that one; a
// folder whose objects' names may have been cut is read file by file; and a hard link needs the object that has its data,
// which `linked_data` gets. False: the job knows why.
bool note_chosen_objects(DirJcr* jcr, std::vector<LinkedData>& linked_data);

// At the end of a restore, when both daemons have ended it. False: an error of the job names the first files that are
// missing.
bool is_restore_whole(DirJcr* jcr);
