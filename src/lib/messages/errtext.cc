// Error numbers as text, those of child processes included.
#include <cerrno>

#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/process/child.h"
#include "lib/process/crash.h"

berrno::berrno(int pool) : m_berrno(errno) {
    // Allocating may change errno, so it is saved before this call and put back afterwards: making
    // this object leaves the caller's errno as it was.
    m_buf = get_pool_memory(pool);
    *m_buf = 0;
    errno = m_berrno;
}

berrno::~berrno() {
    free_pool_memory(m_buf);
}

const char* berrno::bstrerror(int number) {
    m_berrno = number;
    return bstrerror();
}

// The text lies in this object's buffer, so it holds only until the next call or the object's end.
const char* berrno::bstrerror() {
    *m_buf = 0;
    int number = m_berrno;
    if (number & b_errno_exit) {
        int status = code(number);
        if (status == 0) {
            pm_strcpy(m_buf, "Child exited normally.");
            return m_buf;
        }
        if (status < 200) {
            Mmsg(m_buf, "Child exited with code %d", status);
            return m_buf;
        }
        // Codes from 200 up are indexes into execvp_errors: 203 means entry 3. That entry replaces
        // the number and is turned into text below like an ordinary errno.
        if (status - 200 >= num_execvp_errors) {
            pm_strcpy(m_buf, "Unknown error during program execvp");
            return m_buf;
        }
        number = execvp_errors[status - 200]; // the child could not start its program
    }
    if (number & b_errno_signal) {
        int signal = code(number);
        Mmsg(m_buf, "Child died from signal %d: %s", signal, get_signal_name(signal));
        return m_buf;
    }
    if (b_strerror(number, m_buf, static_cast<size_t>(sizeof_pool_memory(m_buf))) < 0) {
        pm_strcpy(m_buf, "Invalid errno. No error message possible.");
    }
    return m_buf;
}
