#include <iconv.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <climits>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "platform/errors.h"
#include "platform/text.h"

namespace zar {
namespace {

constexpr char16_t none = 0xFFFF;

// A code page of one or two bytes a character, both directions as tables.
class CodePage {
public:
    // Asks the C library's converter once for every byte and pair; nothing for a page
    // that it does not know.
    static std::unique_ptr<CodePage> load(std::uint32_t number);

    bool isLead(unsigned char byte) const { return !pairs_[byte].empty(); }
    char16_t single(unsigned char byte) const { return singles_[byte]; }
    char16_t pair(unsigned char lead, unsigned char trail) const {
        return pairs_[lead].empty() ? none : pairs_[lead][trail];
    }
    // The bytes of a character, lead byte in the high half; -1 when it has none.
    int bytesOf(char16_t unit) const {
        if (unit < 0x80) return unit;
        const auto found = bytes_.find(unit);
        return found == bytes_.end() ? -1 : found->second;
    }

private:
    std::array<char16_t, 256> singles_;
    std::array<std::u16string, 256> pairs_;
    std::unordered_map<char16_t, std::uint16_t> bytes_;
};

// What Windows gives to bytes that the standards leave open.
char16_t openByte(std::uint32_t codePage, unsigned char byte) {
    if (codePage == 936 && byte == 0x80) return 0x20AC;
    if (codePage == 932 && byte >= 0xFD) return static_cast<char16_t>(0xF8F1 + byte - 0xFD);
    if (byte < 0xA0 || (codePage == 932 && byte == 0xA0)) return byte;
    return none;
}

class Converter {
public:
    explicit Converter(const std::string& from) : handle_(iconv_open("UTF-16LE", from.c_str())) {}
    ~Converter() {
        if (known()) iconv_close(handle_);
    }
    Converter(const Converter&) = delete;
    Converter& operator=(const Converter&) = delete;

    bool known() const { return handle_ != reinterpret_cast<iconv_t>(-1); }

    enum Answer { character, unfinished, invalid };
    Answer convert(char* bytes, std::size_t size, char16_t& unit) {
        iconv(handle_, nullptr, nullptr, nullptr, nullptr);
        auto* out = reinterpret_cast<char*>(&unit);
        std::size_t room = sizeof unit;
        if (iconv(handle_, &bytes, &size, &out, &room) != static_cast<std::size_t>(-1))
            return room == 0 ? character : invalid;
        return errno == EINVAL ? unfinished : invalid;
    }

private:
    iconv_t handle_;
};

std::unique_ptr<CodePage> CodePage::load(std::uint32_t number) {
    Converter converter("CP" + std::to_string(number));
    if (!converter.known()) return nullptr;
    auto page = std::make_unique<CodePage>();
    page->singles_.fill(none);
    const auto remember = [&page](char16_t unit, int bytes) {
        page->bytes_.emplace(unit, static_cast<std::uint16_t>(bytes));
    };
    for (int byte = 0; byte < 256; ++byte) {
        char16_t& unit = page->singles_[static_cast<unsigned>(byte)];
        char bytes[2] = {static_cast<char>(byte), 0};
        const Converter::Answer answer = converter.convert(bytes, 1, unit);
        if (byte < 0x80) {
            unit = static_cast<char16_t>(byte);
        } else if (answer == Converter::unfinished) {
            std::u16string& row = page->pairs_[static_cast<unsigned>(byte)];
            row.assign(256, none);
            for (int trail = 0x30; trail < 256; ++trail) {
                bytes[1] = static_cast<char>(trail);
                char16_t paired = none;
                if (converter.convert(bytes, 2, paired) != Converter::character) continue;
                row[static_cast<unsigned>(trail)] = paired;
                remember(paired, byte << 8 | trail);
            }
            unit = none;
        } else if (answer == Converter::invalid) {
            unit = openByte(number, static_cast<unsigned char>(byte));
        }
        if (unit != none) remember(unit, byte);
    }
    return page;
}

// Pages are loaded when they are first asked for, and stay.
const CodePage* findCodePage(std::uint32_t number) {
    static std::mutex mutex;
    static auto* const pages = new std::map<std::uint32_t, std::unique_ptr<CodePage>>;
    const std::lock_guard lock(mutex);
    const auto [place, isNew] = pages->try_emplace(number);
    if (isNew) place->second = CodePage::load(number);
    return place->second.get();
}

std::atomic<std::uint32_t> processCodePage{utf8CodePage};
std::atomic<std::uint32_t> consoleCodePage{utf8CodePage};

std::uint32_t resolve(std::uint32_t codePage) {
    return codePage == CP_ACP ? GetACP() : codePage == CP_OEMCP ? GetOEMCP() : codePage;
}

bool isLoneSurrogate(std::u16string_view text, std::size_t at) {
    const char16_t unit = text[at];
    if ((unit & 0xF800) != 0xD800) return false;
    if (unit < 0xDC00) return at + 1 == text.size() || (text[at + 1] & 0xFC00) != 0xDC00;
    return at == 0 || (text[at - 1] & 0xFC00) != 0xD800;
}

bool hasLoneSurrogate(std::u16string_view text) {
    for (std::size_t i = 0; i < text.size(); ++i)
        if (isLoneSurrogate(text, i)) return true;
    return false;
}

std::string encode(const CodePage& page, std::u16string_view text, std::string_view otherwise, bool& lossy) {
    std::string result;
    result.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        const int bytes = page.bytesOf(text[i]);
        if (bytes < 0) {
            lossy = true;
            result += otherwise;
            // A pair of surrogates is one character.
            if ((text[i] & 0xFC00) == 0xD800 && !isLoneSurrogate(text, i)) ++i;
            continue;
        }
        if (bytes > 0xFF) result += static_cast<char>(bytes >> 8);
        result += static_cast<char>(bytes);
    }
    return result;
}

std::u16string decode(const CodePage& page, std::string_view text, bool& lossy) {
    std::u16string result;
    result.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        const auto byte = static_cast<unsigned char>(text[i]);
        char16_t unit = page.single(byte);
        if (page.isLead(byte) && i + 1 < text.size()) {
            unit = page.pair(byte, static_cast<unsigned char>(text[i + 1]));
            if (unit != none) ++i;
        }
        if (unit == none) {
            lossy = true;
            unit = 0xFFFD;
        }
        result += unit;
    }
    return result;
}

}  // namespace

std::optional<std::string> toCodePage(std::u16string_view text, std::uint32_t codePage, bool* lossy) {
    bool lost = false;
    if (!lossy) lossy = &lost;
    *lossy = false;
    codePage = resolve(codePage);
    if (codePage == utf8CodePage) return toUtf8(text);
    const CodePage* page = findCodePage(codePage);
    if (!page) return std::nullopt;
    return encode(*page, text, "?", *lossy);
}

std::optional<std::u16string> fromCodePage(std::string_view text, std::uint32_t codePage, bool* lossy) {
    bool lost = false;
    if (!lossy) lossy = &lost;
    *lossy = false;
    codePage = resolve(codePage);
    if (codePage == utf8CodePage) return toUtf16(text);
    const CodePage* page = findCodePage(codePage);
    if (!page) return std::nullopt;
    return decode(*page, text, *lossy);
}

bool setCodePages(std::uint32_t process, std::uint32_t console) {
    for (const std::uint32_t page : {process, console})
        if (page != utf8CodePage && !findCodePage(page)) return false;
    processCodePage = process;
    consoleCodePage = console;
    return true;
}

}  // namespace zar

namespace {

// Hands a converted text to a caller's buffer in the way of the two functions below.
template <class Text, class Unit>
int handOver(const Text& text, Unit* target, int room) {
    if (text.size() > INT_MAX) return zar::failWith(ERROR_INVALID_PARAMETER);
    const int size = static_cast<int>(text.size());
    if (room == 0) return size;
    if (size > room) return zar::failWith(ERROR_INSUFFICIENT_BUFFER);
    std::copy(text.begin(), text.end(), target);
    return size;
}

template <class Unit>
std::basic_string_view<Unit> source(const Unit* text, int size) {
    if (size >= 0) return {text, static_cast<std::size_t>(size)};
    return {text, std::basic_string_view<Unit>(text).size() + 1};
}

}  // namespace

UINT GetACP() {
    return zar::processCodePage;
}

UINT GetOEMCP() {
    return zar::consoleCodePage;
}

int MultiByteToWideChar(UINT codePage, DWORD flags, const char* text, int size, WCHAR* target, int room) {
    if (!text || size == 0 || room < 0) return zar::failWith(ERROR_INVALID_PARAMETER);
    const std::string_view bytes = source(text, size);
    bool lossy = false;
    const auto result = zar::fromCodePage(bytes, codePage, &lossy);
    if (!result) return zar::failWith(ERROR_INVALID_PARAMETER);
    if (zar::resolve(codePage) == CP_UTF8 && flags & MB_ERR_INVALID_CHARS) lossy = !zar::isValidUtf8(bytes);
    if (lossy && flags & MB_ERR_INVALID_CHARS) return zar::failWith(ERROR_NO_UNICODE_TRANSLATION);
    return handOver(*result, target, room);
}

int WideCharToMultiByte(UINT codePage, DWORD flags, const WCHAR* text, int size, char* target, int room,
                        const char* defaultCharacter, BOOL* usedDefault) {
    if (!text || size == 0 || room < 0) return zar::failWith(ERROR_INVALID_PARAMETER);
    const std::u16string_view units = source(text, size);
    bool lossy = false;
    std::string result;
    codePage = zar::resolve(codePage);
    if (codePage == CP_UTF8) {
        if (flags & WC_ERR_INVALID_CHARS && zar::hasLoneSurrogate(units))
            return zar::failWith(ERROR_NO_UNICODE_TRANSLATION);
        result = zar::toUtf8(units);
    } else {
        const zar::CodePage* page = zar::findCodePage(codePage);
        if (!page) return zar::failWith(ERROR_INVALID_PARAMETER);
        result = zar::encode(*page, units, defaultCharacter ? defaultCharacter : "?", lossy);
    }
    if (usedDefault) *usedDefault = lossy;
    return handOver(result, target, room);
}
