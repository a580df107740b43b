// Drives as they were at one moment. Whoever wants a snapshot comes here: backups, the shadow-copy
// interfaces, local versions.
//
//     SnapshotSet set;
//     DWORD error = set.add(u"C:", {"/home/anna"});
//     if (!error) error = set.take();
//     if (!error) read(set.snapshots()[0].device + u"\\home\\anna\\...");
//
// A snapshot is a volume of the path map while its set lives. It is put together from what can be had:
// file systems that keep snapshots, copies of the databases in use on others, and the rest as it is.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/snapshots/frozen_tree.h"
#include "platform/snapshots/set_record.h"
#include "platform/snapshots/writer.h"

namespace zar {

// What the snapshots of local versions are kept as: first for a backup that still works, then for
// the repository that knows them.
inline constexpr std::string_view newVersion = "new version", localVersion = "version";

struct Snapshot {
    std::u16string volume;                // "C:"
    std::u16string device;                // "\\?\GLOBALROOT\Device\HarddiskVolumeShadowCopy3"
    std::string provider;                 // who keeps it; empty when only copies were made
    std::vector<MountedFileSystem> live;  // local ones that are read as they are now, with files in use
    std::size_t copied = 0;               // components that were copied
    std::vector<std::string> restless;    // files of those that could not be kept still
    std::string home;                     // where copies lie
    std::map<std::string, std::uint64_t> tooLarge;  // of the restless: what their copies would take there
};

// A directory whose file system could keep a snapshot, and has none in a set.
struct MissingSnapshot {
    std::string directory, why;
};

class SnapshotSet : NoCopy {
public:
    SnapshotSet();
    ~SnapshotSet();  // what is not kept is removed

    // Takes a drive into the set, with the Linux folders that will be read; none: all of it. Answers 0
    // or a Win32 code; ERROR_NOT_SUPPORTED when the snapshot would be no different from the drive.
    // `Of::devices`: only those count that are copies of whole devices; `Of::fileSystems`: writers are not
    // asked.
    enum class Of : std::uint8_t { anything, devices, fileSystems };
    DWORD add(std::u16string_view volume, std::vector<std::string> folders, Of what = Of::anything);

    // They outlive this object and its process. Said before the first drive: as a version each is
    // whole, without anything that is read live.
    void keep(std::string_view as = {}) {
        record_.keep = true;
        record_.keptAs = as;
    }

    // Storage systems take no part. Said before the first drive.
    void withoutHardware();

    // Nothing is snapped or copied but what a program writes into an empty file that stands for it: that file
    // is worth nothing itself. Said before the first drive.
    void onlyDumps() {
        makers_.clear();
        onlyDumps_ = true;
    }

    // Files and folders that nobody will read: what lies there is neither kept still nor copied. For the
    // drives that follow.
    void without(std::function<bool(const std::string& path)> isLeftOut) {
        isLeftOut_ = std::move(isLeftOut);
    }

    // What runs was looked at before. Said before the first drive.
    void knows(std::shared_ptr<ProgramsNow> programs) { programs_ = std::move(programs); }

    // Answers 0 or a Win32 code. Of a set that outlives it all are made or none; else what can't be kept is
    // read as it is, and missing.
    DWORD take(const std::stop_token& stop = {});
    const std::vector<MissingSnapshot>& missing(std::size_t volume) const { return drives_[volume]->missing; }

    const std::string& id() const { return record_.id; }
    const SetRecord& record() const { return record_; }
    std::size_t volumes() const { return drives_.size(); }
    // A part of what was added lies on disks that have no snapshots.
    bool readsLive() const;
    const std::vector<Snapshot>& snapshots() const { return snapshots_; }

    // What shows a device as it was; empty when the set has no copy of it.
    std::string deviceOf(const std::string& device) const;

    // Whether a snapshot of a folder has a place to be, or would have without another set: a storage system
    // may have only so many disks for them.
    static bool hasRoomFor(const std::string& folder, const std::string& withoutSet = {});

    // Why a file or folder of a component is read as it is, in a set of this process that is not gone yet:
    // ERROR_BUSY when it was in use all the time, ERROR_NOT_SUPPORTED for a database that nobody can copy, or
    // what went wrong. 0: it is not.
    static DWORD whyRestless(const std::string& file);

    // Whether a taken snapshot is still there: a disk may have run out of room for it.
    bool isReadable(std::size_t volume) const;

    // Sets that are kept. An open one has its volumes again; removing one takes the snapshots away.
    static std::vector<SetRecord> kept(bool* unread = nullptr);
    static std::optional<SetRecord> find(const std::string& id, bool* unread = nullptr);  // kept or not
    static DWORD keepAs(const SetRecord& record, std::string_view as);
    static bool isOwned(const SetRecord& record);  // by a process that lives
    // Somebody may have removed a part of it, or all.
    enum class State : unsigned char { whole, stillMade, incomplete, gone };
    static State stateOf(const SetRecord& record);
    DWORD open(const SetRecord& record);
    static DWORD remove(const SetRecord& record);
    // Shows a volume of a kept set to everybody, below an empty folder; an empty name ends that.
    static DWORD expose(SetRecord record, std::size_t volume, const std::string& directory);

    // Gives a live volume, by its directory, the state that a kept set holds; all that came since is lost.
    // ERROR_BUSY when somebody works there, ERROR_NOT_SUPPORTED when only a copy of the files can do it.
    struct Refusal {
        std::string provider, words;  // who could not do it, and what it says
    };
    static DWORD bringBack(const SetRecord& record, const std::string& directory, Refusal* refusal = nullptr);

    // The machine forgets a set that its disk knows by itself, ERROR_NOT_SUPPORTED for another one; and finds
    // those that have come with a disk, or one of them.
    static DWORD forget(const SetRecord& record);
    static DWORD discover(std::size_t& found, std::string_view only = {});

    // What differs in a live folder between two sets, by its live path. Other file systems below it count as
    // replaced: only a walk can compare them. ERROR_NOT_SUPPORTED when only a walk can tell.
    static DWORD differences(const SetRecord& before, const SetRecord& after, const std::string& folder,
                             std::vector<Difference>& found);

    // Whether a later set will tell what differs from this one in a folder, before it is taken.
    bool canTellDifferences(const std::string& folder) const;

    // Whether a folder lies on another volume now than when the set was made.
    static bool isOfOtherVolume(const SetRecord& record, const std::string& folder);

    // Takes away what ended runs have left behind. Taking a set does so, too.
    static void sweep();
    // Takes away what is kept so, but for these, and for what processes work with.
    static void keepOnly(std::string_view as, const std::vector<std::string>& ids);

private:
    struct InUse {
        Writer* writer;
        Component component;
        bool held = false;  // while the snapshots were taken
    };
    struct Drive {
        Wanted wanted;
        std::vector<MountedFileSystem> live;
        std::vector<MissingSnapshot> missing;
        std::vector<InUse> components;
        FrozenTree tree;
    };

    void addUnkept(Drive& drive, const std::function<bool(const std::string&)>& isLeftOut);
    enum class Kept { live, inPieces, atOneMoment };
    Kept isKept(std::size_t drive, const Component& component) const;
    DWORD takeAll(const std::stop_token& stop);
    DWORD takePieces();
    void copyComponents(std::size_t drive, const std::stop_token& stop);
    void checkComponents(std::size_t drive);
    void noteRestless(std::size_t drive, const Component& component, DWORD why);
    Snapshot describe(std::size_t drive) const;
    DWORD makeReadable(std::size_t drive);
    DWORD makeAllReadable();

    SnapshotMakers makers_;
    std::vector<std::unique_ptr<Writer>> writers_;
    std::function<bool(const std::string&)> isLeftOut_;
    bool onlyDumps_ = false;
    std::shared_ptr<ProgramsNow> programs_ = std::make_shared<ProgramsNow>();
    SetRecord record_;
    Descriptor owner_;
    std::vector<std::unique_ptr<Drive>> drives_;  // one for each volume of the record
    std::vector<Snapshot> snapshots_;
    std::map<uid_t, std::chrono::steady_clock::duration> lost_;  // over what could not be copied
};

}  // namespace zar
