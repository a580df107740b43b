// What a process still has to do, should it be killed: written down before, in a folder of the machine's
// directory, and done once by the next command that looks there.
//
//     Debt debt;
//     DWORD error = debt.begin("unmounted", text);
//     … /srv is not mounted …
//     debt.end();
//
//     payDebts("unmounted", [](const std::string& text) { …; return true; });
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/types.h"

namespace zar {

class Debt {
public:
    DWORD begin(std::string_view folder, std::string_view text);  // 0 or a Win32 code
    // The one that a process has left which has ended, while it says just that.
    bool takeOver(std::string_view folder, std::string_view text);
    void add(std::string_view text);  // it is on the disk when this returns
    void end();

private:
    friend void payDebts(std::string_view folder, const std::function<bool(const std::string& text)>& pay);
    bool take(const std::string& file, std::string& text);

    std::string file_;
    Descriptor lock_;  // this process lives
};

// `pay` answers whether that is settled: what waits for people is met again by the next command.
void payDebts(std::string_view folder, const std::function<bool(const std::string& text)>& pay);

// The texts of all, also of processes that live.
std::vector<std::string> debtsOf(std::string_view folder);

}  // namespace zar
