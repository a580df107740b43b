/*
 * Takes one object at a time from its first bytes to a closed place. Bytes run through the
 * transformer and return to write(), which keeps them in stream_ or passes them to the place,
 * opening it first where needed. Opening replays whatever stream_ holds, so kept and direct data
 * reach the place in the same order. Failures of the place go through atPlace(), which may ask the
 * user and hands back the answer as a code. begin() starts from a clean state, complete() flushes
 * and checks, and put() closes.
 */
#include "restore/writing/object_sink.h"

#include <algorithm>
#include <utility>

#include "base/answer.h"
#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "object/file_names.h"
#include "options/codes.h"
#include "options/statements/include_exclude.h"
#include "options/statements/patterns.h"
#include "options/statements/statement_matching.h"
#include "platform/files/files.h"
#include "restore/codes.h"
#include "restore/restore_kind.h"
#include "restore/writing/object_questions.h"
#include "settings/client_options.h"
#include "system/paths/unc_names.h"

namespace zar {
namespace {

constexpr int mostOpenings = 100;  // of one object: somebody who always answers "again"

// An object that can't be kept in memory after all is asked for again by itself.
constexpr Rc comesAlone = answer::retry;

}  // namespace

// The callback holds `this`, so the sink must stay at its address for as long as the transformer
// can call it.
ObjectSink::ObjectSink(restoreObj& restObj)
    : restObj_(restObj),
      transformer_(restObj, [this](ByteView bytes) { return write(bytes); }),
      md5_(restObj.writers) {}

// The entry is remembered by address, not copied: it has to live until abandon() or the next
// begin(). The kind of the object is asked for a place first, then the delta bases; if neither has
// one, place_ stays null and open() makes a FilePlace.
void ObjectSink::begin(const restListEntry& entry, Secret ownKey, Keep keep, Comes comes) {
    abandon();
    entry_ = &entry;
    if (RestoreKind* const kind = kindOf(*entry.spec)) place_ = kind->placeOf(entry);
    if (!place_) place_ = restObj_.bases.placeOf(entry);
    // An object with a special place is never kept, whatever the caller asked. Kept data stays
    // compressed and is expanded when stream_ is written.
    keeps_ = keep == Keep::inMemory && !place_;
    comesOnce_ = comes == Comes::once;
    transformer_.begin(entry, std::move(ownKey), keeps_ ? Expansion::later : Expansion::now);
    hasDigest_ = false;
    expected_.reset();
    serverMd5_ = {};
}

void ObjectSink::abandon() {
    place_.reset();
    open_ = false;
    stream_ = {};
    keeps_ = inChunk_ = false;
    entry_ = nullptr;
    failedAtPlace_ = userDecided_ = false;
}

// --- Data ---

Rc ObjectSink::fileData(ByteView bytes) {
    if (!open_) {
        transformer_.beginPlain();
        if (const Rc rc = open(); rc.failed()) return rc;
    }
    if (const Rc rc = atPlace(place_->plainDataBegins(bytes.size())); rc.failed()) return rc;
    return transformer_.put(bytes);
}

// The transformer is flushed first, so that its last bytes still count to the part before the
// marker. A marker ahead of any kept data adds no part: bytes, marker, bytes give two parts, and
// one partBegins() when they are written.
Rc ObjectSink::partBegins() {
    if (const Rc rc = transformer_.finish(); rc.failed()) return rc;
    inChunk_ = false;
    if (open_) return place_->partBegins();
    if (!stream_.parts.empty()) stream_.parts.emplace_back();
    return {};
}

Rc ObjectSink::write(ByteView bytes) {
    if (bytes.empty()) return {};
    // Kept bytes are still packed, so they pass by the digests here; KeptStream::writeTo checks
    // them after expanding. The digests below see expanded data.
    if (keeps_) return keep(bytes);
    if (expected_ && inChunk_)
        if (const Rc rc = hash_.add(bytes); rc.failed()) return rc;
    if (inChunk_) md5_.add(bytes);
    if (!open_)
        if (const Rc rc = open(); rc.failed()) return rc;
    return atPlace(place_->write(bytes));
}

Rc ObjectSink::keep(ByteView bytes) {
    // Checked before anything is added: a total of exactly `largest` still fits, one byte more
    // sends the object back, unless it comes only once.
    if (!comesOnce_ && stream_.size() + bytes.size() > KeptStream::largest) return comesAlone;
    if (stream_.parts.empty()) stream_.parts.emplace_back();
    KeptStream::Part& part = stream_.parts.back();
    // A chunk brought its own flag in chunkBegins(); for other parts the transformer knows it by
    // now.
    if (!part.isChunk) part.compressed = transformer_.isCompressed();
    part.bytes.insert(part.bytes.end(), bytes.begin(), bytes.end());
    return {};
}

// --- The place ---

Rc ObjectSink::open() {
    // From here on write() must go to the place, even for an object that was to be kept.
    keeps_ = false;
    if (!place_) place_ = std::make_unique<FilePlace>();
    // Starts as a retry so that the loop is entered. The mode is worked out anew in each round,
    // because the user's answer may have changed replaceAnswer.
    Rc rc = answer::retry;
    for (int i = 0; rc == answer::retry && i < mostOpenings; ++i) {
        if (!entry_->isBase)
            if (const Rc answer = restObj_.report(RestoreNews::restoring); answer.failed()) return answer;
        rc = atPlace(place_->open(*entry_, openModeFor(restObj_.replaceAnswer)));
    }
    if (rc.failed()) return rc;
    // Set before the replay, so that atPlace() knows that a failure in it has already cost data.
    open_ = true;
    return atPlace(stream_.writeTo(*place_, restObj_.expander, restObj_.dataBuffer));
}

// What was written is lost with a failure: answer::retry asks the server for the object again.
Rc ObjectSink::atPlace(Rc rc) {
    failedAtPlace_ = rc.failed();
    if (rc.ok()) return rc;
    ZAR_TRACE(TR_RESTORE, "'%s' can't be written: rc = %d\n", fmGetFullName(getDestFileSpec(*entry_)), rc);
    if (entry_->isBase) return rc;  // asked when its file fails
    const Rc next = rcAskAboutPlace(restObj_, *entry_, rc, userDecided_);
    // Before the place is open a retry loses nothing. Afterwards the bytes would have to come
    // again, which an object that comes once can't do, so its first failure stands.
    return next == answer::retry && open_ && comesOnce_ ? rc : next;
}

// --- Chunks and their digests ---

Rc ObjectSink::chunkBegins(const verb::DistDedupChunk& chunk) {
    if (const Rc rc = transformer_.beginChunk(chunk.compressed != 0); rc.failed()) return rc;
    // Each kept chunk becomes a part of its own, since neighbours may differ in being compressed.
    // Its digest is left to the replay.
    if (keeps_) {
        stream_.parts.push_back({.bytes = {}, .compressed = chunk.compressed != 0, .isChunk = true});
        return {};
    }
    inChunk_ = true;
    // The MD5 begins with the first chunk and runs on over all later ones.
    if (!std::exchange(hasDigest_, true))
        if (const Rc rc = md5_.begin(); rc.failed()) return rc;
    if (!testFlag(TEST_VERIFYSHAONRESTORE)) return {};
    // The previous chunk is settled before expected_ and hash_ are used again for this one.
    if (const Rc rc = endChunk(); rc.failed()) return rc;
    ChunkDigest& expected = expected_.emplace();
    if (chunk.SHAvalue.size() != expected.size()) return rc::outOfSequence;
    std::ranges::copy(chunk.SHAvalue, expected.begin());
    return hash_.begin(chunk.version >= verb::withSha256 ? DigestType::sha256 : DigestType::sha1);
}

// The digest of a single chunk is for finding faults: it only goes to the trace.
Rc ObjectSink::endChunk() {
    // expected_ is emptied at the end, so a second call does nothing and checkDigest() may call
    // this whatever came before.
    if (!expected_) return {};
    ChunkDigest value;
    const Rc rc = hash_.end(value);
    if (rc.ok() && value != *expected_)
        ZAR_TRACE(TR_DEDUP, "SHA1: Failed to compare SHA1 digest on current chunk\n");
    expected_.reset();
    return rc;
}

Rc ObjectSink::setServerDigest(ByteView md5) {
    if (md5.size() != serverMd5_.size()) return rc::outOfSequence;
    std::ranges::copy(md5, serverMd5_.begin());
    // Kept chunks take the digest along in their stream, where writeTo() compares it, even if
    // release() has given the stream away.
    if (std::ranges::any_of(stream_.parts, &KeptStream::Part::isChunk)) stream_.digest = serverMd5_;
    return {};
}

Rc ObjectSink::checkDigest() {
    if (!hasDigest_) return {};
    if (const Rc rc = endChunk(); rc.failed()) return rc;
    Md5Value value;
    if (const Rc rc = md5_.finish(value); rc.failed()) return rc;
    if (value == serverMd5_) return {};
    ZAR_TRACE(TR_DEDUP, "'%s': Failed to compare MD5 digest\n", fmGetFullName(getDestFileSpec(*entry_)));
    return testFlag(TEST_SKIPDATAVALIDATION) ? rc::success : rc::digestMismatch;
}

// --- The end ---

Rc ObjectSink::complete() {
    // Flushing can still send bytes through write() and into the digests, so it has to come before
    // checkDigest().
    if (const Rc rc = transformer_.finish(); rc.failed()) return rc;
    if (transformer_.wasReadable()) tellIfReadable();
    return checkDigest();
}

// Who held the backups without their key can't encipher what he puts there.
void ObjectSink::tellIfReadable() {
    if (!entry_->isBase && !entry_->isDirectory() && !fioAttribIsEncrypted(entry_->attrib))
        restObj_.shared.globalData->readable.add(*entry_);
    if (entry_->attrib.fileSize == 0) return;
    const clientOptions& options = *restObj_.options;
    std::atomic<bool>& told = restObj_.shared.globalData->toldOfReadable;
    const bool wasEnciphered = entry_->attrib.encrAlg != EncrAlg::none;  // as the server says
    const auto enciphers = [](const ieEntry& one) {
        return one.kind == IeKind::encryption && one.mode == IeMode::include;
    };
    const bool mayBeCovered = options.inclExcl && std::ranges::any_of(options.inclExcl->fileList, enciphers);
    // A quick look that spares most objects the matching of names. `told` is only read here; the
    // exchange at the end decides who prints the message.
    if (told || entry_->isBase || entry_->isDirectory() || !(wasEnciphered || mayBeCovered)) return;
    // The name is that of the backed-up object, not of its destination. A UNC name becomes a local
    // path where that works, and stays as it is otherwise.
    std::u16string name = fmGetRealFullName(fmNewFileSpec(entry_->fs, entry_->hl, entry_->ll));
    if (LocalName local; psGetNonUncName(name, local).ok()) name = std::move(local.path);
    const auto isCovered = [&] {
        return mxMatchOptionList(*options.inclExcl, name, IeKind::encryption, matchCase()) == IeMode::include;
    };
    if (fioAttribIsEncrypted(entry_->attrib)) return;
    // Where nothing says that it was ever enciphered, nobody is accused.
    if (!wasEnciphered && isCovered())
        restObj_.shared.globalData->readable.addCovered(std::move(name));
    else if (wasEnciphered && !told.exchange(true))
        nlPrintf(17503, name);
}

Rc ObjectSink::completeWithoutData() {
    const attrib_t& attrib = entry_->attrib;
    // Missing data is right for a file of size 0 or a directory. A reparse point is refused even
    // then, and so is an object that has already been opened.
    const bool holdsData = !entry_->isDirectory() && attrib.fileSize != 0;
    if (open_ || holdsData || attrib.dep.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT)
        return rc::dataMissing;
    transformer_.beginPlain();
    return complete();
}

Rc ObjectSink::put(bool& stands) {
    stands = false;
    // Objects still in memory, and empty ones, are opened and written only now.
    if (!open_)
        if (const Rc rc = open(); rc.failed()) return rc;
    Rc rc = place_->close(stands);
    // If the object stands, a failure of close() is passed on without asking the user. A retry
    // closes once more only at a place that can do so; elsewhere the caller gets it.
    if (!stands) rc = atPlace(rc);
    if (rc != answer::retry || !place_->closesAgain()) return rc;
    rc = place_->close(stands);
    return stands ? rc : atPlace(rc);
}

KeptStream ObjectSink::release() {
    // Taken out before abandon(), which empties stream_.
    KeptStream stream = std::exchange(stream_, {});
    abandon();
    return stream;
}

void ObjectSink::resume(const restListEntry& entry, KeptStream stream) {
    // begin() clears stream_, so the kept data is put back after it. It also starts without
    // keeping, and put() can follow at once.
    begin(entry);
    stream_ = std::move(stream);
}

}  // namespace zar
