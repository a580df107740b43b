/*
 * Turns a password or key into the bytes that are stored, and back. Sealing writes format 4 only,
 * with the record's place bound into the check value. Opening goes by byte 0: format 4 needs the
 * installation's key and the same place, while format 3 needs only a key made from the name.
 * Nothing is kept between calls, and whatever can't be opened comes back as rc::noPassword,
 * whether it is damaged, foreign or moved.
 */
#include "session/sign_on/password_records.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <memory>
#include <span>

#include "base/codes.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/text/text.h"
#include "reduction/cipher.h"
#include "reduction/codes.h"

namespace zar {
namespace {

constexpr std::uint8_t sealedFormat = 4, oldRecordFormat = 3;
// 1 + 12 + 16 = 29, so a text of three bytes makes a record of 32.
constexpr std::size_t nonceSize = 12, tagSize = 16, overhead = 1 + nonceSize + tagSize;
constexpr std::size_t longestText = 80;
constexpr std::int32_t hashModulus = 99999989;

struct FreeContext {
    void operator()(EVP_CIPHER_CTX* context) const { EVP_CIPHER_CTX_free(context); }
};
using Context = std::unique_ptr<EVP_CIPHER_CTX, FreeContext>;

const unsigned char* bytesOf(const std::string& text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

// Keys of the registry are the same whatever the case of their letters.
std::string boundTo(std::u16string_view place) {
    std::u16string upper(place);
    StrUpr(upper);
    return toUtf8(upper);
}

Rc openSealed(const Secret& key, std::u16string_view place, ByteView record, Secret& text) {
    if (record.size() < overhead || record.size() > overhead + longestText) return rc::noPassword;
    const ByteView nonce = record.subspan(1, nonceSize), tag = record.last(tagSize);
    const ByteView enciphered = record.subspan(1 + nonceSize, record.size() - overhead);
    const std::string bound = boundTo(place);
    // The spare byte keeps the output pointer from being null for an empty text, since OpenSSL
    // takes a null output for associated data.
    std::vector<std::uint8_t> clear(enciphered.size() + 1), check(tag.begin(), tag.end());
    const Context context(EVP_CIPHER_CTX_new());
    int size = 0;
    const bool opened =
        context &&
        EVP_DecryptInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, key.revealBytes().data(),
                           nonce.data()) == 1 &&
        EVP_DecryptUpdate(context.get(), nullptr, &size, bytesOf(bound), static_cast<int>(bound.size())) ==
            1 &&
        EVP_DecryptUpdate(context.get(), clear.data(), &size, enciphered.data(),
                          static_cast<int>(enciphered.size())) == 1 &&
        EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_SET_TAG, tagSize, check.data()) == 1 &&
        EVP_DecryptFinal_ex(context.get(), nullptr, &size) == 1;
    // Only the final step compares the check value, so the text is handed out after it and not
    // before. The buffer is wiped either way.
    if (opened) text = Secret(std::span<const std::uint8_t>(clear).first(enciphered.size()));
    wipe(clear.data(), clear.size());
    return opened ? rc::success : rc::noPassword;
}

}  // namespace

std::vector<std::uint8_t> sealRecord(const Secret& key, std::u16string_view place, const Secret& text) {
    const std::string bound = boundTo(place);
    std::vector<std::uint8_t> record(overhead + text.size());
    record[0] = sealedFormat;
    std::uint8_t* const nonce = record.data() + 1;
    std::uint8_t* const enciphered = nonce + nonceSize;
    const Context context(EVP_CIPHER_CTX_new());
    int size = 0;
    // Each record gets a fresh random nonce, because GCM loses its protection when one is used
    // twice under the same key. The place is covered by the check value but not stored in the
    // record.
    const bool sealed =
        key.size() == 32 && context && RAND_bytes(nonce, nonceSize) == 1 &&
        EVP_EncryptInit_ex(context.get(), EVP_aes_256_gcm(), nullptr, key.revealBytes().data(), nonce) == 1 &&
        EVP_EncryptUpdate(context.get(), nullptr, &size, bytesOf(bound), static_cast<int>(bound.size())) ==
            1 &&
        EVP_EncryptUpdate(context.get(), enciphered, &size, text.revealBytes().data(),
                          static_cast<int>(text.size())) == 1 &&
        EVP_EncryptFinal_ex(context.get(), enciphered + size, &size) == 1 &&
        EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_GCM_GET_TAG, tagSize, enciphered + text.size()) == 1;
    // An empty vector is the only sign of failure.
    if (!sealed) record.clear();
    return record;
}

Rc openRecord(const Secret& key, std::u16string_view place, std::u16string_view name, ByteView record,
              Secret& text, bool& oldFormat) {
    // This is set even if the old record then fails to open, so the return code must be looked at
    // first.
    oldFormat = !record.empty() && record[0] == oldRecordFormat;
    if (oldFormat) return openOldCipher(name, record.subspan(1), text);
    if (!record.empty() && record[0] == sealedFormat) return openSealed(key, place, record, text);
    ZAR_TRACE(TR_PASSWORD, "A record with unknown encryption has been found. Unable to decrypt\n");
    return rc::noPassword;
}

Rc openOldCipher(std::u16string_view name, ByteView enciphered, Secret& text) {
    Rc rc;
    const std::unique_ptr<Crypto> crypto = new_Crypto(cipher::des56, rc);
    if (!crypto) return rc::noPassword;
    Secret clear;
    rc = crypto->cipherData(CipherMode::decrypt, dsStrHashDigits(toUtf8(name)).revealBytes(), enciphered,
                            clear);
    if (rc.failed()) {
        ZAR_TRACE(TR_PASSWORD, "Error %d decrypting the password\n", rc);
        return rc::noPassword;
    }
    // Without a null byte, find returns npos and the whole text is taken.
    const std::string_view found = clear.reveal();
    text = Secret(found.substr(0, found.find('\0')));
    return text.empty() || text.size() > longestText ? rc::noPassword : rc::success;
}

// The second pass goes on from the value of the first. "A" is 65, which gives 65 and then 65 * 65
// = 4225, each padded with blanks to eight characters.
Secret dsStrHashDigits(std::string_view name) {
    std::string digits;
    std::int32_t value = 1;
    for (int pass = 0; pass < 2; ++pass) {
        for (const char byte : name) {
            // Bytes from 128 on count as negative, and the product wraps as unsigned because
            // signed overflow would be undefined. Another way of counting gives other keys, and
            // old records stay closed.
            const auto factor = static_cast<std::uint32_t>(static_cast<signed char>(byte));
            value = static_cast<std::int32_t>(static_cast<std::uint32_t>(value) * factor) % hashModulus;
        }
        digits += formatNarrow("%8d", value);
    }
    return Secret(digits);
}

}  // namespace zar
