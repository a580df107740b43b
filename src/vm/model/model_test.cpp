/*
 * Checks the host's objects, the loading of its library, the task shown at the host, and the
 * folder names made from machine names. Where a host is needed, a FakeHost stands in: a test first
 * replaces single functions in its table, then begin() exports the table and loads it, and from
 * then on the code under test calls these lambdas. What is replaced after begin() would not be
 * exported any more.
 */
#include <gtest/gtest.h>

#include <set>

#include "base/codes.h"
#include "base/trace/trace_flags.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "vm/model/codes.h"
#include "vm/model/machine_folder.h"
#include "vm/model/machine_records.h"
#include "vm/model/task_status.h"
#include "vm/model/test_host.h"

namespace zar {
namespace {

using namespace host;

TEST(HostObjects, areToldByTheirCodeAndShowWhatTheyPointTo) {
    ObjectStore store;
    auto* const disk = store.make<VirtualDisk>();
    auto* const file = store.make<VirtualDiskFlatVer2BackingInfo>();
    // The disk gets only the address of this number, so it must outlive every use of the disk.
    std::int32_t unit = 3;
    disk->backing = file;
    disk->unitNumber = &unit;
    file->fileName = "[ssd] web/vda.qcow2";
    HostObject* const object = disk;
    EXPECT_EQ(as<VirtualDevice>(object), disk);
    EXPECT_EQ(as<VirtualController>(object), nullptr);
    EXPECT_TRUE(isA(HostType::VirtualAHCIController, HostType::VirtualController));

    unit = 4;  // the owner's value, seen as it changes
    const std::string text = describe(*object);
    EXPECT_NE(text.find("unitNumber 4\n"), text.npos) << text;
    EXPECT_NE(text.find("backing VirtualDiskFlatVer2BackingInfo\n  fileName \"[ssd] web/vda.qcow2\"\n"),
              text.npos)
        << text;
    // Nobody has set this field, so the description has no line for it.
    EXPECT_EQ(text.find("capacityInBytes"), text.npos) << text;
}

TEST(HostLibrary, countsOnlyWhenItIsComplete) {
    FakeHost host;
    EXPECT_EQ(visdk(), nullptr);
    host.functions.vddksdkFreeDiskInfo = nullptr;
    std::vector<LibraryFunction> none;
    {
        // The library is there under its name but exports nothing, so loading must fail.
        const LibraryInPlace absent(u"krvvisdk.dll", none);
        EXPECT_FALSE(LoadVISDKApi());
    }
    {
        // One function out of the whole table is not enough: the load fails and visdk() stays
        // null, so no caller meets a half-filled table.
        const LibraryFunction one = exported("visdkInitDLL", host.functions.visdkInitDLL);
        const LibraryInPlace incomplete(u"krvvisdk.dll", {&one, 1});
        EXPECT_EQ(host.library.load(), HostLibrary::Problem::isIncomplete);
        EXPECT_EQ(visdk(), nullptr);
    }
    host.functions.vddksdkFreeDiskInfo = [](OpenDiskInfo*&) {};
    host.begin();  // a later try works
    EXPECT_TRUE(LoadVISDKApi());
    // begin() has loaded the library once and LoadVISDKApi() a second time; this takes back one of
    // the two, and the table must stay.
    UnLoadKRVApi();
    ASSERT_NE(visdk(), nullptr);  // others use it
    const std::unique_ptr<VirtualDisk> disk(visdk()->newVirtualDisk());
    EXPECT_EQ(disk->typeCode(), HostType::VirtualDisk);
}

TEST(TaskStatus, hearsOfCancelsAndEndsOldTasksOfOursAlone) {
    // These are static because the table holds plain function pointers, so the lambdas below can't
    // capture anything.
    static host::ManagedObjectReference folder, task;
    static host::ServiceContent content;
    static VimBinding binding;
    static std::vector<std::string> events;
    static int cancels;
    static bool isCancelled;
    content.rootFolder = &folder;
    binding.serviceContent = &content;
    events.clear();
    cancels = 0;
    isCancelled = false;
    FakeHost host;
    host.functions.visdkCreateTask = [](VimBinding*, Reference object, Reference& made, const std::string&,
                                        const std::string&, bool) {
        EXPECT_EQ(object, &folder);
        made = &task;
        return Rc();
    };
    host.functions.visdkGetTaskStatus = [](VimBinding*, Reference, host::Answer<host::TaskInfo>& info, bool) {
        auto answer = std::make_shared<host::TaskInfo>();
        answer->cancelled = isCancelled;
        info = answer;
        // A cancelled task shows as state error together with the cancelled mark;
        // checkForVSphereTaskCancel() wants both.
        return isCancelled ? host::taskState::error : host::taskState::running;
    };
    host.functions.visdkPostEvent = [](VimBinding*, Reference, const std::string& type, const std::string&,
                                       const std::string& text) {
        // Keeps what follows the last dot: "net.zar.backup.event.warning" with the text "slöw"
        // becomes "warning slöw".
        events.push_back(type.substr(type.rfind('.') + 1) + ' ' + text);
        return Rc();
    };
    host.functions.visdkCancelTask = [](VimBinding*, Reference) {
        ++cancels;
        return Rc();
    };
    host.functions.visdkReadNextTasks = [](VimBinding*, Reference,
                                           host::Answer<std::vector<host::TaskInfo*>>& page) {
        // Of these three only the first may be cancelled: the second has a foreign prefix, and the
        // third is ours but has ended.
        static std::vector<host::TaskInfo> infos(3);
        static bool isRead = false;
        infos[0].descriptionId = "net.zar.backup.backup_vm";  // begun in 1970
        infos[1].descriptionId = "others.backup_vm";
        infos[2].descriptionId = "net.zar.backup.backup_vm";
        for (host::TaskInfo& info : infos) info.task = &task;
        infos[0].state = infos[1].state = host::taskState::running;
        infos[2].state = host::taskState::success;
        auto answer = std::make_shared<std::vector<host::TaskInfo*>>();
        // The second call gets an empty page, which ends the reading loop of the cleanup.
        if (!isRead)
            for (host::TaskInfo& info : infos) answer->push_back(&info);
        isRead = true;
        page = answer;
        return Rc();
    };
    host.begin();
    // The number counts hours: tasks of ours older than 7200 seconds are to be ended.
    host.library.binding = &binding;
    (void)trSetTestFlags("VM_VSPHERE_TASK_TIMEOUT:2");

    vmVSphereTaskStatus status;
    // No task has been made yet, so there is nothing to ask the host about.
    EXPECT_EQ(status.checkForVSphereTaskCancel(), rc::refused);
    // Without a machine the task must go to the root folder, which the lambda above checks. The
    // cleanup runs within this call, hence the one cancel expected next.
    EXPECT_TRUE(status.vmCreateCustomVSphereTask(nullptr, TaskType::backup, "me").ok());
    EXPECT_EQ(cancels, 1);
    EXPECT_TRUE(status.vmAddVSphereTaskEventMsg(TaskMessage::warning, u"slöw").ok());
    // The kinds run from 1 to 3. A 4 is refused before anything is posted, so the list below still
    // has one event.
    EXPECT_TRUE(status.vmAddVSphereTaskEventMsg(static_cast<TaskMessage>(4), u"?").failed());
    EXPECT_EQ(events, std::vector<std::string>{"warning slöw"});
    EXPECT_TRUE(status.checkForVSphereTaskCancel().ok());
    isCancelled = true;
    EXPECT_EQ(status.checkForVSphereTaskCancel(), rc::cancelledAtHost);
    EXPECT_TRUE(status.isCancelled());
    // The flags belong to the whole process; left set, the time limit would reach later tests.
    clearTestFlags();
}

TEST(MachineFolder, staysWhereItIsWhateverAMachineIsCalled) {
    TestMachine machine;
    std::set<std::u16string> names;
    // "%2E." is what ".." becomes when only its first dot is percent-encoded, so it must not meet
    // the name made for "..". The long names take 600 and 602 bytes in UTF-8, more than the 255
    // that Linux file systems usually allow for one name, and differ only in length.
    for (const std::u16string& name :
         {std::u16string(u".."), std::u16string(u"."), std::u16string(u""), std::u16string(u"a/b"),
          std::u16string(u"a\\b"), std::u16string(u"web"), std::u16string(u"WEB"), std::u16string(u"%2E."),
          std::u16string(300, u'ä'), std::u16string(301, u'ä')}) {
        const std::u16string file = machineFileName(name);
        EXPECT_EQ(file.find_first_of(u"/\\"), file.npos);
        // insert() tells false when two machines would share one folder name, for instance "web"
        // and "WEB".
        EXPECT_TRUE(names.insert(file).second) << toUtf8(name);
        const MachineFolder folder(u"C:\\vm", name, u"4dea22b3");
        EXPECT_TRUE(folder.make(u"CDF_Local\\Hard Disk 1").ok()) << toUtf8(folder.path());
        EXPECT_TRUE(folder.remove(u"CDF_Local").ok());
    }
    const MachineFolder folder(u"C:\\vm", u"web", u"1");
    // Each of these would lead out of the machine's folder. below() answers with an empty path,
    // and remove() must fail rather than delete something elsewhere.
    for (const char16_t* const path : {u"..", u"a\\..\\..\\b", u"a/../../b", u"\\etc"}) {
        EXPECT_TRUE(folder.below(path).empty()) << toUtf8(path);
        EXPECT_TRUE(folder.remove(path).failed());
    }
}

}  // namespace
}  // namespace zar
