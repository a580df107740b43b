/*
 * Asks the space manager of this machine, if there is one, how a stub should come back and whether
 * a restored one still leads to its data. Both checks work from the restore entry and change
 * nothing on the disk.
 */
#include "restore/writing/stub_access.h"

#include "base/current.h"
#include "base/messages/messages.h"
#include "filedata/fs_types.h"
#include "object/file_names.h"
#include "object/stubs.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/paths/reparse_points.h"

namespace zar {

SpaceManager* spaceManagerHere() {
    SpaceManager* const manager = current<SpaceManager>();
    return manager && manager->psIsPiRarAraViLoaded() ? manager : nullptr;
}

StubComesBack psParvexDeltaBaseCheck(const restListEntry& stub) {
    const Options options = optGetCurrentOptions();
    SpaceManager* const manager = current<SpaceManager>();
    FsType type;
    // The order matters: `type` is filled by FioGetFsType() before its code is compared. Any
    // condition that fails brings the file back with its data.
    const bool managed = manager && manager->psIsWinHSMInstalled() && options->restoreMigState &&
                         stub.active && !stub.hasDestination &&
                         FioGetFsType(getDestFileSpec(stub), type).ok() &&
                         (type.code == FsCode::ntfs || type.code == FsCode::refs);
    if (!managed) return StubComesBack::withData;
    return options->restoreCheckStubAccess && manager->psIsPiRarAraViLoaded() ? StubComesBack::aloneIfReadable
                                                                              : StubComesBack::alone;
}

void psParvexOldStubAccessCheck(const restListEntry& restored) {
    const attrib_t& attrib = restored.attrib;
    // All three attributes must be set together; one or two of them also occur on ordinary files.
    if (psIsParvexStubFile(attrib) || (attrib.dep.dwFileAttributes & attributesOfStubs) != attributesOfStubs)
        return;
    const fileSpec_t spec = getDestFileSpec(restored);
    const std::u16string name = fmGetFullName(spec);
    // The attributes are only a hint, the tag on the restored file decides.
    if (!HasFileParvexReparseTag(name)) return;
    SpaceManager* const manager = current<SpaceManager>();
    // A loaded manager is asked about this very stub. Otherwise it is enough that the manager is
    // installed; with no manager at all the user is told.
    const bool leadsSomewhere =
        manager && (manager->psIsPiRarAraViLoaded() ? manager->psIsStubReadable(name, fmGetRealVolume(spec))
                                                    : manager->psIsWinHSMInstalled());
    if (!leadsSomewhere) nlPrintf(9857, name);
}

}  // namespace zar
