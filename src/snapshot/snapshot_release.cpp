// QzcPISnapshot: how snapshots are let go of, and who notices when one dies.

#include "base/codes.h"
#include "base/threads/thread_manager.h"
#include "base/trace/trace.h"
#include "object/file_spec.h"
#include "snapshot/snapshot_manager.h"
#include "system/codes.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr auto betweenPolls = 1s;  // for plug-ins that answer at once
constexpr auto timeToEnd = 20s;    // of a status thread whose snapshot is gone

bool isLive(SnapState state) {
    return state != SnapState::none && state != SnapState::terminated;
}
bool isStarted(SnapState state) {
    return state == SnapState::started || state == SnapState::postCommandDone;
}

}  // namespace

// --- The status thread of a started snapshot ---

// It shares what it uses, so nothing has to wait for it in the end. A plug-in's answer comes when it has
// news, or when the snapshot is terminated.
Rc QzcPISnapshot::startSnapshotCB(const SnapControlPtr& record) {
    auto* const poll = plugin_->function<snapEntry::Poll>(snapEntry::poll);
    const std::shared_ptr<CallBack> to = callBack();
    if (!poll || !to) return {};
    record->cbActive = true;
    const auto report = [record, to](Rc why) {
        std::int32_t none = 0;
        record->cbRc.compare_exchange_strong(none, why.number());
        const fileSpec_t volume = fmNewFileSpec(record->volume.sourceName, u"", u"");
        BackupEvent event;
        event.spec = &volume;
        event.result = why;
        to->tell([&](QzcTaskletStatus& tasklet) {
            (void)tasklet.ccBackStatusCallbackRoutine(BackupNews::failed, event);
        });
    };
    const Rc rc = BeginNamedThread(u"Snapshot CB Thread", [record, poll, report, plugin = plugin_] {
        while (record->snapState < SnapState::ended && !threadStopRequested()) {
            SnapPolling polling{1, 0, 0};
            const auto asked = std::chrono::steady_clock::now();
            Rc answer = snapshotRc(poll(record->snapHandle, &polling));
            if (answer.ok()) answer = snapshotRc(static_cast<std::int16_t>(polling.code));
            if (answer.failed() && record->snapState < SnapState::ended) report(answer);
            if (answer.failed() || polling.status != 0) break;
            if (std::chrono::steady_clock::now() - asked < betweenPolls &&
                psThreadDelay(betweenPolls).failed())
                break;
        }
        record->cbActive = false;
        record->cbActive.notify_all();
    });
    if (rc.failed()) record->cbActive = false;
    return rc;
}

// --- Letting them go ---

Rc QzcPISnapshot::endSnapshot(SnapControl& record, bool failed) {
    const SnapState state = record.snapState;
    if (state == SnapState::none || state == SnapState::initialised) return rc::notUsable;
    if (state == SnapState::ended || record.numInUse != 0) return {};
    const Rc rc = snapshotRc(
        call<snapEntry::End>(snapEntry::end, record.snapHandle, static_cast<std::uint32_t>(failed)));
    record.snapState = SnapState::ended;
    return rc;
}

Rc QzcPISnapshot::cancelSnapshot(std::uint32_t snapHandle) {
    if (!isInitialized()) return rc::notUsable;
    const pkMutexGuard held(lock());
    const SnapControlPtr record = find(snapHandle);
    if (!record || !isLive(record->snapState)) return rc::notUsable;
    if (record->numInUse > 0 && --record->numInUse > 0) return {};
    const Rc rc = snapshotRc(call<snapEntry::Cancel>(snapEntry::cancel, snapHandle, snapshotType_));
    record->snapState = SnapState::ended;
    return rc;
}

Rc QzcPISnapshot::StopSnapshot(std::uint32_t snapHandle, bool force, bool failed) {
    SnapControlPtr record;
    FirstFailure first;
    {
        const pkMutexGuard held(lock());
        record = find(snapHandle);
        if (!record) return {};
        const SnapState state = record->snapState;
        if (record->numInUse > 0) --record->numInUse;
        if (isStarted(state)) first.note(endSnapshot(*record, failed));
        if (record->numInUse > 0 && !force) return first.result();
        if (!isLive(state)) return first.result();
        first.note(snapshotRc(call<snapEntry::OfHandle>(snapEntry::terminate, snapHandle)));
        record->snapState = SnapState::terminated;
    }
    // A thread that does not end in time keeps what it uses.
    const auto until = std::chrono::steady_clock::now() + timeToEnd;
    while (record->cbActive && std::chrono::steady_clock::now() < until)
        if (psThreadDelay(10ms).failed()) break;
    return first.result();
}

Rc QzcPISnapshot::StopSnapshotSet() {
    const pkMutexGuard held(lock());
    const std::uint32_t set = std::exchange(setHandle_, 0);
    if (set == 0) return {};
    FirstFailure first;
    if (isStarted(setState_))
        first.note(snapshotRc(call<snapEntry::End>(snapEntry::end, set, std::uint32_t{0})));
    if (isLive(setState_)) first.note(snapshotRc(call<snapEntry::OfHandle>(snapEntry::terminate, set)));
    setState_ = SnapState::terminated;
    return first.result();
}

Rc QzcPISnapshot::shutdownSnapshot(std::uint32_t snapHandle, bool force, bool failed) {
    if (!isInitialized()) return {};
    if (snapHandle != 0) return StopSnapshot(snapHandle, force, failed);
    for (const SnapControlPtr& record : records())
        if (record->snapHandle != 0) (void)StopSnapshot(record->snapHandle, force, failed);
    (void)StopSnapshotSet();
    return {};
}

Rc QzcPISnapshot::getSnapshotCBRc(std::uint32_t snapHandle) const {
    const SnapControlPtr record = find(snapHandle);
    return record ? Rc(record->cbRc) : rc::refused;
}

}  // namespace zar
