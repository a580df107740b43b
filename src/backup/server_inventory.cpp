#include "backup/server_inventory.h"

#include <algorithm>

#include "backup/object_news.h"
#include "base/trace.h"
#include "filedata/object_names.h"
#include "object/file_names.h"
#include "session/session_check.h"
#include "session/session_functions.h"
#include "verbs/backup_queries.h"

namespace zar {
namespace {

constexpr std::u16string_view everyName = u"\\*";
constexpr unsigned answersBetweenNews = 100;
constexpr std::uint16_t longestKey = 6600;  // path and name

// The date of an object takes the place of its value in the database.
std::uint64_t packed(const dsDate& date) {
    std::uint64_t value = 0;
    for (const std::uint8_t byte : date.bytes()) value = value << 8 | byte;
    return value;
}

bool isMember(const BackupObject& object, std::uint64_t group) {
    return std::ranges::any_of(object.record.groupMembers,
                               [&](const GroupMember& member) { return member.objectId == group; });
}

}  // namespace

dsDate insDateOf(const InventoryEntry& entry) {
    dsDate::Bytes bytes;
    for (std::size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<std::uint8_t>(entry.value >> 8 * (bytes.size() - 1 - i));
    return dsDate::fromBytes(bytes);
}

// --- Loading ---

Rc ServerInventory::load() {
    spec_.diskCacheMethod = wantsDisk();
    const auto lock = ctx_.list.tlLockSessionTimed();
    SessionKeeper keeper(ctx_.session, ctx_.list.restartNotify());
    const auto loadAll = [&] { return keeper.run([this] { return loadWhole(); }); };
    Rc rc = loadAll();
    if (rc == rc::noMemory && !cache_ && spec_.inventoryMode == InventoryMode::wholeFileSpace) {
        spec_.inventoryMode = InventoryMode::perDirectory;
        rc = loadAll();
    }
    const bool cacheFailed = rc == rc::cacheDiskFull || rc == rc::cacheFailed || rc == rc::cacheKeyTooLong;
    if (cache_) (void)ctx_.tasklet->ccBackStatusCallbackRoutine(BackupNews::cacheLoaded, {});
    if (!cacheFailed) return rc;
    const Rc answer = reportFailed(*ctx_.tasklet, ctx_.list.tlGetFuncSpecInfo().get(), spec_.fileSpec, rc);
    ctx_.list.tlSetFuncSpecRC(rc);
    return answer == rc::abortedByUser ? answer : rc::proceed;
}

// Begins from nothing: half an inventory would make live files look gone.
Rc ServerInventory::loadWhole() {
    if (spec_.diskCacheMethod)
        if (const Rc rc = BaInitDiskCache(); rc.failed()) return rc;
    const bool wholeFiles = spec_.fullFs && ctx_.session->attr.names.owner().empty() &&
                            (cache_ || spec_.inventoryMode == InventoryMode::wholeFileSpace);
    if (!wholeFiles) spec_.inventoryMode = InventoryMode::perDirectory;
    tree_.emplace(NameOrder(spec_.fileSpec), spec_.fileSpec.space->escapeCharacter);
    if (const Rc rc = loadDirectories(); rc.failed()) return rc;
    return wholeFiles ? FillDirTree(ObjType::file) : Rc();
}

Rc ServerInventory::loadDirectories() {
    if (spec_.fullFs && ctx_.session->attr.names.owner().empty()) return FillDirTree(ObjType::directory);
    fileSpec_t directory = spec_.fileSpec;
    if (directory.hl.size() < 2) directory.hl = SharedText();
    return spec_.subdirs ? loadBelow(directory) : loadIn(directory);
}

Rc ServerInventory::loadIn(const fileSpec_t& directory) {
    const Place in{directory.hl.str(), std::u16string(everyName)};
    return FillDirTree(ObjType::directory, &in);
}

Rc ServerInventory::loadBelow(const fileSpec_t& directory) {
    const bool isRoot = directory.hl.empty();
    if (!isRoot)
        if (const Rc rc = loadIn(directory); rc.failed()) return rc;
    const Place below{isRoot ? u"*" : directory.hl.str().append(everyName), std::u16string(everyName), false};
    return FillDirTree(ObjType::directory, &below);
}

Rc ServerInventory::FillDirTree(ObjType type, const Place* place) {
    SessionObject& session = *ctx_.session;
    const bool forGroup = spec_.opType == RequestType::groupIncremental;
    Rc rc;
    if (place) {
        fileSpec_t where = spec_.fileSpec;
        where.hl = place->hl;
        where.ll = place->ll;
        // Every node sees the directories above its objects.
        const bool anyOwner =
            type == ObjType::directory && sessTestFuncMap(session, ServerFunction::version3);
        const std::u16string owner = anyOwner ? std::u16string() : session.attr.names.owner();
        rc = cuBackQry(session, {.spec = where,
                                 .objType = type,
                                 .owner = owner,
                                 .objState = forGroup ? ObjState::any : ObjState::active});
    } else {
        rc = cuBackActiveQry(session, spec_.fileSpec.fsID, type);
    }
    if (rc.failed()) return rc;

    BackupAnswers answers(session, forGroup ? BackupAnswers::Members::yes : BackupAnswers::Members::no);
    BackupObject object;
    unsigned count = 0;
    while ((rc = cuGetBackQryResp(answers, object)).ok()) {
        if (++count % answersBetweenNews == 0) {
            const Rc answer = ctx_.tasklet->ccMsgTimer({.kind = Transfer::Kind::time});
            if (answer != rc::proceed) return answer;
        }
        if (forGroup && type == ObjType::file && !isMember(object, spec_.groupHandle)) continue;
        if (const Rc taken = take(type, place, object); taken.failed()) return taken;
    }
    ZAR_TRACE(TR_INCR, "FillDirTree(): %u objects of type %d below '%s'\n", count, static_cast<int>(type),
              place ? place->hl : std::u16string());
    return rc == rc::finished || rc == Rc(abortNoMatch) ? rc::success : rc;
}

Rc ServerInventory::take(ObjType type, const Place* place, const BackupObject& object) {
    if (cache_) {
        const Rc rc =
            cache_->baCacheAddEntry(object.hl + object.ll, object.attrib, packed(object.record.insDate));
        if (rc.failed()) return rc;
        const Rc answer = ctx_.tasklet->ccBackStatusCallbackRoutine(BackupNews::cacheAdded, {});
        return answer == rc::proceed ? rc::success : answer;
    }
    if (type == ObjType::directory)
        return tree_->dtAddDir(object.hl + object.ll, object.attrib, &object.record, object.record.objId);
    if (place && place->exact && NameOrder(spec_.fileSpec).compare(object.hl, place->hl) != 0) return {};
    return tree_->dtAddEntry(object.hl, object.ll, object.attrib, object.record.objId, object.record.insDate);
}

// --- In memory ---

Rc ServerInventory::findDirectory(const fileSpec_t& directory, std::u16string_view pattern, DirNode*& node,
                                  Files files) {
    if (spec_.inventoryMode == InventoryMode::perDirectory && files == Files::yes) {
        const Place here{directory.hl.str(), std::u16string(pattern.size() < 2 ? everyName : pattern)};
        const auto lock = ctx_.list.tlLockSessionTimed();
        SessionKeeper keeper(ctx_.session, ctx_.list.restartNotify());
        const Rc rc = keeper.run([&] {
            if (DirNode* const before = tree_->dtFindDir(here.hl)) tree_->dtDropFiles(*before);
            return FillDirTree(ObjType::file, &here);
        });
        if (rc.failed()) return rc;
    }
    node = tree_->dtFindDir(directory.hl);
    return {};
}

void ServerInventory::leaveDirectory(DirNode& node) {
    if (spec_.inventoryMode == InventoryMode::perDirectory) tree_->dtDropFiles(node);
}

// --- On disk ---

bool ServerInventory::wantsDisk() {
    if (!spec_.diskCacheMethod) return false;
    const char* const why = !spec_.fullFs                               ? "not Entire filespace"
                            : spec_.opType != RequestType::incremental  ? "not incremental backup"
                            : !fioFsIsCaseSensitive(spec_.fileSpec)     ? "names without case"
                            : !ctx_.session->attr.names.owner().empty() ? "not the root user"
                            : spec_.noFiles                             ? "directories only"
                                                                        : nullptr;
    if (why) ZAR_TRACE(TR_INCR, "BaInitDiskCache(): turning diskcache off: %s.\n", why);
    return !why;
}

Rc ServerInventory::BaInitDiskCache() {
    cache_ = std::make_unique<baCache>(longestKey);
    const Rc rc = cache_->baCacheInit(fmGetRealVolume(spec_.fileSpec), spec_.diskCacheLoc);
    return rc.ok() || rc == rc::noMemory || rc == rc::cacheDiskFull ? rc : rc::cacheFailed;
}

Rc ServerInventory::lookUp(const fileSpec_t& object, const attrib_t& attrib, InventoryEntry& entry,
                           bool& found) {
    const Rc rc = cache_->baCacheInspectEntry(object.hl.str().append(object.ll), attrib.type, entry);
    found = rc.ok();
    return rc == rc::notFound ? rc::success : rc;
}

bool ServerInventory::isKept(std::u16string_view path) const {
    if (kept_.empty()) return false;
    for (std::size_t end = path.size(); end != path.npos && end != 0; end = path.rfind(u'\\', end - 1))
        if (kept_.contains(path.substr(0, end))) return true;
    return kept_.contains(std::u16string_view());  // the file space itself
}

Rc ServerInventory::forEachGone(const Gone& gone) {
    baCache::Query<InventoryEntry> left;
    left.process = [&](std::u16string_view key, const InventoryEntry& entry) {
        if (isKept(key)) return Rc();
        const std::size_t name = std::min(key.rfind(u'\\'), key.size());
        return gone(key.substr(0, name), key.substr(name), entry.attributes.attrib);
    };
    const Rc rc = cache_->baCacheQuery(left);
    (void)ctx_.tasklet->ccBackStatusCallbackRoutine(BackupNews::cachePassDone, {});
    return rc;
}

}  // namespace zar
