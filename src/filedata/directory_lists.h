// Directories as a backup wants them: two sorted lists, each entry bound to its management
// class, with everything told that was left out or could not be read.
//
//     DirEntryList directories;
//     FileEntryList files;
//     const Rc rc = fioGetDirEntries({.scan = {spec}, .rules = policy.rules()}, &directories, &files);
//
// After a failure the directory was not read, or not to its end: what is missing from the
// lists may still be there.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "base/codes.h"
#include "base/trace/event_collector.h"
#include "filedata/directory_scan.h"
#include "localdb/codes.h"
#include "localdb/fs_statistics.h"
#include "object/file_spec.h"
#include "object/packed_attributes.h"
#include "options/policy/policy_binding.h"

namespace zar {

// About 400 bytes an entry.
using DirEntryList = std::vector<std::unique_ptr<DirEntry>>;

// Of files there may be hundreds of thousands in one directory: about 120 bytes each.
struct FileEntryFacts {
    std::uint64_t changeTime = 0, fileIndex = 0;
    DirEntry::State state = DirEntry::State::good;
};
using FileEntry = PackedObject<FileEntryFacts>;
DirEntry entryOf(const FileEntry& file);

inline std::u16string_view nameOf(const DirEntry& entry) {
    return entry.name;
}
inline std::u16string_view nameOf(const FileEntry& file) {
    return file.name();
}

class FileEntryList {
public:
    void add(const DirEntry& entry);

    std::vector<FileEntry::Ptr> entries;

private:
    std::unique_ptr<AttributePacker> packer_;  // of the entries, wherever the list goes
};

struct DirRequest {
    ScanRequest scan;
    BindRulesPtr rules = {};  // none: nothing is excluded or bound
    OperationKind kind = OperationKind::incremental;
    DEventCollector* events = nullptr;    // messages for the server
    DirectoryFigures* figures = nullptr;  // of everything in it
    FolderPtr* folder = nullptr;          // gets the directory, as folderOf() has it
};

// rc::pathNotFound for a directory that does not exist, while its file space is there: what
// the server has of it is gone. Others are those of fioScanBegin. Either list may be
// missing; entries are added behind those that are there, and all are in order (NameOrder).
//
// Directories that EXCLUDE.DIR keeps out are in no list; other excluded objects are, and
// their binding says so. An object that can't be read is listed as unreadable, in both
// lists when nobody knows what it is.
Rc fioGetDirEntries(const DirRequest& wanted, DirEntryList* directories, FileEntryList* files);

// The same lists, entry by entry. Threads may take turns with it.
class DirListing {
public:
    // The lists belong to the caller and stay where they are.
    DirListing(const DirRequest& wanted, DirEntryList* directories, FileEntryList* files);
    // False when the lists are as complete as they can be, and in order.
    bool next();
    Rc result() const { return rc_ == rc::finished ? Rc() : rc_; }

private:
    Rc read();
    bool bind();
    void count() const;

    DirRequest request_;
    DirScanPtr scan_;  // until the end
    DirEntryList* const directories_;
    FileEntryList* const files_;
    DirEntry entry_;
    Rc rc_;
};

// True when a directory has a subdirectory, or any entry at all.
bool fioDoSubdirsExist(const fileSpec_t& directory, EntryKinds kinds = EntryKinds::directories);

}  // namespace zar
