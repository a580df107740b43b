#include "programs/stored_days.h"

#include "base/text/dates.h"
#include "session/conversation/server_clock.h"
#include "session/session.h"
#include "system/paths/unc_names.h"
#include "verbs/backup_queries.h"

namespace zar {

dsDate storedMoment(SessionObject& session, const ServerCorrTable& fileSpaces, std::u16string_view node,
                    dsDate moment) {
    const SessionLock lock(session);
    // A run may concern several file spaces, and have begun with one of them long before another.
    constexpr int mostRuns = 20;  // one before the other, for a server says what it likes
    dsDate before;
    for (int runs = 0; runs < mostRuns && !moment.isZero() && moment != before; ++runs) {
        before = moment;
        for (const ServerCorrEntryPtr& fileSpace : fileSpaces.ctGetItems())
            if (splitUncName(fileSpace->fsName) &&
                cuQryMoment(session, fileSpace->fsID, node, moment).failed())
                return before;
    }
    return moment;
}

dsDate storedMoment(SessionObject& session, std::u16string_view node, const std::optional<dsDate>& typed) {
    if (!typed) return {};
    const SessionLock lock(session);
    const dsDate moment = ServerClock(session).toTheirs(*typed);
    ServerCorrTable fileSpaces{std::u16string(node)};
    return fileSpaces.ctGetTable(session).ok() ? storedMoment(session, fileSpaces, node, moment) : moment;
}

std::string openRunText(SessionObject& session, std::uint32_t fsID, std::u16string_view node,
                        const std::string& folder) {
    const SessionLock lock(session);
    dsDate began;
    if (fsID == 0 || cuQryMoment(session, fsID, node, began).failed() || began.isZero()) return {};
    return "The last backup of " + folder + " has not ended: it began at " +
           dateToString(ServerClock(session).toOurs(began)) + ".";
}

}  // namespace zar
