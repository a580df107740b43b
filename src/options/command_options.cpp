// The commands that run before and after scheduled work and snapshots.
#include "base/codes.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "options/server_options.h"
#include "options/table/option_callbacks.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

// In quotes, or all that stands there: half a command would do something else. So is a command whose program
// alone has quotes, as one with a blank in its path does.
Rc readCommand(OptionValue& value, std::u16string& command) {
    if ((value.source & unprovenServer)) return rc::serverOptionRefused;
    std::u16string_view text = value.text;
    text.remove_prefix(std::min(text.find_first_not_of(u' '), text.size()));
    text = text.substr(0, text.find_last_not_of(u' ') + 1);
    const bool quoted = text.starts_with(u'"') || text.starts_with(u'\'');
    if (quoted || text.find(u' ') == text.npos)
        if (const Rc rc = optReadWord(value.text, command); rc.failed()) return rc;
    if (value.text.find_first_not_of(u' ') != text.npos) command = text;
    value.text = {};
    const bool fits = command.size() <= static_cast<std::size_t>(value.row.reading.maximum);
    return fits ? rc::success : rc::optionInvalid;
}

}  // namespace

Rc optSnapshotCmdCallback(OptionValue& value) {
    std::u16string command;
    if (const Rc rc = readCommand(value, command); rc.failed() || !value.store()) return rc;
    clientOptions& options = value.options();
    const OptionId id = value.row.id;
    if (id == OptionId::snapshotCacheLocation) {
        options.snapshotCacheLocation = optTypedPath(command);
    } else if (value.fromServer() && options.srvPrePostSnapDisabled) {
        ZAR_TRACE(TR_CONFIG,
                  "SrvPrePostSnapDisabled option set; Ignoring server specified pre/post command.\n");
    } else if (!command.empty()) {
        value.row.field->setText(options, command);
    } else if (value.fromServer()) {
        (id == OptionId::preSnapshotCmd ? options.preSnapshotCleared : options.postSnapshotCleared) = true;
    }
    return rc::success;
}

// An empty one takes away what was there.
Rc optScheduleCmdCallback(OptionValue& value) {
    std::u16string command;
    if (const Rc rc = readCommand(value, command); rc.failed() || !value.store()) return rc;
    clientOptions& options = value.options();
    const OptionId id = value.row.id;
    const bool isBefore = id == OptionId::preScheduleCmd || id == OptionId::preNScheduleCmd;
    (isBefore ? options.preScheduleWaits : options.postScheduleWaits) =
        id == OptionId::preScheduleCmd || id == OptionId::postScheduleCmd;
    const bool isCleared = command.empty() || command.starts_with(u' ');
    (isBefore ? options.preScheduleCleared : options.postScheduleCleared) = isCleared;
    if (!isCleared) value.row.field->setText(options, command);
    return rc::success;
}

Rc optSchedCmdExceptionCallback(OptionValue& value) {
    std::u16string command;
    if (const Rc rc = optReadWord(value.text, command); rc.failed()) return rc;
    if (command.size() > static_cast<std::size_t>(value.row.reading.maximum)) return rc::optionInvalid;
    if (value.store()) value.options().schedCmdExceptions.push_back(std::move(command));
    return rc::success;
}

}  // namespace zar
