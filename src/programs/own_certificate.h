// The certificate by which a program shows itself to those who connect to it.
#pragma once

#include <memory>
#include <string>

#include "session/transport/tls.h"

namespace zar {

// Null when the two files are no pair.
std::shared_ptr<const TlsServer> loadCertificate(const std::string& certificate, const std::string& key);
// The same, for a program whose owner names none: it makes one at its first start.
std::shared_ptr<const TlsServer> ownCertificate(const std::string& certificate, const std::string& key);

}  // namespace zar
