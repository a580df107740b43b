// Which databases a Windows guest has, without a backup.
#include <algorithm>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "filedata/codes.h"
#include "platform/text/text.h"
#include "system/paths/file_removal.h"
#include "vm/guest/acm.h"
#include "vm/guest/codes.h"
#include "vm/guest/guest_commands.h"
#include "vm/guest/guest_credentials.h"
#include "vm/machine/codes.h"

namespace zar {
namespace {

constexpr const char *deleteScript = "DeleteVMScanFiles.bat", *reportProgram = "CheckEnv.exe";

bool isOneOf(Rc rc, std::initializer_list<int> codes) {
    return std::ranges::any_of(codes, [&](int code) { return rc == Rc(code); });
}
// The guest is gone, or is another one now.
bool endsScan(Rc rc) {
    return isOneOf(rc, {136, 6506, 115});
}

}  // namespace

Rc ACM::InitVMScan(const CredentialObject* credentials) {
    traceOn_ = zar::traceOn(TR_VMSCAN);
    isScan_ = true;
    if (const Rc rc = checkScanned(); rc.failed()) return rc;
    Secret password;
    std::string user;
    if (const Rc rc = findScanLogin(credentials, user, password); rc.failed()) {
        guestUnusable_ = true;
        return rc;
    }
    guest_ = tools_.makeGuest(machine_.vmMoRefP, user, password);
    marksGuest_ = tools_.makeGuest(machine_.vmMoRefP, user, password);
    Rc rc = CheckVMScanSupportedOS();
    if (rc.failed()) {
        guest_.reset();
        return rc;
    }
    rc = findFolders();
    guestUnusable_ = rc == rc::loginWrong;
    std::string programs64;
    if (rc.ok() && read("ProgramW6432", programs64).failed()) rc = rc::guestNotPrepared;
    if (rc.failed()) return rc;
    scripts_ = installation_ + u"vmscan";
    if (programs64.empty()) programs_ = scripts_;
    if (rc = MarkVMUsed(); rc.failed()) return rc == rc::guestTaken ? rc::guestNotMarked : rc;
    if (rc = CleanUpVMScan(true); endsScan(rc)) return rc;
    return ScanVM();
}

// The ring that another client handed over, by the machine's name and then by its datacenter's.
Rc ACM::findScanLogin(const CredentialObject* credentials, std::string& user, Secret& password) const {
    std::u16string vm(machine_.vmName.view()), datacenter(machine_.datacenter.view());
    StrUpr(vm);
    StrUpr(datacenter);
    const auto onRing = [&](std::u16string_view place) {
        CredentialObject::Credential found;
        if (!credentials || credentials->getPassword(vm, place, found).failed()) return false;
        if (found.userId.empty() || found.password.empty()) return false;
        user = found.userId.reveal();
        password = found.password;
        return true;
    };
    if (onRing({})) return {};
    StoredLogin login;
    std::u16string entry;
    // Who scans for nobody else has the logins that are stored here.
    if ((!credentials || testFlag(TEST_VMSCAN_ALLVM)) && GetGuestCredentials(vm, login, &entry).ok() &&
        (!credentials || entry != everyGuest)) {
        user = toUtf8(login.userId);
        password = login.password;
        return {};
    }
    if (onRing(datacenter)) return {};
    return credentials ? rc::loginWrong : rc::guestLoginMissing;
}

Rc ACM::checkScanned() const {
    const std::u16string_view name = machine_.guestFullName.view();
    const auto names = [&](std::u16string_view word) { return name.find(word) != npos; };
    if (isOldHost()) return rc::hostTooOld;
    if (!names(u"Windows") || names(u"Windows XP") || names(u"2003")) return rc::otherPlatform;
    if (machine_.isTemplate) return rc::machineIsTemplate;
    if (machine_.vmPowerState != host::powerState::on) return rc::machineNotRunning;
    if (StriCmp(machine_.toolsRunningState.view(), u"guestToolsRunning") != 0) return rc::toolsNotRunning;
    const std::u16string_view version = machine_.toolsVersionState.view();
    const bool isNew =
        StriCmp(version, u"guestToolsCurrent") == 0 || StriCmp(version, u"guestToolsSupportedNew") == 0;
    return isNew ? rc::success : rc::toolsTooOld;
}

Rc ACM::CheckVMScanSupportedOS() {
    std::string system;
    const Rc rc = guest_->ReadEnvironmentVariable("OS", system);
    if (rc == rc::guestLoginRefused) return rc::loginWrong;
    if (rc.failed() && rc != rc::guestUnprotected && rc != rc::notFound) return rc;
    if (rc.ok() && StriCmp(toUtf16(system), u"Windows_NT") == 0) return {};
    return machine_.guestFullName.view().find(u"Windows") == npos ? rc::guestUnprotected : rc::success;
}

// Unlike for a backup, a guest without applications is no failure.
Rc ACM::ScanVM() {
    const std::string name = "CheckEnv_vm_" + id_ + ".txt", report = inGuest(name);
    (void)shell({"IF", "EXIST", report, "DEL", "/F", report});
    Rc rc = put(installed(reportProgram), reportProgram);
    if (rc.ok()) rc = put(scripts_ + u'\\' + toUtf16(deleteScript), deleteScript);
    if (rc.ok()) rc = start(inGuest(reportProgram), guestCommand({report, "vmscan"}));
    if (rc.failed()) {
        (void)GetTraceFile({});
        return rc;
    }
    rc = fetch(report, local(name));
    if (rc.ok()) (void)PrintFileToTrace(name, false);
    if (rc.ok()) rc = ParseOutputFile(name);
    if (rc.ok() && !testFlag(TEST_VMSCAN_NO_CLEANUP)) (void)psFileRemove(local(name));
    return rc;
}

Rc ACM::CleanUpVMScan(bool beforeScan) {
    if (!guest_) return rc::invalidParameter;
    if (!ownsGuest_) {
        ZAR_TRACE(TR_VMSCAN, "ACM::CleanUpVMScan(): another client is scanning the guest\n");
        return {};
    }
    (void)guest_->CheckSession();
    if (beforeScan) {
        if (const Rc rc = put(scripts_ + u'\\' + toUtf16(deleteScript), deleteScript); rc.failed()) return rc;
    } else {
        isCleanedUp_ = true;
        mark_.end();
    }
    const Rc rc = start("cmd.exe", cmdParameters({inGuest(deleteScript)}));
    if (endsScan(rc)) return rc;
    return beforeScan ? rc::success : shell({"rmdir", "/S", "/Q", remoteDir_});
}

std::u16string ACM::GetAppsDetected() const {
    return toUtf16(report_.text);
}
std::u16string ACM::GetGuestGuid() const {
    return toUtf16(report_.guid);
}

}  // namespace zar
