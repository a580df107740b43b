#include "sysstate/directory/mounted_directory.h"

#include <string>

#include "base/trace.h"
#include "platform/errors.h"
#include "platform/handles.h"
#include "platform/path_map.h"
#include "platform/process.h"
#include "platform/sockets.h"
#include "platform/text.h"
#include "system/installation.h"

namespace zar {
namespace {

constexpr Rc notMounted{5831};
constexpr DWORD betweenTries = 5000;  // milliseconds
constexpr DWORD triesInAMinute = 12;

// 0 when there is none.
std::uint16_t freePort() {
    using namespace winsock;
    const SOCKET socket = winsock::socket(Family::ipv4);
    if (socket == INVALID_SOCKET) return 0;
    Address address = Address::loopback(Family::ipv4, 0);
    const bool isBound = bind(socket, address) == 0 && getsockname(socket, address) == 0;
    closesocket(socket);
    return isBound ? address.port : 0;
}

// Started directly, the program runs until it is ended.
bool startsDirectly() {
    return testFlag(TEST_ADNONTDSMOUNT);
}

}  // namespace

MountedDirectory::~MountedDirectory() {
    if (input_) CloseHandle(input_);
    if (!program_) return;
    if (startsDirectly()) TerminateProcess(program_, 0);
    CloseHandle(program_);
}

Rc MountedDirectory::mount(std::u16string_view database) {
    const LinuxPath path(database);
    if (database.empty() || path.error()) return rc::invalidParameter;
    const std::uint16_t port = freePort();
    if (port == 0) return notMounted;
    const std::u16string number = toUtf16(std::to_string(port));
    const std::u16string own = psGetZarDir().value_or(u"");
    const std::u16string program = startsDirectly() ? u"dsamain.exe" : own + u"ntdsmount.exe";
    program_ = startReader({.arguments = {program, u"-dbpath", toUtf16(path.view()), u"-ldapPort", number}},
                           &input_);
    if (!program_) {
        ZAR_TRACE(TR_ACTIVEDIR, "ADAdaptor(): CreateProcess(%s) returned rc=%d\n", program, GetLastError());
        return notMounted;
    }
    const DWORD minutes =
        testFlag(TEST_ADMOUNTWAIT) ? static_cast<DWORD>(testFlagNumber(TEST_ADMOUNTWAIT)) : 0;
    Rc rc = adRc::unreachable;
    for (DWORD tries = (minutes ? minutes : 10) * triesInAMinute; tries > 0 && rc == adRc::unreachable;
         --tries) {
        if (WaitForSingleObject(program_, betweenTries) == WAIT_OBJECT_0) {
            ZAR_TRACE(TR_ACTIVEDIR, "ADAdaptor(): The child process went bye-bye :(\n");
            return notMounted;
        }
        rc = directory_.connect(u"ldap://localhost:" + number);
    }
    return rc;
}

}  // namespace zar
