#include "sysstate/recovery_session.h"

#include <algorithm>
#include <array>

#include "base/codes.h"
#include "base/files/config_lines.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "platform/registry/registry.h"
#include "platform/text/parts.h"

namespace zar {
namespace {

constexpr std::u16string_view session =
    u"SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion\\ASR\\RestoreSession";

// False when the line has too few fields, or one that is no number where one belongs.
bool readMapping(std::u16string_view line, VolumeMapping& mapping) {
    std::array<std::u16string_view, 3> fields;
    for (std::u16string_view& field : fields) field = takePart(line, u'|');
    const std::u16string_view flag = fields[2];
    const auto isDigit = [](char16_t unit) { return unit >= u'0' && unit <= u'9'; };
    if (fields[0].empty() || fields[1].empty() || flag.empty() || !std::ranges::all_of(flag, isDigit))
        return false;
    const std::size_t number = std::min(flag.find_first_not_of(u'0'), flag.size());
    mapping = {std::u16string(fields[0]), std::u16string(fields[1]), flag.substr(number) == u"1"};
    return true;
}

void setValue(std::u16string_view name, DWORD type, const void* data, std::size_t size,
              MessageNumber message) {
    const RegKey key(HKEY_LOCAL_MACHINE, session, KEY_ALL_ACCESS, RegKey::Missing::isMade);
    DWORD error = key.error();
    const char* failed = nullptr;
    if (!key.get())
        failed = "RegCreatePathEx";
    else if (!setRegValue(key.get(), name, data, type, static_cast<DWORD>(size), error))
        failed = "setRegValue";
    if (!failed) return;
    nlPrintf(message);
    (void)errorLogWrite(nlMsgTextW(5250, "RestoreSession",
                                   formatText(u"%s for '%s' failed MS rc=%d", failed, name, error), error,
                                   __FILE__, __LINE__));
}

}  // namespace

Rc LoadVolumeMapping(std::u16string_view file, std::vector<VolumeMapping>& list) {
    list.clear();
    ConfigFile lines;
    if (lines.open(file).failed()) {
        (void)errorLogWrite(nlMsgTextW(5250, "LoadVolumeMapping",
                                       formatText(u"Unable to open file '%s'", file), rc::dbCannotOpen,
                                       __FILE__, __LINE__));
        return rc::dbCannotOpen;
    }
    while (const std::optional<std::u16string_view> line = lines.nextLine()) {
        VolumeMapping mapping;
        if (!readMapping(*line, mapping)) {
            list.clear();
            return rc::invalidParameter;
        }
        list.push_back(std::move(mapping));
    }
    return {};
}

void SetQuickFormatValue(bool isQuick) {
    const DWORD value = isQuick ? 1 : 0;
    setValue(u"QuickFormat", REG_DWORD, &value, sizeof value, 1677);
}

void psSetRegRestoredVolumesValue(const std::vector<VolumeMapping>& list) {
    std::u16string names;
    for (const VolumeMapping& one : list)
        if (one.isRestored) names.append(one.now, 0, one.now.size() - 1).push_back(u'\0');
    names.push_back(u'\0');
    setValue(u"RestoredVolumes", REG_MULTI_SZ, names.data(), names.size() * sizeof(char16_t), 1679);
}

}  // namespace zar
