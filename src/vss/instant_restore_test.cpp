/*
 * Checks the version comparison for the two providers and the translation of their answers into
 * return codes. The first test describes one provider at a time in a file of the test machine and
 * asks for its level. The second runs without providers first, then puts scripted ones in place,
 * changes their answers from case to case and reads back what they recorded as reverted.
 */
#include "vss/instant_restore.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "base/current.h"
#include "base/messages/test_messages.h"
#include "base/trace/trace.h"
#include "platform/test_machine.h"
#include "vss/test_storage.h"

namespace zar {
namespace {

TEST(InstantRestore, knowsWhatAProviderCanDo) {
    const TestMachine machine;
    const std::string folder = machine.machine().file("outside");
    std::filesystem::create_directories(folder);
    struct {
        const char *provider, *version;
        Rc (*check)(std::uint32_t&);
        std::uint32_t level;
    } const cases[] = {
        {"OKV Cadrelle Volume Shadow Copy Service Hardware Provider", "4.0.1.7", vssCheckOKVVssProvVersion,
         1},
        {"OKV Cadrelle Volume Shadow Copy Service Hardware Provider", "4.1", vssCheckOKVVssProvVersion, 2},
        {"OKV Cadrelle Volume Shadow Copy Service Hardware Provider", "3.9", vssCheckOKVVssProvVersion, 0},
        {"OKV ZYL VSS HW Provider", "2.2.2", vssCheckZylVssProvVersion, 1},
        {"OKV ZYL VSS HW Provider", "2.2.1", vssCheckZylVssProvVersion, 0},
        {"OKV ZYL VSS HW Provider", "2.3.0", vssCheckZylVssProvVersion, 2},
        {"OKV ZYL VSS HW Provider", "2.1.5", vssCheckZylVssProvVersion, 0},
        {"OKV ZYL VSS HW Provider", "3.0.0", vssCheckZylVssProvVersion, 2},
        {"Another", "9.9", vssCheckZylVssProvVersion, 7},
    };
    for (const auto& c : cases) {
        std::ofstream(folder + "/provider")
            << "provider " << c.provider << "\ntype hardware\nversion " << c.version << "\n";
        // 7 is none of the levels 0 to 2, so the provider "Another" shows that a check leaves the
        // value alone when it finds nothing.
        std::uint32_t level = 7;
        EXPECT_EQ(c.check(level), Rc());
        EXPECT_EQ(level, c.level) << c.provider << " " << c.version;
    }
}

TEST(InstantRestore, aFailureNeverLooksLikeSuccess) {
    const TestMachine machine;
    const TestMessages messages;
    const std::vector<LunPair> pairs = {{u"T1", u"a"}, {u"", u"b"}, {u"T2", u"c"}};
    EXPECT_EQ(vssOKVSnapRestore(pairs, RevertStep::revert), Rc(115));
    EXPECT_EQ(vssZYLSnapRestore(pairs), Rc(115));

    ScriptedProviders storage;
    const Present<StorageProviders> present(storage);
    // The step decides what an answer means: 100 is 6052 for a revert but 6128 for a verify, and
    // 300 is the other way round. Of these answers only 0 is a success.
    struct {
        HRESULT answer;
        int reverted, verified;
    } const cases[] = {{0, 0, 0},         {50, 6052, 6052},  {100, 6052, 6128},
                       {300, 6128, 6052}, {301, 6128, 6052}, {715, 6111, 6111},
                       {721, 6052, 682},  {800, 6052, 6128}, {E_UNEXPECTED, 6052, 6052}};
    for (const auto& c : cases) {
        storage.answer = c.answer;
        EXPECT_EQ(vssOKVSnapRestore(pairs, RevertStep::revert), Rc(c.reverted)) << c.answer;
        EXPECT_EQ(vssOKVSnapRestore(pairs, RevertStep::verify), Rc(c.verified)) << c.answer;
    }
    // With the answer back at 0, the 6052 can only stem from `begins`.
    storage.begins = 50;
    storage.answer = 0;
    EXPECT_EQ(vssOKVSnapRestore(pairs, RevertStep::revert), Rc(6052));
    EXPECT_EQ(vssZYLSnapRestore(pairs), Rc(6052));

    // What follows a failure stays as it is.
    storage.begins = 0;
    storage.reverted.clear();
    EXPECT_EQ(vssZYLSnapRestore(pairs), Rc());
    // The pair with the empty target has left no entry.
    EXPECT_EQ(storage.reverted, (std::vector<std::u16string>{u"T1", u"T2"}));
    storage.answer = E_UNEXPECTED;
    EXPECT_EQ(vssZYLSnapRestore(pairs), Rc(6052));
    // Two entries are from the run before; the third is T1, whose failure ends this run before T2.
    EXPECT_EQ(storage.reverted.size(), 3u);
}

}  // namespace
}  // namespace zar
