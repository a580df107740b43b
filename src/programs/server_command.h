// Running the storage server until it is told to stop.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/rc.h"
#include "storage/storage_settings.h"

namespace zar {

struct ServerCommand {
    std::string directory;
    std::uint16_t port = 1500;
    std::string settings;          // a settings file; by default "server.opt" in the directory
    std::string certificate, key;  // PEM files: clients may, or must, speak TLS
    bool tlsRequired = false;
    bool wantsHelp = false;
    std::string problem;  // why it can't run; empty when it can
};

inline constexpr char serverUsage[] =
    "zarserver DIRECTORY [-port=1500] [-settings=FILE]\n"
    "                    [-certificate=FILE -key=FILE [-tls=required]]\n";

// Where the owner of a store says what is set: in `file`, or in "server.opt" in its folder.
std::u16string settingsFileOf(const std::u16string& folder, const std::string& file = {});
// What stands there, when there is such a file.
Rc readSettingsOfStore(const std::u16string& file, StorageSettings& settings, std::string& problem);

ServerCommand readServerCommand(const std::vector<std::string>& arguments);

// Serves until SIGTERM or Ctrl-C. The exit status.
int serve(const ServerCommand& command);

}  // namespace zar
