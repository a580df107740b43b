/*
 * Checks the planning functions that decide which local versions and snapshot sets go, on records
 * built in memory. One test draws thousands of random states, works out for each container whether
 * it must stay, compares that with the plan, then carries the plan out and expects the next one to
 * be empty. The others are small fixed cases for expiry by count and age, unfinished copies, room
 * for a new version, cluster disks and capacity.
 */
#include "versions/plan.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "base/text/format.h"
#include "versions/capacity.h"

namespace zar {
namespace {

using enum LmProperty;

CDataContainer version(int number, std::u16string set, std::u16string date = u"20261201000000") {
    CDataContainer container(formatText(u"FSSNAPDC_%d", number), {});
    container.setProperty(LM_SNAPSHOTSET_ID, std::move(set));
    container.setProperty(LM_BACKUP_DATE, std::move(date));
    return container;
}

template <class List, class One>
bool has(const List& list, const One& one) {
    return std::ranges::find(list, one) != list.end();
}

// Whatever state a machine may be in, these hold. The seed is told when one does not.
TEST(LocalPlan, neverDeletesWhatIsNeeded) {
    // std::mt19937 gives the same numbers for the same seed with every standard library, so the
    // printed seed is enough to replay a state.
    for (unsigned seed = 0; seed < 20000; ++seed) {
        std::mt19937 random(seed);
        const auto chance = [&](unsigned one) { return random() % one == 0; };
        LocalState state;
        state.snapshots.emplace();
        ServerAnswer& server = state.server.emplace_back();
        for (int set = 0; set < 4; ++set)
            if (!chance(5))
                state.snapshots->push_back({formatText(u"%d", set), !chance(6), !chance(4), chance(4)});
        for (int number = 1; number <= 5; ++number) {
            if (chance(3)) continue;
            CDataContainer container = version(number, formatText(u"%d", random() % 4));
            if (chance(5)) container.setProperty(LM_EXPIRE_MARK, u"EXPIRE");
            if (chance(8)) container.setProperty(LM_DC_STATE, u"0");
            if (chance(2)) server.asked.insert(container.versionName());
            if (!chance(3) && server.asked.contains(container.versionName()))
                server.there.insert(container.versionName());
            state.containers.push_back(std::move(container));
        }
        const LocalPlan plan = planReconcile(state);

        for (const CDataContainer& container : state.containers) {
            const std::u16string& set = container.getProperty(LM_SNAPSHOTSET_ID);
            const bool goes = has(plan.containers, container.getDcId());
            const auto found = std::ranges::find(*state.snapshots, set, &KeptSnapshots::setId);
            const bool whole = found != state.snapshots->end() && found->complete;
            const bool asked = server.asked.contains(container.versionName());
            // A missing name counts only when the version was asked about and the server knows at
            // least one: asked {1, 2} with there {2} makes 1 unknown, while an empty `there`
            // leaves both known.
            const bool known =
                !asked || server.there.empty() || server.there.contains(container.versionName());
            // A container that isn't in use must stay out of the plan whatever its set or mark
            // says. One in use stays only if it is unmarked, its set is complete and the server's
            // answer doesn't speak against it.
            const bool wanted =
                !container.isInUse() || (!container.has(LM_EXPIRE_MARK, u"EXPIRE") && whole && known);
            ASSERT_EQ(goes, !wanted) << seed;
            // Containers share sets, so a set must stay as long as one of its containers does,
            // even when another one goes.
            if (!goes) {
                ASSERT_FALSE(has(plan.snapshotSets, set)) << seed;
            }
        }
        for (const KeptSnapshots& set : *state.snapshots) {
            const auto of = [&](const CDataContainer& c) { return c.has(LM_SNAPSHOTSET_ID, set.setId); };
            const bool used = std::ranges::any_of(state.containers, of);
            // Nobody knows what these are for: a person may.
            if (!used && (set.registered || set.inUse)) {
                ASSERT_FALSE(has(plan.snapshotSets, set.setId)) << seed;
            }
        }
        // Carried out, it leaves nothing to do.
        std::erase_if(state.containers, [&](const auto& c) { return has(plan.containers, c.getDcId()); });
        std::erase_if(*state.snapshots, [&](const auto& s) { return has(plan.snapshotSets, s.setId); });
        // With the answers left in, a server that has none of the versions would get them listed
        // as unknown again, and the plan would not equal an empty one.
        state.server.clear();
        ASSERT_EQ(planReconcile(state), LocalPlan()) << seed;
    }
}

// One that was made anew, or another one, has no say about versions.
TEST(LocalPlan, keepsVersionsThatAServerHasLost) {
    LocalState state{{version(1, u"a"), version(2, u"a")}, std::vector<KeptSnapshots>{{u"a"}}};
    ServerAnswer& server = state.server.emplace_back();
    for (const CDataContainer& one : state.containers) server.asked.insert(one.versionName());
    LocalPlan plan = planReconcile(state);
    EXPECT_EQ(plan.containers, std::vector<std::u16string>());
    EXPECT_EQ(plan.unknown, (std::vector<std::u16string>{u"FSSNAPDC_1", u"FSSNAPDC_2"}));
    // As soon as the server has one of the two, its answer counts: version 2 is there, so the lack
    // of version 1 means something and it is planned for removal.
    server.there.insert(state.containers[1].versionName());
    plan = planReconcile(state);
    EXPECT_EQ(plan.containers, std::vector<std::u16string>{u"FSSNAPDC_1"});
    EXPECT_EQ(plan.unknown, std::vector<std::u16string>());
    // It was put back from a copy that is older than the version.
    state.containers[0].setProperty(LM_SERVER_OBJECT, u"8");
    // Version 1 has object 8 while the newest that the server has is 7, so its absence proves
    // nothing: it is listed as unknown and not removed.
    server.newest = 7;
    plan = planReconcile(state);
    EXPECT_EQ(plan.containers, std::vector<std::u16string>());
    EXPECT_EQ(plan.unknown, std::vector<std::u16string>{u"FSSNAPDC_1"});
}

TEST(LocalPlan, concludesNothingFromWhatItCouldNotAsk) {
    LocalState state;
    state.containers = {version(1, u"a"), version(2, u"b")};
    state.containers[0].setProperty(LM_EXPIRE_MARK, u"EXPIRE");
    // `snapshots` holds no value here, which differs from an empty list: even the version marked
    // EXPIRE stays out of the plan.
    EXPECT_EQ(planReconcile(state), LocalPlan());
}

TEST(LocalPlan, theOldestVersionsExpire) {
    // Versions 3 and 5 have no full date and are neither counted nor expired. That leaves 2, 4 and
    // 1 from old to new: a limit of 3 drops none, 2 drops version 2, and 1 drops 2 and 4.
    const std::vector<CDataContainer> all = {
        version(3, u"c", u""),
        version(5, u"e", u"2026"),
        version(2, u"b", u"20261201000000"),
        version(4, u"d", u"20261203000000"),
        version(1, u"a", u"20261204000000"),
    };
    using Ids = std::vector<std::u16string>;
    // Seen from this day, a limit of 21 days takes version 2 of 1 December but not version 4 of 3
    // December; 0 days takes both and still leaves the newest.
    const dsDate today(2026, 12, 24);
    struct {
        LocalPolicy policy;
        Ids expired;
    } const cases[] = {
        {{3, {}}, {}},
        {{2, {}}, {u"FSSNAPDC_2"}},
        {{1, {}}, {u"FSSNAPDC_2", u"FSSNAPDC_4"}},
        {{0, {}}, {u"FSSNAPDC_2", u"FSSNAPDC_4"}},  // the newest stays
        {{9, 21}, {u"FSSNAPDC_2"}},
        {{9, 0}, {u"FSSNAPDC_2", u"FSSNAPDC_4"}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(planExpiry(all, c.policy, all[0], today), c.expired) << c.policy.versions;

    // Within one second the one that came last is the newest.
    const std::vector<CDataContainer> fast = {version(2, u"a"), version(3, u"b"), version(1, u"c")};
    // The dates are equal, and the number doesn't decide either: version 1 stands last in the list
    // and is kept.
    EXPECT_EQ(planExpiry(fast, {1, {}}, fast[2], today), (Ids{u"FSSNAPDC_2", u"FSSNAPDC_3"}));

    // So it is when the clock had jumped, by which none has got older.
    for (const std::u16string_view before : {u"20280101000000", u"20160101000000", u"20261224030000"}) {
        // The middle date lies ahead, far back, or after that of its successor. Version 1 goes
        // when only two are kept; with three kept nothing goes, so a date in 2016 doesn't make
        // version 2 too old for a limit of 3 days.
        const std::vector<CDataContainer> jumped = {version(1, u"a", u"20261223000000"),
                                                    version(2, u"b", std::u16string(before)),
                                                    version(3, u"c", u"20261224010000")};
        EXPECT_EQ(planExpiry(jumped, {2, 3}, jumped[2], today), Ids{u"FSSNAPDC_1"});
        EXPECT_EQ(planExpiry(jumped, {3, 3}, jumped[2], today), Ids());
    }

    std::vector<CDataContainer> seen = all;
    seen[2].setProperty(LM_EXPOSED_NAME, u"C:\\then");
    seen[3].setProperty(LM_FOLDER, u"\\other");
    // A limit of 1 dropped versions 2 and 4 above. Now 2 is exposed and 4 is of another folder, so
    // neither may go.
    EXPECT_EQ(planExpiry(seen, {1, {}}, all[0], today), Ids());
}

// A storage system has a week to complete a copy.
TEST(LocalPlan, aVersionThatIsStillCopiedIsNotGivenUp) {
    const dsDate today(2026, 12, 24);
    std::vector<CDataContainer> all = {
        version(1, u"a", u"20261216000000"), version(2, u"b", u"20261218000000"),
        version(3, u"c", u"20261220000000"), version(4, u"d", u"20261224000000")};
    const auto first = [](const std::vector<std::u16string>& ids) { return ids.size() == 1 ? ids[0] : u""; };
    const auto inTheWay = [&] {
        const CDataContainer* const one = versionInTheWay(all, {3, {}}, all[0], today);
        return one ? one->getDcId() : std::u16string();
    };
    for (CDataContainer& one : all) one.setProperty(LM_COPY_STATE, std::u16string(copyStillMade));
    // Version 1 is 8 days old and past the week, so its unfinished copy no longer keeps it;
    // version 2 is only 6 days old.
    EXPECT_EQ(first(planExpiry(all, {3, {}}, all[0], today)), u"FSSNAPDC_1");  // it had more
    EXPECT_EQ(inTheWay(), u"");
    all.erase(all.begin());
    EXPECT_EQ(inTheWay(), u"FSSNAPDC_3");
    EXPECT_EQ(planExpiry(all, {2, {}}, all[0], today), std::vector<std::u16string>());
    all[1].setProperty(LM_COPY_STATE, {});
    EXPECT_EQ(inTheWay(), u"");
    // Version 3 is finished and goes in place of the older version 2, which is still being copied.
    EXPECT_EQ(first(planExpiry(all, {2, {}}, all[0], today)), u"FSSNAPDC_3");
}

// Where there is no room for one more before an older one has gone.
TEST(LocalPlan, onlyWhatNobodyNeedsMakesRoom) {
    const dsDate today(2026, 12, 24);
    std::vector<CDataContainer> all = {
        version(1, u"a", u"20261201000000"), version(2, u"b", u"20261202000000"),
        version(3, u"c", u"20261203000000"), version(4, u"d", u"20261204000000"),
        version(5, u"a", u"20261201000000"), version(6, u"e", u"20261205000000")};
    all[1].setProperty(LM_EXPOSED_NAME, u"C:\\then");
    all[4].setProperty(LM_FOLDER, u"\\other");  // of the same snapshots
    std::vector<std::u16string> ids;
    for (const CDataContainer* const one : versionsToGiveUp(all, all[0], today))
        ids.push_back(one->getDcId());
    // Version 1 shares set a with version 5 of another folder, so it is no candidate; 2 is
    // exposed, and 6 is the newest. What is left comes oldest first.
    EXPECT_EQ(ids, (std::vector<std::u16string>{u"FSSNAPDC_3", u"FSSNAPDC_4"}));
}

// Nothing is concluded of versions whose disk another node has, and what that one has removed is forgotten.
TEST(LocalPlan, aClustersVersionsWaitForTheirDisk) {
    LocalState state{{version(1, u"a"), version(2, u"b")}, std::vector<KeptSnapshots>(4)};
    for (std::size_t i = 0; i < 4; ++i) (*state.snapshots)[i].setId = formatText(u"%c", 'a' + i);
    for (CDataContainer& one : state.containers) one.setProperty(LM_EXPIRE_MARK, u"EXPIRE");
    (*state.snapshots)[0].away = true;
    (*state.snapshots)[3].gone = true;
    const LocalPlan plan = planReconcile(state);
    // Both versions are marked, but the disk of set a is away, so version 1 waits. Set b goes with
    // version 2, and d is dropped as gone; c has no version and stays.
    EXPECT_EQ(plan.containers, std::vector<std::u16string>{u"FSSNAPDC_2"});
    EXPECT_EQ(plan.snapshotSets, (std::vector<std::u16string>{u"b", u"d"}));
}

// A volume counts once, with the most that it held, and the newest version of a folder tells how many there
// are.
TEST(LocalCapacity, countsEachVolumeOnce) {
    std::vector<CDataContainer> all;
    const auto add = [&](const char16_t* volume, const char16_t* folder, const char16_t* date,
                         std::uint64_t bytes) {
        CDataContainer& one = all.emplace_back(version(static_cast<int>(all.size()) + 1, u"s", date));
        one.setProperty(LM_SOURCE_VOLUME, volume);
        one.setProperty(LM_FOLDER, folder);
        one.setProperty(LM_COPY_TYPE, u"38");
        one.setProperty(LM_FRONTEND_CAPACITY, formatText(u"%llu", bytes));
    };
    constexpr std::uint64_t megabyte = 1 << 20;
    add(u"C:\\srv", u"\\srv\\a", u"20261201000000", 9 * megabyte);
    add(u"C:\\srv", u"\\srv\\a", u"20261202000000", 3 * megabyte);
    add(u"C:\\srv", u"\\srv\\b", u"20261201000000", 5 * megabyte + 1);
    add(u"C:", u"\\etc", u"20261201000000", megabyte - 1);
    add(u"D:", u"", u"20261201000000", 7 * megabyte);
    add(u"D:", u"", u"20261203000000", 7 * megabyte);
    all[4].setProperty(LM_EXPIRE_MARK, u"EXPIRE");
    all[5].setProperty(LM_COPY_TYPE, u"0");  // of an older program: it has no figures
    // This writes the active marks and the counts per folder into the records, so it has to come
    // before capacityOf, which relies on them.
    chooseActive(all);
    EXPECT_EQ(all[1].getProperty(LM_NUM_LOCAL_VERSIONS), u"2");
    EXPECT_EQ(all[0].getProperty(LM_ACTIVE_SNAPSHOT), u"Inactive");
    EXPECT_EQ(capacityOf(all), (LocalCapacity{2, 5, 4, 15}));
}

}  // namespace
}  // namespace zar
