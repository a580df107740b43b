/*
 * Holds checks made before a snapshot backup or restore, and small services around them: whether
 * the plugin, the volumes, the remote machine and the system writers are fit for use, which
 * components there are, which policy applies, and what goes into the event log. Several checks
 * print a message for people as well as returning a code, so callers need not explain those cases
 * again. What is learnt about the remote machine is kept in the requestor, where adding remote
 * files relies on it.
 */
#include "vss/setup_checks.h"

#include <algorithm>

#include "backup/codes.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/event_log.h"
#include "base/trace/trace.h"
#include "base/trace/trace_flags.h"
#include "c2c/remote_query.h"
#include "platform/system_info.h"
#include "system/codes.h"
#include "system/machine/writer_names.h"
#include "system/plugins/plugins.h"
#include "vss/codes.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

constexpr std::u16string_view plugin = u"zerez.dll";

}  // namespace

// Looks through the snapshot plugins for the one with the expected library name and stops at the
// first. No plugin table at all gives the same result as no match.
Rc vssCheckPlugin() {
    const PluginTable* const plugins = current<PluginTable>();
    if (!plugins) return rc::copyPluginMissing;
    for (const std::uint16_t id : plugins->piFindPluginsByType(PluginType::snapshot)) {
        const PiAppInfo* const info = plugins->piGetPluginInfo(id);
        if (!info || StriCmp(info->libraryName, plugin) != 0) continue;
        ZAR_TRACE(TR_VSS, "vssCheckPlugin(): version %u.%u.%u.%u\n", info->version[0], info->version[1],
                  info->version[2], info->version[3]);
        return {};
    }
    return rc::copyPluginMissing;
}

// Stops at the first volume that fails; an empty list passes. An unsupported volume gets a message
// of its own, any other failure is reported as unexpected together with its code.
Rc vssCheckVolumeSupport(VssRequestor& requestor, const std::vector<VolumeToCheck>& volumes) {
    for (const VolumeToCheck& volume : volumes) {
        Rc rc = requestor.isVolumeSupported(volume.name);
        // A cluster volume may fail under its ordinary name, so it gets a second try under its
        // unique name without the closing backslash. The second result replaces the first.
        if (rc.failed() && VssRequestor::isOfCluster(volume.name)) {
            std::u16string_view unique = volume.uniqueName;
            if (unique.ends_with(u'\\')) unique.remove_suffix(1);
            rc = requestor.isVolumeSupported(unique);
        }
        if (rc == rc::vssNotSupported) {
            nlPrintf(5257, volume.name);
            return rc;
        }
        if (rc.failed())
            return vssFailed(
                "vssCheckVolumeSupport",
                formatText(u"isVolumeSupported() returned unexpected error for volume '%s'", volume.name),
                rc);
    }
    return {};
}

Rc vssCheckRemote(VssRequestor& requestor, AgentSession& agent, std::u16string& documents) {
    // A directory already known to the requestor answers at once, without asking the other
    // machine.
    documents = requestor.remoteStagingDir();
    if (!documents.empty()) return {};
    AgentWriters writers;
    Rc rc = queryWriters(agent.line(), writers);
    // Three things can go wrong in turn: the query itself, the plugin over there, and an answer
    // without a directory. The first of them is what gets printed and returned.
    if (rc.ok()) rc = writers.plugin;
    if (rc.ok() && writers.documents.empty()) rc = rc::noStagingDirectory;
    if (rc.failed()) {
        nlPrintf(2798, computerName(), requestor.krvNode(), agent.line().partnerAddress(),
                 std::to_string(agent.line().partnerPort()), rc);
        return rc;
    }
    documents = writers.documents;
    // Kept for later calls and for vaddRemoteFile(), which refuses to work while this is empty.
    requestor.setRemoteStagingDir(documents);
    return {};
}

// Pairs a local file with its place in the remote staging directory, which must have been set
// before. For "C:\docs", "a.xml" and "D:\stage" the pair is "C:\docs\a.xml" and "D:\stage\a.xml".
Rc vaddRemoteFile(const VssRequestor& requestor, std::u16string_view localDir, std::u16string_view name,
                  OffloadDocuments::Pairs& files) {
    const std::u16string& there = requestor.remoteStagingDir();
    if (localDir.empty() || name.empty() || there.empty())
        return vssFailed("vaddRemoteFile", u"Invalid parameter passed.", rc::invalidParameter);
    const std::u16string remote = (there + u'\\').append(name);
    const auto isIt = [&](const auto& file) { return StriCmp(file.second, remote) == 0; };
    // Only the remote path decides: a second file of the same name from another local folder is
    // not added, and the first pair stays. The call succeeds all the same.
    if (std::ranges::none_of(files, isIt))
        files.emplace_back((std::u16string(localDir) + u'\\').append(name), remote);
    return {};
}

// Asks for the writers of the bootable system state and refuses when the system or the registry
// writer is not among them. The test flag skips the whole check, the query included.
Rc vssCheckSystemWriters() {
    constexpr std::u16string_view needed[] = {writerName::system, writerName::registry};
    if (testFlag(TEST_SKIPCHECKFORVSSWRITERS)) return {};
    VssRequestor requestor;
    std::vector<std::u16string> present;
    Rc rc = requestor.initializeForQuery();
    if (rc.ok()) rc = VssQuerySystemWriters(requestor, VssQueryUsage::bootableState, present);
    if (rc.failed()) return rc;
    std::u16string missing;
    // The query's answers are compared with the writer's keyword, not with its name. Both names
    // must be known to clmWriterByName(), as its result is used without a test.
    for (const std::u16string_view name : needed)
        if (std::ranges::find(present, clmWriterByName(name)->keyword) == present.end())
            missing += (missing.empty() ? u"'" : u" '") + std::u16string(name) + u"'";
    if (missing.empty()) return {};
    nlPrintf(1705, missing);
    return rc::refused;
}

Rc vssQueryComponents(std::vector<vssQueryEntry>& entries, std::u16string_view writer,
                      bool ignoreExcludeOptions) {
    VssRequestor requestor;
    if (const Rc rc = requestor.initializeForQuery(); rc.failed())
        return vssFailed("vssQueryComponents", formatText(u"initializeForQuery() returned '%d'", rc), rc);
    // Entries are handed back by the requestor directly; a failure here differs from one of the
    // initialization only in the reported text.
    const Rc rc = requestor.queryWriters(entries, writer, ignoreExcludeOptions);
    if (rc.ok()) return {};
    return vssFailed("vssQueryComponents", formatText(u"queryWriters() returned '%d'", rc), rc);
}

void vssLogComponentEvent(ComponentEvent kind, const ComponentNews& news) {
    const std::u16string title =
        kind == ComponentEvent::backup    ? nlMsgTextW(16358, news.component, news.caption)
        : kind == ComponentEvent::restore ? nlMsgTextW(16359, news.component, news.caption)
                                          : nlMsgTextW(16395, news.component, news.caption);
    // These five keep fixed positions. Type and method follow only when they are not empty, so a
    // method without a type moves up to the sixth position.
    std::vector<std::u16string> texts = {title, news.writer, news.component, news.caption, news.destination};
    for (const std::u16string& more : {news.type, news.method})
        if (!more.empty()) texts.push_back(more);
    constexpr std::uint16_t ofBackup = 51, ofRestore = 52;
    // Every kind but a backup is logged with the number for restores, also the third one, which
    // has a title of its own.
    psReportEvent(texts, EventSeverity::information, kind == ComponentEvent::backup ? ofBackup : ofRestore,
                  EventSource::vssPlugin);
}

// Finds the management class for a component and copies its numbers and limits out. The result is
// written only on success.
Rc GetPolicyInfo(const PolicySet& policy, std::u16string_view className, std::u16string_view destination,
                 ComponentPolicy& found) {
    const auto find = [&](std::u16string_view name) -> const MgmtClass* {
        const MgmtClass* const one = psqGetMCByName(&policy, name);
        // A class without a backup group is as good as none here, and the group is read below
        // without another test.
        return one && one->backup ? one : nullptr;
    };
    const MgmtClass* chosen = className.empty() ? nullptr : find(className);
    if (!chosen) {
        // A class that was asked for but cannot be used is no failure: a message tells of it, and
        // the class found for an empty name takes its place.
        if (!className.empty()) nlPrintf(2714, className, destination);
        chosen = find({});
    }
    if (!chosen) return rc::noBackupGroup;
    found = {chosen->number, chosen->backup->number, chosen->backup->versionsExists,
             chosen->backup->retainExtra, chosen->name};
    return {};
}

}  // namespace zar
