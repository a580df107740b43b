// The verbs by which a session tells who it is and learns what the server can do.
#pragma once

#include <string>

#include "base/rc.h"

namespace zar {

class SessionObject;

// Asks the server who it is and fills the session's attributes: names, versions,
// function maps, the cipher of the session.
Rc cuIdentify(SessionObject& session);
Rc cuIdentifyResp(SessionObject& session);

Rc cuSignOn(SessionObject& session);
Rc cuSignOnEnhanced(SessionObject& session);

// 0 or the server's code plus 50: 52 password expired, 53 unknown node, 71 user id ...
Rc cuSignOnResp(SessionObject& session);
Rc cuSignOnEResp(SessionObject& session);

// The hardware inventory, which servers want to know; the engine installs it
// (Present). Without one the server learns that there is none.
struct HardwareInventory {
    std::u16string vendor, brand, type, model, macAddress, hypervisor;
    std::uint16_t processors = 0;
};
class HardwareScan {
public:
    virtual ~HardwareScan() = default;
    virtual Rc read(std::uint16_t refreshDays, HardwareInventory& inventory) = 0;
    virtual void refresh(std::uint16_t refreshDays) = 0;
};

}  // namespace zar
