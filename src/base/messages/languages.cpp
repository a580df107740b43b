#include "base/messages/languages.h"

#include <algorithm>

#include "base/files/files.h"
#include "base/messages/message_repository.h"
#include "platform/registry/product_keys.h"
#include "platform/registry/registry.h"
#include "platform/system_info.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr std::string_view english = "enu";

// A language by the low ten bits of its number.
struct Language {
    std::uint16_t number;
    std::string_view code;
    std::u16string_view name;
};
// clang-format off
constexpr Language languages[] = {
    {0x04, "cht", u"Chinese"},   {0x07, "deu", u"German"},     {0x09, "enu", u"English"},
    {0x0A, "esp", u"Spanish"},   {0x0C, "fra", u"French"},     {0x10, "ita", u"Italian"},
    {0x11, "jpn", u"Japanese"},  {0x12, "kor", u"Korean"},     {0x16, "ptb", u"Portuguese"},
    // Without a repository of the product's own:
    {0x05, "csy", u"Czech"},     {0x0E, "hun", u"Hungarian"},  {0x13, "nld", u"Dutch"},
    {0x15, "plk", u"Polish"},    {0x19, "rus", u"Russian"},    {0x1D, "sve", u"Swedish"},
};
// clang-format on
constexpr std::size_t translated = 9;
constexpr std::uint32_t simplifiedChinese = 2;

const Language* languageOf(std::uint32_t identifier) {
    const auto found = std::ranges::find(languages, identifier & 0x3FF, &Language::number);
    return found == std::end(languages) ? nullptr : found;
}

std::string codeOf(const Language& language, std::uint32_t identifier) {
    if (language.code == "cht" && identifier >> 10 == simplifiedChinese) return "chs";
    return std::string(language.code);
}

bool isInstalled(const std::u16string& repository, std::u16string_view directory) {
    return (!directory.empty() && psFileExists(std::u16string(directory) + u"\\" + repository)) ||
           psFileExists(messagesDirectory() + u"\\" + repository);
}

std::u16string installation(std::u16string_view given) {
    return environmentVariable(u"ZAR_DIR").value_or(std::u16string(given));
}

}  // namespace

std::string psGetLanguage() {
    const std::uint32_t identifier = GetUserDefaultUILanguage();
    const Language* language = languageOf(identifier);
    return language && language < languages + translated ? codeOf(*language, identifier)
                                                         : psGetLocaleLanguage();
}

std::string psGetLocaleLanguage() {
    const std::uint32_t identifier = GetThreadLocale();
    const Language* language = languageOf(identifier);
    if (!language) return std::string(english);
    const std::string code = codeOf(*language, identifier);
    return isInstalled(u"qve" + toUtf16(code) + u".txt", installation({})) ? code : std::string(english);
}

std::u16string psGetRepositoryName(bool snapshotSet, std::u16string_view installationDirectory) {
    const std::uint32_t identifier = GetThreadLocale();
    if (const Language* language = languageOf(identifier)) {
        const std::u16string name =
            (snapshotSet ? u"jqt" : u"qve") + toUtf16(codeOf(*language, identifier)) + u".txt";
        if (isInstalled(name, installation(installationDirectory))) return name;
    }
    return u"qveenu.txt";
}

std::vector<InstalledLanguage> psGetRegistryLanguage() {
    std::vector<InstalledLanguage> installed;
    const RegKey key(HKEY_LOCAL_MACHINE, ZAR_PRODUCT_KEY u"\\BackupClient\\Languages");
    std::vector<RegValueNode> values;
    if (key.get()) RegLoadValueNode(key.get(), values);
    for (const RegValueNode& value : values) {
        const auto identifier = leadingNumber<std::uint32_t>(toUtf8(value.text()));
        if (const Language* language = identifier != 0 ? languageOf(identifier) : nullptr)
            installed.push_back({std::u16string(language->name), codeOf(*language, identifier)});
    }
    std::ranges::sort(installed, {}, &InstalledLanguage::name);
    return installed;
}

}  // namespace zar
