#include "vm/tables/transactions.h"

#include "base/files/log_file.h"
#include "base/trace/trace.h"
#include "session/transport/comm_object.h"

namespace zar {
namespace {

constexpr Rc serverWasBusy{15};
constexpr int mostLosses = 5;

Rc oneTransaction(vmBackupData_t& backup, std::size_t most, std::size_t count, const PutObject& put,
                  std::size_t& next) {
    const std::uint64_t byteLimit = backup.session->options()->txnByteLimit;
    if (Rc rc = backup.api.beginTxn(); rc.failed()) return rc;
    std::uint64_t sent = 0;
    for (std::size_t held = 0; next < count && held < most && sent <= byteLimit; ++next, ++held) {
        std::uint64_t bytes = 0;
        if (Rc rc = put(next, bytes); rc.failed()) {
            if (!isCommFailure(rc)) (void)backup.api.abortTxn();  // why it failed is known already
            return rc;
        }
        sent += bytes;
    }
    return backup.api.endTxn();
}

}  // namespace

Rc inTransactions(vmBackupData_t& backup, std::size_t count, const PutObject& put) {
    std::uint16_t most = 1;
    if (count > 0) (void)backup.api.getMaxObjPerTxn(most);  // 1 when it can't be told
    int losses = 0;
    for (std::size_t done = 0; done < count;) {
        std::size_t next = done;
        const Rc rc = oneTransaction(backup, most, count, put, next);
        if (rc.ok()) {
            done = next;
            losses = 0;
            continue;
        }
        ZAR_TRACE(TR_VMBACK, "a transaction of %zu objects failed: rc = %d\n", next - done, rc);
        const bool isLost = isCommFailure(rc);
        if ((!isLost && rc != serverWasBusy) || ++losses > (isLost ? mostLosses : 1)) return rc;
        if (isLost)
            if (Rc restarted = VmRestartAPISession(backup.api, backup, backup.sessionOptions);
                restarted.failed())
                return restarted == rc::refused ? rc : restarted;
    }
    return rc::success;
}

}  // namespace zar
