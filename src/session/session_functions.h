// What the other side can do, asked before each form of a verb is chosen.
#pragma once

#include <string>

#include "base/secret.h"
#include "base/text/bytes.h"
#include "session/sign_on/session_attributes.h"

namespace zar {

class SessionObject;

// In LAN-free mode the storage agent must have the function as well. Remembers
// who lacked it, for sessFuncNotSupportedRc.
bool sessTestFuncMap(SessionObject& session, ServerFunction function);
// The server answers several questions one after the other, and asks nothing in between. Few enough to find
// room on the way: one that waits until its answers are taken reads none.
bool takesQuestionsAhead(SessionObject& session);
bool sessTestAgentFuncMap(const SessionObject& session, ServerFunction function);
bool sessTestClientFuncMap(const SessionObject& session, ClientFunction function);
bool sessHasAgentFuncMap(const SessionObject& session);
// Names travel as marked UTF-8.
bool sessIsUnicodeEnabled(SessionObject& session);

// The code (994 to 998) and the messages for a function that the last test missed.
Rc sessFuncNotSupportedRc(const SessionObject& session, ServerFunction function);

std::string sessPrintFuncMaps(const SessionObject& session);

// Traces the options the first time it is called for a session that works for no other.
void sessShowOptionsOnce(SessionObject& session);

// Which messages the server wants to hear of; it sends 125 bytes for 14000 to 14999.
void sessSetEventVector(SessionObject& session, ByteView vector);
bool sessTestEventVector(const SessionObject& session, std::uint32_t message);

// Nodes have names of plain upper-case letters.
std::u16string upperNode(std::u16string_view node);

// What a session hands on to its twin: who signed on, how, and for whom.
struct SessionOpenInfo {
    SignOnFacts facts;
    std::u16string asNode;
    bool proxy = false;
};
SessionOpenInfo sessGetOpenInfo(const SessionObject& session);
void sessSetOpenInfo(SessionObject& session, const SessionOpenInfo& info);

}  // namespace zar
