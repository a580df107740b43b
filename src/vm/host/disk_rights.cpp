#include "vm/host/disk_rights.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <optional>

#include "platform/files/descriptor.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/names/fences.h"
#include "platform/security/token.h"
#include "vm/host/disk_files.h"
#include "vm/host/xml_tree.h"
#include "vm/model/codes.h"

namespace zar {

namespace fs = std::filesystem;

namespace {

// What an owner finds there; nothing when they may not read it.
std::optional<struct stat> readBy(const struct stat& owned, const std::string& file) {
    const FilesOfUser as(owned.st_uid, owned.st_gid);
    const Descriptor found(as.isUser() ? ::open(file.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC) : -1);
    struct stat about {};
    if (!found.open() || fstat(found.number(), &about) < 0) return std::nullopt;
    return about;
}

// The first link on the way that somebody else has made, or in a folder of theirs.
std::optional<struct stat> linkOfOthers(const std::string& path) {
    struct stat folder {
    }, about{};
    for (std::size_t end = 0; end != path.npos; folder = about) {
        end = path.find('/', end + 1);
        if (lstat(path.substr(0, end).c_str(), &about) < 0) break;
        if (!S_ISLNK(about.st_mode)) continue;
        if (!isTrusted(about.st_uid)) return about;
        if (!isTrusted(folder.st_uid)) return folder;
        if (stat(path.substr(0, end).c_str(), &about) < 0) break;
    }
    return std::nullopt;
}

// What is there, whatever others put there in this moment: behind their links only what they may read.
std::optional<struct stat> lookAt(const std::string& file, const PlaceToChange& place) {
    if (!place.directory.open()) {
        const std::optional<struct stat> link = linkOfOthers(file);
        if (!link) return std::nullopt;
        return readBy(*link, file);
    }
    struct stat about {};
    const int failed = fstatat(place.directory.number(), place.name.c_str(), &about, AT_SYMLINK_NOFOLLOW);
    if (failed || S_ISLNK(about.st_mode)) return std::nullopt;
    return about;
}

// A qcow2 file may keep its data in another one, which its head names.
bool keepsDataElsewhere(const std::string& image) {
    constexpr std::size_t features = 79;  // the last byte of those that a reader must know
    constexpr char inOtherFile = 4;
    std::array<char, features + 1> head{};
    std::ifstream file(image, std::ios::binary);
    return file.read(head.data(), head.size()) && head[7] >= 3 && (head[features] & inOtherFile);
}

// The names that QEMU takes for a file say more than a path, and may hide one.
bool isPlain(const std::string& name) {
    constexpr std::string_view word = "filename\"";
    const std::size_t first = name.find(word);
    return !name.starts_with("json:") ||
           (first != name.npos && name.find(word, first + 1) == name.npos && name.find('\\') == name.npos);
}

// A device has nodes in several folders.
std::pair<dev_t, ino_t> identityOf(const struct stat& about) {
    return S_ISBLK(about.st_mode) ? std::pair(about.st_rdev, ino_t{}) : std::pair(about.st_dev, about.st_ino);
}

}  // namespace

DiskRights::DiskRights(virConnect* connection) {
    const LibvirtText text(virConnectGetCapabilities(connection));
    const XmlTree tree(text ? text.get() : "");
    for (const XmlNode& model : tree.root()["host"].all("secmodel"))
        if (model["model"].text() == "dac")
            for (const XmlNode& label : model.all("baselabel"))  // "+64055:+64055"
                ofMachines_.insert(static_cast<uid_t>(std::strtoul(label.text().c_str(), nullptr, 10)));
}

bool DiskRights::decidesAlone(uid_t user) const {
    return isTrusted(user) || ofMachines_.contains(user);
}

Rc DiskRights::checkLinks(const std::string& file) const {
    if (placeToChange(file, LastName::followed).directory.open() || errno != EXDEV) return {};
    const std::optional<struct stat> link = linkOfOthers(file);
    return link && readBy(*link, file)
               ? Rc()
               : failure(rc::hostRefused, "a link of another user leads to its disk " + file);
}

Rc DiskRights::check(const MachineDisk& disk) {
    if (geteuid() != 0 || !disk.file.starts_with('/')) return {};
    if (const Rc rc = checkLinks(disk.file); rc.failed()) return rc;
    constexpr std::size_t most = 1000;  // a chain may be a ring
    std::string file = disk.file;
    for (std::size_t i = 0; i < most && !file.empty(); ++i) {
        // Who can put another file in its place, or a link on the way, has a say, too.
        const PlaceToChange place = placeToChange(file, LastName::followed);
        std::error_code error;
        const fs::path folder = fs::read_symlink(fs::path(place.path()).parent_path(), error);
        if (error || ownFolderNear(place.path()) != folder) ofOthers_.insert(disk.target);
        const std::optional<struct stat> found = lookAt(file, place);
        if (!found) return {};  // libvirt tells what is missing
        const struct stat& about = *found;
        checked_.insert(identityOf(about));
        if (!decidesAlone(about.st_uid)) ofOthers_.insert(disk.target);
        if (!S_ISREG(about.st_mode) || disk.format == "raw") return {};
        const std::optional<std::string> name = backingNameIn(file);
        const std::string below = name ? backingPathOf(*name, file) : "";
        if (!decidesAlone(about.st_uid)) {
            const bool isWhole = name && name->empty() && !keepsDataElsewhere(file);
            const bool isTheirs = name && !below.empty() && isPlain(*name) && readBy(about, below);
            if (!isWhole && !isTheirs)
                return failure(rc::hostRefused, "its disk " + file + " lies upon " +
                                                    (below.empty() ? "something" : below) +
                                                    " that the disk's owner may not read");
        }
        file = below;
    }
    return {};
}

bool DiskRights::hasOnlyChecked(const std::vector<MachineDisk>& disks) const {
    return std::ranges::all_of(disks, [&](const MachineDisk& disk) {
        if (!ofOthers_.contains(disk.target)) return true;
        std::vector<std::string> files = disk.below.value_or(std::vector<std::string>());
        files.push_back(disk.file);
        return std::ranges::all_of(files, [&](const std::string& file) {
            struct stat about {};
            return stat(file.c_str(), &about) == 0 && checked_.contains(identityOf(about));
        });
    });
}

bool DiskRights::hasOpenOnlyChecked(const std::string& processFile) const {
    std::string process;
    if (ofOthers_.empty() || readWholeFile(processFile, process) != 0) return true;  // a libvirt of our own
    const std::string files = "/proc/" + std::to_string(std::atoi(process.c_str())) + "/fd/";
    std::error_code error;
    const std::vector<std::string> names = namesIn(files, error);
    return !error && std::ranges::all_of(names, [&](const std::string& name) {
        struct stat link {
        }, about{};
        const bool isRead = lstat((files + name).c_str(), &link) == 0 && link.st_mode & S_IRUSR &&
                            stat((files + name).c_str(), &about) == 0;
        return !isRead || !(S_ISREG(about.st_mode) || S_ISBLK(about.st_mode)) ||
               checked_.contains(identityOf(about));
    });
}

}  // namespace zar
