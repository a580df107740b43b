// What the engine does inside a running machine: it starts programs there and carries files in and out, with
// the rights of a login that the guest checks. It needs no network, but the guest's agent.
//
//     WsGuestOperations guest(vm, "anna", password);
//     rc = guest.CopyFileTo(u"C:\\tmp\\script", "/tmp/script");
//     rc = guest.StartProgram("/bin/sh", "/tmp/script", "", true, process);
//
// Guest paths are written as the guest writes them. Names that a guest lists become names here only when they
// are plain ones. One call at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/secret.h"
#include "settings/current_options.h"
#include "vm/guest/guest_files.h"
#include "vm/machine/machine_hosts.h"
#include "vm/model/host_functions.h"

namespace zar {

// As much of it as files take that go into a machine.
class GuestScripts {
public:
    virtual ~GuestScripts() = default;

    // A text for the guest's shell, which finds the words as $1 and so on.
    virtual Rc runScript(std::string_view script, std::vector<std::string_view> words,
                         std::int32_t& exitCode) = 0;
    virtual Rc CopyFileTo(std::u16string_view localSource, const std::string& guestDestination) = 0;
    virtual Rc CopyFileFrom(const std::string& guestSource, std::u16string_view localDestination) = 0;
};

class GuestOperations : public GuestScripts {
public:
    GuestOperations(std::string user, const Secret& password) : user_(std::move(user)), password_(password) {}

    // By its name, or by the number that StartProgram has given. rc::guestProcessMissing when there is none.
    virtual Rc TerminateProcess(const std::string& name) = 0;
    virtual Rc TerminateProcess(std::int64_t process) = 0;
    // The parameters are words as people write them, with quotes around those with blanks; no shell sees
    // them.
    virtual Rc StartProgram(const std::string& command, const std::string& parameters,
                            const std::string& directory, bool wait, std::int64_t& process) = 0;
    // The whole tree, up to the limits below.
    virtual Rc RCopyFilesFromDir(const std::string& guestDirectory, std::u16string_view localDirectory) = 0;
    virtual Rc ReadEnvironmentVariable(const std::string& name, std::string& value) = 0;
    virtual Rc CheckSession() = 0;
    // rc::guestProcessRuns while it runs.
    virtual Rc GetProcessExitCode(std::int64_t process, std::int32_t& exitCode) = 0;
    Rc runScript(std::string_view script, std::vector<std::string_view> words,
                 std::int32_t& exitCode) override;
    virtual Rc DirectoryExists(const std::string& path, bool& exists) = 0;
    // Its files; -1 when it has none. And its folders.
    virtual Rc ListDirectory(const std::string& path, std::vector<std::string>& names) = 0;
    virtual Rc ListDirectoryEx(const std::string& path, std::vector<std::string>& names) = 0;

protected:
    const std::string user_;
    const Secret password_;
};

class WsGuestOperations : public GuestOperations {
public:
    WsGuestOperations(Reference vm, std::string user, const Secret& password)
        : GuestOperations(std::move(user), password), vm_(vm) {}
    // The machine of this name, in whatever case; or rc::machineMissing: nothing can be done then.
    WsGuestOperations(const std::shared_ptr<OptionSet>& options, std::u16string_view vmName, std::string user,
                      const Secret& password, Rc& rc);

    Rc TerminateProcess(const std::string& name) override;
    Rc TerminateProcess(std::int64_t process) override;
    Rc StartProgram(const std::string& command, const std::string& parameters, const std::string& directory,
                    bool wait, std::int64_t& process) override;
    Rc CopyFileTo(std::u16string_view localSource, const std::string& guestDestination) override;
    Rc CopyFileFrom(const std::string& guestSource, std::u16string_view localDestination) override;
    Rc RCopyFilesFromDir(const std::string& guestDirectory, std::u16string_view localDirectory) override;
    Rc ReadEnvironmentVariable(const std::string& name, std::string& value) override;
    Rc CheckSession() override;
    Rc GetProcessExitCode(std::int64_t process, std::int32_t& exitCode) override;
    Rc DirectoryExists(const std::string& path, bool& exists) override;
    Rc ListDirectory(const std::string& path, std::vector<std::string>& names) override;
    Rc ListDirectoryEx(const std::string& path, std::vector<std::string>& names) override;

private:
    Rc copyPacked(const std::string& guestDirectory, std::u16string_view localDirectory);
    Rc copyTree(const std::string& guestDirectory, const std::u16string& localDirectory, int depth,
                std::uint64_t& room);
    Rc list(const std::string& path, const char* type, std::vector<std::string>& names);

    std::unique_ptr<MachineRun> run_;  // that has found the machine
    Reference vm_ = nullptr;
};

}  // namespace zar
