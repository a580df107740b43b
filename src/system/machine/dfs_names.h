// Names in a distributed file system: "\\server\root" and the links below it stand for
// shared folders elsewhere.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "object/file_spec.h"

namespace zar {

bool IsMSDfsRoot(std::u16string_view server, std::u16string_view share);
bool isDfsEntry(std::u16string_view path);  // a root or a link

struct DfsName {
    std::u16string name;  // "root" or "root\link"
    DfsForm form = DfsForm::none;
};
// What this computer hosts, each root before its links.
std::vector<DfsName> QueryMSDfs();

}  // namespace zar
