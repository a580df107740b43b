/*
 * Makes a copy of a request that carries the folders whose names have changed since they were
 * read, or gives null when there are none.
 */
#include "backup/walk/second_look.h"

#include <utility>

#include "base/files/long_path.h"
#include "object/file_names.h"

namespace zar {

std::shared_ptr<baSpec> lookAgainAt(const funcSpecPtr& request, FoldersRead::Which which, bool isFirst) {
    fileSpec_t folder = request->request.fileSpec;
    folder.ll = SharedText();
    // Has to come before takeChanged(), or what changes while the folders are compared would be
    // taken for seen.
    const std::uint64_t since = request->read.beginLook();
    std::vector<std::u16string> changed = request->read.takeChanged(which, [&](const std::u16string& path) {
        folder.hl = path;
        DWORD error = 0;
        return Folder::open(w32AddLongPathPrefix(fmGetPathName(folder)), Folder::Links::trusted, error);
    });
    if (changed.empty()) return nullptr;
    auto again = std::make_shared<baSpec>(request->request);
    again->extras.get<SecondLook>() = {request, std::move(changed), since, isFirst};
    again->fsStats = nullptr;  // it has been counted
    again->diskCacheMethod = false;
    return again;
}

}  // namespace zar
