// Keys and certificates for the tests of TLS and crypto, made by the openssl program in a folder of their own.
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <string>

class Certificates {
public:
    Certificates() {
        char name[] = "/tmp/certificates.XXXXXX";
        folder = mkdtemp(name);
    }
    ~Certificates() { std::filesystem::remove_all(folder); }

    // A self-signed certificate NAME.cert with its NAME.key; `options` are further ones of `openssl req`.
    void make(const std::string& name, const std::string& common_name, const std::string& options = "") {
        run("openssl req -x509 -newkey rsa:2048 -nodes -days 2 -subj '/CN=" + common_name + "' -keyout " + key(name) +
            " -out " + certificate(name) + " " + options);
    }
    void run(const std::string& command) {
        ASSERT_EQ(0, std::system((command + " >/dev/null 2>&1").c_str())) << command;
    }
    std::string certificate(const std::string& name) const { return folder + "/" + name + ".cert"; }
    std::string key(const std::string& name) const { return folder + "/" + name + ".key"; }

    std::string folder;
};
