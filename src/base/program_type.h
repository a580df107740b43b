#pragma once

#include <cstdint>

namespace zar {

// What kind of program runs the engine; the numbers are a contract.
enum class ProgramType : std::uint8_t {
    backup = 0,
    admin = 1,
    backupGui = 2,
    odbcDriver = 3,
    api = 4,
    spaceManagement = 5,
    acceptor = 6,
    webClient = 7,
    journal = 8,
    utility = 9,
    utilityCommandLine = 10,
    utilityGui = 11,
    javaGui = 12,
};

}  // namespace zar
