// Keeps backups on this machine as versions: their snapshots stay, under the number and the days of
// the management class, and the repository says what they are.
//
//     CLocalPolicyManager versions;
//     std::vector<CDataContainer> found;
//     Rc rc = versions.lpmQuery(found);
//
// It has no state of its own; any number of them may work at the same time.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "backup/local_snapshots.h"
#include "versions/capacity.h"
#include "versions/data_container.h"
#include "versions/plan.h"
#include "versions/repository.h"
#include "versions/snapshot_catalogue.h"

namespace zar {

class ServerVersions;

class CLocalPolicyManager : public LocalSnapshots {
public:
    CLocalPolicyManager() : CLocalPolicyManager({}, machineSnapshots()) {}
    // Without a directory: where the options want it.
    CLocalPolicyManager(std::u16string repositoryLoc, SnapshotCatalogue& snapshots)
        : repositoryLoc_(std::move(repositoryLoc)), snapshots_(snapshots) {}

    // --- For backups ---

    Rc lpmFindSpace(SessionObject& session, BackupDest destination, const fileSpec_t& fileSpec,
                    const ComponentVersion* component = nullptr) override;
    // The older versions of the same files that are too many go once the new one is there.
    Rc lpmRegisterBackup(SessionObject& session, const fileSpec_t& fileSpec, BackupDest destination,
                         const SnapVolumeList& volumes, const ComponentVersion* component = nullptr) override;
    Rc lpmCommitBackupRegistration(std::u16string_view snapshotSet) override;
    Rc lpmBackupRollback(std::u16string_view snapshotSet) override;
    Rc lpmBackupRollback(std::u16string_view snapshotSet, std::uint64_t group) override;
    Rc lpmPostRestore() override;
    // Once for each session.
    Rc lpmPerformReconcile(SessionObject& session) override;

    // --- For people ---

    // Where the repository lies.
    Rc directory(std::u16string& path) const;
    // The versions that there are, the oldest first.
    Rc lpmQuery(std::vector<CDataContainer>& found);
    // Of those that were taken with the session's server.
    Rc lpmGetCapacityInfo(const SessionObject& session, LocalCapacity& capacity);
    // What `show` does is noted first, so that whoever is killed leaves nothing that can't be ended. rc::busy
    // while the version is seen: in two places, it could not be told when the first one ends.
    Rc lpmExpose(std::u16string_view id, std::u16string_view directory, const std::function<Rc()>& show);
    // Where everybody can look into it; empty: nowhere any more. rc::busy while that is another place.
    Rc lpmSetSnapshotExposedName(std::u16string_view id, std::u16string_view name);
    // Whether a set's snapshots have been taken in on this machine; without an id all of the node's.
    // rc::leftOut, and nothing has changed, for one that is given back while somebody looks into it.
    Rc lpmSetSnapshotSetImported(const SessionObject& session, std::u16string_view snapshotSet,
                                 bool isImported);
    // These versions go, with their snapshots and what the server knows of them.
    Rc lpmDelete(SessionObject& session, const std::vector<std::u16string>& ids);

private:
    Rc lock(RepositoryLock& repository) const;
    static Rc commit(RepositoryLock& repository);
    Rc expire(const std::vector<std::u16string>& ids, RepositoryLock& repository);
    Rc readAll(std::vector<CDataContainer>& found) const;
    using Properties = std::initializer_list<std::pair<LmProperty, std::u16string_view>>;
    Rc setDCProps(std::u16string_view snapshotSet, Properties properties, std::uint64_t group = 0);
    Rc registerVersion(SessionObject& session, const fileSpec_t& fileSpec, BackupDest destination,
                       const SnapVolumeList& volumes, const ComponentVersion* component,
                       ServerVersions& server);
    Rc querySnapshots(RepositoryLock& repository, std::vector<KeptSnapshots>& found, bool& changed);
    Rc makeRoom(SessionObject& session, const CDataContainer& wanted);
    Rc cleanUp(RepositoryLock& repository, const ServerVersions& server);
    Rc askServer(ServerVersions& server);
    Rc tellServer(ServerVersions& server);
    using ObjectNumbers =
        std::map<std::u16string, std::uint64_t>;  // by the versions' names; 0: none any more
    Rc noteObjects(const ServerVersions& server, ObjectNumbers& told);

    const std::u16string repositoryLoc_;
    SnapshotCatalogue& snapshots_;
    std::atomic<const SessionObject*> reconciled_{nullptr};  // only compared
};

// Of the class that the files are bound to. Three versions where it names no number.
LocalPolicy localPolicyFor(SessionObject& session, const fileSpec_t& fileSpec);

}  // namespace zar
