// What people see of a backup or restore. libvirt has no list of tasks: texts go to the log, and who ends the
// machine's job with libvirt's tools cancels the task.
#include <array>
#include <chrono>
#include <map>
#include <mutex>
#include <numeric>

#include "vm/host/exports.h"
#include "vm/host/host.h"
#include "vm/host/machines/moment.h"
#include "vm/host/machines/relocation.h"
#include "vm/host/services.h"

namespace zar {
namespace {

constexpr std::int32_t taskIsCancelled = 101;  // as an answer to a new description

std::int64_t now() {
    return std::chrono::duration_cast<std::chrono::seconds>(
               std::chrono::system_clock::now().time_since_epoch())
        .count();
}

// Keeps what is known of each task until the process ends; nothing takes an entry out. One mutex
// guards the map and the counter. std::mutex can't be locked twice by one thread, so work passed
// to with must not call back into this class.
class Tasks {
public:
    const InventoryObject* add(Host& host, Reference object, const std::string& type) {
        const std::lock_guard lock(mutex_);
        // Counted under the lock, so two threads never get the same key: the first task is task-1,
        // the next task-2.
        const std::string key = "task-" + std::to_string(++last_);
        const InventoryObject* const task = host.inventory.find("Task", key, key, Inventory::of(object));
        host::TaskInfo& info = tasks_[task];
        info.key = key;
        info.task = task;
        info.descriptionId = type;
        info.state = host::taskState::running;
        info.queueTime = now();
        return task;
    }
    // Skips work without a word when the task isn't known. Callers therefore set their answer for
    // that case beforehand, as visdkCancelTask does with moves.
    void with(Reference task, auto work) {
        const std::lock_guard lock(mutex_);
        if (const auto found = tasks_.find(task); found != tasks_.end()) work(found->second);
    }
    // Hands out a copy, which can be read without the lock and doesn't change with later reports.
    // It is empty for an unknown task.
    host::Answer<host::TaskInfo> info(Reference task) {
        host::Answer<host::TaskInfo> copy;
        with(task, [&](const host::TaskInfo& info) { copy = std::make_shared<host::TaskInfo>(info); });
        return copy;
    }

private:
    std::mutex mutex_;
    std::map<Reference, host::TaskInfo> tasks_;
    unsigned last_ = 0;
};
Tasks& tasks() {
    // Never destroyed, so that calls made while the program's statics are torn down still find it.
    static auto* const instance = new Tasks;
    return *instance;
}

void cancel(host::TaskInfo& info) {
    info.state = host::taskState::error;
    info.cancelled = true;
}

}  // namespace

Rc visdkCreateTask(VimBinding* binding, Reference object, Reference& task, const std::string& type,
                   const std::string&, bool) {
    task = tasks().add(Host::of(binding), object, type);
    return {};
}

// Moves of disks are QEMU's work, and it alone knows of them.
static void look(host::TaskInfo& info, virDomain* machine) {
    // Other tasks have only the state that visdkSetTaskState gave them. Without a machine the last
    // known state stays.
    if (info.descriptionId != "relocate" || info.cancelled || !machine) return;
    const Relocation now = relocationOf(machine);
    // Progress is a pointer and goes into copies, so it needs a number that outlives them. The
    // table gives each percentage a lasting address: at 40, progress points to percents[40], which
    // is 40.
    static const std::array<std::int32_t, 101> percents = [] {
        std::array<std::int32_t, 101> all{};
        std::iota(all.begin(), all.end(), 0);
        return all;
    }();
    info.progress = &percents[static_cast<std::size_t>(now.percent)];
    info.state = now.runs      ? host::taskState::running
                 : now.isWhole ? host::taskState::success
                               : host::taskState::error;
}

std::int32_t visdkGetTaskStatus(VimBinding* binding, Reference task, host::Answer<host::TaskInfo>& info,
                                bool) {
    const InventoryObject* const machine = Inventory::of(task)->parent;
    // Goes before look, which leaves a cancelled task alone and so can't turn it back into a
    // running one.
    if (isCancelledFor(machine)) tasks().with(task, cancel);
    const Domain domain = Host::of(binding).domainOf(machine);
    tasks().with(task, [&](host::TaskInfo& known) { look(known, domain.get()); });
    info = tasks().info(task);
    return info ? info->state : host::taskState::error;
}
Rc visdkCancelTask(VimBinding* binding, Reference task) {
    bool moves = false;
    tasks().with(task, [&](const host::TaskInfo& info) { moves = info.descriptionId == "relocate"; });
    // Only the type was read under the lock. The move is stopped without it, and when that fails
    // the task is not marked as cancelled.
    const Domain machine = moves ? Host::of(binding).domainOf(Inventory::of(task)->parent) : nullptr;
    if (machine)
        if (const Rc rc = cancelRelocation(machine.get()); rc.failed()) return rc;
    tasks().with(task, cancel);
    return {};
}
Rc visdkSetTaskState(VimBinding*, Reference task, std::int32_t state) {
    tasks().with(task, [&](host::TaskInfo& info) {
        // A report that comes after the cancelling must not turn it into a success.
        if (!info.cancelled) info.state = state;
    });
    return {};
}
Rc visdkSetTaskDescription(VimBinding*, Reference task, const std::string& text) {
    const host::Answer<host::TaskInfo> info = tasks().info(task);
    if (info && info->cancelled) return taskIsCancelled;
    log(text);
    return {};
}
Rc visdkUpdateTaskProgress(VimBinding*, Reference, std::int32_t) {
    return {};
}
Rc visdkPostEvent(VimBinding*, Reference, const std::string&, const std::string&, const std::string& text) {
    log(text);
    return {};
}

// Tasks end with their program: no old one can be there.
Rc visdkCreateTaskCollector(VimBinding* binding, std::int64_t, Reference& collector) {
    collector = Host::of(binding).inventory.find("TaskHistoryCollector", "collector", "", nullptr);
    return {};
}
Rc visdkReadNextTasks(VimBinding*, Reference, host::Answer<std::vector<host::TaskInfo*>>& page) {
    page = std::make_shared<std::vector<host::TaskInfo*>>();
    return {};
}
Rc visdkDestroyCollector(VimBinding*, Reference) {
    return {};
}

}  // namespace zar
