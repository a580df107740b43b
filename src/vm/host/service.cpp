// Beginning and end of the conversation with the host.

#include "platform/text/text.h"
#include "session/session.h"
#include "vm/host/exports.h"
#include "vm/host/host.h"
#include "vm/host/services.h"

namespace zar {

Rc visdkInitDLL(const std::string&, const std::string&, const std::string&, const std::string&,
                const std::string&, std::int32_t, const std::string&, std::int32_t, char, std::int32_t,
                const ClientUtil* services, std::int32_t, std::int32_t, std::int32_t) {
    engine = services;
    return {};
}
Rc visdkTermDLL() {
    return {};
}

// Threads of libvirt may still use it when the process ends.
Rc visdkInitInstance(VimBinding** binding) {
    static Host* const host = new Host;
    *binding = host;
    return {};
}

Rc visdkGetServiceContent(VimBinding* binding, const std::u16string& server) {
    return Host::of(binding).connect(toUtf8(server));
}

// Such a host has no accounts: whoever may connect may do what libvirt lets them do.
Rc visdkLogin(VimBinding* binding, const std::u16string&, const Secret&) {
    return Host::of(binding).connection.renew();
}
Rc visdkLogout(VimBinding*) {
    return {};
}
Rc visdkGetCurrentSesion(VimBinding*, std::string& session) {
    session.clear();
    return {};
}

std::string visdkGetLastSOAPError() {
    return lastFailure();
}

}  // namespace zar
