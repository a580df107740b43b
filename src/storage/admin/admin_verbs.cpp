// Commands of administrators, who sign on as such.
#include "session/session.h"
#include "session/sign_on/password_cipher.h"
#include "storage/admin/administration.h"
#include "storage/verbs/client_session.h"
#include "storage/verbs/verb_families.h"
#include "wire/server_verbs.h"

namespace zar {
namespace {

// With a session key the bytes of the verb are decrypted into text; without one the command stays
// as it was received. A failing cipher's return code is passed on, and the caller then doesn't use
// the text.
Rc clearText(const ServerSession& session, const verb::AdmCmd& verb, Secret& text) {
    text = verb.command.secret();
    Rc rc;
    if (!session.key.empty())
        rc = sessionCipher(CipherMode::decrypt, session.cipherType, session.key, verb.command.bytes, text);
    // Without a zero byte find gives npos, so substr keeps the whole text.
    text = Secret(text.reveal().substr(0, text.reveal().find('\0')));  // ciphers fill up their last block
    return rc;
}

// A command that can't be decrypted fails with a return code before an answer is begun; later
// trouble travels as the result that ends the answer. The right is looked up again for every
// command, so taking it back works on an open session too.
Rc command(ClientSession& session, const verb::AdmCmd& question) {
    Secret text;
    if (const Rc rc = clearText(session.signedOnAs, question, text); rc.failed()) return rc;
    CommandAnswer answer(session.line);
    std::uint16_t result = commandResult::failed;
    if (session.mayAdminister())
        result = session.administration().run(text, Administration::Commit(question.impliedCommit != 0),
                                              Administration::Confirm(question.confirmation != 0), answer);
    else
        answer.say("You are no administrator any more.");
    return answer.end(result);
}

constexpr AnswerRow answers[] = {
    answerBy<command>(When::administering),
};

}  // namespace

extern const VerbFamily adminVerbs{answers};

}  // namespace zar
