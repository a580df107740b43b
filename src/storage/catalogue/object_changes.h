// Changes to the objects of the catalogue, inside one SQL transaction. Whoever
// commits it calls finish before: that is when containers and ids are accounted,
// and the changes described for the container where they are to be told.
//
// Each change also thins the versions of its object by the rules of the policy,
// so that nothing is kept longer than the next transaction that touches it, but for
// what a restore still needs that is not over.
//
// Names and attributes of new versions are not copied: they stay until finish.
#pragma once

#include <cstdint>
#include <limits>
#include <map>
#include <optional>
#include <span>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "options/policy/policy_set.h"
#include "storage/catalogue/catalogue.h"
#include "storage/catalogue/groups_in_use.h"
#include "storage/catalogue/restore_moments.h"
#include "storage/containers/description.h"
#include "storage/containers/pieces.h"
#include "storage/settings/sound_time.h"

namespace zar {

// What an archive has beside a backup: see the table of that name.
struct ArchiveFacts {
    ByteView description;
    std::optional<Seconds> lastDay;
    std::optional<std::uint16_t> daysAfterEvent;
};

struct NewVersion {
    ObjectKey name;
    std::uint32_t mgmtClass = 0, copyGroup = 0;
    ByteView owner, info;
    SentStream stream;
    std::optional<Membership> group;         // a member of that leader's group
    std::optional<std::uint8_t> leadsGroup;  // of this type
    VersionExtras extras;
    std::optional<ArchiveFacts> archive;  // nothing replaces it, and it replaces nothing
};

// For so many days older versions stay as they were, when a file is gone or its class is another one.
constexpr std::uint16_t daysOfPatience = 30;

// The clean-up overwrites what a person has deleted there (containers/reclaim.cpp).
Rc noteDeletedIn(SqlDatabase& sql, std::uint32_t container);

class ObjectChanges {
public:
    ObjectChanges(ObjectCatalogue& catalogue, const PolicySet& policy, Seconds now)
        : catalogue_(catalogue), sql_(catalogue.sql()), policy_(policy), now_(now) {
        failure_.note(restores_.read(sql_, now));
        failure_.note(groupsInUse_.read(sql_, now));
        failure_.note(readTime());
    }

    // The active version becomes inactive, and this one takes its place. rc::dedupRefused when it refers to a
    // piece that is not there.
    Rc insert(const NewVersion& version, std::uint64_t& id);

    // These answer rc::notFound when the object has no active version.
    Rc expire(const ObjectKey& name);
    Rc update(const ObjectKey& name, std::optional<ByteView> owner, std::optional<ByteView> info);
    // The newest version, if there is one. The others follow by settle, after a while: the class may have
    // been missing for a night.
    Rc rebind(const ObjectKey& name, std::uint32_t mgmtClass);
    // rc::alreadyExists when another object has the new name, unless the histories may be merged.
    Rc rename(const ObjectKey& name, ByteView newHl, ByteView newLl, bool merge);

    // The version that differences with this token belong to; rc::notFound when there is none, or its data is
    // damaged. They are inserted as members of its group, see deltas.cpp.
    Rc findBase(const ObjectKey& name, ByteView token, std::uint64_t& id);

    // These answer rc::notFound when the node has no version of that id. An archive is none for removals and
    // groups: somebody may hold it. rc::backupInUse for the removal of what somebody reads from.
    Rc checkOwned(std::uint64_t id, std::int64_t node, Repository repository = Repository::backup);
    Rc remove(std::uint64_t id, std::int64_t node);
    // Of a group that is still built: nobody restores from it.
    bool isOpenLeader(std::uint64_t id);
    // Of an archive, whoever owns it.
    Rc removeArchived(std::uint64_t id);
    Rc moveArchived(std::uint64_t id, const ObjectKey& to);

    Rc addMembers(std::uint64_t leader, std::uint8_t type, std::span<const std::uint64_t> members,
                  std::int64_t node);
    Rc removeMembers(std::uint64_t leader, std::span<const std::uint64_t> members, std::int64_t node);

    // Some of what rebind and thin have left to do.
    Rc settle(bool& isDone);
    bool leavesVersions() const { return leavesVersions_; }

    // Removes what the rules keep no longer.
    Rc thin(std::int64_t directory, ByteView name);
    // Some of what a deleted file space held in one directory; in the end the directory.
    Rc removeFromDirectory(std::int64_t directory);
    // What the file space has held was taken from it.
    Rc tellEmptied(std::uint32_t fileSpace, Repository repository);
    const GroupsInUse& groupsInUse() const { return groupsInUse_; }
    const SoundTime& time() const { return time_; }
    // Whoever changes a version otherwise, or what belongs to it, calls this.
    void tellChanged(std::uint64_t id) { changed_.push_back(id); }
    // From now on what is removed is gone by somebody's will, and not by rules that would remove
    // it again.
    void tellRemovals() { tellsRemovals_ = isDeleting_ = true; }
    // After directories went to another file space.
    void forgetDirectory() { lastDirectory_ = 0; }

    // The data moved, unless the version is gone meanwhile.
    Rc moveStream(std::uint64_t id, const StoredStream& from, const StoredStream& to);
    Rc movePiece(std::uint64_t id, const StoredStream& from, const StoredStream& to);
    // Describes a version, or a piece, once more, as it is now.
    Rc tellAgain(std::uint64_t id);
    Rc tellPiece(std::uint64_t id);

    // The place behind the data of the transaction, where its description will be. Changes that
    // only remove what the rules keep no longer need none.
    Rc finish(const StoredStream& place = {});
    Description description;
    std::uint64_t number() const { return number_; }  // of the transaction; its versions have lower ones
    std::uint64_t firstNumber() const { return firstNumber_; }
    std::uint64_t inserted() const { return inserted_; }
    std::uint32_t backedUp() const { return backedUp_; }  // the file space that new files went to, or 0

private:
    struct Kept {
        std::uint64_t id = 0;
        ObjType type{};
        std::uint32_t mgmtClass = 0;
        Seconds ended = 0;
        std::uint32_t container = 0;
        std::uint64_t length = 0;
        std::uint16_t flags = 0;
        std::uint64_t endNumber = 0;
    };
    struct NewRow {
        std::int64_t directory = 0;
        StoredVersion version;
    };
    struct Account {
        std::uint64_t end = 0;  // 0: nothing was added
        std::int64_t live = 0, versions = 0;
        std::uint64_t told = 0, toldOf = 0;
        std::uint64_t firstId = std::numeric_limits<std::int64_t>::max(), lastId = 0;  // of what was added
    };

    Rc usePieces(std::uint64_t version, const SentStream& stream, std::uint16_t& flags);
    Rc usePiece(std::int64_t node, const SentPiece& sent, std::uint64_t& id);
    Rc releasePieces(std::uint64_t version);
    Rc removeUnusedPieces();
    // Of versions and pieces.
    void countIn(std::uint64_t id, const StoredStream& stream);
    void countOut(const StoredStream& stream);
    bool countMoved(std::uint64_t id, const StoredStream& from, const StoredStream& to);  // unless it is gone

    void tell(const StoredVersion& version);
    Rc finishDescription(const StoredStream& place);
    Rc readTime();
    Rc readNumber();  // of the next version
    Rc takeNumber(std::uint64_t& number);
    Rc end(Kept& version);
    Rc directoryOf(const ObjectKey& name, bool create, std::int64_t& directory);
    // Whoever looks for versions by anything but their name calls this before.
    Rc writeNewRows();
    Rc versionsOf(std::int64_t directory, ByteView name, ObjType type, std::vector<Kept>& versions,
                  std::size_t most = std::numeric_limits<std::int32_t>::max());
    Rc noteRead(const std::vector<Kept>& versions);
    Rc settleOne(std::size_t& changed, bool& isDone);
    Rc rebindAll();
    Rc rebindNow(std::int64_t directory, ByteView name, ObjType type, std::uint32_t mgmtClass);
    Rc rebindOne(Kept& version, std::uint32_t mgmtClass);
    // The active version, if any, becomes inactive.
    Rc endActive(std::int64_t directory, const ObjectKey& name);
    Rc activeVersion(const ObjectKey& name, std::int64_t& directory, std::uint64_t& id);
    enum class Patience : bool { no, yes };
    Rc thin(std::int64_t directory, std::vector<Kept>& versions, Patience patience = Patience::yes);
    bool isOver(const Kept& version, std::uint16_t days) const;
    Rc isRebound(const Kept& version, bool& lately);
    Rc settleSoon(std::uint64_t version);
    // By a restore that is not over, or by who reads from it otherwise.
    bool isNeeded(std::int64_t directory, const Kept& version, Rc& rc);
    // Removes the version, unless differences need it.
    Rc letGo(const Kept& version);
    bool hasDeltas(const Kept& version, Rc& rc);
    Rc findLeftBases(std::uint64_t delta, std::vector<std::uint64_t>& bases);
    // With the members of its group that are in no other one, and those of theirs.
    Rc removeVersion(const Kept& version);
    Rc removeVersionById(std::uint64_t id);
    Rc removeAlone(const Kept& version, std::vector<std::uint64_t>& orphans);
    Rc findVersion(std::uint64_t id, std::optional<Kept>& version);
    Rc flag(std::uint64_t id, std::uint16_t flags, bool on);
    Rc fileSpaceOf(std::uint64_t id, std::int64_t node, Repository repository, std::uint32_t& fileSpace);
    const CopyGroup& rulesOf(std::uint32_t mgmtClass) const;

    ObjectCatalogue& catalogue_;
    SqlDatabase& sql_;
    const PolicySet& policy_;
    const Seconds now_;
    SoundTime time_;  // by which days are counted
    RestoreMoments restores_;
    GroupsInUse groupsInUse_;
    FirstFailure failure_;  // of the beginning

    std::uint64_t nextVersion_ = 0, firstNumber_ = 0, number_ = 0, inserted_ = 0;
    std::vector<std::uint64_t> changed_;   // versions to be described as they are in the end
    std::vector<std::uint64_t> released_;  // pieces that nobody may use any more
    std::uint64_t toldHere_ = 0;
    std::uint32_t toldFileSpace_ = 0, toldClass_ = 0;
    std::uint64_t toldClock_ = 0;
    bool tellsRemovals_ = false, leavesVersions_ = false;
    bool isDeleting_ = false;  // what a person wants gone
    // By directory, name and type; carried out once, before anything else looks at the objects.
    std::map<std::tuple<std::int64_t, std::vector<std::uint8_t>, ObjType>, std::uint32_t> rebound_;
    std::map<std::uint32_t, Account> containers_;
    std::uint32_t lastFileSpace_ = 0;  // most objects lie where the one before them does
    Repository lastRepository_{};
    std::vector<std::uint8_t> lastPath_;
    std::int64_t lastDirectory_ = 0;
    std::vector<Kept> versions_;
    std::unordered_map<std::uint64_t, unsigned> readTimes_;  // long histories, by their first version
    std::size_t readAgain_ = 0;                              // versions of those, too often
    std::uint32_t backedUp_ = 0;
    std::size_t moved_ = 0, removed_ = 0;  // versions, while others wait

    std::vector<NewRow> newRows_;  // of versions that the catalogue does not hold yet
    struct {
        std::int64_t id = 0;
        ByteView lastName;
    } newDirectory_;  // to which nothing but objects in the order of their names was added
};

}  // namespace zar
