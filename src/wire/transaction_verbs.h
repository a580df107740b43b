// Transactions: what brackets every change and every query, the questions
// "is all safe so far?" in between, and the answers of a restoring client.
#pragma once

#include <cstddef>
#include <cstdint>

#include "wire/codes.h"
#include "wire/fields.h"

namespace zar::verb {

// Also opens a query whose answers end with EndTxn.
using BeginTxn = BareVerb<0x12>;

// With the bytes that the transaction is expected to take.
struct BeginTxnEnhanced : Verb<0xC4, 20> {
    std::uint64_t txnBytes = 0;
    std::uint8_t txnFilesOnly = 0;

    void fields(auto&& field) {
        field("txnBytesHi", "txnBytesLo", txnBytes);
        field("txnFilesOnly", txnFilesOnly);
    }
};

using Confirm = BareVerb<0x09>;

struct ConfirmResp : Verb<0x0A, 5> {
    ConfirmAnswer resp{};

    void fields(auto&& field) { field("resp", resp); }
};

struct ConfirmRespNum : Verb<0x56, 7> {
    ConfirmAnswer resp{};
    std::uint16_t nextConfirm = 0;

    void fields(auto&& field) { ZAR_EACH(field, resp, nextConfirm); }
};

// The server waits for a volume that the object of this name lies on.
struct MediaMount : Verb<0x57, 28> {
    Text<VF_DEVCLASS> devClassName;
    Text<VF_NODE> volumeName;
    Text<VF_HL> hl;
    Text<VF_LL> ll;
    std::uint64_t versId = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, devClassName, volumeName, hl, ll);
        field("versIdHi", "versIdLo", versId);
    }
};

struct MediaMountResp : Verb<0x58, 5> {
    std::uint8_t resp = 0;

    void fields(auto&& field) { field("resp", resp); }
};

struct EndTxn : Verb<0x13, 6> {
    Vote vote{};
    std::uint8_t abortReasonCode = 0;

    void fields(auto&& field) { ZAR_EACH(field, vote, abortReasonCode); }
};

// grpLeader is the object id of a group leader that the transaction created.
struct EndTxnEnhanced : Verb<0x3C, 28> {
    Vote vote{};
    std::uint16_t abortReasonCode = 0;
    std::uint8_t deferredVote = 0;
    std::uint16_t deferredAbortReasonCode = 0, txnTune = 0, version = 1;
    std::uint64_t grpLeader = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, vote, abortReasonCode, deferredVote, deferredAbortReasonCode, txnTune, version);
        field("grpLeaderHi", "grpLeaderLo", grpLeader);
    }
};

struct EndTxnResp : Verb<0x54, 6> {
    Vote resp{};
    std::uint8_t confirmReq = 0;

    void fields(auto&& field) { ZAR_EACH(field, resp, confirmReq); }
};

}  // namespace zar::verb
