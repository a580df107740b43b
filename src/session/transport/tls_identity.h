// Whether a certificate belongs to the server that was dialled.
#pragma once

#include <openssl/x509.h>

#include <string_view>

namespace zar {

// An alternative name must match; the common name counts only for a
// certificate that has no alternative names.
bool verifyPartnerIdentity(const X509* certificate, std::string_view serverAddress);

// Whether a name from a certificate means this server. One "*" stands for one
// label, and never for the whole of a top-level name.
bool matchDNS(std::string_view certificateName, std::string_view serverAddress);

bool isNumericAddress(std::string_view host);

}  // namespace zar
