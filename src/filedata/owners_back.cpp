#include "filedata/owners_back.h"

#include <algorithm>

#include "base/files/long_path.h"
#include "base/messages/messages.h"
#include "filedata/attributes/attribute_record.h"
#include "filedata/data_handle.h"
#include "platform/files/files.h"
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

void takeSecurity(DataHandle& object, std::vector<std::uint8_t> descriptor) {
    const bool isLink = object.has(FILE_ATTRIBUTE_REPARSE_POINT);  // of which nobody could say anything
    if (object.attrib.mod < levelOfInodes && isRestoredByRoot() && !isLink) {
        doubt(object, descriptor);
        if (object.isDirectory() && object.run && !object.stoodBefore)
            object.run->ownerIsDoubtful(object.name);
    }
    object.security = std::move(descriptor);
}

}  // namespace zar
