// A mount agent that a test writes, in the place of the installed one.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "platform/registry/registry.h"
#include "platform/test_machine.h"

namespace zar {

// Writes the registry value that init() reads and puts the script where init() then looks,
// executable for its owner. The path ends in a backslash because init() appends to it directly;
// its size counts bytes, two a character, with the ending null.
inline void installAgent(const TestMachine& machine, std::string_view script) {
    HKEY key = nullptr;
    DWORD error = 0;
    const std::u16string path = u"C:\\agent\\";
    EXPECT_TRUE(RegCreatePathEx(HKEY_LOCAL_MACHINE, u"SOFTWARE\\OKV\\Mendrel", key, error));
    EXPECT_TRUE(setRegValue(key, u"InstallPath", path.c_str(), REG_SZ,
                            static_cast<DWORD>(path.size() + 1) * 2, error));
    RegCloseKey(key);
    machine.write("agent/shell/MendrelShell.exe", script);
    std::filesystem::permissions(machine.linuxPath("agent/shell/MendrelShell.exe"),
                                 std::filesystem::perms::owner_all);
}

}  // namespace zar
