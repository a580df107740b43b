// clientOptions is the client's configuration: one typed field for each option,
// with its default, named like the option. A plain record: options files,
// command line and server fill it through src/options/, everybody else reads
// the options in force, see current_options.h.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/program_type.h"
#include "base/secret.h"
#include "settings/option_values.h"

namespace zar {

struct ieListAnchor;  // the include and exclude statements, src/options/

struct clientOptions {
    // Connection to the server
    CommMethod commMethod = CommMethod::tcpip;
    std::u16string tcpServerAddress;
    std::int32_t tcpPort = 1500;
    std::int32_t tcpAdminPort = 0;  // 0: tcpPort
    std::u16string tcpClientAddress;
    std::int32_t tcpClientPort = 1501;
    std::uint32_t tcpBuffSize = 32768;   // bytes
    std::int32_t tcpSendBuffSize = -1;   // bytes, -1 the system's own
    std::int32_t tcpWindowSize = 64512;  // bytes, 64512 the default
    bool tcpNoDelay = true;
    bool tcpDebug = false;
    std::u16string namedPipeName = u"\\\\.\\pipe\\Server1";
    std::int32_t shmPort = 1;
    std::u16string shmQueueName = u"\\QUEUES\\VELK\\ZARSERV";
    std::u16string icssName;
    bool ssl = false;
    SslRequired sslRequired = SslRequired::byDefault;
    bool sslFipsMode = false;
    std::int32_t commRestartDuration = 60;
    std::int32_t commRestartInterval = 15;
    bool useLargeBuffers = false;  // and LARGECOMMBUFFERS
    std::int32_t httpPort = 1581;
    std::array<std::int32_t, 2> webPorts{};

    std::u16string storage;  // the folder of the backups when no server has them

    // Connection to a storage agent, past the network
    bool enableLanFree = false;
    CommMethod lanFreeCommMethod = CommMethod::namedPipes;
    std::u16string lanFreeTcpServerAddress = u"127.0.0.1";
    std::int32_t lanFreeTcpPort = 1500;
    std::int32_t lanFreeShmPort = 1;
    bool lanFreeSsl = false;

    // Who signs on, and where
    std::u16string serverName = u"ZARSERV";
    std::u16string defaultServer;
    std::u16string nodeName;  // also holds VIRTUALNODENAME
    std::u16string asNodeName;
    std::u16string nasNodeName;
    std::u16string offloadNodeName;
    Secret password;
    PasswordAccess passwordAccess = PasswordAccess::prompt;
    std::u16string passwordDir;
    bool useReplicationFailover = true;
    bool forceFailover = false;
    std::u16string myPrimaryServerName;

    // Files, logs and traces
    std::u16string optFile;
    bool lockOptFile = true;
    std::u16string errorLogName;
    std::uint32_t errorLogMax = 0;  // bytes, 0 no limit
    LogRetention errorLogRetention;
    std::u16string schedLogName;
    std::uint32_t schedLogMax = 0;  // bytes, 0 no limit
    LogRetention schedLogRetention;
    AuditLogging auditLogging = AuditLogging::off;
    std::u16string auditLogName;
    bool enhancedAuditLogging = true;
    bool eventLogging = false;
    std::u16string traceFile;
    std::u16string traceFlags;  // and TFLAGS
    std::u16string errorProg;
    std::uint32_t traceMax = 0;
    std::uint32_t traceSegSize = 0;  // megabytes
    bool zarTraceListen = false;
    std::u16string stagingDirectory;

    // How the client shows itself
    std::int32_t dateFormat = 0;    // 0: the locale's
    std::int32_t timeFormat = 0;    // 0: the locale's
    std::int32_t numberFormat = 0;  // 0: the locale's
    bool verbose = true;            // QUIET and VERBOSE
    Replace replace = Replace::prompt;
    bool tapePrompt = false;
    ClientView clientView = ClientView::standard;
    bool quotesAreLiteral = false;
    bool wildcardsAreLiteral = false;

    // Schedules
    bool srvPrePostSnapDisabled = false;
    bool srvOptSetEncryptionDisabled = false;
    bool runAsService = false;
    ScheduledMethod method = ScheduledMethod::none;

    // Backup and archive
    bool subdir = false;
    std::int32_t changingRetries = 4;
    std::int32_t resourceUtilization = 2;
    std::uint64_t txnByteLimit = 26214400;  // bytes
    std::uint32_t diskBuffSize = 0;         // kilobytes, settled after all options are read
    bool memoryEfficientBackup = false;
    std::u16string diskCacheLocation;
    AutoFsRename autoFsRename = AutoFsRename::prompt;
    std::u16string archMc;  // management class, empty: the default one
    std::u16string dirMc;
    std::u16string backMc;
    bool archSymlinkAsFile = true;
    bool followSymbolic = false;
    bool preserveLastAccessDate = false;
    bool resetArchiveAttribute = false;
    bool skipNtPermissions = false;
    bool skipNtSecurityCrc = false;
    bool checkReparseContent = false;
    bool caseSensitiveAware = false;
    bool enable8dot3NameSupport = false;
    bool useUncNames = false;
    bool useDirectory = false;
    bool enableArchiveRetentionProtection = false;
    bool localBackupset = false;
    std::u16string journalPipe = u"\\\\.\\pipe\\jnlSessionMgr";
    bool dfsBackupMntPnt = true;

    // Restore
    std::u16string nrTablePath;
    std::uint32_t nrTableSize = 256;
    bool restoreCheckStubAccess = true;
    bool restoreMigState = true;
    bool frsPrimaryRestore = false;
    std::u16string targetPath;

    // Compression, encryption, deduplication, subfile backup
    bool compression = false;
    bool compressAlways = true;
    EncryptKey encryptKey = EncryptKey::save;
    EncryptionType encryptionType = EncryptionType::aes128;
    bool enableClientEncryptKey = false;
    bool migrateEncryptKey = false;
    bool deduplication = false;
    bool enableDedupCache = true;
    std::u16string dedupCachePath;
    std::uint32_t dedupCacheSize = 256;
    bool subfileBackup = false;
    std::u16string subfileCachePath;
    std::uint32_t subfileCacheSize = 10485760;  // bytes

    // Snapshots and images
    bool image = false;
    std::uint32_t imageGapSize = 32;  // kilobytes
    SnapshotProvider snapshotProviderFs = SnapshotProvider::none;
    SnapshotProvider snapshotProviderImage = SnapshotProvider::none;
    std::u16string preSnapshotCmd;
    std::u16string postSnapshotCmd;
    std::u16string snapshotCacheLocation;
    std::int32_t snapshotCacheSize = 1;
    std::uint32_t snapshotFsIdleRetries = 10;
    SnapshotFsIdleWait snapshotFsIdleWait;
    std::u16string vssAltStagingDir;
    bool vssUseSystemProvider = false;
    std::u16string qjServer;
    std::u16string qjBranch;
    std::u16string qjPolicyName;
    std::u16string qjClientName;
    std::u16string qjVolumeName;
    std::u16string qjReposLocation;

    // Machine, cluster and system state
    std::u16string computerName;
    bool clusterNode = false;
    bool clusterDisksOnly = false;
    std::u16string clusterResType;
    bool asrMode = false;
    bool backupRegistry = true;
    SystemStateBackupMethod systemStateBackupMethod = SystemStateBackupMethod::progressive;
    bool skipMissingSysWFiles = true;

    // Virtual machines
    VmBackupType vmBackupType = VmBackupType::fullVm;
    VmFullType vmFullType = VmFullType::vstor;
    std::u16string vmList;
    std::u16string domainVmFile;
    std::u16string domainVmFull;
    std::u16string vmName;
    std::u16string vmMc;
    std::u16string vmCtlMc;
    std::u16string vmcHost;
    std::u16string vmcUser;
    Secret vmcPw;
    std::u16string vmBackDir;
    VmTransport vmBackVcbTransport = VmTransport::retry;
    std::u16string vmVstorTransport;
    std::int32_t vmMaxParallel = 1;
    std::int32_t vmLimitPerHost = 0;
    std::int32_t vmLimitPerDatastore = 0;
    std::int32_t vmTimeout = 180;         // seconds
    std::uint32_t vmMaxVirtualDisks = 2;  // terabytes
    bool vmSkipMaxVirtualDisks = false;   // and VMSKIPMAXVMDKS
    bool vmProcessVmWithIndependent = false;
    bool vmProcessVmWithPrdm = false;
    bool vmNoPrdmDisks = false;
    bool vmNoVrdmDisks = false;
    bool vmEnableTemplateBackups = false;
    bool vmExpireProtect = false;
    bool vmSkipCtlCompression = false;
    bool vmVerifyIfLatest = true;
    VmVerifyIfAction vmVerifyIfAction = VmVerifyIfAction::failBackup;
    bool vmBackupMailboxHistory = true;
    std::uint16_t mbObjRefreshThresh = 50;
    std::uint16_t mbPctRefreshThresh = 50;
    bool cfgOnly = false;

    // Restore of virtual machines
    VmRestoreType vmRestoreType = VmRestoreType::nonInstant;
    VmDiskProvision vmDiskProvision = VmDiskProvision::thick;
    bool vmAutoStartVm = false;
    VmStorageType vmStorageType = VmStorageType::disk;
    std::u16string vmTempDatastore;
    std::u16string vmDefaultDvSwitch;
    std::u16string vmDefaultDvPortGroup;
    std::u16string vmDefaultNetwork;
    std::u16string vmIscsiServerAddress;
    std::u16string datacenter;
    std::u16string datastore;
    std::u16string host;
    bool exportFs = false;
    std::u16string exportParameter;
    std::int32_t mountId = 0;
    std::u16string mountPoint;
    std::u16string mountTag;

    // Virtual applications
    std::u16string domainVcd;
    std::u16string vappName;
    std::u16string vappMc;
    bool verifyVapp = false;
    bool verifyVappExt = false;

    // Space management
    std::uint32_t hsmReparseTag = 0;
    bool skipMigrated = false;
    bool enableSpmRetentionProtection = true;
    Secret qcmaPassword;
    // Domains: what an incremental or image backup covers when the command names nothing.
    struct {
        std::vector<std::u16string> names;  // the first explicitNames were given, the rest is ALL-LOCAL
        std::size_t explicitNames = 0;
        std::vector<std::u16string> excluded;
        std::uint32_t keywords = 0;  // domainKeyword
        bool clusterDisksOnly = false;
        std::vector<std::u16string> image;
        std::vector<std::u16string> nas;
        std::vector<std::u16string> snapshot;
    } domain;

    // Replication: REPLSERVERNAME and the options that follow it fill one entry each.
    std::vector<ReplServer> replServers;
    std::size_t replServerInHand = 0;  // the entry that the next of these options fills
    std::vector<std::u16string> myReplicationServers;
    bool failOverMode = false;
    bool replServersFromServer = false;  // it has named them; that happens once in a process

    bool nodeSwitched = false;  // a user signed on with another node's name

    // Every INCLUDE and EXCLUDE statement in force. Readers keep the version they started with.
    std::shared_ptr<const ieListAnchor> inclExcl;

    // LANGUAGE names the message repository.
    std::u16string repositoryPath;
    std::u16string languageCode;

    // What stands beside single options.
    OptionUnit txnByteLimitUnit = OptionUnit::kilobytes;
    OptionUnit imageGapSizeUnit = OptionUnit::kilobytes;
    bool imageGapSizeGiven = false;
    bool diskCacheMethod = false;  // MEMORYEFFICIENTBACKUP DISKCACHEMETHOD
    bool nodeNameGiven = false;
    bool virtualNodeName = false;     // nodeName came from VIRTUALNODENAME
    bool preSnapshotCleared = false;  // an empty command took the configured one away
    bool postSnapshotCleared = false;
    bool preScheduleCleared = false;
    bool postScheduleCleared = false;
    bool preScheduleWaits = false;  // scheduled work waits for the command's end
    bool postScheduleWaits = false;
    std::vector<std::u16string> domNodes;            // DOMNODE, each line one more
    std::vector<std::u16string> schedCmdExceptions;  // likewise

    // Where the client finds and puts its own files.
    std::u16string configDir;
    std::u16string logDir;
    std::u16string optionsFilePath;  // the user's options file that was read last

    ProgramType appType = ProgramType::backup;  // rows of the option table say whom an option serves

    // Values of options that do nothing here, where they aren't the usual ones.
    struct IdleValue {
        std::int64_t number = 0;
        std::u16string text;
    };
    std::map<OptionId, IdleValue> idle;

    // Who set each option, by OptionId: bits of optionSource, 0 for a default.
    std::array<std::uint16_t, optionIdLimit> setBy{};

    // Options that the caller fixed: no options file changes them.
    struct {
        bool clusterNode = false, nodeName = false, serverName = false, language = false;
        bool errorLogName = false, schedLogName = false, auditLogName = false;
    } marked;
};

}  // namespace zar
