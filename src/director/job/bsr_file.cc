// Bootstrap records as the files that storage daemons read, and as the list of volumes that an operator sees before a
// restore. One block for each stretch of a volume:
//
//    Storage="File"                  which storage daemon; only the director reads this line
//    Volume="Vol0001"
//    MediaType="Disk"
//    FileRegex=^/etc                 when there is one
//    Device="Disk1"                  of the Storage, when it is configured
//    Slot=3                          in an autochanger
//    VolSessionId=7
//    VolSessionTime=1700000000
//    VolAddr=200-5000
//    FileIndex=3-5                   one line for each wanted range
//    Exclude=4 /etc/a%20link         its name is left out: it is read for the data of this link (linked_data.h)
//    Count=3
//
// Backups in a cloud have no such blocks: their file lists the objects, a line for each. A name with a line break in it,
// and one that begins with a '%', stands coded behind a '%'.
#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdarg>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "applog/clog.h"
#include "director/console/console.h"
#include "director/job/bootstrap.h"
#include "director/job/restore_check.h"
#include "lib/core/memory.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/lex.h"
#include "lib/text/scan.h"

namespace {

// Every record in the order in which it is to be read: that of the list of JobIds, or of the chain when there is none.
template<class F>
void for_each_record(const BootstrapRequest& request, F use) {
    // With a list, a record whose job isn't in it is passed over, and a job that it names twice is
    // visited twice.
    if (!request.JobIds || !*request.JobIds) {
        for (RBSR* record = request.bsr; record; record = record->next) use(record);
        return;
    }
    const char* position = request.JobIds;
    for (uint32_t JobId; get_next_jobid_from_list(&position, &JobId) > 0;) {
        for (RBSR* record = request.bsr; record; record = record->next) {
            if (record->JobId == JobId) use(record);
        }
    }
}

// A name as one word of a line: "%20" stands for a blank.
std::string coded_name(std::string_view name) {
    std::string coded;
    for (const char letter : name) {
        // Plain char may be signed, and the bytes of UTF-8 letters would then compare as less than
        // a blank. As unsigned they pass uncoded, while "a b;c" becomes "a%20b%3Bc".
        const auto byte = static_cast<unsigned char>(letter);
        if (byte > ' ' && byte != 0x7F && !strchr("%\"#;{}", letter)) {
            coded += letter;
        } else {
            char text[4];
            bsnprintf(text, sizeof(text), "%%%02X", byte);
            coded += text;
        }
    }
    return coded;
}

// The reverse of coded_name: "a%20link" becomes "a link". A '%' with fewer than two characters
// behind it, or with no hexadecimal digit next to it, stands for itself.
std::string decoded_name(std::string_view coded) {
    std::string name;
    for (size_t i = 0; i < coded.size(); i++) {
        unsigned byte = 0;
        if (coded[i] == '%' && i + 2 < coded.size() &&
            std::from_chars(coded.data() + i + 1, coded.data() + i + 3, byte, 16).ec == std::errc()) {
            name += static_cast<char>(byte);
            i += 2;
        } else {
            name += coded[i];
        }
    }
    return name;
}

// Empty for a storage without a name, one that isn't configured and one without devices;
// write_place then leaves out the Device line.
std::string first_device(UAContext* ua, const char* storage) {
    if (!*storage) return "";
    const auto* store = reinterpret_cast<const STORE*>(find_resource(ua->jcr->config, R_STORAGE, storage));
    return store && store->device && !store->device->empty() ? static_cast<const char*>(store->device->get(0)) : "";
}

// --- Blocks ---------------------------------------------------------------------------------------------------------

class BlockWriter {
public:
    // The request is held by reference, because writing can set its store and changes the
    // stretches in its records, which display_bsr_info shows afterwards.
    BlockWriter(UAContext* ua, BootstrapRequest& request, FILE* file) : ua_(ua), request_(request), file_(file) {}

    // The number of files.
    uint32_t write() {
        for_each_record(request_, [this](RBSR* record) {
            // These three follow one job through its stretches, so they start afresh with each
            // record.
            last_index_ = begin_ = 0;
            range_ = record->FileIndexes;
            for (int i = 0; i < record->NumVolParams; i++) write_stretch(record, record->VolParams[i]);
        });
        return total_;
    }

private:
    void write_stretch(const RBSR* record, VOL_PARAMS& part) {
        auto first = static_cast<int32_t>(part.FirstIndex), last = static_cast<int32_t>(part.LastIndex);
        // range_ moves only forward while the stretches come in order, which spares a search from
        // the front for each. A stretch that begins earlier than the last one sends it back to the
        // first range.
        if (first < begin_) range_ = record->FileIndexes; // as a rule they come in order
        begin_ = first;
        while (range_ && range_->last < first) range_ = range_->next;
        // A copy does the walking below, because the same wanted range may reach into the next
        // stretch as well.
        const RBSR_RANGE* range = range_;
        // No wanted range touches this stretch. The emptied name tells display_bsr_info to leave
        // it out, so that list fits the choice only after write() has run.
        if (!range || range->first > last) {
            *part.VolumeName = 0; // nothing of it is read
            return;
        }
        // Looked for only when a stretch is really to be read. Once the request has a store, the
        // later stretches use that one.
        if (!request_.store) {
            find_storage_resource(ua_, request_, part.Storage, part.MediaType);
            LOGMSG(AL_DEBUG, "find_storage_resource:%s.", part.Storage);
        }
        // Has to precede write_place, which prints the Storage and looks up its device.
        replace_missing_storage(part);
        write_place(record, part);
        uint32_t count = 0;
        // Ranges are cut to the stretch: wanted 3-10 with stretches 1-5 and 5-12 gives 3-5 with
        // Count=3, then 5-10 with Count=6.
        for (; range && range->first <= last; range = range->next) {
            count += write_range(std::max(range->first, first), std::min(range->last, last));
        }
        if (record->linked_data) {
            auto& data = *record->linked_data;
            // Only the links within this stretch. Their files stay in the FileIndex lines and in
            // Count; one with an empty name was chosen itself and gets no Exclude.
            for (auto file = data.lower_bound(first); file != data.end() && file->first <= last; ++file) {
                if (file->second.empty()) continue;
                fprintf(file_, "Exclude=%d %s\n", file->first, coded_name(file->second).c_str());
            }
        }
        fprintf(file_, "Count=%u\n", count);
        total_ += count;
    }

    // Volumes outlive the name of their Storage: then one that has the same media reads them.
    void replace_missing_storage(VOL_PARAMS& part) {
        const ConfigGeneration* config = ua_->jcr->config;
        if (!*part.Storage || !request_.store || find_resource(config, R_STORAGE, part.Storage)) return;
        auto has_media = [&part](const STORE* store) { return strcmp(store->mediatype, part.MediaType) == 0; };
        // The request's store is tried first, then the configured ones until one has the media
        // type. When none has it, the request's store remains the choice.
        const STORE* chosen = request_.store;
        for (RES* res = first_resource(config, R_STORAGE); res && !has_media(chosen); res = res->next) {
            const auto* store = reinterpret_cast<const STORE*>(res);
            if (has_media(store)) chosen = store;
        }
        // Changed in the record itself, so that display_bsr_info names the same storage as the
        // file.
        bstrncpy(part.Storage, chosen->hdr.name);
    }

    void write_place(const RBSR* record, const VOL_PARAMS& part) {
        fprintf(file_, "Storage=\"%s\"\nVolume=\"%s\"\nMediaType=\"%s\"\n", part.Storage, part.VolumeName,
                part.MediaType);
        if (record->fileregex) {
            // The expression comes from the operator and must stay on its line: "." finds a line break as well.
            std::string pattern = record->fileregex;
            std::replace(pattern.begin(), pattern.end(), '\n', '.');
            fprintf(file_, "FileRegex=%s\n", pattern.c_str());
        }
        std::string device = first_device(ua_, part.Storage);
        if (!device.empty()) fprintf(file_, "Device=\"%s\"\n", device.c_str());
        if (part.Slot > 0) fprintf(file_, "Slot=%d\n", part.Slot);
        fprintf(file_, "VolSessionId=%u\nVolSessionTime=%u\nVolAddr=%llu-%llu\n", record->VolSessionId,
                record->VolSessionTime, part.StartAddr, part.EndAddr);
    }

    uint32_t write_range(int32_t first, int32_t last) {
        first == last ? fprintf(file_, "FileIndex=%d\n", first) : fprintf(file_, "FileIndex=%d-%d\n", first, last);
        // With 3-10 wanted from stretches 1-5 and 5-12, file 5 is in both counts, and the total is
        // 3 - 1 + 6 = 8. The earlier stretch has added at least 1, so the unsigned total can't
        // wrap round.
        if (first == last_index_) total_--; // the file began in the job's previous stretch
        last_index_ = last;
        return static_cast<uint32_t>(last - first) + 1;
    }

    UAContext* ua_;
    BootstrapRequest& request_;
    FILE* file_;
    uint32_t total_ = 0;
    int32_t last_index_ = 0;            // written last for the current record
    int32_t begin_ = 0;                 // of its last stretch
    const RBSR_RANGE* range_ = nullptr; // the first one that reaches that
};

// --- Files ----------------------------------------------------------------------------------------------------------

std::string make_unique_restore_filename(UAContext* ua) {
    int argument = find_arg_with_value(ua, "bootstrap");
    // Set only for a name that is made up here, not for a file that the command named.
    ua->jcr->unlink_bsr = argument < 0;
    if (argument >= 0) return ua->argv[argument];
    static pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;
    static uint32_t uniq = 0;
    // Threads share the counter, and no two may get the same number. It begins at 1 again in a new
    // process, where create_file empties a file left under that name.
    MutexGuard guard(mutex);
    return std::string(working_directory) + "/" + my_name + ".restore." + std::to_string(++uniq) + ".bsr";
}

// The new, empty file, which the control job of the console keeps the name of. Null: the console knows why.
File create_file(UAContext* ua) {
    std::string name = make_unique_restore_filename(ua);
    if (!ua->jcr->RestoreBootstrap) ua->jcr->RestoreBootstrap = get_pool_memory(PM_FNAME);
    pm_strcpy(ua->jcr->RestoreBootstrap, name.c_str());
    File file(fopen(name.c_str(), "w+b"));
    if (!file) {
        berrno error;
        ua->error_msg("Unable to create bootstrap file %s. ERR=%s\n", name.c_str(), error.bstrerror());
    }
    return file;
}

// Closes the file. False: it lacks something, and the console knows.
bool finish(UAContext* ua, File file) {
    // Text may still sit in the buffer, so a full disk can show up as late as the flush; ferror
    // tells of writes that failed before.
    bool complete = fflush(file.get()) == 0 && !ferror(file.get());
    berrno error;
    // fclose stands first in the condition so that it runs for an incomplete file too. release()
    // keeps File from closing it a second time.
    if (fclose(file.release()) == 0 && complete) return true;
    ua->error_msg("%s: ERR=%s\n", ua->jcr->RestoreBootstrap, error.bstrerror());
    ua->error_msg("Error writing bsr file.\n");
    return false;
}

} // namespace

uint32_t write_bsr_file(UAContext* ua, BootstrapRequest& request) {
    // Stays set until file and catalog have both succeeded, so that each early return counts as a
    // failure. By it a caller tells a 0 after an error from a 0 because nothing is to be read.
    request.failed = true;
    File file = create_file(ua);
    if (!file) return 0;
    uint32_t count = BlockWriter(ua, request, file.get()).write();
    bool complete = finish(ua, std::move(file));
    // Asked even when the file couldn't be finished, before that failure ends the function.
    if (!note_files_without_volume(ua->jcr, ua->db, request.bsr)) {
        ua->error_msg("%s\n", db_strerror(ua->db));
        return 0;
    }
    if (!complete) return 0;
    request.failed = false;
    if (count == 0) {
        ua->info_msg("No files found to read. No bootstrap file written.\n");
        return 0;
    }
    ua->send_msg("Bootstrap records written to %s\n", ua->jcr->RestoreBootstrap);
    if (debug_wanted(10)) print_bsr(ua, request);
    return count;
}

int create_restore_bootstrap_file(DirJcr* jcr) {
    // Without JobIds the order of the chain holds, and with a null store write_stretch looks for
    // one.
    BootstrapRequest request = {};
    request.bsr = new_bsr();
    request.bsr->JobId = jcr->previous_jr.JobId;
    UAContext* ua = new_ua_context(jcr);
    int files = -1;
    if (complete_bsr(ua, request.bsr)) {
        // One range covers the whole job. A job with 0 files has no stretches after complete_bsr,
        // so nothing is chosen and the result is 0, not -1.
        RBSR_RANGE* all = new_findex();
        all->first = 1;
        all->last = static_cast<int32_t>(jcr->previous_jr.JobFiles);
        request.bsr->FileIndexes = all;
        jcr->ExpectedFiles = write_bsr_file(ua, request);
        if (!request.failed) files = static_cast<int>(jcr->ExpectedFiles);
    }
    // Reached after success and failure alike. free_bsr releases the range made above as well,
    // since the record owns it.
    close_db(ua);
    free_ua_context(ua);
    free_bsr(request.bsr);
    return files;
}

File open_bootstrap_file(DirJcr* jcr) {
    // The "e" keeps programs that this process executes from inheriting the open file.
    File file(fopen(jcr->RestoreBootstrap, "re"));
    if (!file) {
        berrno error;
        Jmsg(jcr, M_FATAL, 0, "Could not open bootstrap file %s: ERR=%s\n", jcr->RestoreBootstrap, error.bstrerror());
        jcr->setJobStatus(JS_ERROR_TERMINATED);
    }
    return file;
}

uint32_t print_bsr(UAContext* ua, BootstrapRequest& request, FILE* file) {
    return BlockWriter(ua, request, file).write();
}

// --- Reading blocks -------------------------------------------------------------------------------------------------

namespace {

// The lexer knows no jobs: the one to tell comes from caller_ctx, which must be set before the
// first token is read.
void tell_error(const char*, int, LEX* lexer, const char* format, ...) {
    char message[500];
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(message, sizeof(message), format, arguments);
    va_end(arguments);
    Jmsg(static_cast<DirJcr*>(lexer->caller_ctx), M_FATAL, 0, "Bootstrap file error: %s\nLine %d of file %s\n%s\n",
         message, lexer->line_no, lexer->fname, lexer->line);
}

// Takes the statements as storage daemons do (storage/volume/restore/bsr_parse.cc), and leaves it to them to refuse what
// is none.
class BlockReader {
public:
    BlockReader(DirJcr* jcr, LEX* lexer, BootstrapFile& file) : jcr_(jcr), lexer_(lexer), file_(file) {}

    // False: the job has a message.
    bool read() {
        while (lexer_->errors == 0) {
            const int token = lex_get_token(lexer_, T_EXPECT_SKIP_EOL);
            if (token == T_EOF || token == T_ERROR) break;
            // A copy, because the next token takes the place of this one in the lexer. A word
            // without a '=' behind it is passed over.
            const std::string keyword = lexer_->str;
            if (lex_get_token(lexer_, T_EXPECT_ANY) == T_EQUALS) take(keyword.c_str());
        }
        // A block ends where the next Volume begins; the last one has none behind it and is closed
        // here.
        end_block();
        return lexer_->errors == 0;
    }

private:
    // Both ends belong to the range, so one with equal ends means a single number, which is_one
    // looks for.
    struct Range {
        uint32_t first, last;
    };
    // What is gathered until the next Volume statement. Sessions and jobs are kept as lists of
    // ranges, since a statement may name several.
    struct Block {
        std::string volumes; // in quotes, with commas
        std::vector<Range> VolSessionId, VolSessionTime, JobId;
        IndexRanges FileIndex;
        std::vector<LinkedData> linked_data;
        bool is_counted = false, chooses_names = false;
    };

    void take(const char* keyword) {
        auto is = [keyword](const char* name) { return strcasecmp(keyword, name) == 0; };
        // The range readers return without scan_to_eol: they have already taken the token behind
        // the last number, as a rule the end of the line, and skipping again would lose the next
        // statement.
        if (is("VolSessionId")) return read_ranges([this](Range range) { block_.VolSessionId.push_back(range); });
        if (is("VolSessionTime")) return read_ranges([this](Range range) { block_.VolSessionTime.push_back(range); });
        if (is("JobId")) return read_ranges([this](Range range) { block_.JobId.push_back(range); });
        if (is("FileIndex")) return read_ranges([this](Range range) { block_.FileIndex.add(range.first, range.last); });
        if (is("Storage")) return read_storage();
        if (is("Volume")) return read_volumes();
        // Reads the rest of the line as raw text beside the lexer, which still has to skip it
        // below.
        if (is("Exclude")) read_linked_data(lexer_->line + lexer_->col_no);
        if (is("FileRegex")) block_.chooses_names = true;
        if (is("Count")) block_.is_counted = true;
        scan_to_eol(lexer_);
    }

    template<class F>
    void read_ranges(F use) {
        do {
            if (lex_get_token(lexer_, T_EXPECT_PINT32_RANGE) == T_ERROR) return;
            use({lexer_->pint32_val, lexer_->pint32_val2});
        } while (lex_get_token(lexer_, T_EXPECT_ANY) == T_COMMA);
    }

    void read_storage() {
        // Taken while the lexer still stands on this statement. The name goes straight to the file
        // and not to the block, because BlockWriter puts Storage in front of the Volume that
        // begins a block.
        const int32_t number = lexer_->line_no;
        if (lex_get_token(lexer_, T_EXPECT_STRING) != T_ERROR && *lexer_->str) {
            file_.storages.push_back({number, lexer_->str});
        }
    }

    // "A|B" are two of one block.
    void read_volumes() {
        if (lex_get_token(lexer_, T_EXPECT_STRING) == T_ERROR) return;
        // A further Volume closes the block before it. Statements ahead of the first Volume stay
        // in the first block.
        if (!block_.volumes.empty()) end_block();
        std::string_view names = lexer_->str;
        while (!names.empty()) {
            const std::string name(names.substr(0, names.find('|')));
            // The last name has no '|' behind it, and remove_prefix must not go beyond the end.
            names.remove_prefix(std::min(name.size() + 1, names.size()));
            block_.volumes += block_.volumes.empty() ? "'" : ",'";
            // Escaped and in quotes, as the list becomes part of a query: A|B turns into 'A','B'.
            block_.volumes.append(EscapedText(jcr_, jcr_->db, name.c_str()).c_str()) += "'";
        }
    }

    void read_linked_data(std::string_view text) {
        while (text.starts_with(' ')) text.remove_prefix(1);
        int32_t index = 0;
        // The text comes from a null-terminated line, so the character behind the number can be
        // read even at its end. Without a number it is the first character, which isn't a blank,
        // and the line is ignored.
        const char* blank = std::from_chars(text.data(), text.data() + text.size(), index).ptr;
        if (*blank != ' ') return; // a remark of somebody
        const std::string_view name(blank + 1);
        // The session's id and time are 0 until end_block fills them in. "4 /etc/a%20link" gives
        // index 4 and "/etc/a link".
        block_.linked_data.push_back({0, 0, index, decoded_name(name.substr(0, name.find_first_of("\r\n")))});
    }

    void end_block() {
        auto one_of = [](const char* column, const std::vector<Range>& ranges) {
            // VolSessionId=7 becomes " AND (VolSessionId BETWEEN 7 AND 7)". Several ranges are
            // joined with OR inside the brackets, and an empty list adds no condition.
            std::string any;
            for (const Range& range : ranges) {
                any += (any.empty() ? "" : " OR ") + std::string(column) + " BETWEEN " + std::to_string(range.first) +
                       " AND " + std::to_string(range.last);
            }
            return any.empty() ? any : " AND (" + any + ")";
        };
        std::string jobs = one_of("VolSessionId", block_.VolSessionId) +
                           one_of("VolSessionTime", block_.VolSessionTime) + one_of("JobId", block_.JobId);
        // A block that names neither session nor job stands for each job that has a stretch on its
        // volumes.
        if (jobs.empty() && !block_.volumes.empty()) {
            jobs =
                " AND JobId IN (SELECT JobMedia.JobId FROM JobMedia JOIN Media USING (MediaId) WHERE VolumeName IN (" +
                block_.volumes + "))";
        }
        // Cuts off the leading " AND ". The set drops repeats: a job with three blocks of the same
        // session leaves one condition.
        if (!jobs.empty()) file_.jobs.insert(jobs.substr(strlen(" AND ")));
        auto is_one = [](const std::vector<Range>& ranges) {
            return ranges.size() == 1 && ranges[0].first == ranges[0].last;
        };
        // File indexes count within one session, so a block with several sessions adds neither
        // files nor links.
        if (is_one(block_.VolSessionId) && is_one(block_.VolSessionTime)) {
            const uint32_t id = block_.VolSessionId[0].first, time = block_.VolSessionTime[0].first;
            if (block_.is_counted && !block_.chooses_names) {
                // The key has the time first and the id second, the other way round than
                // LinkedData below. Blocks of the same session add to the same ranges.
                for (const auto& [first, last] : block_.FileIndex) file_.files[{time, id}].add(first, last);
            }
            for (const LinkedData& data : block_.linked_data) {
                file_.linked_data.push_back({id, time, data.FileIndex, data.link});
            }
        }
        // Resets the flags too, so that a Count or FileRegex doesn't carry over to the next block.
        block_ = {};
    }

    DirJcr* jcr_;
    LEX* lexer_;
    BootstrapFile& file_;
    Block block_;
};

} // namespace

std::optional<BootstrapFile> read_bsr_file(DirJcr* jcr) {
    // Opened only as a test and closed at once, for the message and the status that a failure
    // gives the job. The lexer then opens the file by its name.
    if (!open_bootstrap_file(jcr)) return {};
    const std::string name = jcr->RestoreBootstrap;
    // A '|' in front would run it.
    LEX* lexer = lex_open_file(nullptr, ((name[0] == '|' ? "./" : "") + name).c_str(), tell_error);
    if (!lexer) return {};
    lexer->caller_ctx = jcr;
    lexer->options |= LEX_OPT_NO_INCLUDE;
    std::optional<BootstrapFile> file(std::in_place);
    const bool ok = BlockReader(jcr, lexer, *file).read();
    lex_close_all(lexer);
    // What was read before an error is dropped, so that no caller goes on with half a choice.
    if (!ok) file.reset();
    return file;
}

// --- Lists of objects -----------------------------------------------------------------------------------------------

std::string_view next_listed_name(std::string_view& list) {
    // "/a;b;/c;" gives "/a;b" first: behind its first ';' stands no '/', behind the second a new
    // path begins. "/d;/;" stays whole as "/d;/". A name that doesn't begin with '/' ends at its
    // first ';'.
    size_t end = list.find(';');
    // Whoever wants everything names nothing else: "/" alone stands behind the ';' of a folder's name.
    auto is_part_of_path = [&] {
        const std::string_view rest = list.substr(end + 1);
        return !rest.empty() && (rest[0] != '/' || rest == "/" || rest.starts_with("/;"));
    };
    while (list.starts_with('/') && end != std::string_view::npos && is_part_of_path()) end = list.find(';', end + 1);
    std::string_view name = list.substr(0, end);
    list.remove_prefix(std::min(name.size() + 1, list.size()));
    return name;
}

uint32_t write_cloud_bsr_file(UAContext* ua, BootstrapRequest& request, const char* list) {
    std::string_view rest = list ? list : "";
    if (LogWanted(AL_DEBUG)) {
        for (char character : rest) LOGMSG(AL_DEBUG, "*p:%c", character);
    }
    std::vector<std::string> names;
    while (!rest.empty()) {
        const std::string_view name = next_listed_name(rest);
        // Two ';' in a row or one in front leave an empty name, which would become an empty line
        // in the file.
        if (!name.empty()) names.emplace_back(name);
    }
    return write_cloud_bsr_file(ua, request, names);
}

uint32_t write_cloud_bsr_file(UAContext* ua, BootstrapRequest&, const std::vector<std::string>& names) {
    File file = create_file(ua);
    if (!file) return 0;
    for (const std::string& name : names) {
        // "%x" is written as "%%25x". A '%' further inside a plain name stays uncoded, since the
        // reader decodes only lines that begin with one.
        const bool is_plain = name[0] != '%' && name.find_first_of("\r\n") == name.npos;
        fprintf(file.get(), "%s\n", is_plain ? name.c_str() : ("%" + coded_name(name)).c_str());
    }
    return finish(ua, std::move(file)) ? static_cast<uint32_t>(names.size()) : 0;
}

std::optional<std::vector<std::string>> read_cloud_bsr_file(DirJcr* jcr) {
    File file = open_bootstrap_file(jcr);
    if (!file) return {};
    std::vector<std::string> names;
    POOL_MEM line(PM_MESSAGE);
    while (bfgets(*line.addr(), file.get())) {
        strip_trailing_newline(line.c_str());
        // The first '%' is just the mark and is cut off before decoding: "%%25x" gives "%x" again.
        names.push_back(*line.c_str() == '%' ? decoded_name(line.c_str() + 1) : line.c_str());
    }
    // The loop ends in the same way at the end of the file and at an error. A list cut short by an
    // error isn't returned.
    if (!ferror(file.get())) return names;
    berrno error;
    Jmsg(jcr, M_FATAL, 0, "Error reading bootstrap file %s: ERR=%s\n", jcr->RestoreBootstrap, error.bstrerror());
    return {};
}

// --- What an operator sees ------------------------------------------------------------------------------------------

void display_bsr_info(UAContext* ua, BootstrapRequest& request) {
    ua->send_msg("\n");
    ua->send_msg("The Job will require the following (*=>InChanger):\n"
                 "   Volume(s)                 Storage(s)                SD Device(s)\n"
                 "===========================================================================\n");
    std::vector<std::string> lines; // a volume may hold several stretches
    for_each_record(request, [&](const RBSR* record) {
        for (int i = 0; i < record->NumVolParams; i++) {
            const VOL_PARAMS& part = record->VolParams[i];
            if (!*part.VolumeName) continue;
            POOL_MEM line(PM_MESSAGE);
            // The star needs both, the volume in the changer and a slot other than 0.
            Mmsg(line, "%c%-25s %-25s %-25s", part.InChanger && part.Slot ? '*' : ' ', part.VolumeName, part.Storage,
                 first_device(ua, part.Storage).c_str());
            // Whole lines are compared, and the vector keeps them in the order in which the
            // volumes are to be read.
            if (std::find(lines.begin(), lines.end(), line.c_str()) == lines.end()) lines.push_back(line.c_str());
        }
    });
    for (const std::string& line : lines) ua->send_msg("   %s\n", line.c_str());
    if (lines.empty()) {
        ua->send_msg("No Volumes found to restore.\n");
    } else {
        ua->send_msg("\nVolumes marked with \"*\" are in the Autochanger.\n");
    }
    ua->send_msg("\n");
}
