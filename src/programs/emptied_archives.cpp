/*
 * Gathers the folders above each deleted name, then searches them on the server for what is left
 * of the given descriptions. noteDeleted must come before deleteAll: with no folder noted nothing
 * is asked, and each description would count as gone. A description is dropped as soon as anything
 * but those folders turns up; of the others the folder entries are deleted.
 */
#include "programs/emptied_archives.h"

#include <algorithm>
#include <cstdint>
#include <functional>
#include <iterator>
#include <map>
#include <ranges>
#include <vector>

#include "base/codes.h"
#include "programs/stored_objects.h"
#include "restore/choosing/selection.h"
#include "session/conversation/transaction.h"
#include "session/session_lock.h"
#include "verbs/archive_updates.h"

namespace zar {

void EmptiedArchives::noteDeleted(const fileSpec_t& what) {
    fileSpace_ = what;
    const Selection selection({.named = what});
    std::u16string folder = selection.top();
    if (!selection.hasPatterns() && !folder.empty()) {
        deleted_.insert(folder);
        folder.resize(folder.rfind(u'\\'));
    }
    while (above_.insert(folder).second && !folder.empty()) folder.resize(folder.rfind(u'\\'));
}

Rc EmptiedArchives::deleteAll(SessionObject& session, const std::set<std::u16string>& descriptions,
                              std::set<std::u16string>& gone) const {
    std::set<std::u16string> above;
    // A folder that was deleted itself is not searched; should its entry still exist, it counts as
    // something left in the folder above.
    std::ranges::set_difference(above_, deleted_, std::inserter(above, above.end()));
    std::map<std::u16string, std::vector<std::uint64_t>> left;  // the folders of each that may be empty
    for (const std::u16string& description : descriptions) left[description];
    const auto ask = [&](std::u16string_view folder, std::u16string_view name,
                         const std::function<void(const BackupObject&)>& take) {
        fileSpec_t named = fileSpace_;
        named.hl = folder;
        named.ll = name;
        const Selection selection({.named = named, .contents = Selection::Contents::none});
        return forEachMeant(session, named, selection, {.repository = Repository::archive}, ObjState::any,
                            take, [&] { return left.empty(); });
    };
    const SessionLock lock(session);
    for (const std::u16string& folder : above | std::views::reverse) {  // most lies in the lowest
        if (left.empty()) break;
        const auto noteInside = [&](const BackupObject& object) {
            // Inside \home the entry \anna is passed over if \home\anna is in above, while \ben
            // strikes out its description.
            if (!above.contains(folder + object.ll)) left.erase(object.description);
        };
        const auto noteFolder = [&](const BackupObject& object) {
            if (const auto its = left.find(object.description); its != left.end())
                its->second.push_back(object.record.objId);
        };
        if (const Rc rc = ask(folder, u"\\*", noteInside); rc.failed()) return rc;
        // \home\anna is asked for as \anna in \home, and \home as \home in the root, whose hl is
        // empty.
        const std::size_t last = std::min(folder.rfind(u'\\'), folder.size());
        if (folder.empty()) continue;
        if (const Rc rc = ask(folder.substr(0, last), folder.substr(last), noteFolder); rc.failed())
            return rc;
    }
    for (const auto& [description, folders] : left) {
        if (!folders.empty()) {
            Transaction transaction(session);
            if (const Rc rc = transaction.begin(); rc.failed()) return rc;
            for (const std::uint64_t id : folders)
                if (const Rc rc = cuArchDel(session, id); rc.failed()) return rc;
            if (const Rc rc = transaction.end(); rc.failed()) return rc;
        }
        // Noted only after its transaction has ended well, so after a failure gone holds just what
        // was finished before.
        gone.insert(description);
    }
    return {};
}

}  // namespace zar
