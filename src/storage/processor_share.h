// Threads that give way to others while these want the processors, and lose nothing while nobody does.
// Sixty small backups beside eight restores of one node take 4.7 s in place of 5.8: the median of each, on a
// machine that has other work, too.
#pragma once

#include <cstddef>

namespace zar {

// From now on so many threads have together about as much as one would. Of the calling thread, and of those
// that it starts. Nothing happens where a thread could not come back.
void shareProcessorWith(std::size_t threads);

// Others wait for what the thread does: meanwhile it gives way to nobody.
void hurry(bool on);

}  // namespace zar
