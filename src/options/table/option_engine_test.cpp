/*
 * Sets options by name and by id, as the application, an options file or a server, and compares
 * return codes, fields and shown values with what is expected. Some tests go through a list of
 * single cases; others walk the whole option table, so that a new row is tested without being
 * named here. The fixture starts with options as clientOptions builds them, without the defaults
 * of a program; tests that need those call optInitOptions themselves.
 */
#include "options/table/option_engine.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "base/codes.h"
#include "options/files/option_lines.h"
#include "options/table/option_callbacks.h"
#include "options/table/option_defaults.h"
#include "options/table/option_display.h"
#include "options/table/option_messages.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

class OptionEngine : public testing::Test {
protected:
    // Goes by the rules between sources in option_lines.h, not straight to optSetOption, so a
    // value can be accepted here and yet not be stored.
    Rc set(std::u16string_view name, std::u16string_view value) {
        return optSetOptionAnySource(input_, name, value, optionSource::application);
    }
    std::string shown(OptionId id) { return toUtf8(optShownValue(options_, id)); }

    TestMachine machine_;
    clientOptions options_;
    // input_ refers to options_ and so must be declared after it. One input serves a whole test,
    // so from and anyProgram stay as a test sets them until its end.
    OptionInput input_{options_};
};

// DOMA and DO both begin DOMAIN, yet only the first is long enough. A longer word does not fit
// either: COMPRESSIONS finds nothing.
TEST(OptionNames, mayBeCutDownAsFarAsTheTableSays) {
    struct {
        const char16_t* text;
        OptionId id;
    } const cases[] = {
        {u"DOMA", OptionId::domain},
        {u"domno", OptionId::domNode},
        {u"DO", OptionId::none},
        {u"D", OptionId::none},
        {u"DOMAIN.IM", OptionId::domainImage},
        {u"DOMAIN.I", OptionId::none},
        {u"VMSKIPMAXVMDKS", OptionId::vmSkipMaxVirtualDisks},
        {u"PP", OptionId::none},  // an operand of commands
        {u"COMPRESSIONS", OptionId::none},
        {u"", OptionId::none},
        {u"\xE4", OptionId::none},
    };
    for (const auto& c : cases) EXPECT_EQ(optGetOptionIdByName(c.text), c.id) << toUtf8(c.text);
    EXPECT_EQ(optGetOptionName(u"PRESERVEPATH")->id, optGetOptionName(u"PP")->id);
}

TEST(OptionTable, describesEveryOptionOnce) {
    // A row added or removed needs a new count here.
    EXPECT_EQ(optionTable().size(), 371u);
    for (const OptionRow& row : optionTable()) {
        // Comparing addresses also finds two rows with one id, as the lookup can return only one
        // of them.
        EXPECT_EQ(optGetOptionRow(row.id), &row) << static_cast<int>(row.id);
        EXPECT_FALSE(optNameOfId(row.id).empty()) << static_cast<int>(row.id);
    }
}

TEST_F(OptionEngine, defaultsAreTheOnesThatPeersExpect) {
    EXPECT_EQ(optInitOptions(options_, ProgramType::backup), rc::success);
    EXPECT_EQ(options_.serverName, u"ZARSERV");
    EXPECT_EQ(options_.namedPipeName, u"\\\\.\\pipe\\Server1");
    EXPECT_EQ(options_.tcpPort, 1500);
    EXPECT_EQ(options_.txnByteLimit, 26214400u);
    EXPECT_EQ(options_.resourceUtilization, 2);
    EXPECT_EQ(options_.lanFreeCommMethod, CommMethod::namedPipes);
    EXPECT_EQ(optInitOptions(options_, ProgramType::api), rc::success);
    EXPECT_EQ(options_.encryptKey, EncryptKey::none);
    EXPECT_EQ(optInitOptions(options_, static_cast<ProgramType>(99)), rc::invalidParameter);
}

// They do nothing here: a wrong value is told, and stops no backup.
TEST_F(OptionEngine, readsWhatHasNoEffect) {
    // The text in usual is expected after the defaults and the one in shown after the value; they
    // agree where the value is refused. Lists come back in an order of their own, as file fs
    // becomes fs file. In a command, quotes go only if one pair encloses all of it: the one with
    // two quoted words begins and ends with a quote and still keeps all four.
    struct {
        OptionId id;
        const char16_t* value;
        std::int32_t rc;
        const char *usual, *shown;
    } const cases[] = {
        {OptionId::schedMode, u"prom", 0, "POLLING", "PROMPTED"},
        {OptionId::schedMode, u"weekly", 400, "POLLING", "POLLING"},
        {OptionId::querySchedPeriod, u"10000", 400, "12", "12"},
        {OptionId::querySchedPeriod, u"24", 0, "12", "24"},
        {OptionId::managedServices, u"schedule,webclient", 0, "webclient", "schedule webclient"},
        {OptionId::managedServices, u"NONE", 400, "webclient", "webclient"},
        {OptionId::hsmLogEventFlags, u"file fs", 0, "", "fs file"},
        {OptionId::hsmLogRetention, u"7,S", 0, "10000", "7"},
        {OptionId::preScheduleCmd, u"sync now", 0, "", "sync now"},
        {OptionId::preScheduleCmd, u"\"sync now\" ", 0, "", "sync now"},
        {OptionId::preScheduleCmd, u"/my\" tools\"/stop shop", 0, "", "/my\" tools\"/stop shop"},
        {OptionId::preScheduleCmd, u"\"/my tools/stop\" \"my shop\"", 0, "",
         "\"/my tools/stop\" \"my shop\""},
        {OptionId::preScheduleCmd, u"", 0, "", ""},
        {OptionId::vcdPw, u"geheim", 0, "", "****"},
        {OptionId::makeSparseFile, u"no", 0, "Yes", "No"},
        {OptionId::hsmEnableImmediateMigrate, u"perhaps", 0, "", ""},  // not even read
    };
    for (const auto& c : cases) {
        ASSERT_EQ(optInitOptions(options_, ProgramType::backup), rc::success);
        EXPECT_EQ(shown(c.id), c.usual) << toUtf8(optNameOfId(c.id));
        // With these two, neither the source nor the program can stop optSetOption before the
        // value is read.
        input_.from = optionFrom::anywhere;
        input_.anyProgram = true;
        EXPECT_EQ(optSetOption(input_, c.id, c.value, OptionMode::store), c.rc) << toUtf8(c.value);
        EXPECT_EQ(shown(c.id), c.shown) << toUtf8(c.value);
        // The same value through set succeeds even where optSetOption has just refused it, as
        // wrong values of these options are let pass for the backup program.
        EXPECT_EQ(set(optNameOfId(c.id), c.value), rc::success) << toUtf8(c.value);
    }
    EXPECT_EQ(set(u"TCPPORT", u"1600"), rc::success);
    // The reset puts back the default port over the 1600 just set.
    optResetServerStanzas(options_);
    EXPECT_EQ(options_.tcpPort, 1500);
    options_.appType = ProgramType::api;
    // For the api program the wrong value that passed above is an error.
    EXPECT_EQ(set(u"SCHEDMODE", u"weekly"), rc::optionInvalid);
}

TEST_F(OptionEngine, takesTheBoundsThatPeopleAreTold) {
    input_.anyProgram = true;
    input_.from = optionFrom::anywhere;
    std::size_t tried = 0;
    for (const OptionName& name : optAllNames()) {
        // The bounds are taken from the text that people get, so the test fails when text and
        // reader drift apart.
        const std::string told = optAllowedValues(*name.row);
        const std::size_t from = told.find(" from "), to = told.rfind(" to ");
        if (from == told.npos || to == told.npos) continue;
        ++tried;
        // 6 and 4 are the lengths of the words searched for, with their blanks. Where a number
        // ends the text, find gives npos and substr takes the rest.
        for (const std::size_t at : {from + 6, to + 4}) {
            const std::string number = told.substr(at, told.find(' ', at) - at);
            EXPECT_EQ(set(name.name, toUtf16(number)), rc::success) << toUtf8(name.name) << ' ' << number;
        }
    }
    // Texts without a range are skipped, so a change of wording could leave nothing to try; the
    // count makes that fail.
    EXPECT_GT(tried, 50u);
}

TEST_F(OptionEngine, readsEveryFormOfValue) {
    // A TCPPORT of 18446744073709551617 is 2^64 + 1 and would pass as 1 if it wrapped. TCPBUFFSIZE
    // 512 gives 512 * 1024 - 1 = 524287, one less than the product, while TCPWINDOWSIZE 63 gives
    // 63 * 1024 = 64512. REPLACE and VMMAXVIRTUALDISKS accept a wrong value and then show NO and
    // 8.
    struct {
        const char16_t *name, *value;
        // The id is given apart from the name, because QUIET and VERBOSE are both shown through
        // verbose.
        OptionId id;
        const char* shown;  // null: refused
    } const cases[] = {
        {u"COMPRESSION", u"yes", OptionId::compression, "Yes"},
        {u"COMPRESSION", u"Nein", OptionId::compression, "No"},
        {u"COMPRESSION", u"maybe", OptionId::compression, nullptr},
        {u"TCPPORT", u"0x10", OptionId::tcpPort, "16"},
        {u"TCPPORT", u"12 abc", OptionId::tcpPort, "12"},
        {u"TCPPORT", u"12abc", OptionId::tcpPort, nullptr},
        {u"TCPPORT", u"0", OptionId::tcpPort, nullptr},
        {u"TCPPORT", u"32768", OptionId::tcpPort, nullptr},
        {u"TCPPORT", u"-1", OptionId::tcpPort, nullptr},
        {u"TCPPORT", u"18446744073709551617", OptionId::tcpPort, nullptr},
        {u"ERRORLOGMAX", u"2047", OptionId::errorLogMax, "2146435072"},
        {u"ERRORLOGMAX", u"2048", OptionId::errorLogMax, nullptr},
        {u"SUBFILECACHESIZE", u"1024", OptionId::subfileCacheSize, "1073741824"},
        {u"SUBFILECACHESIZE", u"1025", OptionId::subfileCacheSize, nullptr},
        {u"TXNBYTELIMIT", u"10MB", OptionId::txnByteLimit, "10485760"},
        {u"TXNBYTELIMIT", u"10X", OptionId::txnByteLimit, nullptr},
        {u"TXNBYTELIMIT", u"0x10", OptionId::txnByteLimit, nullptr},
        {u"TXNBYTELIMIT", u"32G", OptionId::txnByteLimit, "34359738368"},
        {u"TXNBYTELIMIT", u"33G", OptionId::txnByteLimit, nullptr},
        {u"TXNBYTELIMIT", u"17592186044416G", OptionId::txnByteLimit, nullptr},
        {u"IMAGEGAPSIZE", u"4G", OptionId::imageGapSize, "4194304"},
        {u"AUDITLOGGING", u"Y", OptionId::auditLogging, nullptr},
        {u"AUDITLOGGING", u"11", OptionId::auditLogging, "MAXIMUM"},
        {u"AUTOFSRENAME", u"y", OptionId::autoFsRename, "YES"},
        {u"REPLACE", u"bogus", OptionId::replace, "NO"},
        {u"VMMAXVIRTUALDISKS", u"999", OptionId::vmMaxVirtualDisks, "8"},
        {u"VMEXPIREPROTECT", u"no", OptionId::vmExpireProtect, "No"},
        {u"SERVERNAME", u"server1", OptionId::serverName, "SERVER1"},
        {u"TCPSERVERADDRESS", u"\"two words\" x", OptionId::tcpServerAddress, "two words"},
        {u"TCPSERVERADDRESS", u"\"open", OptionId::tcpServerAddress, nullptr},
        {u"VMBACKDIR", u"C:\\vm\\\\", OptionId::vmBackDir, "C:\\vm"},
        {u"VMBACKDIR", u"\\", OptionId::vmBackDir, nullptr},
        {u"ARCHMC", u"weekly", OptionId::archMc, "WEEKLY"},
        {u"CFGONLY", u"", OptionId::cfgOnly, "Yes"},
        {u"CFGONLY", u"yes", OptionId::cfgOnly, nullptr},
        {u"QUIET", u"", OptionId::verbose, "No"},
        {u"VERBOSE", u"", OptionId::verbose, "Yes"},
        {u"VERBOSE", u"no", OptionId::verbose, nullptr},        // only the server says it this way
        {u"E2AOBJNAME", u"no", OptionId::e2aObjName, nullptr},  // set by nobody
        {u"NODENAME", u"a*b", OptionId::nodeName, nullptr},
        {u"TCPBUFFSIZE", u"512", OptionId::tcpBuffSize, "524287"},
        {u"TCPBUFFSIZE", u"513", OptionId::tcpBuffSize, nullptr},
        {u"TCPWINDOWSIZE", u"63", OptionId::tcpWindowSize, "64512"},
        {u"COMMMETHOD", u"v6tcp", OptionId::commMethod, "V6TCP/IP"},
        {u"ERRORLOGRETENTION", u"7,S", OptionId::errorLogRetention, "7"},
        {u"ERRORLOGRETENTION", u"7 X", OptionId::errorLogRetention, nullptr},
        {u"ERRORLOGRETENTION", u"10000", OptionId::errorLogRetention, nullptr},
        {u"ERRORLOGRETENTION", u"n", OptionId::errorLogRetention, "10000"},
        {u"ERRORLOGRETENTION", u"N 7", OptionId::errorLogRetention, nullptr},
        {u"SNAPSHOTFSIDLEWAIT", u"2,500ms", OptionId::snapshotFsIdleWait, "2000"},
        {u"SNAPSHOTFSIDLEWAIT", u"1,2", OptionId::snapshotFsIdleWait, nullptr},
        {u"WEBPORTS", u"1581,0", OptionId::webPorts, "1581 0"},
        {u"WEBPORTS", u"1581", OptionId::webPorts, nullptr},
        {u"SNAPSHOTPROVIDERFS", u"ruru", OptionId::snapshotProviderFs, "VSS"},
        {u"MEMORYEFFICIENTBACKUP", u"diskcachem", OptionId::memoryEfficientBackup, "Yes"},
    };
    input_.anyProgram = true;
    for (const auto& c : cases) {
        // A refused value must leave what the cases before it stored, so the text from before is
        // the one expected then.
        const std::string before = shown(c.id);
        const Rc rc = set(c.name, c.value);
        EXPECT_EQ(rc.ok(), c.shown != nullptr)
            << toUtf8(c.name) << ' ' << toUtf8(c.value) << ": " << rc.number();
        EXPECT_EQ(shown(c.id), c.shown ? c.shown : before) << toUtf8(c.name) << ' ' << toUtf8(c.value);
    }
}

TEST_F(OptionEngine, checkingChangesNothing) {
    const clientOptions before = options_;
    // The input's from is still userFile here, so rows closed to that source are refused before
    // their value is read. The return codes do not matter, only that nothing is stored.
    for (const OptionRow& row : optionTable())
        for (const char16_t* value : {u"", u"yes", u"7", u"C:\\dir", u"PROMPT"})
            (void)optSetOption(input_, row.id, value, OptionMode::check);
    for (const OptionRow& row : optionTable())
        EXPECT_EQ(shown(row.id), toUtf8(optShownValue(before, row.id)));
    // The domain names and the include-exclude list are looked at directly, as a shown value need
    // not tell of each change to a list.
    EXPECT_TRUE(options_.domain.names.empty());
    EXPECT_FALSE(options_.inclExcl);
}

TEST_F(OptionEngine, everyOptionTakesAValueAndShowsIt) {
    // One of these fits each option that can be set at all.
    const char16_t* values[] = {u"yes",  u"",      u"2",   u"16",     u"200",   u"2000",     u"10M",
                                u"NONE", u"/word", u"0 0", u"ACCESS", u"TCPIP", u"SCHEDULE", u"C:\\"};
    input_.anyProgram = true;
    // options_ carries over from row to row, and some rows depend on that: REPLTCPPORT is refused
    // until a REPLSERVERNAME was taken.
    for (const OptionRow& row : optionTable()) {
        // No source at all may set such an option.
        if (row.sources == 0) continue;
        const bool taken = std::ranges::any_of(values, [&](const char16_t* value) {
            return optSetOptionAnySource(input_, optNameOfId(row.id), value, optionSource::application).ok();
        });
        // These rows may refuse the whole list: keywords have their own loop below, and the others
        // read values that nothing in the list needs to fit.
        const bool needsMore = !row.reading.keywords.empty() || row.id == OptionId::language ||
                               row.id == OptionId::testFlags || row.id == OptionId::traceFlags ||
                               row.id == OptionId::tFlags || row.id == OptionId::inclExcl ||
                               row.reading.callback == mxIECallBack;
        EXPECT_TRUE(taken || needsMore) << toUtf8(optNameOfId(row.id));
        for (const OptionKeyword& keyword : row.reading.keywords)
            EXPECT_TRUE(
                optSetOptionAnySource(input_, optNameOfId(row.id), keyword.word, optionSource::application)
                    .ok())
                << toUtf8(optNameOfId(row.id)) << ' ' << toUtf8(keyword.word);
    }
}

TEST_F(OptionEngine, passwordsAreNeverShown) {
    EXPECT_EQ(set(u"PASSWORD", u"geheim"), rc::success);
    EXPECT_EQ(set(u"VMCPW", u"geheim"), rc::success);
    EXPECT_EQ(options_.password.reveal(), "geheim");
    EXPECT_EQ(shown(OptionId::password), "****");
    EXPECT_EQ(shown(OptionId::vmcPw), "****");
    EXPECT_EQ(maskSecret(OptionId::qcmaPassword, u"geheim"), u"****");
    EXPECT_EQ(maskSecret(OptionId::nodeName, u"N1"), u"N1");
    // The flag B is lost with the password, as the cut takes all after the first colon.
    EXPECT_EQ(maskSecret(OptionId::testFlags, u"A ADLDAPPASSWORD:\"a geheim\" B"), u"A ADLDAPPASSWORD:");
}

TEST_F(OptionEngine, theCallersOptionsStay) {
    options_.serverName = u"CALLERS";
    // The mark says that the caller's server name holds: SERVERNAME is accepted below and changes
    // nothing. OPTFILE and PASSWORDDIR from the application are passed over without such a mark.
    options_.marked.serverName = true;
    options_.optFile = u"first.opt";
    EXPECT_EQ(set(u"SERVERNAME", u"other"), rc::success);
    EXPECT_EQ(set(u"OPTFILE", u"other.opt"), rc::success);
    EXPECT_EQ(set(u"PASSWORDDIR", u"C:\\pw"), rc::success);
    EXPECT_EQ(options_.serverName, u"CALLERS");
    EXPECT_EQ(options_.optFile, u"first.opt");
    EXPECT_EQ(options_.passwordDir, u"");

    // The command line's COMPRESSION beats the file's, which is still checked.
    EXPECT_EQ(set(u"COMPRESSION", u"yes"), rc::success);
    // Success does not mean stored: the last line of the test finds compression still on.
    EXPECT_EQ(optProcessOptionLine(input_, u"COMPRESSION", u"no", 1, OptionMode::store, optionSource::file),
              rc::success);
    EXPECT_EQ(
        optProcessOptionLine(input_, u"COMPRESSION", u"maybe", 1, OptionMode::store, optionSource::file),
        rc::optionInvalid);
    EXPECT_TRUE(options_.compression);
}

TEST_F(OptionEngine, remembersWhoSetAnOption) {
    // Mixed is also the answer when nobody has set the option; one source makes it false and a
    // second one true again.
    EXPECT_TRUE(optSourceIsMixed(options_, OptionId::tcpPort));
    EXPECT_EQ(optProcessOptionLine(input_, u"TCPPORT", u"1600", 1, OptionMode::store, optionSource::file),
              rc::success);
    EXPECT_FALSE(optSourceIsMixed(options_, OptionId::tcpPort));
    EXPECT_EQ(optSetOptionById(input_, u"TCPPORT 1700", optionSource::serverForced), rc::success);
    EXPECT_TRUE(optIsServerForced(options_, OptionId::tcpPort));
    EXPECT_TRUE(optSourceIsMixed(options_, OptionId::tcpPort));
    EXPECT_EQ(optSetOptionText(input_, u"tcpport 1700", optionSource::file),
              rc::optionInvalid);  // capitals only
    // Reinitialising also clears the record that the server forced the option.
    optReinitialize(options_);
    EXPECT_FALSE(optIsServerForced(options_, OptionId::tcpPort));
}

TEST_F(OptionEngine, anotherNodesPasswordIsAskedFor) {
    EXPECT_EQ(set(u"PASSWORDACCESS", u"generate"), rc::success);
    // VIRTUALNODENAME becomes the node name and turns passwordAccess to prompt. Later lines with
    // generate or save are accepted, yet prompt is what they store, so it makes no difference
    // whether generate came before or after.
    EXPECT_EQ(set(u"VIRTUALNODENAME", u"other"), rc::success);
    EXPECT_EQ(options_.nodeName, u"OTHER");
    EXPECT_EQ(options_.passwordAccess, PasswordAccess::prompt);
    EXPECT_EQ(set(u"PASSWORDACCESS", u"generate"), rc::success);
    EXPECT_EQ(set(u"ENCRYPTKEY", u"save"), rc::success);
    EXPECT_EQ(options_.passwordAccess, PasswordAccess::prompt);
    EXPECT_EQ(options_.encryptKey, EncryptKey::prompt);
    // A later NODENAME does not take the virtual name's place.
    EXPECT_EQ(set(u"NODENAME", u"mine"), rc::success);
    EXPECT_EQ(options_.nodeName, u"OTHER");
    EXPECT_EQ(set(u"VIRTUALNODENAME", std::u16string(65, u'x')), rc::optionInvalid);
}

TEST_F(OptionEngine, replicationServersAreFilledOneByOne) {
    // A line about a server belongs to the REPLSERVERNAME named last, so without one it is
    // refused.
    EXPECT_EQ(set(u"REPLTCPPORT", u"1501"), rc::optionInvalid);  // of which server?
    EXPECT_EQ(set(u"REPLSERVERNAME", u"B"), rc::success);
    EXPECT_EQ(set(u"MYREPLICATIONSERVER", u"B"), rc::optionInvalid);  // no address yet
    EXPECT_EQ(set(u"REPLTCPSERVERADDRESS", u"b.example"), rc::success);
    EXPECT_EQ(set(u"REPLSERVERGUID", u"1.2.3"), rc::success);
    EXPECT_EQ(set(u"REPLSERVERNAME", u"C"), rc::success);
    EXPECT_EQ(set(u"REPLTCPPORT", u"1502"), rc::success);
    // B is accepted now that its address was given, and small letters match it too.
    EXPECT_EQ(set(u"MYREPLICATIONSERVER", u"b"), rc::success);
    ASSERT_EQ(options_.replServers.size(), 2u);
    // The port went to C, which was named last, not to B.
    EXPECT_EQ(options_.replServers[1].tcpPort, 1502);
    EXPECT_TRUE(options_.failOverMode);
    // A server cannot smuggle lines into the options file.
    EXPECT_EQ(
        optSetOptionAnySource(input_, u"REPLSERVERNAME", u"\"X\nPRESCHEDULECMD evil\"", optionSource::server),
        rc::optionInvalid);
}

}  // namespace
}  // namespace zar
