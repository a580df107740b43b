// What the administrative client knows while it runs. Its main thread alone uses it.
#pragma once

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "base/secret.h"
#include "platform/processes/console.h"

namespace zar {

class SessionObject;

enum class AdminMode : std::uint8_t {
    batch = 0,  // one command, from the command line
    interactive = 1,
    console = 2,  // shows what the server reports
    mount = 3,    // shows which media it wants
};

struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, CloseFile>;

struct AdminMacro {
    File file;
    std::string command;  // that began it, with the arguments
};

struct admState {
    AdminMode mode = AdminMode::interactive;

    std::atomic<bool> stopped{false};  // by a signal
    bool ends = false;                 // there is nothing more to do
    bool uncommitted = false;          // what a macro has changed so far

    std::int32_t maxRc = 0;    // the exit status
    std::int32_t macroRc = 0;  // the highest of the running macros
    std::vector<AdminMacro> macros;
    std::int32_t macroDepth() const { return static_cast<std::int32_t>(macros.size()); }

    // Where output goes besides the console: one command's, and all of it.
    std::int32_t redirectDepth = -1;  // of the macros when it began; -1 for none
    File redirectStream;
    std::int32_t outfileOpenRc = 0;
    std::string outfileName;
    File outfileStream;
    bool outfileToStdout = false;

    // Switches
    bool itemCommit = false, noConfirm = false, echo = false, quiet = false;
    bool commaDelimited = false, tabDelimited = false, dataOnly = false;
    bool newlineAfterPrompt = false, alwaysPrompt = false, checkAliasHalt = false;
    enum class Display : std::uint8_t { byWidth, table, list } displayMode = Display::byWidth;

    bool aliasCheckPending = true;
    std::string haltAlias;

    Secret command;      // from the command line, until it was carried out
    Secret lastCommand;  // for "="

    std::string responsePiece;  // of the server's answer, not read yet from here on
    std::size_t responseAt = 0;

    std::shared_ptr<SessionObject> session;

    // It sends no commands and shows what the server says, until somebody has seen enough.
    bool follows() const { return mode == AdminMode::console || mode == AdminMode::mount; }
    bool redirected() const { return redirectDepth >= 0; }
    // Whoever wants a file on the standard output sends it somewhere else.
    bool isForFile() const { return redirected() || outfileToStdout; }
    // Somebody is there to say yes before something goes for good, wherever the output goes.
    bool asks() const {
        const bool isTyped =
            mode == AdminMode::interactive || (mode == AdminMode::batch && inputIsTerminal());
        return isTyped && macros.empty() && !noConfirm;
    }
    // Nothing but the file hears of it.
    bool consoleIsSilent() const { return quiet || (mode == AdminMode::batch && outfileStream); }
};

}  // namespace zar
