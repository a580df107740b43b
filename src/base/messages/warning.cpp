#include "base/messages/warning.h"

#include "base/files/log_file.h"
#include "base/messages/global_rc.h"
#include "base/messages/messages.h"

namespace zar {

void tellWarning(std::u16string_view text) {
    (void)errorLogWrite(text);
    nlOutputMsg(Severity::W, text);
    raiseGlobalRC(somethingLeftOut);
}

}  // namespace zar
