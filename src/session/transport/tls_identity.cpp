/*
 * Decides whether a certificate was made out for the host that was dialled. verifyPartnerIdentity
 * goes through the alternative names, comparing host names as text with matchDNS and addresses as
 * raw bytes, and turns to the common name only when there are neither. It does not look at
 * signatures or dates, so the chain must be verified elsewhere.
 */
#include "session/transport/tls_identity.h"

#include <openssl/x509v3.h>

#include <cstring>
#include <memory>

#include "base/trace/trace.h"
#include "platform/network/sockets.h"
#include "platform/text/letters.h"

namespace zar {
namespace {

bool equalNames(std::string_view a, std::string_view b) {
    return asciiLower(a) == asciiLower(b);
}

// The length comes from the certificate, so a zero byte inside a name counts as a character and
// cannot cut the name short. The view lives as long as the certificate.
std::string_view textOf(const ASN1_STRING* text) {
    return {reinterpret_cast<const char*>(ASN1_STRING_get0_data(text)),
            static_cast<std::size_t>(ASN1_STRING_length(text))};
}

std::string_view commonName(const X509* certificate) {
    const X509_NAME* subject = X509_get_subject_name(certificate);
    const int at = X509_NAME_get_index_by_NID(subject, NID_commonName, -1);
    return at < 0 ? std::string_view() : textOf(X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, at)));
}

// Certificates hold addresses in binary, 4 bytes for IPv4 and 16 for IPv6. The size is compared
// first, so memcmp never reads past a shorter entry.
bool matchAddress(const ASN1_OCTET_STRING* address, std::string_view serverAddress) {
    const auto server = winsock::Address::parse(serverAddress);
    if (!server) return false;
    const std::string_view bytes = textOf(address);
    const std::size_t size = server->family == winsock::Family::ipv6 ? 16 : 4;
    return bytes.size() == size && std::memcmp(bytes.data(), server->ip.data(), size) == 0;
}

}  // namespace

bool isNumericAddress(std::string_view host) {
    return winsock::Address::parse(host).has_value();
}

// "*.example.com" splits into "" and ".example.com"; for "db.example.com" the star stands for "db"
// and it matches. For "a.db.example.com" it would stand for "a.db", which has a dot, so it does
// not.
bool matchDNS(std::string_view certificateName, std::string_view serverAddress) {
    if (certificateName.empty() || serverAddress.empty()) return false;
    if (equalNames(certificateName, serverAddress)) return true;
    const std::size_t star = certificateName.find('*');
    if (star == std::string_view::npos || certificateName.find('*', star + 1) != std::string_view::npos ||
        isNumericAddress(serverAddress))
        return false;
    const std::string_view before = certificateName.substr(0, star), after = certificateName.substr(star + 1);
    // A dot must follow the star, so "*" and "example.*" match nothing by wildcard. The check of
    // the lengths keeps the subtraction below from wrapping around.
    if (after.find('.') == std::string_view::npos || before.size() + after.size() > serverAddress.size())
        return false;
    const std::string_view label =
        serverAddress.substr(before.size(), serverAddress.size() - before.size() - after.size());
    return equalNames(before, serverAddress.substr(0, before.size())) &&
           equalNames(after, serverAddress.substr(serverAddress.size() - after.size())) && !label.empty() &&
           label.find('.') == std::string_view::npos;
}

bool verifyPartnerIdentity(const X509* certificate, std::string_view serverAddress) {
    const std::unique_ptr<GENERAL_NAMES, decltype(&GENERAL_NAMES_free)> names(
        static_cast<GENERAL_NAMES*>(X509_get_ext_d2i(certificate, NID_subject_alt_name, nullptr, nullptr)),
        GENERAL_NAMES_free);
    // Only DNS names and IP addresses count as names here; a certificate with nothing but, say, a
    // mail address still falls back on its common name.
    bool hasNames = false, matches = false;
    for (int i = 0; names && i < sk_GENERAL_NAME_num(names.get()); ++i) {
        const GENERAL_NAME* name = sk_GENERAL_NAME_value(names.get(), i);
        if (name->type == GEN_DNS) {
            hasNames = true;
            matches = matches || matchDNS(textOf(name->d.dNSName), serverAddress);
        } else if (name->type == GEN_IPADD) {
            hasNames = true;
            matches = matches || matchAddress(name->d.iPAddress, serverAddress);
        }
    }
    // Compared whole, so a star in a common name stands for nothing but itself.
    if (!hasNames) matches = equalNames(commonName(certificate), serverAddress);
    ZAR_TRACE(TR_COMM, "%s: Verdict: Identity %s verified!\n", "verifyPartnerIdentity",
              matches ? "IS" : "IS NOT");
    return matches;
}

}  // namespace zar
