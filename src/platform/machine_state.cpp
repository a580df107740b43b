/*
 * Turns the texts that describe the machine's state into StateObjects, lists their files as
 * Windows paths and runs their shell commands. machineState() reads the texts and drops those that
 * don't apply here; each later call looks its line up in the text the object holds and tests the
 * disk anew. Files come from the object's own text and from the components of the writer it names.
 * Commands pass through runFor, which adds what every line may count on: ROOT and here().
 */
#include "platform/machine_state.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/commands.h"
#include "platform/snapshots/disk_texts.h"
#include "platform/snapshots/writer.h"
#include "platform/text/text.h"
#include "platform/volumes/remount.h"

namespace zar {
namespace {

// Where drive C: lies; empty for the usual place.
std::string systemRoot() {
    // Without its trailing slashes the root can stand before an absolute path: "/" becomes "", and
    // "" + "/etc/apt" stays "/etc/apt".
    const LinuxPath root(u"C:\\");
    std::string path(root.view());
    while (path.ends_with('/')) path.pop_back();
    return path;
}

// A program of the system that is described, which may not be the one that runs.
constexpr std::string_view here = R"(here() { if [ -n "$ROOT" ]; then chroot "$ROOT" "$@"; else "$@"; fi; }
)";

// What an object says is written anew each time. Its times stand for what is in it, so that nothing is
// backed up again that says the same.
constexpr std::string_view settle = R"text(rmdir "$TO" 2>/dev/null && exit
find "$TO" -type f | while read -r file; do
    sum=$(cksum <"$file")
    touch -d "@$((${sum%% *} % 1000000000 + 500000000))" "$file"
done
find "$TO" -depth -type d -exec touch -d @500000000 {} +)text";

// A text without the wanted line is no failure: the answer is 0, no shell starts and `said` stays
// as it was. The definition of here() must come before the line that calls it.
DWORD runFor(std::string_view line, std::vector<NamedText> variables, std::string& said) {
    if (line.empty()) return 0;
    variables.push_back({"ROOT", systemRoot()});
    const std::string whole = std::string(here) + std::string(line);
    return runCommand({.line = whole, .variables = std::move(variables)}, said);
}

// What it names and this machine has not got.
std::vector<std::string> goneFilesOf(const Component& component) {
    std::vector<std::string> files = component.text.all("files");
    // access() follows links, so a link whose target is missing counts as gone.
    std::erase_if(files, [](const std::string& file) { return access(file.c_str(), F_OK) == 0; });
    return files;
}

// `unknown`: why some could not be told.
std::vector<Component> componentsOf(std::string_view writerName, DWORD* unknown = nullptr) {
    // The first writer of that name answers. Its components are asked for before its error, which
    // tells how that went. With no such writer the list is empty and `unknown` is not touched, so
    // callers set it to 0 first.
    for (const std::unique_ptr<Writer>& writer : machineWriters()) {
        if (writer->name() != writerName) continue;
        std::vector<Component> components = writer->components({});
        if (unknown) *unknown = writer->error();
        return components;
    }
    return {};
}

// Those that exist, or those that don't.
void addThose(const std::vector<std::string>& files, const std::string& root,
              std::vector<std::u16string>& found, bool areThere = true) {
    for (const std::string& file : files) {
        // A writer's own places need not lie below the root.
        const std::string path = file.starts_with(root) ? file : root + file;
        // With the root "/srv/c", "/etc/apt" is looked for as "/srv/c/etc/apt". With an empty root
        // each path starts with it and is taken as it stands.
        if ((access(path.c_str(), F_OK) == 0) != areThere) continue;
        // A path that has no Windows name is left out.
        if (std::u16string name = pathMap().toWindows(path); !name.empty()) found.push_back(std::move(name));
    }
}

std::string linuxPath(std::u16string_view path) {
    return path.empty() ? std::string() : std::string(LinuxPath(path).view());
}

}  // namespace

std::u16string StateObject::keyword() const {
    return toUtf16(text_.get("object"));
}

std::u16string StateObject::title() const {
    return toUtf16(text_.get("title"));
}

// `needs` is looked for below the root of the described system; an object that needs nothing is
// here.
bool StateObject::isHere() const {
    const std::string needs(text_.get("needs"));
    return needs.empty() || access((systemRoot() + needs).c_str(), F_OK) == 0;
}

std::vector<std::u16string> StateObject::ownFiles() const {
    std::vector<std::u16string> found;
    addThose(text_.all("files"), systemRoot(), found);
    return found;
}

// The object's own files come first, then those of the writer's components. If the writer fails,
// what could be told is still returned, and only `unknown` shows that the list may lack something.
std::vector<std::u16string> StateObject::files(DWORD* unknown) const {
    std::vector<std::u16string> found = ownFiles();
    if (const std::string_view writer = text_.get("writer"); !writer.empty())
        for (const Component& component : componentsOf(writer, unknown))
            addThose(component.files, systemRoot(), found);
    return found;
}

std::vector<std::u16string> StateObject::goneFiles() const {
    std::vector<std::u16string> found;
    addThose(text_.all("files"), systemRoot(), found, false);
    if (const std::string_view writer = text_.get("writer"); !writer.empty())
        for (const Component& component : componentsOf(writer))
            addThose(goneFilesOf(component), systemRoot(), found, false);
    return found;
}

DWORD StateObject::exportTo(std::u16string_view directory, std::string& said) const {
    const std::string to = linuxPath(directory);
    if (const DWORD error = runFor(text_.get("export"), {{"TO", to}}, said)) return error;
    // A writer may have something to say that is in no file.
    const std::string_view writer = text_.get("writer");
    DWORD unknown = 0;
    const std::vector<Component> components =
        writer.empty() ? std::vector<Component>() : componentsOf(writer, &unknown);
    // Stops before any copy: an export that silently lacks components would pass for a whole one.
    if (unknown) return unknown;
    for (const Component& component : components) {
        // A component with files is saved through files(); only one without needs its copy
        // command, which gets a folder of its own name below TO.
        if (!component.files.empty()) continue;
        if (const DWORD error = runFor(component.text.get("copy"), {{"TO", to + "/" + component.name}}, said))
            return error;
    }
    // Has to come last, as it dates what the commands before it wrote. A checksum of 4294967295
    // gives the time 794967295, the remainder 294967295 plus 500000000. A directory that stayed
    // empty is removed instead.
    return runFor(settle, {{"TO", to}}, said);
}

DWORD StateObject::run(std::string_view command, std::u16string_view from, std::u16string_view exported,
                       std::string& said) const {
    // The test for an empty line comes first: with the trap in front, a missing command would no
    // longer be empty, and runFor would start a shell for nothing.
    std::string line(text_.get(command));
    // A change that has begun comes to its end. What is started would never hear these signals either.
    if (!line.empty() && command != "start") line.insert(0, "trap '' INT HUP TERM\n");
    return runFor(line, {{"FROM", linuxPath(from)}, {"SAID", linuxPath(exported)}}, said);
}

DWORD StateObject::rebuild(const Rebuild& what, RebuildStep step, std::string& said) const {
    // Indexed by RebuildStep, so the words must keep the order of that enum.
    constexpr const char* words[] = {"list", "check", "make"};
    // Asked at every step, not just before writing, so that a disk in use is refused as early as
    // at `list`.
    if (isInUse(what.device)) {
        said = what.device +
               " is in use, and 'lsblk' shows by what: something on it is mounted ('umount' ends that), "
               "swapped to ('swapoff') or belongs to an active volume group ('vgchange -an').\n";
        return ERROR_BUSY;
    }
    return runFor(text_.get("rebuild"),
                  {{"STEP", words[static_cast<std::size_t>(step)]},
                   {"DISK", toUtf8(what.disk)},
                   {"DEVICE", what.device},
                   {"PLACE", linuxPath(what.place)},
                   {"SAID", linuxPath(what.exported)},
                   {"MAP", linuxPath(what.map)},
                   {"AFTER", what.afterRoot ? "root" : ""},
                   {"NEXT", what.next}},
                  said);
}

std::string disksNow(std::string& lacking) {
    std::string said;
    // On failure the output is the complaint: it moves to `lacking`, and the answer is empty. On
    // success `lacking` keeps what it held.
    if (runFor(disksNowText, {}, said) != 0) lacking = std::exchange(said, {});
    return said;
}

DWORD firmwareEntries(std::u16string_view file, FirmwareEntries what, std::string& said) {
    return runFor(what == FirmwareEntries::save ? firmwareSave : firmwareRestore, {{"FILE", linuxPath(file)}},
                  said);
}

std::vector<std::u16string> goneFilesOfWriter(std::u16string_view writer, std::u16string_view path) {
    std::string wanted = toUtf8(path);
    std::ranges::replace(wanted, '\\', '/');
    std::vector<std::u16string> found;
    // The component "stock" with the path "shop" is found as "shop\stock", one without a path by
    // its name alone. Upper and lower case must agree.
    for (const Component& component : componentsOf(toUtf8(writer)))
        if ((component.path.empty() ? "" : component.path + "/") + component.name == wanted)
            for (const std::string& file : goneFilesOf(component)) found.push_back(pathMap().toWindows(file));
    return found;
}

std::vector<StateObject> machineState() {
    std::vector<StateObject> objects;
    for (const std::string& text : textsOf("object")) objects.emplace_back(readText(text, {}).front());
    // Only removes: the order of textsOf stays, and with it the order in which objects return.
    std::erase_if(objects, [](const StateObject& object) { return !object.isHere(); });
    return objects;
}

}  // namespace zar
