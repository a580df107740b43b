/*
 * Puts a question between finding objects and working on them. While a PickedObjects lives, the
 * current RestoreKinds calls its choose, which prints the objects found for one restoreSpec as a
 * numbered table, reads the answer with readNumbers and removes from the list what was not named.
 * People see numbers from 1; choose turns them back into places in the list.
 */
#include "programs/picked_objects.h"

#include <set>
#include <vector>

#include "base/codes.h"
#include "base/current.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "platform/names/path_map.h"
#include "platform/text/digits.h"
#include "platform/text/parts.h"
#include "restore/choosing/restore_list.h"

namespace zar {
namespace {

// "2 5-7" and "all": the numbers that are meant, of so many. False for what is none.
bool readNumbers(std::string_view typed, std::size_t count, std::set<std::size_t>& numbers) {
    numbers.clear();
    for (std::string_view rest = typed; !rest.empty();) {
        const std::string_view word = takePart(rest, ' ');
        // Several spaces in a row give empty words.
        if (word.empty()) continue;
        std::string_view last = word;
        // "5-7" is split into 5 and 7. For "5" nothing is left in last, and the range is 5 to 5.
        const std::string_view first = takePart(last, '-');
        std::size_t from = 1, to = count;
        if (word != "all") {
            if (!readNumber(first, from)) return false;
            to = from;
            // The longer word shows that there was a dash, so only then is an end read.
            if (word.size() > first.size() && !readNumber(last, to)) return false;
        }
        // Checked before the loop, which could otherwise run past the list: of 8 objects, "0",
        // "6-9" and "7-5" are all refused.
        if (from < 1 || to > count || from > to) return false;
        for (std::size_t number = from; number <= to; ++number) numbers.insert(number);
    }
    // A blank answer names nothing and is asked again.
    return !numbers.empty();
}

}  // namespace

PickedObjects::PickedObjects(Console& console) : console_(console) {
    if (RestoreKinds* const kinds = current<RestoreKinds>())
        kinds->choose = [this](restoreObj& restObj, restoreSpec& spec) { return choose(restObj, spec); };
}

PickedObjects::~PickedObjects() {
    // The function holds this object's address, so it must not outlive it.
    if (RestoreKinds* const kinds = current<RestoreKinds>()) kinds->choose = nullptr;
}

Rc PickedObjects::choose(restoreObj& restObj, const restoreSpec& spec) {
    if (!console_.isAttended())
        return console_.refuse("Nobody is here to choose: -pick is for terminals. Name what you mean.");
    std::vector<std::size_t> places;
    // The address of the spec tells whose entry it is, which is why the spec has to come by
    // reference. Entries of other specs keep their place unasked.
    for (std::size_t i = 0; i < restObj.list.count(); ++i)
        if (!restObj.list.isIgnored(i) && restObj.list.entry(i).spec == &spec) places.push_back(i);
    if (places.empty()) return {};
    console_.endProgress();
    console_.say(formatNarrow("%6s  %14s  %-19s  %s  %s", "Number", "Size", "Backup date", "A/I", "Name"));
    for (std::size_t i = 0; i < places.size(); ++i) {
        const restListEntry entry = restObj.list.entry(places[i]);
        console_.row(formatNarrow("%6zu  %14s  %-19s  %s    %s", i + 1,
                                  utFormatByteCount(entry.attrib.fileSize), dateToString(entry.insDate),
                                  entry.active ? "A" : "I", typedPathOf(entry.fs, entry.hl, entry.ll)));
    }
    std::set<std::size_t> wanted;
    while (true) {
        const std::optional<std::string> typed =
            console_.ask("Which ones? (their numbers, as in 1 4-7; all; none)");
        if (typed == "none" && spec.bringsObjects)
            break;  // which ends well: no restore is left to go on with
        // No answer at all gives up the request, as does "none" where spec.bringsObjects is not
        // set.
        if (!typed || *typed == "none") {
            console_.say("Nothing was chosen.");
            return rc::abortedByUser;
        }
        if (readNumbers(*typed, places.size(), wanted)) break;
    }
    std::vector<std::size_t> others;
    // Of three objects and the answer "2", the first and the third are collected. They go in one
    // call, so places don't shift while they are still being compared.
    for (std::size_t i = 0; i < places.size(); ++i)
        if (!wanted.contains(i + 1)) others.push_back(places[i]);
    restObj.list.remove(others);
    return {};
}

}  // namespace zar
