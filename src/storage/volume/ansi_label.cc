// ANSI and IBM labels: records of 80 bytes that other systems know tapes by. On tapes that want them they stand in front
// of the system's own label, behind each end-of-file marker that closes data, and at the end of the volume. Other devices
// have none, whatever is configured.
//
//   group                records             each group ends in an end-of-file marker
//   ANSI_WRITE_VOLUME    VOL1, HDR1, HDR2
//   ANSI_WRITE_EOF       EOF1, EOF2
//   ANSI_WRITE_EOV       EOV1, EOV2
//
//   VOL1          0  "VOL1"      4  volume serial, 6 characters    79  "3" (ANSI)
//   HDR1, EOF1,   0  its name    4  file identifier "DOZUZE.DATA"  21  volume serial    27  numbers of section, file and
//   EOV1                            generation    41  creation date    47  expiration date    53  accessibility, number
//                                   of blocks, "Dozuze"
//   HDR2, EOF2,   0  its name    4  record format: "D" (ANSI) or "V" (IBM)    5  lengths of block and record, 32000
//   EOV2
//
// Everything else is blank. IBM labels are the same in EBCDIC.
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <string>
#include <string_view>

#include "lib/core/system.h"
#include "storage/device/device_events.h"
#include "storage/storage.h"

static constexpr int LABEL_LENGTH = 80;
static constexpr size_t SERIAL_LENGTH = 6;
static constexpr std::string_view FILE_IDENTIFIER = "DOZUZE.DATA";

// --- Characters -----------------------------------------------------------------------------------------------------

// clang-format off
static constexpr unsigned char to_ebcdic_table[256] = {
    0x00, 0x01, 0x02, 0x03, 0x37, 0x2D, 0x2E, 0x2F, 0x16, 0x05, 0x25, 0x0B, 0x0C, 0x0D, 0x0E, 0x0F,
    0x10, 0x11, 0x12, 0x13, 0x3C, 0x3D, 0x32, 0x26, 0x18, 0x19, 0x3F, 0x27, 0x1C, 0x1D, 0x1E, 0x1F,
    0x40, 0x4F, 0x7F, 0x7B, 0x5B, 0x6C, 0x50, 0x7D, 0x4D, 0x5D, 0x5C, 0x4E, 0x6B, 0x60, 0x4B, 0x61,
    0xF0, 0xF1, 0xF2, 0xF3, 0xF4, 0xF5, 0xF6, 0xF7, 0xF8, 0xF9, 0x7A, 0x5E, 0x4C, 0x7E, 0x6E, 0x6F,
    0x7C, 0xC1, 0xC2, 0xC3, 0xC4, 0xC5, 0xC6, 0xC7, 0xC8, 0xC9, 0xD1, 0xD2, 0xD3, 0xD4, 0xD5, 0xD6,
    0xD7, 0xD8, 0xD9, 0xE2, 0xE3, 0xE4, 0xE5, 0xE6, 0xE7, 0xE8, 0xE9, 0x4A, 0xE0, 0x5A, 0x5F, 0x6D,
    0x79, 0x81, 0x82, 0x83, 0x84, 0x85, 0x86, 0x87, 0x88, 0x89, 0x91, 0x92, 0x93, 0x94, 0x95, 0x96,
    0x97, 0x98, 0x99, 0xA2, 0xA3, 0xA4, 0xA5, 0xA6, 0xA7, 0xA8, 0xA9, 0xC0, 0x6A, 0xD0, 0xA1, 0x07,
    0x20, 0x21, 0x22, 0x23, 0x24, 0x15, 0x06, 0x17, 0x28, 0x29, 0x2A, 0x2B, 0x2C, 0x09, 0x0A, 0x1B,
    0x30, 0x31, 0x1A, 0x33, 0x34, 0x35, 0x36, 0x08, 0x38, 0x39, 0x3A, 0x3B, 0x04, 0x14, 0x3E, 0xE1,
    0x41, 0x42, 0x43, 0x44, 0x45, 0x46, 0x47, 0x48, 0x49, 0x51, 0x52, 0x53, 0x54, 0x55, 0x56, 0x57,
    0x58, 0x59, 0x62, 0x63, 0x64, 0x65, 0x66, 0x67, 0x68, 0x69, 0x70, 0x71, 0x72, 0x73, 0x74, 0x75,
    0x76, 0x77, 0x78, 0x80, 0x8A, 0x8B, 0x8C, 0x8D, 0x8E, 0x8F, 0x90, 0x9A, 0x9B, 0x9C, 0x9D, 0x9E,
    0x9F, 0xA0, 0xAA, 0xAB, 0xAC, 0xAD, 0xAE, 0xAF, 0xB0, 0xB1, 0xB2, 0xB3, 0xB4, 0xB5, 0xB6, 0xB7,
    0xB8, 0xB9, 0xBA, 0xBB, 0xBC, 0xBD, 0xBE, 0xBF, 0xCA, 0xCB, 0xCC, 0xCD, 0xCE, 0xCF, 0xDA, 0xDB,
    0xDC, 0xDD, 0xDE, 0xDF, 0xEA, 0xEB, 0xEC, 0xED, 0xEE, 0xEF, 0xFA, 0xFB, 0xFC, 0xFD, 0xFE, 0xFF,
};
// clang-format on

struct Inverse {
    unsigned char table[256] = {};
    constexpr Inverse() {
        for (int i = 0; i < 256; i++) table[to_ebcdic_table[i]] = static_cast<unsigned char>(i);
    }
};
static constexpr Inverse to_ascii;

void ascii_to_ebcdic(char* destination, const char* source, int count) {
    for (int i = 0; i < count; i++) destination[i] = static_cast<char>(to_ebcdic_table[uint8_t(source[i])]);
}
void ebcdic_to_ascii(char* destination, const char* source, int count) {
    for (int i = 0; i < count; i++) destination[i] = static_cast<char>(to_ascii.table[uint8_t(source[i])]);
}

// --- Fields ---------------------------------------------------------------------------------------------------------

bool same_label_names(const char* name, const char* serial) {
    const size_t length = strnlen(name, SERIAL_LENGTH + 1);
    if (length > SERIAL_LENGTH || strncmp(name, serial, length) != 0) return false;
    return length == SERIAL_LENGTH || serial[length] == ' ';
}

char* ansi_date(time_t when, char* buffer) {
    if (when == 0) when = time(nullptr);
    tm date;
    gmtime_r(&when, &date);
    bsnprintf(buffer, 10, " %05d ", 1000 * (date.tm_year + 1900 - 2000) + date.tm_yday);
    return buffer;
}

static int wanted_type(const DCR* dcr) {
    return dcr->device->label_type ? dcr->device->label_type : dcr->VolCatInfo.LabelType;
}

// --- Writing --------------------------------------------------------------------------------------------------------

namespace {

struct Record {
    char text[LABEL_LENGTH];
    Record() { memset(text, ' ', sizeof(text)); }
    void put(size_t offset, std::string_view field) { memcpy(text + offset, field.data(), field.size()); }
};

} // namespace

// Returns the number of bytes that went out, or -1.
static int write_record(DEVICE* dev, Record& record, int type) {
    if (type == LABELTYPE_IBM) ascii_to_ebcdic(record.text, record.text, LABEL_LENGTH);
    return static_cast<int>(dev->write(record.text, LABEL_LENGTH));
}

// errno is that of a write that returned -1.
static bool is_tape_full(DEVICE* dev) {
    dev->clrerror(-1);
    if (dev->dev_errno == 0) dev->dev_errno = ENOSPC;
    return dev->dev_errno == ENOSPC;
}

static bool write_vol1(DCR* dcr, int type, std::string_view serial) {
    Record record;
    record.put(0, "VOL1");
    record.put(4, serial);
    if (type == LABELTYPE_ANSI) record.put(LABEL_LENGTH - 1, "3");
    const int written = write_record(dcr->dev, record, type);
    if (written == LABEL_LENGTH) return true;
    berrno be;
    fail_job(dcr->jcr, "Could not write ANSI VOL1 label. Wanted size=%d got=%d ERR=%s\n", LABEL_LENGTH, written,
             be.bstrerror());
    return false;
}

static Record first_header(const char* kind, std::string_view serial) {
    char date[10];
    Record record;
    record.put(0, kind);
    record.put(3, "1");
    record.put(4, FILE_IDENTIFIER);
    record.put(21, serial);
    record.put(27, "00010001000100");
    record.put(41, std::string_view(ansi_date(0, date), 6));
    record.put(47, std::string_view(ansi_date(time(nullptr) - 24 * 60 * 60, date), 6));
    record.put(53, " 000000Dozuze");
    return record;
}

static Record second_header(const char* kind, int type) {
    Record record;
    record.put(0, kind);
    record.put(3, type == LABELTYPE_IBM ? "2V3200032000" : "2D3200032000");
    return record;
}

// A full tape gets what fits on it, which is no failure.
bool write_ansi_ibm_labels(DCR* dcr, int kind, const char* VolName) {
    static constexpr const char* labels[] = {"HDR", "EOF", "EOV"};
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    const int type = wanted_type(dcr);
    if (!dev->is_tape() || type == LABELTYPE_OWN) return true;
    if (type != LABELTYPE_ANSI && type != LABELTYPE_IBM) {
        fail_job(jcr, "write_ansi_ibm_label called for non-ANSI/IBM type\n");
        return false;
    }
    std::string serial = VolName;
    if (serial.size() > SERIAL_LENGTH) {
        fail_job(jcr, "ANSI Volume label name \"%s\" longer than 6 chars.\n", VolName);
        return false;
    }
    serial.resize(SERIAL_LENGTH, ' ');
    if (kind == ANSI_WRITE_VOLUME && !write_vol1(dcr, type, serial)) return false;

    Record first = first_header(labels[kind], serial);
    int written = write_record(dev, first, type);
    if (written >= 0 && written < LABEL_LENGTH) {
        fail_job(jcr, "Could not write ANSI HDR1 label.\n");
        return false;
    }
    if (written < 0 && !is_tape_full(dev)) {
        berrno be;
        fail_job(jcr, "Could not write ANSI HDR1 label. ERR=%s\n", be.bstrerror(dev->dev_errno));
        return false;
    }
    Record second = second_header(labels[kind], type);
    written = write_record(dev, second, type);
    if (written == LABEL_LENGTH) {
        if (dev->weof(1)) return true;
        fail_job(jcr, "Error writing EOF to tape. ERR=%s", dev->bstrerror());
        return false;
    }
    if (written < 0 && is_tape_full(dev)) {
        dev->weof(1);
        return true;
    }
    berrno be;
    fail_job(jcr, "Could not write ANSI HDR2 label. ERR=%s\n", be.bstrerror(written < 0 ? dev->dev_errno : 0));
    return false;
}

// --- Reading --------------------------------------------------------------------------------------------------------

// The next record, in ASCII and blank behind what was read. Its length is 0 at an end-of-file marker, LABEL_LENGTH + 1
// for a block that is none of ours, and -1 for a failure that was reported.
static int read_record(DCR* dcr, Record& record) {
    DEVICE* dev = dcr->dev;
    SD_JCR* jcr = dcr->jcr;
    record = Record();
    ssize_t length;
    do {
        errno = 0;
        length = dev->read(record.text, LABEL_LENGTH);
    } while (length < 0 && errno == EINTR);
    if (length < 0 && errno == ENOMEM) return LABEL_LENGTH + 1;
    if (length < 0) {
        dev->clrerror(-1);
        berrno be;
        Mmsg(jcr->errmsg, "Read error on device %s in ANSI label. ERR=%s\n", dev->archive_name(),
             be.bstrerror(dev->dev_errno));
        Qmsg(jcr, M_ERROR, 0, "%s", jcr->errmsg);
        dev->VolCatInfo.VolCatErrors++;
        return -1;
    }
    if (length > 0 && dev->label_type == LABELTYPE_IBM) ebcdic_to_ascii(record.text, record.text, LABEL_LENGTH);
    return static_cast<int>(length);
}

static bool begins(const Record& record, int length, std::string_view name) {
    return length == LABEL_LENGTH && std::string_view(record.text, name.size()) == name;
}

template<class... A>
static int refuse(DCR* dcr, int status, checked_format<A...> format, A... args) {
    Mmsg(dcr->jcr->errmsg, format, args...);
    return status;
}

// Finds out the kind of the labels.
static int check_vol1(DCR* dcr, Record& record, int length) {
    DEVICE* dev = dcr->dev;
    if (begins(record, length, "VOL1")) {
        dev->label_type = LABELTYPE_ANSI;
    } else {
        ebcdic_to_ascii(record.text, record.text, LABEL_LENGTH);
        if (!begins(record, length, "VOL1")) {
            return refuse(dcr, VOL_NO_LABEL, "No VOL1 label while reading ANSI/IBM label.\n");
        }
        dev->label_type = LABELTYPE_IBM;
    }
    const char* serial = record.text + 4;
    const char* wanted = dcr->VolumeName;
    if (!*wanted || *wanted == '*' || same_label_names(wanted, serial)) return VOL_OK;
    const std::string found(serial, std::find(serial, serial + SERIAL_LENGTH, ' '));
    bstrncpy(dev->VolHdr.VolName, found.c_str());
    return refuse(dcr, VOL_NAME_ERROR, "Wanted ANSI Volume \"%s\" got \"%s\"\n", wanted, dev->VolHdr.VolName);
}

int read_ansi_ibm_label(DCR* dcr) {
    static constexpr int MOST_RECORDS = 6;
    DEVICE* dev = dcr->dev;
    if (!dev->is_tape()) return VOL_OK;
    dev->label_type = LABELTYPE_OWN;
    for (int number = 0; number < MOST_RECORDS; number++) {
        Record record;
        const int length = read_record(dcr, record);
        if (length < 0) return VOL_IO_ERROR;
        if (length == 0) {
            if (dev->at_eof()) {
                dev->set_eot();
                return refuse(dcr, VOL_LABEL_ERROR, "Insane! End of tape while reading ANSI label.\n");
            }
            dev->set_ateof();
        }
        if (number == 0) {
            if (int status = check_vol1(dcr, record, length); status != VOL_OK) return status;
        } else if (number == 1) {
            if (!begins(record, length, "HDR1")) {
                return refuse(dcr, VOL_LABEL_ERROR, "No HDR1 label while reading ANSI label.\n");
            }
            if (std::string_view(record.text + 4, FILE_IDENTIFIER.size()) != FILE_IDENTIFIER) {
                return refuse(dcr, VOL_NAME_ERROR, "ANSI/IBM Volume \"%s\" does not belong to Dozuze.\n",
                              dev->VolHdr.VolName);
            }
        } else if (number == 2) {
            if (!begins(record, length, "HDR2")) {
                return refuse(dcr, VOL_LABEL_ERROR, "No HDR2 label while reading ANSI/IBM label.\n");
            }
        } else if (length == 0) {
            return VOL_OK;
        } else if (!begins(record, length, "HDR")) {
            return refuse(dcr, VOL_LABEL_ERROR, "Unknown or bad ANSI/IBM label record.\n");
        }
    }
    return refuse(dcr, VOL_LABEL_ERROR, "Too many records in while reading ANSI/IBM label.\n");
}
