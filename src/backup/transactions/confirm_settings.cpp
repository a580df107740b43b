#include "backup/transactions/confirm_settings.h"

#include "backup/backup_kind.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_functions.h"

namespace zar {

using std::chrono::seconds;

dsConfirmSettings::dsConfirmSettings(SessionObject& session) {
    // Servers that wait longer than this are content with the usual interval.
    constexpr std::uint32_t shortTimeout = 55, ahead = 10;
    if (testFlag(TEST_CONFIRMINIT)) firstInterval_ = seconds(testFlagNumber(TEST_CONFIRMINIT));
    const std::uint32_t timeout =
        sessTestFuncMap(session, ServerFunction::version3) ? session.attr.commTimeout : 0;
    if (testFlag(TEST_CONFIRMTXNTIME)) {
        if (const int given = testFlagNumber(TEST_CONFIRMTXNTIME); given > 0) interval_ = seconds(given);
    } else if (timeout > 0 && timeout < shortTimeout) {
        interval_ = seconds(timeout > ahead ? timeout - ahead : 1);
    }
    ZAR_TRACE(TR_CONFIRM, "Confirms: server time-out %u s, the first after %d s, then every %d s\n", timeout,
              static_cast<int>(firstInterval_.count()), static_cast<int>(interval_.count()));
}

void dsConfirmSettings::startTransaction() {
    txnCount_ = 0;
    due_ = Clock::now() + (confirmedOnce_ ? interval_ : firstInterval_);
}

Rc dsConfirmSettings::confirmWhenDue(SessionObject& session) {
    const Clock::time_point now = Clock::now();
    if (now < due_) return {};
    confirmedOnce_ = true;
    ++txnCount_;
    backupKinds().keepAlive();
    const InstrInterval timed(InstrCategory::confirmVerb);
    const Rc rc = cuConfirm(session);
    ZAR_TRACE(TR_CONFIRM, "cuConfirm: rc=%d.\n", rc);
    due_ = now + interval_;
    return rc;
}

}  // namespace zar
