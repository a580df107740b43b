#include "admin/sending.h"

#include <utility>

#include "admin/answer_stream.h"
#include "admin/output.h"
#include "admin/response.h"
#include "admin/sign_on.h"
#include "admin/tables.h"
#include "admin/words.h"
#include "base/codes.h"
#include "session/conversation/admin_commands.h"
#include "session/conversation/server_questions.h"
#include "session/session.h"

namespace zar {
namespace {

constexpr Rc over = rc::refused;
constexpr std::size_t longestWord = 30, longestAlias = 69;

Rc send(admState& state, std::string_view text, bool commit, bool confirm) {
    return cuAdmCmd(*state.session, Secret(text), commit ? ImpliedCommit::yes : ImpliedCommit::no,
                    confirm ? Confirmation::requested : Confirmation::none);
}

// The last row decides: "AliasHalt", a tab, and what stands for HALT.
void takeAlias(admState& state, const std::string& row) {
    const std::size_t tab = row.find('\t');
    std::string alias = tab == row.npos ? std::string(longestAlias + 1, ' ') : row.substr(tab + 1);
    if (alias.ends_with('\n')) alias.pop_back();
    state.haltAlias = alias.size() > longestAlias ? "HALT" : admUpperOutsideQuotes(alias);
}

Rc admReadAliasHaltResponse(admState& state) {
    AnswerStream stream(state);
    while (stream.ok()) {
        switch (static_cast<AnswerRecord>(stream.u8())) {
            case AnswerRecord::text:
            case AnswerRecord::consoleText:
                stream.skip(stream.u16());
                break;
            case AnswerRecord::block:
                stream.skip(10);
                stream.skip(stream.u16());
                break;
            case AnswerRecord::table:
                AnswerTable(stream, {.delimiter = '\t'}, [&](const std::string& row) {
                    takeAlias(state, row);
                }).print();
                break;
            case AnswerRecord::event:
                (void)stream.event();
                break;
            case AnswerRecord::end: {
                const Rc result = stream.u16();
                (void)stream.u32();
                return stream.ok() ? result : stream.result();
            }
            default:
                break;
        }
    }
    return stream.result();
}

Rc admQueryAliasHalt(admState& state) {
    state.haltAlias = "HALT";
    if (const Rc rc = send(state, "query option aliashalt", true, false); rc.failed()) return rc;
    const Rc rc = admReadAliasHaltResponse(state);
    if (rc.failed()) state.checkAliasHalt = false;
    state.aliasCheckPending = false;
    return rc;
}

// A server that stops answers nothing more. One that refuses says so.
Rc halted(admState& state) {
    if (cuGetAdmCmdResp(*state.session, state.responsePiece).failed()) return over;
    state.responseAt = 0;
    return ProcessCommandResponse(state);
}

// A server forgets with the session what was not committed: then the rest is worth nothing.
Rc ensureSession(admState& state) {
    const Rc rc = cuPing(*state.session);
    if (rc.ok()) return rc;
    const bool lost = std::exchange(state.uncommitted, false);
    if (!signOnAgain(state)) {
        raiseRc(state, rc);
        admMsg(state, 8041, Output::console, state.maxRc);
        return over;
    }
    if (lost) admRcMessage(state, rc);
    return lost ? rc : rc::success;
}

}  // namespace

Rc admSendCommand(admState& state, std::string_view text, Echo echo, bool confirm) {
    if (const Rc rc = ensureSession(state); rc.failed()) return rc;
    if (state.checkAliasHalt && state.aliasCheckPending) (void)admQueryAliasHalt(state);
    if (state.ends) return over;

    text = text.substr(0, text.find_last_not_of(' ') + 1);
    if (text.empty()) return {};
    const Secret last = state.lastCommand;
    if (text.substr(text.find_first_not_of(' ')) == "=")
        text = last.reveal();
    else
        state.lastCommand = Secret(text);
    if (text.empty()) return {};

    const bool inMacro = !state.macros.empty();
    const bool shown = state.echo || (echo == Echo::yes && (state.mode == AdminMode::batch || inMacro));
    if (shown && !state.dataOnly) admMsg(state, 8000, Output::command, withoutPasswords(text));

    const bool commits = !inMacro || state.itemCommit;
    state.uncommitted = !commits;
    if (const Rc rc = send(state, text, commits, confirm); rc.failed()) {
        raiseRc(state, rc);
        admRcMessage(state, rc);
        return signOnAgain(state) ? rc : over;
    }
    const std::string word = admUpperOutsideQuotes(admGetWord(text, 1, longestWord));
    const bool halts = word == "HALT" || (state.checkAliasHalt && !word.empty() && word == state.haltAlias);
    return halts && !confirm ? halted(state) : ProcessCommandResponse(state);
}

}  // namespace zar
