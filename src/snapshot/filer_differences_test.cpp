// Whole backups of a filer's volume. The filer is a plug-in here, which keeps its snapshots as copies of
// the volume's folder and compares those.
#include "snapshot/filer_differences.h"
#include "base/codes.h"

#include <gtest/gtest.h>
#include <sys/fsuid.h>
#include <unistd.h>

#include <map>

#include "backup/backup_controller.h"
#include "backup/backup_kind.h"
#include "filespace/attribute_updates.h"
#include "filespace/client_corr_table.h"
#include "filespace/snapshot_log.h"
#include "restore/restore_kind.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/sign_on/password_utilities.h"
#include "session/test_server.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "snapshot/difference_step.h"
#include "snapshot/snapshot_step.h"
#include "snapshot/test_plugin.h"
#include "status/status_output.h"
#include "status/tasklet_messages.h"
#include "storage/test_server.h"
#include "system/paths/operands.h"
#include "versions/policy_manager.h"
#include "wire/backup_verbs.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

struct Filer {
    fs::path volume;
    std::uint32_t major = 9, minor = 1;
    std::int16_t begins = 0, connects = 0, compares = 0;
    std::string behindShare = "vol1";
    bool isEnciphered = false;
    bool isStopped = false;  // what writes into the volume, while a snapshot is made
    std::u16string name, user;
    std::vector<std::uint32_t> actions;
    int snapshots = 0;
    std::uint32_t sessions = 0;  // with the server, when the last one was taken
    std::u16string newest;
    bool keepsOut = false;  // who backs up may not look into "docs"
};
Filer* filer = nullptr;

// Of each object its content; a folder has none.
std::map<std::string, std::string> contentOf(const fs::path& folder) {
    std::map<std::string, std::string> objects;
    for (auto at = fs::recursive_directory_iterator(folder); at != fs::end(at); ++at) {
        const fs::directory_entry& entry = *at;
        if (entry.path().filename() == "~snapshot") {
            at.disable_recursion_pending();
            continue;
        }
        std::ifstream in(entry.path(), std::ios::binary);
        std::string& content = objects[entry.path().lexically_relative(folder)];
        content = entry.is_directory() ? "folder" : "file " + std::string(std::istreambuf_iterator(in), {});
    }
    return objects;
}

std::unique_ptr<SnapdiffDB> compare(const SnapDiffRequest& request, const fs::path& earlier,
                                    const fs::path& later) {
    auto log = std::make_unique<SnapdiffDB>();
    EXPECT_EQ(log->snapdiffDBInit(request.volume, request.baseSnapshot, filer->newest, request.mountPoint,
                                  256, request.dbPath, false),
              Rc());
    auto before = contentOf(earlier), after = contentOf(later);
    const auto add = [&](const std::string& path, const std::string& content, SnapdiffAction action) {
        const SnapdiffType type = content == "folder" ? SnapdiffType::directory : SnapdiffType::file;
        EXPECT_EQ(log->snapdiffDBAddEntry(toUtf16("/" + path), {.action = action, .type = type}, u'/'), Rc());
    };
    for (const auto& [path, content] : after)
        if (!before.contains(path))
            add(path, content, SnapdiffAction::create);
        else if (before[path] != content)
            add(path, content, SnapdiffAction::modify);
    for (const auto& [path, content] : before)
        if (!after.contains(path)) add(path, content, SnapdiffAction::remove);
    return log;
}

void query(const void*, void* out) {
    describePlugin(out, {1, 3, 4, 1, 0});
}
std::int16_t init(const void*, void*) {
    return filer->begins;
}
std::int16_t initialise(SnapVolumeRecord*, SnapOptionsRecord*, std::uint32_t, std::uint32_t* handle,
                        std::uint32_t) {
    *handle = 1;
    return 0;
}

// Its name is then the newest.
fs::path takeSnapshot() {
    filer->newest = toUtf16("snap" + std::to_string(++filer->snapshots));
    const fs::path newest = filer->volume / "~snapshot" / filer->newest;
    fs::create_directories(newest);
    for (const auto& [path, content] : contentOf(filer->volume))
        if (content == "folder")
            fs::create_directory(newest / path);
        else
            fs::copy(filer->volume / path, newest / path);
    fs::last_write_time(newest, fs::last_write_time(filer->volume));
    for (const auto& [path, content] : contentOf(newest))
        fs::last_write_time(newest / path, fs::last_write_time(filer->volume / path));
    return newest;
}
std::int16_t start(std::uint32_t, SnapInformation* information) {
    EXPECT_TRUE(filer->isStopped);
    filer->sessions = current<SessionTable>()->serverSessions();
    (void)takeSnapshot();
    putText(information->volumeName, filer->newest);
    return 0;
}
std::int16_t act(std::uint32_t, SnapActionRecord* asked, SnapResultRecord* answer) {
    filer->actions.push_back(asked->action);
    if (asked->action == 3) {
        const auto& login = *static_cast<const FilerConnectRequest*>(asked->request);
        filer->name = login.filerName;
        filer->user = login.userName;
        auto& connection = *static_cast<FilerConnectResponse*>(answer->response);
        connection.versionMajor = filer->major;
        connection.versionMinor = filer->minor;
        connection.fileAccessProtocol = 1;
        connection.address = u"10.0.0.1";
        EXPECT_EQ(login.connection, filer->isEnciphered);
        return filer->connects;
    }
    if (asked->action == 4) {
        filer->behindShare.copy(static_cast<char*>(answer->response), filerVolumeSize);
        return 0;
    }
    if (asked->action == 5) {
        EXPECT_EQ(static_cast<const char*>(asked->request), filer->behindShare);
        return 0;
    }
    EXPECT_TRUE(filer->isStopped);
    if (filer->compares != 0) return filer->compares;
    const auto& request = *static_cast<const SnapDiffRequest*>(asked->request);
    auto& response = *static_cast<SnapDiffResponse*>(answer->response);
    const fs::path newest = takeSnapshot();
    response.snapshotName = filer->newest.c_str();
    response.snapshotTime = static_cast<std::uint64_t>(filer->snapshots);
    response.snapshotType = asked->action == 1;
    if (asked->action == 1)
        response.changeList = compare(request, newest.parent_path() / request.baseSnapshot, newest).release();
    return 0;
}

std::int16_t before(std::uint32_t, SnapInformation*) {
    filer->isStopped = true;
    return 0;
}
std::int16_t after(std::uint32_t, SnapInformation*) {
    filer->isStopped = false;
    const fs::path docs = filer->volume / "~snapshot" / filer->newest / "docs";
    if (filer->keepsOut) {
        fs::permissions(docs, fs::perms::owner_all);
        setfsuid(65534);  // the thread that asks is the one that reads
    }
    return 0;
}

const LibraryFunction functions[] = {
    exported("piQueryApp", &query),
    exported("piSnapshotInit", &init),
    exported("krvInitializeSnapshot", &initialise),
    exported("krvPreStartSnapshot", &before),
    exported("krvStartSnapshot", &start),
    exported("krvSnapshotAction", &act),
    exported("krvPostStartSnapshot", &after),
};

struct Heard : QzcStatusOutput {
    Rc ccOutputMsg(const QzcStatusBlock&, QzcTaskletMsg& news) override {
        appendUtf8(text, news.text + u"\n");
        return rc::success;
    }
    std::string text;
};

class FilerBackups : public ::testing::Test {
protected:
    FilerBackups() {
        filer = &filer_;
        filer_.volume = process_.machine.folder() + "/filer";
        fs::create_directories(filer_.volume);
        process_.machine.machine().paths().mapDrive(u'F', filer_.volume);
        EXPECT_TRUE(process_.machine.machine().setComputerName(u"PC1"));
        clientOptions options;
        options.stagingDirectory = u"C:\\staging";
        options.vssAltStagingDir = u"C:\\versions";
        options_.publish(options);
        EXPECT_TRUE(table_.add(u"filer.dll"));
        differences_.join(kinds_, restores_);
        snapshots_.join(kinds_, restores_);
        server_.server().setWatch([this](const ReceivedVerb& verb, std::uint16_t& reason) {
            const bool isObject = verb.is<verb::BackInsNormEnhanced>();
            inserted_ += isObject;
            expired_ += verb.is<verb::BackDel>();
            reason = 8;
            return isObject && refuses_ ? StorageServer::Intervention::fail
                                        : StorageServer::Intervention::none;
        });
        logIn(u"root");
        write("docs/letter", "one");
        write("docs/deep/other", "two");
        write("more", "three");
    }

    void logIn(std::u16string_view user) {
        EXPECT_EQ(pswdFSetOtherPswd(StoredKind::filer, filerName_, {std::u16string(user), Secret("word")}),
                  Rc());
    }
    void write(const std::string& name, std::string_view content) {
        const fs::path path = filer_.volume / name;
        fs::create_directories(path.parent_path());
        std::ofstream(path) << content;
    }

    static std::shared_ptr<SessionObject> logOn() {
        clientOptions options;
        options.commMethod = CommMethod::tsMem;
        options.nodeName = TestStorageServer::node;
        options.password = Secret(TestStorageServer::password);
        options.commRestartDuration = 0;
        std::shared_ptr<SessionObject> session = new_SessionObject(std::make_shared<OptionSet>(options));
        EXPECT_EQ(checkSession(*session, CheckFor::options), Rc());
        return session;
    }

    // How many objects the server got.
    int backUp(std::u16string_view what = u"F:\\*", std::u16string_view exported = u"/vol/vol1") {
        const std::shared_ptr<SessionObject> session = logOn();
        fileSpec_t names;
        EXPECT_EQ(parseBackOperand(what, names), Rc());
        baSpec spec = baInitSpec(names, stays_ ? RequestType::selective : RequestType::snapDiff);
        if (stays_) spec.extras.get<SnapshotRequest>().destination = BackupDest::local;
        spec.allNames = spec.subdirs = true;
        spec.subPath = names.hl.size() > 1;
        spec.procRoot = spec.fullFs = !spec.subPath;
        spec.cliCorrTable = std::make_shared<ClientCorrTable>();
        ClientCorrEntryPtr entry;
        EXPECT_EQ(spec.cliCorrTable->ctFindOrAddItem(spec.fileSpec, entry), Rc());
        entry->info.isRemote = true;
        entry->info.fsTypeCode = isShare_ ? 27 : 2;
        entry->nasValue = isShare_;  // and the filer does not tell what is behind it
        entry->remoteServer = filerName_;
        entry->remoteVolume = u"vol1";
        entry->exportedPath = exported;

        spec.extras.get<WantedSnapshots>() = wish_;

        inserted_ = expired_ = 0;
        filer_.actions.clear();
        Heard heard;
        QzcBackupController controller;
        controller.bacSetStatusOutput(&heard, {.console = true});
        QzcBackupController::Run run;
        run.session = run.sharedSess = session;
        run.consumersOwnSession = true;
        run.tick = std::chrono::milliseconds(5);
        EXPECT_EQ(controller.bacInit(run), Rc());
        EXPECT_EQ(controller.bacRequestHandler(spec), Rc());
        controller.bacSetAllRequestsIn();
        result_ = controller.bacWaitTillComplete(false);
        failures_.clear();
        controller.bacGetTaskStatus().readStatistics([&](const QzcStatusBlock& block) {
            for (const FailureEntry& failure : block.failures) appendUtf8(failures_, failure.text + u"\n");
        });
        said_ = heard.text + process_.messages.shown();
        process_.messages.forget();
        FileSpaceRecord atServer;
        EXPECT_EQ(fsQueryByName(*session, spec.fileSpec.fs, atServer), Rc());
        isNoted_ = !atServer.backCompleteDate.isZero() || !atServer.lastBackOpDate.isZero();
        EXPECT_FALSE(filer_.isStopped);
        return inserted_;
    }

    Filer filer_;
    TestProcess process_;
    OptionSet options_;
    Present<OptionSet> optionsPresent_{options_};
    PasswordFile passwords_{u"C:\\"};
    Present<PasswordFile> passwordsPresent_{passwords_};
    SessionTable sessions_;
    Present<SessionTable> sessionsPresent_{sessions_};
    const LibraryInPlace library_{u"filer.dll", functions};
    PluginTable table_;
    const Present<PluginTable> tablePresent_{table_};
    BackupKinds kinds_;
    Present<BackupKinds> kindsPresent_{kinds_};
    RestoreKinds restores_;
    DifferenceStep differences_;
    SnapshotStep snapshots_;
    std::atomic<int> inserted_{0}, expired_{0};
    std::atomic<bool> refuses_{false};
    TestStorageServer server_;
    std::u16string filerName_ = u"filer1";
    bool isShare_ = false;
    bool stays_ = false;  // the snapshot is the backup
    WantedSnapshots wish_;
    Rc result_;
    std::string said_, failures_;
    bool isNoted_ = false;  // by the server, that there is a backup
};

using Actions = std::vector<std::uint32_t>;

TEST_F(FilerBackups, sendEverythingOnceAndThenWhatHasChanged) {
    const auto isFull = [&] { return said_.find("looks at everything") != said_.npos; };
    EXPECT_EQ(backUp(), 6);
    EXPECT_EQ(result_, Rc());
    EXPECT_EQ(filer_.actions, (Actions{3, 0}));
    EXPECT_TRUE(isFull());
    EXPECT_NE(said_.find("Filer filer1, version 9.1.0, address 10.0.0.1, by HTTP\n"), said_.npos) << said_;

    write("docs/letter", "changed");
    write("new/file", "new");
    fs::remove(filer_.volume / "more");
    EXPECT_EQ(backUp(), 3);
    EXPECT_EQ(expired_, 1);
    EXPECT_EQ(filer_.actions, (Actions{3, 1}));
    EXPECT_FALSE(isFull());
    EXPECT_EQ(backUp(), 0);
    EXPECT_FALSE(isFull());
    EXPECT_NE(said_.find("Comparing snapshots"), said_.npos) << said_;

    // What the server refuses is for the next backup, though it has not changed since.
    write("docs/letter", "refused");
    refuses_ = true;
    (void)backUp();
    refuses_ = false;
    EXPECT_EQ(backUp(), 1);
    EXPECT_EQ(filer_.actions, (Actions{3, 1}));

    fs::remove_all(process_.machine.linuxPath("staging"));
    write("docs/letter", "later");
    EXPECT_EQ(backUp(), 2);  // and the volume's own folder, which this filer never names
    EXPECT_EQ(filer_.actions, (Actions{3, 0}));
    EXPECT_TRUE(isFull());

    for (const auto& log : fs::recursive_directory_iterator(process_.machine.linuxPath("staging")))
        if (log.is_regular_file()) fs::resize_file(log, 0), fs::resize_file(log, 5000);
    EXPECT_EQ(backUp(), 0);
    EXPECT_EQ(filer_.actions, (Actions{3, 0}));
    EXPECT_NE(said_.find("begins anew"), said_.npos) << said_;

    wish_.createNewBase = WantedSnapshots::NewBase::yes;
    wish_.enciphered = filer_.isEnciphered = true;
    EXPECT_EQ(backUp(), 0);
    EXPECT_EQ(filer_.actions, (Actions{3, 6}));
    EXPECT_TRUE(isFull());
}

TEST_F(FilerBackups, keepWhatLiesBehindTheRecordOfTheirSnapshot) {
    EXPECT_EQ(backUp(), 6);
    const std::shared_ptr<SessionObject> session = logOn();
    FileSpaceRecord record, after;
    EXPECT_EQ(fsQueryByName(*session, u"\\\\pc1\\f$", record), Rc());
    record.fsInfo.push_back('n');
    EXPECT_EQ(cuFSUpdEnhanced(*session, {.fsID = record.fsID,
                                         .actions = fsUpdate::info,
                                         .unicode = record.isUnicode(),
                                         .fsInfo = record.fsInfo}),
              Rc());
    write("more", "changed");
    EXPECT_EQ(backUp(), 1);
    EXPECT_EQ(fsQueryByName(*session, u"\\\\pc1\\f$", after), Rc());
    EXPECT_NE(after.fsInfo, record.fsInfo);  // another snapshot
    EXPECT_EQ(after.fsInfo.size(), record.fsInfo.size());
    EXPECT_EQ(after.fsInfo.back(), 'n');
}

// What looks as before is sent where the filer's word alone counts.
TEST_F(FilerBackups, compareWithTheServerUnlessTheyAreToldNotTo) {
    const fs::path letter = filer_.volume / "docs/letter";
    const fs::file_time_type time = fs::last_write_time(letter);
    EXPECT_EQ(backUp(), 6);
    for (const bool compares : {true, false}) {
        write("docs/letter", compares ? "two" : "six");
        fs::last_write_time(letter, time);
        setTestFlag(TEST_SNAPDIFFNOINCR, !compares);
        EXPECT_EQ(backUp(), compares ? 0 : 1);
    }
    setTestFlag(TEST_SNAPDIFFNOINCR, false);
}

TEST_F(FilerBackups, leaveWhatTheyMayNotReadToTheNextOneWhereThatIsWanted) {
    if (geteuid() != 0) GTEST_SKIP() << "needs a second account";
    EXPECT_EQ(backUp(), 6);
    write("docs/letter", "changed");
    for (const bool fails : {true, false}) {
        SCOPED_TRACE(fails);
        setTestFlag(TEST_SNAPDIFFDONTFAILNFADRCS, !fails);
        filer_.keepsOut = true;
        EXPECT_EQ(backUp(), 0);
        EXPECT_EQ(!failures_.empty(), fails) << failures_;
        filer_.keepsOut = false;
    }
    setTestFlag(TEST_SNAPDIFFDONTFAILNFADRCS, false);
    EXPECT_EQ(backUp(), 1);
    EXPECT_EQ(filer_.actions, (Actions{3, 1}));
}

TEST_F(FilerBackups, tellTheirNewsInASessionOfTheirOwnWhereThatIsWanted) {
    stays_ = true;
    CLocalPolicyManager manager;
    const Present<LocalSnapshots> present(manager);
    for (const bool wanted : {false, true}) {
        setTestFlag(TEST_CREATEPLUGINSESSION, wanted);
        (void)backUp();
        EXPECT_EQ(result_, Rc()) << said_;
        EXPECT_EQ(filer_.sessions, wanted ? 2u : 1u);
    }
    setTestFlag(TEST_CREATEPLUGINSESSION, false);
}

TEST_F(FilerBackups, sayWhyTheyCannotBe) {
    const struct {
        std::uint32_t major, minor;
        std::int16_t connects;
        bool hasLogin;
        std::u16string_view what, exported;
        std::string_view reason;
    } cases[] = {
        {7, 2, 0, true, u"F:\\*", u"/vol/vol1", "Version 7.2.0 of file server 'filer1' does not compare"},
        {8, 1, 36, true, u"F:\\*", u"/vol/vol1", "File server 'filer1' has version 8.1.0"},
        {9, 1, 2, true, u"F:\\*", u"/vol/vol1", "cannot be backed up by comparing snapshots"},
        {9, 1, 0, false, u"F:\\*", u"/vol/vol1", "No password is stored for file server 'filer1'"},
        {9, 1, 0, true, u"F:\\*", u"/vol/vol1/tree", "Part of a volume cannot be backed up"},
        {9, 1, 0, true, u"F:\\docs\\*", u"/vol/vol1", "Part of a volume cannot be backed up"},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.reason);
        filer_.major = one.major;
        filer_.minor = one.minor;
        filer_.connects = one.connects;
        if (one.hasLogin)
            logIn(u"root");
        else
            EXPECT_EQ(pswdFDeleteOtherPswd(StoredKind::filer, filerName_), Rc());
        EXPECT_EQ(backUp(one.what, one.exported), 0);
        EXPECT_TRUE(result_.failed());
        EXPECT_NE(said_.find(one.reason), said_.npos) << said_;
        EXPECT_FALSE(isNoted_);
        EXPECT_EQ(filer_.snapshots, 0);
    }
    // The statistics at the end say it once more.
    logIn(u"root");
    filer_.major = 9;
    for (const auto& [answer, reason] :
         {std::pair<std::int16_t, std::string_view>{38, "A virtual file server"},
          {40, "interface for comparing snapshots is not available"},
          {43, "cannot be backed up by comparing snapshots"},
          {6124, "not on a file server that compares snapshots"}})
        for (std::int16_t* const when : {&filer_.begins, &filer_.connects}) {
            SCOPED_TRACE(reason);
            *when = answer;
            EXPECT_EQ(backUp(), 0);
            EXPECT_NE(said_.find(reason), said_.npos) << said_;
            EXPECT_NE(failures_.find(reason), failures_.npos) << failures_;
            *when = 0;
        }
    // Names are as long as they are.
    filerName_ = std::u16string(200, u'f');
    const std::u16string user(64, u'u');
    logIn(user);
    EXPECT_EQ(backUp(), 6);
    EXPECT_TRUE(isNoted_);
    EXPECT_EQ(filer_.name, filerName_);
    EXPECT_EQ(filer_.user, user);
}

// It also says for how long.
TEST_F(FilerBackups, stayWithTheFilerAsVersions) {
    const auto versions = [] {
        std::vector<CDataContainer> found;
        EXPECT_EQ(CLocalPolicyManager().lpmQuery(found), Rc());
        std::string snapshots;
        for (const CDataContainer& version : found) {
            EXPECT_EQ(version.getProperty(LmProperty::LM_PROVIDER_TYPE), u"11");
            EXPECT_EQ(version.getProperty(LmProperty::LM_FILER), u"filer1");
            snapshots += toUtf8(version.getProperty(LmProperty::LM_SNAPSHOTSET_ID)) + "\n";
        }
        return snapshots;
    };
    stays_ = true;
    for (int i = 0; i < 4; ++i) {
        CLocalPolicyManager manager;
        const Present<LocalSnapshots> present(manager);
        EXPECT_EQ(backUp(), 2) << "the server hears of the version, and gets no files";
        EXPECT_EQ(result_, Rc()) << said_;
    }
    const std::string place = "\\\\pc1\\f$\\~snapshot\\";
    const std::string all = place + "snap1\n" + place + "snap2\n" + place + "snap3\n" + place + "snap4\n";
    EXPECT_EQ(versions(), all);

    const fs::path snapshots = filer_.volume / "~snapshot", away = filer_.volume / "away";
    fs::remove_all(snapshots / "snap1");
    fs::remove_all(snapshots / "snap3");
    fs::rename(snapshots, away);
    EXPECT_EQ(CLocalPolicyManager().lpmPerformReconcile(*logOn()), Rc());
    EXPECT_EQ(versions(), all);
    fs::rename(away, snapshots);
    EXPECT_EQ(CLocalPolicyManager().lpmPerformReconcile(*logOn()), Rc());
    EXPECT_EQ(versions(), place + "snap2\n" + place + "snap4\n");
}

TEST_F(FilerBackups, findTheVolumeBehindAShare) {
    isShare_ = true;
    filer_.behindShare = "vol1/tree";
    EXPECT_EQ(backUp(), 0);
    EXPECT_NE(said_.find("Part of a volume"), said_.npos) << said_;
    filer_.behindShare = "vol1";
    filer_.compares = 1;
    EXPECT_EQ(backUp(), 0);
    EXPECT_TRUE(result_.failed());
    filer_.compares = 0;
    EXPECT_EQ(backUp(), 6);
    EXPECT_EQ(backUp(), 0);
    EXPECT_EQ(filer_.actions, (Actions{3, 4, 5, 1}));
}

}  // namespace
}  // namespace zar
