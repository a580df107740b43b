/*
 * Keeps a small sealed note in the info of a file space, behind its first fsInfoSize bytes: a
 * SealHeader, then one sealed piece with a number, a count of runs and lines of patterns.
 * headerOf() finds it, open() and seal() do the work with the key, and the functions for callers
 * build on these three. The state stands in the header, so it can be seen without a key.
 * EncipheredNames then applies the lines to paths.
 */
#include "reduction/sealing/sealed_note.h"

#include <algorithm>
#include <array>

#include "base/codes.h"
#include "options/statements/patterns.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "reduction/cipher.h"
#include "reduction/codes.h"
#include "reduction/digest.h"
#include "reduction/key_ring.h"
#include "reduction/sealing/sealed_names.h"
#include "reduction/sealing/sealer.h"
#include "system/paths/file_space_info.h"

namespace zar {
namespace {

constexpr std::size_t mostInfo = 512;  // that servers keep
// In the sealed text the number takes bytes 0 to 7 and the runs 8 to 11; the lines begin at 12.
constexpr std::size_t runsAt = 8, firstLine = 12;
constexpr char16_t ofImage = u'=';

std::uint64_t nameOfNotes() {
    return shortDigestOf("note");
}

// Of the file space only the drive: computers get new names.
std::uint32_t digestOf(const NotePlace& place) {
    std::u16string text(place.node);
    text.append(1, u'|').append(place.fileSpace.substr(place.fileSpace.rfind(u'\\') + 1));
    return sealedNodeOf(text);
}

std::optional<SealHeader> headerOf(ByteView info) {
    // open() cuts the same ranges without a check, so it may be called only after this has found a
    // header.
    if (info.size() < fsInfoSize + SealHeader::size) return std::nullopt;
    std::optional<SealHeader> header = SealHeader::read(info.subspan(fsInfoSize));
    // The name tells a note from any other sealed header that might stand here.
    if (header && header->names.name != nameOfNotes()) header.reset();
    return header;
}

Rc open(ByteView info, const SealingKey& key, std::vector<std::uint8_t>& plain) {
    SealedKey ofNote;
    if (const Rc rc = key.ofObject(info.subspan(fsInfoSize, SealHeader::size), ofNote); rc.failed())
        return rc;
    Unsealer unsealer;
    unsealer.begin(ofNote);
    // Text is handed over piece by piece, so plain may hold some even when this fails; finish()
    // has the last word on whether it counts.
    const Rc rc = unsealer.put(info.subspan(fsInfoSize + SealHeader::size), [&](ByteView bytes) {
        plain.insert(plain.end(), bytes.begin(), bytes.end());
        return Rc();
    });
    return rc.ok() ? unsealer.finish() : rc;
}

Rc seal(SealHeader header, const SealingKey& key, ByteView plain, std::vector<std::uint8_t>& info) {
    header.keyCheck = key.check();
    // A new number each time gives a new key, as the key is made of the header. The piece has
    // number 0 every time, so with an old key its nonce would be used twice.
    if (const Rc rc = utRand(header.number); rc.failed()) return rc;
    std::array<std::uint8_t, SealHeader::size> head;
    // The header must be complete here: a later change to it would give another key at opening.
    header.write(head);
    SealedKey ofNote;
    std::vector<std::uint8_t> sealed;
    if (const Rc rc = key.ofObject(head, ofNote); rc.failed()) return rc;
    if (const Rc rc = sealPiece(ofNote, 0, Piece::last, plain, sealed); rc.failed()) return rc;
    // Checked before info is touched, so a note that is too long leaves the old one in place.
    if (fsInfoSize + head.size() + sealed.size() > mostInfo) return rc::nameTooLong;
    info.resize(fsInfoSize);
    info.insert(info.end(), head.begin(), head.end());
    info.insert(info.end(), sealed.begin(), sealed.end());
    return {};
}

}  // namespace

struct EncipheredNames::Line {
    char16_t sign = 0;
    mxCompiledPattern pattern;
};

FindSealingKey amongKeys(const std::vector<Secret>& texts) {
    // The function refers to texts and does not copy them, so they must outlive it. The search
    // stops at the first text that fits, which leaves its key in key; without a match key may hold
    // a wrong one.
    return [&texts](const SealHeader& header, SealingKey& key) -> Rc {
        const bool isKnown = std::ranges::any_of(texts, [&](const Secret& text) {
            return sealingKeyOf(text, header.salt, key).ok() && key.check() == header.keyCheck;
        });
        return isKnown ? rc::success : rc::encryptionKeyMissing;
    };
}

bool hasNote(ByteView info) {
    return headerOf(info).has_value();
}

bool hasState(ByteView info) {
    const std::optional<SealHeader> header = headerOf(info);
    return header && header->names.mark != 0;
}

std::uint32_t unknownKeyOf(ByteView info, const FindSealingKey& find) {
    const std::optional<SealHeader> header = headerOf(info);
    SealingKey key;
    // 0 both where there is no note and where its key is found.
    return header && find(*header, key).failed() ? header->keyCheck : 0;
}

std::optional<SealedNote> openNote(ByteView info, const NotePlace& place, const FindSealingKey& find) {
    const std::optional<SealHeader> header = headerOf(info);
    // Asked without a node, a note is opened whoever it belongs to.
    const bool isOthers =
        header && header->names.node != 0 && !place.node.empty() && header->names.node != digestOf(place);
    SealingKey key;
    std::vector<std::uint8_t> plain;
    // The order matters: the header must be there before it is used, and find() fills the key that
    // open() needs.
    if (!header || isOthers || find(*header, key).failed() || open(info, key, plain).failed() ||
        plain.size() < firstLine)
        return std::nullopt;
    ByteReader reader(plain);
    SealedNote note;
    note.number = reader.u64();
    note.runs = reader.u32();
    note.state = header->names.mark;
    const ByteView lines = ByteView(plain).subspan(firstLine);
    note.lines = toUtf16({reinterpret_cast<const char*>(lines.data()), lines.size()});
    return note;
}

Rc sealNote(const SealedNote& note, const NotePlace& place, const Secret& text, const SealSalt& salt,
            std::vector<std::uint8_t>& info) {
    SealingKey key;
    if (const Rc rc = sealingKeyOf(text, salt, key); rc.failed()) return rc;
    // The first line that fits a file decides, so those at the end can be left out.
    for (std::string lines = toUtf8(note.lines);;
         lines.erase(lines.substr(0, lines.size() - 1).rfind('\n') + 1)) {
        // The size is known only after sealing, so this tries again with one line less each time:
        // "a\nb\n" becomes "a\n", then nothing. If even that is too long, the error goes back.
        std::vector<std::uint8_t> plain(firstLine + lines.size());
        ByteWriter writer(plain);
        writer.u64(note.number);
        writer.u32(note.runs);
        writer.put({reinterpret_cast<const std::uint8_t*>(lines.data()), lines.size()});
        const SealHeader header{.salt = salt, .names = {nameOfNotes(), note.state, digestOf(place)}};
        if (const Rc rc = seal(header, key, plain, info); rc != rc::nameTooLong || lines.empty()) return rc;
    }
}

Rc sealState(std::uint64_t state, const NotePlace& place, const FindSealingKey& find,
             std::vector<std::uint8_t>& info) {
    const std::optional<SealHeader> header = headerOf(info);
    SealingKey key;
    std::vector<std::uint8_t> plain;
    if (!header) return rc::notFound;
    if (const Rc rc = find(*header, key); rc.failed()) return rc;
    if (const Rc rc = open(info, key, plain); rc.failed()) return rc;
    if (plain.size() < firstLine) return rc::sealBroken;
    // A state that is still set when the next one comes counts as one more run; setting the first
    // state leaves the count alone.
    if (header->names.mark != 0) {
        const std::span<std::uint8_t> runs = std::span(plain).subspan(runsAt, firstLine - runsAt);
        ByteWriter(runs).u32(ByteReader(runs).u32() + 1);
    }
    // Number and lines go back as they were, under the same salt, so the typed text is not needed
    // here. info changes only if this succeeds.
    return seal({.salt = header->salt, .names = {nameOfNotes(), state, digestOf(place)}}, key, plain, info);
}

std::u16string linesOfImages(std::u16string_view before, std::u16string_view stored) {
    const std::size_t drive = stored.substr(0, 2).ends_with(u':') ? 2 : 0;  // a file space has one
    // Without the drive, C:\vm becomes a line for \vm. An empty name gives no line.
    const std::u16string own = stored.empty() ? u"" : ofImage + mxQuotePath(stored.substr(drive));
    std::u16string lines = own.empty() ? u"" : own + u'\n';
    while (!before.empty()) {
        const std::u16string_view line = takePart(before, u'\n');
        // Keeps the other images and drops the rest: with =c as its own line, "+a\n=b\n=c\n"
        // becomes "=c\n=b\n".
        if (line.starts_with(ofImage) && line != own) lines.append(line).append(1, u'\n');
    }
    return lines;
}

EncipheredNames::EncipheredNames(std::u16string_view lines) {
    while (!lines.empty()) {
        const std::u16string_view line = takePart(lines, u'\n');
        Line one;
        // A line whose pattern does not compile is passed over, and the others still count. Their
        // order is kept, since has() goes by the first that fits.
        if (line.empty() || mxCompile(line.substr(1), one.pattern).failed()) continue;
        one.sign = line.front();
        lines_.push_back(std::move(one));
    }
}
// Stands here because Line must be complete where lines_ is destroyed or moved.
EncipheredNames::~EncipheredNames() = default;
EncipheredNames::EncipheredNames(EncipheredNames&&) noexcept = default;

bool EncipheredNames::has(std::u16string_view path, bool isImage) const {
    const MatchName name(path, matchCase());
    // Lines for images don't take part in this search, so one of them cannot hide a later + or
    // other sign.
    const auto decides = [&](const Line& one) { return one.sign != ofImage && mxMatch(one.pattern, name); };
    const auto found = std::ranges::find_if(lines_, decides);
    if (found != lines_.end() && found->sign == u'+') return true;
    // An image that no + line takes in, or that another sign leaves out, can still be named by a
    // line of its own.
    return isImage && std::ranges::any_of(lines_, [&](const Line& one) {
               return one.sign == ofImage && mxMatch(one.pattern, name);
           });
}

}  // namespace zar
