#include "sysstate/directory/mounted_directory.h"

#include <string>
#include <utility>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "platform/network/sockets.h"
#include "platform/processes/handles.h"
#include "platform/processes/process.h"
#include "platform/text/text.h"
#include "sysstate/codes.h"
#include "system/machine/installation.h"

namespace zar {
namespace {

constexpr DWORD betweenTries = 5000;  // milliseconds
constexpr DWORD triesInAMinute = 12;
constexpr int mostPorts = 5;

// The wanted one, or any for 0. 0 when it is taken.
std::uint16_t freePort(std::uint16_t wanted = 0) {
    using namespace winsock;
    const SOCKET socket = winsock::socket(Family::ipv4);
    if (socket == INVALID_SOCKET) return 0;
    Address address = Address::loopback(Family::ipv4, wanted);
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
    end();
}

void MountedDirectory::end() {
    if (input_) CloseHandle(std::exchange(input_, nullptr));
    if (!program_) return;
    if (startsDirectly()) TerminateProcess(program_, 0);
    CloseHandle(std::exchange(program_, nullptr));
}

// Somebody else may take a port that is free before the program does.
Rc MountedDirectory::mount(std::u16string_view database) {
    const LinuxPath path(database);
    if (database.empty() || path.error()) return rc::invalidParameter;
    for (int ports = 0; ports < mostPorts; ++ports) {
        const std::uint16_t port = freePort();
        if (port == 0) break;
        end();
        const Rc rc = serve(toUtf16(path.view()), port);
        if (rc != rc::directoryNotMounted || freePort(port) == port) return rc;
    }
    return rc::directoryNotMounted;
}

Rc MountedDirectory::serve(std::u16string_view database, std::uint16_t port) {
    const std::u16string number = toUtf16(std::to_string(port));
    const std::u16string own = psGetZarDir().value_or(u"");
    const std::u16string program = startsDirectly() ? u"dsamain.exe" : own + u"ntdsmount.exe";
    program_ = startReader(
        {.arguments = {program, u"-dbpath", std::u16string(database), u"-ldapPort", number}}, &input_);
    if (!program_) {
        ZAR_TRACE(TR_ACTIVEDIR, "ADAdaptor(): CreateProcess(%s) returned rc=%d\n", program, GetLastError());
        return rc::directoryNotMounted;
    }
    const DWORD minutes =
        testFlag(TEST_ADMOUNTWAIT) ? static_cast<DWORD>(testFlagNumber(TEST_ADMOUNTWAIT)) : 0;
    Rc rc = rc::directoryUnreachable;
    for (DWORD tries = (minutes ? minutes : 10) * triesInAMinute; tries > 0 && rc == rc::directoryUnreachable;
         --tries) {
        if (WaitForSingleObject(program_, betweenTries) == WAIT_OBJECT_0) {
            ZAR_TRACE(TR_ACTIVEDIR, "ADAdaptor(): The child process went bye-bye :(\n");
            return rc::directoryNotMounted;
        }
        rc = directory_.connect(u"ldap://localhost:" + number);
    }
    return rc;
}

}  // namespace zar
