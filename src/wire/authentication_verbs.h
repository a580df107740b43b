// Proving who one is, and changing the password that proves it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/fields.h"

namespace zar::verb {

// One message of the encrypted exchange, opaque here.
struct SignOnAuth {
    static constexpr std::uint32_t code = 0x16;
    static constexpr std::size_t fixedPart = 8;

    ByteView authMsg;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("authMsg", authMsg);
    }
};

struct SignOnAuthEx {
    static constexpr std::uint32_t code = 0x3A;
    static constexpr std::size_t fixedPart = 32;

    ByteView authMsgNode, authMsgUserid;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("authMsgNode", authMsgNode);
        field("authMsgUserid", authMsgUserid);
    }
};

struct AuthResult {
    static constexpr std::uint32_t code = 0x11;
    static constexpr std::size_t fixedPart = 12;

    dsDate lastAccess;
    std::uint8_t resultCode = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("lastAccess", lastAccess);
        field("resultCode", resultCode);
    }
};

struct AuthResultEx {
    static constexpr std::uint32_t code = 0x3B;
    static constexpr std::size_t fixedPart = 44;

    dsDate lastAccessNode, lastAccessUserid;
    std::uint8_t resultCodeNode = 0, resultCodeUserid = 0;
    SecretBytes remoteClientSessKey;
    std::uint16_t daysTilExpNode = 0, daysTilExpUserid = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("lastAccessNode", lastAccessNode);
        field("lastAccessUserid", lastAccessUserid);
        field("resultCodeNode", resultCodeNode);
        field("resultCodeUserid", resultCodeUserid);
        field("remoteClientSessKey", remoteClientSessKey);
        field("daysTilExpNode", daysTilExpNode);
        field("daysTilExpUserid", daysTilExpUserid);
    }
};

// Each verifier is the password padded with zeros to 64 bytes: for sessions under TLS.
struct SignOnSimpleAuth {
    static constexpr std::uint32_t code = 0x3D0000;
    static constexpr std::size_t fixedPart = 23;

    std::uint8_t version = 1;
    SecretBytes authMsgNode, authMsgUserid;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("version", version);
        field.dataOffset("dataOffset", fixedPart);
        field("authMsgNode", authMsgNode);
        field("authMsgUserid", authMsgUserid);
    }
};

struct SignOnAsAdmin {
    static constexpr std::uint32_t code = 0x27;
    static constexpr std::size_t fixedPart = 20;

    Text<VF_NODE> adminName;
    SecretBytes adminToken;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("adminName", adminName);
        field("adminToken", adminToken);
    }
};

struct SignOnAsAdminResp {
    static constexpr std::uint32_t code = 0x28;
    static constexpr std::size_t fixedPart = 16;

    std::uint16_t authority = 0;
    std::uint8_t authentication = 0, resultCode = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("authority", authority);
        field("authentication", authentication);
        field("resultCode", resultCode);
    }
};

struct VerUpd {
    static constexpr std::uint32_t code = 0xDA;
    static constexpr std::size_t fixedPart = 12;

    SecretBytes oldVerifier, newVerifier;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("oldVerifier", oldVerifier);
        field("newVerifier", newVerifier);
    }
};

// Registers a new node.
struct OpenReg {
    static constexpr std::uint32_t code = 0xDD;
    static constexpr std::size_t fixedPart = 12;

    SecretText<VF_NODE> verifier;
    Text<VF_NODE> contact;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("verifier", verifier);
        field("contact", contact);
    }
};

}  // namespace zar::verb
