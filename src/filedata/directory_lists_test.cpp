/*
 * Checks fioGetDirEntries and fioDoSubdirsExist on real files that the tests write below a test
 * machine's folder and then name by a Windows path. The fixture turns option statements and a
 * policy of one class into rules, and a test passes these in a DirRequest along with the figures
 * or events it wants filled. Results are mostly compared as lists of names, so the sort order is
 * checked with the content. Where access is to be refused, the listing runs through asNobody and
 * is judged by a number.
 */
#include "filedata/directory_lists.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/codes.h"
#include "base/messages/test_messages.h"
#include "base/trace/trace_flags.h"
#include "filedata/test_failing_directory.h"
#include "filedata/test_objects.h"
#include "options/files/option_lines.h"
#include "options/table/option_defaults.h"
#include "platform/test_files.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "system/machine/file_subsystem.h"

namespace zar {
namespace {

namespace fs = std::filesystem;
using Names = std::vector<std::u16string>;
using State = DirEntry::State;

// Keeps the order of the list, so a comparison of names also checks the sorting. Works for
// directories and files alike, as both lists hold pointers.
Names namesOf(const auto& list) {
    Names names;
    for (const auto& entry : list) names.emplace_back(nameOf(*entry));
    return names;
}

class Lists : public testing::Test {
protected:
    // The last part stays empty, so the spec names the directory itself and not an entry in it.
    fileSpec_t directory(std::u16string_view path) const { return fmNewFileSpec(u"C:", path, u""); }

    // Options with these statements, and a policy whose one class is number 3.
    BindRulesPtr rules(std::initializer_list<std::pair<const char16_t*, const char16_t*>> statements) {
        clientOptions options;
        // EXPECT and not ASSERT, here and below: ASSERT returns without a value, which a function
        // with a result can't do.
        EXPECT_EQ(optInitOptions(options, ProgramType::backup), rc::success);
        OptionInput input(options);
        for (const auto& [name, value] : statements)
            EXPECT_EQ(optProcessOptionLine(input, name, value, 1, OptionMode::store, optionSource::file),
                      rc::success);
        auto policy = std::make_shared<PolicySet>();
        MgmtClass standard;
        // The class has number 3 and its backup part number 4, so a mix-up of the two shows where
        // a test expects mcNum to be 3.
        standard.number = 3;
        standard.name = u"STANDARD";
        standard.backup.emplace().number = 4;
        policy->classes = {standard};
        policy->defaultClassName = standard.name;
        policy->defaultClassNumber = standard.number;
        policy->defaultClass = standard;
        // Kept in the fixture so that the handle stays alive while a test uses the rules taken
        // from it. A second call in the same test replaces it.
        policy_ = std::make_unique<psqHandle>(std::make_shared<OptionSet>(options));
        EXPECT_EQ(policy_->setActive(policy, {}), rc::success);
        return policy_->rules();
    }

    TestMachine machine_;
    TestMessages messages_;
    FsTypes types_;
    // Declared after types_, to which it refers: members are destroyed in reverse order, so this
    // one goes first.
    Present<FsTypes> presentTypes_{types_};
    std::unique_ptr<psqHandle> policy_;
};

TEST_F(Lists, areSortedAndBound) {
    for (const char* name : {"t/b", "t/a", "t/B", "t/A", "t/a.tmp", "t/sub/x", "t/Sub/x", "t/cache/x", "t/c"})
        machine_.write(name, "1");
    // The two statements work differently: a.tmp stays in the list of files, marked as excluded,
    // while cache is missing from the list of directories in a backup.
    const BindRulesPtr bound = rules({{u"EXCLUDE", u"C:\\...\\*.tmp"}, {u"EXCLUDE.DIR", u"C:\\t\\cache"}});
    DirRequest request{.scan = {.directory = directory(u"\\t")}, .rules = bound};
    DirectoryFigures figures;
    request.figures = &figures;

    DirEntryList directories;
    FileEntryList files;
    ASSERT_EQ(fioGetDirEntries(request, &directories, &files), rc::success);
    EXPECT_EQ(namesOf(directories), (Names{u"\\Sub", u"\\sub"}));
    EXPECT_EQ(namesOf(files.entries), (Names{u"\\A", u"\\B", u"\\a", u"\\a.tmp", u"\\b", u"\\c"}));
    for (const FileEntry::Ptr& file : files.entries) {
        const DirEntry entry = entryOf(*file);
        // Compares two truth values: a.tmp has to be excluded, and the other five must not be.
        EXPECT_EQ(isExcluded(pbDecision(entry.attrib)), entry.name == u"\\a.tmp");
        EXPECT_EQ(entry.attrib.mcNum, 3u);
    }
    EXPECT_EQ(pbDecision(directories[0]->attrib), Decision::notExcluded);
    // The figures count cache although the list lacks it: 3 directories against 2 listed.
    EXPECT_EQ(figures.directories, 3u);
    EXPECT_EQ(figures.files, 6u);
    EXPECT_EQ(figures.name, u"C:\\t");
    EXPECT_EQ(figures.longestPath, std::u16string_view(u"C:\\t\\cache").size());

    // An archive takes excluded directories; somebody may want to see them undecided.
    directories.clear();
    request.kind = OperationKind::archive;
    ASSERT_EQ(fioGetDirEntries(request, &directories, nullptr), rc::success);
    EXPECT_EQ(directories.size(), 3u);
    directories.clear();
    request.kind = OperationKind::incremental;
    request.scan.directory.keepExcludedDirs = true;
    ASSERT_EQ(fioGetDirEntries(request, &directories, nullptr), rc::success);
    ASSERT_EQ(directories.size(), 3u);
    // In sorted order the three are \Sub, \cache and \sub, so index 1 is the excluded one.
    EXPECT_TRUE(isExcluded(pbDecision(directories[1]->attrib)));
}

TEST_F(Lists, holdOneSpellingWhereTheServerKnowsOne) {
    for (const char* name : {"t/b", "t/B", "t/a", "t/C"}) machine_.write(name, "1");
    // A list of all four files comes back as an empty one, a shorter list as its names.
    const auto list = [&] {
        FileEntryList files;
        EXPECT_EQ(fioGetDirEntries({.scan = {.directory = directory(u"\\t")}}, nullptr, &files), rc::success);
        return files.entries.size() == 4 ? Names() : namesOf(files.entries);
    };
    FileSubsystem subsystem;
    const Present<FileSubsystem> present(subsystem);
    psSetCaseSensitiveAware(true);
    EXPECT_EQ(list(), Names());
    // With the flag off, b and B count as one name and 3 of 4 files remain. The order now ignores
    // case as well: \C comes last, where it would be first by character code.
    setTestFlag(TEST_CASESENSITIVE, false);
    const Names one = list();
    // Set again before the first ASSERT, which could leave the test and pass the changed flag on
    // to later ones.
    setTestFlag(TEST_CASESENSITIVE);
    ASSERT_EQ(one.size(), 3u);
    EXPECT_EQ(one[0], u"\\a");
    EXPECT_EQ(one[2], u"\\C");
    EXPECT_GT(messages_.rc().get(), 0);
}

TEST_F(Lists, keepWhatCannotBeRead) {
    machine_.write("t/named/f", "1");
    machine_.write("t/named/d/f", "1");
    machine_.write("t/named/" + std::string(250, 'x'), "1");
    // Mode 0744 lets others read the names in the directory but not reach the objects behind them.
    ASSERT_EQ(chmod(machine_.linuxPath("t/named").c_str(), 0744), 0);
    ASSERT_EQ(chmod(machine_.folder().c_str(), 0755), 0);
    // The result tells which step went wrong: 1 the call failed, 2 the names or their count
    // differ, 3 an entry isn't marked as unreadable.
    const auto list = [&] {
        DirEntryList directories;
        FileEntryList files;
        const DirRequest request{.scan = {.directory = directory(u"\\t\\named")}, .rules = rules({})};
        if (fioGetDirEntries(request, &directories, &files).failed()) return 1;
        if (namesOf(directories) != Names{u"\\d"} || files.entries.size() != 2) return 2;
        return directories[0]->state == State::unreadable && files.entries[0]->state == State::unreadable ? 0
                                                                                                          : 3;
    };
    EXPECT_EQ(asNobody(list), 0);

    struct Events : EventReceiver {
        void logEvent(std::uint8_t, MessageNumber number, std::span<const std::u16string> inserts) override {
            text += formatNarrow("%d %s %s", number.number(), inserts[1], inserts[2].substr(0, 3));
        }
        std::string text;
    } received;
    DEventCollector events;
    FileEntryList files;
    // A name needs its UTF-8 bytes plus 8 within the lower limit of 256: the long one has 250 + 8
    // = 258 and is left out, while f needs 9.
    const DirRequest limited{.scan = {.directory = directory(u"\\t\\named"), .limits = {1024, 256}},
                             .events = &events};
    EXPECT_EQ(fioGetDirEntries(limited, nullptr, &files), rc::success);
    EXPECT_EQ(namesOf(files.entries), Names{u"\\f"});
    // The request knows only the collector; what that has gathered reaches the receiver here.
    events.replay(received, 0);
    EXPECT_EQ(received.text, "14018 \\t\\named \\xx");
    EXPECT_GT(messages_.rc().get(), 0);
}

// After the first entry.
TEST_F(Lists, endWithAFailureWhenReadingFails) {
    // Uses the question about an entry as a hook in the middle of the listing: the directory
    // breaks when the first one is asked about, and the answer false lets that entry through as an
    // ordinary one.
    struct Failure : ExcludeCache {
        explicit Failure(TestMachine& machine) : directory(machine) {}
        bool contains(std::u16string_view) override {
            directory.fail();
            return false;
        }
        FailingDirectory directory;
    } failure(machine_);
    const Present<ExcludeCache> present(failure);
    DirEntryList directories;
    FileEntryList files;
    const DirRequest request{.scan = {.directory = fmNewFileSpec(u"P:", u"\\", u"")}};
    EXPECT_EQ(fioGetDirEntries(request, &directories, &files), rc::fileSystemUnusable);
    EXPECT_TRUE(failure.directory.hasFailed());
}

TEST_F(Lists, tellWhetherThereAreSubdirectories) {
    machine_.write("d/f", "1");
    machine_.write("e/sub/f", "1");
    fs::create_directory(machine_.linuxPath("empty"));
    // Without a kind only directories count, so the file in d makes a difference only in the next
    // line.
    EXPECT_FALSE(fioDoSubdirsExist(directory(u"\\d")));
    EXPECT_TRUE(fioDoSubdirsExist(directory(u"\\d"), EntryKinds::all));
    EXPECT_TRUE(fioDoSubdirsExist(directory(u"\\e")));
    EXPECT_FALSE(fioDoSubdirsExist(directory(u"\\empty"), EntryKinds::all));
    EXPECT_FALSE(fioDoSubdirsExist(directory(u"\\none")));
}

}  // namespace
}  // namespace zar
