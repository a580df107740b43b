/*
 * Looks up one option in a fixed table and gives back the sentence that tells people why setting
 * it changes nothing. The table pairs option ids with texts; reasons that several options share
 * are named constants, the others stand in their rows. optWhyIdle is the only way in, and an id
 * without a row gets an empty text, by which callers tell that the option has an effect. Nothing
 * here is changed at run time, so calls need no order.
 */
#include "options/table/idle_options.h"

#include <algorithm>

namespace zar {
namespace {

using enum OptionId;

// Each of these serves several rows, so a change of wording reaches all of them at once. For
// example, cron answers for SCHEDMODE as well as for PRESCHEDULECMD, and mountServer for the five
// mount options. A sentence must make sense for every row that uses it, not only for the one at
// hand.
constexpr std::string_view
    cron = "Backups are started by cron here; PRESNAPSHOTCMD and POSTSNAPSHOTCMD run commands around them.",
    migration = "No program here moves files from a disk to the server and leaves stubs.",
    rights = "Whoever may read files can back them up; their rights decide, not this option.",
    oneForm = "What zarc prints has one form.", always = "It is always so here.",
    cloud = "Machines of such a cloud are not reached from here.",
    elsewhereOnly = "It is for another system.",
    mountServer = "'zarc expose vm' shows a machine's backup on this computer or a named one.";

// One idle option and its reason. The order of the rows and their groups help readers only, since
// the search compares ids. When an option gains an effect, its row has to go, or people are still
// told that it does nothing.
struct Row {
    // The key of the search. If an id stood in two rows, the upper one would answer and the lower
    // one would never be seen.
    OptionId id;
    // Must not be empty, because an empty text means that there is no row. It is a view of a
    // literal, which lasts as long as the program, so callers may keep what they get without
    // copying it.
    std::string_view why;
};
// clang-format off
constexpr Row rows[] = {
    // What people rely on
    {revokeRemoteAccess, "Other computers reach this one only while zaragent runs."},
    {managedServices, cron},
    {users, rights},
    {groups, rights},
    {passwordDir, "Passwords lie enciphered in a folder of zarc that only its owner can read."},
    {preScheduleCmd, cron}, {preNScheduleCmd, cron}, {postScheduleCmd, cron}, {postNScheduleCmd, cron},
    {schedLogName, cron}, {schedLogMax, cron}, {schedLogRetention, cron},
    {schedMode, cron}, {querySchedPeriod, cron}, {retryPeriod, cron}, {maxCmdRetries, cron},
    {schedCmdDisabled, cron}, {schedCmdException, cron}, {schedRestRetrDisabled, cron},
    {srvPrePostSchedDisabled, "No command of a server's schedule runs here."},
    {sessionInitiation, "The client always calls the server."},
    {autoDeploy, "New versions come as packages."},

    // Connections
    {tcpAdminPort, "zaradmc calls the server at TCPPORT, too."},
    {webPorts, "HTTPPORT names the one port of zaragent."},
    {tcpCadAddress, cron}, {tcpSendDelay, elsewhereOnly}, {tcpRecvDelay, elsewhereOnly},
    {sslDisableLegacyTls, "Old versions of TLS are never used."},
    {nfsTimeout, "A network disk that does not answer is waited for by the system: mount it with 'soft'."},
    {migrateServer, elsewhereOnly}, {domNode, elsewhereOnly},

    // What is shown
    {scrollPrompt, oneForm}, {scrollLines, oneForm}, {logo, oneForm}, {editor, oneForm}, {optionFormat, oneForm},
    {guiTreeviewAfterBackup, oneForm}, {useUnicodeFilenames, always}, {allowWildcardCh, elsewhereOnly},

    // Backup and restore
    {processorUtilization, "'nice zarc ...' leaves the processor to others."},
    {incrThreshold, "Folders of any size are backed up alike."},
    {skipAclUpdateCheck, "Changed rights are always noticed; SKIPACL leaves rights out."},
    {caseSensitiveAware, always}, {enable8dot3NameSupport, "Files have no short names here."},
    {updateCtime, always}, {afsBackupMntPnt, elsewhereOnly},
    {activateKey, elsewhereOnly}, {collocateByFilespec, elsewhereOnly},
    {efsDecrypt, "Files that their file system enciphers are backed up as they are read."},
    {makeSparseFile, always}, {fastQueryBackup, always}, {e2aObjName, elsewhereOnly},
    {disableNqr, "Whole folders always come without a list."}, {noSnapRestore, elsewhereOnly},
    {snapshotPolicy, elsewhereOnly}, {asrFilesPath, "'zarc restore systemstate asr FOLDER/' brings those files."},
    {autoMount, "Mounted disks are backed up, and nobody mounts others for it."},
    {domainSnapshot, "DOMAIN says what is backed up, from snapshots as well."},
    {fileSpace, elsewhereOnly}, {virtualMountPoint, "Any folder can be named to a backup."},

    // Virtual machines
    {vmBackNoDelete, elsewhereOnly}, {vmTaskMaxTimeout, "VMTIMEOUT limits how long the host may take."},
    {perfMonTcpServerAddress, elsewhereOnly}, {perfMonTcpPort, elsewhereOnly}, {perfMonCommTimeout, elsewhereOnly},
    {vmOsType, "It is found out."}, {vmIscsiAdapter, elsewhereOnly}, {vmIscsiPort, elsewhereOnly},
    {mountUser, mountServer}, {mountType, mountServer}, {mountDataMoverHost, mountServer},
    {mountInitiatingHost, mountServer}, {mountBrowserHost, mountServer},
    {vcdHost, cloud}, {vcdUser, cloud}, {vcdPw, cloud}, {vcdVapp, cloud},

    // Space management
    {hsmBackendMode, migration}, {hsmLogName, migration}, {hsmLogMax, migration}, {hsmLogRetention, migration},
    {hsmLogFormat, migration}, {hsmLogEventFlags, migration}, {hsmLogSampleInterval, migration},
    {hsmEnableImmediateMigrate, migration}, {hsmEventDestroy, migration}, {hsmExtObjIdAttr, migration},
    {hsmGroupedMigrate, migration}, {hsmImmutableFiles, migration}, {hsmDisableAutoMigDaemons, migration},
    {hsmDistributedRecall, migration}, {hsmMultiServer, migration}, {hsmMaxRecallTapeDrives, migration},
    {hsmMigZeroBlockFiles, migration}, {hsmExclusiveBreakTime, migration}, {hsmExclusiveWriteSize, migration},
    {checkForOrphans, migration}, {checkThresholds, migration}, {candidatesInterval, migration},
    {reconcileInterval, migration}, {maxReconcileProc, migration}, {maxThresholdProc, migration},
    {minRecallDaemons, migration}, {maxRecallDaemons, migration}, {migFileExpiration, migration},
    {minMigFileSize, migration}, {maxMigrators, migration}, {maxCandProcs, migration},
    {overlapRecall, migration}, {kernelMessages, migration}, {failoverDisabled, migration},
    {afmSkipUncachedFiles, migration}, {dontLoad, elsewhereOnly},
};
// clang-format on

}  // namespace

// Asked for schedMode it returns the text of cron; asked for tcpPort, which has no row, it returns
// an empty view. It allocates nothing and has no failure to report.
std::string_view optWhyIdle(OptionId id) {
    // Goes through the rows from the top and compares only their ids. Without a match the pointer
    // is one past the last row, so it must be compared with the end before why is read.
    const Row* const row = std::ranges::find(rows, id, &Row::id);
    return row == std::end(rows) ? std::string_view() : row->why;
}

}  // namespace zar
