/*
 * Brings a machine that runs from its backup to an end: it gets disks of its own or is removed,
 * and then what showed the backup is taken down. run() first lets find() ask the host; find() sets
 * vm_, runs_ and needsBackup_, and these with the record's type choose the way. Moving is a task
 * of the host that move() polls, and a wish to stop goes through obey(). Ways that succeed meet in
 * end(), which forgets the record last, so that after an earlier failure another run can start
 * from the same record.
 */
#include "vm/instant/machine_move.h"

#include <algorithm>
#include <chrono>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/threads/threads.h"
#include "base/trace/trace_flags.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "system/paths/file_removal.h"
#include "vm/instant/codes.h"
#include "vm/instant/machine_status.h"
#include "vm/machine/disk_removal.h"
#include "vm/machine/lookups.h"
#include "vm/model/codes.h"
#include "vm/model/host_functions.h"
#include "vm/mount/target_mounter.h"
#include "vm/restore/new_machine.h"

namespace zar {

// Built from the record alone, so end() can let go of a target without anything from the process
// that mounted it.
MountTarget targetOf(const InstantRestoreDataSet& record, const vmFileLevelRestoreDiskData& target) {
    MountTarget wanted{target, toUtf16(record.OriginalMachineName), dateOfAgent(record.BackupDate), {}, true};
    for (const InstantRestoreText& setting : record.Settings)
        wanted.settings.push_back(toUtf16(setting.Text));
    return wanted;
}

// The callbacks of news_ are called here without a test, and an empty std::function throws, so
// say, progress, stops and mayRemove have to be set by whoever calls run().
Rc MachineMove::run(Cleanup cleanup) {
    if (const Rc rc = find(); rc.failed()) return rc;
    // The lock of a process that was killed is free, and its move goes on here.
    if (turn_.open(lockOfMove(record_)).ok() && turn_.lock(psLockFile::Wait::no).failed()) {
        // Another process holds the lock and is at work on this machine, so this one gives up at
        // once instead of waiting.
        news_.say(nlMsgText(2474, record_.NewVMName));
        return rc::machineBusy;
    }
    if (needsBackup_) {
        // Its UUID is in the list, and its disks hang on our target.
        const bool isMoving = record_.RestoreType == InstantRestoreDataSet::moving;
        // A machine that is to move goes only by a full cleanup. One of another type goes by
        // either, since it was not meant to stay.
        if (cleanup == Cleanup::full || !isMoving) {
            // Asked are a full cleanup of a machine that is to move and a tidy one of a machine to
            // be looked at. A full cleanup of the latter is itself the wish, so nobody is asked.
            if ((isMoving || cleanup == Cleanup::tidy) && !news_.mayRemove()) return rc::abortedByUser;
            if (const Rc rc = remove(); rc.failed()) return rc;
        } else if (!runs_) {
            (void)move();  // is refused, but what was there of new disks goes
            // The result is a failure, so end() is not reached: the record and the targets stay
            // for the machine, which still needs them.
            return notMoved();
        } else {
            // After machineEnded the machine is gone, so end() clears up, but the caller still
            // gets machineEnded. After abortedByUser the machine, its targets and the record stay,
            // and a later tidy run can take up the move.
            Rc rc = waitForGuest();
            if (rc.ok()) rc = move();
            if (rc == rc::machineEnded) (void)end();
            if (rc == rc::abortedByUser) news_.say(nlMsgText(24749, record_.NewVMName));
            if (rc.failed()) return rc;
        }
    } else if (vm_ && cleanup == Cleanup::full) {
        // Its disks no longer hang on the backup, so the machine is kept even by a full cleanup,
        // and only the remains of the move go.
        news_.say(nlMsgText(24750, record_.NewVMName));
    }
    return end();
}

// A find() that fails counts as a refusal too, because then nobody knows whether the backup is
// needed. For a machine that is gone find() succeeds with needsBackup_ false, so its remains are
// cleared and the name is free.
Rc MachineMove::makeWay() {
    if (find().ok() && !needsBackup_) return end();
    return record_.RestoreType == InstantRestoreDataSet::moving ? notMoved() : rc::stillNeedsBackup;
}

Rc MachineMove::notMoved() const {
    if (!runs_) news_.say(nlMsgText(24751, record_.NewVMName));
    return rc::moveFailed;
}

// Nothing when it is gone. It is known by its UUID: another one may have its name now.
Rc MachineMove::find() {
    if (record_.VMUUID.empty()) return {};  // it was never started
    const VirtualMachineStatus status(vimP(), record_.VMUUID);
    // One that is gone gives an OK result here: vm_ stays null and needsBackup_ false, and run()
    // goes straight to end().
    if (status.result().failed() || !status.found()) return status.result();
    vm_ = status.vm();
    // Anything but off counts as running, a suspended machine included.
    runs_ = status.powerState() != host::powerState::off;
    std::vector<VmDiskDevice> disks;
    if (const Rc asked = visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), vm_, disks, nullptr); asked.failed())
        return asked;
    // One to be looked at may have been started without any of its disks.
    needsBackup_ = disks.empty() && record_.RestoreType == InstantRestoreDataSet::lookedAt;
    for (const VmDiskDevice& disk : disks) {
        // Without the chain of files nobody can tell whether the disk hangs on the backup. Taking
        // it for independent would let end() remove the targets under a machine that still reads
        // them.
        if (!disk.liesUpon) return rc::readFailed;
        // Who was killed while he removed the machine has left it without them.
        const bool isMissing = disk.writtenAt.empty() && !disk.isOurs;
        // A disk of ours whose file is missing marks a removal that broke off. It counts as
        // needing the backup, so that run() comes to the removal again instead of keeping a
        // machine without disks. One such disk is enough.
        needsBackup_ |= isMissing && std::ranges::find(record_.Changes, disk.path,
                                                       &InstantRestoreText::Text) != record_.Changes.end();
        for (const vmFileLevelRestoreDiskData& target : record_.Disks)
            needsBackup_ |= std::ranges::any_of(*disk.liesUpon, [&](const std::string& file) {
                // The slash keeps one target from matching another whose name merely begins alike:
                // "/m/a1" fits "/m/a1/disk" but not "/m/a10/disk".
                return file.starts_with(target.WindowsPath + '/');
            });
    }
    return {};
}

// A system that is just starting needs its disks for itself.
Rc MachineMove::waitForGuest() {
    // Each round takes about a second. With the usual 300 the guest must be seen ready in 60
    // rounds, as a tenth would be only 30; with 1200 by the flag it is 120. These rounds need not
    // follow each other. When time runs out the move starts all the same.
    constexpr int usual = 300, fewest = 60;
    const int most =
        testFlag(TEST_VMINSTREST_INSTANT_WAIT) ? testFlagNumber(TEST_VMINSTREST_INSTANT_WAIT) : usual;
    int needed = std::max(most / 10, fewest);
    bool hasStarted = false;
    for (int left = most; left > 0 && needed > 0; --left) {
        host::Answer<host::HostObject> answer;
        (void)visdk()->visdkGetAnyTypeMoRefProp(vimP(), vm_, "guest", answer);
        const auto* const guest = host::as<host::GuestInfo>(answer.get());
        // Without tools, or without an answer about the guest, waiting would teach nothing, so the
        // move may start at once.
        if (!guest || guest->toolsVersionStatus == "guestToolsNotInstalled") return {};
        std::int32_t state = host::powerState::unknown;
        if (visdk()->visdkGetVmPowerStateProp(vimP(), vm_, state).ok() && state == host::powerState::off)
            return {};
        const bool answers = guest->toolsRunningStatus == "guestToolsRunning";
        // The first answer of the tools starts the time anew, once only, since exchange() gives
        // false just that time. If it comes in the last of 300 rounds, 299 more follow, so the
        // wait ends after 599 rounds at the latest.
        if (answers && !std::exchange(hasStarted, true)) left = most;
        if (answers && guest->guestState == "running" && !guest->ipAddress.empty()) --needed;
        news_.progress(nlMsgText(answers ? MessageNumber(2459) : MessageNumber(2457)));
        if (const StopWish wish = news_.stops(); wish != StopWish::none) return obey(wish);
        if (const Rc rc = psThreadDelay(std::chrono::seconds(1)); rc.failed()) return rc;
    }
    return {};
}

// The host does the move as a task of its own; this only starts it, then asks every half second
// until it ends, fails or is to stop.
Rc MachineMove::move() {
    FoundDatastore place;
    if (!record_.TargetDatastore.empty()) {
        Reference datacenter = nullptr;
        Rc rc = visdkFindVmDatacenter(vimP(), {}, datacenter);
        if (rc.ok()) rc = visdkFindVMDatastore(vimP(), datacenter, record_.TargetDatastore, place);
        // Whatever went wrong with the search, the caller gets datastoreUnusable, and nothing has
        // been started yet.
        if (rc.failed() || !place.isAccessible) {
            tellMissingDatastore(record_.TargetDatastore);
            return rc::datastoreUnusable;
        }
    }
    Reference task = nullptr;
    const bool thin = !takesRoomAtOnce(*optGetCurrentOptions());
    if (const Rc rc = visdk()->visdkRelocateVM(vimP(), vm_, place.datastore, task, thin); rc.failed())
        return rc;
    for (;;) {
        host::Answer<host::TaskInfo> info;
        const std::int32_t state = visdk()->visdkGetTaskStatus(vimP(), task, info, false);
        if (state == host::taskState::success) {
            tellMove(info.get());
            return {};
        }
        if (state == host::taskState::error) return rc::moveFailed;
        // An answer without details is no failure: progress is shown as 0, nothing is noted, and
        // the next round asks again.
        if (info) noteTask(info->key, static_cast<std::uint32_t>(info->progress ? *info->progress : 0));
        news_.progress(nlMsgText(24754, info && info->progress ? *info->progress : 0));
        if (const StopWish wish = news_.stops(); wish != StopWish::none) {
            news_.say(nlMsgText(2489, record_.NewVMName));
            // The task has to be cancelled before obey() may remove the machine. If the host
            // refuses, the move may still be going on, so nothing is removed and end() is not
            // reached.
            if (visdk()->visdkCancelTask(vimP(), task).ok()) return obey(wish);
            nlPrintf(2471, record_.NewVMName, visdk()->visdkGetLastSOAPError());
            return rc::moveNotCancelled;
        }
        if (const Rc rc = psThreadDelay(std::chrono::milliseconds(500)); rc.failed()) return rc;
    }
}

// For people who look for it with the host's own tools, or ask how far it is.
void MachineMove::noteTask(const std::string& key, std::uint32_t percent) {
    // The loop in move() comes here twice a second; the list is written only when the key or the
    // percentage has changed. A failed write is only told, since the move does not depend on it.
    if (record_.TaskName == key && record_.TaskState == percent) return;
    record_.TaskName = key;
    record_.TaskState = percent;
    if (list_.save(record_).failed())
        nlPrintf(2463, record_.NewVMName, typedPathOf(InstantRestoreList::path()));
}

void MachineMove::tellMove(const host::TaskInfo* task) {
    news_.say(nlMsgText(2484, record_.NewVMName));
    const auto tellTime = [this](MessageNumber message, std::int64_t seconds) {
        news_.say(nlMsgText(message, dateToString(dateFromTime(seconds))));
    };
    if (task && task->queueTime) tellTime(2479, task->queueTime);
    if (task && task->startTime) tellTime(2480, *task->startTime);
    if (task && task->completeTime) tellTime(2481, *task->completeTime);
    std::vector<VmDiskDevice> disks;
    (void)visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), vm_, disks, nullptr);
    std::uint64_t bytes = 0;
    // This adds up the full size of the disks, not what was copied: two of 4 KB give 8192 bytes,
    // however little is written on them.
    for (const VmDiskDevice& disk : disks) bytes += disk.capacityInKB * 1024;
    news_.say(nlMsgText(2482, utFormatByteCount(bytes)));
}

// Called only with a wish other than none. For the machine's removal, success is told as
// machineEnded, by which run() knows that end() has to follow.
Rc MachineMove::obey(StopWish wish) {
    if (wish == StopWish::move) return rc::abortedByUser;
    const Rc rc = remove();
    return rc.failed() ? rc : rc::machineEnded;
}

// With its own disks, not with those that somebody has given it meanwhile.
Rc MachineMove::remove() {
    std::vector<std::string> disks;
    Rc rc = disksThatGo(vm_, textsOf(record_.Changes), disks);
    if (rc.ok()) rc = destroyWith(vm_, disks);
    // end() asks a machine that is there for its disks, so vm_ must be null once it has been
    // destroyed. isThere() relies on that too.
    if (rc.ok()) vm_ = nullptr;
    return rc;
}

// Its own disks stay; the files with what it wrote until it had them go, and what showed the backup.
Rc MachineMove::end() {
    // For a machine that is gone this list stays empty, and so each file in Changes is deleted
    // below.
    std::vector<VmDiskDevice> disks;
    if (vm_)
        if (const Rc rc = visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), vm_, disks, nullptr); rc.failed())
            return rc;
    if (vm_)
        if (const Rc rc = forgetReplaced(vm_, textsOf(record_.Replaced)); rc.failed()) return rc;
    for (const InstantRestoreText& file : record_.Changes) {
        if (std::ranges::find(disks, file.Text, &VmDiskDevice::path) != disks.end()) continue;
        // Only machineBusy stops the cleanup here, with the record kept for another try. Other
        // failures, as for a file that an earlier run has already deleted, do not hold up the
        // rest.
        const Rc rc = visdk()->visdkDeleteDatastoreFile(vimP(), nullptr, file.Text, nullptr);
        if (rc == rc::accessDenied) news_.say(visdk()->visdkGetLastSOAPError());
        if (rc != rc::machineBusy) continue;
        news_.say(nlMsgText(24752, visdk()->visdkGetLastSOAPError()));
        return rc;
    }
    vmFileLevelRestoreMounter agent;
    if (const Rc rc = agent.init(); rc.failed()) return rc;
    for (const vmFileLevelRestoreDiskData& target : record_.Disks) {
        // The disks are hidden before the target is let go. If hiding fails, everything stops and
        // the record stays; if letting go fails, that is told and the rest goes on.
        if (const Rc rc = agent.hideDisks(record_.OriginalMachineName, target, InUse::stays); rc.failed())
            return rc;
        std::string why;
        if (agent.letGo(targetOf(record_, target), why).failed())
            news_.say(nlMsgText(24753, record_.NewVMName, why));
    }
    (void)psFileRemove(lockOfStart(record_));  // of one that was killed
    (void)psFileRemove(lockOfMove(record_));
    // This comes last because the record names the files and targets that a repeated run would
    // need.
    const Rc rc = list_.forget(record_);
    if (rc.failed()) nlPrintf(2464, record_.NewVMName, typedPathOf(InstantRestoreList::path()));
    return rc;
}

}  // namespace zar
