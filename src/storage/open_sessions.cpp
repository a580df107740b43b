#include "storage/open_sessions.h"

#include <algorithm>

#include "session/transport/comm_object.h"

namespace zar {
namespace {

constexpr std::size_t nodesAtLeast = 4;  // that have room beside each other, whatever each of them does
constexpr unsigned linesInAnHour = 200;

}  // namespace

OpenSessions::Place::Place(OpenSessions& all, CommObject& line, std::int64_t node)
    : all_(all), line_(line), node_(node), since_(Clock::now()) {
    const std::lock_guard lock(all_.mutex_);
    if (all_.places_.size() >= all_.room_ && !all_.makeRoom()) return;
    Share& share = all_.shares_[node];
    if (share.sessions >= std::max<std::size_t>(all_.room_ / nodesAtLeast, 1)) return;
    ++share.sessions;
    all_.places_.push_back(this);
    isThere_ = true;
}

OpenSessions::Place::~Place() {
    if (!isThere_) return;
    const std::lock_guard lock(all_.mutex_);
    all_.places_.remove(this);
    --all_.shares_[node_].sessions;
}

std::size_t OpenSessions::Place::sessionsOfNode() const {
    const std::lock_guard lock(all_.mutex_);
    return all_.shares_[node_].sessions;
}

// Of the node with most sessions the one that has been silent for longest.
bool OpenSessions::makeRoom() {
    const auto before = Clock::now() - silence_;
    Place* chosen = nullptr;
    for (Place* const place : places_) {
        if (place->ends_ || place->since_.load() > before) continue;
        const std::size_t its = shares_[place->node_].sessions;
        const std::size_t most = chosen ? shares_[chosen->node_].sessions : 0;
        if (its > most || (its == most && place->since_.load() < chosen->since_.load())) chosen = place;
    }
    if (!chosen) return false;
    chosen->ends_ = true;
    chosen->line_.abort();
    return true;
}

void OpenSessions::end(const std::function<bool(std::int64_t node)>& isMeant) {
    const std::lock_guard lock(mutex_);
    for (Place* const place : places_) {
        if (place->ends_ || !isMeant(place->node_)) continue;
        place->ends_ = true;
        place->line_.abort();
    }
}

bool OpenSessions::takeMemory(std::int64_t node, std::ptrdiff_t bytes) {
    const std::lock_guard lock(mutex_);
    Share& share = shares_[node];
    if (bytes > 0 && share.memory + bytes > static_cast<std::ptrdiff_t>(memoryOfNode)) return false;
    share.memory += bytes;
    return true;
}

bool OpenSessions::mayLog(std::int64_t node) {
    const std::lock_guard lock(mutex_);
    Share& share = shares_[node];
    const auto now = Clock::now();
    if (share.lines == 0 || now - share.hour > std::chrono::hours(1)) {
        share.hour = now;
        share.lines = 0;
    }
    if (share.lines == linesInAnHour) return false;
    ++share.lines;
    return true;
}

}  // namespace zar
