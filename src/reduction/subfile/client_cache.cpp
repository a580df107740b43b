#include "reduction/subfile/client_cache.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <utility>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/private_files.h"
#include "base/files/whole_file.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "platform/files/directory_reader.h"
#include "platform/names/path_map.h"
#include "platform/text/letters.h"
#include "reduction/codes.h"
#include "reduction/subfile/cache_files.h"

namespace zar {
namespace {

constexpr std::size_t headerSize = 48, recordSize = 56;
constexpr std::uint32_t nowhere = 0xFFFFFFFF;  // no neighbour in the order of use
constexpr std::uint64_t smallestCache = 1 << 20, largestCache = 1 << 30, bytesForEach = 1024;
constexpr std::size_t longestName = 0xFFFF;
constexpr std::array<std::uint8_t, 4> metaMark{'Q', 'e', 'l', 't'};

constexpr std::uint64_t metaSize(std::u16string_view name) {
    return metaMark.size() + sizeof(HashValue) + 4 + 4 + 2 * (name.size() + 1);
}

std::uint64_t roomOf(const CachedBase& base) {
    return base.type == CachedBase::Type::none ? 0 : base.baseSize + metaSize(base.name);
}

Rc readFile(std::u16string_view path, std::uint64_t most, std::vector<std::uint8_t>& bytes) {
    const Rc rc = psReadWholeFile(path, bytes, most);
    return rc == rc::limitReached ? rc::subfileCacheUnreadable : rc;
}

std::vector<std::uint8_t> metaOf(const CachedBase& base, const HashValue& hash) {
    std::vector<std::uint8_t> bytes(metaSize(base.name));
    ByteWriter writer(bytes, ByteOrder::little);
    writer.put(metaMark);
    writer.put(hash);
    writer.u32(base.epoch);
    writer.u32(static_cast<std::uint32_t>(base.name.size()));
    for (const char16_t unit : base.name) writer.u16(unit);
    return bytes;
}

// 8 hexadecimal digits, as one of the cache's own files has them in its name.
bool isKey(std::u16string_view text, std::uint32_t& key) {
    key = 0;
    for (const char16_t c : text) {
        const int digit = hexDigit(c);
        if (digit < 0) return false;
        key = key << 4 | static_cast<std::uint32_t>(digit);
    }
    return text.size() == 8;
}

}  // namespace

std::u16string ClientCache::ccCacheFileName(std::uint32_t key, File file) const {
    return path(formatText(file == File::base ? u"%8.8X.base" : u"%8.8X.meta", key));
}

std::u16string ClientCache::ccTempDeltaName() {
    return path(formatText(u".d%.8x", deltas_++));
}

// --- The list as a file ---

Rc ClientCache::open(std::u16string_view directory, std::uint64_t size) {
    directory_ = directory.substr(0, directory.find_last_not_of(u'\\') + 1);
    if (psCreatePrivateDir(directory_).failed()) return rc::cacheDirectoryNotMade;
    Rc rc = lock_.open(path(u".client_cache_lock"));
    if (rc.ok()) rc = lock_.lock(psLockFile::Wait::no);
    if (rc.failed()) return rc == rc::fileInUse ? rc::subfileCacheInUse : rc;

    size = std::clamp(size, smallestCache, largestCache);
    if (rc = ccDbLoad(); rc.failed()) {
        ZAR_TRACE(TR_DELTA, "ccDbLoad: the cache begins anew; rc=%d\n", rc);
        header_ = {};
        header_.epoch = 1;
        begin(static_cast<std::uint32_t>(size / bytesForEach));
    }
    header_.cacheSize = size;
    removeStrays();
    return ccReclaim(0);
}

void ClientCache::begin(std::uint32_t places) {
    used_.clear();
    entries_.clear();
    entries_.resize(header_.places = places);
    header_.bytesUsed = 0;
}

Rc ClientCache::ccDbLoad() {
    constexpr std::uint64_t largestList = 256 << 20;
    std::vector<std::uint8_t> bytes;
    if (const Rc rc = readFile(path(u".client_cache_db"), largestList, bytes); rc.failed())
        return rc == rc::notFound ? rc::subfileCacheMissing : rc;
    if (!readRecord(bytes, header_)) return rc::subfileCacheUnreadable;
    if (header_.version != Header().version) return rc::subfileCacheOther;
    if (header_.places < smallestCache / bytesForEach || header_.places > largestCache / bytesForEach)
        return rc::subfileCacheUnreadable;
    begin(header_.places);
    ByteReader list(bytes, ByteOrder::little);
    list.skip(headerSize);
    for (std::uint32_t i = 0; i < header_.records; ++i)
        if (!takeRecord(list)) return rc::subfileCacheUnreadable;
    ZAR_TRACE(TR_DELTA, "ccDbLoad: loaded db version %#4.4x\n", header_.version);
    return {};
}

// They stand in the order of use, which their links only repeat.
bool ClientCache::takeRecord(ByteReader& list) {
    auto base = std::make_unique<CachedBase>();
    base->fields(RecordReader(list));
    for (std::size_t i = 0; i < base->nameLength && list.ok(); ++i)
        base->name += static_cast<char16_t>(list.u16());
    if (!list.ok() || base->key >= entries_.size() || entries_[base->key]) return false;
    if (base->dirty || base->name.empty() || base->type == CachedBase::Type::none) return true;  // goes
    header_.bytesUsed += roomOf(*base);
    base->used = used_.insert(used_.end(), base->key);
    base->hasFiles = true;
    entries_[base->key] = std::move(base);
    return true;
}

// What a killed run has left.
void ClientCache::removeStrays() const {
    const auto isStray = [this](std::u16string_view name) {
        std::uint32_t key = 0;
        if (name.starts_with(u".d")) return isKey(name.substr(2), key);
        if (!name.ends_with(u".base") && !name.ends_with(u".meta")) return false;
        return isKey(name.substr(0, name.size() - 5), key) && (key >= entries_.size() || !entries_[key]);
    };
    std::vector<std::u16string> strays;
    DirectoryReader reader;
    DirectoryEntry entry;
    if (reader.open(directory_) != 0) return;
    while (reader.next(entry))
        if (isStray(entry.name)) strays.push_back(path(entry.name));
    for (const std::u16string& stray : strays) static_cast<void>(removeCacheFile(stray));
}

Rc ClientCache::ccDbSave() {
    header_.epoch = header_.epoch == 0xFFFFFFFF ? 1 : header_.epoch + 1;
    header_.records = static_cast<std::uint32_t>(used_.size());
    header_.top = used_.empty() ? nowhere : used_.front();
    header_.bottom = used_.empty() ? nowhere : used_.back();
    std::vector<std::uint8_t> list(headerSize);
    if (!writeRecord(header_, list)) return rc::systemError;
    for (auto at = used_.begin(); at != used_.end(); ++at) {
        CachedBase& base = *entries_[*at];
        base.previous = at == used_.begin() ? nowhere : *std::prev(at);
        base.next = std::next(at) == used_.end() ? nowhere : *std::next(at);
        const std::size_t start = list.size();
        list.resize(start + recordSize + 2 * base.name.size());
        ByteWriter writer(std::span<std::uint8_t>(list).subspan(start), ByteOrder::little);
        base.fields(RecordWriter(writer));
        for (const char16_t unit : base.name) writer.u16(unit);
    }
    const Rc rc = replaceFile(path(u".client_cache_db"), list, FileReplacement::Readers::owner);
    // The list of the last run stays. Its bases tell by their epochs that they are newer.
    if (rc.failed()) ZAR_TRACE(TR_DELTA, "ccDbSave: the list can't be written; rc=%d\n", rc);
    return rc;
}

// --- Bases ---

bool ClientCache::ccFindKey(std::u16string_view name, std::uint32_t& key) const {
    std::uint32_t hash = 0;
    for (const char16_t c : name) {
        hash = (hash << 4) + c;
        if (const std::uint32_t high = hash & 0xF0000000) hash ^= (high >> 8) ^ high;
    }
    const auto places = static_cast<std::uint32_t>(entries_.size());
    const std::uint32_t first = hash % (places - 1);
    const std::uint32_t second = ((first + 1) * static_cast<std::uint32_t>(name.size()) + first) % places;
    for (const std::uint32_t place : {first, second}) {
        key = place;
        if (entries_[place] && entries_[place]->name == name) return true;
    }
    for (const std::uint32_t place : {first, second}) {
        key = place;
        if (!entries_[place]) return name.size() <= longestName;
    }
    return false;
}

CachedBase& ClientCache::ccNewEntry(std::uint32_t key, std::u16string_view name, std::uint32_t fsID) {
    auto base = std::make_unique<CachedBase>();
    base->key = key;
    base->fsID = fsID;
    base->epoch = header_.epoch;
    base->nameLength = static_cast<std::uint16_t>(name.size());
    base->name = name;
    base->used = used_.insert(used_.begin(), key);
    base->ofThisRun = true;
    return *(entries_[key] = std::move(base));
}

void ClientCache::ccRemoveEntry(std::uint32_t key) {
    const std::unique_ptr<CachedBase> base = std::move(entries_[key]);
    if (!base) return;
    used_.erase(base->used);
    header_.bytesUsed -= roomOf(*base);
    if (!base->hasFiles) return;
    static_cast<void>(removeCacheFile(ccCacheFileName(key, File::meta)));
    static_cast<void>(removeCacheFile(ccCacheFileName(key, File::base)));
}

void ClientCache::ccLruMoveToTop(std::uint32_t key) {
    used_.splice(used_.begin(), used_, entries_[key]->used);
    entries_[key]->ofThisRun = true;
}

void ClientCache::ccDeleteEntries(const std::function<bool(std::uint32_t)>& isKnown) {
    const std::list<std::uint32_t> keys = used_;
    for (const std::uint32_t key : keys)
        if (!isKnown(entries_[key]->fsID)) ccRemoveEntry(key);
}

// Those of this run stand in front of all others. Some may still be made, and take their room then.
Rc ClientCache::ccReclaim(std::uint64_t bytes) {
    for (const std::uint32_t key : used_) {
        const CachedBase& base = *entries_[key];
        if (!base.ofThisRun) break;
        if (base.type == CachedBase::Type::none && base.hasFiles)
            bytes += base.baseSize + metaSize(base.name);
    }
    const std::uint64_t room = header_.cacheSize - header_.cacheSize / 100;
    while (header_.bytesUsed + bytes > room) {
        if (used_.empty() || entries_[used_.back()]->ofThisRun) return rc::baseNotEvicted;
        ccRemoveEntry(used_.back());
    }
    return {};
}

Rc ClientCache::ccUpdateMetaFile(CachedBase& base, CachedBase::Type type, std::uint64_t size,
                                 const HashValue& hash) {
    const std::u16string name = ccCacheFileName(base.key, File::meta);
    FileHandle file;
    Rc rc = createCacheFile(file, name, CREATE_ALWAYS);
    if (rc.ok()) rc = psFileWrite(file, metaOf(base, hash));
    if (rc.ok()) rc = file.close();
    if (rc.failed()) return rc;
    base.type = type;
    base.baseSize = size;
    header_.bytesUsed += roomOf(base);
    return {};
}

Rc ClientCache::ccCheckMetaFile(const CachedBase& base, HashValue& hash) const {
    std::vector<std::uint8_t> meta;
    Rc rc = ccHashFile(ccCacheFileName(base.key, File::base), hash);
    if (rc.ok()) rc = readFile(ccCacheFileName(base.key, File::meta), metaSize(base.name), meta);
    return rc.ok() && meta == metaOf(base, hash) ? Rc() : rc::baseInconsistent;
}

// --- For people ---

void ClientCache::describe(const Print& print) const {
    print(formatText(u"Cache Path    : %s", typedPathOf(directory_)));
    print(formatText(u"Cache Version : %#4.4x", unsigned{header_.version}));
    print(formatText(u"Cache Entries : %u", header_.places));
    print(formatText(u"Num. Records  : %u", used_.size()));
    print(u"Cache Size    : " + utFormatByteCount(header_.cacheSize));
    print(u"Bytes Used    : " + utFormatByteCount(header_.bytesUsed));
    print(formatText(u"Current Epoch : %u", header_.epoch));
    if (!used_.empty()) {
        print(formatText(u"LRU Stack Top : %u", used_.front()));
        print(formatText(u"LRU Stack Bot : %u", used_.back()));
    }
    for (const std::uint32_t key : used_) {
        print(u"");
        describe(*entries_[key], print);
    }
}

void ClientCache::describe(const CachedBase& base, const Print& print) const {
    const bool isBlocked = base.type == CachedBase::Type::CC_BLOCKED_FILE;
    print(formatText(u"Path Name     : %s", typedPathOf(base.name)));
    print(formatText(u"Hash Index    : %u (%#8.8x)", base.key, base.key));
    print(base.dirty != 0 ? u"Dirty         : YES" : u"Dirty         : no");
    print(formatText(u"Compression   : %f", double{std::bit_cast<float>(base.ratio)}));
    print(formatText(u"fsID          : %u", base.fsID));
    print(formatText(u"Base Epoch    : %u", base.epoch));
    print(isBlocked ? u"File Type     : CC_BLOCKED_FILE" : u"File Type     : CC_CACHED_FILE");
    print(u"Base Size     : " + utFormatByteCount(base.baseSize));
    print(u"File Bytes    : " + utFormatByteCount(base.fileBytes));
}

}  // namespace zar
