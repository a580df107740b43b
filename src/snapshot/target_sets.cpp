/*
 * Finds a set of target volumes that fits a group of source volumes, and keeps on record which
 * sets are in use. TargetSets talks to the storage plug-in: it puts operands into the action
 * record by offset, calls perform and reads the results from the same record.
 * TargetSetRepository::use joins the sets from the file with their state from the repository, and
 * hands both to its callback while the repository is locked. Finding, getting and saving all go
 * through it, so lsmInitialize has to provide the storage first.
 */
#include "snapshot/target_sets.h"

#include <algorithm>
#include <deque>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "snapshot/plugin_records.h"
#include "system/plugins/codes.h"
#include "versions/records.h"

namespace zar {
namespace {

// Operands and results of the plug-in's actions, by their places in its records.
constexpr std::size_t volumeList = 24, actionFlags = 32, pairNode = 56, resultList = 8208, snapStatus = 8216,
                      pairResult = 8224;
// lsmCheckSnapStatus puts this value among the operands, and lsmReleaseDataContainer later reads
// it back there to decide whether the pairs are kept.
constexpr std::uint64_t ofAllCopies = 3;  // among the flags
enum Action { listCopies = 1, askStatus = 4, checkPair = 8, fillSizes = 10 };

std::uint64_t addressOf(const void* record) {
    return reinterpret_cast<std::uintptr_t>(record);
}

// Nodes that the plug-in reads, and writes the sizes of volumes into.
class VolumeRecords {
public:
    // Each new node is linked behind the one before: after the third add, the second's next points
    // to the third. Growing at the end of a deque doesn't move its elements, so these links and
    // the returned reference hold.
    SnapVolumeRecord& add(const char16_t* source, const char16_t* target) {
        SnapVolumeRecord& node = records_.emplace_back();
        node.sourceName = source;
        node.targetName = target;
        if (records_.size() > 1) records_[records_.size() - 2].next = &node;
        return node;
    }
    std::uint64_t first() const { return records_.empty() ? 0 : addressOf(&records_.front()); }

private:
    std::deque<SnapVolumeRecord> records_;  // they stay where they are
};

// Looks a pair up by its source or by its target, as the member pointer says. The result points
// into the list and holds only while that isn't changed.
const krvSnapVolumeList_t* pairOf(const SnapVolumeList& pairs, std::u16string krvSnapVolumeList_t::*side,
                                  const std::u16string& id) {
    const auto found = std::ranges::find(pairs, id, side);
    return found == pairs.end() ? nullptr : &*found;
}

}  // namespace

LsmResult getFctDataContainers(const std::u16string& file, std::u16string_view prefix,
                               std::vector<CLunGroup>& sets) {
    std::vector<LsmTopic> topics;
    if (const LsmResult result = CLsmFile(file).ReadData(topics); result != LsmResult::ok) {
        (void)errorLogWrite(nlMsgTextW(2066, file));
        return result;
    }
    for (const LsmTopic& topic : topics) {
        CLunGroup& set = sets.emplace_back();
        // As many characters as the prefix has are cut off, without comparing them: with a prefix
        // of four, SET_7 becomes 7. The min keeps substr from throwing for a shorter name, which
        // leaves an empty id.
        set.id = topic.name.substr(std::min(prefix.size(), topic.name.size()));
        for (const CIdsRecord& record : topic.records)
            if (StriCmp(record.key, u"TARGET_VOLUME") == 0)
                set.luns.push_back({record.value(0), {}, record.value(1)});
        // One set without target volumes ends the reading. The sets so far, this one included, are
        // still in the vector, so callers have to go by the result.
        if (!set.luns.empty()) continue;
        (void)errorLogWrite(nlMsgTextW(2068, set.id, file));
        return LsmResult::emptySet;
    }
    return LsmResult::ok;
}

Rc TargetSets::perform(int action) {
    storage_.action = action;
    const Rc rc = storage_.hdwPerformAction();
    // The two warnings count as success for listCopies alone; for any other action they are logged
    // and returned as failures.
    const bool isWarning = rc == rc::copiesListedWithWarning || rc == rc::copiesListedWithNotice;
    if (rc.ok() || (action == listCopies && isWarning)) return {};
    (void)errorLogWrite(nlMsgTextW(5263, u"hdwPerformAction", storage_.message));
    return rc;
}

LsmResult TargetSets::lsmFindDataContainer(const CLunGroup& source, std::vector<CLunGroup>& sets,
                                           CLunGroup*& found) {
    found = nullptr;
    for (CLunGroup& set : sets) {
        if (set.inUse) continue;
        SnapVolumeList pairs;
        bool matched = false;
        const LsmResult result = lsmIsDataContainerMatching(source, set, pairs, matched);
        // A set without a fitting target is no reason to stop: the next one is tried. Other
        // failures end the search. If none fits, the result is ok and found stays null, and a
        // found set points into the caller's vector.
        if (result != LsmResult::ok && result != LsmResult::noTarget) return result;
        if (!matched) continue;
        set.matchingList = std::move(pairs);
        found = &set;
        break;
    }
    return LsmResult::ok;
}

LsmResult TargetSets::lsmIsDataContainerMatching(const CLunGroup& source, CLunGroup& target,
                                                 SnapVolumeList& pairs, bool& matched) {
    pairs.clear();
    matched = false;
    VolumeRecords properties;
    for (const CLun& lun : target.luns) properties.add(nullptr, lun.id.c_str());
    for (const CLun& lun : source.luns) properties.add(lun.id.c_str(), nullptr);
    storage_.setOperand(volumeList, properties.first());
    if (perform(fillSizes).failed()) return LsmResult::storageFailed;
    // Groups of different size, or an empty source, are no match but no error either: the result
    // is ok with matched false.
    if (source.luns.size() != target.luns.size() || source.luns.empty()) return LsmResult::ok;

    std::vector<CLun*> candidates;
    for (CLun& lun : target.luns) candidates.push_back(&lun);
    SnapVolumeList made;
    for (const CLun& lun : source.luns) {
        const krvSnapVolumeList_t* const before =
            pairOf(target.matchingList, &krvSnapVolumeList_t::sourceName, lun.id);
        // The one that it had comes first, and those of others not at all.
        const auto isBefore = [&](const CLun* one) { return before && one->id == before->targetName; };
        // Example: the set has kept the pair A with T1 and also owns T2 and T3. Source A tries T1,
        // T2, T3 in this order; a new source B tries only T2 and T3, as far as they are still
        // free, because T1 belongs to A's old pair.
        std::vector<CLun*> inTurn;
        std::ranges::copy_if(candidates, std::back_inserter(inTurn), isBefore);
        std::ranges::copy_if(candidates, std::back_inserter(inTurn), [&](const CLun* one) {
            return !pairOf(target.matchingList, &krvSnapVolumeList_t::targetName, one->id);
        });
        CLun* taken = nullptr;
        SnapVolumeRecord pair{};
        for (CLun* const candidate : inTurn) {
            // Emptied for each candidate, as the plug-in writes into it. After the loop it holds
            // the values for the candidate taken, which are used below.
            pair = {};
            pair.sourceName = lun.id.c_str();
            pair.targetName = candidate->id.c_str();
            storage_.setOperand(pairNode, addressOf(&pair));
            if (perform(checkPair).failed()) return LsmResult::noTarget;
            if (storage_.result(pairResult) == 0) continue;
            taken = candidate;
            break;
        }
        // Earlier choices aren't undone: if one source finds no target among those left, the whole
        // set is given up. The caller's pairs stay empty then, since they are filled only when
        // every source has its target.
        if (!taken) {
            (void)errorLogWrite(nlMsgTextW(2060, target.id, lun.id));
            return LsmResult::noTarget;
        }
        taken->size = formatText(u"%lld_Bytes", static_cast<std::int64_t>(pair.cacheSize));
        krvSnapVolumeList_t& entry = made.emplace_back();
        entry.sourceName = lun.id;
        entry.auxValue = pair.auxValue;
        entry.targetName = taken->id;
        entry.cacheSize = pair.cacheSize;
        std::erase(candidates, taken);
    }
    pairs = std::move(made);
    matched = true;
    return LsmResult::ok;
}

Rc TargetSets::lsmCheckSnapStatus(const SnapVolumeList& volumes, Check check, std::uint32_t& status) {
    constexpr std::uint64_t plain = 1, full = ofAllCopies, some = 12;
    status = 0;
    if (volumes.empty()) {
        (void)errorLogWrite(nlMsgTextW(2057));
        return rc::invalidParameter;
    }
    VolumeRecords records;
    for (const krvSnapVolumeList_t& volume : volumes) {
        SnapVolumeRecord& node = records.add(volume.sourceName.c_str(), volume.targetName.c_str());
        node.value16 = volume.value16;
    }
    storage_.setOperand(volumeList, records.first());
    storage_.setOperand(actionFlags, check == Check::all ? full : some);
    // Cleared so that no address of an earlier action is taken for the list. If the plug-in then
    // gives none, the loop is skipped and status stays 0.
    std::ranges::fill(storage_.results, std::uint8_t{0});
    if (const Rc rc = perform(listCopies); rc.failed()) return rc;
    // The result is the address of an array of pointers to records, which ends with a null
    // pointer.
    const auto* const* node = reinterpret_cast<const SnapVolumeRecord* const*>(
        static_cast<std::uintptr_t>(storage_.result(resultList)));
    for (; node && *node; ++node) {
        storage_.setOperand(volumeList, addressOf(*node));
        storage_.setOperand(actionFlags, (*node)->value16 == 1 ? full : plain);
        if (const Rc rc = perform(askStatus); rc.failed()) return rc;
        status = static_cast<std::uint32_t>(storage_.result(snapStatus));
        // A single 0 decides for all: answers of 5, 0 and 7 end with 0 at the second copy, while 5
        // and 7 end with 7, the last one.
        if (status == 0) break;
    }
    return {};
}

// --- The repository ---

LsmResult TargetSetRepository::lsmInitialize(const std::u16string& directory, HdwObject* storage,
                                             const std::u16string& file, std::u16string_view prefix) {
    if (!storage) {
        (void)errorLogWrite(nlMsgTextW(2052));
        return LsmResult::noPlugin;
    }
    directory_ = directory;
    file_ = file;
    prefix_ = prefix;
    storage_ = storage;
    // Does no work, but shows at once whether the file can be read and the repository locked.
    return use([](RepositoryLock&, std::vector<CLunGroup>&) { return LsmResult::ok; });
}

// The file says which sets there are, and the repository how they stand.
LsmResult TargetSetRepository::use(const Use& work) const {
    if (!storage_) {
        (void)errorLogWrite(nlMsgTextW(2057));
        return LsmResult::notBegun;
    }
    std::vector<CLunGroup> sets;
    if (const LsmResult result = getFctDataContainers(file_, prefix_, sets); result != LsmResult::ok)
        return result;
    // Lives until work has returned, so the state that work sees can't change under it. Changes to
    // the sets themselves are lost afterwards: work has to commit them or copy them out.
    RepositoryLock repository;
    if (const LsmResult result = repository.lsmLockLocalRepository(directory_); result != LsmResult::ok)
        return result;
    for (CLunGroup& set : sets) {
        const CDataContainer* const known = repository.find(set.id);
        if (!known) continue;
        set.inUse = known->isInUse();
        set.matchingList = known->matchingList;
    }
    return work(repository, sets);
}

LsmResult TargetSetRepository::save(const CLunGroup& set) const {
    return use([&](RepositoryLock& repository, const std::vector<CLunGroup>& sets) {
        if (std::ranges::find(sets, set.id, &CLunGroup::id) == sets.end()) {
            (void)errorLogWrite(nlMsgTextW(2058, set.id));
            return LsmResult::notThere;
        }
        const auto isKnown = [&](const CDataContainer& container) {
            return std::ranges::find(sets, container.getDcId(), &CLunGroup::id) != sets.end();
        };
        // The old record of this set goes, and so do records of sets that the file no longer
        // names. With 1, 2 and 9 in the repository and 1 and 2 in the file, saving 2 leaves 1 and
        // a new 2.
        std::erase_if(repository.containers, [&](const CDataContainer& container) {
            return container.getDcId() == set.id || !isKnown(container);  // or its people have ended it
        });
        repository.containers.emplace_back(set.id, set.matchingList)
            .setProperty(LmProperty::LM_DC_STATE, set.inUse ? u"2" : u"0");
        return repository.lsmCommit();
    });
}

LsmResult TargetSetRepository::lsmGetDataContainer(State state, CLunGroup& set, Missing missing) {
    return use([&](RepositoryLock&, const std::vector<CLunGroup>& sets) {
        // Takes the first set in the order of the file whose inUse fits the wish, and copies it
        // out before the lock ends.
        const auto found = std::ranges::find(sets, state == State::inUse, &CLunGroup::inUse);
        if (found != sets.end()) return set = *found, LsmResult::ok;
        if (missing == Missing::isTold)
            (void)errorLogWrite(nlMsgTextW(2062, state == State::inUse ? "IN_USE" : "AVAILABLE"));
        return LsmResult::notThere;
    });
}

LsmResult TargetSetRepository::lsmFindDataContainer(const CLunGroup& source, CLunGroup& set) {
    return use([&](RepositoryLock&, std::vector<CLunGroup>& sets) {
        CLunGroup* found = nullptr;
        // The match goes only into the caller's copy. lsmLockDataContainer has to follow to record
        // the pairs and that the set is in use.
        const LsmResult result = TargetSets(*storage_).lsmFindDataContainer(source, sets, found);
        if (result != LsmResult::ok) return result;
        return found ? (set = *found, LsmResult::ok) : LsmResult::notThere;
    });
}

LsmResult TargetSetRepository::lsmLockDataContainer(CLunGroup& set) {
    set.inUse = true;
    return save(set);
}

LsmResult TargetSetRepository::lsmReleaseDataContainer(CLunGroup& set) {
    set.inUse = false;
    // Pairs that are kept let the next match try the same targets first. They are dropped unless
    // the flags last put into the storage record were those for all copies.
    if (storage_ && storage_->operand(actionFlags) != ofAllCopies) set.matchingList.clear();
    return save(set);
}

}  // namespace zar
