/*
 * Keeps the list of containers in two text files of one directory, the first with their properties
 * and the second with their volume pairs. A change begins with lsmLockLocalRepository, which takes
 * the lock file and then reads both files into containers. Finding, creating and destroying work
 * on that list in memory, and lsmCommit writes it back. The highest version number given so far
 * travels along in newest_ and is stored with the states, so that it outlives the versions
 * themselves. lsmRead does the reading alone and takes no lock.
 */
#include "versions/repository.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/name_tests.h"
#include "base/text/strings.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "platform/volumes/volumes.h"
#include "versions/records.h"

namespace zar {
namespace {

constexpr std::u16string_view stateTopic = u"TARGET_SETS_STATE", stateKey = u"TARGET_SET:",
                              volumeKey = u"TARGET_VOLUME", numbersTopic = u"VERSION_NUMBERS",
                              newestKey = u"NEWEST:";
// 5 * 1,048,576 = 5,242,880 bytes.
constexpr std::uint64_t roomNeeded = 5 << 20;

CLsmFile stateFile(const std::u16string& directory) {
    return CLsmFile(directory + u"\\TargetSetsState");
}
CLsmFile matchingFile(const std::u16string& directory) {
    return CLsmFile(directory + u"\\MatchingList");
}

// Sets of snapshots go by their ids, which stand in braces there. Older programs have left those out.
constexpr LmProperty setIds[] = {LmProperty::LM_SNAPSHOTSET_ID, LmProperty::LM_FS_SNAPSHOT_ID};

// The position in the record is the property's number less one, so the numbers of LmProperty are
// part of the file format: renumbering them would make existing files be read wrongly.
CIdsRecord recordOf(const CDataContainer& container) {
    CIdsRecord record{std::u16string(stateKey), {}};
    record.values.reserve(lmProperties);
    for (std::size_t id = 1; id <= lmProperties; ++id)
        record.values.push_back(container.getProperty(static_cast<LmProperty>(id)));
    for (const LmProperty id : setIds) {
        std::u16string& value = record.values[static_cast<std::size_t>(id) - 1];
        // The test for the brace keeps an id that already has them from getting a second pair.
        // Empty values and other texts are no GUIDs and stay as they are.
        if (utIsGuidString(value) && !value.starts_with(u'{')) value = u'{' + value + u'}';
    }
    return record;
}

CDataContainer containerOf(CIdsRecord record) {
    CDataContainer container;
    // A record with fewer values is filled up with empty ones and surplus values are dropped, so
    // the loop can take every index from 0 to lmProperties - 1.
    record.values.resize(lmProperties);
    for (std::size_t id = 1; id <= lmProperties; ++id)
        container.setProperty(static_cast<LmProperty>(id), std::move(record.values[id - 1]));
    for (const LmProperty id : setIds) {
        const std::u16string& value = container.getProperty(id);
        if (value.starts_with(u'{') && value.ends_with(u'}'))
            container.setProperty(id, value.substr(1, value.size() - 2));
    }
    return container;
}

LsmTopic topicOf(const CDataContainer& container) {
    LsmTopic topic{container.getDcId(), u" each record represent a target-source relationship", {}};
    // The third place is left empty and is written as "-". The snapshot's id therefore is the
    // fourth value, which volumesOf reads with index 3.
    for (const krvSnapVolumeList_t& volume : container.matchingList)
        topic.records.push_back(
            {std::u16string(volumeKey), {volume.targetName, volume.sourceName, u"", volume.snapshotId}});
    return topic;
}

SnapVolumeList volumesOf(const LsmTopic& topic) {
    SnapVolumeList volumes;
    for (const CIdsRecord& record : topic.records) {
        if (StriCmp(record.key, volumeKey) != 0) continue;
        krvSnapVolumeList_t volume;
        volume.targetName = record.value(0);
        volume.sourceName = record.value(1);
        volume.snapshotId = record.value(3);
        volumes.push_back(std::move(volume));
    }
    return volumes;
}

// Of those that are gone, too.
int newestNumber(const std::vector<LsmTopic>& states, const std::vector<CDataContainer>& containers) {
    // With containers numbered 3 and 4 and a stored NEWEST of 7 the result is 7, and the next
    // version becomes 8, although 5 to 7 no longer exist.
    int newest = 0;
    for (const CDataContainer& container : containers) newest = std::max(newest, container.number());
    for (const LsmTopic& topic : states)
        if (topic.name == numbersTopic)
            for (const CIdsRecord& record : topic.records)
                newest = std::max(newest, leadingNumber<int>(toUtf8(record.value(0))));
    return newest;
}

bool hasRoom(const std::u16string& directory) {
    ULARGE_INTEGER available{};
    // If the system can't tell the free space, writing is tried anyway and reports its own
    // failure.
    return !GetDiskFreeSpaceExW(directory.c_str(), &available, nullptr, nullptr) ||
           available.QuadPart >= roomNeeded;
}

}  // namespace

// Puts the states and the volume pairs together by the containers' ids. A missing file isn't an
// error: with neither of them there the repository is simply empty. The states are handed out as
// well, since newestNumber needs the topic with the numbers.
static LsmResult readContainers(const std::u16string& directory, std::vector<CDataContainer>& containers,
                                std::vector<LsmTopic>& states) {
    containers.clear();
    std::vector<LsmTopic> pairs;
    bool wentBack = false;
    const LsmResult state = stateFile(directory).ReadData(states, &wentBack);
    if (state != LsmResult::ok && state != LsmResult::notThere) return state;
    const LsmResult matching = matchingFile(directory).ReadData(pairs);
    if (matching != LsmResult::ok && matching != LsmResult::notThere) return matching;

    if (state == LsmResult::notThere) {
        // Somebody has taken the file away. What the other one tells keeps the numbers and the
        // snapshots from being used or removed by others.
        for (const LsmTopic& topic : pairs) {
            CDataContainer& container = containers.emplace_back(topic.name, volumesOf(topic));
            // The pairs carry no properties, so the state is set here explicitly; the rest stays
            // as the constructor leaves it.
            container.setProperty(LmProperty::LM_DC_STATE, u"0");
        }
        return LsmResult::ok;
    }
    const auto isState = [](const LsmTopic& one) { return StriCmp(one.name, stateTopic) == 0; };
    // An empty file passes as whole in ReadData, so the lack of the topic is noticed only here. If
    // the former content can't be used either, the states remain unchanged and the search below
    // fails.
    if (std::ranges::none_of(states, isState)) wentBack = stateFile(directory).ReadFormer(states);
    const auto topic = std::ranges::find_if(states, isState);
    if (topic == states.end()) {
        (void)errorLogWrite(nlMsgTextW(2070, stateFile(directory).path()));
        return LsmResult::damaged;
    }
    const auto isBefore = [](std::u16string_view a, std::u16string_view b) { return StriCmp(a, b) < 0; };
    // The keys are views of the names in pairs, which therefore must not change while the map is
    // in use. Names that differ only in case count as the same, and the first of them wins.
    std::map<std::u16string_view, const LsmTopic*, decltype(isBefore)> pairsOf(isBefore);
    for (const LsmTopic& one : pairs) pairsOf.emplace(one.name, &one);
    containers.reserve(topic->records.size());
    for (CIdsRecord& record : topic->records) {
        if (StriCmp(record.key, stateKey) != 0) continue;
        // This uses up the records of the state topic. The topic with the numbers is a separate
        // one and is still intact when lsmRead looks for it.
        CDataContainer& container = containers.emplace_back(containerOf(std::move(record)));
        const auto own = pairsOf.find(container.getDcId());
        if (own == pairsOf.end()) continue;
        container.matchingList = volumesOf(*own->second);
        // What remains in the map after the loop are the pairs for which there is no state.
        pairsOf.erase(own);
    }
    // What came after the content that was gone back to: its snapshots are somebody's.
    if (!wentBack) return LsmResult::ok;
    // After an ordinary read such pairs are left out, as they can stem from a commit that ended
    // between its two files. Here they may belong to versions newer than the former states, so
    // they are kept as containers.
    for (const auto& [name, one] : pairsOf) {
        CDataContainer& container = containers.emplace_back(one->name, volumesOf(*one));
        container.setProperty(LmProperty::LM_DC_STATE, u"0");
    }
    return LsmResult::ok;
}

LsmResult lsmRead(const std::u16string& directory, std::vector<CDataContainer>& containers, int* newest) {
    std::vector<LsmTopic> states;
    const LsmResult result = readContainers(directory, containers, states);
    // Worked out after a failure too, from whatever has been read; the result says whether it can
    // be used.
    if (newest) *newest = newestNumber(states, containers);
    return result;
}

LsmResult RepositoryLock::lsmLockLocalRepository(const std::u16string& directory, std::chrono::seconds wait) {
    if (psFileCreateDir(directory).failed()) {
        (void)errorLogWrite(nlMsgTextW(2065, directory));
        return LsmResult::noDirectory;
    }
    psLockFile lock;
    if (lock.open(directory + u"\\LsmLock").failed()) return LsmResult::fileFailed;
    const auto until = std::chrono::steady_clock::now() + wait;
    // The first try doesn't wait, so that the messages about waiting appear only when somebody
    // really holds the lock and the caller is willing to wait.
    Rc rc = lock.lock(psLockFile::Wait::no);
    if (rc == rc::fileInUse && wait.count() > 0) {
        (void)errorLogWrite(nlMsgTextW(2055));
        (void)errorLogWrite(nlMsgTextW(2056, static_cast<std::int32_t>(wait.count())));
    }
    // Any failure other than a lock in use ends the loop at once. The time is looked at only
    // between tries, so the last one may run past it.
    while (rc == rc::fileInUse && std::chrono::steady_clock::now() < until)
        rc = lock.lock(psLockFile::Wait::tenSeconds);
    if (rc.failed()) {
        (void)errorLogWrite(nlMsgTextW(2054, rc, directory));
        return rc == rc::fileInUse ? LsmResult::inUse : LsmResult::fileFailed;
    }

    // Read only under the lock, or another program could change the files between this and
    // lsmCommit. Until the reading succeeds the lock belongs to the local variable, and the object
    // doesn't take it over.
    if (const LsmResult result = lsmRead(directory, containers, &newest_); result != LsmResult::ok)
        return result;
    directory_ = directory;
    lock_ = std::move(lock);
    return LsmResult::ok;
}

// The pointer goes into the list itself and is good only until a container is created or
// destroyed.
CDataContainer* RepositoryLock::find(std::u16string_view id) {
    const auto found = std::ranges::find(containers, id, &CDataContainer::getDcId);
    return found == containers.end() ? nullptr : &*found;
}

CDataContainer& RepositoryLock::lsmCreateDataContainer(std::u16string_view prefix, SnapVolumeList volumes) {
    // Numbers in ids are used again, unlike version numbers: with 1 and 3 taken the new id ends in
    // 2, while its version number is one above the highest ever stored. Numbers count as taken
    // whatever the prefix. Nothing is on the disk before lsmCommit.
    std::set<int> taken;
    for (const CDataContainer& container : containers) taken.insert(container.numberOfId());
    int number = 1;
    while (taken.contains(number)) ++number;
    CDataContainer& made = containers.emplace_back(formatText(u"%s%d", prefix, number), std::move(volumes));
    made.setProperty(LmProperty::LM_VERSION_NUMBER, formatText(u"%d", ++newest_));
    return made;
}

void RepositoryLock::lsmDestroyDataContainer(std::u16string_view id) {
    // An id that isn't there changes nothing.
    std::erase_if(containers, [&](const CDataContainer& container) { return container.getDcId() == id; });
}

// The volumes go first: a container that the state file has is complete at every moment.
LsmResult RepositoryLock::lsmCommit() const {
    // Asked before either file is touched, so that a full disk is less likely to stop the commit
    // between the two.
    if (!hasRoom(directory_)) return LsmResult::noRoom;
    // Both topics exist from the start, because the reference to the first would dangle if the
    // vector grew.
    std::vector<LsmTopic> state(2);
    LsmTopic& states = state.front();
    states.name = stateTopic;
    states.comment = u" each record describes the state of a target volumes set";
    states.records.reserve(containers.size());
    state.back() = {std::u16string(numbersTopic),
                    u" no version gets the number of an earlier one",
                    {{std::u16string(newestKey), {formatText(u"%d", newest_)}}}};
    std::vector<LsmTopic> pairs;
    for (const CDataContainer& container : containers) {
        states.records.push_back(recordOf(container));
        if (!container.matchingList.empty()) pairs.push_back(topicOf(container));
    }
    const LsmResult result = matchingFile(directory_).WriteData(pairs);
    // When the pairs can't be written the states are left alone, so a new container doesn't appear
    // there without its volumes.
    return result == LsmResult::ok ? stateFile(directory_).WriteData(state) : result;
}

}  // namespace zar
