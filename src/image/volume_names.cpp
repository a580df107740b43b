#include "image/volume_names.h"

#include <algorithm>
#include <filesystem>
#include <functional>
#include <sstream>
#include <string_view>
#include <system_error>
#include <vector>

#include "base/current.h"
#include "base/text/words.h"
#include "base/trace/trace.h"
#include "object/file_names.h"
#include "platform/files/descriptor.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/volumes/disks/raw_volume.h"
#include "system/paths/unc_names.h"

namespace zar {
namespace {

// What somebody can plug in is told apart from other disks by its device, or by the file that it shows: he
// may have given his file system the number of anybody's. Without blanks.
std::string carrierOf(const std::string& device) {
    std::error_code failed;
    const std::filesystem::path name = std::filesystem::canonical(device, failed).filename();
    std::filesystem::path at = std::filesystem::canonical("/sys/class/block" / name, failed);
    std::string text;
    for (; !failed && at.has_relative_path() && text.empty(); at = at.parent_path()) {
        std::string content;
        if (readWholeFile(at / "loop/backing_file", text) == 0 || readWholeFile(at / "idVendor", text) != 0)
            continue;
        for (const char* const more : {"idProduct", "serial"})
            if (readWholeFile(at / more, content) == 0) text += content;
    }
    return text.empty() ? "inside" : std::to_string(std::hash<std::string>()(text));
}

constexpr char beforeCarrier = '@';

// Of a device's file system; empty for a file.
std::string volumeOn(const std::string& device) {
    RawVolume volume;
    const bool isThere = volume.open(device, RawVolume::Access::read) == 0 && volume.isDevice();
    const std::string uuid = isThere ? volume.uuid() : std::string();
    return uuid.empty() ? uuid : uuid + beforeCarrier + carrierOf(device);
}

std::string_view uuidOf(std::string_view volume) {
    return volume.substr(0, volume.find(beforeCarrier));
}

// Earlier versions have noted no carrier, and neither has who says that a copy goes on.
bool isSame(std::string_view one, std::string_view other) {
    const auto hasAny = [](std::string_view volume) { return uuidOf(volume) == volume; };
    return uuidOf(one) == uuidOf(other) && (one == other || hasAny(one) || hasAny(other));
}

// A line for each volume: what it is known by, and its name.
class Book {
public:
    Book() {
        const Machine* const machine = current<Machine>();
        if (!machine) return;
        file_ = machine->file("image-names");
        std::string content;
        if (readWholeFile(file_, content) != 0) return;
        std::istringstream lines(content);
        for (Entry one; lines >> one.volume && std::getline(lines >> std::ws, one.name);)
            entries_.push_back(one);
    }

    std::string nameOf(std::string_view volume) const {
        const auto found =
            std::ranges::find_if(entries_, [&](const Entry& one) { return isSame(one.volume, volume); });
        return found == entries_.end() ? std::string() : found->name;
    }
    std::string volumeOf(const std::string& name) const {
        const auto found = std::ranges::find(entries_, name, &Entry::name);
        return found == entries_.end() ? std::string() : found->volume;
    }
    const std::string& file() const { return file_; }

    void add(const std::string& volume, const std::string& name) {
        entries_.push_back({volume, name});
        std::string content;
        for (const Entry& one : entries_) content += one.volume + ' ' + one.name + '\n';
        if (const DWORD error = file_.empty() ? 0 : replaceFile(file_, content, 0600))
            ZAR_TRACE(TR_IMAGE, "the name '%s' can't be noted, error %u\n", name, error);
    }

private:
    struct Entry {
        std::string volume, name;
    };
    std::string file_;
    std::vector<Entry> entries_;
};

}  // namespace

std::string imageNameOf(const std::string& device, bool isNew) {
    const std::string volume = volumeOn(device);
    if (volume.empty()) return device;
    const Machine* const machine = current<Machine>();
    // Several images may begin at the same time.
    const Descriptor turn = isNew && machine ? lockOf(machine->file("image-names")) : Descriptor();
    Book book;
    if (const std::string known = book.nameOf(volume); !known.empty())
        // A copy of the whole disk may lie beside it.
        return known == device || !isSame(volumeOn(known), volume) ? known : device;
    if (!isNew) return device;
    std::string name = device;
    for (int number = 1; !book.volumeOf(name).empty(); ++number)  // its folder is always there
        name =
            "/dev/volume-" + std::string(uuidOf(volume)) + (number > 1 ? "-" + std::to_string(number) : "");
    book.add(volume, name);
    return name;
}

std::string namesakeText(const std::string& device) {
    const std::string volume = volumeOn(device), uuid(uuidOf(volume));
    const Book book;
    const std::string other = volume.empty() || !book.nameOf(volume).empty() ? "" : book.nameOf(uuid);
    if (other.empty() || isSame(volumeOn(other), volume)) return {};
    return device + " has the number of another disk, whose images are called " + other +
           ", and gets images of its own. If it has taken that one's place, this lets those go on: sed -i " +
           forShell("s/^" + uuid + beforeCarrier + "[^ ]*/" + uuid + "/") + ' ' + forShell(book.file());
}

std::string deviceOfVolume(const std::string& name) {
    const std::string volume = Book().volumeOf(name);
    if (volume.empty() || isSame(volumeOn(name), volume)) return volume.empty() ? std::string() : name;
    std::error_code error;
    for (const std::string& each : namesIn("/sys/class/block", error))
        if (const std::string device = "/dev/" + each; isSame(volumeOn(device), volume)) return device;
    return {};
}

std::string deviceOfImages(const std::string& name) {
    const std::string device = deviceOfVolume(name);
    return device.empty() ? name : device;
}

std::string deviceOfImages(const fileSpec_t& volume) {
    std::u16string name = fmGetRealFullName(volume);
    // This computer stands for another node, whose volumes are called as its own.
    if (LocalName local; psGetNonUncName(name, local).ok() && local.sameComputer)
        name = std::move(local.path);
    const LinuxPath path(name);  // it fails for a name that no device has now
    return deviceOfImages(path.error() ? typedPathOf(name) : std::string(path.view()));
}

}  // namespace zar
