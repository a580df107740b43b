// What a backup asks the journal service and tells it.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "journal/connection.h"

namespace zar {

// Whether the journal knows all changes of a folder since its last backup. `entire`: the folder is a
// whole file space.
Rc jnlContact(JnlConnection& session, const JnlOwner& owner, const std::u16string& folder, bool entire,
              JnlEventCode& state);

struct JnlNotification {
    JnlEventCode event{};
    std::u16string name;
    std::uint16_t objectKind = 0;  // attrib_t::type
    std::int64_t insertTime = 0;   // 0: now
    std::int64_t objectTime = 0;
};
// No answer comes; the service takes one notification after the other.
Rc JnlNotify(JnlConnection& session, const JnlOwner& owner, JnlNotification notification,
             JnlConnection::Waits waits = JnlConnection::Waits::yes);

struct JnlChange {
    JnlEventCode event{};  // 16 to 20
    std::u16string name;
    bool isDirectory = false;
    std::int64_t insertTime = 0;
};
// All changes below a folder, in the order of their names, and what JnlNotify was given as object time of the
// last backup, of whichever folder that was the latest. `progress` hears of each sign of life; a failure of
// it ends the query. rc::pipeFailed when the service can't be asked, rc::journalQueryFailed when it gives up,
// rc::pipeTransferFailed when its answers break off: then some changes may be missing; rc::pipeTimedOut when
// they take longer than the connection has patience.
Rc jnlQuery(JnlConnection& session, const JnlOwner& owner, const std::u16string& folder, bool subdirs,
            std::vector<JnlChange>& changes, std::int64_t& lastBackup, const std::function<Rc()>& progress);

// Folders that the journal has noted for a backup that looks at all of them. Ours notes none: its marks do
// what that is for.
Rc jnlQueryExpireDirs(JnlConnection& session, const JnlOwner& owner, const std::u16string& fsName,
                      std::vector<std::u16string>& folders);

// The journal stands still while a snapshot is taken. The service's word on it is the result; ours never has
// to wait.
Rc JnlLock(JnlConnection& session, std::uint16_t seconds, const std::u16string& fsName);
Rc JnlUnlock(JnlConnection& session, const std::u16string& fsName);

}  // namespace zar
