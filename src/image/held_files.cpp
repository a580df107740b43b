#include "image/held_files.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <filesystem>
#include <functional>
#include <set>

#include "backup/walk/earlier_backups.h"
#include "backup/walk/known_objects.h"
#include "base/files/long_path.h"
#include "base/text/dates.h"
#include "base/trace/trace.h"
#include "platform/errors.h"
#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "platform/time.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

constexpr std::string_view goneName = "gone-since-image.";

// "C:\\home", "C:" for the root.
std::u16string placeOf(const std::string& folder) {
    std::u16string place = pathMap().toWindows(folder);
    while (place.ends_with(u'\\')) place.pop_back();
    return place;
}

std::string fileOf(const fileSpec_t& volume, std::string_view kind) {
    const Machine* const machine = current<Machine>();
    const std::string name = std::string(kind) + toUtf8(shortDigest(volume.hl.str().append(volume.ll)));
    return machine ? machine->file(name) : std::string();
}

// Older ones end with the date.
std::string olderListOf(const fileSpec_t& volume, const dsDate& taken) {
    return fileOf(volume, imageListName) + "." + std::to_string(dateToTime(taken));
}
std::string listOf(const fileSpec_t& volume, const ImageMoment& moment) {
    return olderListOf(volume, moment.taken) + "." + std::to_string(moment.firstLater);
}

// An image may fail, and then the one before it counts.
void forgetOldLists(const fileSpec_t& volume) {
    constexpr std::size_t kept = 3;
    const std::string start = fileOf(volume, imageListName) + ".";
    std::error_code error;
    struct List {
        std::uint64_t number = 0;
        std::int64_t taken = 0;
        std::filesystem::path file;
    };
    std::vector<List> lists;
    const std::filesystem::path folder = std::filesystem::path(start).parent_path();
    for (const std::string& file : namesIn(folder, error)) {
        const std::string name = folder / file;
        List list{.file = name};
        const char* const end = name.data() + name.size();
        if (!name.starts_with(start)) continue;
        const char* const dot = std::from_chars(&name[start.size()], end, list.taken).ptr;
        if (dot != end) std::from_chars(dot + 1, end, list.number);
        if (list.taken != 0) lists.push_back(std::move(list));
    }
    std::ranges::sort(lists, std::greater(),
                      [](const List& list) { return std::pair(list.number, list.taken); });
    for (std::size_t i = kept; i < lists.size(); ++i) std::filesystem::remove(lists[i].file, error);
}

void put(std::string& text, auto number) {
    text.append(reinterpret_cast<const char*>(&number), sizeof number);
}
bool take(std::string_view& text, auto& number) {
    if (text.size() < sizeof number) return false;
    std::memcpy(&number, text.data(), sizeof number);
    text.remove_prefix(sizeof number);
    return true;
}

// The first line of the file that tells of deletions.
std::u16string headerOf(const dsDate& taken) {
    return toUtf16("since " + std::to_string(dateToTime(taken))) + u'\0';
}

std::string bytesOf(std::u16string_view text) {
    return {reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t)};
}
std::u16string textOf(std::string_view bytes) {
    std::u16string text(bytes.size() / sizeof(char16_t), u'\0');
    std::memcpy(text.data(), bytes.data(), text.size() * sizeof(char16_t));
    return text;
}

}  // namespace

void HeldFiles::keep(const fileSpec_t& volume, const ImageMoment& moment, const std::string& folder) {
    const std::u16string top = placeOf(folder);
    std::string list;
    std::vector<std::u16string> paths{u""};  // of directories, in the order of the list
    std::vector<std::uint32_t> places{0};
    std::uint32_t count = 0;
    DirectoryEntry root;
    if (readEntry(w32AddLongPathPrefix(top + u'\\'), root) != 0) return;
    // Parts of a btrfs look like volumes of their own; what is mounted of them belongs to it.
    const std::vector<MountedFileSystem> mounts = mountsOf(folder);
    std::set<std::uint64_t> own = {root.volume};
    const auto isOfVolume = [&](std::uint64_t volume, const std::u16string& path) {
        if (own.contains(volume)) return true;
        const LinuxPath place(path);
        const auto isIt = [&](const MountedFileSystem& mount) {
            return mount.device == mounts.front().device && mount.directory == place.view();
        };
        return std::ranges::any_of(mounts, isIt) && own.insert(volume).second;
    };
    for (std::size_t at = 0; at < paths.size(); ++at) {
        DirectoryReader reader;
        DirectoryEntry entry;
        const std::u16string path = paths[at];
        if (reader.open(w32AddLongPathPrefix(top + path + u'\\'), DirectoryReader::Links::refuse) != 0)
            continue;
        while (reader.next(entry)) {
            const bool isDirectory = entry.attributes & FILE_ATTRIBUTE_DIRECTORY &&
                                     !(entry.attributes & FILE_ATTRIBUTE_REPARSE_POINT);
            put(list, entry.fileIndex);
            put(list, steps(entry.changeTime));
            put(list, places[at]);
            put(list, static_cast<std::uint8_t>(isDirectory));
            put(list, static_cast<std::uint16_t>(entry.name.size() * sizeof(char16_t)));
            list += bytesOf(entry.name);
            ++count;
            if (!isDirectory || !isOfVolume(entry.volume, top + path + u'\\' + entry.name))
                continue;  // another volume has its own image
            paths.push_back(path + u'\\' + entry.name);
            places.push_back(count);
        }
    }
    if (const DWORD error = replaceFile(listOf(volume, moment), list, 0600))
        ZAR_TRACE(TR_IMAGE, "the files of an image are not listed: error %u", error);
    forgetOldLists(volume);
}

bool HeldFiles::read(const fileSpec_t& volume, const ImageMoment& moment, std::uint64_t taken) {
    taken_ = moment.taken;
    std::string content;
    const bool isOlder = readWholeFile(listOf(volume, moment), content) != 0;
    if (isOlder && readWholeFile(olderListOf(volume, moment.taken), content) != 0) return false;
    if (isOlder) changedBefore_ = taken;
    std::string_view rest = content;
    std::vector<std::u16string> directories;  // paths of entries; empty for files
    while (!rest.empty()) {
        Entry entry;
        std::uint64_t changeTime = 0;
        std::uint8_t isDirectory = 0;
        std::uint16_t size = 0;
        const bool isWhole = take(rest, entry.fileIndex) && (isOlder || take(rest, changeTime)) &&
                             take(rest, entry.directory) && take(rest, isDirectory) && take(rest, size) &&
                             size <= rest.size() && entry.directory <= entries_.size();
        if (!isWhole) return false;
        entry.isDirectory = isDirectory != 0;
        entry.name = textOf(rest.substr(0, size));
        rest.remove_prefix(size);
        const std::u16string path =
            (entry.directory ? directories[entry.directory - 1] : std::u16string()) + u'\\' + entry.name;
        looks_.emplace(std::hash<std::u16string_view>()(path), Look{entry.fileIndex, changeTime});
        directories.push_back(entry.isDirectory ? path : std::u16string());
        entries_.push_back(std::move(entry));
    }
    return true;
}

bool HeldFiles::holds(std::u16string_view path, std::uint64_t fileIndex, std::uint64_t changeTime) const {
    const auto found = looks_.find(std::hash<std::u16string_view>()(path));
    if (found == looks_.end() || found->second.fileIndex != fileIndex) return false;
    return changedBefore_ != 0 ? changeTime < changedBefore_ : changeTime == found->second.changeTime;
}

std::u16string HeldFiles::pathOf(const Entry& entry) const {
    const std::u16string above = entry.directory ? pathOf(entries_[entry.directory - 1]) : std::u16string();
    return above + u'\\' + entry.name;
}

std::string HeldFiles::goneFrom(const std::string& folder) const {
    const std::u16string top = placeOf(folder);
    std::vector<bool> isGone(entries_.size());
    std::string gone;
    for (std::size_t i = 0; i < entries_.size(); ++i) {
        const Entry& entry = entries_[i];
        const std::u16string path = pathOf(entry);
        bool missing = entry.directory != 0 && isGone[entry.directory - 1];
        DirectoryEntry now;
        if (!missing) {
            const DWORD error = readEntry(w32AddLongPathPrefix(top + path), now);
            const bool isFolder =
                now.attributes & FILE_ATTRIBUTE_DIRECTORY && !(now.attributes & FILE_ATTRIBUTE_REPARSE_POINT);
            missing = error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND ||
                      (!error && isFolder != entry.isDirectory);
        }
        isGone[i] = missing;
        if (missing) gone += bytesOf((entry.isDirectory ? u'd' : u'f') + path + u'\0');
    }
    return gone.empty() ? gone : bytesOf(headerOf(taken_)) + gone;
}

std::string goneListFile(const fileSpec_t& volume) {
    return fileOf(volume, goneName);
}

std::vector<GoneObject> goneObjects(std::string_view content, const dsDate& taken,
                                    std::u16string_view folder) {
    std::vector<GoneObject> objects;
    const std::u16string text = textOf(content), header = headerOf(taken);
    if (!text.starts_with(header)) return objects;
    for (std::size_t at = header.size(); at < text.size();) {
        const std::size_t end = std::min(text.find(u'\0', at), text.size());
        const std::u16string path = std::u16string(folder).append(text, at + 1, end - at - 1);
        const std::size_t name = path.rfind(u'\\');
        if (name != path.npos) objects.push_back({path.substr(0, name), path.substr(name), text[at] == u'd'});
        at = end + 1;
    }
    return objects;
}

}  // namespace zar
