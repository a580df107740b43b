#include "system/machine/installation.h"

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/strings.h"
#include "platform/registry/product_keys.h"
#include "platform/registry/registry.h"
#include "platform/system_info.h"

namespace zar {
namespace {

constexpr std::size_t longestVariable = 32766;

std::optional<std::u16string> installedAt(std::u16string_view key, std::u16string_view value = u"Path") {
    auto path = registryText(HKEY_LOCAL_MACHINE, key, value);
    return path && !path->empty() ? path : std::nullopt;
}

std::optional<std::u16string> withBackslash(std::optional<std::u16string> directory) {
    if (directory && !directory->ends_with(u'\\')) *directory += u'\\';
    return directory;
}

}  // namespace

std::optional<std::u16string> psGetZarDir() {
    auto given = environmentVariable(u"ZAR_DIR");
    if (given && !given->empty()) return withBackslash(std::move(given));
    return withBackslash(installedAt(ZAR_PRODUCT_KEY u"\\BackupClient"));
}

std::optional<std::u16string> psGetKRVDir() {
    auto directory = installedAt(ZAR_PRODUCT_KEY, u"KRVClientPath");
    if (directory && directory->ends_with(u'\\')) directory->pop_back();
    return directory;
}

std::optional<std::u16string> psGetRegInstallPath(InstalledPart part) {
    if (part == InstalledPart::backupClient)
        return withBackslash(installedAt(ZAR_PRODUCT_KEY u"\\BackupClient"));
    auto directory = withBackslash(installedAt(ZAR_PRODUCT_KEY u"\\Odbc"));
    if (directory) *directory += u"odbc";
    return directory;
}

std::optional<std::u16string> psGetApi64Path() {
    return installedAt(ZAR_PRODUCT_KEY u"\\Api64");
}

std::u16string psGetProgramDir() {
    const std::u16string program = programFile();
    const std::size_t backslash = program.rfind(u'\\');
    return backslash == std::u16string::npos ? std::u16string() : program.substr(0, backslash);
}

std::u16string psGetGuestProgramDir() {
    const std::u16string beside = psGetProgramDir() + u'\\';
    const std::u16string installed =
        beside.substr(0, beside.rfind(u'\\', beside.size() - 2) + 1) + u"lib\\zar\\";
    for (const std::u16string& place : {psGetZarDir().value_or(beside), beside, installed})
        if (psFileExists(place + u"vmkrvvss") || psFileExists(place + u"vmscan")) return place;
    return beside;
}

std::u16string psGetDefaultStagingDir() {
    return temporaryDirectory() + u"KRV\\";
}

std::u16string psGetDrPath() {
    std::u16string path = u"\\\\" + computerName();
    StrLwr(path);
    return path + u"\\VUDIR";
}

std::vector<std::u16string> psCollectCrashDumps(std::u16string_view home) {
    std::vector<std::u16string> dumps;
    for (const std::u16string& folder :
         {installedAt(ZAR_PRODUCT_KEY, u"ClientCrashDumpDir").value_or(u""), std::u16string(home)}) {
        const std::u16string dump = folder.substr(0, folder.find_last_not_of(u'\\') + 1) + u"\\zarcrash.dmp";
        if (!folder.empty() && psFileExists(dump)) dumps.push_back(dump);
    }
    return dumps;
}

Rc psUpdateEnv(std::u16string_view variable, std::u16string_view directory) {
    std::u16string list = environmentVariable(variable).value_or(u"");
    const std::u16string entry = u';' + std::u16string(directory) + u';';
    if ((u';' + list + u';').find(entry) != std::u16string::npos) return {};
    if (list.size() + directory.size() + 1 > longestVariable) return rc::refused;
    if (!list.empty()) list += u';';
    list += directory;
    return SetEnvironmentVariableW(std::u16string(variable).c_str(), list.c_str()) ? Rc() : rc::refused;
}

}  // namespace zar
