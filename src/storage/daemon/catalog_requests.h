// Questions to the director, who alone has the catalog: may this volume be written, which one comes next, here is what
// was written. They run on the job's thread and on its own director connection, so no lock that other jobs need may be
// held.
#pragma once

#include <string>

#include "lib/core/types.h"

class DCR;
struct DEV_RECORD;
struct SD_JCR;

inline int longest_answer = 3600; // seconds that a report about a volume may wait for the director

enum get_vol_info_rw : int { GET_VOL_INFO_FOR_WRITE = 0, GET_VOL_INFO_FOR_READ = 1 };

// Fills dcr->VolCatInfo for dcr->VolumeName. False: the reason is in the job's errmsg.
bool dir_get_volume_info(DCR* dcr, get_vol_info_rw mode);
bool do_get_volume_info(DCR* dcr);
// Reserves the next volume that the job may append to, and names it in the DCR. False: the reason is in errmsg.
bool dir_find_next_appendable_volume(DCR* dcr);
// Sends the counters of the device's volume and takes back its status. `label`: it was just labelled. False: the job
// has been told, unless it was cancelled.
bool dir_update_volume_info(DCR* dcr, bool label);
// Reports the range that the job wrote to the volume since the last report; `zero`: a placeholder instead.
bool dir_create_jobmedia_record(DCR* dcr, bool zero = false);
bool dir_update_file_attributes(DCR* dcr, DEV_RECORD* record);
bool dir_send_job_status(SD_JCR* jcr); // the state as it is; for plug-ins

// Asks the director to read the job's attributes out of this file. After `lost` the job has been told.
enum class AttributeFile { taken, refused, lost };
AttributeFile dir_read_attribute_file(SD_JCR* jcr, const std::string& name);

// Wait for an operator to mount or to label a volume (mount_requests.cc); the caller has the device blocked and holds
// no lock. False: the job was cancelled or the time is over, and it has been told.
bool dir_ask_sysop_to_mount_volume(DCR* dcr, bool writing);
bool dir_ask_sysop_to_create_appendable_volume(DCR* dcr);
