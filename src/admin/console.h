// The console of command-line programs: questions, hidden typing, the size of the screen.
#pragma once

#include <cstdint>
#include <cstdio>
#include <optional>
#include <string>
#include <string_view>

#include "base/messages/message_number.h"
#include "base/rc.h"
#include "base/secret.h"
#include "platform/processes/console.h"

namespace zar {

// Reads a line of at most `most` characters without showing it: a star stands for each. The keys Left, Right,
// Delete, Backspace and Insert edit it. With the test flag ENABLESCRIPTINPUT it is a plain line of standard
// input. rc::abortedByUser after Ctrl-C, and at the end of input.
enum class Letters : bool { asTyped, capitals };
Rc clcReadNoEcho(Secret& text, std::size_t most, Letters letters = Letters::asTyped);

// rc::authenticationFailure without a password; rc::abortedByUser when nobody goes on typing.
Rc clcReadPassword(Secret& password, std::size_t most);
// Until it was typed the same twice, 3 times at most: -1 then.
Rc clcReadNewPassword(Secret& password, std::size_t most, MessageNumber prompt);

// A line without its end; nothing when there is none. Of one that is longer than any caller takes
// the rest is passed over.
std::optional<std::string> readLine(std::FILE* input);
std::optional<std::string> clcReadConsoleLine();  // of standard input

// From another thread: nobody is to wait for input any more. Who does already can't be asked, so
// that the process ends at once, with the terminal as it was.
void clcEndInput(int exitStatus);

// An answer that the message accepts by its response key: its place there, from 1; minus the
// number for "#"; 256 plus the first character for "*", with the whole answer in `text`. Nothing
// at the end of input, and 0 for a message without a key.
std::optional<std::int32_t> clcPromptYesNo(MessageNumber message, std::string* text = nullptr);
// The same for any key.
std::optional<std::int32_t> answerByKey(std::string_view key, std::string_view answer);

// Yes or no to a question that was shown; `command` has led to it, and is named to who sends the output
// elsewhere. The end of input is a no.
bool clcConfirm(std::string_view command);

// What fits between the edges; 9999 for what is no terminal.
ScreenSize clcGetScreenSize();

}  // namespace zar
