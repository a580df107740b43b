// Backup sets: what clients ask of them, what the virtual server answers, the verbs that
// stand on their volumes, and the questions for the next volume. And the transactions
// that all questions stand in.
//
// In a request for backup sets one name decides whether all of them are Unicode; on
// volumes each entry says so itself.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "vserver/codec.h"
#include "wire/data_verbs.h"
#include "wire/filespace_verbs.h"
#include "wire/object_set_verbs.h"
#include "wire/restore_verbs.h"
#include "wire/transaction_verbs.h"

namespace zar {

template <class Verb, auto decides>
struct ObjectSetParser {
    Rc operator()(const QzcVirtualServerSession&, const ReceivedVerb& verb, Parsed<Verb>& request) const {
        const Rc rc = request.read(verb, TextRules());
        if (hasUnicodeMarker(((*request).*decides).wire())) request.rules.unicode = Unicode::yes;
        return rc;
    }
};

// --- Transactions ---

// Reason 0 commits.
Rc vscuSendEndTxnResp(QzcVirtualServerSession& session, std::uint8_t reason);

// --- Requests ---

inline constexpr ObjectSetParser<verb::FSObjectSetQry, &verb::FSObjectSetQry::fsName>
    vscuGetObjectSetFsQueryRequest{};
// "Files and directories" is ObjType::filesAndDirs here as in every other question. rc::outOfSequence for a
// name longer than any that a backup set can hold.
Rc vscuGetObjectNoQueryRestoreRequest(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
                                      Parsed<verb::ObjectNoQueryRestore>& request);

// --- Answers ---

inline constexpr VerbSender<verb::FSQryRespEnhanced2> vscuSendObjectSetFsQueryResp{};
Rc vscuSendEndObjectNoQueryResp(QzcVirtualServerSession& session, std::uint8_t reason);

// --- Questions to the client ---

enum class VolumeType : std::uint8_t { file = 1, tape = 2 };

Rc vscuSendGetVolumeInfoRequest(QzcVirtualServerSession& session, std::uint8_t volumeOrder,
                                std::uint8_t volumeNumber);
// rc::abortedByUser when the client names none.
Rc vscuGetGetVolumeInfoResp(QzcVirtualServerSession& session, Parsed<verb::GetVolumeInfoResp>& answer,
                            VolumeType& type);
inline constexpr VerbSender<verb::Confirm> vscuSendConfirmRequest{};
Rc vscuGetConfirmNumResponse(QzcVirtualServerSession& session, bool& confirmed);

// --- On volumes ---

template <class Verb>
struct VolumeReader {
    Rc operator()(const VerbView& verb, Verb& entry) const { return readVerb(verb, entry); }
};

inline constexpr VolumeReader<verb::ObjectSetInsNorm> vscuGetObjectSetInsNorm{};

}  // namespace zar
