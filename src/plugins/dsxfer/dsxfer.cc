// Copies one file from or to a vSphere server's datastore, over HTTPS:
//
//     dsxfer get URL FILE USER
//     dsxfer put FILE URL USER
//
// The password is the first line of the input. A copy that arrived ends with 1, everything else with 0: those who call it have
// always taken 0 for a program that did nothing. The server's certificate and name are checked; SSL_CERT_FILE may name other
// authorities than the system's.
#include <curl/curl.h>
#include <sys/stat.h>

#include <cstdio>
#include <cstdlib>
#include <iostream>
#include <string>

static const int DONE = 1, FAILED = 0;

static int fail(const char* what, const std::string& why) {
    fprintf(stderr, "dsxfer: %s: %s\n", what, why.c_str());
    return FAILED;
}

int main(int count, char** arguments) {
    const std::string direction = count == 5 ? arguments[1] : "";
    if (direction != "get" && direction != "put") return fail("usage", "dsxfer get|put SOURCE DESTINATION USER");
    const bool is_get = direction == "get";
    const std::string url = arguments[is_get ? 2 : 3], path = arguments[is_get ? 3 : 2], part = path + ".part";
    std::string password;
    std::getline(std::cin, password);

    FILE* file = fopen((is_get ? part : path).c_str(), is_get ? "we" : "re");
    if (!file) return fail(path.c_str(), "can't be opened");
    CURL* curl = curl_easy_init();
    if (!curl) return fail("curl", "no memory");
    char error[CURL_ERROR_SIZE] = "";
    curl_easy_setopt(curl, CURLOPT_URL, url.c_str());
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "https");
    curl_easy_setopt(curl, CURLOPT_USERNAME, arguments[4]);
    curl_easy_setopt(curl, CURLOPT_PASSWORD, password.c_str());
    curl_easy_setopt(curl, CURLOPT_HTTPAUTH, CURLAUTH_BASIC);
    curl_easy_setopt(curl, CURLOPT_FAILONERROR, 1L);
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, 60L);
    curl_easy_setopt(curl, CURLOPT_LOW_SPEED_LIMIT, 1L); // nothing at all for ten minutes
    curl_easy_setopt(curl, CURLOPT_LOW_SPEED_TIME, 600L);
    curl_easy_setopt(curl, CURLOPT_ERRORBUFFER, error);
    if (const char* authorities = getenv("SSL_CERT_FILE")) curl_easy_setopt(curl, CURLOPT_CAINFO, authorities);
    if (is_get) {
        curl_easy_setopt(curl, CURLOPT_WRITEDATA, file);
    } else {
        struct stat status;
        if (fstat(fileno(file), &status) != 0) return fail(path.c_str(), "can't be read");
        curl_easy_setopt(curl, CURLOPT_UPLOAD, 1L);
        curl_easy_setopt(curl, CURLOPT_READDATA, file);
        curl_easy_setopt(curl, CURLOPT_INFILESIZE_LARGE, static_cast<curl_off_t>(status.st_size));
    }
    CURLcode result = curl_easy_perform(curl);
    curl_easy_cleanup(curl);
    bool is_closed = fclose(file) == 0;
    if (result == CURLE_OK && is_closed && (!is_get || rename(part.c_str(), path.c_str()) == 0)) return DONE;
    if (is_get) remove(part.c_str());
    return fail(url.c_str(), *error ? error : "the file can't be written");
}
