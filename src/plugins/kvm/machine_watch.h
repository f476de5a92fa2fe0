// What stays behind when a backup is over needs somebody who sees to it. Where the plug-in has put machines on overlays it
// watches them, as long as the file daemon runs, and does at once what the head of engine.h says: old definitions get the newest
// images again, a merge that a killed daemon has left ends, and a machine whose folder fills up goes back to its images. One that had
// to stop for the lack of room goes on as soon as there is some.
#pragma once

#include <string>

// Before a machine is put on an overlay, and when the plug-in is loaded: an earlier daemon may have left some there. Goes on
// until the end.
void watch_machines();
void end_watch_of_machines();

void look_at_machine(const std::string& name); // soon: something has changed that libvirt doesn't tell
