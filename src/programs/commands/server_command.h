// Running the storage server until it is told to stop.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/rc.h"
#include "session/transport/acceptor.h"
#include "storage/settings/storage_settings.h"

namespace zar {

struct ServerCommand {
    std::string directory;
    std::uint16_t port = 1500;
    std::string settings;          // a settings file; by default "server.opt" in the directory
    std::string certificate, key;  // PEM files
    TlsDemand tlsDemand = TlsDemand::otherMachines;
    std::string agentOf;  // the address of another server at the same directory
    std::uint16_t agentOfPort = 1500;
    bool wantsHelp = false;
    std::string problem;  // why it can't run; empty when it can
};

inline constexpr char serverUsage[] =
    "zarserver DIRECTORY [-port=1500] [-settings=FILE]\n"
    "                    [-certificate=FILE -key=FILE] [-tls=required|optional]\n"
    "                    [-agentof=HOST[:PORT]]\n";
inline constexpr char serverHelp[] =
    "Keeps the backups of several machines in DIRECTORY, until Ctrl-C or SIGTERM.\n"
    "  -settings=FILE         how long they are kept: lines as CLASS in server.opt,\n"
    "                         which lies in DIRECTORY by default and is followed\n"
    "                         while the server runs\n"
    "  -certificate=FILE -key=FILE   the server's own, in place of the one that it\n"
    "                         makes itself\n"
    "  -tls=required          turns away whoever does not speak TLS, also on this\n"
    "                         machine;\n"
    "  -tls=optional          nobody: without TLS others on the way can read all\n"
    "  -agentof=HOST          is the storage agent of that server on a machine that\n"
    "                         reaches the same DIRECTORY without the network: clients\n"
    "                         here with ENABLELANFREE YES store through it what\n"
    "                         LANFREE lines in server.opt name\n"
    "Each machine names the server by TCPSERVERADDRESS in its options file; 'zaradmc\n"
    "-storage=DIRECTORY help' tells how to ask about the backups.\n";

// Where the owner of a store says what is set: "server.opt" in its folder. A server that has another file
// leaves a copy in the folder, which holds until one runs without.
std::u16string settingsFileOf(const std::u16string& folder);
std::u16string copiedSettingsOf(const std::u16string& folder);
// What stands there, when there is such a file.
Rc readSettingsOfStore(const std::u16string& file, StorageSettings& settings, std::string& problem);

ServerCommand readServerCommand(const std::vector<std::string>& arguments);

// Serves until SIGTERM or Ctrl-C. The exit status.
int serve(const ServerCommand& command);

}  // namespace zar
