#include "c2c/machine_list.h"

#include <algorithm>
#include <sstream>

#include "base/files/file_replacement.h"
#include "base/files/lock_file.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/files/home.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"

namespace zar {
namespace {

std::string fileOf(std::string_view name) {
    return homeDirectory() + "/machine/" + std::string(name);
}

// `edit` answers whether anything is new.
Rc change(std::string_view name, auto edit) {
    const std::u16string path = windowsPathOf(fileOf(name));
    psLockFile turn;
    if (const Rc rc = turn.lockToChange(path); rc.failed()) return rc;
    std::vector<std::string> entries;
    if (const Rc rc = readMachineList(name, entries); rc.failed()) return rc;
    if (!edit(entries)) return {};
    std::string lines;
    for (const std::string& entry : entries) lines += entry + "\n";
    return replaceFile(path, lines);
}

}  // namespace

Rc readMachineList(std::string_view name, std::vector<std::string>& entries) {
    std::string text;
    const DWORD error = readWholeFile(fileOf(name), text);
    if (error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND) return {};
    if (error) return TransWin32Err(error);
    std::istringstream file(text);
    for (std::string line; std::getline(file, line);)
        if (!line.empty()) entries.push_back(line);
    return {};
}

std::vector<std::string> readMachineList(std::string_view name) {
    std::vector<std::string> entries;
    (void)readMachineList(name, entries);
    return entries;
}

Rc addToMachineList(std::string_view name, const std::string& entry) {
    return change(name, [&](std::vector<std::string>& entries) {
        if (std::ranges::find(entries, entry) != entries.end()) return false;
        entries.push_back(entry);
        return true;
    });
}

Rc removeFromMachineList(std::string_view name, const std::string& entry) {
    return change(name, [&](std::vector<std::string>& entries) { return std::erase(entries, entry) > 0; });
}

}  // namespace zar
