#include "vss/storage_restore.h"
#include "snapshot/provider_types.h"
#include "system/plugins/plugins.h"

#include <gtest/gtest.h>

#include <optional>

#include "base/current.h"
#include "base/messages/test_messages.h"
#include "disks/volume_map_file.h"
#include "platform/errors.h"
#include "platform/network/network.h"
#include "platform/processes/libraries.h"
#include "platform/registry/registry.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "session/sign_on/password_utilities.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "snapshot/local_backup.h"
#include "snapshot/plugin_records.h"
#include "system/plugins/plugin_description.h"
#include "vss/test_storage.h"

namespace zar {
namespace {

// The plug-in of a storage system, which remembers how it was reached and what it copied back.
struct Script {
    std::u16string server, user, password, port;
    std::uint16_t kind = 0;
    std::vector<std::u16string> copied;
    std::int16_t begins = 0, starts = 0;
    std::uint32_t how = 0;
};
Script* script = nullptr;

void describe(const PiQueryAppIn*, PiQueryAppOut* out) {
    out->type = static_cast<std::uint8_t>(PluginType::snapshot);
    *out->provider = {1, 3, 4, 1, 0};
}
std::int16_t begin(const SnapInitRecord* question, SnapInitAnswer*) {
    const auto& how = *static_cast<const HWSnapProvider_t*>(question->input);
    script->kind = how.kind;
    script->server = textIn(how.serverCopy);
    script->user = textIn(how.user);
    script->password = textIn(how.password);
    script->port = textIn(how.port);
    return script->begins;
}
std::int16_t initialise(SnapVolumeRecord* disk, SnapOptionsRecord* how, std::uint32_t, std::uint32_t* handle,
                        std::uint32_t) {
    script->how = how->snapshotType;
    script->copied.push_back(std::u16string(disk->targetName) + u">" + disk->sourceName);
    *handle = static_cast<std::uint32_t>(script->copied.size());
    return 0;
}
std::int16_t start(std::uint32_t handle, SnapInformation* information) {
    putText(information->volumeName, script->copied[handle - 1]);
    return script->starts;
}

// Drive D: is a share of a filer. What happens to it is remembered among what the plug-in does.
struct NetworkDrive : NetworkTable {
    std::vector<Connection> connections() override { return {{u"D:", u"\\\\filer1\\vol1"}}; }
    DWORD disconnect(std::u16string_view drive) override {
        if (isInUse) return ERROR_BUSY;
        script->copied.push_back(u"without " + std::u16string(drive));
        return 0;
    }
    DWORD connect(const Connection& drive) override {
        script->copied.push_back(drive.local + u" is " + drive.remote);
        return 0;
    }
    bool isInUse = false;
};

const LibraryFunction functions[] = {exported("piQueryApp", describe), exported("piSnapshotInit", begin),
                                     exported("krvInitializeSnapshot", initialise),
                                     exported("krvStartSnapshot", start)};

// A version of drive D: whose two disks have copies in a storage system.
class StorageRestoreTest : public testing::Test {
protected:
    StorageRestoreTest() {
        script = &script_;
        machine_.machine().paths().mapDrive(u'D', directory_);
        std::filesystem::create_directories(machine_.linuxPath("staging/fssnapshots"));
        clientOptions options;
        options.vssAltStagingDir = u"C:\\staging";
        options_.publish(options);
        writeMap({{u"a", u"A2"}, {u"b", u"B2"}});
    }

    void writeMap(std::vector<volMapEntry::Luns> disks) const {
        std::filesystem::remove(machine_.linuxPath("staging/fssnapshots/volMap_set"));
        WinMDCtlFile file;
        file.map.push_back({u"D:", u"copy", std::move(disks)});
        EXPECT_EQ(file.ctlWriteConfigToFile(volumeMapFile(u"set")), Rc());
    }
    void install(const std::string& provider, const std::string& version) const {
        const std::string folder = machine_.machine().file("outside");
        std::filesystem::create_directories(folder);
        std::ofstream(folder + "/provider")
            << "provider " << provider << "\ntype hardware\nversion " << version << "\n";
    }
    static void set(std::u16string_view path, const WCHAR* name, DWORD type, const void* value, DWORD size) {
        HKEY key = nullptr;
        DWORD error = 0;
        ASSERT_TRUE(RegCreatePathEx(HKEY_LOCAL_MACHINE, path, key, error));
        EXPECT_TRUE(setRegValue(key, name, value, type, size, error));
        RegCloseKey(key);
    }
    static std::unique_ptr<StorageRevert> storage(std::u16string type) {
        krvSnapVolumeList_t volume;
        volume.sourceName = u"D:";
        volume.targetName = u"copy";
        CDataContainer version(u"FSSNAPDC_1", {volume});
        version.setProperty(LmProperty::LM_SNAPSHOTSET_ID, u"set");
        version.setProperty(LmProperty::LM_PROVIDER_TYPE, std::move(type));
        version.setProperty(LmProperty::LM_BACKUP_OBJNAME, u"D:");
        version.setProperty(LmProperty::LM_FILER, u"filer1");
        return storageRevertOf(version);
    }
    int prepared(const char16_t* type) const { return storage(type)->prepare(directory_).number(); }

    TestMachine machine_;
    TestMessages messages_;
    OptionSet options_;
    Present<OptionSet> optionsPresent_{options_};
    const std::string directory_ = machine_.folder() + "/volume";
    Script script_;
    ScriptedProviders providers_;
};

constexpr char okv[] = "OKV Cadrelle Volume Shadow Copy Service Hardware Provider";

TEST_F(StorageRestoreTest, itsMakersProviderIsAskedBeforeAnythingChanges) {
    EXPECT_FALSE(storage(u"0")) << "kept by the machine itself";
    install(okv, "4.1");
    EXPECT_EQ(prepared(u"7"), 665) << "nobody reaches the provider";
    const Present<StorageProviders> present(providers_);
    struct {
        const char* version;
        HRESULT answer;
        int rc;
    } const cases[] = {{"4.1", 0, 0},      {"4.1", 100, 0},   {"4.0", 100, 665},
                       {"4.1", 715, 6111}, {"4.1", 721, 682}, {"4.1", E_UNEXPECTED, 665}};
    for (const auto& c : cases) {
        install(okv, c.version);
        providers_.answer = c.answer;
        EXPECT_EQ(prepared(u"7"), c.rc) << c.version << " " << c.answer;
    }
    EXPECT_TRUE(providers_.reverted.empty());

    providers_.answer = 0;
    const auto restore = storage(u"7");
    EXPECT_EQ(restore->prepare(machine_.folder() + "/other"), Rc(665)) << "not the version's volume";
    ASSERT_EQ(restore->prepare(directory_), Rc());
    providers_.answer = 300;  // newer copies have gone with it
    EXPECT_EQ(restore->revert(), Rc());
    EXPECT_EQ(providers_.reverted, (std::vector<std::u16string>{u"A2", u"B2"}));

    providers_.answer = 0;
    writeMap({{u"a", u"A2"}, {u"b", u"A2"}});
    EXPECT_EQ(prepared(u"7"), 665) << "one copy for two disks";
    std::filesystem::remove(machine_.linuxPath("staging/fssnapshots/volMap_set"));
    EXPECT_EQ(prepared(u"7"), 665) << "nobody knows the disks";
}

TEST_F(StorageRestoreTest, anOldZylProviderOnlyCopiesFiles) {
    const Present<StorageProviders> present(providers_);
    install("OKV ZYL VSS HW Provider", "2.2.2");
    EXPECT_EQ(prepared(u"12"), 665);
    install("OKV ZYL VSS HW Provider", "2.3.0");
    const auto restore = storage(u"12");
    ASSERT_EQ(restore->prepare(directory_), Rc());
    EXPECT_EQ(restore->revert(), Rc());
    EXPECT_EQ(providers_.reverted, (std::vector<std::u16string>{u"A2", u"B2"}));
}

TEST_F(StorageRestoreTest, aPluginDoesItWhereTheProviderIsTooOld) {
    install(okv, "3.9");
    PluginTable table;
    const Present<PluginTable> present(table);
    EXPECT_EQ(prepared(u"10"), 665) << "no plug-in";
    const LibraryInPlace library(u"piArray.dll", functions);
    ASSERT_TRUE(table.add(u"C:\\piArray.dll"));
    EXPECT_EQ(prepared(u"10"), 665) << "nobody knows how to reach the storage system";

    constexpr std::u16string_view agent = u"SOFTWARE\\OKV\\OKV Pellucid QZN Hardware Provider for VSS VDS";
    const DWORD port = 5989;
    set(agent, u"cimomHost", REG_SZ, u"array1", sizeof u"array1");
    set(agent, u"username", REG_SZ, u"anna", sizeof u"anna");
    set(agent, u"cimomPort", REG_DWORD, &port, sizeof port);
    clientOptions options = *options_.read();
    options.qcmaPassword = Secret("geheim");
    options_.publish(options);

    const auto restore = storage(u"10");
    ASSERT_EQ(restore->prepare(directory_), Rc());
    EXPECT_EQ(script_.kind, 6);
    EXPECT_EQ(script_.server + u" " + script_.user + u" " + script_.password + u" " + script_.port,
              u"array1 anna geheim 5989");
    EXPECT_EQ(restore->revert(), Rc());
    EXPECT_EQ(script_.copied, (std::vector<std::u16string>{u"A2>a", u"B2>b"}));
    EXPECT_EQ(script_.how, 0x200U);

    const auto failing = storage(u"7");
    ASSERT_EQ(failing->prepare(directory_), Rc());
    EXPECT_EQ(script_.kind, 3);
    script_.copied.clear();
    script_.starts = 24;
    EXPECT_EQ(failing->revert(), Rc(6052));
    script_.begins = 24;
    EXPECT_EQ(prepared(u"7"), 665) << "it does not begin";
}

// Who signs on to them is known by the stored passwords.
TEST_F(StorageRestoreTest, filersArePassedWhatIsStoredForThem) {
    PasswordFile passwords(u"C:\\");
    const Present<PasswordFile> passwordsPresent(passwords);
    PluginTable table;
    const Present<PluginTable> present(table);
    const LibraryInPlace library(u"piArray.dll", functions);
    ASSERT_TRUE(table.add(u"C:\\piArray.dll"));
    const struct {
        const char16_t *type, *server;
        std::uint16_t kind;
        std::uint32_t how;
        std::vector<std::u16string> copied;
    } cases[] = {{u"8", u"filer", 7, 0x200, {u"A2>a", u"B2>b"}}, {u"11", u"filer1", 8, 0x4000, {u"copy>D:"}}};
    for (const auto& c : cases) {
        EXPECT_EQ(prepared(c.type), 665) << "nobody knows the password";
        EXPECT_EQ(pswdFSetOtherPswd(StoredKind::filer, c.server, {u"anna", Secret("geheim")}), Rc());
        script_.copied.clear();
        const auto restore = storage(c.type);
        ASSERT_EQ(restore->prepare(directory_), Rc());
        EXPECT_EQ(script_.kind, c.kind);
        EXPECT_EQ(script_.server + u" " + script_.user + u" " + script_.password,
                  std::u16string(c.server) + u" anna geheim");
        EXPECT_EQ(restore->revert(), Rc());
        EXPECT_EQ(script_.copied, c.copied);
        EXPECT_EQ(script_.how, c.how);
    }
    set(u"SOFTWARE\\OKV\\VELK\\CurrentVersion\\BackupClient", u"FilerDisksHost", REG_SZ, u"filer1",
        sizeof u"filer1");
    ASSERT_EQ(prepared(u"8"), 0);
    EXPECT_EQ(script_.server, u"filer1");
}

TEST_F(StorageRestoreTest, aFilersDriveIsNotConnectedMeanwhile) {
    PasswordFile passwords(u"C:\\");
    const Present<PasswordFile> passwordsPresent(passwords);
    EXPECT_EQ(pswdFSetOtherPswd(StoredKind::filer, u"filer1", {u"anna", Secret("geheim")}), Rc());
    PluginTable table;
    const Present<PluginTable> present(table);
    const LibraryInPlace library(u"piArray.dll", functions);
    ASSERT_TRUE(table.add(u"C:\\piArray.dll"));
    NetworkDrive drive;
    const Present<NetworkTable> drivePresent(drive);
    for (const bool works : {true, false}) {
        script_.copied.clear();
        script_.starts = works ? 0 : 24;
        const auto restore = storage(u"11");
        ASSERT_EQ(restore->prepare(directory_), Rc());
        EXPECT_EQ(restore->revert(), works ? Rc() : Rc(6052));
        EXPECT_EQ(script_.copied,
                  (std::vector<std::u16string>{u"without d:", u"copy>D:", u"d: is \\\\filer1\\vol1"}));
    }
    script_.copied.clear();
    drive.isInUse = true;
    const auto restore = storage(u"11");
    ASSERT_EQ(restore->prepare(directory_), Rc());
    EXPECT_TRUE(restore->revert().failed());
    EXPECT_TRUE(script_.copied.empty());
}

TEST_F(StorageRestoreTest, providersAreKnownByTheirIds) {
    machine_.write("vssprovider.txt",
                   "#9={0}\n14={1}\n7={1}\n5={1a8c3406-6a5d-4d82-b8ad-6810c96f69f5}\nnothing\n");
    const struct {
        std::u16string_view id;
        int type;
    } cases[] = {{u"{b5946137-7b9f-4925-af80-51abd60b20d5}", 3},
                 {zylProviderId, 12},
                 {okvProviderId, 3},
                 {u"{0}", 0},
                 {u"{1}", 7},
                 {u"{2}", 0},
                 {u"", 0}};
    for (const auto& c : cases) EXPECT_EQ(vssGetSnapProviderType(u"C:", c.id), c.type) << toUtf8(c.id);
}

}  // namespace
}  // namespace zar
