// The digests that signatures are made of, and those signatures that hold for a time and a scope.
#pragma once

#include <ctime>
#include <string>
#include <string_view>

enum class Digest { md5, sha1, sha256 };

class RequestBody;

std::string digest(Digest kind, std::string_view data); // as bytes, like the next two
std::string digest(Digest kind, RequestBody& body);     // of the whole body
std::string hmac(Digest kind, std::string_view key, std::string_view data);
std::string hex(std::string_view bytes); // in lower case
std::string base64(std::string_view bytes);

std::string signed_time(time_t when); // as in "20260102T030405Z": first the day
// The signature of what a request consists of, for a time and a scope "DAY/REGION/SERVICE/WORD", in hexadecimal digits.
// `secret` begins with the word that the store wants before it.
std::string sign_for_scope(const std::string& algorithm, const std::string& secret, const std::string& time,
                           const std::string& scope, const std::string& request);
