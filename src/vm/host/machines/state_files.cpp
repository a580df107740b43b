#include "vm/host/machines/state_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "base/codes.h"
#include "vm/host/libvirt/libvirt.h"
#include "vm/host/services.h"

namespace zar {
namespace {

bool writeAll(int file, const std::string& text) {
    for (std::size_t done = 0; done < text.size();) {
        const ssize_t count = ::write(file, text.data() + done, text.size() - done);
        if (count <= 0) return false;
        done += static_cast<std::size_t>(count);
    }
    return fsync(file) == 0;
}

}  // namespace

Rc replaceStateFile(const std::string& file, const std::string& text) {
    const std::string beside = file + ".new";
    const int handle = open(beside.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    const bool isWritten = handle >= 0 && writeAll(handle, text);
    const bool isClosed = handle < 0 || close(handle) == 0;
    if (isWritten && isClosed && std::rename(beside.c_str(), file.c_str()) == 0) return {};
    unlink(beside.c_str());
    return failure(rc::writeFailed, file + " can't be written");
}

std::vector<std::string> linesOf(const std::string& file, bool* isUnread) {
    std::ifstream text(file);
    std::error_code error;
    if (isUnread) *isUnread = !text && (std::filesystem::exists(file, error) || error);
    std::vector<std::string> lines;
    for (std::string line; std::getline(text, line);) lines.push_back(line);
    return lines;
}
Rc replaceLines(const std::string& file, const std::vector<std::string>& lines) {
    std::string text;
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
    if (folder.find('\n') != folder.npos || std::ranges::find(folders, folder) != folders.end()) return;
    folders.push_back(folder);
    (void)replaceLines(stateFolder() + "/folders", folders);
}

std::string stateFile(const std::string& uuid, const std::string& name) {
    const std::string home = stateFolder();
    if (home.empty()) return "";
    std::error_code error;
    std::filesystem::create_directories(home + '/' + uuid, error);
    return home + '/' + uuid + '/' + name;
}

}  // namespace zar
