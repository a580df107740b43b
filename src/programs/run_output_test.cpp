/*
 * Answers a question about a missing volume as a person would, by typing into a pseudo-terminal
 * that takes the place of standard input, and checks which answer each word gives for both kinds
 * of wait message.
 */
#include "programs/run_output.h"

#include <gtest/gtest.h>
#include <pty.h>
#include <unistd.h>

#include "base/answer.h"
#include "base/codes.h"
#include "programs/console.h"

namespace zar {

// Who has to mount a volume may wait, leave things out, or end the run.
TEST(RunOutput, asksWhetherToWaitForAVolume) {
    const struct {
        std::string_view typed;
        Rc answer;
    } cases[] = {
        {"yes\r", answer::askForVolume}, {"all\r", answer::waitForVolume}, {"no\r", answer::skipObject},
        {"none\r", answer::skipAll},     {"quit\r", rc::abortedByUser},
    };
    int terminal = -1, here = -1;
    ASSERT_EQ(openpty(&terminal, &here, nullptr, nullptr, nullptr), 0);
    const int before = dup(STDIN_FILENO);
    dup2(here, STDIN_FILENO);
    Console console;
    RunOutput output(console, "");
    const QzcStatusBlock block(RunKind::restore, u"");
    for (const TaskletMsgId id : {TaskletMsgId::wait, TaskletMsgId::restoreWait})
        for (const auto& [typed, answer] : cases) {
            // Typed ahead: ccOutputMsg() asks and reads in this same thread, so the line must
            // already wait in the terminal when the question is put.
            EXPECT_EQ(write(terminal, typed.data(), typed.size()), static_cast<ssize_t>(typed.size()));
            QzcTaskletMsgWait question(nullptr, id);
            question.names = {u"\\\\pc\\c$", u"\\data", u"\\f"};
            question.wantsAnswer = true;
            EXPECT_EQ(output.ccOutputMsg(block, question), Rc());
            EXPECT_EQ(question.answer, answer) << typed;
        }
    // Whatever runs later in this process gets the former standard input back.
    dup2(before, STDIN_FILENO);
    for (const int file : {before, here, terminal}) close(file);
}

}  // namespace zar
