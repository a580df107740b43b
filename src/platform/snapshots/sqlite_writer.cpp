#include "platform/snapshots/sqlite_writer.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <set>
#include <thread>

#include "platform/errors.h"
#include "platform/files/data_copy.h"
#include "platform/files/descriptor.h"
#include "platform/files/mappings.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/programs_now.h"
#include "platform/snapshots/their_files.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr auto betweenTries = 100us;  // SQLite's own waiting starves beside a busy writer
constexpr auto patience = 300ms;      // who has a lock for longer keeps it: locking_mode=EXCLUSIVE
constexpr auto settled = 20ms;        // the clock of files is coarser than that of programs
constexpr off_t large = 256 << 20;    // copied in less than a second, whatever the disk

constexpr char magic[16] = "SQLite format 3";

// What SQLite's users lock to keep each other off, part of its file formats: single bytes of the database,
// and of the index of its log.
namespace lockByte {
constexpr off_t pending = 0x40000000, reserved = pending + 1, shared = pending + 2,
                afterShared = shared + 510;
constexpr off_t checkpoint = 121, aReader = 124, anybody = 128;
}  // namespace lockByte

// That is no use of the file, so it leaves the access time alone, where the file is ours.
Descriptor openToRead(const LinuxPath& path) {
    constexpr int how = O_RDONLY | O_NONBLOCK;
    const int opened = path.openToCopy(how | O_NOATIME);
    return Descriptor(opened >= 0 || errno != EPERM ? opened : path.openToCopy(how));
}

Descriptor openToRead(const std::string& file) {
    return openToRead(LinuxPath(file, Folder::Links::refuse));
}

bool isFile(const Descriptor& found) {
    struct stat facts;
    return found.open() && fstat(found.number(), &facts) == 0 && S_ISREG(facts.st_mode);
}

enum class Journal { none, rollback, wal };

// What kind of database a file is.
Journal journalOf(const Descriptor& opened) {
    std::array<BYTE, 20> header{};
    DWORD count = 0;
    const std::uint64_t start = 0;
    const bool database = opened.open() && opened.read(header, count, &start) && count == header.size() &&
                          std::memcmp(header.data(), magic, sizeof magic) == 0;
    if (!database) return Journal::none;
    return header[18] == 2 ? Journal::wal : Journal::rollback;
}

// A lock among readers, as SQLite's are. It belongs to the descriptor: nothing else that this process does
// with the file ends it.
bool share(const Descriptor& file, off_t from, off_t end) {
    struct flock lock {};
    lock.l_type = F_RDLCK;
    lock.l_start = from;
    lock.l_len = end - from;
    return fcntl(file.number(), F_OFD_SETLK, &lock) == 0;
}

// F_RDLCK, which whoever may read the file can have; F_WRLCK, for which he must be able to write; or F_UNLCK.
short lockOfOthers(const Descriptor& file, off_t byte) {
    struct flock lock {};
    lock.l_type = F_WRLCK;
    lock.l_start = byte;
    lock.l_len = 1;
    return fcntl(file.number(), F_OFD_GETLK, &lock) == 0 ? lock.l_type : short{F_UNLCK};
}

// Keeps the database's file as it is, and its log from being begun anew. SQLite itself would change both: a
// reader that ends last takes the log in, and the first one plays a journal back. This one only has locks.
class Reading : public Writer::Hold {
public:
    bool begin(const std::string& file, Writer::Deadline until) {
        until = std::min(until, std::chrono::steady_clock::now() + patience);
        const auto insist = [&](auto take) {
            while (!take()) {
                if (std::chrono::steady_clock::now() >= until) return false;
                std::this_thread::sleep_for(betweenTries);
            }
            return true;
        };
        database_ = openToRead(file);
        if (!database_.open() || !insist([&] {
                return share(database_, lockByte::pending, lockByte::pending + 1) &&
                       share(database_, lockByte::shared, lockByte::afterShared);
            }))
            return false;
        journal_ = journalOf(database_);
        if (journal_ != Journal::wal) return journal_ == Journal::rollback;
        // Who comes first makes the index anew, and needs it for himself.
        index_ = openToRead(file + "-shm");
        return index_.open() && lockOfOthers(index_, lockByte::anybody) != F_UNLCK && insist([&] {
                   return share(index_, lockByte::anybody, lockByte::anybody + 1) &&
                          share(index_, lockByte::aReader, lockByte::aReader + 1) &&
                          share(index_, lockByte::checkpoint, lockByte::checkpoint + 1);
               });
    }

    Journal journal() const { return journal_; }
    // The journal is of a transaction that has not reached the database yet. Else it is of one that was
    // killed.
    bool isJournalInUse() const { return lockOfOthers(database_, lockByte::reserved) == F_WRLCK; }

private:
    Descriptor database_, index_;
    Journal journal_ = Journal::none;
};

struct State {
    off_t size = -1;
    timespec written = {};

    static State of(const std::string& file) {
        struct stat facts;
        return lstat(file.c_str(), &facts) == 0 ? State{facts.st_size, facts.st_mtim} : State{};
    }
    friend bool operator==(const State& a, const State& b) {
        return a.size == b.size && a.written.tv_sec == b.written.tv_sec &&
               a.written.tv_nsec == b.written.tv_nsec;
    }
};

// Web pages and scripts have one open for a moment, again and again: who looks in between sees nobody.
bool isWorkedWith(const std::string& database) {
    constexpr std::time_t hour = 3600;
    return std::ranges::any_of(std::array{"", "-wal", "-journal"}, [&](const char* end) {
        return State::of(database + end).written.tv_sec > std::time(nullptr) - hour;
    });
}

// The copies of one database in a directory.
class Copying {
public:
    Copying(const std::string& database, const std::string& directory, std::vector<Copied>& copies)
        : database_(database), directory_(directory), copies_(copies) {}

    DWORD file(const char* end) {
        const std::string from = database_ + end, to = name(end);
        const LinuxPath path(from, Folder::Links::refuse);
        Descriptor source = openToRead(path);
        if (!source.open() && errno == ENOENT && *end) return hide(end);
        if (!source.open()) return whyNotReached();
        if (const int failed = copyWithAll(source, to.c_str())) return errorFromErrno(failed);
        struct stat folder, one, other;  // it shall not look as if the file had changed hands
        if (fstat(path.folder(), &folder) != 0 || fstat(source.number(), &one) != 0 ||
            stat(to.c_str(), &other) != 0 || one.st_uid != other.st_uid || one.st_gid != other.st_gid)
            return ERROR_ACCESS_DENIED;
        copies_.push_back({from, to, folder.st_ino});
        if (!*end) copied_ = std::move(source);
        return 0;
    }

    // What SQLite works with beside the database. Others may have something of theirs under such a name: that
    // stays what it is.
    DWORD log(const char* end, bool isWorthNothing = false) {
        const std::string at = database_ + end;
        struct stat there, own;
        if (lstat(at.c_str(), &there) != 0) return file(end);
        if (stat(database_.c_str(), &own) != 0) return errorFromErrno(errno);
        const SqliteFile kind = sqliteFileAt(at.c_str());
        const bool isTheirs = S_ISREG(there.st_mode) && there.st_uid == own.st_uid;
        const bool isLog = kind != SqliteFile::none && kind != SqliteFile::database;
        if (!isLog && !isTheirs) return 0;
        return isWorthNothing && isTheirs && kind == SqliteFile::log ? hide(end) : file(end);
    }

    // Nothing is there, also when the database's program makes it before the backup comes by.
    DWORD hide(const char* end) {
        copies_.push_back({database_ + end, ""});
        return 0;
    }

    // Makes a copy that is older than the database like it, page by page. Somebody else's file may have its
    // name by now.
    DWORD refresh() {
        const Descriptor now = openToRead(database_), to(::open(name("").c_str(), O_RDWR | O_CLOEXEC));
        const Descriptor& from = copied_;
        struct stat facts, its;
        if (!now.open() || !to.open() || fstat(from.number(), &facts) != 0 ||
            fstat(now.number(), &its) != 0 || ftruncate(to.number(), facts.st_size) != 0)
            return errorFromErrno(errno);
        if (facts.st_dev != its.st_dev || facts.st_ino != its.st_ino) return ERROR_BUSY;
        // Read, not mapped: its owner may cut it short meanwhile, which would end this process.
        std::vector<BYTE> live(1 << 20), then(live.size());
        const auto size = static_cast<std::uint64_t>(facts.st_size);
        DWORD error = 0, count = 1, old = 0, written = 0;
        for (std::uint64_t at = 0; !error && count > 0; at += count) {
            at = std::min(nextData(from, at), nextData(to, at));
            if (at >= size) break;
            const bool good =
                from.read(live, count, &at) && to.read(std::span(then).first(count), old, &at) &&
                (std::equal(live.begin(), live.begin() + count, then.begin(), then.begin() + old) ||
                 to.write(std::span(live).first(count), written, &at));
            if (!good) error = GetLastError();
        }
        const timespec times[2] = {facts.st_atim, facts.st_mtim};
        if (!error && futimens(to.number(), times) != 0) error = errorFromErrno(errno);
        return error;
    }

    void undo() {
        for (const char* end : {"", "-wal", "-journal"}) unlink(name(end).c_str());
        copies_.clear();
    }

private:
    std::string name(const char* end) const { return directory_ + "/database" + end; }

    const std::string& database_;
    const std::string& directory_;
    std::vector<Copied>& copies_;
    Descriptor copied_;  // the database
};

// Files of somebody who never lets go of them: good when nobody wrote while they were copied.
DWORD copyQuiet(Copying& copying, const std::string& database) {
    const std::array<std::string, 3> files = {database, database + "-wal", database + "-journal"};
    std::array<State, 3> before;
    std::ranges::transform(files, before.begin(), State::of);
    std::this_thread::sleep_for(settled);
    DWORD error = copying.log("-journal");
    if (!error) error = copying.log("-wal");
    if (!error) error = copying.file("");
    for (std::size_t i = 0; i < files.size() && !error; ++i)
        if (!(State::of(files[i]) == before[i])) error = ERROR_BUSY;
    return error;
}

}  // namespace

std::string databaseOf(std::string_view file) {
    for (const std::string_view end : {"-wal", "-journal"})
        if (file.ends_with(end)) file.remove_suffix(end.size());
    return std::string(file);
}

SqliteFile sqliteFileOf(std::span<const std::uint8_t> start) {
    if (start.empty()) return SqliteFile::empty;
    const auto begins = [&](std::string_view with) {
        return start.size() >= with.size() && std::memcmp(start.data(), with.data(), with.size()) == 0;
    };
    if (begins({magic, sizeof magic})) return SqliteFile::database;
    using namespace std::string_view_literals;
    const bool isLog = begins("\x37\x7f\x06\x82"sv) || begins("\x37\x7f\x06\x83"sv) ||  // "-wal"
                       begins("\xd9\xd5\x05\xf9\x20\xa1\x63\xd7"sv) ||                  // "-journal"
                       begins("\x18\xe2\x2d\x00\x00\x00\x00\x00"sv);                    // "-shm"
    return isLog ? SqliteFile::log : SqliteFile::none;
}

SqliteFile sqliteFileAt(const char* file) {
    const Descriptor opened = openToRead(file);
    struct stat facts;
    std::array<std::uint8_t, sizeof magic> start{};
    if (!opened.open() || fstat(opened.number(), &facts) != 0 || !S_ISREG(facts.st_mode))
        return SqliteFile::none;
    const ssize_t count = pread(opened.number(), start.data(), start.size(), 0);
    return count < 0 ? SqliteFile::none
                     : sqliteFileOf(std::span(start).first(static_cast<std::size_t>(count)));
}

bool mayBeSqlite(SqliteFile kind, const char* file) {
    errno = 0;
    const SqliteFile found = sqliteFileAt(file);
    return found == kind || (found == SqliteFile::none && lacksFiles(errno));
}

bool isDatabaseInUse(const char* file) {
    // A journal comes and goes with its database, and says little by itself.
    const std::string database = databaseOf(file);
    const Descriptor opened = openToRead(database);
    return journalOf(opened) != Journal::none && (whyNoLease(opened.number()) != 0 || isWorkedWith(database));
}

bool isDatabaseOpen(const char* file) {
    const Descriptor opened = openToRead(file);
    return journalOf(opened) != Journal::none && whyNoLease(opened.number()) == EAGAIN;
}

std::vector<std::string> databasesAtWork(const std::vector<std::string>& places) {
    Wanted wanted;
    wanted.folders = places;
    std::vector<std::string> found = foldersOfRunningDatabases(*wanted.programs);
    std::erase_if(found, [&](const std::string& folder) { return !wanted.includes(folder); });
    std::set<std::string> files;
    for (const std::string& file : openFiles(wanted)) files.insert(databaseOf(file));
    // Of programs that only their owner can look at, the file itself tells.
    for (const std::string& place : places)
        if (isFile(lookFor(place))) files.insert(databaseOf(place));
    std::ranges::copy_if(files, std::back_inserter(found),
                         [](const std::string& file) { return isDatabaseOpen(file.c_str()); });
    return found;
}

std::vector<std::string> SqliteWriter::endsOfCompanions(const std::string& file) const {
    if (databaseOf(file) != file) return {};
    std::vector<std::string> ends = {"-wal", "-shm", "-journal"};
    struct stat own {};
    const bool isThere = lstat(file.c_str(), &own) == 0;
    std::erase_if(ends, [&](const std::string& end) {
        const std::string at = file + end;
        struct stat other;
        if (lstat(at.c_str(), &other) != 0) return false;
        const SqliteFile kind = sqliteFileAt(at.c_str());
        const bool isTheirs = isThere && other.st_uid == own.st_uid;
        return kind == SqliteFile::none || kind == SqliteFile::database ||
               (kind == SqliteFile::empty && !isTheirs);
    });
    return ends;
}

std::vector<Component> SqliteWriter::components(const Wanted& wanted) {
    std::vector<Component> found;
    std::set<std::string> databases;  // also when only a journal is wanted
    for (const std::string& file : openFiles(wanted)) databases.insert(databaseOf(file));
    for (const std::string& file : wanted.folders)
        if (isFile(lookFor(file)) &&
            (wanted.isReplaced ? isDatabaseOpen(databaseOf(file).c_str()) : isDatabaseInUse(file.c_str())))
            databases.insert(databaseOf(file));
    for (const std::string& file : databases)
        if (const Journal journal = journalOf(openToRead(file)); journal != Journal::none) {
            const std::filesystem::path path(file);
            const std::string folder = path.parent_path(), log = file + "-wal";
            // The last changes are in the log alone.
            const bool hasLog = journal == Journal::wal && sqliteFileAt(log.c_str()) != SqliteFile::none;
            found.push_back({.name = path.filename(),
                             .files = hasLog ? std::vector{file, log} : std::vector{file},
                             .recovers = true,
                             .path = folder.substr(1),
                             .caption = "in " + folder});
        }
    return found;
}

std::unique_ptr<Writer::Hold> SqliteWriter::hold(const Component& component, Deadline until) {
    auto reading = std::make_unique<Reading>();
    return reading->begin(component.files.front(), until) ? std::move(reading) : nullptr;
}

DWORD SqliteWriter::copy(const Component& component, const std::string& directory, Deadline until,
                         std::vector<Copied>& copies, const std::stop_token& stop) {
    const std::string& database = component.files.front();
    Copying copying(database, directory, copies);
    // Who writes to a rollback journal waits meanwhile: a large one is copied before, and then only
    // what has changed.
    const State before = State::of(database);
    bool early = before.size > large && journalOf(openToRead(database)) == Journal::rollback;
    if (early)
        if (const DWORD error = copying.file("")) return error;

    DWORD error = ERROR_BUSY;
    while (error == ERROR_BUSY) {
        Reading still;
        if (still.begin(database, until)) {
            error = still.journal() == Journal::wal ? copying.log("-wal")
                                                    : copying.log("-journal", still.isJournalInUse());
            if (!error && !early) error = copying.file("");
            if (!error && early && !(State::of(database) == before)) error = copying.refresh();
            break;
        }
        copying.undo();
        early = false;
        error = copyQuiet(copying, database);
        if (error == ERROR_BUSY) copying.undo();
        if (stop.stop_requested() || std::chrono::steady_clock::now() >= until) break;
    }
    return error ? error : copying.log("-shm", true);
}

}  // namespace zar
