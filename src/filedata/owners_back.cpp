#include "filedata/owners_back.h"

#include <algorithm>

#include "base/files/long_path.h"
#include "base/messages/messages.h"
#include "filedata/attributes/attribute_record.h"
#include "filedata/data_handle.h"
#include "platform/files/files.h"
#include "platform/files/object_ref.h"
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

// Where the accounts of the backup are those of the place, too, numbers tell who it is.
void findOwner(DataHandle& object, std::vector<std::uint8_t>& descriptor) {
    const AccountsHere& here = withAccountsHere(descriptor);
    const bool isSame = here.missing.empty() && descriptor.size() >= here.descriptor.size() &&
                        std::equal(here.descriptor.begin(), here.descriptor.end(), descriptor.begin());
    // A link of root's would lead root's own programs.
    const bool isLinkOfNobody = !here.missing.empty() && object.has(FILE_ATTRIBUTE_REPARSE_POINT);
    const bool stays = isSame || isLinkOfNobody || OwnersByNumber::stand() ||
                       (object.run && object.run->bringsOtherMachine()) || hasOtherAccounts(folderOf(object));
    if (stays) return descriptor.resize(GetSecurityDescriptorLength(descriptor));
    if (!here.missing.empty() && object.run && isRestoredByRoot())
        object.run->ownerIsMissing(here.missing, object.name);
    descriptor = here.descriptor;
}

// The entry may say what an ordinary user has made up. Whoever may write into a folder gets nothing by it
// that he could not have there: no program that runs as somebody else, and no file of somebody else's.
void doubt(DataHandle& object, std::vector<std::uint8_t>& descriptor) {
    const FolderOwners around = ownersAround(folderOf(object));
    const bool isNew = object.run && object.run->isOfDoubtfulOwner(object.name);
    if (isNew || around.isForAll || !around.people.empty()) {
        object.withoutSpecialRights = true;
        if (!object.isDirectory() && givesSpecialRights(descriptor)) {
            descriptor = withoutSpecialRights(descriptor);
            nlPrintf(17200, object.name);
        }
    }
    Sid owner;
    if (around.people.empty() || !GetSecurityDescriptorOwner(descriptor, &owner)) return;
    const auto user = uidOf(owner);
    if (!user || user == root || std::ranges::find(around.people, *user) != around.people.end()) return;
    descriptor =
        withOtherSids(descriptor, [&](const Sid& sid) { return sid == owner ? sidOfUser(root) : sid; });
    nlPrintf(17201, object.name);
}

}  // namespace

std::vector<std::uint8_t> namesForBackup(const DataHandle& object,
                                         const std::vector<std::uint8_t>& descriptor) {
    thread_local std::u16string lastFolder;
    thread_local bool isOther = false;
    std::vector<std::uint8_t> names = namesOfAccounts(descriptor);
    if (names.empty()) return names;
    if (std::u16string folder = folderOf(object); folder != lastFolder) {
        isOther = hasOtherAccounts(folder);
        lastFolder = std::move(folder);
    }
    return isOther ? std::vector<std::uint8_t>() : names;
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
