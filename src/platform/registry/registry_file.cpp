#include "platform/registry/registry_file.h"

#include <charconv>

#include "platform/little_endian.h"
#include "platform/registry/registry.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr std::string_view firstLine = "zar registry 1\n";
constexpr std::string_view hexDigits = "0123456789abcdef";

void appendHex(std::string& out, unsigned value, int digits) {
    while (digits-- > 0) out += hexDigits[value >> 4 * digits & 15];
}

void appendQuoted(std::string& out, std::u16string_view text) {
    out += '"';
    std::size_t plain = 0;  // where the units that need no escape begin
    for (std::size_t i = 0; i <= text.size(); ++i) {
        const char16_t unit = i < text.size() ? text[i] : u'\0';
        const bool escaped = unit < 0x20 || unit == 0x7F || (unit & 0xF800) == 0xD800;
        if (!escaped && unit != u'"' && unit != u'\\') continue;
        out += toUtf8(text.substr(plain, i - plain));
        plain = i + 1;
        if (i == text.size()) break;
        if (escaped) {
            out += "\\u";
            appendHex(out, unit, 4);
        } else {
            out += '\\';
            out += static_cast<char>(unit);
        }
    }
    out += '"';
}

std::u16string textOf(const std::vector<BYTE>& data) {
    std::u16string text;
    for (std::size_t i = 0; i + 1 < data.size(); i += 2)
        text += static_cast<char16_t>(data[i] | data[i + 1] << 8);
    return text;
}

void appendValue(std::string& out, const RegistryValue& value) {
    appendQuoted(out, value.name);
    const std::u16string text = value.type == REG_SZ ? textOf(value.data) : std::u16string();
    if (!text.empty() && value.data.size() % 2 == 0 && text.find(u'\0') == text.size() - 1) {
        out += " = text ";
        appendQuoted(out, std::u16string_view(text).substr(0, text.size() - 1));
    } else if (value.type == REG_DWORD && value.data.size() == 4) {
        out += " = number " + std::to_string(littleEndian(value.data.data()));
    } else {
        out += " = " + std::to_string(value.type) + " ";
        for (const BYTE byte : value.data) appendHex(out, byte, 2);
    }
    out += '\n';
}

void appendKey(std::string& out, const RegistryKey& key, const std::u16string& path) {
    if (!path.empty()) {
        out += "key ";
        appendQuoted(out, path);
        out += '\n';
    }
    for (const auto& [name, value] : key.values) appendValue(out, value);
    for (const auto& [name, child] : key.keys)
        appendKey(out, *child, path.empty() ? child->name : path + u"\\" + child->name);
}

// Takes lines apart from the left. After a failure everything fails.
class Line {
public:
    explicit Line(std::string_view text) : text_(text) {}

    bool ok() const { return ok_; }
    bool atEnd() const { return text_.empty(); }

    bool take(std::string_view expected) {
        if (!text_.starts_with(expected)) return false;
        text_.remove_prefix(expected.size());
        return true;
    }
    void expect(std::string_view expected) { ok_ = take(expected) && ok_; }

    // A text in quotes, with its escapes taken back.
    std::u16string quoted() {
        std::u16string result;
        expect("\"");
        while (ok_ && !take("\"")) {
            const std::size_t plain = text_.find_first_of("\"\\");
            if (plain == std::string_view::npos) {
                ok_ = false;
                return {};
            }
            result += toUtf16(text_.substr(0, plain));
            text_.remove_prefix(plain);
            if (take("\\")) result += escaped();
        }
        return result;
    }

    template <class Number>
    Number number(int base = 10) {
        Number value = 0;
        const auto [end, error] = std::from_chars(text_.data(), text_.data() + text_.size(), value, base);
        if (error != std::errc()) ok_ = false;
        text_.remove_prefix(static_cast<std::size_t>(end - text_.data()));
        return value;
    }

    std::vector<BYTE> bytes() {
        std::vector<BYTE> result;
        for (; ok_ && text_.size() >= 2; text_.remove_prefix(2)) {
            Line pair(text_.substr(0, 2));
            result.push_back(pair.number<BYTE>(16));
            ok_ = pair.ok_ && pair.atEnd();
        }
        return result;
    }

private:
    char16_t escaped() {
        if (take("\"")) return u'"';
        if (take("\\")) return u'\\';
        Line digits(take("u") ? text_.substr(0, 4) : std::string_view());
        const auto unit = static_cast<char16_t>(digits.number<std::uint16_t>(16));
        ok_ = digits.ok_ && digits.atEnd() && text_.size() >= 4;
        if (ok_) text_.remove_prefix(4);
        return unit;
    }

    std::string_view text_;
    bool ok_ = true;
};

void keepText(std::vector<BYTE>& data, std::u16string_view text) {
    for (const char16_t unit : text) {
        data.push_back(static_cast<BYTE>(unit));
        data.push_back(static_cast<BYTE>(unit >> 8));
    }
}

bool readValue(Line& line, RegistryKey& key) {
    RegistryValue value;
    value.name = line.quoted();
    line.expect(" = ");
    if (line.take("text ")) {
        value.type = REG_SZ;
        keepText(value.data, line.quoted() + u'\0');
    } else if (line.take("number ")) {
        value.type = REG_DWORD;
        const auto number = line.number<DWORD>();
        for (int shift = 0; shift < 32; shift += 8) value.data.push_back(static_cast<BYTE>(number >> shift));
    } else {
        value.type = line.number<DWORD>();
        line.expect(" ");
        value.data = line.bytes();
    }
    if (!line.ok() || !line.atEnd()) return false;
    std::u16string name = registryName(value.name);
    key.values[std::move(name)] = std::move(value);
    return true;
}

}  // namespace

std::u16string registryName(std::u16string_view name) {
    std::u16string folded(name);
    upperCase(folded);
    return folded;
}

std::string writeRegistry(const RegistryKey& root) {
    std::string text(firstLine);
    appendKey(text, root, {});
    return text;
}

bool readRegistry(std::string_view text, RegistryKey& root) {
    if (!text.starts_with(firstLine)) return false;
    bool isWhole = text.ends_with('\n');
    text = text.substr(firstLine.size(), text.rfind('\n') + 1 - firstLine.size());
    RegistryKey* key = &root;  // null behind a damaged line: whose value the next one is, nobody knows
    while (!text.empty()) {
        Line line(takePart(text, '\n'));
        if (line.take("key ")) {
            const std::u16string path = line.quoted();
            key = line.ok() && line.atEnd() ? findKey(root, path, true) : nullptr;
        } else if (key && !readValue(line, *key)) {
            key = nullptr;
        }
        isWhole = isWhole && key;
    }
    return isWhole;
}

RegistryKey* findKey(RegistryKey& root, std::u16string_view path, bool make) {
    RegistryKey* key = &root;
    while (!path.empty()) {
        const std::u16string_view name = takePart(path, u'\\');
        if (name.empty()) continue;
        const std::u16string folded = registryName(name);
        const auto found = key->keys.find(folded);
        if (found == key->keys.end() && !make) return nullptr;
        std::unique_ptr<RegistryKey>& child = found == key->keys.end() ? key->keys[folded] : found->second;
        if (!child) {
            child = std::make_unique<RegistryKey>();
            child->name = name;
        }
        key = child.get();
    }
    return key;
}

}  // namespace zar
