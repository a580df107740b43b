#include "filedata/blocks/shares.h"

#include <utility>

#include "base/crc32.h"
#include "base/text/bytes.h"
#include "base/text/strings.h"
#include "base/text/utf16_bytes.h"
#include "base/trace/trace_diagnostics.h"
#include "platform/registry/registry.h"
#include "platform/security/security.h"
#include "platform/system_info.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

constexpr std::u16string_view sharesKey = u"SYSTEM\\CurrentControlSet\\Services\\LanmanServer\\Shares";

// The key of a machine's shares while it is open.
class SharesKey {
public:
    SharesKey(const std::u16string& machine, DWORD access) {
        const bool here = machine.empty() || StriCmp(machine, computerName()) == 0;
        if (connectRegistry(here ? nullptr : machine.c_str(), HKEY_LOCAL_MACHINE, root_, error_))
            RegOpenPathEx(root_, sharesKey, key_, error_, access);
    }
    ~SharesKey() {
        if (key_) RegCloseKey(key_);
        if (root_ && root_ != HKEY_LOCAL_MACHINE) RegCloseKey(root_);
    }
    SharesKey(const SharesKey&) = delete;
    SharesKey& operator=(const SharesKey&) = delete;

    HKEY get() const { return key_; }  // null: there is none
    DWORD error() const { return error_; }

private:
    HKEY root_ = nullptr, key_ = nullptr;
    DWORD error_ = 0;
};

}  // namespace

std::optional<LocalShare> GetFileShareInfo(const fileSpec_t& spec) {
    const SharesKey key(spec.space->serverName, KEY_READ);
    std::vector<RegValueNode> values;
    if (spec.volume.empty() || !key.get() || !RegLoadValueNode(key.get(), values)) return std::nullopt;
    for (RegValueNode& value : values)
        if (StriCmp(value.name, spec.volume) == 0)
            return LocalShare{spec.space->serverName, std::move(value.name), value.type,
                              std::move(value.data)};
    return std::nullopt;
}

void SetFileShareInfo(const LocalShare& share) {
    const SharesKey key(share.machine, KEY_READ | KEY_WRITE);
    DWORD error = key.error();
    if (key.get() && setRegValue(key.get(), share.name, share.definition.data(), share.type,
                                 static_cast<DWORD>(share.definition.size()), error))
        return;
    traceErrorMsg(
        TR_FILEOPS,
        "SetFileShareInfo(): RegSetValueEx() for share %s failed, rc=%d. File share information will "
        "not be restored. Error is ignored.\n",
        share.name, error);
}

std::optional<Share> NTShareGetDirLevelShareInfo(const fileSpec_t& spec) {
    const FileSpaceFacts& space = *spec.space;
    if (space.useDriveLetter || !space.isUncFs || spec.volume.empty() || space.serverName.empty())
        return std::nullopt;
    Share share;
    const DWORD error = NetShareGetInfo(u"\\\\" + space.serverName, spec.volume, share);
    ZAR_TRACE(TR_FILEOPS, "NTShareGetDirLevelShareInfo(%s): error %u\n", spec.volume, error);
    return error == NERR_Success ? std::optional(std::move(share)) : std::nullopt;
}

std::vector<std::uint8_t> GetDirLevelShareBuffer(const std::u16string& server, const Share& share) {
    std::vector<std::uint8_t> data;
    if (share.security.empty() || !IsValidSecurityDescriptor(share.security)) return data;
    const std::u16string* const texts[] = {&server, &share.name, &share.remark, &share.path, &share.password};
    std::size_t size = share.security.size();
    for (const std::u16string* text : texts) size += text->empty() ? 0 : 2 * text->size() + 2;
    data.resize(size);
    ByteWriter writer(data);
    for (const std::u16string* text : texts)
        if (!text->empty()) putUtf16(writer, *text + u'\0');
    writer.put(share.security);
    return data;
}

void readShareFacts(const fileSpec_t& spec, depAttrib_t& dep) {
    const fileSpec_t resolved = fmResolved(spec);
    const auto size = [](const auto& value) { return static_cast<std::uint32_t>(value.size()); };
    std::vector<std::uint8_t> data;
    if (const std::optional<LocalShare> share = GetFileShareInfo(resolved)) {
        dep.ShrSizes = {size(share->machine), size(share->name), size(share->definition)};
        data = share->definition;
    } else if (const std::optional<Share> offered = NTShareGetDirLevelShareInfo(resolved)) {
        data = GetDirLevelShareBuffer(resolved.space->serverName, *offered);
        if (!data.empty()) dep.ShrSizes = {serversShare, serversShare, size(data)};
    }
    // Named streams have left theirs: a change of either makes the record another one.
    if (!data.empty()) dep.shareCRC = clmCalcCRC32(data, dep.shareCRC);
}

}  // namespace zar
