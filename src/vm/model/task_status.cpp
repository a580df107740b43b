/*
 * Shows a backup or restore as a task at the host and learns from there whether somebody has
 * cancelled it. vmCreateCustomVSphereTask() comes first: it ends old tasks, then stores the new
 * one in task_, which the description, messages, state and cancel check need. The mutex guards
 * task_ and cancelled_; the two static functions touch neither and work without it. Where the
 * status is switched off or no host is connected, the calls after the creation do nothing and
 * report success, so the work itself goes on.
 */
#include "vm/model/task_status.h"

#include <algorithm>
#include <array>
#include <ctime>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "platform/text/text.h"
#include "vm/model/codes.h"
#include "vm/model/host_functions.h"

namespace zar {
namespace {

constexpr std::string_view prefix = "net.zar.backup.";
// Both in seconds.
constexpr std::uint32_t usualRefresh = 15, longestRefresh = 3600;

// The whole id must match, as "net.zar.backup.backup_vm" does; "others.backup_vm" belongs to
// somebody else and must not be cancelled by the cleanup.
bool isOurs(const std::string& type) {
    return std::ranges::any_of(
        std::array{TaskType::restore, TaskType::backup, TaskType::scheduled},
        [&](std::string_view name) { return type == std::string(prefix) + std::string(name); });
}

bool isSilent() {
    return testFlag(TEST_VM_NO_VSPHERE_STATUS) || !visdk() || !vimP();
}

}  // namespace

// The flag's number is made unsigned before it is capped, so -1 turns into 4294967295 and ends at
// 3600 like any other number that is too large.
vmVSphereTaskStatus::vmVSphereTaskStatus()
    : refreshSeconds_(
          testFlag(TEST_VM_VSPHERE_STATUS_REFRESH)
              ? std::min(static_cast<std::uint32_t>(testFlagNumber(TEST_VM_VSPHERE_STATUS_REFRESH)),
                         longestRefresh)
              : usualRefresh) {}

bool vmVSphereTaskStatus::isCancelled() const {
    const std::lock_guard lock(mutex_);
    return cancelled_;
}

Rc vmVSphereTaskStatus::vmCreateCustomVSphereTask(Reference vm, std::string_view type,
                                                  const std::string& initiator) {
    // Unlike the other calls this one refuses when there is no host, so the caller learns that no
    // task exists.
    if (!visdk() || !vimP()) return rc::refused;
    (void)vmCleanupCustomvSphereTasks();
    // Taken only after the cleanup, which may ask the host many times; other threads need not wait
    // for that.
    const std::lock_guard lock(mutex_);
    if (!vm) {
        ZAR_TRACE(
            TR_VMBACK,
            "vmCreateCustomVSphereTask(): No vmMoRefP currently set, using serviceContent's rootFolder\n");
        vm = vimP()->serviceContent->rootFolder;
    }
    const std::string id = std::string(prefix) + std::string(type);
    ZAR_TRACE(TR_VMBACK,
              "vmCreateCustomVSphereTask(): Creating custom vSphere task: taskTypeId = '%s'; taskInitiatedBy "
              "= '%s'; "
              "vmMoRef = '%s'\n",
              id, initiator, vm->value);
    // The host writes the new task's reference into task_. Whether there is a task is judged by
    // that, while rc goes to the caller as it came.
    const Rc rc = visdk()->visdkCreateTask(vimP(), vm, task_, id, initiator, true);
    if (task_) {
        ZAR_TRACE(TR_VMBACK, "vmCreateCustomVSphereTask: New Task created; taskMoRef = '%s'.\n",
                  task_->value);
        refresh_.start(refreshSeconds_);
    } else {
        ZAR_TRACE(TR_VMBACK, "vmCreateCustomVSphereTask(): Error %d creating custom vSphere task.\n", rc);
    }
    return rc;
}

Rc vmVSphereTaskStatus::setVSphereTaskDescription(const std::string& text) {
    if (isSilent()) return {};
    const std::lock_guard lock(mutex_);
    if (!task_) {
        ZAR_TRACE(TR_VMBACK,
                  "setVSphereTaskDescription: taskMoRefP is NULL! Unable to set task description\n");
        return rc::refused;
    }
    const Rc rc = visdk()->visdkSetTaskDescription(vimP(), task_, text);
    // The host answers abortedByUser for a task that was cancelled there. Only this is turned into
    // cancelledAtHost and remembered; any other result is passed on unchanged.
    if (rc != rc::abortedByUser) return rc;
    ZAR_TRACE(TR_VMBACK, "setVSphereTaskDescription: The Task has already been canceled\n");
    cancelled_ = true;
    return rc::cancelledAtHost;
}

Rc vmVSphereTaskStatus::vmAddVSphereTaskEventMsg(TaskMessage kind, std::u16string_view text) {
    // With the second flag the task itself is still kept up to date, but its messages are dropped
    // with success.
    if (isSilent() || testFlag(TEST_VM_VSPHERE_TASK_ONLY)) return {};
    const std::lock_guard lock(mutex_);
    if (!task_) {
        ZAR_TRACE(TR_VMBACK,
                  "vmAddVSphereTaskEventMsg: taskMoRefP is NULL! Unable to add event msg to task!\n");
        return rc::refused;
    }
    constexpr std::array names = {"info", "warning", "error"};
    // The kinds begin at 1, so warning (2) has index 1. A kind of 0 wraps to the largest
    // std::size_t, so the one comparison below catches it as well as a 4.
    const std::size_t index = static_cast<std::size_t>(kind) - 1;
    if (index >= names.size()) {
        ZAR_TRACE(TR_VMBACK, "vmAddVSphereTaskEventMsg: Invalid message category %d\n",
                  static_cast<int>(kind));
        return rc::refused;
    }
    const std::string type = std::string(prefix) + "event." + names[index];
    const Rc rc = visdk()->visdkPostEvent(vimP(), task_, type, "message", toUtf8(text));
    ZAR_TRACE(TR_VMBACK, "vmAddVSphereTaskEventMsg: visdkPostEvent rc = %d.\n", rc);
    return rc;
}

Rc vmVSphereTaskStatus::setVSphereTaskState(std::int32_t state) {
    if (isSilent()) return {};
    const std::lock_guard lock(mutex_);
    return task_ ? visdk()->visdkSetTaskState(vimP(), task_, state) : Rc(rc::refused);
}

Rc vmVSphereTaskStatus::checkForVSphereTaskCancel() {
    if (isSilent()) return {};
    const std::lock_guard lock(mutex_);
    if (!task_) {
        ZAR_TRACE(TR_VMBACK, "checkForVSphereTaskCancel: taskMoRefP is NULL! Unable to get task state.\n");
        return rc::refused;
    }
    host::Answer<host::TaskInfo> info;
    const std::int32_t state = visdk()->visdkGetTaskStatus(vimP(), task_, info, false);
    // Without an answer nobody can tell whether the task was cancelled, so this is neither success
    // nor a cancel.
    if (!info) return rc::refused;
    // The error state alone may also be a plain failure; only the cancelled mark makes it a
    // cancel.
    if (state != host::taskState::error || !info->cancelled) return {};
    ZAR_TRACE(TR_VMBACK, "checkForVSphereTaskCancel: The Task has already been canceled\n");
    cancelled_ = true;
    return rc::cancelledAtHost;
}

Rc vmVSphereTaskStatus::cancelVSphereTask() {
    const std::lock_guard lock(mutex_);
    if (!task_) return {};
    const Rc rc = cancelVSphereTask(task_);
    // Set whatever the host has answered: isCancelled() is true from here on even if the host
    // could not be told.
    cancelled_ = true;
    return rc;
}

Rc vmVSphereTaskStatus::cancelVSphereTask(Reference task) {
    if (isSilent()) return {};
    if (!task) return rc::refused;
    host::Answer<host::TaskInfo> info;
    const std::int32_t state = visdk()->visdkGetTaskStatus(vimP(), task, info, false);
    if (!info) return rc::refused;
    // Somebody was faster: the caller hears of it, and no second cancel is sent.
    if (state == host::taskState::error && info->cancelled) return rc::cancelledAtHost;
    ZAR_TRACE(TR_VMBACK, "cancelVSphereTask: Canceling custom vSphere task; moRef '%s'\n", task->value);
    return visdk()->visdkCancelTask(vimP(), task);
}

Rc vmVSphereTaskStatus::vmCleanupCustomvSphereTasks() {
    // The flag counts hours, so 2 gives 7200 seconds. Without the flag, or with 0 or less, no old
    // task is touched.
    const std::int64_t limit = std::int64_t{3600} * testFlagNumber(TEST_VM_VSPHERE_TASK_TIMEOUT);
    if (!testFlag(TEST_VM_VSPHERE_TASK_TIMEOUT) || limit <= 0 || isSilent()) return {};
    Reference collector = nullptr;
    if (const Rc rc = visdk()->visdkCreateTaskCollector(vimP(), 0, collector); rc.failed()) {
        ZAR_TRACE(TR_VMBACK, "vmCleanupCustomvSphereTasks: Failed to get TaskCollector moref pointer\n");
        return rc;
    }
    const std::int64_t now = std::time(nullptr);
    host::Answer<std::vector<host::TaskInfo*>> page;
    // Reads page after page until one is empty or can't be read. A failure here only ends the
    // cleanup early; it is not reported.
    while (visdk()->visdkReadNextTasks(vimP(), collector, page).ok() && page && !page->empty()) {
        for (const host::TaskInfo* const info : *page) {
            const bool isQueued = info->state == host::taskState::queued;
            if (!isOurs(info->descriptionId) || !(isQueued || info->state == host::taskState::running))
                continue;
            // A queued task has not started, so its age counts from when it was queued, as it does
            // for a running one without a start time.
            const std::int64_t begin = isQueued || !info->startTime ? info->queueTime : *info->startTime;
            // At a limit of 7200 seconds a task of exactly that age stays, and one of 7201 is
            // cancelled.
            if (now - begin <= limit) continue;
            // If one can't be cancelled this is only traced, and the next ones still get their
            // turn.
            const Rc rc = cancelVSphereTask(info->task);
            ZAR_TRACE(TR_VMBACK, "vmCleanupCustomvSphereTasks: cancelVSphereTask() rc=%d.\n", rc);
        }
    }
    if (visdk()->visdkDestroyCollector(vimP(), collector).failed())
        ZAR_TRACE(TR_VMBACK, "vmCleanupCustomvSphereTasks: Failed to destroy task collector!\n");
    return {};
}

}  // namespace zar
