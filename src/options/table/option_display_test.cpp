/*
 * Sets options line by line, as an options file, a server or the application would, and compares
 * what optShownValue, optTypedValue and the trace of optShowOptions make of them. Each test starts
 * from the defaults of the backup program in its own fixture. The trace goes to a file of the test
 * machine and is read back as text.
 */
#include "options/table/option_display.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "base/messages/test_messages.h"
#include "base/trace/trace.h"
#include "options/files/option_lines.h"
#include "options/table/option_defaults.h"
#include "platform/test_machine.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

class OptionDisplay : public testing::Test {
protected:
    OptionDisplay() { EXPECT_EQ(optInitOptions(options_, ProgramType::backup), rc::success); }

    // Each line gets a fresh OptionInput, so only options_ carries anything from one call to the
    // next.
    void set(std::u16string_view line, std::uint16_t source) {
        OptionInput input(options_);
        EXPECT_EQ(optSetOptionById(input, line, source), rc::success) << toUtf8(line);
    }
    // The prefix and time classes are switched off so that lines can be compared as fixed text.
    // The trace is closed before the file is read, so that all of it is there.
    std::string traced(const char* flags) {
        EXPECT_EQ(traceSetFlags(flags), rc::success);
        EXPECT_EQ(traceOpen("C:\\t.trc", false), rc::success);
        setTraceClass(TR_PREFIX, false);
        setTraceClass(TR_TIMESTAMP, false);
        optShowOptions(options_);
        traceClose();
        return machine_.read("t.trc");
    }

    TestMachine machine_;
    TestMessages messages_;
    Trace trace_{ProgramType::backup};
    // present_ refers to trace_ and must follow it, as members are built in this order and
    // destroyed in reverse.
    Present<Trace> present_{trace_};
    clientOptions options_;
};

TEST_F(OptionDisplay, showsValuesWithTheirOrigin) {
    set(u"TCPPORT 1600", optionSource::file);
    set(u"COMPRESSION yes", optionSource::file);
    set(u"COMPRESSION yes", optionSource::server);
    set(u"PASSWORD geheim", optionSource::application);
    // COMPRESSION came from the file (0x01) and from the server, so its origin is both bits
    // together, 0x03, shown as Multi. TCPADMINPORT was set by nobody and shows the 1600 of
    // TCPPORT.
    const std::string text = traced("CONFIG");
    for (const char* line : {
             "SrvCanOvrRde(N) Src(0x01=File   )               tcpport 1600",
             "SrvCanOvrRde(Y) Src(0x03=Multi  )           compression Yes",
             "SrvCanOvrRde(N) Src(0x00=Default)            commmethod TCP/IP",
             "SrvCanOvrRde(N) Src(0x00=Default)          tcpadminport 1600",
             "               domain not specified",
         })
        EXPECT_NE(text.find(line), std::string::npos) << line << "\n" << text.substr(0, 3000);
    EXPECT_EQ(text.find("geheim"), std::string::npos);
    EXPECT_EQ(text.find("namedpipename"), std::string::npos);
}

// Included folders come first and excluded ones after them, whatever order they were typed in. A
// name with a blank is quoted together with its minus sign.
TEST_F(OptionDisplay, showsListsAsTheyAreTyped) {
    set(u"DOMAIN ALL-LOCAL -C:\\tmp \"C:\\my docs\"", optionSource::file);
    set(u"REPLSERVERNAME A", optionSource::file);
    set(u"REPLSERVERNAME B", optionSource::file);
    const auto typed = [&](const char* folder) { return toUtf16(machine_.linuxPath(folder)); };
    EXPECT_EQ(optShownValue(options_, OptionId::domain),
              u"ALL-LOCAL \"" + typed("my docs") + u"\" -" + typed("tmp"));
    set(u"DOMAIN \"-C:\\old things\"", optionSource::file);
    EXPECT_TRUE(optShownValue(options_, OptionId::domain).ends_with(u" \"-" + typed("old things") + u"\""));
    set(u"DOMAIN -\"C:\\too old\"", optionSource::file);
    // A minus before the quote and one inside it give the same form.
    EXPECT_TRUE(optShownValue(options_, OptionId::domain).ends_with(u" \"-" + typed("too old") + u"\""));
    EXPECT_EQ(optShownValue(options_, OptionId::replServerName), u"A B");
    EXPECT_EQ(optShownValue(options_, OptionId::domainImage), u"");
}

// What "query options" shows can be copied into an options file.
TEST_F(OptionDisplay, typesValuesAsTheyAreRead) {
    struct {
        const char16_t* line;
        OptionId id;
        const char16_t* typed;
    } const cases[] = {
        {u"NODENAME 'a b'", OptionId::nodeName, u"\"A B\""},
        {u"POSTSNAPSHOTCMD 'echo \"a b\"'", OptionId::postSnapshotCmd, u"'echo \"a b\"'"},
        {u"SNAPSHOTFSIDLEWAIT 2,500ms", OptionId::snapshotFsIdleWait, u"2s,500ms"},
        {u"SNAPSHOTFSIDLEWAIT 3s", OptionId::snapshotFsIdleWait, u"3s"},
        {u"MEMORYEFFICIENTBACKUP diskcachemethod", OptionId::memoryEfficientBackup, u"diskcachemethod"},
        {u"MEMORYEFFICIENTBACKUP yes", OptionId::memoryEfficientBackup, u"Yes"},
        {u"REPLSERVERNAME r", OptionId::replServerName, u"r"},
        {u"REPLTCPPORT 22110", OptionId::replTcpPort, u"22110"},
        {u"DOMNODE one", OptionId::domNode, u"one"},
        {u"DOMNODE \"two three\"", OptionId::domNode, u"one \"two three\""},
        {u"DOMNODE ONE", OptionId::domNode, u"one \"two three\""},
        {u"SCHEDCMDEXCEPTION a", OptionId::schedCmdException, u"a"},
        {u"SCHEDCMDEXCEPTION a", OptionId::schedCmdException, u"a a"},
    };
    // The cases build on each other, as lists grow from line to line: DOMNODE leaves out ONE
    // because one is there already, while SCHEDCMDEXCEPTION keeps a second a.
    for (const auto& c : cases) {
        set(c.line, optionSource::file);
        EXPECT_EQ(toUtf8(optTypedValue(options_, c.id)), toUtf8(c.typed)) << toUtf8(c.line);
    }
}

TEST_F(OptionDisplay, writesNothingUnlessConfigIsTraced) {
    // The first test finds commmethod with CONFIG on, so its absence here is due to the flag.
    EXPECT_EQ(traced("SESSION").find("commmethod"), std::string::npos);
}

}  // namespace
}  // namespace zar
