/*
 * Gathers what the server has of a file space, for a walk that compares it with the live files.
 * load() takes the directories and, for a whole inventory, the files as well, into a tree in
 * memory or a cache on disk. In perDirectory mode findDirectory() brings the files when the walk
 * arrives: singly, for several directories together, or ahead through a second session. A session
 * answers in the order of its questions, so answers that nobody needs must still be taken off
 * before later ones can be read.
 */
#include "backup/walk/server_inventory.h"

#include <algorithm>
#include <utility>

#include "backup/backup_controller.h"
#include "backup/groups/group_request.h"
#include "backup/object_news.h"
#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/name_tests.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/object_names.h"
#include "localdb/codes.h"
#include "localdb/fs_statistics.h"
#include "object/file_names.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/session_functions.h"
#include "verbs/backup_queries.h"

namespace zar {
namespace {

constexpr std::u16string_view everyName = u"\\*";
constexpr unsigned answersBetweenNews = 100;
constexpr std::uint16_t longestKey = 6600;   // path and name
constexpr std::size_t manyDirectories = 32;  // a session of their own is worth its sign-on then
// A server that waits until its answers are taken reads no questions: all of them must find room on the way,
// also those with long paths.
constexpr std::size_t mostCharacters = 16 * 1024;

// The date of an object takes the place of its value in the database.
std::uint64_t packed(const dsDate& date) {
    // The first byte ends up highest, so the bytes 1, 2, 3 give 0x010203. insDateOf() takes them
    // apart in the same order.
    std::uint64_t value = 0;
    for (const std::uint8_t byte : date.bytes()) value = value << 8 | byte;
    return value;
}

}  // namespace

dsDate insDateOf(const InventoryEntry& entry) {
    dsDate::Bytes bytes;
    // Undoes packed(): of three bytes the first is found 16 bits up, the second 8 and the last 0.
    for (std::size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<std::uint8_t>(entry.value >> 8 * (bytes.size() - 1 - i));
    return dsDate::fromBytes(bytes);
}

// --- Loading ---

Rc ServerInventory::load() {
    // The disk is given up here when the request doesn't fit it, before loadWhole() looks at the
    // setting.
    spec_.diskCacheMethod = wantsDisk();
    const auto lock = ctx_.list.tlLockSessionTimed();
    SessionKeeper keeper(ctx_.session, ctx_.list.restartNotify());
    const auto loadAll = [&] { return keeper.run([this] { return loadWhole(); }); };
    Rc rc = loadAll();
    // A tree of all files was too large for memory. The second try holds the directories only and
    // leaves the files to findDirectory(). With a cache there is no second try.
    if (rc == rc::noMemory && !cache_ && spec_.inventoryMode == InventoryMode::wholeFileSpace) {
        spec_.inventoryMode = InventoryMode::perDirectory;
        rc = loadAll();
    }
    const bool cacheFailed = rc == rc::cacheDiskFull || rc == rc::cacheFailed || rc == rc::cacheKeyTooLong;
    if (cache_) (void)ctx_.tasklet->ccBackStatusCallbackRoutine(BackupNews::cacheLoaded, {});
    // Only failures of the cache are reported here. Others go back to the caller as they are.
    if (!cacheFailed) return rc;
    const Rc answer = reportFailed(*ctx_.tasklet, ctx_.list.tlGetFuncSpecInfo().get(), spec_.fileSpec, rc);
    ctx_.list.tlSetFuncSpecRC(rc);
    return ctx_.endTold(rc, answer);
}

// Begins from nothing: half an inventory would make live files look gone.
Rc ServerInventory::loadWhole() {
    if (spec_.diskCacheMethod)
        if (const Rc rc = BaInitDiskCache(); rc.failed()) return rc;
    const bool isGroup = groupToJoin(spec_);
    // The files come at once for a group, or for a full file space without an owner when there is
    // a cache or the mode asks for it. Otherwise they are left to be asked by directory.
    const bool wholeFiles = isGroup || (spec_.fullFs && ctx_.session->attr.names.owner().empty() &&
                                        (cache_ || spec_.inventoryMode == InventoryMode::wholeFileSpace));
    spec_.inventoryMode = isGroup       ? InventoryMode::wholeFileSpace
                          : !wholeFiles ? InventoryMode::perDirectory
                                        : spec_.inventoryMode;
    tree_.emplace(NameOrder(spec_.fileSpec), spec_.fileSpec.space->escapeCharacter);
    // The counts begin again with the tree, or a second load would add to those of the first.
    if (spec_.fsStats) spec_.fsStats->totalServerDirs = spec_.fsStats->totalServerFiles = 0;
    if (const Rc rc = loadDirectories(); rc.failed()) return rc;
    return wholeFiles ? FillDirTree(ObjType::file) : Rc();
}

Rc ServerInventory::loadDirectories() {
    if (groupToJoin(spec_) || (spec_.fullFs && ctx_.session->attr.names.owner().empty()))
        return FillDirTree(ObjType::directory);
    fileSpec_t directory = spec_.fileSpec;
    // The root, whose path is a lone delimiter, is written as an empty path. placeBelow() then
    // asks for "*", and loadBelow() leaves out the question for the directory itself.
    if (directory.hl.size() < 2) directory.hl = SharedText();
    return spec_.subdirs ? loadBelow(directory) : loadIn(directory);
}

// Whoever names one object has no use for the others of its folder, of which there may be thousands.
ServerInventory::Place ServerInventory::placeIn(const fileSpec_t& directory) const {
    // The name holds its delimiter, so a size of 1 names nothing. For "\a" and "\f" without
    // subdirectories only "\f" is asked for; "\f*" asks for everything in "\a".
    const bool isOne = !spec_.subdirs && directory.ll.size() > 1 && !clmHasWildcards(directory.ll);
    return {directory.hl.str(), isOne ? directory.ll.str() : std::u16string(everyName)};
}

ServerInventory::Place ServerInventory::placeBelow(const fileSpec_t& directory) {
    // For "\a" the path is "\a\*". The place is marked as not exact, because answers from several
    // depths belong to it.
    return {directory.hl.empty() ? u"*" : directory.hl.str().append(everyName), std::u16string(everyName),
            false};
}

// These must be the same questions in the same order as loadBelow() puts them afterwards, since
// the answers are taken in that order.
void ServerInventory::askDirectories(const fileSpec_t& directory) const {
    if (directory.hl.size() < 2) return;
    const Place in = placeIn(directory), below = placeBelow(directory);
    (void)ask(*ctx_.session, ObjType::directory, &in);
    if (spec_.subdirs) (void)ask(*ctx_.session, ObjType::directory, &below);
}

Rc ServerInventory::loadIn(const fileSpec_t& directory) {
    const Place in = placeIn(directory);
    return FillDirTree(ObjType::directory, &in);
}

Rc ServerInventory::loadBelow(const fileSpec_t& directory) {
    ctx_.session->askAhead([&] { askDirectories(directory); });
    if (!directory.hl.empty())
        if (const Rc rc = loadIn(directory); rc.failed()) return rc;
    const Place below = placeBelow(directory);
    return FillDirTree(ObjType::directory, &below);
}

// Replaces the tree by the part at and below one directory, and turns the request to perDirectory
// in memory for what follows. On success node is null when the server doesn't have the directory.
Rc ServerInventory::loadTree(const fileSpec_t& directory, DirNode*& node) {
    const std::u16string path = directory.hl.str().append(directory.ll);
    const auto lock = ctx_.list.tlLockSessionTimed();
    SessionKeeper keeper(ctx_.session, ctx_.list.restartNotify());
    spec_.inventoryMode = InventoryMode::perDirectory;
    spec_.diskCacheMethod = false;
    const Rc rc = keeper.run([&] {
        // taken_ and askedAhead_ point into the old tree and have to be emptied before it goes.
        leaveTree();
        tree_.emplace(NameOrder(spec_.fileSpec), spec_.fileSpec.space->escapeCharacter);
        const Place itself{directory.hl.str(), directory.ll.str()};
        const Place below{path + std::u16string(everyName), std::u16string(everyName), false};
        const Place in{path, std::u16string(everyName)};
        // For "\a\b" this asks for "\b" in "\a", then for what lies directly in "\a\b", then for
        // what lies deeper.
        for (const Place* place : {&itself, &in, &below})
            if (const Rc asked = FillDirTree(ObjType::directory, place); asked.failed()) return asked;
        return Rc();
    });
    node = rc.ok() ? tree_->dtFindDir(path) : nullptr;
    return rc;
}

void ServerInventory::leaveTree() {
    taken_.clear();
    // One BackupAnswers is made and dropped for each question still open, so that the next answers
    // from this session belong to the next question.
    for (; !askedAhead_.empty(); askedAhead_.pop_front()) const BackupAnswers unread(*aheadSession_);
}

Rc ServerInventory::FillDirTree(ObjType type, const Place* place) {
    // A group without an earlier one has no members to ask for, and its inventory stays empty.
    if (const GroupRequest* const group = groupToJoin(spec_); group && group->prior == 0) return {};
    const InstrInterval timed(type == ObjType::directory ? InstrCategory::queryServerDirs
                                                         : InstrCategory::queryServerFiles);
    if (const Rc rc = ask(*ctx_.session, type, place); rc.failed()) {
        traceMsg(TR_INCR, place ? MessageNumber(21804) : MessageNumber(21815), rc);
        return rc;
    }
    BackupAnswers answers(*ctx_.session, membersWanted());
    return takeAnswers(answers, type, place);
}

BackupAnswers::Members ServerInventory::membersWanted() const {
    return groupToJoin(spec_) ? BackupAnswers::Members::yes : BackupAnswers::Members::no;
}

// The question for a group doesn't depend on the type: directories and files come back together,
// and takeAnswers() picks out the kind that was wanted. Without a place the whole file space is
// asked for.
Rc ServerInventory::ask(SessionObject& session, ObjType type, const Place* place) const {
    // A group has members from several file spaces, whose names stand before their paths.
    if (const GroupRequest* const group = groupToJoin(spec_))
        return cuBackQryGroups(session, {.fsID = spec_.fileSpec.fsID,
                                         .leader = group->prior,
                                         .node = session.attr.names.node(),
                                         .objState = ObjState::any});
    if (!place) return cuBackActiveQry(session, spec_.fileSpec.fsID, type);
    fileSpec_t where = spec_.fileSpec;
    where.hl = place->hl;
    where.ll = place->ll;
    // Every node sees the directories above its objects.
    const bool anyOwner = type == ObjType::directory && sessTestFuncMap(session, ServerFunction::version3);
    const std::u16string owner = anyOwner ? std::u16string() : ctx_.session->attr.names.owner();
    return cuBackQry(session, {.spec = where, .objType = type, .owner = owner, .objState = ObjState::active});
}

Rc ServerInventory::takeAnswers(BackupAnswers& answers, ObjType type, const Place* place,
                                std::size_t* total) {
    const GroupRequest* const group = groupToJoin(spec_);
    const bool isOfDirectories = type == ObjType::directory;
    BackupObject object;
    unsigned count = 0;
    Rc rc;
    while ((rc = cuGetBackQryResp(answers, object)).ok()) {
        // The answers are counted before any are passed over, so the tasklet hears from a long
        // query of a group too, and can end it.
        if (++count % answersBetweenNews == 0) {
            const Rc answer = ctx_.tasklet->ccMsgTimer({.kind = Transfer::Kind::time});
            if (answer.failed()) {
                traceMsg(TR_ERROR, 21805, answer);
                return answer;
            }
        }
        if (group) {
            if (object.isGroupLeader || (object.record.objType == ObjType::directory) != isOfDirectories)
                continue;
            // For the file space "/home" the first five characters are taken off, which leaves the
            // path as it stands in the tree.
            const std::size_t space = fmGetRealFsName(spec_.fileSpec).size();
            object.hl.erase(0, space);
        }
        if (const Rc taken = take(type, place, object); taken.failed()) return taken;
    }
    if (total) *total += count;
    const char* const kind = type == ObjType::directory ? "sub-directory" : "file";
    if (place)
        traceMsg(TR_INCR, 21806, count, kind);
    else
        traceMsg(TR_INCR, 21817, count);
    // An answer of no match is an empty inventory, not a failure. The statistics are added only
    // after the answers have come to their end.
    if (rc != rc::finished && rc != Rc(abortReason::noMatch)) return rc;
    if (spec_.fsStats)
        (type == ObjType::directory ? spec_.fsStats->totalServerDirs : spec_.fsStats->totalServerFiles) +=
            count;
    return {};
}

Rc ServerInventory::take(ObjType type, const Place* place, const BackupObject& object) {
    // With a cache both types go in by path and name together, and the tree gets nothing.
    if (cache_) {
        const Rc rc =
            cache_->baCacheAddEntry(object.hl + object.ll, object.attrib, packed(object.record.insDate));
        if (rc.failed()) return rc;
        return ctx_.tasklet->ccBackStatusCallbackRoutine(BackupNews::cacheAdded, {});
    }
    if (type == ObjType::directory)
        return tree_->dtAddDir(object.hl + object.ll, object.attrib, &object.record, object.record.objId);
    // A file from another path than an exact place is passed over. The names are compared by the
    // rules of this file space, so case counts only where it does there.
    if (place && place->exact && NameOrder(spec_.fileSpec).compare(object.hl, place->hl) != 0) return {};
    return tree_->dtAddEntry(object.hl, object.ll, object.attrib, object.record.objId, object.record.insDate);
}

// --- In memory ---

Rc ServerInventory::findDirectory(const fileSpec_t& directory, std::u16string_view pattern, DirNode*& node,
                                  Files files) {
    // Brings the files of a directory when the mode leaves them to be asked singly, then looks up
    // its node. A null node with success means that the server doesn't know the directory.
    if (spec_.inventoryMode == InventoryMode::perDirectory && files == Files::yes) {
        const bool wantsAll = pattern.size() < 2;
        const Place here{directory.hl.str(), std::u16string(wantsAll ? everyName : pattern)};
        DirNode* const before = tree_->dtFindDir(here.hl);
        // The server takes files only below directories that it has, and all of those are known
        // but the one where the walk begins.
        const std::size_t start = spec_.fileSpec.hl.size();
        // When the walk begins at "\a" and "\a\b" is not in the tree, no question is needed. "\a"
        // itself may be missing from the tree though the server has files in it, so it is asked
        // for.
        if (!before && spec_.subdirs && here.hl.size() > std::max<std::size_t>(start, 1)) {
            node = nullptr;
            return {};
        }
        // These files came with those of an earlier directory. Erasing the mark lets this hold
        // once: a second visit asks again.
        if (wantsAll && taken_.erase(before) != 0) return node = before, Rc();
        // What an earlier visit or another pattern left behind must go before the new answers are
        // added.
        if (before) tree_->dtDropFiles(*before);
        // Only questions for all names are asked ahead or together. A pattern gets a question of
        // its own.
        if (!wantsAll || !takeAhead(before, here)) {
            const auto lock = ctx_.list.tlLockSessionTimed();
            SessionKeeper keeper(ctx_.session, ctx_.list.restartNotify());
            const std::vector<Place> places = wantsAll ? fewFrom(before, here) : std::vector{here};
            const Rc rc = keeper.run([&] { return takeTogether(places); });
            if (rc.failed()) return rc;
        }
        // Comes after the files of this directory, so that the second session works on the next
        // ones while the walk is busy here.
        if (before && wantsAll) askAhead(*before);
    }
    node = tree_->dtFindDir(directory.hl);
    return {};
}

std::vector<ServerInventory::Place> ServerInventory::fewFrom(const DirNode* directory, const Place& here) {
    std::vector<Place> places = {here};
    // The walk has passed over these.
    for (const DirNode* const passed : taken_)
        if (DirNode* const its = tree_->dtFindDir(DirTree::dtPathOf(*passed))) tree_->dtDropFiles(*its);
    taken_.clear();
    // From 32 directories on, askAhead() tries to open a session for this, so here only the one
    // directory is asked for.
    if (!directory || tree_->dtCountDirs() >= manyDirectories || !takesQuestionsAhead(*ctx_.session))
        return places;
    std::size_t characters = 0;
    // The characters are tested before a place is added, so the last one may go beyond the limit
    // by its own length.
    while (places.size() < together_ && characters < mostCharacters) {
        directory = tree_->dtNextDir(*directory);
        if (!directory) break;
        places.push_back({DirTree::dtPathOf(*directory), std::u16string(everyName)});
        characters += places.back().hl.size();
    }
    return places;
}

// Sends the questions first and then reads the answers in the same order. Directories after the
// first are marked in taken_, where findDirectory() looks for them.
Rc ServerInventory::takeTogether(std::span<const Place> places) {
    constexpr std::size_t few = 10'000;  // files
    const InstrInterval timed(InstrCategory::queryServerFiles);
    SessionObject& session = *ctx_.session;
    taken_.clear();
    std::size_t asked = 0;
    Rc rc;
    for (const Place& place : places) {
        // A repeated run may find files here from answers that broke off.
        if (DirNode* const half = tree_->dtFindDir(place.hl)) tree_->dtDropFiles(*half);
        if (rc = ask(session, ObjType::file, &place); rc.failed()) break;
        ++asked;
    }
    // If a later question could not be sent, those before it are still read and the error is
    // dropped. The remaining directories have no mark and are asked for when the walk gets there.
    // After a broken connection there is nothing to read.
    if (asked == 0 || isCommFailure(rc)) return rc;
    rc = {};
    std::size_t files = 0;
    for (const Place& place : places.first(asked)) {
        BackupAnswers answers(session, membersWanted());
        // After a failure the remaining answers are no longer put into the tree, but an object is
        // still made for each of them to keep the session in step.
        if (rc.ok()) rc = takeAnswers(answers, ObjType::file, &place, &files);
        if (const DirNode* const its = &place != &places.front() ? tree_->dtFindDir(place.hl) : nullptr)
            taken_.insert(its);
    }
    // Beginning with 1, the number goes to 4, 16 and 64 as long as a round brings fewer than
    // 10,000 files. A larger round sets it back to 1, to bound what is held in memory.
    together_ = files < few ? 4 * together_ : 1;
    return rc;
}

// False when this was not asked, or the answers did not come: it is to be asked in the usual way.
bool ServerInventory::takeAhead(const DirNode* directory, const Place& here) {
    constexpr unsigned manyMissed = 8;
    auto asked = std::ranges::find(askedAhead_, directory);
    if (!directory || askedAhead_.empty()) return false;
    // The walk may have passed over some. It does not come back to what lies behind it.
    if (asked == askedAhead_.end() && ++missed_ < manyMissed) return false;
    missed_ = 0;
    const bool wasAsked = asked != askedAhead_.end();
    // The directories before this one were passed over, but their answers come first and have to
    // be taken off.
    for (auto skipped = askedAhead_.begin(); skipped != asked; ++skipped)
        const BackupAnswers unread(*aheadSession_);
    askedAhead_.erase(askedAhead_.begin(), asked);
    if (!wasAsked) return false;

    // Taken from the queue before it is read, so that the queue holds just the questions whose
    // answers nobody has begun.
    askedAhead_.pop_front();
    const Rc rc = [&] {
        BackupAnswers answers(*aheadSession_, membersWanted());
        return takeAnswers(answers, ObjType::file, &here);
    }();
    if (rc.ok()) return true;
    ZAR_TRACE(TR_INCR, "findDirectory(): no answers ahead for '%s', rc = %d\n", here.hl, rc);
    // asksAhead_ stays set, so no other session is opened in place of this one. Files that did
    // arrive are dropped again by takeTogether(), which now asks in the usual way.
    askedAhead_.clear();
    aheadSession_.reset();
    return false;
}

void ServerInventory::askAhead(const DirNode& directory) {
    constexpr std::size_t mostAhead = 64;
    // This is decided once, at the first call: a tree that is small then gets no second session
    // later.
    if (!std::exchange(asksAhead_, true) && tree_->dtCountDirs() >= manyDirectories) {
        aheadSession_ = ctx_.controller.openQuestionSession();
        if (aheadSession_) aheadSession_->policy = ctx_.session->policy;
    }
    // New questions wait until enough of the old ones are used up, so that they travel in batches.
    if (!aheadSession_ || askedAhead_.size() > askAgainAt_) return;
    const std::size_t before = askedAhead_.size();
    std::size_t characters = 0;
    Rc rc;
    while (rc.ok() && askedAhead_.size() < mostAhead && characters < mostCharacters) {
        // Goes on behind the last directory asked for, or behind the current one when none is
        // open.
        const DirNode* const next = tree_->dtNextDir(askedAhead_.empty() ? directory : *askedAhead_.back());
        if (!next) break;
        const Place place{DirTree::dtPathOf(*next), std::u16string(everyName)};
        rc = ask(*aheadSession_, ObjType::file, &place);
        askedAhead_.push_back(next);
        characters += place.hl.size();
    }
    // After a first batch of 64 the next goes out when 32 are left. If long paths allowed only 10,
    // it goes out when 10 are left.
    askAgainAt_ = std::min(askedAhead_.size() - before, mostAhead / 2);
    if (rc.ok()) rc = aheadSession_->flushVerbs();
    if (rc.ok()) return;
    // Nothing is lost by giving up here, as the directories still get their question when the walk
    // arrives.
    askedAhead_.clear();
    aheadSession_.reset();
}

ServerInventory::~ServerInventory() {
    // Breaking off spares reading up to 64 answers. The queue is filled only while the session
    // exists, so the pointer is valid here.
    if (!askedAhead_.empty()) aheadSession_->breakOff();  // nobody wants the answers
    if (cache_) (void)cache_->baCacheClose(!testFlag(TEST_PRESERVECACHEDB));
}

// A whole inventory keeps its files, because findDirectory() asks again only in perDirectory mode.
void ServerInventory::leaveDirectory(DirNode& node) {
    if (spec_.inventoryMode == InventoryMode::perDirectory) tree_->dtDropFiles(node);
}

// --- On disk ---

bool ServerInventory::wantsDisk() {
    if (!spec_.diskCacheMethod) return false;
    // The first reason that applies is the one traced. A null means that the cache can be used.
    const char* const why = !spec_.fullFs                               ? "not Entire filespace"
                            : spec_.opType != RequestType::incremental  ? "not incremental backup"
                            : !fioFsIsCaseSensitive(spec_.fileSpec)     ? "names without case"
                            : !ctx_.session->attr.names.owner().empty() ? "not the root user"
                            : spec_.noFiles                             ? "directories only"
                                                                        : nullptr;
    if (why) ZAR_TRACE(TR_INCR, "BaInitDiskCache(): turning diskcache off: %s.\n", why);
    if (spec_.fullFs && !ctx_.session->attr.names.owner().empty()) tellWarning(nlMsgTextW(2206));
    return !why;
}

Rc ServerInventory::BaInitDiskCache() {
    cache_ = std::make_unique<baCache>(longestKey);
    StatusChange news;
    news.to = StatusChange::To::cacheBegins;
    news.spec = &spec_.fileSpec;
    (void)ctx_.tasklet->ccMsgStatus(news);
    const std::u16string volume = fmGetRealVolume(spec_.fileSpec);
    const Rc rc = cache_->baCacheInit(volume, spec_.diskCacheLoc);
    if (rc.failed() && rc != rc::noMemory)
        tellWarning(nlMsgTextW(26670, spec_.diskCacheLoc.empty() ? volume : spec_.diskCacheLoc));
    // These codes pass unchanged and the rest become cacheFailed. Lack of memory brings no warning
    // here, and load() doesn't treat it as a failure of the cache.
    return rc.ok() || rc == rc::noMemory || rc == rc::cacheDiskFull ? rc : rc::cacheFailed;
}

Rc ServerInventory::lookUp(const fileSpec_t& object, const attrib_t& attrib, InventoryEntry& entry,
                           bool& found) {
    const InstrInterval timed(InstrCategory::cacheExamine);
    const Rc rc = cache_->baCacheInspectEntry(object.hl.str().append(object.ll), attrib.type, entry);
    found = rc.ok();
    // An object that the server doesn't have is no failure: found is false and the code tells
    // success.
    return rc == rc::notFound ? rc::success : rc;
}

bool ServerInventory::isKept(std::u16string_view path) const {
    if (kept_.empty()) return false;
    // For "\a\b\c" this tries the path itself, then "\a\b" and "\a". A kept directory so covers
    // everything below it, and "\ab" is not taken for a part of "\a".
    for (std::size_t end = path.size(); end != path.npos && end != 0; end = path.rfind(u'\\', end - 1))
        if (kept_.contains(path.substr(0, end))) return true;
    return kept_.contains(std::u16string_view());  // the file space itself
}

// Hands on the entries that the query of the cache gives, except those at or below a kept path,
// which must not be taken for gone.
Rc ServerInventory::forEachGone(const Gone& gone) {
    const InstrInterval timed(InstrCategory::cacheExamine);
    baCache::Query<InventoryEntry> left;
    left.process = [&](std::u16string_view key, const InventoryEntry& entry) {
        if (isKept(key)) return Rc();
        // "\a\b" is split into "\a" and "\b", the delimiter staying with the name. A key without a
        // delimiter gives an empty name.
        const std::size_t name = std::min(key.rfind(u'\\'), key.size());
        return gone(key.substr(0, name), key.substr(name), entry.attributes.attrib);
    };
    left.report = [this](const attrib_t&) {
        return ctx_.tasklet->ccBackStatusCallbackRoutine(BackupNews::cacheHandled, {});
    };
    if (spec_.fsStats) spec_.fsStats->cacheDBSize = cache_->dbGetSize();
    const Rc rc = cache_->baCacheQuery(left);
    (void)ctx_.tasklet->ccBackStatusCallbackRoutine(BackupNews::cachePassDone, {});
    return rc;
}

}  // namespace zar
