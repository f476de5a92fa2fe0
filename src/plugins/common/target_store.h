// The targets that a plug-in may save, with their passwords: a list in memory, and an enciphered file under the client's
// "data" folder. It is read when the plug-in is loaded and written anew after every change. Any thread.
//
// The file holds upper-case hexadecimal digits (des_text.h) of {"vtConfItem":[{...},...]}, compact, the members in the
// order of their names, and one line end.
//
// Conf_Item is the plug-in's record. It lists its fields once, the key first:
//
//     struct Conf_Item {
//         std::string strEsxHostIP, strUser, strPwd;
//         static constexpr Field<Conf_Item> FIELDS[] = {{"strEsxHostIP", &Conf_Item::strEsxHostIP}, ...};
//     };
#pragma once

#include <json/json.h>

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <string>
#include <vector>

#include "plugins/common/daemon.h"
#include "plugins/common/des_text.h"
#include "plugins/common/plugin_util.h"

template<class Record>
struct Field {
    const char* name;
    std::string Record::*text;
};

// --- Records and JSON ---------------------------------------------------------------------------------------------------

std::string compact_json(const Json::Value& value); // with the line end
bool parse_json(const std::string& text, Json::Value& value);

template<class Record>
Json::Value to_json(const Record& record) {
    Json::Value object(Json::objectValue);
    for (const auto& field : Record::FIELDS) object[field.name] = record.*field.text;
    return object;
}

template<class Record>
void from_json(const Json::Value& object, Record& record) {
    for (const auto& field : Record::FIELDS) {
        const Json::Value value = object.isObject() ? object[field.name] : Json::Value();
        record.*field.text = value.isString() ? value.asString() : "";
    }
}

// What a store is enciphered with. Whoever knows it reads the passwords, so a variable of the daemon's environment can name
// another key. Files written with one can't be read with the other.
inline const char* store_key(const char* variable, const char* usual) {
    const char* own = getenv(variable);
    return own && *own ? own : usual;
}

// --- The store ------------------------------------------------------------------------------------------------------------

template<class Conf_Item>
class TargetStore {
public:
    // `key_name`: what the log calls the key, such as "esxhostip". `key`: the cipher's. `older_form` reads a plain text that
    // is no JSON, if there ever was one. `find_base_path` finds the folder above "data". `own_form` writes the plain text in the
    // place of JSON, or nothing where that can't hold the list.
    TargetStore(const char* file_name, const char* key_name, const char* key,
                std::function<std::vector<Conf_Item>(const std::string&)> older_form = nullptr,
                bool (*find_base_path)(std::string& path) = GetClientBasePath,
                std::function<std::string(const std::vector<Conf_Item>&)> own_form = nullptr)
        : file_name_(file_name), key_name_(key_name), key_(key), older_form_(std::move(older_form)),
          own_form_(std::move(own_form)), find_base_path_(find_base_path) {}

    // Reads the file. One that can't be deciphered is kept beside under another name: the next change would overwrite it.
    void load_ConfInfo() {
        CGuardLock guard(&lock_);
        PLUGIN_LOG(PL_DEBUG, "load_ConfInfo.");
        std::string path = get_confpath(), hex;
        PLUGIN_LOG(PL_DEBUG, "load ConfInfo from file:%s.", path.c_str());
        if (!ReadFile(path, hex)) {
            PLUGIN_LOG(PL_WARNING, "read ConfInfo from file:%s failed.", path.c_str());
            return;
        }
        items_.clear();
        std::string text = DecodeString(hex);
        Json::Value root;
        if (parse_json(text, root) && root.isObject() && root.isMember("vtConfItem")) {
            for (const Json::Value& object : root["vtConfItem"]) from_json(object, items_.emplace_back());
        } else if (older_form_ && !(items_ = older_form_(text)).empty()) {
        } else if (!hex.empty()) {
            std::string kept = path + ".unreadable";
            rename(path.c_str(), kept.c_str());
            PLUGIN_LOG(PL_ERROR, "%s can't be deciphered: it is kept as %s.", path.c_str(), kept.c_str());
        }
        PLUGIN_LOG(PL_DEBUG, "vtConf_Item.size:%d.", static_cast<int>(items_.size()));
    }

    bool list_ConfItem(std::string& text) {
        CGuardLock guard(&lock_);
        text = VT_Conf_Item_To_JsonStr();
        return true;
    }

    // False: the key is there already, or the file can't be written; then the list is as before.
    bool add_ConfItem(const Conf_Item& item) {
        CGuardLock guard(&lock_);
        if (find(key_of(item)) != items_.end()) return refuse("add_ConfItem", key_of(item), "exsit");
        return change("add_ConfItem", [&] { items_.push_back(item); });
    }

    // These two also when there is no such key.
    bool mod_ConfItem(const Conf_Item& item) {
        CGuardLock guard(&lock_);
        auto known = find(key_of(item));
        if (known == items_.end()) return refuse("mod_ConfItem", key_of(item), "not exsit");
        return change("mod_ConfItem", [&] { *known = item; });
    }
    bool del_ConfItem(const std::string& key) {
        CGuardLock guard(&lock_);
        auto known = find(key);
        if (known == items_.end()) return refuse("del_ConfItem", key, "not exsit");
        return change("del_ConfItem", [&] { items_.erase(known); });
    }

    bool get_ConfItem(const std::string& key, Conf_Item& item) {
        CGuardLock guard(&lock_);
        item = Conf_Item();
        auto known = find(key);
        if (known == items_.end()) return refuse("GetConfItem", key, "not exsit");
        item = *known;
        PLUGIN_LOG(PL_DEBUG, "get_ConfItem success.");
        return true;
    }

    std::vector<Conf_Item> all() {
        CGuardLock guard(&lock_);
        return items_;
    }

    std::string EncodeString(const std::string& text) const {
        return EncodeCustomHexTextDES(text.data(), static_cast<int>(text.size()), key_.c_str(),
                                      static_cast<int>(key_.size()) + 1);
    }
    std::string DecodeString(const std::string& hex) const {
        std::string text(hex.size() / 2 + 16, 0);
        DecodeCustomHexTextDES(text.data(), static_cast<int>(text.size()), hex.data(), static_cast<int>(hex.size()),
                               key_.c_str(), static_cast<int>(key_.size()) + 1);
        return text.c_str();
    }

private:
    static const std::string& key_of(const Conf_Item& item) { return item.*Conf_Item::FIELDS[0].text; }
    auto find(const std::string& key) {
        return std::find_if(items_.begin(), items_.end(), [&](const Conf_Item& item) { return key_of(item) == key; });
    }

    bool refuse(const char* what, const std::string& key, const char* why) {
        PLUGIN_LOG(PL_ERROR, "%s failed.%s %s %s.", what, key_name_, key.c_str(), why);
        return false;
    }

    template<class Change>
    bool change(const char* what, Change make) {
        std::vector<Conf_Item> before = items_;
        make();
        if (save_ConfInfo()) {
            PLUGIN_LOG(PL_DEBUG, "%s success.", what);
            return true;
        }
        items_ = std::move(before);
        return false;
    }

    std::string get_confpath() {
        std::string base;
        if (!find_base_path_(base)) {
            PLUGIN_LOG(PL_ERROR, "GetClientBasePath failed.");
            return "";
        }
        CreateDir(base + "data/");
        return base + "data/" + file_name_;
    }

    bool save_ConfInfo() {
        std::string path = get_confpath();
        PLUGIN_LOG(PL_DEBUG, "save ConfInfo to file:%s.", path.c_str());
        std::string text = own_form_ ? own_form_(items_) : "";
        if (text.empty()) text = VT_Conf_Item_To_JsonStr();
        if (!path.empty() && ReplaceFile(path, EncodeString(text))) return true;
        PLUGIN_LOG(PL_ERROR, "save ConfInfo to file:%s failed.", path.c_str());
        return false;
    }

    std::string VT_Conf_Item_To_JsonStr() const {
        Json::Value root(Json::objectValue);
        Json::Value& list = root["vtConfItem"]; // null when there is none
        for (const Conf_Item& item : items_) list.append(to_json(item));
        return compact_json(root);
    }

    const std::string file_name_;
    const char* const key_name_;
    const std::string key_;
    const std::function<std::vector<Conf_Item>(const std::string&)> older_form_;
    const std::function<std::string(const std::vector<Conf_Item>&)> own_form_;
    bool (*const find_base_path_)(std::string& path);
    CLock lock_;
    std::vector<Conf_Item> items_; // guarded by lock_
};
