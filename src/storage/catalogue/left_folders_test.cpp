// What one run stores in a folder that another one gives up is found by the next one, which gives it up, too.
#include "storage/catalogue/left_folders.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "session/test_server.h"
#include "storage/test_client.h"
#include "storage/test_server.h"
#include "wire/filespace_verbs.h"

namespace zar {
namespace {

// A server and a client with one file space, in which each test starts with the file "\d\sub\old"
// and a finished run. The methods store objects, give them up one by one and end a run, as a
// client's backup does.
class LeftFoldersTest : public ::testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(client_.open(server_.commInfo()), Rc());
        fs_ = client_.addFileSpace(u"fs");
        store({u"\\", u"d", ObjType::directory});
        store({u"\\d\\", u"sub", ObjType::directory});
        store({u"\\d\\sub\\", u"old"});
        endRun();
    }

    struct Object {
        std::u16string_view hl, ll;
        ObjType type = ObjType::file;
    };
    void store(const Object& one) { ASSERT_EQ(client_.store(fs_, one.hl, one.ll, "x", one.type), 0); }
    // The order counts: the server looks into each folder when it ends, and something may still be
    // active there.
    void giveUp(const std::vector<Object>& objects) {
        for (const Object& one : objects) {
            verb::BackDel gone;
            gone.fsID = fs_;
            gone.objType = one.type;
            gone.hl = one.hl;
            gone.ll = one.ll;
            EXPECT_EQ(client_.change(gone), 0) << std::string(one.ll.begin(), one.ll.end());
        }
    }
    // Tells the server that a backup is complete, at which folders with something in them come
    // back.
    void endRun() {
        verb::FSUpd update;
        update.fsID = fs_;
        update.actionVector = fsUpdate::backupCompleted;
        EXPECT_EQ(client_.change(update), 0);
    }
    // From the root down, so folders come before what is in them.
    std::vector<std::u16string> active() {
        std::vector<std::u16string> names;
        for (const std::u16string_view hl : {u"\\", u"\\d\\", u"\\d\\sub\\"})
            for (const FoundObject& one : client_.find(fs_, hl, u"*")) names.push_back(one.ll);
        return names;
    }

    const Object d_{u"\\", u"d", ObjType::directory}, sub_{u"\\d\\", u"sub", ObjType::directory},
        old_{u"\\d\\sub\\", u"old"}, new_{u"\\d\\sub\\", u"new"};
    TestProcess process_;
    // Built from process_, so it has to be declared behind it.
    TestStorageServer server_{settingsWith(process_.machine, "")};
    StorageTestClient client_;
    std::uint32_t fs_ = 0;
};

TEST_F(LeftFoldersTest, areThereAsLongAsSomethingInThemIs) {
    using Names = std::vector<std::u16string>;
    for (const char* const stored : {"before", "between", "after", "after the other run"}) {
        SCOPED_TRACE(stored);
        // Does nothing except in the round that is meant, so one sequence serves for four moments.
        const auto storeWhen = [&](std::string_view when) {
            if (when == stored) store(new_);
        };
        storeWhen("before");
        giveUp({old_, sub_});
        storeWhen("between");
        giveUp({d_});
        storeWhen("after");
        endRun();
        storeWhen("after the other run");
        // In the last round the file is stored only after the first run has ended, so it takes
        // this second end to bring the folders back.
        endRun();
        EXPECT_EQ(active(), (Names{u"d", u"sub", u"new"}));

        giveUp({new_, sub_, d_});
        endRun();
        EXPECT_EQ(active(), Names());
        for (const Object& one : {old_, sub_, d_}) store(one);  // the folder's own record comes last
        endRun();
        EXPECT_EQ(active(), (Names{u"d", u"sub", u"old"}));
    }
}

// Each folder ends while something is still active in it, so it is noted; when the run ends
// nothing active is left, and the notes go without effect.
TEST_F(LeftFoldersTest, goBeforeWhatIsInThem) {
    giveUp({d_, sub_, old_});
    endRun();
    EXPECT_TRUE(active().empty());
}

}  // namespace
}  // namespace zar
