// Keeps the older build's list of vSphere servers.
#include "plugins/vmware-old/targets.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "plugins/common/daemon.h"
#include "plugins/common/des_text.h"
#include "plugins/common/plugin_util.h"

static CLock lock; // guards the list
static std::vector<Conf_Item> vtConf_Item;

static std::string key() {
    const char* own = getenv("VMWARE_STORE_KEY");
    return own && *own ? own : "FJORDS_TAB_93107265";
}

static std::string store_path() {
    std::string base;
    if (!GetClientBasePath(base)) PLUGIN_LOG(PL_ERROR, "GetClientBasePath failed.");
    const std::string folder = base + "data/";
    if (!CreateDir(folder)) PLUGIN_LOG(PL_ERROR, "CreateDir path=%s failed.", folder.c_str());
    return folder + "vmware_agent.conf";
}

static std::string as_text() {
    std::string text;
    for (const Conf_Item& item : vtConf_Item) text += item.strEsxHostIP + "&" + item.strUser + "&" + item.strPwd + "&$";
    return text;
}

void LoadAgentConfInfo() {
    PLUGIN_LOG(PL_DEBUG, "LoadAgentConfInfo.");
    CGuardLock guard(&lock);
    vtConf_Item.clear();
    const std::string path = store_path();
    std::string hex;
    if (!ReadFile(path, hex)) {
        PLUGIN_LOG(PL_ERROR, "ReadFile failed. file=%s.", path.c_str());
        return;
    }
    std::string text(hex.size() / 2 + 16, 0);
    DecodeCustomHexTextDES(text.data(), static_cast<int>(text.size()), hex.data(), static_cast<int>(hex.size()),
                           key().c_str(), static_cast<int>(key().size()) + 1);
    std::vector<std::string> records;
    SplitString(text.c_str(), '$', records);
    for (const std::string& record : records) {
        std::vector<std::string> fields;
        if (SplitString(record, '&', fields) == 3) vtConf_Item.push_back({fields[0], fields[1], fields[2]});
    }
    if (vtConf_Item.empty() && !hex.empty())
        PLUGIN_LOG(PL_ERROR, "Agent Config file context invalid. file=%s.", path.c_str());
}

static bool SaveAgentConfInfo() {
    const std::string text = as_text();
    if (ReplaceFile(store_path(), EncodeCustomHexTextDES(text.data(), static_cast<int>(text.size()), key().c_str(),
                                                         static_cast<int>(key().size()) + 1)))
        return true;
    PLUGIN_LOG(PL_ERROR, "WriteFile failed.");
    return false;
}

// Changes the list and the file, or neither. `change` says false when it can't be.
template<class Change>
static bool store(const char* what, const char* failure, const std::string& host, Change change) {
    PLUGIN_LOG(PL_DEBUG, "%s.", what);
    CGuardLock guard(&lock);
    std::vector<Conf_Item> before = vtConf_Item;
    auto known = std::find_if(vtConf_Item.begin(), vtConf_Item.end(),
                              [&](const auto& item) { return item.strEsxHostIP == host; });
    if (change(known, known != vtConf_Item.end()) && SaveAgentConfInfo()) return true;
    vtConf_Item = before;
    PLUGIN_LOG(PL_ERROR, "%s", failure);
    return false;
}

bool AddConfItem(const Conf_Item& item) {
    return store("AddConfItem", "AddConfItem. failed.", item.strEsxHostIP, [&](auto, bool is_known) {
        if (!is_known) vtConf_Item.push_back(item);
        return !is_known;
    });
}

bool ModConfItem(const Conf_Item& item) {
    return store("ModConfItem", "ModConfItem. failed.", item.strEsxHostIP, [&](auto known, bool is_known) {
        if (is_known) *known = item;
        return is_known;
    });
}

bool DelConfItem(const std::string& host) {
    return store("DelConfItem", "DelConfItem failed.", host, [&](auto known, bool is_known) {
        if (is_known) vtConf_Item.erase(known);
        return is_known;
    });
}

bool GetConfItem(const std::string& host, Conf_Item& item) {
    PLUGIN_LOG(PL_DEBUG, "GetConfItem.");
    CGuardLock guard(&lock);
    item = Conf_Item();
    for (const Conf_Item& each : vtConf_Item) {
        if (each.strEsxHostIP != host) continue;
        item = each;
        return true;
    }
    PLUGIN_LOG(PL_ERROR, "GetConfItem failed.");
    return false;
}

bool ListConfItem(std::string& text) {
    PLUGIN_LOG(PL_DEBUG, "ListConfItem.");
    CGuardLock guard(&lock);
    text = vtConf_Item.empty() ? " " : as_text();
    return true;
}
