#include "verbs/high_level_queries.h"

#include <algorithm>
#include <functional>
#include <string>

#include "base/codes.h"
#include "base/crc32.h"
#include "base/text/strings.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/attributes/attribute_reading.h"
#include "localdb/codes.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "verbs/backup_queries.h"
#include "verbs/codes.h"

namespace zar {
namespace {

// A server that has nothing that matches is no failure.
Rc endOf(Rc rc) {
    return rc == rc::finished ? rc::success : rc;
}

BackupQuery queryOf(const VersionQuery& query, ObjType objType) {
    return {.spec = query.spec,
            .objType = objType,
            .node = query.node,
            .owner = query.owner,
            .objState = query.objState,
            .ordering = query.ordering,
            .pitDate = query.pitDate};
}

using Receiver = Rc (*)(BackupAnswers&, BackupObject&);

bool isNewer(const qryRespObj_t& one, const qryRespObj_t& other) {
    return one.isActive() != other.isActive() ? one.isActive() : one.objId > other.objId;
}

// Reads all answers and keeps the newest that is early enough and accepted.
Rc findNewest(BackupAnswers& answers, Receiver receive, const dsDate& notAfter,
              const std::function<bool(const BackupObject&)>& accept, FoundVersion& newest) {
    newest = {};
    BackupObject object;
    Rc rc;
    while ((rc = receive(answers, object)).ok()) {
        const qryRespObj_t& record = object.record;
        const bool accepted = accept(object);  // looks at all of them
        if (!accepted || (!notAfter.isZero() && record.insDate > notAfter)) continue;
        newest.wasDirectory |= objectType::isDirectory(object.attrib.type);
        if (newest.found() && !isNewer(record, newest.record)) continue;
        newest.hl = object.hl;
        newest.ll = object.ll;
        newest.attrib = object.attrib;
        newest.record = record;
    }
    return endOf(rc);
}

}  // namespace

Rc hlQryNewestBackup(SessionObject& session, const VersionQuery& query, FoundVersion& newest) {
    newest = {};
    if (Rc rc = cuBackQryEnh(session, queryOf(query, ObjType::filesAndDirs)); rc.failed()) return rc;
    BackupAnswers answers(session);
    return findNewest(
        answers, cuGetBackQryResp, query.notAfter, [](const BackupObject&) { return true; }, newest);
}

Rc hlQryObjList(SessionObject& session, const VersionQuery& query, GroupCheck group, FoundVersion& newest) {
    newest = {};
    const Rc rc = hlAskObjList(session, query, group);
    return rc.ok() ? hlTakeObjList(session, query, group, newest) : rc;
}

Rc hlAskObjList(SessionObject& session, const VersionQuery& query, GroupCheck group) {
    BackupQuery question = queryOf(query, query.objType);
    if (group.kind == GroupCheck::Kind::member) question.objState = ObjState::any;
    return cuBackQry(session, question);
}

Rc hlTakeObjList(SessionObject& session, const VersionQuery& query, GroupCheck group, FoundVersion& newest) {
    bool belongs = group.kind != GroupCheck::Kind::member;
    BackupAnswers answers(session, BackupAnswers::Members::yes);
    const Rc rc = findNewest(
        answers, cuGetBackQryResp, query.notAfter,
        [&](const BackupObject& object) {
            if (group.kind == GroupCheck::Kind::ledBy && object.record.groupObjId != group.groupId)
                belongs = false;
            if (group.kind == GroupCheck::Kind::member && object.record.isMemberOf(group.groupId))
                belongs = true;
            return true;
        },
        newest);
    if (rc.failed()) return rc;
    if (!belongs) return abortReason::noMatch;
    return group.kind == GroupCheck::Kind::member ? rc::groupMember : rc::success;
}

Rc hlQryObjectVersion(SessionObject& session, const VersionQuery& query, std::uint64_t groupId,
                      FoundVersion& version) {
    version = {};
    BackupQuery question = queryOf(query, ObjType::filesAndDirs);
    question.objState = ObjState::active;
    question.ordering = 1;
    if (Rc rc = cuBackQry(session, question); rc.failed()) return rc;
    BackupAnswers answers(session, BackupAnswers::Members::yes);
    const Rc rc = findNewest(
        answers, cuGetBackQryResp, query.notAfter,
        [&](const BackupObject& object) { return object.record.isMemberOf(groupId); }, version);
    return rc.failed() || version.found() ? rc : Rc(abortReason::noMatch);
}

Rc hlQryNewestArchive(SessionObject& session, const ArchiveQuery& query, FoundVersion& newest) {
    newest = {};
    if (Rc rc = cuArchQry(session, query); rc.failed()) return rc;
    BackupAnswers answers(session);
    return findNewest(
        answers, cuGetArchQryResp, {}, [](const BackupObject&) { return true; }, newest);
}

// --- Objects by name ---

std::uint32_t hlServerListKey(std::u16string_view hl, std::u16string_view ll) {
    std::string name = toUtf8(hl);
    name += toUtf8(ll);
    return utCrc32Update({reinterpret_cast<const std::uint8_t*>(name.data()), name.size()}, 0);
}

const FoundVersion* hlFindOneGroupObjInServerList(const ServerObjectTable& table, std::u16string_view hl,
                                                  std::u16string_view ll) {
    const auto [first, last] = table.equal_range(hlServerListKey(hl, ll));
    const auto found = std::find_if(
        first, last, [&](const auto& entry) { return entry.second.hl == hl && entry.second.ll == ll; });
    return found == last ? nullptr : &found->second;
}

// --- Directory trees ---

namespace {

// One question about directories, or about files whose paths tell of directories.
Rc addServerDirs(SessionObject& session, const BackupQuery& question, DirTree& tree, std::size_t& skipped) {
    if (Rc rc = cuBackQry(session, question); rc.failed()) return rc;
    BackupAnswers answers(session);
    BackupObject object;
    Rc rc;
    while ((rc = cuGetBackQryResp(answers, object)).ok()) {
        const Rc added =
            question.objType == ObjType::directory
                ? tree.dtAddDir(object.hl + object.ll, object.attrib, &object.record, object.record.objId)
                : tree.dtAddDir(object.hl);
        if (added.failed()) return added;
    }
    skipped += answers.skipped();
    return endOf(rc);
}

// Who learns the directories from files knows nothing else of the root.
Rc addRoot(SessionObject& session, const ServerDirQuery& query, DirTree& tree) {
    fileSpec_t root = query.spec;
    root.hl = SharedText();
    root.ll = std::u16string(1, root.space->dirDelimiter);
    FoundVersion version;
    const Rc rc = hlQryObjList(
        session, {.spec = root, .objState = query.objState, .node = query.node, .pitDate = query.pitDate}, {},
        version);
    if (rc.failed()) return rc == Rc(abortReason::noMatch) ? rc::success : rc;
    const bool isIt = version.found() && version.hl + version.ll == root.ll.view();
    return isIt ? tree.dtAddDir(root.ll, version.attrib, &version.record, version.record.objId) : Rc();
}

bool isOwnNode(const SessionObject& session, std::u16string_view node) {
    return node.empty() || StriCmp(node, session.options()->nodeName) == 0;
}

}  // namespace

// Archives keep every directory as an object, so one question brings them all.
static Rc archivedDirs(SessionObject& session, const ServerDirQuery& query, DirTree& tree,
                       std::size_t& skipped) {
    fileSpec_t spec = query.spec;
    const std::u16string delimiter(1, spec.space->dirDelimiter);
    const bool all = spec.hl.empty() || spec.hl == delimiter;
    spec.hl = all ? u"*" : std::u16string(spec.hl) + delimiter + u"*";
    spec.ll = u"*";
    const ArchiveQuery question{
        .spec = spec, .objType = ObjType::directory, .node = query.node, .owner = query.owner, .ordering = 2};
    if (Rc rc = cuArchQry(session, question); rc.failed()) return rc;
    BackupAnswers answers(session);
    BackupObject object;
    Rc rc;
    while ((rc = cuGetArchQryResp(answers, object)).ok())
        if (Rc added = tree.dtAddDir(object.hl); added.failed()) return added;
    skipped = answers.skipped();
    return endOf(rc);
}

Rc hlQryServerDirs(SessionObject& session, const ServerDirQuery& query, DirTree& tree, std::size_t* skipped) {
    (void)trMsgPrintfIf(TR_DIROPS, 21901);
    if (query.archived) {
        std::size_t unreadable = 0;
        const Rc rc = archivedDirs(session, query, tree, unreadable);
        if (skipped) *skipped = unreadable;
        return rc;
    }
    const std::u16string delimiter(1, query.spec.space->dirDelimiter);
    const bool all = query.spec.hl.empty() || query.spec.hl == delimiter;
    const std::u16string everywhereBelow = all ? u"*" : std::u16string(query.spec.hl) + delimiter + u"*";
    const bool fast = session.attr.names.owner().empty() && isOwnNode(session, query.node);
    (void)trMsgPrintfIf(TR_DIROPS, 21907, fast ? "Fast" : "Slow");

    fileSpec_t spec = query.spec;
    spec.ll = delimiter + u"*";
    BackupQuery question{.spec = spec,
                         .objType = fast ? ObjType::directory : ObjType::file,
                         .node = query.node,
                         .owner = query.owner,
                         .objState = query.objState,
                         .ordering = static_cast<std::uint8_t>(fast ? 1 : 2),
                         .pitDate = query.pitDate,
                         // A "*" in a directory's name is a letter.
                         .wildcards = all ? DOENCODE : SELECTENCODE};
    std::size_t unreadable = 0;
    bool matched = false;
    const auto ask = [&](const std::u16string& path) -> Rc {
        spec.hl = path;
        const Rc rc = addServerDirs(session, question, tree, unreadable);
        matched |= rc.ok();
        return rc == Rc(abortReason::noMatch) ? rc::success : rc;
    };
    Rc rc;
    if (!all) rc = ask(std::u16string(query.spec.hl));
    if (rc.ok()) rc = ask(everywhereBelow);
    if (rc.ok() && matched && all && !tree.root().attrib()) rc = addRoot(session, query, tree);
    if (skipped) *skipped = unreadable;
    return rc.failed() || matched ? rc : Rc(abortReason::noMatch);
}

namespace {

constexpr std::size_t longestLocalPath = 6000;

// Goes down with the request's own path, which leads it back. The tree's paths begin below `top`.
Rc addLocalDirs(DirRequest& request, std::size_t top, DirTree& tree, std::size_t& skipped) {
    DirEntryList directories;
    if (Rc rc = fioGetDirEntries(request, &directories, nullptr); rc.failed()) return rc;
    const SharedText path = request.scan.directory.hl;
    for (const std::unique_ptr<DirEntry>& entry : directories) {
        std::u16string below(path);
        below += entry->name;
        if (below.size() > longestLocalPath) return rc::pathTooLong;
        const std::u16string_view inTree = std::u16string_view(below).substr(top);
        if (Rc rc = tree.dtAddDir(inTree, entry->attrib); rc.failed()) return rc;
        if (!entry->isDirectory() || entry->state != DirEntry::State::good) continue;
        request.scan.directory.hl = below;
        const Rc rc = addLocalDirs(request, top, tree, skipped);
        request.scan.directory.hl = path;
        if (rc == rc::pathNotFound || rc == rc::accessDenied) {
            ++skipped;
        } else if (rc.failed()) {
            (void)trMsgPrintfIf(TR_DIROPS, 21908, rc);
            return rc;
        }
    }
    return {};
}

}  // namespace

Rc hlReadLocalDirs(const DirRequest& root, DirTree& tree, std::size_t* skipped) {
    (void)trMsgPrintfIf(TR_DIROPS, 21900);
    DirRequest request = root;
    request.scan.kinds = EntryKinds::directories;
    std::size_t left = 0;
    const Rc rc = addLocalDirs(request, root.scan.directory.hl.size(), tree, left);
    if (skipped) *skipped = left;
    if (rc.failed()) return rc;
    attrib_t attrib;
    if (fioGetAttrib(root.scan.directory, attrib).ok()) return tree.dtAddDir({}, attrib);
    return {};
}

}  // namespace zar
