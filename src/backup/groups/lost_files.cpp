#include "backup/groups/lost_files.h"

#include "backup/groups/group_files.h"
#include "base/messages/messages.h"
#include "base/text/name_tests.h"
#include "object/file_names.h"
#include "platform/names/path_map.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "settings/client_options.h"

namespace zar {
namespace {

Rc findLost(SessionObject& session, std::uint32_t fsID, std::uint64_t group,
            const std::vector<VssFiledesc>& gone, std::vector<std::u16string>& lost) {
    if (gone.empty() || group == 0) return {};
    struct Wanted {
        std::u16string key;
        bool wasThere = false;
    };
    std::vector<Wanted> wanted;
    for (const VssFiledesc& files : gone) {
        fileSpec_t place;
        const bool isKnown = placeOf(files, place).ok();
        wanted.push_back(
            {isKnown ? groupFileKey(fmGetRealFsName(place), place.hl.view(), place.ll.view()) : u"",
             !isKnown});
    }
    const Rc rc = listGroupFiles(session, fsID, group, [&](const std::u16string& name, const BackupObject&) {
        for (Wanted& one : wanted) one.wasThere = one.wasThere || isWithin(name, one.key);
    });
    for (std::size_t i = 0; i < gone.size(); ++i)
        if (wanted[i].wasThere) lost.push_back(gone[i].fullName());
    return rc;
}

}  // namespace

Rc checkLost(SessionObject& session, const objEnum& component, std::uint32_t fsID, std::uint64_t lastGroup,
             const std::vector<VssFiledesc>& gone, std::vector<std::u16string>& lost) {
    if (const Rc rc = findLost(session, fsID, lastGroup, gone, lost); rc.failed()) return rc;
    for (const std::u16string& path : lost) {
        const std::u16string title = component.writerName + u' ' + component.componentName;
        nlPrintf(14251, title, typedPathOf(path));
        static_cast<void>(cuLogEvent(eventTo::server, &session, 14251, title, typedPathOf(path)));
    }
    return lost.empty() || session.options()->skipMissingSysWFiles ? Rc() : rc::notFound;
}

}  // namespace zar
