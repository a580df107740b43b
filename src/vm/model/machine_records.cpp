/*
 * Holds viEntry to a fixed layout at compile time: a ZAR_AT line checks the byte at which a member
 * starts, and the last check covers the size of the whole. A member that is added, widened or
 * moved stops the build here instead of shifting what lies behind it.
 */
#include "vm/model/machine_records.h"

namespace zar {

// The host fills the record by these places.
#pragma GCC diagnostic ignored "-Winvalid-offsetof"
#define ZAR_AT(place, member) static_assert(offsetof(viEntry, member) == (place))
ZAR_AT(0, hostAddress);
ZAR_AT(510, ipAddress);
ZAR_AT(766, hostSystem);
ZAR_AT(1022, vmName);
ZAR_AT(1532, DisplayName);
ZAR_AT(2042, uuid);
ZAR_AT(2118, guestId);
ZAR_AT(2374, guestIdentifier);
ZAR_AT(2630, guestFolder);
ZAR_AT(2886, vApp);
ZAR_AT(3142, resourcePool);
ZAR_AT(3398, hostCluster);
ZAR_AT(3654, guestFullName);
ZAR_AT(3910, moref);
ZAR_AT(3934, guestState);
ZAR_AT(4190, alternateGuestName);
ZAR_AT(4446, datacenter);
ZAR_AT(4702, bootTime);
ZAR_AT(4758, more0);
ZAR_AT(4774, changeTrackingEnabled);
ZAR_AT(4775, connectionStateInvalid);
ZAR_AT(4776, connectionState);
ZAR_AT(4826, instanceUuid);
ZAR_AT(4902, snapshotDescription);
ZAR_AT(5158, more1);
ZAR_AT(5234, more2);
ZAR_AT(6002, more3);
ZAR_AT(10098, annotation);
// annotation ends at 10098 + 1025 * 2 = 12148, which is no multiple of 8: an ordinary aligned
// 64-bit number would slide to 12152.
ZAR_AT(12148, memory);
ZAR_AT(12156, isTemplate);
ZAR_AT(12160, vmMoRefP);
ZAR_AT(12168, snapshotMoRefP);
ZAR_AT(12184, pathName);
ZAR_AT(14232, datastore);
ZAR_AT(14488, more4);
ZAR_AT(14548, consolidationNeeded);
ZAR_AT(14552, toolsRunningState);
ZAR_AT(14808, toolsVersionState);
ZAR_AT(15064, more5);
ZAR_AT(15096, more6);
ZAR_AT(15608, more7);
ZAR_AT(15616, vmDiskListP);
ZAR_AT(15624, more8);
ZAR_AT(15632, snapshotDisabled);
ZAR_AT(15636, more9);
ZAR_AT(15644, vmPowerState);
ZAR_AT(15648, faultTolerant);
ZAR_AT(15656, totalDiskSize);
ZAR_AT(15664, placeholder);
ZAR_AT(15668, more10);
// more10 ends at 15668 + 30 * 2 = 15728, a multiple of 8, so no padding follows it.
static_assert(sizeof(viEntry) == 15728);
#undef ZAR_AT

}  // namespace zar
