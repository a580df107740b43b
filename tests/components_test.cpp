// Components at a real server: each of their groups is whole, whatever of it was sent.
#include <gtest/gtest.h>

#include <filesystem>
#include <set>
#include <string>

#include "backup/backup_controller.h"
#include "backup/groups/component_files.h"
#include "backup/groups/group_leaders.h"
#include "engine/test_engine.h"
#include "filespace/server_corr_table.h"
#include "restore/choosing/group_lists.h"
#include "restore/restore_controller.h"
#include "session/session.h"
#include "session/session_check.h"
#include "storage/test_server.h"
#include "system/paths/operands.h"
#include "verbs/file_space_verbs.h"
#include "vss/backup_catalogue.h"
#include "vss/component_groups.h"

namespace zar {
namespace {

class Components : public ::testing::Test {
protected:
    static constexpr std::size_t files = 300;  // more than one assignment takes

    Components() {
        session->attr.password = Secret(TestStorageServer::password);
        EXPECT_EQ(checkSession(*session, CheckFor::options), Rc()) << engine.shown();
        EXPECT_EQ(cuFSAdd(*session, {.fsName = u"component", .fsType = u"VSS"}), Rc());
        ServerCorrTable table;
        EXPECT_EQ(table.ctGetTable(*session), Rc());
        leader.fs = u"component";
        leader.hl = u"\\KRV";
        leader.ll = u"\\DB";
        leader.fsID = table.ctGetItems().front()->fsID;
        leader.space.edit().fsCSType = 1;
        attrib.mcNum = attrib.cgNum = 1;
        for (std::size_t i = 0; i < files; ++i) machine().write(nameOf(i), "as it was");
        machine().write("db/leave/out", "nobody wants this");
    }
    TestMachine& machine() { return engine.machine(); }
    static std::string nameOf(std::size_t i) {
        return "db/part" + std::to_string(i % 7) + "/" + std::to_string(i);
    }

    // Answers how many objects were sent. `former`: a group that was taken so long ago. A group that belongs
    // to another one is closed with that.
    std::uint64_t backUp(std::uint64_t& group, std::uint64_t former = 0, std::uint64_t parent = 0) {
        fileSpec_t names = leader;
        if (parent != 0) names.hl = u"\\FILES";
        EXPECT_EQ(baCreateGroupLeader(*session, {.spec = names, .attrib = attrib, .parent = parent}, group),
                  Rc());
        fileSpec_t place;
        EXPECT_EQ(parseBackOperand(u"C:\\db", place), Rc());
        place.ll = u"\\*";
        baSpec request = baInitSpec(place, RequestType::vssGroup);
        request.fileSpec.space.edit().origFsName = leader.fs.str();
        ObjEnumRequest& own = request.extras.get<ObjEnumRequest>();
        own.fsName = leader.fs.str();
        own.fsID = leader.fsID;
        own.components.push_back({.writerName = u"Shop",
                                  .componentName = u"db",
                                  .groupId = group,
                                  .parentGroupId = parent,
                                  .serverGroupId = former,
                                  .serverGroupDate = taken,
                                  .fileList = {{u"C:\\db"}},
                                  .excludeList = {{u"C:\\db\\leave"}}});
        const auto figures = own.figures;
        {
            QzcBackupController controller;
            QzcBackupController::Run run;
            run.session = session;
            EXPECT_EQ(controller.bacInit(run), Rc());
            EXPECT_EQ(controller.bacRequestHandler(request), Rc());
            controller.bacSetAllRequestsIn();
            EXPECT_EQ(controller.bacWaitTillComplete(false), Rc()) << engine.shown();
        }
        if (parent == 0) close(group);
        return figures->empty() ? 0 : figures->front().sent;
    }

    void close(std::uint64_t group) {
        EXPECT_EQ(baCloseGroupLeader(*session, {.spec = leader, .attrib = attrib}, group), Rc());
    }

    std::vector<std::uint64_t> groupsIn(std::uint64_t parent) {
        std::vector<groupEntry_t> found;
        std::vector<std::uint64_t> ids;
        EXPECT_EQ(baQueryGroupLeaders(*session,
                                      {.fsID = leader.fsID,
                                       .leader = parent,
                                       .node = session->attr.names.node(),
                                       .objState = ObjState::any},
                                      found),
                  Rc());
        for (const groupEntry_t& one : found) ids.push_back(one.id);
        return ids;
    }

    void restore(std::uint64_t group) {
        auto wanted = std::make_shared<restoreSpec>();
        wanted->initSpec(*session, leader, std::nullopt, RestoreFunc::vssComponent);
        wanted->keepDuplicates = true;
        GroupRestore& own = wanted->extras.get<GroupRestore>();
        own.components = {{.name = u"db", .groups = {group}}};
        RestoredPlace& place = own.places.emplace_back(u"C:\\db", fileSpec_t());
        EXPECT_EQ(parseBackOperand(u"C:\\back", place.to), Rc());
        QzcRestoreController controller;
        QzcRestoreController::Run run;
        run.session = session;
        ASSERT_EQ(controller.init(run), Rc());
        ASSERT_EQ(controller.addRequest(wanted, LastOfUnit::yes), Rc());
        controller.setShutdownMark();
        EXPECT_EQ(controller.waitTillComplete(false), Rc()) << engine.shown();
    }

    TestEngine engine{"COMMMETHOD TSMEM\nNODENAME TESTNODE\n"};
    TestStorageServer server;
    const std::shared_ptr<SessionObject> session = new_SessionObject();
    fileSpec_t leader;
    attrib_t attrib;
    dsDate taken = neverDate;  // of the former group; long after its files were written
};

TEST_F(Components, sendWhatHasChangedAndAreWholeAllTheSame) {
    std::uint64_t first = 0, second = 0, third = 0;
    EXPECT_GT(backUp(first), files);
    taken = dsDate(2100, 1, 1);
    EXPECT_EQ(backUp(second, first), 0u);

    machine().write(nameOf(3), "changed since");
    machine().write(nameOf(77), "changed, too");
    EXPECT_EQ(backUp(third, second), 2u);
    restore(third);
    for (std::size_t i = 0; i < files; ++i) {
        std::string name = nameOf(i);
        const std::string expected = i == 3 ? "changed since" : i == 77 ? "changed, too" : "as it was";
        ASSERT_EQ(machine().read(name.replace(0, 2, "back")), expected) << i;
    }
    EXPECT_FALSE(machine().exists("back/leave/out"));
}

// Then the former group itself is part of the next backup, and stays when the one before it goes.
TEST_F(Components, areSharedWhereNothingHasChanged) {
    const auto begin = [&] {
        std::uint64_t id = 0;
        EXPECT_EQ(baCreateGroupLeader(*session, {.spec = leader, .attrib = attrib}, id), Rc());
        return id;
    };
    std::uint64_t first = 0, second = 0, third = 0;
    const std::uint64_t before = begin();
    backUp(first, 0, before);
    close(before);
    taken = dsDate(2100, 1, 1);
    const std::uint64_t next = begin();
    EXPECT_EQ(backUp(second, first, next), 0u);
    EXPECT_EQ(groupsIn(next), std::vector{first});
    close(next);
    EXPECT_EQ(GroupRecoveryProcess(*session, before), Rc());
    restore(next);
    EXPECT_EQ(machine().read("back" + nameOf(5).substr(2)), "as it was");

    std::filesystem::remove(machine().linuxPath(nameOf(5)));
    const std::uint64_t last = begin();
    backUp(third, first, last);
    EXPECT_EQ(groupsIn(last), std::vector{third});
}

// A file may change once more within the same tick of its file system's clock.
TEST_F(Components, sendAgainWhatWasYoung) {
    std::uint64_t first = 0, second = 0;
    backUp(first);
    taken = dsDate(2000, 1, 1);
    EXPECT_EQ(backUp(second, first), files);
}

// A full backup that came to its end takes the place of the incremental ones before it; one that did not
// changes nothing.
TEST_F(Components, haveBackupsThatSupersedeOthers) {
    vssCompInfo component;
    component.writerName = u"Shop";
    component.componentName = u"db";
    component.writerId = u"{id}";
    component.fileSrvName = u"PC1";
    const auto backUp = [&](VssBackupType type, std::uint8_t hour, bool ends) {
        component.backupType = type;
        component.backupTime = dsDate(2026, 12, 24, hour);
        ComponentGroup group{BackupDest::server, leader, attrib};
        EXPECT_EQ(createComponentGroup(*session, component, u"C:\\staged", group), Rc());
        if (ends) {
            EXPECT_EQ(closeComponentGroup(*session, group, 0, 0), Rc());
        }
        if (ends && type == VssBackupType::full) {
            EXPECT_EQ(vssExpireBackup(*session, leader, component), Rc());
        }
        return group.id;
    };
    const auto newest = [&] {
        std::uint64_t id = 0;
        dsDate taken;
        EXPECT_EQ(vssFindBackup(*session, leader, component,
                                {VssBackupType::full, VssBackupType::incremental}, id, taken),
                  Rc());
        return id;
    };
    backUp(VssBackupType::full, 1, true);
    const std::uint64_t second = backUp(VssBackupType::incremental, 2, true);
    const std::uint64_t left = backUp(VssBackupType::incremental, 3, false);
    backUp(VssBackupType::full, 4, false);
    EXPECT_EQ(newest(), second);
    const std::uint64_t next = backUp(VssBackupType::incremental, 5, true);
    EXPECT_EQ(newest(), next);
    EXPECT_TRUE(GroupRecoveryProcess(*session, left).failed());  // it went with the next one
    const std::uint64_t full = backUp(VssBackupType::full, 6, true);
    component.backupType = VssBackupType::incremental;
    EXPECT_EQ(newest(), full);
    std::uint64_t id = 0;
    dsDate taken;
    EXPECT_EQ(vssFindBackup(*session, leader, component, {VssBackupType::incremental}, id, taken), Rc());
    EXPECT_EQ(id, 0u);
}

TEST_F(Components, tellWhichOthersAreBelowThem) {
    vssCompInfo shop;
    shop.writerName = u"Shop";
    shop.writerId = u"{0a1b2c3d-1111-2222-3333-444455556666}";
    shop.fileSrvName = u"PC1";
    shop.componentName = shop.componentFullPath = u"db";
    shop.usage = VSS_UT_USERDATA;
    shop.backupTime = dsDate(2026, 5, 7, 8, 9, 10);
    vssCompInfo stock = shop;
    stock.componentName = u"stock";
    stock.componentLogicalPath = u"db";
    stock.componentFullPath = u"db\\stock";
    ComponentGroup whole;
    std::u16string fs;
    ASSERT_EQ(vssBuildFSName(shop, fs), Rc());
    ASSERT_EQ(cuFSAdd(*session, {.fsName = fs, .fsType = u"VSS"}), Rc());
    ServerCorrTable table;
    ASSERT_EQ(table.ctGetTable(*session), Rc());
    whole.names = leader;
    whole.names.fs = fs;
    whole.names.fsID = table.ctFindCorrItem(fs)->fsID;
    whole.attrib = attrib;
    ComponentGroup part = whole;
    ASSERT_EQ(createComponentGroup(*session, shop, u"documents", whole), Rc());
    ASSERT_EQ(createComponentGroup(*session, stock, u"documents", part, whole.id), Rc());
    EXPECT_EQ(closeComponentGroup(*session, whole, 0, 0), Rc());
    std::vector<VssStoredBackup> below;
    ASSERT_EQ(vssQueryGroupMembers(
                  *session, whole.names.fsID,
                  {fs, whole.names.hl.str(), whole.names.ll.str(), shop.backupTime, {whole.id}}, below),
              Rc());
    ASSERT_EQ(below.size(), 1u);
    EXPECT_EQ(below[0].component.componentName, u"stock");
    VssRestoreToken token;
    ASSERT_EQ(vssParseQueryTokenString(below[0].token, token), Rc());
    EXPECT_EQ(token.ids, (std::vector{whole.id, part.id}));
}

}  // namespace
}  // namespace zar
