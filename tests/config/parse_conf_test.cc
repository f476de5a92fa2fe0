// Resource files read for a small daemon of its own: two types, references both ways, and the Messages resource.
#include "config/parse_conf.h"

#include <cstdarg>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <strings.h>
#include <thread>

#include <gtest/gtest.h>

#include "lib/core/list.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "lib/net/address.h"

// --- The daemon -----------------------------------------------------------------------------------------------------

struct CLIENT {
    // Has to be the first member: the code casts between RES and CLIENT pointers, and the union
    // below reads the header whatever the type.
    RES hdr;
    char* password;
    char* folder;
    utime_t heartbeat;
    uint64 size;
    uint32_t size32;
    // Shared by two directives, each with a bit of its own: 4 for compress and 2 for encrypt.
    uint32_t flags;
    int32_t label;
    uint32_t jobs;
    uint32_t port;
    int32_t priority;
    bool enabled;
    dlist* addresses;
    alist* notes;
    CLIENT* partner;
    alist* partners;
    // One list for each "pair" directive, in their order; the 2 in the directive's table entry is
    // the limit.
    alist* pair[2];
};

// The parser reads one resource at a time into res_all, so the types can share the same memory.
union URES {
    RES hdr;
    CLIENT client;
    MSGS msgs;
};

// The numbers must be consecutive, because the chain of a type lies at its number less r_first:
// Messages is at 1002 - 1001 = 1.
enum { R_CLIENT = 1001, R_MSGS = 1002, R_CLOSED = 1003 };

URES res_all;
int32_t res_all_size = sizeof(res_all);

// Handlers store through these addresses, straight into res_all. The fourth column is a bit for
// store_bit and a resource type for the references; the last is a default, or the number of lists
// for "pair". Keywords stand here without blanks and in lower case, and "Heartbeat Interval" in a
// file still matches.
static RES_ITEM client_items[] = {
    {"name", store_name, &res_all.hdr.name, 0, ITEM_FLAG_REQUIRED, 0},
    {"description", store_str, &res_all.hdr.desc, 0, 0, 0},
    {"password", store_password, &res_all.client.password, 0, ITEM_FLAG_REQUIRED, 0},
    {"dbpassword", store_str, &res_all.hdr.desc, 0, 0, 0},
    {"folder", store_dir, &res_all.client.folder, 0, 0, 0},
    {"heartbeatinterval", store_time, &res_all.client.heartbeat, 0, ITEM_FLAG_DEFAULT, 300},
    {"size", store_size64, &res_all.client.size, 0, 0, 0},
    {"smallsize", store_size32, &res_all.client.size32, 0, 0, 0},
    {"compress", store_bit, &res_all.client.flags, 4, ITEM_FLAG_DEFAULT, 1},
    {"encrypt", store_bit, &res_all.client.flags, 2, 0, 0},
    {"label", store_label, &res_all.client.label, 0, 0, 0},
    {"maximumconcurrentjobs", store_pint32, &res_all.client.jobs, 0, ITEM_FLAG_DEFAULT, 20},
    {"port", store_port, &res_all.client.port, 0, 0, 0},
    {"priority", store_int32, &res_all.client.priority, 0, 0, 0},
    {"enabled", store_bool, &res_all.client.enabled, 0, ITEM_FLAG_DEFAULT, 1},
    {"addresses", store_addresses, &res_all.client.addresses, 0, ITEM_FLAG_DEFAULT, 9102},
    {"note", store_alist_str, &res_all.client.notes, 0, ITEM_FLAG_NO_EQUALS, 0},
    {"partner", store_res, &res_all.client.partner, R_CLIENT, 0, 0},
    {"partners", store_alist_res, &res_all.client.partners, R_CLIENT, 0, 0},
    {"pair", store_alist_res, &res_all.client.pair, R_CLIENT, 0, 2},
    {"like", store_defs, nullptr, R_CLIENT, 0, 0},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};
RES_TABLE resources[] = {
    {"client", client_items, R_CLIENT},
    {"messages", msgs_items, R_MSGS},
    {"closed", nullptr, R_CLOSED},
    {nullptr, nullptr, 0},
};
int32_t r_first = R_CLIENT, r_last = R_CLOSED;
// One chain for each of the three types above; another type needs another place here.
static RES* heads[3];
RES** res_head = heads;

// Runs for each resource in two passes over the files. The first keeps the record, so that its
// name is known; the second can then resolve references to resources that are defined further
// down, and adds them to the kept record.
void save_resource(int32_t type, RES_ITEM* items, int32_t pass) {
    if (!check_required_items(type, items)) return;
    if (pass == 1) {
        keep_scratch_record(type, sizeof(URES));
        return;
    }
    if (type == R_CLIENT) {
        // Finds the record that the first pass kept under this name. Only the references and the
        // notes are taken over, since the plain values are in it already.
        auto* client = reinterpret_cast<CLIENT*>(GetResWithName(type, res_all.hdr.name));
        client->partner = res_all.client.partner;
        client->partners = res_all.client.partners;
        client->notes = res_all.client.notes;
        // Copies the pointers, so the lists now belong to the kept client and are deleted with it
        // in free_resource.
        memcpy(client->pair, res_all.client.pair, sizeof(client->pair));
    }
    // The second pass read the name and description once more. The kept record has its own, so
    // these copies are given back.
    bfree_and_null(res_all.hdr.name);
    bfree_and_null(res_all.hdr.desc);
}

void free_resource(RES* resource, int32_t type) {
    while (resource) {
        // Taken before the record is freed, since the pointer lies inside it.
        RES* next = resource->next;
        bfree_and_null(resource->name);
        bfree_and_null(resource->desc);
        if (type == R_CLIENT) {
            auto* client = reinterpret_cast<CLIENT*>(resource);
            bfree_and_null(client->password);
            bfree_and_null(client->folder);
            free_addresses(client->addresses);
            delete client->notes;
            // Deletes the lists that a client owns. The single partner is left alone: it points to
            // another resource, which is freed in its own turn.
            delete client->partners;
            delete client->pair[0];
            delete client->pair[1];
            bfree(resource);
        } else {
            free_msgs_res(reinterpret_cast<MSGS*>(resource));
        }
        resource = next;
    }
}

void dump_resource(int32_t, RES*, PRINT_HANDLER*, void*) {}

// --- The tests ------------------------------------------------------------------------------------------------------

namespace {

std::string report; // "line:column text" of every error, and the quoted line

void collect_error(const char*, int, LEX* lexer, const char* format, ...) {
    char text[1000];
    va_list arguments;
    va_start(arguments, format);
    bvsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    std::string line = std::to_string(lexer->line_no) + ":" + std::to_string(lexer->col_no) + " " + text;
    // Ends the message with a line break if it lacks one. The source line is quoted only when a
    // line has been read; for a file that can't be opened, line_no is 0.
    report += line + (line.ends_with('\n') ? "" : "\n") + (lexer->line_no ? lex_shown_line(lexer) : "");
}

// Gives a test a parser and a folder of its own, which becomes the current one, so "./main.conf"
// and the names of included files are found there.
struct ResourceFile : testing::Test {
    ResourceFile() {
        char name[] = "/tmp/parse_conf_test_XXXXXX";
        folder = mkdtemp(name);
        std::filesystem::current_path(folder);
        config->init("./main.conf", collect_error, M_ERROR, &res_all, res_all_size, r_first, r_last, resources,
                     res_head);
        report.clear();
    }
    ~ResourceFile() override {
        // The chains hang on global heads, so resources left behind would be seen by the next
        // test.
        config->free_resources();
        std::filesystem::remove_all(folder);
    }
    void write(const char* name, const std::string& text) { std::ofstream(name) << text; }
    // Replaces main.conf and clears the report, but not the resources: a test that parses again
    // has to free or save the earlier ones first.
    int parse(const std::string& text) {
        write("main.conf", text);
        report.clear();
        return config->parse_config();
    }
    CLIENT* client(const char* name) { return reinterpret_cast<CLIENT*>(GetResWithName(R_CLIENT, name)); }

    std::unique_ptr<CONFIG> config{new_config_parser()};
    std::string folder;
};

// Begins with the UTF-8 byte order mark, which must be skipped. Partner names a client that is
// defined later, and a keyword and its value stand on different lines. The text includes
// more.conf, so a test has to write that first.
constexpr char whole_file[] = "\xEF\xBB\xBF# A comment\n"
                              "CLIENT { Name = one; Password = \"two words\" }\n"
                              "client\n{\n"
                              "  Name = two-fd\n"
                              "  Password = x; Partner = three   # defined below\n"
                              "  @more.conf\n"
                              "  Partners = \"one\" , three # and a remark\n"
                              "  Partners = two-fd\n"
                              "  Pair = one; Pair = three, two-fd\n"
                              "  Like = three\n"
                              "  Maximum Concurrent Jobs\n  = 5\n"
                              "}\n"
                              "Client { Name = three; Password = \"a\"; Size = 10 \n Heartbeat Interval = 90 }\n";

} // namespace

TEST_F(ResourceFile, is_read_whole) {
    write("more.conf", "Description = \"first line\nsecond \\\"line\\\"\"\n"
                       "Heartbeat Interval = 1 minute 30 seconds\nSize = 10 GB\nSmall Size = 10\tgb\n"
                       "Compress = no; Encrypt = Yes; Enabled = false\nLabel = ANSI; priority = 7\n"
                       "Note \"a b\"; Note \"c\"\nFolder = \"|program $HOME\"\n"
                       "Addresses = { ipv4 = { addr = 10.0.0.5; port = 7 }\n ipv6 = { addr = ::1 } }\n");
    ASSERT_EQ(parse(whole_file), 1) << report;
    EXPECT_EQ(report, "");

    CLIENT* one = client("one");
    ASSERT_TRUE(one);
    EXPECT_STREQ(one->password, "57f85c46402fce4890dfa9068521a628");
    // This client gives only a name and a password, so the values from here on are the defaults of
    // the table.
    EXPECT_EQ(one->heartbeat, 300);
    EXPECT_EQ(one->flags, 4u);
    EXPECT_EQ(one->jobs, 20u);
    EXPECT_TRUE(one->enabled);
    EXPECT_EQ(get_first_port_host_order(one->addresses), 9102);

    CLIENT* two = client("two-fd");
    CLIENT* three = client("three");
    ASSERT_TRUE(two && three);
    // The chain keeps the order of the file.
    EXPECT_EQ(one->hdr.next, &two->hdr);
    EXPECT_STREQ(two->hdr.desc, "first line\nsecond \"line\"");
    // 1 minute 30 seconds is 60 + 30.
    EXPECT_EQ(two->heartbeat, 90);
    EXPECT_EQ(two->size, 10'000'000'000u);
    // GB counts in powers of ten, and 10,000,000,000 doesn't fit into 32 bits: less 2 *
    // 4,294,967,296 it leaves 1,410,065,408.
    EXPECT_EQ(two->size32, 1'410'065'408u);
    // "Compress = no" clears the 4 that is set by default, and "Encrypt = Yes" sets the 2.
    EXPECT_EQ(two->flags, 2u);
    EXPECT_EQ(two->label, 1);
    EXPECT_EQ(two->priority, 7);
    EXPECT_FALSE(two->enabled);
    EXPECT_EQ(two->jobs, 5u);
    EXPECT_STREQ(two->folder, "|program $HOME");
    EXPECT_EQ(two->addresses->size(), 2);
    EXPECT_EQ(get_first_port_host_order(two->addresses), 7);
    EXPECT_EQ(two->partner, three);
    ASSERT_EQ(two->partners->size(), 3);
    // A second Partners line adds to the same list, so two-fd comes after "one" and three.
    EXPECT_EQ(two->partners->get(2), two);
    // Each Pair line fills a list of its own instead: the first holds one name, the second two.
    EXPECT_EQ(two->pair[0]->size(), 1);
    EXPECT_EQ(two->pair[1]->get(1), two);
    ASSERT_EQ(two->notes->size(), 2);
    EXPECT_STREQ(static_cast<char*>(two->notes->get(0)), "a b");
    EXPECT_EQ(three->size, 10u);
    EXPECT_EQ(three->heartbeat, 90);
    // Resource names are compared with their case, though keywords are not.
    EXPECT_EQ(client("Three"), nullptr);
    EXPECT_STREQ(res_to_str(R_MSGS), "messages");
    EXPECT_STREQ(res_to_str(7), "***UNKNOWN***");
}

TEST_F(ResourceFile, routes_messages) {
    ASSERT_EQ(parse("Messages {\n Name = m\n Mail = early@x = fatal\n Mail Command = \"mail %r\"\n"
                    " Mail On Error = a@x, b@x\n = all, !skipped, !saved\n Console = warning, error\n"
                    " Stdout = !all\n Append = /var/log/x.log = all }"),
              1)
        << report;
    std::string text;
    // The chain starts with the destination defined last, so Append is printed first and the early
    // Mail last. That one has no mail command, as the command applies only to the mail
    // destinations after it.
    for (DEST* d = reinterpret_cast<MSGS*>(res_head[1])->dest_chain; d; d = d->next) {
        text += std::to_string(d->dest_code) + " " + (d->where ? d->where : "-") + " " +
                (d->mail_cmd ? d->mail_cmd : "-") + " ";
        for (int type = 1; type < M_ALL; type++) {
            // Type 1 prints as 'a', type 2 as 'b' and so on, with a dot for a type that isn't
            // sent. "all, !skipped, !saved" thus shows dots in place of 'g' and 'i'.
            text += bit_is_set(type, d->msg_types) ? static_cast<char>('a' + type - 1) : '.';
        }
        text += '\n';
    }
    EXPECT_EQ(text, "4 /var/log/x.log - abcdefghijklmnop\n"
                    "5 - - abcdefghijklmnop\n"
                    "9 - - ...de...........\n"
                    "10 a@x b@x mail %r abcdef.h.jklmnop\n"
                    "2 early@x - ..c.............\n");
}

TEST_F(ResourceFile, the_first_mistake_is_named_and_ends_the_parse) {
    // The quote is left open, so the text runs into the end of the included file. The case that
    // includes it expects 1:22, a position in this file and not in main.conf.
    write("open.conf", "Description = \"no end\n");
    // Each report is the beginning of what is expected: line and column where the reader stood,
    // the message and, in some cases, the quoted line.
    const struct {
        const char* text;
        const char* report;
    } cases[] = {
        {"Klient { Name = a }", "1:7 expected resource name, got: Klient\nKlient ...\n"},
        {"closed { Name = a }", "1:7 expected resource name, got: closed\nclosed ...\n"},
        {"Client { Name = a; Password = x }\n}", "2:1 Expected a Resource name identifier, got: }\n}"},
        {"\xFF\xFE", "1:2 Currently we cannot handle UTF-16 source files."},
        {"Client {\n Name = a\n Adress = b\n}",
         "3:8 Keyword \"Adress\" not permitted in this resource.\n"
         "Perhaps you left the trailing brace off of the previous resource.\n Adress ...\n"},
        {"Client { Max_Jobs = 5 }", "1:17 unexpected token 105 T_UNQUOTED_STRING in resource definition\n"},
        {"Client Name = a", "1:12 expected resource name, got: ClientName\n"},
        {"Client { Name a; }", "1:15 Keyword \"Namea\" not permitted"},
        {"Client { Name \"a\"; }", "1:17 expected an equals, got: a\n"},
        {"Client {\n { Name = a }", "2:8 not in resource definition: Name\n"},
        {"Client {\n Password = x\n}", "3:1 Name not specified for resource\n}"},
        {"Client {\n Name = a\n", "2:10 End of conf file reached with unclosed resource.\n"},
        {"Client {\n Name = a\n}", "3:1 password item is required in client resource, but not found.\n}"},
        {"Client { Name = a; Password = x }\nClient { Name = a; Password = y }",
         "2:33 Attempt to define second client resource named \"a\" is not permitted.\nClient { Name = a; Password = "
         "***"},
        {"Client { Name = a; Name = b }", "1:28 Attempt to redefine name \"a\" to \"b\".\n"},
        {"Client { Name = \"a/b\" }", "1:21 Illegal character \"/\" in name.\n"},
        {"Client { Name = a\n @none.conf\n}", "2:12 Cannot open included config file none.conf: No such file"},
        {"Client { Name = a\n @open.conf\n}", "1:22 End of file within a text."},
        {"Client { Name = a; Password = \"open }\n\n", "2:1 End of file within a text."},
        {"Client { Name = a; Maximum Concurrent Jobs = 5000000000\n }",
         "1:55 expected a positive integer number, got: 5000000000\n"},
        {"Client { Name = a; Port = 65536 }", "1:31 expected a port up to 65535, got: 65536"},
        {"Client { Name = a; Priority = -1 }", "1:32 expected an integer number, got T_UNQUOTED_STRING: -1\n"},
        {"Client { Name = a; Size = abc }", "1:30 expected a size number, got: abc\n"},
        {"Client { Name = a; Size = \"10\" }", "1:30 expected a size, got: 10\n"},
        {"Client { Name = a; Heartbeat Interval = 5 lightyears; }", "1:52 expected a time period, got: 5lightyears\n"},
        {"Client { Name = a; Heartbeat Interval = 1,5 years }", "1:41 expected a number without a comma\n"},
        {"Client { Name = a; Size = 10 GB , 5 }", "1:32 expected a number without a comma\n"},
        {"Client { Name = a; Maximum Concurrent Jobs = 1,000 }", "1:46 expected a number without a comma\n"},
        {"Client { Name = a; Folder = /my folder }", "1:39 unexpected text behind the value."},
        {"Client { Name = a-1 Size = 5 }", "1:25 unexpected text behind the value."},
        {"Client { Name = a; Description = \"b\" Size = 5 }", "1:42 unexpected text behind the value."},
        {"Client { Name = a; Priority = 1 Size = 5 }", "1:37 unexpected text behind the value."},
        {"Client { Name = a; Size = 5 \"MB\" }", "1:32 unexpected text behind the value."},
        {"Client { Name = a; Password = x-1 Size = 5 }", "1:39 unexpected text behind the value."},
        {"Client { Name = a; Password = x\n Partner = \"a\" Size = 5 }", "2:20 unexpected text behind the value."},
        {"Client { Name = a; Password = x\n Partners = \"a\" , \"a\" Size = 5 }",
         "2:27 unexpected text behind the value."},
        {"Messages { Name = m; Stdout = all, !saved !skipped }", "1:50 unexpected text behind the value."},
        {"Client { Name = a; Enabled = maybe }", "1:35 Expect YES, NO, TRUE, or FALSE, got: maybe\n"},
        {"Client { Name = a; Label = none }", "1:32 Expected a Tape Label keyword, got: none\n"},
        {"Client { Name = a; Password = x\n Partner = A }",
         "2:13 Could not find config Resource A referenced on line 2 :  Partner = A }\n"},
        {"Client { Name = a; Password = x; Like = b }", "1:42 Missing config Resource \"b\" referenced on line 1"},
        {"Client { Name = a; Password = x; Pair = a; Pair = a; Pair = a }",
         "1:59 Too many pair directives. Max. is 2. line 1"},
        {"Messages { Name = m; Stdout = all, some }", "1:40 message type: some not found\n"},
        {"Messages { Name = m; Mail = a-1 b@x = all }", "1:35 expected an =, got: b@x\n"},
    };
    uint64 buffers = sm_buffers;
    for (const auto& c : cases) {
        EXPECT_EQ(parse(c.text), 0) << c.text;
        // Compares only as much as the case gives, so the rest of the message may differ.
        EXPECT_EQ(report.substr(0, strlen(c.report)), c.report) << c.text;
        // A failed parse can leave resources behind. The next case would then find its client "a"
        // already defined and report that instead.
        config->free_resources();
    }
    // There are more than forty cases, so a single block lost in each would exceed the margin of
    // ten.
    EXPECT_LT(sm_buffers, buffers + 10) << "a block that was given up must not stay in memory";
    write("main.conf", "");
    std::filesystem::remove("main.conf");
    report.clear();
    EXPECT_EQ(config->parse_config(), 0);
    EXPECT_EQ(report, "0:0 Cannot open config file \"./main.conf\": No such file or directory\n");
}

TEST_F(ResourceFile, a_refused_reload_leaves_the_old_resources) {
    write("more.conf", "");
    ASSERT_EQ(parse(whole_file), 1) << report;
    ResLockGuard guard; // as a reload holds it
    // Hands out the old heads and leaves the chains empty, as the failed lookup below shows. The
    // array belongs to the caller, the resources stay as they are.
    RES** old = config->save_resources();
    EXPECT_EQ(client("one"), nullptr);
    // The first client is complete and gets kept; the second lacks a password, so the parse fails
    // halfway.
    EXPECT_EQ(parse("Client { Name = new; Password = x }\nClient { Name = next; Partner = none }"), 0);
    EXPECT_TRUE(client("new"));
    // Removes what the refused file left, before the old heads are copied over the only pointers
    // to it.
    config->free_resources();
    memcpy(res_head, old, sizeof(heads));
    // Frees just the array; the resources in it are in use again.
    bfree(old);
    EXPECT_TRUE(client("one"));
    EXPECT_EQ(client("two-fd")->partner, client("three"));
}

TEST_F(ResourceFile, errors_show_no_password) {
    // Each text holds the password 4711 along with a mistake, in places where quoting the line
    // could reveal it: behind a misspelt keyword, without an equals sign, after a line break or in
    // an included file.
    for (const char* text : {
             "Client { Name = a; Password = 4711 }",
             "Client { Name = a; Password 4711 }",
             "Client { Name = a; Password \"4711\" }",
             "Client { Name = a; Pass Word = \"4711\"; Bogus = 1 }",
             "Client { Name = a; Pasword = \"4711\" }",
             "Client { Name = a; Pass-word = \"4711\" }",
             "Client { Bogus = a; Password = \"4711\" }",
             "Client { Name = a; DB Password = 4711 }",
             "Client { Name = a; Password = \"\n4711\"; Bogus = 1 }",
             "Client { Name = a; Password = @secret }",
             "Password = 4711",
         }) {
        write("secret", "4711\n");
        EXPECT_EQ(parse(text), 0) << text;
        // Without a report, the search below would succeed for nothing.
        EXPECT_NE(report, "");
        EXPECT_EQ(report.find("4711"), report.npos) << text << "\n" << report;
        config->free_resources();
    }
}

TEST(config_file, lies_in_the_default_folder_unless_it_has_a_path) {
    char path[MAX_CONFIG_PATH];
    find_config_file("sd.conf", path, sizeof(path));
    EXPECT_STREQ(path, "/etc/dozuze/sd.conf");
    // A slash in the name is enough to keep it as it is, relative to the current folder; a bare
    // name gets the default folder in front.
    find_config_file("conf/sd.conf", path, sizeof(path));
    EXPECT_STREQ(path, "conf/sd.conf");
}
