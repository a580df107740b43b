/*
 * Turns the repository's versions into a flat list of snapshots, filtered by the query and by the
 * session's node. A version is accepted or rejected as a whole; one that passes is then split at
 * the '|' of its snapshot ids, and each id becomes an entry with the same details.
 */
#include "versions/managed_snapshots.h"

#include <algorithm>

#include "base/text/strings.h"
#include "disks/codes.h"
#include "platform/text/parts.h"
#include "session/session.h"
#include "versions/codes.h"

namespace zar {
namespace {

using enum LmProperty;

// StriCmp() ignores case, so "\\PC\C$" finds "\\pc\c$". Snapshot ids are not compared here but
// searched for below, where case counts.
bool isMeant(const std::u16string& wanted, const std::u16string& value) {
    return wanted.empty() || wanted == u"*" || StriCmp(wanted, value) == 0;
}

// "C:\velk.sys\vss_staging\ANNA\server.test"
std::u16string stagingOf(const CDataContainer& version) {
    std::u16string directory = version.getProperty(LM_SNAPSHOT_STAGEDIR);
    // Quotes around the whole path would stand in its middle once the node is appended.
    std::erase(directory, u'"');
    if (directory.empty()) return directory;
    (directory += u'\\') += version.getProperty(LM_NODENAME);
    const std::u16string& server = version.getProperty(LM_TCPSERVERADDRES);
    return server.empty() ? directory : (directory += u'\\') += server;
}

}  // namespace

Rc lpmQueryManagedSnapShots(CLocalPolicyManager& versions, const SessionObject& session,
                            const snapInfoQuery& query, std::vector<snapInfoQueryEntry>& found) {
    std::vector<CDataContainer> all;
    // A repository that can't be read gives the same code as one without a match; callers can't
    // tell them apart.
    if (versions.lpmQuery(all).failed()) return rc::volumeUnknown;  // which was logged
    const std::size_t before = found.size();
    for (const CDataContainer& version : all) {
        const std::u16string& ids = version.getProperty(LM_SNAPSHOTVOL_ID);
        const bool isActive = version.has(LM_ACTIVE_SNAPSHOT, u"Active");
        // The search runs over the joined ids, so "{2}" is found in "{1}|{2}" and lets both
        // snapshots of that version through.
        const bool hasId =
            query.snapshotId.empty() || query.snapshotId == u"*" || ids.find(query.snapshotId) != ids.npos;
        if (ids.empty() || !hasId || !version.has(LM_BACKUP_TYPE, u"1") || (query.activeOnly && !isActive) ||
            !isMeant(session.attr.names.authorizingNode(), version.getProperty(LM_NODENAME)) ||
            !isMeant(query.fsName, version.getProperty(LM_BACKUP_OBJNAME)) ||
            !isMeant(query.filer, version.getProperty(LM_FILER)) ||
            !isMeant(query.nasDetail, version.getProperty(LM_NAS_DETAIL)) ||
            !isMeant(query.nasExport, version.getProperty(LM_NAS_EXPORT)) ||
            !isMeant(query.mcName, version.getProperty(LM_MGMT_NAME)) ||
            !isMeant(query.backupDate, version.getProperty(LM_BACKUP_DATE)))
            continue;
        // Filled once for the version; the loop below changes just the id and the exposed name
        // before each copy.
        snapInfoQueryEntry entry;
        entry.snapShotSetId = version.getProperty(LM_SNAPSHOTSET_ID);
        entry.fsName = version.getProperty(LM_BACKUP_OBJNAME);
        entry.filer = version.getProperty(LM_FILER);
        entry.nasExport = version.getProperty(LM_NAS_EXPORT);
        entry.mcName = version.getProperty(LM_MGMT_NAME);
        entry.stagingDir = stagingOf(version);
        entry.backupDate = version.getProperty(LM_BACKUP_DATE);
        entry.backupTime = version.date();
        entry.isActive = isActive;
        entry.isCluster = version.has(LM_IS_CLUSTER, u"CLUSTER");
        entry.isImported = version.has(LM_IS_IMPORTED, u"true");
        const std::u16string& exposed = version.getProperty(LM_EXPOSED_NAME);
        // With ids "{1}|{2}", the names "C:\a|C:\b" give each snapshot its own folder, while
        // "C:\seen" is given to both.
        const bool isWhole = exposed.find(u'|') == exposed.npos;  // one folder shows all of them
        std::u16string_view names = exposed;
        for (std::u16string_view rest = ids; !rest.empty();) {
            entry.snapShotId = takePart(rest, u'|');
            entry.exposedName = isWhole ? exposed : std::u16string(takePart(names, u'|'));
            found.push_back(entry);
        }
    }
    // Entries are appended, so what the caller already had in the list must not pass for a match.
    return found.size() == before ? rc::volumeUnknown : rc::success;
}

}  // namespace zar
