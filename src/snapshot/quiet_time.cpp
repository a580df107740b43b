/*
 * Notes the command that must follow a pause as a debt under one common name, and later runs those
 * still owed under it, telling the caller how each ended.
 */
#include "snapshot/quiet_time.h"

#include "platform/text/text.h"
#include "system/machine/commands.h"

namespace zar {

static constexpr std::string_view quietTimes = "quiet";

void QuietTime::begin(std::u16string_view commandAfter) {
    if (!commandAfter.empty()) (void)debt_.begin(quietTimes, toUtf8(commandAfter));
}

void endQuietTimes(const std::function<void(const std::string& command, int status)>& tell) {
    payDebts(quietTimes, [&](const std::string& command) {
        ProgramResult result;
        const Rc rc = psCmdExecute(toUtf16(command), result);
        // -1 stands for a command that could not be executed at all.
        tell(command, rc.ok() ? result.status : -1);
        return true;
    });
}

}  // namespace zar
