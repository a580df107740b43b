// How a machine is right now: whether it runs, and what its disks lie on.
//
//     const VirtualMachineStatus status(vimP(), record.VMUUID);
//     if (status.found() && status.powerState() == host::powerState::off) ...
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "vm/model/machine_records.h"

namespace zar {

struct VirtualMachineDiskInfo {
    enum class Type { unknown, file, rawDevice } type = Type::unknown;
    std::int32_t key = 0;
    std::int64_t capacity = 0;  // in bytes
    std::string diskMode = {}, fileName = {}, label = {}, summary = {}, deviceName = {}, uuid = {};
    // Of a raw device, as the host reaches it.
    bool pathActive = false;
    std::string address = {}, iScsiName = {};

    std::string print() const;
};

class VirtualMachineStatus {
public:
    // By its UUID: another one may have its name by now. What can't be learned is left as it is.
    VirtualMachineStatus(VimBinding* binding, std::string_view uuid);

    // Why something is missing. A machine that is gone is no failure.
    Rc result() const { return result_; }
    bool found() const { return vm_; }
    Reference vm() const { return vm_; }
    std::int32_t powerState() const { return powerState_; }
    const std::vector<VirtualMachineDiskInfo>& disks() const { return disks_; }

    std::string print() const;

private:
    Rc GatherStatusInformation(std::string_view uuid);
    Rc GatherHardware();
    Rc GatherPaths(Reference computer);

    VimBinding* const binding_;
    Reference vm_ = nullptr;
    std::string name_;
    std::int32_t powerState_;
    std::vector<VirtualMachineDiskInfo> disks_;
    Rc result_;
};

}  // namespace zar
