// The order for a machine, as the host takes it. It points into the options, which outlive it.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "base/rc.h"
#include "vm/machine/creation_wishes.h"
#include "vm/machine/device_options.h"
#include "vm/model/machine_records.h"

namespace zar {

class MachineOrder {
public:
    MachineOrder(VimBinding* binding, visdkVmDeviceOptions& options, const host::ConfigTarget& target,
                 MachineOrderKind kind, const CreationWishes& wishes);

    // The datastore is where its own files go.
    void begin(const std::string& datastore);
    // In this order: what disks hang on, the disks, all else. A second try asks for the least that boots.
    void addControllers();
    Rc addDisks(Reference datacenter, Reference computer);
    void visdkLoadVMConfigSpecMaxOrMin(bool most);

    const host::VirtualMachineConfigSpec& spec() const { return spec_; }

private:
    void add(visdkVirtualDevice& device);
    void addDevice(std::span<const DeviceKind> kinds);
    Rc addVMDKDevice(visdkVirtualDevice& disk, Reference datacenter);
    Rc addRDMDevice(visdkVirtualDevice& disk, Reference datacenter);
    Rc switchToRDMDevice(Reference computer);
    void place(visdkVirtualDevice& disk, const std::string& datastore, std::int32_t blockSizeInMB);
    std::string datastoreFor(const std::string& ofDisk) const;
    void trimShares(host::VirtualDisk& disk) const;
    visdkVirtualDevice& flatDiskOf(const visdkVirtualDevice& mapping);
    void choosePlainNetwork(visdkVirtualDevice& card);
    void addCards();
    void addDistributedCard(visdkVirtualDevice& card);
    void loadMost();
    void loadLeast();
    void visdkConfigSpecAPIVersionReinspection();

    VimBinding* const binding_;
    visdkVmDeviceOptions& options_;
    const host::ConfigTarget& target_;
    const MachineOrderKind kind_;
    const CreationWishes& wishes_;
    const std::string& apiVersion_;
    host::ObjectStore& store_;  // the options' own: they keep what the order changes in them
    host::VirtualMachineConfigSpec spec_, least_;  // the second: what each machine has
};

}  // namespace zar
