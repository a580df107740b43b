// Sends one object of a transaction: the verb with its attributes, then its data.
#pragma once

#include <cstdint>
#include <memory>

#include "backup/confirm_settings.h"
#include "backup/packing_tools.h"
#include "backup/read_ahead.h"
#include "backup/stream_packer.h"
#include "backup/transaction_item.h"
#include "backup/transaction_spec.h"
#include "status/tasklet_status.h"

namespace zar {

// What holds for all objects of a transaction.
struct SendContext {
    std::shared_ptr<SessionObject> session;  // with its lock held and a transaction open
    QzcTaskletStatus& tasklet;
    dsConfirmSettings& confirm;
    const funcSpecInfo& funcSpec;
    const PackingRules& packing;
    ToolBox& tools;
    const fileSpec_t* peerLeader = nullptr;  // members of its group take its file space
};

// For the codes whose row names an insert or update verb. Fills the item's byte counts,
// verbSent once the server knows of the object, and changedWhileRead. The result:
// 153 it changed while it was read, 155 it grew when compressed, 101 the run ends.
// `ready`: its data, where that was read before its turn.
Rc sdSendObj(const SendContext& context, TxnItem& item, std::unique_ptr<ReadyData> ready = {});

// Closes the open peer group with the object that leads it.
Rc sdSendGroupLeader(const SendContext& context, const fileSpec_t& leader, const attrib_t& attrib,
                     std::uint64_t groupSize);

}  // namespace zar
