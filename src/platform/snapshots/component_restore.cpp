#include "platform/snapshots/component_restore.h"

#include <algorithm>
#include <filesystem>

#include "platform/errors.h"

namespace zar {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view asideName = ".zar-before-restore";

DWORD errorOf(const std::error_code& error) {
    return error ? errorFromErrno(error.value()) : 0;
}

fs::path asideOf(const ComponentRestore::Place& place) {
    const fs::path path(place.to);
    return place.isFolder ? path / asideName : fs::path(place.to + std::string(asideName));
}

// All that a folder has besides what lies aside in it. The folder itself may be a mount point.
DWORD removeRest(const fs::path& folder) {
    std::error_code error;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        if (entry->path().filename() != asideName) fs::remove_all(entry->path(), error);
    return errorOf(error);
}

DWORD moveAll(const fs::path& from, const fs::path& to) {
    std::error_code error;
    for (fs::directory_iterator entry(from, error), end; !error && entry != end; entry.increment(error))
        if (entry->path().filename() != asideName)
            fs::rename(entry->path(), to / entry->path().filename(), error);
    return errorOf(error);
}

DWORD putAside(const ComponentRestore::Place& place) {
    const fs::path aside = asideOf(place);
    std::error_code error;
    if (!fs::exists(fs::symlink_status(place.to, error))) return 0;
    const bool wasKilled = fs::exists(fs::symlink_status(aside, error));
    if (!place.isFolder) {
        wasKilled ? static_cast<void>(fs::remove(place.to, error)) : fs::rename(place.to, aside, error);
        return errorOf(error);
    }
    if (wasKilled) return removeRest(place.to);
    fs::create_directory(aside, error);
    fs::permissions(aside, fs::perms::owner_all, error);
    return error ? errorOf(error) : moveAll(place.to, aside);
}

DWORD putBack(const ComponentRestore::Place& place) {
    const fs::path aside = asideOf(place);
    std::error_code error;
    if (!place.isFolder) {
        fs::remove(place.to, error);
        if (fs::exists(fs::symlink_status(aside, error))) fs::rename(aside, place.to, error);
        return errorOf(error);
    }
    if (const DWORD failed = removeRest(place.to)) return failed;
    if (!fs::exists(aside, error)) return 0;
    if (const DWORD failed = moveAll(aside, place.to)) return failed;
    fs::remove(aside, error);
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
        ++aside_;
        if (const DWORD error = putAside(place)) return error;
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
        std::error_code error;
        if (succeeded)
            fs::remove_all(asideOf(place), error);
        else
            note(putBack(place));
    }
    for (const Component& component : stopped_) note(writer_->start(component));
    stopped_.clear();
    return first;
}

}  // namespace zar
