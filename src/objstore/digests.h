// The digests that signatures are made of.
#pragma once

#include <string>
#include <string_view>

enum class Digest { md5, sha1, sha256 };

class RequestBody;

std::string digest(Digest kind, std::string_view data); // as bytes, like the next two
std::string digest(Digest kind, RequestBody& body);     // of the whole body
std::string hmac(Digest kind, std::string_view key, std::string_view data);
std::string hex(std::string_view bytes); // in lower case
std::string base64(std::string_view bytes);
