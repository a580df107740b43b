// Works inside a machine as the engine does, for the script vm_guests:
//
//     vm_guest MACHINE USER PASSWORD run PROGRAM PARAMETERS      says what it ended with
//     vm_guest MACHINE USER PASSWORD put FILE GUESTFILE
//     vm_guest MACHINE USER PASSWORD get GUESTFILE FILE
//     vm_guest MACHINE USER PASSWORD tree GUESTFOLDER FOLDER
//     vm_guest MACHINE USER PASSWORD variable NAME
#include <iostream>
#include <string_view>

#include "engine/engine.h"
#include "platform/text/text.h"
#include "programs/command_line.h"
#include "vm/guest/guest_operations.h"

using namespace zar;

int main(int count, char** words) {
    if (count < 6) return 2;
    Engine engine;
    EngineSettings settings;
    settings.arguments = {words[0]};
    settings.home = std::getenv("ZAR_HOME");
    if (engine.dsInitProgram(std::move(settings)).failed()) return 2;
    Rc rc;
    {
        WsGuestOperations guest(optCurrentSet(), toUtf16(words[1]), words[2],
                                Secret(std::string_view(words[3])), rc);
        const std::string_view what = words[4];
        const std::string first = words[5], second = count > 6 ? words[6] : "";
        std::int64_t process = 0;
        std::int32_t exitCode = 0;
        std::string value;
        if (rc.ok() && what == "run") {
            rc = guest.StartProgram(first, second, "", true, process);
            if (rc.ok()) rc = guest.GetProcessExitCode(process, exitCode);
            if (rc.ok()) std::cout << "ended with " << exitCode << '\n';
        }
        if (rc.ok() && what == "put") rc = guest.CopyFileTo(enginePath(first), second);
        if (rc.ok() && what == "get") rc = guest.CopyFileFrom(first, enginePath(second));
        if (rc.ok() && what == "tree") rc = guest.RCopyFilesFromDir(first, enginePath(second));
        if (rc.ok() && what == "variable") rc = guest.ReadEnvironmentVariable(first, value);
        if (!value.empty()) std::cout << value << '\n';
        if (rc.failed() && visdk())
            std::cout << "failed " << rc.number() << ": " << visdk()->visdkGetLastSOAPError() << '\n';
    }
    engine.dsTerminate();
    return rc.failed();
}
