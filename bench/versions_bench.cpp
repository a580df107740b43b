
// Local versions: one change among a thousand against a plain copy of the same two files, and bringing the
// repository, the snapshots and the server into step against the bare questions to the server.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <filesystem>

#include "base/text/format.h"
#include "engine/test_engine.h"
#include "object/file_names.h"
#include "platform/test_machine.h"
#include "session/session.h"
#include "session/session_check.h"
#include "storage/test_server.h"
#include "verbs/file_space_verbs.h"
#include "versions/policy_manager.h"
#include "versions/server_versions.h"

namespace {

using namespace zar;

// Measures the repository of local versions at two points. changeOne fills it with a thousand
// containers and then times a lock, one changed property and a commit, while copyAndSync gives the
// price of writing two files of such sizes. reconcile registers a hundred backups through a
// session with the test server and times either the whole reconciliation or only its questions to
// the server. Setup stays outside the loops, and a step of it that fails skips the benchmark.
constexpr int versions = 1000;

void changeOne(benchmark::State& state) {
    const TestMachine machine;
    const std::u16string directory = u"C:\\versions";
    {
        // The block ends this RepositoryLock before the loop makes others for the same directory.
        RepositoryLock repository;
        if (repository.lsmLockLocalRepository(directory) != LsmResult::ok) return state.SkipWithError("lock");
        for (int i = 0; i < versions; ++i) {
            krvSnapVolumeList_t volume;
            volume.sourceName = u"C:";
            volume.targetName = u"\\\\?\\GLOBALROOT\\Device\\HarddiskVolumeShadowCopy1";
            volume.snapshotId = u"0a1b2c3d-0a1b-2c3d-4e5f-0a1b2c3d4e5f";
            // A reference into the repository: the properties set below go straight into the
            // container that is committed.
            CDataContainer& one = repository.lsmCreateDataContainer(u"FSSNAPDC_", {volume});
            for (const auto& [id, value] : std::initializer_list<std::pair<LmProperty, const char16_t*>>{
                     {LmProperty::LM_OPTION_SERVER, u"C:\\home\\anna\\.zar\\storage"},
                     {LmProperty::LM_BACKUP_OBJNAME, u"\\\\anna-pc\\c$"},
                     {LmProperty::LM_BACKUP_DATE, u"20261224012530"},
                     {LmProperty::LM_NODENAME, u"ANNA-PC"},
                     {LmProperty::LM_COMPUTER_NAME, u"ANNA-PC"},
                     {LmProperty::LM_SNAPSHOTSET_ID, u"0a1b2c3d-0a1b-2c3d-4e5f-0a1b2c3d4e5f"},
                     {LmProperty::LM_SNAPSHOTVOL_ID, u"0a1b2c3d-0a1b-2c3d-4e5f-0a1b2c3d4e5f"},
                     {LmProperty::LM_FS_SNAPSHOT_ID, u"0a1b2c3d-0a1b-2c3d-4e5f-0a1b2c3d4e5f"},
                     {LmProperty::LM_IS_CLUSTER, u"NON-CLUSTER"},
                     {LmProperty::LM_SOURCE_CAPACITY, u"524288000000"},
                     {LmProperty::LM_EXPOSED_SINCE, u"0a1b2c3d-0a1b-2c3d-4e5f-0a1b2c3d4e5f"},
                     {LmProperty::LM_FOLDER, u"\\home\\anna\\documents"}})
                one.setProperty(id, value);
        }
        // One commit for all thousand, so filling does not pay for each version.
        if (repository.lsmCommit() != LsmResult::ok) return state.SkipWithError("commit");
    }
    // Grows with each iteration, so the property gets a new value and every commit has a change to
    // write.
    int number = 0;
    for (auto _ : state) {
        // Made afresh each time, so taking the lock and reaching the containers are measured along
        // with the commit.
        RepositoryLock repository;
        if (repository.lsmLockLocalRepository(directory) != LsmResult::ok) return state.SkipWithError("lock");
        // Container 500, in the middle rather than at either end.
        repository.containers[versions / 2].setProperty(LmProperty::LM_MGMT_NAME,
                                                        formatText(u"%d", ++number));
        if (repository.lsmCommit() != LsmResult::ok) return state.SkipWithError("commit");
    }
}
BENCHMARK(changeOne)->Unit(benchmark::kMillisecond)->UseRealTime();

// Of files as large as the repository's.
void copyAndSync(benchmark::State& state) {
    const TestMachine machine;
    // 400 bytes for each of 1000 versions make 400,000; the other file gets 250,000.
    machine.write("state", std::string(versions * 400, 'x'));
    machine.write("pairs", std::string(versions * 250, 'x'));
    for (auto _ : state)
        for (const char* name : {"state", "pairs"}) {
            const std::string copy = machine.linuxPath(name) + ".copy";
            // The copy is there from the second iteration on, and copy_file would fail without
            // leave to overwrite it.
            std::filesystem::copy_file(machine.linuxPath(name), copy,
                                       std::filesystem::copy_options::overwrite_existing);
            // Reading is enough here: fsync writes out the file's data, whichever descriptor wrote
            // it.
            const int file = open(copy.c_str(), O_RDONLY | O_CLOEXEC);
            if (fsync(file) != 0) state.SkipWithError("fsync");
            close(file);
        }
}
BENCHMARK(copyAndSync)->Unit(benchmark::kMillisecond)->UseRealTime();

// Answers from a list in memory, and each call succeeds at once, so reconcile does not measure the
// work of a real snapshot service.
struct Snapshots : SnapshotCatalogue {
    Rc querySnapshots(std::vector<KeptSnapshots>& found) override {
        found = sets;
        return {};
    }
    // Reports for any name that the snapshot is no longer being made.
    Rc registerSnapshots(const std::u16string&, bool& stillMade) override {
        stillMade = false;
        return {};
    }
    Rc importSnapshots(const std::u16string&) override { return {}; }
    Rc deleteSnapshots(const std::u16string&) override { return {}; }
    std::vector<KeptSnapshots> sets;
};

// `whole`: not only what the server is asked.
void reconcile(benchmark::State& state, bool whole) {
    constexpr int known = 100;
    // Engine, server and session are destroyed in reverse order, so the session goes while the
    // other two still exist.
    const TestEngine engine("NODENAME TESTNODE\nCOMMMETHOD TSMEM\nVSSALTSTAGINGDIR C:\\home\n");
    const TestStorageServer server;
    const std::shared_ptr<SessionObject> session = new_SessionObject();
    session->attr.password = Secret(TestStorageServer::password);
    // The password must be in place by now. The file space is added only when the session passed
    // its check.
    if (checkSession(*session, CheckFor::options).failed() || cuFSAdd(*session, {.fsName = u"v"}).failed())
        return state.SkipWithError("session");
    Snapshots snapshots;
    for (int i = 0; i < known; ++i) {
        krvSnapVolumeList_t volume;
        volume.snapshotName = formatText(u"set%d", i);
        // The catalogue gets the same name as the registered volume: version 7 has the folder
        // \folder7 and the snapshot set7. Otherwise reconciling would meet versions whose
        // snapshots are unknown.
        snapshots.sets.push_back({volume.snapshotName});
        const fileSpec_t folder = fmNewFileSpec(u"v", formatText(u"\\folder%d", i), u"");
        if (CLocalPolicyManager({}, snapshots)
                .lpmRegisterBackup(*session, folder, BackupDest::local, {volume})
                .failed())
            return state.SkipWithError("register");
    }
    std::vector<CDataContainer> all;
    // Asks through another manager than those that registered, so a count of 100 shows that the
    // versions outlive the manager that made them.
    if (CLocalPolicyManager({}, snapshots).lpmQuery(all).failed() || all.size() != known)
        return state.SkipWithError("query");
    for (auto _ : state) {
        // The questions use the list queried once above; the other branch starts from a new
        // manager each time. The difference between both is the work beside the server.
        const Rc rc = whole ? CLocalPolicyManager({}, snapshots).lpmPerformReconcile(*session)
                            : ServerVersions(*session).sbrmReconcileGetObjs(all);
        if (rc.failed()) state.SkipWithError("reconcile");
    }
}
BENCHMARK_CAPTURE(reconcile, whole, true)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(reconcile, questions, false)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
