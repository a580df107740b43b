#include "base/messages/message_file.h"

#include <algorithm>

#include "base/codes.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"

namespace zar {
namespace {

using namespace message_file;

std::string_view textOf(ByteView bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// The bytes up to a NUL, which is taken too.
std::optional<std::string_view> takeText(ByteReader& in) {
    const std::string_view rest = textOf(in.part(in.position(), in.left()));
    const std::size_t end = rest.find('\0');
    if (end == rest.npos) return std::nullopt;
    in.skip(end + 1);
    return rest.substr(0, end);
}

// One conversion and nothing else, taking the announced number of stars: "%-*s".
bool isConversion(std::string_view text, std::size_t stars) {
    if (text.size() < 2 || text.size() > longestConversion || text.front() != '%') return false;
    const std::string_view inside = text.substr(1, text.size() - 2);
    return inside.find_first_not_of("-+ #0123456789.*hlLqjzt") == inside.npos &&
           std::string_view("cdeEfgGiopsuxX").find(text.back()) != std::string_view::npos &&
           static_cast<std::size_t>(std::ranges::count(inside, '*')) == stars;
}

std::u16string textOf(const FormatArg& text) {
    return text.kind() == FormatArg::Kind::wide ? std::u16string(text.wide()) : toUtf16(text.narrow());
}

// "C:", "C:\..." and "\\host\c$\...".
bool isPath(std::u16string_view text) {
    const bool drive = text.size() >= 2 && text[1] == u':' && (text.size() == 2 || text[2] == u'\\');
    return drive || text.starts_with(u"\\\\");
}

std::string messageId(std::uint16_t number, Severity severity, std::string_view prefix) {
    if (severity < Severity::K || severity == Severity::L) return {};
    return formatNarrow("%s%04u%c ", prefix, number % 10000,
                        severityLetters[static_cast<std::size_t>(severity)]);
}

}  // namespace

void MessageTemplate::append(std::u16string& out, FormatArgs inserts) const {
    if (plainFormat_) {
        appendFormatted(out, start_, inserts);
        return;
    }
    out += start_;
    for (std::size_t i = 0; i < inserts_.size(); ++i) {
        const Insert& insert = inserts_[i];
        const std::size_t parts = partsOfPath(i, inserts);
        const auto part = [&](std::size_t number) { return textOf(inserts[inserts_[i + number].first]); };
        if (parts == 3) {
            appendUtf16(out, typedPathOf(part(0), part(1), part(2)));
            i += 2;
        } else if (parts == 1) {
            appendUtf16(out, typedPathOf(part(0)));
        } else if (insert.first + insert.count <= inserts.size()) {
            // A call that gives fewer inserts leaves their places empty.
            appendFormatted(out, insert.conversion, inserts.subspan(insert.first, insert.count));
        }
        out += inserts_[i].after;
    }
}

// How many inserts from this one on are one path; 0 for anything else.
std::size_t MessageTemplate::partsOfPath(std::size_t at, FormatArgs inserts) const {
    const auto isText = [&](std::size_t i) {
        return i < inserts_.size() && inserts_[i].conversion == u"%s" && inserts_[i].first < inserts.size() &&
               inserts[inserts_[i].first].isText();
    };
    if (severity == Severity::T || !isText(at)) return 0;
    if (inserts_[at].after.empty() && isText(at + 1) && inserts_[at + 1].after.empty() && isText(at + 2))
        return 3;
    return isPath(textOf(inserts[inserts_[at].first])) ? 1 : 0;
}

std::optional<MessageTemplate> parseMessage(std::uint16_t number, Severity severity, std::string_view prefix,
                                            ByteView body) {
    using Kind = MessageTemplate::InsertKind;
    MessageTemplate message;
    message.number = number;
    message.severity = severity;
    message.start_ = toUtf16(messageId(number, severity, prefix));

    ByteReader in(body);
    const std::uint8_t form = in.u8();
    if (!in.ok() || form > printfForm) return std::nullopt;
    if (form == printfForm) {
        const std::string_view format = textOf(in.take(in.left()));
        message.start_ += toUtf16(format.substr(0, format.find('\0')));
        message.plainFormat_ = true;
        const std::u16string& text = message.start_;
        for (std::size_t at = text.find(u'%'); at < text.size() && at + 1 < text.size();
             at = text.find(u'%', at + 1)) {
            if (text[at + 1] == u'%') {
                ++at;
                continue;
            }
            const std::size_t end = text.find_first_of(u"cdeEfgGiopsuxX", at);
            if (end == text.npos) break;
            for (std::size_t i = at; i < end; ++i)
                if (text[i] == u'*') message.kinds_.push_back(Kind::star);
            message.kinds_.push_back(std::u16string_view(u"dioxX").find(text[end]) != text.npos ? Kind::number
                                     : text[end] == u'u' ? Kind::shortNumber
                                     : std::u16string_view(u"cps").find(text[end]) != text.npos ? Kind::text
                                                                                                : Kind::real);
            at = end;
        }
        return message;
    }

    // Which inserts are wide texts is told by the mask; here the arguments tell it themselves.
    in.skip(4);
    const std::size_t count = in.u8();
    const ByteView order = in.take(count);
    std::vector<Kind> kinds;
    for (std::size_t i = 0; i < count && in.ok(); ++i) {
        MessageTemplate::Insert insert;
        const std::size_t stars = in.u8();
        const std::uint8_t type = in.u8();
        const auto conversion = takeText(in);
        if (!in.ok() || !conversion || stars > 2 || type > 3 || !isConversion(*conversion, stars))
            return std::nullopt;
        insert.count = stars + 1;
        insert.conversion = toUtf16(*conversion);
        kinds.push_back(type == 0 ? Kind::text : type == 3 ? Kind::real : Kind::number);
        message.inserts_.push_back(std::move(insert));
    }
    const auto start = takeText(in);
    if (!in.ok() || !start) return std::nullopt;
    message.start_ += toUtf16(*start);
    for (auto& insert : message.inserts_) {
        const auto after = takeText(in);
        if (!after) return std::nullopt;
        insert.after = toUtf16(*after);
    }

    std::vector<bool> filled(count);
    std::size_t argument = 0;
    for (const std::uint8_t position : order) {
        if (position >= count || filled[position]) return std::nullopt;
        filled[position] = true;
        auto& insert = message.inserts_[position];
        insert.first = argument;
        argument += insert.count;
        message.kinds_.insert(message.kinds_.end(), insert.count - 1, Kind::star);
        message.kinds_.push_back(kinds[position]);
    }
    return message;
}

Rc MessageFile::open(std::u16string_view path) {
    if (psFileOpen(file_, path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                   OPEN_EXISTING)
            .failed())
        return rc::repositoryMissing;
    name_ = path;
    return readControlRecord();
}

Rc MessageFile::parse(std::vector<std::uint8_t> bytes) {
    bytes_ = std::move(bytes);
    return readControlRecord();
}

std::vector<std::uint8_t> MessageFile::part(std::size_t at, std::size_t size) const {
    if (!file_.isOpen()) {
        const ByteView found = ByteView(bytes_).subspan(std::min(at, bytes_.size()));
        return {found.begin(), found.begin() + static_cast<std::ptrdiff_t>(std::min(size, found.size()))};
    }
    std::vector<std::uint8_t> bytes(size);
    OVERLAPPED place{};
    place.Offset = static_cast<DWORD>(at);  // units have 16-bit numbers
    DWORD got = 0;
    if (!ReadFile(file_.get(), bytes.data(), static_cast<DWORD>(size), &got, &place)) got = 0;
    bytes.resize(got);
    return bytes;
}

Rc MessageFile::readControlRecord() {
    const std::vector<std::uint8_t> record = part(0, unit);
    if (record.size() < unit) return rc::repositoryUnreadable;
    ByteReader in(record);
    if (in.u32() != magic) return rc::repositoryInvalid;
    in.moveTo(dateFormatAt);
    for (std::uint8_t& format : formats_) format = in.u8();
    const std::string_view prefix = textOf(in.part(prefixAt, 3));
    if (prefix.front() != '\0') prefix_ = prefix.substr(0, prefix.find('\0'));
    return {};
}

std::variant<MessageTemplate, MessageFile::Fault> MessageFile::read(std::uint16_t number) const {
    if (number == 0) return Fault::noIndex;
    const std::vector<std::uint8_t> entry = part(unit + 2 * (std::size_t{number} - 1), 2);
    ByteReader index(entry);
    const std::size_t record = index.u16();
    if (!index.ok()) return Fault::noIndex;
    if (record == 0) return Fault::noMessage;

    std::size_t at = (record - 1) * unit;
    std::vector<std::uint8_t> body;
    std::string answers;
    std::uint16_t header = moreSegments;
    while (header & moreSegments) {
        const std::vector<std::uint8_t> segment = part(at, sizeof header + longestAnswers + longestSegment);
        ByteReader in(segment);
        header = in.u16();
        if (!in.ok()) return Fault::noHeader;
        const std::string_view accepted = textOf(in.take(header >> answersShift & longestAnswers));
        if (!in.ok()) return Fault::noAnswers;
        if (!accepted.empty()) answers = accepted;
        const ByteView text = in.take(header & longestSegment);
        if (!in.ok() || body.size() + text.size() > longestText) return Fault::noText;
        body.insert(body.end(), text.begin(), text.end());
        at += in.position();
    }
    const unsigned severity = header >> severityShift & 15;
    if (severity >= severityCount) return Fault::noText;
    auto message = parseMessage(number, static_cast<Severity>(severity), prefix_, body);
    if (!message) return Fault::noText;
    message->answers = std::move(answers);
    return std::move(*message);
}

}  // namespace zar
