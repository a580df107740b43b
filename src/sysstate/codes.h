// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc databaseNotExported{270};
inline constexpr Rc databaseNotImported{271};
inline constexpr Rc databaseNotSaved{278};
inline constexpr Rc databaseNotBack{279};
inline constexpr Rc directoryStopped{4319};
inline constexpr Rc directoryRuns{4320};         // which a restore can't have
inline constexpr Rc hivesNotSaved{4323};
inline constexpr Rc hivesNotActivated{4324};
inline constexpr Rc certificatesStopped{4328};
inline constexpr Rc certificatesRun{4329};       // which a restore can't have
inline constexpr Rc domainNotPrepared{4330};
inline constexpr Rc policiesNotPrepared{4332};
inline constexpr Rc policiesNotBack{4333};
inline constexpr Rc serviceFailedAtStart{4350};  // while its data was prepared
inline constexpr Rc serviceFailed{4351};
inline constexpr Rc directoryUnreachable{5821};
inline constexpr Rc directoryObjectExists{5823};
inline constexpr Rc directoryNameInvalid{5824};
inline constexpr Rc directoryNotAllowed{5827};
inline constexpr Rc directoryFailed{5828};
inline constexpr Rc attributesMissing{5829};
inline constexpr Rc directoryNotMounted{5831};
inline constexpr Rc classViolation{5832};
inline constexpr Rc directoryValueMissing{5833};
inline constexpr Rc directoryUnwilling{5835};
}  // namespace zar::rc
// clang-format on
