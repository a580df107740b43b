#include "platform/snapshots/sqlite_writer.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <mutex>
#include <set>
#include <shared_mutex>
#include <thread>
#include <utility>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/files/object_ref.h"
#include "platform/files/whole_copy.h"
#include "platform/security/token.h"
#include "platform/snapshots/open_files.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr auto betweenTries = 100us;  // SQLite's own waiting starves beside a busy writer
constexpr auto patience = 300ms;      // who has a lock for longer keeps it: locking_mode=EXCLUSIVE
constexpr auto settled = 20ms;        // the clock of files is coarser than that of programs
constexpr off_t large = 256 << 20;    // copied in less than a second, whatever the disk

constexpr char magic[16] = "SQLite format 3";

enum class Journal { none, rollback, wal };

// What kind of database a file is. Not for files that this process has open: see openFiles.
Journal journalOf(const std::string& file) {
    const Descriptor opened(::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK));
    std::array<BYTE, 20> header{};
    DWORD count = 0;
    const std::uint64_t start = 0;
    const bool database = opened.open() && opened.read(header, count, &start) && count == header.size() &&
                          std::memcmp(header.data(), magic, sizeof magic) == 0;
    if (!database) return Journal::none;
    return header[18] == 2 ? Journal::wal : Journal::rollback;
}

// A database whose lock this process holds may not be opened and closed beside that: the lock would
// go. Who only looks at one asks here, and has closed it before somebody else begins to hold it.
class HeldDatabases {
public:
    using Id = std::pair<dev_t, ino_t>;

    static Id idOf(const std::string& file) {
        struct stat facts;
        return stat(file.c_str(), &facts) == 0 ? Id(facts.st_dev, facts.st_ino) : Id();
    }
    void add(const Id& id) {
        const std::lock_guard lock(mutex_);
        held_.insert(id);
    }
    void remove(const Id& id) {
        const std::lock_guard lock(mutex_);
        held_.erase(held_.find(id));
    }
    // The answer of `look`, or true for one that is held.
    template <class Look>
    bool isHeldOr(const std::string& file, Look look) {
        const std::shared_lock lock(mutex_);  // many may look at the same time
        return (!held_.empty() && held_.contains(idOf(file))) || look();
    }

private:
    std::shared_mutex mutex_;
    std::multiset<Id> held_;
};
HeldDatabases& heldDatabases() {
    static auto* const instance = new HeldDatabases;
    return *instance;
}

// SQLite finishes what a journal says: it writes, and deletes files that are named there. So it does that as
// whoever owns the database; for one of root's that others could put a journal beside, as one of them.
struct Opener {
    uid_t user = 0;
    gid_t group = 0;

    static Opener of(const std::string& file) {
        constexpr Opener nobody{65534, 65534};
        struct stat facts {};
        if (lstat(file.c_str(), &facts) != 0) return nobody;
        if (facts.st_uid != 0) return {facts.st_uid, facts.st_gid};
        const std::filesystem::path folder = std::filesystem::path(file).parent_path();
        for (std::filesystem::path one = folder;; one = one.parent_path()) {
            if (lstat(one.c_str(), &facts) != 0) return nobody;
            if (facts.st_uid != 0) return {facts.st_uid, facts.st_gid};
            const bool isOpen = facts.st_mode & S_IWOTH || (facts.st_mode & S_IWGRP && facts.st_gid != 0);
            const bool onlyAdds = facts.st_mode & S_ISVTX && one != folder;
            if (isOpen && !onlyAdds) return nobody;
            if (!one.has_relative_path()) return {};
        }
    }
};

// A reader's transaction. It ends when a descriptor of the database is closed in this process: so
// the database is the last of its files that is copied.
class Reading : public Writer::Hold {
public:
    explicit Reading(const std::string& file) : id_(HeldDatabases::idOf(file)), opener_(Opener::of(file)) {
        heldDatabases().add(id_);
    }
    ~Reading() override {
        if (const FilesOfUser files(opener_.user, opener_.group); files.isUser()) sqlite3_close_v2(database_);
        heldDatabases().remove(id_);
    }

    // SQLITE_OK, SQLITE_BUSY, or why there can't be one.
    int begin(const std::string& file, Writer::Deadline until) {
        const FilesOfUser files(opener_.user, opener_.group);
        if (!files.isUser()) return SQLITE_PERM;
        int code =
            sqlite3_open_v2(file.c_str(), &database_,
                            SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_NOFOLLOW, nullptr);
        if (code == SQLITE_OK) code = run("BEGIN");
        // The lock comes with the first read; this one reads no schema.
        while (code == SQLITE_OK && (code = run("PRAGMA schema_version")) == SQLITE_BUSY) {
            if (std::chrono::steady_clock::now() >= until) return SQLITE_BUSY;
            std::this_thread::sleep_for(betweenTries);
            code = SQLITE_OK;
        }
        return code;
    }

private:
    int run(const char* statement) {
        return sqlite3_exec(database_, statement, nullptr, nullptr, nullptr) & 0xFF;
    }

    const HeldDatabases::Id id_;
    const Opener opener_;
    sqlite3* database_ = nullptr;
};

struct State {
    off_t size = -1;
    timespec written = {};

    static State of(const std::string& file) {
        struct stat facts;
        return stat(file.c_str(), &facts) == 0 ? State{facts.st_size, facts.st_mtim} : State{};
    }
    friend bool operator==(const State& a, const State& b) {
        return a.size == b.size && a.written.tv_sec == b.written.tv_sec &&
               a.written.tv_nsec == b.written.tv_nsec;
    }
};

// The copies of one database in a directory.
class Copying {
public:
    Copying(const std::string& database, const std::string& directory, std::vector<Copied>& copies)
        : database_(database), directory_(directory), copies_(copies) {}

    DWORD file(const char* end) {
        const std::string from = database_ + end, to = name(end);
        const int failed = copyWithAll(from.c_str(), to.c_str());
        if (failed == ENOENT && *end) return nothing(end);
        if (failed) return errorFromErrno(failed);
        struct stat one, other;  // it shall not look as if the file had changed hands
        if (stat(from.c_str(), &one) != 0 || stat(to.c_str(), &other) != 0 || one.st_uid != other.st_uid ||
            one.st_gid != other.st_gid)
            return ERROR_ACCESS_DENIED;
        copies_.push_back({from, to});
        return 0;
    }

    // An empty file replaces a stale one that a restore finds beside the database.
    DWORD nothing(const char* end) {
        const std::string to = name(end);
        const Descriptor made(::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
        struct stat facts;
        if (!made.open() || stat(database_.c_str(), &facts) != 0) return errorFromErrno(errno);
        const ObjectRef object(made.number(), false);
        const timespec times[2] = {facts.st_atim, facts.st_mtim};
        if (object.setOwner(facts.st_uid, facts.st_gid) != 0 || object.setMode(facts.st_mode & 07777) != 0 ||
            object.setTimes(times) != 0)
            return errorFromErrno(errno);
        copies_.push_back({database_ + end, to});
        return 0;
    }

    void hide(const char* end) { copies_.push_back({database_ + end, ""}); }

    // Makes a copy that is older than the database like it, page by page.
    DWORD refresh() {
        const Descriptor from(::open(database_.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
        const Descriptor to(::open(name("").c_str(), O_RDWR | O_CLOEXEC));
        struct stat facts;
        if (!from.open() || !to.open() || fstat(from.number(), &facts) != 0 ||
            ftruncate(to.number(), facts.st_size) != 0)
            return errorFromErrno(errno);
        const auto size = static_cast<std::size_t>(facts.st_size);
        void* const now = mmap(nullptr, size, PROT_READ, MAP_SHARED, from.number(), 0);
        void* const then = mmap(nullptr, size, PROT_READ, MAP_SHARED, to.number(), 0);
        DWORD error = now == MAP_FAILED || then == MAP_FAILED ? ERROR_NOT_ENOUGH_MEMORY : 0;
        constexpr std::size_t step = 65536;
        for (std::size_t at = 0; !error && at < size; at += step) {
            const std::size_t part = std::min(step, size - at);
            const BYTE* const wanted = static_cast<const BYTE*>(now) + at;
            if (std::memcmp(wanted, static_cast<const BYTE*>(then) + at, part) == 0) continue;
            DWORD written = 0;
            const std::uint64_t place = at;
            if (!to.write({wanted, part}, written, &place)) error = GetLastError();
        }
        if (now != MAP_FAILED) munmap(now, size);
        if (then != MAP_FAILED) munmap(then, size);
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
};

// Files of somebody who never lets go of them: good when nobody wrote while they were copied.
DWORD copyQuiet(Copying& copying, const std::string& database) {
    const std::array<std::string, 3> files = {database, database + "-wal", database + "-journal"};
    std::array<State, 3> before;
    std::ranges::transform(files, before.begin(), State::of);
    std::this_thread::sleep_for(settled);
    DWORD error = copying.file("-journal");
    if (!error) error = copying.file("-wal");
    if (!error) error = copying.file("");
    for (std::size_t i = 0; i < files.size() && !error; ++i)
        if (!(State::of(files[i]) == before[i])) error = ERROR_BUSY;
    return error;
}

// Who reads a file is told when somebody opens it to write: that is refused while somebody has.
bool isOpenToWrite(const Descriptor& file) {
    // The system would tell by a signal that ends programs. This one is ignored.
    fcntl(file.number(), F_SETSIG, SIGURG);
    if (fcntl(file.number(), F_SETLEASE, F_RDLCK) != 0) return true;
    fcntl(file.number(), F_SETLEASE, F_UNLCK);
    return false;
}

}  // namespace

std::string databaseOf(std::string_view file) {
    for (const std::string_view end : {"-wal", "-journal"})
        if (file.ends_with(end)) file.remove_suffix(end.size());
    return std::string(file);
}

bool isDatabaseInUse(const char* file) {
    // A journal comes and goes with its database, and says little by itself.
    const std::string database = databaseOf(file);
    return heldDatabases().isHeldOr(database, [&] {
        const Descriptor opened(::open(database.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK));
        char start[sizeof magic] = {};
        return opened.open() && pread(opened.number(), start, sizeof start, 0) == sizeof start &&
               std::memcmp(start, magic, sizeof magic) == 0 && isOpenToWrite(opened);
    });
}

std::vector<Component> SqliteWriter::components(const Wanted& wanted) {
    std::vector<Component> found;
    for (const std::string& file : openFiles(wanted))
        if (heldDatabases().isHeldOr(file, [&] { return journalOf(file) != Journal::none; })) {
            const std::filesystem::path path(file);
            const std::string folder = path.parent_path();
            found.push_back({.name = path.filename(),
                             .files = {file},
                             .recovers = true,
                             .path = folder.substr(1),
                             .caption = "in " + folder});
        }
    return found;
}

std::unique_ptr<Writer::Hold> SqliteWriter::hold(const Component& component, Deadline until) {
    auto reading = std::make_unique<Reading>(component.files.front());
    const Deadline soon = std::min(until, std::chrono::steady_clock::now() + patience);
    if (reading->begin(component.files.front(), soon) != SQLITE_OK) return nullptr;
    return reading;
}

DWORD SqliteWriter::copy(const Component& component, const std::string& directory, Deadline until,
                         std::vector<Copied>& copies) {
    static std::mutex oneAtATime;  // another copy of the same database would take its lock away
    const std::lock_guard lock(oneAtATime);
    const std::string& database = component.files.front();
    Copying copying(database, directory, copies);
    const Journal journal = journalOf(database);
    // Who writes to a rollback journal waits meanwhile: a large one is copied before, and then only
    // what has changed.
    const State before = State::of(database);
    bool early = journal == Journal::rollback && before.size > large;
    if (early)
        if (const DWORD error = copying.file("")) return error;

    DWORD error = ERROR_BUSY;
    while (error == ERROR_BUSY) {
        if (const auto still = hold(component, until)) {
            error = journal == Journal::wal ? copying.file("-wal") : copying.nothing("-journal");
            if (!error && !early) error = copying.file("");
            if (!error && early && !(State::of(database) == before)) error = copying.refresh();
            break;
        }
        copying.undo();
        early = false;
        error = copyQuiet(copying, database);
        if (error == ERROR_BUSY) copying.undo();
        if (std::chrono::steady_clock::now() >= until) break;
    }
    copying.hide("-shm");
    return error;
}

}  // namespace zar
