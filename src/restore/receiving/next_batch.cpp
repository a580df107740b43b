/*
 * Walks the restore list once, from at_ onward, and cuts it into batches limited by ids and bytes.
 * The entries live in taken_, to which batch_ and refused_ point, so both are valid only until the
 * next take(). Each call first notes which directories of the previous batch were restored, then
 * drops those entries.
 */
#include "restore/receiving/next_batch.h"

#include <algorithm>
#include <utility>

#include "base/codes.h"
#include "filedata/codes.h"
#include "restore/codes.h"
#include "session/session.h"
#include "settings/client_options.h"

namespace zar {

static constexpr std::size_t mostObjects = 4094;  // whose ids fit into a small verb

bool NextBatch::take() {
    const std::size_t ofServer = restObj_.sessP->attr.txnGroupLimit;  // 0: none is asked
    // A server limit of 0 gives 4094, 256 gives 256, and 10000 gives 4094.
    const std::size_t most = ofServer == 0 ? mostObjects : std::min(ofServer, mostObjects);
    std::uint64_t bytes = 0;
    std::size_t ids = 0;
    noteDirectories();
    restObj_.notifyInfo.attrib = nullptr;
    batch_.clear();
    refused_.clear();
    // Only the first call gets here with begins_ set. It may return true with an empty batch, and
    // at_ still at the start.
    if (std::exchange(begins_, false) && refuseTaken()) return true;
    for (; at_ < list_.count() && ids < most; ++at_) {
        if (list_.isOnlyDated(at_)) directories_.push_back(at_);
        if (list_.isIgnored(at_) || list_.isPlaceTaken(at_)) continue;
        restListEntry& entry = taken_.emplace_back(list_.entry(at_), at_).entry;
        triedAny_ = true;
        if (rcIsExcluded(restObj_, entry.attrib)) {
            taken_.pop_back();
            continue;
        }
        if (const Rc why = check(entry); why.failed()) {
            refused_.push_back({&entry, why});
            continue;
        }
        const std::size_t parts = entry.baseId ? 2 : 1;  // its base comes as well
        bytes += entry.attrib.fileSize * parts;
        const bool alone = isInTheWay(entry);
        // Leaves at_ where it is, so this entry is met again by the next call. With a limit of
        // 100, a batch of 80 stops before an object of 30, but one of 300 still goes out as the
        // first of its batch.
        if (!batch_.empty() && (alone || bytes > restObj_.options->txnByteLimit)) break;
        batch_.push_back(&entry);
        ids += parts;
        if (!alone) continue;
        // The break skips the loop's own step, and without this one the same object would be asked
        // for again.
        ++at_;
        break;
    }
    // True also when everything taken was refused, so callers must expect an empty batch.
    return !taken_.empty();
}

// Who asked for them hears of that before anything is written.
bool NextBatch::refuseTaken() {
    for (std::size_t i = 0; i < list_.count(); ++i) {
        if (list_.isIgnored(i) || !list_.isPlaceTaken(i)) continue;
        triedAny_ = true;
        const restListEntry& entry = taken_.emplace_back(list_.entry(i), i).entry;
        if (!rcIsExcluded(restObj_, entry.attrib)) refused_.push_back({&entry, rc::placeTaken});
    }
    return !refused_.empty();
}

Rc NextBatch::check(const restListEntry& entry) {
    if (entry.objType == ObjType::delta && entry.baseId == 0) return rc::baseMissing;  // is no file by itself
    const bool undecodable =
        fioIsDepAttribUnusable(entry.attrib) || (entry.attrib.flags & attribFlag::unknownFormat);
    return undecodable ? rc::attributesUndecodable : rc::success;
}

// A local file that somebody must be asked about, or that stays.
bool NextBatch::isInTheWay(const restListEntry& entry) {
    return restObj_.shared.globalData->answerAtStart() == ReplaceAnswer::ask && !entry.isDirectory() &&
           places_.has(entry);
}

void NextBatch::noteDirectories() {
    for (const Taken& taken : taken_)
        if (taken.entry.restored && taken.entry.isDirectory()) directories_.push_back(taken.place);
    taken_.clear();
}

const std::vector<std::size_t>& NextBatch::directories() {
    noteDirectories();
    return directories_;
}

}  // namespace zar
