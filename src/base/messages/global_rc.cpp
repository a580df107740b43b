#include "base/messages/global_rc.h"

#include <algorithm>
#include <utility>

#include "base/current.h"
#include "base/messages/message_repository.h"
#include "base/trace/trace.h"

namespace zar {
namespace {

// Messages that say less than their severity, or more: they always give 4.
constexpr MessageNumber mildMessages[] = {
    326,   1086,  1115,  1136,  1147,  1154,  1159,  1228,  1242,  1243,  1269,  1413,  1469,  1753,
    1754,  1771,  1802,  1803,  1804,  1830,  1946,  1947,  2718,  2838,  3008,  5154,  5279,  5823,
    9085,  9098,  9101,  9134,  9137,  9256,  9288,  9289,  9290,  9294,  9733,  9951,  9958,  11487,
    14005, 14007, 14008, 14017, 14018, 14025, 14037, 14042, 14044, 14045, 14051, 14077, 14084, 14973,
    14987, 15652, 15663, 15664, 17202, 17503, 17504, 17840, 24501, 24502, 24537, 24538, 24551, 24552,
    24572, 24573, 24574, 24575, 24576, 24577, 24578, 24579, 24585, 24606, 26501, 26850, 28250,
};
static_assert(std::size(mildMessages) == 83);

// Nothing is missing: without the subfile cache files go whole.
constexpr MessageNumber subfileCacheMessages[] = {1272, 1684, 9167, 13024, 13027};

// Nor is anything where an option is obsolete, or asks for more than there is and gets that.
constexpr MessageNumber optionMessages[] = {1832, 1998, 5245, 5246};

constexpr MessageNumber internalError = 9999;
constexpr MessageNumber auditLogFailed = 2046;

std::int32_t codeOf(MessageNumber message) {
    const auto isIn = [message](const auto& list) {
        return std::ranges::find(list, message) != std::end(list);
    };
    if (isIn(mildMessages) || isIn(subfileCacheMessages) || isIn(optionMessages)) return 4;
    if (message == internalError) return 12;
    if (message == auditLogFailed) {
        if (!testFlag(TEST_AUDITLOGRC)) return 12;
        const std::int32_t wanted = testFlagNumber(TEST_AUDITLOGRC);
        return wanted >= 1 ? wanted : 8;
    }
    switch (nlGetMsgSeverity(message).value_or(Severity::Z)) {
        case Severity::K:
        case Severity::E:
        case Severity::S:
            return 12;
        case Severity::W:
            return 8;
        default:
            return 0;
    }
}

}  // namespace

std::int32_t GlobalRC::get() const {
    std::lock_guard lock(mutex_);
    return rc_;
}
std::int32_t GlobalRC::getMacroMax() const {
    std::lock_guard lock(mutex_);
    return rcMacroMax_;
}
std::int32_t GlobalRC::getMax() const {
    std::lock_guard lock(mutex_);
    return rcMax_;
}

bool GlobalRC::set(MessageNumber message) {
    const std::int32_t code = codeOf(message);  // asks the repository: not under the lock
    std::int32_t before = 0;
    {
        std::lock_guard lock(mutex_);
        before = rc_;
    }
    ZAR_TRACE(TR_EXTRC_DETAIL, "GlobalrC::set(): msgNum = %d, msgRC = %d., rc = %d\n", message.number(), code,
              before);
    {
        std::lock_guard lock(mutex_);
        if (code <= rc_) return false;
        before = rc_;
        rc_ = code;
        rcMacroMax_ = std::max(rcMacroMax_, code);
        rcMax_ = std::max(rcMax_, code);
    }
    ZAR_TRACE(TR_EXTRC, "msgNum = %d changed the Global RC. Old value: %d, new value: %d.", message.number(),
              before, code);
    return true;
}

void GlobalRC::overrideMaxRCs(std::int32_t code) {
    std::lock_guard lock(mutex_);
    rc_ = rcMacroMax_ = rcMax_ = code;
}
void GlobalRC::clearRC() {
    std::lock_guard lock(mutex_);
    rc_ = 0;
}
void GlobalRC::clearMacroRC() {
    std::lock_guard lock(mutex_);
    rc_ = rcMacroMax_ = 0;
}

static constexpr ThreadKey<GlobalRC> threadCodes{ThreadSlot::codes};

GlobalRC* globalRC() {
    GlobalRC* const own = pkTSD_getSpecific(threadCodes);
    return own ? own : current<GlobalRC>();
}

void raiseGlobalRC(MessageNumber message) {
    if (GlobalRC* const codes = globalRC()) codes->set(message);
}

}  // namespace zar
