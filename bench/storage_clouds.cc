// Cloud devices against libcurl alone: the same bytes to and from the same store on the loopback, in the records of a
// backup.
#include <curl/curl.h>

#include <cstring>
#include <string>

#include "measure.h"
#include "storage/device/ali_dev.h"
#include "storage/device/s3_dev.h"
#include "storage/storage.h"
#include "support/object_store.h"

constexpr size_t SIZE = 512 << 20, RECORD = 65536 + 20, PART = 16 << 20;
constexpr int SMALL_FILES = 10000;

static void request(CURL* curl, const std::string& url, size_t upload = 0) {
    static std::string data(PART, 'x');
    size_t left = upload;
    curl_easy_setopt(curl, CURLOPT_URL, url.c_str());
    curl_easy_setopt(curl, CURLOPT_UPLOAD, upload > 0 ? 1L : 0L);
    if (upload == 0) curl_easy_setopt(curl, CURLOPT_HTTPGET, 1L);
    curl_easy_setopt(curl, CURLOPT_INFILESIZE_LARGE, static_cast<curl_off_t>(upload));
    curl_easy_setopt(curl, CURLOPT_READDATA, &left);
    curl_easy_setopt(
        curl, CURLOPT_READFUNCTION, +[](char* to, size_t, size_t room, size_t* left) {
            size_t length = std::min(room, *left);
            memcpy(to, data.data() + data.size() - *left, length);
            *left -= length;
            return length;
        });
    if (curl_easy_perform(curl) != CURLE_OK) abort();
}

static CURL* new_curl() {
    CURL* curl = curl_easy_init();
    static curl_slist* headers = curl_slist_append(nullptr, "Expect:");
    curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers);
    curl_easy_setopt(curl, CURLOPT_BUFFERSIZE, 512L << 10);
    curl_easy_setopt(curl, CURLOPT_UPLOAD_BUFFERSIZE, 512L << 10);
    curl_easy_setopt(curl, CURLOPT_FAILONERROR, 1L);
    curl_easy_setopt(
        curl, CURLOPT_WRITEFUNCTION, +[](char*, size_t, size_t length, void*) { return length; });
    return curl;
}

template<class Device>
static void measure_device(const char* name, ObjectStore::Kind kind) {
    ObjectStore store(kind);
    store.is_measured = true;
    store.create_bucket("bucket");
    const std::string url = "http://" + store.endpoint() + "/bucket/7/", what = name;
    Device* dev = Device::create();
    dev->init_device(store.endpoint().c_str(), "key1", "secret1", "bucket");
    CURL* curl = new_curl();
    std::string record(RECORD, 'x');
    auto must = [](bool ok) {
        if (!ok) abort();
    };

    measure::compare((what + ": 512 MiB up").c_str(), "speed against libcurl alone, which sends parts of 16 MiB",
                     [&] {
                         return measure::seconds([&] {
                             for (size_t i = 0; i < SIZE / PART; i++)
                                 request(curl, url + "part" + std::to_string(i), PART);
                         });
                     },
                     [&] {
                         return measure::seconds([&] {
                             must(dev->cloud_open(7, "/large", OPEN_WRITE_ONLY) == 1);
                             for (size_t i = 0; i < SIZE / RECORD; i++)
                                 must(dev->cloud_write(7, "/large", record.data(), RECORD) > 0);
                             must(dev->cloud_close(7, "/large") == 1);
                         });
                     },
                     5);

    auto read = [&](const char* path) {
        must(dev->cloud_open(7, path, OPEN_READ_ONLY) == 1);
        int count;
        while ((count = dev->cloud_read(7, path, record.data(), RECORD)) > 0) {
        }
        must(count == 0 && dev->cloud_close(7, path) == 1);
    };
    measure::compare((what + ": 512 MiB down").c_str(), "speed against libcurl alone, in one request",
                     [&] { return measure::seconds([&] { request(curl, url + "large"); }); },
                     [&] { return measure::seconds([&] { read("/large"); }); }, 5);

    for (int i = 0; i < SMALL_FILES; i++) store.put("bucket", "7/small/" + std::to_string(i), std::string(4000, 'x'));
    auto get_each = [&] {
        return measure::seconds([&] {
            for (int i = 0; i < SMALL_FILES; i++) request(curl, url + "small/" + std::to_string(i));
        });
    };
    measure::compare((what + ": 10,000 files of a folder").c_str(), "speed against one GET for each by libcurl alone",
                     get_each, [&] { return measure::seconds([&] { read("/small/"); }); }, 3);
    measure::compare((what + ": 10,000 single files").c_str(), "speed against one GET for each by libcurl alone",
                     get_each,
                     [&] {
                         return measure::seconds([&] {
                             for (int i = 0; i < SMALL_FILES; i++) read(("/small/" + std::to_string(i)).c_str());
                         });
                     },
                     3);
    curl_easy_cleanup(curl);
    delete dev;
}

int main() {
    measure_device<ali_dev>("OSS", ObjectStore::Kind::oss);
    measure_device<s3_dev>("S3", ObjectStore::Kind::s3);
}
