// Sends single HTTP requests over connections that stay open, by way of libcurl.
#include "objstore/http.h"

#include <curl/curl.h>
#include <fcntl.h>
#include <libxml/parser.h>
#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <memory>
#include <mutex>
#include <thread>

#include "objstore/xml.h"

// --- The process ----------------------------------------------------------------------------------------------------

namespace {

// A handle keeps its connections while nobody uses it, so handles are handed round. Last used, first taken.
struct Layer {
    std::mutex mutex; // for both fields
    int owners = 0;
    std::vector<CURL*> idle;
};
Layer& layer = *new Layer; // never destroyed: other threads may still send while the process ends
constexpr size_t MOST_IDLE = 32;

// Null when no start_http is in force or curl can't make a handle; send_once reports both as
// NOT_STARTED.
CURL* take_handle() {
    std::lock_guard guard(layer.mutex);
    if (layer.owners == 0) return nullptr;
    if (layer.idle.empty()) return curl_easy_init();
    CURL* handle = layer.idle.back();
    layer.idle.pop_back();
    return handle;
}

// The deleter of Handle: puts the handle back among the idle ones, or closes it when 32 are
// waiting already or the layer has been stopped meanwhile.
struct GiveBack {
    void operator()(CURL* handle) const {
        // Clears the options, which point to locals of send_once that are gone by the next use,
        // but keeps the open connections.
        curl_easy_reset(handle);
        {
            std::lock_guard guard(layer.mutex);
            if (layer.owners > 0 && layer.idle.size() < MOST_IDLE) {
                layer.idle.push_back(handle);
                return;
            }
        }
        curl_easy_cleanup(handle);
    }
};
using Handle = std::unique_ptr<CURL, GiveBack>;

} // namespace

// Each success needs one stop_http. A failure leaves the count as it was and needs none, and the
// next call tries the setup again.
bool start_http() {
    std::lock_guard guard(layer.mutex);
    if (layer.owners == 0) {
        if (curl_global_init(CURL_GLOBAL_DEFAULT) != CURLE_OK) return false;
        xmlInitParser();
    }
    layer.owners++;
    return true;
}

void stop_http() {
    std::lock_guard guard(layer.mutex);
    if (--layer.owners > 0) return;
    // The idle handles have to be closed before curl_global_cleanup.
    for (CURL* handle : layer.idle) curl_easy_cleanup(handle);
    layer.idle.clear();
    curl_global_cleanup();
}

// --- Addresses ------------------------------------------------------------------------------------------------------

std::string url_encode(std::string_view text, std::string_view kept) {
    std::string result;
    for (char character : text) {
        const auto byte = static_cast<unsigned char>(character);
        // isalnum is asked about ASCII only, or the locale could let other letters through. `kept`
        // names further characters to leave alone: with "/", "a b/c" becomes "a%20b/c".
        bool is_plain = (byte < 128 && isalnum(byte)) || std::string_view("-_.~").find(character) != text.npos ||
                        kept.find(character) != kept.npos;
        if (is_plain) {
            result += character;
        } else {
            result += '%';
            result += "0123456789ABCDEF"[byte >> 4];
            result += "0123456789ABCDEF"[byte & 15];
        }
    }
    return result;
}

std::string url_decode(std::string_view text) {
    std::string result;
    for (size_t i = 0; i < text.size(); i++) {
        unsigned byte = 0;
        // Both digits must be there: "%41" becomes "A", while "%4" and "%4G" stay as they are.
        if (text[i] == '%' && i + 2 < text.size()) {
            const char* end = text.data() + i + 3;
            if (std::from_chars(end - 2, end, byte, 16).ptr == end) {
                result += static_cast<char>(byte);
                i += 2;
                continue;
            }
        }
        result += text[i] == '+' ? ' ' : text[i];
    }
    return result;
}

std::string url_query(const ParamMap& query) {
    std::string result;
    for (const auto& [name, value] : query) {
        if (!result.empty()) result += '&';
        result += url_encode(name);
        // A parameter with an empty value is written without "=": "acl" and "" give just "acl".
        if (!value.empty()) result += "=" + url_encode(value);
    }
    return result;
}

// --- Bodies ---------------------------------------------------------------------------------------------------------

size_t TextBody::read(char* to, size_t room) {
    size_t length = text_.copy(to, room, position_);
    position_ += length;
    return length;
}

size_t FileBody::read(char* to, size_t room) {
    // pread leaves the offset of the descriptor alone; the body keeps its own place in position_.
    // Reading stops at end_, even if the file goes on.
    ssize_t length = pread(fd_, to, std::min<size_t>(room, static_cast<size_t>(end_ - position_)), position_);
    if (length <= 0) return 0;
    position_ += length;
    return static_cast<size_t>(length);
}

// --- Replies --------------------------------------------------------------------------------------------------------

static bool names_one_of(std::initializer_list<std::string_view> names, std::string_view text) {
    return std::any_of(names.begin(), names.end(), [text](auto name) { return text.find(name) != text.npos; });
}

bool names_passing_trouble(std::string_view text) {
    return names_one_of({"RequestTimeout", "OperationAborted", "SlowDown"}, text);
}

bool names_damage(std::string_view text) {
    return names_one_of({"BadDigest", "InvalidDigest", "XAmzContentSHA256Mismatch"}, text);
}

// Whether another try may help. Damage counts too, because the data can be sent again; STOPPED and
// UNTRUSTED are not among the failures named.
bool StoreReply::is_passing_trouble() const {
    return code == NO_CONNECTION || code == BROKEN_OFF || code == WRONG_RANGE || code >= 500 || code == 429 ||
           names_passing_trouble(error_code) || names_damage(error_code);
}

std::string StoreReply::header(const char* name) const {
    auto found = headers.find(name);
    return found == headers.end() ? "" : found->second;
}

void StoreReply::fail(StoreFailure failure, std::string name, std::string message) {
    code = failure;
    error_code = std::move(name);
    error_message = std::move(message);
}

// Stores, and what stands before them, write the names of headers as they like.
static std::string usual_name(std::string_view name) {
    static constexpr const char* known[] = {"ETag", "Content-MD5"};
    std::string result(name);
    // Names with "x-" become lower case, others get a capital at the start and after each hyphen:
    // "X-Amz-Request-Id" becomes "x-amz-request-id", and "content-length" becomes
    // "Content-Length". Lookups in this file use that spelling.
    bool is_special = strncasecmp(result.c_str(), "x-", 2) == 0;
    bool begins = true;
    for (char& character : result) {
        character = static_cast<char>(begins && !is_special ? toupper(character) : tolower(character));
        begins = character == '-';
    }
    // Capitals by the rule alone would give "Etag" and "Content-Md5".
    for (const char* text : known) {
        if (strcasecmp(text, result.c_str()) == 0) result = text;
    }
    return result;
}

// Completing an upload and copying may fail after the store has begun to answer with 200.
static void look_for_error(StoreReply& reply) {
    static constexpr size_t FIRST_BYTES = 200; // a declaration stands before the root
    // Without any "<", find() returns npos and the whole body goes.
    reply.body.erase(0, reply.body.find('<')); // blanks that filled a long wait; no document may begin with them
    if (reply.is_good() && reply.body.substr(0, FIRST_BYTES).find("<Error") == std::string::npos) return;
    XmlDocument document(reply.body);
    XmlElement error = document.root();
    if (!error.is("Error")) {
        if (reply.is_good()) return;
        reply.error_code = "HttpError";
        reply.error_message = "HTTP status " + std::to_string(reply.code);
        return;
    }
    // An error under a good status gets a code that is_passing_trouble counts as worth another
    // try.
    if (reply.is_good()) reply.code = 500;
    reply.error_code = error.text_of("Code");
    reply.error_message = error.text_of("Message");
    if (error.child("RequestId")) reply.request_id = error.text_of("RequestId");
}

// --- One request ----------------------------------------------------------------------------------------------------

namespace {

// What the callbacks of one request get as their argument. It holds only references, so all three
// objects must outlive curl_easy_perform.
struct Transfer {
    const StoreRequest& request;
    StoreReply& reply;
    const StopCheck& should_stop;
};
Transfer& transfer(void* argument) {
    return *static_cast<Transfer*>(argument);
}

// libcurl calls this once for each header line, the status line included; the size of an element
// is always 1. Any return value but `length` breaks off the transfer.
size_t take_header(char* data, size_t, size_t length, void* argument) {
    StoreReply& reply = transfer(argument).reply;
    std::string_view line(data, length);
    while (!line.empty() && isspace(static_cast<unsigned char>(line.back()))) line.remove_suffix(1);
    if (line.starts_with("HTTP/")) { // also that of an interim reply
        // Only the headers of the last reply are to remain, so each status line starts over.
        // "HTTP/1.1 200 OK" gives 200; without a number the code stays 0.
        reply.headers.clear();
        reply.code = 0;
        size_t blank = std::min(line.find(' '), line.size());
        std::string_view number = line.substr(std::min(blank + 1, line.size()));
        std::from_chars(number.data(), number.data() + number.size(), reply.code);
        return length;
    }
    size_t colon = line.find(':');
    if (colon == line.npos) return length;
    std::string_view value = line.substr(colon + 1);
    while (value.starts_with(' ') || value.starts_with('\t')) value.remove_prefix(1);
    reply.headers[usual_name(line.substr(0, colon))] = value;
    return length;
}

size_t take_body(char* data, size_t, size_t length, void* argument) {
    Transfer& the = transfer(argument);
    // Good content goes straight to the receiver, while the body of an error is kept for
    // look_for_error. Returning 0 makes curl fail with CURLE_WRITE_ERROR, which explain_failure
    // reports as STOPPED.
    if (the.request.receive && the.reply.is_good()) return the.request.receive(the.reply, data, length) ? length : 0;
    constexpr size_t LONGEST_DOCUMENT = 64 << 20;
    if (the.reply.body.size() + length > LONGEST_DOCUMENT) return 0;
    the.reply.body.append(data, length);
    return length;
}

size_t give_body(char* to, size_t, size_t room, void* argument) {
    RequestBody* body = transfer(argument).request.body;
    size_t length = body ? body->read(to, room) : 0;
    return length > 0 ? length : static_cast<size_t>(CURL_READFUNC_ABORT); // never asked again once all has been sent
}

// libcurl calls this when it must send the body again, for instance after a kept connection turned
// out to be closed. Only a return to the very start is supported.
int rewind_body(void* argument, curl_off_t offset, int) {
    RequestBody* body = transfer(argument).request.body;
    if (!body || offset != 0) return CURL_SEEKFUNC_CANTSEEK;
    body->rewind();
    return CURL_SEEKFUNC_OK;
}

// Called again and again during a transfer, also while no data flows. A 1 ends it with
// CURLE_ABORTED_BY_CALLBACK.
int look_round(void* argument, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
    const StopCheck& should_stop = transfer(argument).should_stop;
    return should_stop && should_stop() ? 1 : 0;
}

// Programs that the daemon starts don't get the connection.
int keep_to_process(void*, curl_socket_t socket, curlsocktype) {
    fcntl(socket, F_SETFD, FD_CLOEXEC);
    return CURL_SOCKOPT_OK;
}

struct FreeHeaders {
    void operator()(curl_slist* list) const { curl_slist_free_all(list); }
};
using HeaderLines = std::unique_ptr<curl_slist, FreeHeaders>;

HeaderLines header_lines(const ParamMap& headers) {
    HeaderLines lines;
    auto add = [&lines](const std::string& line) {
        // curl_slist_append returns the head of the same list, so the old pointer is released
        // first; reset() would free the list otherwise. On failure it returns null, and the list
        // stays as it was.
        if (curl_slist* longer = curl_slist_append(lines.get(), line.c_str())) {
            (void)lines.release();
            lines.reset(longer);
        }
    };
    for (const auto& [name, value] : headers) {
        if ((name + value).find_first_of("\r\n") != std::string::npos) continue; // it would begin another header
        // libcurl takes "name;" as a header with an empty value, whereas "name:" would remove the
        // header.
        add(value.empty() ? name + ";" : name + ": " + value);
    }
    add("Expect:"); // or a body may wait a second for the permission to come
    return lines;
}

// The handle keeps pointers to `transfer`, `reason` and the header list, so these must live until
// the request is done.
void set_options(CURL* handle, Transfer& transfer, const std::string& url, const HeaderLines& headers, int silence,
                 char* reason) {
    const StoreRequest& request = transfer.request;
    // curl_easy_setopt is variadic and converts nothing: a number must be passed as exactly the
    // long or curl_off_t that the option wants.
    auto set = [handle](CURLoption option, auto value) { curl_easy_setopt(handle, option, value); };
    set(CURLOPT_URL, url.c_str());
    set(CURLOPT_PATH_AS_IS, 1L); // names may hold "//"
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_1));
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_CONNECTTIMEOUT, 10L);
    set(CURLOPT_LOW_SPEED_LIMIT, 1000L);
    set(CURLOPT_LOW_SPEED_TIME, static_cast<long>(silence));
    set(CURLOPT_SOCKOPTFUNCTION, keep_to_process);
    set(CURLOPT_ERRORBUFFER, reason);
    set(CURLOPT_HTTPHEADER, headers.get());
    set(CURLOPT_HEADERFUNCTION, take_header);
    set(CURLOPT_HEADERDATA, &transfer);
    set(CURLOPT_WRITEFUNCTION, take_body);
    set(CURLOPT_WRITEDATA, &transfer);
    set(CURLOPT_BUFFERSIZE, 512L << 10);
    set(CURLOPT_XFERINFOFUNCTION, look_round);
    set(CURLOPT_XFERINFODATA, &transfer);
    set(CURLOPT_NOPROGRESS, 0L);

    const std::string_view method = request.method;
    // CURLOPT_UPLOAD makes curl send a body for both methods, and CURLOPT_CUSTOMREQUEST below puts
    // the right word into the request line. Without a body the size is 0.
    if (method == "PUT" || method == "POST") {
        set(CURLOPT_UPLOAD, 1L);
        set(CURLOPT_INFILESIZE_LARGE, static_cast<curl_off_t>(request.body ? request.body->size() : 0));
        set(CURLOPT_UPLOAD_BUFFERSIZE, 512L << 10);
        set(CURLOPT_READFUNCTION, give_body);
        set(CURLOPT_READDATA, &transfer);
        set(CURLOPT_SEEKFUNCTION, rewind_body);
        set(CURLOPT_SEEKDATA, &transfer);
    }
    // Or curl would wait for the content that the headers of such a reply may announce but that
    // never comes.
    if (method == "HEAD") set(CURLOPT_NOBODY, 1L);
    set(CURLOPT_CUSTOMREQUEST, request.method);
}

void explain_failure(CURLcode result, const char* reason, StoreReply& reply) {
    const char* text = *reason ? reason : curl_easy_strerror(result);
    switch (result) {
    case CURLE_ABORTED_BY_CALLBACK:
    // These come from callbacks that break off, such as look_round with a 1 or take_body with a 0.
    // When read_range refused the data, it replaces this failure by WRONG_RANGE.
    case CURLE_WRITE_ERROR: reply.fail(STOPPED, "Stopped", "The request was stopped."); break;
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_RESOLVE_PROXY:
    case CURLE_COULDNT_CONNECT: reply.fail(NO_CONNECTION, "FailedToConnect", text); break;
    case CURLE_PEER_FAILED_VERIFICATION: reply.fail(UNTRUSTED, "NotTrusted", text); break;
    default: reply.fail(BROKEN_OFF, "ConnectionFailed", text);
    }
}

} // namespace

StoreClient::StoreClient(const OssUserInfo& user, StopCheck should_stop)
    : user_(user), scheme_("http://"), host_(user.getEndPoint()), should_stop_(std::move(should_stop)) {
    for (const char* scheme : {"http://", "https://"}) {
        if (strncasecmp(host_.c_str(), scheme, std::string_view(scheme).size()) != 0) continue;
        host_.erase(0, std::string_view(scheme).size());
        scheme_ = scheme;
        break;
    }
    while (host_.ends_with('/')) host_.pop_back();
}

// At most two requests go out, the second only when learns_from returns true; it is addressed and
// signed anew.
StoreReply StoreClient::send(const StoreRequest& request) const {
    StoreReply reply = send_once(request);
    return learns_from(request, reply) ? send_once(request) : reply;
}

StoreReply StoreClient::send_once(const StoreRequest& request) const {
    StoreReply reply;
    Handle handle(take_handle());
    if (!handle) {
        reply.fail(NOT_STARTED, "NotStarted", "There is no HTTP layer to send requests.");
        return reply;
    }
    const Address address = address_of(request);
    const std::string query = url_query(request.query);
    const std::string url = scheme_ + address.host + address.path + (query.empty() ? "" : "?" + query);
    const HeaderLines headers = header_lines(signed_headers(request, address, time(nullptr)));
    Transfer transfer{request, reply, should_stop_};
    char reason[CURL_ERROR_SIZE] = "";
    const int patience = patience_;
    set_options(handle.get(), transfer, url, headers, longest_silence * (request.takes_long ? 20 : patience), reason);
    // A digest or an earlier try may have left the body at its end.
    if (request.body) request.body->rewind();

    CURLcode result = curl_easy_perform(handle.get());
    // Each timeout doubles the silence that later requests may last, up to 8 times
    // longest_silence: from 4 to 8, then no further.
    if (result == CURLE_OPERATION_TIMEDOUT) patience_ = std::min(2 * patience, 8);
    if (result != CURLE_OK) {
        explain_failure(result, reason, reply);
        return reply;
    }
    reply.request_id = reply.header("x-oss-request-id") + reply.header("x-amz-request-id");
    if (!request.receive || !reply.is_good()) look_for_error(reply);
    return reply;
}

// --- Trying again ---------------------------------------------------------------------------------------------------

// False: the caller is to stop.
static bool pause(int milliseconds, const StopCheck& should_stop) {
    auto is_stopped = [&] { return should_stop && should_stop(); };
    // Sleeps in steps of at most 100 ms and asks before each: 250 becomes 100, 100 and 50. With 0
    // it only asks.
    for (int left = milliseconds; left > 0 && !is_stopped(); left -= 100) {
        std::this_thread::sleep_for(std::chrono::milliseconds(std::min(left, 100)));
    }
    return !is_stopped();
}

bool wait_for_try(int number, const StopCheck& should_stop) {
    if (number > MOST_TRIES) return false;
    // Tries 1 and 2 come at once; the third waits pause_between_tries, the fourth 5 times and the
    // fifth 25 times as long, as far as MOST_TRIES allows them.
    int length = number < 3 ? 0 : pause_between_tries;
    for (int i = 3; i < number; i++) length *= 5;
    return pause(length, should_stop);
}

bool wait_for_store(std::chrono::steady_clock::time_point first_failure, const StopCheck& should_stop) {
    constexpr int PAUSES_AT_ONCE = 10, MOST_PAUSES = 200;
    // Each call waits 10 units and the limit is 200, so about 20 rounds fit, fewer when the
    // requests take long. Callers must pass the same first failure each round.
    const auto end = first_failure + MOST_PAUSES * std::chrono::milliseconds(pause_between_tries);
    return std::chrono::steady_clock::now() < end && pause(PAUSES_AT_ONCE * pause_between_tries, should_stop);
}

// --- Ranges ---------------------------------------------------------------------------------------------------------

// "bytes 0-99/200"; false when the reply doesn't tell.
static bool read_content_range(const StoreReply& reply, long long& first, long long& last, long long& size) {
    // A size of "*" leaves only two numbers read and counts as not told.
    return sscanf(reply.header("Content-Range").c_str(), "bytes %lld-%lld/%lld", &first, &last, &size) == 3;
}

// Fetches the bytes from file_pos to file_last, both included, and replaces `content` only when
// all have arrived. With `object_size` the range may reach past the end of the object; the size is
// stored as soon as the start of the reply is accepted, even if the transfer fails later.
StoreReply StoreClient::read_range(StoreRequest request, const BlockInfo& range, std::string& content,
                                   int64_t* object_size) const {
    const int64_t wanted = range.file_last - range.file_pos + 1;
    int64_t expected = -1; // what the reply promises; -1: it hasn't begun, or isn't the right one
    // What arrives goes behind the old content, which stays until it is clear that all of it is right.
    const size_t old_size = content.size();
    auto received = [&] { return static_cast<int64_t>(content.size() - old_size); };

    auto begins_well = [&](const StoreReply& reply) {
        long long first, last, size;
        if (reply.code == 206 && read_content_range(reply, first, last, size)) {
            // Asked for 0-99, an object of 60 bytes comes as "bytes 0-59/60". That is accepted,
            // with 60 bytes expected, if the caller gave `object_size`, and refused if not.
            bool is_whole = last == range.file_last || (object_size && last == size - 1 && last < range.file_last);
            if (first != range.file_pos || !is_whole) return false;
            if (object_size) *object_size = size;
            expected = last - first + 1;
        } else {
            // A store that ignores ranges sends the whole object, which is right only where that was asked for.
            bool is_right = !object_size && (reply.code == 206 || range.file_pos == 0);
            if (!is_right || reply.header("Content-Length") != std::to_string(wanted)) return false;
            expected = wanted;
        }
        content.reserve(old_size + static_cast<size_t>(expected));
        return true;
    };
    bool is_refused = false;
    request.headers["Range"] = "bytes=" + std::to_string(range.file_pos) + "-" + std::to_string(range.file_last);
    request.receive = [&](const StoreReply& reply, const char* data, size_t length) {
        // The first piece runs begins_well, which sets `expected` before the sum is compared with
        // it. Refusing also ends the transfer, as take_body then returns 0.
        is_refused = (expected < 0 && !begins_well(reply)) || received() + static_cast<int64_t>(length) > expected;
        if (!is_refused) content.append(data, length);
        return !is_refused;
    };

    StoreReply reply = send(request);
    // A refusal arrives here as STOPPED; WRONG_RANGE makes it count as passing trouble. A good
    // reply without content never called `receive`, so `expected` is still -1 and it fails as
    // well.
    if (is_refused || (reply.is_good() && received() != expected)) {
        reply.fail(WRONG_RANGE, "WrongRange", "The store sent other bytes than those asked for.");
    }
    reply.is_good() ? content.erase(0, old_size) : content.erase(old_size);
    return reply;
}
