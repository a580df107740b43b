// A backup or restore of a machine as people see it in the host's own tools: a task that tells what it does,
// gets messages, and can be cancelled there.
//
//     vmVSphereTaskStatus task;
//     (void)task.vmCreateCustomVSphereTask(machine.vmMoRefP, TaskType::backup, user);
//     if (task.checkForVSphereTaskCancel() == rc::cancelledAtHost) …
//
// Its calls come from several threads.
#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "base/threads/timers.h"
#include "vm/model/machine_records.h"

namespace zar {

namespace TaskType {
inline constexpr std::string_view restore = "restore_vm", backup = "backup_vm",
                                  scheduled = "backup_vm_scheduled";
}
enum class TaskMessage { info = 1, warning = 2, error = 3 };

class vmVSphereTaskStatus {
public:
    vmVSphereTaskStatus();

    // For a machine that is not known yet the host itself has the task. Old ones of ours are ended before.
    Rc vmCreateCustomVSphereTask(Reference vm, std::string_view type, const std::string& initiator);
    Rc setVSphereTaskDescription(const std::string& text);
    Rc vmAddVSphereTaskEventMsg(TaskMessage kind, std::u16string_view text);
    Rc setVSphereTaskState(std::int32_t state);  // host::taskState

    Rc checkForVSphereTaskCancel();  // rc::cancelledAtHost when somebody has cancelled it there
    Rc cancelVSphereTask();

    bool isCancelled() const;
    dsDurationTimer& refreshTimer() { return refresh_; }  // pops when the description is due again

    static Rc cancelVSphereTask(Reference task);
    static Rc vmCleanupCustomvSphereTasks();

private:
    mutable std::recursive_mutex mutex_;
    std::uint32_t refreshSeconds_;
    dsDurationTimer refresh_;
    bool cancelled_ = false;
    Reference task_ = nullptr;
};

}  // namespace zar
