// Sessions of the client API beside one of the engine: to the same server, for the same node, with the
// same options and its password, which is never made a text.
#pragma once

#include <memory>
#include <string_view>

#include "base/rc.h"
#include "vm/mover/data_mover.h"

namespace zar {

class SessionObject;

struct ApiSessionWishes {
    bool disableDedup = false;  // also where nothing is sent: one run at a time has the cache for that
    std::u16string_view application = vmwareApplication;
    std::u16string_view options = {};  // "-ASNODE=NAME", "-enablelanfree=NO"
    bool blankAsNode = false;
};
Rc VmStartAPISession(const std::shared_ptr<SessionObject>& session, vmAPISendData& api,
                     const ApiSessionWishes& wishes = {});

// After a failure of the connection, as long as COMMRESTARTDURATION allows. -1 when it allows nothing.
// `name` is what the log calls it.
Rc VmRestartAPISession(vmAPISendData& api, const std::shared_ptr<SessionObject>& session,
                       std::u16string_view name, const ApiSessionWishes& wishes = {});

}  // namespace zar
