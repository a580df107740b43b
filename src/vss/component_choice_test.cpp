/*
 * Checks the choice of machines against a table of lists, the request string of a component
 * described in a file, and the staging path made from a peer's names. The last two run on a test
 * machine, the first on entries built in memory.
 */
#include "vss/component_choice.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "base/codes.h"
#include "base/messages/test_messages.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

TEST(ComponentChoice, findsMachinesByTheirNames) {
    std::vector<vssQueryEntry> entries;
    const auto add = [&](const char16_t* name, const char16_t* caption, bool selectable) {
        vssQueryEntry& entry = entries.emplace_back();
        entry.componentName = name;
        entry.componentCaption = caption;
        entry.selectable = selectable;
    };
    // Places count from 0, so anna is 1 and "my shop" is 3. Berta, at 2, can't be selected and
    // must count as unknown although the caption matches.
    add(u"Initial Store", u"Initial Store", true);
    add(u"1", u"Online\\anna", true);
    add(u"2", u"Online\\berta", false);
    add(u"3", u"Online\\my shop", true);
    add(u"Host Component", u"Host Component", true);
    using Places = std::vector<std::size_t>;
    struct {
        const char16_t* list;
        Places chosen;
        std::size_t unknown;
    } const cases[] = {
        {u"ANNA", {1}, 0},        {u"*", {1, 3}, 0},          {u"anna,'my shop',anna", {1, 3}, 0},
        {u"berta\tanna", {1}, 1}, {u"Host Component", {}, 1}, {u",'", {}, 0},
    };
    // The last list holds separators alone: it names nothing and still succeeds, unlike the empty
    // list below.
    for (const auto& c : cases) {
        ChosenMachines chosen;
        EXPECT_EQ(vssSelectHyperVMComponents(entries, c.list, chosen), Rc());
        EXPECT_EQ(chosen.entries, c.chosen);
        EXPECT_EQ(chosen.unknown.size(), c.unknown);
    }
    ChosenMachines chosen;
    EXPECT_EQ(vssSelectHyperVMComponents(entries, u"", chosen), rc::invalidParameter);
}

TEST(ComponentChoice, knowsHowAComponentIsAskedFor) {
    const TestMachine machine;
    const TestMessages messages;
    const std::string folder = machine.machine().file("outside");
    std::filesystem::create_directories(folder);
    // This file is what makes the component known to the query.
    std::ofstream(folder + "/shop") << "writer Shop\ncomponent orders\n";
    std::u16string request;
    EXPECT_EQ(vssGetVssRequestStr(u"Orders", request), Rc());
    // The request keeps the spelling of the file, "orders", although "Orders" was asked for.
    EXPECT_EQ(request, u"3|Shop|orders|NULL");
    EXPECT_EQ(vssGetVssRequestStr(u"none", request), Rc(4349));
}

// A peer's name leads nowhere else, and what can't be made ready is a failure.
TEST(ComponentChoice, tellsAnotherMachineWhereDocumentsGo) {
    const TestMachine machine;
    const TestMessages messages;
    VssApplication application;
    EXPECT_EQ(vssQueryApp(u"..\\..\\ANNA", u"SERVER", application), Rc());
    // The backslashes of the node have become underscores, so "..\..\ANNA" is one directory name
    // and can't climb out of the staging directory.
    EXPECT_NE(application.documents.find(u"\\vss_staging\\.._.._ANNA\\SERVER\\"), std::u16string::npos);
    EXPECT_EQ(vssQueryApp(u"", u"SERVER", application), rc::invalidParameter);
}

}  // namespace
}  // namespace zar
