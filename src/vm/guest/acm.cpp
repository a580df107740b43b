#include "vm/guest/acm.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iostream>

#include "base/codes.h"
#include "base/files/config_lines.h"
#include "base/files/files.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "options/statements/statement_matching.h"
#include "platform/names/path_map.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "system/machine/installation.h"
#include "system/paths/file_removal.h"
#include "vm/backup/codes.h"
#include "vm/guest/codes.h"
#include "vm/guest/guest_commands.h"
#include "vm/guest/guest_credentials.h"
#include "vm/machine/machine_entry.h"
#include "vm/model/codes.h"
#include "vm/model/host_functions.h"
#include "vm/restore/codes.h"

namespace zar {
namespace {

constexpr std::u16string_view staging = u"vmkrvvss";
constexpr const char *settingsFile = "vmkrvvss.ini", *deleteScript = "DeleteACMFiles.bat",
                     *markProgram = "BackupMon.exe", *reportProgram = "CheckEnv.exe",
                     *proxyProgram = "DummyBAProxy.exe";
constexpr const char* deployed[] = {proxyProgram,         "ProxyBAClient.exe",         "ProxyBAServer.exe",
                                    "KrvVmwareDpVSS.dll", "KrvMSSqlLogTruncation.bat", "register_app.vbs",
                                    reportProgram};

std::u16string folderOf(const AcmTools& tools) {
    std::u16string folder = tools.installation;
    if (folder.empty()) folder = psGetGuestProgramDir();
    if (!folder.ends_with(u'\\')) folder += u'\\';
    return folder;
}

// Logins that a guest refuses, or can't check, are no reason to try anything else there.
Rc loginResult(Rc rc) {
    return rc == rc::guestLoginRefused ? rc::loginWrong : rc == rc::loginNotTried ? rc::guestUncheckable : rc;
}

}  // namespace

bool isOldHost() {
    constexpr int firstNew = 5;
    const VimBinding* const host = vimP();
    if (!host || !host->serviceContent || !host->serviceContent->about) return false;
    const std::string& version = host->serviceContent->about->apiVersion;  // "4.1"
    return !version.empty() && std::atoi(version.c_str()) < firstNew;
}

ACM::ACM(const viEntry& machine, const MachineFolder& folder, const AcmTools& tools)
    : machine_(machine),
      folder_(folder),
      tools_(tools),
      id_(toUtf8(machine.uuid.view().substr(0, 10))),
      installation_(folderOf(tools)),
      programs_(installation_ + u"vmkrvvss") {
    (void)folder_.make(staging);
}

// Whatever went wrong before: the databases go on, and the guest is as it was.
ACM::~ACM() {
    if (snapState_ == SnapState::freezes) (void)Thaw();
    if (guest_ && !guestUnusable_ && !isCleanedUp_) (void)(isScan_ ? CleanUpVMScan(false) : CleanUp(false));
    mark_.end();
}

// --- Each guest call ---

Rc ACM::start(const std::string& program, const std::string& parameters, bool wait, std::int64_t* process) {
    std::int64_t unused = 0;
    return guest_->StartProgram(program, parameters, remoteDir_, wait, process ? *process : unused);
}

Rc ACM::shell(std::initializer_list<std::string_view> words) {
    std::int64_t unused = 0;
    const std::string parameters = cmdParameters(words);
    return toldAs(guest_->StartProgram("cmd.exe", parameters, {}, true, unused), "cmd.exe " + parameters);
}

Rc ACM::put(const std::u16string& file, const std::string& name) {
    const Rc rc = guest_->CopyFileTo(file, inGuest(name));
    if (rc.failed()) nlPrintf(9415, file, inGuest(name), machine_.vmName.view(), rc);
    return rc;
}

Rc ACM::fetch(const std::string& guestFile, const std::u16string& name) {
    const Rc rc = guest_->CopyFileFrom(guestFile, name);
    ZAR_TRACE(TR_VMKRVVSS, "ACM: '%s' copied to '%s', rc = %d\n", guestFile, name, rc);
    return rc;
}

Rc ACM::read(const char* variable, std::string& value) {
    return toldAs(guest_->ReadEnvironmentVariable(variable, value), variable);
}

Rc ACM::toldAs(Rc rc, std::string_view what) const {
    if (rc.failed()) nlPrintf(9494, what, machine_.vmName.view(), rc);
    return rc;
}

std::u16string ACM::installed(std::string_view name) const {
    return programs_ + u'\\' + toUtf16(name);
}
std::u16string ACM::local(std::string_view name) const {
    return folder_.below(staging) + u'\\' + toUtf16(name);
}

// Those that make databases stand still come from whoever has machines for them.
bool ACM::hasPrograms() const {
    return psFileExists(installed(markProgram)) && psFileExists(installed(deleteScript)) &&
           std::ranges::all_of(deployed, [&](const char* name) { return psFileExists(installed(name)); });
}

// --- Before a backup ---

Rc ACM::Init(const std::vector<std::string>& excludedDisks) {
    constexpr int lastWithout = 2003;
    traceOn_ = zar::traceOn(TR_VMKRVVSS);
    const GuestFamily family = vmGetGuestOsFamily(machine_);
    if (family == GuestFamily::windows && vmGetGuestYear(machine_) <= lastWithout)
        return rc::guestUnprotected;
    if (family == GuestFamily::linuxOnes || !hasPrograms()) return rc::guestUnprotected;
    StoredLogin login;
    if (GetGuestCredentials(machine_.vmName.view(), login).failed())
        return family == GuestFamily::windows ? rc::guestLoginMissing : rc::guestUnprotected;
    guest_ = tools_.makeGuest(machine_.vmMoRefP, toUtf8(login.userId), login.password);
    marksGuest_ = tools_.makeGuest(machine_.vmMoRefP, toUtf8(login.userId), login.password);
    Rc rc = loginResult(CheckSupportedOS());
    if (rc.ok()) rc = findFolders();
    guestUnusable_ = rc == rc::loginWrong || rc == rc::guestUncheckable;
    if (rc.ok()) rc = MarkVMUsed();
    if (rc.failed()) return rc;

    rc = CleanUp(true);
    if (rc.ok()) rc = folder_.make(staging);
    if (rc.ok()) rc = PrepareVmkrvvssFile(excludedDisks);
    if (rc.ok()) rc = DeployFiles();
    if (rc.failed()) return rc == rc::guestUnprotected ? rc : rc::guestNotPrepared;
    if (rc = CheckVMEnv(); rc.failed()) return rc;
    return Register().ok() ? rc::success : rc::guestNotPrepared;
}

Rc ACM::CheckSupportedOS() {
    std::string system, processor;
    const Rc rc = guest_->ReadEnvironmentVariable("OS", system);
    if (rc.failed() && rc != rc::guestUnprotected && rc != rc::notFound) return rc;
    if (rc.ok() && StriCmp(toUtf16(system), u"Windows_NT") == 0 &&
        guest_->ReadEnvironmentVariable("PROCESSOR_ARCHITECTURE", processor).ok() &&
        StriCmp(toUtf16(processor), u"AMD64") == 0)
        return {};
    const std::u16string_view name = machine_.guestFullName.view();
    const bool isKnown =
        std::ranges::all_of(std::initializer_list<std::u16string_view>{u"Windows", u"2008", u"64-bit"},
                            [&](auto word) { return name.find(word) != npos; });
    return isKnown ? rc::success : rc::guestUnprotected;
}

Rc ACM::findFolders() {
    const std::string wanted = testFlagText(TEST_VMKRVVSSDIR);
    std::string folder, drive;
    if (testFlag(TEST_VMKRVVSSDIR) && !wanted.empty()) {
        remoteDir_ = wanted;
    } else {
        const Rc rc = loginResult(guest_->ReadEnvironmentVariable("TEMP", folder));
        if (rc == rc::loginWrong || rc == rc::guestUncheckable) return rc;
        if (toldAs(rc, "ReadEnvironmentVariable").failed()) return isScan_ ? rc : rc::guestNotPrepared;
        remoteDir_ = (folder.empty() ? "C:\\TEMP" : folder) + (isScan_ ? "\\KRVSCAN" : "\\KRV");
    }
    if (const Rc rc = read("SystemDrive", drive); rc.failed()) return isScan_ ? rc : rc::guestNotPrepared;
    remoteSysDir_ = (drive.empty() ? "C:" : drive) + "\\Windows\\system32";
    return isGuestFolder(remoteDir_) && isGuestFolder(remoteSysDir_) ? rc::success : rc::guestNotPrepared;
}

// Another computer that works in the guest has marked it, and its files stay.
Rc ACM::MarkVMUsed() {
    bool exists = false;
    if (Rc rc = toldAs(guest_->DirectoryExists(remoteDir_, exists), "DirectoryExists"); rc.failed())
        return rc;
    const std::string folder = isScan_ ? remoteDir_ : inGuest("manifest");
    if (!exists)
        if (const Rc rc = shell({"mkdir", folder}); rc.failed()) {
            nlPrintf(9416, folder, rc);
            return rc;
        }
    if (const Rc rc = put(installed(markProgram), markProgram); rc.failed()) {
        ownsGuest_ = !exists;  // the folder is ours, and goes
        return rc;
    }
    const char* const mark = isScan_ ? "MarkVMInUseForScan" : "MarkVMInUse";
    std::int64_t process = 0;
    std::int32_t exitCode = 0;
    Rc rc = start(inGuest(markProgram), mark, true, &process);
    if (rc.ok() && guest_->GetProcessExitCode(process, exitCode).ok() && exitCode != 0) rc = rc::guestTaken;
    if (toldAs(rc, inGuest(markProgram) + ' ' + mark).failed()) return rc::guestTaken;
    ownsGuest_ = true;
    // Nothing runs in a guest that stands still.
    const char* const renewal = isScan_ ? "UpdateVMStillInUseForScan" : "UpdateVMStillInUse";
    return tools_.marks.keep(
        [this, renewal] {
            if (!isScan_ && (snapState_ == SnapState::nothing || snapState_ == SnapState::freezes)) return;
            std::int64_t unused = 0;
            (void)marksGuest_->CheckSession();
            const auto renew = [&] {
                return marksGuest_->StartProgram(inGuest(markProgram), renewal, remoteDir_, false, unused);
            };
            if (renew() == rc::fileInUse) (void)renew();
        },
        mark_);
}

Rc ACM::PrepareVmkrvvssFile(const std::vector<std::string>& excludedDisks) const {
    const LinuxPath path(local(settingsFile));
    std::ofstream file{std::string(path.view())};
    file << "trace:" << (traceOn_ ? "yes" : "no") << '\n';
    const Options options = optGetCurrentOptions();
    const std::string services =
        options->inclExcl ? toUtf8(mxGetVmSysServiceExcludes(*options->inclExcl)) : "";
    for (std::size_t at = 0, end; (end = services.find(',', at)) != services.npos; at = end + 1)
        if (end > at) file << "exclude:" << services.substr(at, end - at) << " \n";
    for (const std::string& disk : excludedDisks) file << "exclude.vmdisk:" << disk << " \n";
    return file.flush() ? rc::success : rc::writeFailed;
}

Rc ACM::DeployFiles() {
    for (const char* const name : deployed)
        if (const Rc rc = put(installed(name), name); rc.failed()) return rc;
    return put(local(settingsFile), settingsFile);
}

Rc ACM::Register() {
    const auto step = [&](const std::string& program, const std::string& parameters) {
        const Rc rc = start(program, parameters);
        if (rc.failed()) nlPrintf(9411, program + ' ' + parameters, rc);
        return rc;
    };
    const std::string place = isOldHost() ? remoteDir_ + '\\' : "";
    if (const Rc rc = step(isOldHost() ? "c:\\windows\\system32\\cscript.exe" : "cscript.exe",
                           guestCommand({place + "register_app.vbs", "-register", "XR_VSS",
                                         place + "KrvVmwareDpVSS.dll", "XR_VSS"}));
        rc.failed())
        return rc;
    if (const Rc rc = step("cmd.exe", cmdParameters({inGuest("ProxyBAServer.exe"), "/RegServer"}));
        rc.failed())
        return rc;
    return startProxy();
}

// While it runs, the databases stand still once they are asked to.
Rc ACM::startProxy() {
    const Rc rc = start(inGuest(proxyProgram), {}, false, &proxyPid_);
    if (rc.failed()) nlPrintf(9411, inGuest(proxyProgram), rc);
    return rc;
}

// --- The end ---

Rc ACM::CleanUp(bool beforeBackup) {
    if (!guest_) return rc::invalidParameter;
    if (!ownsGuest_) {
        ZAR_TRACE(TR_VMKRVVSS, "ACM::CleanUp(): another client is backing up the guest\n");
        return {};
    }
    (void)guest_->CheckSession();
    if (beforeBackup) {
        std::u16string script = installed(deleteScript);
        if (isOldHost())
            if (const Rc rc = BuildDeleteScript(script); rc.failed()) return rc;
        if (const Rc rc = put(script, deleteScript); rc.failed()) return rc;
    } else {
        isCleanedUp_ = true;
        mark_.end();
    }
    const bool savesGuest = testFlag(TEST_VMBACKUP_SAVE_GUEST);
    (void)start("cmd.exe", cmdParameters({inGuest(deleteScript), savesGuest ? "VMBACKUP_SAVE_GUEST" : "",
                                          "1>>", inGuest("DeleteACMFiles.log"), "2>&1"}));
    if (!beforeBackup) {
        for (const char* const log : {"", "DeleteACMFiles.log", "register_app.log"}) (void)GetTraceFile(log);
        const Rc rc = savesGuest ? shell({"del", inGuest("BackupHeartBeat.txt")})
                                 : shell({"rmdir", "/S", "/Q", remoteDir_});
        if (rc.failed()) return rc;
    }
    return testFlag(TEST_VMBACKUP_SAVE_LOCAL) ? rc::success : folder_.remove(staging);
}

Rc ACM::BuildDeleteScript(std::u16string& path) const {
    std::string text;
    const auto line = [&](std::initializer_list<std::string_view> words) {
        text += guestCommand(words) + '\n';
    };
    for (const char* const name : {proxyProgram, "ProxyBAClient.exe", "ProxyBAServer.exe", reportProgram})
        line({remoteSysDir_ + "\\taskkill.exe", "/IM", name, "/T", "/F"});
    line({inGuest("ProxyBAServer.exe"), "/UnRegServer"});
    line({remoteSysDir_ + "\\cscript.exe", inGuest("register_app.vbs"), "-unregister", "XR_VSS"});
    if (!testFlag(TEST_VMBACKUP_SAVE_GUEST)) {
        for (const char* const name : {"KrvMSSqlLogTruncation.bat", "register_app.vbs", "KrvVmwareDpVSS.dll",
                                       proxyProgram, "ProxyBAClient.exe", "ProxyBAServer.exe", reportProgram})
            line({"del", "/F", inGuest(name)});
        line({"del", "/F", inGuest("VmwareDpVSS*.sf")});
    }
    for (const char* const name : {"KRV_VM_SNAP_STATE", "KRV_VM_SQL_LOG_TRUNC_STAT"})
        line({"REG", "DELETE", "HKEY_CURRENT_USER\\Environment", "/v", name, "/f"});
    line({"REG", "DELETE", "HKEY_LOCAL_MACHINE\\SOFTWARE", "/v", "KRV_VM_LOG", "/f"});

    path = local("temp" + id_);
    const LinuxPath file(path);
    std::ofstream out{std::string(file.view())};
    return out << text && out.flush() ? rc::success : rc::writeFailed;
}

// --- What the guest reports ---

Rc ACM::CheckVMEnv() {
    const std::string name = "CheckEnv_vm_" + id_ + ".txt";
    if (start(inGuest(reportProgram), guestCommand({inGuest(name)})).failed() ||
        fetch(inGuest(name), local(name)).failed() || PrintFileToTrace(name, false).failed() ||
        ParseOutputFile(name).failed())
        return rc::guestNotPrepared;
    (void)psFileRemove(local(name));
    startMailboxHistory();
    return report_.applications & ~guestApp::directory ? rc::success : rc::guestUnprotected;
}

Rc ACM::ParseOutputFile(const std::string& name) {
    const Rc rc = readGuestReport(local(name), report_);
    if (rc.failed() || !testFlag(TEST_VMKRVVSS_SHOW_DISKMAP)) return rc;
    ConfigFile file;
    if (file.open(local(name)).failed()) return rc::notFound;
    while (const auto line = file.nextLine())
        if (line->find(u"HardDisk") != npos) std::cout << toUtf8(*line) << '\n';
    return {};
}

void ACM::startMailboxHistory() {
    constexpr int firstWithHistory = 713;
    if (report_.mailboxClient.empty() || !optGetCurrentOptions()->vmBackupMailboxHistory) return;
    std::int64_t unused = 0;
    const Rc rc =
        guest_->StartProgram(report_.mailboxClient + "\\wardelexcc.exe",
                             " backup * full /UpdateMailboxInfoOnly", report_.mailboxClient, false, unused);
    const bool isGood = rc.ok() && report_.mailboxClientLevel >= firstWithHistory;
    nlPrintf(isGood ? MessageNumber(2199) : MessageNumber(6587), machine_.vmName.view());
}

Rc ACM::PrintFileToTrace(const std::string& name, bool remove) const {
    ConfigFile file;
    if (file.open(local(name)).failed()) return rc::notFound;
    ZAR_TRACE(TR_VMKRVVSS, "Contents of file: %s\n", name);
    while (const auto line = file.nextLine()) ZAR_TRACE(TR_VMKRVVSS, "*** %s\n", *line);
    ZAR_TRACE(TR_VMKRVVSS, "End of file: %s\n", name);
    return remove ? psFileRemove(local(name)) : rc::success;
}

// Without a name that of the component itself.
Rc ACM::GetTraceFile(const std::string& name) {
    if (!traceOn_) return {};
    const std::string here = name.empty() ? "KRVVmwareDpVSS_" + id_ + ".log" : name;
    const Rc rc = fetch(inGuest(name.empty() ? "vmkrvvss_0.sf" : name), local(here));
    return rc.ok() ? PrintFileToTrace(here, true) : rc;
}

// --- For the engine ---

Rc AcmProtection::begin(const viEntry& machine, const MachineFolder& folder,
                        const std::vector<std::string>& excludedDisks,
                        std::unique_ptr<GuestApplications>& guest) {
    auto acm = std::make_unique<ACM>(machine, folder, tools_);
    const Rc rc = acm->Init(excludedDisks);
    if (rc.ok()) guest = std::move(acm);
    return rc;
}

}  // namespace zar
