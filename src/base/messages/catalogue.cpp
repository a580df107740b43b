#include "base/messages/catalogue.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "base/messages/message_file.h"
#include "platform/text/digits.h"
#include "platform/text/parts.h"

namespace zar {
namespace {

using namespace message_file;

constexpr std::string_view withId = "KIWES";

struct Insert {
    std::size_t argument = 0;
    std::uint8_t stars = 0;
    std::uint8_t type = 0;  // 0 text, 1 number, 3 real
    std::string conversion;
};
struct Body {
    std::vector<std::string> fragments{""};
    std::vector<Insert> inserts;
};

// Splits a text at its conversions. Nothing for one that the engine cannot print.
std::optional<Body> splitText(std::string_view text) {
    Body body;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] != '%') {
            body.fragments.back() += text[at];
            continue;
        }
        if (text.substr(at, 2) == "%%") {
            body.fragments.back() += '%';
            ++at;
            continue;
        }
        Insert insert;
        insert.argument = body.inserts.size();
        const std::size_t end = text.find_first_of("cdeEfgGiopsuxX", at);
        if (end == text.npos) return std::nullopt;
        std::string_view inside = text.substr(at + 1, end - at - 1);
        if (const std::size_t dollar = inside.find('$'); dollar != inside.npos) {
            std::size_t position = 0;
            if (!readNumber(inside.substr(0, dollar), position) || position == 0) return std::nullopt;
            insert.argument = position - 1;
            inside.remove_prefix(dollar + 1);
        }
        if (inside.find_first_not_of("-+ #0123456789.*hl") != inside.npos) return std::nullopt;
        insert.conversion = "%" + std::string(inside) + text[end];
        insert.stars = static_cast<std::uint8_t>(std::ranges::count(inside, '*'));
        insert.type = std::string_view("csp").find(text[end]) != std::string_view::npos     ? 0
                      : std::string_view("eEfgG").find(text[end]) != std::string_view::npos ? 3
                                                                                            : 1;
        if (insert.conversion.size() > longestConversion || insert.stars > 2) return std::nullopt;
        body.inserts.push_back(std::move(insert));
        body.fragments.emplace_back();
        at = end;
    }
    // Each argument of the call once, none left out.
    std::vector<bool> used(body.inserts.size());
    for (const Insert& insert : body.inserts) {
        if (insert.argument >= used.size() || used[insert.argument]) return std::nullopt;
        used[insert.argument] = true;
    }
    return body;
}

void addText(std::vector<std::uint8_t>& out, std::string_view text) {
    out.insert(out.end(), text.begin(), text.end());
    out.push_back(0);
}

// A text without inserts is stored as a printf format, any other one in the ordered form.
std::vector<std::uint8_t> bodyBytes(const Body& body) {
    std::vector<std::uint8_t> out;
    if (body.inserts.empty()) {
        std::string format;
        for (const char c : body.fragments.front()) format.append(c == '%' ? 2 : 1, c);
        out.push_back(printfForm);
        addText(out, format);
        return out;
    }
    std::uint32_t wide = 0;
    for (std::size_t i = 0; i < std::min<std::size_t>(body.inserts.size(), 32); ++i)
        if (body.inserts[i].type == 0) wide |= std::uint32_t{1} << i;
    out.push_back(orderedForm);
    for (int shift = 24; shift >= 0; shift -= 8) out.push_back(static_cast<std::uint8_t>(wide >> shift));
    out.push_back(static_cast<std::uint8_t>(body.inserts.size()));
    for (std::size_t argument = 0; argument < body.inserts.size(); ++argument) {
        const auto insert = std::ranges::find(body.inserts, argument, &Insert::argument);
        out.push_back(static_cast<std::uint8_t>(insert - body.inserts.begin()));
    }
    for (const Insert& insert : body.inserts) {
        out.push_back(insert.stars);
        out.push_back(insert.type);
        addText(out, insert.conversion);
    }
    for (const std::string& fragment : body.fragments) addText(out, fragment);
    return out;
}

// --- Reading a row ---

constexpr std::string_view blanks = " \t\r";

void skipBlanks(std::string_view& row) {
    row.remove_prefix(std::min(row.find_first_not_of(blanks), row.size()));
}

std::string_view takeWord(std::string_view& row) {
    skipBlanks(row);
    const std::string_view word = row.substr(0, row.find_first_of(blanks));
    row.remove_prefix(word.size());
    return word;
}

std::optional<std::string> takeQuoted(std::string_view& row) {
    skipBlanks(row);
    if (!row.starts_with('"')) return std::nullopt;
    std::string text;
    for (std::size_t i = 1; i < row.size(); ++i) {
        if (row[i] == '"') {
            row.remove_prefix(i + 1);
            return text;
        }
        if (row[i] == '\\' && i + 1 < row.size()) {
            ++i;
            text += row[i] == 'n' ? '\n' : row[i] == 't' ? '\t' : row[i];
        } else {
            text += row[i];
        }
    }
    return std::nullopt;
}

const char* readRow(std::string_view row, Catalogue& catalogue) {
    const std::string_view first = takeWord(row);
    if (first == "formats") {
        for (std::uint8_t& format : catalogue.formats) {
            const std::string_view word = takeWord(row);
            if (std::from_chars(word.data(), word.data() + word.size(), format).ec != std::errc())
                return "three numbers follow \"formats\"";
        }
        return nullptr;
    }
    CatalogueMessage message;
    if (!readNumber(first, message.number) || message.number == 0)
        return "a row begins with a message number from 1 to 65535";
    const std::string_view letter = takeWord(row);
    const std::size_t severity = letter.size() == 1 ? severityLetters.find(letter) : letter.npos;
    if (severity == letter.npos) return "the severity is one letter of ZTRKIWESL";
    message.severity = static_cast<std::uint8_t>(severity);
    auto text = takeQuoted(row);
    if (!text) return "the text stands in double quotes";
    message.text = std::move(*text);
    if (withId.find(letter) != withId.npos && !message.text.ends_with('\n')) message.text += '\n';
    if (!splitText(message.text))
        return "the text has a conversion that cannot be printed, or misses an insert";
    skipBlanks(row);
    if (!row.empty() && row.front() != '#') message.answers = takeWord(row);
    if (const std::size_t at = message.answers.find("\\n"); at != std::string::npos)
        message.answers.replace(at, 2, "\n");
    if (message.answers.size() > longestAnswers) return "a prompt accepts 7 answers at most";
    skipBlanks(row);
    if (!row.empty() && row.front() != '#') return "only a comment may follow";
    if (!catalogue.messages.empty() && catalogue.messages.back().number >= message.number)
        return "the number stands here twice, or not in its place";
    catalogue.messages.push_back(std::move(message));
    return nullptr;
}

}  // namespace

Catalogue readCatalogue(std::string_view text) {
    Catalogue catalogue;
    for (std::size_t line = 1; !text.empty(); ++line) {
        std::string_view row = takePart(text, '\n');
        skipBlanks(row);
        if (row.empty() || row.front() == '#') continue;
        if (const char* error = readRow(row, catalogue))
            catalogue.errors.push_back("line " + std::to_string(line) + ": " + error);
    }
    return catalogue;
}

std::vector<std::uint8_t> buildRepository(Catalogue& catalogue) {
    // The index has an entry for every number there can be, so that no record is read as an index.
    constexpr std::size_t indexEnd = unit + 2 * std::size_t{0xFFFF};
    std::vector<std::uint8_t> file((indexEnd + unit - 1) / unit * unit);
    for (int i = 0; i < 4; ++i)
        file[static_cast<std::size_t>(i)] = static_cast<std::uint8_t>(magic >> (24 - 8 * i));
    std::ranges::copy(catalogue.formats, file.begin() + dateFormatAt);

    for (const CatalogueMessage& message : catalogue.messages) {
        const std::size_t place = file.size() / unit + 1;
        const std::vector<std::uint8_t> body = bodyBytes(*splitText(message.text));
        if (place > 0xFFFF || body.size() > longestText) {
            catalogue.errors.push_back("message " + std::to_string(message.number) +
                                       " does not fit into the repository");
            return {};
        }
        const std::size_t entry = unit + 2 * (std::size_t{message.number} - 1);
        file[entry] = static_cast<std::uint8_t>(place >> 8);
        file[entry + 1] = static_cast<std::uint8_t>(place);
        for (std::size_t at = 0; at < body.size(); at += longestSegment) {
            const std::size_t length = std::min(longestSegment, body.size() - at);
            const std::string_view answers = at == 0 ? std::string_view(message.answers) : std::string_view();
            const std::size_t header = length | answers.size() << answersShift |
                                       static_cast<std::size_t>(message.severity) << severityShift |
                                       (at + length < body.size() ? moreSegments : 0);
            file.push_back(static_cast<std::uint8_t>(header >> 8));
            file.push_back(static_cast<std::uint8_t>(header));
            file.insert(file.end(), answers.begin(), answers.end());
            file.insert(file.end(), body.begin() + static_cast<std::ptrdiff_t>(at),
                        body.begin() + static_cast<std::ptrdiff_t>(at + length));
        }
        file.resize((file.size() + unit - 1) / unit * unit);
    }
    return file;
}

}  // namespace zar
