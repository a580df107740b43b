// Descriptors on their way to another place, where they mean other accounts or fewer rights.
#pragma once

#include <sys/stat.h>

#include <functional>
#include <string_view>
#include <vector>

#include "platform/files/object_ref.h"
#include "platform/security/security.h"

namespace zar {

// Owner, group and whom its lists name, each as `change` answers for it. An entry for a SID that is not valid
// goes.
std::vector<BYTE> withOtherSids(SecurityBytes descriptor, const std::function<Sid(const Sid&)>& change);

// Of a Linux object; 0 for others.
std::uint32_t modeOfSecurity(SecurityBytes descriptor);

// Of a folder: see PosixAcl.
bool keepsSomeOut(SecurityBytes descriptor);

// Whether programs would run as their owner or group: setuid and setgid. The same without.
bool givesSpecialRights(SecurityBytes descriptor);
std::vector<BYTE> withoutSpecialRights(SecurityBytes descriptor);

// What may be done with a file on a machine where its groups are other people: they may what everybody may.
std::uint32_t rightsElsewhere(HANDLE file);
// For a new file of the caller's, which was its owner's alone so far. Its umask keeps back what it always
// does.
void giveNewFile(HANDLE file, std::uint32_t rights);

// For a folder that is there: its own owner and, of its rights, those that the descriptor gives as well.
std::vector<BYTE> withRightsOfBoth(HANDLE folder, SecurityBytes descriptor);

// What a descriptor says of the object's owner, group and mode, without what lists give to others.
std::vector<BYTE> withoutLists(HANDLE object, SecurityBytes descriptor);

// Whether a folder that is there belongs to somebody who may have put it there, and could not use it by the
// descriptor: he would see what root brings there. Who called root may. `isNamed`: root has said where all is
// to go, and means him when the place is in a home of his. `eitherWay`: or the descriptor's owner could not
// use the one that is there.
bool shutsOutOwner(HANDLE folder, SecurityBytes descriptor, bool isNamed, bool eitherWay = false);

// Of a folder at two times: whether somebody may use it now who could not then.
bool letsInMore(SecurityBytes now, SecurityBytes then);

// Whether the descriptor would open a folder to more people, and may be another one's: who exchanges names
// there gives a closed folder that of an open one.
bool opensOther(HANDLE folder, SecurityBytes descriptor);

// Whether the descriptor would give a folder to somebody who could not change anything in it, with what
// others have there, and he may have put it where it is.
bool givesAway(HANDLE folder, SecurityBytes descriptor);

// What a folder has that a restore makes, until it gets its own rights: it is its owner's alone, and sticky.
// After a restore that was killed the next one knows it by that. Root gives it to somebody when a restore has
// ended without them. Where files come into it before, root marks it with its path as only root can: somebody
// may give it another name, to get that one's rights.
inline constexpr std::uint32_t unfinishedFolder = S_IFDIR | S_ISVTX | S_IRWXU;
std::vector<BYTE> unfinishedFolderSecurity();
void markUnfinished(const ObjectRef& folder, std::u16string_view path);
void markFinished(HANDLE folder);
// `path`: as which it is to be restored.
bool isUnfinished(std::u16string_view folder, std::u16string_view path);
bool isUnfinished(HANDLE folder, std::u16string_view path);

}  // namespace zar
