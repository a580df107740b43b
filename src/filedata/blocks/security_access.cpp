#include "filedata/blocks/security_access.h"

#include "base/crc32.h"
#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "filedata/codes.h"
#include "platform/files/files.h"
#include "platform/security/changed_security.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/machine/sys_info.h"

namespace zar {
namespace {

constexpr DWORD withoutSacl =
    OWNER_SECURITY_INFORMATION | GROUP_SECURITY_INFORMATION | DACL_SECURITY_INFORMATION;
constexpr std::array<DWORD, 4> partsInOrder = {OWNER_SECURITY_INFORMATION, GROUP_SECURITY_INFORMATION,
                                               DACL_SECURITY_INFORMATION, SACL_SECURITY_INFORMATION};

DWORD partsFor(SystemInfo::Privilege privilege) {
    return psGetSysInfo().privilegesMask & privilege ? withoutSacl | SACL_SECURITY_INFORMATION : withoutSacl;
}

}  // namespace

DWORD readFileSecurity(HANDLE object, DWORD parts, std::vector<std::uint8_t>& descriptor) {
    constexpr std::size_t usual = 1024;
    descriptor.resize(testFlag(TEST_SECINFOSIZE) ? static_cast<std::size_t>(testFlagNumber(TEST_SECINFOSIZE))
                                                 : usual);
    DWORD needed = 0;
    bool read = GetKernelObjectSecurity(object, parts, descriptor, &needed);
    if (!read && GetLastError() == ERROR_INSUFFICIENT_BUFFER) {
        descriptor.resize(needed);
        read = GetKernelObjectSecurity(object, parts, descriptor, &needed);
    }
    descriptor.resize(read ? needed : 0);
    return read ? ERROR_SUCCESS : GetLastError();
}

DWORD readFileSecurity(HANDLE object, std::vector<std::uint8_t>& descriptor) {
    const DWORD error = readFileSecurity(object, partsFor(SystemInfo::backup), descriptor);
    if (!error && optGetCurrentOptions()->skipNtPermissions) descriptor = withoutLists(object, descriptor);
    return error;
}

DWORD SetFileSecurityInfo(HANDLE object, SecurityBytes descriptor) {
    return SetKernelObjectSecurity(object, partsFor(SystemInfo::restore), descriptor) ? ERROR_SUCCESS
                                                                                      : GetLastError();
}

Rc securityError(DWORD error, std::u16string_view caller) {
    const Rc rc = TransWin32RC(error, caller);
    const bool told = error == ERROR_PRIVILEGE_NOT_HELD || error == ERROR_SHARING_VIOLATION ||
                      error == ERROR_ACCESS_DENIED || error == ERROR_SUCCESS;
    return told ? rc : rc::securityUnreadable;
}

Rc readLegacySecurity(HANDLE object, LegacySecurity& security) {
    for (std::size_t i = 0; i < partsInOrder.size(); ++i)
        if (const DWORD error = readFileSecurity(object, partsInOrder[i], security.parts[i]))
            return securityError(error, u"NtSecurityRead(): getSecurityDescriptor()");
    return {};
}

std::vector<std::uint8_t> packSecuritySDB(const LegacySecurity& security) {
    std::size_t size = 4 * security.parts.size();
    for (const auto& part : security.parts) size += part.size();
    std::vector<std::uint8_t> block(size);
    ByteWriter writer(block, ByteOrder::little);
    for (const auto& part : security.parts) writer.u32(static_cast<std::uint32_t>(part.size()));
    for (const auto& part : security.parts) writer.put(part);
    return block;
}

Rc unpackSecuritySDB(ByteView block, std::vector<std::uint8_t>& descriptor) {
    ByteReader reader(block, ByteOrder::little);
    std::array<std::uint32_t, 4> sizes;
    for (std::uint32_t& size : sizes) size = reader.u32();
    std::array<ByteView, 4> parts;
    for (std::size_t i = 0; i < parts.size(); ++i) parts[i] = reader.take(sizes[i]);
    if (!reader.ok()) return rc::attributesUnreadable;

    SecurityParts whole;
    BOOL present = FALSE;
    const auto [owner, group, dacl, sacl] = parts;
    const bool good = (owner.empty() || GetSecurityDescriptorOwner(owner, &whole.owner)) &&
                      (group.empty() || GetSecurityDescriptorGroup(group, &whole.group)) &&
                      (dacl.empty() || GetSecurityDescriptorDacl(dacl, &present, &whole.dacl)) &&
                      (sacl.empty() || GetSecurityDescriptorSacl(sacl, &present, &whole.sacl));
    if (!good) return rc::attributesUnreadable;
    if (!dacl.empty()) whole.control |= GetSecurityDescriptorControl(dacl);
    if (!sacl.empty()) whole.control |= GetSecurityDescriptorControl(sacl);
    descriptor = makeSecurityDescriptor(whole);
    return {};
}

SecurityFacts securityFactsOf(SecurityBytes descriptor) {
    SecurityFacts facts{static_cast<std::uint32_t>(descriptor.size()), 0};
    if (descriptor.empty() || optGetCurrentOptions()->skipNtSecurityCrc) return facts;
    // Revision and control bits may differ without a real change.
    const std::size_t header = testFlag(TEST_CRCOFFSET)
                                   ? static_cast<std::uint32_t>(testFlagNumber(TEST_CRCOFFSET))
                               : descriptor[0] == 1 ? 4
                                                    : 0;
    facts.crc = clmCalcCRC32(descriptor.subspan(std::min(header, descriptor.size())), 0);
    return facts;
}

Rc GetFileSecurityInfo(std::u16string_view name, SecurityFacts& facts) {
    if (testFlag(TEST_SKIPNTSECURITYCHANGES)) return {};
    std::vector<std::uint8_t> descriptor;
    DWORD error = 0;
    const FileHandle object(uc_OpenObject(name, READ_CONTROL, error));
    if (!error) error = readFileSecurity(object.get(), descriptor);
    if (error) return securityError(error, u"GetFileSecurityInfo()");
    facts = securityFactsOf(descriptor);
    return {};
}

Rc GetFileSecurityInfo(std::u16string_view name, LegacySecurityFacts& facts) {
    if (testFlag(TEST_SKIPNTSECURITYCHANGES)) return {};
    DWORD error = 0;
    const FileHandle object(uc_OpenObject(name, READ_CONTROL, error));
    if (error) return securityError(error, u"GetFileSecurityInfo()");
    LegacySecurity security;
    if (const Rc rc = readLegacySecurity(object.get(), security); rc.failed()) return rc;
    facts = {};
    for (std::size_t i = 0; i < facts.sizes.size(); ++i) {
        facts.sizes[i] = static_cast<std::uint32_t>(security.parts[i].size());
        if (!optGetCurrentOptions()->skipNtSecurityCrc)
            facts.crc = clmCalcCRC32(security.parts[i], facts.crc);
    }
    return {};
}

}  // namespace zar
