/*
 * Compares the sealed notes found in a store with the facts that this home has kept of it, and
 * works out which facts to add or drop. A SeenNotes holds only what names the store, which is its
 * folder, identity and disk; the facts themselves belong to the caller. doubts(), closed() and
 * outdated() just report, while remember() and forget() change the facts. doubts() has to come
 * before a remember() with Left::changed, which drops facts that it goes by.
 */
#include "programs/seen_notes.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "platform/text/text.h"
#include "platform/volumes/volume_identity.h"
#include "programs/rebuilt_place.h"
#include "programs/shown_names.h"
#include "reduction/digest.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {
namespace {

constexpr std::string_view server = "server ";

// These are part of the facts that a home keeps, so with another spelling it would no longer find
// what it already knows.
constexpr const char *hadNote = "sealed", *lostNote = "unsealed", *closedNote = "closed",
                     *newCatalogue = "anew";

bool has(const StoreFacts& facts, const StoreFact& fact) {
    return std::ranges::find(facts, fact) != facts.end();
}

// Computers get new names, and their drives stay the same. Databases have other names, whole ones: those of
// two applications may end alike.
std::u16string_view driveOf(const FoundNote& found) {
    const std::u16string_view name = found.name;
    return name.starts_with(u"\\\\") ? name.substr(name.rfind(u'\\') + 1) : name;
}

}  // namespace

// With 123 as the folder's hash and volume 77, names end in "@123.77"; volume 0 leaves out the
// disk. isBehindOther(), hadNoteIn() and forget() take the names apart again by these signs.
SeenNotes::SeenNotes(const std::string& place, std::string store, std::uint64_t volume)
    : place_(place),
      folder_('@' + std::to_string(std::hash<std::string>()(place))),
      store_(std::move(store)),
      disk_(volume == 0 ? "" : '.' + std::to_string(volume)) {}

SeenNotes::SeenNotes(const std::string& folder, const std::string& opened)
    : SeenNotes(folder, StoresOfHome::identityOf(opened), volumeIn(opened)) {}

SeenNotes SeenNotes::ofServer(std::u16string_view name) {
    return {std::string(server) + toUtf8(name), StoresOfHome::withoutKey, 0};
}

// Identity and disk don't matter for what is confirmed, as forget() looks only at the folder's
// share of a name.
SeenNotes SeenNotes::confirmed(const std::string& typed) {
    return typed.starts_with('/') ? SeenNotes(withoutSlash(typed), withoutSlash(typed))
                                  : ofServer(toUtf16(typed));
}

bool SeenNotes::isBehindOther(const StoreFacts& known, const StoreFact& progress,
                              const std::vector<FoundNote>& found) const {
    const auto isBehind = [&](const StoreFact& its) {
        const std::string anyDisk = its.about.substr(0, its.about.size() - disk_.size());
        return !known.find("seen", its.about) && std::ranges::any_of(known, [&](const StoreFact& other) {
            return other.kind == "seen" && other.number > its.number &&
                   (other.about == anyDisk || other.about.starts_with(anyDisk + '.'));
        });
    };
    return isBehind(progress) || std::ranges::any_of(found, [&](const FoundNote& one) {
               return one.note && isBehind(factOf(*one.note));
           });
}

StoreFact SeenNotes::factOf(const SealedNote& note) const {
    return {store_, "seen", nameOf(std::to_string(note.number)), note.progress()};
}

StoreFact SeenNotes::factOf(const char* kind, std::u16string_view node, std::u16string_view name) const {
    const std::string place = toUtf8(node) + '|' + toUtf8(name);
    return {store_, kind, nameOf(formatNarrow("%016llx", shortDigestOf(place)))};
}

// Somebody who puts other backups in the place of all may choose another identity for them, and another disk.
bool SeenNotes::hadNoteIn(const StoreFacts& known, const StoreFact& here) const {
    const auto withoutDisk = [](const std::string& about) { return about.substr(0, about.find('.')); };
    // Only an identity that isn't known here widens the search to other stores and disks;
    // otherwise the very same fact must be there.
    const bool isNew = store_ != StoresOfHome::withoutKey && !known.knows(store_);
    return has(known, here) ||
           (isNew && std::ranges::any_of(known, [&](const StoreFact& other) {
                return other.kind == here.kind && withoutDisk(other.about) == withoutDisk(here.about);
            }));
}

// ... or another name for the drive.
bool SeenNotes::isLost(const StoreFacts& known, const std::vector<FoundNote>& found,
                       const FoundNote& one) const {
    // When "\\old\c$" has become "\\new\c$" and shows no note, it is lost if "c$" had one, unless
    // another file space of the same node and drive still has its note.
    const auto isOfDrive = [&](const FoundNote& other) {
        return other.note && StriCmp(other.node, one.node) == 0 && driveOf(other) == driveOf(one);
    };
    return !one.note && !isOfOtherKey(known, one) &&
           (hadNoteIn(known, factOf(hadNote, one)) ||
            (std::ranges::none_of(found, isOfDrive) &&
             hadNoteIn(known, factOf(hadNote, one.node, driveOf(one)))));
}

std::vector<StoreFact> SeenNotes::doubts(const StoreFacts& known, const std::vector<FoundNote>& found) const {
    constexpr std::uint64_t goneBack = 1ULL << 40;  // further than any note comes
    const std::u16string node = optGetCurrentOptions()->nodeName;
    std::vector<StoreFact> doubts;
    for (const FoundNote& one : found) {
        if (one.note) {
            StoreFact its = factOf(*one.note);
            const bool isStrange = one.isChanged && !wasClosed(known, one);
            if (isStrange && one.unknownKey != 0) doubts.push_back(otherKey(one));
            if (isStrange || known.isEarlier(its.about, its.number)) {
                // Once remembered, this number makes each later note look earlier, and remember()
                // won't replace it. So the doubt comes back until forget() removes it.
                its.number = goneBack;
                doubts.push_back(std::move(its));
            }
        }
        StoreFact lost = factOf(lostNote, one);
        // With another name, this computer may have another key.
        const bool isOwn = StriCmp(one.node, node) == 0;
        const bool isNew = isOwn && isLost(known, found, one);
        if (isNew && one.unknownKey != 0) doubts.push_back(otherKey(one));
        // A loss that was remembered is told again for whatever node, even if a note is there by
        // now, until forget() removes it.
        if (isNew || has(known, lost)) doubts.push_back(std::move(lost));
    }
    return doubts;
}

std::vector<StoreFact> SeenNotes::closed(const StoreFacts& known, const std::vector<FoundNote>& found) const {
    const std::u16string node = optGetCurrentOptions()->nodeName;
    std::vector<StoreFact> closed;
    for (const FoundNote& one : found)
        if (StoreFact its = factOf(closedNote, one);
            one.isClosed && StriCmp(one.node, node) == 0 && !has(known, its))
            closed.push_back(std::move(its));
    return closed;
}

bool SeenNotes::wasClosed(const StoreFacts& known, const FoundNote& found) const {
    // Three things explain a change: this home closed the file space itself, the catalogue is
    // being made anew, or the key is one of another home that is already known.
    return has(known, factOf(closedNote, found)) || isAnew(known) ||
           (found.isChanged && isOfOtherKey(known, found));
}

std::uint32_t SeenNotes::thisHome() {
    return std::max<std::uint32_t>(ByteReader(saltForNewData().salt).u32(), 1);
}

// Not by the folder: who confirms the doubts about that forgets all else.
StoreFact SeenNotes::otherKey(const FoundNote& found) const {
    return {store_, "key", formatNarrow("%08x", found.unknownKey)};
}

bool SeenNotes::isOfOtherKey(const StoreFacts& known, const FoundNote& found) const {
    return found.unknownKey != 0 && has(known, otherKey(found));
}

StoreFact SeenNotes::madeAnew() const {
    return {store_, newCatalogue, nameOf("")};
}

bool SeenNotes::isAnew(const StoreFacts& known) const {
    return has(known, madeAnew());
}

std::vector<StoreFact> SeenNotes::outdated(const StoreFacts& known,
                                           const std::vector<FoundNote>& found) const {
    std::vector<StoreFact> outdated;
    const std::string here = nameOf("");
    // A file space that is found keeps its facts even without a note, by its full name or its
    // drive; that case belongs to isLost(). Facts of other disks end differently and stay.
    for (const StoreFact& fact : known)
        if (fact.store == store_ && fact.kind == hadNote && fact.about.ends_with(here) &&
            std::ranges::none_of(found, [&](const FoundNote& one) {
                return factOf(hadNote, one) == fact || factOf(hadNote, one.node, driveOf(one)) == fact;
            }))
            outdated.push_back(fact);
    return outdated;
}

void SeenNotes::remember(StoreFacts& facts, const std::vector<FoundNote>& found, Left how) const {
    const std::u16string node = optGetCurrentOptions()->nodeName;
    // This must come before the loop below. If "\\old\c$" has no note and "\\new\c$" has one, they
    // share the fact for "c$": it is dropped here and put back there. The other way round it would
    // be lost.
    if (how == Left::changed)  // a person may have deleted what was there
        for (const FoundNote& one : found)
            if (!one.note && StriCmp(one.node, node) == 0)
                std::erase(facts, factOf(hadNote, one.node, driveOf(one)));
    for (const FoundNote& one : found) {
        if (!one.note) continue;
        if (how == Left::changed) std::erase(facts, factOf(closedNote, one));  // the note was written anew
        // Other nodes may get keys that are not known here.
        if (StriCmp(one.node, node) == 0) rememberPlace(facts, one);
        remember(facts, *one.note);
    }
}

void SeenNotes::rememberPlace(StoreFacts& facts, const FoundNote& found) const {
    facts.put(factOf(hadNote, found));
    facts.put(factOf(hadNote, found.node, driveOf(found)));
}

void SeenNotes::remember(StoreFacts& facts, const SealedNote& note) const {
    StoreFact its = factOf(note);
    // The number never goes back: an older note can't lower what is known, nor undo the mark that
    // doubts() has set.
    if (!facts.isEarlier(its.about, its.number)) facts.put(std::move(its));
}

std::string SeenNotes::confirmation() const {
    return typedProgram() + " confirm " +
           forShell(place_.starts_with(server) ? place_.substr(server.size()) : place_);
}

bool SeenNotes::forget(StoreFacts& facts) const {
    return std::erase_if(facts, [&](const StoreFact& fact) {
               const std::size_t at = fact.about.rfind(folder_);
               if (at == std::string::npos) return false;
               // "@12" is also found in "@123.77", but "3.77" is left over, so that is another
               // folder. An empty rest, or one that begins with a dot, is this folder, on whatever
               // disk and of whatever store.
               const std::string_view disk = std::string_view(fact.about).substr(at + folder_.size());
               return disk.empty() || disk.front() == '.';
           }) != 0;
}

// Without a key store the list is empty. A source that fails doesn't keep the next ones from being
// tried.
std::vector<Secret> keysOfNotes(const KeyOwner& owner) {
    std::vector<Secret> keys;
    EncryptKeyStore* const store = current<EncryptKeyStore>();
    if (!store) return keys;
    (void)store->readEncryptKeys(owner, false, keys);
    if (Secret typed; store->readServersKey(owner, typed).ok()) keys.push_back(std::move(typed));
    keyRingObj ring(owner, KeysSaved::no, MayPrompt::no);
    // An empty key ends the ring. Those that the key store has already given are not added twice.
    for (Secret typed = ring.keyGetKeyFromRing(); !typed.empty(); typed = ring.keyGetKeyFromRing())
        if (std::ranges::find(keys, typed) == keys.end()) keys.push_back(std::move(typed));
    return keys;
}

}  // namespace zar
