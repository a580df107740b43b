// Backups of a list of files (system/paths/file_list.h) in place of an operand, for every kind that
// walks over files:
//
//     request.extras.get<FileListRequest>().list = list;
//
// The objects are taken in the order of the list. Those that follow each other on one file space
// share transactions.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "backup/transactions/producer_context.h"
#include "object/file_spec.h"
#include "system/paths/file_list.h"

namespace zar {

struct BackupKind;

struct FileListRequest {
    std::shared_ptr<FileList> list;  // opened

    // What its objects are read from, in place of their file spaces. A step finds that out before the walk.
    struct Snapshot {
        std::u16string fileSpace;
        std::uint32_t handle = 0;
        std::u16string path;
    };
    std::vector<Snapshot> snapshots;

    // Where its objects lie, as the walk has found them: all copies of the request share them.
    std::shared_ptr<std::set<std::uint32_t>> fileSpaces = std::make_shared<std::set<std::uint32_t>>();
};

// The objects that a list names and that are there. Entries that name none are reported.
class ListedObjects {
public:
    ListedObjects(baProducerCtx& ctx, FileList& list) : ctx_(ctx), list_(list) {}

    // On to the next one. A failure is a reason to stop.
    Rc next();
    // Null at the end.
    const fileSpec_t* object() const { return object_ ? &*object_ : nullptr; }

    // Reports the object at hand, or an entry that is none.
    Rc fail(const fileSpec_t& spec, Rc why);
    std::uint32_t failed() const { return failed_; }
    // So far.
    bool areFoldersAlone() const { return hasFolders_ && !hasOthers_; }

private:
    baProducerCtx& ctx_;
    FileList& list_;
    std::optional<fileSpec_t> object_, last_;
    std::uint32_t failed_ = 0;
    bool hasFolders_ = false, hasOthers_ = false;
};

// A part of a request: its walk visits these objects until one is on another file space.
struct ListedPart {
    ListedObjects* objects = nullptr;
};

Rc baWalkFileList(baProducerCtx& ctx, baSpec& spec, BackupKind& kind);

}  // namespace zar
