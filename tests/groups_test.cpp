// Groups at a real server: nobody sees one before it is complete, and what an interrupted backup
// has left goes with the next one.
#include <gtest/gtest.h>

#include <list>
#include <set>
#include <sstream>
#include <string>

#include "backup/backup_controller.h"
#include "backup/codes.h"
#include "backup/groups/group_request.h"
#include "backup/groups/group_table.h"
#include "backup/groups/test_group_driver.h"
#include "backup/walk/listed_objects.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/messages/global_rc.h"
#include "engine/test_engine.h"
#include "filespace/server_corr_table.h"
#include "restore/choosing/group_lists.h"
#include "restore/image_record.h"
#include "restore/restore_controller.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "session/session_check.h"
#include "storage/test_server.h"
#include "system/paths/file_list.h"
#include "system/paths/unc_names.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_inserts.h"
#include "verbs/file_space_verbs.h"
#include "verbs/network_attributes.h"
#include "wire/backup_verbs.h"
#include "wire/query_verbs.h"

namespace zar {
namespace {

class Groups : public ::testing::Test {
protected:
    Groups() {
        session->attr.password = Secret(TestStorageServer::password);
        EXPECT_EQ(checkSession(*session, CheckFor::options), Rc()) << engine.shown();
        EXPECT_EQ(fsAdd(), Rc());
        attrib.mcNum = attrib.cgNum = 1;
    }

    Rc fsAdd() {
        Rc rc = cuFSAdd(*session, {.fsName = u"groups", .fsType = u"EXT4"});
        ServerCorrTable table;
        if (rc.ok()) rc = table.ctGetTable(*session);
        for (const ServerCorrEntryPtr& entry : table.ctGetSortedItems()) fsID = entry->fsID;
        return rc;
    }

    fileSpec_t named(std::u16string_view hl, std::u16string_view ll) const {
        fileSpec_t spec = fmNewFileSpec(u"groups", hl, ll);
        spec.fsID = fsID;
        spec.space.edit().fsCSType = 1;
        return spec;
    }

    // A file of the group file space, or another object.
    std::uint64_t file(std::u16string_view ll, ObjType type = ObjType::file,
                       std::u16string_view hl = u"\\data") {
        const fileSpec_t spec = named(hl, ll);
        std::vector<std::uint8_t> objInfo;
        AttribToNet(attrib, objInfo);
        Transaction transaction(*session);
        EXPECT_EQ(transaction.begin(), Rc());
        EXPECT_EQ(
            cuBackIns(*session,
                      {.spec = spec, .objType = type, .mgmtClass = 1, .copyGroup = 1, .objInfo = objInfo}),
            Rc());
        EXPECT_EQ(transaction.end(), Rc());
        return idsOf(spec, type).back();
    }

    std::vector<std::uint64_t> idsOf(const fileSpec_t& spec, ObjType type) {
        std::vector<std::uint64_t> ids;
        EXPECT_EQ(cuBackQryEnh(*session, {.spec = spec, .objType = type, .wildcards = NOENCODE}), Rc());
        BackupAnswers answers(*session);
        BackupObject object;
        while (cuGetBackQryResp(answers, object).ok()) ids.push_back(object.record.objId);
        return ids;
    }
    std::vector<groupEntry_t> membersOf(std::uint64_t leader) {
        std::vector<groupEntry_t> members;
        EXPECT_EQ(baQueryGroupLeaders(*session, {.fsID = fsID, .leader = leader}, members), Rc());
        return members;
    }

    TestEngine engine{"COMMMETHOD TSMEM\nNODENAME TESTNODE\n"};
    TestStorageServer server;
    const std::shared_ptr<SessionObject> session = new_SessionObject();
    std::uint32_t fsID = 0;
    attrib_t attrib;
};

TEST_F(Groups, areSeenWhenTheyAreComplete) {
    const fileSpec_t spec = named(u"\\all", u"\\MONDAY");
    const GroupLeader leader{.spec = spec, .attrib = attrib};
    std::uint64_t left = 0, id = 0, sub = 0, again = 0;
    ASSERT_EQ(baCreateGroupLeader(*session, leader, left), Rc());
    ASSERT_NE(left, 0u);
    // That backup was killed. The next one of the name removes what it has left.
    ASSERT_EQ(baCreateGroupLeader(*session, leader, id), Rc());
    EXPECT_EQ(GroupRecoveryProcess(*session, left).number() > 0, true);
    EXPECT_EQ(current<GlobalRC>()->getMax(), 0) << "which is no failure of its own";

    const fileSpec_t part = named(u"\\all\\MONDAY", u"\\PART");
    const GroupLeader inside{.spec = part, .attrib = attrib, .parent = id};
    ASSERT_EQ(baCreateGroupLeader(*session, inside, sub), Rc());
    ASSERT_EQ(beginGroup(*session, inside, again), Rc());
    EXPECT_EQ(again, sub);
    const std::uint64_t files[] = {file(u"\\a"), file(u"\\b")};
    ASSERT_EQ(baAssignMembersToGroup(*session, groupType::peer, sub, files), Rc());
    EXPECT_EQ(membersOf(id).size(), 1u);
    EXPECT_EQ(membersOf(sub).size(), 2u);
    ASSERT_EQ(baRemoveMemberFromGroup(*session, groupType::peer, sub, files[0]), Rc());
    EXPECT_EQ(membersOf(sub).size(), 1u);

    EXPECT_TRUE(idsOf(spec, ObjType::groupBase).empty());
    EXPECT_TRUE(idsOf(named(u"\\data", u"\\b"), ObjType::file).empty());
    EXPECT_EQ(idsOf(named(u"\\data", u"\\a"), ObjType::file), std::vector{files[0]});  // is no member now
    EXPECT_EQ(baCloseGroupLeader(*session, leader, id + 1000), rc::groupInconsistent);
    ASSERT_EQ(baCloseGroupLeader(*session, leader, id), Rc());
    EXPECT_EQ(idsOf(spec, ObjType::groupBase), std::vector{id});
    EXPECT_EQ(idsOf(named(u"\\data", u"\\b"), ObjType::file), std::vector{files[1]});
}

TEST_F(Groups, areWholeThoughTheirConnectionIsLost) {
    const fileSpec_t spec = named(u"", u"\\HOURS");
    const GroupLeader leader{.spec = spec, .attrib = attrib};
    std::uint64_t id = 0;
    server.loseNextVote();
    ASSERT_EQ(baCreateGroupLeader(*session, leader, id), Rc());
    const std::uint64_t member = file(u"\\d");
    ASSERT_EQ(baAssignMembersToGroup(*session, groupType::peer, id, {&member, 1}), Rc());
    server.dropLineAt<verb::BackQryEnhanced3>();
    server.loseNextVote();
    ASSERT_EQ(baCloseGroupLeader(*session, leader, id), Rc());
    EXPECT_EQ(idsOf(spec, ObjType::groupBase), std::vector{id});
    server.dropLineAt<verb::BackUpd>();
    EXPECT_EQ(baUpdateGroupLeader(*session, leader), Rc());
}

TEST_F(Groups, tellWhatTheServerRefuses) {
    const fileSpec_t spec = named(u"", u"\\TUESDAY");
    const GroupLeader leader{.spec = spec, .attrib = attrib};
    std::uint64_t id = 0;
    ASSERT_EQ(baCreateGroupLeader(*session, leader, id), Rc());
    const std::uint64_t nobody = 999999;
    EXPECT_GT(baAssignMembersToGroup(*session, groupType::peer, id, {&nobody, 1}).number(), 0);
    const std::uint64_t member = file(u"\\c");
    server.voteAbort(11);
    EXPECT_EQ(baAssignMembersToGroup(*session, groupType::peer, id, {&member, 1}), Rc(11));
    EXPECT_EQ(baAssignMembersToGroup(*session, groupType::peer, id, {&member, 1}), Rc());
}

TEST_F(Groups, differFromACompleteOne) {
    const fileSpec_t spec = named(u"", u"\\WEEK");
    baSpec request;
    RequestGroups first, second, third;
    const GroupLeader full{.spec = spec, .attrib = attrib},
        differs{.spec = spec, .attrib = attrib, .type = ObjType::groupDiff};
    EXPECT_EQ(baOpenGroup(*session, request, differs, first), rc::noGroupBase);
    EXPECT_NE(first.id, 0u);

    ASSERT_EQ(baOpenGroup(*session, request, full, second), Rc());
    std::uint64_t docs = 0, same = 0;
    const fileSpec_t listed = named(u"", u"\\DOCS");
    ASSERT_EQ(gtCheckAddGroup(*session, second, listed, attrib, docs), Rc());
    ASSERT_EQ(gtCheckAddGroup(*session, second, named(u"", u"\\docs"), attrib, same), Rc());
    EXPECT_EQ(same, docs);
    ASSERT_EQ(baCloseGroup(*session, full, second), Rc());
    EXPECT_EQ(baOpenGroup(*session, request, differs, third), Rc());
}

// Asked for at the console.
TEST_F(Groups, growIntoTrees) {
    std::ostringstream shown;
    const auto build = [&](const std::string& typed) {
        std::istringstream answers(typed);
        return vssGroupTestDriver(*session, answers, shown);
    };
    const auto tree = [&](ObjType type) {
        ClientCorrTable clientTable;
        ServerCorrTable serverTable;
        fileSpec_t spec;
        EXPECT_EQ(handleFileSpec(u"vsstest", clientTable, serverTable, *session, false, spec), Rc());
        fsID = spec.fsID;
        spec.hl = u"\\NG";
        spec.ll = u"\\LOCAL";
        std::multiset<std::string> names;
        for (const std::uint64_t leader : idsOf(spec, type))
            for (const groupEntry_t& group : membersOf(leader)) {
                names.insert(toUtf8(group.name));
                for (const groupEntry_t& member : membersOf(group.id))
                    names.insert(toUtf8(group.name + member.name));
            }
        return names;
    };
    const std::string differential = "\n\n\n1:0\n3\n\n";
    EXPECT_EQ(build(differential), Rc(abortReason::noMatch));
    EXPECT_EQ(build("\n" + std::string(100000, 'x')), rc::invalidParameter);
    EXPECT_TRUE(tree(ObjType::groupBase).empty());

    const std::multiset<std::string> full = {"\\LEVEL1_0", "\\LEVEL1_0\\LEVEL2_0", "\\LEVEL1_0\\LEVEL2_1",
                                             "\\LEVEL1_1", "\\LEVEL1_1\\LEVEL2_0", "\\LEVEL1_1\\LEVEL2_1"};
    ASSERT_EQ(build(""), Rc()) << shown.str();
    EXPECT_EQ(tree(ObjType::groupBase), full);
    ASSERT_EQ(build(differential), Rc()) << shown.str();
    EXPECT_EQ(
        tree(ObjType::groupDiff),
        (std::multiset<std::string>{"\\LEVEL1_0", "\\LOCAL", "\\LOCAL\\LEVEL1_0", "\\LOCAL\\LEVEL1_1"}));
    EXPECT_EQ(tree(ObjType::groupBase), full);
}

// What writers of shadow copies have backed up: components with files, other components, their
// documents and the image of a volume.
TEST_F(Groups, holdComponents) {
    std::list<OpenGroup> open;
    OpenGroup& backup = open.emplace_back();
    backup.leader = named(u"", u"\\SHADOWS");
    backup.attrib = attrib;
    baSpec request;
    const GroupLeader leader{.spec = backup.leader, .attrib = attrib};
    ASSERT_EQ(baOpenGroup(*session, request, leader, backup.groups), Rc());
    std::uint64_t inner = 0, documents = 0;
    const std::uint64_t top = backup.groups.id;
    ASSERT_EQ(gtCheckAddGroup(*session, backup.groups, named(u"", u"\\LOGS"), attrib, inner), Rc());
    ASSERT_EQ(gtCheckAddGroup(*session, backup.groups, named(u"", u"\\VSS_METADATA"), attrib, documents),
              Rc());
    const struct {
        std::uint64_t group, member;
    } members[] = {{top, file(u"\\ntds.dit")},
                   {top, file(u"\\edb.chk")},
                   {top, file(u"\\volume", ObjType::image)},
                   {inner, file(u"\\edb.log")},
                   {inner, file(u"\\hosts", ObjType::file, u"\\\\cluster\\c$|\\etc")},
                   {documents, file(u"\\writer.xml")}};
    for (const auto& [group, member] : members)
        ASSERT_EQ(baAssignMembersToGroup(*session, groupType::peer, group, {&member, 1}), Rc());
    ASSERT_EQ(gtCloseOpenGroups(*session, open), Rc());
    EXPECT_EQ(backup.groups.id, 0u);

    std::u16string placeOfHosts;
    const auto listed = [&](Rc (*build)(restoreObj&, restoreSpec&)) {
        restoreObj restObj(session, RestoreMode::restore, {});
        restoreSpec spec;
        spec.initSpec(*session, backup.leader, std::nullopt, RestoreFunc::restore);
        spec.extras.get<GroupRestore>().components = {{.name = u"NTDS", .groups = {top}}};
        EXPECT_EQ(build(restObj, spec), Rc());
        std::set<std::string> names;
        for (std::size_t i = 0; i < restObj.list.count(); ++i) {
            const restListEntry entry = restObj.list.entry(i);
            names.insert(toUtf8(entry.ll));
            if (entry.ll == u"\\hosts") placeOfHosts = entry.destFs;
        }
        return names;
    };
    EXPECT_EQ(listed(rpBuildVssFileList),
              (std::set<std::string>{"\\ntds.dit", "\\edb.chk", "\\edb.log", "\\hosts"}));
    std::u16string here;
    EXPECT_EQ(psGetUncName(u"C:", here), Rc());
    EXPECT_EQ(toUtf8(placeOfHosts), toUtf8(here)) << "not on another machine of that name";
    EXPECT_EQ(listed(rpBuildVssComponentFileList), std::set<std::string>{"\\ntds.dit"});
    EXPECT_EQ(listed(rpBuildVssXmlFileList), std::set<std::string>{"\\writer.xml"});

    restoreObj restObj(session, RestoreMode::restore, {});
    restoreSpec spec;
    spec.initSpec(*session, backup.leader, std::nullopt, RestoreFunc::restore);
    spec.extras.get<GroupRestore>().components = {{.name = u"NTDS", .groups = {top}}};
    piImgQueryResp image;
    ASSERT_EQ(GetVSSImageInfo(restObj, spec, image), Rc());
    EXPECT_EQ(std::u16string(image.ll), u"\\volume");
    EXPECT_EQ(image.objectId.value(), members[2].member);
}

// A list of files becomes a group, and comes back as one, to wherever its files were.
TEST_F(Groups, holdListedFilesOfSeveralFileSpaces) {
    TestMachine& machine = engine.machine();
    machine.write("data/left", "is not listed");
    machine.machine().paths().mapDrive(u'D', machine.linuxPath("other"));
    machine.write("list", "C:\\data\\a\nD:\\d\\b\n");
    const fileSpec_t spec = named(u"", u"\\LISTED");
    const GroupLeader leader{.spec = spec, .attrib = attrib};

    const auto backUp = [&](RequestType type) {
        baSpec request = baInitSpec(spec, type);
        const auto list =
            std::make_shared<FileList>([](std::u16string_view typed) { return std::u16string(typed); });
        ASSERT_EQ(list->open(u"C:\\list"), Rc());
        request.extras.get<FileListRequest>().list = list;
        RequestGroups groups;
        ASSERT_EQ(baOpenGroup(*session, request, leader, groups), Rc());
        const std::uint64_t id = groups.id;
        {
            QzcBackupController controller;
            QzcBackupController::Run run;
            run.session = session;
            ASSERT_EQ(controller.bacInit(run), Rc());
            ASSERT_EQ(controller.bacRequestHandler(request), Rc());
            controller.bacSetAllRequestsIn();
            EXPECT_EQ(controller.bacWaitTillComplete(false), Rc()) << engine.shown();
        }
        ASSERT_EQ(baCloseGroup(*session, leader, groups), Rc());
        EXPECT_EQ(membersOf(id).size(), 2u);
    };
    const auto restore = [&] {
        auto wanted = std::make_shared<restoreSpec>();
        wanted->initSpec(*session, spec, std::nullopt, RestoreFunc::restore);
        wanted->subdir = wanted->keepDuplicates = true;
        QzcRestoreController controller;
        QzcRestoreController::Run run;
        run.session = session;
        ASSERT_EQ(controller.init(run), Rc());
        controller.getGlobalData().replaceMode = Replace::yes;
        ASSERT_EQ(controller.addRequest(wanted, LastOfUnit::yes), Rc());
        controller.setShutdownMark();
        EXPECT_EQ(controller.waitTillComplete(false), Rc()) << engine.shown();
    };

    for (const RequestType type : {RequestType::groupSelective, RequestType::groupIncremental}) {
        const std::string content = std::to_string(static_cast<int>(type));
        machine.write("data/a", "on C " + content);
        machine.write("other/d/b", "on D " + content);
        backUp(type);
        for (const char* name : {"data/a", "other/d/b"}) machine.write(name, "changed since");
        restore();
        EXPECT_EQ(machine.read("data/a"), "on C " + content);
        EXPECT_EQ(machine.read("other/d/b"), "on D " + content);
    }
}

}  // namespace
}  // namespace zar
