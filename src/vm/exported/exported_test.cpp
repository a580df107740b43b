/*
 * Tests what backup and restore of a machine in a folder rest on: finding changed areas in a chain
 * of disk files, reading a description back, and exchanging an old folder for a new one.
 * TestMachine maps names such as C:\0.vhdx to files that linuxPath() reaches directly, so a test
 * can change things behind the code's back. Within the chain and folder tests each step builds on
 * the files left by the one before, so their order can't be changed freely.
 */
#include <gtest/gtest.h>

#include "base/codes.h"
#include "disks/vhdx/codes.h"
#include "disks/vhdx/test_disks.h"
#include "vm/described/new_folder.h"
#include "vm/exported/chain_reader.h"
#include "vm/exported/description.h"

namespace zar {
namespace {

// Areas count in sectors: with sectors of 512 bytes, inMegabyte is 2048.
constexpr std::uint64_t megabyte = 1 << 20, inMegabyte = megabyte / diskSectorSize;

// Builds a chain of up to three files and asks each time what has changed since a remembered
// moment.
TEST(ChainReader, onlyNewFilesHaveChanged) {
    const TestMachine machine;
    NewVhdx disk;
    // The 512 bytes past 5 MB leave the last block of 1 MB incomplete, so its area must be cut to
    // a single sector.
    disk.size = 5 * megabyte + 512;
    disk.blockSize = 1 << 20;
    ASSERT_TRUE(VhdxFile::create(u"C:\\0.vhdx", disk).ok());
    writeTo(u"C:\\0.vhdx", 0, randomBytes(megabyte, 1));
    makeChild(u"C:\\1.avhdx", u"C:\\0.vhdx");
    writeTo(u"C:\\1.avhdx", 5 * megabyte, randomBytes(512, 1));
    std::string then;
    {
        ChainReader reader;
        ASSERT_TRUE(reader.open(u"C:\\1.avhdx").ok());
        // The star asks for all that was ever written, parent included: the first megabyte from
        // 0.vhdx and the last sector from 1.avhdx.
        EXPECT_EQ(reader.areas("*"), (Areas{{0, inMegabyte}, {5 * inMegabyte, 1}}))
            << "they end with the disk";
        then = reader.changeId();
        // An empty list means nothing has changed, unlike the missing value expected for an
        // unknown moment below.
        EXPECT_EQ(reader.areas(then), Areas());
    }
    makeChild(u"C:\\2.avhdx", u"C:\\1.avhdx");
    writeTo(u"C:\\2.avhdx", 2 * megabyte, randomBytes(2 * megabyte, 2));
    {
        ChainReader reader;
        ASSERT_TRUE(reader.open(u"C:\\2.avhdx").ok());
        // Only the newest file counts: 2 MB written at 2 MB give sector 4096 and a length of 4096.
        EXPECT_EQ(reader.areas(then), (Areas{{2 * inMegabyte, 2 * inMegabyte}}));
        EXPECT_FALSE(reader.areas("another moment"));
    }
    std::filesystem::remove(machine.linuxPath("2.avhdx"));
    // With the child gone, the write goes into the very file that the remembered moment ended
    // with. New files no longer tell the difference, so no answer may be given.
    writeTo(u"C:\\1.avhdx", 0, randomBytes(512, 3));
    ChainReader reader;
    ASSERT_TRUE(reader.open(u"C:\\1.avhdx").ok());
    EXPECT_FALSE(reader.areas(then)) << "the file itself has changed";
}

TEST(MachineDescription, readsBackAsItWas) {
    MachineDescription machine;
    // The &amp; in the name is literal text and must not be decoded twice.
    machine.name = "a <b> & \"c\" &amp; d";
    machine.id = "0a0b0c0d-1111-2222-3333-444455556666";
    machine.configuration = "Virtual Machines\\x.vmcx";
    DescribedDisk& disk = machine.disks.emplace_back();
    disk.number = 7;
    disk.settings.fileId = "d1";
    disk.settings.href = "Virtual Hard Disks\\ü&1.vhdx";
    disk.settings.capacity = disk.settings.populatedSize = "3145728";
    disk.settings.blockSize = "1048576";
    disk.settings.page83Data = "p";
    disk.settings.userMetadata = {{"{g}", "0AFF"}};
    CIM_ResourceAllocationSettingsData device("msvm:");
    // The note looks like markup for a further disk, number 9. That exactly one disk is read back
    // shows it stayed text.
    device.add("Notes", "x</Item>\n<Disk ovf:diskId=\"9\"></Disk>");
    machine.hardware = {device.toXML()};

    const std::string text = descriptionText(machine);
    MachineDescription back;
    ASSERT_TRUE(readDescription(text, back));
    EXPECT_EQ(back.name, machine.name);
    EXPECT_EQ(back.configuration, machine.configuration);
    // These elements must be written even though the machine above sets nothing for them.
    for (const char* const always : {"<krv:DataCenterName>", "<krv:InstanceUuid>", "<krv:MemoryAllocation>",
                                     "<krv:Flags>", "<krv:DefaultPowerOps>", "<krv:Tools>",
                                     "<back:BootOptions>", "<krv:ExtraConfig>", "<OperatingSystemSection "})
        EXPECT_NE(text.find(always), text.npos) << always;
    ASSERT_EQ(back.disks.size(), 1u);
    const CIM_StorageAllocationSettingData& settings = back.disks[0].settings;
    EXPECT_EQ(back.disks[0].number, 7u);
    EXPECT_EQ(settings.href, disk.settings.href);
    EXPECT_EQ(settings.capacity, "3145728");
    EXPECT_EQ(settings.page83Data, "p");
    ASSERT_EQ(settings.userMetadata.size(), 1u);
    EXPECT_EQ(settings.userMetadata[0].value, "0AFF");
    // A description cut short must be refused at every length tried. For a text of 100 characters
    // those are the lengths 0 to 87.
    for (std::size_t size = 0; size + 12 < text.size(); ++size)
        EXPECT_FALSE(readDescription(std::string_view(text).substr(0, size), back)) << size;
}

TEST(NewFolder, takesItsPlaceWhenItIsWhole) {
    const TestMachine machine;
    machine.write("vms/web/old", "old");
    machine.write("vms/.unfinished-web/half", "of an earlier restore");
    {
        NewFolder folder(u"C:\\vms", u"web");
        ASSERT_TRUE(folder.make().ok());
        // make() starts empty, whatever an earlier restore left.
        EXPECT_FALSE(machine.exists("vms/.unfinished-web/half"));
        EXPECT_TRUE(fileBelow(folder.path(), u"..\\..\\etc").empty());
        EXPECT_FALSE(fileBelow(folder.path(), u"Disks\\a").empty());
    }
    // Without complete() the new folder vanishes with its object, and the old machine is
    // untouched.
    EXPECT_FALSE(machine.exists("vms/.unfinished-web"));
    EXPECT_EQ(machine.read("vms/web/old"), "old");

    // Held in an optional so that reset() can end it at a chosen moment.
    std::optional<NewFolder> folder(std::in_place, u"C:\\vms", u"web");
    constexpr auto onlyOwner = std::filesystem::perms::owner_all;
    std::filesystem::permissions(machine.linuxPath("vms/web"), onlyOwner);
    ASSERT_TRUE(folder->make().ok());
    // The new folder takes over the permissions of the one it will replace.
    EXPECT_EQ(std::filesystem::status(machine.linuxPath("vms/.unfinished-web")).permissions(), onlyOwner);
    EXPECT_EQ(NewFolder(u"C:\\vms", u"web").make(), rc::fileInUse) << "one at a time";
    machine.write("vms/.unfinished-web/new", "new");
    machine.write("vms/web/disks/notes", "somebody's");
    machine.write("vms/web/disks/a", "old");
    machine.write("vms/.unfinished-web/disks/b", "new");
    FilesBelow kept;
    // The entry that leads out of the folder doesn't make the exchange fail.
    ASSERT_TRUE(folder->complete({u"old", u"disks\\a", u"..\\outside"}, kept).ok());
    EXPECT_EQ(machine.read("vms/web/new"), "new");
    EXPECT_FALSE(machine.exists("vms/web/old"));
    EXPECT_FALSE(machine.exists("vms/web/disks/a"));
    EXPECT_EQ(machine.read("vms/web/disks/b"), "new");
    EXPECT_EQ(machine.read("vms/web/disks/notes"), "somebody's");
    // Only disks\notes was neither listed as replaced nor part of the new folder, so it alone is
    // moved over and reported.
    EXPECT_EQ(kept, FilesBelow{u"disks\\notes"});

    // Killed when the new one had its place, and the old one was still to be looked through.
    machine.write("vms/web/.replaced-files", std::string("a\0..\\outside\0", 13));
    // The unfinished name now stands for the old folder: a is on the list and goes, while mine
    // isn't and must move to web.
    machine.write("vms/.unfinished-web/a", "old");
    machine.write("vms/.unfinished-web/mine", "somebody's");
    // The list names this file as ..\outside; it must survive.
    machine.write("vms/outside", "another machine's");
    folder.reset();
    NewFolder::settleLeft(u"C:\\vms");
    EXPECT_EQ(machine.read("vms/web/mine"), "somebody's");
    EXPECT_FALSE(machine.exists("vms/web/a"));
    EXPECT_EQ(machine.read("vms/outside"), "another machine's");
    EXPECT_FALSE(machine.exists("vms/.unfinished-web"));

    // The state between the two renames: web is missing and the old machine has a temporary name.
    // make() must give it its name back.
    std::filesystem::rename(machine.linuxPath("vms/web"), machine.linuxPath("vms/.unfinished-web%old"));
    NewFolder later(u"C:\\vms", u"web");
    ASSERT_TRUE(later.make().ok());
    EXPECT_EQ(machine.read("vms/web/new"), "new") << "killed between two names";
}

}  // namespace
}  // namespace zar
