/*
 * Tests the callers of two kinds of plug-in, space managers and storage systems, against small
 * functions that stand in for the plug-ins. These read and write the records at bare offsets with
 * get and put, so they check the places independently of the code under test. Globals carry
 * settings to them and counts or questions back, and a test sets them before it calls. The fixture
 * puts the functions in place as a library and adds it to the present plug-in table.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <span>
#include <thread>

#include "base/current.h"
#include "base/messages/test_messages.h"
#include "platform/registry/registry.h"
#include "platform/test_machine.h"
#include "system/codes.h"
#include "system/plugins/client_util.h"
#include "system/plugins/copy_services.h"
#include "system/plugins/plugin_description.h"
#include "system/plugins/plugins.h"
#include "system/plugins/space_manager.h"

namespace zar {
namespace {

// What beginHsm reports; the tests expect 4 to be accepted and 3 refused.
std::uint16_t clientLevel = 4;
// Counted by the functions below. They keep their values between tests, so a test that reads one
// resets it first.
int begun = 0, registered = 0;

template <PluginType type>
void query(const PiQueryAppIn*, PiQueryAppOut* out) {
    std::memset(static_cast<void*>(out), 0, sizeof *out);
    out->type = static_cast<std::uint8_t>(type);
    out->functionMap = 0x7;
}

// Copied as bytes because places need not be aligned, such as a 64-bit number at 12. The type of
// the value sets the width.
template <class Value>
void put(void* record, std::size_t at, Value value) {
    std::memcpy(static_cast<char*>(record) + at, &value, sizeof value);
}
template <class Value>
Value get(const void* record, std::size_t at) {
    Value value;
    std::memcpy(&value, static_cast<const char*>(record) + at, sizeof value);
    return value;
}

// --- A space manager's ---

std::int16_t beginHsm(const void*, void* out) {
    ++begun;
    put(out, 0, std::uint32_t{1});
    put(out, 4, std::uint16_t{7});
    put(out, 6, std::uint16_t{1});
    put(out, 8, clientLevel);
    return 0;
}
std::int16_t registerHsm(const void*, void*) {
    ++registered;
    return 0;
}
std::int16_t isReadable(const void* in, void* out) {
    put(out, 4, std::uint32_t{std::u16string_view(get<const char16_t*>(in, 4)) == u"stub"});
    return 0;
}
// Fills six numbers from byte 4 on, 10 to 15, so the fifth is 14 and the last 15. The code goes
// back as the return value, and the test expects it unchanged.
std::int16_t serverOf(const void* in, void* out) {
    EXPECT_EQ(get<std::uint32_t>(in, 20), 1u);
    for (std::uint32_t i = 0; i < 6; ++i) put(out, 4 + 4 * i, i + 10);
    return 4012;
}
// Five characters are the name and its zero. After the 1 at 2566 the test expects the index, which
// went in as 3, to be -1.
std::int16_t fileAt(const void* in, void* out) {
    EXPECT_EQ(get<std::int64_t>(in, 12), 3);
    std::copy_n(u"last", 5, reinterpret_cast<char16_t*>(static_cast<char*>(out) + 4));
    put(out, 2566, std::uint32_t{1});
    return 0;
}
std::int16_t noneLeft(const void*, void*) {
    return 0;
}

class Glue : public testing::Test {
protected:
    // The library is put in place only here, so a test can first see what happens without a
    // plug-in. It is declared before the table and so outlives it.
    template <std::size_t size>
    void load(const LibraryFunction (&functions)[size]) {
        library_.emplace(u"piSample.dll", functions);
        ASSERT_TRUE(table_.add(u"C:\\piSample.dll"));
    }

    TestMachine machine_;
    TestMessages messages_;
    std::optional<LibraryInPlace> library_;
    PluginTable table_;
    Present<PluginTable> present_{table_};
};

const LibraryFunction hsm[] = {
    exported("piQueryApp", query<PluginType::hsm>),
    exported("piHsmBaInit", beginHsm),
    exported("piRegister", registerHsm),
    exported("piIsStubReadable", isReadable),
    exported("piQueryKRVInf", serverOf),
    exported("piQueryFileByIndex", fileAt),
    exported("piGetVolumeFileList", noneLeft),
};

TEST_F(Glue, asksASpaceManager) {
    clientLevel = 4;
    begun = registered = 0;
    load(hsm);
    SpaceManager manager;
    EXPECT_TRUE(manager.psIsStubReadable(u"stub", u"C:"));
    EXPECT_FALSE(manager.psIsStubReadable(u"file", u"C:"));
    SpaceManager::ServerObject object;
    EXPECT_EQ(manager.psQueryKRVInf(u"stub", u"fs", &object), Rc(4012));
    EXPECT_EQ(object.words[4], 14u);
    EXPECT_EQ(object.last, 15u);
    std::int64_t index = 3;
    std::u16string name;
    EXPECT_EQ(manager.psGetFileFromTORList(u"fs", index, name), Rc());
    EXPECT_EQ(name, u"last");
    EXPECT_EQ(index, -1);
    EXPECT_EQ(manager.psGetNextTapeMigrFile(u"fs", name), Rc(121));
    // Two threads may register at the same time, yet the plug-in is to be begun and registered
    // with only once; joining first makes the counts final.
    std::thread other([&] { EXPECT_TRUE(manager.psRegisterForWinHSMRecalls()); });
    EXPECT_TRUE(manager.psRegisterForWinHSMRecalls());
    other.join();
    EXPECT_EQ(begun, 1);
    EXPECT_EQ(registered, 1);
}

TEST_F(Glue, asksNoSpaceManagerOfAnotherVersion) {
    SpaceManager without;
    EXPECT_FALSE(without.psIsStubReadable(u"stub", u"C:"));
    EXPECT_TRUE(without.psCleanUpThreadContext());
    EXPECT_FALSE(without.psIsWinHSMInstalled());
    clientLevel = 3;
    begun = 0;
    load(hsm);
    SpaceManager manager;
    EXPECT_FALSE(manager.psIsStubReadable(u"stub", u"C:"));
    EXPECT_FALSE(manager.psRegisterForWinHSMRecalls());
    EXPECT_EQ(manager.psRetrieveFile(u"stub", u"to", 0), Rc(-1));
    EXPECT_EQ(begun, 1);  // never again

    // Its filter works without the plug-in.
    HKEY key = nullptr;
    DWORD error = 0;
    ASSERT_TRUE(
        RegCreatePathEx(HKEY_LOCAL_MACHINE, u"SOFTWARE\\OKV\\VELK\\CurrentVersion\\HsmClient", key, error));
    // The 12 bytes are the five characters of 7.1.3 and the zero, two bytes each.
    ASSERT_TRUE(setRegValue(key, u"PtfLevel", u"7.1.3", REG_SZ, 12, error));
    RegCloseKey(key);
    EXPECT_TRUE(manager.psIsWinHSMInstalled());
}

// --- A storage system's: it answers with what it was asked ---

std::uint32_t answered = 0;

// The 77 is the handle that later questions have to carry at byte 4, where openHardware looks for
// it.
std::int16_t beginHardware(const void* in, void* out) {
    EXPECT_STREQ(static_cast<const char*>(in) + 8, "trace.txt");
    put(out, 4, std::uint32_t{77});
    return 0;
}
// The message goes to 12, right behind the code at 8, which stays 0 and so means success.
std::int16_t openHardware(const void* in, void* out) {
    EXPECT_EQ(get<std::uint32_t>(in, 4), 77u);
    EXPECT_EQ(std::u16string_view(reinterpret_cast<const char16_t*>(static_cast<const char*>(in) + 532)),
              u"sesame");
    std::copy_n(u"welcome", 8, reinterpret_cast<char16_t*>(static_cast<char*>(out) + 12));
    return 0;
}
// Sends an operand back as a result, with 2 added for action 14 to tell the one from the other.
// The results are filled even when the code is an error, so that the test can see them dropped.
std::int16_t act(const void* in, void* out) {
    put(out, 8, answered);
    if (get<std::int32_t>(in, 12) == 9) put(out, 8256, get<std::uint64_t>(in, 64));
    if (get<std::int32_t>(in, 12) == 14) put(out, 8352, get<std::uint64_t>(in, 80) + 2);
    if (get<std::int32_t>(in, 12) == 16) put(out, 8440, get<std::uint64_t>(in, 256));
    return 0;
}

// Every operand in its place and nothing else, and back every result in its.
std::array<std::uint8_t, 272> asked;
std::int16_t echo(const void* in, void* out) {
    std::memcpy(asked.data(), in, asked.size());
    // Everything behind the message is set, the gaps between the results too, so a byte copied
    // beyond the action's row would show. The code stays 0, or no results would be taken.
    std::memset(static_cast<char*>(out) + 8204, 0xFF, 8472 - 8204);
    return 0;
}

TEST_F(Glue, knowsThePlacesOfAllActions) {
    struct {
        int action, form;
        const char* operands;  // offset:bytes, those side by side together
        const char* results;
    } const cases[] = {
        {0, 0, "16:8", ""},
        {1, 0, "24:10 148:2", "8208:8"},
        {2, 0, "24:10 148:2", ""},
        {3, 0, "24:10 148:2", ""},
        {4, 0, "24:10 148:2", "8216:4"},
        {5, 0, "", "8220:4"},
        {6, 0, "40:16", "8224:4"},
        {7, 0, "56:8", "8224:4 8232:16"},
        {8, 0, "24:8 56:8", "8224:4"},
        {9, 0, "64:8", "8248:16"},
        {10, 0, "24:8", ""},
        {11, 0, "72:8", ""},
        {12, 0, "", "8264:8"},
        {13, 0, "24:8", "8272:4"},
        {14, 0, "80:8", "8352:8"},
        {15, 0, "88:8", "8344:8"},
        {16, 1, "96:1 148:2 152:74 228:16 248:8", "8412:1 8416:24 8448:16"},
        {16, 2, "96:1", ""},
        {16, 3, "96:1 104:44", "8360:2 8364:24 8392:16"},
        {16, 4, "96:1 148:2 256:8", "8440:8"},
        {16, 5, "96:1 148:2 264:8", ""},
        {17, 0, "", ""},
    };
    const LibraryFunction hardware[] = {exported("piQueryApp", query<PluginType::hardware>),
                                        exported("piHdwInit", beginHardware),
                                        exported("piHdwPerformAction", echo)};
    load(hardware);
    Rc rc;
    const auto storage = pnew_HdwObject(rc, "trace.txt", nullptr, 0);
    ASSERT_TRUE(storage);
    for (const auto& row : cases) {
        storage->action = row.action;
        std::ranges::fill(storage->results, std::uint8_t{0});
        // With every operand byte set, those that are sent show in asked as bytes other than 0.
        // The form has to be set after the filling, or it would be 255.
        std::ranges::fill(storage->operands, std::uint8_t{0xFF});
        storage->setOperand(96, static_cast<std::uint64_t>(row.form));
        ASSERT_EQ(storage->hdwPerformAction(), Rc());
        std::string operands, results;
        const auto add = [](std::string& list, std::size_t at, std::size_t bytes) {
            list += (list.empty() ? "" : " ") + std::to_string(at) + ":" + std::to_string(bytes);
        };
        const auto addAll = [&](std::string& list, std::span<const std::uint8_t> bytes, std::size_t from) {
            // Goes through the runs of bytes that are not 0: end stops at the first 0 or at the
            // end of the bytes, and the next run is looked for behind it. Fields side by side make
            // one run, so 8 bytes at 24 and 2 at 32 are listed as 24:10.
            for (std::size_t at = 0, end = at; at < bytes.size(); at = end + 1) {
                for (end = at; end < bytes.size() && bytes[end] != 0;) ++end;
                if (end > at) add(list, from + at, end - at);
            }
        };
        // The first 16 bytes hold the handle and the action, among others, but no operands.
        addAll(operands, std::span(asked).subspan(16), 16);
        addAll(results, storage->results, 8208);
        EXPECT_EQ(operands, row.operands) << row.action << ", " << row.form;
        EXPECT_EQ(results, row.results) << row.action << ", " << row.form;
    }
}

TEST_F(Glue, carriesActionsToAStorageSystem) {
    Rc rc;
    EXPECT_FALSE(pnew_HdwObject(rc, "", nullptr, 0));
    EXPECT_EQ(rc, Rc(4004));
    const LibraryFunction hardware[] = {
        exported("piQueryApp", query<PluginType::hardware>), exported("piHdwInit", beginHardware),
        exported("piHdwOpen", openHardware), exported("piHdwPerformAction", act)};
    load(hardware);
    const auto storage = pnew_HdwObject(rc, "trace.txt", nullptr, 0);
    ASSERT_TRUE(storage) << rc.number();
    const std::unique_ptr<SharedUtil> services = newClientUtil();  // as another plug-in fills it
    // The object frees its texts with dsFree, so they are made with StrDup and not given as
    // literals.
    storage->password = services->StrDup(u"sesame");
    // If it were not cut to 256 characters, it would run from 18 over the password at 532, which
    // openHardware compares.
    storage->userName = services->StrDup(std::u16string(1000, u'x').c_str());  // longer than its field
    EXPECT_EQ(storage->hdwOpen(), Rc());
    EXPECT_EQ(std::u16string_view(storage->message), u"welcome");
    storage->volume = u"C:";
    EXPECT_EQ(services->hdwStatus(storage.get()), rc::functionMissing.number());  // which this one lacks
    EXPECT_EQ(services->hdwClose(storage.get()), rc::functionMissing.number());

    const auto perform = [&](int action, std::uint32_t code) {
        answered = code;
        storage->action = action;
        // Cleared so that what an earlier action left cannot pass for a result of this one.
        std::ranges::fill(storage->results, std::uint8_t{0});
        return storage->hdwPerformAction();
    };
    storage->setOperand(64, 5);
    storage->setOperand(80, 7);
    EXPECT_EQ(perform(9, 0), Rc());
    EXPECT_EQ(storage->result(8256), 5u);
    // 6132 is one of the warnings and brings its results; 6133 below is not, and the results stay
    // cleared although act has filled them.
    EXPECT_EQ(perform(9, 6132), Rc(6132));
    EXPECT_EQ(storage->result(8256), 5u);
    EXPECT_EQ(perform(9, 6133), Rc(6133));
    EXPECT_TRUE(std::ranges::all_of(storage->results, [](std::uint8_t byte) { return byte == 0; }));
    // The operand 7 comes back as 9 at 8352 and is handed on to 88.
    EXPECT_EQ(perform(14, 0), Rc());
    EXPECT_EQ(storage->operand(88), 9u);  // what action 15 takes
    storage->setOperand(96, 4);
    storage->setOperand(256, 11);
    EXPECT_EQ(perform(16, 0), Rc());
    EXPECT_EQ(storage->result(8440), 11u);
    // There is no row for 17, so it succeeds and brings no results.
    EXPECT_EQ(perform(17, 0), Rc());
    EXPECT_TRUE(std::ranges::all_of(storage->results, [](std::uint8_t byte) { return byte == 0; }));
}

}  // namespace
}  // namespace zar
