// What is looked at before a backup of components begins.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "c2c/agent_sign_on.h"
#include "options/policy/policy_set.h"
#include "snapshot/offloaded_backup.h"
#include "vss/requestor.h"

namespace zar {

// rc::copyPluginMissing without the plug-in that takes the snapshots.
Rc vssCheckPlugin();

struct VolumeToCheck {
    std::u16string name;
    std::u16string uniqueName;  // "\\?\Volume{...}\": how cluster volumes are known, too
};
// rc::vssNotSupported for the first one that no provider can take a snapshot of; people are told which.
Rc vssCheckVolumeSupport(VssRequestor& requestor, const std::vector<VolumeToCheck>& volumes);

// Another machine that is to back up this one's snapshots says where their documents go there. It is asked
// once.
Rc vssCheckRemote(VssRequestor& requestor, AgentSession& agent, std::u16string& documents);

// One of this machine's documents is to lie there as well, once each: `files` is for all that are sent.
// rc::invalidParameter before the other machine has said where.
Rc vaddRemoteFile(const VssRequestor& requestor, std::u16string_view localDir, std::u16string_view name,
                  OffloadDocuments::Pairs& files);

// The writers without which a system state is none; people are told who is missing. The test flag
// SKIPCHECKFORVSSWRITERS does without them.
Rc vssCheckSystemWriters();

// For who only lists components, without a requestor of his own.
Rc vssQueryComponents(std::vector<vssQueryEntry>& entries, std::u16string_view writer = {},
                      bool ignoreExcludeOptions = false);

enum class ComponentEvent : std::uint8_t { backup = 1, restore = 2, flatRestore = 5 };
struct ComponentNews {
    std::u16string writer, component, caption, destination, type, method;
};
// In the system's event log.
void vssLogComponentEvent(ComponentEvent kind, const ComponentNews& news);

// The class that a destination's backups are bound to: the default one where the named one is not there or
// keeps no backups, which people are told. rc::noBackupGroup when that keeps none either.
struct ComponentPolicy {
    std::uint32_t mgmtClass = 0, copyGroup = 0;
    std::uint16_t versions = 0, days = 0xFFFF;  // 0xFFFF: no limit
    std::u16string name = {};
};
Rc GetPolicyInfo(const PolicySet& policy, std::u16string_view className, std::u16string_view destination,
                 ComponentPolicy& found);

}  // namespace zar
