/*
 * Puts text out to standard output without waiting for its reader. A pipe or terminal is opened a
 * second time in non-blocking mode; for anything else each call asks not to wait, or looks for
 * room first. What was taken only in part goes out before any new text.
 */
#include "platform/processes/service_output.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

namespace zar {

// Whoever shares standard output would not wait either if that were changed.
ServiceOutput::ServiceOutput() {
    struct stat facts;
    if (fstat(STDOUT_FILENO, &facts) == 0 && (S_ISFIFO(facts.st_mode) || S_ISCHR(facts.st_mode)))
        own_ = Descriptor(::open("/proc/self/fd/1", O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
}

std::size_t ServiceOutput::put(std::string_view text) const {
    ssize_t taken = -1;
    if (own_.open()) {
        taken = ::write(own_.number(), text.data(), text.size());
    } else {
        taken = ::send(STDOUT_FILENO, text.data(), text.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
        pollfd room{STDOUT_FILENO, POLLOUT, 0};
        if (taken < 0 && errno == ENOTSOCK && poll(&room, 1, 0) == 1)
            taken = ::write(STDOUT_FILENO, text.data(), text.size());
    }
    if (taken >= 0) return static_cast<std::size_t>(taken);
    // 0 means that it may work later. After other errors the text counts as taken, so that it
    // doesn't hold up what follows.
    return errno == EAGAIN || errno == EINTR || errno == ENOTSOCK ? 0
                                                                  : text.size();  // nobody will ever read it
}

bool ServiceOutput::write(std::string_view text) {
    const std::lock_guard lock(mutex_);
    rest_.erase(0, put(rest_));
    if (!rest_.empty()) return false;
    // Of 100 bytes with 60 taken, 40 stay in rest_ and the answer is true.
    const std::size_t taken = put(text);
    if (taken == 0) return text.empty();
    rest_ = text.substr(taken);
    return true;
}

}  // namespace zar
