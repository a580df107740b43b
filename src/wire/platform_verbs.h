// What a client has found out about the machines of a virtual infrastructure.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/fields.h"

namespace zar::verb {

// The applications in one machine, as a scan has found them, or why it has found none.
struct AddPlatformRelationship : VersionedVerb<0x67600, 59> {
    std::uint16_t groupType = 0, scanResult = 0;
    dsDate scanDate;
    Text<VF_WIDE> node, center, datacenter, platform, details, machineGuid, applications, message;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, groupType, scanResult, scanDate, node, center, datacenter, platform, details,
                 machineGuid, applications, message);
    }
};

}  // namespace zar::verb
