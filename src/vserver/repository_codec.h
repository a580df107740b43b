// What a client keeps on a server and asks of it: file spaces and objects.
#pragma once

#include <cstdint>

#include "vserver/codec.h"
#include "wire/backup_verbs.h"
#include "wire/filespace_verbs.h"
#include "wire/query_verbs.h"
#include "wire/restore_verbs.h"
#include "wire/transaction_verbs.h"

namespace zar {

// --- Transactions ---

inline constexpr RequestParser<verb::BeginTxnEnhanced> vscuGetBeginTxnEnhanced{};
inline constexpr RequestParser<verb::EndTxnEnhanced> vscuGetEndTxnEnhanced{};
// Reason 0 commits. The leader is that of a group which the transaction has made.
Rc vscuSendEndTxnEnhancedResp(QzcVirtualServerSession& session, std::uint16_t reason,
                              std::uint8_t deferredVote, std::uint64_t grpLeader);
Rc vscuSendConfirmResp(QzcVirtualServerSession& session);

// --- File spaces ---

inline constexpr RequestParser<verb::FSAdd> vscuGetFSAdd{};
inline constexpr RequestParser<verb::FSUpd> vscuGetFSUpd{};
inline constexpr RequestParser<verb::FSQry> vscuGetFSQry{};

// --- Objects ---

inline constexpr RequestParser<verb::BackInsNormEnhanced> vscuGetBackInsNormEnhanced{};
inline constexpr RequestParser<verb::BackUpd> vscuGetBackUpd{};
inline constexpr RequestParser<verb::BackRebind> vscuGetBackRebind{};
inline constexpr RequestParser<verb::BackRenameEnhanced> vscuGetBackRenameEnhanced{};
inline constexpr RequestParser<verb::BackDel> vscuGetBackDel{};
inline constexpr RequestParser<verb::ObjectDel> vscuGetObjectDel{};
inline constexpr RequestParser<verb::GroupHandler> vscuGetGroupHandler{};
inline constexpr RequestParser<verb::ObjRtrv> vscuGetObjRtrv{};

inline constexpr RequestParser<verb::BackQry> vscuGetBackQry{};
inline constexpr RequestParser<verb::BackQryEnhanced3> vscuGetBackQryEnhanced3{};
inline constexpr RequestParser<verb::BackQryGroups> vscuGetBackQryGroups{};
// A file of a group without group information gets some: it is a peer of its leader.
Rc vscuSendBackQryRespEnhanced3(QzcVirtualServerSession& session, verb::BackQryRespEnhanced3 object,
                                Unicode unicode);

}  // namespace zar
