/*
 * Reads lines, hidden text and answers from whoever sits at the console, and tells how much fits
 * on the screen. Visible input goes through readLine; hidden input is taken key by key into a
 * HiddenLine, unless the test flag turns it into a plain line. Both ways hold a Waiting while they
 * read, and through its two flags another thread can end the input with clcEndInput. Questions are
 * repeated until an answer fits or the input ends. Password prompts and stars go to standard
 * error, so that redirected output stays free of them.
 */
#include "admin/console.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>

#include "admin/words.h"
#include "base/codes.h"
#include "base/messages/message_repository.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace_flags.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "system/codes.h"

namespace zar {
namespace {

// Waiting sets waitsForInput and then reads inputEnded; clcEndInput sets inputEnded and then reads
// waitsForInput. In whatever order the threads run, at least one sees the other. With either pair
// swapped, a reader could start to wait unnoticed.
std::atomic<bool> inputEnded{false}, waitsForInput{false};

// Somebody may type now, unless `ended`.
class Waiting {
public:
    Waiting() {
        waitsForInput = true;
        ended = inputEnded;
    }
    // This is a flag and no count: of two objects alive at once, the first to end would clear it
    // for both.
    ~Waiting() { waitsForInput = false; }
    Waiting(const Waiting&) = delete;
    Waiting& operator=(const Waiting&) = delete;
    bool ended;
};

// A line that is being typed, and the stars that stand for it.
class HiddenLine {
public:
    // Reserved beyond the characters that type() lets in, so that the buffer never moves while
    // keys come in and leaves no old copy behind in freed memory.
    explicit HiddenLine(std::size_t most) : most_(most) { text_.reserve(4 * most + 4); }
    ~HiddenLine() { wipe(text_.data(), text_.size() * sizeof(char32_t)); }

    void take(char32_t key) {
        switch (key) {
            case static_cast<char32_t>(EditKey::left):
                if (cursor_ > 0) show("\b"), --cursor_;
                break;
            case static_cast<char32_t>(EditKey::right):
                // A star printed over the star already there moves the cursor one to the right.
                if (cursor_ < text_.size()) show("*"), ++cursor_;
                break;
            case static_cast<char32_t>(EditKey::insert):
                inserts_ = !inserts_;
                break;
            case 8:
            case 127:
                if (cursor_ == 0) break;
                // Backspace is a step to the left and then Delete. With "abcd" and cursor 2 it
                // goes to 1, erases the b and draws two stars, a blank over the star that is now
                // too many, and three steps back.
                show("\b"), --cursor_;
                [[fallthrough]];
            case static_cast<char32_t>(EditKey::erase):
                if (cursor_ < text_.size()) text_.erase(cursor_, 1);
                redraw(" ");
                break;
            default:
                // Other control characters, and values past the last Unicode code point, are
                // dropped without a star.
                if (key >= ' ' && key < 0x110000) type(key);
        }
    }

    Secret text() const {
        std::u16string units;
        // Characters from 0x10000 on become two units. 0xD7C0 is 0xD800 less 0x10000 >> 10, which
        // saves a subtraction: 0x1F600 gives 0xD83D and 0xDE00.
        for (const char32_t c : text_)
            if (c < 0x10000)
                units += static_cast<char16_t>(c);
            else
                (units += static_cast<char16_t>(0xD7C0 + (c >> 10))) +=
                    static_cast<char16_t>(0xDC00 + (c & 0x3FF));
        std::string narrow = toUtf8(units);
        Secret secret{std::string_view(narrow)};
        wipe(units.data(), units.size() * 2);
        wipe(narrow.data(), narrow.size());
        return secret;
    }

private:
    void type(char32_t key) {
        const bool replaces = !inserts_ && cursor_ < text_.size();
        // The limit holds only where the line would grow; a full line can still be overwritten.
        if (!replaces && text_.size() >= most_) return;
        if (replaces)
            text_[cursor_] = key;
        else
            text_.insert(cursor_, 1, key);
        show("*"), ++cursor_;
        redraw("");
    }

    // What lies behind the cursor, and back.
    void redraw(std::string_view freed) {
        const std::size_t behind = text_.size() - cursor_;
        show(std::string(behind, '*') + std::string(freed) + std::string(behind + freed.size(), '\b'));
    }
    static void show(std::string_view text) {
        std::fwrite(text.data(), 1, text.size(), stderr);
        std::fflush(stderr);
    }

    const std::size_t most_;
    std::u32string text_;
    std::size_t cursor_ = 0;
    bool inserts_ = false;
};

}  // namespace

Rc clcReadNoEcho(Secret& text, std::size_t most, Letters letters) {
    text.clear();
    if (testFlag(TEST_ENABLESCRIPTINPUT)) {
        std::optional<std::string> line = clcReadConsoleLine();
        if (!line) return rc::abortedByUser;
        text = Secret(std::string_view(*line).substr(0, most));
        wipe(line->data(), line->size());
    } else {
        std::fflush(stdout);
        // Stands before `keys` and so is destroyed after it: as long as `keys` lives, clcEndInput
        // finds somebody waiting and gives the terminal back.
        const Waiting waiting;
        KeyInput keys;
        HiddenLine line(most);
        while (true) {
            if (waiting.ended) return rc::abortedByUser;
            const std::optional<char32_t> key = keys.nextOrEditKey();
            if (!key || *key == 3 || (*key == 4 && text.empty())) return rc::abortedByUser;
            if (*key == '\r' || *key == '\n') break;
            line.take(*key);
        }
        text = line.text();
    }
    if (letters == Letters::capitals) {
        std::string upper(text.reveal());
        StrUprAscii(upper);
        text = Secret(std::string_view(upper));
        wipe(upper.data(), upper.size());
    }
    return {};
}

Rc clcReadPassword(Secret& password, std::size_t most) {
    nlFprintf(stderr, 18021);
    const Rc rc = clcReadNoEcho(password, most);
    // The Enter that ended the hidden line was not shown, so the line breaks are written here,
    // after a failure too.
    std::fputs("\n\n", stderr);
    if (rc.failed()) {
        nlFprintf(stderr, 1839);
        return rc;
    }
    return password.empty() ? rc::authenticationFailure : rc::success;
}

Rc clcReadNewPassword(Secret& password, std::size_t most, MessageNumber prompt) {
    // A round fails when the two entries differ or are both empty, each with its own message. A
    // failed read ends it at once and does not count as a try.
    for (int tries = 0; tries < 3; ++tries) {
        Secret again;
        nlFprintf(stderr, prompt);
        Rc rc = clcReadNoEcho(password, most);
        std::fputc('\n', stderr);
        if (rc.failed()) return rc;
        nlFprintf(stderr, 11346);
        rc = clcReadNoEcho(again, most);
        std::fputc('\n', stderr);
        if (rc.failed()) return rc;
        if (password == again && !password.empty()) return {};
        if (password == again)
            nlFprintf(stderr, 1051);
        else
            nlFprintf(stderr, 11311);
    }
    password.clear();
    return rc::refused;
}

std::optional<std::string> clcReadConsoleLine() {
    return readLine(stdin);
}

std::optional<std::string> readLine(std::FILE* input) {
    constexpr std::size_t longest = 5000;
    const Waiting waiting;
    if (waiting.ended) return std::nullopt;
    std::string line;
    int c;
    // Reads on to the line end even when the line is full, or the next call would take the rest
    // for a new line.
    while ((c = std::getc(input)) != EOF && c != '\n')
        if (line.size() < longest) line += static_cast<char>(c);
    // A last line without a line end still counts: "abc" and then the end gives "abc", and nothing
    // only on the next call. An empty line is an empty string, not the end.
    if (c == EOF && line.empty()) return std::nullopt;
    if (line.ends_with('\r')) line.pop_back();
    return line;
}

void clcEndInput(int exitStatus) {
    inputEnded = true;
    // When nobody waits, the flag is enough: the next Waiting sees it and its reader gives up by
    // itself.
    if (!waitsForInput) return;
    KeyInput::giveTerminalBack();
    std::fflush(stdout);
    // Skips destructors and exit handlers, which is why the terminal and the buffered output are
    // seen to just before.
    std::_Exit(exitStatus);
}

std::optional<std::int32_t> answerByKey(std::string_view key, std::string_view answer) {
    // The first character of the key that fits decides, so "*" hides what stands behind it. With
    // the key "YN", "n" gives 2, while "yes" fits nothing, as letters match only answers of one
    // character. The key has to come in capitals.
    for (std::size_t at = 0; at < key.size(); ++at) {
        const auto place = static_cast<std::int32_t>(at + 1);
        const char c = key[at];
        if (answer.size() == 1 && admUpperOutsideQuotes(answer)[0] == c) return place;
        if (c == '\n' && answer.empty()) return place;
        // With the key "Y*", "no" gives 256 + 110 = 366; an empty answer gives 256.
        if (c == '*') return 256 + (answer.empty() ? 0 : static_cast<unsigned char>(answer[0]));
        // "12" gives -12. A number that can't be read refuses the answer, whatever else the key
        // holds.
        if (c == '#' && !answer.empty() && answer[0] >= '0' && answer[0] <= '9') {
            std::int32_t number = 0;
            return readNumber(answer, number) ? std::optional(-number) : std::nullopt;
        }
    }
    return std::nullopt;
}

std::optional<std::int32_t> clcPromptYesNo(MessageNumber message, std::string* text) {
    std::fflush(stdout);
    const std::string key = admUpperOutsideQuotes(nlGetMsgResponse(message));
    if (key.empty()) return 0;
    while (const std::optional<std::string> line = clcReadConsoleLine()) {
        // A line of blanks only has no first other character; the minimum then makes the answer
        // empty instead of letting substr throw.
        const std::string_view answer =
            std::string_view(*line).substr(std::min(line->find_first_not_of(' '), line->size()));
        if (const std::optional<std::int32_t> result = answerByKey(key, answer)) {
            if (text) *text = answer;
            return result;
        }
        // Nothing fitted: list what the key holds, such as "Y, N", with a text in place of the
        // line end, and read again.
        std::string valid;
        for (const char c : key) {
            if (!valid.empty()) valid += ", ";
            valid += c == '\n' ? nlMsgText(11292) : std::string(1, c);
        }
        nlPrintf(11165, valid);
        std::fflush(stdout);
    }
    return std::nullopt;
}

bool clcConfirm(std::string_view command) {
    std::fflush(stdout);
    // When the output goes elsewhere, the question moves to standard error, and the command is
    // repeated there, since its user may have seen nothing of it.
    std::FILE* const seen = outputIsTerminal() ? stdout : stderr;
    while (true) {
        if (seen == stderr) std::fprintf(stderr, "%s\n", withoutPasswords(command).c_str());
        nlFprintf(seen, 11005);
        nlFprintf(seen, 11166);
        std::fflush(seen);
        const std::optional<std::string> line = clcReadConsoleLine();
        if (!line) return false;
        const std::string answer = admGetWord(*line, 1, 10);
        const auto is = [&](std::string_view word) {
            return isKeyword(answer, admUpperOutsideQuotes(word), 1);
        };
        // The words of the message texts and the English ones both count. Yes is tried first and
        // wins an answer that would fit both; what fits neither brings the question again.
        if (is(nlMsgText(11088)) || is("YES")) return true;
        if (is(nlMsgText(11089)) || is("NO")) return false;
    }
}

ScreenSize clcGetScreenSize() {
    const std::optional<ScreenSize> size = screenSize();
    if (!size) return {9999, 9999};
    // One column and one row stay free: 80 by 24 gives 79 by 23, which is also taken where the
    // terminal reports 1 or less.
    return {size->columns > 1 ? size->columns - 1 : 79, size->rows > 1 ? size->rows - 1 : 23};
}

}  // namespace zar
