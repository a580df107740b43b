/*
 * Turns the id of a snapshot provider into a small type number. Known ids are compared first, and
 * one of them has its type asked for by volume. An id that is none of these, and not empty, is
 * looked up in the text file on the system drive; what is not found there stays
 * snapshotBy::unknown.
 */
#include "snapshot/provider_types.h"

#include <cstdlib>
#include <string>

#include "base/files/config_lines.h"
#include "base/trace/trace.h"
#include "cluster/snapshot_restore.h"
#include "platform/snapshots/shadow_copies.h"
#include "platform/text/text.h"
#include "system/machine/file_subsystem.h"

namespace zar {
namespace {

// The last line that names it counts.
std::uint8_t typeInUserFile(std::u16string_view providerId) {
    std::uint8_t type = snapshotBy::unknown;
    ConfigFile file;
    if (file.open(std::u16string{psGetSystemDriveLetter()} + u":\\vssprovider.txt").failed()) return type;
    while (const auto line = file.nextLine()) {
        const std::size_t equals = line->find(u'=');
        // The id only has to begin what follows the first '=', so more text may stand behind it. A
        // matching line whose left side is no number gives 0, which is snapshotBy::unknown.
        if (equals != line->npos && line->substr(equals + 1).starts_with(providerId))
            type = static_cast<std::uint8_t>(std::atoi(toUtf8(line->substr(0, equals)).c_str()));
    }
    return type;
}

}  // namespace

std::uint8_t vssGetSnapProviderType(std::u16string_view volume, std::u16string_view providerId) {
    std::uint32_t type = snapshotBy::unknown;
    if (providerId == u'{' + toUtf16(textOf(systemProvider)) + u'}')
        type = snapshotBy::machine;
    else if (providerId == zylProviderId)
        type = snapshotBy::zyl;
    else if (providerId == okvProviderId)
        (void)getOKVProviderType(volume, type);
    else if (!providerId.empty())
        type = typeInUserFile(providerId);
    ZAR_TRACE(TR_VSS, "vssGetSnapProviderType(): '%s' of vol '%s' is of type %u\n", providerId, volume, type);
    return static_cast<std::uint8_t>(type);
}

}  // namespace zar
