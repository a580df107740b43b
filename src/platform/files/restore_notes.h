// What a restore writes down of itself, so that it knows its own files when they come once more: after a lost
// line, or when somebody goes on with it after a kill. Size, date and place prove nothing: others may have
// written the same there, moved another folder to it, or mounted one.
//
//     notes.comes(file);       it is whole, and takes its place next
//     notes.stands(name);      nothing more is done to it
//
// They lie in the machine directory, one small record for each object. Any thread of the restore may use
// them.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <map>
#include <mutex>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/types.h"

namespace zar {

class RestoreNotes : NoCopy {
public:
    // `name` tells the restore from others, and earlier runs of it have left their notes under it. Without a
    // name, or where nothing can be kept, they are for this process alone. `begun` is when the first run did,
    // if no notes tell: nanoseconds since 1970, and 0 for now.
    explicit RestoreNotes(const std::string& name = {}, std::uint64_t begun = 0);
    ~RestoreNotes();

    static void remove(const std::string& name);

    // Where it goes: false when an earlier run has begun on another disk there.
    bool isSameDisk(std::u16string_view place);

    void comes(HANDLE file);
    void comes(std::u16string_view hiddenName);  // the same of one that has a name already
    void replaces(std::u16string_view file);     // its other names stay, and were not changed by others
    void stands(std::u16string_view file);
    void stands(HANDLE file);  // which has just got its name
    void standsFolder(std::u16string_view folder, std::u16string_view openName);

    enum class Found {
        nothing,
        before,    // as it was when the restore began
        ours,      // whole, and nobody has changed it
        touched,   // ours, and we may have been about to give it this name or another one
        unproven,  // ours, but its run has ended before it was certain to be on the disk
        others,    // has come, or was changed, since the restore began
        unnoted,   // the same, but it may be ours: notes were lost when the computer stopped
    };
    Found find(std::u16string_view file);

    // What stands in the place of a folder that an earlier run has brought or met.
    enum class Folder {
        same,         // or none, or one of which nothing is known
        ofOthers,     // so is what is in it
        onOtherDisk,  // the right one is not mounted
    };
    Folder findFolder(std::u16string_view folder);

    // The computer has stopped since the restore began, or its disk was away: what earlier runs have brought
    // may never have reached it. A kill alone loses nothing.
    bool mayHaveLost();

private:
    struct Note {
        std::uint64_t kind, first, second, third;
    };
    struct Known {
        std::uint64_t kind = 0, since = 0, until = 0;  // it was changed last between these
        std::uint64_t position = 0;
    };
    using Object = std::pair<std::uint64_t, std::uint64_t>;  // its volume and its number there
    struct HashObject {
        std::size_t operator()(const Object& object) const {
            return object.first * 31 + object.second * 0x9E3779B97F4A7C15;
        }
    };
    struct Volume {
        std::uint64_t identity = 0;
        bool hasOurClock = false;
    };
    struct Facts {
        Object object;
        std::uint64_t written = 0, changed = 0, born = 0;  // nanoseconds since 1970; 0: nobody knows
        std::uint64_t names = 0;
    };
    bool look(const std::string& path, Facts& facts);
    bool look(std::u16string_view name, Facts& facts);
    bool look(HANDLE file, Facts& facts);
    bool look(int folder, const char* path, int flags, Facts& facts);
    Volume volumeOf(std::uint64_t device, int folder, const char* path);
    void write(std::span<const Note> notes);
    void note(const Note& note);
    void noteWithNext(const Note& note);
    void writeWaiting();
    void read();
    void take(const Note& note, std::uint64_t position);
    void syncNowAndThen(int descriptor, std::uint64_t volume);
    bool sync(int descriptor, std::uint64_t volume);
    void syncAtEnd();
    bool isProven(const Object& object, const Known& known) const;

    // Files come by the hundred thousand, from many threads: none waits until another one has written.
    Descriptor file_;
    std::mutex waitingMutex_;
    std::array<Note, 16> waiting_;  // they go with the next ones
    std::size_t waits_ = 0;
    std::atomic<std::uint64_t> written_ = 0;  // records, also those that are about to be
    std::atomic<std::int64_t> synced_ = 0;    // a time in seconds
    using Volumes = std::map<std::uint64_t, Volume>;
    std::atomic<const Volumes::value_type*> lastVolume_ = nullptr;

    std::mutex mutex_;  // for all that follows
    Volumes volumes_;   // by their devices
    std::uint64_t read_ = 0;
    std::uint64_t begun_ = 0;  // when the first run did
    std::uint64_t run_ = 0;    // of the computer
    std::uint64_t since_ = 0;  // the first record of this process
    std::uint64_t top_ = 0;    // the disk on which it began
    std::string topFolder_;    // a folder on it
    bool lacksNotes_ = false;  // the computer has stopped
    struct Disk {
        std::uint64_t synced = 0;                // all records before this one are on it
        std::uint64_t mount = 0, mountedAt = 0;  // it has stayed mounted since that record
        bool isHere = false;                     // as this process has seen
        std::uint64_t end = 0,
                      endBefore = 0;  // behind the last record of earlier processes; before that mount

        bool holds(std::uint64_t position) const {
            return position < synced || (isHere && position >= mountedAt);
        }
    };
    std::map<std::uint64_t, Disk> disks_;                    // as earlier processes have left them
    std::unordered_map<Object, Known, HashObject> objects_;  // only once somebody has asked
    std::unordered_map<std::uint64_t, Object> folders_;      // by their paths
    std::set<std::u16string, std::less<>> ofOthers_;
};

}  // namespace zar
