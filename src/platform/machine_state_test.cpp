#include "platform/machine_state.h"

#include <algorithm>
#include <cstdlib>

#include "platform/test_machine.h"

namespace zar {
namespace {

// A backup of a disk with sectors of 4,096 bytes, whose file systems belong at / and "/srv/disk 2"; a file
// that the system's programs take for a new one.
class LostDisk {
public:
    LostDisk() {
        program("lsblk", "case $* in *TYPE*) echo disk ;; *KNAME\\ *) echo \"$3\" ;; esac");
        program("blockdev", "case $1 in --getss) echo 4096 ;; *) stat -c %s \"$2\" ;; esac");
        for (const char* const name : {"wipefs", "mke2fs"}) program(name, "");
        machine_.write("said/Layout/root", "sda disk\nsda1 part\n");
        machine_.write("said/Layout/mounted", "sda1 / /\nsda2 / /srv\n");
        machine_.write("said/Layout/sda.volumes",
                       "size 8388608 4096\nsda disk - - - -\nsda1 1 ext4 a 1.0 -\nsda2 2 ext4 b 1.0 -\n");
        // The copy of the table needs five sectors behind the last partition.
        machine_.write("said/Layout/sda.partitions",
                       "label: gpt\nsector-size: 4096\n/dev/sda1 : start= 256, size= 256\n"
                       "/dev/sda2 : start= 512, size= 1531\n");
        setenv("PATH", (machine_.linuxPath("bin:") + path_).c_str(), 1);
    }
    ~LostDisk() { setenv("PATH", path_.c_str(), 1); }

    // The machine has its root on the disk that was typed as lost.
    void isStillInUse() const {
        program(
            "lsblk",
            "case $* in *TYPE*) echo disk ;; *MAJ*) awk '$5 == \"/\" { print $3 }' /proc/self/mountinfo ;;"
            " *KNAME\\ *) echo \"$3\" ;; *KNAME) echo /dev/old1 ;; esac");
        program("blkid", "case $* in */dev/old1) echo a ;; esac");
    }

    // What is said of a new disk of this size; "" when nothing stands in the way.
    std::string check(std::uintmax_t size) const {
        machine_.write("disk", "");
        std::filesystem::resize_file(machine_.linuxPath("disk"), size);
        const std::vector<StateObject> all = machineState();
        const auto disks = std::ranges::find(all, u"ASR", &StateObject::keyword);
        std::string said;
        const DWORD error = disks->rebuild({.disk = {},
                                            .device = machine_.linuxPath("disk"),
                                            .place = u"C:\\new",
                                            .exported = u"C:\\said",
                                            .map = u"C:\\maps\\ASR\\map"},
                                           StateObject::RebuildStep::check, said);
        EXPECT_EQ(error == 0, said.empty());
        return said;
    }

private:
    void program(const std::string& name, const std::string& text) const {
        machine_.write("bin/" + name, "#!/bin/sh\n" + text + "\n");
        std::filesystem::permissions(machine_.linuxPath("bin/" + name), std::filesystem::perms::owner_all);
    }

    const TestMachine machine_;
    const std::string path_ = std::getenv("PATH");
};

}  // namespace

TEST(LostDisk, needsNoMoreThanItsOwnSize) {
    const LostDisk disk;
    EXPECT_EQ(disk.check(2048 * 4096), "");
    EXPECT_NE(disk.check(2047 * 4096).find("Take a larger one"), std::string::npos);
}

TEST(LostDisk, isNoneThatTheMachineRunsWith) {
    const LostDisk disk;
    disk.isStillInUse();
    EXPECT_NE(disk.check(2048 * 4096).find("This machine runs with /dev/old1 at /,"), std::string::npos);
}

// It comes from the store, and whoever owns that is not root here.
TEST(FirmwareEntries, areNeverCommands) {
    const TestMachine machine;
    machine.write("firmware",
                  "BootCurrent: //;e touch " + machine.linuxPath("run") + " #\nBoot0001* debian\n");
    std::string said;
    EXPECT_EQ(firmwareEntries(u"C:\\firmware", FirmwareEntries::restore, said), 0u) << said;
    EXPECT_FALSE(machine.exists("run"));
}

}  // namespace zar
