// Runs until somebody ends it: that is the word that the snapshot is there.
#include "snapshot_signals.h"

int wmain(void) {
    if (!CreateMutexW(NULL, TRUE, HOLD)) return 1;
    Sleep(INFINITE);
    return 0;
}
