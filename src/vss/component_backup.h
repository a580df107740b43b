// Backups of writers' components as wholes: a database that runs, the system's state. One object serves a
// run; each component is a request of it.
//
//     VssBackup backup(session, VssBackupType::full, BackupDest::server);
//     std::vector<vssCompInfo> wanted;
//     Rc rc = backup.find(u"PostgreSQL", {}, wanted);
//     for (const vssCompInfo& one : wanted)
//         if (baSpec request; backup.vssInitBackupSpec(one, request).ok())
//         controller.bacRequestHandler(request);
//     … rc = backup.finish();      when the run is over: the writers go on, and nothing half is left
//
// All are read from one snapshot.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "backup/backup_spec.h"
#include "filespace/client_corr_table.h"
#include "filespace/server_corr_table.h"
#include "vss/component_groups.h"
#include "vss/requestor.h"

namespace zar {

class SessionObject;

class AgentSession;
struct objEnum;
struct ObjEnumRequest;

class VssBackup {
public:
    // With a local destination the snapshot stays on this machine as a backup of its own. `localClass` says
    // how many there are; without it that is BACKMC, as at the server.
    VssBackup(std::shared_ptr<SessionObject> session, VssBackupType type, BackupDest destination,
              std::u16string localClass = {});
    ~VssBackup();
    VssBackup(const VssBackup&) = delete;
    VssBackup& operator=(const VssBackup&) = delete;

    // That machine reads the snapshot and sends the files: OFFLOADNODENAME. Said first.
    Rc offloadTo(AgentSession& agent);

    // What a writer has; empty names: all. A component goes by its name, or by its whole path.
    // rc::notFound when there is nothing of the name.
    Rc find(std::u16string_view writer, std::u16string_view component, std::vector<vssCompInfo>& found);

    // Opens the component's groups at the server, one for each destination, and fills the request. An
    // incremental or differential backup sends what has changed, and is a full one where there is nothing
    // before it.
    Rc vssInitBackupSpec(vssCompInfo component, baSpec& request);

    Rc finish();

    struct Outcome {
        std::u16string writer, component, caption;
        VssBackupType type = VssBackupType::full;
        std::uint64_t objects = 0, bytes = 0, sent = 0;
        bool succeeded = false;
        bool lostFiles = false;  // that its last backup has: they were named
    };
    std::vector<Outcome> outcomes() const;

private:
    struct Component;
    struct vssGroupNode;
    struct Shared;  // with the requests, which end on threads of their own
    Rc begin();
    Rc setUp(Component& one, baSpec& request);
    Rc checkGone(const fileSpec_t& fileSpace, const objEnum& files, Component& one);
    Rc openGroups(Component& one, const fileSpec_t& fileSpace, ObjEnumRequest& own);
    void removeGroups(Component& component);
    Rc findFormer(const fileSpec_t& fileSpace, vssCompInfo& component, objEnum& files, std::uint32_t& result);

    const std::shared_ptr<SessionObject> session_;
    const VssBackupType type_;
    const BackupDest destination_;
    const std::u16string localClass_;
    std::vector<vssGroupNode> groups_;
    bool someMove_ = false, someStay_ = false;  // volumes, with their disks
    bool isOffloaded_ = false;
    const std::shared_ptr<Shared> shared_;
    const std::shared_ptr<ClientCorrTable> clientTable_ = std::make_shared<ClientCorrTable>();
    const std::shared_ptr<ServerCorrTable> serverTable_ = std::make_shared<ServerCorrTable>();
};

}  // namespace zar
