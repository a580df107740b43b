// CreateFileW: from Windows' access, sharing, disposition and flags to one open
// descriptor and its place among the handles of this process.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "platform/files/extras.h"
#include "platform/files/file_facts.h"
#include "platform/files/files.h"
#include "platform/files/mappings.h"
#include "platform/files/new_folder.h"
#include "platform/files/open_file.h"
#include "platform/files/small_file.h"
#include "platform/machine.h"
#include "platform/names/fences.h"
#include "platform/names/name_errors.h"
#include "platform/names/path_map.h"
#include "platform/network/pipes.h"
#include "platform/security/posix_security.h"
#include "platform/streams/named_streams.h"
#include "platform/volumes/volume_device.h"

namespace {

using namespace zar;

struct Wish {
    bool reads;
    bool writes;
    bool appends;  // every write goes to the end, wherever that is by then
    bool deletes;
    bool protects;  // the caller is going to set the protection itself
    bool isOwners;  // a log or a trace, which is for who writes it alone
    DWORD disposition;
    DWORD flags;

    Wish(DWORD access, DWORD disposition_, DWORD flags_)
        : reads(access & (GENERIC_READ | GENERIC_EXECUTE | GENERIC_ALL | FILE_READ_DATA | FILE_EXECUTE)),
          writes(access & (GENERIC_WRITE | GENERIC_ALL | FILE_WRITE_DATA | FILE_APPEND_DATA)),
          appends(writes && !(access & (GENERIC_WRITE | GENERIC_ALL | FILE_WRITE_DATA))),
          deletes((access & (DELETE | GENERIC_ALL)) || (flags_ & FILE_FLAG_DELETE_ON_CLOSE)),
          protects(access & WRITE_DAC),
          isOwners(writes && protects && !(access & WRITE_OWNER) && disposition_ != OPEN_EXISTING),
          disposition(disposition_),
          flags(flags_) {}

    // Who looks may go through anybody's links.
    Folder::Links links(DWORD access) const {
        constexpr DWORD looks = GENERIC_READ | GENERIC_EXECUTE | FILE_READ_DATA | FILE_EXECUTE |
                                READ_CONTROL | FILE_READ_ATTRIBUTES | SYNCHRONIZE | ACCESS_SYSTEM_SECURITY;
        if ((access & ~looks) == 0 && !deletes && disposition == OPEN_EXISTING) return Folder::Links::follow;
        return onLink() ? Folder::Links::refuse : Folder::Links::trusted;
    }
    bool overwrites() const { return disposition == CREATE_ALWAYS || disposition == TRUNCATE_EXISTING; }
    bool creates() const { return disposition != OPEN_EXISTING && disposition != TRUNCATE_EXISTING; }
    bool onLink() const { return flags & FILE_FLAG_OPEN_REPARSE_POINT; }
};

// Reading for a backup is no use of the file, so it leaves the access time alone, where the file is ours.
int openQuietly(auto&& open, int flags) {
    const int file = open(flags | O_NOATIME);
    return file >= 0 || errno != EPERM ? file : open(flags);
}

struct Opened {
    Descriptor file;
    bool pathOnly = false;
    bool existed = true;
};

// Whoever reads a pipe or a terminal waits for what comes. Backups don't, for nothing may ever come.
void waitForBytes(int file) {
    struct stat facts;
    if (fstat(file, &facts) == 0 && (S_ISFIFO(facts.st_mode) || S_ISCHR(facts.st_mode)))
        fcntl(file, F_SETFL, fcntl(file, F_GETFL) & ~O_NONBLOCK);
}

bool openExisting(const LinuxPath& path, const Wish& wish, Opened& out) {
    const int follow = wish.onLink() ? O_NOFOLLOW : 0;
    // O_NONBLOCK: a pipe without a writer must not stop a backup.
    int flags = O_NONBLOCK | O_NOCTTY | follow;
    if (wish.flags & FILE_FLAG_WRITE_THROUGH) flags |= O_DSYNC;
    if (wish.appends) flags |= O_APPEND;
    const bool copies = wish.flags & FILE_FLAG_BACKUP_SEMANTICS && !wish.writes;
    const auto open = [&](int how) {
        return copies && wish.onLink() ? path.openToCopy(how) : path.open(how);
    };
    int file = -1;
    if (wish.reads || wish.writes) {
        const int access = !wish.writes ? O_RDONLY : wish.reads ? O_RDWR : O_WRONLY;
        file = copies ? openQuietly(open, flags | access) : open(flags | access);
        const bool directory = file < 0 && errno == EISDIR && (wish.flags & FILE_FLAG_BACKUP_SEMANTICS);
        if (directory) file = open(flags | O_RDONLY | O_DIRECTORY);
        if (file >= 0 && wish.reads && !(wish.flags & FILE_FLAG_BACKUP_SEMANTICS)) waitForBytes(file);
        // It leads nowhere, or somebody has just put it there.
        if (file < 0 && errno == ELOOP && !wish.onLink() && path.isHeld()) errno = ENOENT;
        if (file < 0 && errno == EACCES && wish.onLink())
            errno = isWhiteout(ObjectRef(path.c_str())) ? ENXIO : EACCES;
        // A link, a socket or a whiteout.
        if (file >= 0 || ((errno != ELOOP || !wish.onLink()) && errno != ENXIO)) {
            out.file = Descriptor(file);
            return file >= 0;
        }
    }
    out.pathOnly = true;
    out.file = Descriptor(open(O_PATH | follow));
    return out.file.open();
}

bool createNew(const LinuxPath& path, const Wish& wish, bool guarded, Opened& out) {
    const int access = wish.reads ? O_RDWR : O_WRONLY;
    const int through = (wish.flags & FILE_FLAG_WRITE_THROUGH ? O_DSYNC : 0) | (wish.appends ? O_APPEND : 0);
    // Nobody else reads the bytes before the caller has said who may.
    const mode_t mode = wish.protects || guarded ? 0600 : 0666;
    out.file = Descriptor(path.open(access | through | O_CREAT | O_EXCL, mode));
    out.existed = false;
    out.pathOnly = false;
    return out.file.open();
}

// Answers 0 or a Win32 code.
DWORD open(const LinuxPath& path, const Wish& wish, bool guarded, Opened& out) {
    // Between two looks another process may make or remove the file.
    for (int attempt = 0; attempt < 20; ++attempt) {
        const bool createFirst = wish.disposition == CREATE_NEW || wish.disposition == CREATE_ALWAYS;
        if (createFirst) {
            if (createNew(path, wish, guarded, out)) return 0;
            if (errno != EEXIST) return nameError(path, errno);
            if (wish.disposition == CREATE_NEW) return ERROR_FILE_EXISTS;
        }
        out.existed = true;
        if (openExisting(path, wish, out)) return 0;
        if (errno != ENOENT) return whyNotReached();
        if (!wish.creates()) return nameError(path, errno);
        if (createFirst) {
            // A link that leads nowhere: Windows makes nothing behind it.
            struct stat facts;
            if (lstat(path.c_str(), &facts) == 0) return ERROR_FILE_NOT_FOUND;
            continue;
        }
        if (createNew(path, wish, guarded, out)) return 0;
        if (errno != EEXIST) return nameError(path, errno);
    }
    return ERROR_SHARING_VIOLATION;
}

// What an existing file loses: its data, and written anew its streams and attribute
// bits as well.
DWORD overwrite(DiskFile& file, DWORD disposition) {
    if (!file.cutHere()) return GetLastError();
    if (disposition == TRUNCATE_EXISTING) return 0;
    std::string names;
    if (readAttributeNames(file.object(), names) != 0 || names.empty()) return 0;
    if (const int failed = writeExtras(file.object(), false, {})) return errorFromErrno(failed);
    return removeNamedStreams(file.object());
}

// What has no places to read at, as a pipe, gives nothing away.
void readWhole(int opened, SmallFile& file) {
    const auto size = static_cast<std::size_t>(file.size);
    file.content.resize(size + 1);
    const ssize_t count = pread(opened, file.content.data(), file.content.size(), 0);
    file.content.resize(count == static_cast<ssize_t>(size) ? size : 0);
}

// Whether it is what the list has shown, and no program writes to it through its memory.
bool isAsSeen(const SmallFile& file, const struct stat& facts) {
    const timespec& written = facts.st_mtim;
    return S_ISREG(facts.st_mode) && static_cast<std::uint64_t>(facts.st_size) == file.size &&
           stepsOf({written.tv_sec, static_cast<std::uint32_t>(written.tv_nsec), 0}) == file.written &&
           isSettled(facts.st_ctim.tv_sec);
}

// Turns what was opened into the object that the wish is about, or says why not.
DWORD settle(const LinuxPath& path, const Wish& wish, std::span<const BYTE> protection, Opened& opened,
             struct stat& facts) {
    const auto look = [&] { return fstat(opened.file.number(), &facts) == 0 ? 0 : errorFromErrno(errno); };
    if (const DWORD error = look()) return error;
    if (S_ISDIR(facts.st_mode) && (wish.overwrites() || !(wish.flags & FILE_FLAG_BACKUP_SEMANTICS)))
        return ERROR_ACCESS_DENIED;
    if (S_ISLNK(facts.st_mode) && wish.overwrites()) {
        // A file takes the place of the link; what the link led to is not touched.
        const bool replaced = unlink(path.c_str()) == 0 && createNew(path, wish, !protection.empty(), opened);
        if (!replaced) return errorFromErrno(errno);
        if (const DWORD error = look()) return error;
    }
    if (!S_ISREG(facts.st_mode) && wish.overwrites()) return ERROR_ACCESS_DENIED;  // a device, a pipe
    // Somebody may have made it before, to read what comes.
    if (opened.existed && wish.isOwners && S_ISREG(facts.st_mode) && !isTrusted(facts.st_uid) &&
        keepsRights(path.folder()))
        return ERROR_ACCESS_DENIED;
    const ObjectRef object(opened.file.number(), opened.pathOnly);
    if (opened.existed)
        return wish.writes && S_ISREG(facts.st_mode) &&
                       readExtras(object, false).attributes & FILE_ATTRIBUTE_READONLY
                   ? ERROR_ACCESS_DENIED
                   : 0;
    if (protection.empty()) return 0;
    const DWORD failed = protectNew(object, protection);
    if (failed) unlink(path.c_str());
    return failed;
}

// Null with the last error set.
std::shared_ptr<OpenFile> openObject(const LinuxPath& path, DWORD share, std::span<const BYTE> protection,
                                     const Wish& wish, bool& existed, SmallFile* small) {
    const auto fail = [](DWORD code) {
        SetLastError(code);
        return nullptr;
    };
    // The base of a stream is opened for what is known about it, not for its data.
    const bool stream = !path.stream().empty();
    Wish base = wish;
    if (stream) {
        base = Wish(0, wish.creates() ? OPEN_ALWAYS : OPEN_EXISTING, wish.flags | FILE_FLAG_BACKUP_SEMANTICS);
        base.protects = wish.protects;
    }

    Opened opened;
    struct stat facts;
    if (const DWORD error = open(path, base, !protection.empty(), opened)) return fail(error);
    if (small) readWhole(opened.file.number(), *small);
    if (const DWORD error = settle(path, base, protection, opened, facts)) return fail(error);
    if (small && !isAsSeen(*small, facts)) small->content.clear();

    ShareEntry entry;
    const DWORD uses = (wish.reads ? FILE_SHARE_READ : 0) | (wish.writes ? FILE_SHARE_WRITE : 0) |
                       (wish.deletes ? FILE_SHARE_DELETE : 0);
    const std::uint64_t streamKey = stream ? std::hash<std::u16string_view>{}(path.stream()) | 1 : 0;
    if (uses && !entry.enter({facts.st_dev, facts.st_ino, streamKey}, {uses, share}))
        return fail(ERROR_SHARING_VIOLATION);

    existed = opened.existed;
    auto file = std::make_shared<DiskFile>(std::move(opened.file), opened.pathOnly, facts.st_mode & S_IFMT);
    file->openedAs({facts.st_ino, facts.st_ctim, {facts.st_uid, facts.st_gid, facts.st_mode}, facts.st_dev});
    if (stream) {
        auto result = openNamedStream(file, path.stream(), wish.disposition, wish.writes, existed);
        if (result) result->sharing() = std::move(entry);
        return result;
    }
    if (existed && wish.overwrites())
        if (const DWORD error = overwrite(*file, wish.disposition)) return fail(error);
    file->sharing() = std::move(entry);

    constexpr DWORD settable = keptAttributes & ~(FILE_ATTRIBUTE_ARCHIVE | FILE_ATTRIBUTE_TEMPORARY);
    const DWORD bits = wish.flags & settable;
    if (bits && S_ISREG(facts.st_mode) && (!existed || wish.disposition == CREATE_ALWAYS))
        writeExtras(file->object(), false, {bits, 0});
    if (wish.flags & FILE_FLAG_DELETE_ON_CLOSE) file->deleteOnClose(path);
    if (wish.flags & FILE_FLAG_SEQUENTIAL_SCAN && facts.st_size > (1 << 20))
        posix_fadvise(file->descriptor(), 0, 0, POSIX_FADV_SEQUENTIAL);
    return file;
}

HANDLE createFile(const WCHAR* name, DWORD access, DWORD share, const SECURITY_ATTRIBUTES* security,
                  DWORD disposition, DWORD flagsAndAttributes, SmallFile* small) {
    const auto fail = [](DWORD code) {
        SetLastError(code);
        return INVALID_HANDLE_VALUE;
    };
    if (disposition < CREATE_NEW || disposition > TRUNCATE_EXISTING) return fail(ERROR_INVALID_PARAMETER);
    const std::u16string_view text = name ? std::u16string_view(name) : std::u16string_view();
    if (zar::isPipeName(text)) return zar::openPipe(text);
    const Wish wish(access, disposition, flagsAndAttributes);
    const LinuxPath path(text, wish.links(access));
    if (path.error()) return fail(path.error());

    std::shared_ptr<KernelObject> object;
    bool existed = true;
    if (path.isDevice()) {
        object = openVolumeDevice(path, access);
    } else {
        const auto protection = security ? security->securityDescriptor : std::span<const BYTE>();
        object = openObject(path, share, protection, wish, existed, small);
    }
    if (!object) return INVALID_HANDLE_VALUE;
    const HANDLE handle = openHandle(std::move(object));
    if (!handle) return INVALID_HANDLE_VALUE;
    const bool tells = disposition == CREATE_ALWAYS || disposition == OPEN_ALWAYS;
    SetLastError(tells && existed ? ERROR_ALREADY_EXISTS : ERROR_SUCCESS);
    return handle;
}

}  // namespace

HANDLE CreateFileW(const WCHAR* name, DWORD access, DWORD share, const SECURITY_ATTRIBUTES* security,
                   DWORD disposition, DWORD flagsAndAttributes, HANDLE) {
    return createFile(name, access, share, security, disposition, flagsAndAttributes, nullptr);
}

HANDLE zar::openSmallFile(const WCHAR* name, DWORD access, DWORD share, DWORD flags, SmallFile& file) {
    return createFile(name, access, share, nullptr, OPEN_EXISTING, flags, &file);
}
