// attrib_t is what is known of one object apart from its data. A scan reads one
// for every entry, the comparison holds it against the one that the server
// keeps, and restore gives it back to the object. A plain value, copied as such.
// Lists hold millions of them: the order of the members leaves few gaps.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/text/ds_date.h"

namespace zar {

struct MgmtClass;  // of a policy set, src/options/

// Type of the object's file system, as the server stores it.
enum class FsCode : std::uint8_t {
    cdfs = 5,
    dfsNamespace = 7,
    fat = 20,
    hpfs = 21,
    ntfs = 27,
    fat32 = 28,
    unset = 30,
    vorrel = 41,  // the cluster file system
    raw = 47,     // a volume without a file system
    offlineCache = 51,
    refs = 60,
    csvfs = 63,
    unknown = 254,
};

// These carry Windows security, named streams and the other metadata of NTFS.
constexpr bool isNtfsLike(FsCode code) {
    return code == FsCode::ntfs || code == FsCode::vorrel || code == FsCode::refs || code == FsCode::csvfs;
}

// Bits of attrib_t::flags. The lowest six hold the include-exclude decision and its source.
namespace attribFlag {
inline constexpr std::uint32_t decision = 0x7;
inline constexpr std::uint32_t decisionSource = 0x38;
inline constexpr std::uint32_t legacyDependent = 0x40;  // came in an old format: update the server's copy
inline constexpr std::uint32_t unknownFormat = 0x100;
inline constexpr std::uint32_t sparseRanges = 0x400;
inline constexpr std::uint32_t migrState = 0x1800;
inline constexpr std::uint32_t migrated = 0x1000;  // value of migrState: a stub, the data lives elsewhere
inline constexpr std::uint32_t compressed = 0x2000;
inline constexpr std::uint32_t encrypted = 0x8000;
}  // namespace attribFlag

// Bits of attrib_t::flags2.
namespace attribFlag2 {
inline constexpr std::uint32_t realFSInHL = 0x1;
inline constexpr std::uint32_t clientDedup = 0x4;
}  // namespace attribFlag2

// Values and bits of attrib_t::type, a word of 3-bit groups.
namespace objectType {
inline constexpr std::uint16_t kind = 0x7;  // 1 file, 2 directory, 6 not a disk file
inline constexpr std::uint16_t linkKind = 0x38;
inline constexpr std::uint16_t foreignLink = 0x10;  // value of linkKind: a link of another system
inline constexpr std::uint16_t file = 0x249;
inline constexpr std::uint16_t directory = 0x24A;
inline constexpr std::uint16_t notFound = 0x86;
inline constexpr std::uint16_t nameTooLong = 0x1288;  // with its kind
inline constexpr std::uint16_t unmappableName = 0x2000;
inline constexpr std::uint16_t vmFileSystem = 0x600;

constexpr bool isFile(std::uint32_t type) {
    return (type & kind) == 1;
}
constexpr bool isDirectory(std::uint32_t type) {
    return (type & kind) == 2;
}
// A file of another system's backup that leads elsewhere. Links of this one are files: attrib_t::isLink().
constexpr bool isForeignLink(std::uint32_t type) {
    return (type & kind) == 4 || (type & linkKind) == foreignLink;
}
}  // namespace objectType

enum class EncrAlg : std::uint32_t { none = 0, des56 = 1, aes128 = 2, aes256 = 4 };

inline constexpr std::uint64_t markOfNames = std::uint64_t{1} << 63;  // in depAttrib_t::hardLinksHash
inline constexpr std::uint64_t justChanged =
    1;  // in depAttrib_t::changeMark: the next change may look the same

// The Windows-dependent part. Members are named as the attribute dump prints them.
struct depAttrib_t {
    std::uint8_t attribVersion = 10;

    std::uint32_t securityCRC = 0;  // 0: no security read
    std::uint32_t legacySecurityCRC = 0;
    struct {
        std::uint32_t dwOwnerSidSize = 0, dwGroupSidSize = 0, dwDaclSize = 0, dwSaclSize = 0;
    } SDSizes;                        // legacy method
    std::uint32_t dwSecDescSize = 0;  // current method; 0 when SDSizes are used

    std::uint32_t dwFileAttributes = 0;
    std::uint16_t DOW_wr_time = 0, DOW_wr_date = 0;  // last write, DOS form, local time
    std::uint64_t ftCreationTime = 0, ftLastAccessTime = 0, ftLastWriteTime = 0;  // FILETIME values, UTC

    // Stands for the file as its last change has left it, whatever its size and dates say: while it is the
    // same, so is the file. Of a folder: as it was made, whatever has changed since. 0: not known. Records of
    // Macintosh files have the size of a fork in its place.
    std::uint64_t changeMark = 0;
    struct {
        std::uint32_t dwAfpResourceSize = 0, dwAfpAfpInfoSize = 0, dwAfpInfoSize = 0;
        std::uint32_t dwAfpIndIndexSize = 0, dwAfpDesktopSize = 0;
    } AltStreamSizes;  // Macintosh streams
    std::uint32_t bInUTF8 = 0, bDblByteChars = 0;

    std::uint32_t shareCRC = 0;  // 0: not shared
    struct {
        std::uint32_t dwMachNameLen = 0, dwShrNameLen = 0, dwShrBuffLen = 0;
    } ShrSizes;

    std::uint32_t sparseSDBSize = 0;
    std::uint32_t bVolMountPoint = 0;
    std::uint16_t repasrseSDBSize = 0;
    std::uint16_t MSDfsSDBSize = 0;
    std::uint16_t numberOfNamedStreams = 0;
    std::uint32_t bMSDfsJunction = 0;
    std::uint32_t bNTBackupFormat = 0;
    std::uint32_t bContainsSecurity = 0;
    std::uint32_t parvexReparceCRC = 0;
    std::uint64_t totalBackupStreamSize = 0;
    std::uint64_t totalNamedStreamSize = 0;

    std::uint8_t objFileType = 0;
    std::uint8_t objDrive = 0;
    std::array<char, 14> cAlternateFileName{};  // 8.3 name, NUL-terminated

    std::uint64_t vorrelChangeTime = 0;
    // 0: the file has one name. With markOfNames: a number that all its names have. Older records
    // tell how many names there are, and which ones stands in the data.
    std::uint64_t hardLinksHash = 0;

    // Versions 100, 101, 200, 201 and 202 have these bytes, at most
    // specialLimit, in place of everything above.
    static constexpr std::size_t specialLimit = 240;
    std::shared_ptr<const std::vector<std::uint8_t>> special;
};

struct attrib_t {
    std::uint8_t os = 22;
    FsCode fs = FsCode::unset;
    std::uint8_t client = 1;  // 2: stored through the programming interface, without a dependent part
    std::uint16_t type = objectType::file;
    std::uint64_t fileSize = 0;

    // The binding to a management class; sharing the class keeps its policy set alive.
    std::shared_ptr<const MgmtClass> mgmtClass;
    std::uint32_t mcNum = 0;
    std::uint32_t cgNum = 0;

    std::uint32_t flags = 0;  // attribFlag
    EncrAlg encrAlg = EncrAlg::none;
    std::uint32_t flags2 = 0;  // attribFlag2
    std::uint8_t build = 44;   // level of the client that wrote the data
    std::uint8_t mod = 0;
    bool attrOnly = false;  // only the attributes of a stored object are to be updated

    depAttrib_t dep;

    // A symbolic link, or a mount point of Windows: what it leads to is another object's.
    bool isLink() const {
        constexpr std::uint32_t reparsePoint = 0x400;
        return (dep.dwFileAttributes & reparsePoint && dep.bVolMountPoint) || objectType::isForeignLink(type);
    }
};

bool fioAttribIsEncrypted(const attrib_t& attrib);
bool fioIsDepAttribUnusable(const attrib_t& attrib);

// True when a was written later than b.
bool fioCmpWriteTime(const attrib_t& a, const attrib_t& b);

// A time of the record as verbs carry dates, in local time. Without `exact` in
// the two-second steps of DOS times. Nothing for a time that has no date.
enum class AttribTime : std::uint8_t { lastWrite = 1, creation = 2, lastAccess = 3 };
std::optional<dsDate> fioGetAttribDate(const attrib_t& attrib, AttribTime which, bool exact);

// Estimated size of the object's backup data stream in bytes.
std::uint64_t fioCalcStreamSize(const attrib_t& attrib);
// What encryption by the file system adds to a file of this size.
std::uint64_t rawEfsSizeEstimate(std::uint64_t fileSize);

// "D --A ..." for traces.
std::string fioAttribsToText(std::uint32_t fileAttributes);

}  // namespace zar
