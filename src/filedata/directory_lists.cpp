/*
 * Reads a directory into a list of directories and a packed list of files, with exclusion and
 * binding applied on the way. Each DirListing::next() has read() fetch entries from the scan until
 * one is to be listed; count() sees every fetched entry, bind() only those that are good or not
 * mounted. When the scan ends, by success or failure, next() sorts the lists. `scan_`, `entry_`
 * and `rc_` carry the state between calls without a lock, so calls must not overlap.
 * fioDoSubdirsExist runs a scan of its own and binds nothing.
 */
#include "filedata/directory_lists.h"

#include <algorithm>
#include <new>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/global_rc.h"
#include "base/messages/messages.h"
#include "filedata/object_names.h"
#include "object/file_names.h"
#include "system/machine/file_subsystem.h"

namespace zar {
namespace {

using State = DirEntry::State;

// Whether a directory that EXCLUDE.DIR names stays out of this operation.
bool obeysExcludeDir(OperationKind kind) {
    // For these kinds bind() doesn't ask whether a directory is excluded; it is bound and listed
    // like others.
    constexpr std::uint32_t others[] = {3, 7, 8, 25, 26, 27, 33, 43};
    return std::ranges::find(others, static_cast<std::uint32_t>(kind)) == std::end(others);
}

// This kind is among those above too: its directories are bound without the exclusion check, its
// files not at all.
constexpr OperationKind withoutBindingFiles{33};

// The global return code is raised even when no collector is there to take the message.
void tell(const DirRequest& request, MessageNumber message, std::u16string_view name) {
    const fileSpec_t& directory = request.scan.directory;
    raiseGlobalRC(message);
    if (request.events) request.events->addEvent3(message, fmGetRealFsName(directory), directory.hl, name);
}

void auditExcluded(const DirRequest& request, const DirEntry& entry) {
    const fileSpec_t& directory = request.scan.directory;
    auditLogWrite(nlMsgTextW(1660, fmGetRealFsName(directory), directory.hl, entry.name));
}

void sortByName(const DirRequest& request, auto& list) {
    const NameOrder order(request.scan.directory);
    std::sort(list.begin(), list.end(),
              [&](const auto& a, const auto& b) { return order(nameOf(*a), nameOf(*b)); });
    // Repeated names are dropped only if the order ignores case and psGetCaseSensitiveAware()
    // holds; otherwise both spellings stay.
    if (order.isCaseSensitive() || !psGetCaseSensitiveAware()) return;
    // The server would take two spellings for one object.
    const auto isRepeated = [&](const auto& a, const auto& b) {
        const bool same = order.compare(nameOf(*a), nameOf(*b)) == 0;
        if (same) tell(request, 14045, nameOf(*b));
        return same;
    };
    // std::unique compares neighbours only, so the sort must come first. Of a run of equal names
    // the first stays, and each later one is reported before it goes.
    list.erase(std::unique(list.begin(), list.end(), isRepeated), list.end());
}

}  // namespace

DirEntry entryOf(const FileEntry& file) {
    return {.name = file.name(),
            .attrib = file.attrib(),
            .changeTime = file.changeTime,
            .fileIndex = file.fileIndex,
            .state = file.state};
}

void FileEntryList::add(const DirEntry& entry) {
    // One packer serves all entries of the list; a list that gets no file never makes one.
    if (!packer_) packer_ = std::make_unique<AttributePacker>();
    entries.push_back(FileEntry::make(entry.name, entry.attrib, *packer_,
                                      {entry.changeTime, entry.fileIndex, entry.state}));
}

DirListing::DirListing(const DirRequest& wanted, DirEntryList* directories, FileEntryList* files)
    : request_(wanted), directories_(directories), files_(files) {
    // A missing list narrows the scan, so nothing is read that has nowhere to go. With neither
    // list the second line wins and files are scanned.
    if (!files) request_.scan.kinds = EntryKinds::directories;
    if (!directories) request_.scan.kinds = EntryKinds::files;
}

// Runs before bind(), so excluded entries count as well. Figures only grow, and several listings
// can share them. For a first file with the path "\a\b.txt", the length is 8, the depth 2 and
// `name` becomes "\a\".
void DirListing::count() const {
    if (!request_.figures) return;
    DirectoryFigures& figures = *request_.figures;
    const std::u16string_view path = realPathOf(*scan_);
    figures.longestPath = std::max<std::uint64_t>(figures.longestPath, path.size());
    figures.depth = std::max(figures.depth, static_cast<std::uint32_t>(std::ranges::count(path, u'\\')));
    if (entry_.isDirectory())
        ++figures.directories;
    else if (figures.files++ == 0)
        figures.name = path.substr(0, path.size() - entry_.name.size());
}

// False for an entry that stays out of the backup.
bool DirListing::bind() {
    if (!request_.rules) return true;
    const BindRules& rules = *request_.rules;
    const fileSpec_t& directory = request_.scan.directory;
    const std::u16string_view path = realPathOf(*scan_);
    if (entry_.isDirectory()) {
        const bool excluded =
            obeysExcludeDir(request_.kind) && fioCheckDirEclude(rules, path, directory.objType);
        if (excluded && !directory.keepExcludedDirs) {
            auditExcluded(request_, entry_);
            return false;
        }
        pbDirEntryBind(rules, path, entry_.attrib, request_.kind, directory.objType);
        // Has to follow the binding, which works on the same attributes: a directory kept in spite
        // of its exclusion is listed with the decision bits cleared.
        if (excluded) entry_.attrib.flags &= ~attribFlag::decision;
        return true;
    }
    if (request_.kind == withoutBindingFiles) return true;
    // Set before pbFileBind, which gets the attributes with this type.
    if (directory.space->vmFileSystem) entry_.attrib.type |= objectType::vmFileSystem;
    pbFileBind(rules, path, entry_.attrib, request_.kind, directory.objType);
    // An excluded file is only noted for the audit; it stays in the list with its decision.
    if (rules.auditLevel >= AuditLogging::full && isExcluded(pbDecision(entry_.attrib)))
        auditExcluded(request_, entry_);
    return true;
}

Rc DirListing::read() {
    // The scan begins with the first entry asked for, so a directory that can't be opened shows up
    // in the result of next(), not in the constructor.
    if (!scan_) {
        if (const Rc rc = fioScanBegin(request_.scan, scan_); rc.failed()) return rc;
        const FolderPtr folder = request_.folder ? folderOf(*scan_) : nullptr;
        if (folder) *request_.folder = Folder::areMore(12) ? folder->closed() : folder;
    }
    while (true) {
        if (const Rc rc = fioScanDirEntry(*scan_, entry_); rc.failed()) return rc;
        count();
        switch (entry_.state) {
            case State::good:
            case State::notMounted:
                if (bind()) return {};
                break;
            // Listed without binding, so that the caller learns of them.
            case State::unreadable:
            case State::corrupted:
            case State::notFound:
                return {};
            case State::excluded:
                break;
            case State::nameTooLong:
                tell(request_, 14018, entry_.name);
                break;
        }
    }
}

bool DirListing::next() try {
    if (rc_.failed()) return false;
    if (rc_ = read(); rc_.ok()) {
        // Both facts are taken now because the entry is moved away below. For the same reason the
        // file list, which packs from the entry, comes first; an entry of unknown type goes into
        // both lists.
        const bool unknown = entry_.attrib.type == objectType::notFound;
        const bool isDirectory = entry_.isDirectory();
        if (files_ && !isDirectory) files_->add(entry_);
        if (directories_ && (isDirectory || unknown))
            directories_->push_back(std::make_unique<DirEntry>(std::move(entry_)));
        return true;
    }
    // Reached after a failure too, so even incomplete lists are in order.
    scan_.reset();
    if (directories_) sortByName(request_, *directories_);
    if (files_) sortByName(request_, files_->entries);
    return false;
} catch (const std::bad_alloc&) {
    // An entry is missing now, whoever goes on.
    scan_.reset();
    // Without a failed code here the next call would find no scan, begin a new one and list the
    // entries again.
    rc_ = rc::noMemory;
    return false;
}

Rc fioGetDirEntries(const DirRequest& wanted, DirEntryList* directories, FileEntryList* files) {
    DirListing listing(wanted, directories, files);
    while (listing.next()) {
    }
    return listing.result();
}

// Stops at the first entry that counts, and an unreadable one does. False also comes back when the
// scan can't begin or breaks off before such an entry.
bool fioDoSubdirsExist(const fileSpec_t& directory, EntryKinds kinds) {
    DirScanPtr scan;
    DirEntry entry;
    Rc rc = fioScanBegin({.directory = directory, .kinds = kinds, .followLink = true}, scan);
    while (rc.ok() && (rc = fioScanDirEntry(*scan, entry)).ok())
        if (entry.state != State::excluded && entry.state != State::nameTooLong) return true;
    return false;
}

}  // namespace zar
