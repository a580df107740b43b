/*
 * Rewrites security descriptors for another place, and recognises folders that a restore has left
 * unfinished. Every SID of a descriptor passes through a function of the caller. The mode of a
 * Linux object travels as a SID in the first entry of the access list, so setuid and setgid are
 * removed in the same way. An unfinished folder is known by its mode, its owner and an attribute
 * with the path it is meant for; markUnfinished() sets that attribute, isUnfinished() compares it
 * and markFinished() removes it.
 */
#include "platform/security/changed_security.h"

#include <limits.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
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
#include "platform/text/unicode.h"

namespace zar {
namespace {

constexpr std::uint32_t specialRights = S_ISUID | S_ISGID;
constexpr std::uint32_t everyRight = S_IRWXU | S_IRWXG | S_IRWXO;

std::vector<BYTE> changedList(SecurityBytes bytes, const std::function<Sid(const Sid&)>& change) {
    auto list = readAccessList(bytes);
    // A list that can't be read is passed on byte for byte.
    if (!list) return {bytes.begin(), bytes.end()};
    std::erase_if(*list, [&](AccessEntry& entry) {
        // An entry that had no valid SID before stays; only those for which `change` answers with
        // an invalid one go.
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
    // If the line can't be found, the strictest usual mask counts, which leaves group and others
    // nothing.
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
    // `parts` only refers to these bytes, so both vectors must live until the descriptor is made.
    const std::vector<BYTE> dacl = changedList(parts.dacl, change), sacl = changedList(parts.sacl, change);
    parts.dacl = dacl;
    parts.sacl = sacl;
    return makeSecurityDescriptor(parts);
}

// No list, an empty one and an unreadable one all give no entries.
static std::vector<AccessEntry> entriesOf(SecurityBytes descriptor) {
    BOOL present = FALSE;
    SecurityBytes dacl;
    if (!GetSecurityDescriptorDacl(descriptor, &present, &dacl) || dacl.empty()) return {};
    return readAccessList(dacl).value_or(std::vector<AccessEntry>());
}

std::uint32_t modeOfSecurity(SecurityBytes descriptor) {
    const std::vector<AccessEntry> list = entriesOf(descriptor);
    return list.empty() ? 0 : modeOf(list.front().sid).value_or(0);
}

bool keepsSomeOut(SecurityBytes descriptor) {
    const auto meant = exactMeaning(entriesOf(descriptor), {});
    // Where exactMeaning() gives no answer, the folder counts as one that keeps somebody out.
    return !meant || keepsSomeOut(meant->access, meant->facts.mode);
}

bool givesSpecialRights(SecurityBytes descriptor) {
    return modeOfSecurity(descriptor) & specialRights;
}

std::vector<BYTE> withoutSpecialRights(SecurityBytes descriptor) {
    return withOtherSids(descriptor, [](const Sid& sid) {
        // Only the SID that carries the mode changes: 04755 becomes 0755. All others come back as
        // they were.
        const auto mode = modeOf(sid);
        return mode ? sidOfMode(*mode & ~specialRights) : sid;
    });
}

std::uint32_t rightsElsewhere(HANDLE handle) {
    const OpenFile* const file = openFile(handle);
    struct statx facts;
    if (!file || file->object().status(facts) != 0) return 0;
    const std::uint32_t everybody = facts.stx_mode & S_IRWXO;
    // The group gets what everybody has, not its own rights: 0754 becomes 0744. Setuid, setgid and
    // sticky are dropped.
    return (facts.stx_mode & S_IRWXU) | everybody << 3 | everybody;
}

void giveNewFile(HANDLE handle, std::uint32_t rights) {
    const OpenFile* const file = openFile(handle);
    // With rights of 0744 and a umask of 027 the file gets 0740. If that fails, it keeps the mode
    // it has.
    if (file) static_cast<void>(file->object().setMode(rights & everyRight & ~ownUmask()));
}

std::vector<BYTE> unfinishedFolderSecurity() {
    return securityOf({geteuid(), getegid(), unfinishedFolder});
}

static std::string markOf(std::u16string_view path) {
    // Backslashes at the end don't count, so a path gives the same mark with and without them. If
    // there is nothing else, npos + 1 wraps to 0 and the mark is empty.
    return toUtf8(path.substr(0, path.find_last_not_of(u'\\') + 1));
}

// Who isn't root, or is it in a container alone, can't give the other one. It counts on an own folder that is
// closed to all others: nobody else can have written it there.
constexpr char markOfOwner[] = "user.zar.unfinished";

void markUnfinished(const ObjectRef& folder, std::u16string_view path) {
    const std::string mark = markOf(path);
    if (folder.setAttribute(unfinishedAttribute, mark.data(), mark.size()) != 0)
        static_cast<void>(folder.setAttribute(markOfOwner, mark.data(), mark.size()));
}

void markFinished(HANDLE folder) {
    const OpenFile* const file = openFile(folder);
    if (!file) return;
    // Either attribute may have been set, so both are removed, and one that isn't there doesn't
    // matter.
    static_cast<void>(file->object().removeAttribute(unfinishedAttribute));
    static_cast<void>(file->object().removeAttribute(markOfOwner));
}

static bool isUnfinished(const ObjectRef& object, const std::string& place, std::u16string_view path) {
    struct statx facts;
    if (object.status(facts) != 0) return false;
    // A moment before it has no leave to write, and what its folder gives to new ones: see makeFolder().
    const bool isNew = ((facts.stx_mode | S_IWUSR) & ~S_ISGID) == unfinishedFolder;
    // A folder in the unfinished mode must belong to the current user. The only other one that
    // goes on is a plain folder with exactly 0700, and that needs the first attribute to count.
    if (isNew ? sidOfUser(facts.stx_uid) != tokenUser() : facts.stx_mode != (S_IFDIR | S_IRWXU)) return false;
    std::string mark(PATH_MAX, '\0');
    ssize_t size = object.attribute(unfinishedAttribute, mark.data(), mark.size());
    if (size < 0 && isNew) size = object.attribute(markOfOwner, mark.data(), mark.size());
    // The mark must name the path that is asked for, so a folder that was given another name isn't
    // taken for that one's.
    if (size >= 0) return std::string_view(mark).substr(0, static_cast<std::size_t>(size)) == markOf(path);
    // errno is still that of the last attribute call, so it must be read before anything else is
    // called.
    const bool keepsNone = errno == ENOTSUP && geteuid() != 0;
    std::error_code error;
    // Without a mark, a folder in the unfinished mode counts if its file system can't hold marks
    // and the caller isn't root, or if it is empty, as after an end between making and marking. An
    // error of is_empty() counts as not empty.
    return isNew && (keepsNone || std::filesystem::is_empty(place, error));
}

bool isUnfinished(std::u16string_view folder, std::u16string_view path) {
    const LinuxPath place(folder);
    return !place.error() && isUnfinished(ObjectRef(place.c_str()), place.c_str(), path);
}

bool isUnfinished(HANDLE folder, std::u16string_view path) {
    const OpenFile* const file = openFile(folder);
    // This path leads to the folder that is open, even if it has been renamed since.
    return file && isUnfinished(file->object(), "/proc/self/fd/" + std::to_string(file->descriptor()), path);
}

}  // namespace zar
