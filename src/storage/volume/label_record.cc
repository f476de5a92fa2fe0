// The label records as they lie on a volume: one function that writes and one that reads each kind, and their dumps.
// Putting them on devices and judging what was found there is left to label.cc.
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "lib/core/system.h"
#include "lib/core/times.h"
#include "lib/core/version.h"
#include "lib/text/codec.h"
#include "lib/text/numbers.h"
#include "storage/storage.h"

// --- Reading and writing within a record ----------------------------------------------------------------------------

static constexpr int TEXT_LENGTH = MAX_NAME_LENGTH;

// Fills the data of a label record from its start.
class LabelWriter {
public:
    // The pool memory may move when it grows, so its address is stored back into the record and
    // the cursor is taken only afterwards. Clearing the whole 1024 bytes leaves nothing of an
    // earlier record behind the new fields.
    explicit LabelWriter(DEV_RECORD* record) : record(record) {
        record->data = check_pool_memory_size(record->data, MAX_LABEL_DATA);
        memset(record->data, 0, MAX_LABEL_DATA);
        cursor = reinterpret_cast<uint8_t*>(record->data);
    }
    // At most what the field of a reader holds; null is an empty text.
    void text(const char* value, int size = TEXT_LENGTH) {
        // The value is cut to size - 1 characters before it is written, so `size` must not exceed
        // TEXT_LENGTH, the room in this buffer. The medium gets the text and its NUL without
        // padding: LABEL_ID, with 20 characters, takes 21 bytes. Where the next field starts
        // therefore depends on the texts before it.
        char field[TEXT_LENGTH];
        serial_string(&cursor, bstrncpy(field, value ? value : "", size));
    }
    void number(uint32_t value) { serial_uint32(&cursor, value); }
    void number64(uint64 value) { serial_uint64(&cursor, value); }
    void time(btime_t value) { serial_btime(&cursor, value); }
    void real(double value) { serial_float64(&cursor, value); }
    // Must come after the last field: the length is the distance the cursor has moved, so the
    // cleared rest of the buffer does not count as data.
    void finish() {
        record->data_len = static_cast<uint32_t>(cursor - reinterpret_cast<uint8_t*>(record->data));
        ASSERT(record->data_len <= MAX_LABEL_DATA);
    }

private:
    DEV_RECORD* record;
    uint8_t* cursor;
};

// Takes fields from a label record and never looks behind its data. What is missing reads as empty, and `complete`
// becomes false.
class LabelReader {
public:
    // A data_len above 1024 is cut to 1024, so a damaged length can't lead the reader beyond the
    // size a label may have.
    explicit LabelReader(const DEV_RECORD* record)
        : cursor(reinterpret_cast<uint8_t*>(record->data)),
          end(cursor + std::min<uint32_t>(record->data_len, MAX_LABEL_DATA)) {}

    // N is taken from the array passed in, so each field brings its own limit. The cursor moves by
    // the length on the medium, not by what was kept: 40 characters and a NUL read into a field of
    // 32 keep 31 and advance 41 bytes, which leaves the next field in step.
    template<size_t N>
    void text(char (&field)[N]) {
        size_t left = static_cast<size_t>(end - cursor);
        size_t length = strnlen(reinterpret_cast<char*>(cursor), left);
        size_t kept = std::min(length, N - 1);
        memcpy(field, cursor, kept);
        // Clears the rest of the field as well as ending the text. Fields may still hold a longer
        // name from an earlier label.
        memset(field + kept, 0, N - kept);
        // No NUL was found before the end of the data. This also holds when nothing is left, as
        // both lengths are 0 then; the field becomes empty and the cursor stays at the end.
        if (length == left) complete = false;
        cursor += std::min(length + 1, left);
    }
    uint32_t number() { return has(4) ? unserial_uint32(&cursor) : 0; }
    uint64 number64() { return has(8) ? unserial_uint64(&cursor) : 0; }
    btime_t time() { return has(8) ? unserial_btime(&cursor) : 0; }
    double real() { return has(8) ? unserial_float64(&cursor) : 0; }

    bool complete = true;

private:
    // A number that doesn't fit is dropped whole: with 3 bytes left, a 4-byte number gives 0 and
    // the cursor goes to the end. From then on every read finds nothing, so later fields can't be
    // filled from misplaced bytes.
    bool has(int count) {
        if (end - cursor < count) {
            complete = false;
            cursor = end;
        }
        return complete;
    }
    uint8_t* cursor;
    uint8_t* end;
};

// The session's id and time come from the job, while the meaning of the stream depends on the kind
// of label: the number of volumes written for a volume label, the JobId for a session label.
static void set_session(DEV_RECORD* record, const SD_JCR* jcr, uint32_t stream) {
    record->VolSessionId = jcr->VolSessionId;
    record->VolSessionTime = jcr->VolSessionTime;
    record->Stream = static_cast<int32_t>(stream);
    record->StreamType = record->Stream;
}

// --- Volume label ---------------------------------------------------------------------------------------------------

void create_volume_header(DEVICE* dev, const char* VolName, const char* PoolName) {
    // Works on a copy and hands it over as a whole through set_label. Fields not assigned here,
    // such as PrevVolName, keep the values the device had.
    Volume_Label label = dev->VolHdr;
    bstrncpy(label.Id, LABEL_ID);
    label.VerNum = LABEL_VERSION;
    // This type becomes the record's FileIndex in create_volume_label_record, which is how a
    // reader tells a fresh volume from one with VOL_LABEL.
    label.LabelType = PRE_LABEL;
    bstrncpy(label.VolName, VolName);
    bstrncpy(label.PoolName, PoolName);
    bstrncpy(label.MediaType, dev->device->media_type);
    bstrncpy(label.PoolType, "Backup");
    label.LabelBTime = get_current_btime();
    label.LabelDate = label.LabelTime = 0;
    // gethostname may leave a name that was too long without a NUL, so the last byte is set in any
    // case. A failure gives an empty host name.
    if (gethostname(label.HostName, sizeof(label.HostName)) != 0) label.HostName[0] = 0;
    label.HostName[sizeof(label.HostName) - 1] = 0;
    bstrncpy(label.LabelProgram, my_name);
    bsnprintf(label.ProgramVersion, sizeof(label.ProgramVersion), "Ver. %s %s ", DOZUZE_VERSION, DOZUZE_RELEASE_DATE);
    bsnprintf(label.ProgramBuildDate, sizeof(label.ProgramBuildDate), "Build %s %s ", __DATE__, __TIME__);
    dev->set_label(label);
    dev->set_labeled();
    if (debug_wanted(100)) dump_volume_label(dev);
}

// The layout follows the VerNum in the header, not LABEL_VERSION: a header read from a version 10
// volume is written again with its pairs of doubles. The time of writing is also set in
// dev->VolHdr itself, since `label` is a reference.
void create_volume_label_record(DCR* dcr, DEVICE* dev, DEV_RECORD* record) {
    Volume_Label& label = dev->VolHdr;
    bool has_btime = label.VerNum >= 11;
    if (has_btime) {
        label.WriteBTime = get_current_btime();
        label.WriteDate = label.WriteTime = 0;
    } else {
        date_time now;
        get_current_time(&now);
        label.WriteDate = now.julian_day_number;
        label.WriteTime = now.julian_day_fraction;
    }
    LabelWriter writer(record);
    writer.text(label.Id, sizeof(label.Id));
    writer.number(label.VerNum);
    if (has_btime) {
        writer.time(label.LabelBTime);
        writer.time(label.WriteBTime);
    } else {
        writer.real(label.LabelDate);
        writer.real(label.LabelTime);
    }
    // Both layouts put four values of 8 bytes between VerNum and the names, so VolName starts at
    // the same place in each. With LABEL_ID that is 21 + 4 + 32 = byte 57.
    writer.real(label.WriteDate);
    writer.real(label.WriteTime);
    for (const char* name :
         {label.VolName, label.PrevVolName, label.PoolName, label.PoolType, label.MediaType, label.HostName}) {
        writer.text(name);
    }
    writer.text(label.LabelProgram, sizeof(label.LabelProgram));
    writer.text(label.ProgramVersion, sizeof(label.ProgramVersion));
    writer.text(label.ProgramBuildDate, sizeof(label.ProgramBuildDate));
    writer.finish();

    // The DCR takes over the name that went into the record. An empty one must not get this far,
    // as the assertion demands.
    bstrncpy(dcr->VolumeName, label.VolName);
    ASSERT(dcr->VolumeName[0] != 0);
    record->FileIndex = label.LabelType;
    set_session(record, dcr->jcr, static_cast<uint32_t>(dcr->jcr->NumWriteVolumes));
}

// The file index decides whether this is a volume label at all. With forge_on the record is
// decoded all the same, though errmsg has been set.
bool unser_volume_label(DEVICE* dev, DEV_RECORD* record) {
    if (record->FileIndex != VOL_LABEL && record->FileIndex != PRE_LABEL) {
        char index_text[50], stream_text[50];
        Mmsg(dev->errmsg, "Expecting Volume Label, got FI=%s Stream=%s len=%d\n",
             FI_to_ascii(index_text, record->FileIndex),
             stream_to_ascii(stream_text, record->Stream, record->FileIndex), record->data_len);
        if (!forge_on) return false;
    }
    // Starts from the present header. VerNum then tells which dates were read from this record:
    // the btimes from version 11 on, LabelDate and LabelTime before. The other pair keeps its
    // earlier values.
    Volume_Label label = dev->VolHdr;
    label.LabelType = record->FileIndex;
    label.LabelSize = record->data_len;
    LabelReader reader(record);
    reader.text(label.Id);
    label.VerNum = reader.number();
    if (label.VerNum >= 11) {
        label.LabelBTime = reader.time();
        label.WriteBTime = reader.time();
    } else {
        label.LabelDate = reader.real();
        label.LabelTime = reader.real();
    }
    label.WriteDate = reader.real();
    label.WriteTime = reader.real();
    reader.text(label.VolName);
    reader.text(label.PrevVolName);
    reader.text(label.PoolName);
    reader.text(label.PoolType);
    reader.text(label.MediaType);
    reader.text(label.HostName);
    reader.text(label.LabelProgram);
    reader.text(label.ProgramVersion);
    reader.text(label.ProgramBuildDate);
    // The header is replaced before completeness is judged. After a false return for an incomplete
    // label, dev->VolHdr already holds what could be read, with the missing fields empty or 0.
    dev->set_label(label);
    if (debug_wanted(100)) dump_volume_label(dev);
    if (reader.complete || forge_on) return true;
    Mmsg(dev->errmsg, "Volume Label is incomplete, len=%d\n", record->data_len);
    return false;
}

// --- Session labels -------------------------------------------------------------------------------------------------

void create_session_label(DCR* dcr, DEV_RECORD* record, int kind) {
    // `kind` only decides whether the totals are appended. The order of the fields must match
    // unser_session_label, which has no other means of finding them.
    SD_JCR* jcr = dcr->jcr;
    LabelWriter writer(record);
    writer.text(LABEL_ID, sizeof(Session_Label::Id));
    writer.number(LABEL_VERSION);
    writer.number(jcr->JobId);
    // A time and a zero double fill the same 16 bytes as the date pair of older versions, so the
    // names behind them do not shift.
    writer.time(get_current_btime());
    writer.real(0);
    for (const char* name :
         {dcr->pool_name, dcr->pool_type, jcr->job_name, jcr->client_name, jcr->Job, jcr->fileset_name}) {
        writer.text(name);
    }
    writer.number(static_cast<uint32_t>(jcr->getJobType()));
    writer.number(static_cast<uint32_t>(jcr->getJobLevel()));
    writer.text(jcr->fileset_md5);
    // The totals add 36 bytes: seven numbers of 4 and JobBytes with 8. They are taken from the job
    // and the DCR at this moment, so both must be up to date before an end label is built.
    if (kind == EOS_LABEL) {
        writer.number(jcr->JobFiles);
        writer.number64(jcr->JobBytes);
        writer.number(dcr->StartBlock);
        writer.number(dcr->EndBlock);
        writer.number(dcr->StartFile);
        writer.number(dcr->EndFile);
        writer.number(jcr->JobErrors);
        writer.number(static_cast<uint32_t>(jcr->getJobStatus()));
    }
    writer.finish();
    // The stream of a session label carries the JobId, so the job can be told from the record's
    // header without decoding the data.
    set_session(record, jcr, jcr->JobId);
}

// Fields that the version or kind of label lacks are mostly left untouched, so pass a zeroed
// label, as the dumps below do. The result is true in every case; data that ends early shows only
// as empty texts and zeros.
bool unser_session_label(Session_Label* label, DEV_RECORD* record) {
    LabelReader reader(record);
    reader.text(label->Id);
    label->VerNum = reader.number();
    label->JobId = reader.number();
    if (label->VerNum >= 11) {
        label->WriteBTime = reader.time();
    } else {
        label->WriteDate = reader.real();
    }
    label->WriteTime = reader.real();
    reader.text(label->PoolName);
    reader.text(label->PoolType);
    reader.text(label->JobName);
    reader.text(label->ClientName);
    // Version 9 goes from ClientName straight to the totals, if there are any. Reading these four
    // fields there would take the totals for texts.
    if (label->VerNum >= 10) {
        reader.text(label->Job);
        reader.text(label->FileSetName);
        label->JobType = reader.number();
        label->JobLevel = reader.number();
    }
    if (label->VerNum >= 11) {
        reader.text(label->FileSetMD5);
    } else {
        label->FileSetMD5[0] = 0;
    }
    // A start label ends here, and the totals in `label` stay as the caller left them.
    if (record->FileIndex != EOS_LABEL) return true;
    label->JobFiles = reader.number();
    label->JobBytes = reader.number64();
    label->StartBlock = reader.number();
    label->EndBlock = reader.number();
    label->StartFile = reader.number();
    label->EndFile = reader.number();
    label->JobErrors = reader.number();
    // Labels before version 11 store no status, so the job counts as terminated normally.
    label->JobStatus = label->VerNum >= 11 ? reader.number() : uint32_t{JS_TERMINATED};
    return true;
}

// --- Dumps ----------------------------------------------------------------------------------------------------------
// They print on the console without a prefix.

static void print_date(const char* caption, btime_t time) {
    char text[MAX_TIME_LENGTH];
    PMSG(-1, "%s%s\n", caption, bstrftime(text, sizeof(text), btime_to_utime(time)));
}

// struct tm counts years from 1900 and months from 0: tm_year 99 and tm_mon 11 print as 1999-12.
static void print_old_date(const char* caption, double day, double fraction) {
    date_time when = {day, fraction};
    struct tm time = {};
    tm_decode(&when, &time);
    PMSG(-1, "%s%04d-%02d-%02d at %02d:%02d\n", caption, time.tm_year + 1900, time.tm_mon + 1, time.tm_mday,
         time.tm_hour, time.tm_min);
}

void dump_volume_label(DEVICE* dev) {
    const Volume_Label& label = dev->VolHdr;
    if (label.LabelType == EOT_LABEL) return;
    char kind[50];
    // Label types are negative, so EOS_LABEL is the lower bound here and PRE_LABEL the upper.
    // Anything outside is printed as a number.
    if (label.LabelType >= EOS_LABEL && label.LabelType <= PRE_LABEL) {
        bstrncpy(kind, FI_to_ascii(kind, label.LabelType));
    } else {
        bsnprintf(kind, sizeof(kind), "Unknown %d", label.LabelType);
    }
    // Id has no line break of its own in the format because the label ids end with one.
    PMSG(-1,
         "\nVolume Label:\nId                : %sVerNo             : %d\nVolName           : %s\n"
         "PrevVolName       : %s\nVolFile           : %d\nLabelType         : %s\nLabelSize         : %d\n"
         "PoolName          : %s\nMediaType         : %s\nPoolType          : %s\nHostName          : %s\n",
         label.Id, label.VerNum, label.VolName, label.PrevVolName, dev->file.get(), kind, label.LabelSize,
         label.PoolName, label.MediaType, label.PoolType, label.HostName);
    if (label.VerNum >= 11) {
        print_date("Date label written: ", label.LabelBTime);
    } else {
        print_old_date("Date label written: ", label.LabelDate, label.LabelTime);
    }
}

void dump_session_label(DEV_RECORD* record, const char* type) {
    // Zeroed first, since an older label or a start label does not fill every field.
    Session_Label label = {};
    unser_session_label(&label, record);
    PMSG(-1,
         "\n%s Record:\nJobId             : %d\nVerNum            : %d\nPoolName          : %s\n"
         "PoolType          : %s\nJobName           : %s\nClientName        : %s\n",
         type, label.JobId, label.VerNum, label.PoolName, label.PoolType, label.JobName, label.ClientName);
    if (label.VerNum >= 10) {
        // Type and level are character codes stored as numbers, hence the %c; the same goes for
        // the job status below.
        PMSG(-1, "Job (unique name) : %s\nFileSet           : %s\nJobType           : %c\nJobLevel          : %c\n",
             label.Job, label.FileSetName, static_cast<int>(label.JobType), static_cast<int>(label.JobLevel));
    }
    if (record->FileIndex == EOS_LABEL) {
        // All values are widened to 64 bits, so one loop can print the 4-byte counts and JobBytes
        // alike.
        struct {
            const char* caption;
            uint64 value;
        } const totals[] = {{"JobFiles          : ", label.JobFiles},   {"JobBytes          : ", label.JobBytes},
                            {"StartBlock        : ", label.StartBlock}, {"EndBlock          : ", label.EndBlock},
                            {"StartFile         : ", label.StartFile},  {"EndFile           : ", label.EndFile},
                            {"JobErrors         : ", label.JobErrors}};
        for (const auto& total : totals) {
            char text[50];
            PMSG(-1, "%s%s\n", total.caption, edit_uint64_with_commas(total.value, text));
        }
        PMSG(-1, "JobStatus         : %c\n", static_cast<int>(label.JobStatus));
    }
    if (label.VerNum >= 11) {
        print_date("Date written      : ", label.WriteBTime);
    } else {
        print_old_date("Date written      : ", label.WriteDate, label.WriteTime);
    }
}

// The names follow the label values downwards from -1: -1 gives names[0], -4 gives names[3],
// "Begin Job Session". Zero, positive values and those below EOT_LABEL are "Unknown". A new label
// type needs its name at the matching place.
static const char* label_kind(int32_t file_index) {
    static const char* const names[] = {"Fresh Volume",      "Volume",          "End of Media",
                                        "Begin Job Session", "End Job Session", "End of Tape"};
    return file_index < 0 && file_index >= EOT_LABEL ? names[-file_index - 1] : "Unknown";
}

static void dump_session_briefly(DEVICE* dev, DEV_RECORD* record, const char* kind) {
    Session_Label label = {};
    unser_session_label(&label, record);
    char when[MAX_TIME_LENGTH], files[50], bytes[50];
    bstrftimes(when, sizeof(when), btime_to_utime(label.WriteBTime));
    PMSG(-1, "%s Record: File:blk=%u:%u SessId=%d SessTime=%d JobId=%d\n", kind, dev->file.get(), dev->block_num.get(),
         record->VolSessionId, record->VolSessionTime, label.JobId);
    int level = static_cast<int>(label.JobLevel), type = static_cast<int>(label.JobType);
    // A start label has no totals yet, so it shows the job's unique name instead.
    if (record->FileIndex == SOS_LABEL) {
        PMSG(-1, "   Job=%s Date=%s Level=%c Type=%c\n", label.Job, when, level, type);
    } else {
        PMSG(-1, "   Date=%s Level=%c Type=%c Files=%s Bytes=%s Errors=%d Status=%c\n", when, level, type,
             edit_uint64_with_commas(label.JobFiles, files), edit_uint64_with_commas(label.JobBytes, bytes),
             label.JobErrors, static_cast<int>(label.JobStatus));
    }
}

void dump_label_record(DEVICE* dev, DEV_RECORD* record, bool verbose) {
    // A record with all three at zero names neither a label nor a session, so nothing is printed.
    if (record->FileIndex == 0 && record->VolSessionId == 0 && record->VolSessionTime == 0) return;
    const char* kind = label_kind(record->FileIndex);
    switch (record->FileIndex) {
    case PRE_LABEL:
    case VOL_LABEL:
        if (!verbose) break;
        // Decoding stores the label in the device: a verbose dump replaces dev->VolHdr, whereas
        // the brief one leaves it alone.
        unser_volume_label(dev, record);
        dump_volume_label(dev);
        return;
    case SOS_LABEL:
    case EOS_LABEL: verbose ? dump_session_label(record, kind) : dump_session_briefly(dev, record, kind); return;
    case EOT_LABEL:
        if (verbose) PMSG(-1, "Dozuze \"End of Tape\" label found.\n");
        return;
    }
    // Reached by volume labels in brief mode, and by end of media and unknown indexes in both
    // modes. Only the record's header is used here; its data is not decoded.
    PMSG(-1, "%s Record: File:blk=%u:%u SessId=%d SessTime=%d JobId=%d DataLen=%d\n", kind, dev->file.get(),
         dev->block_num.get(), record->VolSessionId, record->VolSessionTime, record->Stream, record->data_len);
}
