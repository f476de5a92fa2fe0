// Reads the settings file, and writes lists of machines in JSON.
#include "plugins/kvm/settings_json.h"

#include <cstdlib>

#include "plugins/common/plugin_util.h"
#include "plugins/kvm/libvirt_access.h"

// --- Settings -----------------------------------------------------------------------------------------------------------

static std::string strip(const std::string& text, const char* characters) {
    // With blanks as characters, "  a b " has its first other one at 2 and its last at 4, so 4 - 2
    // + 1 = 3 characters stay: "a b". Text made of nothing else gives an empty string.
    const size_t first = text.find_first_not_of(characters);
    return first == text.npos ? "" : text.substr(first, text.find_last_not_of(characters) - first + 1);
}

bool ivalue(const std::string& file, const std::string& section, const std::string& key, std::string& value) {
    std::string text;
    // Until here the value isn't touched: when the file can't be read it keeps what it had.
    if (!ReadFile(file, text)) return false;
    value.clear();
    for (char& character : text) { // lines end with LF, CR LF or CR
        if (character == '\r') character = '\n';
    }
    std::vector<std::string> lines;
    SplitString(text, '\n', lines);
    bool inside = false;
    for (const std::string& each : lines) {
        const std::string line = strip(each, " \t");
        // Also drops the empty lines that CR LF leaves behind. As signed char, bytes from 0x80 on
        // are negative, so a line that starts with a letter outside ASCII is skipped like one with
        // a control character.
        if (line.size() < 2 || line[0] == '#' || static_cast<signed char>(line[0]) <= ' ') continue;
        // The next section ends the search, even if this one is opened again further down.
        if (inside && line[0] == '[') break;
        if (!inside) {
            inside = line == "[" + section + "]";
            continue;
        }
        const size_t equals = line.find('=');
        if (equals == line.npos || line.substr(0, equals) != key) continue;
        // Blanks go first, then the quotes, so blanks inside the quotes stay. Only the first '='
        // divides: KEY=a=b has the value a=b.
        value = strip(strip(line.substr(equals + 1), " \t"), "\"");
        break;
    }
    return true;
}

bool read_settings(const std::string& file, SAuthInfo& settings) {
    // Emptied at once and filled only at the end from a local copy, so that the caller never gets
    // half of the settings.
    settings = {};
    SAuthInfo found;
    std::string mode;
    const struct {
        const char* key;
        std::string* value;
    } keys[] = {{"USERNAME", &found.strUserName},
                {"PASSWORD", &found.strPassword},
                {"HOSTIP", &found.strHostIp},
                {"AUTHMODE", &mode}};
    for (const auto& each : keys) {
        // An empty value is refused like a missing key. Each call reads the file anew.
        if (ivalue(file, "KVMAGENT", each.key, *each.value) && !each.value->empty()) continue;
        PLUGIN_LOG(PL_ERROR, "inifile no %s", each.key);
        return false;
    }
    // Text that is no number gives 0.
    found.nAuthMode = atoi(mode.c_str());
    PLUGIN_LOG(PL_DEBUG, "user:%s host:%s mode:%d", found.strUserName.c_str(), found.strHostIp.c_str(),
               found.nAuthMode);
    settings = found;
    return true;
}

void InitAuthInfo(SAuthInfo& settings) {
    settings = {};
    std::string base;
    if (!GetProgramBasePath(base)) return;
    const std::string file = base + "config/kvm_config.ini";
    PLUGIN_LOG(PL_DEBUG, "config file:%s", file.c_str());
    if (IsFileExsit(file)) {
        read_settings(file, settings);
    } else {
        PLUGIN_LOG(PL_DEBUG, "/config/kvm_config.ini is no exsist!");
    }
}

// --- JSON ---------------------------------------------------------------------------------------------------------------

std::string domainListToJsonStr(const std::vector<SVMName>& machines) {
    Json::Value root(Json::objectValue);
    Json::Value& list = root["vtVM"]; // null when there is none
    for (const SVMName& machine : machines) {
        Json::Value& object = list.append(Json::objectValue);
        object["strName"] = machine.strName;
        object["strState"] = machine.strState;
        object["bActive"] = machine.bActive;
        object["bAuto"] = machine.bAuto;
        object["bPersistent"] = machine.bPersistent;
    }
    return compact_json(root);
}

std::string domainInfoToJsonStr(const std::vector<SDomainInfo>& images) {
    Json::Value root(Json::objectValue);
    Json::Value& list = root["vtDomain"];
    for (const SDomainInfo& image : images) {
        Json::Value& object = list.append(to_json(image));
        if (image.strContent.empty()) object.removeMember("strContent");
    }
    return compact_json(root);
}

bool jsonStrToVtDoaminInfo(const std::string& text, std::vector<SDomainInfo>& images) {
    Json::Value root;
    // JsonCpp can't look up a member by name in an array or a number, so the root must be an
    // object.
    if (!parse_json(text, root) || !root.isObject()) return false;
    // Without "vtDomain" there is nothing to walk and the answer is true. Images are added to
    // those that the caller has, and those read before a bad entry stay.
    for (const Json::Value& object : root["vtDomain"]) {
        if (!object.isObject()) return false;
        from_json(object, images.emplace_back());
    }
    return true;
}

// --- The console's requests ---------------------------------------------------------------------------------------------

bool parsebrowse(const std::string& request, std::string& reply) {
    PLUGIN_LOG(PL_DEBUG, "browse msg=%s.", request.c_str());
    Json::Value root;
    if (!parse_json(request, root) || !root.isObject()) {
        PLUGIN_LOG(PL_ERROR, "Reader json failed");
        return false;
    }
    // A missing member becomes null, which is no string. The second look-up may add a member, but
    // that moves no other one, so the first reference stays valid.
    const Json::Value &operation = root["strOperType"], &driver = root["strDriverType"];
    if (!operation.isString() || operation.asString().empty()) {
        PLUGIN_LOG(PL_ERROR, "OperType is null");
        return false;
    }
    if (operation.asString() != "GV") {
        PLUGIN_LOG(PL_ERROR, "invalid OperType:%s", operation.asCString());
        return false;
    }
    // A driver that is missing or no string is passed on as empty text.
    if (getAllDomainList(reply, driver.isString() ? driver.asString() : "")) {
        PLUGIN_LOG(PL_DEBUG, "ListDomain Result:%s", reply.c_str());
        return true;
    }
    PLUGIN_LOG(PL_ERROR, "getAllDomainList failed");
    return false;
}
