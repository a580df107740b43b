#include "platform/security/account_names.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <tuple>

#include "platform/files/descriptor.h"
#include "platform/machine.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/security/changed_security.h"

namespace zar {
namespace {

constexpr std::string_view mark = "NAME";
constexpr BYTE user = 1, group = 2;
constexpr std::size_t headSize = 6, longestName = 255;

std::atomic<int> byNumber{0};

struct Named {
    BYTE kind;
    std::uint32_t number;
    std::string name;

    Sid sid() const { return sidOf(number); }
    Sid sidOf(std::uint32_t other) const { return kind == user ? sidOfUser(other) : sidOfGroup(other); }
    std::optional<std::uint32_t> numberHere() const {
        return kind == user ? userNamed(name) : groupNamed(name);
    }
};

std::vector<Named> readNames(SecurityBytes bytes) {
    std::vector<Named> names;
    if (bytes.size() < mark.size() || !std::equal(mark.begin(), mark.end(), bytes.begin())) return names;
    for (bytes = bytes.subspan(mark.size()); bytes.size() >= headSize;) {
        std::uint32_t number = 0;
        for (std::size_t i = 4; i > 0; --i) number = number << 8 | bytes[i];
        const std::size_t size = bytes[5];
        if (size == 0 || bytes.size() - headSize < size) break;
        const SecurityBytes name = bytes.subspan(headSize, size);
        if (bytes[0] == user || bytes[0] == group)
            names.push_back({bytes[0], number, std::string(name.begin(), name.end())});
        bytes = bytes.subspan(headSize + size);
    }
    return names;
}

// Neighbours mostly have the same owner: what was found out for one is good for the next, while the accounts
// of this machine stay as they are. Nobody looks at these for each of many small files.
using AccountsState = std::tuple<std::int64_t, std::int64_t, std::int64_t, std::int64_t>;
AccountsState accountsNow() {
    struct stat users = {}, groups = {};
    static_cast<void>(stat("/etc/passwd", &users));
    static_cast<void>(stat("/etc/group", &groups));
    return {users.st_ctim.tv_sec, users.st_ctim.tv_nsec, groups.st_ctim.tv_sec, groups.st_ctim.tv_nsec};
}

template <class Answer>
struct Lately {
    std::vector<BYTE> asked;
    AccountsState accounts;
    std::chrono::steady_clock::time_point looked;
    Answer answer;

    template <class Find>
    const Answer& get(SecurityBytes bytes, Find&& find) {
        const bool isSame = !asked.empty() && std::ranges::equal(asked, bytes);
        const auto now = std::chrono::steady_clock::now();
        if (isSame && now - looked < std::chrono::milliseconds(50)) return answer;
        const AccountsState state = accountsNow();
        if (!isSame || accounts != state) {
            answer = find(bytes);
            asked.assign(bytes.begin(), bytes.end());
            accounts = state;
        }
        looked = now;
        return answer;
    }
};

std::vector<BYTE> findNames(SecurityBytes descriptor) {
    std::vector<Named> names;
    static_cast<void>(withOtherSids(descriptor, [&](const Sid& sid) {
        const auto uid = uidOf(sid), gid = gidOf(sid);
        const std::uint32_t number = uid ? *uid : gid.value_or(0);
        const bool isKnown = std::ranges::any_of(names, [&](const Named& one) { return one.sid() == sid; });
        if (number != 0 && !isKnown)
            names.push_back({uid ? user : group, number, uid ? nameOfUser(number) : nameOfGroup(number)});
        return sid;
    }));
    std::vector<BYTE> bytes;
    for (const Named& one : names) {
        if (one.name.empty() || one.name.size() > longestName) continue;
        if (bytes.empty()) bytes.assign(mark.begin(), mark.end());
        bytes.push_back(one.kind);
        for (int shift = 0; shift < 32; shift += 8) bytes.push_back(static_cast<BYTE>(one.number >> shift));
        bytes.push_back(static_cast<BYTE>(one.name.size()));
        bytes.insert(bytes.end(), one.name.begin(), one.name.end());
    }
    return bytes;
}

AccountsHere findAccounts(SecurityBytes withNames) {
    const std::size_t size = GetSecurityDescriptorLength(withNames);
    const SecurityBytes descriptor = withNames.first(size);
    AccountsHere here{{descriptor.begin(), descriptor.end()}, {}};
    Sid owner, owningGroup;
    GetSecurityDescriptorOwner(descriptor, &owner);
    GetSecurityDescriptorGroup(descriptor, &owningGroup);
    const bool isRoot = tokenUser() == sidOfUser(0);

    std::map<Sid, Sid> others;
    for (const Named& one : readNames(withNames.subspan(size))) {
        const auto number = one.numberHere();
        if (number == one.number) continue;
        const Sid sid = one.sid();
        Sid& other = others[sid] = number ? one.sidOf(*number) : Sid();
        if (number || (sid != owner && sid != owningGroup)) continue;
        other = isRoot ? one.sidOf(0) : sid;
        if (here.missing.empty()) here.missing = one.name;
    }
    if (others.empty()) return here;
    here.descriptor = withOtherSids(descriptor, [&](const Sid& sid) {
        const auto found = others.find(sid);
        return found == others.end() ? sid : found->second;
    });
    if (!here.missing.empty()) here.descriptor = withoutSpecialRights(here.descriptor);
    return here;
}

}  // namespace

std::vector<BYTE> namesOfAccounts(SecurityBytes descriptor) {
    thread_local Lately<std::vector<BYTE>> lately;
    return lately.get(descriptor, findNames);
}

AccountsHere withAccountsHere(SecurityBytes withNames) {
    thread_local Lately<AccountsHere> lately;
    return lately.get(withNames, findAccounts);
}

// Only where nobody but root could have put that file.
bool hasOtherAccounts(std::u16string_view folder) {
    bool isOther = false;
    goUp(folder, [&](int directory, const struct stat& facts) {
        if (facts.st_uid != 0 || othersMayWrite(directory, facts)) return true;
        struct stat theirs, own;
        const Descriptor settings(::openat(directory, "etc", O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (!settings.open() || fstatat(settings.number(), "passwd", &theirs, AT_SYMLINK_NOFOLLOW) != 0)
            return true;
        const bool isOwn =
            stat("/etc/passwd", &own) == 0 && own.st_dev == theirs.st_dev && own.st_ino == theirs.st_ino;
        if (isOwn) return false;
        // A snapshot of this system has the same people.
        std::string here, there;
        const std::string path = "/proc/self/fd/" + std::to_string(settings.number()) + "/passwd";
        isOther = readWholeFile("/etc/passwd", here) != 0 || readWholeFile(path, there) != 0 || here != there;
        return false;
    });
    return isOther;
}

OwnersByNumber::OwnersByNumber() {
    ++byNumber;
}

OwnersByNumber::~OwnersByNumber() {
    --byNumber;
}

bool OwnersByNumber::stand() {
    return byNumber.load() > 0;
}

}  // namespace zar
