// Disks of virtual machines' backups that an agent mounts for another client, and files that it copies from
// them into the machines. The same records serve both ends.
//
//     MountRequest request{.action = MountAction::connectTargets, .targets = {{"web-20261224183000-7"}}};
//     MountAnswer answer;
//     Rc rc = askMounts(agent.line(), request, answer);
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "base/rc.h"
#include "base/secret.h"
#include "base/text/ds_date.h"
#include "c2c/agent_sign_on.h"
#include "session/sign_on/password_file.h"
#include "wire/vm_file_verbs.h"

namespace zar {

enum class MountAction : std::uint8_t {
    initiatorName = 2,
    connectTargets = 3,
    mountDevices = 5,
    unmount = 13,
    serviceStatus = 19,
    verifyDataMover = 20,
    authenticateUser = 21
};

struct MountTargetNews {
    std::string name, status = {}, error = {};
};
struct MountDevice {
    std::string name, type;
};
struct MountedVolume {
    std::string name;  // its folder, below the prefix
    std::string originalMountPoint = {}, device = {}, type = {}, status = {}, error = {};
};

struct MountRequest {
    MountAction action = MountAction::verifyDataMover;
    std::string targetPortal = {}, prefix = {};        // the folder that all lies in
    std::string exportParameter = {}, exportDir = {};  // with connectTargets the second is the person's tag
    std::vector<MountTargetNews> targets = {};
    std::vector<MountDevice> devices = {};
    std::vector<MountedVolume> volumes = {};
    std::string vmHost = {}, vmUserName = {};
    Secret vmUserPwd = {};
};

struct MountAnswer {
    Rc rc;  // the agent's
    std::string info, error;
    std::string initiatorName, serviceStatus, platform, computer, errorLog, prefix, exportParameter,
        authStatus;
    std::uint16_t exportRC = 0;
    std::vector<MountTargetNews> targets;
    std::vector<MountDevice> devices;
    std::vector<MountedVolume> volumes;
};

struct FileIntoMachine {
    std::uint32_t mountID = 0;
    std::string vmHost, userName;
    Secret password;
    std::string sourceFile;  // there
    std::string destFile;    // in the machine; empty: its old place
    std::uint16_t writeMode = 0;
};

struct FolderInMachine {
    std::string vmHost;
    char drive = 0;
    std::string folder;  // on it: "/Users/anna"
    StoredLogin login;   // in the machine
};
struct FileInMachine {
    std::string name;
    bool isFolder = false;
    std::uint64_t size = 0;
    dsDate created = {}, accessed = {}, written = {};
};

// --- Who asks ---

// rc::unexpected when the answer does not belong to it. rc::cannotTravel for names that can't travel.
Rc askMounts(CommObject& line, const MountRequest& request, MountAnswer& answer);
// The password travels only where nobody else reads it. `said` is the agent's word on it.
Rc askToCopyIntoMachine(CommObject& line, const FileIntoMachine& request, std::string& said);

// --- The agent's side ---

// For one visitor, as long as the session lasts.
class MachineMounts {
public:
    virtual ~MachineMounts() = default;
    virtual void answer(const MountRequest& request, MountAnswer& answer) = 0;
    // 6818 for a mount that this visitor has not asked for.
    virtual Rc copyIntoMachine(const FileIntoMachine& request, std::string& said) = 0;
    // A Windows machine's whose backup this visitor sees here; rc::noGuestShare for any other.
    virtual Rc listMachine(const FolderInMachine& folder, std::vector<FileInMachine>& files) = 0;

    // Whether the visitor still waits: a copy for one that has gone ends, and leaves nothing.
    std::function<bool()> isAwaited = [] { return true; };
};

// Without anybody who mounts, the agent says only who it is.
Rc answerMounts(CommObject& line, const verb::IcVMFileLevelRestore& request, MachineMounts* mounts);
Rc answerCopyIntoMachine(CommObject& line, const verb::DiFLRRestoreFile& request, MachineMounts* mounts);

}  // namespace zar
