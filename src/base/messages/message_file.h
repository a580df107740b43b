// The binary message repository, one file for each language. All numbers are
// big-endian; the file is counted in units of 64 bytes, from 1.
//
//   0   control record: magic, default formats, prefix of the message ids
//   64  index: for each message number from 1 the unit of its record, 0 for none
//   ... records: segments of a 2-byte header, the accepted answers and up to 255 bytes of text
//
// A record is checked once, when it becomes a MessageTemplate. Nothing in a
// file can make the formatter read beyond the arguments that a caller gave.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/files/files.h"
#include "base/messages/messages.h"
#include "base/text/bytes.h"

namespace zar {

namespace message_file {
inline constexpr std::uint32_t magic = 0x63554126;
inline constexpr std::size_t unit = 64;
inline constexpr std::size_t dateFormatAt = 20;  // the time and number formats follow
inline constexpr std::size_t prefixAt = 27;      // three characters and a NUL
inline constexpr std::size_t longestSegment = 255;
inline constexpr std::size_t longestText = 19599;
inline constexpr std::size_t longestAnswers = 7;
inline constexpr std::size_t longestConversion = 8;
inline constexpr std::uint8_t orderedForm = 0;
inline constexpr std::uint8_t printfForm = 1;
inline constexpr std::string_view severityLetters = "ZTRKIWESL";

// The 16-bit header of a segment.
inline constexpr unsigned answersShift = 8, severityShift = 11;
inline constexpr std::uint16_t moreSegments = 0x8000;
}  // namespace message_file

// A message ready to be formatted. Inserts that are paths of the engine are shown as people type
// them, and "%s%s%s" is one path: file space, directory and name of an object. Traces (severity T)
// keep the engine's form.
class MessageTemplate {
public:
    std::uint16_t number = 0;
    Severity severity = Severity::Z;
    std::string answers;  // the characters that a prompt accepts

    void append(std::u16string& out, FormatArgs inserts) const;

    // An insert of the call, for those who need it by itself: -1 for a width or precision.
    enum class InsertKind : std::uint8_t { star, text, number, shortNumber, real };
    const std::vector<InsertKind>& kinds() const { return kinds_; }

private:
    friend std::optional<MessageTemplate> parseMessage(std::uint16_t, Severity, std::string_view, ByteView);

    struct Insert {
        std::size_t first = 0;  // among the caller's arguments; width and precision come before the value
        std::size_t count = 0;
        std::u16string conversion;
        std::u16string after;  // the text up to the next insert
    };
    std::size_t partsOfPath(std::size_t at, FormatArgs inserts) const;

    std::u16string start_;  // with the message id
    std::vector<Insert> inserts_;
    std::vector<InsertKind> kinds_;
    bool plainFormat_ = false;  // start_ is one printf format for all arguments
};

// Nothing for a body that does not follow the layout.
std::optional<MessageTemplate> parseMessage(std::uint16_t number, Severity severity, std::string_view prefix,
                                            ByteView body);

class MessageFile {
public:
    enum class Fault { noIndex, noMessage, noHeader, noAnswers, noText };

    // rc::repositoryMissing, rc::repositoryUnreadable without a control record, or rc::repositoryInvalid.
    // The file stays open, and each message is read when it is needed: a run needs few.
    Rc open(std::u16string_view path);
    Rc parse(std::vector<std::uint8_t> bytes);

    std::variant<MessageTemplate, Fault> read(std::uint16_t number) const;

    const std::u16string& name() const { return name_; }
    const std::string& prefix() const { return prefix_; }
    std::uint8_t dateFormat() const { return formats_[0]; }
    std::uint8_t timeFormat() const { return formats_[1]; }
    std::uint8_t numberFormat() const { return formats_[2]; }

private:
    // Fewer bytes where the repository ends.
    std::vector<std::uint8_t> part(std::size_t at, std::size_t size) const;
    Rc readControlRecord();

    std::u16string name_;
    FileHandle file_;
    std::vector<std::uint8_t> bytes_;  // without a file
    std::string prefix_ = "KMQ";
    std::uint8_t formats_[3] = {};
};

}  // namespace zar
