#include "platform/security/changed_security.h"

#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <string>
#include <utility>

#include "platform/files/extras.h"
#include "platform/files/files.h"
#include "platform/files/open_file.h"
#include "platform/names/fences.h"
#include "platform/names/path_map.h"
#include "platform/security/access_list.h"
#include "platform/security/posix_dacl.h"

namespace zar {
namespace {

constexpr std::uint32_t specialRights = S_ISUID | S_ISGID;
constexpr std::uint32_t everyRight = S_IRWXU | S_IRWXG | S_IRWXO;

std::vector<BYTE> changedList(SecurityBytes bytes, const std::function<Sid(const Sid&)>& change) {
    auto list = readAccessList(bytes);
    if (!list) return {bytes.begin(), bytes.end()};
    std::erase_if(*list, [&](AccessEntry& entry) {
        if (!entry.sid.valid()) return false;
        entry.sid = change(entry.sid);
        return !entry.sid.valid();
    });
    return makeAccessList(*list);
}

// Asking umask() itself would change it for a moment, for all threads.
std::uint32_t ownUmask() {
    constexpr std::string_view title = "Umask:";
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with(title))
            return static_cast<std::uint32_t>(std::strtoul(line.c_str() + title.size(), nullptr, 8));
    return S_IRWXG | S_IRWXO;
}

}  // namespace

std::vector<BYTE> withOtherSids(SecurityBytes descriptor, const std::function<Sid(const Sid&)>& change) {
    SecurityParts parts;
    BOOL present = FALSE;
    GetSecurityDescriptorOwner(descriptor, &parts.owner);
    GetSecurityDescriptorGroup(descriptor, &parts.group);
    GetSecurityDescriptorDacl(descriptor, &present, &parts.dacl);
    GetSecurityDescriptorSacl(descriptor, &present, &parts.sacl);
    parts.control = GetSecurityDescriptorControl(descriptor);
    if (parts.owner.valid()) parts.owner = change(parts.owner);
    if (parts.group.valid()) parts.group = change(parts.group);
    const std::vector<BYTE> dacl = changedList(parts.dacl, change), sacl = changedList(parts.sacl, change);
    parts.dacl = dacl;
    parts.sacl = sacl;
    return makeSecurityDescriptor(parts);
}

std::uint32_t modeOfSecurity(SecurityBytes descriptor) {
    BOOL present = FALSE;
    SecurityBytes dacl;
    if (!GetSecurityDescriptorDacl(descriptor, &present, &dacl) || dacl.empty()) return 0;
    const auto list = readAccessList(dacl);
    return list && !list->empty() ? modeOf(list->front().sid).value_or(0) : 0;
}

bool givesSpecialRights(SecurityBytes descriptor) {
    return modeOfSecurity(descriptor) & specialRights;
}

std::vector<BYTE> withoutSpecialRights(SecurityBytes descriptor) {
    return withOtherSids(descriptor, [](const Sid& sid) {
        const auto mode = modeOf(sid);
        return mode ? sidOfMode(*mode & ~specialRights) : sid;
    });
}

std::uint32_t rightsElsewhere(HANDLE handle) {
    const OpenFile* const file = openFile(handle);
    struct statx facts;
    if (!file || file->object().status(facts) != 0) return 0;
    const std::uint32_t everybody = facts.stx_mode & S_IRWXO;
    return (facts.stx_mode & S_IRWXU) | everybody << 3 | everybody;
}

void giveNewFile(HANDLE handle, std::uint32_t rights) {
    const OpenFile* const file = openFile(handle);
    if (file) static_cast<void>(file->object().setMode(rights & everyRight & ~ownUmask()));
}

std::vector<BYTE> unfinishedFolderSecurity() {
    return securityOf({geteuid(), getegid(), unfinishedFolder});
}

void markUnfinished(HANDLE folder, bool isUnfinished) {
    const OpenFile* const file = openFile(folder);
    if (!file) return;
    if (isUnfinished)
        static_cast<void>(file->object().setAttribute(unfinishedAttribute, "", 0));
    else
        static_cast<void>(file->object().removeAttribute(unfinishedAttribute));
}

static bool isUnfinished(const ObjectRef& object) {
    struct statx facts;
    if (object.status(facts) != 0) return false;
    if (facts.stx_mode == unfinishedFolder) return sidOfUser(facts.stx_uid) == tokenUser();
    return facts.stx_mode == (S_IFDIR | S_IRWXU) && object.attribute(unfinishedAttribute, nullptr, 0) >= 0;
}

bool isUnfinished(std::u16string_view folder) {
    const LinuxPath path(folder);
    return !path.error() && isUnfinished(ObjectRef(path.c_str()));
}

bool isUnfinished(HANDLE folder) {
    const OpenFile* const file = openFile(folder);
    return file && isUnfinished(file->object());
}

}  // namespace zar
