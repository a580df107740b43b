/*
 * Drives the mount code with a shell script named vcbMounter that is found first on PATH, then
 * looks at the volumes, the catalog text and the refusal of a bad address. The steps build on one
 * another, since one entry serves from the first mount to the end. The test flag and PATH are
 * process-wide and are set back last.
 */
#include "vm/backup/offload_mount.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "base/trace/trace_flags.h"
#include "platform/test_machine.h"
#include "settings/client_options.h"

namespace zar {
namespace {

// A tool in place of the real one: it notes what it was told, and fails as often as it shall.
TEST(OffloadMount, mountsByTheToolAndFindsTheVolumes) {
    const TestMachine machine;
    // The script appends its arguments to the file "told" and ends with 0 only for -m nbd or -U,
    // otherwise with 3. So the first mount fails and the one by nbd succeeds.
    machine.write("bin/vcbMounter", "#!/bin/sh\nprintf '%s\\n' \"$*\" >>" + machine.linuxPath("told") +
                                        "\ncase \"$*\" in *'-m nbd'* | *' -U '*) exit 0 ;; esac\nexit 3\n");
    std::filesystem::permissions(machine.linuxPath("bin/vcbMounter"), std::filesystem::perms::owner_all);
    const std::string path = std::getenv("PATH");
    setenv("PATH", (machine.linuxPath("bin") + ":" + path).c_str(), 1);
    setTestFlag(TEST_VMBACKUSEVCB, true);

    clientOptions options;
    options.vmcHost = u"center";
    options.vmcUser = u"anna; id";
    options.vmcPw = Secret("secret");
    vmEntry entry;
    vmSetMountPaths(entry, u"C:\\vms", u"web");
    entry.krvNodeName = u"nodeA.x";
    ASSERT_TRUE(entry.vi.hostAddress.put(u"web.example.org"));
    EXPECT_EQ(vmStartOffloadMount(options, entry, VmBackupType::file), Rc());
    const std::string place = machine.linuxPath("vms/filelevel/web");
    const std::string login = "-h center -u anna; id -p secret ";
    const std::string mount = login + "-a ipaddr:web.example.org -r " + place + " -t file";
    // Mount, unmount, mount by nbd, in this order. The user "anna; id" arrives unchanged; a shell
    // in between would have cut the command at the semicolon.
    EXPECT_EQ(machine.read("told"), mount + "\n" + login + "-U " + place + "\n" + mount + " -m nbd\n");

    for (const char* name : {"C", "D", "cd", "e"})
        machine.write(std::string("vms/filelevel/web/letters/") + name + "/f", "");
    ASSERT_EQ(vmGetVMAllLocal(entry), Rc());
    std::u16string access;
    EXPECT_EQ(vmGetVmFsAccess(entry, u"\\\\NODEA.X\\C$", access), Rc());
    EXPECT_EQ(access, u"C:\\vms\\filelevel\\web\\letters\\C");
    EXPECT_EQ(entry.extras.get<MountedVolumes>().vmFSListP.size(), 2u);
    EXPECT_EQ(vmGetVmFsAccess(entry, u"\\\\nodea.x\\e$", access), Rc(124));

    machine.write("vms/fullvm/web/BACKUP_CURRENT/catalog", "hostname \"h\"\ndisplay_name \"The web\"\n");
    // 36 is the size of the catalog, 13 bytes for its first line and 23 for the second. It names
    // no uuid and no timestamp, so VMID and TIMESTAMP stay.
    EXPECT_EQ(vmGetVmDetailInfo(entry),
              u"\\1\\1\\KRV\\FULL\\The web\\web.example.org\\h\\36\\VMID\\TIMESTAMP\\");

    ASSERT_TRUE(entry.vi.hostAddress.put(u"x -r /"));
    EXPECT_TRUE(vmStartOffloadMount(options, entry, VmBackupType::file).failed()) << "no address";
    setTestFlag(TEST_VMBACKUSEVCB, false);
    setenv("PATH", path.c_str(), 1);
}

}  // namespace
}  // namespace zar
