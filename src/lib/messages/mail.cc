// Mail of collected job messages, and the command that any mail goes through.
#include "lib/messages/mail.h"

#include <syslog.h>
#include <unistd.h>

#include <cstring>
#include <ctime>
#include <sstream>
#include <string>

#include "lib/core/times.h"
#include "lib/job/jobtext.h"

void delivery_error_text(const char* text) {
    char now[MAX_TIME_LENGTH];
    bstrftime_ny(now, sizeof(now), time(nullptr));
    POOL_MEM line(PM_EMSG);
    Mmsg(line, "%s  Message delivery ERROR: %s", now, text);
    fputs(line.c_str(), stdout);
    fflush(stdout);
    syslog(LOG_DAEMON | LOG_ERR, "%s", line.c_str());
}

void make_unique_mail_filename(JCR* jcr, POOL_MEM& name, const DEST* d) {
    // The low bits of the destination's address help to keep the files of several mail
    // destinations of one job apart. The number may come out negative.
    int number = static_cast<int>(reinterpret_cast<intptr_t>(d));
    Mmsg(name, "%s.%s.%d.mail", my_name, jcr ? jcr->Job : my_name, number);
    for (char* p = name.c_str(); *p; p++) {
        if (*p == '/') *p = '_'; // the job's name came over the network
    }
    // The directory is put in front only now, so that its own slashes stay: a job "a/b" becomes
    // "a_b" within that folder.
    POOL_MEM path(PM_FNAME);
    Mmsg(path, "%s/%s", working_directory ? working_directory : ".", name.c_str());
    pm_strcpy(name, path.c_str());
}

BPIPE* open_mail_pipe(JCR* jcr, POOL_MEM& command, const DEST* d, job_code_callback_t* callback) {
    const char* where = d->where ? d->where : "";
    if (d->mail_cmd) {
        *command.addr() = edit_job_codes(jcr, *command.addr(), d->mail_cmd, where, callback);
    } else {
        Mmsg(command, "/usr/lib/sendmail -F Dozuze %s", where);
    }
    fflush(stdout); // the child would write it a second time
    BPIPE* mail = open_bpipe(command.c_str(), 120, "rw");
    if (!mail) {
        berrno be;
        delivery_error("open mail pipe %s failed: ERR=%s\n", command.c_str(), be.bstrerror());
        return nullptr;
    }
    // The default command gets its header here, and the empty line ends it. A configured command
    // gets nothing at this point and has to see to its own subject.
    if (!d->mail_cmd) fprintf(mail->wfd, "Subject: %s\r\n\r\n", "Dozuze Message");
    return mail;
}

// Status 0 is due for each destination. JS_WARNINGS counts as good, so it is due for
// MD_MAIL_ON_SUCCESS (true == true); JS_FATAL_ERROR does not, so it is due for the other codes
// (false == false).
static bool is_due(int status, int dest_code) {
    if (status == 0 || dest_code == MD_MAIL) return true;
    bool job_is_good = status == JS_TERMINATED || status == JS_WARNINGS;
    return job_is_good == (dest_code == MD_MAIL_ON_SUCCESS);
}

static void write_mail(const DEST* d, BPIPE* mail) {
    FILE* from = d->fd;
    // Ask before rewind, which clears the stream's error mark.
    if (ferror(from)) {
        fprintf(mail->wfd, "Messages are missing here: %s could not take them all. Is its disk full?\n\n",
                d->mail_filename);
    }
    char buffer[16384];
    // Writes out what is still buffered and goes to the start; a stream must be repositioned
    // between writing and reading.
    rewind(from);
    for (size_t count; (count = fread(buffer, 1, sizeof(buffer), from)) > 0;) {
        if (!write_input(mail, buffer, count)) return; // the command's status tells what happened
    }
}

static void send_mail(JCR* jcr, DEST* d, job_code_callback_t* callback) {
    POOL_MEM command(PM_MESSAGE);
    BPIPE* mail = open_mail_pipe(jcr, command, d, callback);
    if (!mail) {
        PMSG(0, "open mail pipe failed.\n");
        return;
    }
    DMSG(850, "Opened mail pipe\n");
    write_mail(d, mail);
    // The command sees the end of its input only now. Reading its answer before this could wait
    // forever.
    if (!close_wpipe(mail)) {
        berrno be;
        PMSG(0, "close error: ERR=%s\n", be.bstrerror());
    }
    std::istringstream answer(last_output(mail));
    for (std::string line; jcr && std::getline(answer, line);) {
        delivery_error("Mail prog: %s", (line + "\n").c_str());
    }
    int status = close_bpipe(mail);
    if (status != 0 && jcr) {
        berrno be;
        // The object began with errno; the command's status replaces it, so that the text tells
        // the exit code or the signal.
        be.set_errno(status);
        DMSG(850, "Calling emsg. CMD=%s\n", command.c_str());
        delivery_error("Mail program terminated in error.\nCMD=%s\nERR=%s\n", command.c_str(), be.bstrerror());
    }
}

void send_collected_mail(JCR* jcr, int status, DEST* d, job_code_callback_t* callback) {
    // Sending reads from the open stream, so closing and deleting come after it.
    if (is_due(status, d->dest_code)) send_mail(jcr, d, callback);
    fclose(d->fd);
    unlink(d->mail_filename); // made by this process alone, under this name
    free_and_null_pool_memory(d->mail_filename);
}
