/*
 * Compares files by content, either a restored object with what already has its name or two names
 * with each other. Both entry points join their checks with &&, so the first difference ends the
 * work, and a file that can't be opened or read counts as different. The restore check looks at
 * rights last, because that step may write the wanted security to the object's own file and read
 * it back.
 */
#include "filedata/same_files.h"

#include <algorithm>
#include <memory>
#include <span>
#include <vector>

#include "base/files/long_path.h"
#include "filedata/blocks/named_stream_list.h"
#include "filedata/blocks/security_access.h"
#include "filedata/data_handle.h"
#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/files/object_ref.h"
#include "platform/files/open_file.h"
#include "platform/security/accounts.h"
#include "platform/security/changed_security.h"
#include "system/paths/reparse_points.h"

namespace zar {
namespace {

// Sharing all three kinds of access lets the open succeed while other handles to the file exist.
// READ_CONTROL is there for the security that is read later through the same handle.
FileHandle openToCompare(const std::u16string& name) {
    DWORD error = 0;
    return FileHandle(uc_OpenObject(name, GENERIC_READ | READ_CONTROL, error,
                                    FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE));
}

// What there is of `room` from there on.
std::span<BYTE> readAt(OpenFile& file, std::uint64_t at, std::span<BYTE> room) {
    // `done` starts at 1 only to let the loop in. Short reads are continued at at + count, and a
    // read of 0 bytes is the end of the file, so a result shorter than `room` means that the file
    // ended there.
    std::size_t count = 0;
    for (DWORD done = 1; count < room.size() && done != 0; count += done)
        if (const std::uint64_t next = at + count; !file.readAt(room.subspan(count), done, &next)) return {};
    return room.first(count);
}

bool haveSameData(HANDLE one, HANDLE other) {
    constexpr std::uint64_t most = 256 << 10;
    OpenFile *const first = openFile(one), *const second = openFile(other);
    std::uint64_t size = 0, otherSize = 0;
    // Sizes come first, so files of different length cost no read of their data.
    if (!first || !second || !first->size(size) || !second->size(otherSize) || size != otherSize)
        return false;
    // A file of 600 KiB is compared in pieces of 256, 256 and 88 KiB. For two empty files `length`
    // is 0 and the loop never starts, so they are the same.
    const auto length = static_cast<std::size_t>(std::min(size, most));
    const auto memory = std::make_unique_for_overwrite<BYTE[]>(2 * length);
    const std::span room(memory.get(), length), otherRoom(memory.get() + length, length);
    for (std::uint64_t at = 0; at < size; at += length) {
        const std::span<BYTE> here = readAt(*first, at, room);
        // An empty piece before `size` is reached means a failed read or a file that shrank.
        // Without this test two empty pieces would pass as equal.
        if (here.empty() || !std::ranges::equal(here, readAt(*second, at, otherRoom))) return false;
    }
    return true;
}

bool haveSameStreams(HANDLE one, HANDLE other) {
    BackupStreamInfo streams, others;
    // Named streams are compared by their total size and checksum, not byte by byte.
    return GetNamedStreamInfo(one, streams).ok() && GetNamedStreamInfo(other, others).ok() &&
           streams.namedStreamBytes == others.namedStreamBytes && streams.checksum == others.checksum;
}

// Only root can give a file the owner and all the bits that it had.
bool areSameRights(const std::vector<std::uint8_t>& one, const std::vector<std::uint8_t>& other) {
    constexpr std::uint32_t everyRight = 0777;
    // Without root's full rights only the nine permission bits count: 04755 and 0755 differ in
    // 04000, which the mask drops, while 0644 and 0600 differ in 044 and fail.
    return RunningAsAdministrator() && !WithoutSpecialRights::stands()
               ? one == other
               : ((modeOfSecurity(one) ^ modeOfSecurity(other)) & everyRight) == 0;
}

bool hasItsRights(const DataHandle& object, HANDLE there) {
    std::vector<std::uint8_t> security, kept;
    if (object.security.empty()) return true;
    if (readFileSecurity(there, security)) return false;
    if (areSameRights(security, object.security)) return true;
    // Some disks keep no rights, or others than were asked for: ours gets the same there.
    (void)SetFileSecurityInfo(object.file.get(), object.security);
    // Reading back shows what the disk made of the request, so the result of the call above isn't
    // needed. If 0640 was asked for and both files show 0777, the disk is the cause and they
    // match. If ours did become 0640, the difference is real.
    return readFileSecurity(object.file.get(), kept) == 0 && !areSameRights(kept, object.security) &&
           areSameRights(kept, security);
}

}  // namespace

bool isWhatStandsThere(DataHandle& object) {
    // A link is judged by its reparse data alone, and no file is opened for it.
    if (object.has(FILE_ATTRIBUTE_REPARSE_POINT)) {
        ReparsePoint there;
        return GetReparsePoint(object.openName, there).ok() && there.data == object.reparseData;
    }
    DirectoryEntry entry;
    if (object.create().failed() || readEntry(object.openName, entry) != 0) return false;
    constexpr DWORD ofOtherKind = FILE_ATTRIBUTE_REPARSE_POINT | FILE_ATTRIBUTE_DIRECTORY;
    if (entry.attributes & ofOtherKind) return false;
    // Either side is enough to ask for the comparison: streams counted in the backup, or an entry
    // there that isn't plain.
    const bool hasStreams = object.attrib.dep.numberOfNamedStreams != 0 || !entry.plain;
    const FileHandle there = openToCompare(object.openName);
    return there.isOpen() && (!hasStreams || haveSameStreams(object.file.get(), there.get())) &&
           haveSameData(object.file.get(), there.get()) && hasItsRights(object, there.get());
}

bool areAlike(const std::u16string& one, const std::u16string& other) {
    ReparsePoint link, otherLink;
    // Equal links spare only the comparison of data; security and streams are still checked. If
    // one of them is no link, or the links differ, the data decide.
    const bool isSameLink = GetReparsePoint(one, link).ok() && GetReparsePoint(other, otherLink).ok() &&
                            link.data == otherLink.data;
    const FileHandle first = openToCompare(one), second = openToCompare(other);
    std::vector<std::uint8_t> security, otherSecurity;
    return first.isOpen() && second.isOpen() && readFileSecurity(first.get(), security) == 0 &&
           readFileSecurity(second.get(), otherSecurity) == 0 && security == otherSecurity &&
           haveSameStreams(first.get(), second.get()) &&
           (isSameLink || haveSameData(first.get(), second.get()));
}

}  // namespace zar
