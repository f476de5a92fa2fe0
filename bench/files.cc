// The walk over a file set against the system's own nftw, and small restored files against plain writes.
#include <fcntl.h>
#include <ftw.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "findlib/attribs.h"
#include "findlib/create_file.h"
#include "findlib/find.h"
#include "lib/core/pool.h"
#include "lib/job/attr.h"
#include "lib/job/jcr.h"
#include "measure.h"

namespace {

// Both sides of each measure get the same work, and the ratio printed is the base's time over
// ours. The first two measures run in rounds; the last times each walk once over a tree built
// beforehand. One job record serves our side throughout. The temporary folder is used twice: the
// tree's folders take names such as 0 and 1000 that small files had before, so those must be
// unlinked first.
constexpr int small_files = 5000;
constexpr int linked_files = 2000000;
long found;

// measure::compare wants callables that return seconds; the callers here pass plain work, so both
// sides are wrapped in the same clock.
template<class Base, class Ours>
void compare(const char* name, const char* text, Base base, Ours ours) {
    measure::compare(
        name, text, [&] { return measure::seconds(base); }, [&] { return measure::seconds(ours); });
}

void walk_all(const char* folder) {
    // Returning 0 lets nftw go on. It may hold up to 64 directories open, and FTW_PHYS keeps it
    // from following symbolic links.
    nftw(
        folder, [](const char*, const struct stat*, int, FTW*) { return found++, 0; }, 64, FTW_PHYS);
}

void walk(JCR* jcr, const char* folder) {
    FF_PKT* ff = init_find_files();
    auto* fileset = static_cast<findFILESET*>(bcalloc(1, sizeof(findFILESET)));
    auto* block = static_cast<findINCEXE*>(bcalloc(1, sizeof(findINCEXE)));
    auto* options = static_cast<findFOPTS*>(bcalloc(1, sizeof(findFOPTS)));
    block->name_list.append(bstrdup(folder));
    block->opts_list.append(options);
    fileset->include_list.append(block);
    ff->fileset = fileset;
    auto save = [](JCR*, FF_PKT* file, bool) {
        char packet[STAT_PACKET_SIZE];
        // Encoding the status is work that the nftw side doesn't do; the count depends on its
        // result.
        encode_stat(packet, &file->statp, sizeof(file->statp), file->LinkFI, STREAM_FILE_DATA);
        found += packet[0] != 0;
        return 1;
    };
    find_files(jcr, ff, save, nullptr);
    term_find_files(ff);
}

} // namespace

int main() {
    JCR* jcr = new_jcr<JCR>(nullptr);
    compare(
        "walk", "speed against nftw, status records written as text", [] { walk_all("/usr"); },
        [&] { walk(jcr, "/usr"); });

    char folder[] = "/tmp/files.XXXXXX";
    // mkdtemp writes the final name into the array, where the lambda below reads it.
    if (!mkdtemp(folder)) return 1;
    const std::string content(1000, 'x');
    auto name = [&](int i) { return std::string(folder) + "/" + std::to_string(i); };
    compare(
        "restored small files", "speed against open, write and close alone",
        [&] {
            for (int i = 0; i < small_files; i++) {
                // O_EXCL fails on a file that exists, so each round has to unlink its files; that
                // time counts on both sides.
                int file = open(name(i).c_str(), O_CREAT | O_WRONLY | O_EXCL, 0600);
                if (write(file, content.data(), content.size()) < 0) abort();
                close(file);
            }
            for (int i = 0; i < small_files; i++) unlink(name(i).c_str());
        },
        [&] {
            ATTR* attr = new_attr(jcr);
            attr->type = FT_REG;
            attr->statp.st_mode = S_IFREG | 0644;
            attr->statp.st_size = static_cast<off_t>(content.size());
            BFILE file;
            binit(&file);
            for (int i = 0; i < small_files; i++) {
                pm_strcpy(attr->ofname, name(i).c_str());
                attr->fname = attr->ofname;
                if (create_file(jcr, attr, &file, 'a') != CF_OPEN_FOR_DATA) abort();
                bwrite(&file, content.data(), content.size());
                set_attributes(jcr, attr, &file);
            }
            free_attr(attr);
            for (int i = 0; i < small_files; i++) unlink(name(i).c_str());
        });

    for (int i = 0; i < linked_files; i++) {
        // Two thousand folders hold a thousand files each: 1234567 goes to 1234000/1234567, with
        // 1234567b as its second name. The folder is made when its first number, 1234000, comes
        // up.
        const std::string above = name(i / 1000 * 1000);
        if (i % 1000 == 0 && mkdir(above.c_str(), 0700) != 0) return 1;
        const std::string file = above + "/" + std::to_string(i);
        if (mknod(file.c_str(), S_IFREG | 0600, 0) != 0 || link(file.c_str(), (file + "b").c_str()) != 0) return 1;
    }
    const double all = measure::seconds([&] { walk_all(folder); });
    measure::report("walk, 2 million files with 2 names", all / measure::seconds([&] { walk(jcr, folder); }),
                    "speed against nftw");
    std::filesystem::remove_all(folder);
    free_jcr(jcr);
}
