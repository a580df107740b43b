#include "platform/streams/reparse.h"

#include <fcntl.h>
#include <limits.h>
#include <linux/capability.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>

#include "platform/errors.h"
#include "platform/files/file_facts.h"
#include "platform/files/links.h"
#include "platform/files/unfinished_files.h"
#include "platform/little_endian.h"
#include "platform/names/guarded_open.h"
#include "platform/names/path_map.h"
#include "platform/streams/named_streams.h"

namespace zar {
namespace {

//  0  tag, u32    4  length of what follows offset 8, u16    6  0, u16
//  8  offset and length of the target, offset and length of its printable form, u16
//     each, in bytes from offset 20    16  flags, u32: 1 for a text that no drive begins
// 20  the texts, UTF-16
// A junction has no flags: its texts begin at 16, and a drive begins them.
constexpr std::size_t headerSize = 8;
constexpr std::size_t textStart = 20;
constexpr std::size_t textStartOfJunction = 16;
constexpr std::uint32_t relative = 1;

// A whiteout has its device numbers behind the header, u32 each. Blocks from Windows end before them.
constexpr std::array<BYTE, 16> whiteout = {0x25, 0, 0, 0x80, 8};

bool isStep(std::string_view name) {
    return name.empty() || name == "." || name == "..";
}

// What root makes as long as one stands is this user's from its first moment on: whoever can take it away by
// its name gets nothing of root's. Root keeps all rights meanwhile.
class MadeFor : NoCopy {
public:
    MadeFor(uid_t user, gid_t group) {
        if (user_ != 0) return;
        setfsgid(group);
        setfsuid(user);
        __user_cap_header_struct head{_LINUX_CAPABILITY_VERSION_3, 0};
        std::array<__user_cap_data_struct, 2> rights{};
        if (syscall(SYS_capget, &head, rights.data()) != 0) return;
        for (auto& part : rights) part.effective = part.permitted;
        (void)syscall(SYS_capset, &head, rights.data());
    }
    ~MadeFor() {
        if (user_ != 0) return;
        setfsuid(user_);
        setfsgid(group_);
    }

private:
    // Asks, and sets nothing.
    const uid_t user_ = static_cast<uid_t>(setfsuid(static_cast<uid_t>(-1)));
    const gid_t group_ = static_cast<gid_t>(setfsgid(static_cast<gid_t>(-1)));
};

// The link that was just made there; another file may have its name by now.
Descriptor openLink(int directory, const char* name, const std::string& text) {
    Descriptor link(openat(directory, name, O_PATH | O_NOFOLLOW | O_CLOEXEC));
    std::string found(text.size() + 1, 0);
    if (!link.open() ||
        readlinkat(link.number(), "", found.data(), found.size()) != static_cast<ssize_t>(text.size()) ||
        !found.starts_with(text)) {
        errno = EBUSY;
        return {};
    }
    return link;
}

// Puts a new object, made under a free name beside it, in the place of the open one. Whoever may change names
// there can put another file under either one: all is done to the object that `make` has opened.
DWORD replace(DiskFile& file, mode_t type, auto&& make) {
    const std::string known = file.object().currentPath();
    struct statx old;
    if (known.empty()) return ERROR_FILENAME_EXCED_RANGE;
    // Somebody may put a link in the place of a folder on the way.
    const std::size_t slash = known.rfind('/');
    const Descriptor directory = openWithoutLinks(known.substr(0, slash + 1));
    if (!directory.open()) return errorFromErrno(errno);
    const std::string name = known.substr(slash + 1), beside = unfinishedFileName();
    if (file.object().status(old) != 0) return errorFromErrno(errno);
    // Or another folder: the object itself proves which one it lies in, and nothing is made elsewhere.
    struct stat there {};
    if (fstatat(directory.number(), name.c_str(), &there, AT_SYMLINK_NOFOLLOW) != 0)
        return errorFromErrno(errno);
    if (there.st_ino != old.stx_ino || there.st_dev != makedev(old.stx_dev_major, old.stx_dev_minor))
        return ERROR_FILE_INVALID;

    Descriptor now;
    {
        const MadeFor owner(old.stx_uid, old.stx_gid);
        now = make(directory.number(), beside.c_str());
    }
    if (!now.open()) return errorFromErrno(errno);
    int failed = 0;

    const ObjectRef made(now.number(), true);
    const timespec times[2] = {timespecOf(stepsOf(old.stx_atime)), timespecOf(stepsOf(old.stx_mtime))};
    if (made.setOwner(old.stx_uid, old.stx_gid) != 0 && errno != EPERM) failed = errno;
    copyNamedStreams(file.object(), made);
    if (!failed && made.setTimes(times) != 0) failed = errno;
    if (!failed && S_ISDIR(old.stx_mode) && unlinkat(directory.number(), name.c_str(), AT_REMOVEDIR) != 0)
        failed = errno;
    if (!failed && renameat(directory.number(), beside.c_str(), directory.number(), name.c_str()) != 0)
        failed = errno;
    if (failed) {
        unlinkat(directory.number(), beside.c_str(), 0);
        return errorFromErrno(failed);
    }
    file.become(std::move(now), type);
    return 0;
}

}  // namespace

std::vector<BYTE> reparseBlockOf(std::string_view linkText) {
    std::u16string text;
    while (true) {
        const std::size_t end = std::min(linkText.find('/'), linkText.size());
        const std::string_view name = linkText.substr(0, end);
        if (isStep(name)) {
            text.append(name.begin(), name.end());
        } else {
            appendWindowsName(text, name);
        }
        if (end == linkText.size()) break;
        text += u'\\';
        linkText.remove_prefix(end + 1);
    }
    const auto length = static_cast<std::uint32_t>(2 * text.size());
    std::vector<BYTE> block;
    appendLittleEndian(block, IO_REPARSE_TAG_SYMLINK, 4);
    appendLittleEndian(block, static_cast<std::uint32_t>(textStart - headerSize) + length, 2);
    appendLittleEndian(block, 0, 2);
    for (int form = 0; form < 2; ++form) {
        appendLittleEndian(block, 0, 2);
        appendLittleEndian(block, length, 2);
    }
    appendLittleEndian(block, relative, 4);
    for (const char16_t c : text) appendLittleEndian(block, c, 2);
    return block;
}

DWORD linkTextOf(std::span<const BYTE> block, std::string& out) {
    if (block.size() < headerSize) return ERROR_INVALID_REPARSE_DATA;
    const bool isJunction = littleEndian(&block[0]) == IO_REPARSE_TAG_MOUNT_POINT;
    if (!isJunction && littleEndian(&block[0]) != IO_REPARSE_TAG_SYMLINK) return ERROR_NOT_SUPPORTED;
    const std::size_t start = isJunction ? textStartOfJunction : textStart;
    if (block.size() < start) return ERROR_INVALID_REPARSE_DATA;
    const std::size_t offset = start + littleEndian<WORD>(&block[8]), length = littleEndian<WORD>(&block[10]);
    if (length % 2 != 0 || length == 0 || offset > block.size() || length > block.size() - offset)
        return ERROR_INVALID_REPARSE_DATA;
    std::u16string text;
    for (std::size_t at = offset; at < offset + length; at += 2) text += littleEndian<char16_t>(&block[at]);

    out.clear();
    constexpr std::u16string_view devicePrefix = u"\\??\\";
    if (isJunction || !(littleEndian(&block[16]) & relative)) {
        // From a Windows machine: the target begins with a drive.
        if (text.starts_with(devicePrefix)) text[1] = u'\\';
        const LinuxPath path(text);
        out = path.view();
        return path.error() || path.isShortened() ? ERROR_INVALID_REPARSE_DATA : 0;
    }
    for (std::u16string_view rest = text;;) {
        const std::size_t end = std::min(rest.find(u'\\'), rest.size());
        const std::u16string_view name = rest.substr(0, end);
        if (name.empty() || name == u"." || name == u"..") {
            out.append(name.begin(), name.end());
        } else if (!appendLinuxName(out, name)) {
            return ERROR_INVALID_REPARSE_DATA;
        }
        if (end == rest.size()) break;
        out += '/';
        rest.remove_prefix(end + 1);
    }
    return 0;
}

bool isWhiteoutBlock(std::span<const BYTE> block) {
    return std::ranges::equal(block, whiteout);
}

DWORD readReparseBlock(const OpenFile& file, std::vector<BYTE>& block) {
    if (file.type() == S_IFCHR && isWhiteout(file.object())) {
        block.assign(whiteout.begin(), whiteout.end());
        return 0;
    }
    if (file.type() != S_IFLNK) return ERROR_NOT_A_REPARSE_POINT;
    char text[PATH_MAX];
    const ssize_t length = readlinkat(file.descriptor(), "", text, sizeof text);
    if (length < 0) return errorFromErrno(errno);
    block = reparseBlockOf({text, static_cast<std::size_t>(length)});
    return 0;
}

DWORD makeLink(DiskFile& file, std::span<const BYTE> block) {
    std::string text;
    const bool isLink = !isWhiteoutBlock(block);
    if (const DWORD error = isLink ? linkTextOf(block, text) : 0) return error;
    std::uint64_t size = 0;
    // Windows keeps data under a reparse point. A link here has none, and none gets lost.
    if (file.type() == S_IFREG && (!file.size(size) || size > 0)) return ERROR_NOT_SUPPORTED;
    if (!isLink)
        return replace(file, S_IFCHR, [](int directory, const char* name) {
            if (mknodat(directory, name, S_IFCHR, 0) != 0) return Descriptor();
            Descriptor made(openat(directory, name, O_PATH | O_NOFOLLOW | O_CLOEXEC));
            if (made.open() && isWhiteout(ObjectRef(made.number(), true))) return made;
            errno = EBUSY;
            return Descriptor();
        });
    return replace(file, S_IFLNK, [&](int directory, const char* name) {
        if (symlinkat(text.c_str(), directory, name) == 0) return openLink(directory, name, text);
        if (errno == EPERM || errno == ENOSYS) errno = EOPNOTSUPP;  // so says a disk that has no links
        return Descriptor();
    });
}

DWORD unmakeLink(DiskFile& file) {
    if (file.type() != S_IFLNK) return ERROR_NOT_A_REPARSE_POINT;
    return replace(file, S_IFREG, [](int directory, const char* name) {
        return Descriptor(openat(directory, name, O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    });
}

}  // namespace zar
