// The hardware inventory, for the server to know: a program below the client's directory, ours or another,
// writes it to a file now and then, and sign-ons tell what stands there. Nothing depends on it.
//
//     hbj\bin\hbjscan -o hbjScanOutput.xml -c hbj\hbjConfig.xml
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "session/sign_on/sign_on_exchange.h"

namespace zar {

struct InventoryPlaces {
    std::u16string scanner, configuration;
    std::u16string inventory;  // beside the error log

    static InventoryPlaces ofThisMachine();
};

enum class MayScan : bool { no, yes };
// Runs the scanner when the file is missing, no inventory, or older than so many days; 0 stands
// for any age. Reads the file when `inventory` is given. -1 when there is nothing to tell.
Rc hbjScanHardware(const InventoryPlaces& places, std::uint16_t refreshDays, MayScan mayScan,
                   HardwareInventory* inventory);

// Reads what it knows and passes over all else.
HardwareInventory hbjParseScanOutput(std::string_view xml);

// Of the engine.
class HardwareInventoryScan : public HardwareScan {
public:
    Rc read(std::uint16_t refreshDays, HardwareInventory& inventory) override;
    void refresh(std::uint16_t refreshDays) override;
};

}  // namespace zar
