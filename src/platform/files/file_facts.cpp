/*
 * Turns what statx and the extended attributes tell of an object into the Windows facts of a
 * DirectoryEntry, and converts between Unix times and steps of 100 ns. The describe that takes an
 * object gathers status, attribute names and, only if they are listed, the extras; then it hands
 * over to the other describe, which makes no call to the file system for them.
 */
#include "platform/files/file_facts.h"

#include <sys/sysmacros.h>

#include <cerrno>
#include <utility>

#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/links.h"
#include "platform/streams/named_streams.h"
#include "platform/time.h"
#include "platform/volumes/places_of_disks.h"

namespace zar {

// What is below 100 ns is cut off: 1234 ns count as 12 steps, and timespecOf gives back 1200.
std::uint64_t stepsOf(const statx_timestamp& time) {
    return fromUnixSeconds(time.tv_sec) + time.tv_nsec / 100;
}

timespec timespecOf(std::uint64_t steps) {
    const std::int64_t seconds = unixSeconds(steps);
    timespec time = {};
    time.tv_sec = seconds;
    time.tv_nsec = static_cast<long>((steps - fromUnixSeconds(seconds)) * 100);
    return time;
}

// A character device with number 0/0 is how overlayfs marks a deleted name.
bool isWhiteout(const struct statx& facts) {
    return S_ISCHR(facts.stx_mode) && facts.stx_rdev_major == 0 && facts.stx_rdev_minor == 0;
}

bool isWhiteout(const ObjectRef& object) {
    struct statx facts;
    return object.status(facts) == 0 && isWhiteout(facts);
}

bool isLater(const timespec& one, const timespec& other) {
    return std::pair(one.tv_sec, one.tv_nsec) > std::pair(other.tv_sec, other.tv_nsec);
}

void describe(const struct statx& facts, const FileExtras& extras, DirectoryEntry& entry) {
    const std::uint64_t written = stepsOf(facts.stx_mtime);
    entry.attributes = extras.attributes;
    entry.reparseTag = 0;
    // Without a stored creation time the last write stands in for it; the time the file system
    // itself recorded goes to madeTime, or zero if it has none.
    entry.creationTime = fileTime(extras.creationTime ? extras.creationTime : written);
    entry.lastAccessTime = fileTime(stepsOf(facts.stx_atime));
    entry.lastWriteTime = fileTime(written);
    entry.changeTime = fileTime(stepsOf(facts.stx_ctime));
    entry.madeTime = facts.stx_mask & STATX_BTIME ? fileTime(stepsOf(facts.stx_btime)) : FILETIME{};
    entry.size = 0;
    // statx counts blocks of 512 bytes, whatever the block size of the file system.
    entry.allocated = facts.stx_blocks * 512;
    entry.links = facts.stx_nlink;
    entry.fileIndex = facts.stx_ino;
    entry.volume = makedev(facts.stx_dev_major, facts.stx_dev_minor);
    entry.posix = {facts.stx_uid, facts.stx_gid, facts.stx_mode};

    switch (facts.stx_mode & S_IFMT) {
        case S_IFDIR:
            entry.attributes |= FILE_ATTRIBUTE_DIRECTORY;
            break;
        case S_IFLNK:
            entry.attributes |= FILE_ATTRIBUTE_REPARSE_POINT;
            entry.reparseTag = IO_REPARSE_TAG_SYMLINK;
            break;
        case S_IFREG:
            entry.size = facts.stx_size;
            // Whole blocks are missing. Small files may lie in the inode and have none.
            if (entry.size >= 4096 && entry.allocated < (entry.size & ~std::uint64_t{4095}))
                entry.attributes |= FILE_ATTRIBUTE_SPARSE_FILE;
            break;
        case S_IFCHR:
            // A whiteout appears as a reparse point; other character devices fall through and
            // become plain devices.
            if (isWhiteout(facts)) {
                entry.attributes |= FILE_ATTRIBUTE_REPARSE_POINT;
                entry.reparseTag = IO_REPARSE_TAG_LX_CHR;
                break;
            }
            [[fallthrough]];
        default:
            entry.attributes |= FILE_ATTRIBUTE_DEVICE;
    }
    // FILE_ATTRIBUTE_NORMAL is valid only alone, so it is set last, when no other bit is.
    if (entry.attributes == 0) entry.attributes = FILE_ATTRIBUTE_NORMAL;
}

DWORD describe(const ObjectRef& object, DirectoryEntry& entry) {
    struct statx facts;
    if (object.status(facts) != 0) return errorFromErrno(errno);
    std::string names;
    const int failed = readAttributeNames(object, names);
    const AttributeSummary summary = summarizeAttributes(names);
    FileExtras extras;
    if (summary.extras) extras = readExtras(object, S_ISLNK(facts.stx_mode));
    countAsOthers(facts, object);
    describe(facts, extras, entry);
    // If the names could not be listed, nothing is known of the protection, and the entry is not
    // called plain. ENOTSUP is different: there can be no attributes. Extras alone leave an entry
    // plain.
    entry.plainSecurity = !summary.protection && (failed == 0 || failed == ENOTSUP);
    entry.plain = entry.plainSecurity && !summary.streams;
    return 0;
}

void giveFacts(const DirectoryEntry& entry, WIN32_FILE_ATTRIBUTE_DATA& facts) {
    facts.dwFileAttributes = entry.attributes;
    facts.ftCreationTime = entry.creationTime;
    facts.ftLastAccessTime = entry.lastAccessTime;
    facts.ftLastWriteTime = entry.lastWriteTime;
    // A size of 5 GiB is split into 1 and 0x40000000.
    facts.nFileSizeHigh = static_cast<DWORD>(entry.size >> 32);
    facts.nFileSizeLow = static_cast<DWORD>(entry.size);
}

}  // namespace zar
