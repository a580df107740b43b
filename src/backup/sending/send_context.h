// What each step of sending an object works with.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "backup/sending/consumer_dedup.h"
#include "backup/sending/packing_rules.h"
#include "backup/sending/packing_tools.h"
#include "backup/transactions/confirm_settings.h"
#include "backup/transactions/transaction_item.h"
#include "backup/transactions/transaction_spec.h"
#include "base/threads/crew.h"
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

}  // namespace zar
