// Requests that need no server; the others are in tests/stack/mysql_*.
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>

#include "plugins/mysql/client.h"
#include "plugins/mysql/store_browse.h"

// Checks how JSON requests are answered from the list of instances, which fault of a record is
// reported first, how a client fails without a server, and how lists and messages turn into JSON
// and back. The requests run one after the other on the shared vtConf_Item, so their order counts:
// shop is added before the table, listed, and removed near its end. The other tests work on
// objects of their own.
class Browse : public testing::Test {
protected:
    static void SetUpTestSuite() {
        base = std::filesystem::temp_directory_path() / ("browse." + std::to_string(getpid()));
        std::filesystem::create_directories(base / "bin");
        std::filesystem::current_path(base / "bin"); // as the daemon is started
    }
    static void TearDownTestSuite() {
        // The process has to leave the directory before it is removed; it would otherwise go on in
        // one that no longer exists.
        std::filesystem::current_path("/");
        std::filesystem::remove_all(base);
    }
    static inline std::filesystem::path base;
};

TEST_F(Browse, Requests) {
    // Compared with a fixed text, because an encoder and a decoder that changed together would
    // still pass a round trip and yet fail on files already written.
    EXPECT_EQ(vtConf_Item.EncodeString("{\"vtConfItem\":null}\n"), // as older files have it
              "22176AACFA52EE329F68489982CBAF2EC673109730FBECEF");
    Conf_Item item;
    item.strInsName = "shop";
    item.strHost = "localhost";
    item.strDBPwd = "a\"b";
    item.strBasePath = "/nowhere";
    item.nPort = 3307;
    ASSERT_TRUE(vtConf_Item.add_ConfItem(item));

    // Keys come in alphabetical order, empty fields are written too, and the quote in the password
    // gets a backslash.
    const std::string list = "{\"vtConfItem\":[{\"nPort\":3307,\"strBasePath\":\"/nowhere\",\"strBinLogPath\":\"\","
                             "\"strBinPath\":\"\",\"strCharacterSet\":\"\",\"strDBPwd\":\"a\\\"b\",\"strDBUser\":\"\","
                             "\"strHost\":\"localhost\",\"strInsName\":\"shop\"}]}\n";
    // A refused request leaves the reply empty. DI without a name counts as served but removes
    // nothing, as the later GI shows; with the name shop it leaves the list null.
    const struct {
        const char* request;
        bool served;
        std::string reply;
    } cases[] = {{R"({"strOperType":"GI"})", true, list},
                 {R"([{"strOperType":"GI"}])", false, ""},
                 {R"({"strOperType":"GI")", false, ""},
                 {R"({"strOperType":"XX"})", false, ""},
                 {R"({"strOperType":7})", false, ""},
                 {R"({})", false, ""},
                 {R"({"strOperType":"AI","strName":"a","strSocket":"/nowhere"})", false, ""}, // no such server
                 {R"({"strOperType":"AI","strName":"a","strPort":3306})", false, ""},
                 {R"({"strOperType":"GD","strName":"other"})", false, ""},
                 {R"({"strOperType":"GT","strName":"shop"})", false, ""},
                 {R"({"strOperType":"DI"})", true, ""},
                 {R"({"strOperType":"DI","strName":"other"})", false, ""},
                 {R"({"strOperType":"GI"})", true, list},
                 {R"({"strOperType":"DI","strName":"shop"})", true, ""},
                 {R"({"strOperType":"GI"})", true, "{\"vtConfItem\":null}\n"}};
    for (const auto& each : cases) {
        std::string reply;
        EXPECT_EQ(parsebrowse(each.request, reply), each.served) << each.request;
        EXPECT_EQ(reply, each.reply) << each.request;
    }
}

TEST_F(Browse, FirstFaultOfARecord) {
    Conf_Item item;
    // A base path that is a file leaves 24004 standing. The directory that is then set as
    // strBinPath clears it, and 24006 comes up until strBinLogPath is set.
    const struct {
        std::string Conf_Item::*field;
        std::string value;
        int code; // before it is set
    } steps[] = {{&Conf_Item::strInsName, "shop", 24001},     {&Conf_Item::strDBUser, "root", 24002},
                 {&Conf_Item::strHost, "127.0.0.1", 24003},   {&Conf_Item::strBasePath, "/etc/passwd", 24004},
                 {&Conf_Item::strBinPath, "/usr/bin", 24004}, {&Conf_Item::strBinLogPath, "/tmp", 24006}};
    for (const auto& step : steps) {
        EXPECT_EQ(check_Conf_Item_isvalid(item), step.code);
        // The dot binds tighter than .*, so step.field is read first and then picks the member of
        // item.
        item.*step.field = step.value;
    }
    EXPECT_EQ(check_Conf_Item_isvalid(item), 0);
}

TEST_F(Browse, AServerThatIsNotThere) {
    CMySqlWrapper server;
    std::vector<std::string> names;
    EXPECT_FALSE(server.runSQLCommand("select 1"));
    EXPECT_EQ(server.getSqlErrorLog(), "Not connect to database!");
    // From here on the error is that of a failed attempt to connect, no longer that of a missing
    // connection.
    server.SetDBParam("", "", " ", "", 0, "/nowhere");
    EXPECT_FALSE(server.GetAllDatabases(names));
    EXPECT_THAT(server.getSqlErrorLog(), testing::StartsWith("Error connection to database:"));
    EXPECT_FALSE(server.getConnectionStatus());
}

TEST_F(Browse, Json) {
    std::string json;
    std::vector<std::string> texts;
    // The quote is escaped, while the ü passes as it is.
    vtStrings_To_JsonStr({"a", "\"ü"}, json);
    EXPECT_EQ(json, "{\"vtStr\":[{\"item\":\"a\"},{\"item\":\"\\\"ü\"}]}\n");
    EXPECT_EQ(JsonStr_To_vtStrings(json, texts), 0);
    EXPECT_THAT(texts, testing::ElementsAre("a", "\"ü"));
    EXPECT_EQ(JsonStr_To_vtStrings("{\"vtStr\":[1]}", texts), -1);

    Apm_Msg message;
    // The braces fill type, instance and database in this order; the JSON has them sorted by key.
    Apm_Msg_To_JsonStr({3, "shop", "a"}, json);
    EXPECT_EQ(json, "{\"apm_type\":3,\"db_name\":\"a\",\"ins_name\":\"shop\"}\n");
    EXPECT_EQ(JsonStr_To_Apm_Msg(json, message), 0);
    EXPECT_EQ(message.db_name, "a");
    EXPECT_EQ(JsonStr_To_Apm_Msg("[]", message), -1);
}
