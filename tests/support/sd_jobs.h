// Whole backups and restores through the storage daemon of sd_harness.h: a director that answers from a small catalog,
// and a file daemon that sends records and fetches them back.
//
//    Catalog catalog;
//    Backup backup(catalog, "job.1", "disk1");            // the device is reserved, the session open
//    send_records(*backup.file, records);
//    backup.finish();                                     // backup.end is the daemon's end line
//    Restore restore(catalog, catalog.bootstrap("job.1", {{1, 9}}), "disk1");
//    Records back = restore.fetch();
#pragma once

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <map>
#include <mutex>
#include <random>
#include <sstream>

#include "sd_harness.h"

namespace sd_harness {

// Plays both partners of the storage daemon for whole jobs: the director, with a catalog kept in
// memory, and the file daemon that sends or fetches records. A Catalog is shared by the jobs of a
// test, holds its volumes and sessions under one mutex, and answers the daemon's requests line by
// line. JobLink opens a job and reserves its device on the caller's thread; from run() on, its own
// thread reads that connection, so the results are to be read after wait_for_end. Backup and
// Restore add the file daemon's connection, and the stretches and sessions that a backup leaves in
// the catalog become the bootstrap of a restore.
struct Piece {
    int32_t index, stream;
    std::string data;
    bool operator==(const Piece&) const = default;
};
using Records = std::vector<Piece>;
using Ranges = std::vector<std::pair<uint32_t, uint32_t>>;

// Takes one draw for each byte, so the same generator state gives the same bytes, zeros included.
inline std::string bytes(std::mt19937& random, size_t length) {
    std::string text(length, 0);
    for (char& c : text) c = static_cast<char>(random());
    return text;
}

// Files with attributes, some pieces of data and a digest.
inline Records files(uint32_t seed, int32_t count, size_t longest) {
    // Everything below is drawn from this generator, so equal arguments give equal records, and a
    // test can build the expected ones again.
    std::mt19937 random(seed);
    Records records;
    for (int32_t index = 1; index <= count; index++) {
        // With seed 7, file 2 begins "2 3 /7/2". The zero bytes after it are added as chars,
        // because a literal "\0" would add nothing.
        std::string name = std::to_string(index) + " 3 /" + std::to_string(seed) + "/" + std::to_string(index);
        records.push_back({index, STREAM_UNIX_ATTRIBUTES, name + '\0' + "stat" + '\0' + '\0' + '\0'});
        // The number of pieces is drawn once, 0 to 3, so some files have no data at all. `longest`
        // must not be 0, since it is a divisor here.
        for (unsigned pieces = random() % 4; pieces > 0; pieces--) {
            records.push_back({index, STREAM_FILE_DATA, bytes(random, 1 + random() % longest)});
        }
        // Random bytes of a digest's length; they aren't computed from the data.
        records.push_back({index, STREAM_MD5_DIGEST, bytes(random, 16)});
    }
    return records;
}

// --- The catalog ----------------------------------------------------------------------------------------------------

class Catalog {
public:
    // Where one run of a job's files lies on one volume, from one CreateJobMedia. Both addresses
    // hold the file number in the upper 32 bits and the block in the lower.
    struct Stretch {
        std::string job, volume;
        uint32_t first, last;
        uint64 start, end;
    };
    // Copied into a volume's record when the volume is made, so a later change affects only
    // volumes made after it.
    uint64 max_volume_bytes = 0;
    // 0 sets no limit. It is compared each time a volume is considered, so a change counts for
    // existing volumes too.
    std::atomic<unsigned long> max_volume_jobs = 0; // a volume that as many have written to is used up
    bool has_operator = true;                       // without one, a job that asks for a volume is cancelled
    std::string prefix = "Vol";                     // of new volumes
    std::atomic<bool> makes_volumes = true;
    // With 2, the first two offers stay good and the volume of the third is marked "Full"; the
    // count is then -1 and no further volume is filled.
    int offers = -1;                // after so many, somebody else fills the volume that was offered; -1: nobody does
    std::vector<Stretch> stretches; // read them when no job runs
    std::string spool_size;         // "0" or more: the jobs spool their data, which is told to them
    bool reads_files = true;        // the director is on the daemon's own host
    bool cancels_at_end = false;    // each job, when its attributes are to be read

    // Answers one "CatReq" line.
    std::string answer(const std::string& request) {
        // Held for the whole answer. The private helpers rely on it and take no lock themselves;
        // the mutex isn't recursive, so nothing below may call a public method that locks.
        std::lock_guard guard(mutex_);
        std::map<std::string, std::string> fields;
        std::istringstream words(request);
        std::string command;
        // Words with "=" become fields, and the last word without one is the command: in "CatReq
        // Job=a CreateJobMedia FirstIndex=1" that replaces "CatReq" by "CreateJobMedia". Values
        // can't contain blanks.
        for (std::string word; words >> word;) {
            size_t equals = word.find('=');
            if (equals == std::string::npos) command = word;
            fields[word.substr(0, equals)] = equals == std::string::npos ? "" : word.substr(equals + 1);
        }
        if (fields.contains("FindMedia")) {
            Volume* volume = appendable(std::stoul(fields["FindMedia"]));
            return volume ? offer(*volume) : "1901 No Media.\n";
        }
        if (command == "CreateJobMedia") {
            // The field has to be there and be a number, because std::stoul throws on an empty
            // string.
            auto number = [&](const char* name) { return static_cast<uint32_t>(std::stoul(fields[name])); };
            // Widened before the shift, which would be undefined for 32 bits. File 1 and block 5
            // give 4294967301.
            uint64 start = uint64{number("StartFile")} << 32 | number("StartBlock");
            uint64 end = uint64{number("EndFile")} << 32 | number("EndBlock");
            // A MediaId is a volume's position plus one, which holds because volumes are only ever
            // appended.
            stretches.push_back({fields["Job"], volumes_.at(number("MediaId") - 1).at("VolName"), number("FirstIndex"),
                                 number("LastIndex"), start, end});
            return "1000 OK CreateJobMedia\n";
        }
        for (auto& volume : volumes_) {
            if (volume["VolName"] != fields["VolName"]) continue;
            if (command == "UpdateMedia") {
                for (const auto& [name, value] : fields) {
                    // Only fields that the record already has are taken over, which keeps the
                    // job's name and the command word out of it.
                    if (volume.contains(name)) volume[name] = value;
                }
            }
            // Comes after the update, so a request that both updates and asks to write is judged
            // by the new values.
            if (fields["write"] == "1" && !is_appendable(volume)) {
                return "1998 Volume \"" + fields["VolName"] + "\" catalog status is " + volume["VolStatus"] + ".\n";
            }
            // Only a request to write counts as an offer; a mere query leaves `offers` alone.
            return fields["write"] == "1" ? offer(volume) : volume_line(volume);
        }
        return "1997 Volume \"" + fields["VolName"] + "\" not in catalog.\n";
    }

    // Has to happen before bootstrap() is asked for this job, which writes the id and time into
    // each section.
    void note_session(const std::string& job, uint32_t id, uint32_t time) {
        std::lock_guard guard(mutex_);
        sessions_[job] = {id, time};
    }
    std::pair<uint32_t, uint32_t> session(const std::string& job) { // id and time
        std::lock_guard guard(mutex_);
        return sessions_[job];
    }
    // A field of a volume's record, such as "VolStatus".
    std::string get(const std::string& volume, const std::string& field) {
        std::lock_guard guard(mutex_);
        for (auto& each : volumes_) {
            if (each["VolName"] == volume) return each[field];
        }
        return "";
    }
    // Does nothing when there is no such volume; a field that the record lacks is added.
    void set(const std::string& volume, const std::string& field, const std::string& value) {
        std::lock_guard guard(mutex_);
        for (auto& each : volumes_) {
            if (each["VolName"] == volume) each[field] = value;
        }
    }
    // A volume in a tape library.
    void add_volume(const std::string& name, int slot) {
        std::lock_guard guard(mutex_);
        Volume& volume = add(name);
        volume["Slot"] = std::to_string(slot);
        volume["InChanger"] = "1";
    }
    std::vector<std::string> volumes() {
        std::lock_guard guard(mutex_);
        std::vector<std::string> names;
        for (auto& volume : volumes_) names.push_back(volume["VolName"]);
        return names;
    }

    // What a director writes to have these files of the job restored.
    std::string bootstrap(const std::string& job, const Ranges& wanted) {
        std::lock_guard guard(mutex_);
        std::string text;
        for (const Stretch& stretch : stretches) {
            if (stretch.job != job) continue;
            std::string indexes;
            uint32_t count = 0;
            for (auto [first, last] : wanted) {
                // Cuts the wanted range to the stretch. For files 3 to 8 on the volume and {1, 4},
                // {7, 9} wanted, this gives 3-4 and 7-8 with a count of 4.
                first = std::max(first, stretch.first);
                last = std::min(last, stretch.last);
                if (first > last) continue;
                indexes += "FileIndex=" + std::to_string(first) + "-" + std::to_string(last) + "\n";
                count += last - first + 1;
            }
            // A volume that holds none of the wanted files gets no section, so it isn't asked for.
            if (count == 0) continue;
            text += "Storage=\"sd\"\nVolume=\"" + stretch.volume +
                    "\"\nMediaType=\"Disk\"\nVolSessionId=" + std::to_string(sessions_[job].first) +
                    "\nVolSessionTime=" + std::to_string(sessions_[job].second) +
                    "\nVolAddr=" + std::to_string(stretch.start) + "-" + std::to_string(stretch.end) + "\n" + indexes +
                    "Count=" + std::to_string(count) + "\n";
        }
        return text;
    }

private:
    using Volume = std::map<std::string, std::string>;
    std::mutex mutex_;
    std::vector<Volume> volumes_;
    std::map<std::string, std::pair<uint32_t, uint32_t>> sessions_; // id and time, by job

    // Also brings the status up to date: a volume in "Append" that has reached the job limit
    // becomes "Used" here, when somebody asks, and not when its last job ends. "Recycle" isn't
    // subject to the limit.
    bool is_appendable(Volume& volume) const {
        if (max_volume_jobs != 0 && std::stoul(volume["VolJobs"]) >= max_volume_jobs &&
            volume["VolStatus"] == "Append") {
            volume["VolStatus"] = "Used";
        }
        return volume["VolStatus"] == "Append" || volume["VolStatus"] == "Recycle";
    }
    // Finds the usable volume with this number, counted from 1, and makes new ones until there are
    // enough: number 3 in an empty catalog makes three. The pointer is good only until the next
    // add(), which may move the vector's elements.
    Volume* appendable(unsigned long number) {
        for (;;) {
            unsigned long seen = 0;
            // Volumes that have a slot but are out of the library are counted last. The count goes
            // on from the first round to the second, so they are reached only after all others.
            for (const bool is_missing : {false, true}) { // from the library
                for (Volume& volume : volumes_) {
                    if ((volume["Slot"] != "0" && volume["InChanger"] == "0") != is_missing) continue;
                    if (is_appendable(volume) && ++seen == number) return &volume;
                }
            }
            // The caller turns this into "1901 No Media."
            if (!makes_volumes) return nullptr;
            char name[50];
            // Numbered by the size of the catalog, including volumes added by hand: after one
            // add_volume, the next is "Vol-0002".
            snprintf(name, sizeof(name), "%s-%04zu", prefix.c_str(), volumes_.size() + 1);
            add(name);
        }
    }
    // The reference is good only until the next call. A new volume is always appendable, having no
    // jobs yet, and the loop in appendable() needs that to come to an end.
    Volume& add(const std::string& name) {
        volumes_.push_back({{"VolName", name},
                            {"VolStatus", "Append"},
                            {"MediaId", std::to_string(volumes_.size() + 1)},
                            {"MaxVolBytes", std::to_string(max_volume_bytes)},
                            {"MaxVolJobs", std::to_string(max_volume_jobs)}});
        // Besides giving start values, this settles which counters UpdateMedia can change, since
        // it ignores fields that don't exist.
        for (const char* counter : {"VolJobs", "VolFiles", "VolBlocks", "VolBytes", "VolMounts", "VolErrors",
                                    "VolWrites", "Slot", "InChanger", "VolReadTime", "VolWriteTime", "VolParts"}) {
            volumes_.back()[counter] = "0";
        }
        return volumes_.back();
    }

    std::string offer(Volume& volume) {
        // Written before the status changes: the daemon is still told the old status, and learns
        // that the volume is full only when it asks again.
        std::string line = volume_line(volume);
        if (offers >= 0 && offers-- == 0) volume["VolStatus"] = "Full";
        return line;
    }
    static std::string volume_line(const Volume& volume) {
        std::string line = "1000 OK";
        static constexpr const char* fields[] = {
            "VolName",    "VolJobs",     "VolFiles",    "VolBlocks",        "VolBytes",     "VolMounts",
            "VolErrors",  "VolWrites",   "MaxVolBytes", "VolCapacityBytes", "VolStatus",    "Slot",
            "MaxVolJobs", "MaxVolFiles", "InChanger",   "VolReadTime",      "VolWriteTime", "EndFile",
            "EndBlock",   "VolParts",    "LabelType",   "MediaId",          "ScratchPoolId"};
        for (const char* name : fields) {
            auto found = volume.find(name);
            // Fields that aren't in the record, such as EndFile in a new volume, are sent as 0.
            line += std::string(" ") + name + "=" + (found == volume.end() ? "0" : found->second);
        }
        return line + "\n";
    }
};

// --- Jobs -----------------------------------------------------------------------------------------------------------

// The director's side of one job. A thread answers the daemon from "run" to the end line.
class JobLink : public DirectorLink {
public:
    JobLink(Catalog& catalog, const std::string& job, int type, int level = 'F') : job(job), catalog_(catalog) {
        // One counter for all jobs of the process, so their ids differ even when several start at
        // once; the first is 1001.
        static std::atomic<uint32_t> last_id = 1000;
        uint32_t session = 0, session_time = 0;
        char reply_key[1001] = "";
        std::string line = job_line(++last_id, job, type);
        // job_line() writes a fixed level, which is replaced by the character's number: 'I' gives
        // "level=73".
        line.replace(line.find("level=70"), 8, "level=" + std::to_string(level));
        if (!catalog.spool_size.empty()) {
            line.replace(line.find("SpoolData=0"), 11, "SpoolData=1");
            line.replace(line.find("SpoolSize=0"), 11, "SpoolSize=" + catalog.spool_size);
        }
        send(line);
        // If the daemon refuses the job or doesn't answer, the key stays empty and the session 0.
        bsscanf(next_line().c_str(), "3000 OK Job SDid=%u SDtime=%u Authorization=%s\n", &session, &session_time,
                reply_key);
        key = reply_key;
        catalog.note_session(job, session, session_time);
    }
    // The thread uses this object and its socket, so it has to end before either goes away;
    // destroying a std::thread that is still joinable would also end the program.
    ~JobLink() { wait_for_end(); }

    // The answer to "use storage".
    std::string use_device(const std::string& device, bool append) {
        // Call it before run(): it reads the answer itself, and two threads must not read from one
        // connection.
        send("use storage=sd media_type=Disk pool_name=Default pool_type=Backup append=" + std::to_string(append) +
             " copy=0 stripe=0\n");
        send("use device=" + device + "\n");
        socket->signal(BNET_EOD);
        socket->signal(BNET_EOD);
        return next_line();
    }
    std::string send_bootstrap(const std::string& text) {
        send("bootstrap");
        socket->start_gathering();
        std::istringstream lines(text);
        // getline takes the newline off, so it is put back; each line goes as a message of its
        // own.
        for (std::string line; std::getline(lines, line);) send(line + "\n");
        socket->signal(BNET_EOD);
        socket->stop_gathering();
        return next_line();
    }
    void run() {
        send("run");
        server_ = std::thread([this] {
            // `end` takes each answer in turn and so finishes as the "3099" line. If the
            // connection ends or is silent for 60 seconds, the loop stops and `end` keeps what
            // came before, which is_flawless() doesn't accept.
            for (std::string line; !end.starts_with("3099 "); end = line) {
                line = next_line();
                if (line.empty()) break;
            }
        });
    }
    // Goes over a second director's connection, because this one may be in the middle of an
    // exchange; the job's own thread calls it too.
    void cancel() { DirectorLink().ask("cancel Job=" + job + "\n"); }
    void wait_for_end() {
        // Not joinable before run() or after an earlier wait, so it may be called repeatedly, as
        // finish() and then the destructor do.
        if (server_.joinable()) server_.join();
    }
    bool is_flawless() const {
        // The blanks and the newline make the whole value count: " JobErrors=0\n" can't match part
        // of a longer number.
        return end.find(" JobStatus=84 ") != std::string::npos && end.find(" JobErrors=0\n") != std::string::npos;
    }
    bool has_message(std::string_view text) const {
        return std::any_of(messages.begin(), messages.end(),
                           [&](const std::string& line) { return line.find(text) != std::string::npos; });
    }

    std::string job, key;
    std::string end; // "3099 Job ..."; read it after wait_for_end
    // Whole messages, whether they came one by one as "UpdCat" or together in the file that
    // "BlastAttr" names.
    std::vector<std::string> attributes;

private:
    Catalog& catalog_;
    std::thread server_;

    bool read_attributes(const std::string& request) {
        // The name runs to the end of the line, so it may contain blanks; the last character, the
        // newline, is dropped.
        std::string name = request.substr(request.find("File=") + 5);
        name.pop_back();
        std::ifstream file(name, std::ios::binary);
        if (!catalog_.reads_files || !file) return false;
        // Each message follows its length, four bytes in network order: 00 00 00 05 and then five
        // bytes. A message cut short makes the result false, but those before it stay in
        // `attributes`.
        for (char head[4]; file.read(head, 4);) {
            uint32_t length;
            memcpy(&length, head, 4);
            std::string message(ntohl(length), 0);
            if (!file.read(message.data(), static_cast<std::streamsize>(message.size()))) return false;
            attributes.push_back(message);
        }
        return true;
    }

    // The next line that is an answer; everything else is served here.
    std::string next_line(int seconds = 60) {
        for (;;) {
            Message message = receive(seconds);
            // The time limit is for each message and not for the whole wait, so a job that keeps
            // sending can take longer than `seconds`.
            if (message.signal == NOTHING || message.signal == LOST || message.signal == BNET_TERMINATE) return "";
            if (message.signal != 0 || message.text.starts_with("Status Job=")) continue;
            if (message.text.starts_with("CatReq ")) {
                send(catalog_.answer(message.text));
            } else if (message.text.starts_with("UpdCat ")) {
                attributes.push_back(message.text);
            } else if (message.text.starts_with("BlastAttr ") && catalog_.cancels_at_end) {
                // The request gets no reply here. This case has to stand before the general one
                // for "BlastAttr", which would answer it.
                cancel();
            } else if (message.text.starts_with("BlastAttr ")) {
                send(read_attributes(message.text) ? "1000 OK BlastAttr\n" : "1990 ERROR BlastAttr\n");
            } else if (message.text.starts_with("Jmsg ")) {
                messages.push_back(message.text);
                if (!catalog_.has_operator && message.text.find("Please ") != std::string::npos) cancel();
            } else {
                return message.text;
            }
        }
    }
};

inline void send_records(FileLink& file, const Records& records) {
    BSOCK* socket = file.socket;
    socket->start_gathering();
    for (size_t i = 0; i < records.size(); i++) {
        const Piece& piece = records[i];
        // Neighbouring pieces with the same index and stream share one header: data pieces D1 and
        // D2 of file 1 go as one header, two messages and one end of record.
        bool is_new = i == 0 || records[i - 1].index != piece.index || records[i - 1].stream != piece.stream;
        if (is_new && i > 0) socket->end_record();
        if (is_new) socket->fsend("%d %d 0", piece.index, piece.stream);
        socket->send_data(piece.data.data(), static_cast<int32_t>(piece.data.size()));
    }
    // The loop closes a record only when the next begins, so the last is closed here. Without
    // records, only the end signal is sent.
    if (!records.empty()) socket->end_record();
    socket->signal(BNET_EOD);
    socket->stop_gathering();
}

// Runs a backup whose device is reserved. Returns the answer to the data.
inline std::string back_up(JobLink& job, const Records& records) {
    // Must run before data flows, so that somebody answers the daemon's catalog requests
    // meanwhile.
    job.run();
    FileLink file(job.job, job.key);
    file.ask("append open session\n");
    file.send("append data 1\n");
    std::string answer = file.receive(60).text;
    if (answer == "3000 OK data\n") {
        send_records(file, records);
        answer = file.receive(60).text;
    }
    // Closed without ending the session by commands, unlike Backup::finish(), and before the wait,
    // so that the daemon isn't left with an open file connection.
    file.close();
    job.wait_for_end();
    return answer;
}

class Backup : public JobLink {
public:
    // `connected`: a connection of the file daemon's own, such as one over the network.
    Backup(Catalog& catalog, const std::string& job, const std::string& device, BSOCK* connected = nullptr)
        : JobLink(catalog, job, 'B') {
        used = use_device(device, true);
        // After use_device(), which reads its own answer, and before the file daemon connects, so
        // that catalog requests are served from then on.
        run();
        file = std::make_unique<FileLink>(job, key, connected);
        file->ask("append open session\n");
        started = file->ask("append data 1\n");
    }
    // Ends the session as a file daemon does. Returns the answer to the data.
    std::string finish() {
        // Expects that the records have been sent, as this is the answer to them. Call it once:
        // close() leaves no socket to send on. After any other answer than success, the session's
        // closing commands are left out.
        std::string answer = file->receive().text;
        if (answer == "3000 OK append data\n") {
            file->ask("append end session 1\n");
            file->ask("append close session 1\n");
            file->receive();
            file->socket->signal(BNET_TERMINATE);
        }
        file->close();
        wait_for_end();
        return answer;
    }
    std::string store(const Records& records) {
        send_records(*file, records);
        return finish();
    }

    std::string used, started;
    // Destroyed before the base class waits for the end of the job, so a backup that is dropped
    // without finish() first hangs up as a file daemon.
    std::unique_ptr<FileLink> file;
};

// The records up to the signal that ends them.
inline Records fetch_records(FileLink& file) {
    Records records;
    for (;;) {
        Message head = file.receive();
        // Any signal ends the records, also the one for silence or a lost connection, so a caller
        // sees a broken transfer only by comparing what came.
        if (head.signal != 0) return records;
        uint32_t session, time, length;
        Piece piece;
        if (bsscanf(head.text.c_str(), "rechdr %ld %ld %ld %ld %ld", &session, &time, &piece.index, &piece.stream,
                    &length) != 5) {
            return records;
        }
        piece.data = file.receive().text;
        // A piece whose size differs from its header is dropped together with all that would
        // follow, so no partial piece gets into the result.
        if (piece.data.size() != length) return records;
        records.push_back(std::move(piece));
    }
}

class Restore : public JobLink {
public:
    Restore(Catalog& catalog, const std::string& bootstrap, const std::string& device, BSOCK* connected = nullptr)
        : JobLink(catalog, next_name(), 'R') {
        // The bootstrap goes first, then the device; both read their answers here and so have to
        // come before run().
        accepted = send_bootstrap(bootstrap);
        used = use_device(device, false);
        run();
        file = std::make_unique<FileLink>(job, key, connected);
        file->ask("read open session = DummyVolume 1 2 0 0 0 0\n");
        started = file->ask("read data 1\n");
    }
    // Everything that comes, and the end of the session.
    Records fetch() {
        Records records;
        // When the daemon refuses to read, the result is empty, but the session is still closed
        // and the job awaited.
        if (started == "3000 OK data\n") records = fetch_records(*file);
        finish();
        return records;
    }
    // Already called by fetch(), so call one of the two, and once: afterwards there is no socket
    // to send on.
    void finish() {
        file->ask("read close session 1\n");
        file->receive();
        file->socket->signal(BNET_TERMINATE);
        file->close();
        wait_for_end();
    }

    std::string accepted, used, started;
    std::unique_ptr<FileLink> file;

private:
    // Static, because it is called for the base class's argument before this object exists.
    // Distinct names keep the sessions of several restores apart in the catalog, which stores them
    // by job.
    static std::string next_name() {
        static std::atomic<int> number = 0;
        return "restore." + std::to_string(++number);
    }
};

// --- Volumes, to be damaged -----------------------------------------------------------------------------------------

inline std::string read_file(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    // A file that can't be opened gives an empty string, just as an empty file does.
    return {std::istreambuf_iterator<char>(file), {}};
}
inline void write_file(const std::string& path, const std::string& content) {
    // The stream is a temporary, closed at the end of this statement, so the new content is
    // written out before the function returns.
    std::ofstream(path, std::ios::binary | std::ios::trunc) << content;
}

} // namespace sd_harness
