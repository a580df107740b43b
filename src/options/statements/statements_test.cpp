#include <gtest/gtest.h>

#include "base/codes.h"
#include "options/codes.h"
#include "options/files/option_lines.h"
#include "options/statements/borrowed_patterns.h"
#include "options/statements/image_options.h"
#include "options/statements/include_exclude.h"
#include "options/statements/statement_display.h"
#include "options/statements/statement_matching.h"
#include "options/table/option_defaults.h"
#include "options/table/option_processing.h"
#include "platform/names/path_map.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/option_ids.h"
#include "system/codes.h"

namespace zar {
namespace {

class Statements : public testing::Test {
protected:
    Statements() { EXPECT_EQ(optInitOptions(options_, ProgramType::backup), rc::success); }

    Rc set(std::u16string_view name, std::u16string_view value, std::uint16_t source = optionSource::file) {
        return optProcessOptionLine(input_, name, value, 7, OptionMode::store, source);
    }
    Rc readFile(std::string_view content) {
        machine_.write("zar.opt", content);
        return optProcessOptions(input_, OptionFileKind::user, u"C:\\zar.opt");
    }
    std::shared_ptr<const ieListAnchor> anchor() const { return statementsOf(options_); }
    const ieEntry& newest() const { return *anchor()->fileList.begin(); }

    TestMachine machine_;
    clientOptions options_;
    OptionInput input_{options_};
};

TEST(BorrowedPatterns, areAnsweredWithTheStatementThatDoesIt) {
    struct {
        const char16_t *option, *pattern, *meant;
    } const cases[] = {
        {u"EXCLUDE.DIR", u"**/code", u"EXCLUDE.DIR /.../code"},
        {u"EXCLUDE.DIR", u"*/code", u"EXCLUDE.DIR /.../code"},
        {u"EXCLUDE.DIR", u"./code/vss", u"EXCLUDE.DIR /.../code/vss"},
        {u"EXCLUDE.DIR", u"/srv/**/code/**", u"EXCLUDE.DIR /srv/.../code"},
        {u"EXCLUDE", u"**/*.h", u"EXCLUDE /.../*.h"},
        {u"EXCLUDE", u"code/", u"EXCLUDE.DIR /.../code"},
        {u"EXCLUDE", u"code/vss", u"EXCLUDE /.../code/vss (a file), EXCLUDE.DIR /.../code/vss (a folder)"},
        {u"EXCLUDE", u"/home/anna/code/**", u"EXCLUDE.DIR /home/anna/code"},
        {u"EXCLUDE", u"$HOME/my code/*.o", u"EXCLUDE \"~/my code/*.o\""},
        {u"EXCLUDE", u"~/code/**/*.o", u"EXCLUDE ~/code/.../*.o"},
        {u"INCLUDE.ENCRYPT", u"/**", u"INCLUDE.ENCRYPT /.../*"},
        {u"INCLUDE.ENCRYPT", u"code/", u"INCLUDE.ENCRYPT /.../code/.../*"},
        {u"INCLUDE.ENCRYPT", u"yes", u"INCLUDE.ENCRYPT /.../*"},
        {u"INCLUDE.ENCRYPT", u"~", u"INCLUDE.ENCRYPT ~/.../*"},
        {u"EXCLUDE", u"sh:**/code/", u"EXCLUDE.DIR /.../code"},
        {u"EXCLUDE", u"fm:*.iso", u"EXCLUDE *.iso"},
        {u"EXCLUDE", u"*.iso", u""},
        {u"EXCLUDE.DIR", u"code", u""},
        {u"EXCLUDE.DIR", u"/.../code", u""},
        {u"EXCLUDE", u"~/code/*", u""},
        {u"EXCLUDE", u"C:\\code\\*", u""},
    };
    for (const auto& c : cases) {
        const std::u16string_view option = c.option;
        const IeMode mode = option.starts_with(u"EX") ? IeMode::exclude : IeMode::include;
        const IeKind kind = option.ends_with(u".DIR")       ? IeKind::dir
                            : option.ends_with(u".ENCRYPT") ? IeKind::encryption
                                                            : IeKind::all;
        EXPECT_EQ(toUtf8(mxMeantStatement(option, mode, kind, c.pattern)), toUtf8(c.meant))
            << toUtf8(c.pattern);
    }
}

TEST_F(Statements, takeWhatTheirKindAllows) {
    struct {
        const char16_t *name, *value;
        Rc rc;
    } const cases[] = {
        {u"EXCLUDE", u"C:\\temp\\*", rc::success},
        {u"EXCLUDE", u"\"C:\\my files\\*\"", rc::success},
        {u"EXCLUDE", u"\"C:\\temp\\*", rc::optionQuote},
        {u"EXCLUDE", u"C:\\[a", rc::patternOpen},
        {u"EXCLUDE", u"C:\\a...\\b", rc::patternDelimiter},
        {u"EXCLUDE.DIR", u"C:\\...x", rc::patternDirsOpen},
        {u"EXCLUDE.DIR", u"C:\\temp", rc::success},
        {u"EXCLUDE.FS", u"E:", rc::success},
        {u"EXCLUDE.SYSTEMOBJECT", u"registry", rc::success},
        {u"INCLUDE.SYSTEMOBJECT", u"REGISTRY", rc::invalidParameter},
        {u"EXCLUDE.SYSTEMOBJECT", u"ALL", rc::invalidParameter},
        {u"INCLUDE.SYSTEMSTATE", u"ALL", rc::success},
        {u"EXCLUDE.SYSTEMSERVICE", u"ALL", rc::invalidParameter},
        {u"EXCLUDE.SYSTEMSERVICE", u"BITS", rc::success},
        {u"INCLUDE.FS", u"c:", rc::optionInvalid},
        {u"INCLUDE.FS", u"SNAPSHOTPROVIDERFS=VSS", rc::optionInvalid},
        {u"INCLUDE.FS", u"c: SNAPSHOTPROVIDERFS=VSS", rc::success},
        {u"INCLUDE.FS", u"c: SNAPSHOTPROVIDERFS=LINUX_LVM", rc::optionInvalid},
        {u"INCLUDE.IMAGE", u"e: DYNAMICIMAGE=YES", rc::optionInvalid},
        {u"INCLUDE.IMAGE", u"e: mc1 DYNAMICIMAGE=NO IMAGEGAPSIZE=1M", rc::success},
        {u"INCLUDE.IMAGE", u"e: TOC=YES", rc::optionInvalid},
        {u"INCLUDE.FS.NAS", u"/vol/* mc1 TOC=PREF", rc::success},
        {u"INCLUDE.VMSNAPSHOTATTEMPTS", u"vm1 0 0", rc::optionInvalid},
        {u"INCLUDE.VMSNAPSHOTATTEMPTS", u"vm1 2 0", rc::success},
        {u"INCLUDE.VMSNAPSHOTATTEMPTS", u"vm1 11 1", rc::optionInvalid},
        {u"INCLUDE.VMSNAPSHOTATTEMPTS", u"vm1 2", rc::invalidParameter},
        {u"INCLUDE.VAPP", u"dc::vapp", rc::optionInvalid},
        {u"INCLUDE.VAPP", u"dc::vapp::vm MC", rc::success},
        {u"INCLUDE.SIZE", u"C:\\* SIZE=10M", rc::optionInvalid},
        {u"INCLUDE.SIZE", u"C:\\* BIG", rc::optionInvalid},
        {u"INCLUDE.SIZE", u"C:\\* BIG SIZE=16E", rc::invalidParameter},
        {u"INCLUDE.SIZE", u"C:\\* BIG SIZE=10M", rc::success},
        {u"EXCLUDE.DEDUP", u"* IEOBJTYPE=ASR", rc::success},
        {u"EXCLUDE.DEDUP", u"* IEOBJTYPE=OTHER", rc::optionInvalid},
        {u"INCLUDE.VMKRVVSS", u"vm* OPTIONS=KEEPSQLLOG", rc::success},
        {u"INCLUDE.VMDISK", u"vm1 \"Hard Disk 1\" mc1", rc::success},
    };
    std::size_t taken = 0;
    for (const auto& c : cases) {
        EXPECT_EQ(set(c.name, c.value), c.rc) << toUtf8(c.name) << ' ' << toUtf8(c.value);
        taken += c.rc.ok();
    }
    // What was refused left nothing behind.
    const auto lists = anchor();
    EXPECT_EQ(lists->fileList.size() + lists->sizeList.size() + lists->dirList.size() + lists->fsList.size(),
              taken);
    EXPECT_EQ(lists->sizeList.size(), 1u);
    EXPECT_EQ(lists->sizeList.begin()->details().size, 10u << 20);
}

TEST_F(Statements, keepTheirWords) {
    EXPECT_EQ(
        set(u"INCLUDE.FS",
            u"c: SNAPSHOTPROVIDERFS=VSS PRESNAPSHOTCMD=\"stop it\" MEMORYEFFICIENTBACKUP=DISKCACHEMETHOD"),
        rc::success);
    auto found = mxFindOptionEntry(*anchor(), u"C:\\IE_FS\\IE_FS", IeKind::fs, MatchCase::exact);
    ASSERT_TRUE(found && found->details().imageOptions);
    const clientOptions& own = found->details().imageOptions->values;
    EXPECT_EQ(own.snapshotProviderFs, SnapshotProvider::vss);
    EXPECT_EQ(own.preSnapshotCmd, u"stop it");
    EXPECT_TRUE(own.diskCacheMethod);
    EXPECT_FALSE(found->details().imageOptions->given(OptionId::postSnapshotCmd));

    // A server must not run commands here when that is forbidden, this way neither.
    options_.srvPrePostSnapDisabled = true;
    EXPECT_EQ(set(u"INCLUDE.FS", u"d: PRESNAPSHOTCMD=evil", optionSource::server), rc::success);
    found = mxFindOptionEntry(*anchor(), u"D:\\IE_FS\\IE_FS", IeKind::fs, MatchCase::exact);
    ASSERT_TRUE(found && found->details().imageOptions);
    EXPECT_EQ(found->details().imageOptions->values.preSnapshotCmd, u"");

    EXPECT_EQ(set(u"INCLUDE", u"C:\\* mymc"), rc::success);
    EXPECT_EQ(newest().details().mgmtClass, u"MYMC");
    EXPECT_EQ(newest().details().lineNumber, 7u);
    EXPECT_EQ(set(u"INCLUDE.VAPP", u"dc::vapp::vm mc"), rc::success);
    EXPECT_EQ(newest().details().name, u"dc&&vapp&&vm");
    EXPECT_EQ(mxEntryText(newest()), u"dc::vapp::vm");
}

TEST_F(Statements, ofFileSpacesTakeFoldersAsPeopleMeanThem) {
    EXPECT_EQ(set(u"INCLUDE.FS", toUtf16(machine_.linuxPath("")) + u" MEMORYEFFICIENTBACKUP=YES"),
              rc::success);
    EXPECT_TRUE(mxFindOptionEntry(*anchor(), u"C:\\IE_FS\\IE_FS", IeKind::fs, MatchCase::exact));
    machine_.write("mnt/data/f", "");
    EXPECT_EQ(set(u"EXCLUDE.FS", toUtf16(machine_.linuxPath("mnt/data"))), rc::success);
    EXPECT_EQ(set(u"EXCLUDE.FS", u"C:"), rc::success);
    EXPECT_EQ(anchor()->fsList.size(), 1u);
    ASSERT_EQ(anchor()->dirList.size(), 1u);
    EXPECT_TRUE(mxMatch(anchor()->dirList.begin()->pattern, u"C:\\mnt\\data", MatchCase::exact));
}

TEST_F(Statements, keepTheBlanksOfQuotedNames) {
    EXPECT_EQ(readFile("EXCLUDE   \"C:\\my  files\\*\"\n"), rc::success);
    EXPECT_EQ(mxEntryText(newest()), u"C:\\my  files\\*");
    EXPECT_EQ(readFile("INCLUDE 'C:\\my  files\\*'   mc\n"), rc::success);
    EXPECT_EQ(mxEntryText(newest()), u"C:\\my  files\\*");
    EXPECT_EQ(newest().details().mgmtClass, u"MC");
}

TEST_F(Statements, ofFilesKnowWhereTheyStand) {
    machine_.write("ie.txt", "* list\nEXCLUDE *.tmp\nEXCLUDE.DIR \\temp\n");
    EXPECT_EQ(readFile("EXCLUDE.FILE *.o\nINCLEXCL C:\\ie.txt\nINCLEXCL C:\\ie.txt\nEXCLUDE *.log\n"),
              rc::success);
    const auto lists = anchor();
    ASSERT_EQ(lists->fileList.size(), 3u);
    ASSERT_EQ(lists->dirList.size(), 1u);
    EXPECT_EQ(newest().sourceId, 0u);
    EXPECT_EQ(std::next(lists->fileList.begin())->sourceId, 4u);
    EXPECT_EQ(mxGetSourceName(options_, 4), u"\"C:\\ie.txt\"");
    EXPECT_EQ(mxGetSourceName(options_, 0), u"C:\\zar.opt");

    // A bad line is told with the file that it stands in.
    machine_.write("ie.txt", "EXCLUDE *.tmp\nTCPPORT 1500\n");
    EXPECT_EQ(readFile("INCLEXCL C:\\ie.txt\n"), rc::optionInvalid);
    EXPECT_EQ(input_.error.file, u"C:\\ie.txt");
    EXPECT_EQ(input_.error.lineNumber, 2u);
    EXPECT_EQ(input_.error.option, u"TCPPORT");
    EXPECT_EQ(input_.origin, StatementOrigin::optionsFile);

    machine_.write("my ie.txt", "EXCLUDE *.bak\n");
    for (const char* quote : {"", "\"", "'"}) {
        EXPECT_EQ(readFile("INCLEXCL " + std::string(quote) + "C:\\my ie.txt" + quote + "\n"), rc::success);
        EXPECT_EQ(mxEntryText(newest()), u"*\\...\\*.bak");
    }

    EXPECT_EQ(readFile("INCLEXCL C:\\missing.txt\n"), rc::optionInvalid);
    EXPECT_EQ(input_.error.rc, rc::inclExclFileMissing);
    EXPECT_EQ(input_.error.file, u"C:\\zar.opt");
    EXPECT_EQ(input_.error.line, u"INCLEXCL C:\\missing.txt");
    machine_.write("ie.txt", "EXCLUDE *.tmp\n");
    EXPECT_EQ(readFile("INCLEXCL C:\\ie.txt\nTCPPORT x\n"), rc::optionInvalid);
    EXPECT_EQ(input_.error.file, u"C:\\zar.opt");
    EXPECT_EQ(input_.error.lineNumber, 2u);
}

TEST_F(Statements, thatComeTwiceAreTold) {
    EXPECT_EQ(set(u"EXCLUDE", u"*.a"), rc::success);
    EXPECT_EQ(set(u"EXCLUDE", u"*.b"), rc::success);
    EXPECT_EQ(set(u"INCLUDE", u"*.a"), rc::success);
    EXPECT_EQ(set(u"INCLUDE.SIZE", u"*.a MC SIZE=1M"), rc::success);
    EXPECT_EQ(set(u"INCLUDE.SIZE", u"*.a MC SIZE=2M"), rc::success);
    EXPECT_EQ(set(u"EXCLUDE.SYSTEMOBJECT", u"REGISTRY"), rc::success);
    EXPECT_EQ(set(u"EXCLUDE.SYSTEMOBJECT", u"SYSVOL"), rc::success);
    EXPECT_EQ(mxTellOfRepetitions(*anchor(), 0xFFFF), 0u);
    EXPECT_EQ(set(u"EXCLUDE", u"*.a", optionSource::server), rc::success);
    EXPECT_EQ(mxTellOfRepetitions(*anchor(), optionSource::server), 1u);
    EXPECT_EQ(mxTellOfRepetitions(*anchor(), optionSource::file), 0u);
}

TEST_F(Statements, canBeRemovedBySourceAndText) {
    EXPECT_EQ(set(u"EXCLUDE", u"*.a"), rc::success);
    input_.origin = StatementOrigin::system;
    EXPECT_EQ(set(u"EXCLUDE", u"*.b", optionSource::application), rc::success);
    EXPECT_EQ(set(u"EXCLUDE.DIR", u"\\b", optionSource::application), rc::success);
    input_.origin = StatementOrigin::optionsFile;
    EXPECT_EQ(mxAddDirExclude(input_, u"C:\\[a-c]", 0), rc::success);
    EXPECT_EQ(mxAddDirExclude(input_, u"C:\\[abc]", 5), rc::success);
    const auto before = anchor();

    ieListAnchor& own = editStatements(input_);
    mxRemoveEntriesBySource(own, StatementOrigin::system);
    EXPECT_EQ(own.fileList.size(), 1u);
    EXPECT_EQ(own.dirList.size(), 2u);
    EXPECT_EQ(mxRemoveDirExclude(own, u"c:\\[ABC]"), 0u);
    EXPECT_FALSE(mxRemoveDirExclude(own, u"C:\\[abc]"));
    EXPECT_TRUE(own.dirList.empty());
    mxRemoveEntriesBySource(own, optionSource::file);
    EXPECT_TRUE(own.fileList.empty());
    EXPECT_EQ(before->fileList.size(), 2u);  // who reads keeps what it had
    EXPECT_EQ(before->dirList.size(), 3u);
}

TEST_F(Statements, mayNameLinuxPaths) {
    EXPECT_EQ(set(u"EXCLUDE.DIR", toUtf16(machine_.folder() + "/C/tmp/")), rc::success);
    EXPECT_EQ(set(u"EXCLUDE", toUtf16(machine_.folder() + "/C/home/.../*.o")), rc::success);
    EXPECT_EQ(mxDisplayPattern(anchor()->dirList.begin()->pattern), u"C:\\tmp");
    EXPECT_EQ(mxEntryText(newest()), u"C:\\home\\...\\*.o");
}

TEST_F(Statements, mayLieBelowTheClientsOwn) {
    EXPECT_EQ(set(u"EXCLUDE", u"C:\\a"), rc::success);
    input_.origin = StatementOrigin::generated;
    EXPECT_EQ(set(u"EXCLUDE", u"C:\\own"), rc::success);
    ieEntry entry;
    entry.mode = IeMode::exclude;
    entry.kind = IeKind::all;
    EXPECT_EQ(AddIncludeExcludeEntry(input_, u"C:\\b", std::move(entry), EntryPlace::belowOwn), rc::success);
    std::u16string order;
    for (const auto& one : anchor()->fileList) order += mxEntryText(one) + u' ';
    EXPECT_EQ(order, u"C:\\own C:\\b C:\\a ");
}

TEST_F(Statements, keepTheirPlacesWhenTheyAreReadAgain) {
    machine_.write("rules.txt", "EXCLUDE C:\\b\n");
    EXPECT_EQ(readFile("EXCLUDE C:\\a\nINCLEXCL C:\\rules.txt\nEXCLUDE C:\\c\nCOMPRESSION YES\n"),
              rc::success);
    options_.optFile = u"C:\\zar.opt";
    EXPECT_EQ(set(u"EXCLUDE", u"C:\\typed", optionSource::application), rc::success);
    EXPECT_EQ(optPostProcessOptions(input_), rc::success);
    input_.origin = StatementOrigin::server;
    EXPECT_EQ(set(u"INCLUDE", u"C:\\server", optionSource::server), rc::success);
    // Each of ours, and a star for those of the machine.
    const auto order = [&] {
        std::u16string names;
        for (const auto& one : anchor()->fileList) {
            const bool isOwn = one.sourceId == 2 || one.sourceId == 3;
            if (!isOwn || !names.ends_with(u"* ")) names += isOwn ? u"* " : mxEntryText(one).substr(3) + u' ';
        }
        return names;
    };
    EXPECT_EQ(order(), u"server * typed c b a ");
    const std::size_t count = anchor()->fileList.size();

    machine_.write("rules.txt", "EXCLUDE C:\\new\nEXCLUDE.DIR C:\\folder\n");
    machine_.write("zar.opt", "INCLEXCL C:\\rules.txt\nEXCLUDE C:\\c\nEXCLUDE C:\\d\nCOMPRESSION NO\n");
    EXPECT_EQ(optRefreshStatements(options_), rc::success);
    EXPECT_EQ(order(), u"server * typed d c new ");
    EXPECT_EQ(anchor()->fileList.size(), count);
    EXPECT_TRUE(options_.compression);  // only rules are read
    const ieEntry& ofFile = *std::prev(anchor()->fileList.end());
    EXPECT_EQ(mxGetSourceName(options_, ofFile.sourceId), u"\"C:\\rules.txt\"");

    machine_.write("rules.txt", "EXCLUDE C:\\[a\n");
    EXPECT_TRUE(optRefreshStatements(options_).failed());
    EXPECT_EQ(order(), u"server * typed d c new ");
}

TEST_F(Statements, answerQuestionsAboutOneObject) {
    for (const char16_t* line : {
             u"EXCLUDE.COMPRESSION *.zip",
             u"EXCLUDE.COMPRESSION C:\\a\\*",
             u"INCLUDE.COMPRESSION C:\\a\\*.txt",
             u"EXCLUDE.DEDUP C:\\x\\* IEOBJTYPE=ASR",
             u"INCLUDE.DEDUP C:\\y\\* IEOBJTYPE=FILE",
             u"INCLUDE.VMKRVVSS vm1 OPTIONS=KEEPSQLLOG",
             u"EXCLUDE.VMDISK vm1 \"Disk 1\"",
             u"EXCLUDE.VMDISK vm1 \"Disk 2\"",
             u"EXCLUDE.SYSTEMSERVICE bits",
             u"EXCLUDE.SYSTEMOBJECT registry",
             u"EXCLUDE.VMSYSTEMSERVICE one",
             u"EXCLUDE.VMSYSTEMSERVICE two",
             u"EXCLUDE.FS E:\\",
         })
        ASSERT_EQ(optSetOptionText(input_, line, optionSource::file), rc::success) << toUtf8(line);
    const ieListAnchor& lists = *anchor();
    const auto ask = [&](std::u16string_view name, IeKind kind, IeSubType type = 0) {
        return mxMatchOptionList(lists, name, kind, MatchCase::exact, type);
    };
    EXPECT_EQ(ask(u"C:\\a\\b.txt", IeKind::compression), IeMode::include);
    EXPECT_EQ(ask(u"C:\\a\\b.o", IeKind::compression), IeMode::exclude);
    EXPECT_EQ(ask(u"C:\\b\\c.zip", IeKind::compression), IeMode::exclude);
    EXPECT_EQ(ask(u"C:\\b\\c.o", IeKind::compression), std::nullopt);
    EXPECT_EQ(ask(u"anything", IeKind::dedup, 4), IeMode::exclude);
    EXPECT_EQ(ask(u"C:\\y\\f", IeKind::dedup, 0), IeMode::include);
    EXPECT_EQ(ask(u"C:\\y\\f", IeKind::dedup, 1), std::nullopt);
    EXPECT_EQ(ask(u"C:\\x\\f", IeKind::dedup, 0), std::nullopt);

    std::u16string labels;
    for (const auto& disk :
         mxFindOptionEntries(lists, u"C:\\vm1", IeKind::vmDisk, MatchCase::ignore, IeMode::exclude))
        labels += disk->details().name + u';';
    EXPECT_EQ(labels, u"Disk 2;Disk 1;");
    EXPECT_TRUE(mxIsNameExcluded(lists, u"BITS"));
    EXPECT_FALSE(mxIsNameExcluded(lists, u"WMI"));
    EXPECT_TRUE(mxIsSysObjExcluded(lists, 0x20000));
    EXPECT_FALSE(mxIsSysObjExcluded(lists, 0x200));
    EXPECT_EQ(mxGetVmSysServiceExcludes(lists), u"two,one,");
    EXPECT_TRUE(mxIsFsExcluded(lists, u"e:"));
    EXPECT_FALSE(mxIsFsExcluded(lists, u"C:"));
}

// Another machine that reads the files goes by them.
TEST_F(Statements, ofBackupsTravelAsLines) {
    const std::vector<std::u16string> typed = {
        u"EXCLUDE.DIR \"C:\\x\"",
        u"INCLUDE.SIZE \"C:\\*\" BIG SIZE=1024",
        u"EXCLUDE \"C:\\*\" ",
        u"INCLUDE \"C:\\a b\" WEEK",
        u"EXCLUDE.BACKUP \"C:\\*\" ",
        u"INCLUDE.FILE \"C:\\*\" ",
        u"EXCLUDE.FILE.BACKUP \"C:\\*\" ",
        u"INCLUDE.COMPRESSION \"C:\\*\" ",
        u"EXCLUDE.ENCRYPTION \"C:\\*\" ",
        u"EXCLUDE.SUBFILE \"C:\\*\" ",
        u"EXCLUDE.DEDUP \"C:\\*\"  IEOBJTYPE=IMAGE",
        u"INCLUDE.DEDUP \"C:\\*\" ",
        u"EXCLUDE.ATTRIBUTE.SYMLINK \"C:\\*\" ",
    };
    for (const std::u16string& line : typed)
        EXPECT_EQ(optSetOptionText(input_, line, optionSource::file), rc::success) << toUtf8(line);
    EXPECT_EQ(optSetOptionText(input_, u"INCLUDE.FS C: PRESNAPSHOTCMD=x", optionSource::file), rc::success);
    EXPECT_EQ(mxStatementLines(options_), typed);
}

TEST_F(Statements, areTypedAgainWithAllTheirWords) {
    struct {
        const char16_t* line;
        IeMode mode;
        IeKind kind;
        const char* typed;
    } const cases[] = {
        {u"INCLUDE.SIZE *.iso BIG SIZE=10M", IeMode::include, IeKind::size, "/.../*.iso BIG SIZE=10M"},
        {u"EXCLUDE.VMDISK web \"Hard Disk 2\"", IeMode::exclude, IeKind::vmDisk, "web \"Hard Disk 2\""},
        {u"INCLUDE.VMSNAPSHOTATTEMPTS web 2 1", IeMode::include, IeKind::snapshotRetry, "web 2 1"},
        {u"EXCLUDE.DEDUP *.zip IEOBJTYPE=IMAGE", IeMode::exclude, IeKind::dedup,
         "/.../*.zip IEOBJTYPE=IMAGE"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(optSetOptionText(input_, c.line, optionSource::file), rc::success) << toUtf8(c.line);
        const std::vector<std::string> typed = mxTypedStatements(options_, c.mode, c.kind);
        ASSERT_EQ(typed.size(), 1u);
        EXPECT_TRUE(typed[0].ends_with(c.typed)) << typed[0];
        EXPECT_EQ(typed[0] == c.typed, c.kind == IeKind::vmDisk || c.kind == IeKind::snapshotRetry);
    }
}

TEST_F(Statements, areFoundInAnOptionsFile) {
    struct {
        const char16_t *line, *name, *pattern;
        LineMatch match;
        OptFileLine result;
    } const cases[] = {
        {u"EXCLUDE.FILE \"c:\\temp\\*\"", u"EXCLUDE", u"c:\\temp\\*", LineMatch::whole,
         OptFileLine::statement},
        {u"exclude c:\\temp\\* ", u"EXCLUDE", u"C:\\TEMP\\*", LineMatch::whole, OptFileLine::statement},
        {u"EXCLUDE c:\\tmp\\*", u"EXCLUDE", u"c:\\temp\\*", LineMatch::whole, OptFileLine::other},
        {u"INCLUDE c:\\tmp\\*", u"EXCLUDE", u"c:\\temp\\*", LineMatch::kindOnly, OptFileLine::near},
        {u"INCLUDE c:\\temp\\*", u"EXCLUDE", u"c:\\temp\\*", LineMatch::kindOnly, OptFileLine::statement},
        {u"EXCLUDE.DIR c:\\temp", u"EXCLUDE", u"c:\\temp", LineMatch::whole, OptFileLine::other},
        {u"EXCLUDE.DIR \"*:\\x\"", u"EXCLUDE.DIR", u"*\\x", LineMatch::whole, OptFileLine::statement},
        {u"EXCLUDE c:\\[a-c]", u"EXCLUDE", u"c:\\[abc]", LineMatch::whole, OptFileLine::statement},
        {u"SERVERNAME s1", u"EXCLUDE", u"x", LineMatch::whole, OptFileLine::stanza},
        {u"INCLEXCL c:\\list", u"EXCLUDE", u"x", LineMatch::whole, OptFileLine::near},
        {u"* EXCLUDE x", u"EXCLUDE", u"x", LineMatch::whole, OptFileLine::other},
        {u"TCPPORT 1500", u"EXCLUDE", u"x", LineMatch::whole, OptFileLine::other},
    };
    for (const auto& c : cases)
        EXPECT_EQ(mxCheckOptFileLine(c.line, c.name, c.pattern, c.match), c.result) << toUtf8(c.line);
}

TEST_F(Statements, areListedWithWhatTheyMean) {
    EXPECT_EQ(readFile("EXCLUDE *.tmp\nINCLUDE.SIZE C:\\* BIG SIZE=1M\nEXCLUDE.DIR C:\\x\nEXCLUDE.FS e:\n"),
              rc::success);
    char* text = nullptr;
    std::size_t size = 0;
    std::FILE* output = open_memstream(&text, &size);
    mxShowInclExcl(options_, InclExclQuery::both, EntryDetails::yes, output);
    std::fclose(output);
    const std::string shown(text, size);
    std::free(text);
    const auto row = [](std::string_view statement, std::u16string_view pattern) {
        return formatNarrow("%s %-30s %s\n", statement, typedPathOf(pattern), typedPathOf(u"C:\\zar.opt"));
    };
    for (const std::string& line :
         {row("Exclude All      ", u"C:\\...\\*.tmp"), row("Exclude Directory", u"C:\\x"),
          row("Include Size     ", u"C:\\*"), std::string("                 MC NAME: BIG\n"),
          std::string("                    SIZE: 1")})
        EXPECT_NE(shown.find(line), std::string::npos) << line << "in\n" << shown;
}

}  // namespace
}  // namespace zar
