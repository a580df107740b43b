// The certificates that a client trusts, in PEM: those that people have put there, and those
// of servers that it has met. The latter have a line in front that names the server:
//
//     Met backup.example.org:1500
//     -----BEGIN CERTIFICATE-----
#pragma once

#include <openssl/x509.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "session/codes.h"

namespace zar {

struct FreeCertificate {
    void operator()(X509* certificate) const { X509_free(certificate); }
};
using Certificate = std::unique_ptr<X509, FreeCertificate>;

// "SHA256:" and 43 letters, as ssh shows them.
std::string fingerprintOf(const X509* certificate);

class KeyDatabase {
public:
    explicit KeyDatabase(std::u16string_view path) : path_(path) {}

    // rc::keyDatabaseMissing, or rc::keyDatabaseUnreadable for one without any certificate.
    Rc read();

    const std::vector<Certificate>& certificates() const { return certificates_; }
    bool holds(const X509* certificate) const;

    // Servers are met as long as nobody has said whom to trust.
    bool meetsServers() const { return certificates_.size() == met_.size(); }
    bool hasMet(std::string_view server) const;
    Rc meet(std::string_view server, const X509* certificate);

private:
    std::u16string path_;
    std::string text_;
    std::vector<Certificate> certificates_;
    std::vector<std::string> met_;
};

}  // namespace zar
