/*
 * Turns the XML that a guest wrote about its databases into plain records, and answers questions
 * about them. vmAppParseVMInfo loads the file and hands its text to vmAppReadVMInfo, which goes
 * down from servers to databases to files with the small readers of the unnamed namespace. Missing
 * elements become empty text or "0", so later checks just compare strings. The query functions
 * work on the finished records and change nothing in them.
 */
#include "vm/model/application_info.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "base/codes.h"
#include "base/files/files.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/digits.h"
#include "platform/text/xml.h"

namespace zar {
namespace {

std::string textIn(const XmlElement& element, std::string_view name) {
    const auto child = std::ranges::find(element.elements, name, &XmlElement::name);
    return child == element.elements.end() ? std::string() : child->content;
}
// Only the first word counts: "web and more" gives "web". For text of nothing but blanks the
// search finds npos; without the cap at the size, substr would throw instead of giving an empty
// string.
std::string wordIn(const XmlElement& element, std::string_view name) {
    const std::string text = textIn(element, name);
    const std::size_t begin = std::min(text.find_first_not_of(" \t\r\n"), text.size());
    return text.substr(begin, text.find_first_of(" \t\r\n", begin) - begin);
}

// Older documents have "SQL" in place of "APP"; those come first.
void forEachChild(const XmlElement& element, std::string_view rest, auto take) {
    for (const std::string_view kind : {"SQL", "APP"})
        for (const XmlElement& child : element.elements)
            if (child.name == std::string(kind).append(rest)) take(child);
}

// An empty state has to become "0", the value that vmAppGetProtectableDatabases asks for; left
// empty, it would keep the database off that list.
std::string orZero(std::string text) {
    return text.empty() ? "0" : std::move(text);
}

VmDatabaseFile readFile(const XmlElement& element) {
    return {.path = textIn(element, "path"),
            .disk = wordIn(element, "dId"),
            .partition = wordIn(element, "pId"),
            .volume = textIn(element, "mountPoint"),
            .logicalPath = textIn(element, "logicalPath"),
            .fileName = textIn(element, "fileName"),
            .size = orZero(textIn(element, "size")),
            .diskType = wordIn(element, "diskType"),
            .partStyle = wordIn(element, "partStyle"),
            .excludedDisk = orZero(textIn(element, "excludedDisk"))};
}

VmDatabase readDatabase(const XmlElement& element) {
    VmDatabase database{.name = textIn(element, "name"),
                        .size = wordIn(element, "size"),
                        .group = textIn(element, "group"),
                        .state = orZero(textIn(element, "state"))};
    forEachChild(element, "DB_PATH", [&](const XmlElement& one) { database.files.push_back(readFile(one)); });
    return database;
}

VmServerInstance readServer(const XmlElement& element) {
    VmServerInstance server{textIn(element, "name"), {}};
    forEachChild(element, "DB",
                 [&](const XmlElement& one) { server.databases.push_back(readDatabase(one)); });
    return server;
}

bool isExcluded(const VmDatabaseFile& file) {
    return leadingNumber<int>(file.excludedDisk) >= 1;
}

// For "Unknown" the root of the path stands in: "D:\data\f.mdf" has its first slash at 2, so three
// characters remain, "D:\". A path without a slash gives an empty string, since npos + 1 wraps to
// 0.
std::string volumeOf(const VmDatabaseFile& file) {
    return file.volume == "Unknown" ? file.path.substr(0, file.path.find_first_of("\\/") + 1) : file.volume;
}

constexpr std::uint64_t largest = 16 << 20;

}  // namespace

Rc vmAppParseVMInfo(std::u16string_view path, VmApplicationInfo& info) {
    const LinuxPath file(path);
    std::string text;
    std::uint64_t size = 0;
    // The size is asked first so that an oversized file isn't read into memory. If it can't be
    // told, the read below decides, and vmAppReadVMInfo checks the length again.
    if (psFileGetFileSize(path, size).ok() && size > largest) return rc::invalidParameter;
    if (file.error() || readWholeFile(std::string(file.view()), text) != 0) return rc::notFound;
    return vmAppReadVMInfo(text, info);
}

Rc vmAppReadVMInfo(std::string_view text, VmApplicationInfo& info) {
    if (text.size() > largest) return rc::invalidParameter;
    const std::optional<XmlElement> document = readXml(text);
    if (!document || document->name != "VMname") return rc::invalidParameter;
    // Nothing is written to info before the document has passed the checks above, so a refused one
    // leaves the caller's records as they were.
    info = {wordIn(*document, "name"), {}};
    forEachChild(*document, "ServerInstance",
                 [&](const XmlElement& one) { info.servers.push_back(readServer(one)); });
    return {};
}

// The pointers lead into server.databases and hold only while that vector stays unchanged. A
// database without files passes, since all_of is true of an empty list.
std::vector<const VmDatabase*> vmAppGetProtectableDatabases(const VmServerInstance& server) {
    std::vector<const VmDatabase*> found;
    for (const VmDatabase& database : server.databases) {
        const bool canAll = std::ranges::all_of(database.files, [](const VmDatabaseFile& file) {
            return file.diskType == "Basic" && file.partStyle == "MBR" && !isExcluded(file);
        });
        if (database.state == "0" && canAll) found.push_back(&database);
    }
    return found;
}

// A database gets one sentence at most. A state of 1 to 3 settles it before the files are looked
// at; otherwise the first file that matches gives the reason, and exclusion goes before the disk
// type.
std::vector<std::string> vmAppBuildDatabaseStatusText(const VmServerInstance& server) {
    constexpr std::pair<std::string_view, std::string_view> states[] = {
        {"1", "dismounted database "}, {"2", "unhealthy database "}, {"3", "database in unknown state "}};
    std::vector<std::string> texts;
    for (const VmDatabase& database : server.databases) {
        const auto state =
            std::ranges::find(states, database.state, &std::pair<std::string_view, std::string_view>::first);
        if (state != std::end(states)) {
            texts.push_back(std::string(state->second) + database.name);
            continue;
        }
        const auto file = std::ranges::find_if(database.files, [](const VmDatabaseFile& one) {
            return one.diskType == "Dynamic" || one.diskType == "Unknown" || one.partStyle == "GPT" ||
                   isExcluded(one);
        });
        if (file == database.files.end()) continue;
        texts.push_back("database " + database.name +
                        (isExcluded(*file) ? " on volume " + volumeOf(*file) + " is excluded by user"
                                           : " on " + file->diskType + " disk " + volumeOf(*file)));
    }
    return texts;
}

std::vector<VmDatabaseFile> vmAppGetDatabaseFiles(const VmApplicationInfo& info, std::string_view server,
                                                  std::string_view database) {
    // These are copies, so they outlive info. Without a match the list stays empty.
    std::vector<VmDatabaseFile> files;
    for (const VmServerInstance& instance : info.servers)
        for (const VmDatabase& one : instance.databases)
            if (instance.name == server && one.name == database)
                files.insert(files.end(), one.files.begin(), one.files.end());
    return files;
}

}  // namespace zar
