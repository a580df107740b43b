/*
 * Seals the data of machine objects on its way to the server and opens the parts of it that are
 * wanted later. Writing sends a header and then pieces of packedBlock plain bytes, of which just
 * the last may be shorter, so the place of a piece follows from its number. Reading turns the
 * wanted parts into runs of whole pieces, and the same runs then steer how the answer is taken in.
 * Both sides make their key from a text and the salt in the header, so nothing can be opened
 * before the header is known.
 */
#include "vm/mover/sealed_objects.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "options/statements/include_exclude.h"
#include "options/statements/statement_matching.h"
#include "platform/current.h"
#include "reduction/cipher.h"
#include "reduction/codes.h"
#include "reduction/key_ring.h"
#include "reduction/key_text.h"
#include "restore/receiving/decryption_key.h"
#include "session/prompts.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "vm/mover/codes.h"

namespace zar {
namespace {

constexpr std::uint64_t aroundPiece = PieceHead::size + PieceHead::proofSize;

// Rounds up: packedBlock + 1 bytes take two pieces, and no bytes take none.
std::uint64_t piecesOf(std::uint64_t plain) {
    return (plain + packedBlock - 1) / packedBlock;
}

}  // namespace

// --- Which they are ---

void SealedObjects::add(std::uint64_t id, Object object) {
    const std::lock_guard lock(mutex_);
    // An id that is told of twice keeps its first object, with the header it may have by now,
    // since emplace replaces nothing.
    objects_.emplace(id, std::move(object));
}

void SealedObjects::setHeader(std::uint64_t id, const Header& header) {
    const std::lock_guard lock(mutex_);
    if (const auto found = objects_.find(id); found != objects_.end()) found->second.header = header;
}

// Gives a copy, which the caller can go on using after the lock is released, while others add
// objects or set headers.
std::optional<SealedObjects::Object> SealedObjects::find(std::uint64_t id) const {
    const std::lock_guard lock(mutex_);
    const auto found = objects_.find(id);
    return found == objects_.end() ? std::nullopt : std::optional(found->second);
}

// --- Keys ---

bool VmIsEncryptionEnabled(const SessionObject& session) {
    const Options options = session.options();
    const std::shared_ptr<const ieListAnchor> statements = session.policy->rules()->statements;
    const auto enciphers = [](const ieEntry& entry) {
        return entry.kind == IeKind::encryption && entry.mode == IeMode::include;
    };
    // One include statement for encryption is enough, whatever files it names.
    return std::ranges::any_of(statements->fileList, enciphers) || options->enableClientEncryptKey ||
           options->encryptKey == EncryptKey::generate;
}

Rc VmKeyForNewData(const SessionObject& session, Secret& key) {
    // Cleared first, so that no key of an earlier call is left when this one fails or nothing is
    // to be enciphered.
    key.clear();
    if (!VmIsEncryptionEnabled(session)) return {};
    const Options options = session.options();
    if (options->enableClientEncryptKey || options->encryptKey == EncryptKey::generate) return rc::enciphered;
    // Both options have to agree before the ring is told that keys are saved. Nobody is asked in
    // either case, so a ring without a key ends as a missing one.
    const bool saved =
        options->encryptKey == EncryptKey::save && options->passwordAccess == PasswordAccess::generate;
    keyRingObj ring({session.attr.names.authorizingNode(), session.attr.serverName},
                    saved ? KeysSaved::yes : KeysSaved::no, MayPrompt::no);
    key = ring.keyGetKeyFromRing();
    return key.empty() ? rc::encryptionKeyMissing : rc::success;
}

// Tries the keys of the ring first and then what somebody types. Each try writes into key, so its
// content counts just on success.
static Rc findKey(SessionObject& session, const SealHeader& header, SealingKey& key) {
    const auto fits = [&](const Secret& text) {
        return sealingKeyOf(text, header.salt, key).ok() && key.check() == header.keyCheck;
    };
    KeyRing* const ring = current<KeyRing>();
    if (!ring) return rc::encryptionKeyMissing;
    const pkMutexGuard once(ring->mutex());  // several sessions read together, and one asks
    const std::shared_ptr<keyRingObj> keys = newKeyRing(session, MayPrompt::yes);
    bool isFirst = true;
    for (Secret text = keys->keyGetKeyFromRing(); !text.empty(); text = keys->keyGetKeyFromRing()) {
        if (!fits(text)) continue;
        keys->keySetKeyValid();
        return {};
    }
    constexpr int mostAnswers = 5;
    // A key that was given up on before is not asked for again. An answer that fits in neither
    // form uses up one of the five.
    for (int answers = 0; answers < mostAnswers && !ring->isUnknown(header.keyCheck); ++answers) {
        Secret text;
        const KeyPrompt ask = [&](Secret& typed) {
            return sessionPrompts().askEncryptionKey(session, std::exchange(isFirst, false), typed);
        };
        if (keys->keyAskForKey(ask, text).failed()) break;
        if (!fits(text)) {
            // What doesn't fit as typed is tried once more as composedKey() makes it, and that
            // form counts only if the ring takes it.
            text = composedKey(text);
            if (!fits(text) || keys->keyAddKeyToRing(text).failed()) continue;
        }
        keys->keySetKeyValid();
        return {};
    }
    // Noted also when the asking itself failed, so that the next object with this check ends at
    // once instead of asking again.
    ring->noteUnknown(header.keyCheck);
    // When isFirst is still true nobody was asked, as for a check that was noted earlier, and the
    // key is missing rather than wrong.
    return isFirst ? rc::encryptionKeyMissing : rc::encryptionKeyWrong;
}

Rc findKeyOf(SessionObject& session, const SealedObjects::Object& object, SealedKey& key) {
    const std::optional<SealHeader> header =
        object.header ? SealHeader::read(*object.header) : std::optional<SealHeader>();
    if (!header) return rc::sealBroken;
    SealingKey made;
    if (const Rc rc = findKey(session, *header, made); rc.failed()) return rc;
    // The object's key is made from the header bytes as they are stored, not from the fields read
    // out of them.
    if (const Rc rc = made.ofObject(*object.header, key); rc.failed()) return rc;
    // Whoever has the store could give the data of one for that of another.
    const bool isIt =
        header->names.name != 0 && isSealedAs(header->names, {object.fs, object.hl, object.ll, object.node});
    return isIt ? rc::success : rc::sealedElsewhere;
}

// --- Sealing ---

std::uint64_t ObjectSealer::sealedSize(std::uint64_t plain) {
    // For packedBlock + 1 bytes this is the header, those bytes and twice aroundPiece. Empty data
    // gives the header alone, as end() then writes no piece.
    return SealHeader::size + plain + piecesOf(plain) * aroundPiece;
}

Rc ObjectSealer::begin(const Secret& text, const ObjectPlaceNames& names, const Output& output) {
    SealHeader header{
        .salt = saltForNewData(),
        .names = {sealedNameOf(names, NameBound::whole), 0, sealedNodeOf(names.node)},
    };
    SealingKey key;
    if (const Rc rc = sealingKeyOf(text, header.salt, key); rc.failed()) return rc;
    header.keyCheck = key.check();
    if (const Rc rc = utRand(header.number); rc.failed()) return rc;
    // Salt, names, check and random number have to be set by now: the object's key is made from
    // these bytes, and the same bytes go out.
    SealedObjects::Header bytes;
    header.write(bytes);
    if (const Rc rc = key.ofObject(bytes, key_); rc.failed()) return rc;
    number_ = 0;
    held_.clear();
    return output(bytes);
}

Rc ObjectSealer::put(ByteView bytes, const Output& output) {
    while (!bytes.empty()) {
        // A full piece waits until more bytes come, since only then is it known not to be the
        // last. After exactly packedBlock bytes put() has written nothing, and end() seals them as
        // the last piece.
        if (held_.size() == packedBlock)
            if (const Rc rc = seal(Piece::more, output); rc.failed()) return rc;
        const ByteView some = bytes.first(std::min<std::size_t>(bytes.size(), packedBlock - held_.size()));
        held_.insert(held_.end(), some.begin(), some.end());
        bytes = bytes.subspan(some.size());
    }
    return {};
}

Rc ObjectSealer::end(const Output& output) {
    return held_.empty() ? rc::success : seal(Piece::last, output);
}

Rc ObjectSealer::seal(Piece piece, const Output& output) {
    sealed_.clear();
    if (const Rc rc = sealUnpacked(key_, number_++, piece, held_, sealed_); rc.failed()) return rc;
    // Given up before the output is tried, so after a failed output the object has to begin anew.
    held_.clear();
    return output(sealed_);
}

// --- Reading ---

std::vector<ObjectPart> SealedParts::begin(const SealedKey& key, std::uint64_t size,
                                           std::span<const ObjectPart> wanted) {
    key_ = key;
    size_ = size;
    wanted_.assign(wanted.begin(), wanted.end());
    next_ = run_ = 0;
    left_ = 0;
    runs_.clear();
    loaded_.reset();
    for (ObjectPart& part : wanted_) {
        // Cut to the object without adding offset and length, which could overflow. With a size of
        // 100, offset 40 and the greatest length become 40 and 60.
        part.offset = std::min(part.offset, size);
        part.length = std::min(part.length, size - part.offset);
        // An empty part asks for nothing but stays in wanted_, so nextPart() still counts it and
        // the caller's parts keep their order.
        if (part.length == 0) continue;
        const Run run{part.offset / packedBlock, (part.offset + part.length - 1) / packedBlock};
        // The piece in which the part before ends is still here.
        if (!runs_.empty() && (run.first == runs_.back().last || run.first == runs_.back().last + 1))
            runs_.back().last = run.last;
        else
            runs_.push_back(run);
    }
    std::vector<ObjectPart> parts;
    constexpr std::uint64_t onePiece = packedBlock + aroundPiece;
    // Pieces before the last of a run are full, as just the object's last one can be shorter.
    for (const Run& run : runs_)
        parts.push_back({SealHeader::size + run.first * onePiece,
                         (run.last - run.first) * onePiece + plainSize(run.last) + aroundPiece});
    return parts;
}

// The piece has to begin within the object, or the subtraction would wrap.
std::uint64_t SealedParts::plainSize(std::uint64_t piece) const {
    return std::min(packedBlock, size_ - piece * packedBlock);
}

// What is still unread of the present part is dropped, and load() passes over its pieces.
bool SealedParts::nextPart() {
    if (next_ == wanted_.size()) return false;
    at_ = wanted_[next_].offset;
    left_ = wanted_[next_++].length;
    return true;
}

// Those that nobody has wanted after all are passed over.
Rc SealedParts::load(std::uint64_t piece, const Fill& fill) {
    // The answer is one stream in the order of the runs, so pieces that are not needed have to be
    // taken in as well. With run 0 to 2 and piece 0 loaded, asking for piece 2 loads 1 first.
    while (loaded_ != piece) {
        const bool begins = !loaded_ || *loaded_ == runs_[run_].last;
        if (begins && loaded_) ++run_;
        if (run_ == runs_.size()) return rc::sealBroken;
        const std::uint64_t next = begins ? runs_[run_].first : *loaded_ + 1;
        if (begins) unsealer_.begin(key_, next);
        sealed_.resize(static_cast<std::size_t>(plainSize(next) + aroundPiece));
        if (const Rc rc = fill(sealed_); rc.failed()) return rc;
        plain_.clear();
        const Rc rc = unsealer_.put(sealed_, [this](ByteView bytes) {
            plain_.insert(plain_.end(), bytes.begin(), bytes.end());
            return Rc();
        });
        if (rc.failed()) return rc;
        // A piece of another length than its place calls for would shift the bytes that read()
        // copies.
        if (plain_.size() != plainSize(next)) return rc::sealBroken;
        loaded_ = next;
    }
    return {};
}

// The room may be as long as left() at most. With at_ = packedBlock + 100 it copies piece 1 from
// byte 100 on, then continues at the start of piece 2.
Rc SealedParts::read(std::span<std::uint8_t> room, const Fill& fill) {
    while (!room.empty()) {
        if (const Rc rc = load(at_ / packedBlock, fill); rc.failed()) return rc;
        const auto inside = static_cast<std::size_t>(at_ % packedBlock);
        const std::size_t size = std::min(room.size(), plain_.size() - inside);
        std::memcpy(room.data(), plain_.data() + inside, size);
        room = room.subspan(size);
        at_ += size;
        left_ -= size;
    }
    return {};
}

}  // namespace zar
