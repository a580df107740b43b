#include "backup/transactions/unread_files.h"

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

void UnreadFiles::add(const attrib_t& file) {
    const std::lock_guard lock(mutex_);
    if (!objectType::isDirectory(file.type)) seen_.insert(looksOf(file));
}

bool UnreadFiles::keep(const fileSpec_t& gone, const attrib_t& attrib) {
    const std::lock_guard lock(mutex_);
    if (seen_.empty()) return false;
    const bool keeps = objectType::isDirectory(attrib.type)
                           ? gone.fsID == kept_.fsID && isWithin(kept_.hl, gone.hl.str().append(gone.ll))
                           : seen_.contains(looksOf(attrib));
    if (keeps) kept_ = gone;
    return keeps;
}

}  // namespace zar
