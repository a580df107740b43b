/*
 * Moves restored files from below one folder to their places below another and keeps what they
 * replace. Returning walks the restored tree: folders merge into those that are there, and
 * anything else is compared, the present object kept below `before`, the restored one given
 * today's owner numbers and then renamed into place. That order matters, since the rename ends the
 * old name. A failure adds a line to `problems` and the walk goes on with the next name; the first
 * error code becomes the answer.
 */
#include "platform/files/files_back.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <system_error>

#include "platform/errors.h"
#include "platform/files/data_copy.h"
#include "platform/files/home.h"
#include "platform/files/names_in.h"
#include "platform/files/new_folder.h"
#include "platform/files/object_ref.h"
#include "platform/files/unfinished_files.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/security/changed_security.h"
#include "platform/security/posix_security.h"
#include "platform/text/error_texts.h"
#include "platform/text/text.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

fs::path linuxPath(std::u16string_view path) {
    return std::string(LinuxPath(path).view());
}

// With 100 ns as the step, 250 ns and 299 ns of the same second are equal (both 2), while 299 ns
// and 300 ns differ (2 and 3).
bool sameTime(const timespec& one, const timespec& other) {
    constexpr long kept = 100;  // nanoseconds: backups keep no less
    return one.tv_sec == other.tv_sec && one.tv_nsec / kept == other.tv_nsec / kept;
}

// A number without an entry stays: with 1000 -> 1001 in the map, 1000 gives 1001 and 1002 gives
// 1002.
std::uint32_t numberNow(const std::map<std::uint32_t, std::uint32_t>& numbers, std::uint32_t number) {
    const auto found = numbers.find(number);
    return found == numbers.end() ? number : found->second;
}

class Returning {
public:
    explicit Returning(FilesBack& back)
        : back_(back), from_(linuxPath(back.from)), to_(linuxPath(back.to)), before_(linuxPath(back.before)) {
        // Brought into the same relative form as the names of the walk, since bring compares them
        // as whole paths.
        for (const std::u16string& name : back.except) except_.push_back(linuxPath(name));
        // Read before anything moves, because the walk may take the account files themselves out
        // of `from`.
        numbers_ = changedNumbers(from_ / "etc", to_ / "etc");
    }

    // Entry for one name relative to both roots. The folders above it are made first, then the
    // parent is held without following links while the walk runs. At the end each folder above is
    // closed to everybody, innermost first: "srv/shop/file" closes "srv/shop", then "srv", but not
    // the root of the target. What that says goes into `problems` and leaves the error code alone.
    void bring(const fs::path& name) {
        const std::string place = to_ / name;
        std::string made;
        if (const DWORD why = makeFolders((to_ / name).parent_path(), made)) return fail(name, why);
        const LinuxPath held(place, Folder::Links::refuse);
        if (held.error()) return fail(name, held.error());
        bring(name, held.c_str());
        for (fs::path above = name.parent_path(); !above.empty(); above = above.parent_path())
            back_.problems += closeToEverybody(to_ / above);
    }

    DWORD error() const { return error_; }

private:
    // Takes a Win32 code, while failed() takes an errno value; mixing them up gives a wrong code
    // and a wrong text.
    void fail(const fs::path& name, DWORD error) {
        if (error_ == 0) error_ = error;
        back_.problems += (to_ / name).string() + ": " + std::string(errorText(error)) + "\n";
    }
    void failed(const fs::path& name, int why) {
        if (error_ == 0) error_ = errorFromErrno(why);
        back_.problems +=
            (to_ / name).string() + ": " + std::error_code(why, std::generic_category()).message() + "\n";
    }

    // `place` is in a directory that is held: whoever owns it may put a link there at any moment.
    void bring(const fs::path& name, const fs::path& place) {
        struct stat facts, there;
        // Asked before the kind of object is known, so an excepted folder is passed over with all
        // that is in it.
        if (std::ranges::find(except_, name) != except_.end()) return;
        if (lstat((from_ / name).c_str(), &facts) != 0) return failed(name, errno);
        // Translated before the comparison: what is there must match the owner the file will have
        // here, not the one it had then.
        facts.st_uid = numberNow(numbers_.users, facts.st_uid);
        facts.st_gid = numberNow(numbers_.groups, facts.st_gid);
        const bool isThere = lstat(place.c_str(), &there) == 0;
        if (S_ISDIR(facts.st_mode)) return bringDirectory(name, place, facts);
        if (isThere && isSame(name, place, facts, there)) return;
        if (isThere && !keep(name, place, there)) return;
        // Done while the file still lies in `from`, so it never appears in its place with the
        // owner of another system.
        if (const DWORD error = renumber(from_ / name)) return fail(name, error);
        if (move(name, place)) ++back_.replaced;
    }

    // Owner, group and whom its lists name.
    DWORD renumber(const fs::path& path) const {
        if (numbers_.empty()) return 0;
        // O_PATH with O_NOFOLLOW opens a link itself, so the security of its target is neither
        // read nor changed.
        const Descriptor opened(::open(path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        const ObjectRef object(opened.number(), true);
        std::vector<BYTE> then;
        if (const DWORD error = readSecurity(object, everyPart, then)) return error;
        // User and group numbers are translated each by its own map; an identity that stands for
        // neither passes unchanged.
        const std::vector<BYTE> now = withOtherSids(then, [&](const Sid& sid) {
            if (const auto uid = uidOf(sid)) return sidOfUser(numberNow(numbers_.users, *uid));
            if (const auto gid = gidOf(sid)) return sidOfGroup(numberNow(numbers_.groups, *gid));
            return sid;
        });
        return now == then ? 0 : writeSecurity(object, everyPart, now);
    }

    // Contents are not read: type, mode, owner, group, size and time to 100 ns decide. Links are
    // compared by their target instead of their time.
    bool isSame(const fs::path& name, const fs::path& place, const struct stat& facts,
                const struct stat& there) const {
        if (facts.st_mode != there.st_mode || facts.st_uid != there.st_uid || facts.st_gid != there.st_gid ||
            facts.st_size != there.st_size)
            return false;
        std::error_code error;
        if (S_ISLNK(facts.st_mode))
            return fs::read_symlink(from_ / name, error) == fs::read_symlink(place, error);
        return sameTime(facts.st_mtim, there.st_mtim);
    }

    void bringDirectory(const fs::path& name, const fs::path& place, const struct stat& facts) {
        Descriptor inside(::open(place.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        // Only these three errors mean that no folder is there: nothing, another object, or a link
        // that O_NOFOLLOW won't pass. After any other one the folder is left alone.
        if (!inside.open() && errno != ENOENT && errno != ENOTDIR && errno != ELOOP)
            return failed(name, errno);  // it may be there, with more in it than comes back
        if (!inside.open()) {
            struct stat there;
            if (lstat(place.c_str(), &there) == 0 && !keep(name, place, there)) return;
            std::error_code error;
            // keep() only adds a second name for a file or link, so the first one has to go before
            // a folder can be made here.
            fs::remove(place, error);
            const Descriptor above(::open(place.parent_path().c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
            // Nobody but its maker gets into the new folder until owner and mode are set below.
            inside = makeFolder(above.number(), place.filename().c_str(), 0700);
            if (!inside.open()) return failed(name, errno);
        }
        const fs::path held = inside.path();
        if (holdsBackups(held)) {
            back_.problems += (to_ / name).string() + " stays as it is: newer backups need it.\n";
            return;
        }
        const ObjectRef object(inside.number(), true);
        // Owner first: if that fails, the mode is not set, and a new folder stays at 0700 instead
        // of being opened under the wrong owner. Its contents come back in either case.
        if (object.setOwner(facts.st_uid, facts.st_gid) != 0 || object.setMode(facts.st_mode & 07777) != 0)
            failed(name, errno);
        std::error_code error;
        const std::vector<std::string> names = namesIn(from_ / name, error);
        if (error) failed(name, error.value());
        // The paths go through the open folder, so a link put in its place meanwhile doesn't lead
        // the walk elsewhere.
        for (const std::string& one : names) bring(name / one, held / one);
    }

    // What is there lies below `before` as well; a directory that is in a file's way goes there.
    bool keep(const fs::path& name, const fs::path& place, const struct stat& there) {
        const fs::path kept = before_ / name;
        std::error_code error;
        // An error here needs no check: the link or rename below fails then too and gives the
        // reason.
        fs::create_directories(kept.parent_path(), error);
        // A folder can't have a second hard link, so it is moved away, which also clears the
        // place. A file gets a second name and stays where it is until move() renames the new one
        // over it.
        if (S_ISDIR(there.st_mode) ? rename(place.c_str(), kept.c_str()) == 0
                                   : link(place.c_str(), kept.c_str()) == 0)
            return true;
        const int why = errno;
        // Where no hard link can be made, as on another file system, a copy does. If that fails
        // too, the reason reported is the one of the link.
        if (!S_ISDIR(there.st_mode) && copyWithAll(place.c_str(), kept.c_str()) == 0) return true;
        failed(name, why);
        return false;
    }

    bool move(const fs::path& name, const fs::path& place) {
        const fs::path from = from_ / name;
        if (rename(from.c_str(), place.c_str()) == 0) return true;
        // Rename can't cross file systems. The copy is made under another name in the target's own
        // folder, so the final rename stays within one file system and no half-written file ever
        // has the real name.
        if (errno == EXDEV) {
            const fs::path beside = place.parent_path() / unfinishedFileName();
            if (copyWithAll(from.c_str(), beside.c_str()) == 0 && rename(beside.c_str(), place.c_str()) == 0)
                return true;
            const int why = errno;
            unlink(beside.c_str());
            // unlink may overwrite errno, which the report below needs.
            errno = why;
        }
        failed(name, errno);
        return false;
    }

    FilesBack& back_;
    const fs::path from_, to_, before_;
    std::vector<fs::path> except_;
    ChangedNumbers numbers_;
    DWORD error_ = 0;
};

}  // namespace

// Acts on folders of root's that others may write to and that lack the sticky bit: 0777 becomes
// 0775, while 1777 stays, since there others can't rename or remove what isn't theirs. Check and
// change go through one descriptor and so concern the same folder. Success gives a text as well,
// because something may have been exchanged before.
std::string closeToEverybody(const std::string& folder) {
    struct stat facts;
    const Descriptor opened(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!opened.open() || fstat(opened.number(), &facts) != 0 || facts.st_uid != 0 ||
        !(facts.st_mode & S_IWOTH) || facts.st_mode & S_ISVTX)
        return {};
    if (fchmod(opened.number(), facts.st_mode & 07777 & ~S_IWOTH) != 0)
        return folder + " is open to everybody, who can exchange what lies there\n";
    return folder + " was open to everybody, who could have exchanged what lies there\n";
}

// Each call reads the account numbers anew, but `replaced` and `problems` add up over all calls on
// the same object.
DWORD FilesBack::bring(std::u16string_view name) {
    Returning returning(*this);
    returning.bring(linuxPath(name));
    return returning.error();
}

}  // namespace zar
