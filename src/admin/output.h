// Where the administrative client's texts go.
#pragma once

#include <cstdio>
#include <string>
#include <string_view>

#include "admin/state.h"
#include "base/messages/messages.h"

namespace zar {

enum class Output : bool {
    console,  // never to the file of a redirected command
    command,
};

void admWrite(admState& state, std::string_view text, Output output);

template <class... Args>
void admMsg(admState& state, MessageNumber number, Output output, const Args&... inserts) {
    admWrite(state, nlMsgTextLog(number, inserts...), output);
}

// A file that somebody has named for output; mode "w" or "a". Devices are written to as they are.
std::FILE* admOpenToWrite(const std::string& name, const char* mode);

// What a return code means. Some have said so already.
void admRcMessage(admState& state, Rc rc);

// Sends what is still to be written. A disk that takes no more raises the exit status.
void admFinishOutput(admState& state, std::FILE* file);

void admSetConsoleTitle();

}  // namespace zar
