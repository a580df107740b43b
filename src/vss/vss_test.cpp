#include <gtest/gtest.h>

#include <filesystem>
#include <thread>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/messages/test_messages.h"
#include "base/text/dates.h"
#include "base/trace/trace_flags.h"
#include "c2c/agent.h"
#include "platform/files/files.h"
#include "platform/processes/libraries.h"
#include "platform/registry/registry.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "platform/volumes/test_disk.h"
#include "session/test_server.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "vss/component_record.h"
#include "vss/requestor.h"
#include "vss/restore_places.h"
#include "vss/setup_checks.h"
#include "vss/shadow_copy_service.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

// A machine with writers of its own, besides those that come with the platform.
class Writers {
public:
    void add(const std::string& name, const std::string& text) {
        const std::string folder = machine_.machine().file("outside");
        std::filesystem::create_directories(folder);
        std::ofstream(folder + "/" + name) << "writer " << name << "\n" << text;
    }
    const TestMachine& machine() const { return machine_; }

private:
    TestMachine machine_;
};

// "level name" of the entries that a person wants to see.
std::vector<std::string> shown(const std::vector<vssQueryEntry>& entries, std::u16string_view prefix) {
    std::vector<std::string> lines;
    for (const vssQueryEntry& entry : entries)
        if (entry.writerName.starts_with(prefix))
            lines.push_back(std::to_string(entry.displayLevel) + " " +
                            toUtf8(entry.wholeWriter ? entry.writerName : entry.componentName));
    return lines;
}

Rc query(std::vector<vssQueryEntry>& entries, std::u16string_view writer = {}) {
    VssRequestor requestor;
    const Rc rc = requestor.initializeForQuery();
    return rc.ok() ? requestor.queryWriters(entries, writer) : rc;
}

TEST(WriterQuery, showsEachComponentOnceBelowWhatHoldsIt) {
    Writers writers;
    writers.add("T-Shop", "component a\ncomponent a/b\ncomponent a/b/c\ncomponent a b\ncomponent a b/d\n");
    writers.add("T-Store", "component x\n");
    writers.add("T-Idle", "list true\n");
    std::vector<vssQueryEntry> all;
    ASSERT_EQ(query(all), Rc());
    EXPECT_EQ(shown(all, u"T-"), (std::vector<std::string>{"0 T-Shop", "1 a", "1 a b", "2 d", "2 b", "3 c",
                                                           "0 T-Store", "1 x"}));
    EXPECT_TRUE(shown(all, u"T-Idle").empty());
    EXPECT_EQ(shown(all, u"Bootable").size(), 1u);

    std::vector<vssQueryEntry> one;
    ASSERT_EQ(query(one, u"SystemState"), Rc());
    ASSERT_EQ(one.size(), 1u);
    EXPECT_EQ(one[0].requestString, u"1|SystemState|SystemState|Top\\SystemState");
}

TEST(WriterQuery, keepsTheEntriesOfManyWritersTogether) {
    Writers writers;
    constexpr int many = 300, components = 20;
    for (int i = 0; i < many; ++i) {
        std::string text;
        for (int j = 0; j < components; ++j) text += "component part" + std::to_string(j) + "\n";
        writers.add("Many" + std::to_string(i), text);
    }
    std::vector<vssQueryEntry> entries;
    ASSERT_EQ(query(entries), Rc());
    std::erase_if(entries, [](const vssQueryEntry& one) { return !one.writerName.starts_with(u"Many"); });
    ASSERT_EQ(entries.size(), std::size_t{many} * (components + 1));
    for (std::size_t i = 0; i < entries.size(); ++i) {
        EXPECT_EQ(entries[i].wholeWriter, i % (components + 1) == 0);
        EXPECT_EQ(entries[i].writerName, entries[i / (components + 1) * (components + 1)].writerName);
    }
}

TEST(WriterQuery, endsWhenAWriterOrTheServiceDoesNotAnswer) {
    Writers writers;
    writers.add("Slow", "list sleep 600\nwithin 1\n");
    writers.add("Broken", "list false\n");
    VssRequestor requestor;
    ASSERT_EQ(requestor.initializeForQuery(), Rc());
    std::vector<vssQueryEntry> entries;
    EXPECT_EQ(requestor.queryWriters(entries), Rc());
    std::vector<VssWriterStatus> troubled;
    ASSERT_EQ(requestor.writersInTrouble(troubled), Rc());
    ASSERT_EQ(troubled.size(), 2u);
    for (const VssWriterStatus& one : troubled)
        EXPECT_EQ(one.failure,
                  one.writerName == u"Slow" ? VSS_E_WRITERERROR_TIMEOUT : VSS_E_WRITERERROR_NONRETRYABLE);

    VssRequestor hasty;
    ASSERT_EQ(hasty.initializeForQuery(), Rc());
    hasty.setLongestWait(std::chrono::milliseconds(1));
    EXPECT_EQ(hasty.queryWriters(entries), Rc(4344));

    const LibraryInPlace absent(u"vssapi.dll", {});
    EXPECT_EQ(query(entries), Rc(4341));
}

TEST(WriterQuery, tellsOfTheSystemAndOfWhatIsWorthNothing) {
    Writers writers;
    writers.add("Event Log Writer", "usage service\ncomponent Logs\nfiles /var/log\n");
    writers.add("WMI Writer", "usage service\nlist true\n");  // has nothing here
    writers.machine().write("shop/cache/file", "");
    const std::string shop = writers.machine().linuxPath("shop");
    writers.add("Shop", "component stock\nfiles " + shop + "\nwithout " + shop + "/lock\nwithout " + shop +
                            "/cache\n");
    VssRequestor requestor;
    ASSERT_EQ(requestor.initializeForQuery(), Rc());
    const auto ask = [&](VssQueryUsage usage) {
        std::vector<std::u16string> found;
        EXPECT_EQ(VssQuerySystemWriters(requestor, usage, found), Rc());
        std::ranges::sort(found);
        return found;
    };
    using Names = std::vector<std::u16string>;
    const Names state = ask(VssQueryUsage::bootableState), services = ask(VssQueryUsage::systemServices),
                worthless = ask(VssQueryUsage::excludedFiles);
    EXPECT_TRUE(std::ranges::includes(state, Names{u"REGISTRY", u"SYSFILES"}));
    EXPECT_EQ(services, Names{u"EVENTLOG"});
    EXPECT_TRUE(std::ranges::includes(worthless, Names{u"C:\\shop\\cache", u"C:\\shop\\lock"}));
    EXPECT_EQ(std::ranges::count(worthless, u"C:\\shop"), 0);

    setTestFlag(TEST_VSSFILTERWRITER, true, 1);
    EXPECT_EQ(ask(VssQueryUsage::bootableState), state);
    EXPECT_TRUE(ask(VssQueryUsage::systemServices).empty());
    setTestFlag(TEST_VSSFILTERWRITER, false);
}

TEST(WriterStatus, whoStillWaitsIsNotSound) {
    using enum RequestorState;
    for (const RequestorState state : {backup, snapshotTaken, backupComplete, restored}) {
        EXPECT_FALSE(vssStillWaits(VSS_WS_STABLE, state));
        EXPECT_TRUE(vssStillWaits(VSS_WS_WAITING_FOR_THAW, state));
        EXPECT_EQ(vssStillWaits(VSS_WS_WAITING_FOR_BACKUP_COMPLETE, state),
                  state == backupComplete || state == restored);
    }
}

// What is looked at before a backup.
TEST(SetUp, namesWhatIsMissing) {
    Writers writers;
    EXPECT_EQ(vssCheckSystemWriters(), Rc());
    writers.add("Registry Writer", "needs /proc/none\ncomponent Registry\n");
    const TestMessages shown;
    EXPECT_EQ(vssCheckSystemWriters(), Rc(-1));
    EXPECT_TRUE(shown.shows("'Registry Writer'")) << shown.shown();

    VssRequestor requestor;
    ASSERT_EQ(requestor.initializeForQuery(), Rc());
    EXPECT_EQ(vssCheckVolumeSupport(requestor, {{u"C:\\", {}}}), Rc());
    EXPECT_EQ(vssCheckVolumeSupport(requestor, {{u"C:\\", {}}, {u"C:\\nowhere", {}}}), Rc(4354));
    EXPECT_TRUE(shown.shows("nowhere'")) << shown.shown();
}

TEST(SetUp, leavesStorageSystemsOutWhenToldTo) {
    TestDisk disk("ext4");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    TestMachine machine;
    machine.machine().paths().mapDrive(u'D', disk.directory());
    std::filesystem::create_directories(machine.machine().file("outside"));
    std::ofstream(machine.machine().file("outside/array"))
        << "provider  Array\ntype      hardware\ndisk      " << disk.device() << "\n";
    VssRequestor requestor;
    ASSERT_EQ(requestor.initializeForQuery(), Rc());
    const auto options = std::make_shared<OptionSet>();
    const OwnOptions own(options);
    for (const bool systemOnly : {false, true}) {
        (void)options->change([&](clientOptions& changed) {
            changed.vssUseSystemProvider = systemOnly;
            return Rc();
        });
        EXPECT_EQ(requestor.isVolumeTransportable(u"D:\\"), systemOnly ? Rc(4354) : Rc());
        EXPECT_EQ(requestor.isVolumeSupported(u"D:\\"), Rc());
    }
}

// Who is to back up snapshots of this machine is asked once where their documents go.
TEST(SetUp, asksTheOtherMachineOnce) {
    struct Work : AgentWork {
        Rc writers(const AgentVisitor&, AgentWriters& writers) override {
            ++asked;
            writers.documents = u"C:\\staged";
            return {};
        }
        Rc backUp(const AgentVisitor&, const AgentBackup&, AgentReport&, int&) override { return {}; }
        Rc restore(const AgentVisitor&, const AgentRestore&, AgentReport&, int&) override { return {}; }
        Rc query(const AgentQuery&, AgentReport&) override { return {}; }
        Rc queryWriters(AgentReport&, std::vector<FoundComponent>&) override { return {}; }
        AgentState state() override { return {}; }
        OpenFolders openFolders(const AgentVisitor&) override { return {}; }
        void stop() override {}
        int asked = 0;
    } work;
    const TestProcess process;
    AgentDoor door(
        [] {
            return AgentFacts{u"BERTA-PC", u"Linux", u"Vault"};
        },
        [](const AgentVisitor&) { return Secret(std::string_view("open sesame")); }, 1581);
    TestServer server(Way::inProcess, [&](CommObject& line) { serveVisitor(line, door, work); });
    AgentSession agent;
    ASSERT_EQ(agent.line().open(server.info()), Rc());
    ASSERT_EQ(agent.signOn({{}, 0, {u"anna", true}, Secret(std::string_view("open sesame"))}), Rc());
    VssRequestor requestor;
    for (int i = 0; i < 2; ++i) {
        std::u16string documents;
        EXPECT_EQ(vssCheckRemote(requestor, agent, documents), Rc());
        EXPECT_EQ(documents, u"C:\\staged");
    }
    EXPECT_EQ(work.asked, 1);

    OffloadDocuments::Pairs files;
    EXPECT_EQ(vaddRemoteFile(VssRequestor(), u"C:\\here", u"Shop.xml", files), rc::invalidParameter);
    for (const char16_t* const name : {u"Shop.xml", u"SHOP.xml", u"SQLite.xml"})
        EXPECT_EQ(vaddRemoteFile(requestor, u"C:\\here", name, files), Rc());
    EXPECT_EQ(files, (OffloadDocuments::Pairs{{u"C:\\here\\Shop.xml", u"C:\\staged\\Shop.xml"},
                                              {u"C:\\here\\SQLite.xml", u"C:\\staged\\SQLite.xml"}}));
}

TEST(FileSpaceNames, comeBack) {
    vssCompInfo component;
    component.fileSrvName = u"PC1";
    component.writerName = u"SQLite";
    component.writerId = u"{b5946137-7b9f-4925-af80-51abd60b20d5}";
    component.componentName = u"orders.db";
    for (const char16_t* const caption : {u"plain", u"two\\words"}) {
        component.componentCaption = caption;
        std::u16string name;
        ASSERT_EQ(vssBuildFSName(component, name), Rc());
        vssCompInfo back;
        ASSERT_EQ(vssParseFSName(name, back), Rc());
        EXPECT_EQ(back.componentCaption, caption);
        EXPECT_EQ(back.componentName, component.componentName);
        EXPECT_EQ(back.writerId, component.writerId);
        EXPECT_EQ(back.fileSrvName, component.fileSrvName);
        EXPECT_EQ(back.usage, VSS_UT_USERDATA);
    }
    std::u16string name;
    component.componentName.assign(1024, u'x');
    EXPECT_EQ(vssBuildFSName(component, name), rc::systemError);
    vssCompInfo none;
    for (const std::u16string& bad :
         {std::u16string(u"writer\\id\\caption\\name"), std::u16string(1025, u'a')})
        EXPECT_EQ(vssParseFSName(bad, none), rc::systemError);
}

TEST(Names, stayInTheirPlace) {
    struct {
        const char16_t* name;
        const char16_t* element;
    } const cases[] = {{u"node.", u"node._"},      {u"srv:1500", u"srv.1500"}, {u"..", u".._"},
                       {u"..\\..\\x", u".._.._x"}, {u"a/b\n", u"a_b_"},        {u"", u"_"}};
    for (const auto& c : cases) EXPECT_EQ(vssPathElement(c.name), c.element);
    EXPECT_TRUE(vssHolds(u"Top\\DB1", u"Top\\DB1\\logs"));
    EXPECT_FALSE(vssHolds(u"shop\\a.db", u"shop\\A.db")) << "else one is deleted with the other";
    EXPECT_TRUE(vssHolds(u"C:\\", u"C:\\data"));
    EXPECT_FALSE(vssHolds(u"Top\\DB1", u"Top\\DB10"));
    GUID id;
    ASSERT_EQ(writerTextToGuid(u"{b5946137-7b9f-4925-af80-51abd60b20d5}", id), Rc());
    EXPECT_EQ(id.Data1, 0xb5946137u);
    EXPECT_EQ(writerGuidToText(id), u"{b5946137-7b9f-4925-af80-51abd60b20d5}");
    EXPECT_EQ(writerTextToGuid(u"{b5946137-7b9f-4925-af80-51abd60b20dg}", id), rc::invalidParameter);
}

// What belongs to a backup of a node and a server lies below its root, whatever they are called.
TEST(Staging, keepsDocumentsOfABackup) {
    Writers writers;
    writers.add("Shop", "component stock\n");
    const auto setUp = [](std::u16string node) {
        return VssBackupSetUp{
            .krvNode = std::move(node), .krvServer = u"srv:1500", .altStagingLocation = u"C:\\root"};
    };
    VssRequestor requestor;
    ASSERT_EQ(requestor.initializeForBackup(setUp(u"..\\..\\x")), Rc());
    EXPECT_EQ(requestor.GetStagingDir(), u"C:\\root\\vss_staging\\.._.._x\\srv.1500");
    EXPECT_EQ(requestor.snapshotContext(), 0);
    std::vector<WriterMetadataPtr> known;
    ASSERT_EQ(requestor.gatherWriters(known), Rc());
    const auto shop = std::ranges::find(known, u"Shop", &IVssExamineWriterMetadata::writerName);
    ASSERT_NE(shop, known.end());
    EXPECT_EQ(requestor.RegisterWriter((*shop)->writerId, (*shop)->instanceId, u"Shop", true), Rc());
    ASSERT_EQ(requestor.backupComponents()->AddComponent((*shop)->instanceId, (*shop)->writerId,
                                                         VSS_CT_FILEGROUP, u"", u"stock"),
              S_OK);
    ASSERT_EQ(requestor.saveBackupDocument(), Rc());

    std::u16string document;
    ASSERT_EQ(LoadXmlDocument(requestor.getWriterDocPath(u"Shop"), document), Rc());
    IVssExamineWriterMetadata saved;
    ASSERT_EQ(saved.LoadFromXML(document), S_OK);
    EXPECT_EQ(saved.writerId, (*shop)->writerId);
    ASSERT_EQ(saved.components.size(), 1u);
    EXPECT_EQ(saved.components[0].componentName, u"stock");

    // Elsewhere nobody knows the writer.
    writers.add("Shop", "component another\n");
    VssRequestor elsewhere;
    VssBackupSetUp import = setUp(u"..\\..\\x");
    import.importDocPath = requestor.getBackupDocPath();
    ASSERT_EQ(elsewhere.initializeForBackup(import), Rc());
    std::vector<vssCompInfo> components;
    EXPECT_EQ(elsewhere.getRequestInfo({VSS_UT_USERDATA, u"Shop", {}, {}, {}}, components), Rc());
    ASSERT_EQ(components.size(), 1u);
    EXPECT_EQ(components[0].componentName, u"stock");
    components.clear();
    EXPECT_EQ(elsewhere.getRequestInfo(u"3|Shop|stock|NULL|shelf", components), Rc());
    ASSERT_EQ(components.size(), 1u);
    EXPECT_EQ(components[0].vssTag, u"shelf");
    EXPECT_EQ(elsewhere.getRequestInfo(u"2|Shop|stock|NULL", components), Rc());
    EXPECT_EQ(components.size(), 1u) << "it is no service of the system";
    for (const char16_t* const incomplete : {u"3|Shop|stock", u"x|Shop|stock|NULL", u""})
        EXPECT_EQ(elsewhere.getRequestInfo(incomplete, components), rc::invalidParameter);

    VssRequestor later;
    ASSERT_EQ(later.resetStagingDir(u"..\\..\\x", u"srv:1500", u"C:\\root"), Rc());
    const std::u16string date = dateToWString(requestor.backupTime());
    EXPECT_EQ(later.initializeForRestore(date), Rc());
    EXPECT_EQ(later.initializeForRestore(date), Rc());
    EXPECT_EQ(later.initializeForRestore(u"20130507080910"), Rc(4353));

    VssRequestor deep;
    VssBackupSetUp tooLong = setUp(u"node");
    tooLong.altStagingLocation = u"C:\\" + std::u16string(2000, u'x');
    ASSERT_EQ(deep.initializeForBackup(tooLong), Rc());  // the system's drive has room
    EXPECT_TRUE(deep.GetStagingDir().starts_with(u"C:\\vss_staging\\"));
    VssRequestor otherType;
    VssBackupSetUp unknownType = setUp(u"node");
    unknownType.backupType = VssBackupType::other;
    EXPECT_EQ(otherType.initializeForBackup(unknownType), rc::invalidParameter);
    EXPECT_EQ(otherType.state(), RequestorState::made);
}

// Backups are known by their seconds, so each has one of its own.
TEST(Staging, isNeverSharedByTwoBackups) {
    Writers writers;
    const VssBackupSetUp setUp{.krvNode = u"node", .krvServer = u"server", .altStagingLocation = u"C:\\root"};
    VssRequestor first, second;
    ASSERT_EQ(first.initializeForBackup(setUp), Rc());
    ASSERT_EQ(second.initializeForBackup(setUp), Rc());
    EXPECT_NE(first.backupTime(), second.backupTime());
}

// Its documents lie where whoever rebuilds it has put them, and it has no writers yet.
TEST(Staging, knowsAMachineThatIsRebuilt) {
    const TestMachine machine;
    VssRequestor requestor;
    ASSERT_EQ(requestor.resetStagingDir(u"node", u"server", u"C:\\root"), Rc());
    EXPECT_EQ(requestor.CreateAsrVolList(), Rc(4660));
    machine.write("root/vss_staging/ASR/krvvolmap.txt", "C:|one|1\nD:|two|0\n");
    ASSERT_EQ(requestor.CreateAsrVolList(), Rc());
    ASSERT_EQ(requestor.asrVolumeList().size(), 2u);
    EXPECT_EQ(requestor.asrVolumeList()[1].now, u"two");
    EXPECT_FALSE(requestor.asrVolumeList()[1].isRestored);
    EXPECT_EQ(requestor.initializeForRestore(u"20130507080910", VssRequestor::Writers::areNotThere), Rc());
    EXPECT_EQ(requestor.state(), RequestorState::restore);
    EXPECT_EQ(requestor.backupComponents(), nullptr);

    VssRequestor later;
    ASSERT_EQ(SaveXmlDocument(u"C:\\root\\20130507080910.xml", u"<BACKUP_COMPONENTS/>"), Rc());
    ASSERT_EQ(later.resetStagingDir(u"node", u"server", u"C:\\root"), Rc());
    EXPECT_TRUE(later.psPrepareForAsrRestore(u"20130507080910", u"C:\\root\\none").failed());
    setTestFlag(TEST_RESTOREMACHINEASR, true);
    EXPECT_EQ(later.psPrepareForAsrRestore(u"C:\\root\\20130507080910.xml",
                                           u"C:\\root\\vss_staging\\ASR\\krvvolmap.txt"),
              Rc());
    setTestFlag(TEST_RESTOREMACHINEASR, false);
    EXPECT_EQ(later.asrVolumeList().size(), 2u);
}

// What the machine is to rename at its next start belongs to others: a restore that fails leaves it as it
// was.
TEST(Restores, leavePendingRenamesAsTheyWere) {
    const TestMachine machine;
    constexpr std::u16string_view key = u"SYSTEM\\CurrentControlSet\\Control\\Session Manager",
                                  name = u"PendingFileRenameOperations";
    HKEY manager = nullptr;
    DWORD error = 0;
    ASSERT_TRUE(RegCreatePathEx(HKEY_LOCAL_MACHINE, key, manager, error));
    const auto put = [&](char16_t text) {
        const char16_t value[] = {text, 0, 0};
        EXPECT_TRUE(setRegValue(manager, name, value, REG_MULTI_SZ, sizeof value, error));
    };
    const auto now = [&] {
        char16_t value[3] = {};
        DWORD type = 0, size = sizeof value;
        return getRegValue(manager, name, value, type, size, error) ? value[0] : u'-';
    };
    for (const bool succeeds : {false, true})
        for (const char16_t before : {u'-', u'a'}) {
            before == u'-' ? static_cast<void>(deleteRegValue(manager, name, error)) : put(before);
            {
                PendingRenames renames;
                ASSERT_EQ(renames.save(), Rc());
                put(u'b');
                if (succeeds) renames.keepPendingRenames();
            }
            EXPECT_EQ(now(), succeeds ? u'b' : before);
        }
    RegCloseKey(manager);
}

// Who finds a document in use waits for it, half a minute at most.
TEST(Staging, waitsForWhoeverHasADocument) {
    using namespace std::chrono_literals;
    const TestMachine machine;
    ASSERT_EQ(SaveXmlDocument(u"C:\\one", u"text"), Rc());
    FileHandle held;
    const auto hold = [&] {
        return psFileOpen(held, u"C:\\one", GENERIC_READ | GENERIC_WRITE, 0, OPEN_EXISTING);
    };
    std::chrono::milliseconds waited = 0ms;
    const Pause wait = [&](std::chrono::milliseconds time) { return waited += time, Rc(); },
                letGo = [&](std::chrono::milliseconds) { return held.close(); };
    std::u16string document;

    ASSERT_EQ(hold(), Rc());
    EXPECT_EQ(LoadXmlDocument(u"C:\\one", document, wait), rc::fileInUse);
    EXPECT_TRUE(waited > 25s && waited <= 30s) << waited.count();
    EXPECT_EQ(SaveXmlDocument(u"C:\\one", u"new", wait), rc::fileInUse);
    EXPECT_LE(waited, 60s);

    EXPECT_EQ(LoadXmlDocument(u"C:\\one", document, letGo), Rc());
    EXPECT_EQ(document, std::u16string(u"text") + u'\0');
    ASSERT_EQ(hold(), Rc());
    EXPECT_EQ(SaveXmlDocument(u"C:\\one", u"new", letGo), Rc());
}

TEST(Staging, refusesWhatIsNoDocument) {
    const TestMachine machine;
    std::u16string document;
    machine.write("empty", "");
    machine.write("odd", "abc");
    machine.write("huge", "");
    std::filesystem::resize_file(machine.linuxPath("huge"), std::uintmax_t{10} << 30);
    for (const char16_t* const name : {u"C:\\empty", u"C:\\odd", u"C:\\huge", u"C:\\missing"})
        EXPECT_TRUE(LoadXmlDocument(name, document).failed());
    EXPECT_TRUE(document.empty());
    ASSERT_EQ(SaveXmlDocument(u"C:\\one", u""), Rc());
    ASSERT_EQ(LoadXmlDocument(u"C:\\one", document), Rc());
    EXPECT_EQ(document, std::u16string(1, u'\0'));
    IVssExamineWriterMetadata writer;
    EXPECT_EQ(writer.LoadFromXML(u"<a>"), VSS_E_INVALID_XML_DOCUMENT);
}

TEST(Staging, findsTheVolumeOfAPath) {
    const TestMachine machine;
    VssRequestor requestor;
    ASSERT_EQ(requestor.resetStagingDir(u"node", u"server", u"C:\\root"), Rc());
    ASSERT_EQ(psFileCreateDir(requestor.datedStagingDir()), Rc());
    ASSERT_EQ(requestor.WriteToImportFile(u"C:\\", u"A"), Rc());
    ASSERT_EQ(requestor.WriteToImportFile(u"C:\\data", u"B"), Rc());
    std::u16string local, volume;
    for (const auto& [path, wanted] : {std::pair(u"C:\\data\\x", u"B"), std::pair(u"C:\\database", u"A")}) {
        ASSERT_EQ(requestor.ReadFromImportFile(path, local, volume), Rc());
        EXPECT_EQ(volume, wanted);
    }
    EXPECT_EQ(requestor.ReadFromImportFile(u"D:\\x", local, volume), rc::invalidParameter);
}

TEST(RelocationLists, sendFilesWhereTheFirstPatternSays) {
    const TestMachine machine;
    struct {
        const char16_t* list;
        Rc rc;
        const char16_t* directory;
    } const cases[] = {
        {u"1^C:\\data\\...\\*^D:\\new\\=2", {}, u"D:\\new\\sub\\file.txt"},
        {u"1^C:\\other\\...\\*^E:\\^C:\\data\\...\\*^D:\\new", {}, u"D:\\new"},
        {u"2^C:\\[", 4357, u""},
        {u"one^C:\\*^D:\\", 4355, u""},
        {u"1^C:\\data\\...\\*", 4355, u""},
        {u"1^C:\\other\\*^D:\\", 4356, u""},
        {u"", 4355, u""},
    };
    for (const auto& c : cases) {
        std::u16string directory;
        EXPECT_EQ(getRelocationDirFromRMS(c.list, u"C:\\data\\sub\\file.txt", directory), c.rc)
            << toUtf8(c.list);
        EXPECT_EQ(directory, c.directory) << toUtf8(c.list);
    }
}

TEST(Results, goByTheirNames) {
    EXPECT_EQ(vssHrName(VSS_S_ASYNC_FINISHED), u"VSS_S_ASYNC_FINISHED");
    EXPECT_EQ(vssHrName(static_cast<HRESULT>(0x80042305)), u"unknown error -2147212539(dec) 0x80042305");
    EXPECT_EQ(vssWriterStateName(16), u"Unknown '0x00000010'");
    EXPECT_EQ(vssRestoreMethodName(6), u"Unknown '6'");
    const TestMachine machine;
    EXPECT_EQ(vssLogFailedHR(VSS_S_ASYNC_FINISHED, "test", "Wait"), Rc(4343));
    EXPECT_EQ(vssLogFailedHR(VSS_E_UNEXPECTED_PROVIDER_ERROR, "test", "Wait"), Rc(4352));
}

// What travels between who lists backups and who restores them.
TEST(RestoreToken, readsBackAndRefusesOthers) {
    const VssRestoreToken parts{u"PC1\\PostgreSQL\\{id}\\null\\main",
                                u"\\KRV\\FULL\\00000000000000\\15\\main",
                                u"\\null",
                                dsDate(2026, 5, 7, 8, 9, 10),
                                {0xFFFFFFFF00000002, 7}};
    std::u16string token;
    ASSERT_EQ(vssCreateRestRequestStr(parts, token), Rc());
    VssRestoreToken again;
    ASSERT_EQ(vssParseQueryTokenString(token, again), Rc());
    EXPECT_EQ(again.hl, parts.hl);
    EXPECT_EQ(again.date, parts.date);
    EXPECT_EQ(again.ids, parts.ids);
    vssCompInfo component;
    ASSERT_EQ(vssParseCompGroupName(again.fs, again.hl, again.ll, component), Rc());
    EXPECT_EQ(component.componentFullPath, u"15\\main");
    EXPECT_EQ(component.backupType, VssBackupType::full);

    const std::u16string inMachine =
        u"\\PC1\\SqlServerWriter\\{id}\\null\\orders|\\KRVVM\\FULL\\20260507080910\\PC1\\orders";
    vssCompInfo database;
    ASSERT_EQ(vssParseCompGroupName(u"\\VMFULL-web", inMachine, u"\\null", database), Rc());
    EXPECT_EQ(database.backupDest, BackupDest::virtualMachine);
    EXPECT_EQ(database.writerName, u"SqlServerWriter");
    EXPECT_EQ(database.componentFullPath, u"web\\PC1\\orders");
    EXPECT_TRUE(vssParseCompGroupName(u"\\VMFULL-web", parts.hl, u"\\null", database).failed());

    for (const char16_t* const text : {u"", u"a^b^c", u"a^b^c^yesterday", u"a^b^c^20260507080910^7",
                                       u"a^b^c^20260507080910^7|x", u"a^b^c^20260507080910^99999999999|1"})
        EXPECT_EQ(vssParseQueryTokenString(text, again), rc::invalidParameter) << toUtf8(text);
    VssRestoreToken broken = parts;
    broken.ll = u"\\two^fields";
    EXPECT_EQ(vssCreateRestRequestStr(broken, token), rc::invalidParameter);
    const std::u16string longName(5000, u'x');
    const std::u16string others[] = {u"\\KRV", u"\\KRV\\SOMETIMES\\0\\a\\b",
                                     u"\\" + longName + u"\\FULL\\0\\a\\b"};
    for (const std::u16string& hl : others)
        EXPECT_TRUE(vssParseCompGroupName(parts.fs, hl, parts.ll, component).failed())
            << toUtf8(hl.substr(0, 50));
}

}  // namespace
}  // namespace zar
