/*
 * Holds the option table to its promise that an option either acts in a command or is refused with
 * a reason. The first test crosses all names with all commands and derives what to expect from the
 * masks of the table itself; the others set chosen command lines against results written down
 * here. Nearly all of them go through readCommandLine, so they check the reading of the line
 * together with the table, and a change to either can make them fail.
 */
#include "programs/option_uses.h"

#include <gtest/gtest.h>

#include "options/table/option_names.h"
#include "options/table/option_row.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"

namespace zar {
namespace {

// Builds the words as a shell would hand them over: "backup local" becomes two words, with the
// option behind them.
std::vector<std::string> typedTo(const Command& command, const std::string& option) {
    std::vector<std::string> words;
    std::string_view rest = command.words;
    // The step uses the end that the body has just found. In "backup local" it is 6 at first, so 7
    // characters go, the space included. At the last word it is npos: nothing is removed and the
    // condition ends the loop.
    for (std::size_t end = 0; end != rest.npos; rest.remove_prefix(end == rest.npos ? 0 : end + 1)) {
        end = rest.find(' ');
        words.emplace_back(rest.substr(0, end));
    }
    words.push_back(option);
    return words;
}

// Each option to each command: it acts there, or is refused with a reason.
TEST(OptionUses, nothingIsTakenAndIgnored) {
    for (const Command& command : allCommands())
        for (const OptionName& name : optAllNames()) {
            if (optGetOptionName(name.name) != name.row) continue;  // which nobody can type
            const OptionUse& use = name.row->use;
            // These pass the branch on masks below; of them only rows of Kind::command are checked
            // further.
            const bool isTyped = !name.row->field || name.row->reading.form == OptionForm::operand;
            const std::string option = asciiLower(toUtf8(name.name));
            // The value 2 is neither empty nor "yes", so the silence that idleOptionText keeps
            // about subdir in a local backup does not apply here.
            std::vector<std::string> words = typedTo(command, "-" + option + "=2");
            // Some options count only beside another. That one is typed as well, or its absence
            // would be the reason for a refusal.
            if (use.with != OptionId()) words.push_back("-" + asciiLower(toUtf8(optNameOfId(use.with))));
            const CommandLine line = readCommandLine(words);
            // A refusal may come from reading the line or from the table; either will do, so both
            // texts are joined.
            const std::string said = line.problem + idleOptionText(line);
            if ((use.own & command.in) != 0) {
                // 2 may be a wrong value for the option, so a problem is allowed here. Only being
                // called idle is a failure.
                EXPECT_EQ(said.find("does nothing"), said.npos) << command.words << ' ' << option;
                // The command has to take its own options out of the line; one left among the
                // settings would be judged as a setting of the client.
                EXPECT_TRUE(line.settings.empty()) << command.words << ' ' << option;
            } else if (!isTyped) {
                // The rule of actsIn written out once more, since that function is local to its
                // source file.
                const bool acts = (use.acts & command.in) != 0 || command.in == optionIn::queryOptions;
                // Checks both directions: silence where the option acts, and some text where it
                // does not.
                EXPECT_EQ(said.empty(), acts) << command.words << ' ' << option;
                // idleOptionText ends its sentence with use.why, which would leave the reader
                // without a reason if it were empty.
                EXPECT_TRUE(acts || !use.why.empty()) << option << " has no reason";
            } else if (name.row->kind == OptionRow::Kind::command) {
                // Reached when the option is not one of this command's own, so it must not be
                // accepted in silence.
                EXPECT_FALSE(said.empty()) << command.words << ' ' << option;
            }
        }
}

// What a command takes of its own, on the other ways on which it can work: told there, or refused.
TEST(OptionUses, otherWaysKnowThem) {
    // The field refused is the name of the option that the way can't do, or empty when it can do
    // them all. A switch set to no is not refused: a version refuses "-latest" but takes
    // "-latest=no".
    const struct {
        std::vector<std::string> words;
        std::uint8_t way;
        const char* refused;
    } cases[] = {
        {{"restore", "a", "-latest"}, optionBy::agent, ""},
        {{"restore", "a", "-latest=no", "-fromnode=B"}, optionBy::agent, "fromnode"},
        {{"restore", "a", "-latest"}, optionBy::version, "latest"},
        {{"restore", "a", "-latest=no", "-local=2"}, optionBy::version, ""},
        {{"restore", "a", "-ifnewer", "-pp=none", "-filesonly"}, optionBy::version, ""},
        {{"restore", "a", "-pitdate=2026-12-24"}, optionBy::version, "pitdate"},
        {{"incremental", "a", "-absolute"}, optionBy::agent, ""},
        {{"incremental", "a", "-snapshotroot=b"}, optionBy::offload, "snapshotroot"},
        {{"incremental", "a", "-snapdiff"}, optionBy::agent, ""},
        {{"incremental", "a", "-snapdiff"}, optionBy::offload, "snapdiff"},
        {{"incremental", "a", "-filelist=b"}, optionBy::agent, "filelist"},
        {{"incremental", "a", "-nojournal", "-dirsonly"}, optionBy::offload, ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(readCommandLine(c.words).options.refusedOn(c.way), c.refused) << c.words.back();
}

// An agent goes by such lines of another machine's options.
TEST(OptionUses, thatRunCommandsDontTravel) {
    // All four names must be in the table, since the pointer is used without a check. Only the
    // reader bit matters here; the other ways stay open.
    for (const char16_t* const name :
         {u"INCLUDE.FS", u"INCLUDE.IMAGE", u"PRESNAPSHOTCMD", u"POSTSNAPSHOTCMD"})
        EXPECT_EQ(optGetOptionName(name)->use.ways & optionBy::reader, 0) << toUtf8(name);
}

// Together the two would leave out files and folders alike. Setting one of them to no takes it
// back, and the line is accepted.
TEST(OptionUses, thatLeaveNothingAreRefused) {
    EXPECT_FALSE(readCommandLine({"incremental", "a", "-filesonly", "-dirsonly"}).problem.empty());
    EXPECT_TRUE(readCommandLine({"incremental", "a", "-filesonly", "-dirsonly=no"}).problem.empty());
}

TEST(OptionUses, thatCanCountOnlyOnceStandThereOnce) {
    // "-filel" is short for "-filelist", so this is a second, different value for the same option.
    EXPECT_FALSE(readCommandLine({"incremental", "-filelist=a", "-filel=b"}).problem.empty());
    // The same value twice is no contradiction, and a switch may be typed again with another
    // value.
    EXPECT_TRUE(readCommandLine({"incremental", "-filelist=a", "-filelist=a"}).problem.empty());
    EXPECT_TRUE(readCommandLine({"restore", "a", "-latest", "-latest=no"}).problem.empty());
}

TEST(OptionUses, costNoFiles) {
    // The field acts means that idleOptionText has nothing to say. "-diffsnapshot=latest" is idle
    // alone and acts beside "-snapdiff": such results come from idleTogether, because the loop
    // over the settings judges each one alone.
    const struct {
        std::vector<std::string> words;
        bool acts;
    } cases[] = {
        {{"restore", "docs", "-exclude=a.txt"}, false},
        {{"delete", "backup", "docs", "-exclude=a.txt"}, false},
        {{"incremental", "docs", "-exclude=a.txt"}, true},
        {{"archive", "docs", "-deletefiles", "-exclude=a.txt"}, false},
        {{"archive", "docs", "-deletefiles", "-exclude.archive=a.txt"}, true},
        {{"incremental", "docs", "-exclude.archive=a.txt"}, false},
        {{"backup", "local", "docs", "-exclude=a.txt"}, false},
        {{"incremental", "docs", "-offloadnodename=b"}, true},
        {{"archive", "docs", "-offloadnodename=b"}, false},
        {{"backup", "local", "docs", "-subdir=no"}, false},
        {{"backup", "local", "docs", "-subdir=yes"}, true},
        {{"incremental", "docs", "-preschedulecmd=dump"}, false},
        {{"incremental", "docs", "-scrollprompt=no"}, true},
        {{"restore", "docs", "-exclude.restore=a.txt"}, true},
        {{"expire", "docs", "-subdir=no"}, true},
        {{"make", "backupset", "may.set", "-subdir=no"}, false},
        {{"query", "options", "-exclude=a.txt"}, true},
        {{"check", "-tcpserveraddress=there"}, true},
        {{"incremental", "docs", "-diffsnapshot=latest"}, false},
        {{"incremental", "docs", "-diffsnapshot=latest", "-snapdiff"}, true},
        {{"incremental", "docs", "-snapdiff", "-incrbydate"}, false},
        {{"restore", "docs", "-latest", "-pitdate=2026-12-24"}, false},
        {{"restore", "docs", "-instantrestore"}, false},
        {{"restore", "docs", "-local=2", "-instantrestore"}, true},
    };
    // Only the idle text is compared. A problem found while reading the line would not show up
    // here.
    for (const auto& c : cases)
        EXPECT_EQ(idleOptionText(readCommandLine(c.words)).empty(), c.acts)
            << c.words.back() << ' ' << c.words[0];
}

}  // namespace
}  // namespace zar
