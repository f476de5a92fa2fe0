// Whether the configuration that was read can be used: the checks across its resources, made once at the start.
#include <strings.h>

#include <cstring>

#include "config/parse_conf.h"
#include "config/res.h"
#include "filed/filed.h"
#include "lib/core/list.h"
#include "lib/core/memory.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "lib/net/tls_settings.h"

CLIENT* me;
CONFIG* config;
char* configfile;
void* start_heap;

// A fatal message of the daemon; the checks go on, so that one run shows everything that is wrong.
template<class... A>
static bool refuse(checked_format<A...> format, A... args) {
    Jmsg(nullptr, M_FATAL, 0, runtime_format(format.text), args...);
    return false;
}

static bool disable_commands(const alist* words, bool*& disabled) {
    if (!words) return true;
    disabled = static_cast<bool*>(bcalloc(static_cast<size_t>(command_count()), sizeof(bool)));
    bool ok = true;
    for (auto* word : items_of<char>(words)) {
        int row = find_command(word);
        if (row >= 0) {
            disabled[row] = true;
        } else {
            ok = refuse("Disable Command \"%s\" not found.\n", word);
        }
    }
    return ok;
}

static bool check_client(CLIENT* client) {
    bool ok = true;
    if (client->hdr.next) ok = refuse("Only one Client resource permitted in %s\n", configfile);
    my_name_is(0, nullptr, client->hdr.name);
    if (!client->messages) {
        client->messages = reinterpret_cast<MSGS*>(GetNextRes(R_MSGS, nullptr));
        if (!client->messages) ok = refuse("No Messages resource defined in %s\n", configfile);
    }
    if (!disable_commands(client->disable_cmds, client->disabled_cmds_array)) ok = false;

    if (client->tls_require) ok = refuse("TLS required but not configured in Dozuze.\n");
    bool wants_tls = client->tls_enable || client->tls_authenticate;
    if (wants_tls && !client->tls_ca_certfile && !client->tls_ca_certdir) {
        ok = refuse("Neither \"TLS CA Certificate\" or \"TLS CA Certificate Dir\" are defined for File daemon in %s.\n",
                    configfile);
    }
    if (ok && wants_tls) {
        client->tls_ctx = new_tls_context(client->tls_ca_certfile, client->tls_ca_certdir, client->tls_certfile,
                                          client->tls_keyfile, nullptr, nullptr, nullptr, true);
        if (!client->tls_ctx) {
            ok = refuse("Failed to initialize TLS context for File daemon \"%s\" in %s.\n", client->hdr.name,
                        configfile);
        }
    }

    if (client->pki_encrypt || client->pki_sign) {
        client->pki_sign = true;
        ok = refuse("PKI encryption/signing enabled but not compiled into Dozuze.\n");
        if (!client->pki_keypair_file) {
            ok = refuse("\"PKI Key Pair\" must be defined for File daemon \"%s\" in %s if either \"PKI Sign\" or "
                        "\"PKI Encrypt\" are enabled.\n",
                        client->hdr.name, configfile);
        }
    }
    return ok;
}

static bool check_director(DIRRES* director, bool ok_so_far) {
    bool ok = disable_commands(director->disable_cmds, director->disabled_cmds_array);
    if (director->tls_require) return refuse("TLS required but not configured in Dozuze.\n");
    if (!director->tls_enable && !director->tls_authenticate) return ok;
    const TlsSettings tls("Director", director->hdr.name, director->tls_ca_certfile, director->tls_ca_certdir,
                          director->tls_certfile, director->tls_keyfile, director->tls_dhfile,
                          director->tls_verify_peer);
    director->tls_ctx = check_tls(tls, configfile, ok && ok_so_far,
                                  [&ok](const std::string& text) { ok = refuse("%s", text.c_str()); });
    return ok;
}

bool check_resources() {
    bool ok = true;
    {
        ResLockGuard guard;
        me = reinterpret_cast<CLIENT*>(GetNextRes(R_CLIENT, nullptr));
        if (me) {
            ok = check_client(me);
        } else {
            ok = refuse("No File daemon resource defined in %s\nWithout that I don't know who I am :-(\n", configfile);
        }
        if (!GetNextRes(R_DIRECTOR, nullptr)) ok = refuse("No Director resource defined in %s\n", configfile);
        DIRRES* director;
        foreach_res(director, R_DIRECTOR) {
            if (!check_director(director, ok)) ok = false;
        }
    }
    if (ok) {
        close_msg(nullptr);
        init_msg(nullptr, me->messages);
    }
    return ok;
}
