// The change log of a NAS volume between two snapshot-difference backups: one
// record for each object that changed, and from which snapshots it comes.
// Objects leave it when their transaction was committed and come back when they
// failed, so the next backup sends them.
//
// Before each use SnapdiffCheckDB says whether the log may be trusted; if not, it
// is reset and a full incremental backup follows.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "localdb/cache_object.h"
#include "object/file_spec.h"

namespace zar {

enum class SnapdiffAction : std::uint32_t { create = 0, modify = 1, remove = 2, other = 3 };
enum class SnapdiffType : std::uint8_t { file = 1, directory = 2 };

// "file_creation", "inode_modification", "file_deletion"; anything else is "other".
SnapdiffAction SnapdiffMapChangeType(std::u16string_view changeType);

struct SnapdiffChange {
    SnapdiffAction action = SnapdiffAction::create;
    SnapdiffType type = SnapdiffType::file;
    std::uint64_t modified = 0;            // seconds since 1970
    std::uint64_t value = 0;               // the caller's
    std::uint64_t created = 0;             // seconds since 1970
    std::uint32_t extendedCharacters = 0;  // 1: the path has some above 0x7F

    void fields(auto&& field) {
        field(action, type, Gap<3>{}, modified, value, created, Gap<4>{}, extendedCharacters);
    }
};

struct SnapdiffCounts {
    std::uint32_t dirCreates = 0, fileCreates = 0;
    std::uint32_t dirModifies = 0, fileModifies = 0;
    std::uint32_t dirDeletes = 0, fileDeletes = 0;
    std::uint32_t others = 0;

    void count(SnapdiffAction action, SnapdiffType type);

    void fields(auto&& field) {
        field(dirCreates, fileCreates, dirModifies, fileModifies, dirDeletes, fileDeletes, others);
    }
};

// The log's own control record.
struct SnapdiffControl {
    static constexpr std::uint32_t magicNumber = 0xBABAB00E;
    static constexpr std::size_t size = 1632;
    enum class State : std::uint32_t { none = 0, open = 1, closed = 2 };

    std::uint32_t magic = magicNumber;
    std::uint8_t versionMajor = 2, versionMinor = 1;
    std::uint32_t initialized = 1;
    SnapdiffCounts counts;
    NarrowText<256> baseSnapshot;
    NarrowText<276> diffSnapshot;
    NarrowText<513> volume;
    NarrowText<513> mountPoint;
    dsDate lastOpened;
    State state = State::none;
    std::uint32_t processId = 0;
    std::uint32_t resetBit = 0;  // 1: the log must begin anew

    void fields(auto&& field) {
        field(magic, versionMajor, versionMinor, Gap<6>{}, initialized, Gap<8>{}, counts, baseSnapshot,
              diffSnapshot, volume, mountPoint, lastOpened, Gap<3>{}, state, processId, resetBit);
    }
};

struct SnapdiffFailure {
    std::u16string name;
    std::uint16_t type = 0;  // attrib_t::type
};

class SnapdiffDB : public cacheObject {
public:
    explicit SnapdiffDB(std::uint16_t keySize = 6000) : cacheObject(40, keySize, dbid::snapshotLog) {}
    ~SnapdiffDB() override;

    // Opens or creates the volume's log; an empty directory is the current one.
    // snapLogCorrupt when the last process did not close it: it must be reset,
    // for it may lack failed objects. snapLogInUse, -1 for another volume's log,
    // or the code of the database's failure.
    Rc snapdiffDBInit(std::u16string_view volume, std::u16string_view newBase, std::u16string_view newDiff,
                      std::u16string_view mountPoint, std::uint16_t batchSize, std::u16string_view directory,
                      bool create);
    // Of the log that was opened: the base snapshot it had, and whether it is newBase.
    const std::string& previousBase() const { return previousBase_; }
    bool sameBase() const { return previousBase_ == control_.baseSnapshot.text; }
    const SnapdiffControl& control() const { return control_; }
    std::uint16_t batchSize() const { return batchSize_; }

    // The delimiter is the one that the filer's paths have; keys have backslashes.
    // checkExtended marks paths with characters above 0x7F.
    Rc snapdiffDBAddEntry(std::u16string_view path, SnapdiffChange change, char16_t delimiter = u'\\',
                          bool checkExtended = false);
    Rc snapdiffDBQueryEntry(std::u16string_view key, SnapdiffChange& change);
    using ChangeCallback = std::function<Rc(std::u16string_view key, const SnapdiffChange& change)>;
    Rc SnapdiffDBQuery(const ChangeCallback& callback, std::u16string_view startKey = {});

    enum class Closing { keep, reset };  // reset removes the log
    Rc SnapdiffDBClose(Closing mode);
    // From now on only a reset makes the log usable.
    Rc SnapdiffSetResetBit();

    // Objects of committed transactions are noted, then taken out of the log together.
    void SnapdiffAddCommittedObject(const fileSpec_t& object);
    Rc SnapdiffProcessComittedList();
    Rc processSnapdiffFailuresList(const std::vector<SnapdiffFailure>& failures);

private:
    Rc writeControl();

    SnapdiffControl control_;
    std::string previousBase_;
    std::uint16_t batchSize_ = 256;
    std::vector<std::u16string> committed_;
};

// Empties the log of a volume that nobody has open.
Rc snapdiffResetDB(std::u16string_view directory, std::u16string_view volume);

// Whether the log of a volume may be used: 0, snapLogMissing, snapLogCorrupt,
// snapLogDownlevel and snapLogReset (begin anew), snapLogInUse, snapLogNotOpened.
Rc SnapdiffCheckDB(std::u16string_view volume, std::u16string_view directory);

// snapLogReset for every result that a reset mends, else -1.
Rc SnapdiffMapResetRc(Rc rc);

// The file of a volume's log. Creates the directory; empty when that fails.
std::u16string SnapdiffDBGetDBFileName(std::u16string_view directory, std::u16string_view volume);

}  // namespace zar
