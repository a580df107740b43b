// How client and server show each other that they know a password without sending it,
// and agree on a session key. Each message is enciphered as a whole:
//
//     client                                       server
//     1  password key (session key, V)  ------->
//                                       <-------   2  session key (V, Y)
//     3  session key (Y)                ------->
//
// The client has proven itself with Y, the server with V. Nobody learns before the end
// which side was wrong.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "base/rc.h"
#include "base/secret.h"
#include "base/text/bytes.h"
#include "reduction/cipher.h"

namespace zar {

class AuthClient {
public:
    // cipherType: 1 DES-56, 2 AES-128.
    Rc begin(std::uint8_t cipherType);

    // What message 1 enciphers. A node and a user id each get it under their own key.
    Secret opening() const;
    // Message 3 for a message 2; empty when that one is no answer to message 1.
    std::vector<std::uint8_t> answer(ByteView second);
    // One answer came from a server that knows the password.
    bool serverIsKnown() const { return serverIsKnown_; }

    const Secret& sessionKey() const { return sessionKey_; }

private:
    std::unique_ptr<Crypto> crypto_;
    Secret sessionKey_, token_;
    bool serverIsKnown_ = false;
};

class AuthServer {
public:
    // `key` is the passwordKey of the client's password for the same cipher; an empty one
    // (no such node) behaves like a wrong one.
    Rc answer(std::uint8_t cipherType, const Secret& key, ByteView first, std::vector<std::uint8_t>& second);
    // Whether message 1 came from somebody who knows the password. Message 2 tells it to who guesses: he has
    // to wait for it, see judgePassword.
    bool understands() const { return understands_; }
    // Whether the client of this conversation does.
    bool accepts(ByteView third) const;

    // Valid once a client was accepted.
    const Secret& sessionKey() const { return sessionKey_; }

private:
    std::unique_ptr<Crypto> crypto_;
    Secret sessionKey_, token_;
    bool understands_ = false;
};

}  // namespace zar
