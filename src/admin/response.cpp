#include "admin/response.h"

#include <array>

#include "admin/answer_stream.h"
#include "admin/console.h"
#include "admin/output.h"
#include "admin/tables.h"
#include "admin/text_lines.h"
#include "admin/words.h"
#include "base/codes.h"
#include "base/messages/message_repository.h"
#include "base/text/bytes.h"

#include <utility>

namespace zar {
namespace {

constexpr std::size_t fileWidth = 1545;

class AnswerPrinter {
public:
    explicit AnswerPrinter(admState& state) : state_(state), stream_(state) {
        const ScreenSize screen = clcGetScreenSize();
        screenWidth_ = static_cast<std::size_t>(screen.columns);
        width_ = state.redirected() || state.outfileToStdout ? fileWidth : screenWidth_;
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
        constexpr std::size_t fixedPart = 51, descriptors = 15, mostData = 8433;
        std::array<std::uint8_t, fixedPart> fixed{};
        if (!stream_.read(fixed)) return;
        ByteReader fields(fixed);
        fields.skip(4);
        const std::uint32_t number = fields.u32();
        fields.skip(descriptors - 8);
        struct Place {
            std::size_t at = 0, size = 0;
        };
        std::array<Place, 9> places;
        std::size_t all = 0;
        for (Place& place : places) {
            place.at = fields.u16();
            place.size = fields.u16();
            all += place.size;
        }
        if (all > mostData) return stream_.refuse();
        const std::string data = stream_.text(all);
        const auto field = [&](const Place& place, std::size_t most) {
            const bool inside = place.at <= data.size() && place.size <= data.size() - place.at;
            return inside ? data.substr(place.at, std::min(place.size, most)) : std::string();
        };
        const std::string node = field(places[1], 64), text = field(places[8], 1608);
        const bool hasId = text.starts_with("KMW") && text.size() >= 8;
        printWhole(formatNarrow("%s (%s: %d, %s: %s) %s", hasId ? text.substr(0, 8) : std::string(8, ' '),
                                nlMsgText(14985), number, nlMsgText(14986), node,
                                hasId ? text.substr(8) : text));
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
            write(line, Output::command);
            countLine();
        }).print();
    }

    // A full screen waits for its reader.
    void countLine() {
        if (pageHeight_ == 0 || state_.redirected() || state_.consoleIsSilent() || cancelled_) return;
        if (++lines_ < pageHeight_ - 1) return;
        lines_ = 0;
        if (!inputIsTerminal() || !outputIsTerminal()) return;
        nlPrintf(18025);
        std::fflush(stdout);
        const std::string line = clcReadConsoleLine().value_or("C");
        const std::string_view answer =
            std::string_view(line).substr(std::min(line.find_first_not_of(' '), line.size()));
        if (answer.empty()) return;
        cancelled_ = true;
        nlPrintf(18027);
        // Whoever has seen enough types the next command.
        const std::string key = admUpperOutsideQuotes(nlGetMsgResponse(18025));
        if (!answerByKey(key, answer) && state_.macros.empty()) state_.command = Secret(answer);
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
