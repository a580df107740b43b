// The engine's environment variables, read once while it starts.
#pragma once

#include <optional>
#include <string>

namespace zar {

// Values without one pair of quotes around them; paths in drive form. Nothing for
// a variable that is not set.
struct Environment {
    std::optional<std::u16string> zarLog;     // ZAR_LOG: the directory of the default logs
    std::optional<std::u16string> zarDir;     // ZAR_DIR: the installation directory
    std::optional<std::u16string> zarConfig;  // ZAR_CONFIG: the options file
    std::optional<std::u16string> lang;       // LANG
    std::optional<std::u16string> zariLog, zariDir, zariConfig;
    std::optional<std::u16string> zarOdbcConfig, zarOdbcDir, zarOdbcLog;
    std::optional<std::u16string> zargDir;
    std::optional<std::u16string> zarCdp;
};

Environment envLoadVars();

}  // namespace zar
