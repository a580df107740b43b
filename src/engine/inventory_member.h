// The hardware inventory: looked at when the engine starts, for the sign-ons that follow.
#pragma once

#include "admin/hardware_scan.h"
#include "base/trace/trace_flags.h"
#include "engine/member.h"

namespace zar {

class InventoryMember : public Holds<HardwareInventoryScan, HardwareScan> {
public:
    Rc start(StartUp&) override {
        constexpr std::uint16_t refreshDays = 115;
        if (!testFlag(TEST_DISABLEHBJPRESCAN)) object_.refresh(refreshDays);
        return {};
    }
};

}  // namespace zar
