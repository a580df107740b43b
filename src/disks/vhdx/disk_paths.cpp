/*
 * Turns a path that was stored on another computer into one that exists here. pathBeside()
 * resolves the text against the folder of the file that names it, without touching the disk;
 * spelledHere() then corrects the case folder by folder, with nameIn() searching each one.
 */
#include "disks/vhdx/disk_paths.h"

#include "base/files/files.h"
#include "base/text/strings.h"
#include "platform/files/directory_reader.h"

namespace zar {
namespace {

// Takes the least of several names that differ only in case, so the listing order doesn't matter.
std::u16string nameIn(const std::u16string& directory, std::u16string_view wanted) {
    DirectoryReader reader;
    if (reader.open(directory)) return {};
    std::u16string best;
    for (DirectoryEntry entry; reader.next(entry);)
        if (StriCmp(entry.name, wanted) == 0 && (best.empty() || entry.name < best)) best = entry.name;
    return best;
}

}  // namespace

std::u16string pathBeside(std::u16string_view file, std::u16string_view text) {
    if (text.starts_with(u"\\\\")) return std::u16string(text);
    const bool isAbsolute = text.size() > 1 && text[1] == u':';
    std::u16string path = isAbsolute ? std::u16string() : std::u16string(file.substr(0, file.rfind(u'\\')));
    while (const auto name = StrTok(text, u"\\")) {
        if (*name == u".") continue;
        const std::size_t last = path.rfind(u'\\');
        // Cuts the last folder; at a bare drive there is none, and ".." is ignored.
        if (*name == u".." && last != npos)
            path.resize(last);
        else if (*name != u"..")
            path.append(path.empty() ? u"" : u"\\").append(*name);
    }
    return path;
}

std::u16string spelledHere(std::u16string_view path) {
    if (psFileExists(path)) return std::u16string(path);
    const std::size_t last = path.rfind(u'\\');
    if (last == npos || last + 1 == path.size()) return {};
    // The folder must be settled first, since nameIn() needs its real spelling to open it.
    const std::u16string directory = spelledHere(path.substr(0, last));
    if (directory.empty()) return {};
    const std::u16string name = nameIn(directory, path.substr(last + 1));
    return name.empty() ? std::u16string() : directory + u"\\" + name;
}

}  // namespace zar
