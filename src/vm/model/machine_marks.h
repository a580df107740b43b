// What a host notes among the extra settings of a machine's descriptor, for the restore.
#pragma once

namespace zar::host {

inline constexpr const char* ownTpm = "libvirt.tpm";  // it has one, whose keys are in no backup

}  // namespace zar::host
