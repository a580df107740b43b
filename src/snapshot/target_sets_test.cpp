/*
 * Tries the choice, the locking and the status check of target sets against a storage plug-in that
 * lives in the test itself. A test fills Script, the code under test reaches the plug-in by its
 * library name, and act answers from Script and notes what it was asked. The fixture joins the
 * two: it points the global script at its own Script before it makes the HdwObject. Set files are
 * written to a TestMachine, where the code finds them as C:\sets.fct.
 */
#include "snapshot/target_sets.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <set>

#include "base/codes.h"
#include "base/current.h"
#include "base/messages/test_messages.h"
#include "base/text/format.h"
#include "platform/processes/libraries.h"
#include "platform/test_machine.h"
#include "snapshot/plugin_records.h"
#include "system/plugins/plugin_description.h"
#include "system/plugins/plugins.h"

namespace zar {
namespace {

// The plug-in of a storage system that does as it is told.
struct Script {
    // Action 8 answers 0 for a pair in here and 1 for one that is not.
    std::set<std::pair<std::u16string, std::u16string>> refuses;  // source, target
    // An action without an entry gets code 0.
    std::map<int, std::uint32_t> codes;                           // of actions
    std::map<std::u16string, std::uint32_t> status;               // of targets
    // What action 1 answers with, null at the end. It is kept here because the plug-in hands out
    // the bare address, which must hold after act has returned.
    std::vector<const SnapVolumeRecord*> copies;
    std::vector<int> asked;
    std::vector<std::uint16_t> flags;
};
// The plug-in's functions are plain functions without a context, so this is how they reach the
// test's Script. It is good as long as the fixture that set it lives.
Script* script = nullptr;

// The caller names Value, and with it how many bytes are read. A copy asks nothing of the
// alignment or the declared type of the block.
template <class Value>
Value get(const void* record, std::size_t at) {
    Value value;
    std::memcpy(&value, static_cast<const char*>(record) + at, sizeof value);
    return value;
}
// The argument's type decides how many bytes change: a std::uint32_t fills four, a pointer its own
// size. The fields beside it stay as they were.
template <class Value>
void put(void* record, std::size_t at, Value value) {
    std::memcpy(static_cast<char*>(record) + at, &value, sizeof value);
}

void describe(const PiQueryAppIn*, PiQueryAppOut* out) {
    std::memset(static_cast<void*>(out), 0, sizeof *out);
    out->type = static_cast<std::uint8_t>(PluginType::hardware);
    out->functionMap = 0x7;
}
std::int16_t begin(const void*, void*) {
    return 0;
}
// The offsets must agree with the blocks that HdwObject hands over. In: 12 the action, 24 the
// list, 32 the flags, 56 the pair to judge. Out: 8 the code, 8208 the copies, 8216 the status,
// 8224 the yes or no. The function itself returns 0 even when the script has an error code for the
// action; that one travels in the block.
std::int16_t act(const void* in, void* out) {
    const int action = get<std::int32_t>(in, 12);
    script->asked.push_back(action);
    script->flags.push_back(get<std::uint16_t>(in, 32));
    const auto code = script->codes.find(action);
    put(out, 8, code == script->codes.end() ? 0U : code->second);
    const auto* const node = get<const SnapVolumeRecord*>(in, 24);
    // The list comes back as an array of its own nodes: for T1, T2 and T3 four entries, the last
    // one null. The next action 1 refills the vector, which ends the use of an address given out
    // before.
    if (action == 1) {
        script->copies.clear();
        for (const SnapVolumeRecord* one = node; one; one = one->next) script->copies.push_back(one);
        script->copies.push_back(nullptr);
        put(out, 8208, script->copies.data());
    }
    // The brackets add an unknown target with 0, the status that ends a check at once. A test has
    // to name the targets that are to have another one.
    if (action == 4) put(out, 8216, script->status[node->targetName]);
    if (action == 8) {
        auto* const pair = get<SnapVolumeRecord*>(in, 56);
        put(out, 8224, script->refuses.contains({pair->sourceName, pair->targetName}) ? 0U : 1U);
        // Written for a refused pair too. For one that is taken the tests expect it as the size
        // "512_Bytes".
        pair->cacheSize = 512;
    }
    return 0;
}

// The names are what the plug-in is looked up by, so they have to stay as the interface spells
// them.
const LibraryFunction functions[] = {exported("piQueryApp", describe), exported("piHdwInit", begin),
                                     exported("piHdwPerformAction", act)};

class TargetSetsTest : public testing::Test {
protected:
    // The order counts: script is set and the library is in the table before the HdwObject is
    // made, as that is when the plug-in gets called.
    TargetSetsTest() {
        script = &script_;
        EXPECT_TRUE(table_.add(u"C:\\piStorage.dll"));
        Rc rc;
        storage_ = pnew_HdwObject(rc, "", nullptr, 0);
        EXPECT_TRUE(storage_) << rc.number();
    }

    // The pairs as "source>target", or why there are none.
    std::string match(const CLunGroup& source, CLunGroup& target) {
        SnapVolumeList pairs;
        bool matched = false;
        const LsmResult result =
            TargetSets(*storage_).lsmIsDataContainerMatching(source, target, pairs, matched);
        // The number tells a plain mismatch, "none 0", from a failure such as "none 121". A match
        // leaves the result out.
        std::string text = matched ? "" : "none " + std::to_string(static_cast<int>(result));
        for (const krvSnapVolumeList_t& pair : pairs)
            text += toUtf8(pair.sourceName) + ">" + toUtf8(pair.targetName) + " ";
        return text;
    }

    TestMachine machine_;
    TestMessages messages_;
    PluginTable table_;
    Present<PluginTable> present_{table_};
    LibraryInPlace library_{u"piStorage.dll", functions};
    Script script_;
    // Last, so that it goes first, while the library, the table and the script that it was made
    // with are still there.
    std::unique_ptr<HdwObject> storage_;
};

TEST_F(TargetSetsTest, eachVolumeGetsOneThatCanTakeIt) {
    const CLunGroup source{u"source", {{u"a"}, {u"b"}}};
    CLunGroup target{u"1", {{u"T1"}, {u"T2"}}};
    EXPECT_EQ(match(source, target), "a>T1 b>T2 ");
    EXPECT_EQ(target.luns[0].size, u"512_Bytes");
    // Now a has to pass over T1 and take T2, which leaves T1 for b.
    script_.refuses = {{u"a", u"T1"}};
    EXPECT_EQ(match(source, target), "a>T2 b>T1 ");
    script_.refuses = {{u"a", u"T1"}, {u"a", u"T2"}};
    EXPECT_EQ(match(source, target), "none 121");

    // What they had last time comes first; what another one had is not for them.
    script_.refuses.clear();
    const auto had = [](std::u16string of, std::u16string volume) {
        krvSnapVolumeList_t pair;
        pair.sourceName = std::move(of);
        pair.targetName = std::move(volume);
        return pair;
    };
    target.matchingList = {had(u"a", u"T2"), had(u"b", u"T1")};
    EXPECT_EQ(match(source, target), "a>T2 b>T1 ");
    // T2 was c's and c is not in the source, so T1 is all that a and b have between them: one goes
    // without, and the answer is 121.
    target.matchingList = {had(u"c", u"T2")};
    EXPECT_EQ(match(source, target), "none 121");

    CLunGroup larger{u"2", {{u"T1"}, {u"T2"}, {u"T3"}}};
    script_.asked.clear();
    EXPECT_EQ(match(source, larger), "none 0");
    // Two volumes against three: action 10 is asked, but no pair is put to the plug-in with action
    // 8.
    EXPECT_EQ(script_.asked, std::vector<int>{10});
    script_.codes = {{8, 6000}};
    EXPECT_EQ(match(source, target), "none 121");
    // An error of action 10 gives another result, 115, than a volume that finds no target, 121.
    script_.codes = {{10, 6000}};
    EXPECT_EQ(match(source, target), "none 115");
}

// A set's id is what follows the prefix, NIGHT_3 giving "3". Set 1 is in use and set 2 has T2,
// which the plug-in refuses for a; that refusal must not end the search, so set 3 is found.
TEST_F(TargetSetsTest, theFirstFreeSetThatFitsIsTaken) {
    machine_.write("sets.fct",
                   ">>> NIGHT_1\nTARGET_VOLUME T1 P1\n<<< NIGHT_1\n"
                   ">>> NIGHT_2\nTARGET_VOLUME T2\nOTHER T9\n<<< NIGHT_2\n"
                   ">>> NIGHT_3\nTARGET_VOLUME T3\n<<< NIGHT_3\n");
    std::vector<CLunGroup> sets;
    ASSERT_EQ(getFctDataContainers(u"C:\\sets.fct", u"NIGHT_", sets), LsmResult::ok);
    ASSERT_EQ(sets.size(), 3u);
    EXPECT_EQ(sets[0].luns[0].pairId, u"P1");
    sets[0].inUse = true;
    script_.refuses = {{u"a", u"T2"}};
    CLunGroup* found = nullptr;
    EXPECT_EQ(TargetSets(*storage_).lsmFindDataContainer({u"source", {{u"a"}}}, sets, found), LsmResult::ok);
    // The result points into the vector itself, so the vector must not grow or shrink while it is
    // used.
    ASSERT_EQ(found, &sets[2]);
    EXPECT_EQ(found->id, u"3");
    EXPECT_EQ(found->matchingList[0].targetName, u"T3");

    // Lines other than TARGET_VOLUME add no volume, so this set counts as empty.
    machine_.write("sets.fct", ">>> NIGHT_1\nOTHER T9\n<<< NIGHT_1\n");
    EXPECT_EQ(getFctDataContainers(u"C:\\sets.fct", u"NIGHT_", sets), LsmResult::emptySet);
}

// Two objects on one directory stand for two programs. What one locks or releases the other has to
// see at its next call, without a new lsmInitialize.
TEST_F(TargetSetsTest, aRepositoryKnowsWhichAreInUse) {
    machine_.write(
        "sets.fct",
        ">>> NIGHT_1\nTARGET_VOLUME T1\n<<< NIGHT_1\n>>> NIGHT_2\nTARGET_VOLUME T2\n<<< NIGHT_2\n");
    using enum TargetSetRepository::State;
    TargetSetRepository sets, others;
    CLunGroup set, other;
    EXPECT_EQ(sets.lsmGetDataContainer(available, set), LsmResult::notBegun);
    EXPECT_EQ(sets.lsmInitialize(u"C:\\sets", nullptr, u"C:\\sets.fct", u"NIGHT_"), LsmResult::noPlugin);
    for (TargetSetRepository* one : {&sets, &others})
        ASSERT_EQ(one->lsmInitialize(u"C:\\sets", storage_.get(), u"C:\\sets.fct", u"NIGHT_"), LsmResult::ok);
    EXPECT_EQ(sets.lsmGetDataContainer(inUse, set), LsmResult::notThere);
    ASSERT_EQ(sets.lsmFindDataContainer({u"source", {{u"a"}}}, set), LsmResult::ok);
    EXPECT_EQ(set.id, u"1");
    ASSERT_EQ(sets.lsmLockDataContainer(set), LsmResult::ok);

    ASSERT_EQ(others.lsmGetDataContainer(inUse, other), LsmResult::ok);
    EXPECT_EQ(other.id, u"1");
    // The pairs were found by the first object; the second can know them from the repository
    // alone.
    ASSERT_EQ(other.matchingList.size(), 1u);
    EXPECT_EQ(other.matchingList[0].targetName, u"T1");
    ASSERT_EQ(others.lsmFindDataContainer({u"source", {{u"b"}}}, other), LsmResult::ok);
    EXPECT_EQ(other.id, u"2");
    ASSERT_EQ(others.lsmLockDataContainer(other), LsmResult::ok);
    // Set 1 is locked by the one and set 2 by the other, so nothing is left for b.
    EXPECT_EQ(others.lsmFindDataContainer({u"source", {{u"b"}}}, other), LsmResult::notThere);

    ASSERT_EQ(sets.lsmReleaseDataContainer(set), LsmResult::ok);
    ASSERT_EQ(others.lsmGetDataContainer(available, other), LsmResult::ok);
    EXPECT_EQ(other.id, u"1");
    // The plug-in was not asked about the copies here, so the release drops the pairs along with
    // the lock.
    EXPECT_TRUE(other.matchingList.empty());
}

TEST_F(TargetSetsTest, theStateOfCopiesIsThatOfTheFirstThatIsNotDone) {
    SnapVolumeList copies(3);
    for (std::size_t i = 0; i < 3; ++i) copies[i].targetName = formatText(u"T%d", i + 1);
    // Shows in the flags below: the second copy is asked about with 3, its neighbours with 1.
    copies[1].value16 = 1;
    TargetSets sets(*storage_);
    // A value that no copy has, so that a status left untouched would be noticed.
    std::uint32_t status = 7;
    script_.status = {{u"T1", 2}, {u"T2", 3}, {u"T3", 4}};
    script_.codes = {{1, 6117}};  // there are results all the same
    EXPECT_EQ(sets.lsmCheckSnapStatus(copies, TargetSets::Check::all, status), Rc());
    EXPECT_EQ(status, 4u);
    EXPECT_EQ(script_.flags, (std::vector<std::uint16_t>{3, 1, 3, 1}));
    script_.status[u"T2"] = 0;
    script_.asked.clear();
    EXPECT_EQ(sets.lsmCheckSnapStatus(copies, TargetSets::Check::some, status), Rc());
    EXPECT_EQ(status, 0u);
    // T2 answers 0, so T3 is not asked about and the 0 stands.
    EXPECT_EQ(script_.asked, (std::vector<int>{1, 4, 4}));
    // Replaces the whole map, so action 1 is back to code 0. An error of action 4, unlike the one
    // of action 1 above, becomes the result.
    script_.codes = {{4, 6000}};
    EXPECT_EQ(sets.lsmCheckSnapStatus(copies, TargetSets::Check::all, status), Rc(6000));
    EXPECT_EQ(sets.lsmCheckSnapStatus({}, TargetSets::Check::all, status), rc::invalidParameter);
}

}  // namespace
}  // namespace zar
