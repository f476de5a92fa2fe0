// What stays behind when a backup is over needs somebody who sees to it. Where the plug-in has put machines on overlays it
// watches them, as long as the file daemon runs:
//
// - Somebody may store a machine's definition again as it was before its present overlays: by hand, or because it is kept
//   elsewhere. The next start would then begin on old data, and is refused (saved_images.h). The definition is set right at
//   once.
// - Overlays may fill their folder. The machine goes back to its images while these have room for what it has written. One
//   that had to stop goes on as soon as there is room.
#pragma once

#include <string>

// Before a machine is put on an overlay, and when the plug-in is loaded: an earlier daemon may have left some there. Goes on
// until the end.
void watch_machines();
void end_watch_of_machines();

void look_at_machine(const std::string& name); // soon: something has changed that libvirt doesn't tell
