// The verbs of a backup set, one after the other, over as many volumes as it lies on. The client
// names each volume when its turn comes.
//
//     if (Rc rc = volumes.goToStart(); rc.failed()) return rc;
//     ReceivedVerb verb;
//     while ((rc = volumes.readVerb(verb)).ok()) use(verb.view());
//
// All verbs but the first have a checksum before them. Behind bytes that make no sense it goes on with
// the next one that has.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/rc.h"
#include "session/conversation/buffer_lease.h"
#include "vserver/sets/volume_reader.h"
#include "vserver/virtual_session.h"

namespace zar {

class QzcPvrSession {
public:
    explicit QzcPvrSession(QzcVirtualServerSession& client) : client_(client) {}

    Rc goToStart();
    // 49 for bytes that are no verb of a set, rc::abortedByUser when the client names no further volume.
    Rc readVerb(ReceivedVerb& verb) { return read(verb, Data::wanted); }
    // The last verb is not what was written; only its header can be relied on.
    bool isDamaged() const { return isDamaged_; }
    // Something that can't be read was passed over before the last verb.
    bool hasGap() const { return hasGap_; }
    // The next one that is no data of an object.
    Rc readEntry(ReceivedVerb& verb) { return read(verb, Data::skipped); }

private:
    enum class Data : std::uint8_t { wanted, skipped };

    Rc read(ReceivedVerb& verb, Data data);
    Rc readNext(std::span<std::uint8_t> room, std::size_t& have, Data data, bool& isMeant);
    Rc mountVolume(std::uint8_t number);
    Rc goOn(Rc rc);
    Rc skip(std::uint64_t size, bool& isBehindEnd);
    Rc readSome(std::span<std::uint8_t> room, std::size_t& got);
    Rc readRequestedAmount(std::span<std::uint8_t> room, std::size_t& have, std::size_t wanted);
    Rc readHeader(std::span<std::uint8_t> room, std::size_t& have, std::size_t& size, std::uint32_t& code);
    bool isVerbNext();
    Rc findNextVerb(ByteView passed);

    QzcVirtualServerSession& client_;
    QzcPvrObj volume_;
    std::uint8_t mounted_ = 0;         // its number
    std::uint64_t position_ = 0;       // in the volume
    std::size_t split_ = 0;            // of a verb: how much of it the volume before has
    std::vector<std::uint8_t> again_;  // read, and to be looked at once more, before what the volume has next
    struct Announced {
        std::uint32_t code = 0, checksum = 0;
    };
    std::optional<Announced> announced_;  // of the verb behind it
    bool hasChecksums_ = false, isFirst_ = true;
    bool isDamaged_ = false, hasGap_ = false;
};

}  // namespace zar
