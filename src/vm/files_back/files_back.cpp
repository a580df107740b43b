/*
 * Copies files out of a mounted backup into a virtual machine through a GuestWay and puts the
 * outcome into words. bringFilesBack counts what lies ahead, then one Bringing object does the
 * work: it makes missing folders, chooses names for SQLite databases, walks the source and at last
 * settles the names with the machine. The order matters, as the walk reads the tables that the
 * database step filled, and settling reads the dates that the walk noted. One FilesBackResult
 * gathers counts and lists all along, and tellFilesBack turns it into lines. The functions on
 * mounts find which backup a path belongs to and what the path is called in the machine.
 */
#include "vm/files_back/files_back.h"

#include <archive.h>
#include <archive_entry.h>

#include <algorithm>
#include <array>
#include <map>
#include <memory>
#include <set>
#include <utility>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/snapshots/sqlite_writer.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "platform/volumes/file_mount.h"
#include "vm/files_back/codes.h"

namespace zar {
namespace {

// SQLite keeps its write-ahead log, rollback journal and shared memory index beside the database
// under these endings, and finds them by name alone. Hence they are tested, left out and renamed
// together.
constexpr std::array endsOfDatabase = {"", "-wal", "-journal", "-shm"};
constexpr unsigned mostNames = 1000;  // that are tried: a machine may say of each that it is taken

using DiskReader = std::unique_ptr<archive, decltype([](archive* disk) { archive_read_free(disk); })>;
using Entry =
    std::unique_ptr<archive_entry, decltype([](archive_entry* entry) { archive_entry_free(entry); })>;
using Links = std::unique_ptr<archive_entry_linkresolver, decltype([](archive_entry_linkresolver* links) {
                                  archive_entry_linkresolver_free(links);
                              })>;

// The folder counts as below itself. The check of the next character keeps "/srv/ab" from being
// below "/srv/a", which the prefix alone would allow.
bool isBelow(const std::string& path, const std::string& folder) {
    return path.starts_with(folder) &&
           (path.size() == folder.size() || folder.ends_with('/') || path[folder.size()] == '/');
}
// "/srv/a" gives "/srv", while "/srv", "/" and a name without a slash give "/". So whoever climbs
// with it ends at "/" and has to stop there.
std::string parentOf(const std::string& path) {
    const std::size_t slash = path.rfind('/');
    return slash == 0 || slash == path.npos ? "/" : path.substr(0, slash);
}
// Without a slash rfind gives npos, and npos + 1 is 0: the whole text is the name. A path that
// ends with a slash gives an empty name.
std::string nameOf(const std::string& path) {
    return path.substr(path.rfind('/') + 1);
}

// "/srv/closed: Couldn't ..."
std::string unreadIn(archive* disk) {
    const char* const text = archive_error_string(disk);
    const std::string said = text ? text : "";
    // The cut is at the last ": ", so a path that has a colon itself stays whole. A text without
    // one is returned as it is.
    return said.substr(0, said.rfind(": "));
}

// More than owner and mode tell. Labels of SELinux are given anew in the machine.
bool hasAttributes(archive_entry* entry) {
    if (archive_entry_acl_types(entry) != 0) return true;
    const char* name = nullptr;
    const void* value = nullptr;
    std::size_t size = 0;
    // The place in the list of attributes is kept in the entry itself, so it has to be set back
    // before the loop reads from the start.
    archive_entry_xattr_reset(entry);
    while (archive_entry_xattr_next(entry, &name, &value, &size) == ARCHIVE_OK)
        if (name != std::string_view("security.selinux")) return true;
    return false;
}

// Good for one run: the tables fill up and are never emptied. The names in them are relative to
// base_, and base_ is put before them when something is told in the result.
class Bringing {
public:
    Bringing(GuestWay& way, const FilesBackRequest& request, const FilesBackProgress& progress,
             FilesBackResult& result)
        : way_(way),
          request_(request),
          progress_(progress),
          result_(result),
          links_(archive_entry_linkresolver_new()) {
        // With the strategy of tar the first name of a file goes out whole and at once, and later
        // names become links to it. Other strategies may hold entries back until the end, which
        // add() isn't made for.
        archive_entry_linkresolver_set_strategy(links_.get(), ARCHIVE_FORMAT_TAR);
        // The bytes that come in are those since the last call, not a total. They are counted
        // before progress is asked, so it sees them, and without a progress function the answer is
        // to go on. The function holds this object and must not be called after its end.
        way_.goesOn = [this](std::uint64_t bytes) {
            result_.bytes += bytes;
            return !progress_ || progress_(result_);
        };
    }

    Rc run() {
        std::string target = request_.destination;
        // A slash at the end means "into this folder": "/home/x/" with the source "/mnt/a.txt"
        // becomes "/home/x/a.txt". Without it the destination is the new name itself.
        if (target.ends_with('/')) target += nameOf(request_.source);
        if (!target.starts_with('/') || target.ends_with('/')) return rc::invalidParameter;
        std::vector<std::string> folders;
        // From the nearest folder up to the root: "/home/x/a.txt" gives "/home/x", "/home", "/".
        // Both begin() and addMissing() rely on this order.
        for (std::string folder = parentOf(target);; folder = parentOf(folder)) {
            folders.push_back(folder);
            if (folder == "/") break;
        }
        std::size_t found = 0;
        if (const Rc rc = way_.begin(folders, found); rc.failed()) return rc;
        // The folders before found are the ones to be made. With found = 1 in the list above,
        // base_ is "/home/" and the target's name below it is "x/a.txt". The root has its slash
        // already and gets no second one.
        base_ = folders.at(found) == "/" ? "/" : folders[found] + '/';
        // A failed step skips the later ones, yet end() is called in each case once begin() has
        // succeeded.
        Rc rc = addMissing(folders, found);
        if (rc.ok()) rc = findDatabases(target.substr(base_.size()));
        if (rc.ok()) rc = addTree(target.substr(base_.size()));
        if (rc.ok()) rc = addLogs(target.substr(base_.size()));
        if (rc.ok()) rc = settle();
        way_.end();
        return rc;
    }

private:
    // What they are is taken from their likes in the backup.
    Rc addMissing(const std::vector<std::string>& folders, std::size_t count) {
        // The folders of target and source are paired from the bottom up: for "/srv/www/a" from
        // "/mnt/srv/www/a", "/srv/www" is like "/mnt/srv/www" and "/srv" like "/mnt/srv". At the
        // top of the backup the pairing stops, and what is left stays empty.
        std::vector<std::string> likes(count);
        std::string like = parentOf(request_.source);
        for (std::size_t i = 0; i < count && !request_.top.empty() && isBelow(like, request_.top);
             ++i, like = parentOf(like))
            likes[i] = like;
        // Backwards, from the outermost folder inwards, so that each folder is sent before those
        // in it.
        for (std::size_t i = count; i-- > 0;) {
            const std::string name = folders[i].substr(base_.size());
            if (!likes[i].empty()) {
                // Without descending only the folder's own entry is taken, with its owner, mode
                // and date, and nothing of what is in it.
                if (const Rc rc = walk(likes[i], name, false); rc.failed()) return rc;
                continue;
            }
            constexpr unsigned short usual = 0755;
            const Entry entry(archive_entry_new());
            archive_entry_set_pathname(entry.get(), name.c_str());
            archive_entry_set_filetype(entry.get(), AE_IFDIR);
            archive_entry_set_perm(entry.get(), usual);
            archive_entry_set_mtime(entry.get(), std::time(nullptr), 0);
            if (const Rc rc = way_.add(entry.get(), nullptr); rc.failed()) return rc;
        }
        return {};
    }

    // SQLite plays a log into whatever file it lies beside. So a database comes under another name, with its
    // logs, when anything of it is there.
    Rc findDatabases(const std::string& top) {
        std::map<std::string, std::int64_t> waiting;  // by their places, with their dates
        // A database consists of whole pages, whose size is a power of two from 512 up. A file of
        // another size is thus ruled out before mayBeSqlite is asked. The place is the path below
        // the source put after top: "/mnt/a/b.db" with the source "/mnt/a" and the top "a" is
        // "a/b.db".
        const Rc scanned = scanFiles(request_.source, "*", [&](const ScannedFile& file) {
            constexpr std::uint64_t smallestPage = 512;
            if (!file.isFolder && file.size > 0 && file.size % smallestPage == 0 &&
                mayBeSqlite(SqliteFile::database, file.path.c_str()))
                waiting[top + file.path.substr(std::min(request_.source.size(), file.path.size()))] =
                    file.changed;
            return true;
        });
        if (scanned.failed()) return {};  // the walk says why
        // Has to be noted before the loop below, which empties waiting. addLogs() asks for it
        // later.
        isDatabase_ = waiting.contains(top);
        std::map<std::string, std::string> firstTaken;
        // Each round tries one name for every database that still waits: number 0 is its own place
        // "a/b.db", 1 is "a/b.STAMP.db", 2 is "a/b.STAMP_1.db". All names of a round go into one
        // question to the machine.
        for (unsigned number = 0; !waiting.empty(); ++number) {
            std::vector<std::string> names, taken;
            std::map<std::string, std::string> candidates;
            for (const auto& [place, changed] : waiting) {
                const std::string name = nameOf(place);
                const std::string candidate =
                    number == 0 ? place
                                : place.substr(0, place.size() - name.size()) +
                                      datedRestoreName(stripRestoreDateSuffix(name), changed, number - 1);
                candidates[place] = candidate;
                for (const char* const end : endsOfDatabase) names.push_back(candidate + end);
            }
            if (const Rc rc = way_.findTaken(names, taken); rc.failed()) return rc;
            // Goes over candidates and not over waiting, because entries of waiting are erased on
            // the way.
            for (const auto& [place, candidate] : candidates) {
                const auto isIts = [&](const std::string& name) {
                    return std::ranges::any_of(endsOfDatabase,
                                               [&](const char* end) { return name == candidate + end; });
                };
                // One taken name out of the four is enough to refuse the candidate: a foreign log
                // beside a new database would be played into it.
                if (const auto its = std::ranges::find_if(taken, isIts); its != taken.end()) {
                    // Here a database either stays away with its logs or, after the last try,
                    // counts as failed. FilesThere::giveWay has no branch of its own: such a
                    // database gets another name too, and is not put over the one that is there.
                    if (request_.there == FilesThere::stay || number == mostNames) {
                        for (const char* const end : endsOfDatabase) leftOut_.insert(place + end);
                        (number == mostNames ? result_.failed : result_.kept).push_back(base_ + *its);
                        waiting.erase(place);
                        continue;
                    }
                    // emplace keeps the name from the first round, so what is told later is what
                    // stood in the way at the start and not a dated name tried since.
                    firstTaken.emplace(place, *its);
                    continue;
                }
                waiting.erase(place);
                // Its own place was free, so walk() needs no entry and uses the name as it is.
                if (number == 0) continue;
                // All endings move together, so that SQLite finds the logs under the new name of
                // their database.
                for (const char* const end : endsOfDatabase) otherPlaces_[place + end] = candidate + end;
                result_.beside.emplace_back(base_ + firstTaken[place], nameOf(candidate));
            }
        }
        return {};
    }

    // Of a database that is named alone.
    Rc addLogs(const std::string& name) {
        // The walk over a single file doesn't see its neighbours, so the logs are fetched one by
        // one. "-shm" is not among them: SQLite builds it anew from the log. walk() gets the old
        // name and looks up the new one itself.
        for (const std::string end : {"-wal", "-journal"}) {
            if (!isDatabase_ || !mayBeSqlite(SqliteFile::log, (request_.source + end).c_str())) continue;
            if (const Rc rc = walk(request_.source + end, name + end, true); rc.failed()) return rc;
            result_.logs.push_back(base_ + name + end);
        }
        return {};
    }

    Rc addTree(const std::string& name) { return walk(request_.source, name, true); }

    // Links are links: none is followed.
    Rc walk(const std::string& source, const std::string& name, bool descends) {
        // Sends what lies at source under name, which is relative to base_. It stops at the first
        // failure, except for things below the top that can't be read: those are listed in unread
        // and passed over.
        const DiskReader disk(archive_read_disk_new());
        archive_read_disk_set_symlink_physical(disk.get());
        // File flags are not read. Access lists and extended attributes are, unlike in
        // scanFiles(), since hasAttributes() looks at them.
        archive_read_disk_set_behavior(disk.get(), ARCHIVE_READDISK_NO_FFLAGS);
        if (archive_read_disk_open(disk.get(), source.c_str()) != ARCHIVE_OK) return failureOf(disk.get());
        for (bool isFirst = true;; isFirst = false) {
            Entry entry(archive_entry_new());
            const int answer = archive_read_next_header2(disk.get(), entry.get());
            if (answer == ARCHIVE_EOF) return {};
            // Only below the top is this passed over. If the source itself can't be read there is
            // nothing to bring, and the next check ends the walk.
            if (answer == ARCHIVE_FAILED && !isFirst) {  // as lost+found, which each disk of Linux has
                result_.unread.push_back(unreadIn(disk.get()));
                continue;
            }
            // A mere warning still leaves a usable entry. Worse answers, or an entry without a
            // path, end the walk.
            if (answer < ARCHIVE_WARN || archive_entry_pathname(entry.get()) == nullptr)
                return failureOf(disk.get());
            const std::string path = archive_entry_pathname(entry.get());
            // With the source "/mnt/a" and the name "x/a", "/mnt/a/b" becomes "x/a/b" and "/mnt/a"
            // itself becomes "x/a". The min keeps substr from throwing if a path is shorter than
            // the source.
            std::string place = name + path.substr(std::min(source.size(), path.size()));
            // Both tables are keyed by the place the file would have had, so they are asked before
            // the place is changed.
            if (leftOut_.contains(place)) continue;
            if (const auto other = otherPlaces_.find(place); other != otherPlaces_.end())
                place = other->second;
            archive_entry_set_pathname(entry.get(), place.c_str());
            // The contents are read from disk while it stands at this entry, so this must come
            // before the next header is asked for.
            if (const Rc rc = add(entry, disk.get(), place); rc.failed()) return rc;
            if (!descends) return {};
            // libarchive enters a folder only when told to, and only right after the folder's
            // entry was read.
            if (archive_read_disk_can_descend(disk.get())) archive_read_disk_descend(disk.get());
        }
    }

    Rc add(Entry& entry, archive* disk, const std::string& place) {
        if (archive_entry_filetype(entry.get()) == AE_IFSOCK) return {};  // whoever listens makes it
        // Links and devices count as files too; only folders don't.
        const bool isFile = archive_entry_filetype(entry.get()) != AE_IFDIR;
        // Kept under the name that is sent, as settle() looks up the date by it and noteFailed()
        // counts by it.
        added_[place] = {archive_entry_mtime(entry.get()), isFile};
        if (!way_.knowsAttributes() && hasAttributes(entry.get())) result_.reduced.push_back(base_ + place);
        if (archive_entry_filetype(entry.get()) == AE_IFREG && way_.knowsHardLinks()) {
            // The resolver may swap the entry for another, so ownership is given up first and
            // taken back after. It remembers files by the pathname set in walk(), which is why a
            // later link points to the place in the machine and not to the backup. If the way
            // knows no hard links, each name is sent with full contents.
            archive_entry *one = entry.release(), *other = nullptr;
            archive_entry_linkify(links_.get(), &one, &other);
            entry.reset(one);
            archive_entry_free(other);
        }
        if (const Rc rc = way_.add(entry.get(), disk); rc.failed()) return rc;
        if (isFile) ++result_.files;
        return {};
    }

    // When a folder fails, all below it fails with it: its files are counted, and remarks on lost
    // attributes are dropped, as those files never arrived.
    void noteFailed(const std::string& name) {
        result_.failed.push_back(base_ + name);
        std::erase_if(result_.reduced, [&](const std::string& one) { return isBelow(one, base_ + name); });
        // Names with the same beginning stand together in the map, but not all of them are below
        // it: for "a", "a.txt" comes before "a/b". So the loop passes over such names and doesn't
        // end at them.
        for (auto one = added_.lower_bound(name); one != added_.end() && one->first.starts_with(name); ++one)
            if (one->second.isFile && isBelow(one->first, name)) ++result_.filesFailed;
    }

    // Settles under which names the files stay. What couldn't have its own name is replaced, kept
    // or given a dated name, as the request says.
    Rc settle() {
        std::vector<UnsettledFile> unsettled;
        Rc rc = way_.settle(unsettled);
        if (request_.there == FilesThere::giveWay && rc.ok()) {
            // The list is moved out, so that replace() reads the old one and fills an empty one
            // with what is still unsettled. That goes on to the dated names below.
            const std::vector<UnsettledFile> all = std::exchange(unsettled, {});
            rc = way_.replace(all, unsettled);
        }
        // Only files whose name is taken are kept. Those unsettled for another reason stay in the
        // list, and the loop below counts them as failed.
        if (request_.there == FilesThere::stay)
            std::erase_if(unsettled, [this](const UnsettledFile& file) {
                if (file.taken) result_.kept.push_back(base_ + file.name);
                return file.taken;
            });
        // A file's name changes from round to round, but its key doesn't. Each try starts from the
        // first name, so "b.STAMP.txt" is followed by "b.STAMP_1.txt" and no stamp is put on a
        // stamp.
        std::map<std::string, std::string> firstNames;  // by key
        for (const UnsettledFile& file : unsettled) firstNames[file.key] = file.name;
        for (unsigned number = 0; rc.ok() && !unsettled.empty(); ++number) {
            std::vector<UnsettledFile> again;
            for (UnsettledFile& file : unsettled) {
                const std::string& first = firstNames[file.key];
                // Another name helps only where the name was the trouble. Anything else has failed
                // for good, as has a file that used up its tries.
                if (!file.taken || number == mostNames) {
                    noteFailed(first);
                    continue;
                }
                const std::string name = nameOf(first);
                file.name = first.substr(0, first.size() - name.size()) +
                            datedRestoreName(stripRestoreDateSuffix(name), added_[first].changed, number);
                again.push_back(file);
            }
            unsettled.clear();
            if (again.empty()) break;
            rc = way_.settleAs(again, unsettled);
            // The keys are views into unsettled, which must not change while this map is in use.
            std::map<std::string_view, bool> waits;
            for (const UnsettledFile& file : unsettled) waits[file.key] = true;
            // What was tried and isn't in the new list has got its name. After a failed call that
            // can't be concluded, so nothing is told then.
            for (const UnsettledFile& file : again)
                if (rc.ok() && !waits.contains(file.key))
                    result_.beside.emplace_back(base_ + firstNames[file.key], nameOf(file.name));
        }
        return rc;
    }

    // Reads the error from the archive, so it has to be called before the archive is closed.
    static Rc failureOf(archive* disk) {
        const char* const text = archive_error_string(disk);
        ZAR_TRACE(TR_VMRESTFILE, "a file of the backup can't be read: %s\n", text ? text : "");
        return archive_errno(disk) == ENOENT   ? rc::notFound
               : archive_errno(disk) == EACCES ? rc::accessDenied
                                               : rc::readFailed;
    }

    GuestWay& way_;
    const FilesBackRequest& request_;
    const FilesBackProgress& progress_;
    FilesBackResult& result_;
    const Links links_;
    struct Added {
        std::int64_t changed = 0;  // when
        bool isFile = false;
    };
    std::string base_;                    // with a slash at its end
    std::map<std::string, Added> added_;  // by name below it
    // From the place a file would have had to the one it gets; both are below base_.
    std::map<std::string, std::string> otherPlaces_;
    std::set<std::string> leftOut_;  // databases that stay as they are there, with their logs
    bool isDatabase_ = false;
};

// How long the stamp at the beginning of this text is; 0 for none.
std::size_t stampLength(std::string_view text) {
    // A 0 stands for any digit, and the other characters for themselves. The form is 20 long; a
    // number after it, as in "_12", makes it 23, while an underscore without a digit isn't
    // counted.
    constexpr std::string_view form = ".0000-00-00-00-00-00";
    if (text.size() < form.size()) return 0;
    for (std::size_t i = 0; i < form.size(); ++i)
        if (form[i] == '0' ? !isAsciiDigit(text[i]) : text[i] != form[i]) return 0;
    std::size_t end = form.size();
    if (end + 1 < text.size() && text[end] == '_' && isAsciiDigit(text[end + 1]))
        for (++end; end < text.size() && isAsciiDigit(text[end]);) ++end;
    return end;
}

// 0, 8 when some objects failed, 12 when all did.
std::int32_t FLRRCToCompletionCode(Rc rc, std::size_t failed) {
    constexpr std::int32_t someFailed = 8, nothingDone = 12;
    return rc.failed() ? nothingDone : failed ? someFailed : 0;
}

}  // namespace

// Where mounts lie in one another the longest mount point wins: "/mnt/a/b/c" belongs to "/mnt/a/b"
// and not to "/mnt/a". The pointer leads into dataSets and holds only as long as that isn't
// changed; it is null if nothing fits.
const vmFileLevelRestoreDataSet* findMountOf(const std::vector<vmFileLevelRestoreDataSet>& dataSets,
                                             const std::string& source, std::string_view computer) {
    const vmFileLevelRestoreDataSet* found = nullptr;
    for (const vmFileLevelRestoreDataSet& dataSet : dataSets)
        if (StriCmp(toUtf16(dataSet.HostName), toUtf16(computer)) == 0 && !dataSet.MountPoint.empty() &&
            isBelow(source, dataSet.MountPoint) &&
            (!found || dataSet.MountPoint.size() > found->MountPoint.size()))
            found = &dataSet;
    return found;
}

Rc followLinksOfMachine(const vmFileLevelRestoreDataSet& dataSet, std::string& source) {
    std::string top = dataSet.MountPoint;
    // That of the first folder, or the only one of which is known what its links mean.
    for (const vmFileLevelRestoreVolumeData& volume : dataSet.Volumes)
        if (volume.VolumeMountStatus == volumeStatus::mounted && isBelow(source, volume.MountDir) &&
            (top == dataSet.MountPoint || volume.MountDir.size() < top.size()))
            top = volume.MountDir;
    // The top itself has nothing below it to look up, so source stays as it is.
    if (source == top) return {};
    const DWORD error = findBelow(top, source.substr(top.size()), source);
    return error == 0 ? rc::success : error == ERROR_ACCESS_DENIED ? rc::accessDenied : rc::notFound;
}

bool isDrive(const vmFileLevelRestoreVolumeData& volume) {
    // A drive is given by its letter alone, as "C". The root of Linux is one character long too
    // and has to be ruled out.
    return volume.OriginalMountPoint.size() == 1 && volume.OriginalMountPoint != "/";
}

// Unlike followLinksOfMachine(), this takes the innermost volume, since its mount point is the
// nearest to the file. From "/mnt/c/a" with the volume "C" at "/mnt/c" it makes "C:/a"; with a
// volume "/home" at "/mnt/h", "/mnt/h/x" becomes "/home/x".
Rc placeInMachine(const vmFileLevelRestoreDataSet& dataSet, const std::string& source, std::string& place) {
    const vmFileLevelRestoreVolumeData* found = nullptr;
    for (const vmFileLevelRestoreVolumeData& volume : dataSet.Volumes)
        if (volume.VolumeMountStatus == volumeStatus::mounted && isBelow(source, volume.MountDir) &&
            (!found || volume.MountDir.size() > found->MountDir.size()))
            found = &volume;
    if (!found || found->OriginalMountPoint.empty()) return rc::outsideOfMount;
    const std::string rest = source.substr(found->MountDir.size());
    if (isDrive(*found)) {
        // A drive as a whole has no name that could be a destination. The root, whose rest is
        // empty, is refused at the end for the same reason.
        if (rest.empty()) return rc::outsideOfMount;
        place = found->OriginalMountPoint + ':' + rest;
        return {};
    }
    place = found->OriginalMountPoint == "/" ? rest : found->OriginalMountPoint + rest;
    return place.empty() ? rc::outsideOfMount : rc::success;
}

std::vector<std::string> tellFilesBack(const FilesBackResult& result, const std::string& machine) {
    constexpr std::size_t shownAtMost = 10;
    const std::uint64_t count = result.files - result.filesFailed;
    std::vector<std::string> lines = {std::to_string(count) + (count == 1 ? " file" : " files") +
                                      " went into " + machine + '.'};
    // Shows the first ten and counts the others: of 13 places, 3 are left for the last line.
    const auto list = [&](const std::vector<std::string>& places, const char* what, const char* ofMore) {
        for (std::size_t i = 0; i < places.size() && i < shownAtMost; ++i)
            lines.push_back("  " + result.drive + places[i] + what);
        if (places.size() > shownAtMost)
            lines.push_back("  ... and " + std::to_string(places.size() - shownAtMost) + ofMore);
    };
    for (std::size_t i = 0; i < result.beside.size() && i < shownAtMost; ++i)
        lines.push_back(
            "  " + result.drive + result.beside[i].first +
            " was there already. The one from the backup is beside it: " + result.beside[i].second);
    for (std::size_t i = 0; i < result.kept.size() && i < shownAtMost; ++i)
        lines.push_back("  " + result.drive + result.kept[i] + " was there already, and stays as it is.");
    if (result.kept.size() > shownAtMost)
        lines.push_back("  ... and " + std::to_string(result.kept.size() - shownAtMost) + " more that stay");
    if (result.beside.size() > shownAtMost)
        lines.push_back("  ... and " + std::to_string(result.beside.size() - shownAtMost) + " more such");
    list(result.logs, " came as well: the last changes of the database are in it.", " more came as well");
    list(result.failed, " could not be put there.", " more could not");
    // These are paths in the backup and not in the machine, so no drive is put before them.
    for (std::size_t i = 0; i < result.unread.size() && i < shownAtMost; ++i)
        lines.push_back("  " + result.unread[i] + " can't be read: what is in it was not copied.");
    if (result.unread.size() > shownAtMost)
        lines.push_back("  ... and " + std::to_string(result.unread.size() - shownAtMost) +
                        " more that can't");
    list(result.reduced, " came without its access list, extended attributes or capabilities.",
         " more came without theirs");
    return lines;
}

// The pattern is held against the name only, and folders that don't match are entered all the
// same. The root is not told if it is a folder, but it is if it is a file. When found says false,
// the scan ends with abortedByUser.
Rc scanFiles(const std::string& root, std::string_view pattern,
             const std::function<bool(const ScannedFile&)>& found,
             const std::function<void(const std::string& folder)>& unread) {
    const DiskReader disk(archive_read_disk_new());
    archive_read_disk_set_symlink_physical(disk.get());
    // Only path, size, date and kind are told, so the costlier things are not read.
    archive_read_disk_set_behavior(disk.get(), ARCHIVE_READDISK_NO_FFLAGS | ARCHIVE_READDISK_NO_XATTR |
                                                   ARCHIVE_READDISK_NO_ACL | ARCHIVE_READDISK_NO_SPARSE);
    if (archive_read_disk_open(disk.get(), root.c_str()) != ARCHIVE_OK) return rc::notFound;
    bool isFirst = true;
    Rc rc;
    for (;;) {
        const Entry entry(archive_entry_new());
        const int answer = archive_read_next_header2(disk.get(), entry.get());
        if (answer == ARCHIVE_EOF) return rc;
        if (answer < ARCHIVE_WARN && isFirst) return rc::notFound;
        if (answer < ARCHIVE_FAILED) return rc::accessDenied;
        if (answer == ARCHIVE_FAILED) {
            if (unread) unread(unreadIn(disk.get()));
            // The scan goes on past what can't be read, but the final answer tells that something
            // is missing from it.
            rc = rc::accessDenied;
            continue;
        }
        const bool isFolder = archive_entry_filetype(entry.get()) == AE_IFDIR;
        const std::string path = archive_entry_pathname(entry.get());
        if (!(isFirst && isFolder) && StrWildMatch(toUtf16(nameOf(path)), toUtf16(pattern)) &&
            !found({path, static_cast<std::uint64_t>(archive_entry_size(entry.get())),
                    archive_entry_mtime(entry.get()), isFolder}))
            return rc::abortedByUser;
        isFirst = false;
        if (archive_read_disk_can_descend(disk.get())) archive_read_disk_descend(disk.get());
    }
}

Rc bringFilesBack(GuestWay& way, const FilesBackRequest& request, const FilesBackProgress& progress,
                  FilesBackResult& result) {
    // Only for progress to have a total. A failure here is traced and doesn't stop anything,
    // because the walk meets the same trouble and gives the reason.
    const Rc counted = scanFiles(request.source, "*", [&](const ScannedFile& file) {
        result.filesAhead += !file.isFolder;
        result.bytesAhead += file.isFolder ? 0 : file.size;
        return true;
    });
    ZAR_TRACE(TR_VMRESTFILE, "SCAN RESULTS: %llu files, %llu bytes, rc = %d\n", result.filesAhead,
              result.bytesAhead, counted);
    // Asked once before the machine is touched, so a refusal here leaves nothing to undo.
    if (progress && !progress(result)) return rc::abortedByUser;
    return Bringing(way, request, progress, result).run();
}

// Joins what is before the first stamp with what begins at the last dot: "a.STAMP.txt" gives
// "a.txt". A name without a stamp comes back unchanged.
std::string stripRestoreDateSuffix(std::string_view name) {
    for (std::size_t at = name.find('.'); at != name.npos; at = name.find('.', at + 1))
        if (stampLength(name.substr(at)) != 0)
            return std::string(name.substr(0, at)) + std::string(name.substr(name.rfind('.')));
    return std::string(name);
}

std::string datedRestoreName(std::string_view name, std::int64_t changed, unsigned number) {
    const dsHostDate date = dateToHost(dateFromTime(changed));
    std::string stamp = formatNarrow(".%.4d-%.2d-%.2d-%.2d-%.2d-%.2d", date.year, date.month, date.day,
                                     date.hour, date.minute, date.second);
    if (number > 0) stamp += '_' + std::to_string(number);
    // The stamp goes before the first dot: "a.tar.gz" becomes "a.STAMP.tar.gz", and "README",
    // which has no dot, becomes "README.STAMP".
    const std::size_t dot = std::min(name.find('.'), name.size());
    return std::string(name.substr(0, dot)) + stamp + std::string(name.substr(dot));
}

void FLRExtendedSummary::FLRFinishExtendedSummaryTable(const FilesBackResult& result, Rc rc) {
    // The completion code looks at the failed objects, where a folder counts once, while the
    // numbers after it count files. Of 10 files with 3 failed, 7 are told as done; if rc failed,
    // it is 0 done and 10 failed.
    tellEnd({u"File Restore", u"VMware", FLRRCToCompletionCode(rc, result.failed.size()), result.bytes,
             result.files, rc.ok() ? result.files - result.filesFailed : 0,
             rc.ok() ? result.filesFailed : result.files});
}

}  // namespace zar
