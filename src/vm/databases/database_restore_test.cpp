// A small program stands in for the mount agent: it obeys its commands, and its backups are folders.
#include "vm/databases/database_restore.h"
#include "base/codes.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "base/messages/test_messages.h"
#include "base/threads/thread_manager.h"
#include "platform/registry/registry.h"
#include "platform/test_machine.h"
#include "restore/request_steps.h"
#include "settings/current_options.h"
#include "snapshot/local_restore.h"

namespace zar {
namespace {

// A partition lies in DISK.PARTITION beside it; what it was called with stands in "calls", an argument a line.
constexpr std::string_view shell = R"--(#!/bin/sh
own=$(dirname "$0")
printf '%s\n' "$@" >>"$own/calls"
here() { printf '%s' "$1" | sed 's/^[A-Z]://; s,\\,/,g; s,^,'"$own/../.."','; }
command=$3; shift 3
while [ $# -gt 0 ]; do
    case $1 in -disk) disk=$2 ;; -PartitionNumber) part=$2 ;; -target) target=$(here "$2") ;; esac
    shift
done
case $command in
    remove) exit 23 ;;
    add) [ -d "$own/$disk.$part" ] || exit 1
        mkdir -p "$(dirname "$target")" && cp -r "$own/$disk.$part" "$target" && exit $(cat "$own/ends") ;;
    del) rm -r "$target" && exit 10 ;;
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
        HKEY key = nullptr;
        DWORD error = 0;
        const std::u16string path = u"C:\\agent\\";
        EXPECT_TRUE(RegCreatePathEx(HKEY_LOCAL_MACHINE, u"SOFTWARE\\OKV\\Mendrel", key, error));
        EXPECT_TRUE(setRegValue(key, u"InstallPath", path.c_str(), REG_SZ,
                                static_cast<DWORD>(path.size() + 1) * 2, error));
        RegCloseKey(key);
        machine_.write("agent/shell/MendrelShell.exe", shell);
        std::filesystem::permissions(machine_.linuxPath("agent/shell/MendrelShell.exe"),
                                     std::filesystem::perms::owner_all);
        machine_.write("agent/shell/ends", "5");  // mounted already
        machine_.write("agent/shell/1.2/data/orders.mdf", "tables");
        machine_.write("agent/shell/1.2/data/orders.ldf", "log");
        machine_.write("drive/data/orders.mdf", "damaged");
        machine_.write("backup/SQLDBINFO.XML", document);
        session_.attr.serverAddress = u"server1";
        session_.attr.serverPort = 1500;
        session_.attr.names.setNode(u"anna-pc");
        restores_.local = &local_;
    }

    Rc prepare(VmDatabaseRestore& restore, std::u16string_view database = u"orders") const {
        return restore.rpPreprocessLocalRest(
            session_, {u"\\VMFULL-web 1 \"; touch x &%", u"C:\\backup\\meta.ctl", u"sql\\main",
                       std::u16string(database), u"a^b^c^20261224183000^e"});
    }

    TestMachine machine_;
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
        EXPECT_TRUE(machine_.exists("TEMP/REDIRARU20261224183000D/data"));
        SharedByRun run;
        run.globalData->replaceMode = Replace::all;
        restNotifyFunc notify = [](auto&&...) { return rc::proceed; };
        restoreObj restObj(std::shared_ptr<SessionObject>(std::shared_ptr<SessionObject>(), &session_),
                           RestoreMode::restore, notify, run);
        QzcRestoreRequestLists requests;
        for (auto& request : restore.requests()) requests.addSpec(std::move(request));
        EXPECT_EQ(rpProcessRequestLists(restObj, requests), Rc());
    }
    EXPECT_EQ(machine_.read("drive/data/orders.mdf"), "tables");
    EXPECT_EQ(machine_.read("drive/data/orders.ldf"), "log");
    EXPECT_FALSE(machine_.exists("TEMP/REDIRARU20261224183000D"));

    const std::string repository = "-rep\nkrv: ip=server1 port=1500 node=anna-pc pass=\n";
    const std::string place = "-target\nC:\\TEMP\\REDIRARU20261224183000D\n";
    EXPECT_EQ(machine_.read("agent/shell/calls"),
              "-c\nmount\nremove\n" + repository + "-c\nmount\nadd\n" + repository +
                  "-vmname\nweb 1 \"; touch x &%\n-disk\n1\n-date\n2026-Dec-24 18:30:00\n-type\npartition\n"
                  "-PartitionNumber\n2\n" +
                  place + "-c\nmount\ndel\n" + place + "-force\n")
        << "one mount for both files, and names are arguments";
}

TEST_F(VmDatabases, sayWhyTheyCannot) {
    VmDatabaseRestore restore;
    EXPECT_EQ(prepare(restore, u"none"), Rc(974));
    EXPECT_EQ(prepare(restore, u"other"), Rc(6586)) << "the agent has no such disk";
    session_.attr.serverAddress = u"server1 -as_node=other";
    EXPECT_EQ(prepare(restore), rc::invalidParameter);
    session_.attr.serverAddress = u"server1";
    std::filesystem::remove(machine_.linuxPath("agent/shell/MendrelShell.exe"));
    EXPECT_EQ(prepare(restore), Rc(6526));
}

}  // namespace
}  // namespace zar
