// Somebody may store a machine's definition again as it was before its present overlays: by hand, or because it is kept
// elsewhere. The next start would then begin on old data, and leave the newest ones behind in an overlay that is nobody's.
// So the plug-in watches the machines that it has put on overlays, and sets such a definition right at once. One whose
// overlays have filled their folder up, so that it had to stop, goes back to its images and on.
#pragma once

#include <string>

// Before a machine is put on an overlay, and when the plug-in is loaded: an earlier daemon may have left some there. Goes on
// until the end.
void watch_machines();
void end_watch_of_machines();

void look_at_machine(const std::string& name); // soon: something has changed that libvirt doesn't tell

// While a job changes the images of a machine that is shut off, only the job knows which ones are right. Its definition is
// looked at afterwards.
class WatchPause {
public:
    explicit WatchPause(const std::string& machine);
    ~WatchPause();
    WatchPause(const WatchPause&) = delete;
    WatchPause& operator=(const WatchPause&) = delete;

private:
    const std::string machine_;
};
