// The snapshots of local versions, each with what is known of it, as programs ask for them that restore or
// show them.
//
//     std::vector<snapInfoQueryEntry> found;
//     Rc rc = lpmQueryManagedSnapShots(versions, session, {.fsName = u"\\\\anna-pc\\c$"}, found);
#pragma once

#include <string>
#include <vector>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "versions/policy_manager.h"

namespace zar {

// An empty text and "*" mean any.
struct snapInfoQuery {
    std::u16string snapshotId = {};  // or a part of it
    std::u16string fsName = {}, filer = {}, nasDetail = {}, nasExport = {}, mcName = {};
    std::u16string backupDate = {};  // 14 digits
    bool activeOnly = false;
};

struct snapInfoQueryEntry {
    std::u16string snapShotId, snapShotSetId, fsName, filer, nasExport, mcName;
    std::u16string stagingDir;   // of the backup's documents
    std::u16string backupDate;   // 14 digits
    std::u16string exposedName;  // where people can look into it
    dsDate backupTime;
    bool isActive = false, isCluster = false, isImported = false;
};

// Those of the session's node, whatever its server. rc::volumeUnknown for none.
Rc lpmQueryManagedSnapShots(CLocalPolicyManager& versions, const SessionObject& session,
                            const snapInfoQuery& query, std::vector<snapInfoQueryEntry>& found);

}  // namespace zar
