// The folder in which a program keeps what is its own: options, logs, backups.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/files/descriptor.h"
#include "platform/processes/handles.h"

struct statx;

namespace zar {

// ZAR_HOME, else ".zar" where the user is at home, else one of the whole machine.
std::string homeDirectory();

// What "~" means; empty for who is at home nowhere.
std::string homeOfUser();

// Whether files can be made there, also when the folder itself must be made first.
bool canKeepFiles(const std::string& directory);
// Why the disk takes no file there, in the system's words; empty when it takes one.
std::string errorOfKeeping(const std::string& directory);
// Of a file that only keeps room for when the disk is full, which may last for several nights: some. True
// when there was any: what could not be written may fit now.
bool giveReserve(const std::string& file);
// Whether the disk itself still gives this file, and not only the memory of it. One that was
// taken out does not.
bool diskAnswers(const std::string& file);
// Whether the file came here with the date of another one, and nobody has written to it since. On a disk that
// doesn't tell when a file was made none did.
bool isUnusedCopy(const std::string& file);

// Whether backups lie directly in the folder: their catalogue, and the key without which it is worth nothing.
// In a folder where everybody may write they are its owner's.
bool holdsBackups(const std::string& folder);

// Whether programs that use a home share locks and memory in this folder of it (the path is a Windows one).
// The files are worth nothing once these have ended, and while they run nobody else may write there.
bool isOfRunningPrograms(std::u16string_view folder);

// Who owns the file or folder, else the one above it; empty when that can't be told.
std::string ownerOf(const std::string& path);
std::string sudoNameOwning(const std::string& path);  // as "sudo -u" takes it
// The caller's own file or folder, there or above it, whose mode keeps even its owner out; empty
// when there is none.
std::string ownButLocked(const std::string& path);

// Whether the file or folder is there and belongs to whom this process works for.
bool isOwn(const std::string& path);

// Who owns the folder, when root asks and that is neither root nor who called root by "sudo"; else empty.
// On a disk that knows no owners nobody is a stranger.
std::string strangerOwning(const std::string& directory);
// The same for anybody, and of a file as well: neither he nor root. Who has made a link has chosen what is
// there.
std::string otherOwning(const std::string& path);
// The same, and on a disk that knows no owners whoever it is mounted for: he writes there what he likes.
std::string otherWriting(const std::string& path);

// What lets somebody else exchange what root makes in this folder, or would make: he owns it or one above it,
// or all may write there. A few words, or none. On a disk that knows no owners nobody is a stranger.
std::string exposedPlaceText(const std::string& directory);
// The same for anybody.
std::string exchangeablePlaceText(const std::string& directory);

// The same of a file, or a folder that may be on any disk: its owner can have written what root finds there,
// and who has made a link has chosen it.
bool isOfStranger(const std::string& path);

// Who else can read what root makes there for himself alone, on a disk that keeps no owners or no rights:
// "anna", "everybody here". Else empty.
std::string readersText(const std::string& directory);

// What lets somebody else read what is written to a file, though its folder is ours and closed: "belongs to
// anna", "is open to others under another name". Nothing where the folder is not ours either, in one that
// people share, and on disks that keep no owners or rights.
std::string othersHoldText(HANDLE file, const std::string& folder);
std::string othersHoldText(const std::string& file);

// Who called root by "sudo", as chown takes it ("anna:"), when this folder is theirs or would be made in one
// of theirs; else empty.
std::string callerOwning(const std::string& directory);

// Root works in somebody's folder, and that person goes on with it. What root makes in there becomes who
// called root by "sudo" when the folder is theirs, or is made in one of theirs. Anybody else gets nothing,
// and nobody what root had made before.
class LeftToOwner : NoCopy {
public:
    explicit LeftToOwner(const std::string& directory);  // before anything is written there
    ~LeftToOwner();                                      // gives it away

private:
    void give(const Descriptor& folder) const;

    Descriptor top_;    // not open when there is nothing to give
    std::string made_;  // the first folder that is missing as yet, in one of theirs
    uid_t owner_ = 0;
    gid_t group_ = 0;
    std::int64_t begin_ = 0;  // nanoseconds
};

// A home on a disk that takes no files, for those who only read: a copy of its options, keys and
// facts of the machine, which lives as long as this object. The backups stay where they are.
class BorrowedHome : NoCopy {
public:
    explicit BorrowedHome(const std::string& original);
    ~BorrowedHome();

    const std::string& directory() const { return directory_; }  // empty: there is no room for one

private:
    std::string directory_;
};

}  // namespace zar
