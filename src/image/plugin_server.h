// Who answers a plug-in while it is called. Plug-ins call on the thread that called them, so the thread
// knows whose conversation it is:
//
//     const ServesPlugin serves(*this);
//     rc = entry(&in, &out);         may call store, fetch and list of this object
#pragma once

#include <cstdint>
#include <functional>

#include "image/plugin_services.h"
#include "system/codes.h"

namespace zar {

class PluginServer {
public:
    virtual ~PluginServer() = default;
    using Take = std::function<void(const PluginObject&)>;

    virtual Rc store(const PluginSource& source) = 0;
    virtual Rc fetch(std::uint64_t id, const PluginTarget& target) = 0;
    virtual Rc list(std::uint8_t state, const Take& take) = 0;
};

class ServesPlugin {
public:
    explicit ServesPlugin(PluginServer& server);
    ~ServesPlugin();
    ServesPlugin(const ServesPlugin&) = delete;
    ServesPlugin& operator=(const ServesPlugin&) = delete;

private:
    PluginServer* const before_;
};

// What plug-ins get of the engine.
const ClientUtil& clientUtil();

// Plug-ins answer 16 bits, which count as a signed number.
template <class Entry, class... Records>
Rc callPlugin(PluginServer& server, Entry* entry, Records*... records) {
    if (!entry) return rc::functionMissing;
    const ServesPlugin serves(server);
    return Rc(std::int32_t{entry(records...)});
}

}  // namespace zar
