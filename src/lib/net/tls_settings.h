// What all daemons check of the TLS items in their configurations.
#pragma once

#include <functional>
#include <string>

#include "lib/net/tls.h"

// Those of a resource with a certificate of its own to show. Null: not given.
struct TlsSettings {
    const char *kind, *name; // of the resource, for messages
    const char *ca_file, *ca_folder, *certificate, *key, *dh_file;
    bool verify_peer;
};

// The context. Null when something is wrong, which `report` is told, and when `good` is false: that of all earlier checks
// of the file.
TLS_CONTEXT* check_tls(const TlsSettings& tls, const char* file, bool good,
                       const std::function<void(const std::string&)>& report);
