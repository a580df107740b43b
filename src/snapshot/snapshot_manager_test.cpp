#include "snapshot/snapshot_manager.h"

#include <gtest/gtest.h>

#include <array>

#include "base/current.h"
#include "base/trace/trace_flags.h"
#include "platform/processes/libraries.h"
#include "snapshot/test_plugin.h"

namespace zar {
namespace {

// A provider that does as it is told, and remembers what it was asked.
struct Script {
    std::vector<std::string> calls;
    std::vector<std::int16_t> initialise;  // answers, one for each call; then 0
    std::vector<std::u16string> volumes = {u"\\\\?\\one", u"\\\\?\\two"};
    std::int16_t died = 0, action = 0;
    std::uint32_t handles = 0, started = 0;
    SnapDiffRequest seen = {};
};
Script* script = nullptr;

std::int16_t next(std::vector<std::int16_t>& answers) {
    if (answers.empty()) return 0;
    const std::int16_t answer = answers.front();
    answers.erase(answers.begin());
    return answer;
}

void query(const void*, void* out) {
    describePlugin(out, {1, 2, 3, 0x2008, 0});
}
std::int16_t init(const void*, void*) {
    return 0;
}
std::int16_t initialiseSet(char16_t*, SnapOptionsRecord*, std::uint32_t phase, std::uint32_t* set) {
    *set = 77;
    script->calls.push_back("set " + std::to_string(phase));
    return 0;
}
std::int16_t initialise(SnapVolumeRecord* volume, SnapOptionsRecord*, std::uint32_t phase,
                        std::uint32_t* handle, std::uint32_t) {
    script->calls.push_back("volume " + std::string(1, static_cast<char>(volume->sourceName[0])) + " " +
                            std::to_string(phase));
    const std::int16_t answer = next(script->initialise);
    if (answer == 0 && *handle == 0) *handle = ++script->handles;
    return answer;
}
std::int16_t start(std::uint32_t handle, SnapInformation* information) {
    script->calls.push_back("start " + std::to_string(handle));
    if (handle != 77) putText(information->volumeName, script->volumes[script->started++]);
    return 0;
}
std::int16_t end(std::uint32_t handle, std::uint32_t) {
    script->calls.push_back("end " + std::to_string(handle));
    return 0;
}
std::int16_t terminate(std::uint32_t handle) {
    script->calls.push_back("terminate " + std::to_string(handle));
    return 0;
}
std::int16_t cancel(std::uint32_t handle, std::uint32_t) {
    script->calls.push_back("cancel " + std::to_string(handle));
    return 0;
}
std::int16_t act(std::uint32_t, SnapActionRecord* asked, SnapResultRecord* answer) {
    if (asked->action == 0) script->seen = *static_cast<SnapDiffRequest*>(asked->request);
    if (asked->action == 3) static_cast<FilerConnectResponse*>(answer->response)->versionMajor = 8;
    return script->action;
}

const LibraryFunction functions[] = {
    exported("piQueryApp", &query),
    exported("piSnapshotInit", &init),
    exported("krvInitializeSnapshotSet", &initialiseSet),
    exported("krvInitializeSnapshot", &initialise),
    exported("krvStartSnapshot", &start),
    exported("krvEndSnapshot", &end),
    exported("krvTerminateSnapshot", &terminate),
    exported("krvCancelSnapshot", &cancel),
    exported("krvSnapshotAction", &act),
};

class SnapshotManager : public testing::Test {
protected:
    SnapshotManager() {
        script = &script_;
        setTestFlag(TEST_SETVSSDELAY, true, 0);
        EXPECT_TRUE(table_.add(u"scripted.dll"));
        manager_.emplace();
        std::vector<std::uint16_t> found;
        EXPECT_TRUE(manager_->queryForPIType(PluginType::snapshot, nullptr, found).ok());
        EXPECT_EQ(found.size(), 1u);
        EXPECT_TRUE(manager_->setPIType(found.front()).ok());
        manager_->setSnapshotSet(true);
    }
    ~SnapshotManager() override {
        manager_.reset();
        setTestFlag(TEST_SETVSSDELAY, false);
    }

    SnapControlPtr add(std::u16string_view volume) {
        auto record = std::make_shared<SnapControl>();
        record->volume.sourceName = volume;
        record->numInUse = 1;
        manager_->addSnapshot(record);
        return record;
    }

    Script script_;
    const LibraryInPlace library_{u"scripted.dll", functions};
    PluginTable table_;
    const Present<PluginTable> present_{table_};
    std::optional<QzcPISnapshot> manager_;
};

TEST_F(SnapshotManager, takesTwoVolumesAsOneSetAndEndsEachAfterItsLastUser) {
    const SnapControlPtr c = add(u"C:"), d = add(u"D:");
    c->numInUse = 2;
    std::int32_t result = 0;
    EXPECT_EQ(manager_->initializeSnapshotSet(nullptr), Rc());
    EXPECT_EQ(manager_->preStartSnapshot(result), Rc());
    EXPECT_EQ(manager_->startSnapshot(), Rc());
    EXPECT_EQ(manager_->startSnapshot(), Rc()) << "once is enough";
    EXPECT_EQ(script_.calls,
              (std::vector<std::string>{"set 0", "volume C 1", "volume D 1", "volume C 2", "volume D 2",
                                        "set 1", "start 77", "start 1", "start 2"}));
    EXPECT_EQ(c->virtualVolumeName, u"\\\\?\\one");
    script_.calls.clear();
    EXPECT_EQ(manager_->shutdownSnapshot(c->snapHandle, false, false), Rc());
    EXPECT_TRUE(script_.calls.empty());
    EXPECT_EQ(manager_->shutdownSnapshot(c->snapHandle, false, false), Rc());
    EXPECT_EQ(manager_->shutdownSnapshot(0, false, false), Rc());
    EXPECT_EQ(script_.calls, (std::vector<std::string>{"end 1", "terminate 1", "end 2", "terminate 2",
                                                       "end 77", "terminate 77"}));
}

TEST_F(SnapshotManager, keepsTheSnapshotOfWhoReadsItWhenAnotherUserGivesUp) {
    const SnapControlPtr c = add(u"C:");
    c->numInUse = 2;
    ASSERT_EQ(manager_->initializeSnapshotSet(nullptr), Rc());
    ASSERT_EQ(manager_->startSnapshot(), Rc());
    script_.calls.clear();
    EXPECT_EQ(manager_->cancelSnapshot(c->snapHandle), Rc());
    EXPECT_EQ(script_.calls, std::vector<std::string>());
    EXPECT_EQ(manager_->cancelSnapshot(c->snapHandle), Rc());
    EXPECT_EQ(script_.calls, std::vector<std::string>{"cancel 1"});
}

TEST_F(SnapshotManager, asksABusyProviderFourTimes) {
    add(u"C:");
    script_.initialise = {29, 29, 29};
    EXPECT_EQ(manager_->initializeSnapshotSet(nullptr), Rc());
    EXPECT_EQ(std::ranges::count(script_.calls, "volume C 1"), 4);

    manager_.emplace();
    std::vector<std::uint16_t> found;
    ASSERT_TRUE(manager_->queryForPIType(PluginType::snapshot, nullptr, found).ok());
    ASSERT_TRUE(manager_->setPIType(found.front()).ok());
    add(u"C:");
    script_.initialise = {29, 29, 29, 29, 29, 29, 29, 29};
    EXPECT_EQ(manager_->initializeSnapshotSet(nullptr), Rc(653));
}

TEST_F(SnapshotManager, goesOnWithoutAVolumeOnlyWhenTheyAreNoSet) {
    add(u"C:");
    const SnapControlPtr d = add(u"D:");
    script_.initialise = {22};
    EXPECT_EQ(manager_->initializeSnapshotSet(nullptr), Rc(673));
    EXPECT_FALSE(d->initDone);

    manager_->setSnapshotSet(false);
    script_.initialise = {22};
    EXPECT_EQ(manager_->initializeSnapshotSet(nullptr), Rc());
    EXPECT_TRUE(d->initDone);
    EXPECT_EQ(manager_->startSnapshot(), Rc());
    EXPECT_EQ(d->virtualVolumeName, u"\\\\?\\one");
}

TEST_F(SnapshotManager, refusesTheSnapshotOfAnotherVolume) {
    for (const std::u16string second : {u"\\\\?\\one", u""}) {
        manager_.emplace();
        std::vector<std::uint16_t> found;
        ASSERT_TRUE(manager_->queryForPIType(PluginType::snapshot, nullptr, found).ok());
        ASSERT_TRUE(manager_->setPIType(found.front()).ok());
        script_.volumes = {u"\\\\?\\one", second};
        script_.started = 0;
        add(u"C:");
        const SnapControlPtr d = add(u"D:");
        ASSERT_EQ(manager_->initializeSnapshotSet(nullptr), Rc());
        EXPECT_EQ(manager_->startSnapshot(), Rc(653));
        EXPECT_TRUE(d->virtualVolumeName.empty());
    }
}

TEST_F(SnapshotManager, passesActionsOnAndBringsAnswersBack) {
    const SnapControlPtr c = add(u"C:");
    ASSERT_EQ(manager_->initializeSnapshotSet(nullptr), Rc());
    FilerConnectRequest login = {};
    FilerConnectResponse connection = {};
    script_.action = 36;
    EXPECT_EQ(manager_->snapshotAction(c->snapHandle, QzcPISnapshot::Action::connect, &login, &connection),
              Rc(681));
    EXPECT_EQ(connection.versionMajor, 8u);
    SnapDiffRequest wanted = {};
    wanted.volume = u"vol1";
    wanted.mountPoint = u"Z:";
    SnapDiffResponse differences = {};
    script_.action = 37;
    EXPECT_EQ(
        manager_->snapshotAction(c->snapHandle, QzcPISnapshot::Action::createBase, &wanted, &differences),
        Rc(6129));
    EXPECT_EQ(script_.seen.volume, wanted.volume);
    EXPECT_EQ(script_.seen.mountPoint, nullptr);
    EXPECT_EQ(
        manager_->snapshotAction(c->snapHandle, static_cast<QzcPISnapshot::Action>(7), nullptr, nullptr),
        Rc(115));
}

}  // namespace
}  // namespace zar
