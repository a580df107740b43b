/*
 * Decides whether a file travels whole, whole as a new base, or as a delta against a base from an
 * earlier run, and keeps the shared cache in step with the outcome. An entry is marked as in use
 * while its file is on the way; under that mark the slow reading and differencing run without the
 * mutex. The object for the file releases or removes the entry when it is destroyed. All holders
 * share one cache object, and when the last one leaves, the list is written.
 */
#include "reduction/subfile/delta_object.h"

#include <algorithm>
#include <bit>
#include <vector>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "reduction/codes.h"
#include "reduction/subfile/cache_files.h"
#include "reduction/subfile/differencing.h"
#include "system/machine/installation.h"

namespace zar {
namespace {

constexpr std::uint64_t smallestFile = 1024, largestDelta = 0xFFFFFFFF;
constexpr std::uint64_t largestCopy = 3 << 20;
constexpr float largestRatio = 0.4F;  // of a delta: beyond that a new base pays off

}  // namespace

// --- Whole or not ---

SentSubfilePtr prepareSubfile(const std::shared_ptr<dcObj>& deltas, const SubfileCandidate& file, Rc& why) {
    std::uint32_t key = 0;
    HashValue token{};
    const dcObj::Way way = deltas->ccShouldDeltaEncode(file, key, token, why);
    ZAR_TRACE(TR_DELTA, "ccShouldDeltaEncode: %s: %d, rc=%d\n", file.name, static_cast<int>(way), why);
    if (way == dcObj::Way::whole) return nullptr;
    // From here on the destructor cleans up: when the next step fails, the entry of a new base is
    // removed again, while an existing base is released and stays.
    const SentSubfilePtr sent(new SentSubfile(deltas, key, way == dcObj::Way::delta));
    sent->token_ = token;
    sent->fileSize_ = file.size;
    why = sent->isDelta() ? deltas->makeDelta(file, *sent) : deltas->ccAddFile(file, *sent);
    if (why.ok()) return sent;
    if (sent->isDelta()) (void)nlMsgTextLogW(1328, file.name, why);
    return nullptr;
}

// The entry of the key is in use from here on, unless the file goes whole.
dcObj::Way dcObj::ccShouldDeltaEncode(const SubfileCandidate& file, std::uint32_t& key, HashValue& token,
                                      Rc& why) {
    why = file.size < smallestFile   ? rc::subfileTooSmall
          : file.size > largestDelta ? rc::subfileTooLarge
                                     : rc::success;
    if (why.failed()) return Way::whole;

    CachedBase* base = nullptr;
    {
        const std::lock_guard lock(mutex_);
        if (!cache_.ccFindKey(file.name, key)) {
            why = rc::cacheSlotsTaken;
            return Way::whole;
        }
        base = cache_.ccGetEntry(key);
        if (base && base->inUse) {
            why = rc::baseUncommitted;
            return Way::whole;
        }
        if (!base) {
            cache_.ccNewEntry(key, file.name, file.fsID).inUse = true;
            return Way::newBase;
        }
        // With this mark other threads get baseUncommitted for the entry, so judge can read the
        // base after the mutex is released.
        base->inUse = true;
        cache_.ccLruMoveToTop(key);
    }
    why = judge(file, *base, token);
    if (why.ok()) return Way::delta;
    // The key is emptied and filled again under one lock, so no other thread finds the place free
    // in between.
    const std::lock_guard lock(mutex_);
    cache_.ccRemoveEntry(key);
    cache_.ccNewEntry(key, file.name, file.fsID).inUse = true;
    return Way::newBase;
}

// The questions that need no file come first. ccCheckMetaFile reads the base and also yields the
// token by which the server knows it.
Rc dcObj::judge(const SubfileCandidate& file, const CachedBase& base, HashValue& token) const {
    if (std::bit_cast<float>(base.ratio) >= largestRatio) return rc::deltaNotWorthIt;
    if (base.type == CachedBase::Type::CC_CACHED_FILE && file.size > largestByteDifferenced)
        return rc::deltaNotWorthIt;
    if (base.epoch == cache_.epoch()) return rc::baseFromThisRun;
    return cache_.ccCheckMetaFile(base, token);
}

Rc dcObj::ccAddFile(const SubfileCandidate& file, SentSubfile& sent) {
    constexpr std::uint64_t kilobyte = 1024, gigabyte = 1 << 30;
    // For a cache of 10 MiB a third is 3495253 bytes, so the boundary is largestCopy, 3145728; for
    // one of 6 MiB it is 2 MiB. Of larger files the base holds checksums.
    const std::uint64_t boundary =
        testFlag(TEST_BLOCKLIMIT) ? static_cast<std::uint64_t>(testFlagNumber(TEST_BLOCKLIMIT)) * kilobyte
                                  : std::min(cache_.size() / 3, largestCopy);
    if (file.size > 2 * gigabyte && !testFlag(TEST_SUBFILE4G)) return rc::subfileTooLarge;
    const bool isCopy = file.size <= boundary;
    const std::uint32_t blockSize = isCopy ? wholeCopy : ccGetBlockSize(file.size);
    CachedBase* base = nullptr;
    {
        const std::lock_guard lock(mutex_);
        const std::uint64_t planned = baseSizeOf(file.size, blockSize);
        // Room is made before anything is written. The planned size and hasFiles are entered
        // before the copy too, so the entry already accounts for one that breaks off halfway.
        if (const Rc rc = cache_.ccReclaim(planned); rc.failed()) return rc;
        base = cache_.ccGetEntry(sent.key_);
        base->baseSize = planned;
        base->fileBytes = file.size;
        base->hasFiles = true;
    }
    std::uint64_t size = 0;
    const Rc rc = ccCopyToCache(file.path, cache_.ccCacheFileName(sent.key_, ClientCache::File::base),
                                blockSize, size, sent.token_);
    if (rc.failed()) return rc;
    // What is sent is hashed with the block size of the base; otherwise committed could not
    // compare the result with the token.
    sent.sentContent_.emplace(blockSize);
    const std::lock_guard lock(mutex_);
    return cache_.ccUpdateMetaFile(
        *base, isCopy ? CachedBase::Type::CC_CACHED_FILE : CachedBase::Type::CC_BLOCKED_FILE, size,
        sent.token_);
}

Rc dcObj::makeDelta(const SubfileCandidate& file, SentSubfile& sent) {
    const InstrInterval timed(InstrCategory::delta);
    CachedBase::Type type{};
    {
        const std::lock_guard lock(mutex_);
        type = cache_.ccGetEntry(sent.key_)->type;
        // Stored before the delta is made, so that the destructor also removes one that broke off.
        sent.deltaFile_ = cache_.ccTempDeltaName();
    }
    const auto difference = type == CachedBase::Type::CC_BLOCKED_FILE ? dcBlock2Delta : dcHPCPDiff;
    return difference(cache_.ccCacheFileName(sent.key_, ClientCache::File::base), file.path, sent.deltaFile_,
                      sent.deltaSize_);
}

// --- What became of it ---

void SentSubfile::dataSent(ByteView bytes) {
    if (sentContent_) sentContent_->add(bytes);
}

void SentSubfile::committed() {
    if (isDelta_) {
        const std::lock_guard lock(owner_->mutex_);
        // Whole percent, rounded down: a delta of 3999 bytes for a file of 10000 gives 0.39 and
        // the base stays in use; one of 4000 gives 0.4, and judge refuses the base next time.
        const auto percent = static_cast<float>(deltaSize_ * 100 / std::max<std::uint64_t>(fileSize_, 1));
        owner_->cache_.ccGetEntry(key_)->ratio = std::bit_cast<std::uint32_t>(percent / 100);
    } else {
        // baseGoes_ is true for a new base from the start, and equal hashes clear it: the server
        // must have got the very bytes that the base was made of.
        baseGoes_ = !sentContent_ || sentContent_->end() != token_;
        if (baseGoes_) ZAR_TRACE(TR_DELTA, "The file has changed since its base was made: no base.\n");
    }
}

SentSubfile::~SentSubfile() {
    if (!deltaFile_.empty() && !testFlag(TEST_SAVEDELTAFILE)) static_cast<void>(removeCacheFile(deltaFile_));
    // Locals go before members, so the mutex is unlocked before owner_ lets go. That may be the
    // last holder, and then the mutex is destroyed with the object.
    const std::lock_guard lock(owner_->mutex_);
    if (baseGoes_)
        owner_->cache_.ccRemoveEntry(key_);
    else
        owner_->cache_.ccGetEntry(key_)->inUse = false;
}

// --- The object itself ---

Rc DeltaAnchor::dc_NewDcObj(const SubfileSettings& settings, std::shared_ptr<dcObj>& object) {
    const std::lock_guard lock(mutex_);
    // Later holders get the object as it is, and their settings are not looked at. object_ is set
    // when all steps have succeeded, so after a failure the next call starts from the beginning.
    if (!object_) {
        auto made = std::make_unique<dcObj>();
        if (const Rc rc = made->cache_.open(settings.directory, settings.size); rc.failed()) return rc;
        std::vector<std::uint32_t> known;
        if (const Rc rc = settings.askFileSpaces(known); rc.failed()) return rc;
        made->cache_.ccDeleteEntries(
            [&known](std::uint32_t fsID) { return std::ranges::find(known, fsID) != known.end(); });
        ZAR_TRACE(TR_DELTA, "dc_NewDcObj: created new delta compression object: %s, epoch %u\n",
                  settings.directory, made->cache_.epoch());
        object_ = std::move(made);
    }
    // This pointer does not own the object: its deleter counts holders_ down, so the anchor must
    // outlive it. The pointer passed in must not hold this object yet, since letting go of it here
    // would enter dc_DeleteDcObj, which takes the mutex already held.
    object = std::shared_ptr<dcObj>(object_.get(), [this](dcObj*) { dc_DeleteDcObj(); });
    ++holders_;
    return {};
}

void DeltaAnchor::dc_DeleteDcObj() {
    const std::lock_guard lock(mutex_);
    // The object goes while the mutex is held, so its list is written before another dc_NewDcObj
    // of this anchor opens the directory.
    if (--holders_ == 0) object_ = nullptr;
}

dcObj::~dcObj() {
    if (cache_.isOpen()) static_cast<void>(cache_.ccDbSave());
}

std::u16string psGetDeltaCacheDir(std::u16string_view option, std::u16string_view otherCaches) {
    if (!option.empty()) return std::u16string(option);
    std::u16string directory =
        psGetRegInstallPath(InstalledPart::backupClient).value_or(std::u16string(otherCaches) + u'\\');
    return directory += u"cache";
}

Rc dcQueryCache(const SubfileSettings& settings, const ClientCache::Print& print) {
    ClientCache cache;
    if (const Rc rc = cache.open(settings.directory, settings.size); rc.failed()) return rc;
    cache.describe(print);
    return {};
}

}  // namespace zar
