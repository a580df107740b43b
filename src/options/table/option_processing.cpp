#include "options/table/option_processing.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/codes.h"
#include "base/current.h"
#include "base/environment.h"
#include "base/files/files.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "options/files/default_names.h"
#include "options/files/option_lines.h"
#include "options/node_name.h"
#include "options/replication.h"
#include "options/statements/include_exclude.h"
#include "options/statements/statement_matching.h"
#include "options/table/option_messages.h"
#include "options/table/option_text.h"
#include "platform/files/links.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"
#include "system/machine/cluster.h"
#include "system/machine/system_excludes.h"
#include "system/plugins/snapshot_providers.h"

namespace zar {
namespace {

MachineOptions& machine() {
    return currentOrFresh<MachineOptions>();
}

// A directory that the product prepared before holds its own below it. Without
// VSSALTSTAGINGDIR the shadow copies choose one when they need it.
void settleStagingDirectory(clientOptions& options) {
    if (options.vssAltStagingDir.empty() || testFlag(TEST_DISABLECHECKFORVELKSYS)) return;
    const std::u16string prepared = options.vssAltStagingDir + u"\\velk.sys";
    if (!psFileExists(prepared)) return;
    ZAR_TRACE(TR_CONFIG, "::optPostProcessOptions(): %s exists. Use it as vssaltstagingdir\n", prepared);
    options.vssAltStagingDir = prepared;
}

// Statements that the client adds by itself. One that fails does not keep the
// others, nor the rest of the options, from being settled.
void addStatements(OptionInput& input, StatementOrigin origin, const std::vector<std::u16string>& statements,
                   FirstFailure& failure) {
    const Meanwhile from(input.origin, origin);
    for (const std::u16string& statement : statements)
        failure.note(optSetOptionById(input, statement, optionSource::application));
}

Rc addSystemExcludes(OptionInput& input, FirstFailure& failure) {
    if (testFlag(TEST_SKIPSYSTEMEXCLUDE) || input.options.appType == ProgramType::api) return rc::success;
    std::vector<std::u16string> statements;
    if (const Rc rc = psGetSystemExcludeList(statements); rc.failed() && rc != rc::notOffered) return rc;
    optSortUniqueList(statements);
    addStatements(input, StatementOrigin::system, statements, failure);
    return rc::success;
}

// The client's own files are nothing to back up: what it writes during a backup would
// change under it, and backups of its own backups would double them each time.
void addOwnStatements(OptionInput& input, bool someAreEnciphered, FirstFailure& failure) {
    const clientOptions& options = input.options;
    if (options.appType == ProgramType::api) return;
    std::vector<std::u16string> statements;
    const auto exclude = [&](std::u16string_view option, const std::u16string& path) {
        if (!path.empty())
            statements.push_back(std::u16string(option) + u" \"" + mxQuotePath(followLinks(path)) + u'"');
    };
    exclude(u"EXCLUDE", options.traceFile);
    exclude(u"EXCLUDE.ARCHIVE", options.traceFile);
    for (const std::u16string* log : {&options.errorLogName, &options.schedLogName, &options.auditLogName})
        exclude(u"EXCLUDE", *log);
    exclude(u"EXCLUDE.DIR", options.storage);
    // Archives take excluded folders all the same, and with -deletefiles the backups would go.
    if (!options.storage.empty())
        statements.push_back(u"EXCLUDE.ARCHIVE \"" + mxQuotePath(followLinks(options.storage)) +
                             u"\\...\\*\"");
    // What is known of the versions on this machine: a restore must not bring an older state of that. In
    // folders that people have named other files may lie, too.
    if (!options.vssAltStagingDir.empty())
        for (const char16_t* own : {u"fssnapshots", u"vss_staging", u"xml.state"})
            exclude(u"EXCLUDE.DIR", optJoinPath(options.vssAltStagingDir, own));
    // The subfile cache.
    if (options.subfileCachePath.empty())
        exclude(u"EXCLUDE.DIR", optJoinPath(options.configDir, u"cache"));
    else
        for (const char16_t* own : {u".client_cache_*", u"????????.base", u"????????.meta", u".d????????"})
            statements.push_back(u"EXCLUDE \"" + mxQuotePath(followLinks(options.subfileCachePath)) + u'\\' +
                                 own + u'"');
    statements.push_back(u"EXCLUDE.DIR \\...\\.KrvCacheDir");
    const std::u16string& cache = options.snapshotCacheLocation;  // of snapshots that a plug-in takes
    std::ranges::move(psBuildSnapshotCacheExclList(cache.empty() ? u"*:" : mxQuotePath(followLinks(cache))),
                      std::back_inserter(statements));
    // What opens enciphered files, or will, never lies readable in a backup. A crashed program's memory holds
    // it. Where a person has a key, these files travel under that one.
    std::vector<std::u16string_view> secret{u"zarcrash.dmp"};
    const bool hasKey = someAreEnciphered && options.encryptKey != EncryptKey::generate;
    for (const char16_t* key : {u"krvpswd.key", u"krvpswd.new", u"krvlocal.key"})
        if (hasKey)
            statements.push_back(std::u16string(u"INCLUDE.ENCRYPTION *\\...\\") + key);
        else
            secret.push_back(key);
    for (const std::u16string_view file : secret)
        for (const char16_t* option : {u"EXCLUDE", u"EXCLUDE.ARCHIVE"})
            statements.push_back(std::u16string(option).append(u" *\\...\\").append(file));
    addStatements(input, StatementOrigin::generated, statements, failure);
}

bool isAdded(const auto& statement) {
    return statement.sourceId == static_cast<std::uint32_t>(StatementOrigin::system) ||
           statement.sourceId == static_cast<std::uint32_t>(StatementOrigin::generated);
}
bool isFromFile(const auto& statement) {
    return (statement.sourceBits & optionSource::file) && !isAdded(statement);
}

// Others in place of those for which `isOld` is true, where the first of them was read. Without any, they
// were read before all else.
template <class Statement>
void replaceIf(StatementList<Statement>& list, auto isOld, const StatementList<Statement>& others) {
    StatementList<Statement> all;
    auto addOthers = [&, isDone = false]() mutable {
        if (std::exchange(isDone, true)) return;
        for (auto next = others.end(); next != others.begin();) all.add(Statement(*--next));
    };
    if (std::none_of(list.begin(), list.end(), isOld)) addOthers();
    for (auto next = list.end(); next != list.begin();)
        if (isOld(*--next))
            addOthers();
        else
            all.add(Statement(*next));
    list = std::move(all);
}

void replaceIf(ieListAnchor& all, auto isOld, const ieListAnchor& others) {
    replaceIf(all.fileList, isOld, others.fileList);
    replaceIf(all.sizeList, isOld, others.sizeList);
    replaceIf(all.dirList, isOld, others.dirList);
    replaceIf(all.fsList, isOld, others.fsList);
    all.restoreExcludes |= others.restoreExcludes;
}

void settleDeduplication(clientOptions& options) {
    if (!options.deduplication) return;
    options.resourceUtilization = std::max(options.resourceUtilization, 2);
    const auto switchOff = [&](const char* because) {
        if (options.verbose) nlPrintf(7901, because);
        options.deduplication = false;
    };
    if (options.enableLanFree && !testFlag(TEST_DEDUPLANFREE)) switchOff("LANFREE");
    if (options.subfileBackup) switchOff("SUBFILE");
}

// A node of a cluster signs on under the cluster's name.
Rc settleCluster(const clientOptions& options) {
    if (options.clusterNode) {
        (void)psInitClusterInfoOnce();  // what it found is asked for next
        if (!psIsClusterNodeActive()) return psGetClusterInitMsg();
    }
    psSetClusterNodeOption(options.clusterNode);
    psSetClusterDisksOnly(options.clusterDisksOnly);
    return rc::success;
}

Rc settleNodeName(clientOptions& options) {
    const bool clustered = psUseClusterNodeName();
    const std::u16string computer = optComputerName();
    if (options.nodeNameGiven)
        return clustered && StriCmp(options.nodeName, computer) == 0 ? rc::nodeNameIsHost : rc::success;
    if (const std::u16string name = clustered ? psGetClusterName() : computer; !name.empty())
        options.nodeName = name;
    StrUprAscii(options.nodeName);
    return rc::success;
}

void settleBuffers(clientOptions& options) {
    constexpr std::uint32_t usual = 32;  // kilobytes
    if (options.diskBuffSize == 0) {
        const bool large = options.appType == ProgramType::spaceManagement && !options.enableLanFree;
        options.diskBuffSize = large ? 1023 : usual;
    }
    options.useLargeBuffers = options.diskBuffSize > usual;
}

void settleFailOver(clientOptions& options) {
    optMarkReplServers(options);
    const bool offered = options.appType != ProgramType::spaceManagement &&
                         (options.appType != ProgramType::admin || testFlag(TEST_REPLENABLEADMINFAILOVER));
    if (!offered) options.failOverMode = false;
    ZAR_TRACE(TR_CONFIG, "fail over mode is %s\n", options.failOverMode ? "supported" : "not supported");
}

Rc settle(OptionInput& input) {
    clientOptions& options = input.options;
    settleStagingDirectory(options);
    const Environment* environment = current<Environment>();
    if (options.storage.empty() && environment && environment->zarDir)
        options.storage = *environment->zarDir + u"\\storage";
    constexpr std::uint16_t everyone = 0xFFFF;
    if (options.appType != ProgramType::api) mxTellOfRepetitions(*statementsOf(options), everyone);
    FirstFailure statements;
    if (const Rc rc = addSystemExcludes(input, statements); rc.failed()) return rc;
    optCheckLogDir(options.passwordDir, PathNames::directory);
    // That log is never written here: nightly backups go on.
    if (const Rc rc = optCheckLogs(options); rc == rc::hsmLogConflict && options.appType != ProgramType::api)
        nlOutputMsg(Severity::E, nlMsgTextW(2174));
    else if (rc.failed())
        return rc;
    optSetLogsBesideErrorLog(options);
    addOwnStatements(input, mxEnciphersSome(*statementsOf(options)), statements);
    if (const Rc rc = settleCluster(options); rc.failed()) return rc;
    settleDeduplication(options);
    if (options.dedupCachePath.empty()) options.dedupCachePath = optGetConfigDir(options);
    if (options.nrTablePath.empty()) options.nrTablePath = optGetConfigDir(options);
    if (const Rc rc = settleNodeName(options); rc.failed()) return rc;
    settleBuffers(options);
    settleFailOver(options);
    machine().applyOptions(options);
    return statements.result();
}

}  // namespace

Rc optCheckLogs(const clientOptions& options) {
    const auto both = [](std::uint32_t maximum, const LogRetention& retention) {
        return maximum != 0 && retention.days != LogRetention::forever;
    };
    if (both(options.errorLogMax, options.errorLogRetention)) return rc::errorLogConflict;
    if (both(options.schedLogMax, options.schedLogRetention)) return rc::schedLogConflict;
    const auto ofMigration = [&](OptionId id) { return optGetOptionRow(id)->field->number(options); };
    if (ofMigration(OptionId::hsmLogMax) != 0 &&
        ofMigration(OptionId::hsmLogRetention) != LogRetention::forever)
        return rc::hsmLogConflict;
    return rc::success;
}

Rc optCheckRecallDaemons(const clientOptions& options) {
    const auto number = [&](OptionId id) { return optGetOptionRow(id)->field->number(options); };
    return number(OptionId::minRecallDaemons) > number(OptionId::maxRecallDaemons) ? rc::recallDaemons
                                                                                   : rc::success;
}

Rc optProcessOptions(OptionInput& input, OptionFileKind kind, std::u16string_view name, std::uint16_t source,
                     PrescanOptions prescan) {
    const Meanwhile counted(input.source, source == optionSource::byName ? optionSource::file : source);
    Rc rc = rc::invalidParameter;
    if (kind == OptionFileKind::plain) {
        rc = optReadPlainFile(input, name);
    } else {
        const Meanwhile file(input.origin, StatementOrigin::optionsFile);
        const Meanwhile user(input.from, optionFrom::userFile);
        if (kind == OptionFileKind::user) rc = optReadUserFile(input, name, prescan);
        if (kind == OptionFileKind::alternate) rc = optReadAlternateFile(input, name, prescan);
        if (kind == OptionFileKind::system) rc = optReadSystemFile(input, name, prescan);
    }
    if (input.options.useDirectory) {
        if (const Rc answer = machine().useDirectoryOverrides(input.options); answer.failed()) {
            ZAR_TRACE(TR_CONFIG, "optProcessOptions: psUseDirectoryOverrides() returned rc=%d\n", answer);
            nlMsgTextLogW(1755);
        }
    }
    if (rc.ok() || input.error.rc.ok()) input.error.rc = rc;
    return rc;
}

Rc optPostProcessOptions(OptionInput& input) {
    const Rc rc = settle(input);
    input.error.rc = rc;
    return rc;
}

Rc optRefreshStatements(clientOptions& options) {
    // What is read goes into lists of their own first. The files that are named count on from those before.
    const std::shared_ptr<const ieListAnchor> before = statementsOf(options);
    clientOptions read = options;
    read.inclExcl.reset();
    OptionInput files(read);
    editStatements(files).inclExclFiles.resize(before->inclExclFiles.size());
    if (const Rc rc = optReadStatements(files, options.optFile); rc.failed()) {
        clcOptionErrorMessage(files.error);
        return rc;
    }
    clientOptions added = options;
    added.inclExcl.reset();
    OptionInput machine(added);
    FirstFailure failure;
    if (const Rc rc = addSystemExcludes(machine, failure); rc.failed()) return rc;
    addOwnStatements(machine, mxEnciphersSome(editStatements(files)) || mxEnciphersSome(*before), failure);
    if (failure.result().failed()) return failure.result();

    OptionInput input(options);
    ieListAnchor& all = editStatements(input);
    const ieListAnchor& fromFiles = editStatements(files);
    all.inclExclFiles.insert(
        all.inclExclFiles.end(),
        fromFiles.inclExclFiles.begin() + static_cast<std::ptrdiff_t>(before->inclExclFiles.size()),
        fromFiles.inclExclFiles.end());
    replaceIf(
        all, [](const auto& statement) { return isFromFile(statement); }, fromFiles);
    replaceIf(
        all, [](const auto& statement) { return isAdded(statement); }, editStatements(machine));
    return rc::success;
}

void optPostProcessAdminOptions(clientOptions& options) {
    if (options.tcpAdminPort != 0) options.tcpPort = options.tcpAdminPort;
    settleFailOver(options);
}

void optSortUniqueList(std::vector<std::u16string>& texts) {
    std::ranges::stable_sort(texts, [](const auto& a, const auto& b) { return StriCmp(a, b) < 0; });
    // Of equal ones the last stays.
    const auto first = std::unique(texts.rbegin(), texts.rend(),
                                   [](const auto& a, const auto& b) { return StriCmp(a, b) == 0; });
    texts.erase(texts.begin(), first.base());
}

}  // namespace zar
