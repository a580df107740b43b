#include "backup/transactions/unread_files.h"

#include <algorithm>
#include <optional>
#include <string>

#include "base/text/dates.h"
#include "base/text/name_tests.h"

namespace zar {
namespace {

std::pair<std::uint64_t, std::uint64_t> looksOf(const attrib_t& file) {
    const std::optional<dsDate> written = fioGetAttribDate(file, AttribTime::lastWrite, true);
    return {file.fileSize, static_cast<std::uint64_t>(written ? dateToTime(*written) : 0)};
}

}  // namespace

void UnreadFiles::add(const attrib_t& object) {
    const std::lock_guard lock(mutex_);
    if (objectType::isDirectory(object.type))
        folders_.insert(object.dep.ftLastWriteTime);
    else
        seen_.insert(looksOf(object));
}

void UnreadFiles::goes(const fileSpec_t& folder, const attrib_t& attrib) {
    const std::lock_guard lock(mutex_);
    gone_.push_back({folder.fsID, folder.hl.str().append(folder.ll), attrib.dep.ftLastWriteTime});
}

bool UnreadFiles::keep(const fileSpec_t& gone, const attrib_t& attrib) {
    const std::lock_guard lock(mutex_);
    if (seen_.empty() && folders_.empty()) return false;
    std::erase_if(gone_, [&](const Folder& folder) { return !folders_.contains(folder.written); });
    const std::u16string path = gone.hl.str().append(gone.ll);
    const bool keeps =
        std::ranges::any_of(
            gone_,
            [&](const Folder& folder) { return folder.fsID == gone.fsID && isWithin(path, folder.path); }) ||
        (objectType::isDirectory(attrib.type) ? gone.fsID == kept_.fsID && isWithin(kept_.hl, path)
                                              : seen_.contains(looksOf(attrib)));
    if (keeps) kept_ = gone;
    return keeps;
}

}  // namespace zar
