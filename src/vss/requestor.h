// Who asks the writers of this machine on behalf of a backup, a restore or a query.
//
//     VssRequestor requestor;
//     Rc rc = requestor.initializeForQuery();
//     std::vector<vssQueryEntry> entries;
//     if (rc.ok()) rc = requestor.queryWriters(entries);
//
// One object serves all requests of a run. It belongs to whoever made it and is used by one thread at
// a time; its waits end at a deadline. What the writers said
// of themselves is kept as documents in its staging directory, which a restore needs later:
//
//     ROOT\vss_staging\NODE\SERVER\20260507080910\KRV_Backup.xml     what was backed up
//                                                 \SQLite.xml         a writer's document
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "backup/local_snapshots.h"
#include "base/rc.h"
#include "base/text/ds_date.h"
#include "base/threads/timers.h"
#include "platform/snapshots/shadow_copies.h"
#include "sysstate/recovery_session.h"
#include "vss/component_record.h"
#include "vss/pending_renames.h"
#include "vss/writer_selection.h"

namespace zar {

class SessionObject;

// A line of the list of what can be backed up.
struct vssQueryEntry {
    std::uint8_t usageType = 0;  // of VSS_USAGE_TYPE, 9: a drive
    std::u16string writerName, componentName, componentCaption;
    std::u16string logicalPath, fullPath;
    std::u16string sysObjName;  // as options call the writer: "SYSFILES"
    bool wholeWriter = false;
    bool selectable = false, topLevel = false;
    std::u16string requestString;  // by which it is asked for
    std::uint8_t displayLevel = 0;
    std::uint32_t writerSeq = 0;  // a writer's entries stay together
    std::vector<VssFiledesc> files;
};

enum class RequestorState : std::uint8_t {
    made = 0,
    backup = 1,
    restore = 2,  // or import
    query = 3,
    snapshotTaken = 7,  // the writers wait for the end of the backup
    writersExamined = 8,
    backupComplete = 9,
    restored = 10
};

// Whether a writer waits for a step that should be over. That it waits for the end of a backup is as it
// should be until then.
bool vssStillWaits(VSS_WRITER_STATE writer, RequestorState state);

enum class VssRequestType : std::uint8_t {
    backup = 1,
    restoreFromDocument = 2,
    query = 3,
    restoreOfComponents = 4,
    flatFileRestore = 5
};
enum class VssQueryUsage : std::uint8_t { bootableState = 1, systemServices = 2, excludedFiles = 3 };

// One component, or several, that a run backs up.
struct VssRequest {
    ComponentRequest wanted;
    std::vector<vssCompInfo> components;
    bool succeeded = false;  // the server has all of it
};

struct VssBackupSetUp {
    VssBackupType backupType = VssBackupType::full;
    BackupDest backupDest = BackupDest::server;
    std::u16string krvNode = {}, krvServer = {};  // both must be there
    std::u16string altStagingLocation = {};
    std::u16string importDocPath = {};  // the document of snapshots that were taken elsewhere
    bool remoteRequest = false;         // taken here for another machine
    bool fileSystemWriterRequest = false;
};

class VssRequestor {
public:
    VssRequestor();
    ~VssRequestor();
    VssRequestor(const VssRequestor&) = delete;
    VssRequestor& operator=(const VssRequestor&) = delete;

    RequestorState state() const { return state_; }
    void setState(RequestorState state) { state_ = state; }
    const std::shared_ptr<IVssBackupComponents>& backupComponents() const { return backupComponents_; }
    // What a restore has put off to the machine's next start shall happen then.
    void keepPendingRenames() { pendingRenames_.keepPendingRenames(); }
    std::int32_t snapshotContext() const { return snapshotContext_; }
    const dsDate& backupTime() const { return backupTime_; }
    const std::u16string& krvNode() const { return krvNode_; }
    const std::u16string& krvServer() const { return krvServer_; }
    BackupDest backupDest() const { return backupDest_; }
    bool isImport() const { return isImport_; }
    // On the machine that backs up the snapshots of this one, once that is known.
    const std::u16string& remoteStagingDir() const { return remoteStagingDir_; }
    void setRemoteStagingDir(std::u16string directory) { remoteStagingDir_ = std::move(directory); }

    // --- Making it ready. rc::vssRefuses when the service refuses. ---

    Rc initializeForBackup(const VssBackupSetUp& setUp);
    // Once the volumes of all requests are known. rc::mixedVolumes: some can leave the machine, some can't.
    enum class Volumes : std::uint8_t { stay, transportable, mixed };
    Rc setContextAfterInitForBackup(Volumes volumes, bool useSystemProvider);
    Rc initializeForQuery();
    // `date` is that of the backup, 14 digits; for a machine that is rebuilt (below) the path of its
    // document. rc::writersFailed when it is ready for another one already.
    enum class Writers : std::uint8_t { takePart, getFilesOnly, areNotThere };
    Rc initializeForRestore(std::u16string_view date, Writers writers = Writers::takePart);
    Rc initializeForImport(std::u16string_view docPath);
    // For the system's own state, whose document stands in a place of its own.
    Rc InitializeVss(VssRequestType type, VssQueryUsage usage);

    // --- Requests ---

    // rc::invalidParameter when there are 256 already.
    Rc addRequest(VssRequest request, std::uint32_t& handle);
    // Each one is taken once for its backup; `last` when no other waits.
    Rc getRequest(std::uint32_t handle, VssRequest*& request, bool& last);
    VssRequest* findRequest(std::uint32_t handle);
    // The components that a request means, those that hold others first: request_components.cpp.
    Rc getRequestInfo(const ComponentRequest& request, std::vector<vssCompInfo>& components);
    // The same by its text, which an entry of queryWriters has.
    Rc getRequestInfo(std::u16string_view request, std::vector<vssCompInfo>& components);
    // Takes it into the backup's document.
    Rc addComponent(const vssCompInfo& component);
    // Once for all requests: the writers hear which of their components were backed up. rc::documentsNotSaved
    // when that fails.
    Rc VssBackupComplete();

    // --- Writers: writer_query.cpp. rc::writersNotAsked when they can't be asked. ---

    // All that can be backed up, in the order in which people read it; or one writer's.
    Rc queryWriters(std::vector<vssQueryEntry>& entries, std::u16string_view writerName = {},
                    bool ignoreExcludeOptions = false);
    // Who can't be asked, and why.
    Rc writersInTrouble(std::vector<VssWriterStatus>& found);
    // Whether a writer that takes part is in trouble or still waits: rc::writersBusy when that may be over
    // soon, else rc::writersFailed.
    Rc checkWriterStatus();
    // How the writer of this name is doing, by which options know it ("EVENTLOG"), or the first one of the
    // state that a machine starts with. VSS_WS_UNKNOWN where there is none.
    enum class WriterStatusOf : std::uint8_t { bootableState = 1, oneWriter = 2 };
    Rc GatherWriterStatus(std::string_view label, WriterStatusOf which, std::u16string_view name,
                          VSS_WRITER_STATE& state);
    // Remembers a writer; with `saveXml` its document goes to the staging directory.
    Rc RegisterWriter(const GUID& writerId, const GUID& instanceId, std::u16string_view name, bool saveXml);
    // Asks them once; what they said stays.
    Rc gatherWriters(std::vector<WriterMetadataPtr>& writers);

    // --- Documents: staging.cpp ---

    // Where this backup's documents are; empty when there can be no such place.
    const std::u16string& GetStagingDir();
    std::u16string getStagingDirUnc();  // "\\PC1\C$\...", as other machines know it
    std::u16string datedStagingDir();
    std::u16string getBackupDocPath();
    std::u16string getWriterDocPath(std::u16string_view writer);
    std::u16string getStagingRoot();  // of the directories of all nodes
    std::u16string getSystemStateDir() const;
    // The place that a backup names, or that of a node and a server.
    Rc resetStagingDir(std::u16string_view actualLocation);
    Rc resetStagingDir(std::u16string_view krvNode, std::u16string_view krvServer,
                       std::u16string_view altStagingLocation);
    Rc SetTimestampFromString(std::u16string_view text);  // 14 digits, else rc::invalidParameter
    // Those of a backup that the session's node has at its server.
    Rc useDocumentsOf(const SessionObject& session, const dsDate& backupTime);
    // What the writer said of a component when it was backed up: type and files; or rc::notFound.
    Rc readComponent(vssCompInfo& component);
    Rc readWriter(std::u16string_view name, WriterMetadataPtr& writer);  // from its saved document
    Rc SetStagingDirImport(std::u16string_view docPath);
    Rc saveBackupDocument();  // after the snapshot
    // Tells people and programs which files make up a component.
    Rc saveAuditList(const vssCompInfo& component);
    // Those of the last backups stay here, and those that lead to a snapshot; the server has them all.
    void forgetOldDocuments();
    Rc WriteToVolMapFile(std::u16string_view local, std::u16string_view vssVolume);
    // That a backup has left on this machine, as its volume map says; empty without one.
    std::u16string snapshotSet();
    // Before the machine's own recovery: it learns which volumes return, and writers prepare.
    Rc psPrepareForAsrRestore(std::u16string_view backup, std::u16string_view volumeMap);
    // The map that a machine is rebuilt by. rc::volumeMapMissing when there is none.
    Rc CreateAsrVolList();
    const std::vector<VolumeMapping>& asrVolumeList() const { return asrVolumeList_; }
    Rc WriteToImportFile(std::u16string_view local, std::u16string_view vssVolume);
    Rc ReadFromImportFile(std::u16string_view path, std::u16string& local, std::u16string& vssVolume);

    // --- Volumes and snapshots ---

    // rc::vssNotSupported when no provider can. A cluster's volume may be known by its other name alone.
    static bool isOfCluster(std::u16string_view volume);
    Rc isVolumeSupported(std::u16string_view volume);
    Rc isVolumeTransportable(std::u16string_view volume);
    Rc maskSnapshot(std::u16string_view snapshotSetId);
    Rc importSnapshot();
    Rc querySnapshotProps(std::u16string_view snapshotId, VSS_SNAPSHOT_PROP& properties, bool quiet = false);
    // One, or all of a set. When it fails, `stays` names what is still there.
    enum class Snapshots : std::uint8_t { one, wholeSet };
    Rc deleteSnapshot(std::u16string_view id, Snapshots which, std::uint32_t& deleted, std::u16string& stays);

    // --- Waiting ---

    // Until the work has ended. -1 when it failed, or takes longer than writers may need.
    Rc QueryStatus(const VssAsyncPtr& async, std::string_view caller);
    // After which time a writer that does not answer is given up.
    void setLongestWait(std::chrono::milliseconds longest) { longestWait_ = longest; }

private:
    struct RegisteredWriter {
        GUID writerId, instanceId;
        std::u16string name, document;
    };

    Rc writerStatus(std::vector<VssWriterStatus>& found);
    RegisteredWriter* findWriter(const VssWriterStatus& status);
    std::u16string root() const;
    bool rebuildsMachine() const;
    Rc create(std::string_view operation);
    Rc createForBackup(std::string_view operation);
    Rc makeStagingDir();
    Rc markComponents();
    Rc readDocument(std::u16string_view path, std::u16string& document, std::string_view operation);
    Rc SaveWriterXML(RegisteredWriter& writer);
    void setNames(std::u16string_view node, std::u16string_view server);

    std::shared_ptr<IVssBackupComponents> backupComponents_;
    RequestorState state_ = RequestorState::made;
    std::int32_t snapshotContext_ = 0;
    BackupDest backupDest_ = BackupDest::server;
    VssBackupType backupType_ = VssBackupType::full;
    bool isImport_ = false, remoteRequest_ = false;
    dsDate backupTime_;

    std::vector<std::unique_ptr<VssRequest>> requests_;
    std::uint32_t requestsNotTaken_ = 0;
    std::vector<RegisteredWriter> writers_;
    std::optional<std::vector<WriterMetadataPtr>> gathered_;

    std::u16string stagingRoot_;  // empty: the default one
    std::u16string stagingDir_;   // once it is known
    std::u16string krvNode_, krvServer_, remoteStagingDir_;
    std::u16string ownRoot_;  // a private directory that goes with this object

    bool asrRestore_ = false;
    std::u16string backupDocPath_;  // of a machine that is rebuilt
    std::vector<VolumeMapping> asrVolumeList_;

    PendingRenames pendingRenames_;
    std::chrono::milliseconds longestWait_;
};

// The writers of the system's state, by the words that options have for them ("SYSFILES"), or the files that
// any writer says are worth nothing in a backup: snapshots are without them. rc::writersNotAsked when they
// can't be asked.
Rc VssQuerySystemWriters(VssRequestor& requestor, VssQueryUsage usage, std::vector<std::u16string>& found);

// Documents are UTF-16 with a zero at the end. Who finds one in use waits for it, up to 30 s. They
// are replaced as a whole; 0, or the code of what went wrong.
Rc LoadXmlDocument(std::u16string_view path, std::u16string& document, const Pause& pause = psThreadDelay);
Rc SaveXmlDocument(std::u16string_view path, std::u16string_view document,
                   const Pause& pause = psThreadDelay);

}  // namespace zar
