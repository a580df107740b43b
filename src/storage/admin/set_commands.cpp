// Backup sets that the server keeps; see kept_sets.h.
#include <chrono>

#include "base/codes.h"
#include "base/files/long_path.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "platform/files/files.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "storage/admin/commands.h"
#include "storage/kept_sets.h"
#include "storage/verbs/set_keeping.h"
#include "wire/names.h"

namespace zar::question {
namespace {

// Leaves `days` alone if the option is missing, so the caller sets the default first. On false,
// `days` may already hold the refused number.
bool takeDays(const Secret* typed, std::uint32_t& days) {
    if (!typed) return true;
    const std::string_view text = typed->reveal();
    if (StriCmp(toUtf16(text), u"NOLIMIT") == 0) {
        days = KeptSet::forever;
        return true;
    }
    // Accepts 1 to 99999; 0 and 100000 are both refused.
    return readNumber(text, days) && days > 0 && days < 100'000;
}

}  // namespace

std::uint16_t makeBackupSet(AdminQuestion& question, const AdminCommand& command) {
    using Clock = std::chrono::steady_clock;
    const Secret* const name = command.option("name");
    // The one operand allowed is the node. More of them would look like folders, and a set cannot
    // be limited to some.
    if (!name || command.operands().size() > 1)
        return question.fail(name
                                 ? "A set at the server holds all files of its node: name no folders."
                                 : "Under which name? For example: make backupset ANNA-PC name=MAY days=365");
    KeptSet wanted;
    wanted.name = inCapitals(name->reveal());
    // Has to come before takeDays, which keeps this value when days= is not given.
    wanted.days = 365;
    // keptSetFile makes a path from the name, so it must not contain separators or wildcards.
    if (wanted.name.empty() || wanted.name.size() > KeptSet::longestName ||
        wanted.name.find_first_of(u"/\\*?") != wanted.name.npos)
        return question.fail("The name of a set has 1 to 64 characters, without / \\ * and ?.");
    if (!takeDays(command.option("days"), wanted.days))
        return question.fail("days= is the number of days that the set is kept, or nolimit.");
    // findNode compares names exactly, so the typed one is put in capitals first; patterns do not
    // work here.
    const std::string typed = toUtf8(inCapitals(command.operand(0)));
    StoredNode node;
    Rc rc = question.catalogue.findNode(typed, node);
    if (rc == rc::notFound) return question.fail("There is no node " + typed + ".");
    if (rc.failed()) return question.fail(rc);
    // Asked before the work starts, so that an existing set is not touched and no long run is
    // wasted.
    if (psFileExists(keptSetFile(question.store, toUtf16(node.name), wanted.name)))
        return question.fail(
            formatNarrow("%s has a set %s already. Take another name, or delete that one: "
                         "delete backupset %s %s",
                         node.name, wanted.name, node.name, wanted.name));

    ServerProcesses::Running running(question.store.processes, "Backup set");
    BackupSetFile set;
    Clock::time_point told = Clock::now();
    // The callback lives inside `set` and reads its count of files, so both stay in this function
    // until keepSet is through. It reports at most once a second and hands a failed keepAlive back
    // as its result.
    set.written = [&]() -> Rc {
        if (Clock::now() - told < std::chrono::seconds(1)) return {};
        told = Clock::now();
        running.state(formatNarrow("%s has %s files so far", wanted.name, utFormatUInt64(set.files())));
        return question.answer.keepAlive();
    };
    rc = keepSet(question.store, question.settings, node, wanted, set);
    // A node without files is an ordinary case and gets its own sentence; other failures keep
    // their general text.
    if (rc == Rc(abortReason::noMatch)) return question.fail("There are no files of " + node.name + ".");
    if (rc.failed()) return question.fail(rc);
    question.answer.say(formatNarrow("The server keeps %s of %s: %s files, %s.", wanted.name, node.name,
                                     utFormatUInt64(set.files()), utFormatByteCount(set.bytes())));
    // Names may contain blanks, so forShell prepares this one for a command line that people copy.
    question.answer.say(formatNarrow("%s gets it back with: zarc restore backupset %s", node.name,
                                     forShell(toUtf8(wanted.name))));
    // The set is kept even if some of its files are damaged; the result then says incomplete, so
    // that scripts notice.
    if (set.isWhole()) return commandResult::done;
    question.answer.say("Some files are damaged in the backups, and in the set as well. 'check' names them.");
    return commandResult::incomplete;
}

std::uint16_t backupSets(AdminQuestion& question, const AdminCommand& command) {
    const std::vector<KeptSet> sets = keptSets(question.store, inCapitals(command.operand(0)));
    if (sets.empty()) return question.fail("The server keeps no backup set.");
    constexpr CommandAnswer::Column columns[] = {
        {"Node", 12}, {"Set", 20}, {"Made", 19}, {"Kept until", 10}, {"Size MB", 11, CellAlignment::right}};
    // The table starts after the test for an empty list, so it has at least one row.
    question.answer.table(columns);
    for (const KeptSet& set : sets)
        question.answer.row(toUtf8(set.node), toUtf8(set.name), CommandAnswer::Moment{set.made},
                            CommandAnswer::Day{set.end()}, CommandAnswer::Amount{set.size / 100'000});
    question.answer.endTable();
    return commandResult::done;
}

std::uint16_t deleteBackupSet(AdminQuestion& question, const AdminCommand& command) {
    // Both names are put in capitals, as makeBackupSet did when it made the file. Patterns are not
    // applied: one call deletes one set.
    const std::u16string node = inCapitals(command.operand(0)), name = inCapitals(command.operand(1));
    DWORD error = 0;
    // The catalogue is not asked, so a set can be deleted even after its node is gone.
    if (uc_DeleteFile(keptSetFile(question.store, node, name), error)) {
        question.answer.say(formatNarrow("The set %s of %s is deleted.", name, node));
        return commandResult::done;
    }
    // A missing file and a missing folder both mean that there is no such set; other errors mean
    // that the deletion itself failed.
    return question.fail(error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND
                             ? "There is no such set; 'query backupset' lists them."
                             : "The server could not delete it.");
}

}  // namespace zar::question
