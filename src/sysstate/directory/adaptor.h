// The directory service of a domain, or a copy of it: finds its objects, those that were deleted, too, and
// brings them back.
//
//     ADAdaptor domain;
//     Rc rc = domain.connect();  // rc::directoryUnreachable when there is none
//     std::vector<ADSObject> deleted;
//     rc = domain.EnumerateDeletedObjects(u"OU=Sales,DC=example,DC=org", deleted);
//     rc = domain.ReanimateTombstone(deleted[0].distinguishedName, deleted[0].objectName);
//
// One thread uses an adaptor at a time.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/secret.h"
#include "base/text/ds_date.h"
#include "platform/network/ldap_client.h"

namespace zar {

struct ADSAttribute {
    std::string name;
    std::vector<std::string> values;
};
// As people read them.
std::vector<ADSAttribute> attributesOf(const LdapEntry& entry);
dsDate whenChanged(const LdapEntry& entry);

struct ADSObject {
    std::u16string objectName;         // that it has, or will have when it is back
    std::u16string distinguishedName;  // that it has now
    dsDate whenChanged;
    std::vector<ADSAttribute> attributes = {};  // where they are asked for
};

// A directory as it was when it was backed up, from a text (LDIF).
class SavedDirectory {
public:
    // rc::invalidParameter for a text that is none.
    Rc read(std::u16string_view file);
    const LdapEntry* find(std::u16string_view dn) const;
    // As ADAdaptor::EnumerateAD() finds them in the living one.
    Rc EnumerateAD(std::u16string_view search, std::vector<const LdapEntry*>& found,
                   LdapScope scope = LdapScope::subtree) const;

private:
    std::vector<LdapEntry> entries_;
    std::map<std::u16string, const LdapEntry*> byName_;  // in upper case
    std::u16string domainDN_;
};

class ADAdaptor {
public:
    // Without a server that of this machine, which knows us by our account.
    Rc connect(const std::u16string& server = {}, const std::u16string& login = {},
               const Secret& password = {});
    const std::u16string& domainDN() const { return domainDN_; }

    // The objects that a name, "{its number}", "cn=anna*" or a filter means; of a name those that the scope
    // tells, and without any text the root alone. Parents first. rc::directoryObjectMissing for none.
    Rc EnumerateAD(std::u16string_view search, std::vector<ADSObject>& found,
                   LdapScope scope = LdapScope::subtree);
    // Deleted ones: all, those of a name with all below it, one by "{its number}", or those that fit
    // "cn=anna". Parents first, of several with one name the newest first. Or rc::directoryObjectMissing.
    Rc EnumerateDeletedObjects(std::u16string_view search, std::vector<ADSObject>& found);

    // All that the directory tells of an object, also of a deleted one, or rc::directoryObjectMissing.
    Rc GetObjectAttributes(std::u16string_view dn, std::vector<ADSAttribute>& attributes);

    Rc ObjectExists(std::u16string_view dn, bool& exists);
    // What an object of a copy is called now, which may have got another name or lie elsewhere. Empty when it
    // is gone.
    Rc nameNow(std::u16string_view dn, const SavedDirectory& source, std::u16string& now);

    // It is back under its former name, with what was kept of it; or rc::directoryObjectExists.
    Rc ReanimateTombstone(std::u16string_view tombstone, std::u16string_view newDN);
    // The same for the deleted objects that held it, which are told, highest first.
    using Told = std::function<void(std::u16string_view dn)>;
    Rc MakeTombstonePath(std::u16string_view tombstone, const Told& told);
    // In the place of the object that has the name now. That one is whole again when this fails.
    Rc ReplaceByTombstone(std::u16string_view tombstone, std::u16string_view newDN);

    // Makes an object what it was: reanimated, made anew, or changed. It has its former name again, below
    // whatever its parent is called now. rc::attributesMissing when the directory did not take all
    // attributes: `refused` names them.
    Rc RestoreObject(std::u16string_view dn, const SavedDirectory& source,
                     std::vector<std::u16string>& refused);

    // Writes down all that there is.
    Rc save(std::u16string_view file);

    std::u16string problem() const { return problem_; }  // of the last failure, in the directory's words

private:
    struct Tombstone {
        std::u16string dn, parent, newDN;
        dsDate whenChanged;
        std::string guid;
    };

    Rc mapRC(int result, std::string_view call);
    LdapQuestion ofDeleted() const;
    Rc readTombstones();
    const Tombstone* tombstone(std::u16string_view dn) const;
    Rc writeAttributes(std::u16string_view dn, const LdapEntry& wanted, std::vector<std::u16string>& refused);
    void restoreMemberships(std::u16string_view dn, const LdapEntry& wanted);

    LdapClient client_;
    std::u16string domainDN_, problem_;
    std::optional<std::vector<Tombstone>> tombstones_;  // read once: parents are looked up in it
};

}  // namespace zar
