/*
 * Keeps a book for a folder that images were made of: which volumes were mounted there, and from
 * which number and time of the server on. Before a backup the step compares the volume that is
 * there now with the last line, adds a line if it is another, and has the book itself backed up.
 * Restores and later backups ask the book how long the folder belonged to the volume of an image.
 * The searches need the lines in ascending order of the server's number, and the step keeps them
 * so. Each owner has books of his own, told apart by the file name.
 */
#include "image/folder_volumes.h"

#include <filesystem>
#include <sstream>
#include <system_error>

#include "backup/backup_controller.h"
#include "backup/walk/earlier_backups.h"
#include "backup/walk/listed_objects.h"
#include "base/current.h"
#include "base/text/dates.h"
#include "base/win32_rc.h"
#include "image/image_backup.h"
#include "image/volume_names.h"
#include "object/file_names.h"
#include "platform/errors.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "platform/volumes/disks/raw_volume.h"
#include "platform/volumes/mounts.h"
#include "platform/volumes/volume_identity.h"
#include "session/conversation/server_clock.h"
#include "session/session.h"
#include "snapshot/decision.h"
#include "snapshot/difference_step.h"
#include "snapshot/request_snapshot.h"
#include "snapshot/snapshot_control.h"
#include "system/paths/operands.h"
#include "verbs/backup_queries.h"

namespace zar {
namespace {

constexpr std::string_view bookName = "image-folder.";

std::string placeOfVolume(const baSpec& spec) {
    RawVolume volume;
    if (volume.open(deviceOfImages(spec.fileSpec), RawVolume::Access::read)) return {};
    const std::optional<MountedFileSystem> mount = volume.mount();
    // Empty means not mounted, so the root has to be named "/" to differ from that.
    return !mount ? "" : mount->directory.empty() ? "/" : mount->directory;
}

std::string endOfName(SessionObject& session) {
    return "." + toUtf8(shortDigest(toUtf16(ownerOf(session))));
}
std::string beginOfName(const std::string& folder) {
    // A digest stands for the path, whose slashes could not be in a file name.
    return std::string(bookName) + toUtf8(shortDigest(toUtf16(folder)));
}

}  // namespace

std::string FolderVolumes::filesOf(const std::string& folder) {
    // The star covers the owner's part, so the book is found whoever wrote it.
    return beginOfName(folder) + ".*";
}

Rc FolderVolumes::find(const std::string& folder, SessionObject& session, FolderVolumes& book) {
    const Machine* const machine = current<Machine>();
    std::string content;
    const DWORD error =
        machine ? readWholeFile(machine->file(beginOfName(folder) + endOfName(session)), content) : 0;
    book = FolderVolumes(content);
    // The folder is set even when no file was read, so that a first line can be added to the new
    // book.
    book.folder_ = folder;
    return error == ERROR_FILE_NOT_FOUND ? Rc() : TransWin32Err(error);
}

// The folder, and behind its zero a line for each volume.
FolderVolumes::FolderVolumes(std::string_view content) {
    const std::size_t end = content.find('\0');
    // Content without a zero, an empty one included, gives a book without a folder and without
    // lines.
    if (end == content.npos) return;
    folder_ = content.substr(0, end);
    std::istringstream lines{std::string(content.substr(end + 1))};
    // It reads three numbers at a time and stops at the first that fails, so an incomplete last
    // line is left out.
    for (Stay stay; lines >> stay.volume >> stay.firstLater >> stay.began;) stays_.push_back(stay);
}

const FolderVolumes::Stay* FolderVolumes::at(const ImageMoment& image) const {
    // This finds the last stay that had begun by the time of the image. With stays from 10 and 50
    // on, an image at 40 belongs to the first, one at 50 to the second, and one at 5 to none.
    const auto later = std::ranges::upper_bound(stays_, image.firstLater, {}, &Stay::firstLater);
    return later == stays_.begin() ? nullptr : &*std::prev(later);
}

std::optional<ImageMoment> FolderVolumes::endFor(const ImageMoment& image, const std::optional<dsDate>& to,
                                                 std::uint64_t toNumber) const {
    const Stay* const its = at(image);
    if (!its) return {};
    const auto isLater = [&](const Stay& stay) {
        // The server's number comes first, and the date serves only without one. Without both no
        // stay is later.
        return toNumber != 0 ? stay.firstLater >= toNumber : to && stay.began > dateToTime(*to);
    };
    const Stay* next = nullptr;
    // From the newest stay back to the last one of the image's volume, `next` moves to the
    // earliest of the others behind it. With A from 10, B from 50, A from 80, C from 120 and D
    // from 150 on, an image of A at 20 ends at 120, as A had come back after B. With a toNumber of
    // 100 C and D are passed over, and there is no end.
    for (auto stay = stays_.rbegin(); stay != stays_.rend(); ++stay) {
        if (isLater(*stay)) continue;
        if (stay->volume == its->volume) break;
        next = &*stay;
    }
    if (!next) return {};
    return ImageMoment{dateFromTime(next->began), next->firstLater};
}

FolderVolumes::Since FolderVolumes::since(const ImageMoment& image) const {
    const Stay* const its = at(image);
    const std::uint64_t now = its ? volumeIn(folder_) : 0;
    // Without a stay for the image, or without a volume that can be told now, nothing speaks for
    // another one.
    if (now == 0) return Since::alone;
    if (now != its->volume) return Since::gone;
    // The same volume is there now, but a later line shows that the folder has changed hands in
    // between.
    return its == &stays_.back() ? Since::alone : Since::withOthers;
}

Rc FolderVolumesStep::queued(baSpec& spec, SessionObject& session) {
    Machine* const machine = current<Machine>();
    if (!machine || !spec.controller) return {};
    if (isOneOf(spec.opType, RequestType::image, RequestType::imageOffline)) {
        const ImageRequest* const image = spec.extras.find<ImageRequest>();
        if (image && !image->snapshotVolume.empty()) return {};  // it shows another moment, or machine
        // The folder is empty when the device can't be opened or isn't mounted; then there is
        // nothing to note.
        const std::string folder = placeOfVolume(spec);
        FolderVolumes book;
        const Rc rc = folder.empty() ? Rc() : FolderVolumes::find(folder, session, book);
        return rc.failed() || folder.empty() ? rc : note(std::move(book), spec, session);
    }
    if (spec.opType == RequestType::archive || !readsFiles(spec)) return {};
    const LinuxPath path(readFolder(spec));
    const std::string read = path.error() || path.view() == "/" ? "" : std::string(path.view());
    // A list can name files anywhere, so all of this owner's books count as touched.
    const bool isListed = spec.extras.find<FileListRequest>() != nullptr;
    const std::string end = endOfName(session);
    std::error_code error;
    for (const std::string& name : namesIn(machine->directory(), error)) {
        std::string content;
        const bool isBook = name.starts_with(bookName) && name.ends_with(end);
        const DWORD unread = isBook ? readWholeFile(machine->file(name), content) : 0;
        if (!isBook || unread == ERROR_ACCESS_DENIED) continue;  // another user's
        if (unread) return TransWin32Err(unread);
        FolderVolumes book(content);
        const std::string& folder = book.folder_;
        // Both directions count: a backup of "/srv" reads the folder "/srv/books", and one of
        // "/srv/books/new" reads inside it.
        const bool isRead = isListed || isBelow(folder, read) || isBelow(read, folder);
        // Of a disk that was taken out for a while the server keeps all that it has.
        if (folder.empty() || !isRead || machine->mounts().isMissing(folder)) continue;
        if (const Rc rc = note(std::move(book), spec, session); rc.failed()) return rc;
    }
    // A failed listing is reported only after the names that it did yield have been handled.
    return error ? TransWin32Err(errorFromErrno(error.value())) : Rc();
}

// Before the backup changes anything at the server.
Rc FolderVolumesStep::note(FolderVolumes book, baSpec& spec, SessionObject& session) {
    FolderVolumes::Stay now{.volume = volumeIn(book.folder_)};
    std::vector<FolderVolumes::Stay>& stays = book.stays_;
    const auto isNoted = [&] { return !stays.empty() && stays.back().volume == now.volume; };
    // An image goes on even when its volume is in the last line already, because only the server's
    // number shows whether lines have to go.
    if (now.volume == 0 ||
        (!isOneOf(spec.opType, RequestType::image, RequestType::imageOffline) && isNoted()))
        return {};
    {
        // The lock covers the number and the clock, and the block ends it before the book is
        // written and the request is made.
        const SessionLock lock(session);
        if (const Rc rc = cuQryNumber(session, now.firstLater); rc.failed() || now.firstLater == 0) return rc;
        now.began = dateToTime(ServerClock(session).toTheirClock(dateGetCurrent()));
    }
    // A server that began anew counts from the beginning.
    std::erase_if(stays, [&](const FolderVolumes::Stay& stay) { return stay.firstLater > now.firstLater; });
    // The last line may be another one now. With A from 10 and B from 900 on and a server that is
    // at 30, B goes: if A is mounted nothing more is to do, and if B is, it gets a new line with
    // 30.
    if (isNoted()) return {};
    // Lines with higher numbers are gone, so adding at the end keeps the order that at() searches
    // by.
    stays.push_back(now);
    std::ostringstream content;
    // The constructor reads this form back: the folder, a zero, and three numbers in each line.
    content << book.folder_ << '\0';
    for (const FolderVolumes::Stay& stay : stays)
        content << stay.volume << ' ' << stay.firstLater << ' ' << stay.began << '\n';
    const std::string file = current<Machine>()->file(beginOfName(book.folder_) + endOfName(session));
    if (const DWORD error = replaceFile(file, content.str(), 0600)) return TransWin32Err(error);
    // A single line can't tell of a change, and endFor finds no end in it. So the server gets the
    // book only from the second line on.
    if (stays.size() == 1) return {};
    fileSpec_t named;
    if (const Rc rc = parseBackOperand(pathMap().toWindows(file), named); rc.failed()) return rc;
    baSpec request = baInitSpec(std::move(named), RequestType::selective);
    request.subPath = true;
    request.extras.get<SnapshotRequest>().isOurs = true;
    return spec.controller->bacRequestHandler(request);
}

}  // namespace zar
