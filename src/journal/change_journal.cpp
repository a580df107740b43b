/*
 * Remembers what has changed since the last backup of each folder, so that the next one can ask
 * for these paths alone. Time is counted in moments: begins() takes the current one and raises the
 * counter, each change is stamped with the counter, and a backup gets the changes with a higher
 * moment than the last one's. A backup goes through begins(), changes(), ended() and release(), in
 * this order. When something may have been missed, a new era starts and the earlier moments count
 * no more. One mutex guards the state, which also goes to a log that keepIn() reads back.
 */
#include "journal/change_journal.h"

#include <algorithm>
#include <ranges>
#include <tuple>
#include <type_traits>

#include "base/text/bytes.h"
#include "base/text/name_tests.h"

namespace zar {
namespace {

// The records by which the journal outlives its process: a letter for the kind, then numbers and texts.
//
//     log.add(recordOf('f', folder.path, last.time));
//     RecordFields fields(record);
//     if (fields.kind() == 'f' && fields(path, time)) …
template <class Value>
void appendField(std::string& record, const Value& value) {
    // A number takes eight bytes whatever its type, the lowest first: 258 becomes 02 01 and six
    // zeros. So the reader needs no types in the record, just the same order of fields.
    if constexpr (std::is_arithmetic_v<Value>) {
        for (int shift = 0; shift < 64; shift += 8)
            record += static_cast<char>(static_cast<std::uint64_t>(value) >> shift);
    } else {
        // The count is one of characters, not bytes: a UTF-16 text of two characters is a 2 and
        // then four bytes.
        appendField(record, value.size());
        record.append(reinterpret_cast<const char*>(value.data()), value.size() * sizeof(value[0]));
    }
}

template <class... Values>
std::string recordOf(char kind, const Values&... values) {
    std::string record(1, kind);
    (appendField(record, values), ...);
    return record;
}

class RecordFields {
public:
    explicit RecordFields(std::string_view record)
        : bytes_({reinterpret_cast<const std::uint8_t*>(record.data()), record.size()}, ByteOrder::little),
          kind_(static_cast<char>(bytes_.u8())) {}

    char kind() const { return kind_; }
    // False when the record does not hold them.
    template <class... Values>
    bool operator()(Values&... values) {
        (take(values), ...);
        // Asked once after all fields. After a failure some of the values may be set and others
        // not, so callers must drop them all.
        return bytes_.ok();
    }

private:
    template <class Value>
    void take(Value& value) {
        const std::uint64_t number = bytes_.u64();
        if constexpr (std::is_arithmetic_v<Value>) {
            value = static_cast<Value>(number);
        } else {
            constexpr std::size_t unit = sizeof(value[0]);
            // Dividing keeps a damaged count from overflowing the product below, or from asking
            // for huge memory: with ten bytes left and two to a character, more than five is
            // refused.
            if (number > bytes_.left() / unit) return bytes_.fail();
            value.resize(number);
            const ByteView text = bytes_.take(number * unit);
            std::copy(text.begin(), text.end(), reinterpret_cast<std::uint8_t*>(value.data()));
        }
    }

    // Must stay declared before kind_, which the constructor reads out of it.
    ByteReader bytes_;
    char kind_;
};

// Beyond it a backup is as quick without the journal.
constexpr std::size_t mostChanges = 1'000'000;

constexpr std::uint32_t recordsVersion = 1;  // another program reads none of them

// Events with the same key become one entry of seen_. The flags of a change are not part of it,
// for take() merges them.
std::string keyOf(const FileChange& change) {
    std::string key;
    key.reserve(16 + change.directory.size() + change.name.size() + change.file.size());
    key.append(reinterpret_cast<const char*>(&change.fileSystem), sizeof change.fileSystem);
    key += change.directory;
    key += '/';
    key += change.name;
    key += '/';
    key += change.file;
    return key;
}

// An owner's server is "NAME#FILE SPACE#RULES": the server, which of its file spaces, and by which rules
// objects are chosen.
std::u16string_view placeOf(const JnlOwner& owner) {
    // Cuts off the rules alone: "SRV#FS#R" gives "SRV#FS". Without any '#' the whole text is the
    // place.
    return std::u16string_view(owner.server).substr(0, owner.server.rfind(u'#'));
}

bool isSamePlace(const JnlOwner& one, const JnlOwner& other) {
    return one.node == other.node && placeOf(one) == placeOf(other);
}

// With what lies below a folder right behind it.
bool comesBefore(const ChangedPath& one, const ChangedPath& other) {
    // The separator sorts before every other character but null. By plain values "C:\a b" would
    // come between "C:\a" and "C:\a\x", as a blank is less than a backslash.
    const auto before = [](char16_t a, char16_t b) { return (a == u'\\' ? 0 : a) < (b == u'\\' ? 0 : b); };
    // The entry with all below comes first, because changes() keeps the first of equal paths.
    if (one.path == other.path) return one.withAllBelow > other.withAllBelow;
    return std::ranges::lexicographical_compare(one.path, other.path, before);
}

}  // namespace

// --- What outlives the process ---

void ChangeJournal::keepIn(const std::string& file, bool sawAll) {
    const std::lock_guard lock(mutex_);
    if (!RecordLog::read(file, [this](std::string_view record) { return takeUp(record); }) || !sawAll)
        loseAll();
    dropOld();
    // The log starts anew with just what still counts, instead of growing from what was read.
    log_ = RecordLog(file);
    keepAll();
}

// Takes one record up into the state. The order matters: 's' clears the folders and numbers before
// it, and 'p' and 'l' belong to the last 'f'.
bool ChangeJournal::takeUp(std::string_view record) {
    RecordFields fields(record);
    switch (fields.kind()) {
        case 's': {  // what follows takes the place of the state before
            const std::uint32_t era = era_;
            std::uint32_t version = 0, lastNumber = 0;
            if (!fields(version, moment_, era_, lastNumber) || version != recordsVersion) return false;
            last_.clear();
            takenUp_ = nullptr;
            watch_.takeOver({}, lastNumber);
            // In the same era the changes read so far still hold, since addState() doesn't repeat
            // them. Another era means that loseAll() had dropped them before this state was
            // written.
            if (era != era_) seen_.clear();
            return true;
        }
        case 'n': {
            ChangeWatch::Numbers numbers = watch_.numbers();
            std::uint64_t id = 0;
            std::uint32_t number = 0;
            if (!fields(id, number)) return false;
            numbers[id] = number;
            watch_.takeOver(std::move(numbers), watch_.lastNumber());
            return true;
        }
        case 'f': {
            Folder folder;
            Last last;
            if (!fields(folder.owner.server, folder.owner.node, folder.path, last.moment, last.time,
                        last.watched.path, last.watched.identity))
                return false;
            // The parts and left paths that follow are added through this pointer; 's' resets it
            // when it clears last_.
            takenUp_ = &(last_[std::move(folder)] = std::move(last));
            return true;
        }
        case 'p': {
            WatchedFolder::Part part;
            if (!takenUp_ || !fields(part.directory, part.fileSystem)) return false;
            takenUp_->watched.parts.push_back(std::move(part));
            return true;
        }
        case 'l': {
            std::u16string path;
            // A path that is there already makes the record invalid: addState() writes them from a
            // set, so none comes twice.
            return takenUp_ && fields(path) && takenUp_->left.insert(path).second;
        }
        case 'c': {
            Seen seen;
            FileChange& change = seen.change;
            if (!fields(seen.moment, change.fileSystem, change.directory, change.name, change.file,
                        change.named, change.contents, change.onlyLinks, change.isDirectory))
                return false;
            // A later record of the same file replaces the earlier one, as keep() writes the
            // merged change in full each time.
            seen_[keyOf(change)] = std::move(seen);
            return true;
        }
        default:
            return false;
    }
}

void ChangeJournal::keepState() {
    addState();
    log_.commit();
}

// Writes all but the changes, in the order that takeUp() needs. The caller commits.
void ChangeJournal::addState() {
    if (!log_.keeps()) return;
    log_.add(recordOf('s', recordsVersion, moment_, era_, watch_.lastNumber()));
    for (const auto& [id, number] : watch_.numbers()) log_.add(recordOf('n', id, number));
    for (const auto& [folder, last] : last_) {
        log_.add(recordOf('f', folder.owner.server, folder.owner.node, folder.path, last.moment, last.time,
                          last.watched.path, last.watched.identity));
        for (const WatchedFolder::Part& part : last.watched.parts)
            log_.add(recordOf('p', part.directory, part.fileSystem));
        for (const std::u16string& path : last.left) log_.add(recordOf('l', path));
    }
}

// The order of the fields must be that of 'c' in takeUp(). Nothing is committed here, so that many
// changes can share one commit.
void ChangeJournal::keep(const Seen& seen) {
    const FileChange& change = seen.change;
    if (log_.keeps())
        log_.add(recordOf('c', seen.moment, change.fileSystem, change.directory, change.name, change.file,
                          change.named, change.contents, change.onlyLinks, change.isDirectory));
}

void ChangeJournal::keepAll() {
    addState();
    for (const auto& [key, seen] : seen_) keep(seen);
    log_.commit();
    // When the log may be written anew: one of 1 MiB can grow to 5 MiB first. The fixed part keeps
    // a small log from being rewritten after a few records.
    longestLog_ = 4 * log_.size() + (1 << 20);
}

// --- What happens ---

void ChangeJournal::collect() {
    const std::lock_guard lock(mutex_);
    collectLocked();
}

// The mutex must be held.
void ChangeJournal::collectLocked() {
    if (!watch_.hasNews()) return;
    const std::uint32_t era = era_;
    log_.begin();
    watch_.read([this](FileChange&& change) { take(std::move(change)); });
    // If loseAll() ran during the reading, the whole state has to follow, with the new era;
    // otherwise the changes already added are enough. Both ways end in a commit.
    era == era_ ? log_.commit() : keepState();
    if (log_.size() <= longestLog_) return;
    log_ = RecordLog(log_.path());
    keepAll();
}

void ChangeJournal::take(FileChange&& change) {
    if (!isWaitedFor()) return;
    // File system 0 is taken as a sign that changes were missed, so no earlier moment can be
    // relied on.
    if (change.fileSystem == 0) return loseAll();
    // The key is made before the change is moved from.
    const auto [known, isNew] = seen_.try_emplace(keyOf(change));
    Seen& seen = known->second;
    if (isNew) {
        if (seen_.size() > mostChanges) return loseAll();
        seen = {std::move(change), moment_};
        return keep(seen);
    }
    const auto facts = [&] {
        const FileChange& all = seen.change;
        return std::tuple(seen.moment, all.named, all.contents, all.isDirectory, all.onlyLinks);
    };
    const auto before = facts();
    // One moment is enough for all who ask: a file changed at 3 and again at 5 is kept with 5,
    // which is later than a last backup at 2 as well as one at 4.
    seen.moment = moment_;
    seen.change.named |= change.named;
    seen.change.contents |= change.contents;
    seen.change.isDirectory |= change.isDirectory;
    // Holds only as long as it held for each of the merged changes, whereas the other flags stay
    // once set.
    seen.change.onlyLinks &= change.onlyLinks;
    // A file written over and over within one moment adds one record to the log, not one for each
    // event.
    if (facts() != before) keep(seen);
}

// Some backup, now or to come, will want to know what happens.
bool ChangeJournal::isWaitedFor() const {
    return std::ranges::any_of(last_, [](const auto& one) { return one.second.moment != 0; }) ||
           std::ranges::any_of(running_, [](const auto& one) { return !one.second.disturbed; });
}

// The folders stay with moment 0, so that the times of their last backups are still known. The new
// era and the disturbed flag keep backups now running from becoming a base in ended().
void ChangeJournal::loseAll() {
    ++era_;
    seen_.clear();
    for (auto& [folder, last] : last_) last.moment = 0;
    for (auto& [moment, running] : running_) running.disturbed = true;
}

ChangeJournal::Mark ChangeJournal::begins(const Folder& folder, std::int64_t time) {
    const std::lock_guard lock(mutex_);
    Mark mark;
    // Watched first: what happens from here on is seen.
    if (auto watched = watchedFolder(watch_, folder.path, true)) mark.watched = std::move(*watched);
    // Must come before the counter is raised, so that what happened until now gets the old moment.
    collectLocked();
    mark.era = era_;
    // If the counter is 7, this backup is 7 and changes from here on get 8. The next backup asks
    // for those above 7, and so sees again what changed while this one ran.
    mark.moment = moment_++;
    // By other rules a backup may take from the server what others have left there.
    const auto disturbs = [&](const Folder& other) {
        return isSamePlace(other.owner, folder.owner) && other.owner != folder.owner &&
               (isWithin(folder.path, other.path) || isWithin(other.path, folder.path));
    };
    std::erase_if(last_, [&](const auto& one) { return disturbs(one.first); });
    Running& running = running_[mark.moment];
    running.folder = folder;
    running.lastBackup = latestOf(folder.owner);
    // This one learns it by the time itself. Once it has ended, that would tell the others nothing.
    if (time != 0 && running.lastBackup != 0 && time != running.lastBackup)
        std::erase_if(last_, [&](const auto& one) {
            return isSamePlace(one.first.owner, folder.owner) && one.first != folder;
        });
    // Listed in the background. The future is shared so that changes() can copy it under the lock
    // and wait for it outside.
    running.writable = std::async(std::launch::async, writableFiles).share();
    for (auto& [moment, other] : running_)
        if (disturbs(other.folder)) running.disturbed = other.disturbed = true;
    keepState();
    return mark;
}

// Null when something may have been missed since.
const ChangeJournal::Last* ChangeJournal::find(const Folder& folder, WatchedFolder& now) const {
    const auto known = last_.find(folder);
    auto watched = watchedFolder(watch_, folder.path, false);
    // Filled also when the answer is null: state() tells by it a folder that isn't watched from
    // one without a usable backup.
    if (watched) now = std::move(*watched);
    const bool isGood =
        known != last_.end() && known->second.moment != 0 && now.continues(known->second.watched);
    return isGood ? &known->second : nullptr;
}

JnlEventCode ChangeJournal::state(const Folder& folder) {
    const std::lock_guard lock(mutex_);
    collectLocked();
    WatchedFolder now;
    if (find(folder, now)) return JnlEventCode::journalValid;
    if (!now.isWatched()) return JnlEventCode::FSNotJournaled;
    return last_.contains(folder) ? JnlEventCode::journalInActive : JnlEventCode::journalInvalidActive;
}

bool ChangeJournal::changes(const Folder& folder, std::vector<ChangedPath>& paths) {
    WatchedFolder now;
    Last last;
    std::vector<FileChange> since;
    std::shared_future<std::vector<WritableFile>> writable;
    {
        const std::lock_guard lock(mutex_);
        collectLocked();
        const Last* const known = find(folder, now);
        if (!known) return false;
        // A copy, since the pointer leads into last_ and is good only under the lock.
        last = *known;
        for (const auto& [key, seen] : seen_)
            if (seen.moment > last.moment) since.push_back(seen.change);
        // What becomes writable after the backup's beginning is for the next one.
        for (const auto& [moment, running] : running_)
            if (running.folder == folder) writable = running.writable;
    }
    // Looking names up takes its time, and others have their own questions.
    paths = changedPaths(now, last.watched, since, writable.valid() ? writable.get() : writableFiles());
    // What the last backup left undone comes again with all below it, whether it has changed or
    // not.
    for (const std::u16string& path : last.left) paths.push_back({path, true});
    for (ChangedPath& change : paths)
        if (change.path.ends_with(u'\\')) change.path.pop_back();  // the root of a drive

    std::ranges::sort(paths, comesBefore);
    const auto twice = std::ranges::unique(paths, {}, &ChangedPath::path);
    paths.erase(twice.begin(), twice.end());
    return true;
}

// Makes this backup the base for the next one, with the moment of its beginning. It must come
// before release(), which removes the entry looked up here.
void ChangeJournal::ended(const Folder& folder, const Mark& mark, std::set<std::u16string> left,
                          std::int64_t time) {
    const std::lock_guard lock(mutex_);
    const auto running = running_.find(mark.moment);
    // Without a sure base the folder's earlier entry stays as it is, and so does its time.
    if (running == running_.end() || running->second.disturbed || mark.era != era_) return;
    // Of one that can't be watched the time alone counts: the others' backups know it again.
    if (mark.watched.isWatched())
        last_[folder] = {mark.moment, mark.watched, std::move(left), time};
    else
        last_[folder] = {0, {}, {}, time};
    keepState();
}

void ChangeJournal::lost(const JnlOwner& owner, const std::u16string& path) {
    // Here the owner's server is the bare name. The '#' behind it keeps "SRV" from matching
    // "SRV2#FS#R".
    const auto has = [&](const Folder& folder) {
        return folder.owner.node == owner.node && folder.owner.server.starts_with(owner.server + u'#') &&
               isWithin(path, folder.path);
    };
    const std::lock_guard lock(mutex_);
    // A running backup would replace the folder's entry in ended(), with its own list of left
    // paths, and the path added below would be gone.
    for (auto& [moment, running] : running_) running.disturbed |= has(running.folder);
    for (auto& [folder, last] : last_)
        if (has(folder)) last.left.insert(path);
    keepState();
}

std::int64_t ChangeJournal::latestOf(const JnlOwner& owner) const {
    std::int64_t latest = 0;
    for (const auto& [folder, last] : last_)
        if (isSamePlace(folder.owner, owner)) latest = std::max(latest, last.time);
    return latest;
}

std::int64_t ChangeJournal::lastBackup(const Folder& folder) {
    const std::lock_guard lock(mutex_);
    std::int64_t latest = latestOf(folder.owner);
    // While the folder's backup runs, the time noted at its beginning counts, even if another
    // backup to the same place has ended since.
    for (const auto& [moment, running] : running_)
        if (running.folder == folder) latest = running.lastBackup;
    return latest;
}

// For each begins(), also when the backup failed and ended() was not called. Until then the entry
// holds back dropOld(). Nothing is logged, as keepIn() drops old changes again after reading.
void ChangeJournal::release(const Mark& mark) {
    const std::lock_guard lock(mutex_);
    running_.erase(mark.moment);
    dropOld();
}

void ChangeJournal::forget(const Folder& folder) {
    const std::lock_guard lock(mutex_);
    std::erase_if(last_, [&](const auto& one) { return one.first == folder; });
    dropOld();
    keepState();
}

void ChangeJournal::forgetServer(const JnlOwner& owner) {
    const std::lock_guard lock(mutex_);
    // Disturbed, so that their ended() can't bring back an entry erased below.
    for (auto& [moment, running] : running_) running.disturbed |= running.folder.owner.node == owner.node;
    std::erase_if(last_, [&](const auto& one) {
        return one.first.owner.node == owner.node && one.first.owner.server.starts_with(owner.server + u'#');
    });
    dropOld();
    keepState();
}

// Changes that no backup to come will ask for.
void ChangeJournal::dropOld() {
    // The first running backup has the lowest moment. With none running and no usable last backup
    // the counter itself is the limit, and all changes go.
    std::uint64_t oldest = running_.empty() ? moment_ : running_.begin()->first;
    for (const auto& [folder, last] : last_)
        if (last.moment != 0) oldest = std::min(oldest, last.moment);
    // Equal ones go too, because changes() asks for later ones only: with a last backup at 5 and
    // one running at 8, those up to 5 go and 6 stays.
    std::erase_if(seen_, [&](const auto& one) { return one.second.moment <= oldest; });
}

}  // namespace zar
