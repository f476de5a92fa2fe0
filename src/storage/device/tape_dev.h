// Tape drives: requests of the operating system's tape interface (sys/mtio.h), which all go through the device's own
// d_ioctl, so that the virtual tape (vtape.h) is moved by the same code.
//
// Where the head stands: `file` counts the file marks passed since the beginning of the tape, `block_num` the blocks
// since the last of them. Which request is tried depends on the device's capabilities; a drive that doesn't know one
// loses the capability (clrerror), and the next call takes another way.
#pragma once

#include <sys/mtio.h>

#include "storage/device/device.h"

class tape_dev : public DEVICE {
public:
    // Tries for max_rewind_wait seconds when the drive reports an error of the medium. With a DCR a drive that refuses
    // is opened anew, once.
    bool rewind(DCR* dcr) override;
    // Behind the next `count` file marks. At the end of the data ST_EOT is set, which may come with true.
    bool fsf(int count) override;
    bool bsf(int count) override; // before the last `count` file marks
    bool reposition(DCR* dcr, uint32_t file, uint32_t block) override;
    bool offline() override; // ejects the tape
    void lock_door() override;
    void unlock_door() override;
};

// Sends one tape operation (MTREW, MTFSF ...). False: errno says why.
bool tape_request(DEVICE* dev, short operation, int count);

// The drive's own idea of its position. False: it doesn't tell.
bool dev_get_os_pos(DEVICE* dev, mtget* status);
// Block size and options of the driver, right after a drive was opened. A drive that refuses them is used as it is.
void set_os_device_parameters(DEVICE* dev);

// Seconds between two tries on a drive that is busy or can't rewind. Only tests change it.
inline constinit int drive_pause = 5;
