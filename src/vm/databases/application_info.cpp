/*
 * Turns the XML document on a machine's databases into a tree of server instances, databases and
 * files, and looks up the files of one database in it. Reading goes down one level at a time, each
 * reader handing the matching child elements to the next. Both spellings of the element names are
 * accepted at every level below the root.
 */
#include "vm/databases/application_info.h"

#include <algorithm>

#include "base/codes.h"
#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/xml.h"

namespace zar {
namespace {

// Only the first child of this name counts. A missing child and an empty one both give an empty
// string.
std::string textIn(const XmlElement& element, std::string_view name) {
    const auto child = std::ranges::find(element.elements, name, &XmlElement::name);
    return child == element.elements.end() ? std::string() : child->content;
}
std::string wordIn(const XmlElement& element, std::string_view name) {
    const std::string text = textIn(element, name);
    // Text of nothing but blanks gives npos, which min turns into the size, so that substr returns
    // an empty word instead of throwing. For " 3 " begin is 1 and the next blank is at 2, which
    // leaves "3".
    const std::size_t begin = std::min(text.find_first_not_of(" \t\r\n"), text.size());
    return text.substr(begin, text.find_first_of(" \t\r\n", begin) - begin);
}

// Older documents have "SQL" in place of "APP"; those come first.
template <class Take>
void forEachChild(const XmlElement& element, std::string_view rest, Take take) {
    // Names are compared whole, so asking for "DB" finds "SQLDB" but not "SQLDB_PATH".
    for (const std::string_view kind : {"SQL", "APP"})
        for (const XmlElement& child : element.elements)
            if (child.name == std::string(kind).append(rest)) take(child);
}

VmDatabaseFile readFile(const XmlElement& element) {
    // Paths may contain blanks and are kept as they stand; the two numbers are cut down to one
    // word, since they are later compared and joined as text.
    return {textIn(element, "path"), wordIn(element, "dId"), wordIn(element, "pId"),
            textIn(element, "mountPoint")};
}

VmDatabase readDatabase(const XmlElement& element) {
    VmDatabase database{textIn(element, "name"), {}};
    forEachChild(element, "DB_PATH", [&](const XmlElement& one) { database.files.push_back(readFile(one)); });
    return database;
}

VmServerInstance readServer(const XmlElement& element) {
    VmServerInstance server{textIn(element, "name"), {}};
    forEachChild(element, "DB",
                 [&](const XmlElement& one) { server.databases.push_back(readDatabase(one)); });
    return server;
}

}  // namespace

Rc vmAppParseVMInfo(std::u16string_view path, VmApplicationInfo& info) {
    const LinuxPath file(path);
    std::string text;
    if (file.error() || readWholeFile(std::string(file.view()), text) != 0) return rc::notFound;
    const std::optional<XmlElement> document = readXml(text);
    // Until here info is untouched, so a failure leaves the caller's contents as they were.
    if (!document || document->name != "VMname") return rc::invalidParameter;
    info = {wordIn(*document, "name"), {}};
    forEachChild(*document, "ServerInstance",
                 [&](const XmlElement& one) { info.servers.push_back(readServer(one)); });
    return {};
}

std::vector<VmDatabaseFile> vmAppGetDatabaseFiles(const VmApplicationInfo& info, std::string_view server,
                                                  std::string_view database) {
    // Names have to match exactly, including case. Files of several entries with the same names
    // are put together, and an unknown name gives an empty list.
    std::vector<VmDatabaseFile> files;
    for (const VmServerInstance& instance : info.servers)
        for (const VmDatabase& one : instance.databases)
            if (instance.name == server && one.name == database)
                files.insert(files.end(), one.files.begin(), one.files.end());
    return files;
}

}  // namespace zar
