/*
 * Streams the verbs a server sends into a backup set that may run over several numbered volumes,
 * and puts it in the place of an older set so that a killed run can be ended later. begin()
 * settles leftovers and opens the first volume, takeAll() asks through add(), put() filters and
 * rewrites verbs, flush() cuts them into volumes, and commit() moves these into place. The moment,
 * the drives and the object at hand are remembered between verbs, so file spaces must come before
 * what lies in them. The first volume is moved last, which lets settle() read from the names how
 * far a run came.
 */
#include "vserver/sets/set_file.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <limits>
#include <set>
#include <utility>

#include "base/crc32.h"
#include "base/files/long_path.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/win32_rc.h"
#include "object/attributes.h"
#include "platform/files/disk_sync.h"
#include "platform/files/files.h"
#include "platform/files/links.h"
#include "platform/names/path_map.h"
#include "platform/security/security.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "wire/all_verbs.h"
#include "wire/object_info.h"
#include "wire/verb_writer.h"

namespace zar {
namespace {

constexpr DWORD shared = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;  // with who makes the set

// At most so many bytes of a file, its first or its last ones.
std::vector<std::uint8_t> bytesOf(std::u16string_view path, SeekFrom where, std::uint64_t fileSize,
                                  FirstFailure& unread) {
    std::vector<std::uint8_t> bytes(std::min<std::uint64_t>(fileSize, longestField));
    // Counted back from the end: a file of 300 bytes, where longestField is larger, is read from
    // -300, which is its beginning.
    const std::int64_t offset = where == SeekFrom::end ? -static_cast<std::int64_t>(bytes.size()) : 0;
    FileHandle file;
    std::size_t size = 0;
    Rc rc = psFileOpen(file, path, GENERIC_READ, shared, OPEN_EXISTING);
    if (rc.ok()) rc = psFileSeekEx(file, offset, where);
    if (rc.ok()) rc = psFileReadFull(file, bytes, size);
    // A failure gives no bytes, as an empty file does; the two can be told apart only by what is
    // noted here.
    unread.note(rc);
    bytes.resize(rc.ok() ? size : 0);
    return bytes;
}

// A set's last verbs name it once more.
bool endsSet(ByteView bytes, const verb::ObjectSetInsNorm& set) {
    // The bytes may start in the middle of a verb, so one offset after another is tried until a
    // closing verb with the set's own date and node name can be read. The verbs behind it are then
    // stepped over, and they must use up the bytes to the last one: a verb that is cut off leaves
    // a rest and gives false.
    for (; !bytes.empty(); bytes = bytes.subspan(1)) {
        const auto view = VerbView::of(bytes);
        const auto last = view ? readVerb<verb::ObjectSetMTOC>(*view) : std::nullopt;
        if (!last || last->generationDate != set.generationDate ||
            !std::ranges::equal(last->nodeName.wire(), set.nodeName.wire()))
            continue;
        while (const auto next = VerbView::of(bytes)) bytes = bytes.subspan(next->size());
        return bytes.empty();
    }
    return false;
}

// Where a volume lies until the set is whole.
std::u16string unfinishedVolume(std::u16string_view first, std::size_t number) {
    // The ending goes behind the number, as in a.set.2.unfinished.
    return volumeOfSet(first, number) + u".unfinished";
}

// In how many files the set lies whose volumes have these names: the last one ends as this set does, and all
// before it are of one size. 0 when that is not certain; `unread`: some could not be read.
std::size_t countVolumes(auto&& nameOf, FirstFailure&& unread = {}) {
    const std::u16string first = nameOf(1);
    std::uint64_t size = 0, next = 0;
    // A missing file is an answer and no failure: it tells where the volumes stop, so it is not
    // noted.
    const auto isThere = [&](const std::u16string& volume, std::uint64_t& itsSize) {
        const Rc rc = psFileGetFileSize(volume, itsSize);
        if (rc != rc::notFound) unread.note(rc);
        return rc.ok();
    };
    if (!isThere(first, size)) return 0;
    const std::vector<std::uint8_t> start = bytesOf(first, SeekFrom::begin, size, unread);
    const auto view = VerbView::of(start);
    const auto set = view ? readVerb<verb::ObjectSetInsNorm>(*view) : std::nullopt;
    if (!set) return 0;
    std::vector<std::uint8_t> end;
    // Files of 100, 100 and 40 bytes give 3 if the set ends in the third. If it does not end
    // there, the smaller size breaks the row and the result is 0.
    for (std::size_t number = 1; number <= BackupSetFile::mostVolumes; ++number) {
        const std::u16string volume = nameOf(number);
        if (number > 1 && isBackupSet(volume)) break;  // another one, maybe of the same second
        if (!isThere(volume, next) || next > size) break;
        const std::vector<std::uint8_t> more = bytesOf(volume, SeekFrom::end, next, unread);
        end.insert(end.end(), more.begin(), more.end());  // the last verbs may begin in the file before
        if (endsSet(end, *set)) return number;
        if (next != size) break;
        // Only the tail of this file goes into the next round, so the buffer holds at most two of
        // them.
        end = more;
    }
    return 0;
}

Rc place(std::u16string_view first, std::size_t number) {
    DWORD error = 0;
    // The call returns after the move has reached the disk, so the order in which volumes are
    // placed holds there as well.
    return uc_MoveFileEx(unfinishedVolume(first, number), volumeOfSet(first, number),
                         MOVEFILE_REPLACE_EXISTING | MOVEFILE_WRITE_THROUGH, error)
               ? rc::success
               : TransWin32RC(error, u"backup set");
}

void removeUnfinished(std::u16string_view first, std::size_t volumes) {
    // Downwards, so that the first one goes last: while it is there, settle() still finds what a
    // run killed in here has left.
    for (DWORD ignored = 0; volumes > 0; --volumes) uc_DeleteFile(unfinishedVolume(first, volumes), ignored);
}

bool isEmptyFile(std::u16string_view path) {
    std::uint64_t size = 1;
    // A missing file gives false, which is what ends the search for marks in removeSurplus().
    return psFileGetFileSize(path, size).ok() && size == 0;
}

// An older, larger set has volumes behind those that take its place. An empty file beside each says so from
// before the first one is replaced until it is gone, whoever is killed meanwhile.
Rc markSurplus(std::u16string_view first, std::size_t number) {
    const std::u16string beside = unfinishedVolume(first, number);
    DWORD ignored = 0;
    // A leftover under this name would make CREATE_NEW fail. The new handle is closed on return,
    // and the file without bytes stays as the mark.
    uc_DeleteFile(beside, ignored);
    FileHandle mark;
    return psFileOpen(mark, beside, GENERIC_WRITE, shared, CREATE_NEW);
}

void removeSurplus(std::u16string_view first, std::size_t volumes) {
    // The marks join on to the new set without a gap: with 2 new volumes and marks at 3 and 4,
    // last becomes 4. They are counted on the disk, so that settle() can use this for a run that
    // is long gone.
    std::size_t last = volumes;
    while (isEmptyFile(unfinishedVolume(first, last + 1))) ++last;
    // From the last one down, and the volume before its mark: whenever this is cut short, the
    // marks that remain still join on and the next run goes on from them. A file that begins a set
    // of its own is kept and loses just its mark.
    for (DWORD ignored = 0; last > volumes; --last) {
        if (!isBackupSet(volumeOfSet(first, last))) uc_DeleteFile(volumeOfSet(first, last), ignored);
        uc_DeleteFile(unfinishedVolume(first, last), ignored);
    }
}

// Whoever makes a set has its first file locked.
Rc lockSet(const FileHandle& file) {
    OVERLAPPED behindAll{0, 1u << 30};
    // It does not wait: another's lock gives rc::fileInUse at once. Other errors pass as success,
    // so a file system without locks does not stop the work. The lock ends when the handle is
    // closed, so who takes it must keep the file open.
    return LockFileEx(file.get(), LOCKFILE_EXCLUSIVE_LOCK | LOCKFILE_FAIL_IMMEDIATELY, 0, 1, 0, &behindAll) ||
                   GetLastError() != ERROR_LOCK_VIOLATION
               ? rc::success
               : rc::fileInUse;
}

// A killed run leaves the beginning of a set there, or an empty file.
bool isSomebodys(std::u16string_view unfinished) {
    std::uint64_t size = 0;
    // Where the size cannot be read the file counts as somebody's: in doubt nothing is deleted or
    // replaced.
    return psFileExists(unfinished) && !isBackupSet(unfinished) &&
           (psFileGetFileSize(unfinished, size).failed() || size != 0);
}

// A link stays: what it leads to becomes the set.
std::u16string placeOfSet(std::u16string_view path) {
    DWORD ignored = 0;
    const DWORD attributes = uc_GetFileAttributes(path, ignored);
    const bool isLink = attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_REPARSE_POINT;
    // A move onto the link's own name would replace the link. The unfinished files then lie beside
    // the target too, on the same disk, as a plain move needs.
    return isLink ? fileToReplace(path) : std::u16string(path);
}

// What tells how the disks of a machine were laid out is a part of its system state. Members of such a group
// name their drive themselves: "\\\\PC1\\C$|\\velk.sys\\ASR\\Layout".
constexpr char endOfDrive = '|';

fileSpec_t disksOfMachine() {
    fileSpec_t disks = fmNewFileSpec(u"*\\SystemState\\NULL\\System State\\SystemState",
                                     u"\\\\*|\\velk.sys\\ASR\\*", u"\\*");
    disks.space.edit().fsCSType = 1;
    return disks;
}

// The hl "\\PC1\C$|\velk.sys\ASR" gives "\velk.sys\ASR". Without the sign, or with nothing behind
// it, the result is empty, and namesDrive() takes that as no drive.
ByteView behindDrive(const verb::ObjectInsNorm& object) {
    const ByteView hl = object.hl.wire();
    const auto end = std::ranges::find(hl, endOfDrive);
    return end == hl.end() ? ByteView() : ByteView(end + 1, hl.end());
}
bool namesDrive(const verb::ObjectInsNorm& object) {
    return !behindDrive(object).empty();
}

// Names are put into drives_ and looked up there in this form, so two that differ in case alone
// still meet.
std::u16string upperText(const auto& field) {
    std::u16string text = field.text(TextRules().with(Unicode::byMarker));
    StrUpr(text);
    return text;
}

}  // namespace

// Just the header is judged: it must be an extended one with the code of ObjectSetInsNorm at
// offset 4. A file that is shorter or cannot be opened gives false as well, so false does not mean
// that the place is free.
bool isBackupSet(std::u16string_view path) {
    FileHandle file;
    std::array<std::uint8_t, extendedHeader> start;
    std::size_t size = 0;
    return psFileOpen(file, path, GENERIC_READ, shared, OPEN_EXISTING).ok() &&
           psFileReadFull(file, start, size).ok() && size == start.size() &&
           verbHeaderSize(std::span(start).first<shortHeader>()) == extendedHeader &&
           ByteReader(std::span(start).subspan(4)).u32() == verb::ObjectSetInsNorm::code;
}

std::u16string volumeOfSet(std::u16string_view first, std::size_t number) {
    // With a.set as the first, number 1 is a.set itself and number 2 is a.set.2.
    return number == 1 ? std::u16string(first) : formatText(u"%s.%zu", first, number);
}

// An empty text means go ahead. The file beside is looked at first, because beginVolume() creates
// its own under that name and would fail. Nothing is changed here.
std::string BackupSetFile::refusal(std::u16string_view path) {
    if (const std::u16string beside = unfinishedVolume(placeOfSet(path), 1); isSomebodys(beside))
        return typedPathOf(beside) + " is there already, and no backup set: it stays as it is. " +
               "Give the set another name.";
    const std::string typed = typedPathOf(path);
    const DWORD attributes = GetFileAttributesW(std::u16string(path).c_str());
    // A free name and an older set both pass.
    if (attributes == INVALID_FILE_ATTRIBUTES || isBackupSet(path)) return {};
    if (attributes & FILE_ATTRIBUTE_DIRECTORY)
        return typed + " is a folder. Name a file in it, which will be the backup set.";
    return typed + " is there already, and no backup set: it stays as it is. The new file comes first, " +
           "then what goes into it.";
}

BackupSetFile::~BackupSetFile() {
    // Before the first move this run's files and marks go; the marks can have higher numbers than
    // the volumes, hence the larger of the two. After it the older set is broken, so the
    // unfinished rest is kept for settle() to put in place.
    if (!isPlaced_) removeUnfinished(path_, std::max(volumes_.size(), marked_));
}

// Nothing is put in place before all is whole: once a volume is, the older set is gone, and the rest follows.
Rc BackupSetFile::settle(std::u16string_view typed) {
    const std::u16string path = placeOfSet(typed);
    const auto isLeft = [&](std::size_t number) { return psFileExists(unfinishedVolume(path, number)); };
    // As the first volume is moved last, its unfinished file being gone means that the whole set
    // is in place or that there was no run. What can still be left to do is the removal of surplus
    // volumes.
    if (!isLeft(1)) {
        const std::size_t volumes =
            countVolumes([&](std::size_t number) { return volumeOfSet(path, number); });
        if (volumes > 0) removeSurplus(path, volumes);
        return {};
    }
    // It is left alone without an error here; begin() fails later, when it tries to create a file
    // of that name.
    if (isSomebodys(unfinishedVolume(path, 1))) return {};
    FileHandle first;
    Rc rc = psFileOpen(first, unfinishedVolume(path, 1), GENERIC_READ | GENERIC_WRITE,
                       FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, OPEN_EXISTING);
    // A run that is still at work holds this lock, and its files are not touched. Once taken, it
    // keeps others away until this method returns.
    if (rc.ok()) rc = lockSet(first);
    if (rc.failed()) return rc;
    FirstFailure unread;
    // A volume that was moved already is looked for in its place, so both names together make up
    // the set. std::move passes no more than a reference: what is noted inside can be read from
    // unread afterwards.
    const std::size_t volumes = countVolumes(
        [&](std::size_t number) {
            return isLeft(number) ? unfinishedVolume(path, number) : volumeOfSet(path, number);
        },
        std::move(unread));
    // It may be whole, and half of it in its place.
    if (volumes == 0 && unread.result().failed()) return unread.result();
    // Volumes are moved from the last one down, so the unfinished ones run from 1 to left. Of 3
    // volumes with left at 2, the third is in place, and 2 and 1 must follow. With left at 3 or
    // more, marks included, none was moved: the older set still stands and the new files are
    // dropped. A set that was cut short counts 0 volumes and is dropped the same way.
    std::size_t left = 1;
    while (isLeft(left + 1)) ++left;
    if (left >= volumes) {
        removeUnfinished(path, left);
        return {};
    }
    // The same order as in commit(), so that a run killed here leaves a state which the next call
    // can take up.
    for (; rc.ok() && left > 0; --left) rc = place(path, left);
    if (rc.ok()) removeSurplus(path, volumes);
    return rc;
}

Rc BackupSetFile::begin(std::u16string_view path, std::uint64_t volumeSize) {
    // This may move or delete volumes, so the older ones are counted after it.
    if (const Rc rc = settle(path); rc.failed()) return rc;
    path_ = placeOfSet(path);
    volumeSize_ = volumeSize;
    // At least 1: where the end of the older set is not found, its first file may still be
    // replaced, while a file under number 2 then counts as somebody's.
    if (isBackupSet(path_))
        older_ = std::max<std::size_t>(
            countVolumes([this](std::size_t number) { return volumeOfSet(path_, number); }), 1);
    return beginVolume();
}

Rc BackupSetFile::beginVolume() {
    if (volumes_.size() == mostVolumes) return rc::limitReached;
    const std::u16string path = nextVolume();
    // With older_ at 2, the files under numbers 1 and 2 will be replaced by commit(); one that
    // stands under number 3 ends the work.
    if (volumes_.size() >= older_ && psFileExists(path)) return rc::alreadyExists;  // somebody's
    // A volumeSize_ of 0 sets no limit, and flush() then stays in the first volume.
    room_ = volumeSize_ ? volumeSize_ : std::numeric_limits<std::uint64_t>::max();
    // Given at creation, so that there is no moment in which the file has the wider rights of its
    // folder.
    const std::vector<BYTE> security = ownerOnlySecurity();
    const SECURITY_ATTRIBUTES attributes{security};
    DWORD error = 0;
    const std::u16string beside = unfinishedVolume(path_, volumes_.size() + 1);
    if (!volumes_.empty()) uc_DeleteFile(beside, error);  // whose first one somebody has removed
    // Of two runs that came past settle() together, CREATE_NEW lets one have the first volume and
    // makes the other fail.
    FileHandle volume(uc_CreateFile(beside, GENERIC_READ | GENERIC_WRITE,
                                    FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, CREATE_NEW,
                                    FILE_ATTRIBUTE_NORMAL, error, &attributes));
    if (!volume.isOpen()) return TransWin32RC(error, u"backup set");
    volumes_.push_back(std::move(volume));
    return volumes_.size() == 1 ? lockSet(volumes_.front()) : rc::success;
}

Rc BackupSetFile::takeAll(SessionObject& session, std::span<const fileSpec_t> wanted,
                          std::u16string_view node) {
    std::set<std::u16string> fileSpaces;
    hasAnyOf_.assign(wanted.size(), false);
    for (const std::span<const fileSpec_t> specs : {wanted, std::span<const fileSpec_t>(images)})
        for (const fileSpec_t& spec : specs) {
            // Several names, or images, in one file space ask for it once.
            if (!fileSpaces.insert(spec.fs.str()).second) continue;
            const Rc rc = add(session, {.spec = spec, .node = node, .objType = ObjType::filespace});
            if (rc.failed()) return rc;
        }
    for (const ObjType type : {ObjType::directory, ObjType::file}) {
        // A server without such files answers noMatch, and the set is made without them.
        if (withDisks)
            if (const Rc rc = add(session, {.spec = disksOfMachine(), .node = node, .objType = type});
                rc.failed() && rc != Rc(abortReason::noMatch))
                return rc;
        for (const fileSpec_t& spec : wanted) {
            // The last request is the files of the last name or, where there are images, the last
            // image below. Addresses are compared, since two names may be equal.
            const bool isLast = type == ObjType::file && &spec == &wanted.back() && images.empty();
            // Files that stay out or are in the set already count too: the name has found them all
            // the same.
            const std::uint64_t before = files_ + leftOut_ + again_;
            const bool isFolder = type == ObjType::directory;
            // put() empties this when the folder itself arrives, so a folder without files still
            // counts as found.
            folder_ = isFolder ? spec.hl.str() + spec.ll.str() : std::u16string();
            const Rc rc = add(session, {.spec = spec,
                                        .node = node,
                                        .objType = type,
                                        .includeTopDir = isFolder,
                                        .lastRequested = isLast});
            if (rc.failed()) return rc;
            if (files_ + leftOut_ + again_ > before || (isFolder && folder_.empty()))
                hasAnyOf_[static_cast<std::size_t>(&spec - wanted.data())] = true;
        }
    }
    for (const fileSpec_t& image : images) {
        const Rc rc = add(session, {.spec = image,
                                    .node = node,
                                    .objType = ObjType::image,
                                    .lastRequested = &image == &images.back()});
        if (rc.failed()) return rc;
    }
    return {};
}

Rc BackupSetFile::add(SessionObject& session, ObjectSetRestoreRequest request) {
    // Not yet set on the first request; put() takes it from the first header, and the later
    // requests then ask for that same moment.
    request.pitDate = moment_;
    if (const Rc rc = cuObjNoQryRestore(session, request); rc.failed()) return rc;
    ReceivedVerb verb;
    Rc result;
    while (true) {
        if (const Rc rc = session.receiveVerb(verb); rc.failed()) return rc;
        if (verb.is<verb::EndObjectNoQueryRestore>()) return result;
        // This ends a transaction and not the answer: its result is kept, the server gets its
        // reply, and reading goes on to EndObjectNoQueryRestore, so that the next request finds
        // the session in step.
        if (verb::EndTxn end; verb.read(end).ok()) {
            result = voteResult(end.vote, end.abortReasonCode);
            if (const Rc rc = cuEndTxnResp(session, Vote::commit, false); rc.failed()) return rc;
        } else if (const Rc rc = put(verb.view()); rc.failed()) {
            session.breakOff();  // the rest may be long
            return rc;
        }
    }
}

std::vector<std::string> BackupSetFile::describe() const {
    std::vector<std::string> lines = {formatNarrow("%s holds %s files, %s.", typedPathOf(path_),
                                                   utFormatUInt64(files_), utFormatByteCount(bytes_))};
    if (volumes_.size() > 1)
        lines.push_back(formatNarrow("It goes on in %s to %s, which belong beside it.",
                                     typedPathOf(volumeOfSet(path_, 2)),
                                     typedPathOf(volumeOfSet(path_, volumes_.size()))));
    // removeSurplus() spares a file that begins another set, so one may stand right behind the
    // last volume.
    if (const std::u16string next = nextVolume(); psFileExists(next))
        lines.push_back(typedPathOf(next) + " does not belong to it.");
    if (enciphered_ > 0)
        lines.push_back(formatNarrow(
            "%s of them are enciphered: whoever restores them is asked for the key of the backups. "
            "Keep it elsewhere than the set.",
            utFormatUInt64(enciphered_)));
    if (damaged_ > 0)
        lines.push_back(
            formatNarrow("%s files are damaged in the backups, and in the set as well. 'check' "
                         "names them; the next backup sends them again.",
                         utFormatUInt64(damaged_)));
    if (leftOut_ > 0)
        lines.push_back(
            formatNarrow("%s encrypted files stayed out: the server keeps their keys, and in the set "
                         "these would lie beside them and protect nothing.",
                         utFormatUInt64(leftOut_)));
    return lines;
}

// The first one last: where it is, the others are. Then what an older, larger set has besides goes.
Rc BackupSetFile::commit() {
    // write() holds back what has not reached its limit. That goes out first, and the contents are
    // synced before a name changes, or a power cut could leave a set's name on a file without its
    // bytes.
    Rc rc = flush();
    for (const FileHandle& volume : volumes_)
        if (rc.ok()) rc = psFileSync(volume);
    // With 2 new volumes and older_ at 4, numbers 3 and 4 are marked. marked_ follows step by
    // step, so the destructor knows how far to go if this fails.
    for (std::size_t number = volumes_.size() + 1; rc.ok() && number <= older_; ++number) {
        rc = markSurplus(path_, number);
        if (rc.ok()) marked_ = number;
    }
    for (std::size_t number = volumes_.size(); rc.ok() && number > 0; --number) {
        rc = place(path_, number);
        // One success is enough: later failures do not take it back, and the destructor then
        // deletes nothing.
        isPlaced_ |= rc.ok();
    }
    // After a power cut a reader would find the older set, or none.
    if (rc.ok()) syncNames(std::filesystem::path(LinuxPath(path_).view()).parent_path() / ".");
    if (rc.ok()) removeSurplus(path_, volumes_.size());
    return rc;
}

const std::vector<std::uint8_t>* BackupSetFile::driveOf(const verb::ObjectInsNorm& object) const {
    const std::u16string name = upperText(object.hl);
    // Without the sign find() gives npos, and the whole name is looked up. What comes back are the
    // file space's own bytes, not the capitals used for the search.
    const auto drive = drives_.find(std::u16string_view(name).substr(0, name.find(endOfDrive)));
    return drive == drives_.end() ? nullptr : &drive->second;
}

Rc BackupSetFile::put(const VerbView& verb) {
    if (const auto header = readVerb<verb::ObjectSetInsNorm>(verb)) {
        // The first header is written and fixes the moment. Those that answer later requests are
        // dropped, or the set would begin anew in its middle.
        if (!moment_.isZero()) return {};  // it stands at the beginning
        moment_ = header->generationDate;
    } else if (const auto object = readVerb<verb::ObjectInsNorm>(verb)) {
        // Whoever finds the set would find the key beside what it has enciphered.
        const bool hasKey = !object->clientEncrKey.bytes.empty();
        const bool isSpace = object->objType == ObjType::filespace;
        const bool hasContent = !isSpace && object->objType != ObjType::directory;
        if (isSpace) {
            const ByteView wire = object->fsName.wire();
            drives_[upperText(object->fsName)].assign(wire.begin(), wire.end());
        }
        const bool isNowhere = namesDrive(*object) && !driveOf(*object);
        // A single wanted name needs no memory of its objects, so taken_ is filled just for two or
        // more.
        const bool isAgain = !isSpace && hasAnyOf_.size() > 1 && !taken_.insert(object->objId).second;
        // A file with a server's key that comes under two names is in leftOut_ the first time and
        // in again_ the second, so it is not reported twice. File spaces and directories add to
        // neither.
        staysOut_ = isAgain || isNowhere || (hasKey && !keepKey);
        (isAgain || isNowhere ? again_ : leftOut_) += staysOut_ && hasContent;
        const bool isFile = !staysOut_ && hasContent && object->isGroupLeader == 0;
        files_ += isFile;
        const TextRules rules = TextRules().with(Unicode::byMarker);
        if (!folder_.empty() && object->hl.text(rules) + object->ll.text(rules) == folder_) folder_.clear();
        ObjectInfo info;
        // An object with a server's key is not counted, since no person is asked for it. The flags
        // are moved up by 8 bits to meet the mask.
        enciphered_ += isFile && !hasKey && info.read(object->objInfo).ok() &&
                       (std::uint32_t{info.flags} << 8 & attribFlag::encrypted) != 0;
    } else if (const auto end = readVerb<verb::EndObjData>(verb)) {
        damaged_ += !staysOut_ && end->abortReasonCode != 0 && end->abortReasonCode != abortReason::noData;
        // The end of an object that stays out is dropped with it, and the mark is taken back for
        // the next one.
        if (std::exchange(staysOut_, false)) return {};
    }
    if (staysOut_) return {};
    if (verb.is<verb::ObjectSetInsNorm>())
        return write(verb.bytes());  // a reader looks for it at the beginning
    if (auto object = readVerb<verb::ObjectInsNorm>(verb)) {
        object->seqNo = ++entries_;  // so that a reader can tell how many he misses
        // From hl "\\PC1\C$|\velk.sys\ASR" the object gets the drive's file space and hl
        // "\velk.sys\ASR". fsName is set first, because driveOf() still reads the drive from hl.
        // It is not null here: an object without its drive has stayed out above.
        if (namesDrive(*object)) {
            object->fsName.setWire(*driveOf(*object));
            object->hl.setWire(behindDrive(*object));
        }
        std::vector<std::uint8_t> key;
        if (!object->clientEncrKey.bytes.empty()) {
            // keepKey is set here, as an object with a key stays out without it.
            if (const Rc rc = keepKey(object->clientEncrKey.secret(), key); rc.failed()) return rc;
            object->clientEncrKey = ByteView(key);
        }
        // Changed fields can make the verb longer, hence the spare room. Its length is then read
        // from the new verb, so the unused rest is not written.
        std::vector<std::uint8_t> numbered(verb.size() + verb::ObjectInsNorm::fixedPart);
        if (const Rc rc = writeVerb(*object, numbered); rc.failed()) return rc;
        return writeProtected(VerbView::of(numbered)->bytes(), verb.code());
    }
    return writeProtected(verb.bytes(), verb.code());
}

Rc BackupSetFile::writeProtected(ByteView bytes, std::uint32_t code) {
    verb::CRC crc;
    std::array<std::uint8_t, verb::CRC::fixedPart> checksum;
    // The sum covers the whole verb, header included, and is written before it together with the
    // code of what follows.
    crc.crcValue = utCrc32Update(bytes, 0);
    crc.vbFollowing = code;
    if (const Rc rc = writeVerb(crc, checksum); rc.failed()) return rc;
    if (const Rc rc = write(checksum); rc.failed()) return rc;
    return write(bytes);
}

Rc BackupSetFile::write(ByteView bytes) {
    constexpr std::size_t together = 1024 * 1024;
    bytes_ += bytes.size();
    waiting_.insert(waiting_.end(), bytes.begin(), bytes.end());
    if (waiting_.size() < together) return {};
    const Rc rc = flush();
    // The callback comes once for about each MiB written, and its failure goes back through put()
    // to add(), which breaks off.
    return rc.ok() && written ? written() : rc;
}

Rc BackupSetFile::flush() {
    ByteView rest = waiting_;
    while (!rest.empty()) {
        // A volume begins when there are bytes for it, so none is left empty, and those before the
        // last have exactly volumeSize_ bytes, as countVolumes() expects. With 1,048,576 bytes
        // waiting and volumes of 1,000,000, the first is filled, the second gets 48,576, and room_
        // is 951,424.
        if (room_ == 0)
            if (const Rc rc = beginVolume(); rc.failed()) return rc;
        const ByteView part =
            rest.first(static_cast<std::size_t>(std::min<std::uint64_t>(rest.size(), room_)));
        if (const Rc rc = psFileWrite(volumes_.back(), part); rc.failed()) return rc;
        rest = rest.subspan(part.size());
        room_ -= part.size();
    }
    waiting_.clear();
    return {};
}

}  // namespace zar
