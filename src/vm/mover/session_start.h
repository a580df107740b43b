// Sessions of the client API beside one of the engine: to the same server, for the same node, with the
// same options and its password, which is never made a text.
#pragma once

#include <functional>
#include <memory>
#include <string_view>

#include "base/rc.h"
#include "vm/mover/data_mover.h"

namespace zar {

class SessionObject;

struct ApiSessionWishes {
    bool disableDedup = false;
    std::u16string_view application = vmwareApplication;
    std::u16string_view options = {};  // "-ASNODE=NAME", "-enablelanfree=NO"
    bool blankAsNode = false;
};
// `libraryReady`: whether the caller has a use of the client API already; from then on it has, and ends it
// with termDataMoverAPI.
Rc VmStartAPISession(const std::shared_ptr<SessionObject>& session, vmAPISendData& api, bool& libraryReady,
                     const ApiSessionWishes& wishes = {});

struct vmBackupData_t;
// After a failure of the connection, as long as COMMRESTARTDURATION allows. -1 when it allows nothing.
Rc VmRestartAPISession(vmAPISendData& api, vmBackupData_t& context, std::u16string_view options = {});
// `name` is what the log calls it.
Rc VmRestartAPISession(vmAPISendData& api, const std::shared_ptr<SessionObject>& session, bool& libraryReady,
                       std::u16string_view name, const ApiSessionWishes& wishes = {});

// Does a step whose transactions may go twice. When the line is lost, it is done again over a new one.
Rc VmDespiteLostLines(const std::function<Rc()>& step, const std::function<Rc()>& restart);

}  // namespace zar
