// Answers the management console's browse requests for all plug-ins.
#include "plugins/common/browse_util.h"

#include <json/json.h>

#include <cstring>
#include <memory>

#include "plugins/common/target_store.h"

// Runs a plug-in's answer function on a browse request and sends back what it wrote, with helpers
// for building such answers. A null request or an answer of false ends in bRC_Error with nothing
// sent, while an empty reply still counts as success. The JSON helpers turn text into values and
// back, and copyInfotobuf puts a finished text into memory from the daemon's allocator, so
// daemon_functions must be set before it is called.
bRC answer_browse(SendInfoToSock* reply, void* socket, const char* request,
                  const std::function<bool(const std::string& request, std::string& reply)>& answer) {
    PLUGIN_LOG(PL_DEBUG, "browse.");
    std::string text;
    if (!request || !answer(request, text)) {
        PLUGIN_LOG(PL_ERROR, "browse. error.");
        return bRC_Error;
    }
    PLUGIN_LOG(PL_DEBUG, "browse. result of %d bytes.", static_cast<int>(text.size()));
    if (!text.empty()) reply(socket, text.c_str());
    return bRC_OK;
}

// "abc" gives a length of 4. When memory runs out, `*length` is already set while `*buffer` is
// null.
bool copyInfotobuf(const std::string& text, char** buffer, int* length) {
    *length = static_cast<int>(text.size()) + 1;
    *buffer = static_cast<char*>(
        daemon_functions->dozuzeMalloc(nullptr, "parseProtocol.cpp", __LINE__, static_cast<size_t>(*length)));
    if (!*buffer) {
        PLUGIN_LOG(PL_ERROR, "malloc error.");
        return false;
    }
    memcpy(*buffer, text.c_str(), static_cast<size_t>(*length));
    return true;
}

int parseAgentInfo(bpContext*, int type, char*, char**, int*, int*) {
    PLUGIN_LOG(PL_DEBUG, "agentinfo type:%d.", type);
    return 1;
}

// Turns "a$b" into "a\$b". The two arguments must be different strings, since clearing the result
// first would empty the input.
void parseSpecialChar(const std::string& text, std::string& escaped) {
    escaped.clear();
    for (char character : text) {
        if (character == '$' || character == '`' || character == '&') escaped += '\\';
        escaped += character;
    }
}

std::string compact_json(const Json::Value& value) {
    Json::StreamWriterBuilder builder;
    // An empty indentation keeps the whole value on one line, so the line feed added at the end is
    // the only one.
    builder["indentation"] = "";
    builder["emitUTF8"] = true;
    return Json::writeString(builder, value) + "\n";
}

bool parse_json(const std::string& text, Json::Value& value) {
    Json::CharReaderBuilder builder;
    std::unique_ptr<Json::CharReader> reader(builder.newCharReader());
    std::string errors;
    try {
        return reader->parse(text.data(), text.data() + text.size(), &value, &errors);
    } catch (const std::exception&) { // nested too deeply
        return false;
    }
}
