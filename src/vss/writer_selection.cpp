/*
 * Decides which writers, components and files take part in a backup or restore, and where the
 * parts of the system state stand in its tree. bSkipVssWriter judges by pass, and
 * bSkipVssWritersComponent adds the finer rules for single components when gathering.
 * ComponentRequest turns a choice into text and back, and KRVVSSRequestMatch holds it against a
 * gathered component. The remaining functions build the two top nodes of the tree and take server
 * names out of paths. Nothing is stored here, but answers change with the test flags, the current
 * options and the running system.
 */
#include "vss/writer_selection.h"

#include <vector>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/name_tests.h"
#include "base/text/strings.h"
#include "base/trace/trace_flags.h"
#include "options/statements/statement_matching.h"
#include "platform/system_info.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "settings/current_options.h"
#include "system/machine/sys_info.h"
#include "system/machine/writer_names.h"

namespace zar {
namespace {

constexpr std::u16string_view top = u"Top\\SystemState", bootable = u"Top\\SystemState\\Bootable";

// Ignores case, unlike the plain == used in other places here.
bool is(std::u16string_view name, std::u16string_view other) {
    return StriCmp(name, other) == 0;
}

// The elements are views into the caller's text, which must outlive them.
std::vector<std::u16string_view> elementsOf(std::u16string_view path) {
    std::vector<std::u16string_view> elements;
    while (const auto element = StrTok(path, u"\\")) elements.push_back(*element);
    return elements;
}

// Of writers that replicate the system volume only that volume is taken; of virtual machines not
// what belongs to their host.
bool isSkippedPart(std::u16string_view writer, const VSS_COMPONENTINFO& component) {
    const bool replicates = is(writer, writerName::fileReplication) || is(writer, writerName::dfsReplication);
    // An empty logical path does not lead to a skip; only a path other than sysvol does.
    if (replicates && !component.logicalPath.empty() && !is(component.logicalPath, u"sysvol")) return true;
    return is(writer, writerName::hyperV) &&
           (component.caption == u"Initial Store" || component.caption == u"Host Component");
}

// A known writer is looked up in the statements by its keyword, not by its full name.
bool isExcludedByOption(std::u16string_view writer) {
    const SystemWriter* const known = clmWriterByName(writer);
    const Options options = optGetCurrentOptions();
    return mxIsNameExcluded(*statementsOf(*options), known ? known->keyword : writer);
}

// A database or a group of them; its logs are what an incremental backup takes.
bool isExchangeDatabase(const VSS_COMPONENTINFO& component) {
    std::u16string_view path = component.logicalPath;
    if (path.empty() || component.componentName.empty() || !path.starts_with(exchangeStore)) return false;
    // What is left after the store and an optional "Replica" must have three elements, the
    // component's name being the last. "SRV1\{guid}" with the component "File" fits; without the
    // GUID in the middle it does not.
    std::vector<std::u16string_view> rest = elementsOf(path.substr(exchangeStore.size()));
    if (!rest.empty() && rest.front() == u"Replica") rest.erase(rest.begin());
    rest.push_back(component.componentName);
    return rest.size() == 3 && utIsGuidString(rest[1]) && (utIsGuidString(rest[2]) || rest[2] == u"File");
}

}  // namespace

// The flag's number says who is left out: 0 everyone, 1 system services, 2 the bootable system
// state, a higher number both of these, a negative one nobody. Names that begin with "KRV" stay in
// each case.
bool vssIsFilteredOut(std::u16string_view writer, VSS_USAGE_TYPE usage) {
    if (!testFlag(TEST_VSSFILTERWRITER) || writer.starts_with(u"KRV")) return false;
    switch (const std::int32_t number = testFlagNumber(TEST_VSSFILTERWRITER)) {
        case 0:
            return true;
        case 1:
            return usage == VSS_UT_SYSTEMSERVICE;
        case 2:
            return usage == VSS_UT_BOOTABLESYSTEMSTATE;
        default:
            return number > 0 && (usage == VSS_UT_SYSTEMSERVICE || usage == VSS_UT_BOOTABLESYSTEMSTATE);
    }
}

// True means leave it out. Without a component the writer as a whole is judged. Not every pass
// reads every field: logicalPath matters only for restore, ignoreExcludeOptions only for
// gathering, backupType only for a component in the excludes pass.
bool bSkipVssWriter(const WriterQuestion& question) {
    const std::u16string_view writer = question.writer;
    const VSS_COMPONENTINFO* const component = question.component;
    switch (question.pass) {
        case WriterPass::excludes: {
            // User data writers are skipped in this pass, apart from Exchange and SQL Server, and
            // TEST_VSSDISABLEEXCL takes that exception away.
            const bool keeps = !testFlag(TEST_VSSDISABLEEXCL) &&
                               (vssIsExchange(writer) || is(writer, writerName::sqlServer));
            if (question.usage == VSS_UT_USERDATA && !keeps) return true;
            if (is(writer, writerName::msde)) return true;
            // Hands on the gathering pass on purpose: with its own pass, bSkipVssWritersComponent
            // would return false at once and skip nothing.
            return component &&
                   (isSkippedPart(writer, *component) ||
                    bSkipVssWritersComponent(WriterPass::gathering, question.backupType, writer, *component));
        }
        case WriterPass::gathering:
            // ignoreExcludeOptions lifts only the exclude statements; the test flags below still
            // apply.
            if (!question.ignoreExcludeOptions && isExcludedByOption(writer)) return true;
            if (testFlag(TEST_SKIPALLWRITERS) && !is(writer, writerName::system)) return true;
            if (testFlag(TEST_SKIPVSSASR) && is(writer, writerName::asr)) return true;
            return (component && isSkippedPart(writer, *component)) ||
                   vssIsFilteredOut(writer, question.usage);
        case WriterPass::restore: {
            // The asr writer is restored only under Windows PE, which the test flag can stand in
            // for.
            const bool rebuilds = testFlag(TEST_WINPE) || psGetSysInfo().bRunningWinPEMode;
            return (is(writer, writerName::asr) && !rebuilds) ||
                   (is(writer, writerName::fileReplication) && is(question.logicalPath, u"sysvol"));
        }
    }
    return false;
}

bool bSkipVssWritersComponent(WriterPass pass, VssBackupType type, std::u16string_view writer,
                              const VSS_COMPONENTINFO& component) {
    if (pass != WriterPass::gathering) return false;
    // For these two backup types the answer for Exchange is final: databases are skipped and other
    // components stay, even one flagged VSS_CF_NOT_SYSTEM_STATE, as that test comes later.
    if (vssIsExchange(writer) && (type == VssBackupType::incremental || type == VssBackupType::differential))
        return isExchangeDatabase(component);
    if (component.componentFlags & VSS_CF_NOT_SYSTEM_STATE) return true;
    if (is(writer, writerName::hyperV)) return isSkippedPart(writer, component);
    // Order matters for the asr writer: "Disks" is kept before selectable is looked at. Of the
    // others, BCD and whatever is selectable are skipped.
    if (!is(writer, writerName::asr) || is(component.logicalPath, u"Disks")) return false;
    return is(component.logicalPath, u"BCD") || is(component.componentName, u"BCD") || component.selectable;
}

// backupTypes is a mask of the backup types that need the file. With 5 (full and incremental) a
// differential backup skips it, since 5 & 2 is 0, and an incremental one takes it. A type without
// a bit here skips nothing.
bool bSkipWritersFile(VssBackupType type, std::uint32_t backupTypes) {
    constexpr std::uint32_t full = 1, differential = 2, incremental = 4, logs = 8;
    const std::uint32_t needed = type == VssBackupType::full           ? full
                                 : type == VssBackupType::incremental  ? incremental
                                 : type == VssBackupType::differential ? differential
                                 : type == VssBackupType::log          ? logs
                                                                       : 0;
    return needed != 0 && (backupTypes & needed) == 0;
}

std::u16string changeKRVTestWriterName(std::u16string_view name) {
    // The bit 4 alone does not ask for renaming: 4 & ~4 is 0 and the prefix stays, while 5 leaves
    // 1 and "KRV" is cut off. The number 0 keeps the prefix too.
    const bool renames = testFlag(TEST_VSSFILTERWRITER) && (testFlagNumber(TEST_VSSFILTERWRITER) & ~4) != 0;
    if (renames && name.starts_with(u"KRV")) name.remove_prefix(3);
    return std::u16string(name);
}

// An empty logical path is written as "NULL", which read turns back into an empty one. The tag is
// not written.
std::u16string ComponentRequest::text() const {
    return formatText(u"%d|%s|%s|%s", static_cast<int>(usage), writer, component,
                      logicalPath.empty() ? u"NULL" : logicalPath);
}

Rc ComponentRequest::read(std::u16string_view text) {
    const auto next = [&] { return StrTok(text, u"|"); };
    // The declarators are evaluated from left to right, so each call takes the next field.
    const auto number = next(), ofWriter = next(), ofComponent = next(), path = next();
    std::uint32_t kind = 0;
    // path is taken last, so if it is there the three before it are too, and number can be used.
    // On failure the members stay unchanged.
    if (!path || !readNumber(toUtf8(*number), kind)) return rc::invalidParameter;
    usage = static_cast<VSS_USAGE_TYPE>(kind);
    writer = *ofWriter;
    component = *ofComponent;
    logicalPath = *path == u"NULL" ? u"" : *path;
    tag = next().value_or(u"");
    return {};
}

// A request for "SystemState" fits each component of the system usages, whatever else it names.
bool KRVVSSRequestMatch(const ComponentRequest& request, const vssCompInfo& component) {
    if (request.writer == u"SystemState")
        return component.usage == VSS_UT_BOOTABLESYSTEMSTATE || component.usage == VSS_UT_SYSTEMSERVICE;
    if (request.writer.empty() || request.component.empty() || !is(request.writer, component.writerName))
        return false;
    // Makes an empty path and the word "NULL" equal.
    const auto nonEmpty = [](const std::u16string& path) { return path.empty() ? u"NULL" : path; };
    const std::u16string wanted = nonEmpty(request.logicalPath),
                         has = nonEmpty(component.componentLogicalPath);
    // For Exchange it is enough that the requested texts occur within the component's paths, case
    // included, so a request for a higher node also fits what lies below it. Other writers need
    // the same name and path, case aside.
    if (vssIsExchange(request.writer) || is(request.writer, writerName::exchangeFaux))
        return component.componentFullPath.find(request.component) != npos && has.find(wanted) != npos;
    return is(request.component, component.componentName) && is(wanted, has);
}

// The cluster database counts among the services here, even when its usage is bootable. Index 0
// stands at the node itself, later ones below it under the writer's name: index 2 of a bootable
// writer W gets "Top\SystemState\Bootable\W" and level 4, index 0 of a service "Top\SystemState"
// and level 2. Only the latter kind is selectable for restore.
SystemStatePlace systemStatePlace(VSS_USAGE_TYPE usage, std::size_t index, std::u16string_view writer) {
    const bool isBootable = usage == VSS_UT_BOOTABLESYSTEMSTATE && !is(writer, writerName::clusterDatabase);
    std::u16string path(isBootable ? bootable : top);
    if (index > 0) (path += u'\\') += writer;
    const int level = (isBootable ? 3 : 2) + (index > 0 ? 1 : 0);
    return {VSS_UT_BOOTABLESYSTEMSTATE, std::move(path), static_cast<std::uint8_t>(level),
            !isBootable && index == 0};
}

vssCompInfo CreateSystemStateComponent() {
    vssCompInfo component;
    component.writerName = component.componentName = u"SystemState";
    component.componentCaption = u"System State";
    component.componentLogicalPath = u"Top";
    component.componentFullPath = top;
    component.writerId = component.writerInstanceId = u"NULL";
    component.fileSrvName = getCompServerName(component.writerName, component.componentLogicalPath);
    component.usage = VSS_UT_BOOTABLESYSTEMSTATE;
    component.selectableForRestore = true;
    return component;
}

// Starts from the node above, so usage, ids, server name and selectableForRestore are the same for
// both.
vssCompInfo CreateBootableSystemComponent() {
    vssCompInfo component = CreateSystemStateComponent();
    component.writerName = component.componentName = u"Bootable";
    component.componentCaption = nlMsgTextW(13066);
    component.componentLogicalPath = top;
    component.componentFullPath = bootable;
    component.ancestryLevel = 2;
    return component;
}

std::u16string getCompServerName(std::u16string_view writer, std::u16string_view logicalPath) {
    const std::vector<std::u16string_view> elements = elementsOf(logicalPath);
    if (writer == writerName::exchange || writer == writerName::exchangeReplica ||
        writer == writerName::exchangeFaux) {
        // The server follows the store's two elements, or "Replica" if that comes third:
        // "a\b\Replica\srv1" gives "SRV1". A path too short for it gives this computer's name.
        const std::size_t at = elements.size() > 2 && elements[2] == u"Replica" ? 3 : 2;
        if (elements.size() <= at) return computerName();
        std::u16string server(elements[at]);
        StrUpr(server);
        return server;
    }
    if (writer == writerName::msde && !logicalPath.empty()) return std::u16string(logicalPath);
    if (writer == writerName::sqlServer && !elements.empty()) return std::u16string(elements.front());
    // Takes all that follows the first backslash, "b\c" for "a\b\c". A path that has none, or ends
    // there, falls through to this computer's name.
    if (writer == writerName::fileSystem)
        if (const std::size_t slash = logicalPath.find(u'\\');
            slash != npos && slash + 1 < logicalPath.size())
            return std::u16string(logicalPath.substr(slash + 1));
    return computerName();
}

// Removes the store, an optional "Replica" and the server, so that "SRV1\DB1" below the store
// leaves "DB1". A path outside the store is returned unchanged with ok, and one that ends with the
// server becomes empty.
Rc ProcessExchangeFullPath(std::u16string& path) {
    if (path.empty()) return rc::invalidParameter;
    const std::u16string prefix = std::u16string(exchangeStore) + u'\\';
    if (StrniCmp(path, prefix, prefix.size()) != 0) return {};
    std::u16string_view rest = std::u16string_view(path).substr(prefix.size());
    constexpr std::u16string_view replica = u"Replica";
    if (StrniCmp(rest, replica, replica.size()) == 0) {
        // Only a whole element counts as "Replica"; a server named "Replica2" is kept as the
        // server. A path that ends with the word stays as it is.
        if (rest.substr(replica.size()).starts_with(u'\\'))
            rest.remove_prefix(replica.size() + 1);
        else if (rest.size() == replica.size())
            return {};
    }
    const std::size_t server = rest.find(u'\\');
    path = std::u16string(server == npos ? u"" : rest.substr(server + 1));
    return {};
}

// Keeps what follows the last backslash. Without one, rfind gives npos, the sum wraps to 0 and the
// path stays whole.
Rc ProcessSqlFullPath(std::u16string& path) {
    if (path.empty()) return rc::invalidParameter;
    path.erase(0, path.rfind(u'\\') + 1);
    return {};
}

}  // namespace zar
