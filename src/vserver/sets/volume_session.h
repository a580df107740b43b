// The verbs of a backup set, one after the other, over as many volumes as it lies on. The client
// names each volume when its turn comes.
//
//     if (Rc rc = volumes.goToStart(); rc.failed()) return rc;
//     ReceivedVerb verb;
//     while ((rc = volumes.readVerb(verb)).ok()) use(verb.view());
#pragma once

#include <cstdint>
#include <span>

#include "base/rc.h"
#include "session/conversation/buffer_lease.h"
#include "vserver/sets/volume_reader.h"
#include "vserver/virtual_session.h"

namespace zar {

class QzcPvrSession {
public:
    explicit QzcPvrSession(QzcVirtualServerSession& client) : client_(client) {}

    Rc goToStart();
    // 49 for bytes that are no verb, 101 when the client names no further volume.
    Rc readVerb(ReceivedVerb& verb) { return read(verb, Data::wanted); }
    // The last verb is not what was written; only its header can be relied on.
    bool isDamaged() const { return isDamaged_; }
    // The next one that is no data of an object.
    Rc readEntry(ReceivedVerb& verb) { return read(verb, Data::skipped); }

private:
    enum class Data : std::uint8_t { wanted, skipped };

    Rc read(ReceivedVerb& verb, Data data);
    Rc mountVolume(std::uint8_t number);
    Rc goOn(Rc rc);
    Rc skip(std::uint64_t size);
    Rc readRequestedAmount(std::span<std::uint8_t> room);

    QzcVirtualServerSession& client_;
    QzcPvrObj volume_;
    std::uint8_t mounted_ = 0;  // its number
    bool isDamaged_ = false;
};

}  // namespace zar
