/*
 * Keeps notes about stores in one small text file, a fact to a line. The text becomes a StoreFacts
 * vector, the questions are answered from that vector, and a change edits it and writes it back
 * whole. Notes in the three older files are merged in at each reading, and those files go once a
 * change has put the merged text in the new one. Readers take no lock; a writer takes it before he
 * reads.
 */
#include "session/conversation/stores_of_home.h"

#include <algorithm>
#include <array>
#include <sstream>
#include <system_error>
#include <utility>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/lock_file.h"
#include "base/text/format.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/digits.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "reduction/digest.h"
#include "wire/names.h"

namespace zar {
namespace {

// The kinds with a number between the kind and the rest. line() writes it and factsIn() reads it
// by this one rule, so both stay in step.
bool hasNumber(std::string_view kind) {
    return kind == "disk" || kind == "seen";
}

std::uint64_t numberIn(std::string_view& line) {
    return leadingNumber<std::uint64_t>(takePart(line, ' '));
}

// The view points into a string that the next line overwrites, so `use` must copy what it keeps.
void forEachLine(const std::string& text, const auto& use) {
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);)
        if (!line.empty()) use(std::string_view(line));
}

// Earlier versions had three files for it: "stores" with folders and disks, "stores.own" with what was begun
// here, "stores.seen" with how far it had come.
class EarlierHome {
public:
    explicit EarlierHome(const std::string& home)
        : folders_(home + "/stores"), begun_(folders_ + ".own"), seen_(folders_ + ".seen") {
        hasBegun_ = psFileExists(windowsPathOf(begun_));
        isThere_ = hasBegun_ || psFileExists(windowsPathOf(folders_)) || psFileExists(windowsPathOf(seen_));
        // Read once, here, so that addTo() still has the texts when the files go afterwards.
        if (isThere_) texts_ = {textOf(begun_), textOf(folders_), textOf(seen_)};
    }

    bool isThere() const { return isThere_; }

    void addTo(StoreFacts& facts) const {
        if (!isThere_) return;
        const auto& [begun, folders, seen] = texts_;
        // "MARK" and "MARK NODE"; "! MARK" has been asked, and "? FOLDER" will be when it is used.
        forEachLine(begun, [&](std::string_view line) {
            if (line.starts_with('#') || line.starts_with('?')) return;
            const bool isAsked = line.starts_with('!');
            if (isAsked) takePart(line, ' ');
            const std::string store(takePart(line, ' '));
            facts.put({store, isAsked ? "asked" : "own", std::string(line)});
        });
        forEachLine(folders, [&](std::string_view line) {
            if (line.starts_with("disk ")) {
                takePart(line, ' ');
                const std::uint64_t volume = numberIn(line);
                facts.put({StoresOfHome::withoutKey, "disk", std::string(line), volume});
            } else if (const std::string folder(line); !facts.find("at", folder)) {
                // Without the file of what was begun here there is nothing to go by, and a folder
                // has to be asked. With it, only one that has a "? " line there. The line breaks
                // on both sides make it match whole lines, the first one too: "? /srv/away" is not
                // found in "? /srv/away2".
                const bool asks = !hasBegun_ || ('\n' + begun).find("\n? " + folder + '\n') != begun.npos;
                facts.put({asks ? StoresOfHome::toBeAsked : StoresOfHome::withoutKey, "at", folder});
            }
        });
        forEachLine(seen, [&](std::string_view line) {
            const std::string name(takePart(line, ' '));
            const std::uint64_t next = numberIn(line);
            // An equal count passes, a lower one does not: an old 8 leaves a known 9 alone.
            if (!facts.isEarlier(name, next)) facts.put({StoresOfHome::withoutKey, "seen", name, next});
        });
    }

    // Only for when the new file holds their facts. One that can't be deleted is not reported, and
    // is merged again at the next reading.
    void remove() const {
        for (const std::string& file : {seen_, begun_, folders_}) DeleteFileW(windowsPathOf(file).c_str());
    }

private:
    const std::string folders_, begun_, seen_;
    bool hasBegun_ = false, isThere_ = false;
    std::array<std::string, 3> texts_;
};

StoreFacts factsIn(const std::string& text) {
    StoreFacts facts;
    forEachLine(text, [&](std::string_view line) {
        // Braces evaluate from left to right, so the store is taken before the kind. Of
        // "3b4ce0ce93e61c64 seen 8 NAME" there remains "8 NAME", which gives the number 8 and then
        // the name.
        StoreFact fact{std::string(takePart(line, ' ')), std::string(takePart(line, ' ')), {}};
        if (hasNumber(fact.kind)) fact.number = numberIn(line);
        fact.about = line;
        facts.push_back(std::move(fact));
    });
    return facts;
}

std::string textWith(const StoreFacts& facts) {
    std::string text;
    for (const StoreFact& fact : facts) text += fact.line() + '\n';
    return text;
}

}  // namespace

std::string textOf(const std::string& path) {
    std::string text;
    const DWORD error = readWholeFile(path, text);
    // A file that is missing or may not be read counts as empty. Who wants to write has to look
    // for ERROR_ACCESS_DENIED himself, as change() does.
    const bool isThere =
        error != ERROR_FILE_NOT_FOUND && error != ERROR_PATH_NOT_FOUND && error != ERROR_ACCESS_DENIED;
    // Half of it would take the place of the whole.
    if (error != 0 && isThere)
        throw std::system_error(
            std::make_error_code(error == ERROR_TOO_MANY_OPEN_FILES ? std::errc::too_many_files_open
                                                                    : std::errc::io_error),
            path + " can't be read");
    return text;
}

std::string StoreFact::line() const {
    std::string line = store + ' ' + kind;
    if (hasNumber(kind)) line += ' ' + std::to_string(number);
    return about.empty() ? line : line + ' ' + about;
}

bool StoreFact::isAboutSame(const StoreFact& other) const {
    // For "at", "disk" and "seen" the place or name decides alone, so a new store at /srv/away
    // displaces the one noted there. Of the other kinds, two stores can each have their "own
    // ANNA".
    const bool isOfOneStore = kind != "at" && !hasNumber(kind);
    return kind == other.kind && about == other.about && (!isOfOneStore || store == other.store);
}

// Null when there is none. The pointer leads into the vector and may dangle after a put().
const StoreFact* StoreFacts::find(std::string_view kind, std::string_view about) const {
    const auto found = std::ranges::find_if(
        *this, [&](const auto& fact) { return fact.kind == kind && fact.about == about; });
    return found == end() ? nullptr : &*found;
}

bool StoreFacts::knows(std::string_view store) const {
    return std::ranges::find(*this, store, &StoreFact::store) != end();
}

bool StoreFacts::isOwn(std::string_view store, std::u16string_view node) const {
    // The node must match: where only "own ANNA" is noted, the question without a node gets a no.
    // Stores without a key share the mark "-", which does not tell them apart, so none of them is
    // own.
    const StoreFact own = StoresOfHome::own(std::string(store), node);
    return store != StoresOfHome::withoutKey &&
           std::ranges::any_of(*this, [&](const auto& fact) { return fact.isAboutSame(own); });
}

bool StoreFacts::isStrangeAt(std::string_view folder, std::string_view store) const {
    // With nothing noted at the folder, or only a mark instead of an identity, there is nothing to
    // compare, and the answer is no.
    const StoreFact* const known = find("at", folder);
    return known && known->store != StoresOfHome::toBeAsked && known->store != StoresOfHome::withoutKey &&
           known->store != store && !knows(store);
}

bool StoreFacts::isEarlier(std::string_view name, std::uint64_t next) const {
    const StoreFact* const seen = find("seen", name);
    return seen && next < seen->number;
}

void StoreFacts::put(StoreFact fact) {
    // The same fact again keeps its position, so the text stays equal and change() has nothing to
    // write.
    if (std::ranges::find(*this, fact) != end()) return;
    // Before the push, since the new fact is about the same as itself.
    std::erase_if(*this, [&](const auto& known) { return known.isAboutSame(fact); });
    push_back(std::move(fact));
}

std::string StoresOfHome::identityOf(const std::string& store) {
    std::string key;
    if (readWholeFile(store + "/key", key) != 0 || key.empty()) return withoutKey;
    return formatNarrow("%016llx", shortDigestOf(key));
}

StoreFact StoresOfHome::own(const std::string& store, std::u16string_view node) {
    std::u16string upper(node);
    // isOwn() comes through here too, so "anna" finds a noted "ANNA".
    cuUpperNameW(upper);
    return {store, "own", toUtf8(upper)};
}

StoreFacts StoresOfHome::facts() const {
    const EarlierHome earlier(home_);  // first: who takes it over meanwhile has written all into the new one
    StoreFacts facts = factsIn(textOf(file_));
    // After the new file's facts, because it looks there before it adds a folder or a count.
    earlier.addTo(facts);
    return facts;
}

Rc StoresOfHome::change(const std::function<void(StoreFacts&)>& edit) const {
    const std::u16string file = windowsPathOf(file_);
    psLockFile lock;
    // Reading comes after the lock, so the edit starts from what the last writer left and loses
    // none of it.
    if (const Rc rc = lock.lockToChange(file); rc.failed()) return rc;
    std::string before;
    // textOf() would give an empty text for it, and the notes would be replaced by almost nothing.
    if (readWholeFile(file_, before) == ERROR_ACCESS_DENIED) return rc::accessDenied;
    const EarlierHome earlier(home_);
    StoreFacts known = facts();
    edit(known);
    const std::string text = textWith(known);
    // Where earlier files are left it goes on even with an equal text, so that they get removed.
    if (text == before && !earlier.isThere()) return {};
    // A failure returns before the removal, so the earlier files still hold their notes.
    if (const Rc rc = replaceFile(file, text); rc.failed()) return rc;
    earlier.remove();
    return {};
}

}  // namespace zar
