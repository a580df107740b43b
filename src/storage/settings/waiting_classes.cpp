/*
 * Holds back written classes whose backup limits keep less than the catalogue remembers.
 * holdBackClasses() compares the limits of a class with its `keeps` fact, puts the longer ones
 * into the policy until 30 days are over, and notes what was wanted and since when. New facts are
 * gathered during the loop and written in one transaction at its end. forgetWaiting() drops the
 * facts of a class, so that its line counts at once.
 */
#include "storage/settings/waiting_classes.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>

#include "platform/text/text.h"
#include "storage/catalogue/object_changes.h"
#include "storage/settings/sound_time.h"
#include "storage/settings/storage_settings.h"

namespace zar {
namespace {

constexpr Seconds patience = daysOfPatience * day;

// The order is the layout of the stored number, with the first limit in the highest 16 bits.
// Another order would misread facts already written.
constexpr std::uint16_t CopyGroup::*limits[] = {&CopyGroup::versionsExists, &CopyGroup::versionsDeleted,
                                                &CopyGroup::retainExtra, &CopyGroup::retainOnly};

// All limits in one number, as a fact has it.
std::int64_t packed(const CopyGroup& rules) {
    std::uint64_t all = 0;
    for (const auto limit : limits) all = all << 16 | rules.*limit;
    return static_cast<std::int64_t>(all);
}

// Takes `before` apart from its lowest 16 bits up, hence the backward loop. Limits are compared
// one by one: 2 2 0 300 against 9 9 300 300 gives 9 9 300 300. noLimit is the greatest value and
// wins.
CopyGroup longerOf(CopyGroup rules, std::int64_t before) {
    auto all = static_cast<std::uint64_t>(before);
    for (std::size_t i = std::size(limits); i-- > 0; all >>= 16)
        rules.*limits[i] = std::max(rules.*limits[i], static_cast<std::uint16_t>(all));
    return rules;
}

// What the catalogue knows of a class.
struct ClassFacts {
    explicit ClassFacts(std::u16string_view mgmtClass)
        : keeps("keeps " + toUtf8(mgmtClass)),
          wanted("wanted " + toUtf8(mgmtClass)),
          since("wantedSince " + toUtf8(mgmtClass)) {}
    const std::string keeps, wanted, since;
};

}  // namespace

Rc holdBackClasses(SqlDatabase& sql, PolicySet& policy, WaitingClasses& waiting, WaitBegins begins) {
    SoundTime time;
    if (const Rc rc = time.read(sql, secondsNow()); rc.failed()) return rc;
    std::vector<std::pair<std::string, std::int64_t>> changes;
    FirstFailure failure;
    const auto valueOf = [&](const std::string& name) {
        Rc rc;
        const auto value = sql.value(rc, "SELECT value FROM facts WHERE name = ?", name);
        failure.note(rc);
        return value;
    };
    // Goes over a copy, since setClass() changes the policy meanwhile.
    for (const MgmtClass& mgmtClass : std::vector(policy.classes)) {
        if (!mgmtClass.backup) continue;
        const ClassFacts facts(mgmtClass.name);
        const std::int64_t wanted = packed(*mgmtClass.backup);
        // A class without this fact is its own measure, so nothing waits.
        const std::int64_t before = valueOf(facts.keeps).value_or(wanted);
        MgmtClass longer = mgmtClass;
        longer.backup = longerOf(*mgmtClass.backup, before);
        if (packed(*longer.backup) != wanted) {
            const bool isKnown = valueOf(facts.wanted) == wanted;
            // The same line goes on with its wait, with 10 days left on day 20; a different one
            // starts again with 30.
            const Seconds left =
                (isKnown ? valueOf(facts.since).value_or(0) : time.now()) + patience - time.now();
            if (!isKnown) {
                changes.emplace_back(facts.wanted, wanted);
                changes.emplace_back(facts.since, time.now());
                waiting.begun.push_back(mgmtClass);
            }
            if (left <= 0)
                longer = mgmtClass;
            else
                waiting.left = waiting.left == 0 ? left : std::min(waiting.left, left);
        } else if (const auto last = valueOf(facts.wanted); last && last != wanted) {
            changes.emplace_back(facts.wanted, wanted);  // the same slip would be another one
        }
        const std::int64_t now = packed(*longer.backup);
        // These are the limits in force, not those of the line: with the latter, the next call
        // would find nothing shortened and end the wait.
        if (valueOf(facts.keeps) != now) changes.emplace_back(facts.keeps, now);
        setClass(policy, longer, false);
    }
    if (begins == WaitBegins::later) waiting.begun.clear();
    if (failure.result().failed() || changes.empty() || begins == WaitBegins::later) return failure.result();
    SqlTransaction transaction(sql);
    failure.note(transaction.begun());
    for (const auto& [name, value] : changes)
        if (failure.result().ok())
            failure.note(sql.run("INSERT OR REPLACE INTO facts VALUES(?, ?)", name, value));
    return failure.result().ok() ? transaction.commit() : failure.result();
}

Rc forgetWaiting(SqlDatabase& sql, std::u16string_view mgmtClass) {
    const ClassFacts facts(mgmtClass);
    return sql.run("DELETE FROM facts WHERE name IN (?, ?, ?)", facts.keeps, facts.wanted, facts.since);
}

}  // namespace zar
