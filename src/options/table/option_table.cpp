#include <algorithm>
#include <array>
#include <cstddef>
#include <iterator>

#include "options/statements/statement_kinds.h"
#include "options/table/option_callbacks.h"
#include "options/table/option_fields.h"
#include "options/table/option_row.h"

namespace zar {
namespace {

using O = clientOptions;

constexpr OptionNote prescan = OptionNote::prescan, elsewhere = OptionNote::elsewhere,
                     idle = OptionNote::idle;
constexpr std::uint16_t all = 0xFFFF;
constexpr std::uint8_t any = optionFrom::anywhere;
constexpr std::int64_t bytes = 1024, kilobytes = 1, megabytes = 1 << 20;  // sizes are given in kilobytes

// clang-format off
constexpr OptionKeyword sslRequiredWords[] = {
    {u"YES", 1, 2}, {u"NO", 1, 3}, {u"SERVERONLY", 6, 4}, {u"DEFAULT", 3, 1},
};
constexpr OptionKeyword sessionInitiationWords[] = {{u"CLIENT", 1, 1}, {u"SERVERONLY", 7, 2}};
constexpr OptionKeyword passwordAccessWords[] = {{u"PROMPT", 1, 0}, {u"GENERATE", 1, 1}};
constexpr OptionKeyword auditLoggingWords[] = {
    {u"OFF", 3, 0}, {u"NOPE", 4, 0}, {u"FALSE", 1, 0}, {u"NO", 1, 0}, {u"NOWAYMAN", 8, 0}, {u"NON", 3, 0},
    {u"NEIN", 4, 0}, {u"0", 1, 0}, {u"UNCOOL", 6, 0}, {u"NEGATIVE", 8, 0}, {u"BOGUS", 5, 0},
    {u"BASIC", 5, 1}, {u"YES", 3, 1}, {u"YUP", 3, 1}, {u"TRUE", 1, 1}, {u"ON", 2, 1}, {u"YOUBETCHA", 9, 1},
    {u"OUI", 3, 1}, {u"SI", 2, 1}, {u"JA", 2, 1}, {u"COOL", 4, 1}, {u"AFFIRMATIVE", 11, 1}, {u"10-4", 4, 1},
    {u"WAY", 3, 1}, {u"EXCELLENT", 9, 1}, {u"BODACIOUS", 9, 1}, {u"SURE", 4, 1}, {u"MAXIMUM", 3, 4},
    {u"FULL", 4, 4}, {u"UBER", 4, 4}, {u"11", 2, 4},
};
constexpr OptionKeyword replaceWords[] = {{u"YES", 1, 2}, {u"NO", 1, 3}, {u"PROMPT", 1, 1}, {u"ALL", 1, 4}};
constexpr OptionKeyword clientViewWords[] = {{u"STANDARD", 2, 0}, {u"EXPRESS", 2, 1}};
constexpr OptionKeyword optionFormatWords[] = {{u"SHORT", 2, 1}, {u"STANDARD", 2, 0}};
constexpr OptionKeyword schedModeWords[] = {{u"POLLING", 2, 1}, {u"PROMPTED", 2, 2}};
constexpr OptionKeyword autoDeployWords[] = {{u"YES", 1, 0}, {u"NO", 1, 2}, {u"NOREBOOT", 3, 1}};
constexpr OptionKeyword methodWords[] = {
    {u"NONE", 4, 0}, {u"INCREMENTAL", 4, 1}, {u"SELECTIVE", 3, 2}, {u"IMAGE", 2, 3},
};
constexpr OptionKeyword autoFsRenameWords[] = {{u"YES", 1, 1}, {u"NO", 1, 0}, {u"PROMPT", 1, 2}};
constexpr OptionKeyword encryptKeyWords[] = {
    {u"PROMPT", 1, 0}, {u"SAVE", 1, 1}, {u"GENERATE", 1, 2}, {u"NONE", 1, 3},
};
constexpr OptionKeyword encryptionTypeWords[] = {{u"DES56", 4, 0}, {u"AES128", 4, 1}, {u"AES256", 4, 2}};
constexpr OptionKeyword snapshotProviderWords[] = {{u"NONE", 4, 0}, {u"RURU", 4, 1}, {u"VSS", 3, 2}};
constexpr OptionKeyword systemStateBackupMethodWords[] = {
    {u"PROGRESSIVE", 4, 0}, {u"FULL", 4, 1}, {u"OPPORTUNISTIC", 3, 2},
};
constexpr OptionKeyword vmBackupTypeWords[] = {
    {u"FILE", 2, 2}, {u"FULLVM", 2, 1}, {u"HYPERVFULL", 10, 3}, {u"HYPERVINCR", 10, 4},
};
constexpr OptionKeyword vmFullTypeWords[] = {{u"VSTOR", 2, 2}};
constexpr OptionKeyword vmBackVcbTransportWords[] = {
    {u"SAN", 3, 1}, {u"LAN", 3, 2}, {u"HOTADD", 3, 3}, {u"NBD", 3, 4}, {u"NBDSSL", 4, 5}, {u"RETRY", 3, 6},
};
constexpr OptionKeyword vmMaxVirtualDisksWords[] = {
    {u"999", 3, 8}, {u"2", 1, 2}, {u"3", 1, 3}, {u"4", 1, 4}, {u"5", 1, 5}, {u"6", 1, 6}, {u"7", 1, 7},
    {u"8", 1, 8},
};
constexpr OptionKeyword vmExpireProtectWords[] = {{u"YES", 1, 1}, {u"NO", 1, 0}};
constexpr OptionKeyword vmVerifyIfActionWords[] = {
    {u"FAILBACKUP", 4, 0}, {u"FORCEFULL", 5, 1}, {u"PREVIEW", 3, 2},
};
constexpr OptionKeyword vmRestoreTypeWords[] = {
    {u"NONINSTANT", 4, 1}, {u"INSTANTRESTORE", 8, 2}, {u"INSTANTACCESS", 8, 3}, {u"VMCLEANUP", 4, 4},
    {u"VMFULLCLEANUP", 8, 5}, {u"ALLTYPE", 3, 6}, {u"MOUNT", 2, 8}, {u"MOUNTCLEANUP", 6, 9},
    {u"MOUNTCLEANUPALL", 13, 10}, {u"MOUNTRESTOREFILE", 7, 11}, {u"MOUNTSEARCHFILE", 8, 12},
};
constexpr OptionKeyword vmDiskProvisionWords[] = {{u"THICK", 5, 1}, {u"THIN", 4, 2}};
constexpr OptionKeyword vmOsTypeWords[] = {{u"AUTOMATIC", 1, 0}, {u"LINUX", 1, 1}, {u"WINDOWS", 1, 2}};
constexpr OptionKeyword vmStorageTypeWords[] = {{u"DISK", 4, 0}, {u"TAPE", 4, 1}, {u"VTL", 3, 2}};
constexpr OptionKeyword hsmLogFormatWords[] = {{u"TEXT", 1, 1}, {u"PARSED", 1, 2}};
constexpr OptionKeyword hsmLogEventWords[] = {
    {u"SYSTEM", 6, 1}, {u"FS", 2, 2}, {u"FILESYSTEM", 10, 2}, {u"FILE", 4, 4}, {u"EXTERN", 6, 8},
};
constexpr OptionKeyword managedServiceWords[] = {{u"SCHEDULE", 5, 1}, {u"WEBCLIENT", 5, 2}};
constexpr OptionKeyword remoteAccessWords[] = {{u"NONE", 4, 0xFFFF}, {u"ACCESS", 6, 0xFFFE}};
// clang-format on

// How values are read.
constexpr OptionReading yesNo{.form = OptionForm::yesNo};
constexpr OptionReading given{.form = OptionForm::given, .minimum = 1};
constexpr OptionReading switchesOn{.form = OptionForm::optionalYesNo, .minimum = 1};
constexpr OptionReading switchesOff{.form = OptionForm::optionalYesNo, .minimum = 0};
constexpr OptionReading operand{.form = OptionForm::operand};
constexpr OptionReading plainText{.form = OptionForm::plainText, .upperCase = true};

constexpr OptionReading number(std::int64_t minimum, std::int64_t maximum, std::int64_t unit = 1) {
    return {.form = OptionForm::number, .minimum = minimum, .maximum = maximum, .unit = unit};
}
constexpr OptionReading size(std::int64_t minimum, std::int64_t maximum, std::int64_t unit) {
    return {.form = OptionForm::size, .minimum = minimum, .maximum = maximum, .unit = unit};
}
constexpr OptionReading word(std::int64_t minimum, std::int64_t maximum) {
    return {.form = OptionForm::word, .minimum = minimum, .maximum = maximum};
}
constexpr OptionReading capitals(std::int64_t minimum, std::int64_t maximum) {
    return {.form = OptionForm::word, .minimum = minimum, .maximum = maximum, .upperCase = true};
}
constexpr OptionReading path(std::int64_t minimum, std::int64_t maximum) {
    return {.form = OptionForm::word, .minimum = minimum, .maximum = maximum, .path = true};
}
constexpr OptionReading directory(std::int64_t minimum, std::int64_t maximum) {
    return {.form = OptionForm::directory, .minimum = minimum, .maximum = maximum, .path = true};
}
constexpr OptionReading slashText(std::int64_t maximum) {
    return {.form = OptionForm::slashText, .maximum = maximum};
}
// Some take the many words for yes and no as well.
constexpr OptionReading keyword(std::span<const OptionKeyword> words, std::int32_t yes = -1,
                                std::int32_t no = -1) {
    return {.form = OptionForm::keyword, .minimum = yes, .maximum = no, .keywords = words};
}
constexpr OptionReading by(OptionCallback callback, std::int64_t maximum = 0,
                           std::span<const OptionKeyword> words = {}) {
    return {.form = OptionForm::callback, .maximum = maximum, .keywords = words, .callback = callback};
}
constexpr OptionReading byProvider = by(optSnapshotProviderCallback, 0, snapshotProviderWords);
constexpr OptionReading includes(IeKind kind) {
    return {.form = OptionForm::callback,
            .minimum = static_cast<int>(IeMode::include),
            .maximum = static_cast<int>(kind),
            .callback = mxIECallBack};
}
constexpr OptionReading excludes(IeKind kind) {
    return {.form = OptionForm::callback,
            .minimum = static_cast<int>(IeMode::exclude),
            .maximum = static_cast<int>(kind),
            .callback = mxIECallBack};
}

// An option with a field of its name, one that shares another's field, and one
// whose value its callback keeps elsewhere.
#define F(name) OptionId::name, &fieldOf<&O::name>
#define SHARES(name, field) OptionId::name, &fieldOf<&O::field>
#define KEPT(name) OptionId::name, &noField
// One that does nothing here: its value is checked, and shown in the trace.
#define IDLE(name, kind, ...) \
    OptionId::name, &idleField<OptionId::name, OptionField::Kind::kind __VA_OPT__(, ) __VA_ARGS__>

// clang-format off
constexpr OptionRow table[] = {
    // option, and its field                 how it is read                         programs sources

    // Connection to the server
    {F(commMethod),                          by(optCommMethodCallback),             all,    0x03},
    {F(tcpServerAddress),                    word(1, 64),                           all,    0x03},
    {F(tcpPort),                             number(1, 32767),                      all,    0x03},
    {F(tcpAdminPort),                        number(1, 32767),                      all,    0x03},
    {IDLE(tcpCadAddress, text),              word(1, 64),                           0x384,  0x03, idle},
    {F(tcpClientAddress),                    word(1, 64),                           0x385,  0x03},
    {F(tcpClientPort),                       number(1000, 32767),                   0x305,  0x03},
    {F(tcpBuffSize),                         by(optCommMethodCallback),             all,    0x03},
    {F(tcpSendBuffSize),                     by(optCommMethodCallback),             all,    0x03},
    {F(tcpWindowSize),                       by(optCommMethodCallback),             all,    0x03},
    {F(tcpNoDelay),                          yesNo,                                 all,    0x03},
    {F(tcpDebug),                            yesNo,                                 all,    any},
    {KEPT(tcpSendDelay),                 by(optIgnoreCallback),                 all,    0x04, elsewhere},
    {KEPT(tcpRecvDelay),                 by(optIgnoreCallback),                 all,    0x04, elsewhere},
    {F(namedPipeName),                       capitals(1, 255),                      all,    0x03},
    {F(shmPort),                             number(1, 32767),                      all,    0x03},
    {F(shmQueueName),                        capitals(1, 31),                       all,    0x03},
    {F(icssName),                            capitals(1, 8),                        all,    any, elsewhere},
    {F(ssl),                                 yesNo,                                 all,    0x03},
    {F(sslRequired),                         keyword(sslRequiredWords),             all,    0x03},
    {F(sslFipsMode),                         yesNo,                                 all,    0x03},
    {IDLE(sslDisableLegacyTls, yesNo),       yesNo,                                 all,    0x03, idle},
    {IDLE(sessionInitiation, keyword, 1),    keyword(sessionInitiationWords),       0x3C5,  0x03, idle},
    {F(commRestartDuration),                 number(0, 9999),                       all,    0x03},
    {F(commRestartInterval),                 number(0, 65535),                      all,    0x03},
    {F(useLargeBuffers),                     yesNo,                                 all,    0x03},
    {F(httpPort),                            number(1000, 32767),                   0x385,  0x03},
    {F(webPorts),                            by(optWebPortsCallback),               0x384,  0x03},
    {IDLE(managedServices, number, 2),       by(optWordsCallback, 0, managedServiceWords), 0x385,  0x03, idle},
    {IDLE(nfsTimeout, number),               number(0, 120),                        0xFFDF, any, idle},
    {F(storage),                             directory(1, 1023),                    all,    0x05},

    // Connection to a storage agent, past the network
    {F(enableLanFree),                       yesNo,                                 0x345,  0x03},
    {F(lanFreeCommMethod),                   by(optCommMethodCallback),             all,    0x03},
    {F(lanFreeTcpServerAddress),             word(1, 64),                           all,    0x03},
    {F(lanFreeTcpPort),                      number(1, 32767),                      all,    0x03},
    {F(lanFreeShmPort),                      number(1, 32767),                      all,    0x03},
    {F(lanFreeSsl),                          yesNo,                                 all,    0x03},

    // Who signs on, and where
    {F(serverName),                          capitals(1, 64),                       all,    0x06, prescan},
    {F(defaultServer),                       capitals(1, 64),                       all,    any},
    {IDLE(migrateServer, text),              capitals(1, 64),                       all,    any, idle},
    {F(nodeName),                            by(optNodeNameCallback, 64),           0x3E5,  0x03},
    {F(asNodeName),                          by(optAsNodeNameCallback, 64),         0x365,  0x03, prescan},
    {F(nasNodeName),                         capitals(1, 64),                       0x365,  0x03},
    {F(offloadNodeName),                     by(optNodeNameCallback, 64),           0x301,  0x03},
    {IDLE(domNode, text),                    word(1, 6000),                         0x301,  0x03, idle},
    {F(password),                            word(0, 64),                           0xFFFD, any},
    {F(passwordAccess),                      keyword(passwordAccessWords),          0x345,  0x03},
    {F(passwordDir),                         path(1, 1023),                         all,    0x03},
    {IDLE(revokeRemoteAccess, keyword, 0xFFFF), keyword(remoteAccessWords),          0x304,  0x03, idle},
    {F(useReplicationFailover),              yesNo,                                 all,    0x03},
    {F(forceFailover),                       yesNo,                                 all,    0x03},
    {F(myPrimaryServerName),                 capitals(1, 64),                       all,    0x03},

    // Files, logs and traces
    {F(optFile),                             path(0, 1279),                         all,    0x03, prescan},
    {F(lockOptFile),                         yesNo,                                 all,    0x20, prescan},
    {F(errorLogName),                        by(optErrorLogNameCallback, 1279),     all,    0x03, prescan},
    {F(errorLogMax),                         number(0, 2146435072, megabytes),      all,    0x03, prescan},
    {F(errorLogRetention),                   by(optLogRetentionCallback),           all,    0x03, prescan},
    {F(schedLogName),                        path(1, 1279),                         0x305,  0x03, prescan},
    {F(schedLogMax),                         number(0, 2146435072, megabytes),      all,    0x03, prescan},
    {F(schedLogRetention),                   by(optLogRetentionCallback),           all,    0x03, prescan},
    {F(auditLogging),                        keyword(auditLoggingWords),            0x305,  0x03, prescan},
    {F(auditLogName),                        path(1, 1280),                         0x305,  0x03, prescan},
    {F(enhancedAuditLogging),                yesNo,                                 0x020,  0x04, elsewhere},
    {F(eventLogging),                        yesNo,                                 0x301,  0x05},
    {F(errorProg),                           slashText(127),                        0x020,  any},
    {F(traceFile),                           by(optTraceCallback, 1024),            all,    0x05, prescan},
    {F(traceFlags),                          by(optTraceCallback, 1024),            all,    any, prescan},
    {F(traceMax),                            number(0, 4294967295),                 all,    0x05, prescan},
    {F(traceSegSize),                        number(0, 1000),                       all,    0x05, prescan},
    {F(zarTraceListen),                      yesNo,                                 0x3E5,  0x03},
    {F(stagingDirectory),                    directory(1, 1023),                    all,    0x05},

    // How the client shows itself
    {F(dateFormat),                          by(optFormatCallback),                 all,    0x05, prescan},
    {F(timeFormat),                          by(optFormatCallback),                 all,    0x05, prescan},
    {F(numberFormat),                        by(optFormatCallback),                 all,    0x05, prescan},
    {F(verbose),                             switchesOn,                            0x325,  0x05},
    {F(replace),                             keyword(replaceWords, 2, 3),           0x305,  0x05},
    {F(tapePrompt),                          yesNo,                                 0x365,  0x05},
    {IDLE(scrollPrompt, yesNo),              yesNo,                                 0x205,  any, idle},
    {IDLE(scrollLines, number, 20),          number(1, 80),                         0x205,  any, idle},
    {IDLE(logo, yesNo, 1),                   yesNo,                                 all,    any, idle},
    {IDLE(editor, yesNo, 1),                 yesNo,                                 all,    any, idle},
    {F(clientView),                          keyword(clientViewWords),              0x3C7,  any},
    {IDLE(optionFormat, keyword),            keyword(optionFormatWords),            0x320,  0x05, idle},
    {IDLE(guiTreeviewAfterBackup, yesNo),    yesNo,                                 all,    any, idle},
    {IDLE(useUnicodeFilenames, yesNo),       yesNo,                                 0x305,  0x05, idle},
    {F(quotesAreLiteral),                    yesNo,                                 all,    0x04},
    {F(wildcardsAreLiteral),                 yesNo,                                 all,    0x04},
    {IDLE(allowWildcardCh, yesNo),           yesNo,                                 0x040,  0x00, idle},

    // Schedules
    {IDLE(schedMode, keyword, 1),            keyword(schedModeWords),               0x3C5,  0x03, idle},
    {IDLE(querySchedPeriod, number, 12),     number(1, 9999),                       0x305,  0x03, idle},
    {IDLE(retryPeriod, number, 20),          number(1, 9999),                       0x305,  0x03, idle},
    {IDLE(maxCmdRetries, number, 2),         number(0, 9999),                       0x305,  0x03, idle},
    {IDLE(preScheduleCmd, text),             by(optScheduleCmdCallback, 1279),      0x305,  0x03, idle},
    {IDLE(preNScheduleCmd, text),            by(optScheduleCmdCallback, 1279),      0x305,  0x03, idle},
    {IDLE(postScheduleCmd, text),            by(optScheduleCmdCallback, 1279),      0x305,  0x03, idle},
    {IDLE(postNScheduleCmd, text),           by(optScheduleCmdCallback, 1279),      0x305,  0x03, idle},
    {IDLE(schedCmdDisabled, yesNo),          yesNo,                                 0x325,  0x03, idle},
    {IDLE(schedCmdException, text),          word(1, 6000),                         0x305,  0x03, idle},
    {IDLE(schedRestRetrDisabled, yesNo),     yesNo,                                 0x325,  0x03, idle},
    {IDLE(srvPrePostSchedDisabled, yesNo),   yesNo,                                 0x325,  0x03, idle},
    {F(srvPrePostSnapDisabled),              yesNo,                                 0x325,  0x03},
    {F(srvOptSetEncryptionDisabled),         yesNo,                                 0x325,  0x03},
    {F(runAsService),                        yesNo,                                 0x305,  0x05},
    {IDLE(autoDeploy, keyword),              keyword(autoDeployWords),              0x201,  0x03, idle},
    {F(method),                              keyword(methodWords),                  0x305,  0x0B},

    // Backup and archive
    {F(subdir),                              yesNo,                                 0x321,  0x05},
    {F(changingRetries),                     number(0, 4),                          0x325,  0x03},
    {F(resourceUtilization),                 number(1, 100),                        0x305,  0x03},
    {F(txnByteLimit),                        size(307200, 34359738368, bytes),      all,    0x03},
    {F(diskBuffSize),                        number(16, 1023),                      all,    0x03},
    {IDLE(processorUtilization, number),     number(-2147483648, 2147483647),       0x305,  0x03, idle},
    {F(memoryEfficientBackup),               by(optMemEfficientCallback),           all,    any},
    {F(diskCacheLocation),                   path(0, 1279),                         all,    0x03},
    {IDLE(incrThreshold, number),            number(0, 2000000000),                 0x36D,  0x01, idle},
    {F(autoFsRename),                        keyword(autoFsRenameWords, 1, 0),      0x305,  0x03},
    {F(archMc),                              plainText,                             0x001,  0x20},
    {F(dirMc),                               by(optMgmtClassCallback),              0x345,  0x03},
    {F(backMc),                              plainText,                             0x001,  0x20},
    {F(archSymlinkAsFile),                   yesNo,                                 all,    0x05},
    {F(followSymbolic),                      yesNo,                                 all,    0x05},
    {IDLE(activateKey, yesNo, 1),            yesNo,                                 0x345,  0x05, idle},
    {IDLE(collocateByFilespec, yesNo),       yesNo,                                 all,    0x05, idle},
    {F(preserveLastAccessDate),              yesNo,                                 0x305,  0x05},
    {F(resetArchiveAttribute),               yesNo,                                 0x305,  0x05},
    {KEPT(updateCtime),                  by(optIgnoreCallback),                 0x305,  0x05, elsewhere},
    {SHARES(skipAcl, skipNtPermissions),     yesNo,                                 0x365,  0x05},
    {IDLE(skipAclUpdateCheck, yesNo),        yesNo,                                 0x365,  0x05, idle},
    {F(skipNtPermissions),                   yesNo,                                 0x345,  0x05},
    {F(skipNtSecurityCrc),                   yesNo,                                 0x345,  0x05},
    {F(checkReparseContent),                 yesNo,                                 all,    0x01},
    {F(caseSensitiveAware),                  yesNo,                                 0x305,  0x05},
    {F(enable8dot3NameSupport),              yesNo,                                 0x305,  0x05},
    {F(useUncNames),                         yesNo,                                 0x305,  0x05},
    {F(useDirectory),                        yesNo,                                 0x345,  0x05},
    {KEPT(efsDecrypt),                   by(optIgnoreCallback),                 0x347,  0x06, elsewhere},
    {IDLE(makeSparseFile, yesNo, 1),         yesNo,                                 all,    any, idle},
    {F(enableArchiveRetentionProtection),    yesNo,                                 0x3C5,  0x03},
    {F(localBackupset),                      yesNo,                                 0x384,  any},
    {F(journalPipe),                         word(1, 255),                          all,    0x03},
    {IDLE(fastQueryBackup, yesNo, 1),        yesNo,                                 0x040,  any, idle},
    {IDLE(e2aObjName, yesNo, 1),             yesNo,                                 0x040,  0x00, idle},
    {KEPT(afsBackupMntPnt),              by(optIgnoreCallback),                 0x305,  0x06, elsewhere},
    {F(dfsBackupMntPnt),                     yesNo,                                 0x305,  0x07},

    // Restore
    {IDLE(disableNqr, yesNo),                yesNo,                                 all,    any, idle},
    {F(nrTablePath),                         path(0, 1024),                         0x365,  0x03},
    {F(nrTableSize),                         number(1, 2048),                       0x365,  0x03},
    {IDLE(noSnapRestore, yesNo),             yesNo,                                 all,    0x05, idle},
    {F(restoreCheckStubAccess),              yesNo,                                 all,    0x01},
    {F(restoreMigState),                     yesNo,                                 all,    0x05},
    {F(frsPrimaryRestore),                   yesNo,                                 0x305,  0x05},
    {F(targetPath),                          word(1, 1024),                         all,    0x03},

    // Compression, encryption, deduplication, subfile backup
    {F(compression),                         yesNo,                                 0x365,  0x03},
    {F(compressAlways),                      yesNo,                                 0x345,  0x05},
    {F(encryptKey),                          keyword(encryptKeyWords),              0x345,  0x03},
    {F(encryptionType),                      keyword(encryptionTypeWords),          0x345,  0x03},
    {F(enableClientEncryptKey),              yesNo,                                 0x345,  0x03},
    {F(migrateEncryptKey),                   yesNo,                                 0x001,  0x03},
    {F(deduplication),                       yesNo,                                 0x345,  0x03},
    {F(enableDedupCache),                    yesNo,                                 0x345,  0x03},
    {F(dedupCachePath),                      path(0, 1024),                         0x345,  0x03},
    {F(dedupCacheSize),                      number(1, 2048),                       0x345,  0x03},
    {F(subfileBackup),                       yesNo,                                 0x305,  0x01},
    {F(subfileCachePath),                    directory(1, 1025),                    0x305,  0x01},
    {F(subfileCacheSize),                    number(1, 1024, megabytes),            0x305,  0x01},

    // Snapshots and images
    {F(image),                               yesNo,                                 0x001,  0x20},
    {F(imageGapSize),                        size(0, 4294967295, kilobytes),        0x345,  0x03},
    {F(snapshotProviderFs),                  byProvider,                            all,    0x03},
    {F(snapshotProviderImage),               byProvider,                            all,    0x03},
    {IDLE(snapshotPolicy, text),             by(optMgmtClassCallback),              0x301,  0x03, idle},
    {F(preSnapshotCmd),                      by(optSnapshotCmdCallback, 1279),      all,    0x03},
    {F(postSnapshotCmd),                     by(optSnapshotCmdCallback, 1279),      all,    0x03},
    {F(snapshotCacheLocation),               by(optSnapshotCmdCallback, 1023),      all,    any},
    {F(snapshotCacheSize),                   number(1, 100),                        all,    0x03},
    {F(snapshotFsIdleRetries),               number(0, 99),                         all,    any},
    {F(snapshotFsIdleWait),                  by(optSnapshotFsIdleWaitCallback),     all,    any},
    {F(vssAltStagingDir),                    directory(1, 1023),                    all,    0x03},
    {F(vssUseSystemProvider),                yesNo,                                 all,    0x05},
    {F(qjServer),                            word(1, 255),                          0x001,  0x20},
    {F(qjBranch),                            word(1, 255),                          0x001,  0x20},
    {F(qjPolicyName),                        word(1, 609),                          0x001,  0x20},
    {F(qjClientName),                        word(1, 609),                          0x001,  0x20},
    {F(qjVolumeName),                        word(1, 255),                          0x001,  0x20},
    {F(qjReposLocation),                     word(1, 255),                          0x001,  0x20},

    // Machine, cluster and system state
    {F(computerName),                        word(1, 64),                           0x001,  0x20},
    {F(clusterNode),                         yesNo,                                 0x3E5,  0x01, prescan},
    {F(clusterDisksOnly),                    yesNo,                                 0x305,  0x05, prescan},
    {F(clusterResType),                      word(1, 255),                          0x3E5,  0x01},
    {F(asrMode),                             yesNo,                                 0x001,  0x20, prescan},
    {IDLE(asrFilesPath, text),               path(1, 1025),                         0x001,  0x20, idle},
    {F(backupRegistry),                      yesNo,                                 0x305,  0x05},
    {F(systemStateBackupMethod),             keyword(systemStateBackupMethodWords), all,    0x03},
    {F(skipMissingSysWFiles),                yesNo,                                 0x345,  0x05},

    // Virtual machines
    {F(vmBackupType),                        keyword(vmBackupTypeWords),            all,    0x03},
    {F(vmFullType),                          keyword(vmFullTypeWords),              all,    0x03},
    {F(vmList),                              by(optVmListCallback, 6000),           all,    0x03},
    {F(domainVmFile),                        by(optVmListCallback, 6000),           all,    0x03},
    {F(domainVmFull),                        by(optVmListCallback, 6000),           all,    0x03},
    {F(vmName),                              word(1, 255),                          all,    0x03},
    {F(vmMc),                                capitals(1, 30),                       all,    0x03},
    {F(vmCtlMc),                             capitals(1, 30),                       all,    0x03},
    {F(vmcHost),                             word(1, 255),                          all,    0x03},
    {F(vmcUser),                             word(1, 255),                          all,    0x03},
    {F(vmcPw),                               by(optVmcPasswordCallback, 255),       all,    0x20},
    {F(vmBackDir),                           directory(1, 1025),                    all,    0x03},
    {F(vmBackVcbTransport),                  keyword(vmBackVcbTransportWords),      all,    0x03},
    {F(vmVstorTransport),                    word(1, 255),                          all,    0x03},
    {IDLE(vmBackNoDelete, yesNo),            yesNo,                                 all,    0x03, idle},
    {F(vmMaxParallel),                       number(1, 50),                         all,    0x03},
    {F(vmLimitPerHost),                      number(0, 50),                         all,    0x03},
    {F(vmLimitPerDatastore),                 number(0, 50),                         all,    0x03},
    {F(vmTimeout),                           number(180, 500),                      all,    0x03},
    {IDLE(vmTaskMaxTimeout, number),         number(0, 4294967295),                 all,    0x03, idle},
    {F(vmMaxVirtualDisks),                   keyword(vmMaxVirtualDisksWords),       all,    0x03},
    {F(vmSkipMaxVirtualDisks),               yesNo,                                 all,    0x03},
    {F(vmProcessVmWithIndependent),          yesNo,                                 all,    0x03},
    {F(vmProcessVmWithPrdm),                 yesNo,                                 all,    0x03},
    {F(vmNoPrdmDisks),                       yesNo,                                 all,    0x03},
    {F(vmNoVrdmDisks),                       yesNo,                                 all,    0x03},
    {F(vmEnableTemplateBackups),             yesNo,                                 all,    0x03},
    {F(vmExpireProtect),                     keyword(vmExpireProtectWords),         all,    0x03},
    {F(vmSkipCtlCompression),                yesNo,                                 all,    0x03},
    {F(vmVerifyIfLatest),                    yesNo,                                 all,    0x03},
    {F(vmVerifyIfAction),                    keyword(vmVerifyIfActionWords),        all,    0x03},
    {F(vmBackupMailboxHistory),              yesNo,                                 0x345,  0x03},
    {F(mbObjRefreshThresh),                  number(2, 8192),                       all,    0x03},
    {F(mbPctRefreshThresh),                  number(1, 99),                         all,    0x03},
    {IDLE(perfMonTcpServerAddress, text),    word(1, 64),                           all,    0x03, idle},
    {IDLE(perfMonTcpPort, number, 5129),     number(1024, 65536),                   all,    0x03, idle},
    {IDLE(perfMonCommTimeout, number, 30),   number(0, 120),                        all,    any, idle},
    {F(cfgOnly),                             given,                                 0x001,  0x20},

    // Restore of virtual machines
    {F(vmRestoreType),                       keyword(vmRestoreTypeWords),           0x201,  0x03},
    {F(vmDiskProvision),                     keyword(vmDiskProvisionWords),         0x201,  0x03},
    {F(vmAutoStartVm),                       yesNo,                                 0x201,  0x03},
    {IDLE(vmOsType, keyword),                keyword(vmOsTypeWords),                0x201,  0x03, idle},
    {F(vmStorageType),                       keyword(vmStorageTypeWords),           all,    0x03},
    {F(vmTempDatastore),                     word(1, 255),                          0x201,  0x03},
    {F(vmDefaultDvSwitch),                   word(1, 255),                          all,    0x03},
    {F(vmDefaultDvPortGroup),                word(1, 255),                          all,    0x03},
    {F(vmDefaultNetwork),                    word(1, 255),                          all,    0x03},
    {IDLE(vmIscsiAdapter, text),             word(1, 255),                          0x201,  0x03, idle},
    {IDLE(vmIscsiPort, number, 3260),        number(1, 32767),                      0x201,  0x03, idle},
    {F(vmIscsiServerAddress),                capitals(1, 255),                      all,    0x03},
    {F(datacenter),                          word(1, 255),                          all,    0x03},
    {F(datastore),                           word(1, 255),                          all,    0x03},
    {F(host),                                word(1, 255),                          all,    0x03},
    {F(exportFs),                            yesNo,                                 0x201,  0x03},
    {F(exportParameter),                     word(1, 255),                          0x301,  0x03},
    {F(mountId),                             number(1, 1000),                       0x201,  0x03},
    {F(mountPoint),                          word(1, 1024),                         0x201,  0x03},
    {F(mountTag),                            word(1, 1024),                         0x201,  0x03},
    {IDLE(mountUser, text),                  word(1, 1024),                         0x201,  0x03, idle},
    {IDLE(mountType, text),                  word(1, 1024),                         0x201,  0x03, idle},
    {IDLE(mountDataMoverHost, text),         word(1, 1024),                         0x201,  0x03, idle},
    {IDLE(mountInitiatingHost, text),        word(1, 1024),                         0x201,  0x03, idle},
    {IDLE(mountBrowserHost, text),           word(1, 1024),                         0x201,  0x03, idle},

    // Virtual applications
    {F(domainVcd),                           by(optVmListCallback, 6000),           all,    0x03},
    {F(vappName),                            word(1, 255),                          all,    0x03},
    {F(vappMc),                              capitals(1, 30),                       all,    0x03},
    {IDLE(vcdHost, text),                    word(1, 255),                          all,    0x03, idle},
    {IDLE(vcdUser, text),                    word(1, 255),                          all,    0x03, idle},
    {IDLE(vcdPw, secret),                    by(optVcdPasswordCallback, 255),       all,    0x20, idle},
    {IDLE(vcdVapp, yesNo),                   yesNo,                                 all,    0x03, idle},
    {F(verifyVapp),                          given,                                 all,    0x20},
    {F(verifyVappExt),                       given,                                 all,    0x20},

    // Space management
    {KEPT(hsmBackendMode),               by(optIgnoreCallback),                 all,    0x02, elsewhere},
    {IDLE(hsmLogName, text),                 path(1, 1279),                         all,    0x03, idle},
    {IDLE(hsmLogMax, number),                number(0, 2146435072, megabytes),      all,    0x03, idle},
    {IDLE(hsmLogRetention, number, LogRetention::forever), by(optLogRetentionCallback),           all,    0x03, idle},
    {IDLE(hsmLogFormat, keyword, 1),         keyword(hsmLogFormatWords),            all,    0x03, idle},
    {IDLE(hsmLogEventFlags, number),         by(optWordsCallback, 0, hsmLogEventWords), all,    0x03, idle},
    {IDLE(hsmLogSampleInterval, number, 3600), number(0, 9999999),                    all,    0x03, idle},
    {F(hsmReparseTag),                       number(0, 4294967295),                 all,    0x01},
    {KEPT(hsmEnableImmediateMigrate),    by(optIgnoreCallback),                 all,    0x04, elsewhere},
    {IDLE(hsmEventDestroy, yesNo),           yesNo,                                 all,    0x04, idle},
    {IDLE(hsmExtObjIdAttr, yesNo),           yesNo,                                 all,    0x04, idle},
    {IDLE(hsmGroupedMigrate, yesNo),         yesNo,                                 all,    0x04, idle},
    {IDLE(hsmImmutableFiles, yesNo),         yesNo,                                 all,    0x04, idle},
    {IDLE(hsmDisableAutoMigDaemons, yesNo),  yesNo,                                 all,    0x04, idle},
    {IDLE(hsmDistributedRecall, yesNo, 1),   yesNo,                                 all,    0x03, idle},
    {IDLE(hsmMultiServer, yesNo),            yesNo,                                 all,    0x04, idle},
    {IDLE(hsmMaxRecallTapeDrives, number, 5), number(1, 10),                         all,    any, idle},
    {KEPT(hsmMigZeroBlockFiles),         by(optIgnoreCallback),                 0x020,  0x02, elsewhere},
    {KEPT(hsmExclusiveBreakTime),        by(optIgnoreCallback),                 all,    0x03, elsewhere},
    {KEPT(hsmExclusiveWriteSize),        by(optIgnoreCallback),                 all,    0x03, elsewhere},
    {IDLE(checkForOrphans, yesNo),           yesNo,                                 all,    any, idle},
    {IDLE(checkThresholds, number, 5),       number(1, 9999),                       all,    any, idle},
    {IDLE(candidatesInterval, number, 1),    number(0, 9999),                       all,    0x02, idle},
    {IDLE(reconcileInterval, number, 24),    number(0, 9999),                       all,    any, idle},
    {IDLE(maxReconcileProc, number, 3),      number(1, 99),                         all,    any, idle},
    {IDLE(maxThresholdProc, number, 3),      number(1, 99),                         all,    any, idle},
    {IDLE(minRecallDaemons, number, 3),      number(1, 99),                         all,    any, idle},
    {IDLE(maxRecallDaemons, number, 20),     number(2, 99),                         all,    any, idle},
    {IDLE(migFileExpiration, number, 7),     number(0, 9999),                       all,    any, idle},
    {IDLE(minMigFileSize, number),           number(0, 2147483647),                 all,    0x03, idle},
    {IDLE(maxMigrators, number, 5),          number(1, 20),                         all,    any, idle},
    {IDLE(maxCandProcs, number, 5),          number(2, 20),                         all,    any, idle},
    {IDLE(overlapRecall, yesNo),             yesNo,                                 all,    0x03, idle},
    {IDLE(kernelMessages, yesNo, 1),         yesNo,                                 all,    any, idle},
    {IDLE(failoverDisabled, yesNo),          yesNo,                                 all,    any, idle},
    {F(skipMigrated),                        yesNo,                                 all,    0x05},
    {KEPT(afmSkipUncachedFiles),         by(optIgnoreCallback),                 0x021,  0x02, elsewhere},
    {F(enableSpmRetentionProtection),        yesNo,                                 all,    0x02},
    {F(qcmaPassword),                        word(1, 255),                          all,    0x05},
    {KEPT(dontLoad),                     by(optIgnoreCallback),                 all,    0x02, elsewhere},

    // Domains
    {KEPT(domain),                           by(optDomainCallback),                 0x305,  0x07},
    {KEPT(domainImage),                      by(optImgDomainCallback),              0x305,  0x03},
    {KEPT(domainSnapshot),                   by(optSnapDomainCallback),             0x305,  0x07},
    {KEPT(domainNas),                        by(optNasDomainCallback),              0x041,  0x07},

    // Replication
    {KEPT(replServerName),                   by(optReplServerCallback, 64),         all,    0x03},
    {KEPT(myReplicationServer),              by(optReplServerCallback, 64),         all,    0x03},
    {KEPT(replTcpServerAddress),             by(optReplServerCallback, 64),         all,    0x03},
    {KEPT(replTcpPort),                      by(optReplServerCallback),             all,    0x03},
    {KEPT(replSslPort),                      by(optReplServerCallback),             all,    0x03},
    {KEPT(replServerGuid),                   by(optReplServerCallback, 48),         all,    0x03},

    // Other faces of the options above, and options without a field
    {SHARES(largeCommBuffers, useLargeBuffers), yesNo,                              all,    0x03},
    {SHARES(quiet, verbose),                 switchesOff,                           0x325,  0x05},
    {KEPT(autoMount),                        by(optIgnoreCallback),                 0x305,  any, elsewhere},
    {KEPT(fileSpace),                        by(optIgnoreCallback),                 0x305,  0x03, elsewhere},
    {KEPT(groups),                           by(optIgnoreCallback),                 0x305,  0x03, elsewhere},
    {SHARES(language, repositoryPath),       by(optLanguageCallback, 1024),         all,    0x05, prescan},
    {KEPT(testFlags),                        by(optTraceCallback),                  all,    any, prescan},
    {SHARES(tFlags, traceFlags),             by(optTraceCallback, 1024),            all,    any, prescan},
    {KEPT(users),                            by(optIgnoreCallback),                 0x305,  0x03, elsewhere},
    {KEPT(virtualMountPoint),                by(optIgnoreCallback),                 0x325,  0x02, elsewhere},
    {SHARES(virtualNodeName, nodeName),      by(optVirtualNodeNameCallback, 64),    0x265,  0x05},

    // Include and exclude statements
    {KEPT(dfsInclExcl),                      by(mxInclExclFileCallBack),            0x325,  0x03, elsewhere},
    {KEPT(inclExcl),                         by(mxInclExclFileCallBack),            0x365,  0x03},
    {KEPT(excludeDedup),                     excludes(IeKind::dedup),               0x345,  0x1B},
    {KEPT(includeDedup),                     includes(IeKind::dedup),               0x345,  0x1B},
    {KEPT(ieObjType),                        operand,                               0x365,  0x00},
    {KEPT(options),                          operand,                               0x365,  0x00},
    {KEPT(excludeEncryption),                excludes(IeKind::encryption),          0x365,  0x1B},
    {KEPT(includeEncryption),                includes(IeKind::encryption),          0x365,  0x1B},
    {KEPT(excludeCompression),               excludes(IeKind::compression),         0x365,  0x1B},
    {KEPT(includeCompression),               includes(IeKind::compression),         0x365,  0x1B},
    {KEPT(excludeSubfile),                   excludes(IeKind::subfile),             0x365,  0x1B},
    {KEPT(includeSubfile),                   includes(IeKind::subfile),             0x365,  0x1B},
    {KEPT(includeSystemObject),              includes(IeKind::systemObject),        0x365,  0x1B},
    {KEPT(excludeSystemObject),              excludes(IeKind::systemObject),        0x365,  0x1B},
    {KEPT(excludeSystemService),             excludes(IeKind::systemService),       0x365,  0x1B},
    {KEPT(includeSystemState),               includes(IeKind::systemState),         0x365,  0x1B},
    {KEPT(excludeAttributeSymlink),          excludes(IeKind::symlink),             0x365,  0x1B},
    {KEPT(includeAttributeSymlink),          includes(IeKind::symlink),             0x361,  0x1B},
    {KEPT(includeSize),                      includes(IeKind::size),                0x361,  0x1B},
    {KEPT(size),                             operand,                               0x001,  0x00},
    {KEPT(exclude),                          excludes(IeKind::all),                 0x365,  0x1B},
    {KEPT(excludeArchive),                   excludes(IeKind::archive),             0x365,  0x1B},
    {KEPT(excludeBackup),                    excludes(IeKind::backup),              0x365,  0x1B},
    {KEPT(excludeRestore),                   excludes(IeKind::restore),             0x365,  0x1B},
    {KEPT(excludeDir),                       excludes(IeKind::dir),                 0x325,  0x1B},
    {KEPT(excludeFile),                      excludes(IeKind::file),                0x365,  0x1B},
    {KEPT(excludeFileBackup),                excludes(IeKind::fileBackup),          0x365,  0x1B},
    {KEPT(excludeFileSpaceMgmt),             excludes(IeKind::fileSpaceMgmt),       0x325,  0x1B},
    {KEPT(excludeFs),                        excludes(IeKind::fs),                  0x325,  0x1B},
    {KEPT(excludeImage),                     excludes(IeKind::image),               0x365,  0x0B},
    {KEPT(excludeSpaceMgmt),                 excludes(IeKind::spaceMgmt),           0x325,  0x1B},
    {KEPT(include),                          includes(IeKind::all),                 0x365,  0x1B},
    {KEPT(includeFile),                      includes(IeKind::file),                0x365,  0x1B},
    {KEPT(includeFs),                        includes(IeKind::fs),                  0x365,  0x1B},
    {KEPT(includeArchive),                   includes(IeKind::archive),             0x365,  0x1B},
    {KEPT(includeBackup),                    includes(IeKind::backup),              0x365,  0x1B},
    {KEPT(includeImage),                     includes(IeKind::image),               0x365,  0x0B},
    {KEPT(includeFsNas),                     includes(IeKind::nas),                 0x365,  0x0B},
    {KEPT(excludeFsNas),                     excludes(IeKind::nas),                 0x365,  0x0B},
    {KEPT(includeVmKrvVss),                  includes(IeKind::krvVss),              0x345,  0x1B},
    {KEPT(includeVmDisk),                    includes(IeKind::vmDisk),              0x345,  0x0B},
    {KEPT(excludeVmDisk),                    excludes(IeKind::vmDisk),              0x345,  0x0B},
    {KEPT(includeVm),                        includes(IeKind::vm),                  0x345,  0x0B},
    {KEPT(includeVmSnapshotAttempts),        includes(IeKind::snapshotRetry),       0x345,  0x0B},
    {KEPT(includeVapp),                      includes(IeKind::vapp),                0x345,  0x0B},
    {KEPT(excludeVmSystemService),           excludes(IeKind::vmSystemService),     0x345,  0x0B},
};
// clang-format on
#undef F
#undef SHARES
#undef KEPT
#undef IDLE

constexpr auto byId = [] {
    std::array<const OptionRow*, optionIdLimit> rows{};
    for (const OptionRow& row : table) rows[static_cast<std::size_t>(row.id)] = &row;
    return rows;
}();
static_assert(std::ranges::count(byId, nullptr) + std::size(table) == byId.size(),
              "two options have one number");

}  // namespace

std::span<const OptionRow> optionTable() {
    return table;
}

const OptionRow* optGetOptionRow(OptionId id) {
    const auto at = static_cast<std::size_t>(id);
    return at < byId.size() ? byId[at] : nullptr;
}

}  // namespace zar
