#include "vm/restore/restore_destination.h"

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "settings/client_options.h"
#include "vm/model/machine_folder.h"

namespace zar {

Rc vmGetRestoreDestination(const clientOptions& options, std::u16string_view vmName, std::u16string& destPath,
                           bool withoutDate) {
    if (vmName.starts_with(u'\\')) vmName.remove_prefix(1);
    std::u16string folder = destPath.empty() ? options.vmBackDir : destPath;
    if (folder.ends_with(u'\\')) folder.pop_back();
    if (vmName.empty() || folder.empty()) return rc::invalidParameter;
    destPath = folder + u"\\fullvm\\" + machineFileName(vmName) + u'\\';
    if (withoutDate) return {};
    const dsDate now = dateGetCurrent();
    destPath += formatText(u"RESTORE_DATE_%02u_%02u_%02u[%02u-%02u-%02u]\\", now.year(), now.month, now.day,
                           now.hour, now.minute, now.second);
    return {};
}

}  // namespace zar
