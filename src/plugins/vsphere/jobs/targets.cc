// Keeps the list of vSphere servers.
#include "plugins/vsphere/jobs/targets.h"

#include "plugins/common/browse_util.h"
#include "plugins/vsphere/jobs/build.h"

const Field<Conf_Item> Conf_Item::FIELDS[3] = {
    {"strEsxHostIP", &Conf_Item::strEsxHostIP}, {"strUser", &Conf_Item::strUser}, {"strPwd", &Conf_Item::strPwd}};

std::vector<Conf_Item> read_older_form(const std::string& text) {
    std::vector<Conf_Item> items;
    std::vector<std::string> records;
    SplitString(text, '$', records);
    for (const std::string& record : records) {
        std::vector<std::string> fields;
        if (SplitString(record, '&', fields) == 3) items.push_back({fields[0], fields[1], fields[2]});
    }
    return items;
}

std::string write_older_form(const std::vector<Conf_Item>& items) {
    std::string text;
    for (const Conf_Item& item : items) {
        for (const auto& field : Conf_Item::FIELDS) {
            const std::string& value = item.*field.text;
            if (value.empty() || value.find_first_of("&$") != value.npos) return "";
            text += value + "&";
        }
        text += "$";
    }
    return text;
}

TargetStore<Conf_Item> vtConf_Item("vmware_agent.conf", "esxhostip",
                                   store_key("VMWARE_STORE_KEY", "FJORDS_TAB_93107265"), read_older_form,
                                   GetClientBasePath, build::STORES_TEXT ? write_older_form : nullptr);

// --- Requests as records --------------------------------------------------------------------------------------------------

int Apm_Msg_To_JsonStr(const Apm_Msg& message, std::string& json) {
    Json::Value object = to_json(Conf_Item{message.strEsxHostIP, message.strUser, message.strPwd});
    object["apm_type"] = message.apm_type;
    json = compact_json(object);
    return 0;
}

int JsonStr_To_Apm_Msg(const std::string& json, Apm_Msg& message) {
    Json::Value object;
    if (!parse_json(json, object) || !object.isObject() || !object["apm_type"].isInt()) return -1;
    Conf_Item item;
    from_json(object, item);
    message = {object["apm_type"].asInt(), item.strEsxHostIP, item.strUser, item.strPwd};
    return 0;
}

int check_Conf_Item_isvalid(Conf_Item& item) {
    if (!checkIP(item.strEsxHostIP)) {
        PLUGIN_LOG(PL_ERROR, "check_Conf_Item_isvalid invalid host ipaddr:%s.", item.strEsxHostIP.c_str());
        return 24601;
    }
    if (item.strUser.empty()) {
        PLUGIN_LOG(PL_ERROR, "check_Conf_Item_isvalid strUser is null.");
        return 24602;
    }
    if (item.strPwd.empty()) {
        PLUGIN_LOG(PL_ERROR, "check_Conf_Item_isvalid strPwd is null.");
        return 24603;
    }
    const std::string password = item.strPwd;
    parseSpecialChar(password, item.strPwd);
    return 0;
}
