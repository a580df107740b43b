/*
 * Stores a text as base64 in numbered settings and puts it together again. Both directions share
 * the prefix and the "number/count" behind it, by which the second one sees whether a piece is
 * missing.
 */
#include "vm/host/machines/machine_text.h"

#include <map>

#include "base/text/base64.h"

namespace zar {
namespace {

constexpr std::string_view key = "libvirt.xml.";
constexpr std::size_t longestPiece = 8000;

}  // namespace

std::vector<host::OptionValue*> packed(const std::string& text, host::ObjectStore& store) {
    const std::string code = toBase64(text);
    // Rounded up: 8001 characters make two pieces, and an empty text makes none.
    const std::size_t count = (code.size() + longestPiece - 1) / longestPiece;
    std::vector<host::OptionValue*> settings;
    for (std::size_t i = 0; i < count; ++i) {
        auto* const setting = settings.emplace_back(store.make<host::OptionValue>());
        setting->key = std::string(key) + std::to_string(i + 1) + '/' + std::to_string(count);
        setting->value = store.text(code.substr(i * longestPiece, longestPiece));
    }
    return settings;
}

std::string unpacked(const std::vector<host::OptionValue*>& settings) {
    // Sorted by number, so the settings may come in any order, mixed with others.
    std::map<unsigned long, std::string> pieces;
    unsigned long count = 0;
    for (const host::OptionValue* const setting : settings) {
        const auto* const piece = host::as<host::XsdString>(setting->value);
        if (!piece || !setting->key.starts_with(key)) continue;
        char* end = nullptr;
        const unsigned long number = std::strtoul(setting->key.c_str() + key.size(), &end, 10);
        count = *end == '/' ? std::strtoul(end + 1, nullptr, 10) : 0;
        pieces[number] = piece->text;
    }
    // The highest number has to equal the count, too: 1 and 3 of "/2" are two pieces, but not the
    // right ones.
    if (pieces.empty() || pieces.size() != count || pieces.rbegin()->first != count) return "";
    std::string text;
    for (const auto& [number, piece] : pieces) text += piece;
    return fromBase64(text).value_or("");
}

}  // namespace zar
