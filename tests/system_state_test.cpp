// The state of a machine goes to a server and comes back, onto it or into a folder.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <thread>

#include "backup/backup_controller.h"
#include "base/codes.h"
#include "engine/test_engine.h"
#include "options/files/option_lines.h"
#include "options/table/option_text.h"
#include "platform/processes/console.h"
#include "platform/system_info.h"
#include "restore/restore_controller.h"
#include "session/session.h"
#include "session/session_check.h"
#include "settings/client_options.h"
#include "storage/test_server.h"
#include "sysstate/state_backup.h"
#include "sysstate/state_restore.h"
#include "system/machine/cluster.h"
#include "system/machine/file_subsystem.h"
#include "system/paths/system_state_names.h"
#include "wire/data_verbs.h"

namespace zar {
namespace {

// Sends the state of a small made-up machine to a test server and brings it back, either onto the
// machine or into a folder. The fixture writes the files and describes a shop whose commands
// export, stop, activate and start it. backUp takes a SystemStateBackup through begin, the
// controller and finish; bring takes a SystemStateRestore through find, request and the
// controller. What is meant for the machine itself changes it in activate, which comes after
// bring. The tests change files between these steps and look at which content wins.
constexpr std::string_view shop = R"(object    SHOP
title     the shop
files     /etc/shop
export    cat "$ROOT/srv/prices" >"$TO/prices"
stop      [ ! -e "$ROOT/srv/open" ]
activate  cat "$SAID/prices" >"$ROOT/srv/prices"
start     touch "$ROOT/srv/goes-on"
)";

class SystemState : public ::testing::Test {
protected:
    SystemState() {
        // The password has to be there before the session is checked.
        session->attr.password = Secret(TestStorageServer::password);
        EXPECT_EQ(checkSession(*session, CheckFor::options), Rc()) << engine.shown();
        std::filesystem::create_directories(machine.machine().file("outside"));
        // The shop's commands leave traces the tests can read: stop succeeds while srv/open is
        // missing, activate copies the saved prices back, and start leaves srv/goes-on.
        std::ofstream(machine.machine().file("outside/shop")) << shop;
        machine.write("etc/passwd", "root:x:0:0::/root:/bin/sh\nanna:x:1000:1000::/home/anna:/bin/sh\n");
        machine.write("etc/group", "root:x:0:\nanna:x:1000:\n");
        machine.write("etc/app/conf", "then");
        machine.write("etc/shop/stock", "12 pears");
        machine.write("srv/prices", "cheap");
        // Nobody writes while a backup looks, and not just before.
        for (const auto& file : std::filesystem::recursive_directory_iterator(machine.linuxPath("etc")))
            std::filesystem::last_write_time(
                file, std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
    }

    // Ends before finish, which the caller calls with the result from here. So a test can keep the
    // backup and look at its parts afterwards.
    Rc run(SystemStateBackup& backup, const std::vector<std::u16string>& keywords = {}) {
        QzcBackupController controller;
        EXPECT_EQ(
            controller.bacInit({.session = session, .sharedSess = session, .consumersOwnSession = true}),
            Rc());
        baSpec request;
        EXPECT_EQ(backup.begin(request, keywords), Rc()) << engine.shown();
        EXPECT_EQ(controller.bacRequestHandler(request), Rc());
        // Says that no further request comes, before the wait for the end.
        controller.bacSetAllRequestsIn();
        return controller.bacWaitTillComplete(false);
    }

    // How many objects each part has, and how many of them were sent.
    std::map<std::u16string, std::pair<int, int>> backUp(const std::vector<std::u16string>& keywords = {}) {
        // A part that was not backed up has no key here. Looking it up with [] would give (0, 0),
        // so tests for a missing part ask with contains.
        std::map<std::u16string, std::pair<int, int>> figures;
        SystemStateBackup backup(session);
        const Rc rc = run(backup, keywords);
        EXPECT_EQ(rc, Rc()) << engine.shown();
        EXPECT_EQ(backup.finish(rc), Rc()) << engine.shown();
        for (const auto& part : backup.parts())
            figures[part->object.keyword] = {static_cast<int>(part->figures.objects),
                                             static_cast<int>(part->figures.sent)};
        return figures;
    }

    // Stops at the first step that fails and returns its code. With a folder the files are in
    // place afterwards; without one, the caller still has to call activate.
    Rc bring(SystemStateRestore& restore, const std::vector<std::u16string>& keywords,
             const std::optional<std::u16string>& folder) {
        std::u16string unknown;
        if (const Rc rc = restore.find(keywords, std::nullopt, unknown); rc.failed()) return rc;
        auto request = std::make_shared<restoreSpec>();
        if (const Rc rc = restore.request(folder, *request); rc.failed()) return rc;
        QzcRestoreController controller;
        EXPECT_EQ(controller.init({.session = session}), Rc());
        EXPECT_EQ(controller.addRequest(request, LastOfUnit::yes), Rc());
        controller.setShutdownMark();
        return controller.waitTillComplete(false);
    }

    // The order of these members counts: machine refers into engine and so has to come after it,
    // and the session, made last, goes first.
    TestEngine engine{"COMMMETHOD TSMEM\nNODENAME TESTNODE\n"};
    TestMachine& machine = engine.machine();
    TestStorageServer server;
    const std::shared_ptr<SessionObject> session = new_SessionObject();
};

TEST_F(SystemState, returnsOntoTheMachineInOrder) {
    auto sent = backUp();
    EXPECT_EQ(sent[u"SHOP"], std::pair(4, 4));  // two folders, the stock and the prices
    // The exported prices are backed up under this folder, and it is gone from the machine once
    // the backup is finished.
    EXPECT_FALSE(machine.exists("velk.sys"));
    // "13 pears" is as long as "12 pears", so the size can't give the change away. The stock and
    // the folder of the prices make the 2 that are sent.
    machine.write("etc/shop/stock", "13 pears");
    sent = backUp();
    EXPECT_EQ(sent[u"SHOP"], std::pair(4, 2));  // the folder with the prices is a new one each time
    EXPECT_EQ(sent[u"SYSFILES"].second, 0);
    EXPECT_EQ(sent[u"ACCOUNTS"], std::pair(2, 0));

    // Berta now has the number 1000 that Anna had in the backup. The restore must keep Berta, who
    // is on the machine, and bring Anna back as 1001.
    machine.write("etc/passwd", "root:x:0:0::/root:/bin/sh\nberta:x:1000:1000::/home/berta:/bin/sh\n");
    machine.write("etc/app/conf", "now, longer");
    machine.write("srv/prices", "expensive");
    // With this file there, the shop's stop command fails.
    machine.write("srv/open", "");
    {
        SystemStateRestore refused(session);
        ASSERT_EQ(bring(refused, {}, std::nullopt), Rc()) << engine.shown();
        EXPECT_TRUE(refused.activate([](const SystemObjectJob&, Rc) {}).failed());
        EXPECT_EQ(machine.read("etc/app/conf"), "now, longer");  // the shop would not close, so nobody began
        // The shop was started again although it had refused to stop, so a failed attempt leaves
        // it running.
        EXPECT_TRUE(machine.exists("srv/goes-on"));
    }
    std::filesystem::remove(machine.linuxPath("srv/open"));

    SystemStateRestore restore(session);
    // The keywords are found whether they are written in small or capital letters.
    ASSERT_EQ(bring(restore, {u"accounts", u"SYSFILES", u"shop"}, std::nullopt), Rc()) << engine.shown();
    std::string order;
    // Called with each object's result. The first call asks for a shutdown and then waits until
    // the message about it is shown, so the request arrives in the middle of the activation. The
    // wait has no limit of its own. The objects after the first must still come back.
    EXPECT_EQ(restore.activate([&](const SystemObjectJob& job, Rc rc) {
        EXPECT_EQ(rc, Rc()) << job.said;
        // Whoever ends the program now gets a whole machine first.
        if (order.empty()) GenerateConsoleCtrlEvent(CTRL_SHUTDOWN_EVENT, 0);
        while (!engine.shows("The machine is being changed")) std::this_thread::yield();
        order += toUtf8(job.object.keyword) + " ";
    }),
              Rc());
    EXPECT_EQ(order, "ACCOUNTS SYSFILES SHOP ");
    EXPECT_EQ(machine.read("etc/app/conf"), "then");
    EXPECT_EQ(machine.read("srv/prices"), "cheap");
    EXPECT_EQ(machine.read("etc/passwd"),
              "root:x:0:0::/root:/bin/sh\n"
              "berta:x:1000:1000::/home/berta:/bin/sh\n"
              "anna:x:1001:1000::/home/anna:/bin/sh\n");
}

// Callers of the engine name objects by their kinds.
TEST_F(SystemState, returnsByARequest) {
    // One backup serves both rounds. Nobody calls activate here: with such a request the
    // controller's run has itself put the files in place by the time it is complete.
    backUp();
    for (const RestoreFunc func : {RestoreFunc::systemObject, RestoreFunc::legacyObject}) {
        // Both files are changed anew in each round, so the second round can't pass on what the
        // first one restored.
        machine.write("etc/app/conf", "now, longer");
        machine.write("srv/prices", "expensive");
        const auto request = std::make_shared<restoreSpec>();
        request->initSpec(*session, {}, std::nullopt, func);
        // This kind of request names one object by its type, so the system files return and the
        // shop's prices stay "expensive".
        if (func == RestoreFunc::legacyObject) request->objectType = systemObject::sysFiles;
        QzcRestoreController controller;
        EXPECT_EQ(controller.init({.session = session}), Rc());
        EXPECT_EQ(controller.addRequest(request, LastOfUnit::yes), Rc());
        controller.setShutdownMark();
        EXPECT_EQ(controller.waitTillComplete(false), Rc()) << engine.shown();
        EXPECT_EQ(machine.read("etc/app/conf"), "then");
        EXPECT_EQ(machine.read("srv/prices"), func == RestoreFunc::systemObject ? "cheap" : "expensive");
    }
}

// Describes a program with two components and lets each copy command leave a file ending in
// .copied. The backup reads etc/app but not srv/ledger, so one trace must be there and the other
// must not.
TEST_F(SystemState, asksOnlyProgramsWhoseFilesItReads) {
    machine.write("srv/ledger", "1 pear");
    std::ofstream books(machine.machine().file("outside/books"));
    books << "writer  Books\n";
    for (const char* file : {"etc/app", "srv/ledger"})
        books << "component  " << file << "\nfiles  " << machine.linuxPath(file) << "\ncopy  cp -a "
              << machine.linuxPath(file) << " \"$TO\"; touch " << machine.linuxPath(file) << ".copied\n";
    // Closed before the backup, so that the whole description is in the file when it is read.
    books.close();
    backUp();
    EXPECT_TRUE(machine.exists("etc/app.copied"));
    EXPECT_FALSE(machine.exists("srv/ledger.copied"));
}

TEST_F(SystemState, hasTheDatabaseOfACluster) {
    // Without a description of a cluster the part isn't there at all.
    EXPECT_FALSE(backUp().contains(u"CLUSTERDB"));
    // The node is this computer's own name, which makes the machine a member of the cluster. Save
    // writes one file, and load copies it to a place where the test can see that it ran.
    std::ofstream(machine.machine().file("outside/harbour")) << R"(cluster   Harbour
save      echo hive >"$TO/chk1.tmp"
load      cp "$FROM/chk1.tmp" "$MACHINE/loaded"
node      )" << toUtf8(computerName()) << "\n";
    // The cluster was described after the engine had started, so the information is read again.
    static_cast<void>(psInitClusterInfo());
    EXPECT_EQ(backUp()[u"CLUSTERDB"], std::pair(3, 3));  // two folders and the database
    SystemStateRestore restore(session);
    ASSERT_EQ(bring(restore, {u"CLUSTERDB"}, std::nullopt), Rc()) << engine.shown();
    EXPECT_EQ(restore.activate([](const SystemObjectJob& job, Rc rc) { EXPECT_EQ(rc, Rc()) << job.said; }),
              Rc());
    EXPECT_TRUE(std::filesystem::exists(machine.machine().file("loaded")));
}

// Also those that any program can read, which its service has no place for.
TEST_F(SystemState, hasAllFilesOfAnAuthority) {
    std::string text =
        "database  certificates\nrunning   test -e #/runs\nfile      #/ca.edb\ndynamic   #/list\n";
    // Each # becomes the real folder. The search starts from the front each time, so it ends as
    // long as the path itself has no #.
    for (std::size_t at = 0; (at = text.find('#')) != text.npos;)
        text.replace(at, 1, machine.linuxPath("certs"));
    std::ofstream(machine.machine().file("outside/certificates")) << text;
    ASSERT_EQ(current<FileSubsystem>()->libraries.load(SystemLibrary::certificates), Rc());
    for (const char* file : {"certs/runs", "certs/ca.edb", "certs/list"}) machine.write(file, "then");
    // The database and the list are the two objects. The file runs just tells that the service is
    // running and isn't counted.
    EXPECT_EQ(backUp({u"CERTSERVERDB"})[u"CERTSERVERDB"], std::pair(2, 2));
    for (const char* file : {"certs/ca.edb", "certs/list"}) machine.write(file, "changed since");
    // The service counts as stopped from here on, and the restore finds it so.
    std::filesystem::remove(machine.linuxPath("certs/runs"));
    SystemStateRestore restore(session);
    ASSERT_EQ(bring(restore, {u"CERTSERVERDB"}, std::nullopt), Rc()) << engine.shown();
    EXPECT_EQ(restore.activate([](const SystemObjectJob& job, Rc rc) { EXPECT_EQ(rc, Rc()) << job.said; }),
              Rc());
    EXPECT_EQ(machine.read("certs/ca.edb") + machine.read("certs/list"), "thenthen");
}

// Whoever removes logs once they are saved must not take a backup for whole that has lost a file.
TEST_F(SystemState, isOnlyStoredWhenNothingWasLost) {
    std::atomic<bool> loses{false};
    const TestWatch watch(server, [&](const ReceivedVerb& verb, std::uint16_t& reason) {
        // Verbs that carry content are refused and others pass. The second backup can therefore
        // begin and end as usual and has still lost something.
        if (!loses || !(verb.is<verb::Data>() || verb.is<verb::ExtData>()))
            return StorageServer::Intervention::none;
        reason = 2;
        return StorageServer::Intervention::fail;
    });
    for (const bool next : {false, true}) {
        loses = next;
        SystemStateBackup backup(session);
        (void)backup.finish(run(backup));
        const auto shop = std::ranges::find(
            backup.parts(), u"SHOP", [](const auto& part) -> const auto& { return part->object.keyword; });
        ASSERT_NE(shop, backup.parts().end());
        EXPECT_EQ((*shop)->job.isStored, !loses);
        std::vector<SystemStateVersion> versions;
        EXPECT_EQ(findSystemState(*session, versions), Rc());
        ASSERT_FALSE(versions.empty());
        // The first entry must speak for the backup just made, also in the second round, when a
        // whole one was made before it.
        EXPECT_EQ(versions.front().isComplete, !loses);  // and so it is listed
        // Gives the second round a changed file to send and lose.
        machine.write("etc/shop/stock", "13 pears");
    }
}

// What can't be read now is in the new backup as it was in the last one.
TEST_F(SystemState, keepsWhatCannotBeRead) {
    backUp();
    machine.write("etc/app/conf", "later");
    // The shop's export can't read its prices any more. The shell has by then created an empty
    // file for them, which must not take the place of the saved one.
    std::filesystem::remove(machine.linuxPath("srv/prices"));
    EXPECT_EQ(backUp()[u"SHOP"], std::pair(0, 0));
    SystemStateRestore restore(session);
    ASSERT_EQ(bring(restore, {}, u"C:\\then\\"), Rc()) << engine.shown();
    // One restore mixes two backups: the shop is from the first, since the second could not read
    // it, and the system files are from the second.
    EXPECT_EQ(machine.read("then/velk.sys/SHOP/prices"), "cheap");
    EXPECT_EQ(machine.read("then/etc/app/conf"), "later");
}

TEST_F(SystemState, keepsTheOthersWhenSingleObjectsAreBackedUp) {
    backUp();
    machine.write("srv/prices", "dear");
    machine.write("etc/app/conf", "now");
    // The changed prices and their new folder are the two objects sent.
    EXPECT_EQ(backUp({u"shop"})[u"SHOP"].second, 2);
    SystemStateRestore restore(session);
    // Asks for everything after a backup of the shop alone. The shop has its new prices, and the
    // system files come from the backup before, without the later "now".
    ASSERT_EQ(bring(restore, {}, u"C:\\then\\"), Rc()) << engine.shown();
    EXPECT_EQ(machine.read("then/velk.sys/SHOP/prices"), "dear");
    EXPECT_EQ(machine.read("then/etc/app/conf"), "then");

    // An unknown keyword is refused by begin, so no request has to be sent to find out.
    SystemStateBackup wrong(session);
    baSpec request;
    EXPECT_EQ(wrong.begin(request, {u"WEATHER"}), rc::notFound);
}

// Its file was in the last backup, so somebody may miss it. What never was there is missed by nobody.
TEST_F(SystemState, namesFilesThatWentMissing) {
    // Gives the files a part reports as lost. A part that isn't there gives a text of its own, or
    // it would look like a part that lost nothing.
    const auto lostOf = [&](const SystemStateBackup& backup, std::u16string_view keyword) {
        for (const auto& part : backup.parts())
            if (part->object.keyword == keyword) return part->lost;
        return std::vector<std::u16string>{u"no such part"};
    };
    // The three run in the order whole, refused, lacking. The second keeps the old copy of
    // etc/group in the state, so the third can still miss it. Were lacking to run before refused,
    // the file would be in no last backup, and refused would have nothing to name.
    SystemStateBackup whole(session), lacking(session), refused(session);
    EXPECT_EQ(whole.finish(run(whole)), Rc());
    EXPECT_TRUE(lostOf(whole, u"ACCOUNTS").empty());
    std::filesystem::remove(machine.linuxPath("etc/group"));
    EXPECT_EQ(session->optionSet->change([](clientOptions& options) {
        options.skipMissingSysWFiles = false;
        return Rc();
    }),
              Rc());
    // A missing file is named, but the backup as a whole still succeeds.
    EXPECT_EQ(refused.finish(run(refused)), Rc());
    EXPECT_EQ(lostOf(refused, u"ACCOUNTS"), std::vector<std::u16string>{u"C:\\etc\\group"});
    {
        SystemStateRestore restore(session);
        ASSERT_EQ(bring(restore, {u"ACCOUNTS"}, u"C:\\then\\"), Rc()) << engine.shown();
        EXPECT_EQ(machine.read("then/etc/group"), "root:x:0:\nanna:x:1000:\n");  // as it was backed up last
    }
    EXPECT_EQ(session->optionSet->change([](clientOptions& options) {
        options.skipMissingSysWFiles = true;
        return Rc();
    }),
              Rc());
    // With the option on, the file is still named once, but the new backup goes without it.
    EXPECT_EQ(lacking.finish(run(lacking)), Rc());
    EXPECT_EQ(lostOf(lacking, u"ACCOUNTS").size(), 1u);
    SystemStateRestore restore(session);
    // Goes into a folder of its own, since the earlier restore has left a group file in C:\then.
    ASSERT_EQ(bring(restore, {u"ACCOUNTS"}, u"C:\\now\\"), Rc()) << engine.shown();
    EXPECT_TRUE(machine.exists("now/etc/passwd"));
    EXPECT_FALSE(machine.exists("now/etc/group"));
}

TEST_F(SystemState, leavesOutWhatOptionsExclude) {
    // Leaves out two objects by two ways: the registry by the option's field, and the shop by a
    // line as an option file would have it.
    EXPECT_EQ(session->optionSet->change([](clientOptions& options) {
        OptionInput input(options);
        options.backupRegistry = false;
        return optSetOptionText(input, u"EXCLUDE.SYSTEMSERVICE SHOP", optionSource::file);
    }),
              Rc());
    const auto sent = backUp();
    EXPECT_FALSE(sent.contains(u"SHOP"));
    EXPECT_FALSE(sent.contains(u"REGISTRY"));
    EXPECT_TRUE(backUp({u"shop"}).contains(u"SHOP"));  // who names it wants it
    SystemStateRestore restore(session);
    ASSERT_EQ(bring(restore, {}, u"C:\\then\\"), Rc()) << engine.shown();
    EXPECT_EQ(machine.read("then/etc/app/conf"), "then");
    EXPECT_EQ(machine.read("then/etc/shop/stock"), "12 pears");
}

TEST_F(SystemState, saysWhichHiveItHasNot) {
    // With no backup at all find would say notFound too, so one has to exist for the answer to be
    // about the hive.
    backUp();
    SystemStateRestore restore(session);
    std::u16string unknown;
    EXPECT_EQ(restore.find({u"registry/nosuch"}, std::nullopt, unknown), rc::notFound);
    // The whole name comes back in capitals, not just the part after the slash.
    EXPECT_EQ(unknown, u"REGISTRY/NOSUCH");
}

TEST_F(SystemState, changesNothingWhereItGoesIntoAFolder) {
    SystemStateRestore none(session), unknown(session), restore(session);
    // Nothing has been backed up yet. That gives the same code as the unknown keyword below.
    EXPECT_EQ(bring(none, {}, std::nullopt), rc::notFound);
    backUp();
    EXPECT_EQ(bring(unknown, {u"WEATHER"}, std::nullopt), rc::notFound);
    machine.write("etc/app/conf", "now");
    ASSERT_EQ(bring(restore, {}, u"C:\\then\\"), Rc()) << engine.shown();
    EXPECT_EQ(machine.read("then/etc/app/conf"), "then");
    EXPECT_EQ(machine.read("then/etc/shop/stock"), "12 pears");
    EXPECT_EQ(machine.read("then/velk.sys/SHOP/prices"), "cheap");
    // A restore into a folder leaves the machine's own file with its later content.
    EXPECT_EQ(machine.read("etc/app/conf"), "now");
}

}  // namespace
}  // namespace zar
