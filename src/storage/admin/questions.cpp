/*
 * Answers the administrator's queries with tables or plain sentences, drawn from the catalogue,
 * the policy and the running store. The table queries share one path: operands become a Pattern,
 * matching records go to a Listing, and Listing::end turns rows, failure or emptiness into the
 * result. Queries about file spaces walk them through forFileSpaces, which passes matches to a
 * callback; occupancy first makes a pass over the versions and then joins its sums to that walk.
 * The store check reports while it runs, and halt ends its answer before the server stops.
 */
#include <algorithm>
#include <chrono>
#include <map>
#include <ranges>
#include <unordered_map>

#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "platform/volumes/volumes.h"
#include "storage/admin/commands.h"
#include "storage/catalogue/groups_in_use.h"
#include "storage/catalogue/new_nodes.h"
#include "storage/containers/store_check.h"
#include "storage/settings/sending_words.h"

namespace zar {
namespace {

// Amounts are handed over in tenths of a megabyte of 1,000,000 bytes, and the division drops the
// rest: 12,345,678 bytes become 123.
constexpr std::uint64_t tenthOfMegabyte = 100'000;

// Names with * and ?; without a pattern all.
class Pattern {
public:
    // The pattern is put in capitals once here and names at each match, so upper and lower case
    // make no difference.
    explicit Pattern(std::string_view typed) : text_(inCapitals(typed)) {}
    bool matches(std::string_view name) const {
        // Empty text lets all names through before StrWildMatch is asked.
        return text_.empty() || StrWildMatch(inCapitals(name), text_);
    }

private:
    std::u16string text_;
};

using Amount = CommandAnswer::Amount;
using Day = CommandAnswer::Day;
using Moment = CommandAnswer::Moment;
constexpr CellAlignment right = CellAlignment::right;

// A table that begins with its first row.
class Listing {
public:
    // Holds a reference to the question, so a Listing must not outlive it. The columns wait here
    // until there is a row to put under them.
    Listing(const AdminQuestion& question, std::vector<CommandAnswer::Column> columns)
        : question_(question), columns_(std::move(columns)) {}
    template <class... Cells>
    void row(const Cells&... cells) {
        // The exchange gives back the old value, so the first row sends the heading and later rows
        // skip it. A query without matches therefore sends no heading at all.
        if (!std::exchange(found_, true)) question_.answer.table(columns_);
        question_.answer.row(cells...);
    }
    bool found() const { return found_; }
    // The result of the command, which has asked for `what`.
    std::uint16_t end(Rc rc, const AdminCommand& command, const std::string& what,
                      std::string_view last = {}) {
        // The table is closed before a failure is reported, because a walk can fail after some
        // rows have gone out.
        if (found_) question_.answer.endTable();
        if (rc.failed()) return question_.fail(rc);
        if (!last.empty()) question_.answer.say(last);
        // Finding nothing is a failure when operands narrowed the search: a node pattern without a
        // match gets "There is no such node." The bare query on an empty server says "There is no
        // node yet." and counts as done.
        if (!found_ && !command.operands().empty()) return question_.fail("There is no such " + what + ".");
        if (!found_) question_.answer.say("There is no " + what + " yet.");
        return commandResult::done;
    }

private:
    const AdminQuestion& question_;
    const std::vector<CommandAnswer::Column> columns_;
    bool found_ = false;
};

// Returns a view, so `no` has to outlive the use of the result.
std::string_view yesOr(bool is, std::string_view no = "") {
    return is ? "Yes" : no;
}

Seconds lastBackupOf(const StoredFileSpace& fileSpace) {
    // The latest of three dates counts. The query in nodes() works out the same maximum in SQL, so
    // a change here belongs there too, or the two tables disagree.
    return std::max({fileSpace.backStart, fileSpace.backComplete, fileSpace.lastBackup});
}

// Each file space that the command's operands name, with its node.
Rc forFileSpaces(ObjectCatalogue& catalogue, const AdminCommand& command, auto&& take) {
    // The first operand chooses nodes and the second file spaces; an empty one puts no limit on
    // its part.
    const Pattern node(command.operand(0)), name(command.operand(1));
    // Matching nodes are gathered first. The inner scope ends this query before the file spaces
    // are read and `take` sends rows to the client.
    std::vector<std::pair<std::int64_t, std::string>> nodes;
    {
        SqlRows rows = catalogue.sql().query("SELECT id, name FROM nodes ORDER BY name");
        while (rows.next())
            if (node.matches(rows.text(1))) nodes.emplace_back(rows.number(0), rows.text(1));
        // next() is false at the end and after a failure alike; result() tells the two apart.
        if (rows.result().failed()) return rows.result();
    }
    for (const auto& [id, nodeName] : nodes) {
        std::vector<StoredFileSpace> all;
        // Rows may already have gone through `take` when this fails, so the caller has to finish
        // its table even then.
        if (const Rc rc = catalogue.listFileSpaces(id, all); rc.failed()) return rc;
        for (const StoredFileSpace& fileSpace : all)
            if (name.matches(shownName(fileSpace))) take(nodeName, fileSpace);
    }
    return {};
}

// Sums for one file space and one repository; `active` is the part of `versions` that has no end
// date.
struct Occupancy {
    std::uint32_t versions = 0, active = 0;
    std::uint64_t bytes = 0;
};
using OccupancyOf = std::map<std::pair<std::uint32_t, Repository>, Occupancy>;

// Looks at each version once, in the order in which they lie: an index would cost more.
Rc measure(ObjectCatalogue& catalogue, OccupancyOf& all) {
    // Many directories point to one sum: if 7 and 9 both lie in file space 3 and hold backups,
    // their versions add up in the same Occupancy. The pointers stay valid while `all` grows
    // because std::map does not move its elements; a vector in its place would break them.
    std::unordered_map<std::int64_t, Occupancy*> directories;
    // This makes an entry for a directory even if no version lies in it, so readers of `all` must
    // expect sums of zero.
    SqlRows places = catalogue.sql().query("SELECT id, fileSpace, repository FROM directories");
    while (places.next())
        directories[places.number(0)] = &all[{places.number<std::uint32_t>(1), places.number<Repository>(2)}];
    if (places.result().failed()) return places.result();
    SqlRows versions = catalogue.sql().query("SELECT directory, ended, length FROM versions");
    std::int64_t last = 0;
    Occupancy* place = nullptr;
    while (versions.next()) {
        // Neighbouring versions mostly share a directory, so the last one found is kept:
        // directories 5, 5, 5, 8 take two searches, not four. Testing `place` as well forces a
        // search at the first row and after a miss.
        if (const std::int64_t directory = versions.number(0); directory != last || !place) {
            const auto found = directories.find(last = directory);
            place = found == directories.end() ? nullptr : found->second;
            // A version whose directory was not yet there when the directories were read is left
            // out of the sums.
            if (!place) continue;  // made a moment ago
        }
        ++place->versions;
        // A version without an end date is a current one, and isNull adds 1 for it.
        place->active += versions.isNull(1);
        place->bytes += versions.number<std::uint64_t>(2);
    }
    return versions.result();
}

// What deduplication keeps once for all versions of a node belongs to none of its file spaces.
Rc addShared(ObjectCatalogue& catalogue, const AdminCommand& command, Listing& listing) {
    // Takes the node operand alone, since these bytes cannot be divided among file spaces. The
    // cells for versions and current ones stay blank for the same reason.
    const Pattern node(command.operand(0));
    // One sum for each node; the join leaves out pieces whose node has no row.
    SqlRows rows = catalogue.sql().query(
        "SELECT name, sum(taken) FROM pieces JOIN nodes ON nodes.id = node GROUP BY node ORDER BY name");
    while (rows.next())
        if (node.matches(rows.text(0)))
            listing.row(rows.text(0), "", "Shared", "", "",
                        Amount{rows.number<std::uint64_t>(1) / tenthOfMegabyte});
    return rows.result();
}

// Names are not broken, as long as they leave room for other columns.
std::uint16_t widthOfNodes(ObjectCatalogue& catalogue) {
    Rc rc;
    // The longest name sets the width within bounds: 8 characters give 12, 20 give 20 and 45 give
    // 30. Without a value the lower bound applies.
    const auto longest = catalogue.sql().value(rc, "SELECT max(length(name)) FROM nodes");
    return static_cast<std::uint16_t>(std::clamp<std::int64_t>(longest.value_or(0), 12, 30));
}

// Clients speak of themselves as another system would.
std::string_view inLinuxWords(std::string_view said) {
    // The comparison is exact, and other words pass unchanged. The result may be a view into
    // `said`, which has to live as long as it is used.
    return said == "WinNT" || said == "NTFS" ? "Linux" : said;
}

std::string shownLimit(std::uint16_t number) {
    // One value of the number is set apart to mean that nothing is limited, so it must not be
    // shown as a figure.
    return number == noLimit ? "No limit" : std::to_string(number);
}

}  // namespace

// Patterns, typed node names and names of backup sets all pass through here. Using another way to
// make capitals in one place would make names miss each other.
std::u16string inCapitals(std::string_view name) {
    std::u16string upper = toUtf16(name);
    cuUpperNameW(upper);
    return upper;
}

std::string shownName(const StoredFileSpace& fileSpace) {
    // The table shows this form and forFileSpaces matches against it, so a name read from the
    // table can be typed back as an operand.
    return typedPathOf(nameText(fileSpace.name));
}

namespace question {

std::uint16_t nodes(AdminQuestion& question, const AdminCommand& command) {
    ObjectCatalogue& catalogue = question.catalogue;
    const Pattern pattern(command.operand(0));
    Listing listing(question, {{"Node", widthOfNodes(catalogue)},
                               {"Platform", 8},
                               {"Last backup", 19},
                               {"Last contact", 19},
                               {"Password of", 11},
                               {"Locked", 6},
                               {"Administrator", 13},
                               {"New", 3},
                               {"Hardware", 24}});
    // Cells are read by position, and the order here differs from that of the table: the last
    // backup is column 7, after the id. The inner max with three arguments compares the dates of
    // one file space, so 100, 300 and 200 give 300; the outer one takes the largest over all file
    // spaces of the node.
    SqlRows rows = catalogue.sql().query(
        "SELECT name, platform, lastAccess, keysSet, locked, administrator, id, "
        "(SELECT max(max(backStart, backComplete, lastBackup)) FROM fileSpaces WHERE node = nodes.id), "
        "hardware "
        "FROM nodes ORDER BY name");
    while (rows.next())
        if (pattern.matches(rows.text(0)))
            listing.row(rows.text(0), inLinuxWords(rows.text(1)), Moment{rows.number(7)},
                        Moment{rows.number(2)}, Day{rows.number(3)}, yesOr(rows.number(4) != 0),
                        yesOr(rows.number(5) != 0), yesOr(isNewNode(catalogue, rows.number(6), secondsNow())),
                        rows.text(8));
    return listing.end(rows.result(), command, "node");
}

std::uint16_t fileSpaces(AdminQuestion& question, const AdminCommand& command) {
    ObjectCatalogue& catalogue = question.catalogue;
    Listing listing(question, {{"Node", widthOfNodes(catalogue)},
                               {"Number", 6, right},
                               {"File space", 16},
                               {"Type", 6},
                               {"Capacity MB", 11, right},
                               {"In use MB", 11, right},
                               {"Last backup", 19}});
    const Rc rc = forFileSpaces(catalogue, command, [&](const std::string& node, const StoredFileSpace& fs) {
        // inLinuxWords may return a view into the temporary that toUtf8 makes. It lives until
        // row() returns; keeping the view in a variable beforehand would leave it dangling.
        listing.row(node, fs.id, shownName(fs), inLinuxWords(toUtf8(nameText(fs.type))),
                    Amount{fs.capacity / tenthOfMegabyte}, Amount{fs.occupancy / tenthOfMegabyte},
                    Moment{lastBackupOf(fs)});
    });
    return listing.end(rc, command, "file space");
}

std::uint16_t uses(AdminQuestion& question, const AdminCommand& command) {
    std::vector<GroupUse> all;
    ObjectCatalogue& catalogue = question.catalogue;
    // The groups are read once and then searched for each file space, so the rows follow the order
    // of nodes and file spaces, not that of this list. A failure skips the walk and reaches the
    // client through listing.end.
    Rc rc = GroupsInUse::list(catalogue.sql(), secondsNow(), all);
    Listing listing(
        question,
        {{"Node", widthOfNodes(catalogue)}, {"File space", 16}, {"Backup of", 19}, {"Stays until", 19}});
    if (rc.ok())
        rc = forFileSpaces(catalogue, command, [&](const std::string& node, const StoredFileSpace& fs) {
            for (const GroupUse& use : all) {
                // Ids of file spaces are unique across nodes, so the node need not be compared.
                if (use.fileSpace != fs.id) continue;
                // An `until` of 0 means that no end is set, so words stand where the other rows
                // have a moment.
                if (use.until == 0)
                    listing.row(node, shownName(fs), Moment{use.inserted}, "A machine has moved");
                else
                    listing.row(node, shownName(fs), Moment{use.inserted}, Moment{use.until});
            }
        });
    return listing.end(rc, command, "backup in use");
}

std::uint16_t occupancy(AdminQuestion& question, const AdminCommand& command) {
    ObjectCatalogue& catalogue = question.catalogue;
    OccupancyOf all;
    // Counts the whole store even if the operands name a single node; they are applied in the walk
    // below. No table has begun yet, so a failure can be answered directly.
    Rc rc = measure(catalogue, all);
    if (rc.failed()) return question.fail(rc);
    Listing listing(question, {{"Node", widthOfNodes(catalogue)},
                               {"File space", 16},
                               {"Kind", 7},
                               {"Versions", 10, right},
                               {"Current", 10, right},
                               {"Stored MB", 11, right}});
    rc = forFileSpaces(catalogue, command, [&](const std::string& node, const StoredFileSpace& fs) {
        for (const Repository repository : {Repository::backup, Repository::archive}) {
            // find() rather than [], which would add an empty entry for each file space without
            // versions.
            const auto here = all.find({fs.id, repository});
            if (here == all.end() || here->second.versions == 0) continue;
            listing.row(node, shownName(fs), repository == Repository::backup ? "Backup" : "Archive",
                        here->second.versions, here->second.active,
                        Amount{here->second.bytes / tenthOfMegabyte});
        }
    });
    // The shared line is added when no file space was named, as it belongs to none of them. Asking
    // found() first keeps it from becoming the sole row of a table, which would hide that no
    // backup matched.
    if (listing.found() && rc.ok() && command.operand(1).empty()) rc = addShared(catalogue, command, listing);
    std::string disk;
    ULARGE_INTEGER left{}, room{};
    // The first figure is what the server's account may still use, which a quota can make smaller
    // than the free space of the disk. If the call fails, `disk` stays empty and end() leaves the
    // sentence out.
    if (GetDiskFreeSpaceExW(question.store.path({}).c_str(), &left, &room, nullptr))
        disk = formatNarrow("The server's disk has %llu MB left of %llu MB.", left.QuadPart / 1'000'000,
                            room.QuadPart / 1'000'000);
    return listing.end(rc, command, "backup", disk);
}

std::uint16_t classes(AdminQuestion& question, const AdminCommand& command) {
    // Numbers count from 1: with three words, 1 gives the first and 3 the last. 0 gives a blank
    // cell, and a number past the end takes the last word, so 9 also gives the third.
    const auto called = [](const auto& words, std::uint8_t number) {
        return std::string(number == 0 ? std::string_view()
                                       : words[std::min<std::size_t>(number, words.size()) - 1]);
    };
    const PolicySet& policy = question.policy;
    const Pattern pattern(command.operand(0));
    Listing listing(question, {{"Class", 10},
                               {"Default", 7},
                               {"Versions", 8, right},
                               {"Deleted", 8, right},
                               {"Extradays", 9, right},
                               {"Onlydays", 8, right},
                               {"Archivedays", 11, right},
                               {"Frequency", 9, right},
                               {"Mode", 8},
                               {"Serialization", 13}});
    for (const MgmtClass& mgmtClass : policy.classes) {
        if (!pattern.matches(toUtf8(mgmtClass.name))) continue;
        // A class without a copy group for backups is shown with the values of a fresh CopyGroup,
        // so its row still fills the columns.
        const CopyGroup backup = mgmtClass.backup.value_or(CopyGroup());
        listing.row(toUtf8(mgmtClass.name), yesOr(mgmtClass.name == policy.defaultClassName),
                    shownLimit(backup.versionsExists), shownLimit(backup.versionsDeleted),
                    shownLimit(backup.retainExtra), shownLimit(backup.retainOnly),
                    shownLimit(mgmtClass.archive.value_or(CopyGroup()).retainVersion), backup.frequency,
                    called(copyModes, backup.copyMode), called(serializations, backup.serialization));
    }
    // The policy is already in memory, so there is no read that could fail and the result passed
    // on is success.
    return listing.end({}, command, "class");
}

std::uint16_t processes(AdminQuestion& question, const AdminCommand& command) {
    const std::vector<ServerProcesses::Process> all = question.store.processes.list();
    // An idle server gets its own sentence here; below this point the list has at least one row.
    if (all.empty()) {
        question.answer.say("Nothing goes on beside the clients' work.");
        return commandResult::done;
    }
    Listing listing(question, {{"Number", 6, right}, {"Process", 8}, {"Since", 19}, {"What it does", 30}});
    for (const ServerProcesses::Process& process : all)
        listing.row(process.number, process.name, Moment{process.began}, process.state);
    return listing.end({}, command, "process");
}

std::uint16_t check(AdminQuestion& question, const AdminCommand& command) {
    using Clock = std::chrono::steady_clock;
    StoreCheck check;
    // A word that StrIsYes cannot read counts as no, so a mistyped value leaves `quick` off.
    if (const Secret* const quick = command.option("quick"))
        check.quick = StrIsYes(toUtf16(quick->reveal())).value_or(false);
    // Declared ahead of the callbacks because the progress callback refers to it while checkStore
    // runs.
    ServerProcesses::Running running(question.store.processes, "Check");
    Clock::time_point told = Clock::now();
    check.progress = [&](std::uint64_t done, std::uint64_t all) {
        // Reports go out at most once a second, however often the check calls. A steady clock is
        // used so that setting the system time cannot hold them back.
        if (Clock::now() - told < std::chrono::seconds(1)) return true;
        told = Clock::now();
        // While the total is 0 there is no share to describe, but the client still gets its sign
        // of life. If that cannot be sent, the callback returns false instead of true.
        if (all > 0) running.state(describeProgress(done, all));
        return question.answer.keepAlive().ok();
    };
    std::uint64_t current = 0;
    check.damaged = [&](const DamagedObject& object) {
        // Counts damaged objects that are still current; the closing sentence and the result
        // depend on it.
        current += object.active;
        question.answer.say(describe(object, true));
    };
    const Rc rc = checkStore(question.store, check);
    if (rc.failed()) return question.fail(rc);
    question.answer.say(describe(check));
    if (current > 0) question.answer.say("The next backups send again what still exists.");
    // Three outcomes: no damage is done, damage that touches a current object is nothingFound, and
    // damage to old versions alone is incomplete. Three damaged objects of which one is current
    // give nothingFound.
    return check.damages == 0 ? commandResult::done
           : current > 0      ? commandResult::nothingFound
                              : commandResult::incomplete;
}

// Clients ask for the word that stops the server: their people may have another habit.
std::uint16_t options(AdminQuestion& question, const AdminCommand& command) {
    constexpr std::string_view haltAlias = "AliasHalt";
    Listing listing(question, {{"Option", 12}, {"Setting", 12}});
    // A pattern such as alias* finds the option as well; one that does not match ends in "There is
    // no such option."
    if (Pattern(command.operand(0)).matches(haltAlias)) listing.row(haltAlias, "HALT");
    return listing.end({}, command, "option");
}

// Clients expect no answer.
std::uint16_t halt(AdminQuestion& question, const AdminCommand&) {
    // The store has no halt function when the command works on the folder directly, as there is
    // then no server to stop.
    if (!question.store.halt)
        return question.fail("No server is asked here, but the folder itself: -tcpserveraddress= names one.");
    // The order matters: the message is told while the server still runs, and the answer is broken
    // off before halt() begins to stop it.
    question.store.messages.tell("An administrator stops the server.");
    question.answer.breakOff();
    question.store.halt();
    return commandResult::done;
}

std::uint16_t help(AdminQuestion& question, const AdminCommand& command) {
    bool found = false;
    for (const CommandRow& row : adminCommands()) {
        std::string_view words = row.words;
        // Each typed word must begin the next word of the command, so `del back` fits a row
        // `delete backupset`. More typed words than the row has do not fit, and with none typed
        // all rows do.
        const bool meant = std::ranges::all_of(command.operands(), [&](const std::string& typed) {
            // StrGetToken takes a word off the front of `words`, a view made anew for each row, so
            // the table itself is not changed.
            return !words.empty() && StrGetToken(words).starts_with(typed);
        });
        if (!meant) continue;
        found = true;
        const std::string usage = std::string(row.words) + " " + std::string(row.usage);
        // A usage text can have several lines, which are said one by one. The pieces are views
        // into `usage`, so it has to stay a named variable.
        for (const auto line : std::views::split(usage, '\n'))
            question.answer.say(std::string_view(line.begin(), line.end()));
        question.answer.say("    " + std::string(row.help));
    }
    return found ? commandResult::done : question.fail("There is no such command; 'help' lists them all.");
}

}  // namespace question
}  // namespace zar
