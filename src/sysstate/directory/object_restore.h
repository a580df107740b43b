// Objects of the directory return one by one, each with what holds it and what was in it.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "sysstate/directory/adaptor.h"

namespace zar {

// A backup of the system state has the directory in this file, for restores of single objects.
inline constexpr std::u16string_view savedDirectoryName = u"directory.ldif";

// What people hear and decide.
struct DirectoryNews {
    std::function<void(std::u16string_view dn)> restored;
    std::function<void(std::u16string_view dn, Rc why, std::u16string_view problem)> failed;
    // rc::abortedByUser ends the restore, rc::success replaces the object that has the name, any other keeps
    // it.
    std::function<Rc(std::u16string_view dn)> exists;
};

// The domain of this machine, or that of the test flags ADLDAPSERVER, ADLDAPLOGIN and ADLDAPPASSWORD.
Rc connectToDomain(ADAdaptor& domain);

// The directory as a backup of the system state has exported it: as a text, or as the database itself, which
// its own program serves then.
Rc readExported(const std::u16string& folder, SavedDirectory& copy);

// Deleted objects by a name, "cn=anna" or "{number}": those below it, too, and first those that held them.
// What the directory forgets of a deleted object is gone.
Rc psTombstoneRestore(ADAdaptor& domain, std::u16string_view search, const DirectoryNews& news);

// Objects with all their attributes: those of an exported directory, or without one those that were deleted
// from the domain. What is meant: see ADAdaptor.
Rc adEnumerateObjects(std::u16string_view search, const std::optional<std::u16string>& exported,
                      std::vector<ADSObject>& found);

// Objects become what they were in a copy of the directory: by a name with all below it, by "cn=anna*", a
// filter or "{number}" alone.
Rc psADRestore(ADAdaptor& domain, const SavedDirectory& copy, std::u16string_view search,
               const DirectoryNews& news);

}  // namespace zar
