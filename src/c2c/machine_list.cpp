#include "c2c/machine_list.h"

#include <algorithm>
#include <fstream>

#include "base/file_replacement.h"
#include "platform/home.h"
#include "platform/path_map.h"

namespace zar {
namespace {

std::string fileOf(std::string_view name) {
    return homeDirectory() + "/machine/" + std::string(name);
}

Rc write(std::string_view name, const std::vector<std::string>& entries) {
    std::string lines;
    for (const std::string& entry : entries) lines += entry + "\n";
    return replaceFile(windowsPathOf(fileOf(name)), lines);
}

}  // namespace

std::vector<std::string> readMachineList(std::string_view name) {
    std::vector<std::string> entries;
    std::ifstream file(fileOf(name));
    for (std::string line; std::getline(file, line);)
        if (!line.empty()) entries.push_back(line);
    return entries;
}

Rc addToMachineList(std::string_view name, const std::string& entry) {
    std::vector<std::string> entries = readMachineList(name);
    if (std::ranges::find(entries, entry) != entries.end()) return {};
    entries.push_back(entry);
    return write(name, entries);
}

Rc removeFromMachineList(std::string_view name, const std::string& entry) {
    std::vector<std::string> entries = readMachineList(name);
    return std::erase(entries, entry) > 0 ? write(name, entries) : rc::success;
}

}  // namespace zar
