// One client of the repository: a small server that knows what was backed up, and when, but keeps no
// data. Questions are answered at once; what a transaction changes is done when the client commits
// it, and not at all when it does not.
#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <vector>

#include "vserver/codec.h"
#include "vserver/repository/context.h"
#include "vserver/server_sign_on.h"
#include "vserver/virtual_session.h"
#include "wire/backup_verbs.h"
#include "wire/filespace_verbs.h"
#include "wire/query_verbs.h"

namespace zar {

class QzcLQVirtualServerSessionManager final : private SignOnPolicy {
public:
    QzcLQVirtualServerSessionManager(vsLqContext& context, QzcVirtualServerSession& session)
        : context_(context), session_(session) {}

    Rc smExecuteSession();

private:
    using Change = std::function<Rc(vsLqContext::Node& node)>;

    // --- Sign-on ---
    void identify(verb::IdentifyResp& identity) override;
    void admit(const ClientFacts& client, verb::SignOnResp& answer, verb::SignOnEResp& enhanced) override;
    Secret passwordKey(const ClientFacts& client, std::uint8_t cipherType) override;
    dsDate signedOn(const ClientFacts& client) override;

    // --- The conversation. A failure ends it. ---
    Rc answer(const ReceivedVerb& verb);
    Rc endQuestion(Rc result);
    Rc endTransaction(const ReceivedVerb& verb);
    Rc commit(Vote vote, std::uint16_t clientReason, std::uint64_t& leader);
    Rc tellPolicy();
    Rc tellFileSpaces(const ReceivedVerb& verb);
    Rc tellProxies(const ReceivedVerb& verb);
    Rc beginProxy(const ReceivedVerb& verb);
    Rc registerAcceptor(const ReceivedVerb& verb);
    Rc administer(const ReceivedVerb& verb);

    template <class Verb>
    Rc tellObjects(const ReceivedVerb& verb);
    Rc tellObjects(std::u16string_view node, std::uint32_t fsID, lqDbObjQueryCriteria criteria,
                   std::uint32_t mgmtClass, std::uint32_t copyGroup);
    Rc send(const LqVersion& version, const lqDbFSInfo& fileSpace, const std::vector<PolicyEntry>& policy);

    // --- What a transaction is about to do; false for a verb that is no change ---
    bool collect(const ReceivedVerb& verb);
    Rc change(const verb::FSAdd& verb);
    Rc updateFileSpace(const auto& verb);
    Rc change(const verb::BackInsNormEnhanced& verb);
    Rc change(const verb::BackUpd& verb);
    Rc change(const verb::BackRebind& verb);
    Rc change(const verb::BackRenameEnhanced& verb);
    Rc change(const verb::BackDel& verb);
    Rc change(const verb::ObjectDel& verb);
    Rc change(const verb::GroupHandler& verb);
    // An object that a verb names by the number of its file space, with what its numbers stand for.
    Rc named(
        std::uint32_t fsID, std::u16string hl, std::u16string ll, std::uint32_t copyGroup,
        const std::function<Rc(vsLqContext::Node&, const LqObjectName&, const std::u16string& group)>& work);

    TextRules rules() const { return session_.textRules().with(Unicode::byMarker); }

    struct Transaction {
        bool open = false;
        std::vector<Change> changes;
        FirstFailure failure;  // of what can't be done anyway
        std::set<std::uint64_t> stored;
        // The group that objects join from now on.
        GroupAction groupAction{};
        std::uint64_t groupId = 0, leader = 0;
        std::uint8_t groupType = 0;
    };

    vsLqContext& context_;
    QzcVirtualServerSession& session_;
    Transaction txn_;
};

}  // namespace zar
