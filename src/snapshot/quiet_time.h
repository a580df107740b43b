// Between PRESNAPSHOTCMD and POSTSNAPSHOTCMD programs are stopped. Should the backup be killed then, the next
// command of this machine that backs up or restores runs the second one.
#pragma once

#include <functional>
#include <string_view>

#include "platform/files/debts.h"

namespace zar {

class QuietTime {
public:
    void begin(std::u16string_view commandAfter);
    void end() { debt_.end(); }  // it has run

private:
    Debt debt_;
};

// `tell` hears of each command, and what it answered.
void endQuietTimes(const std::function<void(const std::string& command, int status)>& tell);

}  // namespace zar
