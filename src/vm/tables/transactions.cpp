/*
 * Groups objects into transactions and repeats those that failed for a passing reason. An index
 * that was taken stays in taken_ until its transaction has ended well, so nothing is lost when
 * several sessions draw from one source. run() decides on repetition, one() fills and ends a
 * single transaction, and takeAnother() serves the kept indexes before it asks for new ones.
 */
#include "vm/tables/transactions.h"

#include <chrono>
#include <vector>

#include "base/codes.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "restore/codes.h"
#include "session/session.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"

namespace zar {
namespace {

constexpr int mostLosses = 5;

class Transactions {
public:
    Transactions(vmBackupData_t& backup, vmAPISendData& api, const TakeObject& take, const PutObject& put)
        : backup_(backup), api_(api), take_(take), put_(put) {}

    Rc run() {
        int losses = 0;
        while (takeAnother()) {
            const Rc rc = one();
            if (rc.ok()) {
                // Only what this transaction held is done. After a failure, more may have been
                // taken than one transaction can hold.
                taken_.erase(taken_.begin(), taken_.begin() + static_cast<std::ptrdiff_t>(sent_));
                losses = 0;
                continue;
            }
            ZAR_TRACE(TR_VMBACK, "a transaction of %zu objects failed: rc = %d\n", taken_.size(), rc);
            const bool isLost = isCommFailure(rc);
            // Both kinds share one counter, which a success resets. The fifth loss in a row is
            // still repeated and the sixth is final; a busy server gets one more try, and none if
            // a loss came just before.
            if ((!isLost && rc != rc::serverWasBusy) || ++losses > (isLost ? mostLosses : 1)) return rc;
            if (isLost)
                if (Rc restarted = backup_.reopen(api_); restarted.failed())
                    return restarted == rc::refused ? rc : restarted;
        }
        return rc::success;
    }

private:
    // Whether there is one to be sent: what a lost transaction held comes first.
    bool takeAnother(std::size_t at = 0) {
        if (at < taken_.size()) return true;
        const std::optional<std::size_t> next = take_();
        if (next) taken_.push_back(*next);
        return next.has_value();
    }

    Rc one() {
        // Asked for once. If there is no answer, each object goes in a transaction of its own.
        if (most_ == 0 && api_.getMaxObjPerTxn(most_).failed()) most_ = 1;
        if (Rc rc = api_.beginTxn(); rc.failed()) return rc;
        std::uint64_t bytes = 0;
        // The bytes are checked before an object, not after it, so even one larger than the limit
        // is sent. Objects are taken only when there is room for them.
        for (sent_ = 0; sent_ < most_ && bytes <= byteLimit_ && takeAnother(sent_); ++sent_) {
            std::uint64_t some = 0;
            if (Rc rc = put_(taken_[sent_], some); rc.failed()) {
                // After a lost line there is no session left in which to abort.
                if (!isCommFailure(rc)) (void)api_.abortTxn();  // why it failed is known already
                return rc;
            }
            bytes += some;
        }
        return api_.endTxn();
    }

    vmBackupData_t& backup_;
    vmAPISendData& api_;
    const TakeObject& take_;
    const PutObject& put_;
    const std::uint64_t byteLimit_ = backup_.session->options()->txnByteLimit;
    std::uint16_t most_ = 0;
    std::vector<std::size_t> taken_;  // and not yet known to be at the server
    std::size_t sent_ = 0;            // of them, in the open transaction
};

}  // namespace

Rc inTransactions(vmBackupData_t& backup, vmAPISendData& api, const TakeObject& take, const PutObject& put) {
    return Transactions(backup, api, take, put).run();
}

void vmDelayForTest(TestFlag flag) {
    if (!testFlag(flag)) return;
    constexpr std::int32_t usual = 75;
    const std::int32_t wanted = testFlagNumber(flag);
    (void)psThreadDelay(std::chrono::seconds(wanted > 0 ? wanted : usual));
}

Rc inTransactions(vmBackupData_t& backup, std::size_t count, const PutObject& put) {
    std::size_t next = 0;
    // The counter lives in this call, which does not return before the last object is done.
    const TakeObject take = [&] { return next < count ? std::optional(next++) : std::nullopt; };
    return inTransactions(backup, backup.api, take, put);
}

}  // namespace zar
