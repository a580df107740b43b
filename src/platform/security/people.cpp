#include "platform/security/people.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <tuple>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/machine.h"
#include "platform/names/others_around.h"
#include "platform/names/path_map.h"
#include "platform/security/account_names.h"
#include "platform/text/digits.h"
#include "platform/text/parts.h"
#include "platform/volumes/mount_table.h"

namespace zar {
namespace {

// Empty for what is no such file: a link there leads into this computer's files.
std::string fileIn(int folder, const char* name) {
    constexpr off_t largest = 16 << 20;
    struct stat facts;
    std::string text;
    const Descriptor file(::openat(folder, name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    if (file.open() && fstat(file.number(), &facts) == 0 && S_ISREG(facts.st_mode) &&
        facts.st_size <= largest)
        static_cast<void>(readWholeFile(file.path(), text));
    return text;
}

std::uint32_t markOf(std::string_view machineId) {
    std::uint32_t mark = 0x811C9DC5;
    for (const char c : machineId) mark = (mark ^ static_cast<BYTE>(c)) * 0x01000193;
    return machineId.empty() ? 0 : std::max(mark, 1U);
}

struct Registered {
    std::mutex mutex;
    std::vector<std::pair<std::string, People>> folders;
};
Registered& registered() {
    static Registered all;
    return all;
}

// The innermost one around a path, with the folders between them.
std::optional<PeopleThere> registeredAround(std::string_view path) {
    Registered& all = registered();
    const std::lock_guard guard(all.mutex);
    const std::pair<std::string, People>* found = nullptr;
    for (const auto& one : all.folders) {
        if (isBelow(path, one.first) && (!found || one.first.size() > found->first.size())) found = &one;
    }
    if (!found) return std::nullopt;
    std::string_view rest = path.substr(found->first.size());
    while (rest.ends_with('/')) rest.remove_suffix(1);
    return PeopleThere{found->second, static_cast<std::size_t>(std::ranges::count(rest, '/')),
                       found->second.computer()};
}

}  // namespace

People::People(std::string_view text) {
    Known known;
    while (!text.empty()) {
        std::string_view line = takePart(text, '\n');
        const std::string_view kind = takePart(line, ' ');
        std::uint32_t number = 0;
        if (!readNumber(takePart(line, ' '), number)) continue;
        if (kind == "computer") known.computer = number;
        if ((kind == "user" || kind == "group") && !line.empty())
            known.names.emplace(std::pair(kind == "user" ? AccountKind::user : AccountKind::group, number),
                                line);
    }
    known_ = std::make_shared<const Known>(std::move(known));
}

People People::ofSystem(const std::string& root) {
    const Descriptor etc(::open((root + "/etc").c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    return ofSystem(etc.number());
}

People People::ofSystem(int etc) {
    using State = std::tuple<dev_t, ino_t, std::int64_t, std::int64_t>;
    const auto stateOf = [&](const char* name) {
        struct stat facts = {};
        static_cast<void>(fstatat(etc, name, &facts, AT_SYMLINK_NOFOLLOW));
        return State(facts.st_dev, facts.st_ino, facts.st_ctim.tv_sec, facts.st_ctim.tv_nsec);
    };
    thread_local std::optional<std::pair<std::pair<State, State>, People>> lately;
    const std::pair states(stateOf("passwd"), stateOf("group"));
    if (lately && lately->first == states) return lately->second;

    Known known;
    for (const AccountKind kind : {AccountKind::user, AccountKind::group}) {
        const std::string text = fileIn(etc, kind == AccountKind::user ? "passwd" : "group");
        for (std::string_view rest = text; !rest.empty();) {
            std::string_view line = takePart(rest, '\n');
            const std::string_view name = takePart(line, ':');
            takePart(line, ':');
            std::uint32_t number = 0;
            if (readNumber(takePart(line, ':'), number) && !name.empty())
                known.names.emplace(std::pair(kind, number), name);
        }
    }
    known.computer = markOf(fileIn(etc, "machine-id"));
    People people;
    people.known_ = std::make_shared<const Known>(std::move(known));
    lately.emplace(states, people);
    return people;
}

std::string People::nameOf(AccountKind kind, std::uint32_t number) const {
    if (areHere()) return kind == AccountKind::user ? nameOfUser(number) : nameOfGroup(number);
    const auto found = known_->names.find({kind, number});
    return found == known_->names.end() ? std::string() : found->second;
}

std::optional<std::uint32_t> People::numberOf(AccountKind kind, const std::string& name) const {
    if (areHere()) return kind == AccountKind::user ? userNamed(name) : groupNamed(name);
    for (const auto& [account, its] : known_->names)
        if (account.first == kind && its == name) return account.second;
    return std::nullopt;
}

std::uint32_t People::computer() const {
    if (!areHere()) return known_->computer;
    static const std::uint32_t own = [] {
        std::string id;
        return readWholeFile("/etc/machine-id", id) == 0 ? markOf(id) : 0;
    }();
    return own;
}

std::string People::text() const {
    const People listed = areHere() ? ofSystem(std::string()) : *this;
    std::string text = "computer " + std::to_string(computer()) + '\n';
    for (const auto& [account, name] : listed.known_->names)
        text += (account.first == AccountKind::user ? "user " : "group ") + std::to_string(account.second) +
                ' ' + name + '\n';
    return text;
}

// Its owner may have written anything there.
static bool onlyRootWrites(const Descriptor& object) {
    struct stat facts {};
    return object.open() && fstat(object.number(), &facts) == 0 && facts.st_uid == 0 &&
           !othersMayWrite(object.number(), facts);
}

PeopleThere peopleOf(std::u16string_view folder) {
    const LinuxPath path(folder);
    const std::optional<PeopleThere> around = registeredAround(path.view());
    PeopleThere there = around.value_or(PeopleThere{{}, 0, People().computer()});
    // Anybody may have folders in folders without end, and each of them is asked about.
    constexpr std::size_t highest = 100;
    std::size_t up = 0;
    goUp(path.openFolder().number(), [&](int directory, const struct stat& facts) {
        if (up == highest || (around && up == around->below)) return false;
        const std::size_t below = up++;
        if (facts.st_uid != 0 || othersMayWrite(directory, facts)) return true;
        struct stat theirs, own;
        const Descriptor etc(::openat(directory, "etc", O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC)),
            passwd(::openat(etc.number(), "passwd", O_PATH | O_NOFOLLOW | O_CLOEXEC));
        if (!onlyRootWrites(etc) || !onlyRootWrites(passwd) || fstat(passwd.number(), &theirs) != 0)
            return true;
        const bool isOwn =
            stat("/etc/passwd", &own) == 0 && own.st_dev == theirs.st_dev && own.st_ino == theirs.st_ino;
        if (isOwn) return false;
        // A service has a file of this name, too, for those whom it knows.
        People people = People::ofSystem(etc.number());
        if (people.nameOf(AccountKind::user, 0).empty()) return true;
        // A snapshot of this system has the same people.
        std::string here;
        if (readWholeFile("/etc/passwd", here) != 0 || here != fileIn(etc.number(), "passwd"))
            there = {std::move(people), below, there.computer};
        return false;
    });
    return there;
}

static std::atomic<bool> isAnother{false};

void beAnotherComputer(std::u16string_view name) {
    isAnother = true;
    current<Machine>()->goBy(name);
}

bool isAnotherComputer() {
    return isAnother;
}

OtherPeople::OtherPeople(std::string folder, People people) : folder_(std::move(folder)) {
    const std::lock_guard guard(registered().mutex);
    registered().folders.emplace_back(folder_, std::move(people));
}

OtherPeople::~OtherPeople() {
    const std::lock_guard guard(registered().mutex);
    auto& folders = registered().folders;
    const auto own = std::ranges::find(folders, folder_, &std::pair<std::string, People>::first);
    if (own != folders.end()) folders.erase(own);
}

}  // namespace zar
