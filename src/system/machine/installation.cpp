#include "system/machine/installation.h"

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/strings.h"
#include "platform/registry/registry.h"
#include "platform/system_info.h"

namespace zar {
namespace {

#define PRODUCT u"SOFTWARE\\OKV\\VELK\\CurrentVersion"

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
    return withBackslash(installedAt(PRODUCT u"\\BackupClient"));
}

std::optional<std::u16string> psGetKRVDir() {
    auto directory = installedAt(PRODUCT, u"KRVClientPath");
    if (directory && directory->ends_with(u'\\')) directory->pop_back();
    return directory;
}

std::optional<std::u16string> psGetRegInstallPath(InstalledPart part) {
    if (part == InstalledPart::backupClient) return withBackslash(installedAt(PRODUCT u"\\BackupClient"));
    auto directory = withBackslash(installedAt(PRODUCT u"\\Odbc"));
    if (directory) *directory += u"odbc";
    return directory;
}

std::optional<std::u16string> psGetApi64Path() {
    return installedAt(PRODUCT u"\\Api64");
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

std::optional<std::u16string> psCollectCrashDumps() {
    const std::u16string dump = psGetProgramDir() + u"\\zarcrash.dmp";
    return psFileExists(dump) ? std::optional(dump) : std::nullopt;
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
