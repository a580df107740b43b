// What is known of a restore of components while it works, in a file of its own: so whoever comes after one
// that was killed brings back what was there before, or takes it away when the new files were complete.
//
//     begins ── moving ── coming ── complete ── ends
//                  └───────┴──> moving ──> ends: all is as it was before
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/snapshots/texts.h"
#include "platform/types.h"

namespace zar {

struct RestoreRecord {
    enum class Phase {
        moving,    // what is there goes aside or comes back; nothing new has come, or it is gone again
        coming,    // all that was there is aside, and new files may be anywhere
        complete,  // the new files are; what is aside is worth nothing
    };
    struct Place {
        std::string path;
        bool isFolder = true;
        std::string made = {};     // the outermost folder that was made to have the place
        std::uint64_t number = 0;  // of the folder: when its disk is away, another one is there
        mode_t mode = 0;           // of one that is closed to its owner while files come
        std::uint64_t aside = 0;   // the number of the folder that has what was in this one before
    };

    std::string id;
    std::string writer;  // its name; empty: nobody works with the files
    Phase phase = Phase::moving;
    std::vector<Place> places;
    std::vector<TextPart> stopped;  // components whose programs are to go on
    bool hadNothing = false;        // in its places, before

    static RestoreRecord begin(std::string writer, std::vector<Place> places);
    static std::vector<RestoreRecord> all();
    bool readAgain();          // once its places are locked: nobody has ended it meanwhile
    bool isReachable() const;  // its places are what they were

    // A program that stops or starts somebody for it goes on when who called it is killed.
    std::string lockOfPrograms() const;
    std::string notesOfFiles() const;  // those that come: see replaced_folders.h
    bool waitForPrograms() const;      // false: one seems to hang

    // All answer 0 or a Win32 code.
    DWORD write(Phase next);  // what was done before is on the disks then
    DWORD putAside();
    // Only what was there before is there again, and what others have put there since: that is `left`, or
    // lies aside, where there was something before, and `kept` is told where.
    DWORD bringBack(std::vector<std::string>& left, std::vector<std::string>& kept);
    enum class Others { go, stay };  // what other people have there
    DWORD removeAside(Others others);
    // Out of the folders that it was put aside in, for people to decide on: `kept` is told where it is.
    DWORD keepAside(std::vector<std::string>& kept) const;
    // The same of what has come: `end` is that of its name there.
    DWORD keepNew(std::vector<std::string>& kept, std::string_view end = ".half-restored") const;
    void forget() const;

    // What starts by itself after a power cut is not to work with half of its files: only root may enter a
    // folder until all are there.
    void noteModes();
    void open() const;

    bool hasAnythingAside() const;
    bool isHalfWhereNothingWas() const;
    // Somebody has worked with the files since this was written last, whether he still does or not.
    bool hasBeenUsedSince() const;
    // That was no more than MariaDB or MySQL writes whenever it tries to start, with half of its files, too.
    bool mayOnlyHaveBeenStarted() const;
    // It had its accounts and a log of changes: there may be work in files that all tables share, and nobody
    // may throw that away.
    bool mayHaveRun() const;
    DWORD removeStarted() const;  // what it has made in place of files that are aside
    bool meets(const RestoreRecord& other) const;

private:
    std::string nameAside(const Place& place) const;  // in its folder
    bool isWrittenSince(const std::function<bool(const std::filesystem::path& file)>& isWork) const;
    DWORD removeNew(std::vector<std::string>& left) const;
    DWORD sync() const;
};

// Nobody else who acts as this user restores to these places while it lives, whatever machine directory he
// has. The locks are on files of this user's own: whoever may look into a folder could lock that for ever.
class PlaceLocks : NoCopy {
public:
    ~PlaceLocks();

    // ERROR_LOCK_VIOLATION when somebody does. Folders that are missing are made.
    DWORD add(std::vector<RestoreRecord::Place>& places);

private:
    DWORD addForEarlierReleases(const Descriptor& place);

    std::map<std::string, Descriptor> locks_;  // by their files
    std::vector<Descriptor> folders_;
};

}  // namespace zar
