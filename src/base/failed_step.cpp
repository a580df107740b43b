/*
 * Reports a failed step to the error log and the trace, and hands the code back so that a caller
 * can return it in the same statement.
 */
#include "base/failed_step.h"

#include "base/log_file.h"
#include "base/messages.h"
#include "base/trace.h"

namespace zar {

Rc failedStep(TraceClass traceClass, std::string_view operation, std::u16string_view text, Rc rc,
              std::source_location where) {
    std::string_view file = where.file_name();
    // Without a slash, rfind gives npos, and adding 1 wraps to 0: the name stays whole.
    file.remove_prefix(file.rfind('/') + 1);
    const std::u16string message = nlMsgTextW(5250, operation, text, rc, file, where.line());
    (void)errorLogWrite(message);
    ZAR_TRACE(traceClass, "%s\n", message);
    return rc;
}

}  // namespace zar
