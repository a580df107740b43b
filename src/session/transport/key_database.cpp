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
#include "session/codes.h"

namespace zar {
namespace {

constexpr std::string_view met = "Met ", begins = "-----BEGIN CERTIFICATE-----";

struct FreeMemory {
    void operator()(BIO* memory) const { BIO_free(memory); }
};
using Memory = std::unique_ptr<BIO, FreeMemory>;

}  // namespace

std::string fingerprintOf(const X509* certificate) {
    std::array<unsigned char, EVP_MAX_MD_SIZE> digest;
    unsigned size = 0;
    if (X509_digest(certificate, EVP_sha256(), digest.data(), &size) != 1) return {};
    std::array<unsigned char, 2 * EVP_MAX_MD_SIZE> text;
    const int length = EVP_EncodeBlock(text.data(), digest.data(), static_cast<int>(size));
    std::string shown(text.begin(), text.begin() + length);
    return "SHA256:" + shown.substr(0, shown.find('='));
}

Rc KeyDatabase::read() {
    text_.clear();
    certificates_.clear();
    met_.clear();
    if (!psFileExists(path_)) return rc::keyDatabaseMissing;
    FileView view;
    if (psFileMap(view, path_).failed()) return rc::keyDatabaseUnreadable;
    text_.assign(view.bytes().begin(), view.bytes().end());

    const Memory file(BIO_new_mem_buf(text_.data(), static_cast<int>(text_.size())));
    while (X509* certificate = file ? PEM_read_bio_X509(file.get(), nullptr, nullptr, nullptr) : nullptr)
        certificates_.emplace_back(certificate);
    ERR_clear_error();
    for (std::size_t at = 0; (at = text_.find(begins, at)) != text_.npos; at += begins.size()) {
        const std::size_t line = at < 2 ? 0 : text_.rfind('\n', at - 2) + 1;
        if (text_.compare(line, met.size(), met) == 0 && at > line)
            met_.push_back(text_.substr(line + met.size(), at - 1 - line - met.size()));
    }
    return certificates_.empty() ? rc::keyDatabaseUnreadable : rc::success;
}

bool KeyDatabase::holds(const X509* certificate) const {
    return std::ranges::any_of(
        certificates_, [&](const Certificate& known) { return X509_cmp(known.get(), certificate) == 0; });
}

bool KeyDatabase::hasMet(std::string_view server) const {
    return std::ranges::find(met_, server) != met_.end();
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
    if (rc.failed() && rc != rc::keyDatabaseMissing) return rc;
    std::string text = text_;
    if (!text.empty() && text.back() != '\n') text += '\n';
    text.append(met).append(server).append("\n").append(data, static_cast<std::size_t>(size));
    return replaceFile(path_, text);
}

}  // namespace zar
