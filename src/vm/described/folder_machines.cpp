#include "vm/described/folder_machines.h"

#include <algorithm>

#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/win32_rc.h"
#include "disks/vhdx/disk_chain.h"
#include "filedata/codes.h"
#include "platform/errors.h"
#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/texts.h"
#include "platform/text/text.h"
#include "platform/text/xml.h"
#include "reduction/digest.h"
#include "settings/client_options.h"
#include "vm/described/codes.h"
#include "vm/model/machine_folder.h"

namespace zar {
namespace {

constexpr std::u16string_view diskFolder = u"Virtual Hard Disks", configurationFolder = u"Virtual Machines";
constexpr std::string_view ours = "zarmachine";  // the root of our configurations
constexpr std::size_t longestConfiguration = 1 << 20;

bool hasEnding(std::u16string_view name, std::u16string_view ending) {
    return name.size() > ending.size() && StriCmp(name.substr(name.size() - ending.size()), ending) == 0;
}
bool isDisk(std::u16string_view name) {
    return hasEnding(name, u".vhdx") || hasEnding(name, u".avhdx");
}
bool isOlderDisk(std::u16string_view name) {
    return hasEnding(name, u".vhd") || hasEnding(name, u".avhd");
}

std::u16string joined(std::u16string_view folder, std::u16string_view name) {
    return formatText(u"%s\\%s", folder, name);
}

constexpr int mostLevels = 8;

// Names of the folder, in their order; a folder that is missing has none.
std::vector<std::u16string> namesIn(const std::u16string& folder, bool folders, Rc* unread = nullptr) {
    std::vector<std::u16string> names;
    DirectoryReader reader;
    const DWORD error = reader.open(folder);
    if (error == ERROR_TOO_MANY_OPEN_FILES && unread) *unread = TransWin32Err(error);
    if (error) return names;
    for (DirectoryEntry entry; reader.next(entry);)
        if (((entry.attributes & FILE_ATTRIBUTE_DIRECTORY) != 0) == folders) names.push_back(entry.name);
    std::ranges::sort(names);
    return names;
}

DWORD tryToRead(const std::u16string& folder) {
    DirectoryReader reader;
    DWORD error = reader.open(folder);
    for (DirectoryEntry entry; error == 0 && reader.next(entry);) continue;
    return error ? error : reader.error();
}

std::u16string subfolder(const std::vector<std::u16string>& names, const std::u16string& folder,
                         std::u16string_view wanted) {
    const auto exact = std::ranges::find(names, wanted);
    const auto found = exact != names.end() ? exact : std::ranges::find_if(names, [&](const auto& name) {
        return StriCmp(name, wanted) == 0;
    });
    return found == names.end() ? std::u16string() : joined(folder, *found);
}

// All disks in a machine's folder, but those of other machines that lie there.
void findDisks(const std::u16string& folder, int level, std::vector<std::u16string>& disks,
               std::vector<std::u16string>& older, Rc* unread) {
    const std::vector<std::u16string> folders = namesIn(folder, true, unread);
    if (level > 0 && !subfolder(folders, folder, configurationFolder).empty()) return;
    for (const std::u16string& name : namesIn(folder, false, unread))
        if (isDisk(name))
            disks.push_back(joined(folder, name));
        else if (isOlderDisk(name))
            older.push_back(joined(folder, name));
    if (level == mostLevels) return;
    for (const std::u16string& name : folders)
        if (!name.starts_with(unfinishedMachine))
            findDisks(joined(folder, name), level + 1, disks, older, unread);
}

// Those that no other one is on top of. One that can't be read stays: its machine is named with the reason.
std::vector<std::u16string> withoutParents(std::vector<std::u16string> files) {
    if (files.size() < 2) return files;
    std::vector<std::u16string> parents;
    for (const std::u16string& path : files) {
        VhdxFile file, parent;
        if (file.open(path).ok() && file.facts().hasParent && openParent(file, parent).ok())
            parents.push_back(parent.path());
    }
    std::erase_if(files, [&](const auto& path) { return std::ranges::find(parents, path) != parents.end(); });
    return files;
}

// On which all that the file holds began; empty when it can't be read.
std::u16string baseOf(const std::u16string& path) {
    DiskChain chain;
    return chain.open(path).ok() ? chain.files().back()->path() : std::u16string();
}

// Where several checkpoints lie on one disk the machine writes to the one that its configuration names.
void leaveOtherBranches(std::vector<std::u16string>& disks, const std::vector<std::u16string>& named) {
    const auto isNamed = [&](const std::u16string& path) {
        return std::ranges::find(named, path) != named.end();
    };
    if (disks.size() < 2 || std::ranges::none_of(disks, isNamed)) return;
    std::vector<std::u16string> bases;
    for (const std::u16string& path : disks)
        if (isNamed(path)) bases.push_back(baseOf(path));
    std::erase_if(disks, [&](const std::u16string& path) {
        return !isNamed(path) && std::ranges::find(bases, baseOf(path)) != bases.end();
    });
}

// Of a machine whose configuration does not tell: the same as long as it lies there.
std::u16string identifierOf(std::u16string_view folder) {
    const std::string text = typedPathOf(folder);
    Sha1Value digest{};
    static_cast<void>(digestOf(DigestType::sha1,
                               {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}, digest));
    ByteReader reader(digest);
    const std::u16string id = VhdxGuid::read(reader).bracedText();
    return id.substr(1, id.size() - 2);
}

// Empty for one that can't be read, and for another host's.
std::string ownConfiguration(const std::u16string& path) {
    FileView view;
    if (!hasEnding(path, u".xml") || psFileMap(view, path).failed() ||
        view.bytes().size() > longestConfiguration)
        return {};
    std::string text(reinterpret_cast<const char*>(view.bytes().data()), view.bytes().size());
    const std::optional<XmlElement> root = readXml(text);
    return root && root->name == ours ? text : std::string();
}

void findConfiguration(const std::u16string& folder, FolderMachine& machine) {
    for (const std::u16string& name : namesIn(folder, false)) {
        const std::u16string id = name.substr(0, name.rfind(u'.'));
        VhdxGuid guid;
        if ((!hasEnding(name, u".xml") && !hasEnding(name, u".vmcx")) || !guid.Parse(id)) continue;
        machine.id = id;
        machine.configuration = joined(folder, name);
        readConfiguration(ownConfiguration(machine.configuration), machine);
        return;
    }
}

}  // namespace

std::u16string nameOfMachineIn(std::u16string_view folder) {
    const std::string typed = typedPathOf(folder);
    return toUtf16(typed.substr(typed.rfind('/') + 1));
}

std::u16string folderNameOf(std::u16string_view machine) {
    constexpr std::size_t longest = 230;  // a longer name lies beside it for a while
    const std::string typed = toUtf8(machine);
    const bool isLinked = typed.find('/') != typed.npos || typed == "." || typed == "..",
               isOurs = machine.starts_with(unfinishedMachine) || machine.ends_with(u"%old") ||
                        machine.ends_with(u"%turn");
    if (typed.empty() || typed.size() > longest || isLinked || isOurs) return machineFileName(machine);
    const std::u16string path = windowsPathOf('/' + typed);
    return path.substr(path.rfind(u'\\') + 1);
}

std::u16string folderForMachines(const clientOptions& options) {
    const std::string typed = toUtf8(options.targetPath.empty() ? options.datastore : options.targetPath);
    return !options.targetPath.empty() || typed.starts_with('/') ? windowsPathOf(typed) : std::u16string();
}

bool readFolderMachine(const std::u16string& folder, FolderMachine& machine, Rc* unread) {
    const std::vector<std::u16string> folders = namesIn(folder, true, unread);
    std::vector<std::u16string> disks, older;
    findDisks(folder, 0, disks, older, unread);
    if (disks.empty() && older.empty()) return false;
    machine.folder = folder;
    machine.name = nameOfMachineIn(folder);
    if (const std::u16string place = subfolder(folders, folder, configurationFolder); !place.empty())
        findConfiguration(place, machine);
    if (machine.id.empty()) machine.id = identifierOf(folder);
    disks = withoutParents(std::move(disks));
    leaveOtherBranches(disks, machine.disks);
    disks.insert(disks.end(), older.begin(), older.end());
    // Disks that our configuration names and nobody finds are told of as missing.
    std::erase_if(machine.disks, [](const std::u16string& path) { return !spelledHere(path).empty(); });
    machine.disks.insert(machine.disks.end(), disks.begin(), disks.end());
    return true;
}

std::vector<std::u16string> machineFolders() {
    std::vector<std::u16string> folders;
    for (const std::string& text : textsOf("host"))
        for (const std::string& folder : readText(text, {}).front().all("machines"))
            folders.push_back(windowsPathOf(folder));
    return folders;
}

bool haveFolderMachines() {
    return !textsOf("host").empty();
}

std::vector<FolderMachine> readFolderMachines(Rc* unread) {
    std::vector<FolderMachine> all;
    for (const std::u16string& folder : machineFolders())
        for (const std::u16string& name : namesIn(folder, true, unread))
            if (FolderMachine machine; !name.starts_with(unfinishedMachine) &&
                                       readFolderMachine(joined(folder, name), machine, unread))
                all.push_back(std::move(machine));
    std::ranges::stable_sort(all, {}, &FolderMachine::name);
    return all;
}

std::vector<UnreadFolder> unreadMachineFolders() {
    std::vector<UnreadFolder> unread;
    for (const std::u16string& folder : machineFolders())
        if (const DWORD error = tryToRead(folder)) unread.push_back({folder, psGetErrorText(error)});
    return unread;
}

std::vector<UnreadMachine> unreadMachines() {
    std::vector<UnreadMachine> unread;
    for (const std::u16string& folder : machineFolders()) {
        for (const std::u16string& name : namesIn(folder, true)) {
            if (name.starts_with(unfinishedMachine)) continue;
            const std::u16string machine = joined(folder, name);
            const std::u16string disks = subfolder(namesIn(machine, true), machine, diskFolder);
            if (const DWORD error = tryToRead(disks.empty() ? machine : disks))
                unread.push_back({machine, TransWin32RC(error, u"unreadMachines()")});
            else if (disks.empty() && !subfolder(namesIn(machine, false), machine, diskFolder).empty())
                unread.push_back({machine, rc::behindLink});
        }
        for (const std::u16string& name : namesIn(folder, false))
            if (FolderMachine machine; readFolderMachine(joined(folder, name), machine))
                unread.push_back({machine.folder, rc::behindLink});
    }
    return unread;
}

std::string configurationText(const FolderMachine& machine) {
    XmlElement root{std::string(ours)};
    root.set("name", machine.name);
    root.set("memory", std::to_string(machine.memory));
    root.set("processors", std::to_string(machine.processors));
    if (machine.reservation) root.set("reservation", std::to_string(machine.reservation));
    if (machine.limit) root.set("limit", std::to_string(machine.limit));
    if (!machine.isIncremental) root.set("incremental", "no");
    const std::u16string begin = machine.folder + u'\\';
    for (const std::u16string& disk : machine.disks)
        root.add("disk").set("file", disk.starts_with(begin) ? u"..\\" + disk.substr(begin.size()) : disk);
    return root.text();
}

Rc writeConfiguration(const FolderMachine& machine) {
    if (machine.configuration.empty()) {
        FolderMachine named = machine;
        named.configuration = formatText(u"%s\\%s\\%s.xml", machine.folder, configurationFolder, machine.id);
        return writeConfiguration(named);
    }
    const bool isNew = !psFileExists(machine.configuration);
    if (!isNew && ownConfiguration(machine.configuration).empty()) return rc::otherPlatform;
    if (isNew)
        if (const Rc rc = utBuildPath(machine.configuration.substr(0, machine.configuration.rfind(u'\\')));
            rc.failed())
            return rc;
    return replaceFile(machine.configuration, configurationText(machine));
}

void readConfiguration(std::string_view text, FolderMachine& machine) {
    const std::optional<XmlElement> root = readXml(text);
    if (!root || root->name != ours) return;
    const auto number = [&](std::string_view name) { return StrToUI64(root->get(name)); };
    machine.memory = number("memory");
    machine.processors = number("processors");
    machine.reservation = number("reservation");
    machine.limit = number("limit");
    machine.isIncremental = root->get("incremental") != "no";
    for (const XmlElement& disk : root->elements)
        if (disk.name == "disk")
            machine.disks.push_back(pathBeside(machine.configuration, disk.getWide("file")));
}

}  // namespace zar
