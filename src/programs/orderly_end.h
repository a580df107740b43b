// Whether a program can do its work, and the sentence with which it ends when it can't.
#pragma once

#include <string>

namespace zar {

// What the system lets this program have: memory and open files. Why no work should begin, which would fail
// somewhere in the middle; empty when there is enough.
std::string lackingMeansText();

// The last resort: what nobody could handle ends the program with a sentence and status 12.
int endInOrder(int (*program)(int argc, char** argv), int argc, char** argv) noexcept;

}  // namespace zar
