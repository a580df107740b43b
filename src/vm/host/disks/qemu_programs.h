// The programs that come with QEMU: qemu-img and qemu-nbd.
#pragma once

#include <string>
#include <vector>

namespace zar {

// Its name comes first. False when it fails; `output` is what it says.
bool runProgram(std::vector<std::string> arguments, std::string& output);

}  // namespace zar
