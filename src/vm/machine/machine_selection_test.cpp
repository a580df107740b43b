/*
 * Runs selectMachines over short lists of made-up machines and compares what is left with short
 * texts. names() fills the list anew, makes the call and writes down the names that remain;
 * disks() builds on it and shows the disks of the first machine. The list has to be refilled
 * before a call because a selection takes entries out of it and marks others. Options stay set
 * until a test ends, so later expectations in a test also rest on the option lines before them.
 */
#include "vm/machine/machine_selection.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "base/text/format.h"
#include "base/trace/trace_flags.h"
#include "options/files/option_lines.h"
#include "platform/system_info.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "vm/machine/codes.h"
#include "vm/machine/machine_entry.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

struct Machine {
    const char16_t *name, *datastore, *folder, *guest, *address;
};
// web1 and web2 share folder and guest but not the datastore, and scratch has neither guest nor
// address, so the filters give different sets. Expected texts follow this order, not the order of
// the words in the selection.
constexpr Machine machines[] = {
    {u"web1", u"ssd", u"shop", u"Debian Linux", u"web1.example.org"},
    {u"web2", u"disk", u"shop", u"Debian Linux", u""},
    {u"mail", u"ssd", u"office", u"Microsoft Windows Server", u"mail.example.org"},
    {u"scratch", u"ssd", u"office", u"", u""},
};

class Selecting : public ::testing::Test {
protected:
    // Gives the names left on the list, with a space after each and "!" before it where the entry
    // has failed. No machine left gives an empty text. The code of the call itself goes to
    // result_.
    std::string names(std::u16string_view text, bool keepsAll = false) {
        list_.clear();
        for (const Machine& machine : machines) {
            vmEntry& entry = *list_.emplace_back(std::make_unique<vmEntry>());
            EXPECT_TRUE(entry.vi.vmName.put(machine.name) && entry.vi.datastore.put(machine.datastore) &&
                        entry.vi.guestFolder.put(machine.folder) &&
                        entry.vi.guestFullName.put(machine.guest) &&
                        entry.vi.hostAddress.put(machine.address));
            for (const char16_t* const label : {u"Hard Disk 1", u"Hard Disk 2", u"Hard Disk 3"})
                entry.disks().emplace_back().normalizedLabel = label;
        }
        // Set before the call, since selectMachines judges disk choices by the kind of backup: see
        // the test with hyperVFull.
        for (const auto& entry : list_) entry->vmBackupType = kind_;
        result_ = selectMachines(options_, {.text = text, .keepsAll = keepsAll, .isForBackup = isForBackup_},
                                 list_);
        std::string all;
        for (const auto& entry : list_)
            all += toUtf8(entry->vi.vmName.view()) + (entry->vmFinalRCInternal.ok() ? "" : "!") + ' ';
        return all;
    }
    // One sign for each disk of the first entry: "+" is taken, "-" is left out because its status
    // is set. A "!" at the end means vmDiskNotFound and no other failure. The text must leave at
    // least one machine, or at(0) throws.
    std::string disks(std::u16string_view text) {
        (void)names(text);
        std::string all;
        for (const VmDisk& disk : list_.at(0)->disks()) all += disk.status ? '-' : '+';
        return all + (list_[0]->vmFinalRCInternal == rc::vmDiskNotFound ? "!" : "");
    }

    TestMachine machine_;
    // Stands before input_, which is built from it: members are initialised in the order of their
    // declaration.
    clientOptions options_;
    OptionInput input_{options_};
    VmList list_;
    VmBackupType kind_ = VmBackupType::fullVm;
    bool isForBackup_ = true;
    Rc result_;
};

TEST_F(Selecting, takesTheWordsOfTheOptions) {
    // A minus takes machines out, and one for a name that nobody has does no harm. A wanted name
    // that nobody has is put at the end, even if the text has it first: "none*;web*" gives "web1
    // web2 none*! ". Quotes around a name are dropped, but an apostrophe inside one belongs to it.
    // scratch tells of no guest, so it is neither Windows nor Linux.
    struct {
        const char16_t* text;
        const char* names;
    } const cases[] = {
        {u"all-vm", "web1 web2 mail scratch "},
        {u"ALL-VM;-vm=scratch", "web1 web2 mail "},
        {u"all-linux", "web1 web2 "},
        {u"all-windows", "mail "},
        {u"vmdatastore=ssd;-vm=scratch", "web1 mail "},
        {u"vmfolder=shop, office", "web1 web2 mail scratch "},
        {u"vmdatastore=disk;vmdatastore=ssd", "web1 web2 mail scratch "},
        {u"web*", "web1 web2 "},
        {u"vm=web*,-web2", "web1 "},
        {u"'WEB1', \"mail\"", "web1 mail "},
        {u"mail.example.org", "mail "},
        {u"web1;nobody", "web1 nobody! "},
        {u"Anna's PC;web1", "web1 Anna's PC! "},
        {u"none*;web*", "web1 web2 none*! "},
        {u"all-vm;-none*", "web1 web2 mail scratch "},
        {u"-vm=nobody", ""},
        {u"all-vm;-;- mail", "web1 web2 scratch "},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(names(c.text), c.names) << toUtf8(c.text);
        // Also for names that nobody has: their entry carries the failure, not the call.
        EXPECT_TRUE(result_.ok());
    }
    EXPECT_EQ(names(u"web1", true), "web1 web2 mail scratch ");
}

TEST_F(Selecting, refusesNamesakes) {
    const auto add = [&](std::u16string_view name) {
        EXPECT_TRUE(list_.emplace_back(std::make_unique<vmEntry>())->vi.vmName.put(name));
        // The size is read after the entry was added, so the first is "id1".
        EXPECT_TRUE(list_.back()->vi.uuid.put(formatText(u"id%d", static_cast<int>(list_.size()))));
    };
    for (const std::u16string_view name : {u"web", u"db", u"web", u"Web"}) add(name);
    ASSERT_TRUE(selectMachines(options_, {u"all-vm"}, list_).ok());
    // Both entries named "web" fail, not just the second, as nothing tells which one was meant.
    // "Web" differs in a letter and passes.
    for (const auto& entry : list_)
        EXPECT_EQ(entry->vmFinalRCInternal, entry->vi.vmName.view() == u"web" ? rc::nameTwice : Rc());
    list_.clear();
    for (const std::u16string_view name : {u"web", u"web"}) add(name);
    // A uuid can stand where a name does, and it picks one of two namesakes.
    ASSERT_TRUE(selectMachines(options_, {u"id2"}, list_).ok());
    ASSERT_EQ(list_.size(), 1u);
    EXPECT_TRUE(list_[0]->vmFinalRCInternal.ok()) << "only one is meant";
}

// Else the line that leaves one out would leave out the other, and nobody would hear of it.
TEST_F(Selecting, tellsNamesApartByTheirLetters) {
    const auto chosen = [&](std::u16string_view text) {
        list_.clear();
        for (const std::u16string_view name : {u"web", u"Web"})
            EXPECT_TRUE(list_.emplace_back(std::make_unique<vmEntry>())->vi.vmName.put(name));
        EXPECT_TRUE(selectMachines(options_, {text}, list_).ok());
        std::string all;
        for (const auto& entry : list_) all += toUtf8(entry->vi.vmName.view()) + ' ';
        return all;
    };
    // A name with exactly these letters wins. Only if there is none does case stop mattering, so
    // "WEB" finds both.
    EXPECT_EQ(chosen(u"all-vm;-vm=web"), "Web ");
    EXPECT_EQ(chosen(u"Web"), "Web ");
    EXPECT_EQ(chosen(u"WEB"), "web Web ");
}

TEST_F(Selecting, cutsNothing) {
    (void)names(std::u16string(6001, u'a'));
    // Too long as a whole; the 300 letters below are too long for one name. Both make the call
    // fail instead of an entry.
    EXPECT_EQ(result_, rc::invalidParameter);
    (void)names(std::u16string(300, u'a'));
    EXPECT_EQ(result_, rc::invalidParameter);
    // Stays for the rest of this test: from here on files are backed up, and "[" after a machine's
    // name gives the node that its files go to.
    options_.vmBackupType = VmBackupType::file;
    EXPECT_EQ(names(u"mail[post"), "mail ");
    EXPECT_EQ(list_.at(0)->krvNodeName, u"post");
    EXPECT_EQ(names(u"mail[" + computerName()), "mail! ") << "its files would be this computer's";
    EXPECT_EQ(names(u"web1"), "web1 ");
    // The flag is not part of the fixture and has to be put back by hand. EXPECT goes on after a
    // mismatch, so the line that does it is still reached; ASSERT would leave the test before it.
    setTestFlag(TEST_VMBACKUSEVCB, true);
    EXPECT_EQ(names(u"web1"), "web1! ");  // the tool can't mount the volumes of such a guest
    setTestFlag(TEST_VMBACKUSEVCB, false);
}

// A guest calls itself as it likes: as this computer, or as another machine.
TEST_F(Selecting, namesFilesByWhatTheHostTells) {
    const auto add = [&](std::u16string_view name, std::u16string_view uuid, std::u16string_view claims) {
        viEntry& machine = list_.emplace_back(std::make_unique<vmEntry>())->vi;
        EXPECT_TRUE(machine.vmName.put(name) && machine.uuid.put(uuid) && machine.hostAddress.put(claims));
    };
    options_.vmBackupType = VmBackupType::file;
    // This guest claims the name of the computer that runs the test. Its node name comes from
    // vmName and uuid instead, with "_" for the backslash and the dot.
    add(u"a\\b.c", u"11111111-2222-4333-8444-555555555555", computerName());
    add(u"web", u"11111111-2222-4333-8444-666666666666", u"mail");
    add(u"mail", u"11111111-2222-4333-8444-777777777777", u"");
    // "mail" takes the machine of that name and not web, which merely claims it as its address.
    ASSERT_TRUE(selectMachines(options_, {u"mail,a*"}, list_).ok());
    ASSERT_EQ(list_.size(), 2u);
    EXPECT_EQ(list_[0]->krvNodeName, u"a_b_c-11111111-2222-4333-8444-555555555555");
    EXPECT_EQ(list_[1]->krvNodeName, u"mail-11111111-2222-4333-8444-777777777777");
    for (const auto& entry : list_) {
        EXPECT_TRUE(entry->vmFinalRCInternal.ok());
        EXPECT_TRUE(isNodeOfGuest(entry->krvNodeName));
    }
    EXPECT_FALSE(isNodeOfGuest(computerName()));
}

TEST_F(Selecting, leavesDisksOut) {
    EXPECT_EQ(disks(u"web1"), "+++");
    EXPECT_EQ(disks(u"web1:-vmdk=hard disk 2"), "+-+");
    // Once a disk is named with "vmdk=", those not named are left out.
    EXPECT_EQ(disks(u"web1:vmdk=Hard Disk 1:vmdk=Hard Disk 3"), "+-+");
    // Wanting a disk that is not there fails the machine and takes no disk; leaving out such a
    // disk, as in the next line, changes nothing.
    EXPECT_EQ(disks(u"web1:vmdk=Hard Disk 7"), "---!");
    EXPECT_EQ(disks(u"web1:-vmdk=Hard Disk 7"), "+++");
    ASSERT_TRUE(optSetOptionText(input_, u"EXCLUDE.VMDISK web1 \"Hard Disk 1\"", optionSource::file).ok());
    EXPECT_EQ(disks(u"all-vm"), "-++");
    // What the selection says of disks goes before the option: Hard Disk 1 is taken although
    // EXCLUDE.VMDISK names it.
    EXPECT_EQ(disks(u"web1:vmdk=Hard Disk 1"), "+--");
    ASSERT_TRUE(optSetOptionText(input_, u"INCLUDE.VMDISK web* \"Hard Disk 2\"", optionSource::file).ok());
    EXPECT_EQ(disks(u"web1"), "-+-");

    // Who wants no backup hears nothing of a missing disk.
    ASSERT_TRUE(optSetOptionText(input_, u"INCLUDE.VMDISK mail \"Hard Disk 7\"", optionSource::file).ok());
    EXPECT_EQ(names(u"mail"), "mail! ");
    EXPECT_EQ(names(u"all-vm"), "web1 web2 mail! scratch ");
    testing::internal::CaptureStdout();
    EXPECT_EQ(names(u"all-vm;-vm=mail"), "web1 web2 scratch ");
    EXPECT_EQ(testing::internal::GetCapturedStdout().find("mail"), std::string::npos);
    // The same missing disk no longer fails the machine.
    isForBackup_ = false;
    EXPECT_EQ(names(u"mail"), "mail ");
}

TEST_F(Selecting, leavesNoDisksOutOfMachinesInFolders) {
    kind_ = VmBackupType::hyperVFull;
    // Only web1 fails, whose disks were to be chosen; web2 asks for nothing of the kind.
    EXPECT_EQ(names(u"web1:-vmdk=Hard Disk 2;web2"), "web1! web2 ");
}

}  // namespace
}  // namespace zar
