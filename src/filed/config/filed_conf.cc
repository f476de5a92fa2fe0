// The keyword tables of the file daemon's configuration, and what the parser asks of this daemon: keep a block that was
// read, free it, print it. Whether the whole makes sense is decided in check_config.cc.
#include <strings.h>

#include <cstring>

#include "config/parse_conf.h"
#include "filed/filed.h"
#include "lib/core/list.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "lib/net/address.h"
#include "lib/net/tls.h"
#include "lib/text/lex.h"

// Its scratch record is filled and copied bytewise, so no constructor of a member may run.
union URES {
    RES hdr;
    DIRRES res_dir;
    CLIENT res_client;
    MSGS res_msgs;
    constexpr URES() : hdr() {}
};

// --- Item handlers of this daemon -----------------------------------------------------------------------------------

static const KEYWORD_CODE ciphertypes[] = {
    {"aes128", CRYPTO_CIPHER_AES_128_CBC},
    {"aes192", CRYPTO_CIPHER_AES_192_CBC},
    {"aes256", CRYPTO_CIPHER_AES_256_CBC},
    {"blowfish", CRYPTO_CIPHER_BLOWFISH_CBC},
    {nullptr, 0},
};
static const KEYWORD_CODE digesttypes[] = {
    {"md5", CRYPTO_DIGEST_MD5},
    {"sha1", CRYPTO_DIGEST_SHA1},
    {"sha256", CRYPTO_DIGEST_SHA256},
    {nullptr, 0},
};

static void store_code(LEX* lexer, RES_ITEM* item, int index, const KEYWORD_CODE* codes) {
    if (lex_get_token(lexer, T_EXPECT_NAME) == T_ERROR) return;
    while (codes->name && strcasecmp(lexer->str, codes->name) != 0) codes++;
    if (!codes->name) {
        LEX_ERROR(lexer, "Expected a Cipher Type keyword, got: %s", lexer->str);
        return;
    }
    *static_cast<uint32_t*>(item->value) = static_cast<uint32_t>(codes->code);
    lex_end_whole_value(lexer);
    mark_item_present(index);
}

static void store_cipher_type(LEX* lexer, RES_ITEM* item, int index, int) {
    store_code(lexer, item, index, ciphertypes);
}
static void store_digest_type(LEX* lexer, RES_ITEM* item, int index, int) {
    store_code(lexer, item, index, digesttypes);
}

// --- Tables ---------------------------------------------------------------------------------------------------------

URES res_all;
int32_t res_all_size = sizeof(res_all);
int32_t r_first = R_FIRST;
int32_t r_last = R_LAST;
static RES* resource_lists[R_LAST - R_FIRST + 1];
RES** res_head = resource_lists;

static constexpr uint32_t REQUIRED = ITEM_FLAG_REQUIRED;
static constexpr uint32_t DEFAULT = ITEM_FLAG_DEFAULT;
static constexpr int32_t FD_PORT = 9102;

#define DIR(field) (&res_all.res_dir.field)
#define CLI(field) (&res_all.res_client.field)

static RES_ITEM cli_items[] = {
    {"name", store_name, CLI(hdr.name), 0, REQUIRED, 0},
    {"description", store_str, CLI(hdr.desc), 0, 0, 0},
    {"fdport", store_addresses_port, CLI(FDaddrs), 0, DEFAULT, FD_PORT},
    {"fdaddress", store_addresses_address, CLI(FDaddrs), 0, DEFAULT, FD_PORT},
    {"fdaddresses", store_addresses, CLI(FDaddrs), 0, DEFAULT, FD_PORT},
    {"fdsourceaddress", store_addresses_address, CLI(FDsrc_addr), 0, DEFAULT, 0},
    {"workingdirectory", store_dir, CLI(working_directory), 0, REQUIRED, 0},
    {"piddirectory", store_dir, CLI(pid_directory), 0, REQUIRED, 0},
    {"subsysdirectory", store_dir, CLI(subsys_directory), 0, 0, 0},
    {"plugindirectory", store_dir, CLI(plugin_directory), 0, 0, 0},
    {"scriptsdirectory", store_dir, CLI(scripts_directory), 0, 0, 0},
    {"maximumconcurrentjobs", store_pint32, CLI(MaxConcurrentJobs), 0, DEFAULT, 20},
    {"messages", store_res, CLI(messages), R_MSGS, 0, 0},
    {"sdconnecttimeout", store_time, CLI(SDConnectTimeout), 0, DEFAULT, 30 * 60},
    {"heartbeatinterval", store_time, CLI(heartbeat_interval), 0, DEFAULT, 0},
    {"maximumnetworkbuffersize", store_pint32, CLI(max_network_buffer_size), 0, 0, 0},
    {"pkisignatures", store_bool, CLI(pki_sign), 0, DEFAULT, 0},
    {"pkiencryption", store_bool, CLI(pki_encrypt), 0, DEFAULT, 0},
    {"pkikeypair", store_dir, CLI(pki_keypair_file), 0, 0, 0},
    {"pkisigner", store_alist_str, CLI(pki_signing_key_files), 0, 0, 0},
    {"pkimasterkey", store_alist_str, CLI(pki_master_key_files), 0, 0, 0},
    {"pkicipher", store_cipher_type, CLI(pki_cipher), 0, 0, 0},
    {"pkipigest", store_digest_type, CLI(pki_digest), 0, 0, 0}, // spelled so in existing files
    {"tlsauthenticate", store_bool, CLI(tls_authenticate), 0, 0, 0},
    {"tlsenable", store_bool, CLI(tls_enable), 0, 0, 0},
    {"tlsrequire", store_bool, CLI(tls_require), 0, 0, 0},
    {"tlscacertificatefile", store_dir, CLI(tls_ca_certfile), 0, 0, 0},
    {"tlscacertificatedir", store_dir, CLI(tls_ca_certdir), 0, 0, 0},
    {"tlscertificate", store_dir, CLI(tls_certfile), 0, 0, 0},
    {"tlskey", store_dir, CLI(tls_keyfile), 0, 0, 0},
    {"verid", store_str, CLI(verid), 0, 0, 0},
    {"maximumbandwidthperjob", store_speed, CLI(max_bandwidth_per_job), 0, 0, 0},
    {"disablecommand", store_alist_str, CLI(disable_cmds), 0, 0, 0},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};
static_assert(sizeof(CLIENT::max_bandwidth_per_job) == sizeof(uint64)); // store_speed fills it in place

static RES_ITEM dir_items[] = {
    {"name", store_name, DIR(hdr.name), 0, REQUIRED, 0},
    {"description", store_str, DIR(hdr.desc), 0, 0, 0},
    {"password", store_password, DIR(password), 0, REQUIRED, 0},
    {"address", store_str, DIR(address), 0, 0, 0},
    {"monitor", store_bool, DIR(monitor), 0, DEFAULT, 0},
    {"tlsauthenticate", store_bool, DIR(tls_authenticate), 0, 0, 0},
    {"tlsenable", store_bool, DIR(tls_enable), 0, 0, 0},
    {"tlsrequire", store_bool, DIR(tls_require), 0, 0, 0},
    {"tlsverifypeer", store_bool, DIR(tls_verify_peer), 0, DEFAULT, 1},
    {"tlscacertificatefile", store_dir, DIR(tls_ca_certfile), 0, 0, 0},
    {"tlscacertificatedir", store_dir, DIR(tls_ca_certdir), 0, 0, 0},
    {"tlscertificate", store_dir, DIR(tls_certfile), 0, 0, 0},
    {"tlskey", store_dir, DIR(tls_keyfile), 0, 0, 0},
    {"tlsdhfile", store_dir, DIR(tls_dhfile), 0, 0, 0},
    {"tlsallowedcn", store_alist_str, DIR(tls_allowed_cns), 0, 0, 0},
    {"maximumbandwidthperjob", store_speed, DIR(max_bandwidth_per_job), 0, 0, 0},
    {"disablecommand", store_alist_str, DIR(disable_cmds), 0, 0, 0},
    {nullptr, nullptr, nullptr, 0, 0, 0},
};

RES_TABLE resources[] = {
    {"director", dir_items, R_DIRECTOR},
    {"filedaemon", cli_items, R_CLIENT},
    {"messages", msgs_items, R_MSGS},
    {"client", cli_items, R_CLIENT},
    {nullptr, nullptr, 0},
};

bool parse_fd_config(CONFIG* config, const char* configfile, int exit_code) {
    config->init(configfile, nullptr, exit_code, &res_all, res_all_size, r_first, r_last, resources, res_head);
    return config->parse_config() != 0;
}

// --- Keeping a block ------------------------------------------------------------------------------------------------

static size_t resource_size(int type) {
    switch (type) {
    case R_DIRECTOR: return sizeof(DIRRES);
    case R_CLIENT: return sizeof(CLIENT);
    case R_MSGS: return sizeof(MSGS);
    default: return 0;
    }
}

// Pass 2: references and lists are complete now; the resource gets them.
static void complete_block(int type) {
    RES* res = GetResWithName(type, res_all.hdr.name);
    if (type == R_DIRECTOR) {
        if (res) {
            reinterpret_cast<DIRRES*>(res)->tls_allowed_cns = res_all.res_dir.tls_allowed_cns;
            reinterpret_cast<DIRRES*>(res)->disable_cmds = res_all.res_dir.disable_cmds;
        } else {
            CONFIG_ERROR("Cannot find Director resource %s\n", res_all.hdr.name);
        }
    } else if (type == R_CLIENT) {
        if (res) {
            auto* client = reinterpret_cast<CLIENT*>(res);
            const CLIENT& read = res_all.res_client;
            client->messages = read.messages;
            client->pki_signing_key_files = read.pki_signing_key_files;
            client->pki_master_key_files = read.pki_master_key_files;
            client->disable_cmds = read.disable_cmds;
            client->pki_signers = read.pki_signers;
            client->pki_recipients = read.pki_recipients;
        } else {
            CONFIG_ERROR("Cannot find Client resource %s\n", res_all.hdr.name);
        }
    }
    bfree_and_null(res_all.hdr.name);
    bfree_and_null(res_all.hdr.desc);
}

void save_resource(int32_t type, RES_ITEM* items, int32_t pass) {
    if (resource_size(type) == 0) {
        EMSG(M_ERROR, 0, "Unknown resource type %d\n", type);
        return;
    }
    if (!check_required_items(type, items)) return;
    pass == 1 ? keep_scratch_record(type, resource_size(type)) : complete_block(type);
}

// --- Freeing --------------------------------------------------------------------------------------------------------

static void free_keypairs(alist* keypairs) {
    for (auto* keypair : items_of<X509_KEYPAIR>(keypairs)) crypto_keypair_free(keypair);
    delete keypairs;
}

static void free_one(RES* res, int type) {
    if (type == R_MSGS) {
        auto* msgs = reinterpret_cast<MSGS*>(res);
        bfree_all(res->name, res->desc, msgs->mail_cmd, msgs->operator_cmd);
        free_msgs_res(msgs); // frees the record too
        return;
    }
    bfree_all(res->name, res->desc);
    if (type == R_DIRECTOR) {
        auto* dir = reinterpret_cast<DIRRES*>(res);
        bfree_all(dir->password, dir->address, dir->tls_ca_certfile, dir->tls_ca_certdir, dir->tls_certfile,
                  dir->tls_keyfile, dir->tls_dhfile, dir->disabled_cmds_array);
        delete dir->tls_allowed_cns;
        delete dir->disable_cmds;
        free_tls_context(dir->tls_ctx);
    } else {
        auto* client = reinterpret_cast<CLIENT*>(res);
        free_addresses(client->FDaddrs);
        free_addresses(client->FDsrc_addr);
        bfree_all(client->working_directory, client->pid_directory, client->subsys_directory, client->plugin_directory,
                  client->scripts_directory, client->pki_keypair_file, client->tls_ca_certfile, client->tls_ca_certdir,
                  client->tls_certfile, client->tls_keyfile, client->verid, client->disabled_cmds_array);
        delete client->pki_signing_key_files;
        delete client->pki_master_key_files;
        delete client->disable_cmds;
        crypto_keypair_free(client->pki_keypair);
        free_keypairs(client->pki_signers);
        free_keypairs(client->pki_recipients);
        free_tls_context(client->tls_ctx);
    }
    bfree(res);
}

void free_resource(RES* res, int32_t type) {
    if (resource_size(type) == 0) {
        PMSG(0, "Unknown resource type %d\n", type);
        return;
    }
    while (res) {
        RES* next = res->next;
        free_one(res, type);
        res = next;
    }
}

// --- Printing -------------------------------------------------------------------------------------------------------

static void print_one(int type, const RES* res, PRINT_HANDLER* print, void* context) {
    switch (type) {
    case R_DIRECTOR: print(context, "Director: name=%s\n", res->name); break;
    case R_CLIENT:
        print(context, "Client: name=%s FDport=%d\n", res->name,
              get_first_port_host_order(reinterpret_cast<const CLIENT*>(res)->FDaddrs));
        break;
    case R_MSGS: {
        auto* msgs = reinterpret_cast<const MSGS*>(res);
        print(context, "Messages: name=%s\n", res->name);
        if (msgs->mail_cmd) print(context, "      mailcmd=%s\n", msgs->mail_cmd);
        if (msgs->operator_cmd) print(context, "      opcmd=%s\n", msgs->operator_cmd);
        break;
    }
    default: print(context, "Unknown resource type %d\n", type);
    }
}

void dump_resource(int32_t type, RES* res, PRINT_HANDLER* print, void* context) {
    bool only_one = type < 0;
    if (only_one) type = -type;
    if (!res) {
        print(context, "No record for %d %s\n", type, res_to_str(type));
        return;
    }
    for (; res; res = only_one ? nullptr : res->next) print_one(type, res, print, context);
}
