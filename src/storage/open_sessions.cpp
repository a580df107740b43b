#include "storage/open_sessions.h"

#include <algorithm>
#include <utility>

#include "session/transport/comm_object.h"
#include "storage/catalogue/write_turns.h"

namespace zar {
namespace {

constexpr std::size_t nodesAtLeast = 4;  // that have room beside each other, whatever each of them does
constexpr unsigned linesInAnHour = 200;

}  // namespace

OpenSessions::Place::Place(OpenSessions& all, CommObject& line, Guest guest)
    : all_(all),
      line_(line),
      guest_(std::move(guest)),
      rights_{guest_.node, 0, {guest_.password}},
      since_(began_) {
    const std::size_t room = all_.room_, some = std::max<std::size_t>(room / 3, 1);
    const auto isAdministrator = [](const Guest& one) { return one.node == WriteTurns::administrator; };
    const auto isAlike = [&](const Guest& one) {
        return one.isNew == guest_.isNew && (one.isNew || one.network == guest_.network) &&
               !isAdministrator(one);
    };
    const std::lock_guard lock(all_.mutex_);
    Share& share = all_.shares_[guest_.node];
    const bool registers = guest_.node == WriteTurns::newNodes;  // many do at once
    if (!registers && share.sessions >= std::max<std::size_t>(room / nodesAtLeast, 1)) return;
    if (!isAdministrator(guest_)) {
        const bool isLimited = guest_.isNew || !guest_.network.empty();
        if (isLimited && !all_.hasRoom(some, isAlike)) return;
        if (!all_.hasRoom(room - room / 16, std::not_fn(isAdministrator))) return;
    }
    if (!all_.hasRoom(room, [](const Guest&) { return true; })) return;
    share.isNew = guest_.isNew;
    ++share.sessions;
    all_.newSessions_ += guest_.isNew;
    all_.places_.push_back(this);
    isThere_ = true;
}

OpenSessions::Place::~Place() {
    if (!isThere_) return;
    const std::lock_guard lock(all_.mutex_);
    all_.places_.remove(this);
    all_.newSessions_ -= guest_.isNew;
    --all_.shares_[guest_.node].sessions;
}

std::size_t OpenSessions::Place::sessionsOfShare() const {
    const std::lock_guard lock(all_.mutex_);
    return all_.sessionsBeside(guest_);
}

void OpenSessions::Place::actFor(std::int64_t node) {
    const std::lock_guard lock(all_.mutex_);
    rights_.actsFor = node == guest_.node ? 0 : node;
}

void OpenSessions::Place::learn(std::int64_t password) {
    const std::lock_guard lock(all_.mutex_);
    rights_.passwords.insert(password);
}

void OpenSessions::Place::claimLine(std::string mark) {
    constexpr std::size_t most = 100;
    const std::lock_guard lock(all_.mutex_);
    lines_.push_back(std::move(mark));
    if (lines_.size() > most) lines_.pop_front();
}

std::set<std::int64_t> OpenSessions::ownersOfLine(std::string_view mark) {
    std::set<std::int64_t> owners;
    const std::lock_guard lock(mutex_);
    for (const Place* const place : places_)
        if (!place->ends_ && std::ranges::find(place->lines_, mark) != place->lines_.end())
            owners.insert(place->rights_.actsFor != 0 ? place->rights_.actsFor : place->guest_.node);
    return owners;
}

std::size_t OpenSessions::sessionsBeside(const Guest& guest) const {
    return guest.isNew ? newSessions_ : shares_.at(guest.node).sessions;
}

bool OpenSessions::hasRoom(std::size_t most, const Among& among) {
    const auto counts = [&](const Place* place) { return !place->ends_ && among(place->guest_); };
    return static_cast<std::size_t>(std::ranges::count_if(places_, counts)) < most || makeRoom(among);
}

// Of the share with most sessions the one that has been silent for longest.
bool OpenSessions::makeRoom(const Among& among) {
    const auto before = Clock::now() - silence_;
    Place* chosen = nullptr;
    for (Place* const place : places_) {
        if (place->ends_ || place->since_.load() > before || !among(place->guest_)) continue;
        const std::size_t its = sessionsBeside(place->guest_);
        const std::size_t most = chosen ? sessionsBeside(chosen->guest_) : 0;
        if (its > most || (its == most && place->since_.load() < chosen->since_.load())) chosen = place;
    }
    if (!chosen) return false;
    chosen->ends_ = true;
    chosen->line_.abort();
    return true;
}

void OpenSessions::endWithout(Clock::time_point then,
                              const std::function<bool(const Rights& rights)>& areGood) {
    const std::lock_guard lock(mutex_);
    endAll([&](const Place& place) { return place.began_ < then && !areGood(place.rights_); });
}

void OpenSessions::endAll(const std::function<bool(const Place& place)>& isMeant) {
    for (Place* const place : places_) {
        if (place->ends_ || !isMeant(*place)) continue;
        place->ends_ = true;
        place->line_.abort();
    }
}

bool OpenSessions::takeMemory(std::int64_t node, std::ptrdiff_t bytes) {
    const std::lock_guard lock(mutex_);
    Share& share = shares_[node];
    if (bytes > 0 &&
        (share.givesBack || share.memory + bytes > memoryOfNode || !freeMemory(share, share.memory + bytes)))
        return false;
    share.memory += bytes;
    if (share.memory == 0) share.givesBack = false;
    return true;
}

// Among new nodes, or among known ones, so that there is room for what the asking one wants to have then.
bool OpenSessions::freeMemory(const Share& asking, std::ptrdiff_t wanted) {
    const std::ptrdiff_t most = asking.isNew ? memoryOfNewNodes : memoryOfKnownNodes;
    while (true) {
        std::ptrdiff_t together = wanted;
        std::pair<const std::int64_t, Share>* largest = nullptr;
        for (auto& entry : shares_) {
            const Share& its = entry.second;
            if (&its == &asking || its.isNew != asking.isNew || its.givesBack) continue;
            together += its.memory;
            if (its.sessions > 0 && (!largest || its.memory > largest->second.memory)) largest = &entry;
        }
        if (together <= most) return true;
        if (!largest || largest->second.memory <= wanted) return false;
        largest->second.givesBack = true;
        endAll([&](const Place& place) { return place.guest_.node == largest->first; });
    }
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
