#include "admin/response.h"

#include <utility>

#include "admin/answer_stream.h"
#include "admin/console.h"
#include "admin/output.h"
#include "admin/tables.h"
#include "admin/text_lines.h"
#include "base/codes.h"
#include "base/trace/trace.h"

namespace zar {
namespace {

constexpr std::size_t fileWidth = 1545;

class AnswerPrinter {
public:
    explicit AnswerPrinter(admState& state) : state_(state), stream_(state) {
        const ScreenSize screen = clcGetScreenSize();
        screenWidth_ = static_cast<std::size_t>(screen.columns);
        width_ = state.isForFile() ? fileWidth : screenWidth_;
        pageHeight_ = state.follows() ? 0 : screen.rows;
    }

    Rc print() {
        while (stream_.ok()) {
            switch (static_cast<AnswerRecord>(stream_.u8())) {
                case AnswerRecord::text:
                    printText(stream_.text(stream_.u16()), Output::command);
                    break;
                case AnswerRecord::consoleText:
                    printText(stream_.text(stream_.u16()), Output::console);
                    break;
                case AnswerRecord::block:
                    stream_.skip(10);
                    printWhole(stream_.text(stream_.u16()));
                    break;
                case AnswerRecord::event:
                    printEvent();
                    break;
                case AnswerRecord::table:
                    printTable();
                    break;
                case AnswerRecord::end:
                    return end();
                default:
                    break;
            }
        }
        return state_.ends ? rc::refused : stream_.result();
    }

private:
    // Always read to the end of the answer, whether it is shown or not.
    Rc end() {
        const std::int32_t result = stream_.u16();
        const std::uint32_t leftOut = stream_.u32();
        if (!stream_.ok()) return state_.ends ? rc::refused : stream_.result();
        finishLine();
        if (result == 0 && leftOut > 0) admMsg(state_, 8003, Output::command, leftOut);
        return result;
    }

    void write(std::string_view text, Output output) {
        if (!cancelled_) admWrite(state_, text, output);
    }

    // The next text goes on behind this one as long as there is room.
    void printText(std::string text, Output output) {
        const std::size_t full = output == Output::command ? width_ : screenWidth_;
        std::size_t width = room_ > 0 ? std::exchange(room_, 0) : full;
        TextLines lines(std::move(text));
        while (const auto line = lines.next(width)) {
            write(*line, output);
            if (!line->ends_with('\n')) {
                open_ = output;
                const std::size_t size = characters(*line);
                room_ = lines.atEnd() && size < width ? width - size : 0;
                if (room_ > 0) return;
                write("\n", output);
            }
            countLine();
            width = full;
        }
    }

    void finishLine() {
        if (std::exchange(room_, 0) == 0) return;
        write("\n", open_);
        countLine();
    }

    void printWhole(std::string text) {
        finishLine();
        TextLines lines(std::move(text));
        while (const auto line = lines.next(width_)) {
            write(*line, Output::command);
            if (!line->ends_with('\n')) write("\n", Output::command);
            countLine();
        }
    }

    void printEvent() {
        const ServerEvent event = stream_.event();
        if (!stream_.ok()) return;
        const bool hasId = event.text.starts_with("KMW") && event.text.size() >= 8;
        printWhole(formatNarrow(
            "%s (%s: %d, %s: %s) %s", hasId ? event.text.substr(0, 8) : std::string(8, ' '), nlMsgText(14985),
            event.session, nlMsgText(14986), event.node, hasId ? event.text.substr(8) : event.text));
    }

    void printTable() {
        finishLine();
        const bool delimited = state_.commaDelimited || state_.tabDelimited;
        const AnswerTable::Layout layout{.width = delimited ? fileWidth : width_,
                                         .display = state_.displayMode,
                                         .delimiter = state_.commaDelimited ? ','
                                                      : delimited           ? '\t'
                                                                            : ' ',
                                         .dataOnly = state_.dataOnly};
        AnswerTable(stream_, layout, [this](const std::string& line) {
            ZAR_TRACE(TR_VERBADMIN, "ProcessCommandResponse(): outlineP(%s)\n", line);
            write(line, Output::command);
            countLine();
        }).print();
    }

    // A full screen waits for its reader.
    void countLine() {
        if (pageHeight_ == 0 || state_.isForFile() || state_.consoleIsSilent() || cancelled_) return;
        if (++lines_ < pageHeight_ - 1) return;
        lines_ = 0;
        if (!inputIsTerminal() || !outputIsTerminal()) return;
        nlPrintf(18025);
        constexpr std::int32_t cancel = 2;
        cancelled_ = clcPromptYesNo(18025).value_or(cancel) == cancel;
        if (cancelled_) nlPrintf(18027);
    }

    admState& state_;
    AnswerStream stream_;
    std::size_t screenWidth_ = 0, width_ = 0;
    int pageHeight_ = 0, lines_ = 0;
    std::size_t room_ = 0;  // left on a line that is still open
    Output open_ = Output::command;
    bool cancelled_ = false;
};

}  // namespace

Rc ProcessCommandResponse(admState& state) {
    const Rc rc = AnswerPrinter(state).print();
    for (std::FILE* file : {stdout, state.outfileStream.get()}) admFinishOutput(state, file);
    return rc;
}

}  // namespace zar
