// The director's management protocol, as its consoles speak it: messages with a header of 15 bytes, one reply for each request.
#pragma once

#include <google/protobuf/message.h>

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "tools/settings.h"

// The requests, without the "Req" of their names, and their types.
extern const std::map<std::string, uint32_t> MANAGEMENT_REQUESTS;

// Connects to the director that the settings name (console_host=, console_port=) and logs in (management_user=,
// management_password=; no login without the first). The connection; -1 when that failed, which has been told then.
int connect_to_management(const Settings& settings);

// An empty message of the protocol, such as "LoginReq"; null when there is none of that name.
std::unique_ptr<google::protobuf::Message> new_message(const std::string& name);

// Sends a request of this type. False when the connection has ended.
bool send_request(int connection, uint32_t type, const google::protobuf::Message& request);
bool send_body(int connection, uint32_t type, const std::string& body);

// Waits for the reply to a request of this type, and shows the console texts that come before it behind "| ". False, or null,
// when the connection has ended or something else came, which has been told then.
bool receive_body(int connection, uint32_t type, std::string& body);
std::unique_ptr<google::protobuf::Message> receive_reply(int connection, uint32_t type, const std::string& name);
