#include "platform/snapshots/restore_record.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "platform/errors.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view phases[] = {"moving", "coming", "complete"};

DWORD errorOf(const std::error_code& error) {
    return error ? errorFromErrno(error.value()) : 0;
}

std::string recordsFolder() {
    const Machine* const machine = current<Machine>();
    return machine ? machine->file("restores") : "/dev/null/restores";
}

bool isThere(const fs::path& path) {
    std::error_code error;
    return fs::exists(fs::symlink_status(path, error));
}

std::string newId() {
    std::uint64_t number = 0;
    char text[17];
    if (getrandom(&number, sizeof number, 0) < 0) return {};
    std::snprintf(text, sizeof text, "%016llx", static_cast<unsigned long long>(number));
    return text;
}

std::string folderOf(const RestoreRecord::Place& place) {
    return place.isFolder ? place.path : fs::path(place.path).parent_path().string();
}

// All that a folder has besides what lies aside in it, and the snapshots of its file system.
std::vector<std::string> othersIn(const fs::path& folder, const fs::path& aside, std::error_code& error) {
    std::vector<std::string> names = namesIn(folder, error);
    std::erase_if(names, [&](const std::string& name) {
        return name == aside.filename() || name == snapshotStore.substr(1);
    });
    return names;
}

// As much as can be moved; the first failure is the answer.
DWORD moveAll(const fs::path& from, const fs::path& to, const fs::path& aside) {
    std::error_code first;
    for (const std::string& name : othersIn(from, aside, first)) {
        std::error_code error;
        fs::rename(from / name, to / name, error);
        if (!first) first = error;
    }
    return errorOf(first);
}

DWORD makeFolders(const fs::path& folder, std::string& made) {
    fs::path missing;
    for (fs::path one = folder; !one.empty() && one != one.parent_path() && !isThere(one);
         one = one.parent_path())
        missing = one;
    std::error_code error;
    if (!missing.empty()) fs::create_directories(folder, error);
    if (!error && !missing.empty()) made = missing;
    return errorOf(error);
}

}  // namespace

RestoreRecord RestoreRecord::begin(std::string writer, std::vector<Place> places) {
    return {newId(), std::move(writer), Phase::moving, std::move(places), {}};
}

std::vector<RestoreRecord> RestoreRecord::all() {
    std::vector<RestoreRecord> found;
    std::error_code none;
    for (const std::string& id : namesIn(recordsFolder(), none)) {
        std::string text;
        if (readWholeFile(recordsFolder() + "/" + id, text) != 0) continue;
        RestoreRecord record;
        record.id = id;
        for (const TextPart& part : readText(text, {"place", "component"})) {
            if (part.values().empty()) continue;
            const std::string& kind = part.values().front().word;
            if (kind == "place")
                record.places.push_back(
                    {std::string(part.get("place")), part.get("kind") != "file",
                     std::string(part.get("made")),
                     std::strtoull(std::string(part.get("number")).c_str(), nullptr, 10)});
            else if (kind == "component")
                record.stopped.push_back(readText(part.get("component"), {}).front());
            if (kind != "writer") continue;
            record.writer = part.get("writer");
            const auto phase = std::ranges::find(phases, part.get("phase"));
            record.phase = static_cast<Phase>(phase == std::end(phases) ? 0 : phase - std::begin(phases));
        }
        if (!record.places.empty()) found.push_back(std::move(record));
    }
    return found;
}

bool RestoreRecord::isThere() const {
    return zar::isThere(recordsFolder() + "/" + id);
}

bool RestoreRecord::isReachable() const {
    return std::ranges::all_of(places, [](const Place& place) {
        struct stat facts;
        return stat(folderOf(place).c_str(), &facts) == 0 && facts.st_ino == place.number;
    });
}

DWORD RestoreRecord::write(Phase next) {
    for (const Place& place : places) {
        const Descriptor folder(::open(folderOf(place).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (folder.open() && syncfs(folder.number()) != 0) return errorFromErrno(errno);
    }
    TextPart head;
    head.set("writer", writer);
    head.set("phase", phases[static_cast<std::size_t>(next)]);
    std::string text = head.text();
    for (const Place& place : places) {
        TextPart part;
        part.set("place", place.path);
        part.set("kind", place.isFolder ? "folder" : "file");
        part.set("made", place.made);
        part.set("number", std::to_string(place.number));
        text += part.text();
    }
    for (const TextPart& component : stopped) {
        TextPart part;
        part.set("component", component.text());
        text += part.text();
    }
    std::error_code error;
    fs::create_directories(recordsFolder(), error);
    const DWORD failed = replaceFile(recordsFolder() + "/" + id, text, 0600);
    if (failed == 0) phase = next;
    return failed;
}

void RestoreRecord::forget() const {
    std::error_code error;
    fs::remove(recordsFolder() + "/" + id, error);
}

std::string RestoreRecord::asideOf(const Place& place) const {
    return place.path + (place.isFolder ? "/" : "") + ".zar-before-restore." + id;
}

bool RestoreRecord::hasAnythingAside() const {
    return std::ranges::any_of(places, [&](const Place& place) {
        std::error_code error;
        const fs::path aside = asideOf(place);
        return place.isFolder ? !namesIn(aside, error).empty() : zar::isThere(aside);
    });
}

bool RestoreRecord::meets(const RestoreRecord& other) const {
    return std::ranges::any_of(places, [&](const Place& one) {
        return std::ranges::any_of(other.places, [&](const Place& another) {
            return isBelow(one.path, another.path) || isBelow(another.path, one.path);
        });
    });
}

DWORD RestoreRecord::putAside() {
    for (const Place& place : places) {
        const fs::path aside = asideOf(place);
        std::error_code error;
        if (!place.isFolder) {
            if (zar::isThere(place.path)) fs::rename(place.path, aside, error);
            if (error) return errorOf(error);
            continue;
        }
        // Who works in the folder may look into all of it.
        struct stat facts;
        if (mkdir(aside.c_str(), 0700) != 0 || stat(place.path.c_str(), &facts) != 0)
            return errorFromErrno(errno);
        if (facts.st_uid != geteuid() && chown(aside.c_str(), facts.st_uid, facts.st_gid) != 0)
            return errorFromErrno(errno);
        if (const DWORD failed = moveAll(place.path, aside, aside)) return failed;
    }
    return 0;
}

DWORD RestoreRecord::removeNew(const Place& place) const {
    std::error_code error;
    if (!place.isFolder) {
        fs::remove(place.path, error);
        return errorOf(error);
    }
    for (const std::string& name : othersIn(place.path, asideOf(place), error)) {
        if (error) break;
        fs::remove_all(fs::path(place.path) / name, error);
    }
    return errorOf(error);
}

DWORD RestoreRecord::bringBack() {
    if (phase == Phase::coming) {
        for (const Place& place : places)
            if (const DWORD failed = removeNew(place)) return failed;
        if (const DWORD failed = write(Phase::moving)) return failed;
    }
    for (const Place& place : places) {
        const fs::path aside = asideOf(place);
        std::error_code error;
        if (!zar::isThere(aside)) continue;
        if (place.isFolder) {
            if (const DWORD failed = moveAll(aside, place.path, aside)) return failed;
            fs::remove(aside, error);
        } else {
            fs::rename(aside, place.path, error);
        }
        if (error) return errorOf(error);
    }
    for (const Place& place : places) {
        if (place.made.empty()) continue;
        // Those that are empty still.
        for (fs::path one = folderOf(place); isBelow(one.string(), place.made) && rmdir(one.c_str()) == 0;)
            one = one.parent_path();
    }
    return write(Phase::moving);
}

DWORD RestoreRecord::removeAside() {
    for (const Place& place : places) {
        std::error_code error;
        fs::remove_all(asideOf(place), error);
        if (error) return errorOf(error);
    }
    return 0;
}

DWORD PlaceLocks::add(std::vector<RestoreRecord::Place>& places) {
    for (RestoreRecord::Place& place : places) {
        const std::string path = folderOf(place);
        if (const DWORD failed = makeFolders(path, place.made)) return failed;
        Descriptor folder(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        struct stat facts;
        if (!folder.open() || fstat(folder.number(), &facts) != 0) return errorFromErrno(errno);
        place.number = facts.st_ino;
        const std::pair<std::uint64_t, std::uint64_t> key(facts.st_dev, facts.st_ino);
        if (folders_.contains(key)) continue;
        if (flock(folder.number(), LOCK_EX | LOCK_NB) != 0)
            return errno == EWOULDBLOCK ? ERROR_LOCK_VIOLATION : errorFromErrno(errno);
        folders_.emplace(key, std::move(folder));
    }
    return 0;
}

}  // namespace zar
