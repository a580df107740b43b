// A small program stands in for the mount agent: it obeys its commands, and its backups are folders.
#include "vm/databases/database_restore.h"
#include "base/codes.h"
#include "restore/test_unit.h"
#include "vm/databases/codes.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "base/messages/test_messages.h"
#include "base/threads/thread_manager.h"
#include "platform/processes/service_folder.h"
#include "platform/test_machine.h"
#include "platform/volumes/file_mount.h"
#include "restore/request_steps.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "snapshot/local_restore.h"
#include "vm/mount/codes.h"
#include "vm/mount/test_agent.h"

namespace zar {
namespace {

// Its disks have one volume, "image".
constexpr std::string_view shell = R"--(#!/bin/sh
own=$(dirname "$0")
command=$3; shift 3
while [ $# -gt 0 ]; do
    case $1 in -target) target=${2#*=} target=$(cat "$own/targets")/${target%% *}; shift ;; esac
    shift
done
case $command in
    view) ls "$(cat "$own/targets")" ;;
    add) mkdir -p "$target" && cp "$own/image" "$target/disk1p2" && printf 'disk1p2\t\n' >"$target/volumes" ;;
    del) rm -r "$target" ;;
esac
)--";

constexpr std::string_view document = R"--(<?xml version="1.0"?>
<VMname><name>web1 and more</name>
<APPServerInstance><name>SQL\MAIN</name>
  <APPDB><name>orders</name>
    <APPDB_PATH><path>D:\data\orders.mdf</path><dId>1</dId><pId>2</pId><mountPoint>D:\</mountPoint></APPDB_PATH>
    <APPDB_PATH><path>D:\data\orders.ldf</path><dId>1</dId><pId>2</pId><mountPoint>Unknown</mountPoint></APPDB_PATH>
  </APPDB>
  <APPDB><name>other</name>
    <APPDB_PATH><path>E:\other.mdf</path><dId>7</dId><pId>1</pId></APPDB_PATH>
  </APPDB>
</APPServerInstance></VMname>
)--";

class VmDatabases : public testing::Test {
protected:
    VmDatabases() {
        machine_.machine().paths().mapDrive(u'D', machine_.linuxPath("drive"));
        installAgent(machine_, shell);
        machine_.write("home/zar.opt", "");
        setenv("ZAR_HOME", machine_.linuxPath("home").c_str(), 1);
        machine_.write("agent/shell/targets", targetsFolder());
        machine_.write("volume/data/orders.mdf", "tables");
        machine_.write("volume/data/orders.ldf", "log");
        machine_.write("drive/data/orders.mdf", "damaged");
        EXPECT_EQ(vmAppReadVMInfo(document, info_), Rc());
        restores_.local = &local_;
    }

    ~VmDatabases() override { unsetenv("ZAR_HOME"); }

    void SetUp() override {
        if (!maySystemMount() || access("/dev/loop-control", W_OK) != 0) GTEST_SKIP() << "it takes root";
        const std::string command = "PATH=$PATH:/sbin:/usr/sbin mke2fs -q -F -t ext4 -d '" +
                                    machine_.linuxPath("volume") + "' '" +
                                    machine_.linuxPath("agent/shell/image") + "' 4M 2>&1 >/dev/null";
        ASSERT_EQ(std::system(command.c_str()), 0);
    }

    Rc prepare(VmDatabaseRestore& restore, std::u16string_view database = u"orders",
               const std::u16string& folder = {}) const {
        BackupContents contents;
        contents.vmName = u"web 1 \"; touch x &%";
        contents.date = {2026, 12, 24, 18, 30, 0};
        return restore.rpPreprocessLocalRest(session_, contents,
                                             {info_, u"SQL\\MAIN", std::u16string(database), folder});
    }

    TestMachine machine_;
    VmApplicationInfo info_;
    TestMessages messages_;
    thrdMgr threads_;
    Present<thrdMgr> threadsPresent_{threads_};
    SessionObject session_{std::make_shared<OptionSet>(), Counted::no};
    RestoreKinds restores_;
    LocalRestore local_;
    Present<RestoreKinds> kindsPresent_{restores_};
};

TEST_F(VmDatabases, comeBackFromTheirMachinesBackup) {
    {
        VmDatabaseRestore restore;
        ASSERT_EQ(prepare(restore), Rc());
        SharedByRun run;
        run.globalData->replaceMode = Replace::all;
        restNotifyFunc notify = [](auto&&...) { return rc::success; };
        restoreObj restObj(std::shared_ptr<SessionObject>(std::shared_ptr<SessionObject>(), &session_),
                           RestoreMode::restore, notify, run);
        EXPECT_EQ(restoreUnit(restObj, restore.requests()), Rc());
    }
    EXPECT_EQ(machine_.read("drive/data/orders.mdf"), "tables");
    EXPECT_EQ(machine_.read("drive/data/orders.ldf"), "log");
    vmFileLevelRestoreLocalData list;
    EXPECT_EQ(list.ReadData(), Rc());
    EXPECT_TRUE(list.dataSets().empty()) << "nothing is shown any more";
}

TEST_F(VmDatabases, sayWhyTheyCannot) {
    {
        VmDatabaseRestore restore;
        EXPECT_EQ(prepare(restore, u"none"), rc::databaseMissing);
        EXPECT_EQ(prepare(restore, u"other"), rc::volumeNotShown) << "the machine has no such disk";
    }
    VmDatabaseRestore another;
    std::filesystem::remove(machine_.linuxPath("agent/shell/MendrelShell.exe"));
    EXPECT_EQ(prepare(another), rc::shellMissing);
}

}  // namespace
}  // namespace zar
