// Files that hold what volumes would, as folders. Nothing in them can be changed, their programs get no
// rights and their devices are none; but a file itself is written to where a journal has to be replayed.
// Whoever made them has no say here: what they ask for in case of errors is not done.
//
//     VolumeFile volume;
//     DWORD error = volume.open("/run/zarmount/web/disk1p1");
//     FileMount mount;
//     error = volume.mount({.type = "ext4"}, mount);
//     mount.read("etc/fstab", text);                       // nobody else sees it yet
//     error = mount.attach("/mnt/then", "/home");
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/descriptor.h"

namespace zar {

// Who may enter a folder besides root: one user, or the members of one group.
struct FolderReader {
    std::uint32_t user = 0, group = 0;
};

// Calls answer 0 or a Win32 code: ERROR_PRIVILEGE_NOT_HELD where mounts need a right that is not there,
// ERROR_NOT_SUPPORTED for a kind of file system that this computer does not know.
class FileMount {
public:
    // What lies in it. Links lead to nothing outside.
    bool read(const std::string& path, std::string& content) const;
    std::vector<std::string> folders() const;     // at its top
    std::vector<std::string> subvolumes() const;  // the same, of btrfs
    // Whether there is nothing but subvolumes, and folders that lead to them: then these are found.
    bool holdsOnlySubvolumes(std::vector<std::string>& found) const;
    bool isSame(const FileMount& other) const;  // the same subvolume of the same volume
    // With no link on the way.
    bool hasFolder(const std::string& path) const;
    bool has(const std::string& name) const;  // of any kind, at its top

    // Its top is for this reader, whatever it says itself, and has more folders, for others to be mounted on.
    // `spot` is any folder; nobody sees a change there.
    DWORD coverTop(const std::vector<std::string>& names, const std::string& spot,
                   const FolderReader& reader);

    // At a folder, or at one below it that is there: ERROR_PATH_NOT_FOUND when it is not, or is a link.
    DWORD attach(const std::string& place, const std::string& inside = {}) const;

private:
    friend class VolumeFile;
    DWORD letWrite(bool writable) const;
    DWORD changeTop(const std::vector<std::string>& names, const FolderReader& reader) const;
    DWORD coverByLayer(const std::vector<std::string>& names, const std::string& spot,
                       const FolderReader& reader);

    Descriptor mount_;
    std::string file_;
};

class VolumeFile {
public:
    DWORD open(const std::string& file);

    struct How {
        std::string type;              // "ext4"
        std::string subvolume = {};    // of btrfs; empty: the one that it is mounted with
        std::string subvolumeId = {};  // the same by its number
        bool readOnly = true;
        FolderReader reader = {};  // of files without owners
    };
    DWORD mount(const How& how, FileMount& mounted) const;

private:
    std::string file_, device_;
    Descriptor loop_;
};

// A part of a volume that is mounted by itself, as installers do with those of btrfs.
struct SeenPart {
    std::string name;   // "/@home", "/" for all of the volume
    std::string place;  // in the folder of the volume: "/home", "" for that folder
    bool operator==(const SeenPart&) const = default;
};
// What is seen of a volume in the folder where it is mounted, and below; none where that is all of it.
std::vector<SeenPart> partsSeenIn(const std::string& folder);
// Whether something of the volume is mounted elsewhere that is not seen in its folder.
bool isMoreSeenThanIn(const std::string& folder);
// As they travel with an image: a zero behind each name and place.
std::string textOf(const std::vector<SeenPart>& parts);
std::vector<SeenPart> partsIn(std::string_view text);

// What is in the file can be changed, in a folder that only this process's user enters.
class WritableMount : NoCopy {
public:
    ~WritableMount() { (void)end(); }

    // With its parts where they were.
    DWORD open(const std::string& file, const std::vector<SeenPart>& parts = {});
    DWORD end();  // all is in the file then
    const std::string& folder() const { return folder_; }

private:
    DWORD mountParts(const std::vector<SeenPart>& parts);

    VolumeFile volume_;
    std::string folder_;
    std::vector<std::string> mounted_;
};

// Others than root have programs that read a few kinds of volumes for them.
bool maySystemMount();

// An empty folder for this reader, which takes others and is gone when it is unmounted. `name` stands in the
// list of mounts.
DWORD mountNewFolder(const std::string& name, const std::string& place, const FolderReader& reader);

// What a program mounts at a folder that it is given appears at `place`, whatever the names on the way there
// lead to meanwhile. ERROR_GEN_FAILURE when the program has failed.
DWORD mountByProgram(const std::string& place, const std::function<bool(const std::string& folder)>& mount);

// Where a file lies whose path is read as if `top` were the first folder, as it is for whoever wrote the links
// on the way: none leads out of it. If the file itself is a link, it stays one. ERROR_PATH_NOT_FOUND when its
// folder is missing.
DWORD findBelow(const std::string& top, const std::string& path, std::string& found);

// Where volumes of files in this folder are mounted, those first that lie on others. Also when the files
// can't be read any more.
std::vector<std::string> placesOfFilesIn(const std::string& folder);

// ERROR_BUSY while somebody uses what is there.
DWORD endMount(const std::string& place);
// As soon as nobody uses it.
DWORD endMountLater(const std::string& place);

}  // namespace zar
