#include "filedata/restore_run.h"

#include "platform/links.h"

namespace zar {
namespace {

// "C:\", or "\\host\share\" of such a name.
std::u16string_view volumeOf(std::u16string_view name) {
    std::size_t end = name.find(u'\\');
    if (name.starts_with(u"\\\\"))
        for (int component = 0; component < 2 && end != name.npos; ++component)
            end = name.find(u'\\', component == 0 ? 2 : end + 1);
    return name.substr(0, end == name.npos ? end : end + 1);
}

}  // namespace

bool RestoreRun::mayWrite(std::u16string_view name) {
    const std::u16string_view directory = name.substr(0, name.rfind(u'\\'));
    const std::lock_guard guard(mutex_);
    if (!safeDirectory_.empty() && directory == safeDirectory_) return true;
    std::u16string_view base = destination_.empty() ? volumeOf(name) : destination_;
    if (name == base.substr(0, base.find_last_not_of(u'\\') + 1)) return true;  // the destination itself
    if (!staysBelow(base, name)) return false;
    safeDirectory_ = directory;
    return true;
}

void RestoreRun::linkMade() {
    const std::lock_guard guard(mutex_);
    safeDirectory_.clear();
}

std::optional<std::u16string> RestoreRun::noteLinked(const std::u16string& name,
                                                     std::span<const std::u16string> otherNames) {
    const std::lock_guard guard(mutex_);
    for (const std::u16string& other : otherNames)
        if (other != name && firstNames_.contains(other)) return other;
    firstNames_.insert(name);
    return std::nullopt;
}

}  // namespace zar
