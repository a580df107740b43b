#include "programs/option_uses.h"

#include <algorithm>
#include <cstdint>

#include "base/text/strings.h"
#include "options/table/idle_options.h"
#include "options/table/option_names.h"
#include "options/table/option_row.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"

namespace zar {
namespace {

using enum OptionId;

// Commands that take the same options.
enum Group : std::uint32_t {
    files = 1 << 0,     // backed up
    archives = 1 << 1,  // made
    versions = 1 << 2,  // kept on this machine
    images = 1 << 3,
    writers = 1 << 4,
    state = 1 << 5,
    machines = 1 << 6,  // all before are sent
    restores = 1 << 7,
    restarts = 1 << 8,
    imageRestores = 1 << 9,
    writerRestores = 1 << 10,
    stateRestores = 1 << 11,
    machineRestores = 1 << 12,
    sets = 1 << 13,    // made
    stored = 1 << 14,  // what is stored is listed, deleted, held
    shownMachines = 1 << 15,
    cache = 1 << 16,
    shownOptions = 1 << 17,  // all of them
    others = 1 << 18,
};
constexpr std::uint32_t sends = files | archives | versions | images | writers | state | machines;
constexpr std::uint32_t brings = restores | restarts | imageRestores | writerRestores | stateRestores;
constexpr std::uint32_t ofMachines = machines | machineRestores | shownMachines;
constexpr std::uint32_t travels = sends & ~versions;         // a version stays where its files are
constexpr std::uint32_t chosen = files | images | machines;  // by EXCLUDE; an archive has its own

constexpr struct {
    std::string_view words;
    Group group;
} commandGroups[] = {
    {"incremental", files},
    {"selective", files},
    {"archive", archives},
    {"backup local", versions},
    {"backup image", images},
    {"backup writer", writers},
    {"backup systemstate", state},
    {"backup vm", machines},
    {"backup vapp", machines},
    {"scan vm", machines},
    {"restore", restores},
    {"retrieve", restores},
    {"restore backupset", restores},
    {"restart restore", restarts},
    {"restore image", imageRestores},
    {"restore writer", writerRestores},
    {"restore systemstate", stateRestores},
    {"restore vm", machineRestores},
    {"restore vapp", machineRestores},
    {"make backupset", sets},
    {"query backup", stored},
    {"query archive", stored},
    {"delete backup", stored},
    {"delete archive", stored},
    {"expire", stored},
    {"hold archive", stored},
    {"release archive", stored},
    {"activate archive", stored},
    {"query vm", shownMachines},
    {"query vmbackup", shownMachines},
    {"query vapp", shownMachines},
    {"check vm", shownMachines},
    {"expose vm", shownMachines},
    {"unexpose", shownMachines},
    {"grant vm", shownMachines},
    {"query cache", cache},
    {"query options", shownOptions},
    {"query inclexcl", shownOptions},
};

Group groupOf(const Command& command) {
    const auto* const found =
        std::ranges::find_if(commandGroups, [&](const auto& one) { return one.words == command.words; });
    return found == std::end(commandGroups) ? others : found->group;
}

constexpr std::string_view sending = "It is about how something is sent to the backups.",
                           snapshots = "It is about snapshots that are taken for a backup.",
                           machineText = "It is about virtual machines.", bringing = "It is about restores.",
                           archiveText = "It is about archives.", imageText = "It is about images.",
                           stateText = "It is about the state of the machine.",
                           elsewhere = "No command here does what it is about.",
                           statements =
                               "It says what is backed up. Name what you mean, or let a program choose: "
                               "-filelist=- takes what it prints.";

// Of options that are missing here each acts everywhere.
struct Row {
    OptionId id;
    std::uint32_t acts;
    std::string_view about;
};
// clang-format off
constexpr Row rows[] = {
    {subdir, files | archives | restores | stored, "It is about files in folders."},
    {replace, brings | machineRestores | sets, "Nothing is replaced here."},
    {followSymbolic, files | archives | brings, bringing},
    {quotesAreLiteral, files | archives | restores | stored, "It is about lists of files."},
    {archMc, archives, "It is about archives; a line 'INCLUDE PATTERN CLASS' in zar.opt gives backups to a class."},
    {archSymlinkAsFile, archives, archiveText},
    {backMc, sends & ~archives, sending},
    {dirMc, sends, sending},
    {domain, files | images | state, "It is about backups without a name."},
    {domainImage, images, imageText},
    {offloadNodeName, files | writers, "Another machine does only incremental, selective and 'backup writer'."},

    {exclude, chosen, statements}, {excludeBackup, chosen, statements}, {excludeFile, chosen, statements},
    {excludeFileBackup, chosen, statements}, {excludeDir, chosen, statements}, {excludeFs, chosen, statements},
    {includeBackup, chosen, statements}, {includeFile, chosen, statements},
    {excludeAttributeSymlink, chosen, statements}, {includeAttributeSymlink, chosen, statements},
    {excludeArchive, archives, archiveText}, {includeArchive, archives, archiveText},
    {excludeImage, images, imageText}, {includeImage, images, imageText},
    {excludeRestore, restores | imageRestores, "It is about restores of files."},
    {excludeSystemObject, files | state, stateText}, {includeSystemObject, files | state, stateText},
    {excludeSystemService, files | state, stateText}, {includeSystemState, files | state, stateText},
    {includeVm, machines, machineText}, {includeVapp, machines, machineText}, {includeVmDisk, machines, machineText},
    {excludeVmDisk, machines, machineText}, {includeVmSnapshotAttempts, machines, machineText},
    {includeVmKrvVss, machines, machineText}, {excludeVmSystemService, machines, machineText},
    {excludeSpaceMgmt, 0, elsewhere}, {excludeFileSpaceMgmt, 0, elsewhere},
    {excludeFsNas, 0, elsewhere}, {includeFsNas, 0, elsewhere},
    {inclExcl, sends | restores, statements},

    {compression, travels, sending}, {compressAlways, travels, sending}, {encryptionType, travels, sending},
    {deduplication, travels, sending}, {enableDedupCache, travels, sending},
    {dedupCachePath, sends | cache, sending}, {dedupCacheSize, sends | cache, sending},
    {subfileBackup, travels, sending},
    {subfileCachePath, sends | cache, sending}, {subfileCacheSize, sends | cache, sending},
    {changingRetries, sends, sending}, {memoryEfficientBackup, sends, sending}, {diskCacheLocation, sends, sending},
    {autoFsRename, sends, sending}, {preserveLastAccessDate, sends, sending}, {resetArchiveAttribute, sends, sending},
    {skipNtSecurityCrc, sends, sending}, {checkReparseContent, sends, sending}, {dfsBackupMntPnt, sends, sending},
    {skipMigrated, sends, sending}, {imageGapSize, images, imageText},
    {backupRegistry, files | state, stateText},
    {systemStateBackupMethod, files | state, stateText},
    {skipMissingSysWFiles, files | state | writers, sending},

    {snapshotProviderFs, sends, snapshots}, {snapshotProviderImage, sends, snapshots},
    {preSnapshotCmd, sends, snapshots}, {postSnapshotCmd, sends, snapshots},
    {snapshotCacheLocation, sends, snapshots}, {snapshotCacheSize, sends, snapshots},
    {snapshotFsIdleRetries, sends, snapshots}, {snapshotFsIdleWait, sends, snapshots},

    {restoreCheckStubAccess, brings, bringing}, {restoreMigState, brings, bringing},
    {frsPrimaryRestore, stateRestores | writerRestores, bringing},

    {vmList, ofMachines, machineText}, {domainVmFile, ofMachines, machineText},
    {domainVmFull, ofMachines, machineText}, {domainVcd, ofMachines, machineText},
    {vmBackupType, ofMachines, machineText}, {vmFullType, ofMachines, machineText},
    {vmName, ofMachines, machineText}, {vmMc, machines, machineText}, {vmCtlMc, machines, machineText},
    {vmMaxParallel, machines, machineText}, {vmLimitPerHost, machines, machineText},
    {vmLimitPerDatastore, machines, machineText}, {vmMaxVirtualDisks, ofMachines, machineText},
    {vmSkipMaxVirtualDisks, machines, machineText}, {vmProcessVmWithIndependent, machines, machineText},
    {vmProcessVmWithPrdm, machines, machineText}, {vmNoPrdmDisks, machineRestores, machineText},
    {vmNoVrdmDisks, machineRestores, machineText}, {vmVerifyIfLatest, machines, machineText},
    {vmVerifyIfAction, machines, machineText}, {vmRestoreType, machineRestores, machineText},
    {vmDiskProvision, machineRestores, machineText}, {vmAutoStartVm, machineRestores, machineText},
    {vmTempDatastore, machineRestores, machineText}, {vmDefaultNetwork, machineRestores, machineText},
    {vmDefaultDvSwitch, machineRestores, machineText}, {vmDefaultDvPortGroup, machineRestores, machineText},
    {datacenter, ofMachines, machineText}, {datastore, ofMachines, machineText}, {host, ofMachines, machineText},
    {targetPath, machineRestores, machineText}, {cfgOnly, machineRestores, machineText},
    {exportFs, machineRestores | shownMachines, machineText},
    {exportParameter, machineRestores | shownMachines, machineText},
    {mountId, machineRestores | shownMachines, machineText}, {mountPoint, machineRestores | shownMachines, machineText},
    {mountTag, machineRestores | shownMachines, machineText},
    {vappName, machineRestores, machineText}, {vappMc, machines, machineText},
    {verifyVapp, machineRestores, machineText}, {verifyVappExt, machineRestores, machineText},
};
// clang-format on

// INCLUDE and EXCLUDE in all their forms.
bool isStatement(OptionId id) {
    const std::u16string_view name = optNameOfId(id);
    return name.starts_with(u"INCLUDE") || name.starts_with(u"EXCLUDE");
}

// Nothing is lost without them: a line of a crontab that has one goes on, and is told once.
bool isHarmless(OptionId id) {
    constexpr OptionId harmless[] = {
        scrollPrompt,         scrollLines,        logo,         editor,         optionFormat,
        useUnicodeFilenames,  caseSensitiveAware, updateCtime,  makeSparseFile, fastQueryBackup,
        processorUtilization, incrThreshold,      tcpSendDelay, tcpRecvDelay,   skipAclUpdateCheck,
        sslDisableLegacyTls,
    };
    return std::ranges::find(harmless, id) != std::end(harmless);
}

Row rowOf(OptionId id) {
    if (const std::string_view why = optWhyIdle(id); !why.empty() && !isHarmless(id)) return {id, 0, why};
    if (const Row* const found = std::ranges::find(rows, id, &Row::id); found != std::end(rows))
        return *found;
    return isStatement(id) ? Row{id, travels, statements} : Row{id, ~0U, {}};
}

}  // namespace

bool optionActsIn(OptionId id, const Command& command) {
    const Group group = groupOf(command);
    return group == shownOptions || (rowOf(id).acts & group) != 0;
}

// What leaves files out where EXCLUDE does not.
static std::string_view ownExclude(const Command& command) {
    if (optionActsIn(excludeRestore, command))
        return "-exclude.restore=PATTERN leaves files out of a restore.";
    if (optionActsIn(excludeArchive, command))
        return "-exclude.archive=PATTERN leaves files out of an archive.";
    return {};
}

std::string idleOptionText(const CommandLine& line) {
    std::string text;
    if (!line.command) return text;
    for (const CommandLine::Setting& setting : line.settings) {
        const OptionName* const option = optGetOptionName(toUtf16(setting.name));
        if (!option || optionActsIn(option->id, *line.command)) continue;
        // Many type that to each backup, and a version has all subfolders.
        const bool isYes = setting.value.empty() || StriCmp(setting.value, "yes") == 0;
        if (option->id == subdir && isYes && groupOf(*line.command) == versions) continue;
        const std::string_view own = isStatement(option->id) ? ownExclude(*line.command) : std::string_view();
        if (!text.empty()) text += '\n';
        text += "-" + setting.name + " does nothing in 'zarc " + std::string(line.command->words) + "'. " +
                std::string(own.empty() ? rowOf(option->id).about : own);
    }
    return text;
}

bool passesIdleOptions(const CommandLine& line) {
    return line.command && (groupOf(*line.command) & sends) != 0 && !line.options.has(u"DELETEFILES");
}

std::vector<std::string> optionsOf(const Command& command) {
    std::vector<std::string> names;
    const auto isEverywhere = [](OptionId id) { return rowOf(id).acts == ~0U; };
    if (groupOf(command) == shownOptions) return names;
    for (const OptionName& name : optAllNames()) {
        const OptionRow* const row = optGetOptionRow(name.id);
        if (row && row->reading.form != OptionForm::operand && optNameEntryOfId(name.id) == &name &&
            !isEverywhere(name.id) && optionActsIn(name.id, command))
            names.push_back("-" + asciiLower(toUtf8(name.name)));
    }
    return names;
}

}  // namespace zar
