/*
 * Keeps the server's notes of backup and archive runs and works out from them which moment a
 * restore can mean and which runs were left unfinished. Names are built by runName, archiveName
 * and runAfterImage and compared as text, so the writing and the reading side have to agree on
 * their form. RunHistory::ask or add fills runs_ first; the other methods only read it. They rest
 * on two questions: whether a run touches a folder at all (meet), and whether a finished one
 * covered all of it (isWithin).
 */
#include "verbs/run_history.h"

#include <algorithm>

#include "base/text/bytes.h"
#include "base/text/dates.h"
#include "base/text/strings.h"
#include "options/codes.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "session/conversation/answer_loop.h"
#include "verbs/backup_queries.h"
#include "wire/codes.h"
#include "wire/query_verbs.h"

namespace zar {
namespace {

// The first character of a name keeps the two kinds apart: a comparison of prefixes never takes an
// archive for a backup.
constexpr char ofBackup = 'b', ofArchive = 'a';

// Drops each "\\" at the end, so "\\videos\\" and "\\videos" are one folder and "\\" becomes
// empty, which stands for the whole file space.
std::string withoutEnd(std::u16string_view folder) {
    std::string name = toUtf8(folder);
    while (name.ends_with('\\')) name.pop_back();
    return name;
}

bool isWithin(std::string_view name, std::string_view folder) {
    // The prefix has to end where a folder name ends: "b\\docs\\letter" is within "b\\docs",
    // "b\\documents" is not. Everything that begins "b\\" is within "b".
    return name.starts_with(folder) && (name.size() == folder.size() || name[folder.size()] == '\\');
}

// One is for the other's folder, for something in it or above it, or for files that may lie there.
bool meet(std::string_view one, std::string_view other) {
    // The order of the arguments matters: only the first, the noted run, may be without a name or
    // be of a list, and then it meets every folder.
    return one.empty() || one == runName(listedFiles) || isWithin(one, other) || isWithin(other, one);
}

bool hasEnded(const NotedRun& run, const dsDate& then) {
    return !run.ended.isZero() && run.ended <= then;
}

// Or shortly before. Clients tell when an image was made, and a slow answer of the server makes that later.
bool beganAfter(const NotedRun& run, const dsDate& moment) {
    constexpr std::int64_t longestAnswer = 10;
    // With a moment of 100, a run noted at 90 still counts as later, one at 89 does not.
    return dateToTime(run.before) + longestAnswer >= dateToTime(moment);
}

// The length is given because the text ends in a zero byte, which a plain literal would lose. That
// byte tells the whole file space after an image ("b\\*" and the zero) from listedFiles ("b\\*").
// As the name lies below its folder, such a run meets the folder but never passes for a backup of
// all of it.
constexpr std::string_view afterImage{"\\*\0", 3};

}  // namespace

std::string runName(std::u16string_view folder) {
    return ofBackup + withoutEnd(folder);
}

std::string archiveName(std::u16string_view description, std::u16string_view folder) {
    return ofArchive + toUtf8(description) + '\0' + withoutEnd(folder);
}

std::string runAfterImage(std::u16string_view folder) {
    return runName(folder).append(afterImage);
}

Rc RunHistory::ask(SessionObject& session, std::uint32_t fsID, std::u16string_view node,
                   const dsDate& moment) {
    // Before anything can fail, so that a failed query leaves no runs of another file space
    // behind.
    runs_.clear();
    const PitReconQuery query{.node = node, .fsID = fsID, .action = reconcileAction::runs, .toDate = moment};
    if (const Rc rc = cuPitReconQry(session, query); rc.failed()) return rc;
    AnswerLoop answers(session);
    verb::PITReconQryRespEnh answer;
    Rc rc;
    while ((rc = answers.next(answer)).ok()) {
        constexpr std::size_t date = sizeof(dsDate);
        const ByteView name = answer.objInfo, dates = answer.baseObjInfo;
        // Both dates come in one field, first before, then ended. Another size ends the reading;
        // the runs read until then stay in runs_.
        if (dates.size() != 2 * date) return rc::outOfSequence;
        dsDate::Bytes before, ended;
        std::ranges::copy(dates.first(date), before.begin());
        std::ranges::copy(dates.subspan(date), ended.begin());
        add({std::string(name.begin(), name.end()), dsDate::fromBytes(before), dsDate::fromBytes(ended)});
    }
    // A server without runs, or one that does not know the question, gives a success with nothing
    // noted.
    const bool hasNone = rc == Rc(abortReason::noMatch) || rc == Rc(abortReason::notServed);
    return rc == rc::finished || hasNone ? rc::success : rc;
}

RunHistory::Day RunHistory::dayOf(std::u16string_view folder, const dsDate& asked) const {
    constexpr int longest = 30;  // days: then a clock has jumped, or nobody has gone on with it
    const std::string name = runName(folder);
    const dsDate moment = asked.isZero() ? neverDate : asked;
    const auto isOnItsWay = [&](const NotedRun& run, const dsDate& then) {
        // Both bounds belong to the quiet side: a run from day 10 to day 11 is on its way neither
        // at 10 nor at 11.
        return meet(run.name, name) && run.before < then && (run.ended.isZero() || run.ended > then);
    };
    // Looks for a run that goes on at the moment while nothing had been finished before that
    // covers the folder or the run's own. A run without a name is left out, as nobody knows what
    // it would be a first backup of.
    const auto isFirst = [&](const NotedRun& run) {
        return !run.name.empty() && isOnItsWay(run, moment) &&
               std::ranges::none_of(runs_, [&](const NotedRun& other) {
                   return hasEnded(other, moment) && (other.name.empty() || isWithin(name, other.name) ||
                                                      isWithin(run.name, other.name));
               });
    };
    if (std::ranges::any_of(runs_, isFirst)) return {asked, true};  // a part is better than nothing
    Day day{asked};
    // Goes back as long as a run was on its way. For "\\photos" on day 20, a run cut off since day
    // 13 leads to 13, and one of "\\photos\\2026" from day 12 to 14 leads on to 12. Each round
    // makes the moment earlier, so the loop ends.
    while (!asked.isZero()) {
        dsDate before = day.moment;
        // The earliest step wins. A run that a later whole backup has overtaken leads back only to
        // the end of that one: with "\\home" cut off since 7 and "\\home\\anna" backed up from 8
        // to 9, day 14 means 9 for anna.
        for (const NotedRun& run : runs_)
            if (isOnItsWay(run, day.moment) && dateDiffDays(day.moment, run.before) <= longest)
                before = std::min(before, std::max(run.before, wholeSince(run, name, day.moment)));
        // Going back to a time without any finished backup would show nothing, so the day stays.
        const bool isThere = std::ranges::any_of(
            runs_, [&](const NotedRun& run) { return meet(run.name, name) && hasEnded(run, before); });
        if (before == day.moment || !isThere) break;
        day.moment = before;  // another one may have been on its way then
    }
    return day;
}

// The pointer leads into runs_ and holds until the next ask or add.
const NotedRun* RunHistory::openOne(std::u16string_view folder) const {
    const std::string name = runName(folder);
    const NotedRun* last = nullptr;
    for (const NotedRun& run : runs_)
        if (run.ended.isZero() && meet(run.name, name) && wholeSince(run, name, neverDate).isZero() &&
            (!last || last->before < run.before))
            last = &run;
    return last;
}

const NotedRun* RunHistory::openAfterImage(std::u16string_view folder, const dsDate& taken,
                                           const dsDate& asked) const {
    const std::string name = runName(folder), ofImage = runAfterImage(folder);
    const dsDate moment = asked.isZero() ? neverDate : asked;
    const auto isOpen = [&](const NotedRun& run) {
        // The image has what began before it, and a run that began only about the asked moment had
        // brought nothing by then.
        return meet(run.name, name) && beganAfter(run, taken) && !beganAfter(run, moment) &&
               !hasEnded(run, moment) && std::ranges::none_of(runs_, [&](const NotedRun& other) {
                   // A later run of the same kind, or one of the whole folder, that has ended
                   // makes up for the open one.
                   return run.before < other.before && hasEnded(other, moment) &&
                          (other.name == ofImage || isWithin(name, other.name));
               });
    };
    const auto found = std::ranges::find_if(runs_, isOpen);
    return found == runs_.end() ? nullptr : &*found;
}

bool RunHistory::needsImage(std::u16string_view folder, const dsDate& asked) const {
    const std::string name = runName(folder);
    const dsDate moment = asked.isZero() ? neverDate : asked;
    bool isPart = false;
    for (const NotedRun& run : runs_) {
        if (!hasEnded(run, moment)) continue;
        // One whole backup settles it wherever it stands in the list, so a part found earlier must
        // not return at once.
        if (run.name.empty() || isWithin(name, run.name)) return false;
        // The folder without its ending; a name that lacks the ending is left whole and fails the
        // next test.
        const std::string its = run.name.substr(0, run.name.find(afterImage));
        isPart |= run.name.ends_with(afterImage) && (isWithin(its, name) || isWithin(name, its));
    }
    return isPart;
}

dsDate RunHistory::wholeSince(const NotedRun& run, std::string_view name, const dsDate& then) const {
    // Starts as zero, which has to compare as the earliest date for max to work.
    dsDate ended;
    for (const NotedRun& other : runs_)
        if (run.before < other.before && !other.ended.isZero() && other.ended <= then &&
            isWithin(name, other.name))
            ended = std::max(ended, other.ended);
    return ended;
}

std::vector<std::u16string> RunHistory::openArchives(std::u16string_view description,
                                                     std::u16string_view folder) const {
    const std::string place = withoutEnd(folder);
    std::vector<std::u16string> open;
    for (const NotedRun& run : runs_) {
        if (!run.ended.isZero() || !run.name.starts_with(ofArchive)) continue;
        // The zero byte divides description and folder: "atax", zero, "\\docs" gives "tax" and
        // "\\docs". The minimum keeps both cuts inside the name when there is no zero byte.
        const std::size_t end = std::min(run.name.find('\0'), run.name.size() - 1);
        const std::u16string its = toUtf16(run.name.substr(1, end - 1));
        const std::string where = run.name.substr(end + 1);
        const bool isMeant = description.empty() || StrWildMatch(its, description);
        // An empty folder holds every place, and files of a list may lie in any.
        const bool isThere =
            isWithin(where, place) || isWithin(place, where) || where == withoutEnd(listedFiles);
        if (isMeant && isThere) open.push_back(its);
    }
    return open;
}

}  // namespace zar
