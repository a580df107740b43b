/*
 * Turns an object's data into a header followed by numbered, sealed pieces, and puts them into
 * verbs in order. pack() goes round a ring of slots: it sends what a slot still holds, fills it
 * from the source, and seals the piece before it. Sealing runs on the crew for large objects and
 * in place for others, while reading and sending stay with the calling thread. A slot's area and
 * output belong to the sealing work until its done flag is set.
 */
#include "backup/sending/sealed_packer.h"

#include <algorithm>
#include <array>
#include <new>
#include <utility>

#include "base/codes.h"
#include "base/trace/instrumentation.h"
#include "filedata/object_names.h"
#include "filespace/server_corr_table.h"
#include "reduction/cipher.h"
#include "reduction/key_ring.h"
#include "reduction/sealing/sealed_names.h"
#include "reduction/sealing/sealed_note.h"
#include "verbs/server_names.h"

namespace zar {
namespace {

constexpr std::uint64_t worthHelp = 1 << 20;
constexpr std::size_t slotsWithHelp = 8;
constexpr std::size_t leastRoom = 64;  // for a read

// Null means that seal() works in place. Below 1 MiB the verbs aren't even asked for helpers.
Crew* helpersFor(const TxnItem& item, DataVerbs& verbs) {
    return item.attrib.fileSize < worthHelp ? nullptr : verbs.helpers();
}

// What lies in another file space at the server comes back without its own one.
SealedNames namesOf(const TxnItem& item, const PackingRules& rules) {
    using enum AddCode;
    static constexpr std::array named = {
        backupFile,           backupDirectory,  backupLink,  archiveFile,          image,
        archiveFileAndDelete, archiveDirectory, archiveLink, archiveLinkAndDelete,
    };
    const fileSpec_t& spec = item.fileSpec;
    // Kinds outside the list get empty names in their header.
    if (std::ranges::find(named, item.kind) == named.end()) return {};
    const NameBound bound = fioFsIsCaseSensitive(spec) ? NameBound::whole : NameBound::anyCase;
    const std::u16string_view fs = hasOtherFsName(spec) ? u"" : serverFsName(spec);
    const ServerCorrEntryPtr before =
        rules.fileSpaces ? rules.fileSpaces->ctFindCorrItem(spec.fsID) : nullptr;
    return {sealedNameOf({fs, spec.hl, spec.ll}, bound), sealedMarkOf(item.attrib),
            sealedNodeOf(rules.node, before && hasNote(before->fsInfo))};
}

}  // namespace

// Areas hold the estimated stream plus 1024 bytes, but at least 128 and at most packedBlock. Two
// slots are the minimum even without helpers, because one piece waits unsealed while the next is
// read.
SealedPacker::SealedPacker(const PackingRules& rules, PackingTools& tools, const TxnItem& item,
                           ObjectSource& source, DataVerbs& verbs, ByteCounts& bytes)
    : tools_(tools),
      rules_(rules),
      item_(item),
      source_(source),
      verbs_(verbs),
      bytes_(bytes),
      crew_(helpersFor(item, verbs)),
      areaSize_(static_cast<std::size_t>(
          std::clamp<std::uint64_t>(fioCalcStreamSize(item.attrib) + 1024, 2 * leastRoom, packedBlock))),
      slots_(crew_ ? slotsWithHelp : 2) {
    marker_.passesHoles = true;
}

SealedPacker::~SealedPacker() {
    // Work still under way uses the slots and key_, so it must end before the key is wiped and the
    // members go, also when pack() has failed early.
    for (Slot& slot : slots_) finish(slot);
    wipe(key_.data(), key_.size());
}

// A piece is sealed when it is known whether another one follows.
Rc SealedPacker::pack() {
    Slot* last = nullptr;
    std::size_t slots = 0;
    while (!ended_) {
        // With 8 slots, piece 8 takes slot 0 again; send() first waits for piece 0 and puts it,
        // which keeps the order and frees the area.
        Slot& next = slots_[slots % slots_.size()];
        if (const Rc rc = send(next); rc.failed()) return rc;
        if (const Rc rc = fill(next); rc.failed()) return rc;
        if (next.size == 0) break;
        // Only a first piece brings out the header, so an object without data sends nothing at
        // all.
        if (!last)
            if (const Rc rc = begin(); rc.failed()) return rc;
        if (last) seal(*last, Piece::more);
        next.number = slots++;
        last = &next;
    }
    if (!last) return {};
    seal(*last, Piece::last);
    // Starts at the oldest slot: after 10 pieces in 8 slots that is slot 2, then 3 to 7, 0 and 1.
    // Slots with nothing to send are passed over.
    for (std::size_t i = 0; i < slots_.size(); ++i)
        if (const Rc rc = send(slots_[(slots + i) % slots_.size()]); rc.failed()) return rc;
    return verbs_.SendVerb();
}

Rc SealedPacker::begin() {
    const bool isRandom = item_.encryption.transparent;
    SealHeader header{.salt = saltForNewData(), .names = namesOf(item_, rules_)};
    // Has to precede sealingKeyOf(), which derives the key from this salt.
    if (isRandom) header.salt.costs = costsOfRandomText;
    SealingKey key;
    if (const Rc rc = sealingKeyOf(isRandom ? rules_.serversKey : item_.encryption.key, header.salt, key);
        rc.failed())
        return rc;
    header.keyCheck = key.check();
    if (const Rc rc = utRand(header.number); rc.failed()) return rc;
    std::array<std::uint8_t, SealHeader::size> bytes;
    header.write(bytes);
    // The object's key depends on the written header, so every field must be set before write().
    if (const Rc rc = key.ofObject(bytes, key_); rc.failed()) return rc;
    return put(bytes);
}

Rc SealedPacker::fill(Slot& slot) {
    const auto index = static_cast<std::size_t>(&slot - slots_.data());
    slot.area = tools_.blockArea(index, areaSize_);
    slot.size = 0;
    // Stops at the end, at a hole, or when fewer than 64 bytes of room are left. If a read gives
    // 100 bytes and 5000 zeros, this piece has the 100 bytes; the next call skips the loop and
    // makes a hole of 5000.
    while (!ended_ && hole_ == 0 && slot.area.size() - slot.size >= leastRoom) {
        std::size_t count = 0;
        const Rc rc = source_.read(slot.area.subspan(slot.size), count, marker_);
        // The end arrives as an Rc of its own and is looked at before failed(), so that it isn't
        // taken for an error.
        ended_ = rc == rc::finished;
        if (ended_) break;
        if (rc.failed()) return rc;
        slot.size += count;
        bytes_.read += count;
        hole_ = std::exchange(marker_.zeros, 0);
        if (const Rc wanted = verbs_.goOn(count); wanted.failed()) return wanted;
    }
    slot.isHole = slot.size == 0 && hole_ != 0;
    if (!slot.isHole) return {};
    slot.size = std::exchange(hole_, 0);
    return verbs_.goOn(0);
}

void SealedPacker::seal(Slot& slot, Piece piece) {
    slot.sealed = &tools_.sealedArea(static_cast<std::size_t>(&slot - slots_.data()));
    slot.sealed->clear();
    slot.done = false;
    const auto work = [this, &slot, piece]() noexcept {
        const InstrInterval timed(InstrCategory::encryption);
        // The work is noexcept, so another exception would end the process. Lack of memory becomes
        // the slot's Rc, which send() returns.
        try {
            slot.rc = slot.isHole
                          ? sealHole(key_, slot.number, piece, slot.size, *slot.sealed)
                          : sealPiece(key_, slot.number, piece, slot.area.first(slot.size), *slot.sealed);
        } catch (const std::bad_alloc&) {
            slot.rc = rc::noMemory;
        }
        // Set after rc and the sealed bytes are written, since the owner reads both as soon as it
        // sees the flag.
        slot.done = true;
        slot.done.notify_one();
    };
    if (crew_)
        crew_->run(work);
    else
        work();
}

void SealedPacker::finish(Slot& slot) {
    // The owner does crew work while it waits and blocks only when there is none. Without a crew,
    // done is already true here, so the null pointer isn't used.
    while (!slot.done && crew_->lendHand()) {
    }
    slot.done.wait(false);
}

Rc SealedPacker::send(Slot& slot) {
    if (!slot.sealed) return {};
    finish(slot);
    if (slot.rc.failed()) return slot.rc;
    // Forgetting the output makes a second send() of the slot do nothing until it is sealed again.
    return put(*std::exchange(slot.sealed, nullptr));
}

Rc SealedPacker::put(ByteView bytes) {
    bytes_.sent += bytes.size();
    return verbs_.put(bytes);
}

}  // namespace zar
