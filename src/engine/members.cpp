// Everything that the engine starts and stops. A room that keeps something for the
// process adds a line: Holds<T> for an object, Holds<T, Interface> for an answer to a
// lower room's interface, Joins<T> for kinds of backup and restore below those of files, or a
// member of its own where starting can fail.
#include "admin/hardware_scan.h"
#include "archive/archive_kinds.h"
#include "backup/backup_kind.h"
#include "backup/sealed_notes.h"
#include "backup/staging.h"
#include "base/environment.h"
#include "base/memory_pool.h"
#include "base/text/national_formats.h"
#include "base/threads/shutdown.h"
#include "base/threads/thread_manager.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace_flags.h"
#include "c2c/offload_clients.h"
#include "cluster/failover_cluster.h"
#include "cluster/snapshot_restore.h"
#include "disks/vhdx/virtual_disk_api.h"
#include "engine/engine.h"
#include "engine/foundation.h"
#include "engine/log_members.h"
#include "engine/member.h"
#include "engine/option_members.h"
#include "engine/trace_listener.h"
#include "filedata/fs_types.h"
#include "filespace/known_names.h"
#include "image/image_kinds.h"
#include "journal/journal_step.h"
#include "reduction/key_ring.h"
#include "reduction/subfile/delta_object.h"
#include "restore/restore_kind.h"
#include "restore/writing/content_comparison.h"
#include "session/session.h"
#include "session/sign_on/password_file.h"
#include "session/transport/in_process.h"
#include "session/transport/stuck_lines.h"
#include "settings/client_options.h"
#include "snapshot/difference_step.h"
#include "snapshot/local_restore.h"
#include "snapshot/offloaded_backup.h"
#include "snapshot/snapshot_step.h"
#include "sysstate/databases/database_objects.h"
#include "system/machine/cluster.h"
#include "system/machine/cluster_attributes.h"
#include "system/plugins/plugins.h"
#include "system/plugins/space_manager.h"
#include "versions/policy_manager.h"
#include "vm/backup/machine_kind.h"
#include "vm/chains/last_backup_check.h"
#include "vm/described/folder_host.h"
#include "vm/described/folder_list.h"
#include "vm/described/wmi_util.h"
#include "vm/exported/exported_backup.h"
#include "vm/exported/exported_restore.h"
#include "vm/guest/acm.h"
#include "vm/guest/machine_scan.h"
#include "vm/machine/machine_hosts.h"
#include "vm/model/host_functions.h"
#include "vm/mount/directory_repair.h"
#include "vm/mover/api_library.h"
#include "vm/mover/loaded_api.h"
#include "vm/restore/machine_restore.h"
#include "vserver/virtual_server.h"
#include "vss/drive_images.h"

namespace zar {
namespace {

class PluginsMember : public Holds<PluginTable> {
public:
    Rc start(StartUp& startUp) override {
        if (startUp.settings.program != ProgramType::admin) object_.piCreateTable();
        return {};
    }
};

// The password store. Its key and its lock lie in the installation's directory.
class PasswordMember : public EngineMember {
private:
    static std::u16string directory() {
        const Environment* environment = current<Environment>();
        std::u16string directory = environment ? environment->zarDir.value_or(u"") : u"";
        if (!directory.empty() && !directory.ends_with(u'\\')) directory += u'\\';
        return directory;
    }

    PasswordFile store_{directory()};
    Present<PasswordFile> present_{store_};
    Present<EncryptKeyStore> keysPresent_{store_};
};

// The hardware inventory: looked at when the engine starts, for the sign-ons that follow.
class InventoryMember : public Holds<HardwareInventoryScan, HardwareScan> {
public:
    Rc start(StartUp&) override {
        constexpr std::uint16_t refreshDays = 115;
        if (!testFlag(TEST_DISABLEHBJPRESCAN)) object_.refresh(refreshDays);
        return {};
    }
};

// Measures where the run's time goes when the test flag INSTRUMENT wants it.
class InstrumentationMember : public Holds<instrObj> {
public:
    // A report that can't be written is told; the run goes on.
    Rc start(StartUp& startUp) override {
        if (!testFlag(TEST_INSTRUMENT)) return {};
        const auto classes = static_cast<std::uint16_t>(testFlagNumber(TEST_INSTRUMENT));
        if (object_.instrInit(startUp.options.errorLogName, classes, testFlag(TEST_INSTRLOG)).ok())
            for (const InstrClass each : {instrDetail, instrApi, instrDbOps}) object_.instrStart(each);
        return {};
    }
};

template <class Member>
std::unique_ptr<EngineMember> make() {
    return std::make_unique<Member>();
}

// clang-format off
constexpr MemberRow rows[] = {
    {Rank::machine,  make<MachineMember>},
    {Rank::machine,  make<EnvironmentMember>},
    {Rank::messages, make<Holds<PoolTable>>},
    {Rank::messages, make<Holds<GlobalRC>>},
    {Rank::messages, make<Holds<NationalFormats>>},
    {Rank::messages, make<MessagesMember>},
    {Rank::messages, make<TraceMember>},
    {Rank::facts,    make<Holds<Cluster>>},
    {Rank::facts,    make<Holds<StateServices, SystemComponents>>},
    {Rank::facts,    make<Holds<FailoverCluster, ClusterServices>>},
    {Rank::facts,    make<Holds<VirtualDiskLibrary>>},
    {Rank::facts,    make<Holds<OwnManagement, ManagementServices>>},
    {Rank::facts,    make<Holds<ManagementCounts, ManagementQueries>>},
    {Rank::facts,    make<FileSubsystemMember>},
    {Rank::facts,    make<SystemInfoMember>},
    {Rank::options,  make<Holds<MachineAnswers, MachineOptions>>},
    {Rank::options,  make<Holds<MachineFileSystems, LocalFileSystems>>},
    {Rank::options,  make<OptionsMember>},
    {Rank::threads,  make<Holds<Shutdown>>},
    {Rank::threads,  make<Holds<thrdMgr>>},
    {Rank::logs,     make<PrescanMember>},
    {Rank::logs,     make<LogsMember>},
    {Rank::logs,     make<Holds<NoticesToPeople, PlatformNotices>>},
    {Rank::rooms,    make<Holds<FsTypes>>},
    {Rank::rooms,    make<Holds<ClusterAttributes>>},
    {Rank::rooms,    make<Holds<KeyRing>>},
    {Rank::rooms,    make<Holds<DeltaAnchor>>},
    {Rank::rooms,    make<PasswordMember>},
    {Rank::rooms,    make<Holds<SessionTable>>},
    {Rank::rooms,    make<Holds<StuckLines>>},
    {Rank::rooms,    make<Holds<InProcessListeners>>},
    {Rank::rooms,    make<Holds<VirtualServerHost>>},
    {Rank::rooms,    make<Holds<BackupKinds>>},
    {Rank::rooms,    make<Holds<RestoreKinds>>},
    {Rank::rooms,    make<Holds<ContentComparison, StoredContents>>},
    {Rank::rooms,    make<PluginsMember>},
    {Rank::rooms,    make<Holds<SpaceManager>>},
    {Rank::rooms,    make<Holds<StagingCleanUps>>},
    {Rank::rooms,    make<Holds<AgentClients, OffloadClients>>},
    {Rank::rooms,    make<Joins<SealedNotes>>},
    {Rank::rooms,    make<Joins<OffloadStep>>},
    {Rank::rooms,    make<Joins<DifferenceStep>>},
    {Rank::rooms,    make<Joins<JournalStep>>},
    {Rank::rooms,    make<Holds<CLocalPolicyManager, LocalSnapshots>>},
    {Rank::rooms,    make<Holds<SnapshotVolumeCheck, ShadowCopyCheck>>},
    {Rank::rooms,    make<Joins<SnapshotStep>>},
    {Rank::rooms,    make<Joins<LocalRestore>>},
    {Rank::rooms,    make<Joins<ArchiveKinds>>},
    {Rank::rooms,    make<Joins<ImageKinds>>},
    {Rank::rooms,    make<Joins<MachineBackups>>},
    {Rank::rooms,    make<Holds<LastBackups, LastBackupCheck>>},
    {Rank::rooms,    make<Holds<AcmProtection, ApplicationProtection>>},
    {Rank::rooms,    make<Joins<MachineScans>>},
    {Rank::rooms,    make<Joins<ExportedBackups>>},
    {Rank::rooms,    make<Joins<DriveBackup>>},
    {Rank::rooms,    make<Holds<ApiLibrary>>},
    {Rank::rooms,    make<Holds<LoadedClientApi>>},
    {Rank::rooms,    make<Holds<HostLibrary>>},
    {Rank::rooms,    make<Holds<MachineHosts>>},
    {Rank::rooms,    make<Joins<MachineRestoreKinds>>},
    {Rank::rooms,    make<Holds<RepairOnDisks, DirectoryRepair>>},
    {Rank::rooms,    make<Joins<ExportedRestore>>},
    {Rank::rooms,    make<Holds<FolderHosts>>},
    {Rank::settled,  make<SettledOptionsMember>},
    {Rank::ready,    make<InstrumentationMember>},
    {Rank::ready,    make<InventoryMember>},
    {Rank::ready,    make<TraceListener>},
};
// clang-format on

}  // namespace

std::span<const MemberRow> engineMembers() {
    return rows;
}

}  // namespace zar
