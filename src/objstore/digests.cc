// Digests for signed requests, by way of OpenSSL.
#include "objstore/digests.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "objstore/http.h"

// Computes digests and keyed digests, their text forms, and request signatures made of them.
// digest() and hmac() return raw bytes, which hex() or base64() turns into text. sign_for_scope()
// signs the digest of the request together with the algorithm, the time and the scope, under a key
// that key_for_scope() derives from the secret and keeps for the thread.
static const EVP_MD* method(Digest kind) {
    switch (kind) {
    case Digest::md5: return EVP_md5();
    case Digest::sha1: return EVP_sha1();
    default: return EVP_sha256();
    }
}

std::string digest(Digest kind, std::string_view data) {
    unsigned char result[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    EVP_Digest(data.data(), data.size(), result, &length, method(kind), nullptr);
    return {reinterpret_cast<char*>(result), length};
}

std::string digest(Digest kind, RequestBody& body) {
    // When whole() gives all size() bytes, they are digested in one go. Otherwise the body is read
    // in pieces of 65,536 bytes, which leaves it at its end.
    if (body.whole().size() == body.size()) return digest(kind, body.whole());
    std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    EVP_DigestInit_ex(context.get(), method(kind), nullptr);
    std::vector<char> piece(65536);
    body.rewind();
    while (size_t length = body.read(piece.data(), piece.size())) {
        EVP_DigestUpdate(context.get(), piece.data(), length);
    }
    unsigned char result[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    EVP_DigestFinal_ex(context.get(), result, &length);
    return {reinterpret_cast<char*>(result), length};
}

std::string hmac(Digest kind, std::string_view key, std::string_view data) {
    unsigned char result[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    HMAC(method(kind), key.data(), static_cast<int>(key.size()), reinterpret_cast<const unsigned char*>(data.data()),
         data.size(), result, &length);
    return {reinterpret_cast<char*>(result), length};
}

std::string hex(std::string_view bytes) {
    std::string result;
    for (unsigned char byte : bytes) {
        result += "0123456789abcdef"[byte >> 4];
        result += "0123456789abcdef"[byte & 15];
    }
    return result;
}

std::string base64(std::string_view bytes) {
    // EVP_EncodeBlock writes 4 characters for every 3 bytes begun, and a NUL behind them: 4 bytes
    // need (4 + 2) / 3 * 4 + 1 = 9, of which the resize below leaves 8.
    std::string result((bytes.size() + 2) / 3 * 4 + 1, '\0');
    int length = EVP_EncodeBlock(reinterpret_cast<unsigned char*>(result.data()),
                                 reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<int>(bytes.size()));
    result.resize(static_cast<size_t>(length));
    return result;
}

// --- Signatures for a scope -----------------------------------------------------------------------------------------

std::string signed_time(time_t when) {
    tm utc;
    gmtime_r(&when, &utc);
    char text[20];
    strftime(text, sizeof text, "%Y%m%dT%H%M%SZ", &utc);
    return text;
}

// Good for a day. Deriving it costs more than all else in a signature.
static std::string key_for_scope(const std::string& secret, const std::string& scope) {
    thread_local std::string known, key;
    const std::string wanted = secret + "\n" + scope;
    if (known != wanted) {
        key = secret;
        // Each part of the scope is hashed with the previous result as the key, so
        // "20260102/r/s/w" takes four rounds. At the last part `end` is the size; `begin` then
        // passes it and the loop ends.
        for (size_t begin = 0, end; begin <= scope.size(); begin = end + 1) {
            end = std::min(scope.find('/', begin), scope.size());
            key = hmac(Digest::sha256, key, std::string_view(scope).substr(begin, end - begin));
        }
        // `wanted` holds at least the newline, so the empty `known` of a new thread never matches.
        known = wanted;
    }
    return key;
}

std::string sign_for_scope(const std::string& algorithm, const std::string& secret, const std::string& time,
                           const std::string& scope, const std::string& request) {
    return hex(hmac(Digest::sha256, key_for_scope(secret, scope),
                    algorithm + "\n" + time + "\n" + scope + "\n" + hex(digest(Digest::sha256, request))));
}
