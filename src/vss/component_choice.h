// Components by the names that people give them, and what another machine has to know before it lets this one
// back up its snapshots.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "vss/requestor.h"

namespace zar {

// Of virtual machines, by a list as in the option VMLIST: names between commas, tabs or quotes, "*" for all.
struct ChosenMachines {
    std::vector<std::size_t> entries;     // their places
    std::vector<std::u16string> unknown;  // names that mean none
};
Rc vssSelectHyperVMComponents(const std::vector<vssQueryEntry>& entries, std::u16string_view vmList,
                              ChosenMachines& chosen);

// By which a component is asked for. rc::componentMissing when no writer has one of that name.
Rc vssGetVssRequestStr(std::u16string_view componentName, std::u16string& request);

// How people know the first component of a request; left as it is for writers whose names say enough.
void vssGetCompDisplayName(VssRequestor& requestor, std::uint32_t handle, std::u16string& name);

// Where the list of what was backed up stands, when nobody on this machine keeps versions of it; else empty.
std::u16string vssGetAuditListDir(VssRequestor& requestor);

// For another machine, that has taken snapshots which this one is to back up.
struct VssApplication {
    std::u16string installed;  // the client's directory
    std::u16string documents;  // takes those of the snapshots
    Rc plugin;                 // 4011: there is nothing here that reads snapshots
};
Rc vssQueryApp(std::u16string_view node, std::u16string_view server, VssApplication& application);

}  // namespace zar
