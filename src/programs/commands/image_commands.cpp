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
#include "platform/files/debts.h"
#include "platform/files/home.h"
#include "platform/files/run_time_files.h"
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
#include "programs/stored_objects.h"
#include "programs/stored_run.h"
#include "session/conversation/server_clock.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "system/paths/operands.h"

namespace zar {
namespace {

constexpr std::string_view halfImages = "half-images";

// What is mounted in a folder is meant by it. Other names stay.
Rc nameDevices(Console& console, CommandLine& line) {
    for (std::string& typed : line.operands) {
        const LinuxPath path(enginePath(typed));
        const std::string named(path.view());
        std::error_code error;
        if (path.error() || !std::filesystem::is_directory(named, error)) continue;
        const std::string device = deviceMountedAt(named);
        if (device.empty()) {
            const std::filesystem::path image(line.operands.front());
            const bool isPlace = line.command->run == restoreImage && &typed != &line.operands.front();
            return console.refuse(
                "No device is mounted in " + typed + "." +
                (isPlace ? " The image can be a new file there: " + (typed / image.filename()).string()
                         : ""));
        }
        typed = device;
    }
    return {};
}

// Each names one volume, which has something in it.
Rc checkVolumes(Console& console, const CommandLine& line) {
    for (const std::string& typed : line.operands) {
        const std::u16string name = enginePath(typed);
        if (clmHasWildcards(name))
            return console.refuse("Volumes are named one by one, without * and ?: " + typed);
        RawVolume volume;
        const LinuxPath path(name);
        if (path.error() || volume.open(path.c_str(), RawVolume::Access::read) || volume.size() > 0) continue;
        return console.refuse(rc::notFound, typed + " is empty: there is nothing to save.");
    }
    return {};
}

// An image needs a folder for a new file, or a device that is there.
Rc checkPlace(Console& console, const std::string& to) {
    const std::string folder = to.substr(0, to.rfind('/') + 1);
    const std::u16string name = enginePath(to);
    std::error_code error;
    const auto type = std::filesystem::status(std::string(LinuxPath(name).view()), error).type();
    using enum std::filesystem::file_type;
    constexpr int toWrite = 2;
    const bool isThere = type != not_found;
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
    return rc::notFound;
}

// "/dev/sdc1/" is that device, and what it holds is as dear.
std::string withoutIdleSlash(const std::string& typed) {
    const std::string plain = typed.substr(0, typed.find_last_not_of('/') + 1);
    std::error_code ignored;
    const auto type = std::filesystem::status(plain, ignored).type();
    const bool isThere =
        type != std::filesystem::file_type::none && type != std::filesystem::file_type::not_found;
    return isThere && type != std::filesystem::file_type::directory ? plain : typed;
}

// Empty for a device that nobody works with, and for a file.
std::string whereMounted(const std::string& device) {
    std::error_code error;
    const std::filesystem::path real = std::filesystem::canonical(device, error);
    for (const MountedFileSystem& mount : mountsOf(""))
        if (!real.empty() && std::filesystem::canonical(mount.source, error) == real)
            return mount.directory.empty() ? "/" : mount.directory;
    return {};
}

Rc askForVolume(Console& console, std::string_view example) {
    return console.refuse("Which volume? For example: zarc " + std::string(example));
}

class ImageList : public StoredList {
public:
    ImageList(SessionObject& session, Console& console, const CommandOptions& options,
              std::u16string_view node)
        : session_(session),
          console_(console),
          options_(options),
          node_(node),
          clock_(session),
          moment_(storedMoment(session, node, options.pitDate)) {}

    Rc show(const fileSpec_t& spec) override {
        Rc rc;
        const std::unique_ptr<ImageObject> image = new_ImageObject(session_, ImageUse::query, 0, rc);
        if (!image) return rc;
        image->source = spec;
        if (!node_.empty()) image->fromNode = node_;
        image->state = options_.has(u"INACTIVE") ? 255 : 1;
        if (options_.pitDate) image->pitDate = moment_;
        std::vector<piImgQueryResp> images;
        rc = image->imgOpen();
        if (rc.ok()) rc = image->imgQueryImageList(images);
        for (const piImgQueryResp& found : images) show(found);
        return rc;
    }
    std::size_t shown() const { return shown_; }

private:
    void show(const piImgQueryResp& image) {
        const dsDate date = clock_.toOurs(dateIn(image.date));
        if ((options_.fromDate && date < *options_.fromDate) || (options_.toDate && date > *options_.toDate))
            return;
        if (shown_++ == 0)
            console_.say(
                formatNarrow("%16s  %16s  %-19s  %s  %s", "Volume", "In use", "Backup date", "A/I", "Name"));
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
    const dsDate moment_;  // that is asked for
};

// Files that have changed since a volume's last image, or the first image.
Rc nameChanges(Client& client, Console& console, const CommandLine& line, std::vector<baSpec>& requests,
               std::vector<baSpec>& lists) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    ServerCorrTable table;
    ServerFileSpaces server(table, *session);
    if (const Rc rc = server.load(); rc.failed()) return rc;
    for (const std::string& typed : line.operands) {
        fileSpec_t volume;
        bool isListed = false;
        Rc rc = parseRestOperand(enginePath(typed), server, volume);
        if (rc.ok()) rc = baIncrByImageDate(*session, volume, requests, lists, isListed);
        if (rc.failed())
            return console.refuse(rc, typed +
                                          " is not mounted: what has changed in it can't be told. Without "
                                          "-mode=incremental all of it is saved.");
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
    CommandLine named = line;
    if (named.operands.empty())
        for (const std::u16string& volume : optGetCurrentOptions()->domain.image)
            named.operands.push_back(typedPathOf(volume));
    if (named.operands.empty()) return askForVolume(console, "backup image /dev/sdb1");
    if (line.options.has(u"MODE") && StriCmp(line.options.value(u"MODE"), "incremental") != 0 &&
        StriCmp(line.options.value(u"MODE"), "selective") != 0)
        return console.refuse("-mode is selective, the whole volume, or incremental.");
    if (const Rc rc = nameDevices(console, named); rc.failed()) return rc;
    if (const Rc rc = checkVolumes(console, named); rc.failed()) return rc;
    KeptVolume kept;
    if (line.options.has(u"LOCAL"))
        if (const Rc rc = openKeptVolume(console, named, kept); rc.failed()) return rc;
    const auto choose = [&](baSpec& request) {
        ImageRequest& image = request.extras.get<ImageRequest>();
        image.dynamic = line.options.has(u"DYNAMICIMAGE");
        image.snapshotVolume = kept.volume;
    };
    BackupCommand command{RequestType::image, RunKind::selective, choose};
    BackupCommand lists{RequestType::selective, RunKind::selective};
    lists.statistics = false;
    if (StriCmp(line.options.value(u"MODE"), "incremental") == 0)
        if (const Rc rc = nameChanges(client, console, named, command.requests, lists.requests); rc.failed())
            return rc;
    const Rc rc = runBackup(client, console, named, command);
    return rc.failed() || lists.requests.empty() ? rc : runBackup(client, console, named, lists);
}

Rc restoreImage(Client& client, Console& console, const CommandLine& line) {
    if (line.operands.empty()) return askForVolume(console, "restore image /dev/sdb1 /dev/sdc1");
    if (line.operands.size() > 2) return console.refuse("One image at a time: name it, and where it goes.");
    if (line.options.has(u"DELETEFILES") && !line.options.has(u"INCREMENTAL"))
        return console.refuse(
            "-deletefiles belongs to -incremental, which brings the files back that came later.");
    CommandLine named = line;
    for (std::string& typed : named.operands) typed = withoutIdleSlash(typed);
    if (named.operands.size() == 2)
        if (const Rc rc = checkPlace(console, named.operands[1]); rc.failed()) return rc;
    if (const Rc rc = nameDevices(console, named); rc.failed()) return rc;
    if (const std::string folder = whereMounted(named.operands.back()); !folder.empty())
        return console.refuse(rc::volumeLocked,
                              named.operands.back() + " is mounted at " + folder + ": unmount it first.");
    if (const Rc rc = askBeforeReplacing(); rc.failed()) return rc;
    StoredCommand command{.func = RestoreFunc::image, .isSingle = true};
    if (line.options.has(u"INCREMENTAL"))
        command.choose = [&](restoreSpec& request) {
            request.extras.get<FilesAfterImage>().deletes = line.options.has(u"DELETEFILES");
        };
    if (line.options.has(u"BACKUPSETNAME")) {
        if (line.options.has(u"INCREMENTAL"))
            return console.refuse("-incremental goes on from the backups, not from a backup set.");
        if (const Rc rc = nameBackupSet(client, console, line, command.set.emplace()); rc.failed()) return rc;
        command.typedSet = line.options.value(u"BACKUPSETNAME");
    }
    const std::string place = typedPathOf(enginePath(named.operands.back()));
    std::string again = "zarc restore image";
    if (!line.machine.empty()) again += " " + forShell(toUtf8(line.machine) + ":");
    for (const std::string& typed : named.operands) again += " " + forShell(typedPathOf(enginePath(typed)));
    Debt debt;  // without a place for it the image comes all the same
    (void)debt.begin(halfImages, place + '\n' + again + line.options.again() + optionsAgain(line));
    const Rc rc = runStored(client, console, named, command);
    debt.end();
    if (rc.ok())
        payDebts(halfImages, [&](const std::string& text) { return text.starts_with(place + '\n'); });
    return rc;
}

bool tellOfHalfImages(Console& console) {
    std::set<std::string> told;  // the same restore may have been killed again
    payDebts(halfImages, [&](const std::string& text) {
        const std::size_t end = std::min(text.find('\n'), text.size() - 1);
        if (told.insert(text).second)
            console.complain("A restore of an image to " + text.substr(0, end) +
                             " was killed, and may have written only a part of it. This makes it whole:\n  " +
                             text.substr(end + 1) + "\n'zarc cancel restore' leaves it as it is now.");
        return false;
    });
    return !told.empty();
}

bool giveUpHalfImages(Console& console) {
    bool isAny = false;
    payDebts(halfImages, [&](const std::string& text) {
        console.say("Given up: the restore of an image to " + text.substr(0, text.find('\n')) +
                    ". What has come back stays.");
        return isAny = true;
    });
    return isAny;
}

Rc queryImage(Client& client, Console& console, const CommandLine& line) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    const std::u16string node = upperNode(toUtf16(line.options.value(u"FROMNODE")));
    ImageList list(*session, console, line.options, node);
    CommandLine named = line;
    if (node.empty())
        if (const Rc rc = nameDevices(console, named); rc.failed()) return rc;
    if (!named.operands.empty()) return showNamed(*session, console, named, {.node = node}, list);

    const Rc rc = showAll(*session, node, list);
    if (list.shown() == 0 && rc.ok()) console.say("No volume has been backed up as an image yet.");
    return rc;
}

}  // namespace zar
