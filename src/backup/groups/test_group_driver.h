// Builds a tree of groups at a server as a person at the console wants it: a leader, its members,
// and theirs.
//
//     std::istringstream asProposed;
//     rc = vssGroupTestDriver(session, asProposed, std::cout);      two members with two members each
#pragma once

#include <cstdint>
#include <istream>
#include <ostream>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "backup/groups/group_leaders.h"
#include "base/codes.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "filespace/registration.h"
#include "platform/text/text.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"

namespace zar {

struct TestGroup {
    std::u16string hl, ll;
    std::uint64_t size = 0, id = 0;
    std::vector<TestGroup> members;
};

struct TestGroupFormat {
    enum Kind : int { full = 1, incremental = 2, differential = 3 };

    std::u16string fsName;
    int kind = full;
    std::uint32_t mgmtClass = 1, copyGroup = 1;
    TestGroup top;

    ObjType type() const { return kind == full ? ObjType::groupBase : ObjType::groupDiff; }
};

inline void vssTestInitAttrib(attrib_t& attrib) {
    constexpr FsCode virtualFs{48};
    attrib = {};
    attrib.os = 22;
    attrib.fs = virtualFs;
    attrib.client = 1;
}

// With `prepare` the server has the file space afterwards; else fsID stays 0 when it has none.
inline Rc handleFileSpec(std::u16string_view fsName, ClientCorrTable& clientTable,
                         ServerCorrTable& serverTable, SessionObject& session, bool prepare,
                         fileSpec_t& spec) {
    spec = {};
    spec.fs = u"\\" + std::u16string(fsName);
    spec.space.edit().origFsName = spec.fs.str();
    if (prepare) return fsPrepareFilespace(session, clientTable, serverTable, spec);
    if (const Rc rc = serverTable.ctGetTable(session); rc.failed()) return rc;
    const Rc rc = fsPrepareFilespaceForRestore(serverTable, spec);
    return rc == Rc(abortReason::noMatch) ? rc::success : rc;
}

// The group of the format's names that restores see; abortReason::noMatch when there is none.
inline Rc vssQueryGroups(SessionObject& session, const TestGroupFormat& format, ObjType type,
                         std::uint64_t& id, ClientCorrTable& clientTable, ServerCorrTable& serverTable) {
    fileSpec_t spec;
    if (const Rc rc = handleFileSpec(format.fsName, clientTable, serverTable, session, true, spec);
        rc.failed())
        return rc;
    spec.hl = format.top.hl;
    spec.ll = format.top.ll;
    if (const Rc rc = cuBackQry(session, {.spec = spec, .objType = type, .wildcards = NOENCODE}); rc.failed())
        return rc;
    BackupAnswers answers(session);
    BackupObject object;
    Rc rc;
    while ((rc = cuGetBackQryResp(answers, object)).ok()) {
        id = object.record.objId;
        ZAR_TRACE(TR_GROUPS, "vssQueryGroups(): Found group with id = '%lld'\n", id);
    }
    return rc == rc::finished ? rc::success : rc;
}

// Below its parent; a leader without one has still to be closed.
inline Rc createTestGroup(SessionObject& session, const GroupLeader& like, TestGroup& group) {
    fileSpec_t spec = like.spec;
    spec.hl = group.hl;
    spec.ll = group.ll;
    attrib_t attrib = like.attrib;
    attrib.fileSize = group.size;
    Rc rc = baCreateGroupLeader(
        session, {.spec = spec, .attrib = attrib, .type = like.type, .parent = like.parent}, group.id);
    if (rc.ok() && group.id == 0) rc = rc::systemError;
    for (TestGroup& member : group.members) {
        if (rc.failed()) break;
        rc = createTestGroup(session, {.spec = spec, .attrib = attrib, .type = like.type, .parent = group.id},
                             member);
    }
    ZAR_TRACE(TR_GROUPS, "createTestGroup(): '%s%s', id = %llu, rc = %d\n", group.hl, group.ll, group.id, rc);
    return rc;
}

// abortReason::noMatch when there is nothing that an incremental or differential group could build on.
inline Rc vssCreateTestGroups(SessionObject& session, TestGroupFormat& format, ClientCorrTable& clientTable,
                              ServerCorrTable& serverTable, std::ostream& out) {
    fileSpec_t spec;
    if (const Rc rc = handleFileSpec(format.fsName, clientTable, serverTable, session, true, spec);
        rc.failed())
        return rc;
    if (spec.fsID == 0) return Rc(abortReason::noMatch);

    std::uint64_t base = 0;
    if (format.kind != TestGroupFormat::full) {
        const auto find = [&](ObjType type) {
            return vssQueryGroups(session, format, type, base, clientTable, serverTable);
        };
        Rc found(abortReason::noMatch);
        if (format.kind == TestGroupFormat::incremental) found = find(format.type());
        if (found == Rc(abortReason::noMatch)) found = find(ObjType::groupBase);
        if (found == Rc(abortReason::noMatch)) out << "No base dependent object found, invalid operation..\n";
        if (found.failed()) return found;
    }

    attrib_t attrib;
    vssTestInitAttrib(attrib);
    attrib.mcNum = format.mgmtClass;
    attrib.cgNum = format.copyGroup;
    if (const Rc rc =
            createTestGroup(session, {.spec = spec, .attrib = attrib, .type = format.type()}, format.top);
        rc.failed())
        return rc;
    spec.hl = format.top.hl;
    spec.ll = format.top.ll;
    const Rc closed =
        baCloseGroupLeader(session, {.spec = spec, .attrib = attrib, .type = format.type()}, format.top.id);
    if (closed.failed() || base == 0) return closed;
    // Only now: until it is closed, nobody sees the members of a group.
    return baAssignMembersToGroup(session, groupType::peer, format.top.id, {&base, 1});
}

inline void vssPrintGroupFormat(const TestGroupFormat& format, const TestGroup& group, std::ostream& out,
                                int level = 0) {
    out << std::string(static_cast<std::size_t>(level), '\t')
        << formatNarrow("%s%s  type %d  id %llu  size %llu\n", group.hl, group.ll,
                        static_cast<int>(format.type()), group.id, group.size);
    for (const TestGroup& member : group.members) vssPrintGroupFormat(format, member, out, level + 1);
}

// Members of each level in turn, by their number.
inline void addTestMembers(TestGroup& parent, const std::vector<int>& counts, std::size_t level = 1) {
    if (level > counts.size()) return;
    for (int i = 0; i < counts[level - 1]; ++i) {
        TestGroup& member = parent.members.emplace_back();
        member.hl = parent.hl + parent.ll;
        member.ll = toUtf16(formatNarrow("\\LEVEL%d_%d", static_cast<int>(level), i));
        member.size = level == 1 ? 752353777 : 75235377;
        addTestMembers(member, counts, level + 1);
    }
}

// An empty answer, or none, is the proposed one. rc::invalidParameter for one that can't be meant.
inline Rc askForTestGroups(std::istream& in, std::ostream& out, TestGroupFormat& format) {
    struct {
        const char* text;
        std::string answer;
    } questions[] = {{"\tFS Name [vsstest]: ", "vsstest"},
                     {"\tGroup HL Name [NG]: ", "NG"},
                     {"\tGroup LL Name [LOCAL]: ", "LOCAL"},
                     {"\tGroup dimension [2:2] ", "2:2"},
                     {"\tGroup type [1-full, 2-incr, 3-diff]: ", "1"},
                     {"\tmgmmt class [1-default]: ", "1"}};
    constexpr std::size_t longest = 255;
    for (auto& [text, answer] : questions) {
        out << text << std::flush;
        std::string typed;
        std::getline(in, typed);
        if (typed.size() > longest) return rc::invalidParameter;
        if (!typed.empty()) answer = typed;
    }
    const auto& [fs, hl, ll, dimension, kind, mgmtClass] = questions;
    format.fsName = toUtf16(fs.answer);
    format.top.hl = u"\\" + toUtf16(hl.answer);
    format.top.ll = u"\\" + toUtf16(ll.answer);
    format.top.size = 22225555;
    int groups = 0, members = 0;
    char colon = 0;
    std::istringstream numbers(dimension.answer + ' ' + kind.answer + ' ' + mgmtClass.answer);
    numbers >> groups >> colon >> members >> format.kind >> format.mgmtClass;
    if (!numbers || colon != ':' || format.kind < TestGroupFormat::full ||
        format.kind > TestGroupFormat::differential)
        return rc::invalidParameter;
    addTestMembers(format.top, {groups, members});
    return {};
}

inline Rc vssGroupTestDriver(SessionObject& session, std::istream& in, std::ostream& out) {
    TestGroupFormat format;
    ClientCorrTable clientTable;
    ServerCorrTable serverTable;
    Rc rc = askForTestGroups(in, out, format);
    if (rc.ok()) rc = clientTable.fsFindDrive();
    if (rc.ok()) rc = vssCreateTestGroups(session, format, clientTable, serverTable, out);
    if (rc.failed())
        out << formatNarrow("Exit line %d rc %d\n", __LINE__, rc);
    else
        vssPrintGroupFormat(format, format.top, out);
    return rc;
}

}  // namespace zar
