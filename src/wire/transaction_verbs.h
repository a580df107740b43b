// Transactions: what brackets every change and every query, the questions
// "is all safe so far?" in between, and the answers of a restoring client.
#pragma once

#include <cstddef>
#include <cstdint>

#include "wire/codes.h"
#include "wire/fields.h"

namespace zar::verb {

// Also opens a query whose answers end with EndTxn.
struct BeginTxn {
    static constexpr std::uint32_t code = 0x12;
    static constexpr std::size_t fixedPart = 4;

    template <class Visitor>
    void fields(Visitor&&) {}
};

// With the bytes that the transaction is expected to take.
struct BeginTxnEnhanced {
    static constexpr std::uint32_t code = 0xC4;
    static constexpr std::size_t fixedPart = 20;

    std::uint64_t txnBytes = 0;
    std::uint8_t txnFilesOnly = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("txnBytesHi", "txnBytesLo", txnBytes);
        field("txnFilesOnly", txnFilesOnly);
    }
};

struct Confirm {
    static constexpr std::uint32_t code = 0x09;
    static constexpr std::size_t fixedPart = 4;

    template <class Visitor>
    void fields(Visitor&&) {}
};

struct ConfirmResp {
    static constexpr std::uint32_t code = 0x0A;
    static constexpr std::size_t fixedPart = 5;

    ConfirmAnswer resp{};

    template <class Visitor>
    void fields(Visitor&& field) {
        field("resp", resp);
    }
};

struct ConfirmRespNum {
    static constexpr std::uint32_t code = 0x56;
    static constexpr std::size_t fixedPart = 7;

    ConfirmAnswer resp{};
    std::uint16_t nextConfirm = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("resp", resp);
        field("nextConfirm", nextConfirm);
    }
};

// The server waits for a volume that the object of this name lies on.
struct MediaMount {
    static constexpr std::uint32_t code = 0x57;
    static constexpr std::size_t fixedPart = 28;

    Text<VF_DEVCLASS> devClassName;
    Text<VF_NODE> volumeName;
    Text<VF_HL> hl;
    Text<VF_LL> ll;
    std::uint64_t versId = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("devClassName", devClassName);
        field("volumeName", volumeName);
        field("hl", hl);
        field("ll", ll);
        field("versIdHi", "versIdLo", versId);
    }
};

struct MediaMountResp {
    static constexpr std::uint32_t code = 0x58;
    static constexpr std::size_t fixedPart = 5;

    std::uint8_t resp = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("resp", resp);
    }
};

struct EndTxn {
    static constexpr std::uint32_t code = 0x13;
    static constexpr std::size_t fixedPart = 6;

    Vote vote{};
    std::uint8_t abortReasonCode = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("vote", vote);
        field("abortReasonCode", abortReasonCode);
    }
};

// grpLeader is the object id of a group leader that the transaction created.
struct EndTxnEnhanced {
    static constexpr std::uint32_t code = 0x3C;
    static constexpr std::size_t fixedPart = 28;

    Vote vote{};
    std::uint16_t abortReasonCode = 0;
    std::uint8_t deferredVote = 0;
    std::uint16_t deferredAbortReasonCode = 0, txnTune = 0, version = 1;
    std::uint64_t grpLeader = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("vote", vote);
        field("abortReasonCode", abortReasonCode);
        field("deferredVote", deferredVote);
        field("deferredAbortReasonCode", deferredAbortReasonCode);
        field("txnTune", txnTune);
        field("version", version);
        field("grpLeaderHi", "grpLeaderLo", grpLeader);
    }
};

struct EndTxnResp {
    static constexpr std::uint32_t code = 0x54;
    static constexpr std::size_t fixedPart = 6;

    Vote resp{};
    std::uint8_t confirmReq = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("resp", resp);
        field("confirmReq", confirmReq);
    }
};

}  // namespace zar::verb
