#include "filedata/owners_back.h"

#include <algorithm>
#include <chrono>
#include <span>
#include <string>
#include <utility>

#include "base/files/long_path.h"
#include "base/messages/messages.h"
#include "filedata/attributes/attribute_record.h"
#include "filedata/data_handle.h"
#include "platform/files/files.h"
#include "platform/files/object_ref.h"
#include "platform/names/others_around.h"
#include "platform/security/account_names.h"
#include "platform/security/changed_security.h"

namespace zar {
namespace {

constexpr std::uint32_t root = 0;

std::u16string folderOf(const DataHandle& object) {
    return w32AddLongPathPrefix(object.name.substr(0, object.name.rfind(u'\\') + 1));
}

bool isRestoredByRoot() {
    return tokenUser() == sidOfUser(root);
}

// Of a folder after the other; what it says holds for as long as its neighbours take.
const PeopleThere& peopleAround(const DataHandle& object) {
    using Clock = std::chrono::steady_clock;
    thread_local std::u16string lastFolder;
    thread_local PeopleThere there;
    thread_local Clock::time_point looked;
    std::u16string folder = folderOf(object);
    if (folder != lastFolder || Clock::now() - looked > std::chrono::seconds(1)) {
        there = peopleOf(folder);
        lastFolder = std::move(folder);
        looked = Clock::now();
    }
    return there;
}

// Its accounts come back as well, or are there: numbers tell who it is.
bool bringsItsPeople(const DataHandle& object, const AccountsOrigin& origin) {
    return OwnersByNumber::stands() ||
           (object.run && (object.run->bringsOtherMachine() || object.run->source.bringsRoot(origin.depth)));
}

// Where one of the marks is missing the name tells, if it is the computer's own.
bool isOfComputer(std::uint32_t computer, const AccountsOrigin& origin, const ObjectsFrom& source) {
    return source.isThisComputer &&
           (origin.computer && computer ? origin.computer == computer : !source.isNameLent);
}

// In another system's folder a number is one of its people, and somebody here may have it as well.
void noteSharedNumber(DataHandle& object, const std::vector<std::uint8_t>& descriptor) {
    thread_local std::pair<std::uint32_t, std::string> lately;  // of one file after the other
    if (OwnersByNumber::stands() || !object.run || !object.run->hasDestination() || !isRestoredByRoot())
        return;
    Sid owner;
    const std::uint32_t user =
        GetSecurityDescriptorOwner(descriptor, &owner) ? uidOf(owner).value_or(root) : root;
    if (user != lately.first) lately = {user, nameOfUser(user)};
    if (user != root && !lately.second.empty())
        object.run->accountIsMissing(AccountsHere::Why::isShared, lately.second, object.name);
}

void findOwner(DataHandle& object, std::vector<std::uint8_t>& descriptor) {
    const std::size_t size = GetSecurityDescriptorLength(descriptor);
    const AccountsOrigin origin = originOfAccounts(descriptor);
    if (isRootsAlone(descriptor)) return descriptor.resize(size);
    if (bringsItsPeople(object, origin)) {
        if (!object.run || !isOfComputer(People().computer(), origin, object.run->source))
            noteSharedNumber(object, descriptor);
        return descriptor.resize(size);
    }
    const PeopleThere& there = peopleAround(object);
    const bool isOfHere =
                   isOfComputer(there.computer, origin, object.run ? object.run->source : ObjectsFrom()),
               isInPlace = !object.run || !object.run->hasDestination(),
               isSameRoot = isInPlace || (origin.depth == 0 && there.people.areHere());
    const AccountsHere& here = withAccountsHere(descriptor, there.people, isOfHere && isSameRoot);
    // A link of root's would lead root's own programs.
    if (here.isMissing && object.has(FILE_ATTRIBUTE_REPARSE_POINT)) return descriptor.resize(size);
    if (object.run && isRestoredByRoot())
        for (const auto& [why, account] : here.told) object.run->accountIsMissing(why, account, object.name);
    const bool isAsBefore =
        isOfHere && std::ranges::equal(here.descriptor, std::span(descriptor).first(size));
    if (!there.people.areHere() && !isAsBefore) noteSharedNumber(object, here.descriptor);
    if (!here.isMissing && !object.isDirectory() && givesSpecialRights(descriptor) &&
        !givesSpecialRights(here.descriptor))
        nlPrintf(17200, object.name);
    descriptor = here.descriptor;
}

// The entry may say what an ordinary user has made up. Whoever may write into a folder gets nothing by it
// that he could not have there: no program that runs as somebody else, and no file of somebody else's.
void doubt(DataHandle& object, std::vector<std::uint8_t>& descriptor) {
    const OthersAround around = othersAround(object.above->number());
    const bool isNew = object.run && object.run->isOfDoubtfulOwner(object.name);
    if (isNew || around.mayWrite || !around.owners.empty()) {
        object.withoutSpecialRights = true;
        if (!object.isDirectory() && givesSpecialRights(descriptor)) {
            descriptor = withoutSpecialRights(descriptor);
            nlPrintf(17200, object.name);
        }
    }
    Sid owner;
    if (around.owners.empty() || !GetSecurityDescriptorOwner(descriptor, &owner)) return;
    const auto user = uidOf(owner);
    if (!user || user == root || std::ranges::find(around.owners, *user) != around.owners.end()) return;
    descriptor =
        withOtherSids(descriptor, [&](const Sid& sid) { return sid == owner ? sidOfUser(root) : sid; });
    nlPrintf(17201, object.name);
}

}  // namespace

std::vector<std::uint8_t> namesForBackup(const DataHandle& object,
                                         const std::vector<std::uint8_t>& descriptor) {
    if (isRootsAlone(descriptor)) return {};
    const PeopleThere& there = peopleAround(object);
    std::u16string_view above = object.spec.hl.view();
    while (above.ends_with(u'\\')) above.remove_suffix(1);
    const auto folders = static_cast<std::size_t>(std::ranges::count(above, u'\\'));
    const std::size_t depth = there.people.areHere() ? 0 : folders - std::min(folders, there.below);
    return namesOfAccounts(descriptor, there, static_cast<std::uint32_t>(depth));
}

void takeSecurity(DataHandle& object, std::vector<std::uint8_t> descriptor) {
    const bool isLink = object.has(FILE_ATTRIBUTE_REPARSE_POINT);  // of which nobody could say anything
    if (object.attrib.mod >= levelOfInodes) {
        findOwner(object, descriptor);
    } else if (isRestoredByRoot() && !isLink) {
        doubt(object, descriptor);
        if (object.isDirectory() && object.run && !object.stoodBefore)
            object.run->ownerIsDoubtful(object.name);
    }
    if (WithoutSpecialRights::stands() && !object.isDirectory() && givesSpecialRights(descriptor))
        WithoutSpecialRights::lose(object.name);
    object.security = std::move(descriptor);
}

}  // namespace zar
