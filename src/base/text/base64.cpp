/*
 * Wraps OpenSSL's block coder for whole strings and undoes what it adds: the closing zero byte and
 * the bytes that padding decodes to.
 */
#include "base/text/base64.h"

#include <openssl/evp.h>

namespace zar {

std::string toBase64(std::string_view bytes) {
    std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');  // one more for the end
    EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()),
                    reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<int>(bytes.size()));
    text.pop_back();
    return text;
}

std::optional<std::string> fromBase64(std::string_view text) {
    std::string bytes(text.size() / 4 * 3, '\0');
    const int size =
        EVP_DecodeBlock(reinterpret_cast<unsigned char*>(bytes.data()),
                        reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size()));
    const int filled = text.ends_with("==") ? 2 : text.ends_with('=') ? 1 : 0;  // it counts them as zeros
    // EVP_DecodeBlock gives -1 for malformed text, which is below every count of padding.
    // "AP8AAA==" gives 6 bytes, 2 of them padding, so 4 remain.
    if (size < filled) return std::nullopt;
    bytes.resize(static_cast<std::size_t>(size - filled));
    return bytes;
}

}  // namespace zar
