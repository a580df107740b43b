/*
 * Keeps folders that a restore has put in place shut to others until their contents are on disk,
 * and notes files that come meanwhile. Each living ReplacedFolders has an entry in `known`, under
 * its own address: open descriptors of its folders and of its notes. close() takes all rights from
 * the folders and open() gives them back, while change(), contain(), haveMade() and comes() look
 * through the entries of all restores. NotedFiles reads the notes again. The mutex guards `known`
 * and what is in it.
 */
#include "platform/snapshots/replaced_folders.h"

#include <fcntl.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <map>
#include <mutex>
#include <utility>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/files/files.h"
#include "platform/files/open_file.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"

namespace zar {
namespace {

struct RestoredFolder {
    Descriptor opened;  // wherever links lead to it
    dev_t device = 0;
    ino_t number = 0;
    mode_t mode = 0;
    bool isClosed = false, isNew = false;

    bool change(bool closes) {
        struct stat now {};
        // Read anew at each closing, so that rights changed while the folder was open come back,
        // too: 0750 is kept here, the folder gets 0, and opening sets 0750 again. The mask also
        // keeps the set-id and sticky bits.
        if (closes && fstat(opened.number(), &now) == 0) mode = now.st_mode & 07777;
        if (ObjectRef(opened.number(), false).setMode(closes ? 0 : mode) != 0) return false;
        isClosed = closes;
        return true;
    }
};

struct Restored {
    std::vector<RestoredFolder> folders;
    Descriptor notes;
    std::time_t synced = 0;
};

std::mutex mutex;
std::map<const ReplacedFolders*, Restored> known;
// Follows the size of `known`, and lets calls return without the lock while no restore stands.
std::atomic<std::size_t> standing{0};  // other restores ask for each file

// Under the lock; null for any other one.
RestoredFolder* find(HANDLE folder) {
    // Compares device and inode, not paths, so that any name leads to the folder. The descriptor
    // held in its entry keeps the inode number from being given to another one. The pointer is
    // good only while the caller holds the lock, as a destructor may drop the entry.
    struct statx facts;
    const OpenFile* const file = openFile(folder);
    if (!file || file->object().status(facts) != 0) return nullptr;
    // statx gives the device in two halves, fstat as one number: they must be joined to compare.
    const dev_t device = makedev(facts.stx_dev_major, facts.stx_dev_minor);
    for (auto& [restore, one] : known)
        for (RestoredFolder& its : one.folders)
            if (its.device == device && its.number == facts.stx_ino) return &its;
    return nullptr;
}

}  // namespace

ReplacedFolders::ReplacedFolders(const std::vector<Folder>& folders, const std::string& notes) {
    Restored restored;
    for (const auto& [path, number, isNew] : folders) {
        Descriptor opened(LinuxPath(path, zar::Folder::Links::trusted).open(O_RDONLY | O_DIRECTORY));
        struct stat facts {};
        // Another one may have its name by now.
        if (opened.open() && fstat(opened.number(), &facts) == 0 && facts.st_ino == number)
            restored.folders.push_back({.opened = std::move(opened),
                                        .device = facts.st_dev,
                                        .number = facts.st_ino,
                                        .isNew = isNew});
    }
    restored.notes =
        Descriptor(::open(notes.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW | O_CLOEXEC, 0600));
    const std::lock_guard lock(mutex);
    known.emplace(this, std::move(restored));
    standing = known.size();
}

ReplacedFolders::~ReplacedFolders() {
    const std::lock_guard lock(mutex);
    known.erase(this);
    standing = known.size();
}

void ReplacedFolders::close() {
    const std::lock_guard lock(mutex);
    for (RestoredFolder& folder : known[this].folders) folder.change(true);
}

DWORD ReplacedFolders::open() {
    const std::lock_guard lock(mutex);
    for (RestoredFolder& folder : known[this].folders) {
        if (!folder.isClosed) continue;
        // What was restored must be on disk before the rights return. After an error, this folder
        // and those behind it stay closed and marked so; another call goes on with them.
        if (syncfs(folder.opened.number()) != 0 || !folder.change(false)) return errorFromErrno(errno);
    }
    return 0;
}

bool ReplacedFolders::change(HANDLE folder, Door door) {
    if (standing == 0) return false;
    const std::lock_guard lock(mutex);
    RestoredFolder* const found = find(folder);
    // False also means that the folder is in the wanted state already, not only that it is unknown
    // or could not be changed.
    if (!found || found->isClosed == (door == Door::closed)) return false;
    return found->change(door == Door::closed);
}

bool ReplacedFolders::contain(HANDLE folder) {
    if (standing == 0) return false;
    const std::lock_guard lock(mutex);
    return find(folder) != nullptr;
}

bool ReplacedFolders::haveMade(HANDLE folder) {
    if (standing == 0) return false;
    const std::lock_guard lock(mutex);
    const RestoredFolder* const found = find(folder);
    return found && found->isNew;
}

void ReplacedFolders::comes(HANDLE file) {
    if (standing == 0) return;
    struct statx facts;
    const OpenFile* const opened = openFile(file);
    if (!opened || statx(opened->descriptor(), "", AT_EMPTY_PATH, NotedFiles::facts, &facts) != 0) return;
    const NotedFiles::Note note = NotedFiles::noteOf(facts);
    const std::lock_guard lock(mutex);
    // Every standing restore gets the note, since nothing here tells which of them the file
    // concerns.
    for (auto& [restore, one] : known) {
        DWORD written = 0;
        (void)one.notes.write({reinterpret_cast<const BYTE*>(&note), sizeof note}, written);
        // A power cut may take the last ones; their files stay, then, and are named.
        if (const std::time_t now = std::time(nullptr); now != one.synced) {
            (void)fdatasync(one.notes.number());
            one.synced = now;
        }
    }
}

NotedFiles::NotedFiles(const std::string& notes) {
    std::string text;
    error_ = readWholeFile(notes, text);
    // No notes at all is no error, but areThere_ tells it from an empty file.
    if (error_ == ERROR_FILE_NOT_FOUND) error_ = 0, areThere_ = false;
    Note note;
    // Stops before a last note that is shorter than a whole one, as a write cut off may leave it.
    for (std::size_t at = 0; at + sizeof note <= text.size(); at += sizeof note) {
        std::memcpy(&note, text.data() + at, sizeof note);
        files_.insert(note);
    }
}

NotedFiles::Note NotedFiles::noteOf(const struct statx& file) {
    const bool isKnown = file.stx_mask & STATX_BTIME;
    // Inode numbers are used again after a file is deleted, so the time of birth goes with them,
    // in nanoseconds: 5 s and 7 ns make 5000000007. A file system that does not tell it gives 0,
    // and the number alone must do.
    return {file.stx_ino, isKnown ? file.stx_btime.tv_sec * 1'000'000'000 + file.stx_btime.tv_nsec : 0};
}

}  // namespace zar
