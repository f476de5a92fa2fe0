// A small object store that speaks both protocols and checks every signature.
#include "object_store.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <sys/socket.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <ctime>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <thread>

using std::string;
using Texts = std::map<string, string>;
using Kind = ObjectStore::Kind;
using Trouble = ObjectStore::Trouble;
using Piece = std::shared_ptr<const string>;

// --- Texts ----------------------------------------------------------------------------------------------------------

namespace {

// An escape needs two characters after the percent sign, so "%2F" becomes "/" while a cut "%2"
// stays as it is. A plus sign means a blank in a query but not in a path, hence the flag.
string decode(const string& text, bool plus_is_blank) {
    string result;
    for (size_t i = 0; i < text.size(); i++) {
        if (text[i] == '%' && i + 2 < text.size()) {
            result += static_cast<char>(strtol(text.substr(i + 1, 2).c_str(), nullptr, 16));
            i += 2;
        } else {
            result += plus_is_blank && text[i] == '+' ? ' ' : text[i];
        }
    }
    return result;
}

// Letters, digits and the characters in `plain` stay; other bytes become "%XX" with capital
// digits, as signatures compare the exact text. With "/" in `plain`, the slashes of a key survive.
string encode(const string& text, const char* plain) {
    string result;
    // Unsigned, or a byte above 0x7F would be negative and print as more than two digits.
    for (unsigned char c : text) {
        char code[4];
        snprintf(code, sizeof code, "%%%02X", c);
        // The test of `c` comes before strchr, which would find a zero byte as the end of `plain`
        // and count it as plain.
        bool is_plain =
            (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c && strchr(plain, c));
        result += is_plain ? string(1, static_cast<char>(c)) : string(code);
    }
    return result;
}

// The first byte tells the length of a character, and the bytes after it must look like 10xxxxxx.
// E2 82 AC is one character of three bytes; E2 82 at the end of the text fails, since a third byte
// is wanted.
bool is_utf8(const string& text) {
    for (size_t i = 0; i < text.size();) {
        auto c = static_cast<unsigned char>(text[i]);
        size_t length = c < 0x80                ? 1
                        : c >= 0xC2 && c < 0xE0 ? 2
                        : c >= 0xE0 && c < 0xF0 ? 3
                        : c >= 0xF0 && c < 0xF5 ? 4
                                                : 0;
        if (length == 0 || i + length > text.size()) return false;
        for (size_t k = 1; k < length; k++) {
            if ((text[i + k] & 0xC0) != 0x80) return false;
        }
        i += length;
    }
    return true;
}

string lower(string text) {
    for (char& c : text) c = static_cast<char>(tolower(c));
    return text;
}

// Without `before` the result is empty; without `after` it runs to the end of the text, because
// the count then gets huge and substr limits it. So "Signature=" can be the last item of a header
// and still be found.
string between(const string& text, const string& before, const string& after, size_t from = 0) {
    size_t begin = text.find(before, from);
    if (begin == text.npos) return "";
    begin += before.size();
    return text.substr(begin, text.find(after, begin) - begin);
}

string element(const string& name, const string& text) {
    return "<" + name + ">" + text + "</" + name + ">";
}

// Returns raw bytes, not text: callers put them in hex or base64 as the protocol wants.
string hash(const EVP_MD* method, const string& data) {
    unsigned char result[EVP_MAX_MD_SIZE];
    unsigned length;
    EVP_Digest(data.data(), data.size(), result, &length, method, nullptr);
    return {reinterpret_cast<char*>(result), length};
}

// Raw bytes again, which the signature schemes use directly as the key of the next round.
string keyed_hash(const EVP_MD* method, const string& key, const string& data) {
    unsigned char result[EVP_MAX_MD_SIZE];
    unsigned length;
    HMAC(method, key.data(), static_cast<int>(key.size()), reinterpret_cast<const unsigned char*>(data.data()),
         data.size(), result, &length);
    return {reinterpret_cast<char*>(result), length};
}

string in_hex(const string& bytes) {
    string result;
    char code[3];
    for (unsigned char c : bytes) {
        snprintf(code, sizeof code, "%02x", c);
        result += code;
    }
    return result;
}

// Meant for digests: 20 bytes of SHA-1 make 28 characters. The buffer with its closing zero holds
// the result of at most 147 bytes, which make 196 characters, so longer input needs a larger one.
string in_base64(const string& bytes) {
    unsigned char result[200];
    EVP_EncodeBlock(result, reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<int>(bytes.size()));
    return reinterpret_cast<char*>(result);
}

// --- Requests and replies -------------------------------------------------------------------------------------------

struct Request {
    string method, path, bucket, key; // the path as it came
    string region;                    // that the host's name tells; only OSS
    Texts query, headers;             // headers in lower case
    Piece body;

    // Tells "?uploads", a name without a value, from a missing name; parameter() returns "" for
    // both.
    bool asks(const char* name) const { return query.count(name) != 0; }
    string parameter(const char* name) const {
        auto found = query.find(name);
        return found == query.end() ? "" : found->second;
    }
    string header(const char* name) const {
        auto found = headers.find(name);
        return found == headers.end() ? "" : found->second;
    }
    // The text that faults are matched with and that tests see in requests(). Names and values are
    // decoded and the query is in order of names, whatever order the client sent: "PUT
    // /b/k?partNumber=2&uploadId=upload1".
    string line() const {
        string result = method + " /" + bucket + (bucket.empty() ? "" : "/") + key;
        char before = '?';
        for (const auto& [name, value] : query) {
            result += before + name + (value.empty() ? "" : "=" + value);
            before = '&';
        }
        return result;
    }
};

constexpr int LOST = -1; // code of a reply that never leaves

// The body is a window of `length` bytes from `first` on, over the pieces laid end to end, so a
// range needs no copy. A code of 0 means that the client gets no answer but keeps its connection;
// LOST closes it.
struct Reply {
    int code = 200;
    Texts headers = {};
    std::vector<Piece> pieces = {};
    size_t first = 0, length = string::npos; // of the pieces; npos: all
    bool is_cut = false;
};

Reply document(const string& text, int code = 200) {
    Reply reply{code};
    reply.headers["Content-Type"] = "application/xml";
    reply.pieces = {std::make_shared<string>("<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n" + text)};
    return reply;
}

// The status is separate from the error's name, so an error document can also go out with status
// 200.
Reply error(int code, const string& name, const string& message = "It is so.") {
    return document(element("Error", element("Code", name) + element("Message", message) + element("RequestId", "R1")),
                    code);
}

size_t size_of(const std::vector<Piece>& pieces) {
    size_t size = 0;
    for (const Piece& piece : pieces) size += piece->size();
    return size;
}

// Zeros in place of a body that nobody looks at. There are few sizes.
Piece blank_piece(size_t size) {
    static std::mutex mutex;
    static std::map<size_t, Piece> pieces;
    // Threads of several connections come here. The pieces stay for the life of the process and
    // are shared, which is fine as nobody can write through a Piece.
    std::lock_guard guard(mutex);
    Piece& piece = pieces[size];
    if (!piece) piece = std::make_shared<string>(size, '\0');
    return piece;
}

class Connection {
public:
    Connection(int fd, bool is_measured) : fd_(fd), is_measured_(is_measured) {}
    bool read(Request& request, const std::function<bool(const Request&)>& is_cut);
    bool write(const Request& request, const Reply& reply);

private:
    int fd_;
    bool is_measured_;
    // Bytes that came after the request just read; the next read() on the same connection starts
    // with them.
    string buffered_;
    std::vector<char> ignored_; // memory for large bodies
};

// Reads one request. False means that the connection is done with: the client has gone, receiving
// failed, or a fault cuts this request. `is_cut` is asked between head and body, so the body of a
// cut request is left unread.
bool Connection::read(Request& request, const std::function<bool(const Request&)>& is_cut) {
    size_t end;
    char data[65536];
    while ((end = buffered_.find("\r\n\r\n")) == string::npos) {
        ssize_t length = recv(fd_, data, sizeof data, 0);
        if (length <= 0) return false;
        buffered_.append(data, static_cast<size_t>(length));
    }
    // Keeps the line end of the last header, so that the loop over the headers finds one for each
    // line. The erase takes all four bytes of the separator.
    string head = buffered_.substr(0, end + 2);
    buffered_.erase(0, end + 4);

    request.method = head.substr(0, head.find(' '));
    string target = between(head, " ", " ");
    size_t question = target.find('?');
    request.path = target.substr(0, question);
    // The search starts behind the leading slash: "/b/dir/k" gives bucket "b" and key "dir/k".
    // Without a second slash the rest of the path is the bucket and the key stays empty.
    size_t slash = request.path.find('/', 1);
    request.bucket = decode(request.path.substr(1, slash - 1), false);
    if (slash != string::npos) request.key = decode(request.path.substr(slash + 1), false);
    // Here `i` stands on the "?" or "&" before a parameter. Without a query it is npos and the
    // loop doesn't run. Splitting comes before decoding, or a "%26" inside a value would be taken
    // for a separator.
    for (size_t i = question; i < target.size();) {
        size_t next = target.find('&', i + 1);
        string parameter = target.substr(i + 1, next - i - 1);
        size_t equals = parameter.find('=');
        request.query[decode(parameter.substr(0, equals), true)] =
            equals == string::npos ? "" : decode(parameter.substr(equals + 1), true);
        i = next;
    }
    for (size_t i = head.find("\r\n") + 2; i < head.size();) {
        size_t next = head.find("\r\n", i), colon = head.find(':', i);
        // The blanks after the colon go. For a value of nothing but blanks the search gives npos,
        // which the min turns into the size, since substr throws beyond that.
        string value = head.substr(colon + 1, next - colon - 1);
        request.headers[lower(head.substr(i, colon - i))] =
            value.substr(std::min(value.find_first_not_of(' '), value.size()));
        i = next + 2;
    }
    const string host = request.header("host"); // "BUCKET.oss-REGION-internal.", all but the region may be missing
    // "b.oss-eu-internal.localhost" gives region "eu" and bucket "b", and the whole path is then
    // the key, replacing what was read from the path above. When the host begins with "oss-", the
    // bucket from the path stays.
    if (size_t name = host.find("oss-"); name != host.npos) {
        request.region = between(host, "oss-", ".");
        request.region = request.region.substr(0, request.region.find("-internal"));
        if (name > 0) {
            request.bucket = host.substr(0, name - 1);
            request.key = decode(request.path.substr(1), false);
        }
    }

    // A missing header is an empty text, which counts as 0: no body.
    size_t length = strtoull(request.header("content-length").c_str(), nullptr, 10);
    if (is_cut(request)) return false;
    // For measurements, bodies above 1 MiB are received and dropped, at most 1 MiB at a time into
    // memory that the connection reuses. Zeros of the same length stand in, so the sizes in
    // listings and replies remain right.
    if (is_measured_ && length > 1 << 20) {
        ignored_.resize(1 << 20);
        size_t left = length - std::min(length, buffered_.size());
        buffered_.clear();
        while (left > 0) {
            ssize_t more = recv(fd_, ignored_.data(), std::min(left, ignored_.size()), 0);
            if (more <= 0) return false;
            left -= static_cast<size_t>(more);
        }
        request.body = blank_piece(length);
        return true;
    }
    auto body = std::make_shared<string>();
    body->resize(length);
    // Takes what came along with the head, but no more than this body; anything beyond it stays
    // buffered for the next request.
    size_t have = buffered_.copy(body->data(), length);
    buffered_.erase(0, have);
    while (have < length) {
        ssize_t more = recv(fd_, body->data() + have, length - have, 0);
        if (more <= 0) return false;
        have += static_cast<size_t>(more);
    }
    request.body = body;
    return true;
}

// Head and body leave together, or a small reply would wait for the client's acknowledgement of its head.
bool Connection::write(const Request& request, const Reply& reply) {
    // Limits the window to what exists behind `first`, which also turns the default npos into "all
    // the rest".
    size_t skip = reply.first, left = std::min(reply.length, size_of(reply.pieces) - reply.first);
    string head = "HTTP/1.1 " + std::to_string(reply.code) + " So\r\n";
    for (const auto& [name, value] : reply.headers) head += name + ": " + value + "\r\n";
    if (reply.code != 204) head += "Content-Length: " + std::to_string(left) + "\r\n";
    head += "\r\n";
    // The header above already promises the full length: of 1000 bytes announced, 500 are sent,
    // and the false at the end makes serve() close the connection.
    if (reply.is_cut) left /= 2;
    // HEAD announces the length that GET would have, but sends no body.
    if (request.method == "HEAD") left = 0;

    std::vector<iovec> parts{{head.data(), head.size()}};
    for (const Piece& piece : reply.pieces) {
        // With two pieces of 100 bytes, `first` 150 and `length` 20, the first piece is skipped
        // whole and leaves 50 to skip; the second gives 20 bytes from offset 50.
        size_t begin = std::min(skip, piece->size()), length = std::min(piece->size() - begin, left);
        skip -= begin;
        left -= length;
        if (length > 0) parts.push_back({const_cast<char*>(piece->data()) + begin, length});
    }
    for (size_t i = 0; i < parts.size();) {
        msghdr message{};
        message.msg_iov = &parts[i];
        // At most 64 parts go to the kernel in one call; the next round takes the others.
        message.msg_iovlen = std::min<size_t>(parts.size() - i, 64);
        // Without MSG_NOSIGNAL a client that has hung up would kill the test's process with
        // SIGPIPE instead of causing an error here.
        ssize_t sent = sendmsg(fd_, &message, MSG_NOSIGNAL);
        if (sent <= 0) return false;
        // The kernel may take less than it was offered. When it took 150 bytes of two parts of
        // 100, the first part is passed over and the second goes on at offset 50 with 50 bytes
        // left.
        for (auto rest = static_cast<size_t>(sent); i < parts.size();) {
            size_t now = std::min(rest, parts[i].iov_len);
            parts[i].iov_base = static_cast<char*>(parts[i].iov_base) + now;
            parts[i].iov_len -= now;
            rest -= now;
            if (parts[i].iov_len > 0) break;
            i++;
        }
    }
    return !reply.is_cut;
}

} // namespace

// --- The store ------------------------------------------------------------------------------------------------------

struct ObjectStore::Inside {
    struct Object {
        // Shared and unchangeable, so copying an object or answering with it copies pointers, and
        // a reply keeps its data even when the object is replaced meanwhile.
        std::vector<Piece> pieces;
        Texts headers;
    };
    struct Part {
        string etag;
        Piece data;
    };
    struct Upload {
        string name; // "bucket/key"
        Texts headers;
        std::map<int, Part> parts;
    };
    struct Bucket {
        // An empty lifecycle means that none is set, and asking for it then gives a 404.
        string acl = "private", lifecycle;
        std::map<string, Object> objects;
    };
    struct Fault {
        Trouble kind;
        string part;
        // Counts down while positive; at 0 the fault is used up, and a negative number lasts until
        // the faults are cleared.
        int times;
    };

    // The settings live in the owning store and are looked up there when needed.
    ObjectStore& limits;
    const Kind kind;
    int listener = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    int port;
    std::thread acceptor;

    std::mutex mutex; // guards everything below
    std::map<string, Bucket> buckets;
    std::map<string, Upload> uploads;
    std::vector<string> requests;
    std::vector<Fault> faults;
    int next_id = 1;
    std::list<std::thread> servers;
    // Open sockets, one for each running serve(), so that the destructor can wake the threads that
    // wait on them.
    std::vector<int> connections;
    bool ends = false;

    Inside(ObjectStore& store, Kind kind);
    ~Inside();
    void accept_all();
    void serve(int fd);
    Reply answer(Request& request);

private:
    bool has_fault(const string& line, Fault& fault);
    bool is_cut(const Request& head);
    bool fits_digest(const Request& request);
    bool is_signed(const Request& request);
    bool is_signed_for_oss(const Request& request);
    bool is_signed_for_region(const Request& request);
    bool is_signed_for_s3(const Request& request);
    bool names_other_region(const Request& request);
    Reply answer_for_bucket(const Request& request);
    Reply answer_for_object(const Request& request, Bucket& bucket);
    Reply answer_for_upload(const Request& request, Bucket& bucket);
    Reply read(const Request& request, const Object& object);
    Reply list(const Request& request, const Bucket& bucket);
    Reply list_parts(const Request& request, const Upload& upload);
    Reply complete(const Request& request, Bucket& bucket, const Upload& upload);
    // One counter serves all kinds, so a number isn't used twice: "upload1", "part2", "object3".
    // Call it with the mutex held.
    string new_id(const char* kind) { return kind + std::to_string(next_id++); }
    static Texts kept_headers(const Request& request);
};

ObjectStore::Inside::Inside(ObjectStore& store, Kind kind) : limits(store), kind(kind) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    if (bind(listener, reinterpret_cast<sockaddr*>(&address), length) != 0 || listen(listener, 100) != 0) abort();
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length);
    port = ntohs(address.sin_port);
    // Comes last, when the listener is ready and the port known, because the thread uses this
    // object at once.
    acceptor = std::thread([this] { accept_all(); });
}

// The order matters. Shutting down the listener makes accept4 fail, and once the acceptor has been
// joined no connection or thread can be added. Then the open sockets are shut down, which ends the
// servers' waiting in recv.
ObjectStore::Inside::~Inside() {
    shutdown(listener, SHUT_RDWR);
    acceptor.join();
    {
        std::lock_guard guard(mutex);
        ends = true;
        for (int fd : connections) shutdown(fd, SHUT_RDWR);
    }
    // Without the lock, since each serve() takes it on its way out and joining would otherwise
    // wait for ever.
    for (std::thread& server : servers) server.join();
    close(listener);
}

// Runs in its own thread until accept4 fails, which the destructor brings about. Threads of
// finished connections stay in the list until they are joined there.
void ObjectStore::Inside::accept_all() {
    for (int fd; (fd = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
        int on = 1;
        setsockopt(fd, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        std::lock_guard guard(mutex);
        // Entered before the thread starts, because serve() looks for the descriptor in this list
        // when it ends.
        connections.push_back(fd);
        servers.emplace_back([this, fd] { serve(fd); });
    }
}

// One thread for each connection, which handles its requests one after another until the client
// goes, a fault ends it or the destructor shuts the socket down.
void ObjectStore::Inside::serve(int fd) {
    Connection connection(fd, limits.is_measured);
    for (;;) {
        Request request;
        if (!connection.read(request, [this](const Request& head) { return is_cut(head); })) break;
        Reply reply = answer(request);
        // The request has been carried out by now; only the client doesn't learn of it.
        if (reply.code == LOST) break;
        if (reply.code == 0) { // silence, until the client goes
            char byte;
            while (recv(fd, &byte, 1, 0) > 0) {
            }
            break;
        }
        if (!connection.write(request, reply)) break;
    }
    std::lock_guard guard(mutex);
    // Removed and closed under one lock. Otherwise the destructor could shut down a number that
    // has been closed and already given to another file.
    connections.erase(std::find(connections.begin(), connections.end(), fd));
    close(fd);
}

// Finds the first fault, in the order they were added, whose text occurs in the line; an empty
// text fits every request. Needs the mutex held. The fault is handed out as a copy, because the
// list may change while a slow answer sleeps without the lock.
bool ObjectStore::Inside::has_fault(const string& line, Fault& fault) {
    for (Fault& each : faults) {
        if (each.kind == Trouble::cut_request || each.times == 0 || line.find(each.part) == line.npos) continue;
        if (each.times > 0) each.times--;
        fault = each;
        return true;
    }
    return false;
}

// The counterpart of has_fault() for requests cut before their body. It runs inside
// Connection::read() and so locks for itself, and it records the line, as such a request doesn't
// get to answer().
bool ObjectStore::Inside::is_cut(const Request& head) {
    std::lock_guard guard(mutex);
    const string line = head.line();
    for (Fault& each : faults) {
        if (each.kind != Trouble::cut_request || each.times == 0 || line.find(each.part) == line.npos) continue;
        if (each.times > 0) each.times--;
        requests.push_back(line);
        return true;
    }
    return false;
}

Reply ObjectStore::Inside::answer(Request& request) {
    // Checked before the lock, so that hashing a large body doesn't hold up other connections, and
    // before the faults, which change the request that was signed. When measuring, both checks are
    // skipped: the zeros in place of a body wouldn't fit its digest.
    bool is_known = limits.is_measured || is_signed(request), is_whole = limits.is_measured || fits_digest(request);
    std::unique_lock guard(mutex);
    // Recorded before any check, so tests also see the requests that are refused.
    requests.push_back(request.line());
    Fault fault{};
    bool has_one = has_fault(requests.back(), fault);
    if (has_one) {
        switch (fault.kind) {
        // The faults that return from this switch leave the store untouched, as the request isn't
        // carried out.
        case Trouble::error: return error(500, "InternalError");
        case Trouble::denied: return error(403, "AccessDenied");
        case Trouble::hurried: return error(400, "RequestTimeout");
        // Success in the status line and the error only in the body, so a client that looks at the
        // status alone is misled.
        case Trouble::late_error: return error(200, "InternalError");
        case Trouble::silence: return {.code = 0};
        case Trouble::slow:
            // Other connections are served during the sleep.
            guard.unlock();
            std::this_thread::sleep_for(limits.slowness);
            guard.lock();
            break;
        case Trouble::damaged: {
            // Works on a copy, since the body is shared and constant. Flipping the lowest bit of
            // the last byte keeps the length, and the digest is then checked anew: a wrong one is
            // refused, while a request for OSS without Content-MD5 goes through with the damaged
            // data.
            string body = *request.body;
            if (!body.empty()) body.back() ^= 1;
            request.body = std::make_shared<string>(body);
            is_whole = fits_digest(request);
            break;
        }
        case Trouble::whole_object: request.headers.erase("range"); break;
        // Point this fault only at requests with a Range header, as replace throws on a text
        // shorter than six characters.
        case Trouble::other_range: request.headers["range"].replace(6, 1, "1"); break; // "bytes=3..." as "bytes=1..."
        default: break;
        }
    }
    // Stands before the general refusal, because a signature for another region fails as well, and
    // this answer tells the client which region to sign for.
    if (!is_known && names_other_region(request)) {
        return document(element("Error", element("Code", "AuthorizationHeaderMalformed") +
                                             element("Message", "Another region is expected.") +
                                             element("Region", limits.region)),
                        400);
    }
    if (!is_known) return error(403, "SignatureDoesNotMatch");
    if (!is_whole) return error(400, kind == Kind::s3 ? "XAmzContentSHA256Mismatch" : "InvalidDigest");
    if (request.key.size() > (kind == Kind::s3 ? 1024 : 1023)) return error(400, "KeyTooLongError");
    if (!is_utf8(request.key)) return error(400, "InvalidURI");
    // From here on the request has taken effect, so the faults below change only what the client
    // gets to know, or what later requests find.
    Reply reply = answer_for_bucket(request);
    if (!has_one) return reply;
    if (fault.kind == Trouble::lost) return {.code = LOST};
    if (fault.kind == Trouble::cut) reply.is_cut = true;
    if (fault.kind == Trouble::replaced) {
        // The reply already holds the old pieces, so this client still gets the old content; later
        // requests find as many bytes of 'r' under a new ETag.
        Object& object = buckets[request.bucket].objects[request.key];
        object.pieces = {std::make_shared<string>(size_of(object.pieces), 'r')};
        object.headers["ETag"] = "\"" + new_id("object") + "\"";
    }
    // Unlike a cut reply this one is consistent in itself: write() announces the halved length.
    // Only Content-Range still names the full range, so 1000 bytes asked for arrive as 500.
    if (fault.kind == Trouble::short_range) reply.length = std::min(reply.length, size_of(reply.pieces)) / 2;
    if (fault.kind == Trouble::blanks) reply.pieces.insert(reply.pieces.begin(), std::make_shared<string>(" \n  "));
    if (fault.kind == Trouble::lost_part) {
        string text = *reply.pieces.at(0);
        // Takes the first part out of a listing; 7 is the length of "</Part>". The search doesn't
        // stop at "<PartNumber>", because the closing bracket is part of what is looked for.
        size_t begin = text.find("<Part>"), end = text.find("</Part>");
        if (begin != text.npos) text.erase(begin, end + 7 - begin);
        reply.pieces = {std::make_shared<string>(text)};
    }
    return reply;
}

// --- Who asks -------------------------------------------------------------------------------------------------------

bool ObjectStore::Inside::fits_digest(const Request& request) {
    // S3 requests must carry the digest of the body, so a missing header is refused. For OSS the
    // Content-MD5 is optional and is compared only when given.
    if (kind == Kind::s3) return request.header("x-amz-content-sha256") == in_hex(hash(EVP_sha256(), *request.body));
    const string given = request.header("content-md5");
    return given.empty() || given == in_base64(hash(EVP_md5(), *request.body));
}

bool ObjectStore::Inside::is_signed(const Request& request) {
    if (kind == Kind::s3) return is_signed_for_s3(request);
    // A region in the host's name selects the newer scheme, which signs for a region; without one
    // the older scheme applies.
    return request.region.empty() ? is_signed_for_oss(request) : is_signed_for_region(request);
}

bool ObjectStore::Inside::is_signed_for_oss(const Request& request) {
    string text = request.method + "\n" + request.header("content-md5") + "\n" + request.header("content-type") + "\n" +
                  request.header("date") + "\n";
    // The map holds lower-case names in sorted order, which is the order that the signed text
    // needs.
    for (const auto& [name, value] : request.headers) {
        if (name.rfind("x-oss-", 0) == 0) text += name + ":" + value + "\n";
    }
    text += "/" + (request.bucket.empty() ? "" : request.bucket + "/" + request.key);
    char before = '?';
    // Only these parameters belong to the signed text, and in this alphabetical order; others,
    // such as "prefix" or "marker", are left out. One without a value adds just its name, as in
    // "?uploads".
    for (const char* name : {"acl", "append", "delete", "lifecycle", "partNumber", "position", "uploadId", "uploads"}) {
        if (!request.asks(name)) continue;
        text += before + string(name) + (request.parameter(name).empty() ? "" : "=" + request.parameter(name));
        before = '&';
    }
    tm sent{};
    if (!strptime(request.header("date").c_str(), "%a, %d %b %Y %H:%M:%S GMT", &sent)) return false;
    // The clocks may differ by 900 seconds, a quarter of an hour, in either direction. The header
    // is in GMT, so timegm and not mktime converts it.
    if (std::abs(timegm(&sent) - time(nullptr)) > 900) return false;
    return request.header("authorization") ==
           "OSS " + limits.key_id + ":" + in_base64(keyed_hash(EVP_sha1(), limits.key_secret, text));
}

// Rebuilds the text that the client signed from the decoded request, encoding it again in one
// fixed way, and compares the complete Authorization header. Differences in order or spacing
// within that header are therefore refused too.
bool ObjectStore::Inside::is_signed_for_region(const Request& request) {
    const string when = request.header("x-oss-date"), day = when.substr(0, 8);
    string text = request.method + "\n/";
    if (!request.bucket.empty()) text += encode(request.bucket, "-_.~") + "/" + encode(request.key, "-_.~/");
    text += "\n";
    for (const auto& [name, value] : request.query) {
        // The text ends in a line break only before the first parameter, so this puts "&" between
        // parameters. Encoded values can't contain a line break.
        if (text.back() != '\n') text += "&";
        text += encode(name, "-_.~") + (value.empty() ? "" : "=" + encode(value, "-_.~"));
    }
    text += "\n";
    for (const auto& [name, value] : request.headers) {
        bool is_signed = name == "content-md5" || name == "content-type" || name.rfind("x-oss-", 0) == 0;
        if (is_signed) text += name + ":" + value + "\n";
    }
    text += "\n\nUNSIGNED-PAYLOAD";

    tm sent{};
    if (!strptime(when.c_str(), "%Y%m%dT%H%M%SZ", &sent) || std::abs(timegm(&sent) - time(nullptr)) > 900) return false;
    if (request.header("x-oss-content-sha256") != "UNSIGNED-PAYLOAD") return false;
    // With this scheme the bucket has to be in the host's name; a host that begins with "oss-"
    // together with a bucket in the path is refused.
    const bool has_bucket_in_path = request.header("host").rfind("oss-", 0) == 0 && !request.bucket.empty();
    if (has_bucket_in_path) return false;
    string key = "aliyun_v4" + limits.key_secret;
    // Each round's result is the key for the next word, so the final key holds for one day, one
    // region and one service. Changing the order of the words changes the key.
    for (const string& word : {day, request.region, string("oss"), string("aliyun_v4_request")}) {
        key = keyed_hash(EVP_sha256(), key, word);
    }
    const string scope = day + "/" + request.region + "/oss/aliyun_v4_request";
    // The right side is complete before the assignment, so the hash is still that of the request
    // text, which the new text then replaces.
    text = "OSS4-HMAC-SHA256\n" + when + "\n" + scope + "\n" + in_hex(hash(EVP_sha256(), text));
    return request.header("authorization") == "OSS4-HMAC-SHA256 Credential=" + limits.key_id + "/" + scope +
                                                  ",Signature=" + in_hex(keyed_hash(EVP_sha256(), key, text));
}

// From "Credential=KEY/20260102/eu/s3/aws4_request," the scope is what follows the key's name, and
// "eu" stands between its first two slashes. Without a credential for our key the scope is empty,
// and the request is refused as badly signed instead.
bool ObjectStore::Inside::names_other_region(const Request& request) {
    const string scope = between(request.header("authorization"), "Credential=" + limits.key_id + "/", ",");
    return kind == Kind::s3 && !scope.empty() && between(scope, "/", "/") != limits.region;
}

bool ObjectStore::Inside::is_signed_for_s3(const Request& request) {
    const string given = request.header("authorization");
    const string names = between(given, "SignedHeaders=", ","), when = request.header("x-amz-date");
    const string scope = when.substr(0, 8) + "/" + limits.region + "/s3/aws4_request";
    // The scope is built from the request's own date and the store's region, so a credential for
    // another day or region ends here.
    if (between(given, "Credential=", ",") != limits.key_id + "/" + scope) return false;
    // The host must be among the signed headers. The added semicolon lets the search also find it
    // as the last name.
    if ((names + ";").find("host;") == names.npos) return false;

    string path = "/" + encode(request.bucket, "-_.~");
    // Tells "/b" from "/b/": the slash behind the bucket is signed only if the client sent it,
    // even when no key follows.
    if (request.path.size() > path.size()) path += "/" + encode(request.key, "-_.~/");
    string text = request.method + "\n" + path + "\n";
    for (const auto& [name, value] : request.query) {
        if (text.back() != '\n') text += '&';
        // Here a parameter without a value keeps its equals sign, "uploads=", unlike in
        // is_signed_for_region().
        text += encode(name, "-_.~") + "=" + encode(value, "-_.~");
    }
    text += "\n";
    // Goes by the client's own list, so the headers enter the text in the order that the client
    // named them. The last name has no semicolon after it, hence the min.
    for (size_t i = 0; i < names.size();) {
        size_t end = std::min(names.find(';', i), names.size());
        string name = names.substr(i, end - i);
        text += name + ":" + request.header(name.c_str()) + "\n";
        i = end + 1;
    }
    text += "\n" + names + "\n" + request.header("x-amz-content-sha256");

    tm sent{};
    if (!strptime(when.c_str(), "%Y%m%dT%H%M%SZ", &sent) || std::abs(timegm(&sent) - time(nullptr)) > 900) return false;
    string key = "AWS4" + limits.key_secret;
    for (const string& word : {when.substr(0, 8), limits.region, string("s3"), string("aws4_request")}) {
        key = keyed_hash(EVP_sha256(), key, word);
    }
    text = "AWS4-HMAC-SHA256\n" + when + "\n" + scope + "\n" + in_hex(hash(EVP_sha256(), text));
    // Only the signature itself is compared, so the parts of this header may be spaced
    // differently, as long as each ends at a comma or at the end.
    return between(given, "Signature=", ",") == in_hex(keyed_hash(EVP_sha256(), key, text));
}

// --- Buckets --------------------------------------------------------------------------------------------------------

Reply ObjectStore::Inside::answer_for_bucket(const Request& request) {
    if (request.bucket.empty()) {
        string text;
        for (const auto& [name, bucket] : buckets) {
            text += element("Bucket", element("Name", name) + element("CreationDate", "2026-01-02T03:04:05.000Z"));
        }
        return document(element("ListAllMyBucketsResult", element("Buckets", text)));
    }
    const bool is_for_bucket = request.key.empty();
    // The query must be empty, or setting an ACL or a lifecycle with PUT would be taken for making
    // the bucket.
    if (is_for_bucket && request.method == "PUT" && request.query.empty()) {
        // Creates the bucket if there is none and leaves an existing one with its objects as it
        // is.
        buckets[request.bucket];
        return {};
    }
    auto found = buckets.find(request.bucket);
    if (found == buckets.end()) return error(404, "NoSuchBucket");
    Bucket& bucket = found->second;
    if (!is_for_bucket) return answer_for_object(request, bucket);

    if (request.asks("bucketinfo")) return document(element("BucketInfo", ""));
    if (request.asks("acl")) {
        if (request.method == "PUT") bucket.acl = request.header("x-oss-acl");
        return document(element("AccessControlPolicy",
                                element("Owner", "") + element("AccessControlList", element("Grant", bucket.acl))));
    }
    if (request.asks("lifecycle")) {
        if (request.method == "PUT") bucket.lifecycle = *request.body;
        if (request.method == "DELETE") bucket.lifecycle.clear();
        // Setting and deleting are answered without a body; a GET goes on to the stored document.
        if (request.method != "GET") return {};
        return bucket.lifecycle.empty() ? error(404, "NoSuchLifecycle") : document(bucket.lifecycle);
    }
    if (request.asks("delete")) {
        if (request.header("content-md5").empty()) return error(400, "MissingArgument");
        // The increment moves past the tag just found, so the next search finds the following one.
        // Keys that don't exist are passed over in silence.
        for (size_t i = 0; (i = request.body->find("<Key>", i)) != string::npos; i++) {
            bucket.objects.erase(between(*request.body, "<Key>", "</Key>", i));
        }
        return {};
    }
    if (request.method == "DELETE") {
        // A bucket goes only when it has no objects; the client has to delete those first.
        if (!bucket.objects.empty()) return error(409, "BucketNotEmpty");
        buckets.erase(found);
        return {.code = 204};
    }
    return list(request, bucket);
}

Reply ObjectStore::Inside::list(const Request& request, const Bucket& bucket) {
    const string prefix = request.parameter("prefix");
    size_t room = limits.longest_page;
    if (request.asks("max-keys"))
        room = std::min<size_t>(room, strtoull(request.parameter("max-keys").c_str(), nullptr, 10));
    string text, last;
    bool is_truncated = false;
    // The marker itself isn't listed, so a client can pass the last key it got. Without a marker
    // the listing starts at the first key.
    for (auto at = bucket.objects.upper_bound(request.parameter("marker")); at != bucket.objects.end(); ++at) {
        if (at->first.compare(0, prefix.size(), prefix) != 0) continue;
        // Asked only when another fitting key turns up, so a page that is exactly full isn't
        // called truncated. With keys a, b, c and room for 2, it stops at c, and `last` is b.
        if (room == 0) {
            is_truncated = true;
            break;
        }
        room--;
        last = encode(at->first, "-_.~/*");
        // In this kind a blank comes as a plus sign: "a b" is listed as "a+b". It stays
        // unambiguous, because a real plus sign has become "%2B".
        for (size_t i; kind == Kind::s3 && (i = last.find("%20")) != last.npos;) last.replace(i, 3, "+");
        text += element("Contents", element("Key", last) + element("Size", std::to_string(size_of(at->second.pieces))));
    }
    if (request.parameter("encoding-type") == "url") text += element("EncodingType", "url");
    // Only OSS names the next marker; an S3 client has to continue from the last key of the page.
    if (is_truncated && kind == Kind::oss) text += element("NextMarker", last);
    return document("<ListBucketResult xmlns=\"http://example.com/doc\">" +
                    element("IsTruncated", is_truncated ? "true" : "false") + text + "</ListBucketResult>");
}

// --- Objects --------------------------------------------------------------------------------------------------------

Texts ObjectStore::Inside::kept_headers(const Request& request) {
    Texts kept{{"Content-Type", "application/octet-stream"}};
    for (const auto& [name, value] : request.headers) {
        bool describes = name == "content-type" || name == "cache-control" || name == "content-disposition" ||
                         name == "content-encoding" || name == "expires";
        // The request's names are in lower case, so the default under its capitalised name has to
        // go, or replies would carry the header twice.
        if (name == "content-type") kept.erase("Content-Type");
        if (describes || name.rfind("x-oss-meta-", 0) == 0) kept[name] = value;
    }
    return kept;
}

// Requests about uploads in parts go their own way first, since they use the same methods for
// other purposes.
Reply ObjectStore::Inside::answer_for_object(const Request& request, Bucket& bucket) {
    if (request.asks("uploads") || request.asks("uploadId")) return answer_for_upload(request, bucket);
    auto found = bucket.objects.find(request.key);
    if (request.method == "DELETE") {
        // Deleting an object that doesn't exist succeeds too, so a repeated request gets the same
        // answer.
        if (found != bucket.objects.end()) bucket.objects.erase(found);
        return {.code = 204};
    }
    if (request.method == "POST") { // append
        Object& object = bucket.objects[request.key];
        // The position must equal the present size: 0 for a new object, then 15 after appends of
        // 10 and 5 bytes. This refuses an append that is sent a second time.
        if (std::to_string(size_of(object.pieces)) != request.parameter("position")) {
            return error(409, "PositionNotEqualToLength");
        }
        object.pieces.push_back(request.body);
        return {};
    }
    if (request.method == "PUT") {
        // One make answers so.
        if (kind == Kind::s3 && request.body->empty() && request.header("content-type").empty()) {
            return error(500, "InternalError");
        }
        const string source = decode(request.header("x-oss-copy-source"), false);
        Object object{{request.body}, kept_headers(request)};
        if (!source.empty()) {
            // "/b/dir/k" splits into bucket "b" and key "dir/k"; the search skips the leading
            // slash.
            size_t slash = source.find('/', 1);
            auto& others = buckets[source.substr(1, slash - 1)].objects;
            auto original = others.find(source.substr(slash + 1));
            if (original == others.end()) return error(404, "NoSuchKey");
            // The copy shares the original's data, but its headers are those of this request and
            // not the original's.
            object.pieces = original->second.pieces;
        }
        // ETags come from a counter and not from the content, so writing the same bytes again
        // gives a new one.
        object.headers["ETag"] = "\"" + new_id("object") + "\"";
        bucket.objects[request.key] = object;
        return source.empty() ? Reply{} : document(element("CopyObjectResult", ""));
    }
    if (found == bucket.objects.end()) return error(404, "NoSuchKey");
    return read(request, found->second);
}

Reply ObjectStore::Inside::read(const Request& request, const Object& object) {
    Reply reply{200, object.headers, object.pieces};
    const size_t size = size_of(object.pieces);
    unsigned long long first = 0, last = 0;
    // Both ends must be given: with no header, or an open range such as "bytes=5-", the whole
    // object is returned with status 200.
    if (sscanf(request.header("range").c_str(), "bytes=%llu-%llu", &first, &last) != 2) return reply;
    bool is_strict = kind == Kind::s3 || request.header("x-oss-range-behavior") == "standard";
    // Without the standard behaviour OSS ignores a range that reaches beyond the end and sends the
    // whole object. Otherwise the end is clipped: of 100 bytes, "bytes=90-199" gives 10 bytes as
    // "bytes 90-99/100".
    if (!is_strict && last >= size) return reply;
    if (first >= size || last < first) return error(416, "InvalidRange");
    last = std::min<unsigned long long>(last, size - 1);
    reply.code = 206;
    reply.first = first;
    reply.length = last - first + 1;
    reply.headers["Content-Range"] =
        "bytes " + std::to_string(first) + "-" + std::to_string(last) + "/" + std::to_string(size);
    return reply;
}

// --- Uploads in parts -----------------------------------------------------------------------------------------------

Reply ObjectStore::Inside::answer_for_upload(const Request& request, Bucket& bucket) {
    const string name = request.bucket + "/" + request.key;
    if (request.asks("uploads")) {
        string id = new_id("upload");
        uploads[id] = {name, kept_headers(request), {}};
        return document(element("InitiateMultipartUploadResult", element("UploadId", id)));
    }
    auto found = uploads.find(request.parameter("uploadId"));
    // An upload belongs to one object, so its id used with another key is as unknown as an
    // invented one.
    if (found == uploads.end() || found->second.name != name) return error(404, "NoSuchUpload");
    Upload& upload = found->second;
    if (request.method == "GET") return list_parts(request, upload);
    if (request.method == "PUT") {
        int number = atoi(request.parameter("partNumber").c_str());
        if (number < 1 || static_cast<size_t>(number) > limits.most_parts) return error(400, "InvalidArgument");
        const string etag = "\"" + new_id("part") + "\"";
        // Sending a number again replaces the part under a new ETag, so completing with the former
        // ETag then fails.
        upload.parts[number] = {etag, request.body};
        return {.headers = {{"ETag", etag}}};
    }
    // POST completes the upload, and the remaining methods, such as DELETE, abandon it.
    Reply reply = request.method == "POST" ? complete(request, bucket, upload) : Reply{.code = 204};
    // A completion that was refused keeps the upload and its parts, so the client can correct its
    // list and try again.
    if (reply.code < 300) uploads.erase(found);
    return reply;
}

// Lists the parts after the marker. With parts 1, 2 and 4 and "max-parts=2", the first page has 1
// and 2, is truncated and names 2 as the next marker; a call with that marker then gives part 4.
Reply ObjectStore::Inside::list_parts(const Request& request, const Upload& upload) {
    size_t room = std::min<size_t>(limits.longest_page, strtoull(request.parameter("max-parts").c_str(), nullptr, 10));
    string text;
    int last = 0;
    bool is_truncated = false;
    for (const auto& [number, part] : upload.parts) {
        if (number <= atoi(request.parameter("part-number-marker").c_str())) continue;
        is_truncated = room == 0;
        if (is_truncated) break;
        room--;
        last = number;
        text += element("Part", element("PartNumber", std::to_string(number)) + element("ETag", part.etag));
    }
    return document(element("ListPartsResult", element("IsTruncated", is_truncated ? "true" : "false") +
                                                   element("NextPartNumberMarker", std::to_string(last)) + text));
}

// Builds the object from the parts that the client lists, sharing their data. Parts that were
// uploaded but not listed are left out, and the headers are those given when the upload began.
Reply ObjectStore::Inside::complete(const Request& request, Bucket& bucket, const Upload& upload) {
    Object object{{}, upload.headers};
    const string& text = *request.body;
    int before = 0;
    for (size_t i = text.find("<Part>"); i != text.npos;) {
        size_t next = text.find("<Part>", i + 1);
        int number = atoi(between(text, "<PartNumber>", "</PartNumber>", i).c_str());
        string etag = between(text, "<ETag>", "</ETag>", i);
        // Clients may write the quotation marks of an ETag as "&quot;" in XML, while the stored
        // one has real ones. The entity is 6 characters long.
        for (size_t quote; (quote = etag.find("&quot;")) != etag.npos;) etag.replace(quote, 6, "\"");
        auto part = upload.parts.find(number);
        // Numbers must rise, so a part listed twice is refused as well. Gaps are allowed.
        if (number <= before) return error(400, "InvalidPartOrder");
        if (part == upload.parts.end() || part->second.etag != etag) return error(400, "InvalidPart");
        // The smallest size holds for all parts but the last one listed, which is the one with no
        // "<Part>" behind it.
        if (next != text.npos && part->second.data->size() < limits.smallest_part) return error(400, "EntityTooSmall");
        object.pieces.push_back(part->second.data);
        before = number;
        i = next;
    }
    if (object.pieces.empty()) return error(400, "MalformedXML");
    object.headers["ETag"] = "\"" + new_id("object") + "\"";
    bucket.objects[request.key] = object;
    return document(element("CompleteMultipartUploadResult", element("ETag", object.headers["ETag"])));
}

// --- What tests see -------------------------------------------------------------------------------------------------

ObjectStore::ObjectStore(Kind kind)
    : smallest_part(kind == Kind::s3 ? 5 << 20 : 100 << 10), inside_(new Inside(*this, kind)) {}

ObjectStore::~ObjectStore() = default;

// The host's name decides how requests are understood: one with "oss-" in it brings in the region
// and its signature scheme.
string ObjectStore::endpoint(const string& host) const {
    return host + ":" + std::to_string(inside_->port);
}

void ObjectStore::create_bucket(const string& bucket) {
    std::lock_guard guard(inside_->mutex);
    inside_->buckets[bucket];
}

void ObjectStore::put(const string& bucket, const string& key, const string& content, const Texts& headers) {
    std::lock_guard guard(inside_->mutex);
    // Makes the bucket if need be and keeps the headers just as given: no ETag or content type is
    // added, unlike with a PUT over the network.
    inside_->buckets[bucket].objects[key] = {{std::make_shared<string>(content)}, headers};
}

void ObjectStore::remove_bucket(const string& bucket) {
    std::lock_guard guard(inside_->mutex);
    // Takes the objects along, without the check for emptiness that a client's DELETE meets.
    inside_->buckets.erase(bucket);
}

std::vector<string> ObjectStore::keys(const string& bucket) {
    std::lock_guard guard(inside_->mutex);
    std::vector<string> result;
    for (const auto& [key, object] : inside_->buckets[bucket].objects) result.push_back(key);
    return result;
}

string ObjectStore::content(const string& bucket, const string& key) {
    std::lock_guard guard(inside_->mutex);
    string result;
    auto& objects = inside_->buckets[bucket].objects;
    auto found = objects.find(key);
    if (found == objects.end()) return result;
    for (const Piece& piece : found->second.pieces) result += *piece;
    return result;
}

std::map<string, string> ObjectStore::headers(const string& bucket, const string& key) {
    std::lock_guard guard(inside_->mutex);
    auto& objects = inside_->buckets[bucket].objects;
    auto found = objects.find(key);
    return found == objects.end() ? Texts() : found->second.headers;
}

size_t ObjectStore::unfinished_uploads() {
    std::lock_guard guard(inside_->mutex);
    return inside_->uploads.size();
}

std::vector<string> ObjectStore::requests() {
    std::lock_guard guard(inside_->mutex);
    return inside_->requests;
}

size_t ObjectStore::count_requests(const string& part_of_them) {
    // Works on a copy and takes no lock of its own: requests() locks the mutex, which can't be
    // locked twice by one thread.
    auto all = requests();
    return static_cast<size_t>(std::count_if(
        all.begin(), all.end(), [&](const string& request) { return request.find(part_of_them) != request.npos; }));
}

void ObjectStore::trouble(Trouble trouble, const string& part, int times) {
    std::lock_guard guard(inside_->mutex);
    // Added at the end, so when several faults fit a request, the one set first is used until it
    // has run out.
    inside_->faults.push_back({trouble, part, times});
}

void ObjectStore::no_more_trouble() {
    std::lock_guard guard(inside_->mutex);
    inside_->faults.clear();
}
