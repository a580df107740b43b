#include "platform/snapshots/component_restore.h"

#include <algorithm>
#include <filesystem>

#include "platform/errors.h"
#include "platform/files/names_in.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

// What was in a folder is `whole`, and good to go back, only while this name stands. While files move there
// or back it is `moving`: what lies beside it belongs to it then. `over` waits to be removed.
constexpr std::string_view whole = ".zar-before-restore", moving = ".zar-before-restore.part",
                           over = ".zar-before-restore.old";

DWORD errorOf(const std::error_code& error) {
    return error ? errorFromErrno(error.value()) : 0;
}

bool isThere(const fs::path& path) {
    std::error_code error;
    return fs::exists(fs::symlink_status(path, error));
}

// All that a folder has besides what lies aside in it. The folder itself may be a mount point.
std::vector<std::string> othersIn(const fs::path& folder, std::error_code& error) {
    std::vector<std::string> names = namesIn(folder, error);
    std::erase_if(names, [](const std::string& name) { return name.starts_with(whole); });
    return names;
}

DWORD removeRest(const fs::path& folder) {
    std::error_code error;
    for (const std::string& name : othersIn(folder, error)) {
        if (error) break;
        fs::remove_all(folder / name, error);
    }
    return errorOf(error);
}

// As much as can be moved.
DWORD moveAll(const fs::path& from, const fs::path& to) {
    std::error_code first;
    for (const std::string& name : othersIn(from, first)) {
        std::error_code error;
        fs::rename(from / name, to / name, error);
        if (!first) first = error;
    }
    return errorOf(first);
}

DWORD bringBack(const fs::path& folder) {
    std::error_code error;
    if (const DWORD failed = moveAll(folder / moving, folder)) return failed;
    fs::remove(folder / moving, error);
    return errorOf(error);
}

DWORD putFolderAside(const fs::path& folder) {
    std::error_code error;
    fs::remove_all(folder / over, error);
    if (isThere(folder / whole)) return removeRest(folder);  // half of a restore that was killed
    fs::create_directory(folder / moving, error);
    if (!error) fs::permissions(folder / moving, fs::perms::owner_all, error);
    if (error) return errorOf(error);
    DWORD failed = moveAll(folder, folder / moving);
    if (failed == 0) {
        fs::rename(folder / moving, folder / whole, error);
        failed = errorOf(error);
    }
    if (failed != 0) static_cast<void>(bringBack(folder));
    return failed;
}

DWORD putAside(const ComponentRestore::Place& place) {
    if (!isThere(place.to)) return 0;
    if (place.isFolder) return putFolderAside(place.to);
    const fs::path aside(place.to + std::string(whole));
    std::error_code error;
    isThere(aside) ? static_cast<void>(fs::remove(place.to, error)) : fs::rename(place.to, aside, error);
    return errorOf(error);
}

DWORD putBack(const ComponentRestore::Place& place) {
    std::error_code error;
    if (!place.isFolder) {
        const fs::path aside(place.to + std::string(whole));
        fs::remove(place.to, error);
        if (isThere(aside)) fs::rename(aside, place.to, error);
        return errorOf(error);
    }
    const fs::path folder(place.to);
    if (!isThere(folder)) return 0;
    if (const DWORD failed = removeRest(folder)) return failed;
    if (!isThere(folder / whole)) return 0;
    fs::rename(folder / whole, folder / moving, error);
    return error ? errorOf(error) : bringBack(folder);
}

DWORD forget(const ComponentRestore::Place& place) {
    const fs::path aside =
        place.isFolder ? fs::path(place.to) / whole : fs::path(place.to + std::string(whole));
    std::error_code error;
    if (!isThere(aside)) return 0;
    if (!place.isFolder) {
        fs::remove(aside, error);
        return errorOf(error);
    }
    fs::rename(aside, fs::path(place.to) / over, error);
    if (error) return errorOf(error);
    fs::remove_all(fs::path(place.to) / over, error);
    return errorOf(error);
}

}  // namespace

ComponentRestore::ComponentRestore(std::unique_ptr<Writer> writer, std::vector<Place> places)
    : writer_(std::move(writer)), places_(std::move(places)) {
    const std::vector<std::string> ends = writer_ ? writer_->endsOfCompanions() : std::vector<std::string>();
    for (std::size_t i = 0, count = places_.size(); i < count; ++i)
        for (const std::string& end : ends)
            if (!places_[i].isFolder) places_.push_back({places_[i].from + end, places_[i].to + end, false});
}

ComponentRestore::~ComponentRestore() {
    if (aside_ > 0 || !stopped_.empty()) static_cast<void>(end(false));
}

bool ComponentRestore::isMoved() const {
    return std::ranges::any_of(places_, [](const Place& place) { return place.from != place.to; });
}

// Whatever component of the writer lies there now, and under whatever name.
DWORD ComponentRestore::stopUsers() {
    if (!writer_) return 0;
    Wanted wanted;
    for (const Place& place : places_) wanted.folders.push_back(place.to);
    for (Component& component : writer_->components(wanted)) {
        if (const DWORD error = writer_->stop(component)) return error;
        stopped_.push_back(std::move(component));
    }
    return 0;
}

DWORD ComponentRestore::begin() {
    if (const DWORD error = stopUsers()) return error;
    for (const Place& place : places_) {
        if (const DWORD error = putAside(place)) return error;
        ++aside_;
    }
    return 0;
}

DWORD ComponentRestore::end(bool succeeded) {
    DWORD first = 0;
    const auto note = [&](DWORD error) {
        if (first == 0) first = error;
    };
    std::vector<std::string> from, to;
    for (const Place& place : places_) {
        from.push_back(place.from);
        to.push_back(place.to);
    }
    if (succeeded && isMoved() && writer_) note(writer_->moved(from, to));
    for (; aside_ > 0; --aside_) {
        const Place& place = places_[aside_ - 1];
        note(succeeded ? forget(place) : putBack(place));
    }
    for (const Component& component : stopped_) note(writer_->start(component));
    stopped_.clear();
    return first;
}

}  // namespace zar
