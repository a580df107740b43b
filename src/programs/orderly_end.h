// The last resort of a program: what nobody could handle ends it with a sentence and status 12.
#pragma once

namespace zar {

int endInOrder(int (*program)(int argc, char** argv), int argc, char** argv) noexcept;

}  // namespace zar
