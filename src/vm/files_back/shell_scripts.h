// What a login by SSH lets run in a machine.
//
//     ShellScripts scripts(shell);
//     if (scripts.canBringFiles()) way = std::make_unique<AgentWay>(scripts);
#pragma once

#include "vm/files_back/guest_shell.h"
#include "vm/guest/guest_operations.h"

namespace zar {

class ShellScripts final : public GuestScripts {
public:
    explicit ShellScripts(GuestShell& shell) : shell_(shell) {}

    // Some logins may only exchange files, and some systems lack what AgentWay needs.
    bool canBringFiles();

    Rc runScript(std::string_view script, std::vector<std::string_view> words,
                 std::int32_t& exitCode) override;
    Rc CopyFileTo(std::u16string_view localSource, const std::string& guestDestination) override;
    Rc CopyFileFrom(const std::string& guestSource, std::u16string_view localDestination) override;

private:
    GuestShell& shell_;
};

}  // namespace zar
