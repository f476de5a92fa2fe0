// Answers to the management console's browse requests, which reach a plug-in outside any job and beside running ones.
#pragma once

#include <functional>
#include <string>

#include "plugins/common/daemon.h"

// The `browse` entry: `answer` works the reply out of the request, or says false; a reply that isn't empty is sent. What
// requests and replies hold may be a password, so neither is logged.
bRC answer_browse(SendInfoToSock* reply, void* socket, const char* request,
                  const std::function<bool(const std::string& request, std::string& reply)>& answer);

// For plug-ins that answer in the daemon's memory:
bool copyInfotobuf(const std::string& text, char** buffer,
                   int* length); // its NUL counted; false when there is none left
int parseAgentInfo(bpContext* context, int type, char* message, char** buffer, int* length,
                   int* error); // 1: no content yet
// and for those that hand texts to a shell: a backslash before each '$', '`' and '&'.
void parseSpecialChar(const std::string& text, std::string& escaped);
