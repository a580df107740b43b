// One client's conversation with the server, from its sign-on to its end. What
// answers each verb stands in the tables of verb_families.h.
//
// A handler's failure ends the conversation. What can't be done is answered by
// EndTxn with a reason, and the conversation goes on.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/rc.h"
#include "session/transport/comm_object.h"
#include "storage/admin/administration.h"
#include "storage/catalogue/read_rights.h"
#include "storage/catalogue/restore_moments.h"
#include "storage/object_store.h"
#include "storage/settings/storage_settings.h"
#include "storage/verb_watch.h"
#include "storage/verbs/pending_changes.h"
#include "storage/verbs/verb_families.h"
#include "vserver/answers.h"
#include "vserver/server_sign_on.h"

namespace zar {

class PartReader;
class StreamedRestores;

class ClientSession final : private SignOnPolicy {
public:
    ClientSession(CommObject& line, ObjectStore& store, StreamedRestores& restores,
                  SettingsInForce& settingsInForce, VerbWatch watch);

    // Returns when the client has signed off, or is gone, or has sent what makes no sense.
    void serve();

    // --- For handlers ---
    CommObject& line;
    ObjectStore& store;
    StreamedRestores& restores;
    const std::shared_ptr<const StorageSettings> settings;
    ServerSession signedOnAs;
    std::int64_t node = 0;    // whose objects are meant; 0 while one registers
    std::u16string nodeName;  // of the same
    std::int64_t agent = 0;   // who has signed on: the same, or one that acts for it

    bool announces(ServerFunction function) const { return signedOnAs.functions.has(function); }
    // What the client says while it is being answered.
    Rc receive(ReceivedVerb& verb);
    // Answers a question's end and closes the transaction that it stood in.
    Rc endQuestion(std::uint16_t reason);
    // As those know it who decide what it may read.
    Asker asker() const;

    // Into the error log, unless this node has filled it enough.
    void log(const std::u16string& line);
    // The client takes what is sent.
    void moved() {
        if (place_) place_->moved();
    }

    // Goes on as this node; the next transaction is its own. An empty name ends that.
    Rc actFor(std::u16string_view name);

    // Null for a client in this process.
    OpenSessions::Place* place() { return place_ ? &*place_ : nullptr; }

    PendingChanges& changes() { return *changes_; }
    PartReader& parts();
    RestoreMoment setBegan;  // the backup set that the client asked for last
    // Nobody removes it meanwhile: see groups_in_use.h.
    void useGroup(std::uint64_t leader, std::uint64_t number);
    // Also while nobody reads from it.
    void holdGroup(std::uint64_t leader, std::uint64_t number, bool isNeeded);

    // Of a session that has signed on to give commands. Its right may have been taken back.
    bool mayAdminister() const;
    Administration& administration() { return administration_; }

private:
    void identify(verb::IdentifyResp& identity) override;
    bool configure(verb::QueryConfigResp& configuration) override;
    void admit(const ClientFacts& client, verb::SignOnResp& answer, verb::SignOnEResp& enhanced) override;
    Secret passwordKey(const ClientFacts& client, std::uint8_t cipherType) override;
    Secret ticket(const ClientFacts& client) override;
    dsDate signedOn(const ClientFacts& client) override;

    void answerAll();
    Rc answer(const ReceivedVerb& verb);
    void tellAll();
    bool isAllowed(const ReceivedVerb& verb, When when) const;
    bool mayServe() const;
    void logRefusedActing(std::u16string_view target);
    void releaseGroups();
    bool mayRegister();
    void keepSaltedKey();
    bool isTooOld(const ClientFacts& client);
    void logRefusal(const ClientFacts& client, std::uint8_t result);
    std::uint8_t admitAdministrator(Rc found);
    bool admitUserId(ObjectCatalogue& catalogue, const ClientFacts& client);

    SettingsInForce& settingsInForce_;
    const VerbWatch watch_;
    std::optional<OpenSessions::Place> place_;  // of a client that is not in this process
    std::unique_ptr<PendingChanges> changes_;
    std::shared_ptr<PartReader> parts_;  // once parts of objects are read
    std::uint64_t reader_ = 0;           // once it uses a group
    Administration administration_;
    std::int64_t administrator_ = 0;  // the node that gives commands
    bool isNew_ = false;              // see new_nodes.h
    StoredNode record_;
    Secret keys_;     // of it
    Secret ownSalt_;  // where the node has one
    Secret newKey_;   // salted, in place of what the node has proven itself by so far
    std::u16string platform_, agentOfPort_, mark_;
};

}  // namespace zar
