// The accounts of object stores that the management console has registered ("instances"), and its browse requests:
//
//     {"strOperType":"GI"}                                  all instances: {"vtInstance":[{"end_point":...},...]}
//     {"strOperType":"AI","inst_name":...,"end_point":...,"key_id":...,"key_secret":...}    adds one; "MI" replaces it
//     {"strOperType":"DI","inst_name":...}                  removes it
//     {"strOperType":"GD","inst_name":...}                  its buckets: {"vtBucketList":[{"bucket":...},...]}
//     {"strOperType":"GT","inst_name":...,"bucket":...}     a bucket's objects: {"vtObjectList":[{"object":...},...]}
#pragma once

#include <string>

#include "objstore/types.h"
#include "plugins/common/target_store.h"

struct Conf_Item {
    std::string inst_name; // the key
    std::string end_point;
    std::string key_id;
    std::string key_secret;

    void ReSet() { *this = Conf_Item(); }
    OssUserInfo user() const { return {end_point, key_id, key_secret}; }

    static constexpr Field<Conf_Item> FIELDS[] = {{"inst_name", &Conf_Item::inst_name},
                                                  {"end_point", &Conf_Item::end_point},
                                                  {"key_id", &Conf_Item::key_id},
                                                  {"key_secret", &Conf_Item::key_secret}};
};

// The store of the instances; any thread. Each change is in the file when it returns true.
void LoadAgentConfInfo();
bool AddConfItem(const Conf_Item& item); // false: the name is taken
bool ModConfItem(const Conf_Item& item); // this and the next two: false when there is none of that name
bool DelConfItem(const std::string& name);
bool GetConfItem(const std::string& name, Conf_Item& item);
bool ListConfItem(std::string& reply); // the answer to "GI"

// Answers a browse request. Each line of the reply is a JSON text, and goes to the console as a message of its own.
bool parsebrowse(const std::string& request, std::string& reply);
