/*
 * Runs people's commands around the reading of live files, for all requests that share one object.
 * A request is counted by expect(), moves from expected to reading in begin() and leaves in end();
 * the last to leave has the command after run. The mutex stays held while commands run, so a
 * request that begins meanwhile waits and then gets the same outcome.
 */
#include "snapshot/reading_commands.h"

#include <utility>

#include "backup/object_news.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "session/session.h"
#include "snapshot/codes.h"
#include "snapshot/taking.h"
#include "system/machine/commands.h"

namespace zar {
namespace {

// Folders of a list may each have one, a line each: the first failure of all.
int answerOf(const std::u16string& commands) {
    int answered = 0;
    std::u16string_view rest = commands;
    while (const auto one = StrTok(rest, u"\n")) {
        ProgramResult result;
        const int status = psCmdExecute(std::u16string(*one), result).ok() ? result.status : -1;
        // A failure doesn't stop the lines behind it: answers of 0, 5 and 7 run all three and give
        // 5.
        if (answered == 0) answered = status;
    }
    return answered;
}

}  // namespace

ReadingCommands::~ReadingCommands() {
    (void)runAfter(nullptr);
}

void ReadingCommands::expect() {
    const std::lock_guard lock(mutex_);
    ++expected_;
}

Rc ReadingCommands::begin(baProducerCtx& ctx) {
    const std::lock_guard lock(mutex_);
    // Needs an expect() before it for each request, for the count has no sign and would wrap below
    // zero.
    --expected_;
    if (!isQuiet_ && failure_.ok()) {
        isQuiet_ = true;
        int answered = 0;
        if (!before_.empty()) {
            (void)tellText(*ctx.tasklet, nlMsgTextW(1785, before_));
            // Owed before anything is stopped, so that a run killed during the command still
            // leaves the debt behind.
            quiet_.begin(after_);
            answered = answerOf(before_);
            (void)tellText(*ctx.tasklet, nlMsgTextW(1786, answered));
        }
        if (answered != 0) {
            (void)errorLogWrite(nlMsgTextW(1786, answered));
            failure_ = rc::commandBeforeFailed;
        } else if (!before_.empty()) {
            failure_ = readRulesAgain(*ctx.session);
        }
        // Some lines may have stopped programs before one failed. They are started again at once,
        // and failure_ turns away the requests that come later.
        if (failure_.failed()) (void)runAfter(ctx.tasklet.get());
    }
    if (failure_.ok()) ++reading_;
    return failure_;
}

Rc ReadingCommands::end(QzcTaskletStatus& tasklet) {
    const std::lock_guard lock(mutex_);
    // Only a begin() that succeeded has raised reading_, so only then may end() follow. While
    // another request is expected the programs stay stopped, even if nobody reads at the moment.
    return --reading_ == 0 && expected_ == 0 ? runAfter(&tasklet) : Rc();
}

Rc ReadingCommands::runAfter(QzcTaskletStatus* tasklet) {
    // The exchange lets one quiet time end once: the destructor does nothing if end() has been
    // here.
    if (!std::exchange(isQuiet_, false) || after_.empty()) return {};
    const std::u16string text = nlMsgTextW(1791, after_);
    if (tasklet) (void)tellText(*tasklet, text);
    const int answered = answerOf(after_);
    quiet_.end();
    if (tasklet) (void)tellText(*tasklet, nlMsgTextW(1792, answered));
    if (answered == 0) return {};
    (void)errorLogWrite(nlMsgTextW(1792, answered));
    return rc::commandAfterFailed;
}

}  // namespace zar
