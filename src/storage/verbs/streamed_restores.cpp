/*
 * Keeps the work of a restore as parts, each a question with the stretch of versions still to
 * send, and shares them among sessions. RestoreSender::take moves a part from waiting to taken,
 * reads a page of it and puts the unread rest back in front; heard() drops a taken part once the
 * client has it, and the destructor returns what was not heard. StreamedRestore::save writes both
 * lists to the catalogue, from which StreamedRestores::find rebuilds a restore. StreamedRestores
 * holds its own mutex while it asks a restore for isBeingSent(), so the two are locked in that
 * order.
 */
#include "storage/verbs/streamed_restores.h"

#include <algorithm>
#include <span>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "storage/catalogue/facts.h"

namespace zar {
namespace {

// Parts as the catalogue keeps them.
std::vector<std::uint8_t> written(std::span<const RestorePart> parts) {
    FactWriter facts;
    for (const RestorePart& part : parts) {
        facts.begin(1);
        facts(part.question);
        for (const auto* each : {&part.after, &part.until}) {
            // A missing bound is written as a default position; read() tells it by the id 0.
            const ObjectPosition position = each->value_or(ObjectPosition());
            facts(ByteView(position.path), ByteView(position.name), position.id);
        }
    }
    return copied(facts.bytes());
}

bool read(ByteView bytes, std::deque<RestorePart>& parts) {
    FactReader facts(bytes);
    while (facts.begin()) {
        RestorePart& part = parts.emplace_back();
        facts(part.question);
        for (auto* each : {&part.after, &part.until}) {
            ByteView path, name;
            std::uint64_t id = 0;
            facts(path, name, id);
            // Without an id the bound stays empty: no after means from the start, no until means
            // to the end.
            if (id != 0) *each = {copied(path), copied(name), id};
        }
    }
    return facts.ok();
}

// Copies the names, since a part outlives the query that holds the versions' texts.
ObjectPosition positionOf(const StoredVersion& version) {
    return {copied(version.name.hl), copied(version.name.ll), version.id};
}

// What a sender has taken last; the end when it has nothing.
auto lastOf(const void* sender, auto& taken) {
    const auto last =
        std::ranges::find(taken.rbegin(), taken.rend(), sender, [](const auto& one) { return one.first; });
    // The base of a reverse iterator lies one element behind what it points to, hence the extra
    // step: with the last match at index 2, last.base() is at 3 and the result at 2.
    return last == taken.rend() ? taken.end() : std::next(last).base();
}

// That a node may have: each change by anybody looks at all of them.
constexpr std::size_t mostRestores = 100;

std::deque<RestorePart> allOf(std::size_t questions) {
    std::deque<RestorePart> parts(questions);
    for (std::size_t i = 0; i < questions; ++i) parts[i].question = i;
    return parts;
}

}  // namespace

// --- One restore ---

void StreamedRestore::repeat(std::size_t questions) {
    const std::lock_guard lock(mutex_);
    // Only waiting parts go; what sessions have taken stays with them.
    std::erase_if(waiting_, [&](const RestorePart& part) { return part.question < questions; });
    const std::deque<RestorePart> again = allOf(questions);
    waiting_.insert(waiting_.begin(), again.begin(), again.end());
}

// A session still at work then finds its entries gone, and its keep(), giveBackLast() and heard()
// leave the lists alone.
void StreamedRestore::takeOver() {
    const std::lock_guard lock(mutex_);
    for (auto& [sender, part] : taken_) waiting_.push_front(std::move(part));
    taken_.clear();
    std::ranges::stable_sort(waiting_, {}, &RestorePart::question);
    changed_.notify_all();
}

bool StreamedRestore::isBeingSent() const {
    const std::lock_guard lock(mutex_);
    // A sender without a callback counts as there. The callback runs under mutex_, so it must not
    // call back into this restore.
    return std::ranges::any_of(senders_, [](const RestoreSender* sender) {
        return !sender->clientIsGone_ || !sender->clientIsGone_();
    });
}

bool StreamedRestore::foundAny() const {
    const std::lock_guard lock(mutex_);
    return found_;
}

// True only when no waiting or taken part belongs to an earlier question and some waiting part has
// a start bound, as keep() gives to the rest of a part.
bool StreamedRestore::hasMoreBehind(std::size_t question) const {
    const std::lock_guard lock(mutex_);
    const auto isEarlier = [&](const RestorePart& part) { return part.question < question; };
    return std::ranges::none_of(waiting_, isEarlier) &&
           std::ranges::none_of(taken_, [&](const auto& taken) { return isEarlier(taken.second); }) &&
           std::ranges::any_of(waiting_, [](const RestorePart& part) { return part.after.has_value(); });
}

// A restore goes on when this fails: it can only not be restarted from here.
void StreamedRestore::save(ObjectCatalogue& catalogue, When when) {
    if (!catalogue.sql().canWrite()) return;
    std::vector<RestorePart> parts;
    const Seconds now = secondsNow();
    {
        const std::lock_guard lock(mutex_);
        // Lets at most one such save through for each value of the clock. As saved_ is set before
        // the write, a write that fails uses up its second too.
        if (when == When::nowAndThen && now == saved_) return;
        saved_ = now;
        // Taken parts are kept as well, since the client has not confirmed them: after a restart
        // they are sent again.
        for (const auto& [sender, part] : taken_) parts.push_back(part);
        parts.insert(parts.end(), waiting_.begin(), waiting_.end());
    }
    std::ranges::stable_sort(parts, {}, &RestorePart::question);
    // Runs after the lock is released, so sessions can go on taking parts meanwhile. Once end()
    // has deleted the row, this matches nothing and does not bring it back.
    const Rc rc =
        catalogue.sql().run("UPDATE restores SET parts = ?, touched = ? WHERE node = ? AND started = ?",
                            ByteView(written(parts)), now, node, started);
    if (rc.failed())
        ZAR_TRACE(TR_RESTORE, "storage server: the state of a restore was not kept, rc = %d\n", rc);
}

// --- One session ---

RestoreSender::RestoreSender(std::shared_ptr<StreamedRestore> restore, const RestoreQuestions& questions,
                             std::function<bool()> clientIsGone)
    : restore_(std::move(restore)), questions_(questions), clientIsGone_(std::move(clientIsGone)) {
    const std::lock_guard lock(restore_->mutex_);
    restore_->senders_.push_back(this);
}

// Returns the unheard parts and strikes the sender off under one lock, so that isBeingSent() does
// not meet a dead pointer. The wake-up lets sessions waiting in next() take the parts.
RestoreSender::~RestoreSender() {
    const std::lock_guard lock(restore_->mutex_);
    std::erase_if(restore_->taken_, [&](auto& taken) {
        if (taken.first != this) return false;
        restore_->waiting_.push_front(std::move(taken.second));
        return true;
    });
    std::erase(restore_->senders_, this);
    restore_->changed_.notify_all();
}

bool RestoreSender::next(RestorePart& part) {
    std::unique_lock lock(restore_->mutex_);
    const auto isMine = [this](const auto& taken) { return taken.first == this; };
    // Nobody waits with parts of his own that others may wait for.
    restore_->changed_.wait(lock, [&] {
        // Blocks only while nothing is waiting and all that is taken belongs to others, because
        // one of those parts may yet come back. With nothing taken either, the restore is done and
        // next() returns false.
        return !restore_->waiting_.empty() || restore_->taken_.empty() ||
               std::ranges::any_of(restore_->taken_, isMine);
    });
    if (restore_->waiting_.empty()) return false;
    part = std::move(restore_->waiting_.front());
    restore_->waiting_.pop_front();
    restore_->taken_.emplace_back(this, part);
    return true;
}

// What was read of the part that was taken last; the rest of it is for whoever comes next.
void RestoreSender::keep(const RestorePart& part, const std::vector<StoredVersion>& versions) {
    const std::lock_guard lock(restore_->mutex_);
    const auto mine = lastOf(this, restore_->taken_);
    if (mine == restore_->taken_.end()) return;  // somebody has taken it over
    if (versions.empty()) {
        // Nothing found ends the part. An open-ended question ends only this way, as its rest is
        // put back after each page with versions.
        restore_->taken_.erase(mine);
    } else {
        const ObjectPosition last = positionOf(versions.back());
        // The taken entry shrinks to what was read, and the rest goes to the front. A part from A
        // to F read as far as C leaves A to C taken and C to F waiting; read as far as F, it
        // leaves no rest.
        mine->second.until = last;
        if (!part.until || last < *part.until)
            restore_->waiting_.push_front({part.question, last, part.until});
        restore_->found_ |= questions_.isWanted(part.question);
    }
    restore_->changed_.notify_all();
}

// What could not be read does not reach the client: nobody waits until it says that it has it.
void RestoreSender::giveBackLast() {
    const std::lock_guard lock(restore_->mutex_);
    const auto mine = lastOf(this, restore_->taken_);
    if (mine == restore_->taken_.end()) return;
    // keep() has not run for this part, so the entry still covers the full stretch.
    restore_->waiting_.push_front(std::move(mine->second));
    restore_->taken_.erase(mine);
    restore_->changed_.notify_all();
}

Rc RestoreSender::read(ObjectCatalogue& catalogue, const RestorePart& part, std::uint64_t bytes,
                       std::vector<StoredVersion>& versions) {
    // Part numbers can come from the catalogue, so they are checked before they serve as an index.
    if (part.question >= questions_.all().size()) return rc::systemError;
    question_ = part.question;
    const SqlMoment moment(catalogue.sql());  // what is deleted now is either still there or named
    // Replaces the query of the last call, and with it the texts that earlier versions refer to.
    query_.emplace(catalogue, questions_.all()[part.question]);
    if (part.after)
        if (const Rc rc = query_->goOnBehind(*part.after); rc.failed()) return rc;
    versions = query_->nextPage();
    if (query_->result().failed()) return query_->result();
    const auto end =
        std::ranges::find_if(versions, [&, sum = std::uint64_t{0}](const StoredVersion& version) mutable {
            // The until bound itself is included: only a version beyond it ends the page.
            if (part.until && *part.until < positionOf(version)) return true;
            // Tested before the version's own size is added, so the one that crosses the limit
            // still goes along: with bytes 100 and sizes of 60, the sums tested are 0, 60 and 120,
            // and two are kept. bytes must be above 0, or the first is cut off too and keep()
            // takes the part for finished.
            const bool full = sum >= bytes;
            sum += restoredSize(version);
            return full;
        });
    versions.erase(end, versions.end());
    return {};
}

Rc RestoreSender::take(ObjectCatalogue& catalogue, std::uint64_t bytes,
                       std::vector<StoredVersion>& versions) {
    versions.clear();
    // Passes over parts that turn out empty, which keep() removes, until there are versions or
    // next() has nothing to give.
    for (RestorePart part; versions.empty() && next(part);) {
        if (const Rc rc = read(catalogue, part, bytes, versions); rc.failed()) {
            versions.clear();
            giveBackLast();
            return rc;
        }
        keep(part, versions);
    }
    return {};
}

void RestoreSender::heard() {
    const std::lock_guard lock(restore_->mutex_);
    // Entries of one sender stand in the order of taking. A call out of that order would drop a
    // part that the client does not have yet.
    const auto oldest = std::ranges::find(restore_->taken_, static_cast<const void*>(this),
                                          [](const auto& taken) { return taken.first; });
    if (oldest != restore_->taken_.end()) restore_->taken_.erase(oldest);
    restore_->changed_.notify_all();
}

std::size_t RestoreSender::unheard() const {
    const std::lock_guard lock(restore_->mutex_);
    return static_cast<std::size_t>(std::ranges::count(restore_->taken_, static_cast<const void*>(this),
                                                       [](const auto& taken) { return taken.first; }));
}

// --- All of them ---

// So that the node may begin another: those go that have rested for longest.
Rc StreamedRestores::makeRoom(SqlDatabase& sql, std::int64_t node) {
    const auto isIdle = [&](const auto& each) {
        return each.first.first == node && !each.second->isBeingSent();
    };
    auto idle = static_cast<std::size_t>(std::ranges::count_if(restores_, isIdle));
    // Stops at 99 to leave a place for the new one: of 102 idle restores three go. The map is
    // ordered by start within a node, so the earliest started go first.
    std::erase_if(restores_, [&](const auto& each) {
        if (idle < mostRestores || !isIdle(each)) return false;
        --idle;
        return true;
    });
    // Keeps the 99 rows touched last. SQLite takes OFFSET only with a LIMIT, and -1 sets none.
    return sql.run(
        "DELETE FROM restores WHERE node = ?1 AND started IN (SELECT started FROM restores WHERE node = ?1 "
        "ORDER BY touched DESC, started DESC LIMIT -1 OFFSET ?2)",
        node, mostRestores - 1);
}

std::shared_ptr<StreamedRestore> StreamedRestores::begin(ObjectCatalogue& catalogue, std::int64_t node,
                                                         std::uint32_t fileSpace, ByteView request,
                                                         std::size_t questions) {
    const std::lock_guard lock(mutex_);
    SqlDatabase& sql = catalogue.sql();
    const Seconds now = secondsNow();
    // One that is being sent stays in the map, even when the same request comes again.
    std::erase_if(restores_, [&](const auto& each) {
        const StreamedRestore& restore = *each.second;
        return !restore.isBeingSent() &&
               (restore.started < now - longestRestore ||
                (restore.node == node && std::ranges::equal(restore.request, request)));
    });
    SqlTransaction transaction(sql);
    Rc rc = transaction.begun();
    RestoreMoment beginning{fileSpace, now};
    if (rc.ok())
        rc = sql.run("DELETE FROM restores WHERE touched < ? OR (node = ? AND request = ?)",
                     now - longestRestore, node, request);
    if (rc.ok()) rc = makeRoom(sql, node);
    if (rc.ok()) rc = RestoreMoments::forget(sql);
    if (rc.ok()) rc = RestoreMoments::next(sql, beginning);
    // The name must be free in the map and in the table, since a restore in memory may have no
    // row. With 1000 in the map and 1001 in the table, the new one becomes 1002.
    while (rc.ok() &&
           (restores_.contains({node, beginning.name}) ||
            sql.value(rc, "SELECT 1 FROM restores WHERE node = ? AND started = ?", node, beginning.name)))
        ++beginning.name;
    std::deque<RestorePart> parts = allOf(questions);
    // written() needs contiguous parts, which a deque does not give.
    const std::vector<RestorePart> all(parts.begin(), parts.end());
    if (rc.ok())
        rc = sql.run("INSERT INTO restores VALUES(?, ?, ?, ?, ?, ?, ?)", node, beginning.name, now, request,
                     ByteView(written(all)), fileSpace, beginning.firstLater);
    if (rc.ok()) rc = transaction.commit();
    if (rc.failed()) ZAR_TRACE(TR_RESTORE, "storage server: a restore can't be restarted, rc = %d\n", rc);
    // The restore still runs from memory, without what was drawn in a transaction that did not go
    // through.
    if (rc.failed()) beginning.firstLater = 0;
    return restores_[{node, beginning.name}] =
               std::make_shared<StreamedRestore>(node, beginning, request, std::move(parts));
}

// The live object goes before the row, which lags behind by the saves that were skipped. The mutex
// is held until a rebuilt one is in the map, so that two sessions asking at once share it.
std::shared_ptr<StreamedRestore> StreamedRestores::find(ObjectCatalogue& catalogue, std::int64_t node,
                                                        Seconds started) {
    const std::lock_guard lock(mutex_);
    if (const auto found = restores_.find({node, started}); found != restores_.end()) return found->second;
    SqlRows row = catalogue.sql().query(
        "SELECT request, parts, fileSpace, firstLater FROM restores WHERE node = ? AND started = ?", node,
        started);
    std::deque<RestorePart> parts;
    if (!row.next() || !read(row.bytes(1), parts)) return nullptr;
    const RestoreMoment beginning{row.number<std::uint32_t>(2), started, row.number<std::uint64_t>(3)};
    return restores_[{node, started}] =
               std::make_shared<StreamedRestore>(node, beginning, row.bytes(0), std::move(parts));
}

// Adds to restores without clearing it. Rows untouched for longer than longestRestore are left out
// here, though find() does not look at their age.
Rc StreamedRestores::list(ObjectCatalogue& catalogue, std::int64_t node, std::vector<Interrupted>& restores) {
    const std::lock_guard lock(mutex_);
    SqlRows rows = catalogue.sql().query(
        "SELECT started, request FROM restores WHERE node = ? AND touched >= ? ORDER BY started", node,
        secondsNow() - longestRestore);
    while (rows.next()) {
        const auto live = restores_.find({node, rows.number(0)});
        if (live == restores_.end() || !live->second->isBeingSent())
            restores.push_back({rows.number(0), copied(rows.bytes(1))});
    }
    return rows.result();
}

Rc StreamedRestores::end(ObjectCatalogue& catalogue, std::int64_t node, Seconds started) {
    const std::lock_guard lock(mutex_);
    // Sessions that still hold the restore keep it alive through their shared pointer; it can
    // merely no longer be found here.
    restores_.erase({node, started});
    SqlDatabase& sql = catalogue.sql();
    if (!sql.canWrite()) return {};  // it was never kept
    const Rc rc = sql.run("DELETE FROM restores WHERE node = ? AND started = ?", node, started);
    return rc.ok() ? RestoreMoments::forget(sql) : rc;
}

}  // namespace zar
