// What a walk adds, as it arrives in the transaction queue.
#include "backup/transactions/transaction_list.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "backup/transactions/followers.h"
#include "backup/walk/known_objects.h"
#include "base/trace/trace_flags.h"
#include "options/policy/policy_binding.h"
#include "reduction/key_ring.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/test_peer.h"
#include "settings/client_options.h"
#include "status/task_status.h"
#include "verbs/run_history.h"
#include "wire/query_verbs.h"

namespace zar {
namespace {

class TransactionList : public ::testing::Test {
protected:
    TransactionList() {
        peer.on<verb::BackQry>([](TestPeer::Client& client, const ReceivedVerb&) {
            return TestPeer::endQuery(client, Vote::abort, abortReason::noMatch);  // the server has nothing
        });
    }
    void SetUp() override { signOn(peer.options()); }
    void signOn(const clientOptions& options) {
        list.reset();
        session = TestPeer::session(options);
        ASSERT_EQ(checkSession(*session, CheckFor::options), Rc());
        // The messages of its tasklet are drained by the test's own thread.
        status = std::make_unique<QzcTaskStatus>(session, RunKind::incremental, u"",
                                                 QzcTaskStatus::Drain::byWorkers);
        queue = std::make_shared<TxnQueue>();
        list = std::make_unique<txnList>(session, status->ccAddTasklet(session));
        list->tlSetTxnQueue(queue);
        list->tlCreateFuncSpecInfo(std::make_shared<const baSpec>(spec));
        list->tlBegin(spec);
    }
    ~TransactionList() override {
        list.reset();
        while (!queue->flushing().isNone()) {
        }
    }

    static fileSpec_t named(const char* hl, const char* ll) { return fmNewFileSpec("\\\\pc\\c$", hl, ll); }
    attrib_t fileOf(std::uint64_t size) const {
        attrib_t attrib;
        attrib.fileSize = size;
        pbFileBind(*session->policy->rules(), u"C:\\x", attrib, OperationKind::incremental);
        return attrib;
    }
    // How many objects each queued transaction has.
    std::vector<std::size_t> queued() {
        std::vector<std::size_t> sizes;
        while (true) {
            auto entry = queue->flushing();
            if (!entry.hasValue()) return sizes;
            sizes.push_back((*entry)->items.size());
            for (TxnItem& item : (*entry)->items) items.push_back(std::move(item));
        }
    }
    std::uint32_t failures() {
        return status->readStatistics([](const QzcStatusBlock& block) { return block.total.objectsFailed; });
    }

    TestProcess process;
    TestPeer peer;
    KeyRing keys;
    Present<KeyRing> keysPresent{keys};
    baSpec spec = baInitSpec(named("\\data", ""), RequestType::incremental);
    std::shared_ptr<SessionObject> session;
    std::unique_ptr<QzcTaskStatus> status;
    std::shared_ptr<TxnQueue> queue;
    std::unique_ptr<txnList> list;
    std::vector<TxnItem> items;
};

TEST_F(TransactionList, splitsByTheLimits) {
    auto otherDestination = std::make_shared<MgmtClass>(*fileOf(1).mgmtClass);
    otherDestination->backup->destination = u"TAPES";
    struct Object {
        std::uint64_t size;
        std::uint32_t mgmtClass = 1;
        bool otherDestination = false;
    };
    struct {
        std::uint64_t bytes;
        std::uint32_t objects;
        std::vector<Object> added;
        std::vector<std::size_t> transactions;
    } const cases[] = {
        {1 << 20, 4, {{1}, {1}, {1}, {1}, {1}}, {4, 1}},
        {60000, 100, {{50000}, {50000}, {1}}, {1, 2}},
        {10, 100, {{50000}, {50000}}, {1, 1}},  // each is larger than a transaction may be
        {1 << 20, 100, {{1, 1}, {1, 2}, {1, 2}}, {1, 2}},
        {1 << 20, 100, {{1, 1}, {1, 1, true}, {1, 1}}, {1, 1, 1}},
        {1 << 20, 0, {{1}, {1}}, {2}},  // a server that names no maximum
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        list->tlSetTxnLimits(c.bytes, c.objects);
        int number = 0;
        for (const Object& object : c.added) {
            attrib_t attrib = fileOf(object.size);
            attrib.mcNum = object.mgmtClass;
            if (object.otherDestination) attrib.mgmtClass = otherDestination;
            const std::string name = "\\" + std::to_string(number++);
            ASSERT_EQ(list->tlBackObj(AddCode::backupFile, spec, attrib, named("\\data", name.c_str())),
                      Rc());
        }
        EXPECT_EQ(list->tlEnd(), Rc());
        EXPECT_EQ(queued(), c.transactions);
    }
}

TEST_F(TransactionList, hasEachObjectOnce) {
    attrib_t directory = fileOf(0);
    directory.type = objectType::directory;
    const attrib_t file = fileOf(5);
    EXPECT_EQ(list->tlBackObj(AddCode::backupFile, spec, file, named("\\data", "\\a")), Rc());
    EXPECT_EQ(list->tlBackObj(AddCode::backupFile, spec, file, named("\\data", "\\A")), Rc());
    EXPECT_EQ(list->tlBackObj(AddCode::backupFile, spec, file, named("\\data", "\\a")), Rc());
    // It was a file and is a directory now.
    EXPECT_EQ(list->tlBackObj(AddCode::expire, spec, file, named("\\data", "\\x")), Rc());
    EXPECT_EQ(list->tlBackObj(AddCode::backupDirectory, spec, directory, named("\\data", "\\x")), Rc());
    EXPECT_EQ(list->tlEnd(), Rc());
    EXPECT_EQ(queued(), std::vector<std::size_t>{4});
}

TEST_F(TransactionList, sendsMissingDirectoriesFirst) {
    process.machine.write("one/two/three/file", "x");
    const fileSpec_t file = fmNewFileSpec("C:", "\\one\\two\\three", "\\file");
    list->tlSetSolveSparseTree(true);
    EXPECT_EQ(list->tlBackObj(AddCode::backupFile, spec, fileOf(1), file), Rc());
    EXPECT_EQ(list->tlBackObj(AddCode::backupFile, spec, fileOf(1), file), Rc());
    EXPECT_EQ(list->tlEnd(), Rc());
    EXPECT_EQ(queued(), std::vector<std::size_t>{4});
    std::string names;
    for (const TxnItem& item : items) names += toUtf8(item.fileSpec.hl.str() + item.fileSpec.ll.str()) + " ";
    EXPECT_EQ(names, "\\one \\one\\two \\one\\two\\three \\one\\two\\three\\file ");
    EXPECT_EQ(items[0].kind, AddCode::backupDirectory);
    EXPECT_EQ(peer.count("BackQry"), 6);  // each as a folder, and as the file that it may have been
}

TEST_F(TransactionList, leavesOutWhatCannotBeSent) {
    attrib_t withoutGroup = fileOf(1);
    withoutGroup.mgmtClass = std::make_shared<MgmtClass>();
    EXPECT_EQ(list->tlBackObj(AddCode::backupFile, spec, withoutGroup, named("\\data", "\\a")), Rc());
    EXPECT_EQ(list->tlBackObj(AddCode::backupFile, spec, fileOf(1), named("\\data", "\\b")), Rc());
    EXPECT_EQ(list->tlEnd(), Rc());
    EXPECT_EQ(queued(), std::vector<std::size_t>{1});
    EXPECT_EQ(failures(), 1U);
}

TEST_F(TransactionList, compressesWhatIsWorthIt) {
    spec.compression = spec.compressAlways = true;
    list->tlBegin(spec);
    for (const std::uint64_t size : {1U, 5000U})
        ASSERT_EQ(list->tlBackObj(AddCode::backupFile, spec, fileOf(size),
                                  named("\\data", ("\\" + std::to_string(size)).c_str())),
                  Rc());
    EXPECT_EQ(list->tlEnd(), Rc());
    (void)queued();
    ASSERT_EQ(items.size(), 2U);
    EXPECT_FALSE(items[0].compress);
    EXPECT_TRUE(items[1].compress);
}

// One that ends counts for all that was cut off under its name.
TEST(NamesOfRuns, onlyWholeBackupsOfAFolderHaveItsOwn) {
    baSpec whole;
    whole.fileSpec = fmNewFileSpec("\\\\pc\\c$", "\\docs", "\\*");
    whole.allNames = whole.subdirs = true;
    baSpec folders = whole, sinceImage = whole;
    folders.noFiles = true;
    (void)sinceImage.extras.get<KnownObjects>();
    EXPECT_EQ(nameOfRun(whole), runName(u"\\docs"));
    EXPECT_NE(nameOfRun(folders), nameOfRun(whole));
    EXPECT_NE(nameOfRun(sinceImage), nameOfRun(whole));
}

}  // namespace
}  // namespace zar
