/*
 * Holds the certificates of a PEM file in memory and answers which of them vouch for a server.
 * read cuts the text at each BEGIN mark; a "Met" line directly in front ties a certificate to one
 * server, and without it the certificate is good for any. The queries go by the last read. meet
 * reads the file afresh under a lock and writes it back with one certificate more, but doesn't add
 * that one to the entries in memory: another read has to fetch it.
 */
#include "session/transport/key_database.h"

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pem.h>

#include <algorithm>
#include <array>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/files/lock_file.h"
#include "base/text/base64.h"
#include "platform/text/letters.h"
#include "session/codes.h"

namespace zar {
namespace {

constexpr std::string_view met = "Met ", begins = "-----BEGIN ";

struct FreeMemory {
    void operator()(BIO* memory) const { BIO_free(memory); }
};
using Memory = std::unique_ptr<BIO, FreeMemory>;

std::string_view lineBefore(std::string_view text, std::size_t at) {
    // A certificate at the very beginning, or behind other text on its line, has no line in front.
    if (at == 0 || text[at - 1] != '\n') return {};
    text = text.substr(0, at - 1);
    if (text.ends_with('\r')) text.remove_suffix(1);
    return text.substr(text.rfind('\n') + 1);  // npos + 1 is the beginning
}

std::string_view metIn(std::string_view line) {
    return line.starts_with(met) ? line.substr(met.size()) : std::string_view();
}

// Names of computers are the same in any case.
bool isSameServer(std::string_view one, std::string_view other) {
    return asciiLower(one) == asciiLower(other);
}

}  // namespace

std::string fingerprintOf(const X509* certificate) {
    std::array<unsigned char, EVP_MAX_MD_SIZE> digest;
    unsigned size = 0;
    if (X509_digest(certificate, EVP_sha256(), digest.data(), &size) != 1) return {};
    const std::string shown = toBase64({reinterpret_cast<const char*>(digest.data()), size});
    // The 32 bytes of the digest make 44 letters, the last of which is a "=" that is cut off.
    return "SHA256:" + shown.substr(0, shown.find('='));
}

Rc KeyDatabase::read() {
    text_.clear();
    // Pointers that trustedAt has given out end with the entries.
    entries_.clear();
    if (!psFileExists(path_)) return rc::keyDatabaseMissing;
    FileView view;
    if (psFileMap(view, path_).failed()) return rc::keyDatabaseUnreadable;
    text_.assign(view.bytes().begin(), view.bytes().end());
    // Somebody has taken out the only one, to meet its server anew.
    if (text_.find_first_not_of(" \t\r\n") == text_.npos) return rc::keyDatabaseMissing;

    // Each by itself, so that its line in front surely belongs to it.
    const std::string_view text(text_);
    for (std::size_t at = text.find(begins); at != text.npos;) {
        const std::size_t next = text.find(begins, at + begins.size());
        // For the last certificate next is npos, and min makes the piece end with the text.
        const Memory file(
            BIO_new_mem_buf(text.data() + at, static_cast<int>(std::min(next, text.size()) - at)));
        if (X509* certificate = file ? PEM_read_bio_X509(file.get(), nullptr, nullptr, nullptr) : nullptr)
            entries_.push_back({Certificate(certificate), std::string(metIn(lineBefore(text, at)))});
        at = next;
    }
    // Pieces that couldn't be read leave errors in OpenSSL's queue for this thread, where a later
    // TLS call could take them for its own.
    ERR_clear_error();
    return entries_.empty() ? rc::keyDatabaseUnreadable : rc::success;
}

std::vector<X509*> KeyDatabase::trustedAt(std::string_view server) const {
    std::vector<X509*> trusted;
    for (const Entry& entry : entries_)
        if (entry.metAt.empty() || isSameServer(entry.metAt, server))
            trusted.push_back(entry.certificate.get());
    return trusted;
}

bool KeyDatabase::isTrustedAt(std::string_view server, const X509* certificate) const {
    return std::ranges::any_of(trustedAt(server),
                               [&](const X509* known) { return X509_cmp(known, certificate) == 0; });
}

bool KeyDatabase::meetsServers() const {
    // Also true without entries, so that a client with an empty database can meet its first
    // server.
    return std::ranges::none_of(entries_, [](const Entry& entry) { return entry.metAt.empty(); });
}

bool KeyDatabase::hasMet(std::string_view server) const {
    return std::ranges::any_of(entries_,
                               [&](const Entry& entry) { return isSameServer(entry.metAt, server); });
}

bool KeyDatabase::hasMetElsewhere(const X509* certificate) const {
    return std::ranges::any_of(entries_, [&](const Entry& entry) {
        return !entry.metAt.empty() && X509_cmp(entry.certificate.get(), certificate) == 0;
    });
}

Rc KeyDatabase::meet(std::string_view server, const X509* certificate) {
    const Memory pem(BIO_new(BIO_s_mem()));
    if (!pem || PEM_write_bio_X509(pem.get(), certificate) != 1) return rc::tlsFailed;
    char* data = nullptr;
    const long size = BIO_get_mem_data(pem.get(), &data);
    // Other programs may have met servers since it was read.
    psLockFile turn;
    Rc rc = turn.lockToChange(path_);
    if (rc.ok()) rc = read();
    // A missing or blank file is no obstacle: the first server that is met creates its content.
    if (rc.failed() && rc != rc::keyDatabaseMissing) return rc;
    // The same certificate again is a success without writing, and a different one never replaces
    // what was met.
    if (hasMet(server)) return isTrustedAt(server, certificate) ? rc::success : rc::certificateRefused;
    std::string text = text_;
    // Without the line break, "Met" would stand at the end of the last line, where metIn doesn't
    // find it.
    if (!text.empty() && text.back() != '\n') text += '\n';
    text.append(met).append(server).append("\n").append(data, static_cast<std::size_t>(size));
    return replaceFile(path_, text);
}

}  // namespace zar
