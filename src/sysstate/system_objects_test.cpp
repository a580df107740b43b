#include <gtest/gtest.h>

#include <algorithm>

#include "base/codes.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "sysstate/system_objects.h"

namespace zar {
namespace {

const SystemObject* find(const std::vector<SystemObject>& objects, std::u16string_view keyword) {
    const auto found = std::ranges::find(objects, keyword, &SystemObject::keyword);
    return found == objects.end() ? nullptr : &*found;
}

std::vector<std::string> pathsOf(const std::vector<VssFiledesc>& files) {
    std::vector<std::string> paths;
    for (const VssFiledesc& file : files)
        paths.push_back(toUtf8(file.path) + (file.recursive ? "" : "\\" + toUtf8(file.filespec)));
    std::ranges::sort(paths);
    return paths;
}

// A shop keeps its stock in a file of the system's, and its prices in itself.
constexpr std::string_view shop = R"(object    SHOP
title     the shop
files     /etc/shop
export    echo cheap >"$TO/prices"
activate  cat "$SAID/prices" "$FROM/etc/shop/stock" >"$ROOT/etc/shop/now"
)";

TEST(SystemObjects, shareTheFilesOfTheSystem) {
    TestMachine machine;
    std::filesystem::create_directories(machine.machine().file("outside"));
    std::ofstream(machine.machine().file("outside/shop")) << shop;
    machine.write("etc/passwd", "");
    machine.write("etc/shop/stock", "12 pears\n");
    const std::vector<SystemObject> objects = systemObjects();
    const SystemObject *const files = find(objects, u"SYSFILES"), *const own = find(objects, u"SHOP");
    ASSERT_TRUE(files && own && find(objects, u"ACCOUNTS"));

    SystemObjectJob all(*files), job(*own);
    ASSERT_EQ(files->scan(all), Rc());
    EXPECT_EQ(pathsOf(all.files), (std::vector<std::string>{"C:\\etc"}));
    EXPECT_EQ(pathsOf(all.without), (std::vector<std::string>{"C:\\etc\\passwd", "C:\\etc\\shop"}));

    ASSERT_EQ(own->prepare(job), Rc()) << job.said;
    ASSERT_EQ(own->scan(job), Rc());
    EXPECT_EQ(pathsOf(job.files), (std::vector<std::string>{"C:\\etc\\shop", "C:\\velk.sys\\SHOP"}));
    EXPECT_EQ(machine.read("velk.sys/SHOP/prices"), "cheap\n");
    EXPECT_EQ(std::filesystem::status(machine.linuxPath("velk.sys")).permissions(),
              std::filesystem::perms::owner_all);

    // It comes back, from where a restore has laid it.
    std::filesystem::create_directories(machine.linuxPath("back/etc"));
    std::filesystem::rename(machine.linuxPath("velk.sys"), machine.linuxPath("back/velk.sys"));
    std::filesystem::copy(machine.linuxPath("etc/shop"), machine.linuxPath("back/etc/shop"));
    job.from = u"C:\\back";
    EXPECT_EQ(own->prepareRestore(job), Rc());
    EXPECT_EQ(own->activate(job), Rc()) << job.said;
    EXPECT_EQ(machine.read("etc/shop/now"), "cheap\n12 pears\n");
    EXPECT_EQ(own->cleanUp(job), Rc());
}

TEST(SystemState, isNobodyElsesMeanwhile) {
    TestMachine machine;
    machine.write("velk.sys.lock", "");  // a killed run has left it
    std::filesystem::permissions(machine.linuxPath("velk.sys.lock"), std::filesystem::perms(0644));
    const auto isPrivate = [&] {
        return std::filesystem::status(machine.linuxPath("velk.sys.lock")).permissions() ==
               std::filesystem::perms(0600);
    };
    SystemStateTurn second;
    {
        SystemStateTurn first;
        EXPECT_EQ(first.take(psLockFile::Wait::no), Rc());
        EXPECT_EQ(second.take(psLockFile::Wait::no), rc::fileInUse);
        EXPECT_TRUE(isPrivate());  // who can open it can lock it
    }
    EXPECT_EQ(second.take(psLockFile::Wait::no), Rc());
    EXPECT_EQ(SystemStateTurn().take(psLockFile::Wait::no), rc::fileInUse);
    EXPECT_TRUE(isPrivate());
}

}  // namespace
}  // namespace zar
