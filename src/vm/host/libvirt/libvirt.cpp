/*
 * Turns libvirt's errors into the engine's codes and keeps the text of the last failure for the
 * thread on which it happened.
 */
#include "vm/host/libvirt/libvirt.h"

#include "base/codes.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

thread_local std::string lastText;

Rc codeOf(int error) {
    switch (error) {
        case VIR_ERR_NO_MEMORY:
            return rc::noMemory;
        case VIR_ERR_NO_DOMAIN:
            return rc::machineMissing;
        case VIR_ERR_AUTH_FAILED:
        case VIR_ERR_AUTH_CANCELLED:
        case VIR_ERR_AUTH_UNAVAILABLE:
        case VIR_ERR_ACCESS_DENIED:
            return rc::accessDenied;
        case VIR_ERR_OPERATION_ABORTED:
            return rc::cancelledAtHost;
        default:
            return rc::hostRefused;
    }
}

}  // namespace

std::string uuidOf(virDomain* machine) {
    // Stays empty when libvirt refuses.
    char uuid[VIR_UUID_STRING_BUFLEN] = "";
    (void)virDomainGetUUIDString(machine, uuid);
    return uuid;
}

Rc failure() {
    // libvirt keeps its last error per thread, so this must follow the refused call directly and
    // on the same thread.
    const virError* const error = virGetLastError();
    return error ? failure(codeOf(error->code), error->message ? error->message : "")
                 : failure(rc::hostRefused, "");
}
// The text is a copy, so a caller may pass lastFailure() itself.
Rc failure(Rc rc, std::string text) {
    lastText = std::move(text);
    return rc;
}
const std::string& lastFailure() {
    return lastText;
}

}  // namespace zar
