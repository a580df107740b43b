// What the server knows: its nodes, their file spaces, the versions of their
// objects, and where in the containers the data of each lies. A SQLite database
// in write-ahead mode; names stand in it as the wire brings them.
//
// One thread at a time uses a ObjectCatalogue; each is a connection of its own to the
// same database, and CataloguePool lends them. Readers disturb nobody. Writers
// wait for each other, among processes as well.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "base/text/ds_date.h"
#include "options/policy/policy_set.h"
#include "storage/catalogue/sqlite.h"
#include "storage/store_folder.h"
#include "wire/codes.h"
#include "wire/header.h"

namespace zar {

// Where the data of a version lies; one without data lies where it is told (description.h).
struct StoredStream {
    std::uint32_t container = 0;
    std::uint64_t start = 0, length = 0;
    std::uint32_t crc = 0;
    bool hasDigest = false;  // which tells whether it is sound; it has no checksum then
    // Length and checksum are those of the bytes that lie there. When the server has packed them
    // (block_packing.h), this is how many they were.
    std::uint64_t plain = 0;
    std::uint64_t sent() const { return plain != 0 ? plain : length; }
};

// The object that a verb names. Its versions have these names and this kind.
struct ObjectKey {
    std::uint32_t fileSpace = 0;
    ObjType type{};
    ByteView hl, ll;
    Repository repository = Repository::backup;  // or archive: the same name in both is two objects
};

// Files, and the differences that are stored in their place, are versions of one
// object; other types are objects of their own beside it.
constexpr bool sameKind(ObjType a, ObjType b) {
    constexpr auto kind = [](ObjType type) {
        return type == ObjType::delta || type == ObjType::base ? ObjType::file : type;
    };
    return kind(a) == kind(b) || a == ObjType::wildcard || b == ObjType::wildcard;
}

// Names as rows hold them and as the index does: without the marker that nearly all of them end in.
using StoredName = std::variant<std::string_view, ByteView>;
StoredName storedName(ByteView name);
ByteView shortName(ByteView name);

inline std::vector<std::uint8_t> copied(ByteView bytes) {
    return {bytes.begin(), bytes.end()};
}

using Seconds = std::int64_t;  // since 1970
inline constexpr Seconds day = 24 * 60 * 60;

struct StoredVersion {
    std::uint64_t id = 0;
    ObjectKey name;
    std::uint32_t mgmtClass = 0, copyGroup = 0;
    ByteView owner, info;
    Seconds inserted = 0;
    Seconds ended = 0;  // when it was replaced or deleted; 0 for the active one
    // The number that came next then, which clocks don't change; 0: unknown, the server was an older one.
    std::uint64_t endNumber = 0;
    StoredStream stream;
    std::uint16_t flags = 0;

    // Bits of `flags`; bits 4 to 7 are the type of the group that a leader leads. A version with
    // hasOwnPiece has one piece, whose number comes behind its own, and no row that says so. Its stream is
    // packed (packed_bytes.h) with isPacked, and always beside pieces. With hasChecks its parts can be read
    // by themselves (part_sums.h).
    static constexpr std::uint16_t isLeader = 1, isMember = 2, hasExtras = 4, isDamaged = 8, hasPieces = 256,
                                   hasOwnPiece = 512, isPacked = 1024, hasChecks = 2048;
    static constexpr std::uint16_t leaderOf(std::uint8_t groupType) {
        return static_cast<std::uint16_t>(isLeader | (groupType & 0xF) << 4);
    }
    std::uint8_t leadsType() const { return flags >> 4 & 0xF; }
    bool active() const { return ended == 0; }
    // Whether it was the active one before the version of this number came.
    bool wasActiveBefore(std::uint64_t number) const {
        return id < number && (active() || endNumber >= number);
    }
};

// About what a restore has to bring: of a version with pieces its own stream is hardly anything.
std::uint64_t restoredSize(const StoredVersion& version);

// What few versions have.
struct VersionExtras {
    std::vector<std::uint8_t> recognitionToken, clientHeader;
    std::vector<std::uint8_t> encryptionKey;  // enciphered by the server
    bool empty() const { return recognitionToken.empty() && clientHeader.empty() && encryptionKey.empty(); }
};

struct Membership {
    std::uint8_t type = 0;
    std::uint64_t leader = 0;
};

struct StoredNode {
    std::int64_t id = 0;
    std::string name;                // UTF-8
    std::vector<std::uint8_t> keys;  // enciphered, see node_keys.h
    std::string contact, platform;
    Seconds registered = 0, lastAccess = 0, keysSet = 0;
    bool locked = false;         // it can't sign on
    bool administrator = false;  // it can sign on to give commands, too
};

// For a new password: sessions know by it that theirs is an older one.
constexpr Seconds passwordTime(const StoredNode& node, Seconds now) {
    return now > node.keysSet ? now : node.keysSet + 1;
}

// What an answer has room for, of all texts of an object or a file space. Longer ones are damaged: what is
// left of each is enough to name it.
inline constexpr std::size_t mostOfTexts = longestSmallVerb - 2048, leftOfLongText = 200;

struct StoredFileSpace {
    std::uint32_t id = 0;
    std::int64_t node = 0;
    std::vector<std::uint8_t> name, type, info;
    std::uint8_t delimiter = 0;
    std::uint16_t codePage = 0;
    std::uint64_t occupancy = 0, capacity = 0;
    Seconds backStart = 0, backComplete = 0, imageDate = 0, deletion = 0;
    Seconds lastBackup = 0, lastArchive = 0, lastMigration = 0;
    std::uint32_t maxPathLength = 0, objectCount = 0;
    std::vector<std::uint8_t> entityName, entityType, parentName, macAddress;
    std::uint32_t entityInfo = 0;
    std::uint64_t protectSize = 0;

    // In the order of the table.
    void columns(auto&& take) {
        take(id, node, name, type, info, delimiter, codePage, occupancy, capacity, backStart, backComplete,
             imageDate, deletion, lastBackup, lastArchive, lastMigration, maxPathLength, objectCount,
             entityName, entityType, parentName, macAddress, entityInfo, protectSize);
    }
};

class ObjectCatalogue {
public:
    // Makes the database when there is none.
    static Rc create(std::u16string_view path);
    // One of an earlier version of this server gets what it lacks. rc::dbCorrupt for a damaged one,
    // rc::dbDownlevel for one of a later version; both stay as they are.
    Rc open(const FolderPtr& folder, std::u16string_view name);
    Rc open(std::u16string_view path);

    // Reads everything. rc::dbCorrupt for damage.
    Rc verify();

    SqlDatabase& sql() { return sql_; }

    // --- Nodes. rc::notFound when there is none. ---
    Rc findNode(std::string_view name, StoredNode& node);
    Rc findNode(std::int64_t id, StoredNode& node);
    Rc saveNode(StoredNode& node);  // a new one when it has no id
    // Of one without file spaces.
    Rc removeNode(std::int64_t id);
    // Who signs on without a word of the hardware leaves what is known of it.
    Rc noteAccess(std::int64_t node, std::string_view platform, std::string_view hardware, Seconds now);

    // --- File spaces of a node ---
    Rc findFileSpace(std::uint32_t id, StoredFileSpace& fileSpace);
    Rc listFileSpaces(std::int64_t node, std::vector<StoredFileSpace>& fileSpaces);
    // rc::alreadyExists when the node has one of that name. The date of the last deletion stays as it is.
    Rc saveFileSpace(StoredFileSpace& fileSpace);
    // Something that it held is gone: clients compare everything again.
    Rc noteDeletion(std::uint32_t fileSpace, Seconds now);
    // Its objects vanish at once; their rows and space go with the next clean-up.
    Rc removeFileSpace(const StoredFileSpace& fileSpace);
    // Those of one repository only.
    Rc emptyFileSpace(const StoredFileSpace& fileSpace, Repository repository);

    // --- Management classes ---
    // The policy comes into force: it gets its date, and each class its number. A name keeps
    // that for ever, also while no settings have the class. After a failure the numbers are good
    // for reading, and no other class has them.
    Rc enact(PolicySet& policy);
    // The name of a server that its owner gives none. Clients keep passwords under it, so that no
    // two may have the same.
    Rc ownName(std::u16string& name);

    // --- Versions ---
    Rc extras(std::uint64_t id, VersionExtras& extras);
    Rc memberships(std::uint64_t id, std::vector<Membership>& memberships);
    // Its data is not what was stored: the next backup sends it again.
    Rc noteDamage(std::uint64_t id);
    Rc forgetDamage(std::uint64_t id);

private:
    std::string pathOf(std::uint64_t id);  // as people type it
    Rc settle();
    Rc upgrade();
    Rc numberClasses(PolicySet& policy);
    Rc dateActivation(PolicySet& policy);
    Rc readClasses(std::map<std::string, std::uint32_t>& numbers);

    SqlDatabase sql_;
};

// A row of the view "objects": SELECT * FROM objects WHERE ...
StoredVersion readVersion(const SqlRows& row);
// A name of a file space or an object, as people read it.
std::u16string nameText(ByteView name);

// Dates as verbs carry them, in UTC (wire/verb_dates.h). 0 is "no date".
dsDate verbDate(Seconds time);
Seconds secondsOf(const dsDate& date);
Seconds secondsNow();

class CataloguePool {
public:
    explicit CataloguePool(const StoreFolder& folder) : folder_(folder) {}

    class Lease {
    public:
        Lease() = default;
        Lease(Lease&&) noexcept = default;
        Lease& operator=(Lease&&) = delete;
        ~Lease() {
            if (catalogue_) pool_->giveBack(std::move(catalogue_));
        }
        ObjectCatalogue& operator*() const { return *catalogue_; }
        ObjectCatalogue* operator->() const { return catalogue_.get(); }

    private:
        friend class CataloguePool;
        CataloguePool* pool_ = nullptr;
        std::unique_ptr<ObjectCatalogue> catalogue_;
    };
    Rc borrow(Lease& lease);
    void clear();
    void shareTurnsBy(HANDLE file) { turns_.shareBy(file); }  // see write_turns.h
    // Whatever takes long ends with rc::abortedByUser, until it is called with false.
    void interrupt(bool on = true) { interrupted_ = on; }
    bool interrupted() const { return interrupted_; }

private:
    void giveBack(std::unique_ptr<ObjectCatalogue> catalogue);

    const StoreFolder& folder_;
    WriteTurns turns_;
    std::atomic<bool> interrupted_{false};
    std::mutex mutex_;
    std::vector<std::unique_ptr<ObjectCatalogue>> free_;
};

}  // namespace zar
