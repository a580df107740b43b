// The moment of a backup, and what follows a good one.
#include <chrono>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "platform/text/text.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "vm/backup/side_objects.h"
#include "vm/guest/acm.h"
#include "vm/guest/codes.h"
#include "vm/guest/guest_commands.h"
#include "vm/model/application_info.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr const char *stateVariable = "KRV_VM_SNAP_STATE", *clientProgram = "ProxyBAClient.exe",
                     *cutLog = "Trunc_SQL_Logs.txt";
constexpr std::uint64_t withMetadata = guestApp::anySql | guestApp::exchange2010 | guestApp::exchange2013;
constexpr std::uint64_t mostBytes = 1 << 30;  // of what a guest writes down
constexpr std::size_t mostFiles = 10000;

template <class... Inserts>
void tell(SessionObject* session, MessageNumber number, const Inserts&... inserts) {
    nlPrintf(number, inserts...);
    if (!session) return;
    const SessionLock lock(*session);
    (void)cuLogEvent(eventTo::machineLog | eventTo::server, session, number, inserts...);
}

}  // namespace

Rc ACM::Freeze() {
    if (testFlag(TEST_KRVVSSLEVEL2)) return {};
    // What a former backup has left there would count as the answer.
    std::string state;
    (void)start("cmd.exe", cmdParameters({"REG", "DELETE", "HKEY_CURRENT_USER\\Environment", "/v",
                                          stateVariable, "/f"}));
    if (guest_->ReadEnvironmentVariable(stateVariable, state).ok() &&
        state.find("Freeze succeeded") != state.npos)
        return rc::freezeFailed;
    // Another try: the thaw has ended it.
    if (proxyPid_ == 0 && startProxy().failed()) return rc::freezeFailed;
    snapState_ = SnapState::freezes;
    if (start(inGuest(clientProgram), " PreConsistency 1", false).failed()) return rc::freezeFailed;
    const Rc rc = MonitorVmEnv({{"Freeze succeeded", rc::success},
                                {"Freeze failed", rc::guestWritersFailed},
                                {"Freeze timeout", rc::guestWritersTimedOut}});
    return rc.ok() ? rc : rc::freezeFailed;
}

Rc ACM::Thaw() {
    if (testFlag(TEST_KRVVSSLEVEL2)) return {};
    const Rc ended = guest_->TerminateProcess(std::exchange(proxyPid_, 0));
    snapState_ = SnapState::thawed;
    if (ended.failed()) return rc::thawFailed;
    const Rc rc = MonitorVmEnv({{"thaw successful", rc::success},
                                {"thaw failed", rc::guestWritersFailed},
                                {"thaw timeout", rc::guestWritersTimedOut}});
    return rc.ok() ? rc : rc::thawFailed;
}

Rc ACM::MonitorVmEnv(std::initializer_list<Expected> expected) {
    using Clock = std::chrono::steady_clock;
    const auto end = Clock::now() + std::chrono::seconds(optGetCurrentOptions()->vmTimeout);
    std::optional<Clock::time_point> stillFrozen;
    while (true) {
        std::string state;
        if (const Rc rc = guest_->ReadEnvironmentVariable(stateVariable, state);
            rc.failed() && rc != rc::notFound)
            return rc;
        for (const Expected& one : expected)
            if (state.find(one.text) != state.npos) return one.rc;
        if (state.find("snapshot timeout") != state.npos) return rc::guestWritersTimedOut;
        const auto now = Clock::now();
        if (state.find("Freeze succeeded") != state.npos) {  // they don't begin to thaw
            if (!stillFrozen) stillFrozen = now;
            if (now - *stillFrozen > 10s) return rc::thawFailed;
        }
        if (now >= end) return rc::guestWritersTimedOut;
        if (const Rc rc = psThreadDelay(100ms); rc.failed()) return rc;
    }
}

// Logs that are cut hold what no other backup has, unless this one is good.
Rc ACM::Complete(bool isGood, bool keepSqlLog, SessionObject* session, vmBackupData_t* backup) {
    if (testFlag(TEST_KRVVSSLEVEL2)) return {};
    if (!guest_) return Rc(-1);
    if (!isGood) return {};
    (void)guest_->CheckSession();
    const Rc begun = start(inGuest(clientProgram), " PostSnapshot 1");
    snapState_ = SnapState::completes;
    if (begun.failed()) return rc::completionFailed;
    FirstFailure failure;
    if ((report_.applications & guestApp::anySql) && !keepSqlLog) failure.note(TruncateSqlLogs());
    if (backup && (report_.applications & withMetadata)) failure.note(fetchMetadata(session, *backup));
    return failure.result().ok() ? rc::success : rc::completionFailed;
}

Rc ACM::TruncateSqlLogs() {
    const std::string log = "KRV_SQL_" + id_ + ".log";
    if (const Rc rc = start("cmd.exe", cmdParameters({inGuest("KrvMSSqlLogTruncation.bat"),
                                                      traceOn_ ? inGuest(cutLog) : std::string()}));
        rc.failed())
        return rc;
    std::string state;
    if (const Rc rc = guest_->ReadEnvironmentVariable("KRV_VM_SQL_LOG_TRUNC_STAT", state); rc.failed())
        return rc;
    ZAR_TRACE(TR_VMKRVVSS, "ACM::TruncateSqlLogs(): '%s'\n", state);
    if (state != "All SQL logs truncated successfully") return rc::logsNotCut;
    if (!traceOn_) return {};
    const Rc rc = fetch(inGuest(cutLog), local(log));
    return rc.ok() ? PrintFileToTrace(log, true) : rc;
}

Rc ACM::fetchMetadata(SessionObject* session, vmBackupData_t& backup) {
    const std::u16string_view vm = machine_.vmName.view();
    std::vector<std::string> names;
    if (const Rc rc = guest_->ListDirectory(inGuest("manifest"), names); rc.failed()) return rc;
    if (names.size() > mostFiles) return rc::limitReached;
    std::uint64_t bytes = 0;
    for (const std::string& name : names) {
        std::uint64_t size = 0;
        Rc rc =
            isPlainGuestName(name) ? fetch(inGuest("manifest\\" + name), local(name)) : rc::invalidParameter;
        if (rc.ok() && psFileGetFileSize(local(name), size).ok() && (bytes += size) > mostBytes)
            rc = rc::limitReached;
        if (rc.ok()) continue;
        tell(session, 2114, vm);
        return rc;
    }
    const std::u16string file = local(toUtf8(appProtectionFile));
    VmApplicationInfo info;
    if (!psFileExists(file)) {
        tell(session, 14063, file, vm);
        return {};
    }
    if (const Rc rc = vmAppParseVMInfo(file, info); rc.failed()) return rc;
    std::size_t good = 0;
    for (const VmServerInstance& server : info.servers) {
        for (const std::string& text : vmAppBuildDatabaseStatusText(server)) tell(session, 2234, text);
        good += vmAppGetProtectableDatabases(server).size();
    }
    if (const Rc rc = vmBackupAcmObjects(backup, folder_.below(u"vmkrvvss"), names); rc.failed()) {
        tell(session, 2116, vm);
        return rc;
    }
    if (good > 0) appsProtected_ |= report_.applications & withMetadata;
    return {};
}

std::u16string ACM::GetAppProtectionText() const {
    return describeApplications(report_.applications, appsProtected_, nlMsgTextW(2237));
}

}  // namespace zar
