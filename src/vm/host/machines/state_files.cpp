/*
 * Keeps lists and notes as text files below the state folder, one entry to a line, with a
 * subfolder for each uuid. Changing a list means reading it whole, adding to it and writing it
 * whole again, so a failed read must not pass for an empty list.
 */
#include "vm/host/machines/state_files.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "base/codes.h"
#include "platform/machine.h"
#include "vm/host/libvirt/libvirt.h"
#include "vm/host/services.h"

namespace zar {

Rc replaceStateFile(const std::string& file, const std::string& text) {
    return replaceFile(file, text, 0600) == 0 ? Rc() : failure(rc::writeFailed, file + " can't be written");
}

std::vector<std::string> linesOf(const std::string& file, bool* isUnread) {
    std::ifstream text(file);
    std::error_code error;
    // A file that doesn't exist counts as read and empty; one that exists but won't open, or can't
    // be looked up, is unread.
    if (isUnread) *isUnread = !text && (std::filesystem::exists(file, error) || error);
    std::vector<std::string> lines;
    for (std::string line; std::getline(text, line);) lines.push_back(line);
    return lines;
}
Rc replaceLines(const std::string& file, const std::vector<std::string>& lines) {
    std::string text;
    // {"a", "b"} becomes "a\nb\n", which linesOf splits into the same two.
    for (const std::string& line : lines) text += line + '\n';
    return replaceStateFile(file, text);
}

std::vector<std::string> knownFolders(bool* isUnread) {
    return linesOf(stateFolder() + "/folders", isUnread);
}
void rememberFolder(const std::string& folder) {
    bool isUnread = false;
    std::vector<std::string> folders = knownFolders(&isUnread);
    if (isUnread) return;  // the others would be forgotten
    // A line break would split the name into two entries.
    if (folder.find('\n') != folder.npos || std::ranges::find(folders, folder) != folders.end()) return;
    folders.push_back(folder);
    (void)replaceLines(stateFolder() + "/folders", folders);
}

std::string stateFile(const std::string& uuid, const std::string& name) {
    const std::string home = stateFolder();
    // Otherwise the path would begin at the root of the file system.
    if (home.empty()) return "";
    std::error_code error;
    std::filesystem::create_directories(home + '/' + uuid, error);
    return home + '/' + uuid + '/' + name;
}

}  // namespace zar
