#include "engine/engine.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <thread>

#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/threads/mutex.h"
#include "base/threads/thread_manager.h"
#include "base/trace/trace.h"
#include "engine/start_options.h"
#include "engine/test_engine.h"
#include "options/codes.h"
#include "platform/processes/libraries.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"
#include "system/machine/sys_info.h"

namespace zar {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

std::size_t openDescriptors() {
    return static_cast<std::size_t>(
        std::distance(fs::directory_iterator("/proc/self/fd"), fs::directory_iterator()));
}
std::size_t threads() {
    return static_cast<std::size_t>(
        std::distance(fs::directory_iterator("/proc/self/task"), fs::directory_iterator()));
}
std::size_t residentPages() {
    std::size_t all = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> all >> resident;
    return resident;
}

TEST(Engine, startsWithTheOptionsOfFileAndCommandLine) {
    TestEngine engine("TCPSERVERADDRESS server.example.com\nNODENAME node1\n",
                      {"-ERRORLOGNAME=" + std::string("C:\\logs\\my error.log"), "backup"});
    const Options options = optGetCurrentOptions();
    EXPECT_EQ(options->tcpServerAddress, u"server.example.com");
    EXPECT_EQ(options->nodeName, u"NODE1");
    EXPECT_EQ(options->errorLogName, u"C:\\logs\\my error.log");
    EXPECT_TRUE(errorLogWrite("a line").ok());
    EXPECT_NE(engine.machine().read("logs/my error.log").find("a line"), std::string::npos);
    EXPECT_TRUE(psGetSysInfo().szComputerName.size() > 0);
    engine.stop();
    EXPECT_EQ(current<OptionSet>(), nullptr);
}

TEST(Engine, makesItsHome) {
    std::string folder = fs::temp_directory_path() / "zar-home-XXXXXX";
    ASSERT_NE(mkdtemp(folder.data()), nullptr);
    setenv("ZAR_HOME", (folder + "/own").c_str(), 1);
    Engine engine;
    EngineSettings quiet;
    quiet.outputs.fill([](std::u16string_view) {});
    EXPECT_EQ(engine.dsInitProgram(quiet), rc::optionsFileMissing);
    std::ofstream(folder + "/own/zar.opt") << "NODENAME athome\n";
    EXPECT_TRUE(engine.dsInitProgram(quiet).ok());
    EXPECT_EQ(optGetCurrentOptions()->nodeName, u"ATHOME");
    EXPECT_TRUE(fs::exists(folder + "/own/zarerror.log"));
    EXPECT_TRUE(fs::exists(folder + "/own/machine/computer-name"));
    engine.dsTerminate();
    unsetenv("ZAR_HOME");
    fs::remove_all(folder);
}

// A translation lies beside the options file, and the locale asks for it.
TEST(Engine, speaksTheLanguageOfTheLocale) {
    TestEngine engine{TestEngine::NotStarted()};
    std::ifstream english(fs::read_symlink("/proc/self/exe").parent_path() / "qveenu.txt", std::ios::binary);
    std::string messages((std::istreambuf_iterator<char>(english)), {});
    const std::string text = "The password was changed.", german = "Das Passwort ist anders. ";
    const std::size_t at = messages.find(text);
    ASSERT_NE(at, messages.npos);
    messages.replace(at, text.size(), german.substr(0, text.size()));
    engine.machine().write("home/qvedeu.txt", messages);
    engine.machine().write("home/zar.opt", "");
    const char* const before = std::getenv("LC_ALL");
    const std::string locale = before ? before : "";
    setenv("LC_ALL", "de_DE.UTF-8", 1);
    EXPECT_TRUE(engine.start().ok()) << engine.shown();
    EXPECT_NE(nlMsgText(11313).find("Passwort"), std::string::npos) << nlMsgText(11313);
    engine.stop();
    setenv("LC_ALL", locale.c_str(), 1);
}

TEST(Engine, startsAThousandTimes) {
    TestEngine engine;
    const auto turn = [&] {
        engine.stop();
        ASSERT_TRUE(engine.start().ok()) << engine.shown();
    };
    for (int i = 0; i < 100; ++i) turn();
    const std::size_t descriptors = openDescriptors(), running = threads(), pages = residentPages();
    const auto begin = std::chrono::steady_clock::now();
#ifdef __SANITIZE_THREAD__
    constexpr int more = 100;  // each is slow here
#else
    constexpr int more = 900;
#endif
    for (int i = 0; i < more; ++i) turn();
    const auto each = (std::chrono::steady_clock::now() - begin) / more;
    RecordProperty("startAndStopMicroseconds",
                   static_cast<int>(std::chrono::duration_cast<std::chrono::microseconds>(each).count()));
    EXPECT_LE(openDescriptors(), descriptors);
    for (int i = 0; i < 60'000 && threads() > running; ++i)
        std::this_thread::sleep_for(1ms);  // joined, and shown still
    EXPECT_LE(threads(), running);
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // they keep freed memory
    EXPECT_LT(residentPages(), pages + 512) << "it grows";
#else
    (void)pages;
#endif
}

TEST(Engine, tellsWhyItDoesNotStart) {
    struct {
        const char* options;
        std::vector<std::string> arguments;
        ProgramType program;
        int rc;
        const char* message;
    } const cases[] = {
        {"", {}, ProgramType::api, -1, ""},
        {"", {"-NONSENSE=1"}, ProgramType::acceptor, -1, "KMQ1107E"},
        {"", {"-AUDITLOGGING=perhaps"}, ProgramType::backup, 400, "KMQ1107E"},
        {"", {"-OPTFILE=C:\\none.opt"}, ProgramType::backup, 406, "KMQ1035E"},
        {"NONSENSE 1\n", {}, ProgramType::backup, 400, "KMQ1036E"},
        {"TCPPORT x\n", {}, ProgramType::backup, 400, "KMQ1036E"},
        {"ERRORLOGMAX 10\nERRORLOGRETENTION 30\n", {}, ProgramType::backup, 424, ""},
        {"SCHEDLOGMAX 10\nSCHEDLOGRETENTION 30\n", {}, ProgramType::backup, 425, ""},
        {"ERRORLOGNAME C:\\home\\zar.opt\\x.log\n", {}, ProgramType::backup, 427, "KMQ1398E"},
    };
    for (const auto& c : cases) {
        TestEngine engine{TestEngine::NotStarted()};
        engine.machine().write("home/zar.opt", c.options);
        const std::string name = std::string(c.options) + (c.arguments.empty() ? "" : c.arguments[0]);
        EXPECT_EQ(engine.start(c.arguments, {.program = c.program}), Rc(c.rc)) << name << engine.shown();
        EXPECT_TRUE(engine.shows(c.message)) << name << ": " << engine.shown();
        EXPECT_EQ(engine.engine().report().messageGiven, *c.message != 0) << name;
        engine.stop();
        engine.machine().write("home/zar.opt", "");
        EXPECT_TRUE(engine.start().ok()) << "after " << name;
    }
}

TEST(Engine, needsTheLibrariesOfTheSystem) {
    TestEngine engine{TestEngine::NotStarted()};
    engine.machine().write("home/zar.opt", "");
    {
        const LibraryInPlace none(u"ad_dll.dll", {});
        EXPECT_EQ(engine.start(), rc::libraryMissing);
        EXPECT_TRUE(engine.shows("KMQ1403E"));
    }
    {
        const LibraryInPlace none(u"Version.dll", {});
        EXPECT_EQ(engine.start(), rc::libraryMissing);
    }
    EXPECT_TRUE(engine.start().ok());
}

TEST(Engine, keepsSecretsToItself) {
    const std::string secret = "Kn0bl4uch";
    TestEngine engine("PASSWORD " + secret + "\nVMCPW " + secret + "\n",
                      {"-PASSWORD=" + secret, "-TRACEFILE=C:\\home\\trace.txt", "-TRACEFLAGS=ALL",
                       "-TESTFLAGS=ADLDAPPASSWORD:\"a " + secret + "\"", "-PASWORD=" + secret, "set",
                       "password", secret, secret});
    psDumpSysInfo();
    trPrintEnabledTestFlags();
    engine.stop();
    EXPECT_NE(engine.machine().read("home/trace.txt").find("argv"), std::string::npos);
    EXPECT_FALSE(engine.shows(secret));
    for (const auto& entry : fs::recursive_directory_iterator(engine.machine().folder())) {
        if (!entry.is_regular_file() || entry.path().filename() == "zar.opt") continue;
        std::ifstream file(entry.path(), std::ios::binary);
        const std::string content{std::istreambuf_iterator<char>(file), {}};
        EXPECT_EQ(content.find(secret), std::string::npos) << entry.path();
    }
}

TEST(Engine, showsNoSecretOfItsCommandLine) {
    struct {
        std::vector<std::string> typed, shown;
    } const cases[] = {
        {{"zarc", "set", "password", "old", "new"}, {"zarc", "set", "password", "****", "****"}},
        {{"zarc", "-pass", "secret", "-quiet"}, {"zarc", "-pass", "****", "-quiet"}},
        {{"zarc", "-pass=secret", "/home"}, {"zarc", "-pass=****", "/home"}},
        {{"zarc", "-testflags=A:1 B:\"my secret\""}, {"zarc", "-testflags=A:"}},
    };
    for (const auto& c : cases) EXPECT_EQ(shownArguments(c.typed), c.shown);
}

TEST(Engine, stopsThreadsThatSleepComputeAndHoldLocks) {
    TestEngine engine;
    pkMutex mutex;
    std::atomic<int> ended = 0;
    for (int i = 0; i < 9; ++i) {
        const Rc rc = BeginNamedThread(u"worker", [&, i] {
            if (i % 3 == 0) (void)psThreadDelay(1h);
            if (i % 3 == 1)
                while (!threadStopRequested()) std::this_thread::yield();
            if (i % 3 == 2) {
                const pkMutexGuard hold(mutex);
                (void)psThreadDelay(1h);
            }
            ++ended;
        });
        ASSERT_TRUE(rc.ok());
    }
    engine.stop();
    EXPECT_EQ(ended, 9);
}

TEST(EngineDeathTest, endsTheProcessWhenAThreadDoesNot) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // The process that dies runs this test from its beginning, and finds the folder made.
    std::string folder = fs::temp_directory_path() / "zar-survivor-XXXXXX";
    if (const char* const made = std::getenv("ZAR_SURVIVOR"))
        folder = made;
    else
        ASSERT_NE(mkdtemp(folder.data()), nullptr);
    setenv("ZAR_SURVIVOR", folder.c_str(), 1);
    const std::string log = folder + "/error.log";
    EXPECT_EXIT(
        {
            setenv("TMPDIR", folder.c_str(), 1);  // nobody else takes away what the engine leaves
            TestEngine engine{TestEngine::NotStarted()};
            engine.machine().write("home/zar.opt", "");
            engine.machine().machine().paths().mapDrive(u'L', fs::path(log).parent_path());
            const std::string name = "-ERRORLOGNAME=L:\\" + fs::path(log).filename().string();
            (void)engine.start({name}, {.patience = 200ms});
            (void)BeginNamedThread(u"deaf", [] {
                while (true) std::this_thread::sleep_for(1s);
            });
            (void)errorLogWrite("the last line");
            engine.stop();
        },
        testing::ExitedWithCode(12), "");
    std::ifstream file(log);
    const std::string content{std::istreambuf_iterator<char>(file), {}};
    EXPECT_NE(content.find("the last line\n"), std::string::npos) << content;
    EXPECT_NE(content.find("'deaf'"), std::string::npos) << content;
    fs::remove_all(folder);
    unsetenv("ZAR_SURVIVOR");
}

}  // namespace
}  // namespace zar
