// What the machines of this computer never have, or nobody can do for them yet.
#include "vm/host/exports.h"
#include "vm/host/libvirt/libvirt.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

// The one refusal that the functions below share: their callers see rc::hostRefused, whatever was
// asked for. No argument is looked at.
Rc absent() {
    return failure(rc::hostRefused, "libvirt has nothing like that");
}

}  // namespace

Rc visdkRevertToSnapshot(VimBinding*, Reference) {
    return absent();
}
// Unlike its neighbours this one succeeds and leaves the list as it came. A caller who passes an
// empty list finds no disks to offer, and need not handle an error.
Rc visdkQueryAvailableDisksForVmfs(VimBinding*, Reference, std::vector<std::string>&) {
    return {};
}
Rc visdkMarkAsTemplate(VimBinding*, Reference) {
    return absent();
}
Rc visdkMarkAsVirtualMachine(VimBinding*, Reference, Reference, Reference) {
    return absent();
}

// Storage networks of a host.
Rc visdkRescanHba(VimBinding*, Reference, const std::string&) {
    return absent();
}
Rc visdkAddInternetScsiSendTarget(VimBinding*, Reference, const std::string&, const std::string&) {
    return absent();
}
Rc visdkRemoveInternetScsiStaticTarget(VimBinding*, Reference, const std::string&, const std::string&,
                                       const std::string&) {
    return absent();
}
// The answer is not touched, so what it holds means something only after the returned code has
// been looked at. The same goes for visdkAddCustomAttribute below.
Rc visdkQueryAssignedLicenses(VimBinding*, Reference, Reference,
                              host::Answer<std::vector<host::LicenseAssignment*>>&) {
    return absent();
}
Rc visdkAddCustomAttribute(VimBinding*, host::Answer<host::CustomFieldDef>&, const std::string&,
                           const std::string&) {
    return absent();
}
Rc visdkSetCustomAttributeValue(VimBinding*, Reference, std::int32_t, const std::string&) {
    return absent();
}

// Volumes of a guest on this computer.
Rc vddksdkMountVolumes(DiskConnection*, std::int32_t) {
    return absent();
}
Rc vddksdkUnmountVolumes(DiskConnection*) {
    return absent();
}

}  // namespace zar
