// The service for shadow copies, as "vssapi.dll" offers it. Behind it stand the writers and the
// snapshots of platform/snapshots/: who has an object of it, asks the writers what they have, takes
// part in a set of snapshots with them, and looks at the sets that are kept.
//
//     auto create = CreateVssBackupComponents of "vssapi.dll";
//     std::shared_ptr<IVssBackupComponents> components;
//     HRESULT hr = create(&components);
//
// Several objects work side by side; each belongs to one thread at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/guid.h"
#include "platform/snapshots/described_files.h"
#include "platform/types.h"

using HRESULT = std::int32_t;  // below 0: failed

inline constexpr HRESULT S_OK = 0;
inline constexpr HRESULT S_FALSE = 1;
inline constexpr HRESULT E_UNEXPECTED = static_cast<HRESULT>(0x8000FFFF);
inline constexpr HRESULT E_ACCESSDENIED = static_cast<HRESULT>(0x80070005);
inline constexpr HRESULT E_INVALIDARG = static_cast<HRESULT>(0x80070057);
inline constexpr HRESULT VSS_S_ASYNC_PENDING = 0x42309;
inline constexpr HRESULT VSS_S_ASYNC_FINISHED = 0x4230A;
inline constexpr HRESULT VSS_S_ASYNC_CANCELLED = 0x4230B;
inline constexpr HRESULT VSS_E_BAD_STATE = static_cast<HRESULT>(0x80042301);
inline constexpr HRESULT VSS_E_OBJECT_NOT_FOUND = static_cast<HRESULT>(0x80042308);
inline constexpr HRESULT VSS_E_OBJECT_ALREADY_EXISTS = static_cast<HRESULT>(0x8004230D);
inline constexpr HRESULT VSS_E_PROVIDER_NOT_REGISTERED = static_cast<HRESULT>(0x80042304);
inline constexpr HRESULT VSS_E_VOLUME_NOT_SUPPORTED = static_cast<HRESULT>(0x8004230C);
inline constexpr HRESULT VSS_E_UNEXPECTED_PROVIDER_ERROR = static_cast<HRESULT>(0x8004230F);
inline constexpr HRESULT VSS_E_INVALID_XML_DOCUMENT = static_cast<HRESULT>(0x80042311);
inline constexpr HRESULT VSS_E_NO_SNAPSHOTS_IMPORTED = static_cast<HRESULT>(0x80042320);
inline constexpr HRESULT VSS_E_REVERT_IN_PROGRESS = static_cast<HRESULT>(0x80042325);
inline constexpr HRESULT VSS_E_NOT_SUPPORTED = static_cast<HRESULT>(0x8004232F);
inline constexpr HRESULT VSS_E_WRITERERROR_TIMEOUT = static_cast<HRESULT>(0x800423F2);
inline constexpr HRESULT VSS_E_WRITERERROR_RETRYABLE = static_cast<HRESULT>(0x800423F3);
inline constexpr HRESULT VSS_E_WRITERERROR_NONRETRYABLE = static_cast<HRESULT>(0x800423F4);

enum VSS_USAGE_TYPE : std::uint8_t {
    VSS_UT_UNDEFINED,
    VSS_UT_BOOTABLESYSTEMSTATE,
    VSS_UT_SYSTEMSERVICE,
    VSS_UT_USERDATA,
    VSS_UT_OTHER
};
enum VSS_COMPONENT_TYPE : std::uint8_t { VSS_CT_UNDEFINED, VSS_CT_DATABASE, VSS_CT_FILEGROUP };
enum VSS_BACKUP_TYPE : std::uint8_t {
    VSS_BT_UNDEFINED,
    VSS_BT_FULL,
    VSS_BT_INCREMENTAL,
    VSS_BT_DIFFERENTIAL,
    VSS_BT_LOG,
    VSS_BT_COPY,
    VSS_BT_OTHER
};
enum VSS_FILE_RESTORE_STATUS : std::uint8_t { VSS_RS_UNDEFINED, VSS_RS_NONE, VSS_RS_ALL, VSS_RS_FAILED };
enum VSS_WRITER_STATE : std::uint8_t {
    VSS_WS_UNKNOWN,
    VSS_WS_STABLE,
    VSS_WS_WAITING_FOR_FREEZE,
    VSS_WS_WAITING_FOR_THAW,
    VSS_WS_WAITING_FOR_POST_SNAPSHOT,
    VSS_WS_WAITING_FOR_BACKUP_COMPLETE,
    VSS_WS_FAILED_AT_IDENTIFY,
    VSS_WS_FAILED_AT_BACKUP_COMPLETE = 12
};
enum VSS_PROVIDER_TYPE : std::uint8_t { VSS_PROV_SYSTEM = 1, VSS_PROV_SOFTWARE, VSS_PROV_HARDWARE };

inline constexpr std::uint32_t VSS_CF_NOT_SYSTEM_STATE = 4;
inline constexpr std::int32_t VSS_CTX_ALL = -1;
inline constexpr std::int32_t VSS_CTX_APP_ROLLBACK = 9;  // kept
inline constexpr std::int32_t VSS_VOLSNAP_ATTR_TRANSPORTABLE = 0x20;

struct VSS_COMPONENTINFO {
    VSS_COMPONENT_TYPE type = VSS_CT_FILEGROUP;
    std::u16string logicalPath, componentName, caption;
    bool selectable = true, selectableForRestore = true;
    std::uint32_t componentFlags = 0;
    std::vector<VssFiledesc> files, databaseFiles, logFiles;
};

// What a writer says of itself: asked now, or read from its document.
class IVssExamineWriterMetadata {
public:
    GUID instanceId, writerId;
    std::u16string writerName;
    VSS_USAGE_TYPE usage = VSS_UT_UNDEFINED;
    std::vector<VSS_COMPONENTINFO> components;
    std::vector<VssFiledesc> excludeFiles;

    std::u16string SaveAsXML() const;
    // VSS_E_INVALID_XML_DOCUMENT for a text that is none.
    HRESULT LoadFromXML(std::u16string_view document);
};
using WriterMetadataPtr = std::shared_ptr<const IVssExamineWriterMetadata>;

class IVssAsync {
public:
    virtual ~IVssAsync() = default;
    // Until the work has ended, at most so long.
    virtual HRESULT Wait(DWORD milliseconds) = 0;
    virtual HRESULT QueryStatus(HRESULT& status) = 0;  // VSS_S_ASYNC_PENDING, _FINISHED, or why it failed
    virtual HRESULT Cancel() = 0;
};
using VssAsyncPtr = std::shared_ptr<IVssAsync>;

struct VssWriterStatus {
    GUID instanceId, writerId;
    std::u16string writerName;
    VSS_WRITER_STATE state = VSS_WS_UNKNOWN;
    HRESULT failure = S_OK;
};

struct VSS_SNAPSHOT_PROP {
    GUID snapshotId, snapshotSetId, providerId;
    std::u16string snapshotDeviceObject;  // "\\?\GLOBALROOT\Device\HarddiskVolumeShadowCopy3"
    std::u16string originalVolumeName;    // "C:\"
    std::u16string exposedName;           // empty: nowhere
};
struct VSS_PROVIDER_PROP {
    GUID providerId;
    std::u16string providerName, providerVersion;
    VSS_PROVIDER_TYPE type = VSS_PROV_SOFTWARE;
};

class IVssBackupComponents {
public:
    virtual ~IVssBackupComponents() = default;

    // With the text that SaveAsXML gave, of snapshots that were taken elsewhere.
    virtual HRESULT InitializeForBackup(const std::u16string* document = nullptr) = 0;
    virtual HRESULT InitializeForRestore(const std::u16string& document) = 0;
    virtual HRESULT SetBackupState(bool selectComponents, bool bootableState, VSS_BACKUP_TYPE type,
                                   bool partialFiles) = 0;
    virtual HRESULT SetContext(std::int32_t context) = 0;

    virtual HRESULT GatherWriterMetadata(VssAsyncPtr& async) = 0;
    virtual HRESULT GetWriterMetadataCount(std::uint32_t& count) = 0;
    virtual HRESULT GetWriterMetadata(std::uint32_t index, WriterMetadataPtr& writer) = 0;
    virtual HRESULT FreeWriterMetadata() = 0;
    virtual HRESULT GatherWriterStatus(VssAsyncPtr& async) = 0;
    virtual HRESULT GetWriterStatusCount(std::uint32_t& count) = 0;
    virtual HRESULT GetWriterStatus(std::uint32_t index, VssWriterStatus& status) = 0;
    virtual HRESULT FreeWriterStatus() = 0;

    virtual HRESULT AddComponent(const GUID& instanceId, const GUID& writerId, VSS_COMPONENT_TYPE type,
                                 std::u16string_view logicalPath, std::u16string_view componentName) = 0;
    virtual HRESULT SetBackupSucceeded(const GUID& instanceId, const GUID& writerId, VSS_COMPONENT_TYPE type,
                                       std::u16string_view logicalPath, std::u16string_view componentName,
                                       bool succeeded) = 0;
    virtual HRESULT SaveAsXML(std::u16string& document) = 0;
    virtual HRESULT BackupComplete(VssAsyncPtr& async) = 0;
    virtual HRESULT AbortBackup() = 0;

    // Components of the document come back. Each of their files and folders has a target, which is its old
    // path or another: where two have one name, one gets another.
    virtual HRESULT SetSelectedForRestoreEx(const GUID& writerId, VSS_COMPONENT_TYPE type,
                                            std::u16string_view logicalPath,
                                            std::u16string_view componentName, bool selected,
                                            const GUID& instanceId = {}) = 0;
    virtual HRESULT AddNewTarget(const GUID& writerId, VSS_COMPONENT_TYPE type,
                                 std::u16string_view logicalPath, std::u16string_view componentName,
                                 const VssFiledesc& file, std::u16string_view path) = 0;
    // What its writer is to know: words of the person who restores; that more of the same backup follows; a
    // part of another component that comes back with this one; that this state is the one that counts.
    virtual HRESULT SetRestoreOptions(const GUID& writerId, VSS_COMPONENT_TYPE type,
                                      std::u16string_view logicalPath, std::u16string_view componentName,
                                      std::u16string_view options) = 0;
    virtual HRESULT SetAdditionalRestores(const GUID& writerId, VSS_COMPONENT_TYPE type,
                                          std::u16string_view logicalPath, std::u16string_view componentName,
                                          bool more) = 0;
    virtual HRESULT AddRestoreSubcomponent(const GUID& writerId, VSS_COMPONENT_TYPE type,
                                           std::u16string_view logicalPath, std::u16string_view componentName,
                                           std::u16string_view partPath, std::u16string_view partName) = 0;
    virtual HRESULT SetAuthoritativeRestore(const GUID& writerId, VSS_COMPONENT_TYPE type,
                                            std::u16string_view logicalPath,
                                            std::u16string_view componentName, bool authoritative) = 0;
    virtual HRESULT SetFileRestoreStatus(const GUID& writerId, VSS_COMPONENT_TYPE type,
                                         std::u16string_view logicalPath, std::u16string_view componentName,
                                         VSS_FILE_RESTORE_STATUS status) = 0;
    // Components of another object that has nothing more to do come back with ours: all of them, or none.
    virtual HRESULT AddRestoresOf(IVssBackupComponents& other) = 0;
    // Who works with the files stops and what is there makes room; afterwards all goes on. Then a failure is
    // VSS_E_BAD_STATE when files of both states are left, VSS_E_UNEXPECTED_PROVIDER_ERROR when all is as
    // before although the restore had succeeded, and else that of a program which does not go on.
    virtual HRESULT PreRestore(VssAsyncPtr& async) = 0;
    virtual HRESULT PostRestore(VssAsyncPtr& async) = 0;

    virtual HRESULT IsVolumeSupported(const GUID& provider, std::u16string_view volume, bool& supported) = 0;
    virtual HRESULT QueryProviders(std::vector<VSS_PROVIDER_PROP>& found) = 0;
    virtual HRESULT QuerySnapshots(std::vector<VSS_SNAPSHOT_PROP>& found) = 0;  // S_FALSE: there are none
    virtual HRESULT GetSnapshotProperties(const GUID& snapshotId, VSS_SNAPSHOT_PROP& properties) = 0;
    // Of a snapshot or of a whole set.
    virtual HRESULT DeleteSnapshots(const GUID& id, std::uint32_t& deleted) = 0;
    // At a letter ("X:") or an empty folder, for everybody.
    virtual HRESULT ExposeSnapshot(const GUID& snapshotId, std::u16string_view at,
                                   std::u16string& exposed) = 0;
    virtual HRESULT UnexposeSnapshot(const GUID& snapshotId) = 0;
    virtual HRESULT BreakSnapshotSetEx(const GUID& setId, std::uint32_t flags, VssAsyncPtr& async) = 0;
    virtual HRESULT ImportSnapshots(VssAsyncPtr& async) = 0;
};

// What the writers say is worth nothing in a backup. Each ordinary backup wants to know it, so that only
// those are asked who may have such files.
std::vector<VssFiledesc> worthlessFiles(std::vector<std::string> folders);

using CreateVssBackupComponentsFunction = HRESULT(std::shared_ptr<IVssBackupComponents>*);
HRESULT CreateVssBackupComponents(std::shared_ptr<IVssBackupComponents>* components);
HRESULT CreateVssExamineWriterMetadata(std::u16string_view document,
                                       std::shared_ptr<IVssExamineWriterMetadata>* writer);

namespace zar {

// The ids by which providers of snapshots are known: this machine itself, and who has made a snapshot, as
// SnapshotSet's Snapshot::provider names him.
inline constexpr GUID systemProvider{
    0xb5946137, 0x7b9f, 0x4925, {0xaf, 0x80, 0x51, 0xab, 0xd6, 0x0b, 0x20, 0xd5}};
GUID providerIdOf(std::string_view maker);
// By which a snapshot is known: that of a volume ("C:") in a kept set.
GUID snapshotIdOf(std::string_view set, std::string_view volume);

}  // namespace zar
