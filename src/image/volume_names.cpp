#include "image/volume_names.h"

#include <algorithm>
#include <filesystem>
#include <sstream>
#include <system_error>
#include <vector>

#include "base/current.h"
#include "base/trace/trace.h"
#include "object/file_names.h"
#include "platform/files/descriptor.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/volumes/disks/raw_volume.h"

namespace zar {
namespace {

// Of a device's file system; empty for a file.
std::string volumeOn(const std::string& device) {
    RawVolume volume;
    const bool isThere = volume.open(device, RawVolume::Access::read) == 0 && volume.isDevice();
    return isThere ? volume.uuid() : std::string();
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

    std::string nameOf(const std::string& volume) const {
        return valueOf(&Entry::volume, volume, &Entry::name);
    }
    std::string volumeOf(const std::string& name) const {
        return valueOf(&Entry::name, name, &Entry::volume);
    }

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
    std::string valueOf(std::string Entry::*key, const std::string& wanted, std::string Entry::*value) const {
        const auto found = std::ranges::find(entries_, wanted, key);
        return found == entries_.end() ? std::string() : *found.*value;
    }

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
        return known == device || volumeOn(known) != volume ? known : device;
    if (!isNew) return device;
    const bool isTaken = !book.volumeOf(device).empty();
    std::string name = isTaken ? "/dev/volume-" + volume : device;  // its folder is always there
    book.add(volume, name);
    return name;
}

std::string deviceOfVolume(const std::string& name) {
    const std::string volume = Book().volumeOf(name);
    if (volume.empty() || volumeOn(name) == volume) return volume.empty() ? std::string() : name;
    std::error_code error;
    for (const std::string& each : namesIn("/sys/class/block", error))
        if (const std::string device = "/dev/" + each; volumeOn(device) == volume) return device;
    return {};
}

std::string deviceOfImages(const std::string& name) {
    const std::string device = deviceOfVolume(name);
    return device.empty() ? name : device;
}

std::string deviceOfImages(const fileSpec_t& volume) {
    const std::u16string name = fmGetRealFullName(volume);
    const LinuxPath path(name);  // it fails for a name that no device has now
    return deviceOfImages(path.error() ? typedPathOf(name) : std::string(path.view()));
}

}  // namespace zar
