// Reads a directory entry by entry, each with its complete attribute record. Nothing is
// opened for an ordinary file: its record comes from the listing.
//
//     DirScanPtr scan;
//     DirEntry entry;
//     Rc rc = fioScanBegin({.directory = spec}, scan);
//     while (rc.ok() && (rc = fioScanDirEntry(*scan, entry)).ok()) ...
//     if (rc != rc::finished) ...  // the directory was not read, or not to its end
//
// What can't be read never looks empty. directory_lists.h reads whole directories for a
// backup.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "base/codes.h"
#include "base/text/shared_text.h"
#include "filedata/codes.h"
#include "localdb/codes.h"
#include "object/attributes.h"
#include "object/file_spec.h"
#include "platform/files/folder.h"
#include "system/codes.h"
#include "system/paths/directory_listing.h"

namespace zar {

struct DirEntry {
    SharedText name;  // begins with the delimiter, as fileSpec_t::ll does
    attrib_t attrib;
    // Of anything about it, whatever its dates say; a FILETIME value. 0: not asked for.
    std::uint64_t changeTime = 0;
    std::uint64_t fileIndex = 0;  // its inode, likewise
    // Of a directory: what the scan has seen, and what somebody who sends it holds open.
    Folder::Identity seen{};
    std::weak_ptr<const Folder> folder{};

    enum class State : std::uint8_t {
        good,
        unreadable,   // it exists; of the record only the kind counts
        corrupted,    // likewise
        notFound,     // likewise, though it is listed
        notMounted,   // a directory that went with the file system on it
        excluded,     // by the ExcludeCache
        nameTooLong,  // for the engine or the server
    } state = State::good;

    bool isDirectory() const { return objectType::isDirectory(attrib.type); }
};

// The longest names that the server takes, in bytes of UTF-8; 0 for any.
struct NameLimits {
    std::uint16_t highLevel = 0, lowLevel = 0;
};

struct ScanRequest {
    fileSpec_t directory;                                                  // its path is `hl`
    enum class Names : std::uint8_t { all, matching } names = Names::all;  // `ll`, a name or a pattern
    EntryKinds kinds = EntryKinds::all;
    NameLimits limits = {};
    // The directory may be a link to one. For a name that a person gave: what a walk finds
    // may have been replaced by a link that leads elsewhere.
    bool followLink = false;
    Folder::Identity seen{};  // what the directory above has shown of this one
};

// What the shadow-copy room backs up in its own way, so that a scan leaves it out
// (src/vss/). Without it there is nothing of that kind.
class ExcludeCache {
public:
    virtual ~ExcludeCache() = default;
    virtual bool contains(std::u16string_view path) = 0;
    // All that it leaves out in a folder, as one text: a backup that goes by changes alone can't follow one
    // for which that was another.
    virtual std::u16string allIn(std::u16string_view) { return {}; }
};

class DirScan;
struct DirScanClose {
    void operator()(DirScan* scan) const;
};
using DirScanPtr = std::unique_ptr<DirScan, DirScanClose>;

// Why a directory can't be read:
//     rc::pathNotFound        there is none, and its file space is there
//     rc::fileSystemUnusable  its file space is gone
//     rc::notMounted          the same for one that was mounted there
//     rc::snapshotGone        the same for a snapshot
//     rc::folderReplaced      it is another one than was seen, with other rights
//     rc::accessDenied, rc::nameTooLong, rc::nameInvalid
//     rc::readFailed          anything else
Rc fioScanBegin(const ScanRequest& request, DirScanPtr& scan);

// An entry, rc::finished after the last one, or the reason why the rest can't be read.
Rc fioScanDirEntry(DirScan& scan, DirEntry& entry);

// The whole name of the last entry, the real one while a snapshot is read.
std::u16string_view realPathOf(const DirScan& scan);

// The directory, to open by it what was listed; null for one of a snapshot, whose disk it would keep busy.
FolderPtr folderOf(const DirScan& scan);

// A failure when the directory can't be read.
Rc fioIsDirEmpty(const fileSpec_t& spec, bool& empty);

}  // namespace zar
