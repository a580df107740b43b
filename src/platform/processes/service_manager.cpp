/*
 * Exchanges messages and open files with the service manager by way of environment variables.
 * Messages go as single datagrams to the socket in NOTIFY_SOCKET, if need be with a descriptor
 * attached; files of an earlier process arrive as open descriptors that the LISTEN variables
 * describe. What handOverFile sends under a name, takeKeptFile finds by it after a restart. Where
 * the variables are not set, nothing is sent or found.
 */
#include "platform/processes/service_manager.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "platform/text/parts.h"

namespace zar {
namespace {

constexpr int firstKept = 3;  // by the protocol

std::string_view variable(const char* name) {
    const char* const value = std::getenv(name);
    return value ? value : "";
}

bool send(std::string text, const Descriptor* file = nullptr) {
    const std::string_view socketPath = variable("NOTIFY_SOCKET");
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    if (socketPath.empty() || socketPath.size() >= sizeof address.sun_path) return false;
    std::memcpy(address.sun_path, socketPath.data(), socketPath.size());
    // A leading '@' stands for a socket without a file, whose address begins with a zero byte.
    // Such a name ends where msg_namelen says, so that must be exact.
    if (address.sun_path[0] == '@') address.sun_path[0] = '\0';
    const Descriptor socket(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));

    iovec content{text.data(), text.size()};
    alignas(cmsghdr) char room[CMSG_SPACE(sizeof(int))] = {};
    msghdr message{};
    message.msg_name = &address;
    message.msg_namelen = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + socketPath.size());
    message.msg_iov = &content;
    message.msg_iovlen = 1;
    if (file) {
        message.msg_control = room;
        message.msg_controllen = sizeof room;
        cmsghdr* const header = CMSG_FIRSTHDR(&message);
        header->cmsg_level = SOL_SOCKET;
        header->cmsg_type = SCM_RIGHTS;
        header->cmsg_len = CMSG_LEN(sizeof(int));
        const int number = file->number();
        std::memcpy(CMSG_DATA(header), &number, sizeof number);
    }
    return socket.open() && sendmsg(socket.number(), &message, MSG_NOSIGNAL) > 0;
}

}  // namespace

Descriptor takeKeptFile(const std::string& name) {
    // Child processes may inherit the variables, but the files are meant for this number only.
    if (variable("LISTEN_PID") != std::to_string(getpid())) return {};
    const int count = std::atoi(std::string(variable("LISTEN_FDS")).c_str());
    std::string_view names = variable("LISTEN_FDNAMES");
    Descriptor found;
    for (int i = 0; i < count; ++i) {
        Descriptor kept(firstKept + i);
        // takePart comes first, so that it moves on at each turn and names stay in step with
        // numbers: the second name belongs to descriptor 4.
        if (takePart(names, ':') == name && fcntl(kept.number(), F_SETFD, FD_CLOEXEC) == 0)
            found = std::move(kept);
    }
    unsetenv("LISTEN_PID");  // they are taken
    return found;
}

bool handOverFile(const std::string& name, const Descriptor& file) {
    return send("FDSTORE=1\nFDNAME=" + name, &file);
}

void tellReady() {
    (void)send("READY=1");
}

}  // namespace zar
