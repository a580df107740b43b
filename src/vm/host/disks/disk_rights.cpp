/*
 * Examines the files that a machine's disks lie upon when root works for other users, and passes
 * on the very files it has examined. check() comes first: it walks each chain downwards, notes
 * what it met in checked_ and who has a say in ofOthers_, and keeps the layers of such disks in
 * images_. From these, lend() and give() rewrite the machine's description by way of describe(),
 * and openedName() makes a name for QEMU's tools. The later questions compare files by identity,
 * to find out whether something else was opened after all.
 */
#include "vm/host/disks/disk_rights.h"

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
#include <ranges>
#include <utility>

#include "platform/files/descriptor.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/security/token.h"
#include "vm/host/disks/disk_files.h"
#include "vm/host/disks/made_disks.h"
#include "vm/host/libvirt/connection.h"
#include "vm/host/libvirt/json_text.h"
#include "vm/host/libvirt/xml_tree.h"
#include "vm/model/codes.h"

namespace zar {

namespace fs = std::filesystem;

namespace {

// What an owner finds there; nothing when they may not read it.
Descriptor readBy(const struct stat& owned, const std::string& file) {
    // The owner's rights are taken on for this one open and end with the function.
    const FilesOfUser as(owned.st_uid, owned.st_gid);
    return Descriptor(as.isUser() ? ::open(file.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC) : -1);
}

// The first link on the way that somebody else has made, or in a folder of theirs.
std::optional<struct stat> linkOfOthers(const std::string& path) {
    struct stat folder {
    }, about{};
    // Looks at one more part of the path each round: for /srv/a/disk at /srv, /srv/a, then the
    // whole. `folder` is what the round before found, and zeros, which means root, in the first
    // one.
    for (std::size_t end = 0; end != path.npos; folder = about) {
        end = path.find('/', end + 1);
        if (lstat(path.substr(0, end).c_str(), &about) < 0) break;
        if (!S_ISLNK(about.st_mode)) continue;
        if (!isTrusted(about.st_uid)) return about;
        if (!isTrusted(folder.st_uid)) return folder;
        // Follows the link, so that the next round compares with the folder it leads to and not
        // with the link.
        if (stat(path.substr(0, end).c_str(), &about) < 0) break;
    }
    return std::nullopt;
}

// What is there, whatever others put there in this moment: behind their links only what they may read.
Descriptor lookAt(const std::string& file, const LinuxPath& place) {
    // A path without an error is merely looked at. For any other, the user whose link is on the
    // way must be able to open the file, and without such a link the result is not open.
    if (!place.error()) return Descriptor(place.open(O_PATH));
    const std::optional<struct stat> link = linkOfOthers(file);
    return link ? readBy(*link, file) : Descriptor();
}

// The names that QEMU takes for a file say more than a path, and may hide one, or mean a part of the file.
bool isPlain(const std::string& name) {
    // A json: name passes with exactly one key that ends in filename and none that ends in offset.
    // A backslash is refused because an escaped spelling would slip past this search.
    // {"driver":"qcow2","file":{"driver":"file","filename":"/a"}} after the json: is plain.
    constexpr std::string_view word = "filename\"";
    const std::size_t first = name.find(word);
    return !name.starts_with("json:") || (first != name.npos && name.find(word, first + 1) == name.npos &&
                                          name.find('\\') == name.npos && name.find("offset\"") == name.npos);
}

// Files of these formats lie upon no other one.
bool isWholeFormat(std::string_view format) {
    constexpr std::array<std::string_view, 5> formats = {"raw", "luks", "vdi", "vhdx", "vpc"};
    return std::ranges::find(formats, format) != formats.end();
}

// Others may name files of their own, which QEMU opens by their names. QED has a mark for it, and a whole
// VMDK a text behind its first sector. One without a size is read as a list of such files.
bool isOneFile(const std::string& image, std::string_view format) {
    constexpr std::size_t markOfQed = 16, sizeOfVmdk = 12, sector = 512, longest = 20 * sector;
    // Starts as zeros, so a short or unreadable file fails the tests below instead of leaving old
    // bytes there. The size of a VMDK counts as given when one of bytes 12 to 19 isn't zero.
    std::string head(sector + longest, '\0');
    std::ifstream file(image, std::ios::binary);
    file.read(head.data(), static_cast<std::streamsize>(head.size()));
    if (format == "qed") return head.starts_with("QED") && (head[markOfQed] & 1) == 0;
    const bool hasSize = head.find_first_not_of('\0', sizeOfVmdk) < sizeOfVmdk + sizeof(std::uint64_t);
    return head.starts_with("KDMV") && hasSize && head.find("parentFileNameHint", sector) == head.npos;
}

// A device has nodes in several folders.
std::pair<dev_t, ino_t> identityOf(const struct stat& about) {
    // For a device its own number counts and the inode is left at 0, so two nodes of one disk are
    // equal. Files compare by file system and inode.
    return S_ISBLK(about.st_mode) ? std::pair(about.st_rdev, ino_t{}) : std::pair(about.st_dev, about.st_ino);
}

// The files and disks that a process reads; nothing when that can't be told.
std::optional<std::set<std::pair<dev_t, ino_t>>> openIn(const std::string& process) {
    // atoi stops at the line's end behind the number. A text without a number gives /proc/0, which
    // doesn't exist, and so no answer.
    const std::string files = "/proc/" + std::to_string(std::atoi(process.c_str())) + "/fd/";
    std::error_code error;
    std::set<std::pair<dev_t, ino_t>> open;
    for (const std::string& name : namesIn(files, error)) {
        struct stat link {
        }, about{};
        // The mode of a link in /proc/PID/fd shows how the descriptor was opened: the owner's read
        // bit is set when it can be read from.
        const bool isRead = lstat((files + name).c_str(), &link) == 0 && link.st_mode & S_IRUSR &&
                            stat((files + name).c_str(), &about) == 0;
        if (isRead && (S_ISREG(about.st_mode) || S_ISBLK(about.st_mode))) open.insert(identityOf(about));
    }
    return error ? std::nullopt : std::optional(std::move(open));
}
std::string processFileOf(virDomain* machine) {
    return std::string("/run/libvirt/qemu/") + virDomainGetName(machine) + ".pid";
}

Rc cantOpen(const std::string& file) {
    return failure(rc::hostRefused, "its disk " + file + " can't be opened");
}

}  // namespace

// Learns from libvirt's capabilities as whom machines run. With several labels the last one gives
// user_ and group_, while ofMachines_ collects all the users.
DiskRights::DiskRights(virConnect* connection) {
    const LibvirtText text(virConnectGetCapabilities(connection));
    const XmlTree tree(text ? text.get() : "");
    for (const XmlNode& model : tree.root()["host"].all("secmodel"))
        if (model["model"].text() == "dac")
            for (const XmlNode& label : model.all("baselabel")) {  // "+64055:+64055"
                const std::string ids = label.text();
                user_ = static_cast<uid_t>(std::strtoul(ids.c_str(), nullptr, 10));
                // Without a colon find() gives npos, which plus 1 is 0: the group then gets the
                // same number as the user.
                group_ = static_cast<gid_t>(std::strtoul(ids.substr(ids.find(':') + 1).c_str(), nullptr, 10));
                ofMachines_.insert(user_);
            }
}

bool DiskRights::decidesAlone(uid_t user) const {
    return isTrusted(user) || ofMachines_.contains(user);
}

// Lets a link of another user pass when that user can read the file behind it anyway, as nothing
// is then reached that was closed to them. Other errors on the way, such as a missing file, are
// left to follow().
Rc DiskRights::checkLinks(const std::string& file) const {
    if (LinuxPath(file, Folder::Links::trusted).error() != ERROR_UNTRUSTED_MOUNT_POINT) return {};
    const std::optional<struct stat> link = linkOfOthers(file);
    return link && readBy(*link, file).open()
               ? Rc()
               : failure(rc::hostRefused, "a link of another user leads to its disk " + file);
}

Rc DiskRights::check(const MachineDisk& disk) {
    // Without root's rights there is nothing to lend to others, and a disk without an absolute
    // path is no local file.
    if (geteuid() != 0 || !disk.file.starts_with('/')) return {};
    if (const Rc rc = checkLinks(disk.file); rc.failed()) return rc;
    std::vector<Image> images;
    bool isKnown = true;
    const Rc rc = follow(disk, images, isKnown);
    // When nobody else has a say, or the chain isn't fully understood, the layers are closed here
    // and libvirt goes by the names. Such a disk has no entry in images_, and the functions that
    // use it leave the disk as it is.
    if (rc.failed() || !isKnown || !ofOthers_.contains(disk.target)) return rc;
    if (!areAsTold(disk, images))
        return failure(rc::hostRefused, "its disk " + disk.file +
                                            " lies upon something else than the machine's description says");
    // An empty list is kept as well: it stands for a disk that may be absent, which describe()
    // takes out of the machine.
    images_[disk.target] = std::move(images);
    return {};
}

// libvirt goes by a machine's description, where that tells what its disk lies upon.
bool DiskRights::areAsTold(const MachineDisk& disk, std::vector<Image>& images) {
    if (!disk.below || images.empty()) return true;
    const std::size_t told = disk.below->size();
    // images[0] is the disk itself, so two told layers need at least three images.
    if (told >= images.size()) return false;
    for (std::size_t i = 0; i < told; ++i) {
        Image& image = images[i + 1];
        struct stat open {
        }, named{};
        // Compares identities and not names, as different paths may lead to one file. A layer
        // without a descriptor is a device and is looked up by its name.
        if (stat((image.open.open() ? image.open.path() : image.name).c_str(), &open) < 0 ||
            stat((*disk.below)[i].c_str(), &named) < 0 || identityOf(open) != identityOf(named))
            return false;
        const std::string format = i < disk.formatsBelow.size() ? disk.formatsBelow[i] : "";
        if (format.empty() || format == image.format) continue;
        // Another format than the one found is accepted just for the last layer of a chain that is
        // told whole. What is told as raw there, though it holds qcow2, is then used as raw, and
        // nothing below it counts.
        if (!disk.isToldWhole || i + 1 < told) return false;
        image.format = format;
    }
    // With one layer told and four images found, the disk and that layer stay and the other two
    // are closed.
    if (disk.isToldWhole) images.erase(images.begin() + static_cast<std::ptrdiff_t>(told) + 1, images.end());
    return true;
}

// From the disk down to the file that lies upon no other one; not known are chains that libvirt alone can
// read.
Rc DiskRights::follow(const MachineDisk& disk, std::vector<Image>& images, bool& isKnown) {
    constexpr std::size_t most = 200;  // that libvirt takes; a chain may be a ring
    std::string file = disk.file, format = disk.format;
    for (std::size_t i = 0; i < most && !file.empty(); ++i) {
        // Who can put another file in its place, or a link on the way, has a say, too.
        const LinuxPath place(file, Folder::Links::trusted);
        std::error_code error;
        const fs::path folder = fs::read_symlink(fs::path(place.view()).parent_path(), error);
        // The folder that the file really lies in must itself be the answer of ownFolderNear(). An
        // answer further up, or none, means that somebody else may have a say, and the mark then
        // holds for the whole disk, whatever lies below.
        if (place.error() || error || ownFolderNear(place.c_str()) != folder) ofOthers_.insert(disk.target);
        const Descriptor found = lookAt(file, place);
        struct stat about {};
        if (!found.open() || fstat(found.number(), &about) < 0 || S_ISLNK(about.st_mode)) {
            // The upper layers go too: half a chain must not be handed on.
            images.clear();
            return disk.isAbsent || !ofOthers_.contains(disk.target) ? Rc()  // libvirt tells what is missing
                                                                     : cantOpen(file);
        }
        // Noted before owner and type are judged, since the later comparisons need whatever was
        // met here, also for disks that keep no images.
        checked_.insert(identityOf(about));
        const bool isTheirs = !decidesAlone(about.st_uid), isDevice = S_ISBLK(about.st_mode);
        if (isTheirs) ofOthers_.insert(disk.target);
        if (!S_ISREG(about.st_mode) && !isDevice)
            return ofOthers_.contains(disk.target) ? cantOpen(file) : Rc();

        const std::string itself = found.path();
        // Just the uppermost layer is written to by the machine; those below are opened to be
        // read.
        const int access = i == 0 && !disk.isReadOnly ? O_RDWR : O_RDONLY;
        // A device gets the name of its real node and no descriptor. describe() and openedName()
        // take a layer that isn't open for a device, which holds because a plain file that can't
        // be opened either ends the walk or clears `isKnown`, and its images are then not kept.
        Image& image =
            images.emplace_back(isDevice ? fs::read_symlink(itself, error).string() : file, format);
        if (!isDevice) image.open = Descriptor(::open(itself.c_str(), access | O_CLOEXEC));
        if (!isDevice && !image.open.open()) {
            // EACCES is not a refusal yet: `isKnown` turns false and the chain is left to libvirt,
            // which may have rights there that root lacks.
            if (errno != EACCES && ofOthers_.contains(disk.target)) return cantOpen(file);
            isKnown = false;  // on a server that gives root no rights
        }
        if (isWholeFormat(format)) return {};
        if (format == "vmdk" || format == "qed") {
            if (isOneFile(itself, format)) return {};
            isKnown = false;
            if (!ofOthers_.contains(disk.target)) return {};
            return failure(rc::hostRefused, "its disk " + file +
                                                " needs other files, which somebody could exchange; "
                                                "'qemu-img convert' makes one file of them");
        }

        const std::optional<std::string> name = backingNameIn(itself);
        const std::string below = name ? backingPathOf(*name, file) : "";
        // The owner of a layer can write any name into its header. So that this opens nothing new
        // to them, the name must be plain and lead to a file that they can read themselves, and
        // the data may not lie in yet another file.
        if (isTheirs) {
            const bool isWhole = name && name->empty();
            const bool isReadable = name && !below.empty() && isPlain(*name) && readBy(about, below).open();
            if ((!isWhole && !isReadable) || keepsDataElsewhere(itself))
                return failure(rc::hostRefused, "its disk " + file + " lies upon " +
                                                    (below.empty() ? "something" : below) +
                                                    " that the disk's owner may not read");
        }
        // Reached with layers of other formats, or with names that can't be resolved to one file.
        // The walk goes on, to check what can be read, but its images won't be used.
        if ((format != "qcow2" && format != "qcow") || !name ||
            (!name->empty() && (below.empty() || !isPlain(*name))))
            isKnown = false;
        format = backingFormatIn(itself);
        // Without a stated format QEMU would guess it from the content, and who writes a raw disk
        // could put a header there that names another file.
        if (isTheirs && !below.empty() && !isWholeFormat(format) && format != "qcow2")
            return failure(rc::hostRefused, "its disk " + file + " must say that " + below +
                                                " is raw or qcow2, with 'qemu-img rebase -u -F FORMAT -b " +
                                                below + ' ' + file + "'");
        file = below;
    }
    // A name is left over when 200 layers were not enough, as in a ring where a lies upon b and b
    // upon a.
    return file.empty() ? Rc() : cantOpen(file);
}

// As the files that were checked; `hand` tells libvirt how it gets one that is open.
Rc DiskRights::describe(const XmlNode& machine, auto hand) const {
    for (XmlNode disk : machine["devices"].all("disk")) {
        const std::string target = disk["target"].get("dev");
        const auto found = images_.find(target);
        if (found == images_.end()) continue;
        const std::vector<Image>& images = found->second;
        if (images.empty()) {  // it starts without it
            disk.remove();
            continue;
        }
        XmlNode layer = disk;
        for (const Image& image : images) {
            if (&image != &images.front()) {
                layer = layer.made("backingStore");
                layer.made("format").set("type", image.format);
            }
            XmlNode source = layer.made("source");
            // What pointed to the old source would contradict the new type, so it goes before the
            // one fitting attribute is set.
            for (const char* const word : {"file", "dev", "pool", "volume", "mode", "startupPolicy"})
                source.remove(word);
            layer.set("type", image.open.open() ? "file" : "block");
            source.set(image.open.open() ? "file" : "dev", image.name);
            if (!image.open.open()) continue;
            const std::string group = target + '-' + std::to_string(&image - images.data());
            if (const Rc rc = hand(source, image.open.number(), group); rc.failed()) return rc;
        }
        // An empty backingStore tells libvirt that the chain ends here, so that it doesn't look
        // into the last file's header for more.
        layer["backingStore"].remove();
        layer.add("backingStore");  // no more
    }
    return {};
}

// While the machine starts: as long as the lender is open, libvirt keeps them.
Rc DiskRights::lend(Connection& lender, virConnect* connection, const XmlNode& machine) {
    if (images_.empty() || LIBVIR_VERSION_NUMBER < 9000000) return {};  // older ones take names only
    const LibvirtText address(virConnectGetURI(connection));
    if (const Rc rc = lender.open(address ? address.get() : ""); rc.failed()) return rc;
    // Descriptors belong to the connection they are associated on, so the machine is looked up
    // again through the lender.
    const Domain borrower(virDomainLookupByUUIDString(lender.get(), machine["uuid"].text().c_str()));
    if (!borrower) return failure();
    // From here on hasOnlyChecked() passes over these disks, as their names no longer decide what
    // is opened.
    areLent_ = true;
    return describe(machine, [&](XmlNode source, [[maybe_unused]] int file, const std::string& group) {
#if LIBVIR_VERSION_NUMBER >= 9000000
        if (virDomainFDAssociate(borrower.get(), group.c_str(), 1, &file, 0) < 0) return failure();
#endif
        // The name in the source element is how libvirt finds the descriptor that was associated
        // under it.
        source.set("fdgroup", group);
        return Rc();
    });
}

// libvirt would give what it finds by the name to the machine's user, and can't start a machine again that it
// has saved with open files.
bool DiskRights::give(const XmlNode& machine) const {
    if (images_.empty()) return false;
    for (const XmlNode& label : machine.all("seclabel"))
        if (label.get("model") == "dac") return true;  // it has a user of its own
    (void)describe(machine, [&](XmlNode source, int file, const std::string&) {
        struct stat about {};
        // A file with a second name is left out, because the change of owner would reach whatever
        // uses that name as well. So are files of users for whom decidesAlone() says no.
        const bool isOurs = fstat(file, &about) == 0 && decidesAlone(about.st_uid) && about.st_nlink == 1;
        if (!isOurs || source["seclabel"]) return Rc();
        (void)fchown(file, user_, group_);  // what shows a backup lets everybody read
        source.add("seclabel").set("model", "dac").set("relabel", "no");
        return Rc();
    });
    return true;
}

// Builds the name from the lowest layer up, each round wrapping what is there as the backing of
// the next. A qcow2 disk upon a raw one gives driver qcow2 with a backing of driver raw. The paths
// lead into this process's descriptors, so this object must live until the tool has opened them.
std::string DiskRights::openedName(const std::string& target) const {
    const auto found = images_.find(target);
    if (found == images_.end() || found->second.empty()) return "";
    std::string json = "null";
    for (const Image& image : std::views::reverse(found->second)) {
        const std::string file = image.open.open() ? "/proc/" + std::to_string(getpid()) + "/fd/" +
                                                         std::to_string(image.open.number())
                                                   : image.name;
        // A lowest layer of a format that could have a backing gets null for it, which keeps QEMU
        // from following the name in its header.
        json = R"({"driver":)" + quotedJson(image.format) + R"(,"file":{"driver":")" +
               (image.open.open() ? "file" : "host_device") + R"(","filename":)" + quotedJson(file) + '}' +
               (isWholeFormat(image.format) ? "" : R"(,"backing":)" + json) + '}';
    }
    return "json:" + json;
}

bool DiskRights::isExchanged(const MachineDisk& disk) const {
    const auto found = images_.find(disk.target);
    return found != images_.end() && !found->second.empty() &&
           zar::isExchanged(disk.file, found->second.front().open);
}

// To be asked after check(), about names that may have changed since. A file that is gone counts
// as not checked, and so do the layers told in the description when they were not met on the walk.
bool DiskRights::hasOnlyChecked(const std::vector<MachineDisk>& disks) const {
    return std::ranges::all_of(disks, [&](const MachineDisk& disk) {
        if (!ofOthers_.contains(disk.target) || (areLent_ && images_.contains(disk.target))) return true;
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
    const auto open = openIn(process);
    // The process may have fewer files open than were checked, but no others. includes() needs
    // both sides in the same order, which openIn() provides with its set. Files that can't be
    // listed mean no.
    return open && std::ranges::includes(checked_, *open);
}
bool DiskRights::hasOpenOnlyChecked(virDomain* machine) const {
    return hasOpenOnlyChecked(processFileOf(machine));
}

// The opposite question: whether the machine has all the files that were kept open for it. Devices
// are passed over, as they have no descriptor here, and without a readable process file the answer
// is yes.
bool DiskRights::hasOpenAllGiven(virDomain* machine) const {
    std::string process;
    if (readWholeFile(processFileOf(machine), process) != 0) return true;
    const auto open = openIn(process);
    return open && std::ranges::all_of(images_, [&](const auto& disk) {
               return std::ranges::all_of(disk.second, [&](const Image& image) {
                   struct stat about {};
                   return !image.open.open() ||
                          (fstat(image.open.number(), &about) == 0 && open->contains(identityOf(about)));
               });
           });
}

}  // namespace zar
