/*
 * Decides which files of a machine's folder a restore replaces, and refuses when that would touch
 * what belongs to another. isMachineOf() matches a machine that is there with the one in the
 * backup. findReplacedFiles() has Search collect names relative to the folder, from the chains of
 * the disks and from the configuration. It checks them against the files of the other machines,
 * and then looks at what lies where the backup's disks go. A lack of file handles is kept in
 * unread on the way and reported once no conflict has been found.
 */
#include "vm/exported/replaced_files.h"

#include <algorithm>
#include <set>

#include "base/files/files.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/win32_rc.h"
#include "disks/vhdx/disk_chain.h"
#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "vm/exported/codes.h"

namespace zar {
namespace {

bool isDisk(const VhdxFile& file, const DescribedDisk& disk) {
    VhdxGuid identity;
    return identity.Parse(std::string_view(disk.settings.page83Data)) && identity == file.facts().page83;
}

bool isOfCheckpoint(std::u16string_view path) {
    // Without a dot, rfind gives npos, and npos + 1 is 0: the whole path is compared.
    return StriCmp(path.substr(path.rfind(u'.') + 1), u"avhdx") == 0;
}

// For want of file numbers nobody can tell what a disk lies on.
Rc openToLook(DiskChain& chain, const std::u16string& disk, Rc& unread) {
    const Rc rc = chain.open(disk);
    if (rc == TransWin32Err(ERROR_TOO_MANY_OPEN_FILES)) unread = rc;
    return rc;
}

// All files that a disk consists of, and those that it names and that can't be opened as its parents.
std::vector<std::u16string> filesOf(const std::u16string& disk, Rc& unread) {
    // The disk itself comes first, so that it counts even if it can't be opened.
    std::vector<std::u16string> files{disk};
    DiskChain chain;
    const bool isWhole = openToLook(chain, disk, unread).ok();
    for (const auto& file : chain.files()) files.push_back(file->path());
    if (!isWhole && !chain.files().empty())
        for (const auto& [key, path] : chain.files().back()->facts().parent)
            files.push_back(spelledHere(pathBeside(chain.files().back()->path(), path)));
    return files;
}

class Search {
public:
    Search(const FolderMachine& present, const MachineDescription& backup, bool bringsState, Rc& unread)
        : present_(present),
          backup_(backup),
          bringsState_(bringsState),
          unread_(unread),
          begin_(present.folder + u'\\') {}

    FilesBelow run() {
        for (const std::u16string& disk : present_.disks)
            if (DiskChain chain; chain.open(disk).ok()) chains_.push_back(std::move(chain));
        for (const DescribedDisk& disk : backup_.disks) {
            addDisk(disk);
            // One that can't be read any more is replaced by what it was.
            const std::u16string path = begin_ + toUtf16(disk.settings.href);
            if (DiskChain chain; psFileExists(path) && openToLook(chain, path, unread_).failed()) {
                add(path);
                addFiles(chain);
            }
        }
        const std::u16string& configuration = present_.configuration;
        // For web.vmcx these are web.vmcx, web.vmrs and web.xml; web.vmrs is left out unless the
        // backup brings the state.
        for (const std::u16string_view ending : {u".vmcx", u".vmrs", u".xml"})
            if (!configuration.empty() && (bringsState_ || ending != u".vmrs"))
                add(spelledHere(configuration.substr(0, configuration.rfind(u'.')) + std::u16string(ending)));
        return std::move(files_);
    }

private:
    // A copy that somebody has made of a disk has its identity, but not its place. Files of checkpoints come
    // and go: where they were merged, or the machine came back from another backup, the identity has to do.
    void addDisk(const DescribedDisk& saved) {
        const std::u16string place = begin_ + toUtf16(saved.settings.href);
        std::set<std::u16string> alike;
        std::u16string found;
        for (const DiskChain& chain : chains_) {
            if (!isDisk(*chain.files().back(), saved)) continue;
            const std::u16string& base = chain.files().back()->path();
            alike.insert(base);
            if (std::ranges::any_of(chain.files(), [&](const auto& file) { return file->path() == place; }))
                found = base;
        }
        // With copy.vhdx present and disk.vhdx saved, a like identity isn't enough, and nothing is
        // found. With disk.vhdx present and disk_1.avhdx saved, the place is that of a checkpoint,
        // so disk.vhdx is taken, provided that it is the only base with this identity.
        if (found.empty() && alike.size() == 1 && (isOfCheckpoint(place) || isOfCheckpoint(*alike.begin())))
            found = *alike.begin();
        // Several chains can share one base, as checkpoints do, and the files of all of them are
        // added. An empty found matches none.
        for (const DiskChain& chain : chains_)
            if (chain.files().back()->path() == found) addFiles(chain);
    }
    void addFiles(const DiskChain& chain) {
        for (const auto& file : chain.files()) add(file->path());
    }
    void add(const std::u16string& path) {
        // begin_ ends in a backslash, so for C:\vm a file in C:\vm2 stays out. Parents may lie
        // outside the folder, and those aren't replaced.
        if (!path.starts_with(begin_) || !psFileExists(path)) return;
        const std::u16string name = path.substr(begin_.size());
        if (std::ranges::find(files_, name) == files_.end()) files_.push_back(name);
    }

    const FolderMachine& present_;
    const MachineDescription& backup_;
    const bool bringsState_;
    Rc& unread_;
    const std::u16string begin_;
    std::vector<DiskChain> chains_;  // of the disks that are there
    FilesBelow files_;
};

}  // namespace

// Without a configuration it is known by its disks: its identifier is that of its place.
bool isMachineOf(const FolderMachine& present, const MachineDescription& backup) {
    if (StriCmp(present.id, toUtf16(backup.id)) == 0) return true;
    // all_of is true for no disks at all, hence the test for empty. A disk that can't be opened
    // counts as no match, while the backup may have more disks than are present.
    return present.configuration.empty() && backup.configuration.empty() && !present.disks.empty() &&
           std::ranges::all_of(present.disks, [&](const std::u16string& path) {
               VhdxFile file;
               return file.open(path).ok() &&
                      std::ranges::any_of(backup.disks,
                                          [&](const DescribedDisk& disk) { return isDisk(file, disk); });
           });
}

Rc findReplacedFiles(const FolderMachine& present, const std::vector<FolderMachine>& all,
                     const MachineDescription& backup, bool bringsState, FilesBelow& replaced) {
    Rc unread;
    replaced = Search(present, backup, bringsState, unread).run();
    const auto isReplaced = [&](const std::u16string& path) {
        return std::ranges::any_of(
            replaced, [&](const std::u16string& name) { return path == present.folder + u'\\' + name; });
    };
    for (const FolderMachine& other : all) {
        if (other.folder == present.folder) continue;
        for (const std::u16string& disk : other.disks)
            for (const std::u16string& file : filesOf(disk, unread))
                if (isReplaced(file)) {
                    nlPrintf(24478, other.name, typedPathOf(file));
                    return rc::anotherMachine;
                }
    }
    // A conflict found above is certain even if some disk couldn't be read. That there is none can
    // be said only when no disk was left out for want of handles.
    if (unread.failed()) return unread;
    // What is stopped at here has the name of a backup's disk but wasn't recognised as that disk,
    // so it must not be overwritten.
    for (const DescribedDisk& disk : backup.disks) {
        const std::u16string path = present.folder + u'\\' + toUtf16(disk.settings.href);
        if (!psFileExists(path) || isReplaced(path)) continue;
        nlPrintf(24479, typedPathOf(path));
        return rc::anotherMachine;
    }
    return {};
}

}  // namespace zar
