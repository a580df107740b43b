#include "admin/cells.h"

#include <algorithm>

#include "admin/text_lines.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"

namespace zar {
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
