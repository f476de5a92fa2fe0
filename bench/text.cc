// Loading the restore tree, matching file names, and messages that nobody wants.
#include <cstdio>
#include <map>
#include <string>
#include <vector>

#include "applog/clog.h"
#include "lib/job/jcr.h"
#include "lib/job/restoretree.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "lib/text/match.h"
#include "measure.h"

// A million files in folders of a thousand, as the catalog returns them, against a sorted map of the whole paths.
static void measure_tree() {
    constexpr int count = 1000000;
    std::vector<std::pair<std::string, std::string>> rows;
    size_t name_bytes = 0;
    for (int i = 0; i < count; i++) {
        // 7919 has no factor in common with 1000, so each folder gets a thousand different names,
        // out of order: file0, file919, file838 and so on. Sorted input could favour one of the
        // two structures.
        rows.emplace_back("/srv/data/folder" + std::to_string(i / 1000) + "/",
                          "file" + std::to_string(i % 1000 * 7919 % 1000));
        // One more for the zero byte that ends a name.
        name_bytes += rows.back().second.size() + 1;
    }
    TREE_ROOT* root = nullptr;
    double tree = measure::seconds([&] {
        root = new_tree(count);
        for (const auto& [path, name] : rows) {
            insert_tree_node(path, name, TREE_TYPE_FILE, root, nullptr);
        }
    });
    // Looks up whole paths from the root. Joining path and name is part of the time, as it is for
    // the map.
    double found = measure::seconds([&] {
        for (const auto& [path, name] : rows) {
            if (!tree_cwd((path + name).c_str(), root, root)) std::abort();
        }
    });
    double sorted_map = measure::seconds([&] {
        std::map<std::string, int> files;
        for (const auto& [path, name] : rows) {
            files.emplace(path + name, 1);
        }
    });
    // Takes the unused rest of the current block off the total. It has to be read before the tree
    // is freed.
    uint64 used = root->total_size - static_cast<uint64>(root->mem->rem);
    free_tree(root);
    measure::report("restore tree, loading", sorted_map / tree, "speed against a std::map of whole paths");
    measure::report("restore tree, finding", sorted_map / found, "speed against loading that map");
    // With the names taken off, 60,000,000 bytes for the million files would be 60 a file,
    // reported as 0.5.
    measure::report("restore tree, memory", static_cast<double>(used - name_bytes) / count / 120,
                    "against 120 bytes for each file beside its name");
}

static void measure_match() {
    constexpr int count = 2000000;
    const char* name = "/srv/data/project/sources/library/module/file.cc";
    // Being volatile, it must be read and written each time, which keeps the compiler from
    // removing the loops.
    volatile int hits = 0;
    auto run = [&](const char* pattern) {
        return measure::seconds([&] {
            for (int i = 0; i < count; i++) {
                hits = hits + (fnmatch(pattern, name, 0) == 0);
            }
        });
    };
    std::string copy = name;
    double compare = measure::seconds([&] {
        for (int i = 0; i < count; i++) {
            hits = hits + (std::string(copy) == name);
        }
    });
    const char* text = "speed against copying and comparing the name";
    // The name is its own pattern and has no wildcard, so it has to be compared to its end.
    measure::report("match, plain name", compare / run(name), text);
    measure::report("match, *.cc", compare / run("*.cc"), text);
    // Differs from the name at the second character, which shows the price of an early mismatch.
    measure::report("match, other folder", compare / run("/var/lib/*"), text);
}

static void measure_messages() {
    constexpr int count = 2000000;
    my_name_is(0, nullptr, "bench");
    init_msg(nullptr, nullptr);
    MSGS configured{};
    // Only errors have a destination, so the M_SKIPPED messages below have nowhere to go.
    add_msg_dest(&configured, MD_STDERR, M_ERROR, nullptr, nullptr);
    JCR* jcr = new_jcr<JCR>(nullptr);
    jcr->JobId = 1;
    init_msg(jcr, &configured);
    char buffer[200];
    double formatted = measure::seconds([&] {
        for (int i = 0; i < count; i++) {
            bsnprintf(buffer, sizeof(buffer), "File %s is %d\n", "/srv/data/file", i);
        }
    });
    double dropped = measure::seconds([&] {
        for (int i = 0; i < count; i++) {
            Jmsg(jcr, M_SKIPPED, 0, "File %s is %d\n", "/srv/data/file", i);
        }
    });
    double silent = measure::seconds([&] {
        for (int i = 0; i < count; i++) {
            DMSG(100, "File %s is %d\n", "/srv/data/file", i);
            // Makes the compiler assume that memory has changed, so it can't test the debug level
            // once for the whole loop.
            asm volatile("" ::: "memory");
        }
    });
    measure::report("message that nobody wants", formatted / dropped, "speed against formatting it");
    measure::report("debug line below the level", formatted / silent, "speed against formatting it");
    free_jcr(jcr);
}

static void measure_log() {
    constexpr int count = 100000;
    SetAppName("bench");
    // The first line reads the settings and opens the day's file, so neither falls into the
    // measured loop. The name has to be set before it, as it becomes part of the file's name.
    LOGMSG(AL_INFO, "Measured");
    double written = measure::seconds([&] {
        for (int i = 0; i < count; i++) LOGMSG(AL_INFO, "File %s is %d", "/srv/data/file", i);
    });
    double silent = measure::seconds([&] {
        // AL_DEBUG is off unless log.ini turns it on.
        for (int i = 0; i < count; i++) LOGMSG(AL_DEBUG, "File %s is %d", "/srv/data/file", i);
    });
    measure::report("log line below the level", written / silent, "speed against writing it");
}

int main() {
    measure_tree();
    measure_match();
    measure_messages();
    measure_log();
}
