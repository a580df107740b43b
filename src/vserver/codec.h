// The verbs of the virtual server, each under the name of its operation. What a verb
// holds is described in src/wire/; here stands how the virtual server reads its names,
// and what its own answers say. The operations themselves are in
//
//     sign_on_codec.h      who is there, passwords, Ping, commands
//     lan_free_codec.h     storage agents, policy sets, acting for other nodes
//     object_set_codec.h   transactions, backup sets and the volumes that hold them
//
// A request is read where it lies, and stays with the caller:
//
//     Parsed<verb::RegisterCad> request;
//     if (Rc rc = vscuGetRegisterCad(session, verb, request); rc.failed()) return rc;
//     address = request.text(request->hlAddress);
//
// An answer that is awaited keeps its own buffer. What is sent needs only its fields:
//
//     if (Rc rc = vscuSendGetVolumeInfoRequest(session, order, number); rc.failed()) return rc;
//     return vscuGetGetVolumeInfoResp(session, answer, type);
//
// rc::outOfSequence for another verb and for one with a field outside itself.
#pragma once

#include <string>

#include "base/rc.h"
#include "session/conversation/verb_party.h"
#include "vserver/virtual_session.h"
#include "wire/names.h"

namespace zar {

// The fields of a verb, and its names as text. They lie in the verb that was read.
template <class Verb>
class Parsed {
public:
    Verb& operator*() { return fields_; }
    const Verb& operator*() const { return fields_; }
    Verb* operator->() { return &fields_; }
    const Verb* operator->() const { return &fields_; }

    // In names of file spaces and objects the codes for "*" and "?" are these again.
    template <FieldKind kind, WildcardMode mode, std::size_t most>
    std::u16string text(const Text<kind, mode, most>& field) const {
        std::u16string text = field.text(rules);
        if (isUnicodeCapable(kind)) cuDecodeWildcardsW(text);
        return text;
    }

    Rc read(const ReceivedVerb& verb, const TextRules& names) {
        rules = names;
        return verb.read(fields_);
    }
    Rc receive(VerbParty& party) {
        rules = party.textRules();
        if (const Rc rc = party.receiveVerb(verb_); rc.failed()) return rc;
        return verb_.read(fields_);
    }

    TextRules rules;

private:
    ReceivedVerb verb_;
    Verb fields_;
};

// --- The shapes that most operations have ---

// Each name says by its ending whether it is Unicode.
template <class Verb>
struct RequestParser {
    Rc operator()(const QzcVirtualServerSession& session, const ReceivedVerb& verb,
                  Parsed<Verb>& request) const {
        return request.read(verb, session.textRules().with(Unicode::byMarker));
    }
};

template <class Verb>
struct VerbSender {
    Rc operator()(QzcVirtualServerSession& session, const Verb& verb = {},
                  Unicode unicode = Unicode::no) const {
        return send(session, verb, unicode);
    }
};

}  // namespace zar
