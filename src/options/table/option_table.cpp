#include <algorithm>
#include <array>
#include <cstddef>
#include <iterator>

#include "base/text/words.h"
#include "options/statements/statement_kinds.h"
#include "options/table/option_callbacks.h"
#include "options/table/option_fields.h"
#include "options/table/option_names.h"
#include "options/table/option_there.h"
#include "options/table/option_words.h"
#include "options/table/special_commands.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

using O = clientOptions;
using enum OptionRow::Kind;
using namespace optionIn;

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
    {u"2", 1, 2}, {u"3", 1, 3}, {u"4", 1, 4}, {u"5", 1, 5}, {u"6", 1, 6}, {u"7", 1, 7}, {u"8", 1, 8},
    {u"999", 3, 8},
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

// Nobody asks for it by its number.
constexpr OptionId reportUnchanged{946};

// --- Where options act ---

// Does nothing here, and people may rely on it.
constexpr OptionUse idles(std::string_view why) {
    return {.acts = nowhere, .why = why, .isIdle = true};
}
// ... and nothing is lost without it: a line of a crontab that has it goes on, and is told once.
constexpr OptionUse harmless(std::string_view why, std::uint8_t ways = 0) {
    return {.why = why, .ways = ways, .isIdle = true};
}
// Acts there alone; elsewhere people hear why it does nothing, and what does.
constexpr OptionUse acts(CommandSet in, std::string_view why, std::uint8_t ways = 0) {
    return {.acts = in, .why = why, .ways = ways};
}
// These commands understand it in a way of their own.
constexpr OptionUse own(CommandSet in, std::uint8_t ways = 0) {
    return {.ways = ways, .own = in};
}
constexpr std::uint8_t byAgent = optionBy::agent, ofVersions = optionBy::version,
                       offloaded = optionBy::offload;
constexpr OptionUse alsoThere(OptionUse use) {
    use.ways |= optionBy::there;
    return use;
}
constexpr OptionUse thisEnd{.ways = byAgent}, toldReader{.ways = optionBy::reader};

constexpr std::string_view
    sending = "It is about how something is sent to the backups.",
    bringing = "It is about restores.", stateText = "It is about the state of the machine.",
    machineText = "It is about virtual machines.", otherSystem = "It is for another system.",
    oneFormText = "What zarc prints has one form.",
    statements =
        "It says what is backed up. Name what you mean, or let a program choose: -filelist=- takes what "
        "it prints.";
constexpr OptionUse
    cron = idles(
        "Backups are started by cron here; PRESNAPSHOTCMD and POSTSNAPSHOTCMD run commands around them."),
    migration = idles("No program here moves files from a disk to the server and leaves stubs."),
    rights = idles("Whoever may read files can back them up; their rights decide, not this option."),
    cloud = idles("Machines of such a cloud are not reached from here."),
    mountServer = idles("'zarc expose vm' shows a machine's backup on this computer or a named one."),
    foreign = idles(otherSystem), oneForm = harmless(oneFormText), always = harmless("It is always so here."),
    bufferSize = harmless("DISKBUFFSIZE says it: above 32 KB they are large."),
    noCommand = acts(nowhere, "No command here does what it is about."), whenSent = acts(sends, sending),
    howSent = acts(sends, sending, optionBy::reader), onItsWay = acts(travels, sending, optionBy::reader),
    whenBrought = acts(brings, bringing),
    bySnapshot = acts(sends, "It is about snapshots that are taken for a backup.", offloaded),
    ofArchives = acts(archive, "It is about archives."), ofImages = acts(backupImage, "It is about images."),
    ofState = acts(files | backupSystemState, stateText, offloaded),
    whatIsChosen = acts(chosen, statements, optionBy::reader),
    howItTravels = acts(travels, statements, optionBy::reader), backsUpMachines = acts(machines, machineText),
    bringsMachines = acts(restoreMachines, "It is about virtual machines that come back."),
    bringsOneMachine = acts(restoreVm, "It is about a machine that 'zarc restore vm' brings back."),
    aboutMachines = acts(ofMachines, machineText),
    choosesMachines =
        acts(backupVm | scanVm, "It says which machines 'zarc backup vm' takes when none is named."),
    choosesGroups = acts(backupVapp, "It says which groups 'zarc backup vapp' takes when none is named."),
    showsMachines = acts(restoreVm | exposeVm, "It is about machines' backups that are seen as folders.");

// clang-format off
constexpr OptionRow settings[] = {
    // name, letters that are enough  option, and its field     who     how it is read          programs sources, where it acts

    // Connection to the server
    {u"COMMMETHOD", 5,            F(commMethod),               local,  by(optCommMethodCallback),  all,   0x03, thisEnd},
    {u"TCPSERVERADDRESS", 4,      F(tcpServerAddress),         local,  word(1, 64),                all,   0x03},
    {u"TCPPORT", 4,               F(tcpPort),                  local,  number(1, 32767),           all,   0x03},
    {u"TCPADMINPORT", 7,          F(tcpAdminPort),             local,  number(1, 32767),           all,   0x03, acts(nowhere, "zaradmc alone calls the server there.")},
    {u"TCPCADADDRESS", 7,         IDLE(tcpCadAddress, text),   local,  word(1, 64),                0x384, 0x03, idle, cron},
    {u"TCPCLIENTADDRESS", 10,     F(tcpClientAddress),         local,  word(1, 64),                0x385, 0x03},
    {u"TCPCLIENTPORT", 10,        F(tcpClientPort),            local,  number(1000, 32767),        0x305, 0x03},
    {u"TCPBUFFSIZE", 4,           F(tcpBuffSize),              local,  by(optCommMethodCallback),  all,   0x03, thisEnd},
    {u"TCPSENDBUFFSIZE", 8,       F(tcpSendBuffSize),          local,  by(optCommMethodCallback),  all,   0x03},
    {u"TCPWINDOWSIZE", 4,         F(tcpWindowSize),            local,  by(optCommMethodCallback),  all,   0x03, thisEnd},
    {u"TCPNODELAY", 4,            F(tcpNoDelay),               local,  yesNo,                      all,   0x03, thisEnd},
    {u"TCPDEBUG", 4,              F(tcpDebug),                 local,  yesNo,                      all,   any},
    {u"TCPSENDDELAY", 9,          KEPT(tcpSendDelay),          server, by(optIgnoreCallback),      all,   0x04, elsewhere, harmless(otherSystem)},
    {u"TCPRECVDELAY", 9,          KEPT(tcpRecvDelay),          server, by(optIgnoreCallback),      all,   0x04, elsewhere, harmless(otherSystem)},
    {u"NAMEDPIPENAME", 3,         F(namedPipeName),            local,  capitals(1, 255),           all,   0x03},
    {u"SHMPORT", 4,               F(shmPort),                  local,  number(1, 32767),           all,   0x03},
    {u"SHMQUEUENAME", 4,          F(shmQueueName),             local,  capitals(1, 31),            all,   0x03},
    {u"ICSSNAME", 5,              F(icssName),                 local,  capitals(1, 8),             all,   any, elsewhere},
    {u"SSL", 3,                   F(ssl),                      local,  yesNo,                      all,   0x03},
    {u"SSLREQUIRED", 6,           F(sslRequired),              local,  keyword(sslRequiredWords),  all,   0x03},
    {u"SSLFIPSMODE", 11,          F(sslFipsMode),              local,  yesNo,                      all,   0x03},
    {u"SSLDISABLELEGACYTLS", 16,  IDLE(sslDisableLegacyTls, yesNo), local,  yesNo,                      all,   0x03, idle,
        harmless("Old versions of TLS are never used.")},
    {u"SESSIONINITIATION", 8,     IDLE(sessionInitiation, keyword, 1), local,  keyword(sessionInitiationWords), 0x3C5, 0x03, idle,
        idles("The client always calls the server.")},
    {u"COMMRESTARTDURATION", 12,  F(commRestartDuration),      local,  number(0, 9999),            all,   0x03},
    {u"COMMRESTARTINTERVAL", 12,  F(commRestartInterval),      local,  number(0, 65535),           all,   0x03},
    {u"USELARGEBUFFERS", 6,       F(useLargeBuffers),          local,  yesNo,                      all,   0x03, bufferSize},
    {u"HTTPPORT", 4,              F(httpPort),                 local,  number(1000, 32767),        0x385, 0x03, thisEnd},
    {u"WEBPORTS", 4,              F(webPorts),                 local,  by(optWebPortsCallback),    0x384, 0x03, idles("HTTPPORT names the one port of zaragent.")},
    {u"MANAGEDSERVICES", 8,       IDLE(managedServices, number, 2), server, by(optWordsCallback, 0, managedServiceWords), 0x385, 0x03, idle, cron},
    {u"NFSTIMEOUT", 7,            IDLE(nfsTimeout, number),    server, number(0, 120),             0xFFDF, any, idle,
        idles("A network disk that does not answer is waited for by the system: mount it with 'soft'.")},
    {u"STORAGE", 7,               F(storage),                  local,  directory(1, 1023),         all,   0x05},

    // Connection to a storage agent, past the network
    {u"ENABLELANFREE", 7,         F(enableLanFree),            local,  yesNo,                      0x345, 0x03},
    {u"LANFREECOMMMETHOD", 8,     F(lanFreeCommMethod),        local,  by(optCommMethodCallback),  all,   0x03},
    {u"LANFREETCPSERVERADDRESS", 11, F(lanFreeTcpServerAddress),  local,  word(1, 64),                all,   0x03},
    {u"LANFREETCPPORT", 11,       F(lanFreeTcpPort),           local,  number(1, 32767),           all,   0x03},
    {u"LANFREESHMPORT", 8,        F(lanFreeShmPort),           local,  number(1, 32767),           all,   0x03},
    {u"LANFREESSL", 10,           F(lanFreeSsl),               local,  yesNo,                      all,   0x03},

    // Who signs on, and where
    {u"SERVERNAME", 2,            F(serverName),               local,  capitals(1, 64),            all,   0x06, prescan},
    {u"DEFAULTSERVER", 8,         F(defaultServer),            local,  capitals(1, 64),            all,   any},
    {u"MIGRATESERVER", 4,         IDLE(migrateServer, text),   local,  capitals(1, 64),            all,   any, idle, foreign},
    {u"NODENAME", 3,              F(nodeName),                 local,  by(optNodeNameCallback, 64), 0x3E5, 0x03,
        own(restoreVm | exposeLocal | exposeVm | unexpose | grantVm | grant, byAgent)},
    {u"ASNODENAME", 6,            F(asNodeName),               local,  by(optAsNodeNameCallback, 64), 0x365, 0x03, prescan, thisEnd},
    {u"NASNODENAME", 4,           F(nasNodeName),              local,  capitals(1, 64),            0x365, 0x03},
    {u"OFFLOADNODENAME", 11,      F(offloadNodeName),          server, by(optNodeNameCallback, 64), 0x301, 0x03,
        acts(files | backupWriter, "Another machine does only incremental, selective and 'backup writer'.", offloaded)},
    {u"DOMNODE", 5,               SHARES(domNode, domNodes),   local,  by(optDomNodeCallback),           0x301, 0x03, idle, foreign},
    {u"PASSWORD", 3,              F(password),                 local,  word(0, 64),                0xFFFD, any, thisEnd},
    {u"PASSWORDACCESS", 9,        F(passwordAccess),           local,  keyword(passwordAccessWords), 0x345, 0x03, thisEnd},
    {u"PASSWORDDIR", 11,          F(passwordDir),              local,  path(1, 1023),              all,   0x03,
        idles("Passwords lie enciphered in a folder of zarc that only its owner can read.")},
    {u"REVOKEREMOTEACCESS", 6,    IDLE(revokeRemoteAccess, keyword, 0xFFFF), local,  keyword(remoteAccessWords), 0x304, 0x03, idle,
        idles("Other computers reach this one only while zaragent runs.")},
    {u"USEREPLICATIONFAILOVER", 15, F(useReplicationFailover),   local,  yesNo,                      all,   0x03},
    {u"FORCEFAILOVER", 7,         F(forceFailover),            local,  yesNo,                      all,   0x03},
    {u"MYPRIMARYSERVERNAME", 10,  F(myPrimaryServerName),      local,  capitals(1, 64),            all,   0x03},

    // Files, logs and traces
    {u"OPTFILE", 7,               F(optFile),                  local,  path(0, 1279),              all,   0x03, prescan, thisEnd},
    {u"LOCKOPTFILE", 5,           F(lockOptFile),              local,  yesNo,                      all,   0x20, prescan},
    {u"ERRORLOGNAME", 9,          F(errorLogName),             local,  by(optErrorLogNameCallback, 1279), all,   0x03, prescan, thisEnd},
    {u"ERRORLOGMAX", 9,           F(errorLogMax),              local,  number(0, 2146435072, megabytes), all,   0x03, prescan, thisEnd},
    {u"ERRORLOGRETENTION", 9,     F(errorLogRetention),        local,  by(optLogRetentionCallback), all,   0x03, prescan, thisEnd},
    {u"SCHEDLOGNAME", 9,          F(schedLogName),             local,  path(1, 1279),              0x305, 0x03, prescan, cron},
    {u"SCHEDLOGMAX", 9,           F(schedLogMax),              local,  number(0, 2146435072, megabytes), all,   0x03, prescan, cron},
    {u"SCHEDLOGRETENTION", 9,     F(schedLogRetention),        local,  by(optLogRetentionCallback), all,   0x03, prescan, cron},
    {u"AUDITLOGGING", 9,          F(auditLogging),             local,  keyword(auditLoggingWords), 0x305, 0x03, prescan},
    {u"AUDITLOGNAME", 9,          F(auditLogName),             local,  path(1, 1280),              0x305, 0x03, prescan},
    {u"ENHANCEDAUDITLOGGING", 16, F(enhancedAuditLogging),     local,  yesNo,                      0x020, 0x04, elsewhere, always},
    {u"EVENTLOGGING", 6,          F(eventLogging),             local,  yesNo,                      0x301, 0x05},
    {u"ERRORPROG", 6,             F(errorProg),                local,  slashText(127),             0x020, any},
    {u"TRACEFILE", 7,             F(traceFile),                local,  by(optTraceCallback, 1024), all,   0x05, prescan, thisEnd},
    {u"TRACEFLAGS", 7,            F(traceFlags),               server, by(optTraceCallback, 1024), all,   any, prescan, thisEnd},
    {u"TRACEMAX", 6,              F(traceMax),                 server, number(0, 4294967295),      all,   0x05, prescan, thisEnd},
    {u"TRACESEGSIZE", 6,          F(traceSegSize),             server, number(0, 1000),            all,   0x05, prescan, thisEnd},
    {u"ZARTRACELISTEN", 9,        F(zarTraceListen),           local,  yesNo,                      0x3E5, 0x03, thisEnd},
    {u"STAGINGDIRECTORY", 10,     F(stagingDirectory),         server, directory(1, 1023),         all,   0x05},

    // How the client shows itself
    {u"DATEFORMAT", 4,            F(dateFormat),               local,  by(optFormatCallback),      all,   0x05, prescan, thisEnd},
    {u"TIMEFORMAT", 4,            F(timeFormat),               local,  by(optFormatCallback),      all,   0x05, prescan, thisEnd},
    {u"NUMBERFORMAT", 4,          F(numberFormat),             local,  by(optFormatCallback),      all,   0x05, prescan, thisEnd},
    {u"VERBOSE", 2,               F(verbose),                  server, switchesOn,                 0x325, 0x05, thisEnd},
    {u"REPLACE", 3,               F(replace),                  local,  keyword(replaceWords, 2, 3), 0x305, 0x05,
        acts(brings | restoreMachines | makeBackupset, "Nothing is replaced here.", byAgent)},
    {u"TAPEPROMPT", 5,            F(tapePrompt),               server, yesNo,                      0x365, 0x05, alsoThere({})},
    {u"SCROLLPROMPT", 7,          IDLE(scrollPrompt, yesNo),   server, yesNo,                      0x205, any, idle, harmless(oneFormText, byAgent)},
    {u"SCROLLLINES", 7,           IDLE(scrollLines, number, 20), server, number(1, 80),              0x205, any, idle, harmless(oneFormText, byAgent)},
    {u"LOGO", 4,                  IDLE(logo, yesNo, 1),        local,  yesNo,                      all,   any, idle, oneForm},
    {u"EDITOR", 2,                IDLE(editor, yesNo, 1),      local,  yesNo,                      all,   any, idle, oneForm},
    {u"CLIENTVIEW", 6,            F(clientView),               local,  keyword(clientViewWords),   0x3C7, any},
    {u"OPTIONFORMAT", 7,          IDLE(optionFormat, keyword), local,  keyword(optionFormatWords), 0x320, 0x05, idle, oneForm},
    {u"GUITREEVIEWAFTERBACKUP", 8, IDLE(guiTreeviewAfterBackup, yesNo), local,  yesNo,                      all,   any, idle, idles(oneFormText)},
    {u"USEUNICODEFILENAMES", 11,  IDLE(useUnicodeFilenames, yesNo), local,  yesNo,                      0x305, 0x05, idle, always},
    {u"QUOTESARELITERAL", 5,      F(quotesAreLiteral),         local,  yesNo,                      all,   0x04,
        acts(files | backupGroup | archive | restores | stored, "It is about lists of files.", offloaded)},
    {u"WILDCARDSARELITERAL", 9,   F(wildcardsAreLiteral),      local,  yesNo,                      all,   0x04},
    {u"ALLOWWILDCARDCH", 15,      IDLE(allowWildcardCh, yesNo), local,  yesNo,                      0x040, 0x00, idle, foreign},

    // Schedules
    {u"SCHEDMODE", 8,             IDLE(schedMode, keyword, 1), server, keyword(schedModeWords),    0x3C5, 0x03, idle, cron},
    {u"QUERYSCHEDPERIOD", 8,      IDLE(querySchedPeriod, number, 12), server, number(1, 9999),            0x305, 0x03, idle, cron},
    {u"RETRYPERIOD", 6,           IDLE(retryPeriod, number, 20), server, number(1, 9999),            0x305, 0x03, idle, cron},
    {u"MAXCMDRETRIES", 7,         IDLE(maxCmdRetries, number, 2), server, number(0, 9999),            0x305, 0x03, idle, cron},
    {u"PRESCHEDULECMD", 5,        IDLE(preScheduleCmd, text),  server, by(optScheduleCmdCallback, 1279), 0x305, 0x03, idle, cron},
    {u"PRENSCHEDULECMD", 6,       IDLE(preNScheduleCmd, text), server, by(optScheduleCmdCallback, 1279), 0x305, 0x03, idle, cron},
    {u"POSTSCHEDULECMD", 6,       IDLE(postScheduleCmd, text), server, by(optScheduleCmdCallback, 1279), 0x305, 0x03, idle, cron},
    {u"POSTNSCHEDULECMD", 7,      IDLE(postNScheduleCmd, text), server, by(optScheduleCmdCallback, 1279), 0x305, 0x03, idle, cron},
    {u"SCHEDCMDDISABLED", 9,      IDLE(schedCmdDisabled, yesNo), local,  yesNo,                      0x325, 0x03, idle, cron},
    {u"SCHEDCMDEXCEPTION", 9,     SHARES(schedCmdException, schedCmdExceptions), local,  by(optSchedCmdExceptionCallback, 6000),             0x305, 0x03, idle, cron},
    {u"SCHEDRESTRETRDISABLED", 14, IDLE(schedRestRetrDisabled, yesNo), local,  yesNo,                      0x325, 0x03, idle, cron},
    {u"SRVPREPOSTSCHEDDISABLED", 13, IDLE(srvPrePostSchedDisabled, yesNo), local,  yesNo,                      0x325, 0x03, idle,
        idles("No command of a server's schedule runs here.")},
    {u"SRVPREPOSTSNAPDISABLED", 13, F(srvPrePostSnapDisabled),   local,  yesNo,                      0x325, 0x03},
    {u"SRVOPTSETENCRYPTIONDISABLED", 12, F(srvOptSetEncryptionDisabled), local,  yesNo,                      0x325, 0x03},
    {u"RUNASSERVICE", 6,          F(runAsService),             local,  yesNo,                      0x305, 0x05},
    {u"AUTODEPLOY", 5,            IDLE(autoDeploy, keyword),   local,  keyword(autoDeployWords),   0x201, 0x03, idle, idles("New versions come as packages.")},
    {u"METHOD", 4,                F(method),                   server, keyword(methodWords),       0x305, 0x0B},

    // Backup and archive
    {u"SUBDIR", 2,                F(subdir),                   server, yesNo,                      0x321, 0x05,
        acts(files | backupGroup | archive | restores | stored, "It is about files in folders.", byAgent | offloaded)},
    {u"CHANGINGRETRIES", 3,       F(changingRetries),          server, number(0, 4),               0x325, 0x03, howSent},
    {u"RESOURCEUTILIZATION", 6,   F(resourceUtilization),      server, number(1, 100),             0x305, 0x03},
    {u"TXNBYTELIMIT", 4,          F(txnByteLimit),             server, size(307200, 34359738368, bytes), all,   0x03},
    {u"DISKBUFFSIZE", 5,          F(diskBuffSize),             local,  number(16, 1023),           all,   0x03},
    {u"PROCESSORUTILIZATION", 9,  IDLE(processorUtilization, number), local,  number(-2147483648, 2147483647), 0x305, 0x03, idle,
        harmless("'nice zarc ...' leaves the processor to others.")},
    {u"MEMORYEFFICIENTBACKUP", 8, F(memoryEfficientBackup),    server, by(optMemEfficientCallback), all,   any, whenSent},
    {u"DISKCACHELOCATION", 10,    F(diskCacheLocation),        server, path(0, 1279),              all,   0x03, whenSent},
    {u"INCRTHRESHOLD", 6,         IDLE(incrThreshold, number), local,  number(0, 2000000000),      0x36D, 0x01, idle,
        harmless("Folders of any size are backed up alike.")},
    {u"AUTOFSRENAME", 5,          F(autoFsRename),             local,  keyword(autoFsRenameWords, 1, 0), 0x305, 0x03, whenSent},
    {u"ARCHMC", 5,                F(archMc),                   local,  plainText,                  0x001, 0x20,
        acts(archive, "It is about archives; a line 'INCLUDE PATTERN CLASS' in zar.opt gives backups to a class.", optionBy::there)},
    {u"DIRMC", 4,                 F(dirMc),                    server, by(optMgmtClassCallback),   0x345, 0x03, howSent},
    {u"BACKMC", 4,                F(backMc),                   local,  plainText,                  0x001, 0x20, acts(sends & ~archive, sending)},
    {u"ARCHSYMLINKASFILE", 8,     F(archSymlinkAsFile),        server, yesNo,                      all,   0x05, alsoThere(ofArchives)},
    {u"FOLLOWSYMBOLIC", 3,        F(followSymbolic),           local,  yesNo,                      all,   0x05,
        acts(brings, "A link is backed up as a link; 'LINK/' means the folder behind it.")},
    {u"ACTIVATEKEY", 8,           IDLE(activateKey, yesNo, 1), local,  yesNo,                      0x345, 0x05, idle, foreign},
    {u"COLLOCATEBYFILESPEC", 3,   IDLE(collocateByFilespec, yesNo), server, yesNo,                      all,   0x05, idle, foreign},
    {u"PRESERVELASTACCESSDATE", 10, F(preserveLastAccessDate),   server, yesNo,                      0x305, 0x05, whenSent},
    {u"RESETARCHIVEATTRIBUTE", 16, F(resetArchiveAttribute),    server, yesNo,                      0x305, 0x05, idles("Files have no archive attribute here.")},
    {u"UPDATECTIME", 8,           KEPT(updateCtime),           local,  by(optIgnoreCallback),      0x305, 0x05, elsewhere, always},
    {u"SKIPACL", 7,               SHARES(skipAcl, skipNtPermissions), local,  yesNo,                      0x365, 0x05, toldReader},
    {u"SKIPACLUPDATECHECK", 8,    IDLE(skipAclUpdateCheck, yesNo), local,  yesNo,                      0x365, 0x05, idle,
        harmless("Changed rights are always noticed; SKIPACL leaves rights out.")},
    {u"SKIPNTPERMISSIONS", 7,     F(skipNtPermissions),        local,  yesNo,                      0x345, 0x05, alsoThere(toldReader)},
    {u"SKIPNTSECURITYCRC", 7,     F(skipNtSecurityCrc),        local,  yesNo,                      0x345, 0x05, alsoThere(howSent)},
    {u"CHECKREPARSECONTENT", 19,  F(checkReparseContent),      local,  yesNo,                      all,   0x01, whenSent},
    {u"CASESENSITIVEAWARE", 14,   F(caseSensitiveAware),       server, yesNo,                      0x305, 0x05, always},
    {u"ENABLE8DOT3NAMESUPPORT", 16, F(enable8dot3NameSupport),   local,  yesNo,                      0x305, 0x05, idles("Files have no short names here.")},
    {u"USEUNCNAMES", 6,           F(useUncNames),              local,  yesNo,                      0x305, 0x05},
    {u"USEDIRECTORY", 6,          F(useDirectory),             local,  yesNo,                      0x345, 0x05},
    {u"EFSDECRYPT", 5,            KEPT(efsDecrypt),            local,  by(optIgnoreCallback),      0x347, 0x06, elsewhere,
        idles("Files that their file system enciphers are backed up as they are read.")},
    {u"MAKESPARSEFILE", 6,        IDLE(makeSparseFile, yesNo, 1), local,  yesNo,                      all,   any, idle, always},
    {u"ENABLEARCHIVERETENTIONPROTECTION", 23, F(enableArchiveRetentionProtection), local,  yesNo,                      0x3C5, 0x03},
    {u"LOCALBACKUPSET", 11,       F(localBackupset),           local,  yesNo,                      0x384, any,
        harmless("'zarc restore backupset FILE' reads a set that lies here.")},
    {u"JOURNALPIPE", 9,           F(journalPipe),              local,  word(1, 255),               all,   0x03},
    {u"FASTQUERYBACKUP", 5,       IDLE(fastQueryBackup, yesNo, 1), local,  yesNo,                      0x040, any, idle, always},
    {u"E2AOBJNAME", 11,           IDLE(e2aObjName, yesNo, 1),  local,  yesNo,                      0x040, 0x00, idle, foreign},
    {u"AFSBACKUPMNTPNT", 4,       KEPT(afsBackupMntPnt),       local,  by(optIgnoreCallback),      0x305, 0x06, elsewhere, foreign},
    {u"DFSBACKUPMNTPNT", 4,       F(dfsBackupMntPnt),          local,  yesNo,                      0x305, 0x07, whenSent},

    // Restore
    {u"DISABLENQR", 10,           IDLE(disableNqr, yesNo),     server, yesNo,                      all,   any, idle,
        idles("Whole folders always come without a list.")},
    {u"NRTABLEPATH", 8,           F(nrTablePath),              server, path(0, 1024),              0x365, 0x03},
    {u"NRTABLESIZE", 8,           F(nrTableSize),              server, number(1, 2048),            0x365, 0x03},
    {u"NOSNAPRESTORE", 7,         IDLE(noSnapRestore, yesNo),  local,  yesNo,                      all,   0x05, idle, foreign},
    {u"RESTORECHECKSTUBACCESS", 16, F(restoreCheckStubAccess),   local,  yesNo,                      all,   0x01, whenBrought},
    {u"RESTOREMIGSTATE", 4,       F(restoreMigState),          local,  yesNo,                      all,   0x05, whenBrought},
    {u"FRSPRIMARYRESTORE", 11,    F(frsPrimaryRestore),        local,  yesNo,                      0x305, 0x05, acts(restoreSystemState | restoreWriter, bringing)},
    {u"TARGETPATH", 7,            F(targetPath),               server, word(1, 1024),              all,   0x03, bringsMachines},

    // Compression, encryption, deduplication, subfile backup
    {u"COMPRESSION", 9,           F(compression),              server, yesNo,                      0x365, 0x03, alsoThere(onItsWay)},
    {u"COMPRESSALWAYS", 9,        F(compressAlways),           server, yesNo,                      0x345, 0x05, alsoThere(onItsWay)},
    {u"ENCRYPTKEY", 8,            F(encryptKey),               server, keyword(encryptKeyWords),   0x345, 0x03},
    {u"ENCRYPTIONTYPE", 11,       F(encryptionType),           server, keyword(encryptionTypeWords), 0x345, 0x03, onItsWay},
    {u"ENABLECLIENTENCRYPTKEY", 10, F(enableClientEncryptKey),   server, yesNo,                      0x345, 0x03},
    {u"MIGRATEENCRYPTKEY", 10,    F(migrateEncryptKey),        local,  yesNo,                      0x001, 0x03},
    {u"DEDUPLICATION", 6,         F(deduplication),            server, yesNo,                      0x345, 0x03, onItsWay},
    {u"ENABLEDEDUPCACHE", 12,     F(enableDedupCache),         server, yesNo,                      0x345, 0x03, onItsWay},
    {u"DEDUPCACHEPATH", 11,       F(dedupCachePath),           server, path(0, 1024),              0x345, 0x03, acts(sends | queryCache, sending)},
    {u"DEDUPCACHESIZE", 11,       F(dedupCacheSize),           server, number(1, 2048),            0x345, 0x03, acts(sends | queryCache, sending)},
    {u"SUBFILEBACKUP", 8,         F(subfileBackup),            server, yesNo,                      0x305, 0x01, onItsWay},
    {u"SUBFILECACHEPATH", 13,     F(subfileCachePath),         server, directory(1, 1025),         0x305, 0x01, acts(sends | queryCache, sending)},
    {u"SUBFILECACHESIZE", 13,     F(subfileCacheSize),         server, number(1, 1024, megabytes), 0x305, 0x01, acts(sends | queryCache, sending)},

    // Snapshots and images
    {u"IMAGE", 5,                 F(image),                    local,  yesNo,                      0x001, 0x20},
    {u"IMAGEGAPSIZE", 6,          F(imageGapSize),             local,  size(0, 4294967295, kilobytes), 0x345, 0x03, ofImages},
    {u"SNAPSHOTPROVIDERFS", 17,   F(snapshotProviderFs),       server, byProvider,                 all,   0x03, bySnapshot},
    {u"SNAPSHOTPROVIDERIMAGE", 17, F(snapshotProviderImage),    server, byProvider,                 all,   0x03, bySnapshot},
    {u"SNAPSHOTPOLICY", 11,       IDLE(snapshotPolicy, text),  server, by(optMgmtClassCallback),   0x301, 0x03, idle, foreign},
    {u"PRESNAPSHOTCMD", 7,        F(preSnapshotCmd),           server, by(optSnapshotCmdCallback, 1279), all,   0x03, bySnapshot},
    {u"POSTSNAPSHOTCMD", 8,       F(postSnapshotCmd),          server, by(optSnapshotCmdCallback, 1279), all,   0x03, bySnapshot},
    {u"SNAPSHOTCACHELOCATION", 14, F(snapshotCacheLocation),    formerly, by(optSnapshotCmdCallback, 1023), all,   any, bySnapshot},
    {u"SNAPSHOTCACHESIZE", 14,    F(snapshotCacheSize),        formerly, number(1, 100),             all,   0x03, bySnapshot},
    {u"SNAPSHOTFSIDLERETRIES", 15, F(snapshotFsIdleRetries),    formerly, number(0, 99),              all,   any, bySnapshot},
    {u"SNAPSHOTFSIDLEWAIT", 15,   F(snapshotFsIdleWait),       formerly, by(optSnapshotFsIdleWaitCallback), all,   any, bySnapshot},
    {u"VSSALTSTAGINGDIR", 14,     F(vssAltStagingDir),         server, directory(1, 1023),         all,   0x03},
    {u"VSSUSESYSTEMPROVIDER", 13, F(vssUseSystemProvider),     server, yesNo,                      all,   0x05},
    {u"QJSERVER", 3,              F(qjServer),                 local,  word(1, 255),               0x001, 0x20, backsUpMachines},
    {u"QJBRANCH", 3,              F(qjBranch),                 local,  word(1, 255),               0x001, 0x20, backsUpMachines},
    {u"QJPOLICYNAME", 3,          F(qjPolicyName),             local,  word(1, 609),               0x001, 0x20, backsUpMachines},
    {u"QJCLIENTNAME", 3,          F(qjClientName),             local,  word(1, 609),               0x001, 0x20, backsUpMachines},
    {u"QJVOLUMENAME", 3,          F(qjVolumeName),             local,  word(1, 255),               0x001, 0x20, backsUpMachines},
    {u"QJREPOSLOCATION", 3,       F(qjReposLocation),          local,  word(1, 255),               0x001, 0x20, backsUpMachines},

    // Machine, cluster and system state
    {u"COMPUTERNAME", 5,          F(computerName),             local,  word(1, 64),                0x001, 0x20},
    {u"CLUSTERNODE", 7,           F(clusterNode),              local,  yesNo,                      0x3E5, 0x01, prescan},
    {u"CLUSTERDISKSONLY", 13,     F(clusterDisksOnly),         local,  yesNo,                      0x305, 0x05, prescan},
    {u"CLUSTERRESTYPE", 14,       F(clusterResType),           local,  word(1, 255),               0x3E5, 0x01},
    {u"ASRMODE", 4,               F(asrMode),                  local,  yesNo,                      0x001, 0x20, prescan},
    {u"ASRFILESPATH", 11,         IDLE(asrFilesPath, text),    local,  path(1, 1025),              0x001, 0x20, idle,
        idles("'zarc restore systemstate asr FOLDER/' brings those files.")},
    {u"BACKUPREGISTRY", 7,        F(backupRegistry),           local,  yesNo,                      0x305, 0x05, ofState},
    {u"SYSTEMSTATEBACKUPMETHOD", 18, F(systemStateBackupMethod),  server, keyword(systemStateBackupMethodWords), all,   0x03, ofState},
    {u"SKIPMISSINGSYSWFILES", 8,  F(skipMissingSysWFiles),     server, yesNo,                      0x345, 0x05,
        acts(files | backupSystemState | backupWriter, sending, offloaded)},

    // Virtual machines
    {u"VMBACKUPTYPE", 9,          F(vmBackupType),             server, keyword(vmBackupTypeWords), all,   0x03, aboutMachines},
    {u"VMFULLTYPE", 7,            F(vmFullType),               server, keyword(vmFullTypeWords),   all,   0x03, aboutMachines},
    {u"VMLIST", 3,                F(vmList),                   server, by(optVmListCallback, 6000), all,   0x03, choosesMachines},
    {u"DOMAIN.VMFILE", 11,        F(domainVmFile),             server, by(optVmListCallback, 6000), all,   0x03, choosesMachines},
    {u"DOMAIN.VMFULL", 11,        F(domainVmFull),             server, by(optVmListCallback, 6000), all,   0x03, choosesMachines},
    {u"VMNAME", 4,                F(vmName),                   server, word(1, 255),               all,   0x03, alsoThere(bringsOneMachine)},
    {u"VMMC", 4,                  F(vmMc),                     server, capitals(1, 30),            all,   0x03, backsUpMachines},
    {u"VMCTLMC", 5,               F(vmCtlMc),                  server, capitals(1, 30),            all,   0x03, backsUpMachines},
    {u"VMCHOST", 4,               F(vmcHost),                  server, word(1, 255),               all,   0x03},
    {u"VMCUSER", 4,               F(vmcUser),                  server, word(1, 255),               all,   0x03},
    {u"VMCPW", 4,                 F(vmcPw),                    local,  by(optVmcPasswordCallback, 255), all,   0x20},
    {u"VMBACKDIR", 7,             F(vmBackDir),                server, directory(1, 1025),         all,   0x03},
    {u"VMBACKVCBTRANSPORT", 10,   F(vmBackVcbTransport),       server, keyword(vmBackVcbTransportWords), all,   0x03},
    {u"VMVSTORTRANSPORT", 8,      F(vmVstorTransport),         server, word(1, 255),               all,   0x03},
    {u"VMBACKNODELETE", 9,        IDLE(vmBackNoDelete, yesNo), server, yesNo,                      all,   0x03, idle, foreign},
    {u"VMMAXPARALLEL", 6,         F(vmMaxParallel),            server, number(1, 50),              all,   0x03, alsoThere(backsUpMachines)},
    {u"VMLIMITPERHOST", 11,       F(vmLimitPerHost),           server, number(0, 50),              all,   0x03, backsUpMachines},
    {u"VMLIMITPERDATASTORE", 11,  F(vmLimitPerDatastore),      server, number(0, 50),              all,   0x03, backsUpMachines},
    {u"VMTIMEOUT", 6,             F(vmTimeout),                local,  number(180, 500),           all,   0x03},
    {u"VMTASKMAXTIMEOUT", 13,     IDLE(vmTaskMaxTimeout, number), local,  number(0, 4294967295),      all,   0x03, idle,
        idles("VMTIMEOUT limits how long the host may take.")},
    {u"VMMAXVIRTUALDISKS", 13,    F(vmMaxVirtualDisks),        server, keyword(vmMaxVirtualDisksWords), all,   0x03, aboutMachines},
    {u"VMSKIPMAXVMDKS", 13,       F(vmSkipMaxVirtualDisks),    server, yesNo,                      all,   0x03, backsUpMachines},
    {u"VMPROCESSVMWITHINDEPENDENT", 18, F(vmProcessVmWithIndependent), server, yesNo,                      all,   0x03, backsUpMachines},
    {u"VMPROCESSVMWITHPRDM", 18,  F(vmProcessVmWithPrdm),      server, yesNo,                      all,   0x03, backsUpMachines},
    {u"VMNOPRDMDISKS", 7,         F(vmNoPrdmDisks),            server, yesNo,                      all,   0x03, bringsMachines},
    {u"VMNOVRDMDISKS", 7,         F(vmNoVrdmDisks),            server, yesNo,                      all,   0x03, bringsMachines},
    {u"VMENABLETEMPLATEBACKUPS", 12, F(vmEnableTemplateBackups),  server, yesNo,                      all,   0x03},
    {u"VMEXPIREPROTECT", 15,      F(vmExpireProtect),          server, keyword(vmExpireProtectWords), all,   0x03},
    {u"VMSKIPCTLCOMPRESSION", 20, F(vmSkipCtlCompression),     server, yesNo,                      all,   0x03},
    {u"VMVERIFYIFLATEST", 10,     F(vmVerifyIfLatest),         server, yesNo,                      all,   0x03, backsUpMachines},
    {u"VMVERIFYIFACTION", 11,     F(vmVerifyIfAction),         server, keyword(vmVerifyIfActionWords), all,   0x03, backsUpMachines},
    {u"VMBACKUPMAILBOXHISTORY", 13, F(vmBackupMailboxHistory),   local,  yesNo,                      0x345, 0x03},
    {u"MBOBJREFRESHTHRESH", 6,    F(mbObjRefreshThresh),       server, number(2, 8192),            all,   0x03},
    {u"MBPCTREFRESHTHRESH", 6,    F(mbPctRefreshThresh),       server, number(1, 99),              all,   0x03},
    {u"PERFMONTCPSERVERADDRESS", 11, IDLE(perfMonTcpServerAddress, text), local,  word(1, 64),                all,   0x03, idle, foreign},
    {u"PERFMONTCPPORT", 11,       IDLE(perfMonTcpPort, number, 5129), local,  number(1024, 65536),        all,   0x03, idle, foreign},
    {u"PERFMONCOMMTIMEOUT", 11,   IDLE(perfMonCommTimeout, number, 30), local,  number(0, 120),             all,   any, idle, foreign},
    {u"CFGONLY", 7,               F(cfgOnly),                  local,  given,                      0x001, 0x20, bringsOneMachine},

    // Restore of virtual machines
    {u"VMRESTORETYPE", 6,         F(vmRestoreType),            server, keyword(vmRestoreTypeWords), 0x201, 0x03, bringsOneMachine},
    {u"VMDISKPROVISION", 9,       F(vmDiskProvision),          server, keyword(vmDiskProvisionWords), 0x201, 0x03, alsoThere(bringsMachines)},
    {u"VMAUTOSTARTVM", 11,        F(vmAutoStartVm),            server, yesNo,                      0x201, 0x03, alsoThere(bringsMachines)},
    {u"VMOSTYPE", 4,              IDLE(vmOsType, keyword),     server, keyword(vmOsTypeWords),     0x201, 0x03, idle, idles("It is found out.")},
    {u"VMSTORAGETYPE", 10,        F(vmStorageType),            server, keyword(vmStorageTypeWords), all,   0x03},
    {u"VMTEMPDATASTORE", 7,       F(vmTempDatastore),          server, word(1, 255),               0x201, 0x03, bringsOneMachine},
    {u"VMDEFAULTDVSWITCH", 17,    F(vmDefaultDvSwitch),        server, word(1, 255),               all,   0x03, bringsMachines},
    {u"VMDEFAULTDVPORTGROUP", 20, F(vmDefaultDvPortGroup),     server, word(1, 255),               all,   0x03, bringsMachines},
    {u"VMDEFAULTNETWORK", 16,     F(vmDefaultNetwork),         server, word(1, 255),               all,   0x03, bringsMachines},
    {u"VMISCSIADAPTER", 8,        IDLE(vmIscsiAdapter, text),  server, word(1, 255),               0x201, 0x03, idle, foreign},
    {u"VMISCSIPORT", 8,           IDLE(vmIscsiPort, number, 3260), server, number(1, 32767),           0x201, 0x03, idle, foreign},
    {u"VMISCSISERVERADDRESS", 8,  F(vmIscsiServerAddress),     server, capitals(1, 255),           all,   0x03},
    {u"DATACENTER", 5,            F(datacenter),               server, word(1, 255),               all,   0x03, alsoThere(bringsMachines)},
    {u"DATASTORE", 5,             F(datastore),                server, word(1, 255),               all,   0x03, alsoThere(bringsMachines)},
    {u"HOST", 4,                  F(host),                     server, word(1, 255),               all,   0x03, alsoThere(bringsMachines)},
    {u"EXPORTFS", 7,              F(exportFs),                 local,  yesNo,                      0x201, 0x03, showsMachines},
    {u"EXPORTPARAMETER", 7,       F(exportParameter),          local,  word(1, 255),               0x301, 0x03, showsMachines},
    {u"MOUNTID", 6,               F(mountId),                  local,  number(1, 1000),            0x201, 0x03, showsMachines},
    {u"MOUNTPOINT", 6,            F(mountPoint),               local,  word(1, 1024),              0x201, 0x03, showsMachines},
    {u"MOUNTTAG", 6,              F(mountTag),                 local,  word(1, 1024),              0x201, 0x03, showsMachines},
    {u"MOUNTUSER", 9,             IDLE(mountUser, text),       local,  word(1, 1024),              0x201, 0x03, idle, mountServer},
    {u"MOUNTTYPE", 9,             IDLE(mountType, text),       local,  word(1, 1024),              0x201, 0x03, idle, mountServer},
    {u"MOUNTDATAMOVERHOST", 18,   IDLE(mountDataMoverHost, text), local,  word(1, 1024),              0x201, 0x03, idle, mountServer},
    {u"MOUNTINITIATINGHOST", 18,  IDLE(mountInitiatingHost, text), local,  word(1, 1024),              0x201, 0x03, idle, mountServer},
    {u"MOUNTBROWSERHOST", 16,     IDLE(mountBrowserHost, text), local,  word(1, 1024),              0x201, 0x03, idle, mountServer},

    // Virtual applications
    {u"DOMAIN.VCD", 10,           F(domainVcd),                server, by(optVmListCallback, 6000), all,   0x03, choosesGroups},
    {u"VAPPNAME", 5,              F(vappName),                 server, word(1, 255),               all,   0x03, bringsMachines},
    {u"VAPPMC", 5,                F(vappMc),                   server, capitals(1, 30),            all,   0x03, backsUpMachines},
    {u"VCDHOST", 4,               IDLE(vcdHost, text),         server, word(1, 255),               all,   0x03, idle, cloud},
    {u"VCDUSER", 4,               IDLE(vcdUser, text),         server, word(1, 255),               all,   0x03, idle, cloud},
    {u"VCDPW", 4,                 IDLE(vcdPw, secret),         server, by(optVcdPasswordCallback, 255), all,   0x20, idle, cloud},
    {u"VCDVAPP", 7,               IDLE(vcdVapp, yesNo),        server, yesNo,                      all,   0x03, idle, cloud},
    {u"VERIFYVAPP", 10,           F(verifyVapp),               server, given,                      all,   0x20, bringsMachines},
    {u"VERIFYVAPPEXT", 13,        F(verifyVappExt),            server, given,                      all,   0x20, bringsMachines},

    // Space management
    {u"HSMBACKENDMODE", 10,       KEPT(hsmBackendMode),        local,  by(optIgnoreCallback),      all,   0x02, elsewhere, migration},
    {u"HSMLOGNAME", 7,            IDLE(hsmLogName, text),      local,  path(1, 1279),              all,   0x03, idle, migration},
    {u"HSMLOGMAX", 7,             IDLE(hsmLogMax, number),     local,  number(0, 2146435072, megabytes), all,   0x03, idle, migration},
    {u"HSMLOGRETENTION", 7,       IDLE(hsmLogRetention, number, LogRetention::forever), local,  by(optLogRetentionCallback), all,   0x03, idle, migration},
    {u"HSMLOGFORMAT", 7,          IDLE(hsmLogFormat, keyword, 1), local,  keyword(hsmLogFormatWords), all,   0x03, idle, migration},
    {u"HSMLOGEVENTFLAGS", 7,      IDLE(hsmLogEventFlags, number), local,  by(optWordsCallback, 0, hsmLogEventWords), all,   0x03, idle, migration},
    {u"HSMLOGSAMPLEINTERVAL", 7,  IDLE(hsmLogSampleInterval, number, 3600), local,  number(0, 9999999),         all,   0x03, idle, migration},
    {u"HSMREPARSETAG", 13,        F(hsmReparseTag),            server, number(0, 4294967295),      all,   0x01},
    {u"HSMENABLEIMMEDIATEMIGRATE", 12, KEPT(hsmEnableImmediateMigrate), local,  by(optIgnoreCallback),      all,   0x04, elsewhere, migration},
    {u"HSMEVENTDESTROY", 8,       IDLE(hsmEventDestroy, yesNo), local,  yesNo,                      all,   0x04, idle, migration},
    {u"HSMEXTOBJIDATTR", 8,       IDLE(hsmExtObjIdAttr, yesNo), local,  yesNo,                      all,   0x04, idle, migration},
    {u"HSMGROUPEDMIGRATE", 8,     IDLE(hsmGroupedMigrate, yesNo), local,  yesNo,                      all,   0x04, idle, migration},
    {u"HSMIMMUTABLEFILES", 8,     IDLE(hsmImmutableFiles, yesNo), local,  yesNo,                      all,   0x04, idle, migration},
    {u"HSMDISABLEAUTOMIGDAEMONS", 8, IDLE(hsmDisableAutoMigDaemons, yesNo), local,  yesNo,                      all,   0x04, idle, migration},
    {u"HSMDISTRIBUTEDRECALL", 8,  IDLE(hsmDistributedRecall, yesNo, 1), local,  yesNo,                      all,   0x03, idle, migration},
    {u"HSMMULTISERVER", 8,        IDLE(hsmMultiServer, yesNo), local,  yesNo,                      all,   0x04, idle, migration},
    {u"HSMMAXRECALLTAPEDRIVES", 8, IDLE(hsmMaxRecallTapeDrives, number, 5), local,  number(1, 10),              all,   any, idle, migration},
    {u"HSMMIGZEROBLOCKFILES", 10, KEPT(hsmMigZeroBlockFiles),  local,  by(optIgnoreCallback),      0x020, 0x02, elsewhere, migration},
    {u"HSMEXCLUSIVEBREAKTIME", 14, KEPT(hsmExclusiveBreakTime), local,  by(optIgnoreCallback),      all,   0x03, elsewhere, migration},
    {u"HSMEXCLUSIVEWRITESIZE", 14, KEPT(hsmExclusiveWriteSize), local,  by(optIgnoreCallback),      all,   0x03, elsewhere, migration},
    {u"CHECKFORORPHANS", 6,       IDLE(checkForOrphans, yesNo), local,  yesNo,                      all,   any, idle, migration},
    {u"CHECKTHRESHOLDS", 6,       IDLE(checkThresholds, number, 5), local,  number(1, 9999),            all,   any, idle, migration},
    {u"CANDIDATESINTERVAL", 11,   IDLE(candidatesInterval, number, 1), local,  number(0, 9999),            all,   0x02, idle, migration},
    {u"RECONCILEINTERVAL", 4,     IDLE(reconcileInterval, number, 24), local,  number(0, 9999),            all,   any, idle, migration},
    {u"MAXRECONCILEPROC", 7,      IDLE(maxReconcileProc, number, 3), local,  number(1, 99),              all,   any, idle, migration},
    {u"MAXTHRESHOLDPROC", 4,      IDLE(maxThresholdProc, number, 3), local,  number(1, 99),              all,   any, idle, migration},
    {u"MINRECALLDAEMONS", 4,      IDLE(minRecallDaemons, number, 3), local,  number(1, 99),              all,   any, idle, migration},
    {u"MAXRECALLDAEMONS", 7,      IDLE(maxRecallDaemons, number, 20), local,  number(2, 99),              all,   any, idle, migration},
    {u"MIGFILEEXPIRATION", 4,     IDLE(migFileExpiration, number, 7), local,  number(0, 9999),            all,   any, idle, migration},
    {u"MINMIGFILESIZE", 4,        IDLE(minMigFileSize, number), local,  number(0, 2147483647),      all,   0x03, idle, migration},
    {u"MAXMIGRATORS", 7,          IDLE(maxMigrators, number, 5), server, number(1, 20),              all,   any, idle, migration},
    {u"MAXCANDPROCS", 7,          IDLE(maxCandProcs, number, 5), server, number(2, 20),              all,   any, idle, migration},
    {u"OVERLAPRECALL", 2,         IDLE(overlapRecall, yesNo),  local,  yesNo,                      all,   0x03, idle, migration},
    {u"KERNELMESSAGES", 4,        IDLE(kernelMessages, yesNo, 1), local,  yesNo,                      all,   any, idle, migration},
    {u"FAILOVERDISABLED", 5,      IDLE(failoverDisabled, yesNo), local,  yesNo,                      all,   any, idle, migration},
    {u"SKIPMIGRATED", 5,          F(skipMigrated),             local,  yesNo,                      all,   0x05, howSent},
    {u"AFMSKIPUNCACHEDFILES", 9,  KEPT(afmSkipUncachedFiles),  local,  by(optIgnoreCallback),      0x021, 0x02, elsewhere, migration},
    {u"ENABLESPMRETENTIONPROTECTION", 19, F(enableSpmRetentionProtection), local,  yesNo,                      all,   0x02},
    {u"QCMAPASSWORD", 8,          F(qcmaPassword),             local,  word(1, 255),               all,   0x05},
    {u"DONTLOAD", 5,              KEPT(dontLoad),              local,  by(optIgnoreCallback),      all,   0x02, elsewhere, foreign},

    // Domains
    {u"DOMAIN", 3,                KEPT(domain),                server, by(optDomainCallback),      0x305, 0x07,
        acts(files | backupImage | backupSystemState, "It is about backups without a name.", offloaded)},
    {u"DOMAIN.IMAGE", 9,          KEPT(domainImage),           server, by(optImgDomainCallback),   0x305, 0x03, ofImages},
    {u"DOMAIN.SNAPSHOT", 11,      KEPT(domainSnapshot),        server, by(optSnapDomainCallback),  0x305, 0x07,
        idles("DOMAIN says what is backed up, from snapshots as well.")},
    {u"DOMAIN.NAS", 9,            KEPT(domainNas),             server, by(optNasDomainCallback),   0x041, 0x07},

    // Replication
    {u"REPLSERVERNAME", 14,       KEPT(replServerName),        local,  by(optReplServerCallback, 64), all,   0x03},
    {u"MYREPLICATIONSERVER", 14,  KEPT(myReplicationServer),   local,  by(optReplServerCallback, 64), all,   0x03},
    {u"REPLTCPSERVERADDRESS", 8,  KEPT(replTcpServerAddress),  local,  by(optReplServerCallback, 64), all,   0x03},
    {u"REPLTCPPORT", 8,           KEPT(replTcpPort),           local,  by(optReplServerCallback),  all,   0x03},
    {u"REPLSSLPORT", 8,           KEPT(replSslPort),           local,  by(optReplServerCallback),  all,   0x03},
    {u"REPLSERVERGUID", 14,       KEPT(replServerGuid),        local,  by(optReplServerCallback, 48), all,   0x03},

    // Other faces of the options above, and options without a field
    {u"LARGECOMMBUFFERS", 8,      SHARES(largeCommBuffers, useLargeBuffers), local,  yesNo,                      all,   0x03, bufferSize},
    {u"QUIET", 5,                 SHARES(quiet, verbose),      server, switchesOff,                0x325, 0x05, thisEnd},
    {u"AUTOMOUNT", 5,             KEPT(autoMount),             local,  by(optIgnoreCallback),      0x305, any, elsewhere,
        idles("Mounted disks are backed up, and nobody mounts others for it.")},
    {u"FILESPACE", 6,             KEPT(fileSpace),             local,  by(optIgnoreCallback),      0x305, 0x03, elsewhere, foreign},
    {u"GROUPS", 2,                KEPT(groups),                local,  by(optIgnoreCallback),      0x305, 0x03, elsewhere, rights},
    {u"LANGUAGE", 4,              SHARES(language, repositoryPath), local,  by(optLanguageCallback, 1024), all,   0x05, prescan, thisEnd},
    {u"TESTFLAGS", 2,             KEPT(testFlags),             local,  by(optTraceCallback),       all,   any, prescan, thisEnd},
    {u"TFLAGS", 2,                SHARES(tFlags, traceFlags),  local,  by(optTraceCallback, 1024), all,   any, prescan, thisEnd},
    {u"USERS", 4,                 KEPT(users),                 local,  by(optIgnoreCallback),      0x305, 0x03, elsewhere, rights},
    {u"VIRTUALMOUNTPOINT", 8,     KEPT(virtualMountPoint),     local,  by(optIgnoreCallback),      0x325, 0x02, elsewhere,
        idles("Any folder can be named to a backup.")},
    {u"VIRTUALNODENAME", 8,       SHARES(virtualNodeName, nodeName), local,  by(optVirtualNodeNameCallback, 64), 0x265, 0x05},

    // Include and exclude statements
    {u"DFSINCLEXCL", 4,           KEPT(dfsInclExcl),           local,  by(mxInclExclFileCallBack), 0x325, 0x03, elsewhere},
    {u"INCLEXCL", 5,              KEPT(inclExcl),              server, by(mxInclExclFileCallBack), 0x365, 0x03, acts(sends | restores, statements, offloaded)},
    {u"EXCLUDE.DEDUP", 10,        KEPT(excludeDedup),          local,  excludes(IeKind::dedup),    0x345, 0x1B, howItTravels},
    {u"INCLUDE.DEDUP", 10,        KEPT(includeDedup),          local,  includes(IeKind::dedup),    0x345, 0x1B, howItTravels},
    {u"IEOBJTYPE", 6,             KEPT(ieObjType),             local,  operand,                    0x365, 0x00},
    {u"OPTIONS", 3,               KEPT(options),               local,  operand,                    0x365, 0x00},
    {u"EXCLUDE.ENCRYPTION", 11,   KEPT(excludeEncryption),     local,  excludes(IeKind::encryption), 0x365, 0x1B, howItTravels},
    {u"INCLUDE.ENCRYPTION", 11,   KEPT(includeEncryption),     local,  includes(IeKind::encryption), 0x365, 0x1B, howItTravels},
    {u"EXCLUDE.COMPRESSION", 12,  KEPT(excludeCompression),    local,  excludes(IeKind::compression), 0x365, 0x1B, howItTravels},
    {u"INCLUDE.COMPRESSION", 12,  KEPT(includeCompression),    local,  includes(IeKind::compression), 0x365, 0x1B, howItTravels},
    {u"EXCLUDE.SUBFILE", 12,      KEPT(excludeSubfile),        local,  excludes(IeKind::subfile),  0x365, 0x1B, howItTravels},
    {u"INCLUDE.SUBFILE", 12,      KEPT(includeSubfile),        local,  includes(IeKind::subfile),  0x365, 0x1B, howItTravels},
    {u"INCLUDE.SYSTEMOBJECT", 15, KEPT(includeSystemObject),   local,  includes(IeKind::systemObject), 0x365, 0x1B, ofState},
    {u"EXCLUDE.SYSTEMOBJECT", 15, KEPT(excludeSystemObject),   local,  excludes(IeKind::systemObject), 0x365, 0x1B, ofState},
    {u"EXCLUDE.SYSTEMSERVICE", 16, KEPT(excludeSystemService),  local,  excludes(IeKind::systemService), 0x365, 0x1B, ofState},
    {u"INCLUDE.SYSTEMSTATE", 16,  KEPT(includeSystemState),    local,  includes(IeKind::systemState), 0x365, 0x1B, ofState},
    {u"EXCLUDE.ATTRIBUTE.SYMLINK", 22, KEPT(excludeAttributeSymlink), local,  excludes(IeKind::symlink),  0x365, 0x1B, whatIsChosen},
    {u"INCLUDE.ATTRIBUTE.SYMLINK", 22, KEPT(includeAttributeSymlink), local,  includes(IeKind::symlink),  0x361, 0x1B, whatIsChosen},
    {u"INCLUDE.SIZE", 12,         KEPT(includeSize),           local,  includes(IeKind::size),     0x361, 0x1B, howItTravels},
    {u"SIZE", 4,                  KEPT(size),                  local,  operand,                    0x001, 0x00, own(makeBackupset)},
    {u"EXCLUDE", 7,               KEPT(exclude),               local,  excludes(IeKind::all),      0x365, 0x1B, whatIsChosen},
    {u"EXCLUDE.ARCHIVE", 9,       KEPT(excludeArchive),        local,  excludes(IeKind::archive),  0x365, 0x1B, ofArchives},
    {u"EXCLUDE.BACKUP", 9,        KEPT(excludeBackup),         local,  excludes(IeKind::backup),   0x365, 0x1B, whatIsChosen},
    {u"EXCLUDE.RESTORE", 9,       KEPT(excludeRestore),        local,  excludes(IeKind::restore),  0x365, 0x1B,
        acts(restores | restoreImage, "It is about restores of files.")},
    {u"EXCLUDE.DIR", 10,          KEPT(excludeDir),            local,  excludes(IeKind::dir),      0x325, 0x1B, whatIsChosen},
    {u"EXCLUDE.FILE", 9,          KEPT(excludeFile),           local,  excludes(IeKind::file),     0x365, 0x1B, whatIsChosen},
    {u"EXCLUDE.FILE.BACKUP", 14,  KEPT(excludeFileBackup),     local,  excludes(IeKind::fileBackup), 0x365, 0x1B, whatIsChosen},
    {u"EXCLUDE.FILE.SPACEMGMT", 14, KEPT(excludeFileSpaceMgmt),  local,  excludes(IeKind::fileSpaceMgmt), 0x325, 0x1B, noCommand},
    {u"EXCLUDE.FS", 10,           KEPT(excludeFs),             local,  excludes(IeKind::fs),       0x325, 0x1B, acts(chosen, statements, offloaded)},
    {u"EXCLUDE.IMAGE", 9,         KEPT(excludeImage),          local,  excludes(IeKind::image),    0x365, 0x0B, ofImages},
    {u"EXCLUDE.SPACEMGMT", 9,     KEPT(excludeSpaceMgmt),      local,  excludes(IeKind::spaceMgmt), 0x325, 0x1B, noCommand},
    {u"INCLUDE", 7,               KEPT(include),               local,  includes(IeKind::all),      0x365, 0x1B, howItTravels},
    {u"INCLUDE.FILE", 9,          KEPT(includeFile),           local,  includes(IeKind::file),     0x365, 0x1B, whatIsChosen},
    {u"INCLUDE.FS", 10,           KEPT(includeFs),             local,  includes(IeKind::fs),       0x365, 0x1B, acts(travels, statements, offloaded)},
    {u"INCLUDE.ARCHIVE", 9,       KEPT(includeArchive),        local,  includes(IeKind::archive),  0x365, 0x1B, ofArchives},
    {u"INCLUDE.BACKUP", 9,        KEPT(includeBackup),         local,  includes(IeKind::backup),   0x365, 0x1B, whatIsChosen},
    {u"INCLUDE.IMAGE", 9,         KEPT(includeImage),          local,  includes(IeKind::image),    0x365, 0x0B, ofImages},
    {u"INCLUDE.FS.NAS", 11,       KEPT(includeFsNas),          server, includes(IeKind::nas),      0x365, 0x0B, noCommand},
    {u"EXCLUDE.FS.NAS", 11,       KEPT(excludeFsNas),          server, excludes(IeKind::nas),      0x365, 0x0B, noCommand},
    {u"INCLUDE.VMKRVVSS", 8,      KEPT(includeVmKrvVss),       local,  includes(IeKind::krvVss),   0x345, 0x1B, backsUpMachines},
    {u"INCLUDE.VMDISK", 14,       KEPT(includeVmDisk),         server, includes(IeKind::vmDisk),   0x345, 0x0B, backsUpMachines},
    {u"EXCLUDE.VMDISK", 14,       KEPT(excludeVmDisk),         server, excludes(IeKind::vmDisk),   0x345, 0x0B, backsUpMachines},
    {u"INCLUDE.VM", 10,           KEPT(includeVm),             server, includes(IeKind::vm),       0x345, 0x0B, backsUpMachines},
    {u"INCLUDE.VMSNAPSHOTATTEMPTS", 11, KEPT(includeVmSnapshotAttempts), server, includes(IeKind::snapshotRetry), 0x345, 0x0B, backsUpMachines},
    {u"INCLUDE.VAPP", 10,         KEPT(includeVapp),           server, includes(IeKind::vapp),     0x345, 0x0B, backsUpMachines},
    {u"EXCLUDE.VMSYSTEMSERVICE", 23, KEPT(excludeVmSystemService), local,  excludes(IeKind::vmSystemService), 0x345, 0x0B, backsUpMachines},
};

// Options that only commands have. "zarc ... -name=value", in which of them, and on which other ways.
constexpr OptionReading anyText = word(0, 0), needed = word(1, 0);  // without a value it would mean all
constexpr OptionRow ofCommands[] = {
    {u"ABSOLUTE", 3,           OptionId::absolute,            yesNo,   incremental, byAgent | offloaded},
    {u"BACKUPDESTINATION", 10, OptionId::backupDestination,   anyText, files | backupWriter | restoreWriter | deleteWriterBackup, byAgent | offloaded},
    {u"BACKUPSETNAME", 10,     OptionId::backupSetName,       anyText, restoreImage | restoreSystemState},
    {u"BACKUPTYPE", 7,         OptionId::backupType,          anyText, backupVm | backupWriter, byAgent},
    {u"BASESNAPSHOTNAME", 13,  OptionId::baseSnapshotName,    anyText, incremental, {}, OptionId::snapDiff},
    {u"CREATENEWBASE", 7,      OptionId::createNewBase,       anyText, incremental, {}, OptionId::snapDiff},
    {u"DELETEFILES", 3,        OptionId::deleteFiles,         yesNo,   archive | restoreImage, byAgent},
    {u"DELTYPE", 4,            OptionId::delType,             needed,  deleteBackup | deleteImage | deleteWriterBackup},
    {u"DESCRIPTION", 3,        OptionId::description,         needed,  holdArchive | archive | retrieve | queryArchive | deleteArchive, byAgent},
    {u"DETAIL", 3,             OptionId::detail,              yesNo,   queryVm | queryCluster | queryPlugins | queryOptions | queryAdObjects},
    {u"DIFFSNAPSHOT", 12,      OptionId::diffSnapshot,        anyText, incremental, {}, OptionId::snapDiff},
    {u"DIFFSNAPSHOTNAME", 13,  OptionId::diffSnapshotName,    anyText, incremental, {}, OptionId::snapDiff},
    {u"DIRSONLY", 2,           OptionId::dirsOnly,            yesNo,   named | backupGroup | restoreBackupset, byAgent | ofVersions | offloaded},
    {u"DYNAMICIMAGE", 8,       OptionId::dynamicImage,        yesNo,   backupImage, byAgent},
    {u"FILELIST", 5,           OptionId::fileList,            anyText, named | backupGroup, offloaded},
    {u"FILESONLY", 6,          OptionId::filesOnly,           yesNo,   named | restoreBackupset, byAgent | ofVersions | offloaded},
    {u"FROMDATE", 5,           OptionId::fromDate,            anyText, between, byAgent},
    {u"FROMNODE", 5,           OptionId::fromNode,            needed,
        restoreImage | restoreVm | restore | retrieve | queryBackup | queryImage | queryArchive | queryFileSpace |
            queryVmBackup | queryVapp | restoreVapp | checkVm | exposeVm},
    {u"FROMTIME", 5,           OptionId::fromTime,            anyText, between, byAgent},
    {u"GROUPNAME", 6,           OptionId::groupName,           needed,  fileGroups},
    {u"IFNEWER", 3,            OptionId::ifNewer,             yesNo,   restoreBackupset | restore | retrieve, byAgent | ofVersions},
    {u"INACTIVE", 3,           OptionId::inactive,            yesNo,
        restoreImage | restore | queryBackup | queryImage | querySystemState | queryVmBackup | queryVapp |
            queryWriterBackup | queryGroup, byAgent},
    {u"INCRBYDATE", 4,         OptionId::incrByDate,          yesNo,   incremental, byAgent | offloaded, {}, OptionId::snapDiff},
    {u"INCREMENTAL", 5,        OptionId::incremental,         yesNo,   restoreImage, byAgent},
    {u"INSTANTRESTORE", 10,    OptionId::instantRestore,      yesNo,   restore, ofVersions, OptionId::snapshotId},
    {u"LATEST", 3,             OptionId::latest,              yesNo,   restoreImage | restore, byAgent, {}, OptionId::pitDate},
    {u"LOCAL", 5,              OptionId::snapshotId,          anyText, backupImage | restore, ofVersions},
    {u"MODE", 4,               OptionId::mode,                anyText, backupImage | backupGroup, byAgent},
    {u"NOJOURNAL", 3,          OptionId::noJournal,           yesNo,   incremental, byAgent | offloaded},
    {u"NOPROMPT", 3,           OptionId::noPrompt,            yesNo,   asks | deleteGroup, byAgent},
    {u"PICK", 2,               OptionId::pick,                yesNo,   restore | retrieve | deleteBackup | deleteArchive | expire},
    {u"PITDATE", 4,            OptionId::pitDate,             anyText, dated | restoreSpecial, byAgent},
    {u"PITTIME", 4,            OptionId::pitTime,             anyText, dated | restoreSpecial, byAgent},
    {u"PRESERVEPATH", 6,       OptionId::preservePath,        anyText, restoreBackupset | restore | retrieve, byAgent | ofVersions},
    {u"QUICK", 5,              OptionId::quick,               yesNo,   check},
    {u"REPAIR", 4,             OptionId::repair,              yesNo,   check},
    {u"REPORTUNCHANGED", 7,    reportUnchanged,               yesNo,   incremental},
    {u"RMSLIST", 7,            OptionId::rmsList,             anyText, restoreWriter, byAgent},
    {u"SHOWMEMBERS", 5,         OptionId::showMembers,         yesNo,   queryGroup},
    {u"SNAPDIFF", 5,           OptionId::snapDiff,            yesNo,   incremental, byAgent},
    {u"SNAPDIFFHTTPS", 13,     OptionId::snapDiffHttps,       anyText, incremental, {}, OptionId::snapDiff},
    {u"SNAPSHOTROOT", 9,       OptionId::snapshotRoot,        anyText, files | backupGroup | archive},
    {u"TODATE", 3,             OptionId::toDate,              anyText, between, byAgent},
    {u"TOTIME", 3,             OptionId::toTime,              anyText, between, byAgent},
    {u"TYPE", 4,               OptionId::type,                anyText, setPassword},
    {u"USEEXISTINGBASE", 12,   OptionId::useExistingBase,     yesNo,   incremental, offloaded, OptionId::snapDiff},
    {u"V2ARCHIVE", 2,          OptionId::v2Archive,           yesNo,   archive, byAgent},
    {u"VIRTUALFSNAME", 8,       OptionId::virtualFsName,       needed,  fileGroups},
    {u"VMBACKUPUPDATEGUID", 16, OptionId::vmBackupUpdateGuid,  yesNo,   backupVm, byAgent},
    {u"VMMOUNTAGE", 8,         OptionId::vmMountAge,          anyText, restoreVm | unexpose},

    // Known to other programs and peers
    {u"ADLOCATION", 5, OptionId::adLocation}, {u"ALL", 2, OptionId::all}, {u"BASIC", 3, OptionId::basic},
    {u"CLASS", 5, OptionId::objectClass}, {u"COMPONENTNAME", 5, OptionId::componentName},
    {u"CONSOLE", 3, OptionId::console}, {u"COPYTYPE", 5, OptionId::copyType}, {u"DATABASE", 5, OptionId::database},
    {u"DBHOSTNAME", 7, OptionId::dbHostName}, {u"DBPARTITIONNAME", 12, OptionId::dbPartitionName},
    {u"DISPLAY", 7, OptionId::display}, {u"ETCPATH", 4, OptionId::etcPath},
    {u"EXTERNALHSMNOTIFYALL", 15, OptionId::externalHsmNotifyAll}, {u"FILENAME", 5, OptionId::fileName},
    {u"FILTER", 6, OptionId::filter}, {u"FORCEUNLOCK", 6, OptionId::forceUnlock},
    {u"FROMOWNER", 5, OptionId::fromOwner},
    {u"GROUPOPERATION", 6, OptionId::groupOperation}, {u"GROUPSTATE", 7, OptionId::groupState},
    {u"IMAGETOFILE", 7, OptionId::imageToFile}, {u"LOCATION", 3, OptionId::location},
    {u"LSUSER", 6, OptionId::lsUser}, {u"MONITOR", 3, OptionId::monitor}, {u"NOTRACE", 3, OptionId::noTrace},
    {u"NUMNONVSSRETRY", 4, OptionId::numNonVssRetry}, {u"NUMVSSRETRY", 4, OptionId::numVssRetry},
    {u"OBJTYPE", 4, OptionId::objType}, {u"OFF", 2, OptionId::off}, {u"ON", 2, OptionId::on},
    {u"PREVIEW", 4, OptionId::preview}, {u"QUERYDETAIL", 11, OptionId::queryDetail},
    {u"QUERYSUMMARY", 12, OptionId::querySummary}, {u"REMOVE", 6, OptionId::remove},
    {u"REMOVEOPERANDLIMIT", 8, OptionId::removeOperandLimit}, {u"RESTART", 7, OptionId::restart},
    {u"STREAMSEQ", 3, OptionId::streamSeq}, {u"TOC", 3, OptionId::toc},
    {u"TRACE", 5, OptionId::trace}, {u"TRAVERSE", 3, OptionId::traverse},
    {u"TRUSTEDINTERFACE", 1, OptionId::trustedInterface}, {u"VALIDATE", 3, OptionId::validate},
    {u"VERIFYIMAGE", 7, OptionId::verifyImage},
    {u"VOLINFORMATION", 3, OptionId::volInformation}, {u"WRITERNAME", 7, OptionId::writerName},
};
// clang-format on
#undef F
#undef SHARES
#undef KEPT
#undef IDLE

constexpr struct {
    std::u16string_view name;
    std::uint8_t minimum;
    OptionId id;
} secondNames[] = {
    {u"SNAPSHOTID", 10, OptionId::snapshotId},
    {u"PP", 2, OptionId::preservePath},
    {u"VMSKIPMAXVIRTUALDISKS", 17, OptionId::vmSkipMaxVirtualDisks},
};

constexpr auto byId = [] {
    std::array<const OptionRow*, optionIdLimit> rows{};
    for (const OptionRow& row : settings) rows[static_cast<std::size_t>(row.id)] = &row;
    for (const OptionRow& row : ofCommands) rows[static_cast<std::size_t>(row.id)] = &row;
    return rows;
}();
static_assert(std::ranges::count(byId, nullptr) + std::size(settings) + std::size(ofCommands) == byId.size(),
              "two options have one number");

constexpr auto names = [] {
    std::array<OptionName, std::size(settings) + std::size(ofCommands) + std::size(secondNames)> all{};
    auto next = all.begin();
    for (const OptionRow& row : settings) *next++ = {row.name, row.minimum, &row};
    for (const OptionRow& row : ofCommands) *next++ = {row.name, row.minimum, &row};
    for (const auto& [name, minimum, id] : secondNames)
        *next++ = {name, minimum, byId[static_cast<std::size_t>(id)]};
    std::ranges::sort(all, {}, &OptionName::name);
    return all;
}();

constexpr OptionWords words(names);

// E2AOBJNAME can't be written at all.
constexpr bool isTakenByAnother(const OptionName& name) {
    const OptionName* const found = words.find(name.name);
    return found && found != &name;
}
static_assert(std::ranges::none_of(names, isTakenByAnother),
              "the whole name of an option is an abbreviation of one above it: that needs a longer minimum");

}  // namespace

std::span<const OptionRow> optionTable() {
    return settings;
}

const OptionRow* optGetOptionRow(OptionId id) {
    const OptionRow* const row = optNameEntryOfId(id);
    return row && row->field ? row : nullptr;
}

std::span<const OptionName> optAllNames() {
    return names;
}

const OptionRow* optGetOptionName(std::u16string_view text) {
    const OptionName* const name = words.find(text);
    return name ? name->row : nullptr;
}

OptionId optGetOptionIdByName(std::u16string_view text) {
    const OptionRow* const row = optGetOptionName(text);
    return row && row->kind != command ? row->id : OptionId::none;
}

const OptionRow* optNameEntryOfId(OptionId id) {
    const auto at = static_cast<std::size_t>(id);
    return at < byId.size() ? byId[at] : nullptr;
}

std::u16string_view optNameOfId(OptionId id) {
    const OptionRow* const row = optNameEntryOfId(id);
    return row ? row->name : std::u16string_view();
}

bool optNameMatchesId(std::u16string_view upperCased, OptionId id) {
    const OptionRow* const row = optNameEntryOfId(id);
    return row && StrAbbrevMatch(upperCased, row->name, row->minimum);
}

}  // namespace zar
