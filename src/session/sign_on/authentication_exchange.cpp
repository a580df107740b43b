#include "session/sign_on/authentication_exchange.h"

#include <string>

#include "session/session.h"

namespace zar {
namespace {

Secret joined(const Secret& a, const Secret& b) {
    std::string both;
    both.reserve(a.size() + b.size());  // so that no copy is left behind
    both.append(a.reveal()).append(b.reveal());
    Secret result(both);
    wipe(both.data(), both.size());
    return result;
}

// Both halves of a message that must hold two keys, or nothing.
bool split(const Secret& message, std::size_t size, Secret& first, Secret& second) {
    const std::span<const std::uint8_t> bytes = message.revealBytes();
    if (bytes.size() != 2 * size) return false;
    first = Secret(bytes.first(size));
    second = Secret(bytes.last(size));
    return true;
}

Rc encipher(Crypto& crypto, const Secret& key, const Secret& clear, std::vector<std::uint8_t>& out) {
    out.resize(clear.size() + crypto.getBlockSize());
    std::size_t written = 0;
    const Rc rc =
        crypto.cipherData(CipherMode::encrypt, key.revealBytes(), clear.revealBytes(), out, written);
    out.resize(rc.ok() ? written : 0);
    return rc;
}

}  // namespace

// --- Client ---

Rc AuthClient::begin(std::uint8_t cipherType) {
    Rc rc;
    crypto_ = new_Crypto(cipherType, rc);
    if (!crypto_) return rc;
    serverIsKnown_ = false;
    if (rc = crypto_->utRandKey(sessionKey_); rc.failed()) return rc;
    return crypto_->utRandKey(token_);
}

Secret AuthClient::opening() const {
    return joined(sessionKey_, token_);
}

std::vector<std::uint8_t> AuthClient::answer(ByteView second) {
    std::vector<std::uint8_t> third;
    Secret clear, token, serverToken;
    if (crypto_->cipherData(CipherMode::decrypt, sessionKey_.revealBytes(), second, clear).failed() ||
        !split(clear, crypto_->getKeyLength(), token, serverToken) ||
        encipher(*crypto_, sessionKey_, serverToken, third).failed())
        return {};
    serverIsKnown_ |= token == token_;
    return third;
}

// --- Server ---

Rc AuthServer::answer(std::uint8_t cipherType, const Secret& key, ByteView first,
                      std::vector<std::uint8_t>& second) {
    Rc rc;
    crypto_ = new_Crypto(cipherType, rc);
    if (!crypto_) return rc;
    Secret clear, clientToken;
    understands_ = !key.empty() &&
                   crypto_->cipherData(CipherMode::decrypt, key.revealBytes(), first, clear).ok() &&
                   split(clear, crypto_->getKeyLength(), sessionKey_, clientToken);
    if (!understands_) {
        // An answer like any other, under a key that nobody has.
        if (rc = crypto_->utRandKey(sessionKey_); rc.failed()) return rc;
        if (rc = crypto_->utRandKey(clientToken); rc.failed()) return rc;
    }
    if (rc = crypto_->utRandKey(token_); rc.failed()) return rc;
    return encipher(*crypto_, sessionKey_, joined(clientToken, token_), second);
}

bool AuthServer::accepts(ByteView third) const {
    Secret clear;
    return crypto_ && !token_.empty() &&
           crypto_->cipherData(CipherMode::decrypt, sessionKey_.revealBytes(), third, clear).ok() &&
           clear == token_;
}

}  // namespace zar
