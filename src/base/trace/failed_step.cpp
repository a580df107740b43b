/*
 * Turns a failure into one message for error log and trace, and passes the code through for a
 * return statement.
 */
#include "base/trace/failed_step.h"

#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"

namespace zar {

Rc failedStep(TraceClass traceClass, std::string_view operation, std::u16string_view text, Rc rc,
              std::source_location where) {
    std::string_view file = where.file_name();
    // Without a slash rfind gives npos, and npos + 1 is 0: the name stays whole.
    file.remove_prefix(file.rfind('/') + 1);
    const std::u16string message = nlMsgTextW(5250, operation, text, rc, file, where.line());
    (void)errorLogWrite(message);
    ZAR_TRACE(traceClass, "%s\n", message);
    return rc;
}

}  // namespace zar
