/*
 * Opens a virtual disk together with its parents and reads through all of them as if they were one
 * disk. open() goes from child to parent with openParent(), which tries the paths that the child
 * stores and accepts a file only by the identity of its data. files_ then runs from the last child
 * at index 0 down to the base, and readFrom() goes one level deeper wherever a file leaves data to
 * its parent. The path functions at the end find files whose folders or spelling differ here.
 */
#include "disks/vhdx/disk_chain.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "disks/vhdx/codes.h"
#include "platform/errors.h"
#include "platform/files/directory_reader.h"

namespace zar {
namespace {

// This also bounds the recursion of readFrom(), which goes one call deeper for each parent.
constexpr std::size_t longestChain = 256;

// A missing key gives an empty text, so callers can't tell it from an empty value.
std::u16string_view keyOf(const VhdxFacts& facts, std::u16string_view key) {
    const auto found = std::ranges::find(facts.parent, key, [](const auto& row) { return row.first; });
    return found == facts.parent.end() ? std::u16string_view() : found->second;
}

// From the child's folder to the parent, as ".\name" and "..\other\name". Empty across drives.
std::u16string relativePath(std::u16string_view child, std::u16string_view parent) {
    // The index just behind the last backslash that both paths share. For C:\a\b\c.avhdx and
    // C:\a\d\p.vhdx it is 5; the child has one more backslash behind that, so the result is
    // "..\d\p.vhdx". Case counts here: folders spelled differently are taken for different ones.
    std::size_t common = 0;
    for (std::size_t i = 0; i < std::min(child.size(), parent.size()) && child[i] == parent[i]; ++i)
        if (child[i] == u'\\') common = i + 1;
    if (common == 0) return {};
    std::u16string path;
    for (std::size_t i = common; i < child.size(); ++i)
        if (child[i] == u'\\') path += u"..\\";
    return (path.empty() ? u".\\" : path) + std::u16string(parent.substr(common));
}

// Of several names that differ only in case the least one wins, so the result doesn't depend on
// the order in which the directory lists them. A directory that can't be opened gives an empty
// name.
std::u16string nameIn(const std::u16string& directory, std::u16string_view wanted) {
    DirectoryReader reader;
    if (reader.open(directory)) return {};
    std::u16string best;
    for (DirectoryEntry entry; reader.next(entry);)
        if (StriCmp(entry.name, wanted) == 0 && (best.empty() || entry.name < best)) best = entry.name;
    return best;
}

}  // namespace

// The parent is assigned only once a candidate has the right data; after a failure the caller's
// object is as it was.
Rc openParent(const VhdxFile& child, VhdxFile& parent) {
    const VhdxFacts& facts = child.facts();
    std::vector<VhdxGuid> wanted;
    // Either identity will do. If neither can be parsed, the list stays empty, no candidate
    // matches and the result is rc::parentDiskMissing.
    for (const std::u16string_view key : {u"parent_linkage", u"parent_linkage2"})
        if (VhdxGuid id; id.Parse(keyOf(facts, key))) wanted.push_back(id);

    for (const std::u16string_view key : {u"relative_path", u"absolute_win32_path", u"volume_path"}) {
        const std::u16string_view said = keyOf(facts, key);
        if (said.empty()) continue;
        // Disks are copied from other computers: the file may lie beside the child instead.
        const std::size_t name = said.rfind(u'\\') + 1;
        // Without a backslash rfind() gives npos, and adding 1 wraps to 0, so the bare name is
        // then the whole text again.
        for (const std::u16string_view text : {said, said.substr(name)}) {
            const std::u16string path = spelledHere(pathBeside(child.path(), text));
            VhdxFile candidate;
            if (path.empty()) continue;
            const Rc opened = candidate.open(path);
            if (opened == TransWin32Err(ERROR_TOO_MANY_OPEN_FILES)) return opened;  // it may be this one
            // Any other failure only rules out this path; the next one may still lead to the right
            // data.
            if (opened.failed()) continue;
            if (std::ranges::find(wanted, candidate.facts().data) != wanted.end()) {
                parent = std::move(candidate);
                return {};
            }
            ZAR_TRACE(TR_HYPERV_GEN, "%s has changed since %s was made on top of it\n", path, child.path());
        }
    }
    return rc::parentDiskMissing;
}

// Writes keys that openParent() looks for later. The relative path is left out when the two files
// share no folder, and then the absolute one has to do.
std::vector<std::pair<std::u16string, std::u16string>> parentKeys(std::u16string_view child,
                                                                  const VhdxFile& parent) {
    std::u16string linkage = parent.facts().data.bracedText();
    StrLwrAscii(linkage);  // as hosts write it; some tools read nothing else
    std::vector<std::pair<std::u16string, std::u16string>> keys = {{u"parent_linkage", std::move(linkage)}};
    if (std::u16string path = relativePath(child, parent.path()); !path.empty())
        keys.emplace_back(u"relative_path", std::move(path));
    keys.emplace_back(u"absolute_win32_path", parent.path());
    return keys;
}

// The use applies to the child alone; openParent() opens parents with the default. The first file
// joins files_ before it is opened, since the loop and the error paths rely on files_.back().
Rc DiskChain::open(std::u16string_view path, VhdxFile::Use use) {
    files_.clear();
    files_.push_back(std::make_unique<VhdxFile>());
    if (const Rc rc = files_.back()->open(path, use); rc.failed()) return rc;
    while (files_.back()->facts().hasParent) {
        auto parent = std::make_unique<VhdxFile>();
        if (const Rc rc = openParent(*files_.back(), *parent); rc.failed()) return rc;
        const auto isIt = [&](const auto& file) { return file->path() == parent->path(); };
        // Tested before the parent joins, so a chain has at most 256 files. Without the comparison
        // of paths, files that name each other would be opened again and again up to that limit.
        if (files_.size() == longestChain || std::ranges::any_of(files_, isIt)) {
            ZAR_TRACE(TR_HYPERV_GEN, "the chain of %s comes back to %s\n", path, parent->path());
            return rc::ioFailure;
        }
        files_.push_back(std::move(parent));
    }
    return {};
}

// Fills room piece by piece, each piece having one source. If 8192 bytes are wanted and the first
// 512 lie in the parent, the next level fills those 512, and the loop goes on at offset + 512 with
// 7680 left. Reaching the level behind the last file means that a file refers to a parent that
// isn't open.
Rc DiskChain::readFrom(std::size_t level, std::uint64_t offset, std::span<std::uint8_t> room) {
    if (level == files_.size()) return rc::parentDiskMissing;
    VhdxFile& file = *files_[level];
    while (!room.empty()) {
        // A child may be larger than its parent.
        VhdxFile::Piece piece{.length = room.size()};
        if (offset < file.facts().virtualSize) {
            // Held only while the place is looked up, so threads can read file data side by side.
            // It must be released before the recursion below, because a std::mutex can't be locked
            // twice by one thread.
            const std::lock_guard lock(*places_);
            if (const Rc rc = file.pieceAt(offset, room.size(), piece); rc.failed()) return rc;
        }
        const auto part = room.first(piece.length);
        Rc rc;
        switch (piece.source) {
            case VhdxFile::Source::file:
                rc = file.readFile(piece.fileOffset, part);
                break;
            case VhdxFile::Source::zeros:
                std::ranges::fill(part, std::uint8_t{0});
                break;
            case VhdxFile::Source::parent:
                // The offset stays the same, since it counts in the virtual disk and not in a
                // file.
                rc = readFrom(level + 1, offset, part);
                break;
        }
        if (rc.failed()) return rc;
        offset += part.size();
        room = room.subspan(part.size());
    }
    return {};
}

Rc DiskChain::read(std::uint64_t offset, std::span<std::uint8_t> room) {
    // Subtracting avoids an overflow of offset + room.size(). An empty read right at the end is
    // allowed, one byte there is not. size() needs a file in files_, so open() has to come first.
    if (offset > size() || room.size() > size() - offset) return rc::invalidParameter;
    return readFrom(0, offset, room);
}

Rc DiskChain::write(std::uint64_t offset, std::span<const std::uint8_t> bytes) {
    return files_.front()->write(offset, bytes);
}

Rc DiskChain::close() {
    FirstFailure failure;
    // A failure is noted and the loop goes on, so the remaining files are closed as well.
    for (const auto& file : files_) failure.note(file->close());
    return failure.result();
}

// Works on the text alone, without looking at the disk. With C:\vm\child.avhdx and
// "..\disks\base.vhdx" the path starts as C:\vm, ".." cuts it to C:, and the result is
// C:\disks\base.vhdx. Texts that begin with two backslashes come back unchanged.
std::u16string pathBeside(std::u16string_view file, std::u16string_view text) {
    if (text.starts_with(u"\\\\")) return std::u16string(text);
    const bool isAbsolute = text.size() > 1 && text[1] == u':';
    std::u16string path = isAbsolute ? std::u16string() : std::u16string(file.substr(0, file.rfind(u'\\')));
    while (const auto name = StrTok(text, u"\\")) {
        if (*name == u".") continue;
        const std::size_t last = path.rfind(u'\\');
        // A ".." with no folder left to drop matches neither branch and is ignored, so the drive
        // stays.
        if (*name == u".." && last != npos)
            path.resize(last);
        else if (*name != u"..")
            path.append(path.empty() ? u"" : u"\\").append(*name);
    }
    return path;
}

// Tries the exact path first, then settles the folder by recursion before it searches that folder
// for the last name. The recursion ends at a part that exists, or fails at one without a
// backslash.
std::u16string spelledHere(std::u16string_view path) {
    if (psFileExists(path)) return std::u16string(path);
    const std::size_t last = path.rfind(u'\\');
    if (last == npos || last + 1 == path.size()) return {};
    const std::u16string directory = spelledHere(path.substr(0, last));
    if (directory.empty()) return {};
    const std::u16string name = nameIn(directory, path.substr(last + 1));
    return name.empty() ? std::u16string() : directory + u"\\" + name;
}

}  // namespace zar
