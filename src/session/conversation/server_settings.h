// What a server prescribes for a node: its option set and its policy set.
#pragma once

#include <string_view>

#include "base/rc.h"
#include "session/conversation/verb_party.h"

namespace zar {

class SessionObject;

// Asks for the option set and applies it to the session's options. abortReason::noMatch (2) when
// the server keeps none for the node.
Rc optSenQuery(SessionObject& session);

// Asks for the policy set and gives it to session.policy: as the active one for the session's own node, as
// the alternate one for another. rc::noPolicySet when the node has none.
Rc psqSendQuery(SessionObject& session, std::u16string_view node = {});

// --- The queries by themselves: the answers come through an AnswerLoop ---

Rc cuOptQry(VerbParty& party);
Rc cuPSQry(VerbParty& party, std::u16string_view node);

}  // namespace zar
