/*
 * Turns lists of topics into text and back, and replaces the file that holds such text so that a
 * reader finds the old content or the new. On the way out append picks for each value the plainest
 * form that takeToken can read back, so the two must change together. On the way in the text is
 * cut into lines, and each line into a key and its values. CLsmFile keeps one former content
 * beside the file: WriteData moves it there while it is whole, and ReadData turns to it when the
 * file is missing or damaged.
 */
#include "versions/records.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/files/long_path.h"
#include "base/files/whole_file.h"
#include "base/messages/messages.h"
#include "filedata/codes.h"
#include "localdb/codes.h"
#include "platform/files/files.h"
#include "platform/text/letters.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr std::string_view opening = ">>>", closing = "<<<", escaped = "%=";
constexpr std::u16string_view formerContent = u".sav";

// Without the cast the bytes of multi-byte UTF-8 characters would be negative where char is
// signed, and count as control characters. A tab may stay as it is, because takeToken separates at
// blanks only.
bool isControl(char byte) {
    return static_cast<unsigned char>(byte) < ' ' && byte != '\t';
}
bool mustBeEscaped(char byte) {
    return isControl(byte) || byte == ' ' || byte == '"' || byte == '%';
}

// Blanks in quotes may have been joined by who wrote the file before, so only single ones go there.
bool fitsQuotes(std::string_view text) {
    // The text must not be empty, or front() and back() are undefined; append has dealt with that
    // case before it asks.
    return text.front() != ' ' && text.back() != ' ' && text.find("  ") == text.npos &&
           text.find('"') == text.npos && std::ranges::none_of(text, isControl);
}

// Tries the plain form, then quotes, then the escaped one: "Data" stays Data, "Data 1" gets
// quotes, "a  b" with two blanks becomes %=a%20%20b, and a real "-" becomes %=%2D so that it isn't
// read as a missing value.
void append(std::string& line, std::u16string_view value) {
    line += ' ';
    const std::string text = toUtf8(value);
    if (text.empty()) {
        line += '-';
        return;
    }
    const bool blank = text.find(' ') != text.npos;
    // A lone "-", a leading quote and a leading "%=" all mean something to takeToken, so such
    // values need the escaped form even without a blank in them. A line break counts as a control
    // character and ends up there too, as %0A, or it would split the record.
    if (text != "-" && text.front() != '"' && !text.starts_with(escaped)) {
        if (!blank && std::ranges::none_of(text, isControl)) {
            line += text;
            return;
        }
        if (blank && fitsQuotes(text)) {
            line += '"' + text + '"';
            return;
        }
    }
    line += escaped;
    for (const char byte : text) {
        constexpr char digits[] = "0123456789ABCDEF";
        if (!mustBeEscaped(byte) && text != "-") {
            line += byte;
            continue;
        }
        const auto code = static_cast<unsigned char>(byte);
        line += {'%', digits[code >> 4], digits[code & 15]};
    }
}

std::string unescape(std::string_view text) {
    std::string plain;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // Both digits must lie within the text, hence i + 2. A percent sign without two hex digits
        // after it stands for itself.
        const int high = text[i] == '%' && i + 2 < text.size() ? hexDigit(text[i + 1]) : -1;
        const int low = high >= 0 ? hexDigit(text[i + 2]) : -1;
        if (low < 0) {
            plain += text[i];
            continue;
        }
        // For %2D this is 2 * 16 + 13 = 45, the code of "-".
        plain += static_cast<char>(high * 16 + low);
        i += 2;
    }
    return plain;
}

// The next token of a line; false at its end, and at quotes that nobody closes.
bool takeToken(std::string_view& rest, std::u16string& token) {
    rest.remove_prefix(std::min(rest.find_first_not_of(' '), rest.size()));
    if (rest.empty()) return false;
    std::size_t end = std::min(rest.find(' '), rest.size());
    std::string_view text = rest.substr(0, end);
    if (text.front() == '"') {
        // A quote closes the token only when a blank or the end of the line follows, so quotes
        // inside the text are kept. In "Data 1" with its quotes the search from 1 finds the
        // closing one at 7, end becomes 8, and the 8 - 2 = 6 characters between them are the text.
        end = 1;
        do end = rest.find('"', end);
        while (end != rest.npos && ++end < rest.size() && rest[end] != ' ');
        if (end == rest.npos) return false;
        text = rest.substr(1, end - 2);
    }
    // Only a bare "-" is the missing value; in quotes it is the character itself.
    token = text == "-" && rest.front() != '"' ? std::u16string()
            : text.starts_with(escaped)        ? toUtf16(unescape(text.substr(escaped.size())))
                                               : toUtf16(text);
    rest.remove_prefix(end);
    return true;
}

CIdsRecord readRecord(std::string_view line) {
    CIdsRecord record;
    // At least one blank stands before each value, so the number of blanks is an upper bound.
    record.values.reserve(static_cast<std::size_t>(std::ranges::count(line, ' ')));
    // A blank line leaves the key empty, by which readTopics knows that there is nothing to take.
    if (!takeToken(line, record.key)) return record;
    for (std::u16string value; takeToken(line, value);) record.values.push_back(std::move(value));
    return record;
}

LsmResult readText(const std::u16string& path, std::string& text) {
    const Rc rc = psReadWholeFile(path, text);
    // Only a file or path that isn't there gives notThere; ReadData treats whatever else goes
    // wrong as damage, for which the former content may stand in.
    return rc.ok()                                        ? LsmResult::ok
           : rc == rc::notFound || rc == rc::pathNotFound ? LsmResult::notThere
                                                          : LsmResult::cannotRead;
}

}  // namespace

Rc toRc(LsmResult result) {
    switch (result) {
        case LsmResult::ok:
            return {};
        case LsmResult::noRoom:
            return rc::diskFull;
        case LsmResult::cannotRead:
        case LsmResult::damaged:
            return rc::readFailed;
        case LsmResult::inUse:
            return rc::fileInUse;
        case LsmResult::noDirectory:
            return rc::directoryNotMade;
        case LsmResult::cannotWrite:
            return rc::writeFailed;
        case LsmResult::notThere:
            return rc::notFound;
        case LsmResult::notBegun:
        case LsmResult::noPlugin:
            return rc::invalidParameter;
        case LsmResult::fileFailed:
        case LsmResult::emptySet:
        case LsmResult::storageFailed:
        case LsmResult::noTarget:
            break;
    }
    return rc::ioFailure;
}

const std::u16string& CIdsRecord::value(std::size_t index) const {
    // Static, because a reference to it is handed out. A value past the end of a short record thus
    // looks the same as one written as "-".
    static const std::u16string none;
    return index < values.size() ? values[index] : none;
}

std::string writeTopics(const std::vector<LsmTopic>& topics) {
    // Only an estimate, to spare the string from growing often: two more for each value, and an
    // eighth on top for keys, names and longer UTF-8.
    std::size_t size = 0;
    for (const LsmTopic& topic : topics)
        for (const CIdsRecord& record : topic.records)
            for (const std::u16string& value : record.values) size += value.size() + 2;
    std::string text;
    text.reserve(size + size / 8);
    for (const LsmTopic& topic : topics) {
        text += opening;
        append(text, topic.name);
        text += '\n';
        if (!topic.comment.empty()) text += "# \"" + toUtf8(topic.comment) + "\"\n";
        for (const CIdsRecord& record : topic.records) {
            // Keys are written as they are, without quotes or escapes, so they must not contain
            // blanks.
            text += toUtf8(record.key);
            for (const std::u16string& value : record.values) append(text, value);
            text += '\n';
        }
        text += closing;
        append(text, topic.name);
        text += '\n';
    }
    return text;
}

std::vector<LsmTopic> readTopics(std::string_view text) {
    std::vector<LsmTopic> topics;
    LsmTopic topic;
    bool inside = false;
    while (!text.empty()) {
        const std::string_view line = takePart(text, '\n');
        if (line.starts_with('#')) continue;
        CIdsRecord record = readRecord(line);
        if (record.key.empty()) continue;
        if (!inside) {
            inside = record.key == u">>>";
            // Also clears what was left of the topic moved away before. Outside a topic this
            // happens at each line, which does no harm, since nothing is collected until an
            // opening line has been seen.
            topic = {record.value(0), {}, {}};
        } else if (record.key == u"<<<") {
            topics.push_back(std::move(topic));
            inside = false;
        } else {
            topic.records.push_back(std::move(record));
        }
    }
    return topics;
}

bool isWholeText(std::string_view text) {
    // One opening line whose closing line was cut off leaves 1. An empty text gives 0 and is
    // whole, so callers to whom that matters test for it themselves.
    std::ptrdiff_t open = 0;
    while (!text.empty()) {
        const std::string_view line = takePart(text, '\n');
        open += line.starts_with(opening);
        open -= line.starts_with(closing);
    }
    return open == 0;
}

bool CLsmFile::ReadFormer(std::vector<LsmTopic>& topics) const {
    std::string text;
    // An empty former content is no help to anybody and is refused. The topics are left alone
    // unless this succeeds.
    if (readText(path_ + std::u16string(formerContent), text) != LsmResult::ok || text.empty() ||
        !isWholeText(text))
        return false;
    (void)errorLogWrite(nlMsgTextW(26400, path_));
    topics = readTopics(text);
    return true;
}

// The flag behind wentBack is only ever set, not cleared, so the caller has to start it with
// false. It stays false when the former content is read merely because the file itself is missing.
LsmResult CLsmFile::ReadData(std::vector<LsmTopic>& topics, bool* wentBack) const {
    std::string text;
    LsmResult result = readText(path_, text);
    if (result == LsmResult::notThere) result = readText(path_ + std::u16string(formerContent), text);
    // Somebody may have put new content in place between the two looks.
    if (result == LsmResult::notThere) result = readText(path_, text);
    if (result == LsmResult::cannotRead) (void)errorLogWrite(nlMsgTextW(2066, path_));
    const bool isDamaged = result != LsmResult::notThere && (result != LsmResult::ok || !isWholeText(text));
    if (isDamaged && ReadFormer(topics)) {
        if (wentBack) *wentBack = true;
        return LsmResult::ok;
    }
    if (result == LsmResult::ok) topics = readTopics(text);
    return result;
}

LsmResult CLsmFile::WriteData(const std::vector<LsmTopic>& topics) const {
    const std::string text = writeTopics(topics);
    std::string now;
    const bool isReadable = readText(path_, now) == LsmResult::ok;
    // Writing the same content again would push the real former content out of its place.
    if (isReadable && now == text) return LsmResult::ok;
    FileReplacement file;
    Rc rc = file.begin(path_, FileReplacement::Readers::owner);
    if (rc.ok()) rc = file.write(text);
    // The new content has to be on the disk before the old one is moved; otherwise a power failure
    // could leave the new name with nothing behind it.
    if (rc.ok()) rc = psFileSync(file.file());
    // Only now, with the new content safe, the old one leaves its place. A damaged one is nothing to go back
    // to.
    DWORD error = 0;
    if (rc.ok() && isReadable && !now.empty() && isWholeText(now))
        if (!uc_MoveFileEx(path_, path_ + std::u16string(formerContent), MOVEFILE_REPLACE_EXISTING, error))
            rc = rc::writeFailed;
    // If the program ends between the move and this step, there is no file under the path, and
    // ReadData finds the old content under .sav.
    if (rc.ok()) rc = file.commit();
    if (rc.ok()) return LsmResult::ok;
    (void)errorLogWrite(nlMsgTextW(2073, path_));
    return rc == rc::diskFull ? LsmResult::noRoom : LsmResult::cannotWrite;
}

}  // namespace zar
