/*
 * Keeps each backup set in one file named by a digest of node and set name, so that the path of a
 * set can be computed without a search. Listing reads the first verb of each file and checks it
 * against the file's name. Removal works from that list and also takes unfinished files that
 * nobody has written to for a day. The check of a whole set goes through the file verb by verb in
 * one buffer and compares each announced checksum with the verb after it.
 */
#include "storage/kept_sets.h"

#include <algorithm>
#include <optional>
#include <tuple>

#include "base/codes.h"
#include "base/crc32.h"
#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/text/text.h"
#include "platform/time.h"
#include "reduction/digest.h"
#include "storage/object_store.h"
#include "storage/settings/sound_time.h"
#include "wire/object_set_verbs.h"
#include "wire/server_verbs.h"
#include "wire/verb_reader.h"

namespace zar {
namespace {

// Some bytes of a file at a time, whole verbs of them.
class StoredSet {
public:
    Rc open(const std::u16string& path) {
        return psFileOpen(file_, path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_DELETE, OPEN_EXISTING);
    }

    // Nothing at the end, and where no verb follows.
    std::optional<VerbView> next() {
        // The verb given out last is passed over only now, because its view points into bytes_,
        // which the code below may shift or resize. A view is therefore good until the next call.
        taken_ += last_;
        last_ = 0;
        const auto rest = [this] { return ByteView(bytes_).subspan(taken_); };
        std::optional<VerbView> verb = rest().empty() ? std::nullopt : VerbView::of(rest());
        // With longestVerb bytes left and still no verb, more of them would not help. Otherwise
        // the rest moves to the front and up to longestVerb bytes are added, so the buffer stays
        // below twice that length.
        if (!verb && rest().size() < longestVerb) {
            bytes_.erase(bytes_.begin(), bytes_.begin() + static_cast<std::ptrdiff_t>(taken_));
            taken_ = 0;
            const std::size_t kept = bytes_.size();
            std::size_t got = 0;
            bytes_.resize(kept + longestVerb);
            // A failed read looks like the end of the file; readKeptSet then depends on the
            // closing verb to notice that something is missing.
            if (psFileReadFull(file_, std::span(bytes_).subspan(kept), got).failed()) got = 0;
            bytes_.resize(kept + got);
            verb = VerbView::of(bytes_);
        }
        if (verb) last_ = verb->size();
        return verb;
    }
    bool atEnd() const { return taken_ == bytes_.size(); }

private:
    FileHandle file_;
    std::vector<std::uint8_t> bytes_;
    std::size_t taken_ = 0, last_ = 0;
};

// Needs set.file. The header is copied because the verb lies in the buffer of `stored`, which goes
// away on return.
bool readHeader(KeptSet& set) {
    StoredSet stored;
    if (stored.open(set.file).failed()) return false;
    const auto verb = stored.next();
    const auto header = verb ? readVerb<verb::ObjectSetInsNorm>(*verb) : std::nullopt;
    if (!header) return false;
    const TextRules rules = TextRules().with(Unicode::byMarker);
    set.node = header->nodeName.text(rules);
    set.name = header->objectSetName.text(rules);
    set.made = secondsOf(header->generationDate);
    set.next = header->objId;
    set.days = header->retention;
    set.header.assign(verb->bytes().begin(), verb->bytes().end());
    return true;
}

void forFiles(const ObjectStore& store, auto&& take) {
    DirectoryReader folder;
    DirectoryEntry entry;
    if (folder.open(w32AddLongPathPrefix(store.path(u"sets")))) return;
    while (folder.next(entry)) take(entry);
}

// One that is being written has a shorter one.
bool hasNameOfSet(const DirectoryEntry& entry) {
    // Two hex digits for each byte of the digest: 40 characters for the 20 bytes of SHA-1.
    return entry.name.size() == 2 * sizeof(Sha1Value);
}

}  // namespace

Seconds KeptSet::end() const {
    return days == forever ? 0 : made + days * day;
}

std::u16string keptSetFile(const ObjectStore& store, std::u16string_view node, std::u16string_view name) {
    // The line break keeps pairs apart that would otherwise join to the same text, such as AB with
    // C and A with BC.
    const std::string both = toUtf8(node) + '\n' + toUtf8(name);
    Sha1Value digest{};
    (void)digestOf(DigestType::sha1,
                   std::span(reinterpret_cast<const std::uint8_t*>(both.data()), both.size()), digest);
    std::u16string file = store.path(u"sets\\");
    // Two digits even for a small byte, 0a for 10, since hasNameOfSet goes by the length.
    for (const std::uint8_t byte : digest) file += formatText(u"%02x", byte);
    return file;
}

std::vector<KeptSet> keptSets(const ObjectStore& store, std::u16string_view node) {
    std::vector<KeptSet> all;
    forFiles(store, [&](const DirectoryEntry& entry) {
        if (!hasNameOfSet(entry)) return;
        KeptSet set;
        set.file = store.path(u"sets\\" + entry.name);
        set.size = entry.size;
        // A renamed file fails this too. The empty node keeps a damaged set out of the list of any
        // single node, and `forever` keeps removeOldSets away from it.
        if (!readHeader(set) || set.file != keptSetFile(store, set.node, set.name)) {
            set.node.clear();
            set.name = entry.name;  // damaged: nobody can tell whose it was, and until when
            set.days = KeptSet::forever;
        }
        if (node.empty() || set.node == node) all.push_back(std::move(set));
    });
    std::ranges::sort(all, {}, [](const KeptSet& set) { return std::tie(set.node, set.name); });
    return all;
}

void removeOldSets(const ObjectStore& store, const SoundTime& time) {
    std::vector<std::u16string> old;
    for (const KeptSet& set : keptSets(store))
        if (set.days != KeptSet::forever && time.of(set.made, set.next) + set.days * day <= time.now())
            old.push_back(set.file);
    // Somebody may still write those that have no name yet, but not for a day without a byte.
    forFiles(store, [&](const DirectoryEntry& entry) {
        if (!hasNameOfSet(entry) && unixSeconds(steps(entry.lastWriteTime)) < secondsNow() - day)
            old.push_back(store.path(u"sets\\" + entry.name));
    });
    for (const std::u16string& file : old) {
        DWORD error = 0;
        if (!uc_DeleteFile(file, error))
            ZAR_TRACE(TR_ERROR, "storage server: '%s' stays, error %u\n", file, error);
    }
}

Rc readKeptSet(const KeptSet& set, const std::function<Rc(std::uint64_t bytes)>& read) {
    StoredSet stored;
    if (const Rc rc = stored.open(set.file); rc.failed()) return rc;
    std::optional<verb::CRC> announced;
    std::uint32_t last = 0;
    while (const auto verb = stored.next()) {
        // Each verb after the first needs a CRC verb before it that names its code and checksum.
        // Header, CRC, data, CRC, index passes; header, data fails at the data, which nothing
        // announced.
        if (announced && (announced->vbFollowing != verb->code() ||
                          announced->crcValue != utCrc32Update(verb->bytes(), 0)))
            return rc::crcMismatch;
        const bool isFirst = last == 0;
        last = verb->code();
        const bool wasAnnounced = announced.has_value();
        announced = wasAnnounced ? std::nullopt : readVerb<verb::CRC>(*verb);
        if (!isFirst && !wasAnnounced && !announced) return rc::crcMismatch;
        if (const Rc rc = read(verb->size()); rc.failed()) return rc;
    }
    // A file cut off exactly between two verbs leaves no bytes over, so the last verb must also be
    // the index.
    return stored.atEnd() && last == verb::ObjectSetMTOCIndex::code ? rc::success : rc::crcMismatch;
}

}  // namespace zar
