// From what the platform tells of an object to its attribute record. The scan of a
// directory and the reading of a single object both come through here.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/rc.h"
#include "base/win32_rc.h"
#include "filedata/blocks/security_access.h"
#include "filedata/fs_types.h"
#include "object/attributes.h"
#include "object/file_spec.h"
#include "platform/files/directory_reader.h"

namespace zar {

// attrib_t::mod of entries from which on owner and rights are those that the inode had. Before, whoever could
// write to a file could also write into its backup whose it is.
inline constexpr std::uint8_t levelOfInodes = 1;
// From which on a disk has one number wherever it lies: another one in the mark of names is another disk's.
inline constexpr std::uint8_t levelOfDisks = 2;
// Of attrib_t::flags, and never sent: the file runs with its owner's rights, or is a link of somebody's.
inline constexpr std::uint32_t ownerCounts = 0x20000;

// An object that was reached through a volume alias, and is not the snapshot itself.
SnapshotErrors snapshotErrorsOf(const fileSpec_t& spec);

// What all names of a file have in depAttrib_t::hardLinksHash, by fileSystemNumberOf() and its inode.
std::uint64_t fioMarkOfNames(std::uint64_t fileSystem, std::uint64_t fileIndex);

// Makes the records of objects in one file space.
class RecordMaker {
public:
    // Asks for the type of the file space and for the options in force.
    Rc begin(const fileSpec_t& spec);

    // `name` opens the object, or `open` does where its folder is. A failure
    // means that its security can't be read; the record has everything else then.
    Rc make(std::u16string_view name, const DirectoryEntry& entry, attrib_t& attrib,
            std::u16string_view open = {});

    // For depAttrib_t::changeMark.
    std::uint64_t markOfChange(std::u16string_view name, const DirectoryEntry& entry);
    std::uint64_t markOfFolder(std::u16string_view name, const DirectoryEntry& entry);

private:
    void setSizeAndTimes(const DirectoryEntry& entry, attrib_t& attrib) const;
    Rc readSecurity(std::u16string_view name, const DirectoryEntry& entry, attrib_t& attrib);
    Rc readOfFileSystem(std::u16string_view name, attrib_t& attrib) const;
    void readStreams(std::u16string_view name, const DirectoryEntry& entry, attrib_t& attrib) const;
    std::uint64_t markOfLinkedFile(std::u16string_view name, const DirectoryEntry& entry);
    bool keepsNumbers(std::u16string_view name, const DirectoryEntry& entry);

    FsType fsType_;
    bool streamFormat_ = false;
    bool wantsSecurity_ = false;
    bool isRoot_ = false;
    bool hasStreams_ = false;
    bool wantsDfs_ = false;
    std::uint32_t hsmTag_ = 0;
    std::uint8_t drive_ = 0;
    std::uint64_t begun_ = 0, toLocalTime_ = 0;

    // Most objects of a directory have the same owner, group and mode.
    PosixFacts lastPosix_;
    SecurityFacts lastSecurity_;

    std::uint64_t markedVolume_ = 0;
    bool keepsNumbers_ = false;

    // Of the last file with several names.
    std::uint64_t lastVolume_ = 0, lastFileSystem_ = 0;
};

}  // namespace zar
