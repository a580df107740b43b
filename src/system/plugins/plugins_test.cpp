/*
 * Checks the plug-in table against made-up libraries whose exports are plain functions defined
 * here. The query functions describe the plug-ins, begin and refuse play the initialise function,
 * and end counts terminations. The tests point ZAR_DIR at a folder of the test machine, where
 * empty files supply the names for the scan while LibraryInPlace supplies the exports. The last
 * test looks only at the folders that would be searched.
 */
#include "system/plugins/plugins.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <algorithm>
#include <filesystem>

#include "base/files/files.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "system/plugins/plugin_description.h"

namespace zar {
namespace {

// Lengths include the final zero, as 9 for the eight characters of "A sample". Sublevel and suffix
// are filled for every release, so a text without them shows that the table ignored them.
void describe(PiQueryAppOut* out, const char16_t* name, PluginType type, std::uint16_t release) {
    std::copy_n(name, std::char_traits<char16_t>::length(name) + 1, out->name);
    std::copy_n(u"", 1, out->libraryName);
    std::copy_n(u"A sample", 9, out->description);
    out->type = static_cast<std::uint8_t>(type);
    out->version = 5;
    out->release = release;
    out->level = 1;
    out->functionMap = 0x7;
    out->provider = nullptr;
    out->subLevel = 4;
    std::copy_n(u"beta", 5, out->versionSuffix);
}
// 5.2 is the last release below the limit for sublevels, and queryNew's 5.3 the first with one.
void queryOld(const PiQueryAppIn*, PiQueryAppOut* out) {
    describe(out, u"copies", PluginType::hardware, 2);
}
void queryNew(const PiQueryAppIn*, PiQueryAppOut* out) {
    describe(out, u"space", PluginType::hsm, 3);
}
void queryFiler(const PiQueryAppIn*, PiQueryAppOut* out) {
    describe(out, u"filer", PluginType::nas, 3);
}
std::int16_t refuse(const void*, void*) {
    return 7;
}
std::int16_t begin(const void*, void*) {
    return 0;
}
// Shared by all libraries that export end, so a test sets it to 0 before it counts.
int ended = 0;
void end() {
    ++ended;
}

TEST(Plugins, areThoseOfTheInstallation) {
    TestMachine machine;
    // piNothing.dll fits the pattern but gets no exports, so add turns it down.
    for (const char* name : {"piNew.dll", "piOld.dll", "piNothing.dll", "other.dll"})
        machine.write(std::string("zar/plugins/") + name, "");
    const LibraryFunction ofOld[] = {exported("piQueryApp", queryOld), exported("piHdwInit", begin),
                                     exported("piTerminate", end)};
    const LibraryFunction ofNew[] = {exported("piQueryApp", queryNew), exported("piHsmBaInit", refuse),
                                     exported("piTerminate", end)};
    // other.dll has the exports of a working plug-in, so only its name keeps it out of the table.
    const LibraryInPlace old(u"piOld.dll", ofOld), next(u"piNew.dll", ofNew), other(u"other.dll", ofNew);
    setenv("ZAR_DIR", machine.linuxPath("zar").c_str(), 1);
    ended = 0;
    {
        // Lives in a block of its own, so that its destructor has run before the terminations are
        // counted.
        PluginTable table;
        EXPECT_EQ(piListPlugins(table, false), u"No plug-ins currently installed.\n\n");
        table.piCreateTable();
        // Sorted by path, piNew.dll comes first and gets 1313; piNothing.dll takes no id, so
        // piOld.dll gets 1314.
        EXPECT_EQ(table.piFindPluginsByType(PluginType::any), (std::vector<std::uint16_t>{1313, 1314}));
        EXPECT_EQ(table.piFindPluginsByType(PluginType::hsm, 0x3), std::vector<std::uint16_t>{1313});
        EXPECT_TRUE(table.piFindPluginsByType(PluginType::hsm, 0x8).empty());
        const std::u16string text = piListPlugins(table, true);
        // The two versions lie on either side of the sublevel limit. Neither hardware nor hsm has
        // a server level, hence none. The return code lacks 0x because printf's # adds no prefix
        // to zero.
        for (const std::u16string_view part :
             {u"plug-in ver. : 5.2.1\n", u"plug-in ver. : 5.3.1.4 beta\n", u"plug-in type : HDW\n",
              u"Plug-in directory search path       : /", u"Supported plug-in type/server level : none\n",
              u"Return code from piTable creation   : 00000000\n"})
            EXPECT_NE(text.find(part), text.npos) << toUtf8(part) << toUtf8(text);

        Rc rc;
        const auto copies = table.new_PiObj(1314, nullptr, nullptr, rc);
        ASSERT_TRUE(copies);
        EXPECT_FALSE(copies->functions[2]);  // piHdwOpen is missing
        // refuse returns 7, which comes back as the code, and the entry isn't marked as
        // initialised.
        EXPECT_FALSE(table.new_PiObj(1313, nullptr, nullptr, rc));
        EXPECT_EQ(rc, Rc(7));
        // 1312 lies just below the first id.
        EXPECT_FALSE(table.new_PiObj(1312, nullptr, nullptr, rc));
        EXPECT_EQ(rc, Rc(4004));
    }
    EXPECT_EQ(ended, 1);  // only what had begun
    unsetenv("ZAR_DIR");
}

TEST(Plugins, saysWhatServersTheyNeedAndWhyNoneWereFound) {
    TestMachine machine;
    // The folder exists but holds no pi*.dll, which gives the status for missing libraries rather
    // than for a missing folder.
    machine.write("zar/plugins/other.dll", "");
    setenv("ZAR_DIR", machine.linuxPath("zar").c_str(), 1);
    const LibraryFunction ofFiler[] = {exported("piQueryApp", queryFiler)};
    const LibraryInPlace filer(u"piFiler.dll", ofFiler);
    PluginTable table;
    table.piCreateTable();
    // Adding by hand leaves the status of the scan alone, so the listing below shows both a
    // plug-in and the failure.
    ASSERT_TRUE(table.add(u"piFiler.dll"));  // as the programs add their own
    PluginTable::LevelTable levels;
    levels.fill(255);
    // 8 is the number of the nas type; its level 22 appears in the listing as 0x00000016.
    levels[8] = 22;
    EXPECT_EQ(table.piGetListInfo(), levels);
    const std::u16string text = piListPlugins(table, true);
    for (const std::u16string_view part : {u"Supported plug-in type/server level : 0x08, 0x00000016\n",
                                           u"Return code from piTable creation   : 0xc1020000\n"})
        EXPECT_NE(text.find(part), text.npos) << toUtf8(part) << toUtf8(text);
    unsetenv("ZAR_DIR");
}

// Whoever runs a program in a folder of somebody else's does not run that person's code.
TEST(Plugins, comeFromNoFolderThatHappensToBeTheCurrentOne) {
    TestMachine machine;
    machine.write("plugins/piOther.dll", "");
    const std::filesystem::path before = std::filesystem::current_path();
    std::filesystem::current_path(machine.folder());
    const std::vector<std::u16string> directories = PluginTable::psGetPluginDir();
    // Restored before the checks, so that paths are tested from the usual folder and later tests
    // start there too.
    std::filesystem::current_path(before);
    for (const std::u16string& directory : directories)
        EXPECT_FALSE(psFileExists(directory + u"\\piOther.dll")) << toUtf8(directory);
}

}  // namespace
}  // namespace zar
