/*
 * Puts options files on a test machine, has them read and compares the return code, the stored
 * options and the error record with what is expected. One set of options and one input serve a
 * whole test, so what a read leaves behind belongs to the next one's start; a server name taken
 * from a system file stays until it is cleared, for example. Later tests save replication servers
 * into the file and read them back, also while another thread writes.
 */
#include "options/files/options_files.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/codes.h"
#include "options/codes.h"
#include "options/files/option_lines.h"
#include "options/files/stanzas.h"
#include "options/replication.h"
#include "options/statements/domain_names.h"
#include "options/table/option_defaults.h"
#include "options/table/option_display.h"
#include "options/table/option_processing.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/option_ids.h"
#include "system/paths/unc_names.h"

namespace zar {
namespace {

class OptionsFiles : public testing::Test {
protected:
    // configDir and the path that readSystem writes to have to agree: a system file read without a
    // name is looked for as zar.sys in configDir.
    OptionsFiles() {
        EXPECT_EQ(optInitOptions(options_, ProgramType::backup), rc::success);
        options_.configDir = u"C:\\conf";
    }
    Rc readUser(std::string_view content, PrescanOptions prescan = PrescanOptions::read) {
        machine_.write("zar.opt", content);
        return optProcessOptions(input_, OptionFileKind::user, u"C:\\zar.opt", optionSource::file, prescan);
    }
    Rc readSystem(std::string_view content) {
        machine_.write("conf/zar.sys", content);
        return optProcessOptions(input_, OptionFileKind::system, {});
    }

    TestMachine machine_;
    clientOptions options_;
    OptionInput input_{options_};
};

TEST_F(OptionsFiles, aFileAsUsersWriteIt) {
    EXPECT_EQ(readUser("* the server\n"
                       "   tcps   server.example.com\r\n"
                       "\n"
                       "TCPP 1600\n"
                       "SCHEDLOGN \"C:\\my  logs\\sched.log\"\n"
                       "ERRORLOGNAME /var/log/zar.log\n"
                       "VMLIST  vm1   vm2 \n"
                       "quiet\n"),
              rc::success);
    EXPECT_EQ(options_.tcpServerAddress, u"server.example.com");
    EXPECT_EQ(options_.tcpPort, 1600);
    // The two blanks between "my" and "logs" stay, as runs of blanks shrink only in front of the
    // first double quote; those of VMLIST come out as one.
    EXPECT_EQ(options_.schedLogName, u"C:\\my  logs\\sched.log");
    EXPECT_EQ(options_.vmList, u"vm1 vm2");
    EXPECT_FALSE(options_.verbose);
    EXPECT_EQ(options_.optFile, u"C:\\zar.opt");
    EXPECT_EQ(options_.setBy[static_cast<std::size_t>(OptionId::tcpPort)], optionSource::file);

    // Read again, the file starts from the defaults.
    EXPECT_EQ(readUser("* nothing\n"), rc::success);
    EXPECT_EQ(options_.tcpPort, 1500);
    EXPECT_EQ(options_.schedLogName, u"C:\\my  logs\\sched.log");  // the prescan's options stay
}

TEST_F(OptionsFiles, theBadLineIsNamed) {
    struct {
        std::string_view content;
        std::uint32_t line;
        const char16_t *option, *text;
    } const cases[] = {
        {"TCPPORT 1500\n\nTCPORT 1\n", 3, u"TCPORT", u"TCPORT 1"},
        {"* c\ntcpport 1 x\nTcpPort 0\n", 3, u"TCPPORT", u"TcpPort 0"},
        {"PASSWORD \"geheim\n", 1, u"PASSWORD", u"PASSWORD ****"},
        {"QCMAPASSWORD \"geheim\n", 1, u"QCMAPASSWORD", u"QCMAPASSWORD ****"},
        {"PASSWORD=geheim\n", 1, u"PASSWORD=GEHEIM", u"PASSWORD=****"},
        {"PASSWROD geheim\n", 1, u"PASSWROD", u"PASSWROD ****"},
        {"ABSOLUTE\n", 1, u"ABSOLUTE", u"ABSOLUTE"},
    };
    for (const auto& c : cases) {
        EXPECT_TRUE(readUser(c.content).failed()) << c.content;
        EXPECT_EQ(input_.error.lineNumber, c.line) << c.content;
        EXPECT_EQ(toUtf8(input_.error.option), toUtf8(c.option));
        EXPECT_EQ(toUtf8(input_.error.line), toUtf8(c.text));
        EXPECT_EQ(input_.error.file, u"C:\\zar.opt");
    }
}

TEST_F(OptionsFiles, brokenFilesGiveACode) {
    EXPECT_EQ(readUser(std::string(1 << 20, 'A')), rc::optionInvalid);
    EXPECT_EQ(readUser("TCPSERVERADDRESS " + std::string(1 << 20, 'A')), rc::optionInvalid);
    // The length is given because a plain literal would end at the null: 7 letters, the null, a
    // blank, 4 digits and the line end make 14.
    EXPECT_EQ(readUser(std::string("TCPPORT\0 1500\n", 14)), rc::optionInvalid);
    EXPECT_EQ(readUser("TCPSERVERADDRESS 'open\n"), rc::optionQuote);
    // "TCPP 7" in UTF-16, low byte first: 2 bytes of byte order mark and 8 units of 2 bytes make
    // 18. The literal is split in front of the 7, as "\0" and "7" in one piece would be read as
    // the octal escape \07.
    EXPECT_EQ(readUser(std::string("\xFF\xFET\0C\0P\0P\0 \0"
                                   "7\0\r\0\n\0",
                                   18)),
              rc::success);
    EXPECT_EQ(options_.tcpPort, 7);
    EXPECT_EQ(readUser(""), rc::success);
    EXPECT_EQ(optProcessOptions(input_, OptionFileKind::user, u"C:\\missing.opt"), rc::optionsFileMissing);
    EXPECT_EQ(input_.error.file, u"C:\\missing.opt");
}

constexpr std::string_view threeServers =
    "DEFAULTSERVER two\n"
    "SERVERNAME one\n  TCPPORT 1601\n"
    "SERVERNAME two\n  TCPPORT 1602\n  NODENAME n2\n"
    "SErvername three\n  TCPPORT 1603\n";

TEST_F(OptionsFiles, theServersStanzaIsRead) {
    // Names of stanzas are put in capitals before they are compared, so a name set directly has to
    // be in capitals to match "two".
    options_.serverName = u"TWO";
    EXPECT_EQ(readSystem(threeServers), rc::success);
    EXPECT_EQ(options_.tcpPort, 1602);
    EXPECT_EQ(options_.nodeName, u"N2");

    options_.serverName = u"FOUR";
    EXPECT_EQ(readSystem(threeServers), rc::stanzaMissing);
    EXPECT_EQ(input_.error.option, u"FOUR");

    // The reads above stored DEFAULTSERVER two. Both names have to be empty for the first stanza
    // to be taken.
    options_.serverName.clear();
    options_.defaultServer.clear();
    EXPECT_EQ(readSystem("SERVERNAME one\nTCPPORT 1601\nSERVERNAME two\nTCPPORT 1602\n"), rc::success);
    EXPECT_EQ(options_.serverName, u"ONE");
    EXPECT_EQ(options_.tcpPort, 1601);

    // TCPPORT belongs in a stanza and is refused before the first one. So is the log option,
    // unless HSMBACKENDMODE krvfree stands above it, as in the third file. serverName is still
    // ONE, so that last read finds its stanza.
    EXPECT_EQ(readSystem("TCPPORT 1\nSERVERNAME one\n"), rc::stanzaExpected);
    EXPECT_EQ(readSystem("HSMLOGMAX 1\nSERVERNAME one\n"), rc::stanzaExpected);
    EXPECT_EQ(readSystem("HSMBACKENDMODE krvfree\nHSMLOGMAX 1\nSERVERNAME one\n"), rc::success);
}

TEST_F(OptionsFiles, linesOfAListAreReadInParts) {
    const std::vector<std::u16string> texts = {u"* mine", u"TCPPORT  1600", u"", u"NONSENSE",
                                               u"VMLIST  a   b"};
    // Keeps its place between calls: the second one starts at VMLIST, not at the top.
    OptionLines lines{texts};
    EXPECT_EQ(optReadOptionLines(input_, lines), rc::optionInvalid);
    EXPECT_EQ(input_.error.lineNumber, 4u);
    EXPECT_EQ(options_.tcpPort, 1600);
    EXPECT_EQ(optReadOptionLines(input_, lines), rc::success);  // goes on behind it
    EXPECT_EQ(options_.vmList, u"a b");

    const std::vector<std::u16string> servers = {u"DEFAULTSERVER two", u"SERVERNAME one",
                                                 u"TCPPORT 1601",      u"SERVERNAME two",
                                                 u"TCPPORT 1602",      u"SERVERNAME three"};
    const auto read = [&](const std::vector<std::u16string>& list) {
        OptionLines all{list};
        return optReadOptionLines(input_, all, KeepSource::no, Stanzas::chosen);
    };
    // With no server given, DEFAULTSERVER two picks the stanza although ONE comes first, and the
    // migrate server, which no line sets, takes the same name. Reading ends at SERVERNAME three.
    options_.serverName.clear();
    EXPECT_EQ(read(servers), rc::success);
    EXPECT_EQ(options_.serverName, u"TWO");
    EXPECT_EQ(options_.tcpPort, 1602);
    EXPECT_EQ(optShownValue(options_, OptionId::migrateServer), u"TWO");
    options_.serverName = u"FOUR";
    EXPECT_EQ(read(servers), rc::stanzaMissing);
    EXPECT_EQ(read({u"TCPPORT 1", u"SERVERNAME one"}), rc::stanzaExpected);
    EXPECT_EQ(read({u"REPLSERVERNAME r", u"SERVERNAME one"}), rc::stanzaExpected);  // which a file may have
}

// The language is picked out without judging the other lines, so the bad port does no harm. Of two
// LANGUAGE lines the later one counts.
TEST_F(OptionsFiles, theLanguageIsKnownBeforeTheRest) {
    std::string language;
    machine_.write("zar.opt", "TCPPORT nonsense\nLANGUAGE french\nlang DEU\n");
    EXPECT_TRUE(optReadLanguage(language, u"C:\\zar.opt"));
    EXPECT_EQ(language, "DEU");
    machine_.write("zar.opt", "LANGUAGE klingon\n");
    EXPECT_FALSE(optReadLanguage(language, u"C:\\zar.opt"));
    EXPECT_FALSE(optReadLanguage(language, u"C:\\missing.opt"));
}

TEST_F(OptionsFiles, thePrescanLeavesTheCallersOptions) {
    machine_.write(
        "zar.opt",
        "ERRORLOGNAME C:\\file.log\nSCHEDLOGNAME C:\\sched.log\nTCPPORT 1600\nNONSENSE\nERRORLOGRET 5\n");
    options_.errorLogName = u"C:\\caller.log";
    options_.marked.errorLogName = true;
    EXPECT_EQ(optPrescanUserOptFile(input_, u"C:\\zar.opt"), rc::optionInvalid);
    ASSERT_EQ(input_.savedErrors.size(), 1u);
    EXPECT_EQ(input_.savedErrors[0].lineNumber, 4u);
    EXPECT_EQ(options_.errorLogName, u"C:\\caller.log");
    EXPECT_EQ(options_.schedLogName, u"C:\\sched.log");
    EXPECT_EQ(options_.errorLogRetention.days, 5);
    EXPECT_EQ(options_.tcpPort, 1500);  // not its business
}

// --- Domains ---

std::u16string shareOf(std::u16string_view drive) {
    std::u16string name;
    EXPECT_EQ(psGetFsNameForDrive(drive, name), rc::success);
    return name;
}

class FourFileSystems : public LocalFileSystems {
public:
    std::vector<LocalFileSystem> list() override {
        return {
            {shareOf(u"C:"), u"NTFS"}, {shareOf(u"D:"), u"NTFS"}, {u"\\\\host\\v$", u"CSVFS"}, {u"", u"VSS"}};
    }
};

TEST_F(OptionsFiles, domainsNameWhatIsBackedUp) {
    ASSERT_TRUE(machine_.machine().setComputerName(u"HOST"));
    machine_.machine().paths().mapDrive(u'D', machine_.folder() + "/C");
    machine_.machine().paths().mapDrive(u'D', machine_.folder());
    FourFileSystems fileSystems;
    const Present<LocalFileSystems> present(fileSystems);
    const std::u16string c = shareOf(u"C:"), d = shareOf(u"D:");
    EXPECT_EQ(readUser("DOMAIN d: all-local, -c:\nDOMAIN D:\nDOMAIN.NAS all-nas\nCLIENTVIEW express\n"),
              rc::success);
    const auto& domain = options_.domain;
    EXPECT_EQ(domain.names, NameList{d});
    EXPECT_EQ(domain.excluded, NameList{c});
    EXPECT_EQ(domain.keywords, domainKeyword::allLocal | domainKeyword::allNas);
    EXPECT_EQ(domain.nas, NameList{u"/all-nas"});
    // CLIENTVIEW express without DOMAIN.IMAGE fills the images from the local drives; C: is among
    // them, as -c: was said of the files' domain.
    EXPECT_EQ(domain.image, (NameList{c, d}));

    // Expanding adds C: although it is excluded. The exclusion shows in what optBackupDomain
    // returns further down.
    optExpandLocalDomains(options_, DomainKind::incremental);
    EXPECT_EQ(domain.names, (NameList{d, c, u"SYSTEMSTATE"}));
    optRemoveExcludedDomains(options_);
    optExpandLocalDomains(options_, DomainKind::incremental);  // again, without doubles
    EXPECT_EQ(domain.names.size(), 3u);

    EXPECT_EQ(optBackupDomain(options_), (NameList{d, u"SYSTEMSTATE"}));

    // The drive's case doesn't matter but the folder's does: the second and third names are one,
    // so two of three remain.
    EXPECT_EQ(readUser("DOMAIN C:\\Music c:\\music C:\\music\n"), rc::success);
    EXPECT_EQ(optBackupDomain(options_), (NameList{c + u"\\Music", c + u"\\music"}));

    EXPECT_EQ(readUser("DOMAIN C:\\Music\nDOMAIN.IMAGE ALL-LOCAL -d:\n"), rc::success);
    EXPECT_EQ(domain.image, NameList{c});
    EXPECT_EQ(optBackupDomain(options_), NameList{c + u"\\Music"}) << "images take no files along";

    EXPECT_EQ(readUser("DOMAIN e:\\\\ wrong\n"), rc::optionInvalid);
    EXPECT_EQ(optCommasToBlanks(u"a,\"b,c\",'d,e'"), u"a \"b,c\" 'd,e'");
}

// --- Settling ---

TEST_F(OptionsFiles, whatDependsOnSeveralOptionsIsSettled) {
    // Reading stores the values one by one; the step after it fits them together. The log names
    // follow the folder of the error log, deduplication ends up off next to subfile backup, and a
    // utilization of 1 is raised to 2.
    EXPECT_EQ(
        readUser("ERRORLOGNAME C:\\logs\\e.log\nDEDUPLICATION yes\nSUBFILEBACKUP yes\nRESOURCEUTIL 1\n"),
        rc::success);
    EXPECT_EQ(optPostProcessOptions(input_), rc::success);
    EXPECT_EQ(options_.schedLogName, u"C:\\logs\\zarsched.log");
    EXPECT_EQ(optShownValue(options_, OptionId::hsmLogName), u"C:\\logs\\zarhsm.log");
    EXPECT_FALSE(options_.deduplication);
    EXPECT_EQ(options_.resourceUtilization, 2);
    EXPECT_EQ(options_.diskBuffSize, 32u);
    EXPECT_FALSE(options_.nodeName.empty());
    EXPECT_EQ(options_.nrTablePath, u"C:\\conf");

    // Either option is valid alone, so the read succeeds and the conflict shows afterwards. The
    // recall daemons work likewise: the check refuses a minimum of 30 with a maximum of 29, the
    // read doesn't.
    EXPECT_EQ(readUser("ERRORLOGMAX 10\nERRORLOGRETENTION 7\n"), rc::success);
    EXPECT_EQ(optPostProcessOptions(input_), rc::errorLogConflict);

    EXPECT_EQ(optCheckRecallDaemons(options_), rc::success);
    EXPECT_EQ(readUser("MINRECALLDAEMONS 30\nMAXRECALLDAEMONS 29\n"), rc::success);
    EXPECT_EQ(optCheckRecallDaemons(options_), rc::recallDaemons);
}

// --- The block of replication servers ---

TEST_F(OptionsFiles, replicationServersAreKeptInTheFile) {
    const std::string users = "* mine\nTCPPORT 1600\n\nREPLSERVERNAME old\n   REPLTCPPORT 1\n\nNODENAME n1\n";
    ASSERT_EQ(readUser(users), rc::success);
    options_.replServers = {{u"B", u"b.example", 1501, 0, u"1.2", false},
                            {u"C", u"c.example", 1, 2, u"3", false}};
    options_.myReplicationServers = {u"B"};
    options_.myPrimaryServerName = u"A";
    EXPECT_EQ(optSaveReplConnInfo(options_), rc::success);

    // The block goes to the head of the file, without C, which isn't in myReplicationServers. The
    // user's own REPLSERVERNAME stanza disappears with one of the blank lines around it; the other
    // lines keep their text and order.
    const std::string expected =
        "*** The following replication server connection information is automatically updated\n"
        "*** These options should not be changed manually\n"
        "REPLSERVERNAME          B\n   REPLTCPSERVERADDRESS b.example\n   REPLTCPPORT          1501\n"
        "   REPLSERVERGUID       1.2\n\n"
        "MYREPLICATIONServer B\nMYPRIMARYServername A\n*** end of automatically updated options\n"
        "* mine\nTCPPORT 1600\n\nNODENAME n1\n";
    EXPECT_EQ(machine_.read("zar.opt"), expected);
    EXPECT_EQ(options_.replServers.size(), 1u);
    EXPECT_TRUE(options_.failOverMode);

    EXPECT_EQ(optSaveReplConnInfo(options_), rc::success);
    EXPECT_EQ(machine_.read("zar.opt"), expected);

    // What the file says is what was saved.
    EXPECT_EQ(optProcessOptions(input_, OptionFileKind::user, u"C:\\zar.opt"), rc::success);
    EXPECT_TRUE(options_.failOverMode);
    EXPECT_EQ(options_.myPrimaryServerName, u"A");
}

TEST_F(OptionsFiles, readersNeverSeeHalfAFile) {
    // One long comment puts NODENAME far behind the block, so a file cut short would be read
    // without it.
    const std::string tail(20000, '*');
    ASSERT_EQ(readUser("REPLSERVERNAME B\nREPLTCPSERVERADDRESS b\nREPLSERVERGUID 1\nMYREPLICATIONSERVER B\n" +
                       tail + "\nNODENAME n1\n"),
              rc::success);
    clientOptions writersOptions = options_;
    // A std::jthread asks for the stop and joins when it goes out of scope, so an ASSERT that
    // leaves the test early ends the writer, too.
    std::jthread writer([&](const std::stop_token& stop) {
        for (int port = 1; !stop.stop_requested(); port = port % 60000 + 1) {
            writersOptions.replServers[0].tcpPort = port;
            EXPECT_EQ(optSaveReplConnInfo(writersOptions), rc::success);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));  // the readers' turn
        }
    });
    for (int i = 0; i < 100; ++i) {
        ASSERT_EQ(optProcessOptions(input_, OptionFileKind::user, u"C:\\zar.opt"), rc::success) << i;
        ASSERT_EQ(options_.nodeName, u"N1");
        ASSERT_EQ(options_.replServers.size(), 1u);
    }
}

TEST_F(OptionsFiles, aSectionOfAnotherProductComesWhole) {
    setenv("ZAR_TEST_DIRECTORY", "deep", 1);
    machine_.write("other.ini", "[a]\nx=1\n[b]\nplace=C:\\%ZAR_TEST_DIRECTORY%\ny=2\n[c]\n");
    std::vector<std::u16string> lines;
    // Two lines need a limit of 3, as a result that fills the limit counts as possibly cut. With 2
    // the same lines come with rc::patternTooLong.
    EXPECT_EQ(psGetStanza(u"C:\\other.ini", u"b", 3, lines), Rc());
    EXPECT_EQ(lines, (std::vector<std::u16string>{u"place=C:\\deep", u"y=2"}));
    EXPECT_EQ(psGetStanza(u"C:\\other.ini", u"b", 2, lines), rc::patternTooLong);
    EXPECT_EQ(lines.size(), 2u);
    for (const char16_t* const none : {u"c", u"d"})
        EXPECT_EQ(psGetStanza(u"C:\\other.ini", none, 3, lines), rc::notFound);
}

TEST_F(OptionsFiles, aLockHoldsInOneProcessToo) {
    machine_.write("zar.opt", "");
    OptionsFileLock first;
    ASSERT_TRUE(first.take(options_, u"C:\\zar.opt"));
    // Set before the release: had the second lock been granted while the first was held, its
    // thread could find false here.
    std::atomic<bool> released = false;
    std::jthread second([&] {
        clientOptions others;
        OptionsFileLock lock;
        EXPECT_TRUE(lock.take(others, u"C:\\zar.opt"));
        EXPECT_TRUE(released);
    });
    std::this_thread::yield();
    released = true;
    first.release();
}

}  // namespace
}  // namespace zar
