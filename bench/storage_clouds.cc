// Cloud devices against libcurl alone: the same bytes between memory and the same store on the loopback. The device takes and
// gives them in the records of a backup.
#include <curl/curl.h>

#include <cstring>
#include <string>

#include "measure.h"
#include "storage/device/ali_dev.h"
#include "storage/device/s3_dev.h"
#include "storage/storage.h"
#include "support/object_store.h"

// Runs the same four transfers for each kind of store, once through a Curl and once through a
// device, both on one ObjectStore. A large object goes up and comes down, then small ones are read
// as a folder and by name. The upload has to come first, because both sides of the download read
// the object that the device wrote. The 7 in the URL and in the device's calls has to stay the
// same, or the two sides would look in different places.
constexpr size_t SIZE = 512 << 20, PART = 16 << 20, RECORD = 1 << 16;
constexpr int SMALL_FILES = 10000;

// _Exit runs no destructors and flushes no streams; the message still appears because stderr isn't
// buffered.
static void check(bool ok) {
    if (ok) return;
    std::fprintf(stderr, "a request failed\n");
    std::_Exit(1);
}

// --- libcurl alone --------------------------------------------------------------------------------------------------

struct Memory {
    // The first byte not yet sent. take_some moves it on as `left` shrinks.
    char* next;
    size_t left;
};

// Called by libcurl for the next piece of an upload. `room` is taken as bytes, the element size
// being 1. Once nothing is left it returns 0, which tells libcurl that the data has ended.
static size_t take_some(char* to, size_t, size_t room, Memory* memory) {
    const size_t length = std::min(room, memory->left);
    memcpy(to, memory->next, length);
    memory->next += length;
    memory->left -= length;
    return length;
}

// Copies what arrives over the same record again and again, so the bytes are moved but not
// collected: 512 KiB take eight copies. Returning anything but `length` would make libcurl fail
// the transfer.
static size_t keep(char* data, size_t, size_t length, char* record) {
    for (size_t at = 0; at < length; at += RECORD) memcpy(record, data + at, std::min(RECORD, length - at));
    return length;
}

// One handle serves all requests, so libcurl can reuse the connection. Options stay set between
// requests; get and put therefore each choose their method anew.
class Curl {
public:
    Curl() {
        // An empty Expect header stops libcurl from asking for leave before a large upload and
        // waiting for the answer.
        headers_ = curl_slist_append(nullptr, "Expect:");
        set(CURLOPT_HTTPHEADER, headers_);
        set(CURLOPT_FAILONERROR, 1L);
        set(CURLOPT_BUFFERSIZE, 512L << 10);
        set(CURLOPT_UPLOAD_BUFFERSIZE, 512L << 10);
        set(CURLOPT_READFUNCTION, take_some);
        set(CURLOPT_WRITEFUNCTION, keep);
        set(CURLOPT_WRITEDATA, record_);
    }
    ~Curl() {
        curl_easy_cleanup(curl_);
        curl_slist_free_all(headers_);
    }
    void get(const std::string& url) {
        set(CURLOPT_HTTPGET, 1L);
        perform(url);
    }
    // take_some changes `content`, which is this call's own copy. libcurl holds its address only
    // for the transfer, and the next put sets a new one.
    void put(const std::string& url, Memory content) {
        set(CURLOPT_UPLOAD, 1L);
        set(CURLOPT_INFILESIZE_LARGE, static_cast<curl_off_t>(content.left));
        set(CURLOPT_READDATA, &content);
        perform(url);
    }

private:
    template<class Value>
    void set(CURLoption option, Value value) {
        // curl_easy_setopt is variadic and converts nothing: numbers must come as long or
        // curl_off_t, just as the option expects.
        curl_easy_setopt(curl_, option, value);
    }
    void perform(const std::string& url) {
        set(CURLOPT_URL, url.c_str());
        // With CURLOPT_FAILONERROR, an HTTP status of 400 or more also ends up here as a failure.
        check(curl_easy_perform(curl_) == CURLE_OK);
    }

    CURL* curl_ = curl_easy_init();
    curl_slist* headers_;
    char record_[RECORD];
};

// --- A device -------------------------------------------------------------------------------------------------------

static void write(DEVICE* dev, const char* path, std::string& content) {
    check(dev->cloud_open(7, path, OPEN_WRITE_ONLY) == 1);
    // Hands over whole records, so the content's size must be a multiple of RECORD: 512 MiB make
    // 8192 of them.
    for (size_t at = 0; at < content.size(); at += RECORD) check(dev->cloud_write(7, path, &content[at], RECORD) > 0);
    check(dev->cloud_close(7, path) == 1 && dev->cloud_finish() == 1);
}

static void read(DEVICE* dev, const std::string& path) {
    static char record[RECORD];
    check(dev->cloud_open(7, path.c_str(), OPEN_READ_ONLY) == 1);
    int count;
    while ((count = dev->cloud_read(7, path.c_str(), record, RECORD)) > 0) {
    }
    // The loop also ends on a negative count, which is an error; only 0 is the end of the data.
    check(count == 0 && dev->cloud_close(7, path.c_str()) == 1);
}

template<class Device>
static void measure_device(const std::string& name, ObjectStore::Kind kind) {
    ObjectStore store(kind);
    store.is_measured = true;
    store.create_bucket("bucket");
    const std::string url = "http://" + store.endpoint() + "/bucket/7/";
    Device* dev = Device::create();
    dev->init_device(store.endpoint().c_str(), "key1", "secret1", "bucket");
    Curl curl;
    std::string content(SIZE, 'x');
    auto compare = [&](const char* what, const char* with, auto&& base, auto&& ours) {
        measure::compare((name + ": " + what).c_str(), with, [&] { return measure::seconds(base); },
                         [&] { return measure::seconds(ours); });
    };

    auto put_parts = [&] {
        // Sends 32 objects, part0, part16777216 and so on, straight out of `content` without
        // copying it first.
        for (size_t at = 0; at < SIZE; at += PART) curl.put(url + "part" + std::to_string(at), {&content[at], PART});
    };
    compare("512 MiB up", "speed against libcurl alone, in parts of 16 MiB", put_parts,
            [&] { write(dev, "/large", content); });
    compare(
        "512 MiB down", "speed against libcurl alone, in one request", [&] { curl.get(url + "large"); },
        [&] { read(dev, "/large"); });

    // These go into the store directly and outside the clock.
    for (int i = 0; i < SMALL_FILES; i++) store.put("bucket", "7/small/" + std::to_string(i), std::string(4000, 'x'));
    auto get_each = [&] {
        for (int i = 0; i < SMALL_FILES; i++) curl.get(url + "small/" + std::to_string(i));
    };
    compare("10,000 files of a folder", "speed against libcurl alone, one GET for each", get_each,
            [&] { read(dev, "/small/"); });
    compare("10,000 files by their names", "speed against libcurl alone, one GET for each", get_each, [&] {
        for (int i = 0; i < SMALL_FILES; i++) read(dev, "/small/" + std::to_string(i));
    });
    // The store is destroyed later, at the end of the function, so it is still there while the
    // device goes.
    delete dev;
}

int main() {
    measure_device<ali_dev>("OSS", ObjectStore::Kind::oss);
    measure_device<s3_dev>("S3", ObjectStore::Kind::s3);
}
