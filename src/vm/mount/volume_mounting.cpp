#include "vm/mount/volume_mounting.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>
#include <sstream>

#include "base/text/format.h"
#include "base/trace/trace.h"
#include "platform/names/path_map.h"
#include "platform/text/error_texts.h"
#include "platform/text/text.h"
#include "platform/volumes/file_mount.h"
#include "system/machine/commands.h"
#include "vm/mount/drive_letters.h"

namespace zar {
namespace {

std::string systemText(DWORD error) {
    const std::string_view text = errorText(error);
    return text.empty() ? formatNarrow("error %u", error) : std::string(text);
}

bool runs(std::vector<std::u16string> arguments, std::string& said) {
    ProgramResult result;
    const Rc rc =
        psCmdExecute({.arguments = std::move(arguments), .output = Program::Output::capture}, result);
    said = std::move(result.output);
    return rc.ok() && result.status == 0;
}

class Mounting {
public:
    Mounting(const std::string& target, std::vector<MountableVolume> volumes, const std::string& folder)
        : folder_(folder), volumes_(std::move(volumes)), files_(volumes_.size()) {
        for (const MountableVolume& volume : volumes_) {
            vmFileLevelRestoreVolumeData& record = records_.emplace_back();
            record.WindowsPath = target + '/' + volume.name;
            record.DeviceName = volume.name;
            record.FileSystemType = volume.facts.type;
            record.VolumeLabel = volume.facts.label;
            record.VolumeSerialNumber = volume.facts.uuid;
            const std::string& type = volume.facts.type;
            if (type.empty() || type == "swap") record.VolumeMountStatus = volumeStatus::skipped;
            if (type != "crypto" && type != "dynamic") continue;
            record.VolumeMountStatus = volumeStatus::unsupported;
            record.mountErrorText =
                type == "crypto" ? "it is enciphered" : "it belongs to a dynamic disk of Windows";
        }
    }

    std::vector<vmFileLevelRestoreVolumeData> run() {
        if (!maySystemMount()) return runAsUser();
        findPlaces();
        // Whatever has no place of its own, in the machine's table or in truth.
        std::vector<std::string> names;
        for (std::size_t i = 0; i < volumes_.size(); ++i) {
            const auto isOfThis = [&](const Opened& one) { return one.place.volume == i; };
            if (!records_[i].VolumeMountStatus.empty() || std::ranges::any_of(opened_, isOfThis)) continue;
            names.push_back(formatNarrow("Volume%zu", names.size() + 1));
            open({i, '/' + names.back(), {}});
        }
        makeFolders(names);
        for (Opened& one : opened_) attach(one);
        nameAsMachine();
        return std::move(records_);
    }

private:
    struct Opened {
        GuestPlace place;
        FileMount mount;
    };

    DWORD mountOf(const GuestPlace& place, FileMount& mount) {
        VolumeFile& file = files_[place.volume];
        if (isOpen_.insert(place.volume).second)
            if (const DWORD error = file.open(records_[place.volume].WindowsPath)) return error;
        VolumeFile::How how{volumes_[place.volume].facts.type, place.subvolume, {}};
        if (how.type == "xfs") how.flags = {"nouuid"};  // the same one may be mounted twice
        return file.mount(how, mount);
    }

    bool isNtfs(const GuestPlace& place) const { return volumes_[place.volume].facts.type == "ntfs"; }

    void open(const GuestPlace& place) {
        Opened one{place, {}};
        if (const DWORD error = isNtfs(place) ? 0 : mountOf(place, one.mount))
            note(place, volumeStatus::failed, systemText(error));
        else
            opened_.push_back(std::move(one));
    }

    // The root is the volume that has the machine's table, which tells of the others.
    void findPlaces() {
        for (std::size_t i = 0; i < volumes_.size(); ++i) {
            FileMount mount;
            const GuestPlace whole{i, "/", {}};
            if (!records_[i].VolumeMountStatus.empty() || isNtfs(whole) || mountOf(whole, mount) != 0)
                continue;
            std::vector<std::string> tops = {""};
            if (volumes_[i].facts.type == "btrfs")
                std::ranges::move(mount.folders(), std::back_inserter(tops));
            for (const std::string& top : tops) {
                std::string text;
                if (!mount.read((top.empty() ? top : top + '/') + "etc/fstab", text)) continue;
                open({i, "/", top});
                for (const GuestPlace& place : readGuestPlaces(text, volumes_))
                    if (place.place != "/" && isThere(place.place)) open(place);
                return;
            }
        }
    }

    // In the volume that will lie there.
    bool isThere(const std::string& place) const {
        for (auto one = opened_.rbegin(); one != opened_.rend(); ++one) {
            const std::string above = one->place.place == "/" ? "" : one->place.place;
            if (place.starts_with(above + '/'))
                return !isNtfs(one->place) && one->mount.hasFolder(place.substr(above.size()));
        }
        return false;
    }

    void makeFolders(const std::vector<std::string>& names) {
        if (names.empty()) return;
        if (!opened_.empty() && opened_.front().place.place == "/") {
            if (const DWORD error = opened_.front().mount.addFolders(names, folder_))
                ZAR_TRACE(TR_VMRESTFILE, "no folders for %zu volumes: %s\n", names.size(), systemText(error));
            return;
        }
        std::error_code ignored;
        for (const std::string& name : names)
            std::filesystem::create_directory(folder_ + '/' + name, ignored);
    }

    static bool mountNtfs(const std::string& file, const std::string& folder, std::string& why) {
        return runs({u"ntfs-3g", u"-o", u"ro,nosuid,nodev", toUtf16(file), toUtf16(folder)}, why);
    }

    // "C", "E_Data": as the system on these volumes calls them. Without one they keep their names.
    void nameAsMachine() {
        std::vector<std::string> folders;
        for (const vmFileLevelRestoreVolumeData& record : records_)
            if (record.FileSystemType == "ntfs" && record.VolumeMountStatus == volumeStatus::mounted)
                folders.push_back(record.MountDir);
        const std::string hive = findSystemHive(folders);
        std::error_code error;
        constexpr std::uintmax_t largest = 256 << 20;
        if (hive.empty() || std::filesystem::file_size(hive, error) > largest || error) return;
        std::ifstream file(hive, std::ios::binary);
        std::vector<RegHiveData> letters = readDriveLetters({std::istreambuf_iterator(file), {}});
        file.close();
        if (letters.empty()) return;
        for (std::size_t i = 0; i < volumes_.size(); ++i) {
            vmFileLevelRestoreVolumeData& record = records_[i];
            if (std::ranges::find(folders, record.MountDir) == folders.end()) continue;
            const auto found =
                std::ranges::find(letters, identificationOf(volumes_[i].partition, volumes_[i].start),
                                  &RegHiveData::identification);
            const std::string label = SanitizeLabel(record.VolumeLabel);
            std::string name = label;
            if (found != letters.end()) {
                name = label.empty() ? std::string(1, found->letter) : found->letter + ('_' + label);
                record.OriginalMountPoint = found->letter;
                letters.erase(found);
            }
            if (!name.empty() && name != "." && name != "..") rename(record, folder_ + '/' + name);
        }
    }

    // What is mounted does not move: it is mounted once more.
    static void rename(vmFileLevelRestoreVolumeData& record, const std::string& folder) {
        std::error_code error;
        std::string why;
        if (!std::filesystem::create_directory(folder, error)) return;  // another one has this name
        if (!mountNtfs(record.WindowsPath, folder, why)) {
            std::filesystem::remove(folder, error);
            return;
        }
        (void)endMountLater(record.MountDir);
        std::filesystem::remove(record.MountDir, error);
        record.MountDir = folder;
    }

    void attach(const Opened& one) {
        std::string why;
        if (isNtfs(one.place)) {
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
        const bool isOnly = std::ranges::count_if(volumes_, isReadable) == 1;
        for (std::size_t i = 0, number = 0; i < volumes_.size(); ++i) {
            if (!records_[i].VolumeMountStatus.empty()) continue;
            GuestPlace place{i, "/", {}};
            if (!isReadable(volumes_[i])) {
                note(place, volumeStatus::failed, "only root can show " + volumes_[i].facts.type);
                continue;
            }
            if (!isOnly) {
                place.place = formatNarrow("/Volume%zu", ++number);
                std::error_code ignored;
                std::filesystem::create_directory(folder_ + place.place, ignored);
            }
            const std::u16string file = toUtf16(records_[i].WindowsPath);
            std::string said;
            (void)runs({windowsPathOf("/usr/sbin/e2fsck"), u"-p", u"-E", u"journal_only", file}, said);
            const bool good =
                runs({u"fuse2fs", u"-o", u"ro,fsname=" + file, file, toUtf16(folder_ + place.place)}, said);
            note(place, good ? volumeStatus::mounted : volumeStatus::failed, said);
        }
        return std::move(records_);
    }

    void note(const GuestPlace& place, const char* status, const std::string& why) {
        vmFileLevelRestoreVolumeData* record = &records_[place.volume];
        // One that has several places has as many records.
        if (record->VolumeMountStatus == volumeStatus::mounted)
            record = &records_.emplace_back(vmFileLevelRestoreVolumeData(*record));
        record->MountDir = place.place == "/" ? folder_ : folder_ + place.place;
        record->OriginalMountPoint = place.place;
        record->VolumeMountStatus = status;
        record->mountErrorText = why.substr(0, why.find('\n'));
        ZAR_TRACE(TR_VMRESTFILE, "%s at %s: %s %s\n", record->WindowsPath, record->MountDir, status, why);
    }

    const std::string& folder_;
    const std::vector<MountableVolume> volumes_;
    std::vector<VolumeFile> files_;
    std::set<std::size_t> isOpen_;
    std::vector<vmFileLevelRestoreVolumeData> records_;
    std::vector<Opened> opened_;  // those above others first
};

}  // namespace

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
        std::getline(fields, kind);
        std::from_chars(start.data(), start.data() + start.size(), volume.start);
        volume.facts = readFileSystemFacts(target + '/' + volume.name);
        if (volume.facts.type.empty()) volume.facts.type = kind;
        volumes.push_back(std::move(volume));
    }
    return volumes;
}

std::vector<vmFileLevelRestoreVolumeData> mountVolumes(const std::string& target,
                                                       std::vector<MountableVolume> volumes,
                                                       const std::string& folder) {
    return Mounting(target, std::move(volumes), folder).run();
}

}  // namespace zar
