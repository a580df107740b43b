// What is found out about crashes and hardware.
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <filesystem>
#include <fstream>
#include <thread>

#include "admin/crash_report.h"
#include "admin/hardware_scan.h"
#include "base/codes.h"
#include "platform/processes/crashes.h"
#include "session/test_server.h"
#include "settings/current_options.h"

namespace zar {
namespace {

[[gnu::noinline, gnu::no_sanitize_address, gnu::no_sanitize_undefined]] void failsInThisFunction(
    volatile int* place) {
    *place = 1;
}

TEST(CrashReports, tellWhereAThreadHasDied) {
    TestProcess process;
    process.machine.write("home/x", "");
    const pid_t child = fork();
    if (child == 0) {
        if (std::freopen("/dev/null", "w", stderr) == nullptr) _exit(1);
        const CrashReports reports(u"C:\\home");
        // Sanitizers know null, and threads behind a fork.
        volatile int* const nowhere = reinterpret_cast<volatile int*>(std::uintptr_t{16});
#ifdef __SANITIZE_THREAD__
        failsInThisFunction(nowhere);
#else
        std::thread([=] { failsInThisFunction(nowhere); }).join();
#endif
        _exit(0);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_NE(status, 0);  // by the signal, or as a sanitizer ends it
    const std::string log = process.machine.read("home/zarcrash.log");
    EXPECT_NE(log.find("(EXCEPTION_ACCESS_VIOLATION)"), std::string::npos) << log;
    EXPECT_NE(log.find("failsInThisFunction()"), std::string::npos) << log;
    EXPECT_NE(log.find("reports_test.cpp, line "), std::string::npos) << log;
    EXPECT_NE(log.find("successfully written"), std::string::npos) << log;
    for (const char* const name : {"home/zarcrash.log", "home/zarcrash.dmp"}) {
        struct stat facts {};
        ASSERT_EQ(stat(process.machine.linuxPath(name).c_str(), &facts), 0) << name;
        EXPECT_EQ(facts.st_mode & 0777, 0600u) << name;
    }
    std::ifstream dump(process.machine.linuxPath("home/zarcrash.dmp"), std::ios::binary);
    char magic[5] = {};
    dump.read(magic, 4);
    EXPECT_STREQ(magic,
                 "\x7F"
                 "ELF");
}

TEST(CrashReports, haveNamesAndDates) {
    EXPECT_STREQ(exceptionName(0xC0000094), "EXCEPTION_INT_DIVIDE_BY_ZERO");
    EXPECT_STREQ(exceptionName(5), "<exception unknown>");
    struct {
        const char *symbol, *name;
    } const cases[] = {{"_ZN3zar6Engine5startEv", "zar::Engine::start"},
                       {"_ZN3zar12_GLOBAL__N_13runEi", "zar::run"},
                       {"main", "main"},
                       {"_ZNK3zar1AIiE1fEv", "zar::A"},
                       {"_Z99x", "x"},
                       {"_ZSt9terminatev", "terminate"}};
    for (const auto& c : cases) {
        ReportText text;
        EXPECT_EQ(text.function(c.symbol).view(), c.name);
    }
    SetUnhandledExceptionFilter([](EXCEPTION_POINTERS*) { return 0L; });
    SetUnhandledExceptionFilter(nullptr);
    const auto today = [] {
        const time_t now = time(nullptr);
        tm local{};
        localtime_r(&now, &local);
        return std::array{local.tm_year + 1900, local.tm_mon + 1, local.tm_mday};
    };
    const std::array before = today();
    const CrashTime time = crashTime();
    const std::array crashed{time.year, time.month, time.day};
    EXPECT_TRUE(crashed == before || crashed == today()) << time.day;  // midnight may pass meanwhile
}

class Inventory : public testing::Test {
protected:
    // A folder whose name means something to a shell, and a scanner in it.
    Inventory() {
        process.machine.write("it's $(touch bad) \"it\"/hbj/hbjConfig.xml", "<config/>");
        scanner(
            "#!/bin/sh\necho run >>\"$2.runs\"\ncp \"$4\" \"$2.config\"\n"
            "printf '<?xml version=\"1.0\"?>\\n<PhysicalProcessor "
            "version=\"1\">\\n<Manufacturer>Own</Manufacturer>\\n"
            "</PhysicalProcessor>\\n' >\"$2\"\n");
    }
    void scanner(std::string_view script) {
        process.machine.write("it's $(touch bad) \"it\"/scan", script);
        std::filesystem::permissions(process.machine.linuxPath("it's $(touch bad) \"it\"/scan"),
                                     std::filesystem::perms::owner_all);
    }
    InventoryPlaces places() {
        const auto path = [&](const char* name) {
            return windowsPathOf(process.machine.linuxPath(std::string("it's $(touch bad) \"it\"/") + name));
        };
        return {path("scan"), path("hbj/hbjConfig.xml"), path("out.xml")};
    }
    std::string out(const char* ending) {
        return process.machine.read(std::string("it's $(touch bad) \"it\"/out.xml") + ending);
    }

    TestProcess process;
    OptionSet options;
    Present<OptionSet> optionsPresent{options};
};

TEST_F(Inventory, isMadeWhenItIsMissingOldOrSomethingElse) {
    HardwareInventory found;
    EXPECT_EQ(hbjScanHardware(places(), 10, MayScan::no, &found), rc::refused);
    EXPECT_EQ(hbjScanHardware(places(), 10, MayScan::yes, nullptr), Rc());
    EXPECT_EQ(out(".config"), "<config/>");
    EXPECT_EQ(hbjScanHardware(places(), 10, MayScan::no, &found), Rc());
    EXPECT_EQ(found.vendor, u"Own");
    EXPECT_EQ(found.processors, 1);
    EXPECT_EQ(hbjScanHardware(places(), 10, MayScan::yes, nullptr), Rc());
    EXPECT_EQ(out(".runs"), "run\n") << "it was new";

    const std::string file = process.machine.linuxPath("it's $(touch bad) \"it\"/out.xml");
    std::filesystem::last_write_time(file,
                                     std::filesystem::file_time_type::clock::now() - std::chrono::hours(264));
    EXPECT_EQ(hbjScanHardware(places(), 0, MayScan::yes, nullptr), Rc());
    EXPECT_EQ(out(".runs"), "run\n") << "any age will do";
    EXPECT_EQ(hbjScanHardware(places(), 10, MayScan::yes, nullptr), Rc());
    EXPECT_EQ(out(".runs"), "run\nrun\n") << "it was old";
    process.machine.write("it's $(touch bad) \"it\"/out.xml", "foreign");
    EXPECT_EQ(hbjScanHardware(places(), 10, MayScan::yes, nullptr), Rc());
    EXPECT_EQ(out(".runs"), "run\nrun\nrun\n") << "it was something else";
    EXPECT_FALSE(std::filesystem::exists("bad"));

    std::filesystem::remove(file);
    scanner("#!/bin/sh\nexit 3\n");
    EXPECT_EQ(hbjScanHardware(places(), 10, MayScan::yes, nullptr), rc::refused);
}

TEST_F(Inventory, isReadAsFarAsItIsKnown) {
    const HardwareInventory found = hbjParseScanOutput(
        "<?xml version=\"1.0\"?>\n<Manufacturer>outside</Manufacturer>\n"
        "<PhysicalProcessor version=\"1\">\n  <Manufacturer>one</Manufacturer>\n</PhysicalProcessor>\n"
        "<PhysicalProcessor version=\"1\">\n  <Manufacturer>two</Manufacturer>\n  <Family></Family>\n"
        "  <Type>a name that is much longer than anybody needs</Type>\n</PhysicalProcessor>\n"
        "<PermanentAddress>02</PermanentAddress>\n<PermanentAddress>01</"
        "PermanentAddress>\n<PermanentAddress\n"
        "<HypervisorType>KVM");
    EXPECT_EQ(found.processors, 2);
    EXPECT_EQ(found.vendor, u"two");
    EXPECT_EQ(found.brand, u"");
    EXPECT_EQ(found.model, u"a name that is much longer tha");
    EXPECT_EQ(found.macAddress, u"01");
    EXPECT_EQ(found.hypervisor, u"KVM");
}

}  // namespace
}  // namespace zar
