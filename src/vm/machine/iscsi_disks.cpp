/*
 * Finds the disk that a computer reaches through an iSCSI target, and turns arbitrary names into
 * ones made of the characters allowed for targets. The lookup goes from the target's name through
 * the multipath units to the list of disks.
 */
#include "vm/machine/iscsi_disks.h"

#include <algorithm>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "platform/text/letters.h"
#include "vm/machine/codes.h"
#include "vm/machine/lookups.h"

namespace zar {

using namespace host;

Rc getScsiLunForiScsiTarget(VimBinding* binding, Reference computer, const std::string& target,
                            ScsiLun& lun) {
    Answer<HostStorageDeviceInfo> storage;
    // A failed query and an empty answer are treated alike, and no message is given here.
    if (visdkQueryHostStorageDeviceInfo(binding, computer, storage).failed() || !storage) return rc::refused;
    if (!storage->multipathInfo || storage->multipathInfo->lun.empty() || storage->scsiLun.empty()) {
        nlPrintf(1746);
        return rc::refused;
    }
    for (const HostMultipathInfoLogicalUnit* const unit : storage->multipathInfo->lun) {
        const bool leadsThere = std::ranges::any_of(unit->path, [&target](const HostMultipathInfoPath* path) {
            const auto* const transport = as<HostInternetScsiTargetTransport>(path->transport);
            return transport && transport->iScsiName == target && !transport->address.empty();
        });
        if (!leadsThere) continue;
        // The unit's id is the disk's UUID, which joins the two lists. A unit without its disk is
        // skipped, as a later one may still fit.
        const auto found = std::ranges::find(storage->scsiLun, unit->id, &ScsiLun::uuid);
        if (found == storage->scsiLun.end()) continue;
        // Copied out because the answer ends with this function; on failure the caller's object
        // stays as it was.
        lun = **found;
        lun.displayName = nullptr;  // belongs to the answer
        return {};
    }
    nlPrintf(1748, target);
    return rc::vmLunMissing;
}

std::string visdkMakeIscsiName(std::string name) {
    for (std::size_t i = 0; i < name.size(); ++i) {
        char& byte = name[i];
        if (isAsciiCapital(byte)) {
            byte = asciiLower(byte);
        } else if (!(isAsciiLetterOrDigit(byte) || byte == ',' || byte == '-' || byte == '.' ||
                     byte == ':')) {
            // The position is added, so "__" becomes "56": 95 + 0 and 96 each leave their last
            // digit. Going through signed char gives bytes above 127 the same digit whether or not
            // the platform's char is signed.
            const auto value = static_cast<std::uint64_t>(std::int64_t{static_cast<signed char>(byte)});
            byte = static_cast<char>('0' + (value + i) % 10);
        }
    }
    return name;
}

}  // namespace zar
