// QzcPISnapshot: what filers do besides snapshots.
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "snapshot/codes.h"
#include "snapshot/snapshot_manager.h"
#include "system/codes.h"

namespace zar {
namespace {

// A first base needs no more than this.
SnapDiffRequest forFirstBase(const SnapDiffRequest& all) {
    // What isn't copied below keeps its empty value, so the plug-in sees none of the other wishes
    // of the caller.
    SnapDiffRequest request = {};
    request.filerHandle = all.filerHandle;
    request.volume = all.volume;
    request.baseSnapshot = all.baseSnapshot;
    request.existingBaseName = all.existingBaseName;
    request.baseSnapCreateTime = all.baseSnapCreateTime;
    request.baseCreatedByClient = all.baseCreatedByClient;
    request.useExistingBase = all.useExistingBase;
    return request;
}

}  // namespace

// The action decides what the untyped pointers must lead to. createBase reads a SnapDiffRequest;
// createBase, difference and newBase answer with a SnapDiffResponse, and connect with a
// FilerConnectResponse. For the two share actions both pointers go to the plug-in as they are.
Rc QzcPISnapshot::snapshotAction(std::uint32_t snapHandle, Action action, void* request, void* response) {
    if (!isInitialized()) return rc::notUsable;
    if (records().empty()) return rc::unexpected;
    const SnapControlPtr record = find(snapHandle);
    if (!record || record->snapState == SnapState::none || record->snapState == SnapState::terminated)
        return rc::notUsable;

    // Declared outside the switch because `asked` and `answer` may point to them until the call is
    // over.
    SnapDiffRequest firstBase;
    Wiped<SnapDiffResponse> differences;
    Wiped<FilerConnectResponse> connection;
    SnapActionRecord asked{1, static_cast<std::uint32_t>(action), request};
    SnapResultRecord answer{0, response};
    switch (action) {
        case Action::createBase:
            firstBase = forFirstBase(*static_cast<const SnapDiffRequest*>(request));
            asked.request = &firstBase;
            [[fallthrough]];
        case Action::difference:
        case Action::newBase:
            answer.response = static_cast<SnapDiffResponse*>(&differences);
            break;
        case Action::connect:
            answer.response = static_cast<FilerConnectResponse*>(&connection);
            break;
        case Action::findShareVolume:
        case Action::setShareVolume:
            break;
        default:
            ZAR_TRACE(TR_SNAPSHOT, "snapshotAction(): Invalid action type: <%d>.\n",
                      static_cast<int>(action));
            return rc::notUsable;
    }
    const Rc rc = snapshotRc(call<snapEntry::Action>(snapEntry::action, snapHandle, &asked, &answer));
    // A filer that is too old counts as an answer: the response is copied and the state moves on,
    // but the caller still gets that code. After other failures response and state stay as they
    // were where a local record was used.
    if (rc.ok() || rc == rc::filerTooOld) {
        // The pointer tells which local record was in use. For the share actions it is still the
        // caller's own, so neither line copies.
        if (answer.response == &differences) *static_cast<SnapDiffResponse*>(response) = differences;
        if (answer.response == &connection) *static_cast<FilerConnectResponse*>(response) = connection;
        record->snapState = action == Action::connect ? SnapState::initialised : SnapState::started;
        return rc;
    }
    if (rc != rc::filerNameUnsendable)
        (void)errorLogWrite(nlMsgTextW(5263, "snapshotAction", getSnapshotErrorInfo(snapHandle).text));
    return rc;
}

}  // namespace zar
