/*
 * Keeps files out of a restore when the folder they would come into may be open to somebody whom
 * the folder of their time had shut out. noteFolders() collects the listed versions of folders
 * whose rights have changed, folderOfThen() finds the version that belongs to a file's date, and
 * leaveOut() compares that version's rights with the folder at the destination. The rights are
 * read from the server by a small restore of their own, once for each such version, which is why
 * the files are grouped by version first.
 */
#include "restore/former_folders.h"

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/files/long_path.h"
#include "filedata/codes.h"
#include "object/file_names.h"
#include "platform/files/files.h"
#include "platform/security/accounts.h"
#include "platform/security/changed_security.h"
#include "restore/batches.h"
#include "restore/object_questions.h"
#include "restore/reading.h"
#include "session/session.h"

namespace zar {
namespace {

using Security = std::vector<std::uint8_t>;

// Takes what a folder's entry says of its rights. No folder is made.
class RightsPlace final : public ReadPlace {
public:
    explicit RightsPlace(Security& security) : ReadPlace(nullptr), security_(security) {}

    Rc open(const restListEntry& entry, OpenMode mode) override {
        // The entry is shown to the base class as a plain file: both the type and the attribute
        // bit say otherwise, so both are changed, in a copy.
        restListEntry file = entry;
        file.attrib.type = objectType::file;
        file.attrib.dep.dwFileAttributes &= ~FILE_ATTRIBUTE_DIRECTORY;
        return ReadPlace::open(file, mode);
    }
    Rc close(bool& stands) override {
        const Rc rc = ReadPlace::close(stands);
        // The rights go into the caller's vector, which must outlive this object. They are taken
        // even when closing failed; the code returned tells of that.
        security_ = fioSecurityOf(*stream_);
        return rc;
    }

private:
    Security& security_;
};

class FormerFolders {
public:
    explicit FormerFolders(restoreObj& restObj) : restObj_(restObj), list_(restObj.list) {}

    Rc leaveOut() {
        noteFolders();
        if (folders_.empty()) return {};
        std::map<std::size_t, std::vector<std::size_t>> filesOf;  // by the version of their folder
        for (std::size_t i = 0; i < list_.count(); ++i) {
            if (list_.isIgnored(i)) continue;
            const restListEntry file = list_.entry(i);
            if (file.isDirectory()) continue;
            std::u16string path(file.hl);
            // Every folder above the file is looked up, not only its own: for \a\b these are \a\b
            // and \a. A file can therefore be noted under several versions.
            for (; !path.empty(); path.resize(path.rfind(u'\\')))
                if (const Version* const folder = folderOfThen(file, path))
                    filesOf[folder->place].push_back(i);
        }
        for (const auto& [folder, files] : filesOf)
            if (const Rc rc = leaveOut(list_.entry(folder), files); rc.failed()) return rc;
        return {};
    }

private:
    // Rights are compared by the size and checksum of their description, which the list already
    // holds, so nothing has to be read from the server to see a change.
    struct Version {
        std::size_t place;  // in the list
        std::uint64_t id;
        std::pair<std::uint32_t, std::uint32_t> rights;
        dsDate ended;
    };

    // Those whose rights have changed, the newest first.
    void noteFolders() {
        for (std::size_t i = 0; i < list_.count(); ++i) {
            // Ignored folders are noted as well: they aren't restored, but still tell what rights
            // held when.
            if (!list_.isDirectory(i)) continue;
            const restListEntry folder = list_.entry(i);
            folders_[std::u16string(folder.hl).append(folder.ll)].push_back(
                {i,
                 folder.versId,
                 {folder.attrib.dep.dwSecDescSize, folder.attrib.dep.securityCRC},
                 folder.ended});
        }
        // Both the erasing below and folderOfThen() take the front for the newest, so the sorting
        // comes first.
        for (auto& [path, versions] : folders_) std::ranges::sort(versions, std::greater(), &Version::id);
        std::erase_if(folders_, [](const auto& folder) {
            const auto hasNewestRights = [&](const Version& one) {
                return one.rights == folder.second.front().rights;
            };
            return std::ranges::all_of(folder.second, hasNewestRights);
        });
    }

    // The oldest that was still there when the file came; null for one with the rights of the newest.
    const Version* folderOfThen(const restListEntry& file, const std::u16string& path) const {
        const auto found = folders_.find(path);
        if (found == folders_.end()) return nullptr;
        const std::vector<Version>& versions = found->second;
        const Version* then = &versions.front();
        // Versions ended never, on day 30 and on day 10, and a file of day 20: the first two
        // match, the third had ended, so the second is taken. The pointer returned stays valid
        // because folders_ no longer changes after noteFolders().
        for (const Version& older : versions)
            if (older.ended.isZero() || file.insDate < older.ended) then = &older;
        return then->rights == versions.front().rights ? nullptr : then;
    }

    Rc leaveOut(const restListEntry& folder, const std::vector<std::size_t>& files) {
        fileSpec_t inside = getDestFileSpec(folder);
        DWORD error = 0;
        // READ_CONTROL is enough to read the rights, and Windows opens a folder only with
        // FILE_FLAG_BACKUP_SEMANTICS.
        const FileHandle here(uc_CreateFile(fmGetFullName(inside), READ_CONTROL,
                                            FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                                            OPEN_EXISTING, FILE_FLAG_BACKUP_SEMANTICS, error));
        if (error) return {};  // it comes back with its rights
        Security then;
        if (const Rc rc = readRights(folder, then); rc.failed()) return rc;
        if (then.empty() || !shutsOutOwner(here.get(), then, folder.hasDestination)) return {};
        for (const std::size_t file : files) {
            // An earlier version, of this or another folder on its path, may have left the file
            // out already; it is told of only once.
            if (list_.isIgnored(file)) continue;
            const restListEntry entry = list_.entry(file);
            list_.leaveOut(file);
            if (const Rc told = rpTellFailed(restObj_, entry, rc::folderExchanged); told.failed())
                return told;
        }
        return {};
    }

    Rc readRights(const restListEntry& folder, Security& security) {
        ReadRequest reading(*restObj_.sessP, folder.spec->srcFileSpec,
                            [&](const restListEntry&) { return std::make_unique<RightsPlace>(security); });
        // A list of its own, with this one entry, keeps the reading apart from the restore that is
        // being prepared.
        restoreObj reader(restObj_.sessP, restObj_.rpType, {}, {.keyRing = restObj_.shared.keyRing});
        restListEntry entry = folder;
        entry.spec = &reading.spec;
        // The version may be ignored in the main list, but has to be read here.
        entry.ignore = false;
        entry.hasDestination = true;
        const fileSpec_t& place = *reading.spec.destFileSpec;
        entry.destFs = place.fs;
        entry.destHl = place.hl;
        entry.destLl = place.ll;
        const Rc rc = reader.list.rpAdd(entry);
        return rc.ok() ? rpProcessRestList(reader, reading.spec) : rc;
    }

    restoreObj& restObj_;
    RestoreList& list_;
    std::map<std::u16string, std::vector<Version>> folders_;  // by their paths at the server
};

}  // namespace

Rc leaveOutOfOthersFolders(restoreObj& restObj) {
    // Who replaces everything wants the folders as they were, too. Others than root see what they may see.
    const bool isAsked = restObj.shared.globalData->replaceMode != Replace::all && RunningAsAdministrator();
    return isAsked ? FormerFolders(restObj).leaveOut() : rc::success;
}

}  // namespace zar
