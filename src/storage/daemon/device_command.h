// What the director's device commands share. Each finds its device, looks at its state under the mutex, borrows it for
// whatever takes time, and answers when it has given everything back: no job waits for a director that reads slowly.
#pragma once

#include <string>
#include <vector>

#include "storage/daemon/commands.h"
#include "storage/storage.h"

// One command on one device. Holds the device's mutex, but inside borrow(). Its end frees everything, wakes whom it has
// to, and sends the answers.
class DeviceCommand {
public:
    // `name` may hold coded blanks. Without such a device that is the answer, and the command is false.
    DeviceCommand(SD_JCR* jcr, const char* name, const char* media_type, int drive);
    ~DeviceCommand();
    DeviceCommand(const DeviceCommand&) = delete;
    DeviceCommand& operator=(const DeviceCommand&) = delete;
    explicit operator bool() const { return dcr != nullptr; }

    template<class... A>
    void answer(checked_format<A...> format, A... args) {
        POOL_MEM line(PM_MESSAGE);
        Mmsg(line, runtime_format(format.text), args...);
        answers_.emplace_back(line.c_str());
    }
    void answer_busy() { is_busy_ = true; }              // why the device can't be had
    void wake_job() { wakes_job_ = true; }               // the one that waits for an operator, if there is one
    void wake_neighbours() { wakes_neighbours_ = true; } // those that do so on devices with the same volumes

    // Nobody works with the device: a job that has it blocked waits for an operator.
    bool can_borrow() const { return dev->can_steal_lock() || !dev->is_blocked(); }
    bool is_idle() const { return !dev->is_busy() && !dev->is_blocked(); }
    // Does the work without the mutex, while the device shows `why` and everybody else waits for it.
    template<class F>
    void borrow(BlockingState why, F work) {
        s_steal_lock hold;
        steal_device_lock(dev, &hold, why);
        work();
        give_back_device_lock(dev, &hold);
    }

    SD_JCR* const jcr;
    DCR* const dcr;
    DEVICE* const dev;

private:
    std::vector<std::string> answers_;
    bool is_busy_ = false;
    bool wakes_job_ = false;
    bool wakes_neighbours_ = false;
};

// Ends a command: job messages go out first. Always true.
bool end_command(SD_JCR* jcr);
// Answers a line that no form fits.
void refuse_line(SD_JCR* jcr, const char* reason);

// --- On a device that the command has borrowed (label_command.cc) ---------------------------------------------------

// False: the changer failed, and has said so.
bool try_autoload_device(DCR* dcr, int slot, const char* VolumeName);
// Ends the use of the volume that was found or labelled. `keep_loaded`: a tape stays in its drive.
void leave_volume(DCR* dcr, bool keep_loaded);
// Reads the label, answers what it says, and returns the volume's name; empty when there is none.
std::string read_label(DeviceCommand& command, bool keep_loaded);
