/*
 * Shows the volumes of a backed-up machine in one folder, each where the machine has it if that
 * can be told, else beside the others under a name made up for it. The constructor of Mounting
 * settles what can't be shown, and run() does the rest once. As root it finds the machine's system
 * by its fstab, opens the volumes, prepares the top folder and only then attaches them; NTFS
 * volumes are at last renamed after their drive letters. Without those rights a FUSE program shows
 * the ext4 volumes. An empty status in a record means that its volume is still to be dealt with.
 */
#include "vm/mount/volume_mounting.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <set>
#include <sstream>

#include "base/text/format.h"
#include "base/trace/trace.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/text/digits.h"
#include "platform/text/error_texts.h"
#include "platform/text/text.h"
#include "system/machine/commands.h"
#include "vm/mount/disk_volumes.h"

namespace zar {
namespace {

// Each is a mount and a loop device of this computer, whatever a machine's tables say.
constexpr std::size_t mostVolumes = 128;

// What can't be shown, and why not. Without a reason nobody misses it.
struct Unshown {
    std::string_view type;
    // Null makes the volume skipped, with no text; a reason makes it unsupported and is shown as
    // its error.
    const char* why;
};
// Compared with the whole type. A type that is not here is one to be shown, and counts towards
// mostVolumes.
constexpr Unshown unshown[] = {
    {"", nullptr},
    {"swap", nullptr},
    {volumeKind::boot, nullptr},
    {"crypto", "it is enciphered"},
    {volumeKind::dynamic, "it belongs to a dynamic disk of Windows"},
    {volumeKind::logical, "LVM has it striped, mirrored or thin, or a disk of it is missing"},
    {"raid", "it belongs to a software RAID"},
    {"unknown", "its file system is damaged, or of no known kind"},
};

// An error without a text is given by its number, so a message is never empty.
std::string systemText(DWORD error) {
    const std::string_view text = errorText(error);
    return text.empty() ? formatNarrow("error %u", error) : std::string(text);
}

// Volume i has records_[i] and files_[i]. Records past the number of volumes are further places of
// a volume that is mounted already, so records_ may only grow at its end. run() moves the records
// out, so an object serves one run.
class Mounting {
public:
    Mounting(const std::string& target, std::vector<MountableVolume> volumes, const std::string& folder,
             const FolderReader& reader, MountedFor whom, std::vector<vmFileLevelRestoreVolumeData> earlier)
        : target_(target),
          folder_(folder),
          reader_(reader),
          whom_(whom),
          earlier_(std::move(earlier)),
          volumes_(std::move(volumes)),
          files_(volumes_.size()) {
        for (const MountableVolume& volume : volumes_) {
            vmFileLevelRestoreVolumeData& record = records_.emplace_back();
            // A volume may come from a target of its own, as when each disk is one; its file lies
            // in that folder then.
            record.WindowsPath = (volume.target.empty() ? target : volume.target) + '/' + volume.name;
            record.DeviceName = volume.name;
            record.FileSystemType = volume.facts.type;
            record.VolumeLabel = volume.facts.label;
            record.VolumeSerialNumber = volume.facts.uuid;
            const auto* const known = std::ranges::find(unshown, volume.facts.type, &Unshown::type);
            if (known != std::end(unshown)) {
                record.VolumeMountStatus = known->why ? volumeStatus::unsupported : volumeStatus::skipped;
                record.mountErrorText = known->why ? known->why : "";
            } else if (++shown_ > mostVolumes) {
                // Swap areas and the like were sorted out before the count, so 128 volumes that
                // can be shown pass and the 129th is the first one refused.
                record.VolumeMountStatus = volumeStatus::unsupported;
                record.mountErrorText = tooMany;
            }
        }
    }

    // All places are opened before the first is attached, because makeTop needs the complete list
    // of added folders, and names are chosen by what the root holds.
    std::vector<vmFileLevelRestoreVolumeData> run() {
        if (!maySystemMount()) return runAsUser();
        findPlaces();
        // A backup rather fails as a whole than keeps a copy for the machine. For people it goes
        // on: nothing is opened yet, so the loop below gives each volume a folder of its own.
        if (!doubt_.empty() && whom_ == MountedFor::backup) {
            for (vmFileLevelRestoreVolumeData& record : records_) {
                record.VolumeMountStatus = volumeStatus::failed;
                record.mountErrorText = doubt_;
            }
            return std::move(records_);
        }
        // Whatever has no place of its own, in the machine's table or in truth.
        const auto add = [&](std::size_t volume, const std::string& subvolume) {
            open({volume, '/' + addName(volume, subvolume), subvolume});
        };
        for (std::size_t i = 0; i < volumes_.size(); ++i) {
            const auto isOfThis = [&](const Opened& one) { return one.place.volume == i; };
            // A status means refused or failed. Opened volumes have none until they are attached,
            // which is why opened_ is searched as well.
            if (!records_[i].VolumeMountStatus.empty()) continue;
            if (std::ranges::none_of(opened_, isOfThis))
                add(i, {});
            else if (volumes_[i].facts.type == "btrfs")
                for (const std::string& subvolume : missingSubvolumes(i)) add(i, subvolume);
        }
        // Without the top there is nothing to attach to, so what was opened is noted as failed.
        if (const DWORD error = makeTop()) {
            for (const Opened& one : opened_) note(one.place, volumeStatus::failed, systemText(error));
            return std::move(records_);
        }
        // In the order of opened_, the root first: a place within another volume is there only
        // when that one is attached.
        for (Opened& one : opened_) attach(one);
        // Needs the attached volumes, for it reads the registry of the Windows system on them.
        nameAsMachine();
        return std::move(records_);
    }

private:
    struct Opened {
        GuestPlace place;
        // Opened, but in no folder yet. It stays empty for NTFS, which ntfs-3g mounts only in
        // attach().
        FileMount mount;
    };

    // For people they are numbered. What a backup has of one lies where no other one can come, also while its
    // disk is away.
    const std::string& addName(std::size_t volume, const std::string& subvolume) {
        const std::string& uuid = volumes_[volume].facts.uuid;
        std::string own;
        if (whom_ == MountedFor::backup && !uuid.empty())
            own = "Volume-" + uuid + (subvolume.empty() ? "" : '-' + subvolume);
        // A subvolume may be a path, and its slashes would make folders within folders: "@/home"
        // ends as "-@-home".
        std::ranges::replace(own, '/', '-');
        std::string name = own;
        // With a UUID the first free one of "Volume-X", "Volume-X-2", "Volume-X-3" is taken.
        // Without one number_ goes on from the last call: "Volume1", "Volume2".
        for (unsigned copy = 2; name.empty() || isTaken(name); ++copy)
            name = own.empty() ? formatNarrow("Volume%u", ++number_) : formatNarrow("%s-%u", own, copy);
        // The reference leads into added_, whose strings may move with the next name, so callers
        // use it at once.
        return added_.emplace_back(std::move(name));
    }

    // Returns 0 or the error. The first call for a volume opens its file too; further subvolumes
    // are mounted from the same VolumeFile.
    DWORD mountOf(const GuestPlace& place, FileMount& mount) {
        VolumeFile& file = files_[place.volume];
        if (isOpen_.insert(place.volume).second)
            if (const DWORD error = file.open(records_[place.volume].WindowsPath)) return error;
        return file.mount({.type = volumes_[place.volume].facts.type,
                           .subvolume = place.subvolume,
                           .subvolumeId = place.subvolumeId,
                           .reader = reader_},
                          mount);
    }

    bool isNtfs(const GuestPlace& place) const { return volumes_[place.volume].facts.type == "ntfs"; }

    void open(const GuestPlace& place) {
        Opened one{place, {}};
        // NTFS counts as opened without a try. For others a failure is noted at once, and the
        // status it leaves keeps run() from opening the volume again under a made-up name.
        if (const DWORD error = isNtfs(place) ? 0 : mountOf(place, one.mount))
            note(place, volumeStatus::failed,
                 error == ERROR_NOT_SUPPORTED
                     ? "this computer does not know " + volumes_[place.volume].facts.type
                 : volumes_[place.volume].facts.disks > 1 ? "it lies on several disks"
                                                          : systemText(error));
        else
            opened_.push_back(std::move(one));
    }

    // Those that no table names, and that nothing shows which is opened. Copies of a system are none, and one
    // that only holds others stands for those.
    std::vector<std::string> missingSubvolumes(std::size_t volume) {
        FileMount top;
        // In btrfs this is the id of the top-level subvolume, from which the others can be
        // reached, whichever one is the default.
        constexpr char whole[] = "5";
        if (mountOf({volume, "/", {}, whole}, top) != 0) return {};
        std::vector<std::string> names = top.subvolumes(), missing, inside;
        // By index, because names grows within the loop; iterators would not outlive a push_back.
        // The name is copied for the same reason.
        for (std::size_t i = 0; i < names.size(); ++i) {
            const std::string name = names[i];
            FileMount mount;
            std::string text;
            if (top.read(name + "/etc/fstab", text) || mountOf({volume, "/", name}, mount) != 0 ||
                std::ranges::any_of(opened_, [&](const Opened& one) {
                    // When the top itself is opened, its subvolumes are seen within it already, so
                    // none is missing.
                    return one.mount.isSame(mount) || one.mount.isSame(top);
                }))
                continue;
            // Its subvolumes are tried in later rounds with their whole path: "1" within
            // "snapshots" is added as "snapshots/1".
            if (mount.holdsOnlySubvolumes(inside))
                for (const std::string& one : inside) names.push_back(name + '/' + one);
            else
                missing.push_back(name);
        }
        return missing;
    }

    // A volume, or a part of it, that has a table of a machine.
    struct System {
        GuestPlace place;
        // The text of the fstab that was found there.
        std::string table;
        bool isOwn = false;  // which says that this is the root
    };

    // True when the table's entry for "/" leads back to the place that the table was read from.
    // For btrfs the volume alone does not tell, as a snapshot lies on the same one; so the
    // subvolume that the entry names is mounted and compared.
    bool isOwnRoot(const GuestPlace& place, const FileMount& mount, const std::string& table) {
        for (GuestPlace& root : readGuestPlaces(table, std::span(volumes_).subspan(place.volume, 1))) {
            if (root.place != "/") continue;
            // The table was matched with a span of this single volume, so the index in the entry
            // counts from there and is replaced by the real one.
            root.volume = place.volume;
            FileMount named;
            return volumes_[place.volume].facts.type != "btrfs" ||
                   (mountOf(root, named) == 0 && named.isSame(mount));
        }
        return false;
    }

    // What the machine runs from says so itself. Copies and snapshots of it have its table, too, which names
    // another place; only a disk that was copied whole can't be told from it.
    void findPlaces() {
        std::vector<System> systems = findSystems();
        // When no table names its own place, all of them stay as candidates.
        if (std::ranges::any_of(systems, &System::isOwn)) std::erase_if(systems, std::not_fn(&System::isOwn));
        if (systems.empty()) return;
        // Nothing is opened in this case. run() decides by doubt_ what that means for a backup and
        // for people.
        if (systems.size() > 1) {
            doubt_ = "its system may be that of " + volumes_[systems[0].place.volume].name + " or of " +
                     volumes_[systems[1].place.volume].name + ", which is a copy";
            return;
        }
        // First of all, since hasRoot() looks only at the front of opened_. If this fails, opened_
        // stays empty, isThere() finds no place, and the other volumes get folders of their own.
        open(systems.front().place);
        // Takes the places whose volume has no status yet and whose folder exists. isInDoubt() is
        // asked last because it may mark volumes as failed, and so it does that only for places
        // that would be opened otherwise.
        for (const GuestPlace& place : readGuestPlaces(systems.front().table, volumes_))
            if (place.place != "/" && records_[place.volume].VolumeMountStatus.empty() &&
                isThere(place.place) && opened_.size() < mostVolumes && !isInDoubt(place))
                open(place);
    }

    // Of a volume and its copy nobody can tell which one the machine has there: people see both beside each
    // other, and a backup keeps what it has.
    bool isInDoubt(const GuestPlace& place) {
        // A volume on several disks is not held against others here.
        if (volumes_[place.volume].facts.disks > 1) return false;
        bool isDoubtful = false;
        for (const std::size_t other : place.others) {
            vmFileLevelRestoreVolumeData& copy = records_[other];
            if (!copy.VolumeMountStatus.empty() ||
                beginAlike(copy.WindowsPath, records_[place.volume].WindowsPath))
                continue;
            isDoubtful = true;
            if (whom_ != MountedFor::backup) continue;
            const std::string why = place.place + " may be that of " + volumes_[place.volume].name +
                                    " or of " + volumes_[other].name + ", which is a copy";
            // Both get a status, the copy here and the place below, so run() opens neither of
            // them. For people no status is set, and both appear under made-up names.
            copy.VolumeMountStatus = volumeStatus::failed;
            copy.mountErrorText = why;
            note(place, volumeStatus::failed, why);
        }
        return isDoubtful;
    }

    // Collects every place with an fstab, copies included; findPlaces chooses among them. A volume
    // that can't be mounted is passed over without a note: its status stays empty, so run() can
    // still try it and tell why.
    std::vector<System> findSystems() {
        std::vector<System> systems;
        for (std::size_t i = 0; i < volumes_.size(); ++i) {
            FileMount mount;
            const GuestPlace whole{i, "/", {}};
            if (!records_[i].VolumeMountStatus.empty() || isNtfs(whole) || mountOf(whole, mount) != 0)
                continue;
            // The empty one is the volume itself. In btrfs the root is often a subvolume, such as
            // "@", so the folders at the top are tried, too.
            std::vector<std::string> tops = {""};
            if (volumes_[i].facts.type == "btrfs")
                std::ranges::move(mount.folders(), std::back_inserter(tops));
            for (const std::string& top : tops) {
                std::string text;
                // No slash in front: "etc/fstab" for the volume itself, "@/etc/fstab" for a
                // folder.
                if (!mount.read((top.empty() ? top : top + '/') + "etc/fstab", text)) continue;
                System system{{i, "/", top}, std::move(text)};
                FileMount part;
                if (!top.empty() && mountOf(system.place, part) != 0) continue;  // an ordinary folder
                system.isOwn = isOwnRoot(system.place, top.empty() ? mount : part, system.table);
                systems.push_back(std::move(system));
            }
        }
        return systems;
    }

    // In the volume that will lie there.
    bool isThere(const std::string& place) const {
        // From the last opened back, so that the innermost volume decides. With "/" and "/var"
        // opened, "/var/lib" is looked up as "/lib" in "/var", not in the root, whose own folder
        // will be covered.
        for (auto one = opened_.rbegin(); one != opened_.rend(); ++one) {
            const std::string above = one->place.place == "/" ? "" : one->place.place;
            // The added slash keeps "/var" from standing for "/variable". An NTFS volume is not
            // mounted yet and can't be searched, so a place within it counts as not there.
            if (place.starts_with(above + '/'))
                return !isNtfs(one->place) && one->mount.hasFolder(place.substr(above.size()));
        }
        return false;
    }

    // Holds because findPlaces opens the root before anything else.
    bool hasRoot() const { return !opened_.empty() && opened_.front().place.place == "/"; }

    // Names in the root count as well, so that an added folder never covers one of the machine's
    // own.
    bool isTaken(const std::string& name) const {
        return std::ranges::find(added_, name) != added_.end() ||
               (hasRoot() && opened_.front().mount.has(name));
    }

    // What the machine lets others do there is not for the users of this computer.
    DWORD makeTop() {
        // With a root its mount makes the top and takes the added folders along; without one a new
        // folder is mounted and they are made in it. With nothing opened no top is needed, and
        // that is no error.
        if (hasRoot()) return opened_.front().mount.coverTop(added_, folder_, reader_);
        if (opened_.empty()) return 0;
        if (const DWORD error = mountNewFolder(target_ + "/top", folder_, reader_)) return error;
        for (const std::string& name : added_) (void)makeFolder(folder_ + '/' + name);
        return 0;
    }

    // True only for a new folder, as CreateDirectoryW fails for one that exists. rename() relies
    // on this to see that a name is taken.
    static bool makeFolder(const std::string& folder) {
        return CreateDirectoryW(windowsPathOf(folder).c_str(), nullptr);
    }
    static void removeFolder(const std::string& folder) {
        (void)RemoveDirectoryW(windowsPathOf(folder).c_str());
    }

    bool mountNtfs(const std::string& file, const std::string& folder, std::string& why) const {
        // The files are given to the reader. With a group the mask 027 lets it read them, without
        // one 077 leaves them to the user alone. For a backup efs_raw hands out encrypted files as
        // they are stored, for there is no key to read them with.
        const std::string options =
            formatNarrow("ro,nosuid,nodev,uid=%u,gid=%u,umask=%s%s", reader_.user, reader_.group,
                         reader_.group ? "027" : "077", whom_ == MountedFor::backup ? ",efs_raw" : "");
        const DWORD error = mountByProgram(folder, [&](const std::string& spot) {
            return psCmdSucceeds({u"ntfs-3g", u"-o", toUtf16(options), toUtf16(file), toUtf16(spot)}, why);
        });
        // The words of ntfs-3g come first; the system's text fills in only when it said nothing.
        if (error && why.empty()) why = systemText(error);
        return error == 0;
    }

    // "C", "E_Data": as the system on these volumes calls them. Without one they keep their names.
    void nameAsMachine() {
        std::vector<std::string> folders;
        for (const vmFileLevelRestoreVolumeData& record : records_)
            if (record.FileSystemType == "ntfs" && record.VolumeMountStatus == volumeStatus::mounted)
                folders.push_back(record.MountDir);
        std::vector<RegHiveData> letters = lettersIn(findSystemHive(folders));
        // Asked before the loop, which takes entries out: an empty list later on would not mean
        // that no letters were known.
        const bool isKnown = !letters.empty();
        for (std::size_t i = 0; i < volumes_.size(); ++i) {
            vmFileLevelRestoreVolumeData& record = records_[i];
            if (std::ranges::find(folders, record.MountDir) == folders.end()) continue;
            const auto found =
                std::ranges::find(letters, identificationOf(volumes_[i].partition, volumes_[i].start),
                                  &RegHiveData::identification);
            // The machine's registry comes first, then the letter from an earlier mount; 0 means
            // that there is none.
            const char letter = found == letters.end() ? earlierLetterOf(record) : found->letter;
            // An entry is used up by the first volume that fits, so a copy with the same
            // identification does not get the letter as well.
            if (found != letters.end()) letters.erase(found);
            const std::string label = SanitizeLabel(record.VolumeLabel);
            if (letter) record.OriginalMountPoint = letter;
            if (!letter && holdsOnlyStart(record.MountDir)) record.FileSystemType = "SYSTEM";
            // Without a letter the label serves alone, but only if the letters of the machine are
            // known; otherwise the name stays. The parentheses make '_' and the label a string
            // first, as two characters added would be a number.
            const std::string name = !letter         ? (isKnown ? label : "")
                                     : label.empty() ? std::string(1, letter)
                                                     : letter + ('_' + label);
            // A label of one or two dots would lead to the folder itself or the one above.
            if (!name.empty() && name != "." && name != "..") rename(record, folder_ + '/' + name);
        }
    }

    static std::vector<RegHiveData> lettersIn(const std::string& hive) {
        std::error_code error;
        constexpr std::uintmax_t largest = 256 << 20;
        if (hive.empty()) return {};
        // The hive is read into memory whole, so more than 256 MiB are refused. On an error
        // file_size gives the largest number there is, which is refused, too.
        if (std::filesystem::file_size(hive, error) > largest || error) return readDriveLetters({});
        std::ifstream file(hive, std::ios::binary);
        return readDriveLetters({std::istreambuf_iterator(file), {}});
    }

    // Serial number and label must both be the same, and volumes without a serial number never
    // match, for they would all be alike. Only a single character other than "/" is a letter; "/"
    // is the place of a Linux root.
    char earlierLetterOf(const vmFileLevelRestoreVolumeData& record) const {
        for (const vmFileLevelRestoreVolumeData& one : earlier_)
            if (!record.VolumeSerialNumber.empty() && one.VolumeSerialNumber == record.VolumeSerialNumber &&
                one.VolumeLabel == record.VolumeLabel && one.OriginalMountPoint.size() == 1 &&
                one.OriginalMountPoint != "/")
                return one.OriginalMountPoint.front();
        return 0;
    }

    // What a Windows machine begins with, on a volume of its own.
    static bool holdsOnlyStart(const std::string& folder) {
        // With an error code exists() does not throw; what can't be looked at counts as not there.
        std::error_code error;
        return std::filesystem::exists(folder + "/bootmgr", error) &&
               std::filesystem::exists(folder + "/BOOTSECT.BAK", error);
    }

    // What is mounted does not move: it is mounted once more.
    void rename(vmFileLevelRestoreVolumeData& record, const std::string& folder) const {
        // The new mount stands before the old one is ended, so a failure leaves the volume and its
        // record where they were.
        std::string why;
        if (!makeFolder(folder)) return;  // another one has this name
        if (!mountNtfs(record.WindowsPath, folder, why)) return removeFolder(folder);
        (void)endMountLater(record.MountDir);
        removeFolder(record.MountDir);
        record.MountDir = folder;
    }

    void attach(const Opened& one) {
        std::string why;
        if (isNtfs(one.place)) {
            // The place begins with a slash, so it is appended to the folder directly.
            const bool good =
                mountNtfs(records_[one.place.volume].WindowsPath, folder_ + one.place.place, why);
            return note(one.place, good ? volumeStatus::mounted : volumeStatus::failed, why);
        }
        const DWORD error = one.mount.attach(folder_, one.place.place);
        note(one.place, error ? volumeStatus::failed : volumeStatus::mounted, error ? systemText(error) : "");
    }

    // Nothing can be mounted within what another program shows, so each volume lies beside the others.
    std::vector<vmFileLevelRestoreVolumeData> runAsUser() {
        const auto isReadable = [&](const MountableVolume& volume) { return volume.facts.type == "ext4"; };
        // A single ext4 volume is shown in the folder itself; with several, each gets a folder of
        // its own within it.
        const bool isOnly = std::ranges::count_if(volumes_, isReadable) == 1;
        for (std::size_t i = 0; i < volumes_.size(); ++i) {
            if (!records_[i].VolumeMountStatus.empty()) continue;
            GuestPlace place{i, "/", {}};
            if (!isReadable(volumes_[i])) {
                note(place, volumeStatus::failed, "only root can show " + volumes_[i].facts.type);
                continue;
            }
            if (!isOnly) {
                place.place += addName(i, {});
                (void)makeFolder(folder_ + place.place);
            }
            // e2fsck first replays the journal into the file, since fuse2fs mounts it read-only.
            // Its result does not count: whether the volume can be shown is for the mount to say.
            const std::u16string file = toUtf16(records_[i].WindowsPath);
            std::string said;
            (void)psCmdSucceeds({windowsPathOf("/usr/sbin/e2fsck"), u"-p", u"-E", u"journal_only", file},
                                said);
            const bool good = psCmdSucceeds(
                {u"fuse2fs", u"-o", u"ro,fsname=" + file, file, toUtf16(folder_ + place.place)}, said);
            note(place, good ? volumeStatus::mounted : volumeStatus::failed, said);
        }
        return std::move(records_);
    }

    void note(const GuestPlace& place, const char* status, const std::string& why) {
        // A pointer, since it moves on to the new record when the volume is mounted already. That
        // one is built from a copy made beforehand, as records_ may move its elements when it
        // grows.
        vmFileLevelRestoreVolumeData* record = &records_[place.volume];
        // One that has several places has as many records.
        if (record->VolumeMountStatus == volumeStatus::mounted)
            record = &records_.emplace_back(vmFileLevelRestoreVolumeData(*record));
        record->MountDir = place.place == "/" ? folder_ : folder_ + place.place;
        // Added folders are none of the machine's, so they get no original place. The slash in
        // front is cut off for the search, so a place must have one; "/" leaves an empty name,
        // which is never added.
        const bool isAdded = std::ranges::find(added_, place.place.substr(1)) != added_.end();
        record->OriginalMountPoint = isAdded ? "" : place.place;
        record->VolumeMountStatus = status;
        // The first line, or all of it when there is no newline. The trace below has the whole
        // text.
        record->mountErrorText = why.substr(0, why.find('\n'));
        ZAR_TRACE(TR_VMRESTFILE, "%s at %s: %s %s\n", record->WindowsPath, record->MountDir, status, why);
    }

    static constexpr char tooMany[] = "the machine has too many volumes";

    // References to the caller's strings, which must outlive this object.
    const std::string &target_, &folder_;
    const FolderReader reader_;
    const MountedFor whom_;
    const std::vector<vmFileLevelRestoreVolumeData> earlier_;
    // Declared before files_, which takes its size from this member: the constructor's parameter
    // is already moved from by then.
    const std::vector<MountableVolume> volumes_;
    std::size_t shown_ = 0;
    unsigned number_ = 0;  // of the last name that was made up
    std::vector<VolumeFile> files_;
    // Volumes whose file mountOf() has opened, or tried to.
    std::set<std::size_t> isOpen_;
    std::vector<vmFileLevelRestoreVolumeData> records_;
    std::vector<Opened> opened_;      // those above others first
    std::vector<std::string> added_;  // folders that the machine does not have
    std::string doubt_;               // why its root can't be told
};

}  // namespace

// Reads the list beside the volume files, one volume a line, fields divided by tabs. Without the
// list the result is empty. The order of the lines is the order of the volumes everywhere else
// here.
std::vector<MountableVolume> readVolumes(const std::string& target) {
    std::vector<MountableVolume> volumes;
    std::ifstream list(target + "/volumes");
    for (std::string line; std::getline(list, line);) {
        std::istringstream fields(line);
        MountableVolume volume;
        std::string start, kind;
        std::getline(fields, volume.name, '\t');
        std::getline(fields, volume.partition, '\t');
        std::getline(fields, start, '\t');
        std::getline(fields, kind, '\t');
        // The label comes last and takes the rest of the line, so it may have tabs in it.
        std::getline(fields, volume.partitionLabel);
        volume.start = leadingNumber(start, volume.start);
        volume.facts = readFileSystemFacts(target + '/' + volume.name);
        volume.target = target;
        const bool isFileSystem = !volume.facts.type.empty() && volume.facts.type != "unknown";
        // What the file itself shows goes before the list. The list's kind counts only where no
        // known file system was found, as with a part of LVM.
        if (!kind.empty() && !isFileSystem) volume.facts.type = kind;
        volumes.push_back(std::move(volume));
    }
    return volumes;
}

std::vector<vmFileLevelRestoreVolumeData> mountVolumes(const std::string& target,
                                                       std::vector<MountableVolume> volumes,
                                                       const std::string& folder, const FolderReader& reader,
                                                       MountedFor whom,
                                                       std::vector<vmFileLevelRestoreVolumeData> earlier) {
    // The object lives until the end of this expression, so its references to target and folder
    // stay good.
    return Mounting(target, std::move(volumes), folder, reader, whom, std::move(earlier)).run();
}

}  // namespace zar
