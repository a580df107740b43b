// TxnItem is one object of a transaction: its name and attributes, and how it is
// to be sent. All of that is decided when the producer adds it; the consumer
// carries it out, and notes here what came of it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>

#include "base/extras.h"
#include "base/rc.h"
#include "base/secret.h"
#include "object/attributes.h"
#include "object/file_spec.h"
#include "status/add_codes.h"
#include "status/tasklet_messages.h"

namespace zar {

class SentSubfile;

enum class Serialization : std::uint8_t {
    none = 0,
    staticCopy = 1,     // a file that changes while it is read fails
    sharedStatic = 2,   // after some tries
    sharedDynamic = 3,  // is sent as it is after some tries
    dynamic = 4,        // at once
};

// Where an object stands between being added and being done. The bits are those
// of traces.
class ItemState {
public:
    bool isDone() const { return has(doneBit); }
    bool isSetAside() const { return has(asideBit); }
    bool isAlone() const { return has(aloneBit); }
    bool isFailed() const { return has(failedBit); }
    bool isFatal() const { return has(fatalBit); }
    bool awaitsVote() const { return has(sentBit); }
    // Neither committed nor given up.
    bool isOpen() const { return !isDone() && !isFailed(); }

    void sendAgain() { bits_ = toSendBit; }
    void setAside() { bits_ = static_cast<std::uint8_t>((bits_ & aloneBit) | toSendBit | asideBit); }
    void sendAlone() { bits_ = toSendBit | aloneBit; }
    void fail() { bits_ = failedBit; }  // to be reported
    void stop() { bits_ = fatalBit; }   // the whole transaction with it
    void finish() { bits_ = doneBit; }  // committed, or reported
    void sent() { bits_ |= sentBit; }   // its verb went out, the vote decides
    void notSent() { bits_ &= static_cast<std::uint8_t>(~sentBit); }

    std::uint8_t bits() const { return bits_; }
    friend bool operator==(ItemState, ItemState) = default;

private:
    static constexpr std::uint8_t toSendBit = 1, doneBit = 2, asideBit = 4, aloneBit = 8, failedBit = 16,
                                  fatalBit = 64, sentBit = 128;
    bool has(std::uint8_t bit) const { return (bits_ & bit) != 0; }

    std::uint8_t bits_ = toSendBit;
};

// How the object's data is enciphered.
struct ObjectEncryption {
    EncrAlg algorithm = EncrAlg::none;
    bool transparent = false;  // with a key that the server keeps
    Secret key;
    bool sealed = false;  // in the form that proves itself, which ENCRYPTIONTYPE can replace by an old one

    bool on() const { return algorithm != EncrAlg::none; }
};

// --- What only some objects have, among their extras ---

// Of an archive.
struct ArchiveRecord {
    std::uint64_t objectId = 0;  // that the server has already: it is deleted, or kept on
    std::u16string description;
};

// Names that the object gets once the server has it.
struct NewNames {
    std::u16string hl, ll;
    bool force = false;  // also when the server has an object of that name
};

// Of a file that takes part in subfile backup.
struct SubfileState {
    std::shared_ptr<SentSubfile> sent;  // until the vote has decided
    bool refused = false;               // the server has no base for it: it goes whole
};

struct TransferCounters {
    LanFreeCounters lanFree{};
    std::array<std::uint64_t, 5> dedup{};  // objects, bytes, new bytes, data before and after compression
};

struct ByteCounts {
    std::uint64_t read = 0, sent = 0;
};

struct TxnItem {
    AddCode kind = AddCode::none;
    fileSpec_t fileSpec;
    attrib_t attrib;

    // How to send it
    bool compress = false;
    ObjectEncryption encryption;
    bool dedup = false;
    bool subfile = false;      // where the server has an earlier version, the differences are enough
    bool mostlyHoles = false;  // they are passed over, and the rest goes as it is
    Serialization serialization = Serialization::none;
    std::uint8_t mountWait = 1;  // 2 waits for a volume without asking
    std::uint32_t newMgmtClass = 0;

    // What became of it
    ItemState state;
    Rc status;
    std::uint32_t retries = 0;
    std::uint32_t changeRetries = 0;  // because it changed while it was read
    bool changedWhileRead = false;    // and what was sent was kept all the same
    bool estimateExceeded = false;    // the server wants a larger estimate of its size
    bool verbSent = false;            // in this try: the server knows of the object
    ByteCounts bytes;                 // of its data, in this try

    Extras extras;
};

}  // namespace zar
