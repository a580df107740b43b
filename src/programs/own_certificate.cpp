/*
 * Loads a certificate and its key for a TLS server; ownCertificate makes the pair first if neither
 * file exists.
 */
#include "programs/own_certificate.h"

#include <vector>

#include "base/files/files.h"
#include "platform/names/path_map.h"
#include "platform/system_info.h"
#include "platform/text/text.h"

namespace zar {

std::shared_ptr<const TlsServer> loadCertificate(const std::string& certificate, const std::string& key) {
    // Required by load, but not passed on: callers see only the null pointer.
    Rc rc;
    return TlsServer::load(windowsPathOf(certificate), windowsPathOf(key), rc);
}

std::shared_ptr<const TlsServer> ownCertificate(const std::string& certificate, const std::string& key) {
    const std::u16string path = windowsPathOf(certificate), keyPath = windowsPathOf(key);
    // One existing file is enough to prevent this, so neither is overwritten.
    if (!psFileExists(path) && !psFileExists(keyPath)) {
        WCHAR host[256];
        DWORD size = 256;
        std::vector<std::string> names = {"localhost", "127.0.0.1"};
        // On success size is the length without the closing null.
        if (GetComputerNameExW(ComputerNamePhysicalDnsFullyQualified, host, &size))
            names.insert(names.begin(), toUtf8({host, size}));
        if (makeServerCertificate(names, path, keyPath).failed()) return nullptr;
    }
    return loadCertificate(certificate, key);
}

}  // namespace zar
