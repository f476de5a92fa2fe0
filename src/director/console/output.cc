// Everything that a session says goes through here, as one framed message each; without a connection it becomes a
// message of the session's control record. Also the messages that wait in the console message file until a console
// shows them.
#include <poll.h>
#include <strings.h>
#include <unistd.h>

#include <cstring>
#include <string>
#include <string_view>

#include "director/console/commands.h"
#include "lib/messages/deliver.h"
#include "lib/messages/report.h"

namespace {

// Whose messages the output is, without a connection.
JCR* listener(const UAContext* ua) {
    return ua->script_of ? ua->script_of : ua->jcr;
}

// Sends a text. `later`: nobody waits for it alone, so it may go out together with the next one.
void send_text(UAContext* ua, const char* text, size_t length, bool later = false) {
    if (!ua->sock) {
        Jmsg(listener(ua), M_INFO, 0, "%s", text);
        return;
    }
    if (ua->sock->is_stop()) return;   // the session's next read ends it
    while (length > MAX_RECV_LENGTH) { // the console would take a longer message for the end of the conversation
        ua->sock->send_data(text, MAX_RECV_LENGTH);
        text += MAX_RECV_LENGTH;
        length -= MAX_RECV_LENGTH;
    }
    if (later) {
        ua->sock->send_data_later(text, static_cast<int32_t>(length));
    } else {
        ua->sock->send_data(text, static_cast<int32_t>(length));
    }
}

// What a HeldOutput keeps: a length word, then the text with its NUL; a negative word is a signal and has no text.
void hold(std::string& held, int32_t word, const char* text) {
    held.append(reinterpret_cast<const char*>(&word), sizeof(word));
    if (word >= 0) held.append(text, static_cast<size_t>(word) + 1);
}

void send_held(UAContext* ua, const std::string& held) {
    const char* next = held.data();
    const char* end = next + held.size();
    while (next < end) {
        int32_t word;
        memcpy(&word, next, sizeof(word));
        next += sizeof(word);
        if (word < 0) {
            ua->sock->signal(word);
            continue;
        }
        const char* text = next;
        next += word + 1;
        if (!ua->sock) {
            Qmsg(listener(ua), M_INFO, 0, "%s", text); // the caller of a job's own session may hold locks as well
            continue;
        }
        send_text(ua, text, static_cast<size_t>(word), next < end);
    }
}

} // namespace

bool has_hung_up(const UAContext* ua) {
    if (!ua->sock) return false;
    pollfd console = {ua->sock->m_fd, POLLRDHUP, 0};
    return poll(&console, 1, 0) > 0;
}

void bmsg(UAContext* ua, const char* format, va_list arguments) {
    if (ua->sock && !ua->held_output) {
        if (ua->sock->is_stop()) return;
        ua->sock->format_message(format, arguments); // they may lie in the socket's own buffer
        if (ua->sock->msglen <= MAX_RECV_LENGTH) {
            ua->sock->send();
            return;
        }
        std::string text(ua->sock->msg, static_cast<size_t>(ua->sock->msglen));
        send_text(ua, text.c_str(), text.size());
        return;
    }
    POOL_MEM text(PM_MESSAGE);
    const int length = vmmsg_unchecked(text.addr(), format, arguments);
    if (ua->held_output) {
        hold(*ua->held_output, length, text.c_str());
    } else {
        send_text(ua, text.c_str(), static_cast<size_t>(length));
    }
}

void UAContext::send_unchecked(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    bmsg(this, translated(this, format), arguments);
    va_end(arguments);
}

void UAContext::signal(int32_t number) {
    if (!sock || sock->is_stop()) return;
    if (held_output) {
        hold(*held_output, number, "");
    } else {
        sock->signal(number);
    }
}

void UAContext::signal_kind(int32_t number) {
    if (api != 0) signal(number);
}

void bsendmsg(void* ua, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    bmsg(static_cast<UAContext*>(ua), format, arguments);
    va_end(arguments);
}

void prtit(void* context, const char* text) {
    auto* ua = static_cast<UAContext*>(context);
    size_t length = strlen(text);
    if (ua->held_output && length <= MAX_RECV_LENGTH) {
        hold(*ua->held_output, static_cast<int32_t>(length), text);
    } else {
        send_text(ua, text, length, true); // one of many lines
    }
}

HeldOutput::HeldOutput(UAContext* ua) : ua_(ua), outermost_(ua && !ua->held_output) {
    if (outermost_) ua->held_output = new std::string;
}

HeldOutput::~HeldOutput() {
    if (!outermost_) return;
    std::string* held = ua_->held_output;
    ua_->held_output = nullptr;
    send_held(ua_, *held);
    delete held;
}

// --- The console message file ---------------------------------------------------------------------------------------

// Empties the file and gives back what was in it.
static std::string take_console_messages() {
    std::string messages;
    if (!rwl_is_init(&con_lock)) return messages;
    RwlWriteGuard guard(con_lock);
    if (con_fd) {
        char part[65536];
        rewind(con_fd);
        for (size_t count; (count = fread(part, 1, sizeof(part), con_fd)) > 0;) messages.append(part, count);
        if (!messages.empty() && ftruncate(fileno(con_fd), 0) != 0) {
            berrno be;
            DMSG(10, "Cannot empty %s: ERR=%s\n", con_fname, be.bstrerror());
        }
    }
    console_msg_pending = false;
    return messages;
}

void do_messages(UAContext* ua, const char*) {
    if (ua->jcr) dequeue_messages(ua->jcr);
    std::string messages = take_console_messages();
    ua->user_notified = false;
    std::string_view rest = messages;
    while (!rest.empty()) {
        std::string line(rest.substr(0, rest.find('\n') + 1)); // without a newline npos + 1 is 0
        if (line.empty()) line = rest;
        rest.remove_prefix(line.size());
        prtit(ua, line.c_str());
    }
}

int messagescmd(UAContext* ua, const char* cmd) {
    if (console_msg_pending) {
        do_messages(ua, cmd);
    } else {
        ua->send_msg("You have no messages.\n");
    }
    return 1;
}

int qmessagescmd(UAContext* ua, const char* cmd) {
    if (console_msg_pending && ua->auto_display) do_messages(ua, cmd);
    return 1;
}

// --- Switches -------------------------------------------------------------------------------------------------------

// The first "on" or "off" among the arguments. False: the console was told that there is none.
static bool get_switch(UAContext* ua, bool* on) {
    for (int i = 1; i < ua->argc; i++) {
        *on = strcasecmp(ua->argk[i], "on") == 0;
        if (*on || strcasecmp(ua->argk[i], "off") == 0) return true;
    }
    ua->error_msg("ON or OFF keyword missing.\n");
    return false;
}

int autodisplay_cmd(UAContext* ua, const char*) {
    if (bool on; get_switch(ua, &on)) ua->auto_display = on;
    return 1;
}

int gui_cmd(UAContext* ua, const char*) {
    if (bool on; get_switch(ua, &on)) ua->gui = ua->jcr->gui = on;
    return 1;
}
