// Whether a disk is full, or only its user may have no more of it: the errors of Windows don't tell.
#pragma once

namespace zar {

// What it was when a call of this thread last found no room.
bool wasQuotaUsedUp();

}  // namespace zar
