/*
 * Answers the Windows calls for services and for the event log. Cluster services are the only ones
 * that can be opened: OpenServiceW checks that one is there and gives a handle of a type that
 * tells QueryServiceStatus how to answer. Starting and stopping go by name to the cluster code and
 * need no handle. Events take another path: RegisterEventSourceW keeps the source's name, and
 * ReportEventW builds one line from it for the log file and sends the texts alone to syslog.
 */
#include "platform/processes/services.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "platform/cluster/described_cluster.h"
#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/machine.h"
#include "platform/processes/handles.h"
#include "platform/security/accounts.h"
#include "platform/snapshots/programs_now.h"
#include "platform/text/unicode.h"
#include "platform/time.h"

namespace zar {
namespace {

class ServiceManager : public KernelObject {
public:
    // Null and empty both mean this machine.
    explicit ServiceManager(const WCHAR* machine) : machine(machine ? machine : u"") {}
    const std::u16string machine;
};

// Those of clusters are the only ones that may be here.
class ClusterServiceHandle : public KernelObject {
public:
    explicit ClusterServiceHandle(std::u16string machine) : machine(std::move(machine)) {}
    const std::u16string machine;
};
class OtherClusterHandle : public KernelObject {};

bool isClusterService(const WCHAR* name) {
    return name && std::u16string_view(name) == u"clussvc";
}

// That of the other cluster product is a program of root's, where the product has its configuration.
bool runsOtherCluster(const WCHAR* name) {
    const char* const home = std::getenv("VCS_HOME");
    const bool isInstalled = (home && *home) || access("/etc/VRTSvcs/conf/config", F_OK) == 0;
    // The cheap checks come before the list of all processes is read, which happens only for this
    // one name on a computer that has the product.
    if (!name || std::u16string_view(name) != u"had" || !isInstalled) return false;
    ProgramsNow now;
    return std::ranges::any_of(now.all(), [](const ProgramsNow::Program& program) {
        struct stat facts;
        // The owner of the folder in /proc is the user that the process runs as, so a program of
        // the same name that another user has started doesn't count. One that has ended meanwhile
        // fails in stat and is passed over.
        return program.name == "had" && stat(("/proc/" + program.process).c_str(), &facts) == 0 &&
               facts.st_uid == 0;
    });
}

class EventSource : public KernelObject {
public:
    explicit EventSource(const WCHAR* name) : name(toUtf8(name)) {}
    const std::string name;
};

const char* nameOf(WORD type) {
    return type == EVENTLOG_ERROR_TYPE ? "error" : type == EVENTLOG_WARNING_TYPE ? "warning" : "information";
}

void appendOnOneLine(std::string& line, std::u16string_view text) {
    std::u16string flat(text);
    // Line breaks and tabs are below 0x20, so "one\ntwo" becomes "one two" and a record can't be
    // split in two.
    for (char16_t& unit : flat)
        if (unit < 0x20) unit = u' ';
    line += toUtf8(flat);
}

constexpr off_t fullLog = 4 << 20;

bool isFull(const std::string& log) {
    struct stat facts;
    return stat(log.c_str(), &facts) == 0 && facts.st_size >= fullLog;
}

// One write, so that records of several processes don't mix. A full log becomes the old
// one, and the old one before it goes.
bool appendLine(const std::string& line) {
    const Machine* machine = current<Machine>();
    if (!machine) return failWith(ERROR_NOT_SUPPORTED);
    const std::string path = machine->file("events.log");
    if (isFull(path)) {
        // Another process may have moved the full log away while this one waited for the lock.
        // Without the second look, the new log with its few lines would replace the old one, and
        // the records just saved there would be lost.
        const Descriptor others = lockOf(path);
        if (isFull(path)) rename(path.c_str(), machine->file("events.old.log").c_str());
    }
    // Opened only after the renaming, so that the line goes to the new file. O_APPEND puts it at
    // the end even when others write at the same time.
    const Descriptor log(open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0640));
    return log.open() && write(log.number(), line.data(), line.size()) == static_cast<ssize_t>(line.size())
               ? true
               : failWithErrno();
}

}  // namespace
}  // namespace zar

SC_HANDLE OpenSCManagerW(const WCHAR* machine, const WCHAR*, DWORD) {
    return zar::openHandle(std::make_shared<zar::ServiceManager>(machine));
}

SC_HANDLE OpenServiceW(SC_HANDLE manager, const WCHAR* name, DWORD) {
    const auto* const asked = zar::objectOf<zar::ServiceManager>(manager);
    if (!asked) return nullptr;
    DWORD state = 0;
    // The state itself is dropped here; it only matters that it could be told. QueryServiceStatus
    // asks again.
    if (zar::isClusterService(name) && zar::clusterServiceState(asked->machine.c_str(), state) == 0)
        return zar::openHandle(std::make_shared<zar::ClusterServiceHandle>(asked->machine));
    // The other cluster is looked for among the processes of this computer, so a named machine
    // never gets it.
    if (asked->machine.empty() && zar::runsOtherCluster(name))
        return zar::openHandle(std::make_shared<zar::OtherClusterHandle>());
    SetLastError(name && *name ? ERROR_SERVICE_DOES_NOT_EXIST : ERROR_INVALID_NAME);
    return nullptr;
}

BOOL QueryServiceStatus(SC_HANDLE service, SERVICE_STATUS* status) {
    *status = {};
    if (zar::objectOf<zar::OtherClusterHandle>(service)) {
        status->dwCurrentState = SERVICE_RUNNING;
        return TRUE;
    }
    const auto* const known = zar::objectOf<zar::ClusterServiceHandle>(service);
    if (!known) return FALSE;
    // The handle keeps just the machine's name, so each query gets the state of that moment.
    const DWORD error = zar::clusterServiceState(known->machine.c_str(), status->dwCurrentState);
    return error ? zar::failWith(error) : TRUE;
}

BOOL CloseServiceHandle(SC_HANDLE handle) {
    return CloseHandle(handle);
}

BOOL IsServiceStarted(const WCHAR*, const WCHAR*) {
    return FALSE;
}

BOOL IsServiceInstalled(const WCHAR*, const WCHAR*, BOOL& installed) {
    // That the service is absent is a sure answer, so the call succeeds with FALSE in `installed`.
    installed = FALSE;
    return TRUE;
}

BOOL StartSvc(const WCHAR* computer, const WCHAR* service, DWORD& error) {
    error = zar::isClusterService(service) ? zar::switchClusterService(computer, true)
                                           : ERROR_SERVICE_DOES_NOT_EXIST;
    return error == 0;
}

BOOL StopSvc(const WCHAR* computer, const WCHAR* service, DWORD& error) {
    error = zar::isClusterService(service) ? zar::switchClusterService(computer, false)
                                           : ERROR_SERVICE_DOES_NOT_EXIST;
    return error == 0;
}

BOOL krvEnumDependentServices(const WCHAR*, const WCHAR*, std::vector<DependentService>& found,
                              DWORD& error) {
    found.clear();
    error = ERROR_SERVICE_DOES_NOT_EXIST;
    return FALSE;
}

HANDLE RegisterEventSourceW(const WCHAR*, const WCHAR* source) {
    return zar::openHandle(std::make_shared<zar::EventSource>(source));
}

BOOL DeregisterEventSource(HANDLE log) {
    // The type is checked first, so that a handle of another kind is refused and stays open.
    return zar::objectOf<zar::EventSource>(log) && CloseHandle(log);
}

BOOL ReportEventW(HANDLE log, WORD type, WORD, DWORD identifier, const BYTE* user, WORD textCount, DWORD,
                  const WCHAR* const* texts, const void*) {
    const auto* source = zar::objectOf<zar::EventSource>(log);
    if (!source) return FALSE;
    SYSTEMTIME now;
    GetLocalTime(&now);
    char start[64];
    std::snprintf(start, sizeof start, "%04d-%02d-%02d %02d:%02d:%02d", now.wYear, now.wMonth, now.wDay,
                  now.wHour, now.wMinute, now.wSecond);
    // `line` is for the file and begins with the time; `said` has only the texts and goes to
    // syslog too.
    std::string line = start, said;
    // The buffer can be used again, since `line` has its own copy of the time.
    std::snprintf(start, sizeof start, " %s 0x%08X ", zar::nameOf(type), identifier);
    line += " " + source->name + start;
    // A SID is as long as its second byte says.
    const auto sid = user ? zar::Sid::parse({user, 8 + 4u * user[1]}) : std::nullopt;
    // The user shows as "-" when none was given, when the SID can't be read or when no account has
    // it.
    const auto account = sid ? zar::accountBySid(*sid) : std::nullopt;
    line += account ? zar::toUtf8(account->name) : "-";
    for (WORD i = 0; i < textCount; ++i) {
        said += i ? " | " : "";
        zar::appendOnOneLine(said, texts[i]);
    }
    if (textCount > 0) line += ": " + said;
    // The texts are passed as an argument, not as the format, since a percent sign in them would
    // otherwise be taken for a directive.
    syslog(type == EVENTLOG_ERROR_TYPE     ? LOG_ERR
           : type == EVENTLOG_WARNING_TYPE ? LOG_WARNING
                                           : LOG_INFO,
           "%s", said.c_str());
    return zar::appendLine(line + "\n");
}
