#include "programs/seen_notes.h"

#include <algorithm>
#include <functional>

#include "base/text/format.h"
#include "base/text/strings.h"
#include "platform/text/text.h"
#include "programs/known_stores.h"
#include "reduction/digest.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {
namespace {

constexpr const char *hadNote = "sealed", *lostNote = "unsealed";

bool has(const StoreFacts& facts, const StoreFact& fact) {
    return std::ranges::find(facts, fact) != facts.end();
}

}  // namespace

SeenNotes::SeenNotes(const std::string& folder) : folder_(folder), store_(StoresOfHome::identityOf(folder)) {}

std::string SeenNotes::nameOf(std::string_view what) const {
    return std::string(what) + '@' + std::to_string(std::hash<std::string>()(folder_));
}

StoreFact SeenNotes::progress(std::u16string_view store, std::uint64_t next) const {
    return {store_, "seen", nameOf(toUtf8(store)), next};
}

StoreFact SeenNotes::factOf(const SealedNote& note) const {
    return {store_, "seen", nameOf(std::to_string(note.number)), note.progress()};
}

StoreFact SeenNotes::factOf(const char* kind, const FoundNote& found) const {
    const std::string place = toUtf8(found.node + u'|' + found.name);
    return {store_, kind, nameOf(formatNarrow("%016llx", shortDigestOf(place)))};
}

std::vector<StoreFact> SeenNotes::doubts(const StoreFacts& known, const std::vector<FoundNote>& found) const {
    constexpr std::uint64_t goneBack = 1ULL << 40;  // further than any note comes
    std::vector<StoreFact> doubts;
    for (const FoundNote& one : found) {
        if (one.note) {
            StoreFact its = factOf(*one.note);
            if (one.isChanged || known.isEarlier(its.about, its.number)) {
                its.number = goneBack;
                doubts.push_back(std::move(its));
            }
        }
        StoreFact lost = factOf(lostNote, one);
        if (has(known, lost) || (!one.note && has(known, factOf(hadNote, one))))
            doubts.push_back(std::move(lost));
    }
    return doubts;
}

std::vector<StoreFact> SeenNotes::outdated(const StoreFacts& known,
                                           const std::vector<FoundNote>& found) const {
    std::vector<StoreFact> outdated;
    const std::string here = nameOf("");
    for (const StoreFact& fact : known)
        if (fact.store == store_ && fact.kind == hadNote && fact.about.ends_with(here) &&
            std::ranges::none_of(found, [&](const FoundNote& one) { return factOf(hadNote, one) == fact; }))
            outdated.push_back(fact);
    return outdated;
}

void SeenNotes::remember(StoreFacts& facts, const std::vector<FoundNote>& found) const {
    const std::u16string node = optGetCurrentOptions()->nodeName;
    for (const FoundNote& one : found) {
        if (!one.note) continue;
        // Other nodes may get keys that are not known here.
        if (StriCmp(one.node, node) == 0) facts.put(factOf(hadNote, one));
        if (StoreFact its = factOf(*one.note); !facts.isEarlier(its.about, its.number))
            facts.put(std::move(its));
    }
}

std::string SeenNotes::confirmation(const std::string& home) const {
    return KnownStores(home).forgetCommand('/' + nameOf("") + "$/d");
}

void SeenNotes::forget(StoreFacts& facts) const {
    std::erase_if(facts, [here = nameOf("")](const StoreFact& fact) { return fact.about.ends_with(here); });
}

}  // namespace zar
