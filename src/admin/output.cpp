#include "admin/output.h"

#include <algorithm>

#include "base/messages/print.h"
#include "base/trace/trace_console.h"
#include "platform/files/run_time_files.h"
#include "platform/names/path_map.h"
#include "platform/processes/console.h"
#include "status/return_code_messages.h"
#include "system/codes.h"

namespace zar {
namespace {

void put(std::FILE* file, std::string_view text) {
    std::fwrite(text.data(), 1, text.size(), file);
}

struct Meaning {
    std::int32_t rc;
    MessageNumber message;
};
constexpr Meaning meanings[] = {
    {-57, 1275}, {-56, 1274}, {-54, 8053}, {-51, 8049}, {51, 8055},  {53, 8034},  {60, 8057},
    {61, 8056},  {64, 1317},  {65, 1316},  {70, 8061},  {77, 8050},  {102, 8054}, {113, 1026},
    {114, 1235}, {115, 1236}, {131, 8046}, {132, 8055}, {151, 8047}, {500, 8045}, {940, 26559},
};

}  // namespace

std::FILE* admOpenToWrite(const std::string& name, const char* mode) {
    if (name.starts_with("/dev/")) return std::fopen(name.c_str(), mode);
    return _wfopen(windowsPathOf(name).c_str(), *mode == 'w' ? u"wb" : u"ab");
}

void admWrite(admState& state, std::string_view text, Output output) {
    if (output == Output::command && state.redirectStream && !state.outfileToStdout)
        return put(state.redirectStream.get(), text);
    if (!state.consoleIsSilent()) {
        put(stdout, fitForOutput(text, "\n\t\r"));
        if (inputIsTerminal() || text.ends_with('\n')) std::fflush(stdout);
    }
    if (state.outfileStream) put(state.outfileStream.get(), text);
}

void admRcMessage(admState& state, Rc rc) {
    if (rc.ok() || rc == rc::authenticationFailure) return;
    const auto known = std::ranges::find(meanings, rc.number(), &Meaning::rc);
    const MessageNumber message = known != std::end(meanings) ? known->message : QzcRCMap::ccMap(rc);
    admMsg(state, message, Output::console);
}

void admFinishOutput(admState& state, std::FILE* file) {
    constexpr std::int32_t failed = 12;
    const std::string loss = file ? lossOf(file) : std::string();
    if (loss.empty()) return;
    std::fprintf(stderr, "Not all of the output could be written: %s\n", loss.c_str());
    state.maxRc = std::max(state.maxRc, failed);
}

void admSetConsoleTitle() {
    SetConsoleTitleW(nlMsgTextW(9746).c_str());
    trSetOutputCallback(ruVodioleTraceCallback());
}

}  // namespace zar
