// Holds the store of the registered instances.
#include "plugins/oracle/instances.h"

#include "plugins/common/plugin_util.h"

const char* szKey() {
    return store_key("ORACLE_STORE_KEY", "GLACIER_OAK_5730264");
}

std::vector<Conf_Item> read_text_form(const std::string& text) {
    std::vector<Conf_Item> items;
    std::vector<std::string> records;
    SplitString(text, '$', records);
    for (const std::string& record : records) {
        std::vector<std::string> parts;
        if (SplitString(record, '&', parts) < 4) continue;
        // "ORCL&/u01&sys&pw&$" has four parts; the fifth, strOraUser, becomes empty. Parts beyond
        // five are dropped.
        parts.resize(5);
        items.push_back({parts[0], parts[1], parts[2], parts[3], parts[4]});
    }
    return items;
}

std::string write_text_form(const std::vector<Conf_Item>& items, size_t fields) {
    std::string text;
    for (const Conf_Item& item : items) {
        // With 4 fields strOraUser is left out. The order of FIELDS has to match the order in
        // which read_text_form fills an item.
        for (size_t i = 0; i < fields; i++) text += item.*Conf_Item::FIELDS[i].text + "&";
        text += "$";
    }
    // Read back, " " is a record of one part, and so gives no item.
    return text.empty() ? " " : text;
}
