/*
 * Writes a small document for each case, reads it back through vmAppParseVMInfo, and checks that
 * the status sentences and the list of protectable databases agree about its single database.
 */
#include "vm/model/application_info.h"

#include <gtest/gtest.h>

#include "platform/test_machine.h"

namespace zar {
namespace {

// The path is the same for all, so its "D:\" gets into a sentence only when the place is
// "Unknown".
std::string file(const char* type, const char* style, const char* place, const char* excluded = "") {
    return std::string("<APPDB_PATH><path>D:\\data\\f.mdf</path><diskType>") + type +
           "</diskType><partStyle>" + style + "</partStyle><mountPoint>" + place +
           "</mountPoint><excludedDisk>" + excluded + "</excludedDisk></APPDB_PATH>";
}

TEST(ApplicationInfo, saysWhichDatabasesCanComeBackAndWhyOthersCannot) {
    // An empty state or exclusion mark is read as "0", so the first case counts as healthy.
    struct {
        const char* state;
        std::string files;
        const char* why;  // "": they can
    } const cases[] = {
        {"", file("Basic", "MBR", "D:\\"), ""},
        {"0", "", ""},
        {"1", file("Basic", "MBR", "D:\\"), "dismounted database orders"},
        {"2", "", "unhealthy database orders"},
        {"3", "", "database in unknown state orders"},
        {"0", file("Basic", "MBR", "D:\\") + file("Basic", "GPT", "Unknown"),
         "database orders on Basic disk D:\\"},
        {"0", file("Dynamic", "MBR", "E:\\"), "database orders on Dynamic disk E:\\"},
        {"0", file("Basic", "MBR", "E:\\", "2"), "database orders on volume E:\\ is excluded by user"},
    };
    const TestMachine machine;
    for (const auto& c : cases) {
        machine.write("info.xml",
                      std::string("<VMname><name>web and more</name><APPServerInstance><name>SQL 1</name>"
                                  "<APPDB><name>orders</name><state>") +
                          c.state + "</state>" + c.files + "</APPDB></APPServerInstance></VMname>");
        VmApplicationInfo info;
        ASSERT_TRUE(vmAppParseVMInfo(u"C:\\info.xml", info).ok()) << c.why;
        // The document says "web and more"; the reader keeps the first word.
        EXPECT_EQ(info.machine, "web");
        const std::vector<std::string> texts = vmAppBuildDatabaseStatusText(info.servers.at(0));
        EXPECT_EQ(texts.empty() ? "" : texts[0], c.why);
        // An empty reason expects one protectable database, and a given reason expects none.
        EXPECT_EQ(vmAppGetProtectableDatabases(info.servers[0]).size(), *c.why ? 0u : 1u) << c.why;
    }
}

}  // namespace
}  // namespace zar
