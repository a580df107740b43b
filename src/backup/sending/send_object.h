// Sends one object of a transaction: the verb with its attributes, then its data.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "backup/sending/consumer_dedup.h"
#include "backup/sending/packing_tools.h"
#include "backup/sending/read_ahead.h"
#include "backup/sending/stream_packer.h"
#include "backup/transactions/confirm_settings.h"
#include "backup/transactions/transaction_item.h"
#include "backup/transactions/transaction_spec.h"
#include "status/tasklet_status.h"

namespace zar {

struct BackupKind;

// What the server is told of an object beside its policy.
struct ObjectHeader {
    const fileSpec_t& names;
    ObjType type = ObjType::file;
    std::span<const std::uint8_t> objInfo = {};
    std::uint64_t sizeEstimate = 0;                 // none: no data follows
    std::span<const std::uint8_t> recogToken = {};  // of the base of later or of these differences
};

// What holds for all objects of a transaction.
struct SendContext {
    std::shared_ptr<SessionObject> session;  // with its lock held and a transaction open
    QzcTaskletStatus& tasklet;
    dsConfirmSettings& confirm;
    const funcSpecInfo& funcSpec;
    const PackingRules& packing;
    ToolBox& tools;
    Crew& crew;
    BackupKind& kind;
    ConsumerDedup* dedup;  // null: objects go whole
};

// For the codes whose row names a verb. Fills the item's byte counts,
// verbSent once the server knows of the object, and changedWhileRead. The result:
// 153 it changed while it was read, 155 it grew when compressed, 101 the run ends.
// `ahead`: its data, where that was read before its turn.
Rc sdSendObj(const SendContext& context, TxnItem& item, DataAhead ahead = {});

}  // namespace zar
