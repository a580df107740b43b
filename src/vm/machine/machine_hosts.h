// Who has virtual machines: the host that this computer's library knows, and others that join. A run begins
// and ends with them; several runs at once share one way to the host.
//
//     MachineRun run;
//     if (Rc rc = run.vmBackupInit(options, MachineTask::query); rc.failed()) return rc;
//     VmList machines;
//     rc = run.vmGetVMList({u"web*"}, machines);
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/messages/message_number.h"
#include "base/rc.h"
#include "settings/current_options.h"
#include "vm/machine/machine_selection.h"
#include "vm/machine/work_folders.h"

namespace zar {

class HostLibrary;

enum class MachineTask : std::uint8_t { backup = 1, restore = 2, query = 3 };

// A kind of host. What it does not say, it can't do.
class MachineHost {
public:
    virtual ~MachineHost() = default;

    virtual bool isThere() const { return true; }
    virtual Rc begin(const clientOptions& options, MachineTask operation) = 0;
    virtual void tellWhyNot() const {}                                    // it has not begun
    virtual Rc list(const clientOptions& options, VmList& machines) = 0;  // all that it has
    virtual void end() {}
};

// The one that the library krvvisdk speaks with.
class LibraryHost : public MachineHost {
public:
    Rc begin(const clientOptions& options, MachineTask operation) override;
    void tellWhyNot() const override;
    Rc list(const clientOptions& options, VmList& machines) override;
    void end() override;

private:
    Rc load(HostLibrary& library);
    Rc connect(const clientOptions& options, HostLibrary& library);
    Rc fail(Rc rc, MessageNumber message, std::string said = {});

    std::optional<MessageNumber> whyNot_;
    std::string said_;  // by the host
};

// The hosts of this process.
class MachineHosts {
public:
    MachineHosts() : library_(&libraryHost_) {}

    // Who joins lives as long as this object.
    void join(MachineHost& library) { library_ = &library; }
    void joinFolders(MachineHost& folders) { folders_ = &folders; }

private:
    friend class MachineRun;

    LibraryHost libraryHost_;
    MachineHost* library_;
    MachineHost* folders_ = nullptr;  // machines that lie in folders of this computer
    std::mutex mutex_;
    unsigned users_ = 0;
    WorkFolders atWork_;
};

class MachineRun {
public:
    MachineRun() = default;
    ~MachineRun() { vmBackupEnd(); }
    MachineRun(const MachineRun&) = delete;
    MachineRun& operator=(const MachineRun&) = delete;

    // The first one settles what the options leave open; nobody changes them while others are at work. What
    // is missing is told.
    Rc vmBackupInit(std::shared_ptr<OptionSet> options, MachineTask operation);
    void vmBackupEnd();

    // rc::noMemory, rc::invalidParameter, or what the host says.
    Rc vmGetVMList(const VmSelection& selection, VmList& machines);

private:
    Rc beginHosts(MachineHosts& hosts);
    void endHosts();

    std::shared_ptr<OptionSet> options_;
    MachineTask operation_{};
    std::vector<MachineHost*> begun_;  // the computer's own first
    MachineHost* unanswered_ = nullptr;
};

// The machines that a restore names, without asking a host: "web db[NODE]".
Rc vmListOfNames(const clientOptions& options, std::u16string_view text, VmList& machines);

}  // namespace zar
