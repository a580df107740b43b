/*
 * Writes an answer as a run of byte records and sends it in pieces. Lines, table heads and cells
 * are added to piece_, which goes out once it has grown past pieceSize, or is put aside while the
 * answer is held. The first failure stays in rc_ and stops later sending, so callers may go on
 * writing and look at the result at the end. A held answer must be released before end, or its
 * last record stays behind.
 */
#include "storage/admin/command_answer.h"

#include <string>
#include <utility>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/display_names.h"
#include "wire/server_verbs.h"

namespace zar {
namespace {

// The size is tested after a record is added, so a piece can be longer than pieceSize. A text of
// 8,000 tildes doubles when escaped, and 16,000 still fits the two bytes of its length.
constexpr std::size_t pieceSize = 16'000, longestText = 8'000;

}  // namespace

void CommandAnswer::release() {
    // Cleared first, or send would put the pieces back into held_. The unfinished piece then joins
    // the end of the list, which keeps the order.
    isHeld_ = false;
    std::swap(piece_, held_.emplace_back());
    for (std::vector<std::uint8_t>& piece : std::exchange(held_, {})) {
        piece_ = std::move(piece);
        send();
    }
}

void CommandAnswer::send() {
    if (isHeld_) {
        held_.push_back(std::exchange(piece_, {}));
        return;
    }
    verb::AdmCmdResp answer;
    answer.piece = piece_;
    if (rc_.ok() && !piece_.empty()) rc_ = zar::send(line_, answer);
    // Emptied after a failure too, so an answer nobody receives doesn't pile up.
    piece_.clear();
}

// The high byte goes first: 300 becomes 1 and 44.
void CommandAnswer::u16(std::size_t value) {
    u8(static_cast<std::uint8_t>(value >> 8));
    u8(static_cast<std::uint8_t>(value));
}

// Clients chose some of the names: nothing in them steers a terminal, or is read as a line's end.
void CommandAnswer::shownText(std::string_view text, std::string_view end) {
    std::string shown;
    for (const char c : withoutControls(text.substr(0, longestText))) {
        if (c == '~') shown += '\\';
        shown += c;
    }
    // Added after the escaping, so the "~" that say passes still ends the line: "a~b" goes out as
    // "a\~b~", with length 5.
    shown += end;
    u16(shown.size());
    piece_.insert(piece_.end(), shown.begin(), shown.end());
}

void CommandAnswer::say(std::string_view line) {
    u8(static_cast<std::uint8_t>(AnswerRecord::text));
    shownText(line, "~");
    if (piece_.size() > pieceSize) send();
}

void CommandAnswer::table(std::span<const Column> columns) {
    u8(static_cast<std::uint8_t>(AnswerRecord::table));
    u16(columns.size());
    shownText("");  // a title
    for (const Column& column : columns) {
        u16(column.width);
        u8(static_cast<std::uint8_t>(column.alignment));
        shownText(column.heading);
    }
}

void CommandAnswer::cell(CellType type, std::string_view value, std::uint8_t decimals) {
    u8(static_cast<std::uint8_t>(type));
    u16(0);
    u8(decimals);
    if (type == CellType::text) {
        shownText(value);
    } else {
        u16(value.size());
        piece_.insert(piece_.end(), value.begin(), value.end());
    }
    if (piece_.size() > pieceSize) send();
}

void CommandAnswer::cell(std::uint32_t number) {
    const char bytes[] = {static_cast<char>(number >> 24), static_cast<char>(number >> 16),
                          static_cast<char>(number >> 8), static_cast<char>(number)};
    cell(CellType::unsignedNumber, {bytes, sizeof bytes});
}

// Works in whole tenths without rounding: 125 becomes "12.5", and 7 becomes "0.7".
void CommandAnswer::cell(Amount amount) {
    const std::uint64_t tenths = amount.tenths;
    cell(CellType::decimal, std::to_string(tenths / 10) + '.' + std::to_string(tenths % 10), 1);
}

void CommandAnswer::dated(CellType type, Seconds time) {
    if (time == 0) return cell("");
    const dsDate date = dateFromTime(time);
    cell(type, {reinterpret_cast<const char*>(date.bytes().data()), date.bytes().size()});
}

void CommandAnswer::endTable() {
    u8(static_cast<std::uint8_t>(CellType::endOfTable));
    // With the type byte this makes six bytes, as many as a cell with an empty value.
    piece_.insert(piece_.end(), 5, 0);
}

// Readers pass over bytes that begin no record.
Rc CommandAnswer::keepAlive() {
    // Without this byte the piece could be empty, and send passes over empty pieces.
    u8(0);
    send();
    if (rc_.ok()) rc_ = line_.flushVerbs();
    return rc_;
}

void CommandAnswer::breakOff() {
    line_.abort();
    // An earlier failure is kept; otherwise this code stops all later sending.
    if (rc_.ok()) rc_ = rc::commEnded;
}

Rc CommandAnswer::end(std::uint16_t result) {
    u8(static_cast<std::uint8_t>(AnswerRecord::end));
    u16(result);
    piece_.insert(piece_.end(), 4, 0);
    send();
    if (rc_.ok()) rc_ = line_.flushVerbs();
    return rc_;
}

}  // namespace zar
