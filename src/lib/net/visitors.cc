// The strangers of a daemon, the places of those who have logged in, and what may be logged of them.
#include "lib/net/visitors.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <list>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/net/socket.h"

using Clock = std::chrono::steady_clock;

static constexpr int REPORTED_PER_ADDRESS = 10, REPORTED = 100; // visitors in a minute
static constexpr int LINES_OF_ONE = 10;
static constexpr std::chrono::seconds LONGEST_TURN(60);

struct Visitor::Record {
    BSOCK* socket;
    std::string host, network; // where he is from
    int fd;                    // a duplicate, since the handler may close its own at any time; -1: no stranger any more
    bool was_suppressed;
    bool is_sent_away = false;
    enum { not_asked, yes, no } is_reported = not_asked;
    int lines = 0; // that were asked for
    Places* places = nullptr;
};

// Never destroyed: a daemon ends while some are still being served.
static std::mutex strangers_mutex; // guards the list and the `fd` and `is_sent_away` of all records
static auto& sent_away = *new std::condition_variable;
static auto& strangers = *new std::list<Visitor::Record*>; // oldest first
static thread_local Visitor::Record* current;

bool Places::take(const std::function<bool()>& is_over) {
    std::unique_lock lock(mutex_);
    bool ended = false;
    changed_.wait(lock, [&] { return (ended = is_over && is_over()) || free_ > 0; });
    if (!ended) free_--;
    return !ended;
}

void Places::give_back() {
    std::lock_guard lock(mutex_);
    free_++;
    changed_.notify_all(); // one alone might leave without taking it
}

void Places::wake() {
    std::lock_guard lock(mutex_);
    changed_.notify_all();
}

// Who has an IPv6 network has more addresses than anybody can count. With IPv4 each address is a network.
static std::string network_of(const BSOCK* socket) {
    const auto* address = reinterpret_cast<const sockaddr_in6*>(&socket->client_addr);
    if (address->sin6_family != AF_INET6 || IN6_IS_ADDR_V4MAPPED(&address->sin6_addr)) return socket->host();
    return {reinterpret_cast<const char*>(&address->sin6_addr), 8};
}

// Those from the place that has the most.
static std::list<Visitor::Record*> largest_group(std::list<Visitor::Record*> all, std::string Visitor::Record::*place) {
    std::map<std::string_view, int> counts;
    int most = 0;
    for (const auto* record : all) most = std::max(most, ++counts[record->*place]);
    const auto* oldest =
        *std::find_if(all.begin(), all.end(), [&](const auto* record) { return counts[record->*place] == most; });
    all.remove_if([&](const auto* record) { return record->*place != oldest->*place; });
    return all;
}

static void send_one_away() {
    Visitor::Record* oldest =
        largest_group(largest_group(strangers, &Visitor::Record::network), &Visitor::Record::host).front();
    shutdown(oldest->fd, SHUT_RDWR);
    oldest->is_sent_away = true;
    strangers.remove(oldest);
    sent_away.notify_all();
}

Visitor::Visitor(BSOCK* socket, size_t most)
    : record_(new Record{socket, socket->host(), network_of(socket), fcntl(socket->m_fd, F_DUPFD_CLOEXEC, 0),
                         socket->m_suppress_error_msgs}) {
    socket->suppress_error_messages(true);
    socket->set_longest_message(LONGEST_OF_STRANGERS);
    current = record_.get();
    std::lock_guard lock(strangers_mutex);
    if (record_->fd < 0) return;
    if (strangers.size() >= most) send_one_away();
    strangers.push_back(current);
}

static void end_strangeness(Visitor::Record* record) {
    std::lock_guard lock(strangers_mutex);
    if (record->fd < 0) return;
    strangers.remove(record);
    close(record->fd);
    record->fd = -1;
}

Visitor::~Visitor() {
    end_strangeness(record_.get());
    if (record_->places) record_->places->give_back();
    current = nullptr;
}

bool let_visitor_in(Places* places, const std::function<bool()>& is_over) {
    if (!current) return true;
    end_strangeness(current);
    current->socket->suppress_error_messages(current->was_suppressed);
    current->socket->set_longest_message(MAX_RECV_LENGTH);
    if (!places || current->places) return true;
    if (!places->take(is_over)) return false;
    current->places = places;
    return true;
}

void pause_after_refusal(int seconds, bool in_turn) {
    static Clock::time_point last_turn; // guarded by strangers_mutex
    std::unique_lock lock(strangers_mutex);
    Clock::time_point end = Clock::now() + std::chrono::seconds(seconds);
    if (in_turn)
        last_turn = end = std::min(std::max(end, last_turn + std::chrono::seconds(seconds)), end + LONGEST_TURN);
    if (current && current->fd >= 0) {
        sent_away.wait_until(lock, end, [] { return current->is_sent_away; });
        return;
    }
    lock.unlock();
    auto left = std::chrono::duration_cast<std::chrono::microseconds>(end - Clock::now()).count();
    if (left > 0) bmicrosleep(static_cast<int32_t>(left / 1000000), static_cast<int32_t>(left % 1000000));
}

bool may_report_visitor() {
    static std::mutex mutex; // guards these
    static Clock::time_point minute;
    static auto& reported = *new std::map<std::string, int>;
    static int all, left_out;
    if (!current) return true;
    if (++current->lines > LINES_OF_ONE) return false;
    if (current->is_reported != Visitor::Record::not_asked) return current->is_reported == Visitor::Record::yes;
    int to_tell = 0;
    {
        std::lock_guard lock(mutex);
        if (Clock::now() - minute > std::chrono::minutes(1)) {
            minute = Clock::now();
            reported.clear();
            all = 0;
        }
        bool ok = all < REPORTED && reported[current->network] < REPORTED_PER_ADDRESS;
        current->is_reported = ok ? Visitor::Record::yes : Visitor::Record::no;
        if (!ok) {
            left_out++;
            return false;
        }
        all++;
        reported[current->network]++;
        to_tell = std::exchange(left_out, 0);
    }
    if (to_tell > 0) Jmsg(nullptr, M_WARNING, 0, "%d more connections were refused without a message.\n", to_tell);
    return true;
}
