/*
 * Stores the names of accounts behind a security descriptor and later turns its SIDs into those of
 * the accounts that bear these names here. findNames writes the entries and forEachEntry reads
 * them for findAccounts, which tries the name first and then judges the bare number. Both searches
 * run behind a Lately of the calling thread, so a repeated question costs a comparison and, after
 * a while, a look at the account files. The names are found by the descriptor's own length, so the
 * bytes must begin with a whole descriptor.
 */
#include "platform/security/account_names.h"

#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <map>
#include <set>
#include <tuple>

#include "platform/little_endian.h"
#include "platform/security/changed_security.h"

namespace zar {
namespace {

constexpr std::string_view mark = "NAME";
constexpr BYTE origin = 3;
// Added to the kind of a name that the computer itself has for an account, where a root in a folder has
// another.
constexpr BYTE ofComputer = 4;
// Before a name stand one byte for the kind, four for the number and one for the length, which is
// why 255 is the longest.
constexpr std::size_t headSize = 6, longestName = 255;

using Number = std::pair<AccountKind, std::uint32_t>;
// A SID that is neither a user nor a group, such as Everyone, comes out as user 0. Callers take
// number 0 as something that means the same everywhere.
Number accountOf(const Sid& sid) {
    if (const auto group = gidOf(sid)) return {AccountKind::group, *group};
    return {AccountKind::user, uidOf(sid).value_or(0)};  // nobody of Linux is nobody to look for
}
Sid sidOf(AccountKind kind, std::uint32_t number) {
    return kind == AccountKind::user ? sidOfUser(number) : sidOfGroup(number);
}

// Stops quietly at the first entry that is cut short or has no name; those before it have been
// used by then. The bytes 01 E8 03 00 00 03 and "ann" behind the mark call use(1, 1000, "ann") and
// move on by 9.
void forEachEntry(SecurityBytes bytes, auto&& use) {
    if (bytes.size() < mark.size() || !std::equal(mark.begin(), mark.end(), bytes.begin())) return;
    for (bytes = bytes.subspan(mark.size()); bytes.size() >= headSize;) {
        const std::size_t size = bytes[5];
        if (size == 0 || bytes.size() - headSize < size) break;
        use(bytes[0], littleEndian(&bytes[1]), bytes.subspan(headSize, size));
        bytes = bytes.subspan(headSize + size);
    }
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

// Holds one question with its answer. An empty asked means that there is none yet. The reference
// that get returns is good until the next get, which may overwrite the answer.
template <class Answer, class... Others>
struct Lately {
    std::vector<BYTE> asked;
    std::tuple<Others...> others;
    AccountsState accounts;
    std::chrono::steady_clock::time_point looked;
    Answer answer;

    const Answer& get(std::chrono::milliseconds holds, auto&& find, SecurityBytes bytes,
                      const Others&... more) {
        const bool isSame = !asked.empty() && others == std::tie(more...) && std::ranges::equal(asked, bytes);
        const auto now = std::chrono::steady_clock::now();
        if (isSame && now - looked < holds) return answer;
        // Read before the search: if an account changes while find runs, the older state is kept,
        // and the next look sees a difference and searches again.
        const AccountsState state = accountsNow();
        if (!isSame || accounts != state) {
            answer = find(bytes, more...);
            asked.assign(bytes.begin(), bytes.end());
            others = {more...};
            accounts = state;
        }
        looked = now;
        return answer;
    }
};

void put(std::vector<BYTE>& bytes, BYTE kind, std::uint32_t number, std::string_view name) {
    bytes.push_back(kind);
    appendLittleEndian(bytes, number, 4);
    bytes.push_back(static_cast<BYTE>(name.size()));
    bytes.insert(bytes.end(), name.begin(), name.end());
}

std::vector<BYTE> findNames(SecurityBytes descriptor, const People& people, std::uint32_t computer,
                            std::uint32_t depth) {
    std::vector<BYTE> bytes(mark.begin(), mark.end()), its;
    appendLittleEndian(its, computer, 4);
    put(bytes, origin, depth, std::string(its.begin(), its.end()));
    std::set<Number> seen;
    static_cast<void>(withOtherSids(descriptor, [&](const Sid& sid) {
        const Number account = accountOf(sid);
        if (account.second == 0 || !seen.insert(account).second) return sid;
        const std::string name = people.nameOf(account.first, account.second);
        if (!name.empty() && name.size() <= longestName)
            put(bytes, static_cast<BYTE>(account.first), account.second, name);
        // Where the people are another root's, this machine's own name for the number goes along
        // if it differs. User 1000, "ann" there and "bob" here, gives kind 1 with "ann" and kind 5
        // with "bob".
        const std::string own = people.areHere() ? name : People().nameOf(account.first, account.second);
        if (own != name && !own.empty() && own.size() <= longestName)
            put(bytes, static_cast<BYTE>(account.first) + ofComputer, account.second, own);
        return sid;
    }));
    return seen.empty() ? std::vector<BYTE>() : bytes;
}

// Who gets a new name keeps the folder that was called so, unless he wants a new one as well.
bool wasCalled(const std::string& account, const std::string& name) {
    // The slash makes the whole last folder count: /home/ann fits the name "ann", /home/joann does
    // not.
    return homeOfUser(account).ends_with("/" + name);
}

AccountsHere findAccounts(SecurityBytes withNames, const People& people, bool areTheSame) {
    const std::size_t size = GetSecurityDescriptorLength(withNames);
    const SecurityBytes descriptor = withNames.first(size);
    Sid owner, owningGroup;
    GetSecurityDescriptorOwner(descriptor, &owner);
    GetSecurityDescriptorGroup(descriptor, &owningGroup);
    const bool isRoot = tokenUser() == sidOfUser(0);
    std::map<Number, std::string> names;
    std::set<Number> contested;
    bool isOfInnerRoot = false;
    // The test for origin comes first, for 3 is below ofComputer and would otherwise be kept as an
    // account's name. Kinds 5 and 6 become user and group again.
    forEachEntry(withNames.subspan(size), [&](BYTE kind, std::uint32_t number, SecurityBytes name) {
        if (kind == origin)
            isOfInnerRoot = number != 0;
        else if (kind > ofComputer)
            contested.emplace(AccountKind(kind - ofComputer), number);
        else
            names[{AccountKind(kind), number}].assign(name.begin(), name.end());
    });
    // A root in a folder may be anybody's work. What its text says makes nobody here the owner of what was
    // another one's on that computer, and lets no program run as him.
    const bool isDoubtful = isOfInnerRoot && people.areHere();

    AccountsHere here;
    using enum AccountsHere::Why;
    const auto find = [&](const Sid& sid) {
        const auto [kind, number] = accountOf(sid);
        if (number == 0) return sid;
        const auto named = names.find({kind, number});
        const bool isContested = isDoubtful && contested.contains({kind, number});
        const std::string name = named == names.end() || isContested ? std::string() : named->second;
        // Who was not number 0 is not root here, whatever the files of his system called him.
        if (const auto now = name.empty() ? std::nullopt : people.numberOf(kind, name); now.value_or(0) != 0)
            return sidOf(kind, *now);
        const std::string nextOne = people.nameOf(kind, number);
        // If ann's number 1000 is now bob's and his home is /home/bob, it is another one's. With
        // the home /home/ann he counts as ann under a new name.
        const bool isNextOnes = !name.empty() && !nextOne.empty() && !wasCalled(nextOne, name);
        // For the same people a number stays unless it is known to be another one's. Elsewhere it
        // stays when neither the text nor this machine has a name for it and it is not contested.
        if (areTheSame ? !isNextOnes : name.empty() && nextOne.empty() && !isContested) return sid;
        const bool isOwner = sid == owner || sid == owningGroup;
        here.told.emplace_back(name.empty() ? isNobodys
                               : isOwner    ? isRootsNow
                                            : notInList,
                               name.empty() ? std::to_string(number) : name);
        here.isMissing |= isOwner;
        return !isOwner ? Sid() : isRoot ? sidOf(kind, 0) : sid;
    };
    // Every SID is judged once, so an account in ten entries is told of once, and the pairs show
    // afterwards whether anything changed.
    std::map<Sid, Sid> found;
    here.descriptor = withOtherSids(descriptor, [&](const Sid& sid) {
        const auto known = found.find(sid);
        return known != found.end() ? known->second : found.emplace(sid, find(sid)).first->second;
    });
    const bool isAsItWas =
        std::ranges::all_of(found, [](const auto& one) { return one.first == one.second; });
    if (isAsItWas) here.descriptor.assign(descriptor.begin(), descriptor.end());
    // Comes last, since the line before may have put the original bytes back, special rights and
    // all.
    if (here.isMissing || isDoubtful) here.descriptor = withoutSpecialRights(here.descriptor);
    return here;
}

}  // namespace

bool isRootsAlone(SecurityBytes withNames) {
    thread_local std::vector<BYTE> lately;  // numbers alone tell, whatever accounts there are
    thread_local bool isAlone = true;
    if (lately.empty() || !std::ranges::equal(lately, withNames)) {
        isAlone = true;
        static_cast<void>(withOtherSids(withNames, [&](const Sid& sid) {
            isAlone = isAlone && accountOf(sid).second == 0;
            return sid;
        }));
        lately.assign(withNames.begin(), withNames.end());
    }
    return isAlone;
}

std::vector<BYTE> namesOfAccounts(SecurityBytes descriptor, const PeopleThere& there, std::uint32_t depth) {
    thread_local Lately<std::vector<BYTE>, People, std::uint32_t, std::uint32_t> lately;
    return lately.get(std::chrono::seconds(1), findNames, descriptor, there.people, there.computer, depth);
}

AccountsOrigin originOfAccounts(SecurityBytes withNames) {
    AccountsOrigin found;
    forEachEntry(withNames.subspan(GetSecurityDescriptorLength(withNames)),
                 [&](BYTE kind, std::uint32_t depth, SecurityBytes computer) {
                     // The size is checked before four bytes are read from the name. Without such
                     // an entry both fields stay 0.
                     if (kind == origin && computer.size() == 4)
                         found = {depth, littleEndian(computer.data())};
                 });
    return found;
}

AccountsHere withAccountsHere(SecurityBytes withNames, const People& people, bool areTheSame) {
    thread_local Lately<AccountsHere, People, bool> lately;
    // A restore may bring accounts back, and then what is theirs.
    return lately.get(std::chrono::milliseconds(50), findAccounts, withNames, people, areTheSame);
}

}  // namespace zar
