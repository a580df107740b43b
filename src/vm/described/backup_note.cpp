#include "vm/described/backup_note.h"

#include <filesystem>

#include "base/codes.h"
#include "base/current.h"
#include "base/text/format.h"
#include "base/win32_rc.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/texts.h"
#include "vm/described/wmi_util.h"
#include "vm/model/machine_folder.h"

namespace zar {
namespace {

// Identifiers come from names of files that others have made.
std::string fileOf(std::u16string_view machineId, std::u16string_view name) {
    const Machine* const machine = current<Machine>();
    VhdxGuid id;
    if (!machine || !id.Parse(machineId)) return {};
    return machine->file("machines/" + toUtf8(id.bracedText() + machineFileName(name)));
}

}  // namespace

std::optional<BackupNote> readBackupNote(std::u16string_view machineId, std::u16string_view name) {
    const std::string path = fileOf(machineId, name);
    std::string text;
    if (path.empty() || readWholeFile(path, text)) return {};
    const TextPart part = readText(text, {}).front();
    BackupNote note;
    if (psConvertUTCTimeStringToGMT(toUtf16(part.get("backup")), note.time).failed()) return {};
    for (const std::string_view word : {"last", "file"})
        for (const std::string& value : part.all(word)) {
            NotedFile file;
            const std::size_t space = value.find(' ');
            if (space == value.npos || !file.data.Parse(std::string_view(value).substr(0, space))) return {};
            file.path = toUtf16(std::string_view(value).substr(space + 1));
            file.isLast = word == "last";
            note.files.push_back(std::move(file));
        }
    return note;
}

Rc writeBackupNote(std::u16string_view machineId, std::u16string_view name, const BackupNote& note) {
    const std::string path = fileOf(machineId, name);
    if (path.empty()) return rc::invalidParameter;
    std::error_code ignored;  // writing tells
    std::filesystem::create_directories(std::filesystem::path(path).parent_path(), ignored);
    std::string text = "backup " + toUtf8(managementTime(note.time)) + "\n";
    for (const NotedFile& file : note.files)
        text += formatNarrow("%s %s %s\n", file.isLast ? "last" : "file", file.data.bracedText(), file.path);
    const DWORD error = replaceFile(path, text);
    return error ? TransWin32RC(error, u"writeBackupNote()") : Rc();
}

}  // namespace zar
