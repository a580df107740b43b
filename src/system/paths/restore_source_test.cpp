#include "system/paths/restore_source.h"

#include <gtest/gtest.h>

#include <map>

#include "base/codes.h"
#include "base/text/strings.h"
#include "platform/system_info.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "system/machine/test_network.h"
#include "system/paths/system_state_names.h"

namespace zar {
namespace {

class ServerList : public KnownFileSpaces {
public:
    Rc load() override { return failure; }
    std::optional<std::u16string> localForm(std::u16string_view name) override {
        const auto found = names.find(std::u16string(name));
        return found == names.end() ? std::nullopt : std::optional(found->second);
    }

    std::map<std::u16string, std::u16string> names;
    Rc failure;
};

TEST(RestoreSource, findsTheFileSpaceOnTheServer) {
    TestComputer computer;
    ServerList server;
    server.names = {{u"\\\\pc1\\c$", u"C:"},
                    {u"\\\\host\\share\\deep", u"\\\\host\\share\\deep"},
                    {u"MyLabel", u"A:"},
                    {u"Bob's disk", u"B:"}};
    struct {
        const char16_t* typed;
        const char* parsed;  // on the server | here | remainder | drive letter
    } const cases[] = {
        {u"C:\\Dir\\*", "\\\\pc1\\c$ | \\\\pc1\\c$ | \\Dir\\* | C"},
        {u"\\\\PC1\\C$\\Dir", "\\\\pc1\\c$ | \\\\pc1\\c$ | \\Dir | C"},
        {u"Q:\\Dir", "\\\\pc1\\q$ | \\\\pc1\\q$ | \\Dir | Q"},  // a drive that is gone
        {u"\\\\Host\\Share\\deep\\Dir", "\\\\host\\share\\deep | \\\\host\\share\\deep | \\Dir | -"},
        {u"\\\\Host\\Share\\deeper", "\\\\host\\share | \\\\host\\share | \\deeper | -"},
        {u"{\\\\Host\\Share}\\Dir", "\\\\Host\\Share | \\\\Host\\Share | \\Dir | -"},
        {u"{MyLabel}:\\Dir", "MyLabel | A: | \\Dir | -"},
        {u"{'MyLabel'}\\it's", "MyLabel | A: | \\it's | -"},
        {u"{'Bob's disk'}:\\a", "Bob's disk | B: | \\a | -"},
        {u"SYSTEM OBJECT", "SYSTEM OBJECT | SYSTEM OBJECT | \\* | -"},
        {u"PC1\\SystemState\\NULL\\System State\\SystemState",
         "PC1\\SystemState\\NULL\\System State\\SystemState | "
         "PC1\\SystemState\\NULL\\System State\\SystemState | \\* | -"},
    };
    for (const auto& c : cases) {
        RestoreSource source;
        EXPECT_TRUE(psParseFileSpecPattern(c.typed, server, source).ok()) << toUtf8(c.typed);
        const char letter = source.record.driveLetter ? static_cast<char>(source.record.driveLetter) : '-';
        EXPECT_EQ(toUtf8(source.fsName) + " | " + toUtf8(source.localName) + " | " +
                      toUtf8(source.remainder) + " | " + letter,
                  c.parsed)
            << toUtf8(c.typed);
    }

    RestoreSource source;
    EXPECT_EQ(psParseFileSpecPattern(u"{no end", server, source), rc::refused);
    server.failure = rc::timedOut;
    EXPECT_EQ(psParseFileSpecPattern(u"C:\\Dir", server, source), rc::timedOut);
}

// This host has the name that another machine had, and calls itself otherwise.
TEST(RestoreSource, isTheMachineThatTheServerKnowsByThisName) {
    TestComputer computer;
    WCHAR host[256];
    DWORD size = 256;
    ASSERT_TRUE(GetComputerNameExW(ComputerNamePhysicalDnsFullyQualified, host, &size));
    std::u16string fs = u"\\\\" + std::u16string(host, size) + u"\\c$";
    StrLwr(fs);
    ServerList server;
    RestoreSource source;
    ASSERT_TRUE(psParseFileSpecPattern(fs + u"\\dir", server, source).ok());
    EXPECT_EQ(source.fsName, u"\\\\pc1\\c$");
    server.names[fs] = fs;
    ASSERT_TRUE(psParseFileSpecPattern(fs + u"\\dir", server, source).ok());
    EXPECT_EQ(source.fsName, fs);
    EXPECT_EQ(source.remainder, u"\\dir");
}

TEST(RestoreSource, namesOfTheSystemState) {
    TestComputer computer;
    EXPECT_TRUE(psIsLocalSystemStateFs(u"PC2\\SystemState\\NULL\\System State\\SystemState"));
    EXPECT_FALSE(psIsLocalSystemStateFs(u"PC2\\SystemState\\other"));
    EXPECT_TRUE(psIsSystemStateFsName(u"PC2\\SystemState\\other"));
    EXPECT_FALSE(psIsSystemStateFsName(u"\\\\pc1\\c$"));
    EXPECT_EQ(psGetSystemObjectType(u"\\ntds"), 0x200u);
    EXPECT_EQ(psGetSystemObjectType(u"\\ADS"), 0u);

    fileSpec_t spec = fmNewFileSpec(u"", u"", u"");
    EXPECT_FALSE(psSetGroupLeader(spec, 0x400));
    ASSERT_TRUE(psSetGroupLeader(spec, systemObject::sysFiles));
    EXPECT_EQ(fmGetServerFormName(spec), u"{SYSTEM OBJECT}\\PC1\\SYSFILES");
    EXPECT_TRUE(spec.systemObject);
    computer.setOptions([](clientOptions& options) { options.nodeName = u"node"; });
    ASSERT_TRUE(psSetGroupLeader(spec, systemObject::asr));
    EXPECT_EQ(fmGetServerFormName(spec), u"{ASR}\\NODE\\ASR");
}

}  // namespace
}  // namespace zar
