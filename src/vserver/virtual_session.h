// The session that every mode of the virtual server works with: the connection, and what is
// known of its client.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/secret.h"
#include "options/policy/policy_set.h"
#include "vserver/server_sign_on.h"
#include "vserver/session_states.h"
#include "wire/function_map.h"

namespace zar {

// What the virtual server can do unless a mode says otherwise.
inline constexpr ServerFunctions virtualServerFunctions = {
    ServerFunction::dynamicNodeTypes,
    ServerFunction::enhancedRestoreOrder,
    ServerFunction::spaceManagement,
    ServerFunction::partialRetrieve,
    ServerFunction::extendedData,
    ServerFunction::version3,
    ServerFunction::version3_2,
    ServerFunction::archiveExpiration,
    ServerFunction::version3_5,
    ServerFunction::backupRename,
    ServerFunction::utf8Names,
    ServerFunction::version5_2_2,
    ServerFunction::proxy,
};

// For a server that keeps backup sets by itself: clients only know their names.
class KeptSets {
public:
    virtual std::u16string fileOf(std::u16string_view name) const = 0;
    // The key of an object, as this client takes it.
    virtual Rc openKey(ByteView kept, Secret& key) const = 0;

protected:
    ~KeptSets() = default;
};

class QzcVirtualServerSession final : public QzfcSession {
public:
    explicit QzcVirtualServerSession(CommObject& line) : QzfcSession(line) {
        signedOn.functions = virtualServerFunctions;
    }

    // The client, what was announced to it, and the key that both agreed on. signOnClient
    // fills all of it, the codec's sign-on verbs serve modes that go another way.
    ServerSession signedOn;
    bool commandsEnciphered = false;  // with the session key

    // A node that the client acts for.
    std::u16string proxyNode;
    std::uint16_t serverAffinityID = 0;
    // Whose objects are meant.
    const std::u16string& node() const { return proxyNode.empty() ? signedOn.client.node : proxyNode; }

    PolicySetPtr policy;
    const KeptSets* keptSets = nullptr;  // null: a client names files that both can read
};

}  // namespace zar
