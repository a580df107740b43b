/*
 * Reads a directory, or looks up one name in it, and turns what is found into DirEntry records.
 * fioScanBegin hands over a DirScan only if begin() succeeded; fioScanDirEntry then repeats
 * advance, isWanted and fill until an entry is wanted or the end has come. Between these steps
 * found_ holds the raw entry, while path_ and realPath_ hold the directory with the last entry's
 * name behind it. The reason for the end stays in end_, so later calls give the same answer.
 */
#include "filedata/directory_scan.h"

#include <string>
#include <utility>

#include "base/codes.h"
#include "base/current.h"
#include "base/files/long_path.h"
#include "base/text/display_names.h"
#include "base/text/strings.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/attributes/attribute_record.h"
#include "filedata/codes.h"
#include "filedata/link_watcher.h"
#include "filedata/object_access.h"
#include "filedata/object_names.h"
#include "filedata/open_names.h"
#include "localdb/codes.h"
#include "object/file_names.h"
#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/files/links.h"
#include "platform/files/unfinished_files.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/security/account_names.h"
#include "platform/security/accounts.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/text/text.h"
#include "platform/text/unicode.h"
#include "platform/time.h"
#include "platform/volumes/mount_table.h"
#include "system/codes.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

constexpr std::size_t longestName = 255;
// Counted in UTF-16 units, whereas NameLimits counts bytes. A file may exceed the directory limit
// by one longest name: 6000 + 255 = 6255.
constexpr std::size_t longestDirectoryPath = 6000, longestFilePath = 6255;

}  // namespace

// Keeps its own copy of the request, so the caller's may be a temporary. begin() must succeed
// before next() is called, since the paths, their lengths and the reader are set up there.
class DirScan {
public:
    explicit DirScan(const ScanRequest& request) : request_(request) {}

    Rc begin();
    Rc next(DirEntry& entry);
    // A view into a member that the next fill() changes; whoever needs the path for longer has to
    // copy it.
    std::u16string_view realPath() const { return realPath_.empty() ? path_ : realPath_; }
    FolderPtr folder() const { return isLive() ? reader_.folder() : nullptr; }

private:
    // True without a volume alias; with one it depends on the folder that was opened. If false,
    // folder() gives null and objects are opened by path.
    bool isLive() const { return !request_.directory.volAliasInUse || isLivePart(reader_.folder()); }
    DWORD open(const std::u16string& directory);
    static void tellLeftOut(Machine& machine, const std::string& place);
    Rc openFailure(DWORD error);
    Rc missingDirectory();
    bool advance();
    bool isWanted();
    bool isTooLong(std::u16string_view name) const;
    void fill(DirEntry& entry);
    std::u16string openName() const;

    ScanRequest request_;
    std::u16string pattern_;  // empty: all names
    bool single_ = false;     // one name, looked up

    // The directory, and the last entry behind it.
    std::u16string path_, realPath_;  // realPath_ only while a volume alias is in use
    // Length of the directory without a closing delimiter; what follows in path_ is the entry. For
    // C:\t it is 4, and in C:\t\a the part from 4 on is \a.
    std::size_t base_ = 0, realBase_ = 0;
    std::size_t hlBytes_ = 0;

    DirectoryReader reader_;
    DirectoryEntry found_;
    RecordMaker maker_;
    // Not owned, and null if there is none. Looked up once in begin(), so it has to outlive the
    // scan.
    ExcludeCache* excluded_ = nullptr;
    LinkWatcher* links_ = nullptr;
    bool cleared_ = false;  // of what killed processes have left
    bool isOfRunning_ = false;
    Rc end_;  // why no more entries come
};

Rc DirScan::begin() {
    fileSpec_t& spec = request_.directory;
    ZAR_TRACE(TR_DIROPS, "fioScanDirEntry(%s%s%s): Entry.\n", spec.fs, spec.hl, spec.ll);
    // Comes first because the paths and the alias flag read below depend on the resolved spec.
    fmResolveVolume(spec);
    const auto withoutEnd = [&](std::u16string path) {
        if (path.ends_with(spec.space->dirDelimiter)) path.pop_back();
        return path;
    };
    path_ = withoutEnd(fmGetPathName(spec));
    base_ = path_.size();
    if (spec.volAliasInUse) realPath_ = withoutEnd(fmGetRealPathName(spec));
    realBase_ = realPath_.size();
    hlBytes_ = utf8Size(withoutEnd(spec.hl.str()));
    isOfRunning_ = isOfRunningPrograms(path_);
    excluded_ = current<ExcludeCache>();
    links_ = current<LinkWatcher>();

    // The delimiter is needed again for opening: on Windows, C: alone means the current directory
    // of the drive.
    const std::u16string directory = w32AddLongPathPrefix(path_ + spec.space->dirDelimiter);
    if (request_.names == ScanRequest::Names::matching) {
        pattern_ = spec.ll.str();
        if (pattern_.starts_with(spec.space->dirDelimiter)) pattern_.erase(0, 1);
        // Both patterns stand for all names, also those without a dot, and an empty pattern_ skips
        // the matching.
        if (pattern_ == u"*" || pattern_ == u"*.*") pattern_.clear();
        // A pattern without wildcards, such as b.txt, is looked up directly and the directory
        // isn't listed; ?.doc needs the list.
        single_ = !pattern_.empty() && pattern_.find_first_of(u"*?") == pattern_.npos;
    }
    DWORD error = single_ ? readEntry(directory + pattern_, found_) : open(directory);
    // A missing name is no failure: begin() succeeds, and the first next() reports rc::finished.
    if (single_ && error == ERROR_FILE_NOT_FOUND) {
        end_ = rc::finished;
        error = ERROR_SUCCESS;
    }
    // As a list of the directory would tell it: a file that has no copy this time leads nowhere.
    if (single_ && error == ERROR_CANT_RESOLVE_FILENAME) found_.error = std::exchange(error, ERROR_SUCCESS);
    Machine* const machine = current<Machine>();
    if (!error && machine && reader_.leavesOutNetwork()) tellLeftOut(*machine, typedPathOf(realPath()));
    return error ? openFailure(error) : maker_.begin(spec);
}

void DirScan::tellLeftOut(Machine& machine, const std::string& place) {
    // The owner is looked up only for an administrator; others get no notice. The path is quoted
    // if it has blanks because the notice ends with a statement to be copied into the options.
    if (const auto user = RunningAsAdministrator() ? whoseAloneIs(place) : std::nullopt)
        machine.noticeOnce(toUtf16(place + " is left out: " + nameOfUser(*user) +
                                   " has something mounted there that not even root can read. This line in "
                                   "zar.opt ends the message: EXCLUDE.DIR ") +
                           utQuoteIfBlank(toUtf16(place)));
}

DWORD DirScan::open(const std::u16string& directory) {
    using Links = DirectoryReader::Links;
    const auto network =
        request_.followLink ? DirectoryReader::Network::begin : DirectoryReader::Network::comeAlong;
    DWORD error = 0;
    // There are three outcomes: a folder to read, an error, or neither, in which case the
    // directory is opened by its path below.
    if (const FolderPtr folder = fioOpenFolder(request_.directory, request_.seen, error); folder || error)
        return folder ? reader_.open(folder, network) : error;
    // An hl of at most one character is the root of the file space, where a link is followed even
    // if the request doesn't ask for it.
    const bool isRoot = request_.directory.hl.size() < 2;
    error = reader_.open(directory, isRoot || request_.followLink ? Links::follow : Links::refuse, network);
    // The path may lead to another directory by now than the one the listing above has shown, so
    // the opened folder is compared with what was seen. Without this, entries of the wrong
    // directory would be taken for this one's.
    const bool isOther = !error && isLive() && reader_.folder() && !reader_.folder()->isStill(request_.seen);
    return isOther ? ERROR_FILE_INVALID : error;
}

// The directory does not exist. That is news of the directory only as long as the file
// space is there: a volume that went away has no directories either.
Rc DirScan::missingDirectory() {
    fileSpec_t root = request_.directory;
    root.hl = u"\\";
    root.ll = u"";
    const std::u16string name = fmGetFullName(root);
    if (fioCheckObjAccess(name).ok()) return rc::pathNotFound;
    traceErrorMsg(TR_DIROPS, "fioScanDirEntry(): *** The file space of '%s' is gone.\n", typedPathOf(path_));
    const bool snapshot = root.volAliasInUse && root.space->volAliasId != 0;
    return snapshot && !testFlag(TEST_DISABLEVSSSNAPSHOTERROR) ? rc::snapshotGone : rc::fileSystemUnusable;
}

Rc DirScan::openFailure(DWORD error) {
    // ERROR_FILE_NOT_FOUND can only mean the directory here: for a single name begin() has already
    // dealt with it.
    if (error == ERROR_PATH_NOT_FOUND || error == ERROR_FILE_NOT_FOUND) return missingDirectory();
    const std::string why = formatNarrow("Win32 RC=%u", error);
    traceErrorMsg(TR_DIROPS, "fioScanDirEntry(): *** Skipping unreadable directory: '%s' (%s)\n",
                  typedPathOf(realPath().substr(0, realPath_.empty() ? base_ : realBase_)), why);
    return fioWhyNotOpened(error);
}

bool DirScan::isWanted() {
    // Drops whatever the directory holds, so the scan ends with rc::finished and no entries.
    if (isOfRunning_) return false;
    if (!single_ && isUnfinishedName(found_.name)) {
        // Leftovers are removed at the first unfinished name and once per scan at most. Under a
        // volume alias nothing is removed, and cleared_ stays false because the exchange isn't
        // reached.
        if (!request_.directory.volAliasInUse && !std::exchange(cleared_, true))
            removeUnfinishedFiles(w32AddLongPathPrefix(path_.substr(0, base_)));
        return false;
    }
    // With an error and no mode even the kind is unknown. Such an entry passes the test for kinds
    // below, so that a caller who wants only files or only directories still hears of it.
    const bool unknown = found_.error && found_.posix.mode == 0;
    const EntryKinds kind =
        found_.attributes & FILE_ATTRIBUTE_DIRECTORY ? EntryKinds::directories : EntryKinds::files;
    if (!unknown && request_.kinds != EntryKinds::all && request_.kinds != kind) return false;
    return single_ || pattern_.empty() ||
           StrWildMatch(found_.name, pattern_, u'*', u'?', !fioFsIsCaseSensitive(request_.directory));
}

bool DirScan::isTooLong(std::u16string_view name) const {
    const bool directory = found_.attributes & FILE_ATTRIBUTE_DIRECTORY;
    const std::size_t length = request_.directory.hl.size() + 1 + name.size();
    if (name.size() > longestName || length > (directory ? longestDirectoryPath : longestFilePath))
        return true;
    constexpr std::size_t around = 8;  // what the server's record of a name takes
    const auto [highLevel, lowLevel] = request_.limits;
    // One limit of 0 switches off both, and only the fixed lengths above apply.
    if (!highLevel || !lowLevel) return false;
    const std::size_t bytes = utf8Size(name);
    // The path of a directory with its name is the high level of what lies in it, so the whole has
    // to fit there; a file may use both limits together.
    const std::size_t together = directory ? highLevel : std::size_t{highLevel} + lowLevel;
    // With limits of 1024 and 256, a name of 248 bytes just fits, as 248 + 8 = 256, and one of 249
    // doesn't.
    return hlBytes_ + around > highLevel || bytes + around > lowLevel ||
           hlBytes_ + bytes + 1 + around > together;
}

void DirScan::fill(DirEntry& entry) {
    const char16_t delimiter = request_.directory.space->dirDelimiter;
    // Cuts off the previous entry's name before the new one is added.
    path_.resize(base_);
    (path_ += delimiter) += found_.name;
    if (request_.directory.volAliasInUse) {
        realPath_.resize(realBase_);
        (realPath_ += delimiter) += found_.name;
    }
    entry.name = std::u16string_view(path_).substr(base_);
    // The caller may pass the same entry again and again, so the state of the last one has to be
    // reset; the branches below change it where needed.
    entry.state = DirEntry::State::good;
    entry.changeTime = steps(found_.changeTime);
    entry.fileIndex = found_.fileIndex;

    if (links_ && !single_ && found_.reparseTag == IO_REPARSE_TAG_SYMLINK)
        links_->met(typedPathOf(realPath()));
    const bool directory = found_.attributes & FILE_ATTRIBUTE_DIRECTORY;
    entry.seen = {};
    // Later handed back as ScanRequest::seen, against which open() compares. The POSIX facts go in
    // only with plainSecurity, otherwise empty ones do.
    if (directory && !found_.error)
        entry.seen = {found_.volume, found_.fileIndex, found_.plainSecurity ? found_.posix : PosixFacts()};
    const std::uint16_t kind = directory ? 2 : 1;
    // The order of the branches matters: a name that is too long is reported as such even if the
    // object can't be read, and the exclude cache is asked only about entries without an error.
    if (isTooLong(found_.name)) {
        traceErrorMsg(TR_DIROPS, "fioScanDirEntry(): The filename for '%s' is too long.  Skipping file.\n",
                      typedPathOf(realPath()));
        entry.attrib = {};
        entry.attrib.type = objectType::nameTooLong | kind;
        entry.state = DirEntry::State::nameTooLong;
    } else if (found_.error) {
        traceErrorMsg(TR_DIROPS, "fioScanDirEntry(): *** Skipping unreadable file/directory: '%s' (%u)\n",
                      typedPathOf(realPath()), found_.error);
        entry.attrib = {};
        // Without a mode nothing is known of the object, not even its kind; otherwise the kind is
        // kept although the rest of the record is empty.
        entry.attrib.type = found_.posix.mode == 0 ? objectType::notFound
                            : directory            ? objectType::directory
                                                   : objectType::file;
        entry.state = found_.error == ERROR_FILE_CORRUPT     ? DirEntry::State::corrupted
                      : found_.error == ERROR_FILE_NOT_FOUND ? DirEntry::State::notFound
                      : found_.error == ERROR_NOT_READY      ? DirEntry::State::notMounted
                                                             : DirEntry::State::unreadable;
    } else if (excluded_ && excluded_->contains(realPath())) {
        ZAR_TRACE(TR_DIROPS, "fioScanDirEntry(): '%s' found in exclude cache,returning RC_OBJ_EXCLUDED.\n",
                  realPath());
        entry.attrib = {};
        entry.attrib.type = directory ? objectType::directory : objectType::file;
        entry.state = DirEntry::State::excluded;
    } else if (const Rc rc = maker_.make(path_, found_, entry.attrib, openName()); rc.failed()) {
        // Whoever opens the object meets the same difficulty, and tells.
        ZAR_TRACE(TR_DIROPS,
                  "fioScanDirEntry(): Error accessing file security information for '%s', rc = %d\n",
                  realPath(), rc);
    }
}

std::u16string DirScan::openName() const {
    const FolderPtr& folder = reader_.folder();
    // Relies on fill() having put the name behind path_ already.
    return folder && isLive() ? folder->nameOf(found_.name) : path_;
}

bool DirScan::advance() {
    if (!single_) return reader_.next(found_);
    // found_ was filled in begin(). With end_ set now, this call of next() can still return the
    // entry, and the following one ends.
    end_ = rc::finished;
    return true;
}

Rc DirScan::next(DirEntry& entry) {
    while (end_.ok()) {
        if (!advance()) {
            // The reader answers false both after the last entry and on a failure; only the error
            // tells them apart.
            const DWORD error = reader_.error();
            // Whatever else is wrong now, names are missing.
            end_ = !error                          ? rc::finished
                   : error == ERROR_PATH_NOT_FOUND ? missingDirectory()
                                                   : rc::readFailed;
            if (error)
                traceErrorMsg(TR_DIROPS, "fioScanDirEntry(): *** '%s' was not read to its end: Win32 RC=%u\n",
                              typedPathOf(std::u16string_view(path_).substr(0, base_)), error);
            break;
        }
        if (!isWanted()) continue;
        fill(entry);
        return {};
    }
    return end_;
}

// The header only declares DirScan, so the delete has to stand here, where its destructor is
// known.
void DirScanClose::operator()(DirScan* scan) const {
    delete scan;
}

Rc fioScanBegin(const ScanRequest& request, DirScanPtr& scan) {
    DirScanPtr begun(new DirScan(request));
    const Rc rc = begun->begin();
    // On failure the caller's scan is left as it was.
    if (rc.ok()) scan = std::move(begun);
    return rc;
}

Rc fioScanDirEntry(DirScan& scan, DirEntry& entry) {
    return scan.next(entry);
}

std::u16string_view realPathOf(const DirScan& scan) {
    return scan.realPath();
}

FolderPtr folderOf(const DirScan& scan) {
    return scan.folder();
}

Rc fioIsDirEmpty(const fileSpec_t& spec, bool& empty) {
    const std::u16string name = fmGetFullName(spec);
    DirectoryReader reader;
    DirectoryEntry entry;
    DWORD error = reader.open(w32AddLongPathPrefix(name));
    empty = !error && !reader.next(entry);
    // No first entry may also mean that reading failed, so the error decides whether the directory
    // is really empty.
    if (empty) error = reader.error();
    if (!error) return {};
    // Set back so that a caller who looks only at the flag doesn't take an unreadable directory
    // for an empty one.
    empty = false;
    return TransWin32RC(error, u"fioIsDirEmpty(): FindFirstFile", snapshotErrorsOf(spec));
}

}  // namespace zar
