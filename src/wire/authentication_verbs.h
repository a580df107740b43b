// Proving who one is, and changing the password that proves it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/fields.h"

namespace zar::verb {

// One message of the encrypted exchange, opaque here.
struct SignOnAuth : Verb<0x16, 8> {
    ByteView authMsg;

    void fields(auto&& field) { field("authMsg", authMsg); }
};

struct SignOnAuthEx : Verb<0x3A, 32> {
    ByteView authMsgNode, authMsgUserid;

    void fields(auto&& field) { ZAR_EACH(field, authMsgNode, authMsgUserid); }
};

struct AuthResult : Verb<0x11, 12> {
    dsDate lastAccess;
    std::uint8_t resultCode = 0;

    void fields(auto&& field) { ZAR_EACH(field, lastAccess, resultCode); }
};

struct AuthResultEx : Verb<0x3B, 44> {
    dsDate lastAccessNode, lastAccessUserid;
    std::uint8_t resultCodeNode = 0, resultCodeUserid = 0;
    SecretBytes remoteClientSessKey;
    std::uint16_t daysTilExpNode = 0, daysTilExpUserid = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, lastAccessNode, lastAccessUserid, resultCodeNode, resultCodeUserid,
                 remoteClientSessKey, daysTilExpNode, daysTilExpUserid);
    }
};

// Each verifier is the password padded with zeros to 64 bytes: for sessions under TLS.
struct SignOnSimpleAuth : Verb<0x3D0000, 23> {
    std::uint8_t version = 1;
    SecretBytes authMsgNode, authMsgUserid;

    void fields(auto&& field) {
        field("version", version);
        field.dataOffset("dataOffset", fixedPart);
        ZAR_EACH(field, authMsgNode, authMsgUserid);
    }
};

struct SignOnAsAdmin : Verb<0x27, 20> {
    Text<VF_NODE> adminName;
    SecretBytes adminToken;

    void fields(auto&& field) { ZAR_EACH(field, adminName, adminToken); }
};

struct SignOnAsAdminResp : Verb<0x28, 16> {
    std::uint16_t authority = 0;
    std::uint8_t authentication = 0, resultCode = 0;

    void fields(auto&& field) { ZAR_EACH(field, authority, authentication, resultCode); }
};

struct VerUpd : Verb<0xDA, 12> {
    SecretBytes oldVerifier, newVerifier;

    void fields(auto&& field) { ZAR_EACH(field, oldVerifier, newVerifier); }
};

// Registers a new node.
struct OpenReg : Verb<0xDD, 12> {
    SecretText<VF_NODE> verifier;
    Text<VF_NODE> contact;

    void fields(auto&& field) { ZAR_EACH(field, verifier, contact); }
};

}  // namespace zar::verb
