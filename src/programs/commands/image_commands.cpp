// Images of whole volumes. People name a volume by its device, by a file that holds what a device would,
// or by the folder where it is mounted.
#include <algorithm>
#include <filesystem>
#include <set>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/name_tests.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "filespace/known_names.h"
#include "image/files_after_image.h"
#include "image/image_backup.h"
#include "image/volume_names.h"
#include "platform/files/debts.h"
#include "platform/files/home.h"
#include "platform/files/run_time_files.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/volumes/disks/raw_volume.h"
#include "platform/volumes/mount_table.h"
#include "programs/backup_run.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/console.h"
#include "programs/local_versions.h"
#include "programs/shown_names.h"
#include "programs/state_run.h"
#include "programs/stored_days.h"
#include "programs/stored_lists.h"
#include "programs/stored_objects.h"
#include "programs/stored_run.h"
#include "session/conversation/server_clock.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "system/paths/operands.h"
#include "vss/component_record.h"

namespace zar {
namespace {

// Under this name restoreImage leaves its notes, and tellOfHalfImages and giveUpHalfImages find
// them. A note is the place, a line break, and the command that repeats the restore.
constexpr std::string_view halfImages = "half-images";

// The newest image of what was mounted in a folder.
class FolderImage : public StoredList {
public:
    // `session` and the text behind `node` are not copied and must outlive the list. `folder`
    // comes without a slash at its end, since it is compared letter by letter.
    FolderImage(SessionObject& session, std::u16string_view node, std::string folder)
        : session_(session), node_(node), folder_(std::move(folder)) {}

    bool isOfVolumes() const override { return true; }
    Rc show(const fileSpec_t& spec) override {
        Rc rc;
        const std::unique_ptr<ImageObject> image = new_ImageObject(session_, ImageUse::query, 0, rc);
        if (!image) return rc;
        image->source = spec;
        if (!node_.empty()) image->fromNode = node_;
        // The same value that ImageList takes when inactive versions are not asked for.
        image->state = 1;
        std::vector<piImgQueryResp> images;
        rc = image->imgOpen();
        if (rc.ok()) rc = image->imgQueryImageList(images);
        // A higher number counts as newer. With 40 and 57 both made in "/home", the volume of 57
        // stays.
        for (const piImgQueryResp& found : images)
            if (found.objectId.value() > newest_ && folder_ == found.folder) {
                newest_ = found.objectId.value();
                volume_ = typedPathOf(textIn(found.fsName) + textIn(found.hl) + textIn(found.ll));
            }
        return rc;
    }
    const std::string& volume() const { return volume_; }  // empty without one

private:
    SessionObject& session_;
    const std::u16string_view node_;
    const std::string folder_;
    // Lives on between calls of show, so the newest is found across all that showAll passes in.
    std::uint64_t newest_ = 0;
    std::string volume_;
};

// What is mounted in a folder is meant by it. Other names stay.
Rc nameDevice(Console& console, std::string& typed, const std::string& advice = {}) {
    const LinuxPath path(enginePath(typed));
    std::error_code error;
    // Devices, files and names of nothing pass unchanged. Just a folder has to be turned into a
    // device, and is refused when none is mounted there.
    if (path.error() || !std::filesystem::is_directory(path.view(), error)) return {};
    const std::string device = deviceMountedAt(std::string(path.view()));
    if (device.empty()) return console.refuse("No device is mounted in " + typed + "." + advice);
    typed = device;
    return {};
}

// The device may have had another name when its first image was made.
std::string storedNameOf(const std::string& typed, bool isNew = false) {
    const LinuxPath path(enginePath(typed));
    const std::string device(path.view()), name = path.error() ? device : imageNameOf(device, isNew);
    // When the stored name is no different, the words stay as they were typed, not as the path was
    // rewritten.
    return name == device ? typed : name;
}

// For who asks for images: by the device, or the folder where it is, or was when the newest one was made.
Rc nameImages(Client& client, Console& console, std::string& typed, std::u16string_view node = {}) {
    const LinuxPath path(enginePath(typed));
    std::string folder(path.view());
    std::error_code error;
    const auto type = std::filesystem::status(folder, error).type();
    // Device names and patterns can't be the folder of a mount, so they skip the search.
    const bool mayBeFolder = !path.error() && !isDeviceName(folder) && !clmHasWildcards(enginePath(typed));
    // A folder that is gone may have held the volume that is now wanted back, so a missing one is
    // searched for too. A plain file is not.
    const bool isHere =
        type == std::filesystem::file_type::directory || type == std::filesystem::file_type::not_found;
    // What is mounted here now wins, and the server is asked just when nothing is. For another
    // node the mounts of this machine mean nothing, so its images are asked at once.
    if (mayBeFolder && (!node.empty() || (isHere && deviceMountedAt(folder).empty()))) {
        std::shared_ptr<SessionObject> session;
        if (const Rc rc = client.openSession(session); rc.failed()) return rc;
        const SessionLock lock(*session);
        FolderImage image(*session, node, withoutSlash(folder));
        // No match means that there are no images to look through, which is no failure: the device
        // is then tried below.
        if (const Rc rc = showAll(*session, node, image); rc.failed() && rc != Rc(abortReason::noMatch))
            return rc;
        if (!image.volume().empty()) {
            typed = image.volume();
            return {};
        }
    }
    // The name stays as typed: neither the mounts nor the stored names of this machine apply to
    // another node.
    if (!node.empty()) return {};
    const Rc rc = nameDevice(console, typed, " There is no image of one, either.");
    if (rc.ok()) typed = storedNameOf(typed);
    return rc;
}

// Each names one volume, which has something in it.
Rc checkVolumes(Console& console, const CommandLine& line) {
    for (const std::string& typed : line.operands) {
        const std::u16string name = enginePath(typed);
        if (clmHasWildcards(name))
            return console.refuse("Volumes are named one by one, without * and ?: " + typed);
        RawVolume volume;
        const LinuxPath path(name);
        // There is nothing that could be opened under such a name, so the checks below are left
        // out for it.
        if (path.error()) continue;
        // Opened just to learn these two things. Other errors are passed over here, and the size
        // is asked for only after the opening has succeeded.
        const DWORD error = volume.open(path.c_str(), RawVolume::Access::read);
        if (error == ERROR_UNTRUSTED_MOUNT_POINT)
            return console.refuse(rc::accessDenied, typed +
                                                        " is a link that somebody else has made, or behind "
                                                        "one. Name what it leads to.");
        if (!error && volume.size() == 0)
            return console.refuse(rc::notFound, typed + " is empty: there is nothing to save.");
        // This is told, but does not stop the backup.
        if (const std::string namesake = namesakeText(path.c_str()); !namesake.empty()) console.say(namesake);
    }
    return {};
}

// An image needs a folder for a new file, or a device that is there.
Rc checkPlace(Console& console, const std::string& to) {
    // "/mnt/usb/a.img" gives "/mnt/usb/". For "a.img" rfind finds nothing, and adding 1 makes that
    // 0, so the folder is empty and stands for the current one.
    const std::string folder = to.substr(0, to.rfind('/') + 1);
    const std::u16string name = enginePath(to);
    std::error_code error;
    const auto type = std::filesystem::status(std::string(LinuxPath(name).view()), error).type();
    using enum std::filesystem::file_type;
    constexpr int toWrite = 2;
    const bool isThere = type != not_found;
    // The order matters: each question presumes that the ones before it were answered well, and
    // the first that fails gives the message. A folder may pass, because nameImageAndPlace later
    // puts the device mounted there in its place.
    if (!folder.empty() && !psFileExists(windowsPathOf(folder)))
        console.fail("There is no folder " + folder + " for the image.");
    else if (!isThere && isDeviceName(to))
        console.fail("There is no device " + to + ".");
    else if (type == character || type == fifo || type == socket)
        console.fail(to + " is neither a disk nor a file.");
    else if (isThere ? _waccess(name.c_str(), toWrite) != 0 : !canKeepFiles(folder.empty() ? "." : folder))
        console.fail("You may not write to " + to + ".");
    else
        return {};
    // One code for all refusals, also for missing rights: the reason has been told already.
    return rc::notFound;
}

// "/dev/sdc1/" is that device, and what it holds is as dear.
std::string withoutIdleSlash(const std::string& typed) {
    // "/" becomes empty here, which is nothing that exists, so the typed "/" is returned.
    const std::string plain = typed.substr(0, typed.find_last_not_of('/') + 1);
    std::error_code ignored;
    const auto type = std::filesystem::status(plain, ignored).type();
    const bool isThere =
        type != std::filesystem::file_type::none && type != std::filesystem::file_type::not_found;
    // Without this, "/dev/sdc1/" would lead nowhere as a path, and whereMounted would take a
    // mounted device for a free one. Folders keep their slash, and so does what does not exist:
    // checkPlace then sees a missing folder, not a new file.
    return isThere && type != std::filesystem::file_type::directory ? plain : typed;
}

// Empty for a device that nobody works with, and for a file.
std::string whereMounted(const std::string& device) {
    std::error_code error;
    // Both sides are followed to the real device, since a mount table and a person may use
    // different links to the same one.
    const std::filesystem::path real = std::filesystem::canonical(device, error);
    for (const MountedFileSystem& mount : mountsOf(""))
        if (!real.empty() && std::filesystem::canonical(mount.source, error) == real)
            return mount.directory.empty() ? "/" : mount.directory;
    return {};
}

// Of one name also the second one: the device that takes the image.
Rc nameImageAndPlace(Client& client, Console& console, CommandLine& line) {
    std::string& image = line.operands.front();
    // A copy, because `image` is rewritten below, and the messages and the choice of the device
    // need what was typed.
    const std::string typed = image;
    const std::u16string node = upperNode(toUtf16(line.options.value(u"FROMNODE")));
    const bool isOurs = node.empty() && line.machine.empty();
    // The names of images can be looked up just for this machine's own ones at the server. For a
    // backup set or another machine the local mounts have to do.
    const bool isAtServer = isOurs && !line.options.has(u"BACKUPSETNAME");
    if (line.operands.size() == 2) {
        std::string& place = line.operands.back();
        // For /dev/sdb1 and the folder /mnt/usb this proposes /mnt/usb/sdb1.
        const std::string advice = " The image can be a new file there: " +
                                   (place / std::filesystem::path(image).filename()).string();
        if (const Rc rc = nameDevice(console, place, advice); rc.failed()) return rc;
        if (isAtServer) return nameImages(client, console, image);
        const Rc rc = nameDevice(console, image);
        if (rc.ok() && isOurs) image = storedNameOf(image);
        return rc;
    }
    if (!isAtServer) return nameDevice(console, image);
    if (const Rc rc = nameImages(client, console, image); rc.failed()) return rc;
    // The device that the words mean today: the typed one itself, or what is mounted in the typed
    // folder, which may be nothing.
    std::string device = typed;
    const LinuxPath path(enginePath(typed));
    std::error_code error;
    if (std::filesystem::is_directory(path.view(), error)) device = deviceMountedAt(std::string(path.view()));
    // Where the volume of that image is found today, which need not be the name it was stored
    // under.
    const std::string now = deviceOfVolume(image);
    // Another disk may have the name of the lost one.
    if (device.empty() ? now.empty() : image == device && !now.empty() && now != device)
        return console.refuse(
            "The image of " + typed + " could go to the wrong disk. Say which one takes it: " +
            "zarc restore image " + forShell(typed) + ' ' + (now.empty() ? "/dev/sdX1" : now));
    if (device.empty()) device = now;
    // An image stored as /dev/sdb1 whose device is now /dev/sdc1 gets /dev/sdc1 as its place.
    // Equal names need no second operand. This has to be the last step: `image` refers into the
    // operands, which push_back may move.
    if (device != image) line.operands.push_back(device);
    return {};
}

Rc askForVolume(Console& console, std::string_view example) {
    return console.refuse("Which volume? For example: zarc " + std::string(example));
}

class ImageList : public StoredList {
public:
    // Session, console, options and the text behind `node` are kept by reference and must outlive
    // the list.
    ImageList(SessionObject& session, Console& console, const CommandOptions& options,
              std::u16string_view node)
        : session_(session),
          console_(console),
          options_(options),
          node_(node),
          clock_(session),
          days_(session, node, options.pitDate) {}

    bool isOfVolumes() const override { return true; }
    Rc show(const fileSpec_t& spec) override {
        Rc rc;
        const std::unique_ptr<ImageObject> image = new_ImageObject(session_, ImageUse::query, 0, rc);
        if (!image) return rc;
        image->source = spec;
        if (!node_.empty()) image->fromNode = node_;
        image->state = options_.has(u"INACTIVE") ? 255 : 1;
        // The moment is asked for the volume at hand, since it is worked out from `spec`.
        if (options_.pitDate) image->pitDate = days_.of(spec).moment;
        std::vector<piImgQueryResp> images;
        rc = image->imgOpen();
        if (rc.ok()) rc = image->imgQueryImageList(images);
        // What has arrived is shown even when the query ended with an error, which is still
        // returned.
        for (const piImgQueryResp& found : images) show(found);
        return rc;
    }
    // Counts the lines shown, without what the filters left out. So queryImage can tell an empty
    // list.
    std::size_t shown() const { return shown_; }

private:
    void show(const piImgQueryResp& image) {
        // Of a drive that was backed up as a component, which is listed as that.
        if (textIn(image.fsName).find(writerName::fileSystem) != std::u16string::npos) return;
        // Brought to this machine's clock first, because the dates typed by people are compared
        // with it. Both bounds are included.
        const dsDate date = clock_.toOurs(dateIn(image.date));
        if ((options_.fromDate && date < *options_.fromDate) || (options_.toDate && date > *options_.toDate))
            return;
        // The heading waits for the first line that passes the filters, so an empty list has none.
        if (shown_++ == 0)
            console_.say(
                formatNarrow("%16s  %16s  %-19s  %s  %s", "Volume", "In use", "Backup date", "A/I", "Name"));
        // One letter and four blanks take as much room as "A/I" and two, which keeps the names
        // under their heading.
        console_.say(formatNarrow("%16s  %16s  %-19s  %s    %s", utFormatByteCount(image.secondSize.value()),
                                  utFormatByteCount(image.firstSize.value()), dateToString(date),
                                  image.objState == static_cast<std::uint8_t>(ObjState::active) ? "A" : "I",
                                  shownPath({textIn(image.fsName), textIn(image.hl), textIn(image.ll)})));
    }

    SessionObject& session_;
    Console& console_;
    const CommandOptions& options_;
    const std::u16string_view node_;  // whose they are; empty: this machine's
    const ServerClock clock_;
    StoredDays days_;
};

// Files that have changed since a volume's last image, or the first image.
Rc nameChanges(Client& client, Console& console, const CommandLine& line, std::vector<baSpec>& requests,
               std::vector<baSpec>& lists) {
    // Goes through the volumes one by one. Each that succeeds leaves its request at the end of
    // `requests`, and may add to `lists`, which backUpImage runs afterwards. The first failure
    // ends the whole command before anything is saved.
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    // The file spaces are loaded once for all operands, because the names are looked up among what
    // is stored.
    ServerCorrTable table;
    ServerFileSpaces server(table, *session);
    if (const Rc rc = server.load(); rc.failed()) return rc;
    for (const std::string& typed : line.operands) {
        fileSpec_t volume;
        bool isListed = false;
        // Looked up by the stored name, under which its earlier images are found.
        Rc rc = parseRestOperand(enginePath(storedNameOf(typed, true)), server, volume);
        if (rc.ok()) rc = baIncrByImageDate(*session, volume, requests, lists, isListed);
        // It is read, whatever its images are called.
        if (rc.ok() && requests.back().opType == RequestType::image)
            rc = parseBackOperand(enginePath(typed), requests.back().fileSpec);
        if (rc.failed())
            return console.refuse(rc, typed +
                                          " is not mounted: what has changed in it can't be told. Without "
                                          "-mode=incremental all of it is saved.");
        // Here rc is good, so the last request is the one of this volume.
        if (requests.back().opType == RequestType::image)
            console.say("Changes count from a last image that was made while " + typed +
                        " was mounted where it is now. There is none, so all of it is saved.");
        else if (!isListed)
            console.say("This computer does not know what the last image of " + typed +
                        " holds. So deletions, and what lies in folders that were moved, are not noticed: a "
                        "new image without -mode=incremental helps.");
    }
    return {};
}

}  // namespace

Rc backUpImage(Client& client, Console& console, const CommandLine& line) {
    // A copy, since operands are filled in and renamed, while the options are still read from
    // `line`.
    CommandLine named = line;
    // Without operands the volumes set in the options are taken.
    if (named.operands.empty())
        for (const std::u16string& volume : optGetCurrentOptions()->domain.image)
            named.operands.push_back(typedPathOf(volume));
    if (named.operands.empty()) return askForVolume(console, "backup image /dev/sdb1");
    if (line.options.has(u"MODE") && StriCmp(line.options.value(u"MODE"), "incremental") != 0 &&
        StriCmp(line.options.value(u"MODE"), "selective") != 0)
        return console.refuse("-mode is selective, the whole volume, or incremental.");
    // Has to come before checkVolumes, which opens the names as volumes and would find a folder
    // there.
    for (std::string& typed : named.operands)
        if (const Rc rc = nameDevice(console, typed); rc.failed()) return rc;
    if (const Rc rc = checkVolumes(console, named); rc.failed()) return rc;
    // Declared out here because both runs below read from its volume, not just the branch that
    // opens it.
    VolumeOfVersion kept;
    if (line.options.has(u"LOCAL"))
        if (const Rc rc = openKeptVolume(console, named, kept); rc.failed()) return rc;
    // Called for a request when the backup sets it up. It refers to `line` and `kept`, which
    // therefore have to last until the runs are over.
    const auto choose = [&](baSpec& request) {
        ImageRequest& image = request.extras.get<ImageRequest>();
        image.dynamic = line.options.has(u"DYNAMICIMAGE");
        image.snapshotVolume = kept.volume;
    };
    BackupCommand command{RequestType::image, RunKind::image, choose};
    BackupCommand lists{RequestType::selective, RunKind::selective};
    lists.statistics = false;
    // Without -mode the value is not "incremental", so the volumes are saved whole.
    if (StriCmp(line.options.value(u"MODE"), "incremental") == 0)
        if (const Rc rc = nameChanges(client, console, named, command.requests, lists.requests); rc.failed())
            return rc;
    const Rc rc = runBackup(client, console, named, command);
    // The lists are run just after a good first run, and the result is then that of the second.
    return rc.failed() || lists.requests.empty() ? rc : runBackup(client, console, named, lists);
}

Rc restoreImage(Client& client, Console& console, const CommandLine& line) {
    if (line.operands.empty()) return askForVolume(console, "restore image /dev/sdb1 /dev/sdc1");
    if (line.options.has(u"DELETEFILES") && !line.options.has(u"INCREMENTAL"))
        return console.refuse(
            "-deletefiles belongs to -incremental, which brings the files back that came later.");
    CommandLine named = line;
    // Comes before all checks of the place, which would not recognise a device with a slash behind
    // it.
    for (std::string& typed : named.operands) typed = withoutIdleSlash(typed);
    // A bad place is told before nameImageAndPlace may have to open a session.
    if (named.operands.size() == 2)
        if (const Rc rc = checkPlace(console, named.operands[1]); rc.failed()) return rc;
    if (const Rc rc = nameImageAndPlace(client, console, named); rc.failed()) return rc;
    // The last operand is what gets overwritten: the place if there is one, else the volume of the
    // image itself. A mounted file system must not be replaced under those who work with it.
    if (const std::string folder = whereMounted(named.operands.back()); !folder.empty())
        return console.refuse(rc::volumeLocked,
                              named.operands.back() + " is mounted at " + folder + ": unmount it first.");
    if (const Rc rc = askBeforeReplacing(); rc.failed()) return rc;
    StoredCommand command{.func = RestoreFunc::image, .isSingle = true};
    // Runs later, inside runStored, and refers to `line`, which lives that long.
    if (line.options.has(u"INCREMENTAL"))
        command.choose = [&](restoreSpec& request) {
            request.extras.get<FilesAfterImage>().deletes = line.options.has(u"DELETEFILES");
        };
    if (line.options.has(u"BACKUPSETNAME")) {
        if (line.options.has(u"DELETEFILES"))
            return console.refuse("A backup set does not tell what was deleted: leave -deletefiles out.");
        if (const Rc rc = nameBackupSet(client, console, line, command.set.emplace()); rc.failed()) return rc;
        command.typedSet = line.options.value(u"BACKUPSETNAME");
    }
    // The same form is used here and in the notes of earlier restores, because they are compared
    // as text below.
    const std::string place = typedPathOf(enginePath(named.operands.back()));
    std::string again = "zarc restore image";
    if (!line.machine.empty()) again += " " + forShell(toUtf8(line.machine) + ":");
    // The names as they were worked out above, with the place that was added. So the repeated
    // command goes to the same device even if something else is mounted in the folder by then.
    for (const std::string& typed : named.operands) again += " " + forShell(typedPathOf(enginePath(typed)));
    Debt debt;  // without a place for it the image comes all the same
    (void)debt.begin(halfImages, place + '\n' + again + line.options.again() + optionsAgain(line));
    const Rc rc = runStored(client, console, named, command);
    // Also after a failure, which has been reported by the result. A note thus remains just when
    // the process ends before it gets here.
    debt.end();
    if (rc.ok())
        payDebts(halfImages, [&](const std::string& text) { return text.starts_with(place + '\n'); });
    return rc;
}

bool tellOfHalfImages(Console& console) {
    std::set<std::string> told;  // the same restore may have been killed again
    payDebts(halfImages, [&](const std::string& text) {
        // For "/dev/sdc1\nzarc restore image ..." this is 9, and the command begins at 10. Without
        // a line break the bound leaves the command empty; npos + 1 would be 0 and repeat the
        // whole note.
        const std::size_t end = std::min(text.find('\n'), text.size() - 1);
        if (told.insert(text).second)
            console.complain("A restore of an image to " + text.substr(0, end) +
                             " was killed, and may have written only a part of it. This makes it whole:\n  " +
                             text.substr(end + 1) + "\n'zarc cancel restore' leaves it as it is now.");
        // Keeps the note, so it is told again next time, until the restore succeeds or is given
        // up.
        return false;
    });
    return !told.empty();
}

bool giveUpHalfImages(Console& console) {
    bool isAny = false;
    // Just the notes are forgotten. No volume is touched, and notes for several places go
    // together.
    payDebts(halfImages, [&](const std::string& text) {
        console.say("Given up: the restore of an image to " + text.substr(0, text.find('\n')) +
                    ". What has come back stays.");
        // True lets payDebts drop this note, and the same value tells the caller that there was
        // one.
        return isAny = true;
    });
    return isAny;
}

Rc queryImage(Client& client, Console& console, const CommandLine& line) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    // Must outlive `list`, which keeps just a view of it.
    const std::u16string node = upperNode(toUtf16(line.options.value(u"FROMNODE")));
    ImageList list(*session, console, line.options, node);
    CommandLine named = line;
    // Turns folders and today's devices into the names under which the images are stored, or with
    // -fromnode searches that node's folders.
    for (std::string& typed : named.operands)
        if (const Rc rc = nameImages(client, console, typed, node); rc.failed()) return rc;
    if (!named.operands.empty()) return showNamed(*session, console, named, {.node = node}, list);

    const Rc rc = showAll(*session, node, list);
    // Said just after a good answer. After an error nobody knows whether there are images.
    if (list.shown() == 0 && rc.ok()) console.say("No volume has been backed up as an image yet.");
    return rc;
}

Rc deleteImage(Client& client, Console& console, const CommandLine& line) {
    CommandLine named = line;
    // All names are settled before the first image is deleted, so a name that is refused leaves
    // everything as it was.
    for (std::string& typed : named.operands)
        if (const Rc rc = nameImages(client, console, typed); rc.failed()) return rc;
    return deleteImagesOf(client, console, named);
}

}  // namespace zar
