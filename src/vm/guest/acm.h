// Makes the databases of a Windows guest consistent around a snapshot. It speaks with none of them: it brings
// its programs into the guest, starts and ends them there, watches a variable that they set, and takes
// everything away again.
//
//     ACM acm(machine, folder, tools);
//     rc = acm.Init({});                                  // 6503: this guest needs no such help
//     rc = acm.Freeze(); ... the snapshot ... rc = acm.Thaw();
//     rc = acm.Complete(true, false, session, &backup);
//     rc = acm.CleanUp(false);
//
// An application scan is the same without a backup: InitVMScan, GetAppsDetected, CleanUpVMScan.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "session/sign_on/credentials.h"
#include "vm/backup/guest_applications.h"
#include "vm/guest/guest_marks.h"
#include "vm/guest/guest_operations.h"
#include "vm/guest/guest_report.h"

namespace zar {

class SessionObject;

using MakeGuest =
    std::function<std::unique_ptr<GuestOperations>(Reference vm, std::string user, const Secret&)>;

// What all machines share.
struct AcmTools {
    GuestMarks& marks;
    MakeGuest makeGuest = [](Reference vm, std::string user, const Secret& password) {
        return std::make_unique<WsGuestOperations>(vm, std::move(user), password);
    };
    // The folders "vmkrvvss" and "vmscan" in it have the programs for guests. Empty: where this program is
    // installed.
    std::u16string installation = {};
};

// Whether the machines' host is so old that its guests get a script that is written for them.
bool isOldHost();

class ACM final : public GuestApplications {
public:
    ACM(const viEntry& machine, const MachineFolder& folder, const AcmTools& tools);
    ~ACM() override;
    ACM(const ACM&) = delete;
    ACM& operator=(const ACM&) = delete;

    Rc Init(const std::vector<std::string>& excludedDisks);
    Rc Freeze() override;
    Rc Thaw() override;
    Rc Complete(bool isGood, bool keepSqlLog, SessionObject* session, vmBackupData_t* backup) override;
    Rc CleanUp(bool beforeBackup) override;

    Rc InitVMScan(const CredentialObject* credentials);
    Rc CleanUpVMScan(bool beforeScan);

    std::uint64_t detected() const override { return report_.applications; }
    std::uint64_t isolated() const override { return appsProtected_; }
    std::u16string GetAppProtectionText() const override;
    std::u16string GetAppsDetected() const;
    std::u16string GetGuestGuid() const;

private:
    enum class SnapState { nothing, freezes, thawed, completes };

    // --- Each guest call ---
    Rc start(const std::string& program, const std::string& parameters, bool wait = true,
             std::int64_t* process = nullptr);
    Rc shell(std::initializer_list<std::string_view> words);
    Rc put(const std::u16string& file, const std::string& name);
    Rc fetch(const std::string& guestFile, const std::u16string& name);
    Rc read(const char* variable, std::string& value);
    Rc toldAs(Rc rc, std::string_view what) const;  // with a message

    std::string inGuest(std::string_view name) const { return remoteDir_ + '\\' + std::string(name); }
    std::u16string installed(std::string_view name) const;
    std::u16string local(std::string_view name) const;
    bool hasPrograms() const;

    // --- Before a backup ---
    Rc findFolders();
    Rc CheckSupportedOS();
    Rc MarkVMUsed();
    Rc PrepareVmkrvvssFile(const std::vector<std::string>& excludedDisks) const;
    Rc DeployFiles();
    Rc CheckVMEnv();
    Rc Register();
    Rc startProxy();
    Rc BuildDeleteScript(std::u16string& path) const;

    // --- Around the snapshot and behind it ---
    struct Expected {
        std::string_view text;
        Rc rc;
    };
    Rc MonitorVmEnv(std::initializer_list<Expected> expected);
    Rc TruncateSqlLogs();
    Rc fetchMetadata(SessionObject* session, vmBackupData_t& backup);

    // --- The report, and traces ---
    Rc ParseOutputFile(const std::string& name);
    void startMailboxHistory();
    Rc PrintFileToTrace(const std::string& name, bool remove) const;
    Rc GetTraceFile(const std::string& name);

    // --- Scans ---
    Rc findScanLogin(const CredentialObject* credentials, std::string& user, Secret& password) const;
    Rc checkScanned() const;
    Rc CheckVMScanSupportedOS();
    Rc ScanVM();

    const viEntry& machine_;
    const MachineFolder& folder_;
    const AcmTools& tools_;
    const std::string id_;  // makes names of files unique
    const std::u16string installation_;
    std::u16string programs_, scripts_;  // the second of a scan
    std::string remoteDir_, remoteSysDir_;

    std::unique_ptr<GuestOperations> guest_, marksGuest_;  // the second for the thread of the marks
    GuestReport report_;
    std::uint64_t appsProtected_ = 0;
    std::int64_t proxyPid_ = 0;
    bool traceOn_ = false, ownsGuest_ = false, isCleanedUp_ = false, guestUnusable_ = false, isScan_ = false;
    std::atomic<SnapState> snapState_ = SnapState::nothing;
    GuestMarks::Mark mark_;  // goes before what its renewal uses
};

// For the engine: backups of machines find it.
class AcmProtection final : public ApplicationProtection {
public:
    Rc begin(const viEntry& machine, const MachineFolder& folder,
             const std::vector<std::string>& excludedDisks,
             std::unique_ptr<GuestApplications>& guest) override;

private:
    GuestMarks marks_;
    const AcmTools tools_{marks_};
};

}  // namespace zar
