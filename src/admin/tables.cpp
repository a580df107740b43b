#include "admin/tables.h"

#include <algorithm>

#include "admin/text_lines.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// Beyond what any server answers; a table is not held in memory by what it announces.
constexpr std::size_t mostColumns = 1000, longestLabel = 1000, widestColumn = 1545, widestGap = 5;

std::size_t longestWord(std::string_view text) {
    std::size_t longest = 0;
    while (!text.empty()) {
        const std::size_t end = std::min(text.find_first_of(" ~"), text.size());
        longest = std::max(longest, characters(text.substr(0, end)));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return longest;
}

std::string withoutLineEnd(std::string line) {
    if (line.ends_with('\n')) line.pop_back();
    return line;
}

}  // namespace

void AnswerTable::print() {
    if (!readHead()) return;
    chooseLayout();
    printHead();
    std::vector<std::string> cells;
    while (stream_.ok()) {
        const CellHeader header = CellHeader::read(stream_);
        if (!stream_.ok() || header.type == CellType::endOfTable) return;
        cells.push_back(admFormatField(stream_, header));
        if (cells.size() < columns_.size()) continue;
        if (!stream_.ok()) return;
        if (layout_.delimiter != ' ')
            printDelimited(cells);
        else if (isList_)
            printList(cells);
        else
            printCells(cells, false);
        cells.clear();
    }
}

bool AnswerTable::readHead() {
    const std::size_t count = stream_.u16();
    title_ = stream_.text(stream_.u16(), longestLabel);
    if (count == 0 || count > mostColumns) stream_.refuse();
    for (std::size_t i = 0; i < count && stream_.ok(); ++i) {
        Column column;
        column.width = std::min<std::size_t>(stream_.u16(), widestColumn);
        column.alignment = static_cast<CellAlignment>(stream_.u8());
        column.heading = stream_.text(stream_.u16(), longestLabel);
        column.width = std::max({column.width, longestWord(column.heading), std::size_t{1}});
        columns_.push_back(std::move(column));
    }
    return stream_.ok();
}

// Up to five blanks between two columns; when there is no room for one, a list.
void AnswerTable::chooseLayout() {
    std::size_t sum = 0;
    for (const Column& column : columns_) {
        sum += column.width;
        longestHeading_ = std::max(longestHeading_, characters(column.heading));
    }
    const std::size_t gaps = columns_.size() - 1;
    gap_ = sum > layout_.width ? 0
           : gaps == 0         ? widestGap
                               : std::min(widestGap, (layout_.width - sum) / gaps);
    isList_ = layout_.display == admState::Display::list ||
              (gap_ == 0 && layout_.display != admState::Display::table);
}

void AnswerTable::printHead() {
    if (layout_.delimiter != ' ' || layout_.dataOnly) return;
    TextLines title(title_);
    while (const auto line = title.next(layout_.width)) write_(withoutLineEnd(*line) + '\n');
    write_("\n");
    if (isList_) return;
    std::vector<std::string> headings;
    std::string underline;
    for (const Column& column : columns_) {
        headings.push_back(column.heading);
        if (!underline.empty()) underline.append(gap_, ' ');
        underline.append(column.width, '-');
    }
    printCells(headings, true);
    write_(underline + '\n');
}

void AnswerTable::end(std::string& line) {
    line.resize(line.find_last_not_of(' ') + 1);
    line += '\n';
    write_(line);
}

// What does not fit into its column goes on below, moved in by a blank.
void AnswerTable::printCells(const std::vector<std::string>& cells, bool isHead) {
    std::vector<TextLines> texts(cells.begin(), cells.end());
    bool first = true;
    do {
        std::string line;
        for (std::size_t i = 0; i < columns_.size(); ++i) {
            const Column& column = columns_[i];
            const std::size_t moved = first || isHead || column.width == 1 ? 0 : 1;
            if (i > 0) line.append(gap_, ' ');
            const std::string text = withoutLineEnd(texts[i].next(column.width - moved).value_or(""));
            line.append(moved, ' ').append(admAlignField(text, column.width - moved, column.alignment));
        }
        end(line);
        first = false;
    } while (!std::ranges::all_of(texts, &TextLines::atEnd));
}

void AnswerTable::printList(const std::vector<std::string>& cells) {
    const std::size_t label = longestHeading_ + 2;
    constexpr std::size_t least = 10;  // a line may be longer before nobody can read it
    const std::size_t room = layout_.width > label + least ? layout_.width - label : least;
    for (std::size_t i = 0; i < columns_.size(); ++i) {
        TextLines text(cells[i]);
        std::string line = admAlignField(uncut(columns_[i].heading) + ": ", label, CellAlignment::right);
        line += withoutLineEnd(text.next(room).value_or(""));
        end(line);
        while (const auto more = text.next(room - 1)) {
            line = std::string(label + 1, ' ') + withoutLineEnd(*more);
            end(line);
        }
    }
    write_("\n");
}

// As programs read it: quotes around what holds the delimiter, a quote or a line end.
void AnswerTable::printDelimited(const std::vector<std::string>& cells) {
    std::string line;
    for (const std::string& cell : cells) {
        if (&cell != &cells.front()) line += layout_.delimiter;
        const std::string text = uncut(cell);
        const bool quoted = text.find_first_of(std::string{layout_.delimiter, '"', '\n', '\r'}) != text.npos;
        if (!quoted) {
            line += text;
            continue;
        }
        line += '"';
        for (const char c : text) line += c == '"' ? std::string("\"\"") : std::string(1, c);
        line += '"';
    }
    write_(line + '\n');
}

namespace {

constexpr std::size_t longestAggregate = 65'535;

std::uint32_t numberOf(std::string_view bytes) {
    std::uint32_t number = 0;
    for (const char byte : bytes.substr(0, 4)) number = number << 8 | static_cast<unsigned char>(byte);
    return number;
}

std::string formatSigned(std::string_view value) {
    const auto number = static_cast<std::int32_t>(numberOf(value));
    const std::uint32_t size =
        number < 0 ? 0u - static_cast<std::uint32_t>(number) : static_cast<std::uint32_t>(number);
    return (number < 0 ? "-" : "") + toUtf8(utFormatUInt32(size));
}

std::string formatDate(CellType type, std::string_view value) {
    dsDate::Bytes bytes{};
    std::copy_n(value.begin(), bytes.size(), bytes.begin());
    const DateTexts texts = dateToStrings(dsDate::fromBytes(bytes));
    return type == CellType::date   ? texts.date
           : type == CellType::time ? texts.time
                                    : texts.date + ' ' + texts.time;
}

// Its cells in one, with a blank between two.
std::string formatAggregate(AnswerStream& stream) {
    std::string all;
    for (CellHeader member = CellHeader::read(stream);
         stream.ok() && member.type != CellType::endOfAggregate && member.type != CellType::endOfTable;
         member = CellHeader::read(stream)) {
        if (member.type == CellType::aggregate) continue;  // there is none inside another
        const std::string text = admFormatField(stream, member);
        if (all.size() + text.size() < longestAggregate) all += (all.empty() ? "" : " ") + text;
    }
    return all;
}

}  // namespace

CellHeader CellHeader::read(AnswerStream& stream) {
    CellHeader header;
    header.type = static_cast<CellType>(stream.u8());
    (void)stream.u16();
    header.decimals = stream.u8();
    header.length = stream.u16();
    return header;
}

std::string admFormatField(AnswerStream& stream, const CellHeader& header) {
    if (header.type == CellType::aggregate) return formatAggregate(stream);
    const bool isText = header.type == CellType::text || header.type == CellType::decimal;
    if (isText) {
        const std::string text = stream.text(header.length);
        return header.type == CellType::text ? text : admFormatDecimal(text, header.decimals);
    }
    std::string value(header.length, '\0');
    (void)stream.read({reinterpret_cast<std::uint8_t*>(value.data()), value.size()});
    switch (header.type) {
        case CellType::unsignedNumber:
            return value.size() < 4 ? "" : toUtf8(utFormatUInt32(numberOf(value)));
        case CellType::signedNumber:
            return value.size() < 4 ? "" : formatSigned(value);
        case CellType::date:
        case CellType::time:
        case CellType::dateAndTime:
            return value.size() < sizeof(dsDate) ? "" : formatDate(header.type, value);
        default:
            return {};
    }
}

std::string admFormatDecimal(std::string_view number, unsigned decimals) {
    constexpr std::size_t longest = 29;
    const std::string_view as = number;
    const bool negative = number.starts_with('-');
    if (negative || number.starts_with('+')) number.remove_prefix(1);
    const std::size_t point = std::min(number.find_first_of(".,"), number.size());
    std::string digits(number.substr(0, point));
    std::string rest(number.substr(std::min(point + 1, number.size())));
    if (as.size() > longest || decimals > longest || digits.size() + rest.size() == 0 ||
        !std::ranges::all_of(digits + rest, isAsciiDigit<char>))
        return std::string(as);
    const bool up = rest.size() > decimals && rest[decimals] >= '5';
    rest.resize(decimals, '0');
    digits += rest;
    digits.insert(0, 1, '0');
    for (std::size_t at = digits.size(); up && at-- > 0;) {
        if (digits[at] != '9') {
            ++digits[at];
            break;
        }
        digits[at] = '0';
    }
    digits.erase(0, std::min(digits.find_first_not_of('0'), digits.size() - 1));
    const bool isZero = digits == "0";
    return (negative && !isZero ? "-" : "") + toUtf8(utInsertSeparators(digits, decimals));
}

std::string admAlignField(std::string_view text, std::size_t width, CellAlignment alignment) {
    const std::size_t size = characters(text);
    const std::size_t blanks = width > size ? width - size : 0;
    const std::size_t left = alignment == CellAlignment::left    ? 0
                             : alignment == CellAlignment::right ? blanks
                                                                 : blanks / 2;
    return std::string(left, ' ') + std::string(text) + std::string(blanks - left, ' ');
}

}  // namespace zar
