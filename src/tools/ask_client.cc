// Asks a host's file daemon, as its director does for the management console.
//
//   ask_client DIR TYPE [ARGUMENT]
//
//   ask_client DIR 1                                         the host
//   ask_client DIR 2 'agenttype=F,msg=/some folder'          the files there
//   ask_client DIR 2 'agenttype=M,msg={"strOperType":"GI"}'  what a plug-in answers: M MySQL, O Oracle, Q KVM, v vSphere,
//                                                            U objects of a bucket
//
// DIR/env has the lines
//   client_password=    the password that the client's own configuration gives to the director
//   client_address=     the host, this one unless set
//   client_port=        9102 unless set
//   director_name=      the director's name there, "director" unless set
// A password for the request itself stands there too, under any name: @NAME@ in ARGUMENT is replaced by it.
//
// Exit status: 0 when the request was served, 1 when it was refused (the client's reason is shown), 2 when the daemon couldn't
// be asked.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "lib/job/jobtext.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "lib/net/login.h"
#include "lib/net/socket.h"
#include "tools/settings.h"

static bool log_in(BSOCK* client, std::string director, const std::string& password) {
    int tls_need, compatible = 1;
    const std::string secret = stored_password(password);
    bash_spaces(director.data());
    return client->fsend("Hello Director %s calling 4\n", director.c_str()) &&
           cram_md5_respond(client, secret.c_str(), &tls_need, &compatible) &&
           cram_md5_challenge(client, secret.c_str(), TLS_NEED_NONE, compatible) && client->recv() > 0 &&
           strncmp(client->msg, "2000 OK Hello", 13) == 0;
}

static void show(const BSOCK* client, FILE* file) {
    fwrite(client->msg, 1, static_cast<size_t>(client->msglen), file);
    if (client->msglen == 0 || client->msg[client->msglen - 1] != '\n') putc('\n', file);
}

// Shows the answers. The exit status.
static int show_answers(BSOCK* client) {
    while (client->recv() >= 0) {
        if (strncmp(client->msg, "Master cmd handle ", 18) == 0) {
            const bool is_ok = strcmp(client->msg, "Master cmd handle ok\n") == 0;
            const bool has_reason = client->recv() > 0; // also behind an "ok" that nobody has served
            if (is_ok && !has_reason) return 0;
            fprintf(stderr, "ask_client: refused. ");
            if (has_reason) {
                show(client, stderr);
            } else {
                fprintf(stderr, "The reason is at the end of the file daemon's log.\n");
            }
            return 1;
        }
        show(client, stdout);
    }
    fprintf(stderr, "ask_client: the file daemon ended the connection before it had answered\n");
    return 2;
}

int main(int argc, char* argv[]) {
    if (argc < 3 || argc > 4) {
        fprintf(stderr,
                "usage: %s DIR 1                              the host\n"
                "       %s DIR 2 agenttype=LETTER,msg=REQUEST a plug-in\n"
                "DIR/env names the client: client_address=, client_port=, client_password=\n",
                argv[0], argv[0]);
        return 2;
    }
    const Settings settings(argv[1]);
    const std::string password = settings.need("client_password"),
                      address = settings.get("client_address", "127.0.0.1"), port = settings.get("client_port", "9102"),
                      director = settings.get("director_name", "director");
    std::string argument = settings.fill_in(argc > 3 ? argv[3] : "");
    bash_spaces(argument.data());
    my_name_is(argc, argv, "ask_client");
    init_msg(nullptr, nullptr);

    BSOCK* client = new_bsock();
    int status = 2;
    if (!client->connect(nullptr, 1, 5, 0, "File daemon", address.c_str(), nullptr, atoi(port.c_str()), 0)) {
        fprintf(stderr,
                "ask_client: no file daemon answers at %s, port %s: start it there, or set client_address= and "
                "client_port= in %s\n",
                address.c_str(), port.c_str(), settings.file().c_str());
    } else if (!log_in(client, director, password)) {
        fprintf(stderr,
                "ask_client: the file daemon refused the login: client_password= in %s has to be the Password of its "
                "Director \"%s\"\n",
                settings.file().c_str(), director.c_str());
    } else if (client->fsend("Master type=%s cmd=%s", static_cast<const char*>(argv[2]), argument.c_str())) {
        status = show_answers(client);
    }
    client->destroy();
    return status;
}
