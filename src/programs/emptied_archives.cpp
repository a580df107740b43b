#include "programs/emptied_archives.h"

#include <algorithm>
#include <cstdint>
#include <functional>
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

Rc deleteEmptiedArchives(SessionObject& session, EmptiedArchives& archives) {
    std::map<std::u16string, std::vector<std::uint64_t>> left;  // the folders of each that may be empty
    for (const std::u16string& description : archives.descriptions) left[description];
    const auto ask = [&](std::u16string_view folder, std::u16string_view name,
                         const std::function<void(const BackupObject&)>& take) {
        fileSpec_t named = archives.fileSpace;
        named.hl = folder;
        named.ll = name;
        const Selection selection({.named = named, .contents = Selection::Contents::none});
        return forEachMeant(session, named, selection, {.repository = Repository::archive}, ObjState::any,
                            take, [&] { return left.empty(); });
    };
    const SessionLock lock(session);
    for (const std::u16string& folder : archives.folders | std::views::reverse) {  // most lies in the lowest
        if (left.empty()) break;
        const auto noteInside = [&](const BackupObject& object) {
            if (!archives.folders.contains(folder + object.ll)) left.erase(object.description);
        };
        const auto noteFolder = [&](const BackupObject& object) {
            if (const auto its = left.find(object.description); its != left.end())
                its->second.push_back(object.record.objId);
        };
        if (const Rc rc = ask(folder, u"\\*", noteInside); rc.failed()) return rc;
        const std::size_t last = std::min(folder.rfind(u'\\'), folder.size());
        if (folder.empty()) continue;
        if (const Rc rc = ask(folder.substr(0, last), folder.substr(last), noteFolder); rc.failed())
            return rc;
    }
    archives.descriptions.clear();
    for (const auto& [description, folders] : left) {
        archives.descriptions.insert(description);
        if (folders.empty()) continue;
        Transaction transaction(session);
        if (const Rc rc = transaction.begin(); rc.failed()) return rc;
        for (const std::uint64_t id : folders)
            if (const Rc rc = cuArchDel(session, id); rc.failed()) return rc;
        if (const Rc rc = transaction.end(); rc.failed()) return rc;
    }
    return {};
}

}  // namespace zar
