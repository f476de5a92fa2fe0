// The plug-in loader.
#include "lib/process/plugin.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include <gtest/gtest.h>

#include "lib/core/memory.h"

namespace fs = std::filesystem;

// Runs the plug-in loader on a temporary folder that mixes one loadable library with a refusing
// one, an incomplete one, a link and files that are no libraries, then checks the list, the debug
// print and the unloading. The libraries are copied from plugins/lib beside the running
// executable, found through /proc/self/exe, so the working directory doesn't matter. The loaded
// plug-ins get `record` as daemon data, and its two slots show who has been unloaded by when.
static fs::path built_plugins() {
    return fs::read_symlink("/proc/self/exe").parent_path() / "plugins/lib";
}

TEST(plugin, takes_what_fits_and_unloads_the_rest) {
    char name[] = "/tmp/plugin_test.XXXXXX";
    fs::path folder = mkdtemp(name);
    for (const char* file : {"good-plugin.so", "refusing-plugin.so", "incomplete-plugin.so"}) {
        fs::copy(built_plugins() / file, folder / file);
    }
    std::ofstream(folder / "broken-plugin.so") << "no library";
    std::ofstream(folder / "-plugin.so");
    std::ofstream(folder / "x-plugin.so.bak");
    fs::create_symlink(folder / "good-plugin.so", folder / "link-plugin.so");

    // Taken before the first list is made, so that the last check covers both rounds of loading
    // and unloading.
    uint32_t blocks = sm_buffers;
    void* record[2] = {};
    bplugin_list = new alist(10, false);
    EXPECT_TRUE(load_plugins(record, nullptr, folder.c_str(), "-plugin.so", nullptr));
    ASSERT_EQ(bplugin_list->size(), 1);
    auto* plugin = static_cast<Plugin*>(bplugin_list->get(0));
    EXPECT_STREQ(plugin->file, "good-plugin.so");
    // The length counts only what stands before the ending: "good" in "good-plugin.so".
    EXPECT_EQ(plugin->file_len, 4);
    EXPECT_NE(plugin->pinfo, nullptr);
    EXPECT_NE(record[1], nullptr); // the refusing one was told to go
    EXPECT_EQ(record[0], nullptr);
    EXPECT_NE(why_not_loaded("broken").find("broken-plugin.so"), std::string::npos);
    EXPECT_EQ(why_not_loaded("good"), "");

    char* dump = nullptr;
    size_t length = 0;
    FILE* stream = open_memstream(&dump, &length);
    dbg_plugin_add_hook([](Plugin* plugin, FILE* stream) { fprintf(stream, "hook %s\n", plugin->file); });
    dbg_print_plugin(stream);
    // The buffer and its length hold the whole text only once the stream is flushed or closed, so
    // this comes before the dump is read.
    fclose(stream);
    EXPECT_NE(std::string(dump).find("name=\"good-plugin.so\" disabled=0\nhook good-plugin.so\n"), std::string::npos);
    actuallyfree(dump);

    unload_plugins();
    EXPECT_NE(record[0], nullptr);
    EXPECT_EQ(bplugin_list, nullptr);

    bplugin_list = new alist(10, false);
    EXPECT_FALSE(load_plugins(record, nullptr, folder.c_str(), "-plugin.so", [](Plugin*) { return false; }));
    EXPECT_EQ(bplugin_list->size(), 0);
    unload_plugins();
    EXPECT_LE(sm_buffers, blocks + 2); // what the message calls keep
    fs::remove_all(folder);
}
