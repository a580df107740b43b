// The certificates that a client trusts, in PEM: those that people have put there, and those
// of servers that it has met. The latter have a line in front that names the server, and are good
// for no other one:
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

    // rc::keyDatabaseMissing, or rc::keyDatabaseUnreadable for one whose text has no certificate.
    Rc read();

    // Those that may vouch for the server at this address.
    std::vector<X509*> trustedAt(std::string_view server) const;
    bool isTrustedAt(std::string_view server, const X509* certificate) const;

    // Servers are met as long as nobody has said whom to trust.
    bool meetsServers() const;
    bool hasMet(std::string_view server) const;
    bool hasMetElsewhere(const X509* certificate) const;
    // From now on this server, and no other. rc::certificateRefused when it was met with another one.
    Rc meet(std::string_view server, const X509* certificate);

private:
    struct Entry {
        Certificate certificate;
        std::string metAt;  // empty: people have put it there
    };

    std::u16string path_;
    std::string text_;
    std::vector<Entry> entries_;
};

}  // namespace zar
