// Keeps the list of vSphere servers.
#include "plugins/vsphere/jobs/targets.h"

#include <cstdlib>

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

// The key is a setting, since whoever knows it reads the stored passwords; stores of before are read with its default.
static const char* store_key() {
    const char* key = getenv("VMWARE_STORE_KEY");
    return key && *key ? key : "FJORDS_TAB_93107265";
}

TargetStore<Conf_Item> vtConf_Item("vmware_agent.conf", "esxhostip", store_key(), read_older_form, GetClientBasePath,
                                   build::STORES_TEXT ? write_older_form : nullptr);
