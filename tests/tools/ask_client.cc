// Asks the file daemon of a running system as its director does for the management console.
//
//   ask_client DIR TYPE [ARGUMENT]     sends the request "Master type=TYPE cmd=ARGUMENT" and shows the answers
//
//   ask_client DIR 1                                         the host
//   ask_client DIR 2 'agenttype=F,msg=/some folder'          the files there
//   ask_client DIR 2 'agenttype=M,msg={"strOperType":"GI"}'  what the plug-in answers
//
// DIR/env names the daemon (client_port=) and the password (client_password=). Exit status: 0 when the request was served,
// 1 when it failed, 2 when the daemon couldn't be asked.
#include <cstdio>
#include <cstring>
#include <fstream>
#include <string>

#include "lib/messages/deliver.h"
#include "lib/messages/report.h"
#include "lib/net/login.h"
#include "lib/net/socket.h"
#include "lib/text/scan.h"

static std::string setting(const std::string& folder, const std::string& name) {
    std::ifstream lines(folder + "/env");
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with(name + "=")) return line.substr(name.size() + 1);
    }
    return "";
}

static bool log_in(BSOCK* client, const std::string& password) {
    int tls_need, compatible = 1;
    const std::string secret = stored_password(password);
    return client->fsend("Hello Director director calling 4\n") &&
           cram_md5_respond(client, secret.c_str(), &tls_need, &compatible) &&
           cram_md5_challenge(client, secret.c_str(), TLS_NEED_NONE, compatible) && client->recv() > 0 &&
           strncmp(client->msg, "2000 OK Hello", 13) == 0;
}

int main(int argc, char* argv[]) {
    if (argc < 3) {
        fprintf(stderr, "usage: %s DIR TYPE [ARGUMENT]\n", argv[0]);
        return 2;
    }
    my_name_is(argc, argv, "ask_client");
    init_msg(nullptr, nullptr);
    const std::string folder = argv[1];
    std::string argument = argc > 3 ? argv[3] : "";
    bash_spaces(argument.data());

    BSOCK* client = new_bsock();
    const int port = atoi(setting(folder, "client_port").c_str());
    int status = 2;
    if (client->connect(nullptr, 1, 5, 0, "File daemon", "127.0.0.1", nullptr, port, 0) &&
        log_in(client, setting(folder, "client_password")) &&
        client->fsend("Master type=%s cmd=%s", static_cast<const char*>(argv[2]), argument.c_str())) {
        while (client->recv() >= 0) {
            const std::string answer(client->msg, static_cast<size_t>(client->msglen));
            if (answer.starts_with("Master cmd handle ")) {
                status = answer == "Master cmd handle ok\n" ? 0 : 1;
                break;
            }
            fwrite(answer.data(), 1, answer.size(), stdout);
            if (!answer.ends_with('\n')) putchar('\n');
        }
    }
    if (status == 2) fprintf(stderr, "ask_client: no answer\n");
    client->destroy();
    return status;
}
