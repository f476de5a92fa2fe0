// Jobs from their start to their end, with a real catalog and two scripted daemons behind real connections. A fault may
// be put in the place of each answer: the job must come to its end all the same, and never to a good one.
#pragma once

#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <atomic>
#include <condition_variable>
#include <functional>
#include <list>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "director/job/job_fixture.h"
#include "lib/core/system.h"
#include "lib/crypto/digest.h"
#include "lib/messages/deliver.h"
#include "lib/net/login.h"
#include "lib/net/netsignals.h"
#include "lib/net/socket.h"
#include "lib/text/codec.h"

enum class Fault { none, refuse, vanish, hang };

// The end of a conversation for which the script has no more use.
struct Stop {};

// One connection of the director to a scripted daemon.
class Talk {
public:
    Talk(BSOCK* socket, std::function<void(const std::string&)> before_answer, std::function<void()> cancel)
        : socket_(socket), before_answer_(std::move(before_answer)), cancel_(std::move(cancel)) {}

    // The next message; a signal is "<-1>". Throws at the end of the connection, and when the director has used it to
    // cancel a job.
    std::string receive() {
        int32_t length = socket_->recv();
        if (length == -1 && socket_->msglen == BNET_TERMINATE) throw Stop();
        if (length == -1) return "<" + std::to_string(socket_->msglen) + ">";
        if (length < 0) throw Stop();
        std::string message(socket_->msg, static_cast<size_t>(length));
        if (message.starts_with("cancel Job=")) {
            cancel_();
            send("2001 marked to be canceled.\n");
            signal(BNET_EOD);
            throw Stop();
        }
        return message;
    }
    // Skips messages until one that begins so, and returns it. The fault for it happens here.
    std::string await(const std::string& beginning) {
        std::string message;
        do {
            message = receive();
            lines.push_back(message);
        } while (!message.starts_with(beginning));
        before_answer_(beginning);
        return message;
    }
    void send(const std::string& text) { socket_->send_data(text.data(), static_cast<int32_t>(text.size())); }
    void signal(int32_t number) { socket_->signal(number); }
    void answer(const std::string& beginning, const std::string& text) {
        await(beginning);
        send(text);
    }
    void pass(const std::string& point) { before_answer_(point); } // a point of its own where a fault may happen
    std::string ask(const std::string& request) {
        send(request);
        return receive();
    }

    std::vector<std::string> lines; // what await has seen
    BSOCK* socket() { return socket_; }

private:
    BSOCK* socket_;
    std::function<void(const std::string&)> before_answer_;
    std::function<void()> cancel_;
};

// Listens on a port of its own. Each connection gets a thread; one that cancels a job ends after that.
class ScriptedDaemon {
public:
    // `refusal` is the answer to what the fault names.
    ScriptedDaemon(const char* password, const char* welcome, const char* refusal)
        : welcome(welcome), refusal_(refusal) {
        hash(password);
        listener_ = socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof(address);
        if (bind(listener_, reinterpret_cast<sockaddr*>(&address), size) || listen(listener_, 20)) abort();
        getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
        port = ntohs(address.sin_port);
        acceptor_ = std::thread([this] { accept_all(); });
    }
    ~ScriptedDaemon() {
        shutdown(listener_, SHUT_RDWR);
        acceptor_.join();
        ::close(listener_);
        wait();
    }
    void wait() {
        std::lock_guard guard(mutex_);
        for (std::thread& thread : threads_) thread.join();
        threads_.clear();
    }

    int port;
    std::string welcome;               // follows the login
    std::function<void(Talk&)> script; // one conversation about a job
    // For the next conversations; waits for the earlier ones.
    void set_fault(Fault what, const std::string& at) {
        wait();
        fault_ = what;
        fault_at_ = at;
    }
    std::atomic<bool> reached = false;    // the fault has happened
    std::function<void()> cancel = [] {}; // the job was cancelled over a connection of its own

private:
    void hash(const char* password) {
        MD5Context context;
        uint8_t digest[MD5_DIGEST_SIZE];
        MD5Init(&context);
        MD5Update(&context, reinterpret_cast<const uint8_t*>(password), static_cast<uint32_t>(strlen(password)));
        MD5Final(digest, &context);
        char text[3];
        for (uint8_t byte : digest) {
            bsnprintf(text, sizeof(text), "%02x", byte);
            secret_ += text;
        }
    }
    void accept_all() {
        for (;;) {
            int fd = accept(listener_, nullptr, nullptr);
            if (fd < 0) return;
            std::lock_guard guard(mutex_);
            threads_.emplace_back([this, fd] { serve(fd); });
        }
    }
    void serve(int fd) {
        set_jcr_in_tsd(NO_JCR_MARKER);
        sockaddr_storage nowhere = {};
        BSOCK* socket = init_bsock(nullptr, fd, "director", "test", 9101, reinterpret_cast<sockaddr*>(&nowhere));
        socket->suppress_error_messages(true);
        Talk talk(
            socket, [this, socket](const std::string& beginning) { happen(socket, beginning); }, [this] { cancel(); });
        try {
            converse(talk);
        } catch (const Stop&) {
        }
        socket->destroy();
    }
    void converse(Talk& talk) {
        int need, compatible;
        talk.receive(); // Hello
        if (!cram_md5_challenge(talk.socket(), secret_.c_str(), TLS_NEED_NONE, 1) ||
            !cram_md5_respond(talk.socket(), secret_.c_str(), &need, &compatible)) {
            return;
        }
        talk.send(welcome);
        script(talk);
    }
    void happen(BSOCK* socket, const std::string& beginning) {
        if (fault_ == Fault::none || beginning != fault_at_) return;
        reached = true;
        if (fault_ == Fault::refuse) {
            socket->send_data(refusal_, static_cast<int32_t>(strlen(refusal_)));
            while (socket->recv() >= -1 && !socket->is_stop()) {
            }
        }
        while (fault_ == Fault::hang && socket->recv() >= -1 && !socket->is_stop()) {
        }
        throw Stop();
    }

    Fault fault_ = Fault::none;
    std::string fault_at_;
    const char* refusal_;
    std::string secret_;
    int listener_;
    std::thread acceptor_;
    std::mutex mutex_;
    std::list<std::thread> threads_;
};

// A condition that the scripts of both daemons share.
class Flag {
public:
    void set(bool value = true) {
        std::lock_guard guard(mutex_);
        value_ = value;
        changed_.notify_all();
    }
    // False when it isn't set within a minute.
    bool wait() {
        std::unique_lock guard(mutex_);
        return changed_.wait_for(guard, std::chrono::seconds(60), [this] { return value_; });
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    bool value_ = false;
};

struct Daemons {
    ScriptedDaemon file{"fdpw", "2000 OK Hello 5\n", "2999 no\n"};
    ScriptedDaemon storage{"sdpw", "3000 OK Hello 3\n", "3999 no\n"};
    ScriptedDaemon other{"sdpw", "3000 OK Hello 3\n", "3999 no\n"}; // a second storage daemon
    Flag sent; // the file daemon has sent its last byte to the storage daemon, or the job was cancelled there
};

class DaemonsTest : public JobLifeTest {
protected:
    // The Jobs may use the Clients "scripted" and "called" (by its storage daemon), the pool "Default", and the
    // Storages "Scripted", "Alias" (the same daemon) and "Other".
    explicit DaemonsTest(const std::string& jobs) : DaemonsTest(new Daemons, jobs) {}
    ~DaemonsTest() override { register_message_callback(nullptr); }
    void TearDown() override { wait_for_daemons(); } // their scripts use what a derived fixture destroys first

    // Runs the Job until nothing is left of it, here or in the daemons.
    uint32_t run(const char* name) {
        uint32_t JobId = JobLifeTest::run(name);
        wait_for_daemons();
        return JobId;
    }
    void wait_for_daemons() {
        wait_for_all();
        daemons->file.wait();
        daemons->storage.wait();
        daemons->other.wait();
    }

    // Before each run but the first: both daemons are good, and nothing has been said.
    void begin() {
        daemons->file.set_fault(Fault::none, "");
        daemons->storage.set_fault(Fault::none, "");
        daemons->other.set_fault(Fault::none, "");
        daemons->sent.set(false);
        forget();
    }

    static std::string told() {
        std::lock_guard guard(messages_lock);
        return messages;
    }
    static void forget() {
        std::lock_guard guard(messages_lock);
        messages.clear();
    }

    std::unique_ptr<Daemons> daemons;
    static inline std::mutex messages_lock;
    static inline std::string messages;

private:
    static std::string client(const std::string& name, const ScriptedDaemon& daemon, const std::string& more = "") {
        return "Client { Name = " + name + "; Address = 127.0.0.1; FD Port = " + std::to_string(daemon.port) +
               "; Password = fdpw; Catalog = Real; AutoPrune = no; " + more + " }\n";
    }
    static std::string storage(const std::string& name, const ScriptedDaemon& daemon,
                               const std::string& media_type = "File") {
        return "Storage { Name = " + name + "; Address = 127.0.0.1; SD Port = " + std::to_string(daemon.port) +
               "; Password = sdpw; Device = Disk1; Media Type = " + media_type + "; Maximum Concurrent Jobs = 1 }\n";
    }
    DaemonsTest(Daemons* made, const std::string& jobs)
        : JobLifeTest(client("scripted", made->file) +
                      client("called", made->file, "SD Calls Client = yes; Maximum Bandwidth Per Job = 1048576") +
                      storage("Scripted", made->storage) + storage("Alias", made->storage) +
                      storage("Cloud", made->storage, "ali_dev") + storage("Other", made->other) + jobs),
          daemons(made) {
        daemons->storage.cancel = [this] { daemons->sent.set(); };
        forget();
        register_message_callback([](int, const char* text) {
            std::lock_guard guard(messages_lock);
            messages += text;
        });
        sql("INSERT INTO Pool (PoolId,Name,PoolType) VALUES (1,'Default','Backup')");
    }
};
