// What the walk hands over, and nothing else, brings a tree back as it was.
#include <string>
#include <vector>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "findlib/attribs.h"
#include "findlib/create_file.h"
#include "findlib/find.h"
#include "findlib/system_name.h"
#include "findlib/tree.h"
#include "lib/core/pool.h"
#include "lib/job/attr.h"
#include "lib/job/jcr.h"

namespace {

// Saves a tree into records in memory and restores it from these alone, to show that the walk's
// packets hold enough to rebuild it. save() is the walk's callback and appends one Record per
// entry; restore() goes through them in the same order, so a hard link comes after the file it
// refers to. Where the files go is set in the job beforehand. Both tests share records, so the
// second clears it first.
struct Record {
    int type;
    std::string name, target, packet, data;
};
std::vector<Record> records;

int save(JCR*, FF_PKT* ff, bool) {
    // A folder is recorded at its end, after its contents, so that its times and mode are restored
    // when nothing more is created in it.
    if (ff->type == FT_DIRSTART) return 1;
    bool folder = ff->type == FT_DIREND;
    Record record = {ff->type, folder ? ff->link : ff->fname, folder ? "" : ff->link, "", ""};
    // The index is the position in records plus one, so the first entry has 1.
    ff->FileIndex = static_cast<int32_t>(records.size()) + 1;
    char packet[STAT_PACKET_SIZE];
    // The status travels as text, together with the index that a hard link refers to; restore()
    // gets both back from the packet.
    encode_stat(packet, &ff->statp, sizeof(ff->statp), ff->LinkFI, STREAM_FILE_DATA);
    record.packet = packet;
    if (ff->type == FT_REG) {
        binit(&ff->bfd);
        EXPECT_GE(open_current_file(ff, O_NOFOLLOW), 0);
        char buffer[1000];
        for (ssize_t count; (count = bread(&ff->bfd, buffer, sizeof(buffer))) > 0;) {
            record.data.append(buffer, static_cast<size_t>(count));
        }
        bclose(&ff->bfd);
    }
    records.push_back(record);
    return 1;
}

void restore(JCR* jcr) {
    ATTR* attr = new_attr(jcr);
    BFILE file;
    binit(&file);
    for (Record& record : records) {
        attr->type = record.type;
        attr->fname = record.name.data();
        attr->lname = record.target.data();
        decode_stat(record.packet.c_str(), &attr->statp, sizeof(attr->statp), &attr->LinkFI);
        build_attr_output_fnames(jcr, attr);
        // 'n' never replaces what is there, 'a' always does; the job's setting picks the rule.
        int result = create_file(jcr, attr, &file, jcr->keep_path_list ? 'n' : 'a');
        EXPECT_GE(result, CF_OPEN_FOR_DATA) << record.name;
        // Folders, links and the like give another result and have no data to write.
        if (result == CF_OPEN_FOR_DATA) {
            EXPECT_EQ(bwrite(&file, record.data.data(), record.data.size()), static_cast<ssize_t>(record.data.size()));
        }
        // Comes after the data, as writing would change the times again.
        EXPECT_TRUE(set_attributes(jcr, attr, &file)) << record.name;
    }
    free_attr(attr);
}

} // namespace

TEST(round_trip, of_a_tree_with_everything_in_it) {
    TemporaryTree source, target;
    source.folder("read-only/old");
    source.file("read-only/old/f", std::string(2500, 'x'));
    source.file("names \"of\" %s\n\xFF\x01", "bytes");
    source.file("empty", "");
    source.file("private-empty", "");
    source.folder("empty folder");
    link((source / "read-only/old/f").c_str(), (source / "another name").c_str());
    link((source / "read-only/old/f").c_str(), (source / "empty folder/../third name").c_str());
    symlink("read-only/old", (source / "to folder").c_str());
    symlink("/nowhere/at all", (source / "dangling").c_str());
    mkfifo((source / "fifo").c_str(), 0620);
    chmod((source / "private-empty").c_str(), 0600);
    chmod((source / "names \"of\" %s\n\xFF\x01").c_str(), 04711);
    // The modification time lies a day before 1970, so negative seconds have to survive as well.
    timespec old[] = {{1, 0}, {-86400, 0}};
    // The times are set once everything has been created, since a new entry changes its folder's
    // time. The empty name stands for the root.
    for (const char* name : {"read-only/old/f", "read-only/old", "read-only", "fifo", ""}) {
        utimensat(AT_FDCWD, (source / name).c_str(), old, 0);
    }
    // The write permission goes last; without it an ordinary user could create nothing in these
    // folders.
    chmod((source / "read-only/old").c_str(), 0555);
    chmod((source / "read-only").c_str(), 0555);

    FF_PKT* ff = init_find_files();
    JCR* jcr = new_jcr<JCR>(nullptr);
    std::string root = source.root;
    EXPECT_EQ(find_one_file(jcr, ff, save, root.data(), NO_DEVICE, true), 1);

    // Elsewhere under either rule, then over itself.
    for (bool never_replace : {false, true}) {
        jcr->keep_path_list = never_replace;
        std::string where = target / (never_replace ? "n" : "a");
        jcr->where = where.data();
        restore(jcr);
        // The full original path is rebuilt below where, so the copy of the root is found at where
        // + source.root.
        EXPECT_EQ(describe_tree(where + source.root), describe_tree(source.root));
    }
    auto before = describe_tree(source.root);
    jcr->keep_path_list = false;
    jcr->where = nullptr;
    restore(jcr);
    EXPECT_EQ(describe_tree(source.root), before);
    EXPECT_EQ(jcr->JobErrors, 0u);
    EXPECT_EQ(jcr->JobWarnings, 0u);
    free_jcr(jcr);
    term_find_files(ff);
}

// Modes, owners, times, hard links and contents of everything in a folder, however deep. Symbolic links get new times.
static std::string archive_of(const std::string& folder) {
    TemporaryTree tree;
    const std::string file = tree / "archive";
    // Sorted and relative names make the archives of two equal trees the same byte for byte. The
    // pattern leaves out "to file", the symbolic link, whose times differ.
    EXPECT_EQ(system(("tar --sort=name --exclude='to *' -C '" + folder + "' -cf " + file + " .").c_str()), 0);
    return read_file(file);
}

TEST(round_trip, of_names_longer_than_a_call_takes) {
    TemporaryTree source, target;
    const std::string part(200, 'n');
    int folder = open(source.root.c_str(), O_PATH);
    for (int depth = 0; depth < 45; depth++) {
        // 45 names of 200 characters make a path of about 9000, so folders are made relative to
        // the one before. The alternating modes show whether each level gets its own back.
        ASSERT_EQ(mkdirat(folder, part.c_str(), depth % 2 ? 0755 : 0700), 0);
        int next = openat(folder, part.c_str(), O_PATH);
        close(folder);
        folder = next;
    }
    int file = openat(folder, "file", O_CREAT | O_WRONLY, 0640);
    EXPECT_EQ(write(file, "deep data", 9), 9);
    close(file);
    EXPECT_EQ(linkat(folder, "file", folder, "same file", 0), 0);
    EXPECT_EQ(symlinkat("file", folder, "to file"), 0);
    EXPECT_EQ(mkfifoat(folder, "fifo", 0600), 0);
    close(folder);

    records.clear();
    FF_PKT* ff = init_find_files();
    JCR* jcr = new_jcr<JCR>(nullptr);
    std::string root = source.root;
    EXPECT_EQ(find_one_file(jcr, ff, save, root.data(), NO_DEVICE, true), 1);
    // 45 folders and the root, the file, its second name, the symbolic link and the FIFO: 46 + 4 =
    // 50.
    EXPECT_EQ(records.size(), 50u);
    jcr->where = target.root.data();
    jcr->keep_path_list = true; // as a restore of several backups does
    restore(jcr);
    jcr->keep_path_list = false;
    restore(jcr); // over itself
    jcr->where = nullptr;
    // Comparing inside EXPECT_TRUE keeps whole archives out of the message on failure.
    EXPECT_TRUE(archive_of(source.root) == archive_of(target.root + source.root));
    for (const Record& record : records) {
        char text[10];
        if (record.type != FT_LNK) continue;
        // The archives leave this link out, so its target is checked here: "file" has 4
        // characters. The path is too long for a direct call and goes through SystemName.
        EXPECT_EQ(readlink(SystemName((target.root + record.name).c_str()), text, sizeof(text)), 4);
    }
    EXPECT_EQ(jcr->JobErrors, 0u);
    free_jcr(jcr);
    term_find_files(ff);
}
