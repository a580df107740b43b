#include "vm/machine/descriptor_text.h"

#include <algorithm>
#include <array>

#include "platform/text/digits.h"

#include "platform/text/parts.h"

namespace zar {
namespace {

struct Escape {
    char character;
    std::string_view text;
};
constexpr std::array<Escape, 6> escapes{
    {{'\n', "|0A"}, {'"', "&quot;"}, {'&', "&amp;"}, {'\'', "&apos;"}, {'<', "&lt;"}, {'>', "&gt;"}}};

// Others write these so, too.
constexpr std::array<Escape, 2> numbered{{{'\n', "&#10;"}, {'|', "&#124;"}}};

// Whoever reads these texts knows its end by that: it ends as it begins.
constexpr std::string_view messageBusTunnel = "krv:MessageBusTunnelEnabled";

}  // namespace

std::string ovfXmlEscape(std::string_view text) {
    std::string escaped;
    escaped.reserve(text.size());
    for (const char character : text) {
        const auto found = std::ranges::find(escapes, character, &Escape::character);
        if (found == escapes.end())
            escaped += character;
        else
            escaped += found->text;
    }
    return escaped;
}

std::string ovfXmlUnescape(std::string_view text) {
    std::string plain;
    plain.reserve(text.size());
    while (!text.empty()) {
        const auto isIt = [text](const Escape& one) { return text.starts_with(one.text); };
        const Escape* found = std::ranges::find_if(escapes, isIt);
        if (found == escapes.end()) found = std::ranges::find_if(numbered, isIt);
        const bool isPlain = found == numbered.end();
        plain += isPlain ? text.front() : found->character;
        text.remove_prefix(isPlain ? 1 : found->text.size());
    }
    return plain;
}

void OvfWriter::append(std::string_view text) {
    const std::size_t start = text_.size();
    text_ += text;
    std::replace(text_.begin() + static_cast<std::ptrdiff_t>(start), text_.end(), '\n', ' ');
}

void OvfWriter::storeNextOvfLine(int indent, std::string_view text) {
    text_.append(static_cast<std::size_t>(indent), ' ');
    append(text);
    text_ += '\n';
}

void OvfWriter::element(int indent, std::string_view tag, std::string_view value) {
    text_.append(static_cast<std::size_t>(indent), ' ') += '<';
    (text_ += tag) += '>';
    append(value);
    ((text_ += tag == messageBusTunnel ? "<" : "</") += tag) += ">\n";
}

void OvfWriter::element(int indent, std::string_view tag, const std::vector<std::int64_t>& worldWideNames) {
    open(indent, tag);
    for (const std::int64_t name : worldWideNames) element(indent + 2, "krv:WorldWideName", name);
    close(indent, tag);
}

bool OvfReader::getNextOvfLine() {
    if (rest_.empty() || rest_.front() == '\0') return false;
    line_ = takePart(rest_, '\n');
    const std::size_t start = line_.find('<');
    tag_ = start == line_.npos ? std::string_view() : line_.substr(start + 1);
    tag_ = tag_.substr(0, tag_.find_first_of("> \r"));
    return true;
}

std::optional<std::string_view> OvfReader::value() const {
    const std::size_t start = line_.find('>', static_cast<std::size_t>(tag_.data() - line_.data()));
    if (start == line_.npos) return std::nullopt;
    const std::string_view value = line_.substr(start + 1);
    // The last one: a value may hold the same text.
    for (std::size_t end = value.rfind("</"); end != value.npos;
         end = end ? value.rfind("</", end - 1) : value.npos) {
        const std::string_view closed = value.substr(end + 2);
        if (closed.starts_with(tag_) || (tag_ == "rasd:fileOperation" && closed == "rasd:fileOoperation>"))
            return value.substr(0, end);
    }
    if (tag_ != messageBusTunnel) return std::nullopt;
    const std::size_t end = value.find('<');
    return end == value.npos ? std::nullopt : std::optional(value.substr(0, end));
}

std::optional<std::string_view> OvfReader::attribute(std::string_view name) const {
    const std::size_t found = line_.find(std::string(name) + "=\"");
    if (found == line_.npos) return std::nullopt;
    const std::string_view value = line_.substr(found + name.size() + 2);
    const std::size_t end = value.find('"');
    if (end == value.npos) return std::nullopt;
    return value.substr(0, end);
}

// As much of the text as is one: "12 MB" is 12.
std::int64_t OvfReader::number(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t+"), text.size()));
    return leadingNumber<std::int64_t>(text);
}

}  // namespace zar
