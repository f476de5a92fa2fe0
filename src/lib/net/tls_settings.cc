/*
 * Checks the TLS items of one resource, reports what is missing with its place in the
 * configuration, and makes the context only if nothing was wrong.
 */
#include "lib/net/tls_settings.h"

TLS_CONTEXT* check_tls(const TlsSettings& tls, const char* file, bool good,
                       const std::function<void(const std::string&)>& report) {
    const std::string place = std::string(" for ") + tls.kind + " \"" + tls.name + "\" in " + file + ".";
    auto refuse = [&](const std::string& text) {
        report(text + "\n");
        good = false;
    };
    if (!tls.certificate) refuse("\"TLS Certificate\" file not defined" + place);
    if (!tls.key) refuse("\"TLS Key\" file not defined" + place);
    if (tls.verify_peer && !tls.ca_file && !tls.ca_folder) {
        refuse("Neither \"TLS CA Certificate\" or \"TLS CA Certificate Dir\" are defined" + place +
               " At least one CA certificate store is required when using \"TLS Verify Peer\".");
    }
    // Stands after all checks, so that one run reports every missing item. It also stops when only
    // an earlier check failed, without a further report.
    if (!good) return nullptr;
    TLS_CONTEXT* context = new_tls_context(tls.ca_file, tls.ca_folder, tls.certificate, tls.key, nullptr, nullptr,
                                           tls.dh_file, tls.verify_peer);
    if (!context) refuse("Failed to initialize TLS context" + place);
    return context;
}
