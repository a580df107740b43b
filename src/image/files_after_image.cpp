/*
 * Covers the time between an image of a volume and a later moment, for backups and for restores. A
 * backup finds the last image of the mounted volume and asks for the files changed since, or for a
 * new image when that one can't serve as a base. A restore mounts the device that has received the
 * image and brings its files up to the present, to a wanted date, or to the moment when another
 * volume took over the folder. Moments from the server are converted before they meet those of
 * this computer, and limits are widened by a step of two seconds.
 */
#include "image/files_after_image.h"

#include <algorithm>
#include <cctype>
#include <ranges>
#include <vector>

#include "backup/walk/known_objects.h"
#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "filespace/known_names.h"
#include "image/codes.h"
#include "image/folder_volumes.h"
#include "image/held_files.h"
#include "image/image_object.h"
#include "image/volume_names.h"
#include "object/file_names.h"
#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/time.h"
#include "platform/volumes/disks/raw_volume.h"
#include "platform/volumes/file_mount.h"
#include "restore/receiving/reading.h"
#include "restore/receiving/streamed_restore.h"
#include "restore/reconcile.h"
#include "restore/request_steps.h"
#include "session/conversation/server_clock.h"
#include "snapshot/request_snapshot.h"
#include "system/paths/operands.h"
#include "verbs/backup_queries.h"
#include "verbs/run_history.h"

namespace zar {
namespace {

constexpr std::int64_t dateStep = 2;  // dates of files are compared in such steps

// In the same second there may have been changes behind it.
dsDate shortlyBefore(const dsDate& moment) {
    // An image of 12:00:00 gives 11:59:58, so a file that was changed in the image's own second
    // still counts as later.
    return dateFromTime(dateToTime(moment) - dateStep);
}

std::vector<SeenPart> partsOf(const piImgQueryResp& image) {
    const std::string_view known(image.folder, sizeof image.folder);
    // The field has the folder, a zero and then the parts. If there is no zero, the min picks the
    // last position, and substr starts exactly at the end: an empty text instead of an exception.
    return partsIn(known.substr(std::min(known.find('\0'), known.size() - 1) + 1));
}

// "C:\\home", as a folder that all that follows lies in.
Rc folderSpec(const std::string& folder, fileSpec_t& spec) {
    std::u16string name = pathMap().toWindows(folder);
    if (!name.ends_with(u'\\')) name += u'\\';
    return parseBackOperand(name, spec);
}

// Restores find it at the server by its name.
Rc listGone(const HeldFiles& held, const fileSpec_t& volume, const std::string& folder,
            std::vector<baSpec>& lists) {
    const std::string file = goneListFile(volume), gone = held.goneFrom(folder);
    std::string before;
    // Only the error matters here, not what the file held. Once a list exists it is also replaced
    // by an empty one, else names that are back by now would remain in it as gone.
    if (readWholeFile(file, before) == ERROR_FILE_NOT_FOUND && gone.empty()) return {};
    if (const DWORD error = replaceFile(file, gone, 0600)) return TransWin32Err(error);
    fileSpec_t list;
    if (const Rc rc = parseBackOperand(pathMap().toWindows(file), list); rc.failed()) return rc;
    lists.push_back(baInitSpec(std::move(list), RequestType::selective));
    lists.back().subPath = true;
    lists.back().extras.get<SnapshotRequest>().isOurs = true;
    return {};
}

}  // namespace

Rc baIncrByImageDate(SessionObject& session, const fileSpec_t& volume, std::vector<baSpec>& requests,
                     std::vector<baSpec>& lists, bool& isListed) {
    RawVolume opened;
    if (opened.open(deviceOfImages(volume), RawVolume::Access::read)) return rc::volumeMissing;
    const std::optional<MountedFileSystem> mount = opened.mount();
    if (!mount) return rc::volumeMissing;
    // The mount reports the root as an empty text, while the image's record and the book of
    // volumes are compared with "/".
    const std::string folder = mount->directory.empty() ? "/" : mount->directory;

    Rc rc;
    const std::unique_ptr<ImageObject> image = new_ImageObject(session, ImageUse::query, 0, rc);
    if (!image) return rc;
    image->source = volume;
    std::vector<piImgQueryResp> images;
    rc = image->imgOpen();
    if (rc.ok()) rc = image->imgQueryImageList(images);
    if (rc.failed()) return rc;

    // The highest object ID decides which image is the last, not a date.
    const auto last =
        std::ranges::max_element(images, {}, [](const auto& one) { return one.objectId.value(); });
    const ImageMoment moment = last == images.end() ? ImageMoment() : momentOf(*last);
    FolderVolumes book;
    if (rc = FolderVolumes::find(folder, session, book); rc.failed()) return rc;
    const auto since = book.since(moment);
    // The test for zero has to stay in front: without an image `last` is the end of the list, and
    // the tests behind it read from it. Each of them means that files alone would not lead from
    // the image to the folder's present state: it was mounted elsewhere, another volume is there
    // now, or other parts are seen in it.
    if (moment.taken.isZero() || last->folder != folder || since == FolderVolumes::Since::gone ||
        partsOf(*last) != partsSeenIn(folder) || isMoreSeenThanIn(folder)) {
        requests.push_back(baInitSpec(volume, RequestType::image));
        return {};
    }
    fileSpec_t files;
    if (rc = folderSpec(folder, files); rc.failed()) return rc;
    files.ll = u"\\*";
    baSpec request = baInitSpec(files, RequestType::incrByDate);
    request.allNames = request.subdirs = true;
    // An hl of more than the one backslash means that the volume lies below the root of its file
    // space. Then the request covers a part of the file space and must not process the root.
    request.subPath = request.fileSpec.hl.size() > 1;
    request.procRoot = !request.subPath;
    // The image's moment is by the server's clock and the files' dates are by this computer's, so
    // it is converted first and then set back by the two seconds.
    request.dateSince = shortlyBefore(ServerClock(session).toOurClock(moment.taken));
    KnownObjects& known = request.extras.get<KnownObjects>();
    known.taken = fromUnixSeconds(dateToTime(request.dateSince));
    known.firstLater = moment.firstLater;
    // Shared, because the function stored below keeps the list alive in the request after this one
    // has returned.
    const auto held = std::make_shared<HeldFiles>();
    isListed = held->read(volume, moment, known.taken);
    if (isListed) {
        // With the list the run can compare each object, so it becomes a full incremental one and
        // not one by date.
        request.opType = RequestType::incremental;
        request.journaled = false;
        // The list has paths from the volume's root, the walk has them from the drive's. With an
        // hl of "\home" this is 5, and "\home\a.txt" is looked up as "\a.txt". The folder itself
        // and what is above it count as held.
        const std::size_t above = request.subPath ? request.fileSpec.hl.size() : 0;
        // Of what another volume lacked the server has heard that it is gone.
        const bool isTrusted = since == FolderVolumes::Since::alone;
        known.holds = [held, above, isTrusted](std::u16string_view path, std::uint64_t fileIndex,
                                               std::uint64_t changeTime) {
            return path.size() <= above ||
                   (isTrusted && held->holds(path.substr(above), fileIndex, changeTime));
        };
    }
    requests.push_back(std::move(request));
    // The list of what is gone needs the HeldFiles that were read, so without them there is no
    // such run.
    return isListed ? listGone(*held, volume, folder, lists) : rc::success;
}

// --- Restores ---

namespace {

constexpr std::uint64_t newest = ~std::uint64_t{0};  // also when an earlier day is wanted

// What the server has of a file that this or another computer keeps about images. None is empty.
Rc readNotes(restoreObj& restObj, const restoreSpec& spec, const std::string& file, std::uint64_t firstLater,
             std::string& content) {
    fileSpec_t notes = spec.srcFileSpec;
    notes.hl = u"*";
    // Another computer may keep the file in another directory, so only the name counts. A text
    // without a slash is taken whole, as npos + 1 is 0.
    notes.ll = u'\\' + toUtf16(file.substr(file.rfind('/') + 1));
    const Rc rc = rpReadMachineFile(restObj, spec, notes, content, firstLater);
    // That the server has no such file is no failure: the image may come from a time or a computer
    // without notes.
    return rc == Rc(abortReason::noMatch) ? rc::success : rc;
}

// "\\srv\\books", whatever letter the folder has now.
std::u16string namesBelowDrive(std::string_view folder) {
    std::u16string names;
    for (const auto part : std::views::split(folder, '/'))
        if (!part.empty()) appendWindowsName(names += u'\\', std::string_view(part.begin(), part.end()));
    return names;
}

// "\\\\pc\\f$" and what lies there, as the computer had it that the image comes from.
std::u16string namedByImage(const piImgQueryResp& image, std::u16string fileSpace) {
    const std::string_view folder = image.folder;
    // The image must have noted a letter and where the drive begins in its folder, and the file
    // space must end in "$", as the letter before that is exchanged below.
    if (image.folderDrive == 0 || image.driveFolder > folder.size() || !fileSpace.ends_with(u'$')) return {};
    fileSpace[fileSpace.size() - 2] = static_cast<char16_t>(std::tolower(image.folderDrive));
    // With the letter F, the folder "/srv/books" and a driveFolder of 4, "\\pc\c$" leads to
    // "{\\pc\f$}\books".
    return u'{' + fileSpace + u'}' + namesBelowDrive(folder.substr(image.driveFolder));
}

// Where the server has the files of the image's folder. One with a letter of its own, as a cluster's disk
// has, is another file space than that of its device; another computer does not know the letter.
Rc findFilesOf(restoreObj& restObj, const restoreSpec& spec, const piImgQueryResp& image,
               fileSpec_t& source) {
    ServerCorrTable table(spec.nodeName);
    ServerFileSpaces server(table, *restObj.sessP);
    if (const Rc rc = server.load(); rc.failed()) return rc;
    // This computer's own mapping of folders to letters says something only about the files of its
    // own node.
    const bool isOwn = spec.nodeName == restObj.sessP->attr.names.node();
    const std::u16string here = isOwn ? pathMap().toWindows(image.folder) : std::u16string();
    // The present name is tried first, unless it is on C:, and then the one that the image noted.
    // The first with a file space at the server wins.
    for (const std::u16string& name :
         {here.starts_with(u"C:") ? std::u16string() : here, namedByImage(image, source.fs.str())}) {
        fileSpec_t files;
        if (name.empty()) continue;
        if (const Rc rc = parseRestOperand(name + u'\\', server, files); rc.failed()) return rc;
        if (files.fsID == 0) continue;
        source = files;
        return {};
    }
    // Neither was found: the file space of the device stays, and only the path is set to the
    // folder.
    source.hl = namesBelowDrive(image.folder);
    return {};
}

// Who takes a part of what came later for all loses the rest.
Rc tellOpenRun(restoreObj& restObj, const restoreSpec& spec, const Reconcile& what) {
    const dsDate moment = what.isNow ? dsDate() : what.to;
    RunHistory runs;
    if (const Rc rc = runs.ask(*restObj.sessP, what.source.fsID, spec.nodeName, moment); rc.failed())
        return rc;
    // An open run only leads to a message; the restore goes on.
    if (const NotedRun* const open = runs.openAfterImage(what.source.hl, what.image.taken, moment))
        nlPrintf(28250, dateToString(ServerClock(*restObj.sessP).toOurs(open->before)));
    return {};
}

// A set has each file once, as it was last backed up: maybe before the image.
Rc restoreFilesOfSet(restoreObj& restObj, const restoreSpec& spec, const std::string& folder,
                     const std::string& place, const dsDate& since) {
    ServerFileSpaces server(*spec.corrTable, *restObj.sessP);
    std::u16string name = pathMap().toWindows(folder);
    if (!name.ends_with(u'\\')) name += u'\\';
    fileSpec_t source, destination;
    // The name is looked up in the set's own table, which the caller has checked to be there.
    if (const Rc rc = parseRestOperand(name, server, source); rc.failed()) return rc;
    if (source.fsID == 0) return {};  // the set has none
    if (const Rc rc = folderSpec(place, destination); rc.failed()) return rc;
    source.ll = u"\\*";
    destination.ll = u"";

    restoreSpec files;
    files.initSpec(*restObj.sessP, source, destination, RestoreFunc::restore);
    files.nodeName = spec.nodeName;
    files.corrTable = spec.corrTable;
    files.subdir = files.noQryRestore = true;
    // The mount takes the place of the folder itself. With the whole path kept, "\home\a.txt"
    // would land in a second "home" below it.
    files.preservePath = source.hl.size() > 1 ? PreservePath::noBase : PreservePath::complete;
    files.fromDate = since;
    // The image has brought older versions of these files, and they have to give way without a
    // question.
    restObj.shared.globalData->replaceMode = Replace::all;
    Rc rc = rpSetupRestSpec(restObj, files);
    if (rc.ok()) rc = nqrNoQryRestore(restObj, files);
    // This runs after a failed setup as well. It gets the code so far, and its result is the one
    // that counts.
    return nqrNotifyEndOfNoQryRestore(restObj, files, rc);
}

}  // namespace

Rc restoreFilesAfterImage(restoreObj& restObj, const restoreSpec& spec, const piImgQueryResp& image,
                          const std::string& device, const FilesAfterImage& wanted) {
    const std::string folder = image.folder;
    ZAR_TRACE(TR_IMAGE, "files after the image: of '%s' to '%s'", folder, device);
    WritableMount mount;
    if (const DWORD error = mount.open(device, partsOf(image))) return TransWin32Err(error);
    // A set has a way of its own: neither the wanted date, nor the deletions, nor the book of
    // volumes plays a part there.
    if (spec.corrTable && spec.corrTable->ctGetVolumes()) {
        const Rc rc = restoreFilesOfSet(restObj, spec, folder, mount.folder(), momentOf(image).taken);
        // The mount is ended after a failed restore, too. Its own error is reported only when the
        // restore went well, so the first failure is the one that the caller sees.
        const DWORD ended = mount.end();
        return rc.ok() && ended ? TransWin32Err(ended) : rc;
    }

    fileSpec_t source = spec.srcFileSpec, destination;
    if (const Rc rc = folderSpec(mount.folder(), destination); rc.failed()) return rc;
    if (const Rc rc = findFilesOf(restObj, spec, image, source); rc.failed()) return rc;
    source.ll = u"";
    destination.ll = u"";
    const ImageMoment moment = momentOf(image);
    std::string notes;
    // The book is read from the server and not from this disk, since the image may come from
    // another computer.
    if (const Rc rc = readNotes(restObj, spec, FolderVolumes::filesOf(folder), newest, notes); rc.failed())
        return rc;
    // Zero means that there is no number to compare with; endFor then goes by the date, if there
    // is one.
    std::uint64_t number = 0;
    if (spec.pitDate)
        if (const Rc rc = cuQryNumber(*restObj.sessP, number, *spec.pitDate); rc.failed()) return rc;
    // From this moment on the backups of the folder show another volume, and their files must not
    // get into this image.
    const std::optional<ImageMoment> end = FolderVolumes(notes).endFor(moment, spec.pitDate, number);
    ServerClock clock(*restObj.sessP);
    if (end) nlPrintf(17555, dateToString(clock.toOurs(end->taken)), folder);

    std::vector<GoneObject> gone;
    if (wanted.deletes) {
        const Rc rc =
            readNotes(restObj, spec, goneListFile(spec.srcFileSpec), end ? end->firstLater : 0, notes);
        if (rc.failed()) return rc;
        gone =
            goneObjects(notes, moment.taken, source.hl.size() > 1 ? source.hl.view() : std::u16string_view());
    }
    // `to` begins as the present by the server's clock plus two seconds, so that a backup of this
    // very second is inside. An end or a wanted date replaces it below.
    Reconcile what{.source = source,
                   .destination = destination,
                   .image = moment,
                   .to = dateFromTime(dateToTime(clock.toTheirClock(dateGetCurrent())) + dateStep),
                   .isNow = !spec.pitDate && !end,
                   .deletes = wanted.deletes,
                   .gone = gone};
    // The end comes before the wanted date, because endFor leaves out stays that began later than
    // that. Without either, the server's present number is fetched as the limit before anything is
    // restored.
    if (end) {
        what.to = end->taken;
        what.toNumber = end->firstLater;
    } else if (spec.pitDate) {
        what.to = *spec.pitDate;
    } else if (const Rc rc = cuQryNumber(*restObj.sessP, what.toNumber); rc.failed()) {
        return rc;
    }
    if (const Rc rc = tellOpenRun(restObj, spec, what); rc.failed()) return rc;
    const Rc rc = rpPitReconcileAfterImage(restObj, spec.nodeName, what);
    const DWORD ended = mount.end();
    return rc.ok() && ended ? TransWin32Err(ended) : rc;
}

}  // namespace zar
