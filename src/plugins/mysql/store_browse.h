// The instances that the management console has registered, and its browse requests about them:
//
//     {"strOperType":"GI"}                                          all instances
//     {"strOperType":"AI","strName":...,"strHostIp":...,"strUser":...,"strPasswd":...,"strSocket":...,
//      "strRunBinPath":...,"strPort":...,"strCode":...,"strLogPath":...}     adds one; "MI" replaces it
//     {"strOperType":"DI","strName":...}                            removes it
//     {"strOperType":"GD","strName":...}                            its databases: {"vtDatabase":[{"strDatabase":...},...]}
//     {"strOperType":"GT","strName":...,"strDatabase":...}          tables: {"vtTable":[{"strTable":...},...]}
#pragma once

#include <string>
#include <vector>

#include "plugins/common/target_store.h"

// One instance. Texts may be empty: see CMySqlWrapper::SetDBParam.
struct Conf_Item {
    std::string strInsName; // the key
    std::string strHost;
    std::string strDBUser;
    std::string strDBPwd;
    std::string strBasePath; // the server's socket file
    std::string strBinPath;  // the folder with the tools
    unsigned nPort = 0;
    std::string strCharacterSet; // kept and shown only
    std::string strBinLogPath;   // the folder with the server's binary logs

    void ReSet() { *this = Conf_Item(); }

    static constexpr Field<Conf_Item> FIELDS[] = {{"strInsName", &Conf_Item::strInsName},
                                                  {"strHost", &Conf_Item::strHost},
                                                  {"strDBUser", &Conf_Item::strDBUser},
                                                  {"strDBPwd", &Conf_Item::strDBPwd},
                                                  {"strBasePath", &Conf_Item::strBasePath},
                                                  {"strBinPath", &Conf_Item::strBinPath},
                                                  {"strCharacterSet", &Conf_Item::strCharacterSet},
                                                  {"strBinLogPath", &Conf_Item::strBinLogPath}};
};

// The port is a number beside the texts. The store finds these before its own general ones.
Json::Value to_json(const Conf_Item& item);
void from_json(const Json::Value& object, Conf_Item& item);

// Loaded by loadPlugin; used by jobs and browse requests at once.
using InstanceStore = TargetStore<Conf_Item>;
extern InstanceStore vtConf_Item;

class CMySqlWrapper;
void set_parameters(CMySqlWrapper& server, const Conf_Item& item, const std::string& database = "mysql");

// Answers a browse request. An empty reply isn't sent.
bool parsebrowse(const std::string& request, std::string& reply);

bool checkInstance(const Conf_Item& item, std::string& error); // whether one can log in

// 0, or what is wrong with a record: 24001 to 24006.
int check_Conf_Item_isvalid(const Conf_Item& item);

// --- JSON ---------------------------------------------------------------------------------------------------------------
// 0, or -1 when the text isn't what it should be.

int Conf_Item_To_JsonStr(const Conf_Item& item, std::string& json);
int JsonStr_To_Conf_Item(const std::string& json, Conf_Item& item);
int vtStrings_To_JsonStr(const std::vector<std::string>& texts, std::string& json); // {"vtStr":[{"item":...},...]}
int JsonStr_To_vtStrings(const std::string& json, std::vector<std::string>& texts);

struct Apm_Msg {
    int apm_type = 0;
    std::string ins_name;
    std::string db_name;
};
int Apm_Msg_To_JsonStr(const Apm_Msg& message, std::string& json);
int JsonStr_To_Apm_Msg(const std::string& json, Apm_Msg& message);

// --- Paths --------------------------------------------------------------------------------------------------------------

bool IsPathSeparator(char character);
void strip_trailing_slashes(std::string& path);
