#include "vserver/lan_free_codec.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <vector>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "session/session.h"
#include "wire/archive_verbs.h"
#include "wire/backup_verbs.h"
#include "wire/catalogue.h"
#include "wire/restore_verbs.h"

namespace zar {

Rc vscuGetGetClientInfoResp(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
                            Secret& verifier, LanFreeOptions& options) {
    Parsed<verb::GetClientInfoResp> answer;
    if (const Rc rc = answer.read(verb, session.textRules()); rc.failed()) return rc;
    verifier = answer->verifier.secret();
    return options.read(answer->lanFreeOptionsStruct);
}

Rc vscuSendPSQryEnhanced(QzcVirtualServerSession& session, std::u16string node, std::u16string ssName) {
    cuUpperNameW(node);
    cuUpperNameW(ssName);
    verb::PSQryEnhanced question;
    question.node = std::u16string_view(node);
    question.ssName = std::u16string_view(ssName);
    return send(session, question);
}

// --- Bindings ---

namespace {

using CopyGroupOfClass = std::optional<CopyGroup> MgmtClass::*;

// Inserts that give class and copy group by their numbers.
template <class Verb>
Rc byNumber(const ReceivedVerb& verb, bool archive, InsertBinding& binding) {
    Verb insert;
    if (const Rc rc = verb.read(insert); rc.failed()) return rc;
    binding = {true, insert.mgmtClass, 0, archive};
    if constexpr (requires { insert.copyGroup; }) binding.copyGroup = insert.copyGroup;
    return {};
}

// Those that name the class. Migrated files need no copy group.
template <class Verb>
Rc byName(const ReceivedVerb& verb, const TextRules& names, const PolicySet* policy, CopyGroupOfClass needed,
          InsertBinding& binding) {
    Verb insert;
    if (const Rc rc = verb.read(insert); rc.failed()) return rc;
    const MgmtClass* found = psqGetMCByName(policy, insert.mgmtClassName.text(names));
    if (!found || (needed && !(found->*needed))) return {};
    binding = {true, found->number, needed ? (found->*needed)->number : 0, needed == &MgmtClass::archive};
    return {};
}

}  // namespace

Rc vscuReadMCFromVerb(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
                      const PolicySet* policy, InsertBinding& binding) {
    binding = {};
    const TextRules names = session.textRules();
    switch (verb.code()) {
        case verb::BackIns::code:
            return byNumber<verb::BackIns>(verb, false, binding);
        case verb::BackInsEnhanced::code:
            return byNumber<verb::BackInsEnhanced>(verb, false, binding);
        case verb::ArchIns::code:
            return byNumber<verb::ArchIns>(verb, true, binding);
        case verb::MigrIns::code:
            return byNumber<verb::MigrIns>(verb, false, binding);
        case verb::BackInsNorm::code:
            return byName<verb::BackInsNorm>(verb, names, policy, &MgmtClass::backup, binding);
        case verb::BackInsNormEnhanced::code:
            return byName<verb::BackInsNormEnhanced>(verb, names, policy, &MgmtClass::backup, binding);
        case verb::ArchInsNorm::code:
            return byName<verb::ArchInsNorm>(verb, names, policy, &MgmtClass::archive, binding);
        case verb::MigrInsNorm::code:
            return byName<verb::MigrInsNorm>(verb, names, policy, nullptr, binding);
        case verb::VsTxnMcSetting::code: {
            verb::VsTxnMcSetting setting;
            if (const Rc rc = verb.read(setting); rc.failed()) return rc;
            binding = {true, setting.mgmtClass, setting.copyGroup, setting.txnType != 0};
            return {};
        }
        default:
            ZAR_TRACE(TR_SESSION, "vscuReadMCFromVerb: Error Do not know verb %d (%s).", verb.code(),
                      trVerbName(verb.code()));
            return {};
    }
}

// --- No-query restores ---

namespace {

template <class Verb>
bool readRestartInfo(const ReceivedVerb& verb, RestartInfo& info, Rc& rc) {
    if (!verb.is<Verb>()) return false;
    Verb restore;
    rc = verb.read(restore);
    if (rc.ok()) info = {restore.processLAN, restore.restart, restore.timeStamp};
    return true;
}

template <class Verb>
bool rewriteRestore(ReceivedVerb& verb, const RestoreThroughAgent& way, const TextRules& names, Rc& rc) {
    if (!verb.is<Verb>()) return false;
    Verb restore;
    if (rc = verb.read(restore); rc.failed()) return true;
    if (way.processLAN) restore.processLAN = *way.processLAN;
    if (!way.agentName.empty()) restore.stAgentName = std::u16string_view(way.agentName);
    if (!way.keepByteLimit)
        restore.maxTxnByteLimit = static_cast<std::uint32_t>(std::min<std::uint64_t>(
            std::uint64_t{restore.maxTxnByteLimit} * 1024, std::numeric_limits<std::uint32_t>::max()));

    // Its names still lie in the old one.
    constexpr std::size_t mostOfUnit = 3;
    std::vector<std::uint8_t> rewritten(verb.view().size() + mostOfUnit * way.agentName.size());
    if (rc = writeVerb(restore, rewritten, names); rc.failed()) return true;
    BufferLease buffer = verb.take();
    std::memcpy(buffer.room().data(), rewritten.data(), std::min(rewritten.size(), buffer.room().size()));
    if (!verb.hold(buffer)) rc = rc::invalidParameter;
    return true;
}

}  // namespace

Rc vscuReadRestInfoFromVerb(const ReceivedVerb& verb, RestartInfo& info) {
    info = {};
    Rc rc;
    if (!readRestartInfo<verb::NoQueryRestore>(verb, info, rc) &&
        !readRestartInfo<verb::NoQueryRestoreEnh>(verb, info, rc))
        ZAR_TRACE(TR_SESSION, "vscuReadRestInfoFromVerb:Error Do not know verb %d. Set processLAN=%d.",
                  verb.code(), info.processLAN);
    return rc;
}

Rc vscuInsertRestInfoIntoVerb(const QzcVirtualServerSession& session, ReceivedVerb& verb,
                              RestoreThroughAgent way) {
    cuUpperNameW(way.agentName);
    Rc rc;
    if (!rewriteRestore<verb::NoQueryRestore>(verb, way, session.textRules(), rc) &&
        !rewriteRestore<verb::NoQueryRestoreEnh>(verb, way, session.textRules(), rc))
        ZAR_TRACE(TR_SESSION, "vscuInsertRestInfoIntoVerb: Error Do not know verb %d.", verb.code());
    return rc;
}

}  // namespace zar
