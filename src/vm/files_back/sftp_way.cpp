#include "vm/files_back/sftp_way.h"

#include <archive.h>
#include <archive_entry.h>
#include <libssh2.h>
#include <libssh2_sftp.h>

#include <algorithm>
#include <random>
#include <utility>

#include "base/codes.h"
#include "base/text/format.h"

namespace zar {
namespace {

constexpr long ownFolder = 0700, ownFile = 0600;
constexpr unsigned long typeBits = 0170000;

unsigned lengthOf(const std::string& text) {
    return static_cast<unsigned>(text.size());
}
bool isBelow(const std::string& name, const std::string& folder) {
    return name.size() > folder.size() && name.starts_with(folder) && name[folder.size()] == '/';
}

class RemoteHandle {
public:
    explicit RemoteHandle(LIBSSH2_SFTP_HANDLE* handle) : handle_(handle) {}
    ~RemoteHandle() { (void)close(); }
    RemoteHandle(const RemoteHandle&) = delete;
    RemoteHandle& operator=(const RemoteHandle&) = delete;

    bool close() {
        LIBSSH2_SFTP_HANDLE* const handle = std::exchange(handle_, nullptr);
        return !handle || libssh2_sftp_close_handle(handle) == 0;
    }
    explicit operator bool() const { return handle_; }
    operator LIBSSH2_SFTP_HANDLE*() const { return handle_; }

private:
    LIBSSH2_SFTP_HANDLE* handle_;
};

}  // namespace

bool SftpWay::exists(const std::string& path, bool* isFolder) {
    LIBSSH2_SFTP_ATTRIBUTES found{};
    if (libssh2_sftp_stat_ex(files_, path.c_str(), lengthOf(path), LIBSSH2_SFTP_LSTAT, &found) != 0)
        return false;
    if (isFolder) *isFolder = LIBSSH2_SFTP_S_ISDIR(found.permissions);
    return true;
}

Rc SftpWay::begin(std::span<const std::string> folders, std::size_t& found) {
    for (found = 0; found < folders.size(); ++found) {
        LIBSSH2_SFTP_ATTRIBUTES facts{};
        const std::string& folder = folders[found];
        if (libssh2_sftp_stat_ex(files_, folder.c_str(), lengthOf(folder), LIBSSH2_SFTP_STAT, &facts) != 0 ||
            !LIBSSH2_SFTP_S_ISDIR(facts.permissions))
            continue;
        std::random_device random;
        base_ = folder == "/" ? folder : folder + '/';
        const std::string own = base_ + formatNarrow(".zar-%08x%08x", random(), random());
        if (libssh2_sftp_mkdir_ex(files_, own.c_str(), lengthOf(own), ownFolder) != 0)
            return rc::accessDenied;
        folder_ = own + '/';
        return {};
    }
    return rc::notFound;
}

// Owners can only be given by root: who may not is not asked again.
bool SftpWay::setFacts(const std::string& path, const Facts& facts) {
    constexpr unsigned long usual = LIBSSH2_SFTP_ATTR_PERMISSIONS | LIBSSH2_SFTP_ATTR_ACMODTIME;
    for (const bool withOwner : {true, false}) {
        if (withOwner && !givesOwners_) continue;
        LIBSSH2_SFTP_ATTRIBUTES wanted{};  // a call leaves nothing in it
        wanted.uid = facts.user;
        wanted.gid = facts.group;
        wanted.permissions = facts.mode;
        wanted.atime = facts.accessed;
        wanted.mtime = facts.changed;
        wanted.flags = usual | (withOwner ? LIBSSH2_SFTP_ATTR_UIDGID : 0);
        if (libssh2_sftp_stat_ex(files_, path.c_str(), lengthOf(path), LIBSSH2_SFTP_SETSTAT, &wanted) == 0) {
            // Some systems take these bits away with the owner.
            wanted = {};
            wanted.flags = LIBSSH2_SFTP_ATTR_PERMISSIONS;
            wanted.permissions = facts.mode;
            return !withOwner || !(facts.mode & 07000) ||
                   libssh2_sftp_stat_ex(files_, path.c_str(), lengthOf(path), LIBSSH2_SFTP_SETSTAT,
                                        &wanted) == 0;
        }
        if (withOwner) givesOwners_ = false;
    }
    return false;
}

Rc SftpWay::send(const std::string& path, archive* source, std::int64_t size) {
    constexpr std::size_t enough = 4 << 20;  // so much is under way at once
    RemoteHandle file(libssh2_sftp_open_ex(files_, path.c_str(), lengthOf(path),
                                           LIBSSH2_FXF_WRITE | LIBSSH2_FXF_CREAT | LIBSSH2_FXF_EXCL, ownFile,
                                           LIBSSH2_SFTP_OPENFILE));
    if (!file) return rc::writeFailed;
    std::string piece;
    const auto flush = [&]() -> Rc {
        for (std::size_t at = 0; at < piece.size();) {
            const ssize_t count = libssh2_sftp_write(file, piece.data() + at, piece.size() - at);
            if (count <= 0) return rc::writeFailed;
            at += static_cast<std::size_t>(count);
        }
        const std::size_t gone = piece.size();
        piece.clear();
        return goesOn(gone) ? rc::success : rc::abortedByUser;
    };
    const void* data = nullptr;
    std::size_t length = 0;
    std::int64_t offset = 0, at = 0;
    int answer = ARCHIVE_OK;
    while (size > 0 && (answer = archive_read_data_block(source, &data, &length, &offset)) == ARCHIVE_OK) {
        if (offset != at || piece.size() >= enough)
            if (const Rc rc = flush(); rc.failed()) return rc;
        if (offset != at) libssh2_sftp_seek64(file, static_cast<std::uint64_t>(offset));
        piece.append(static_cast<const char*>(data), length);
        at = offset + static_cast<std::int64_t>(length);
    }
    if (answer != ARCHIVE_OK && answer != ARCHIVE_EOF) return rc::readFailed;
    if (const Rc rc = flush(); rc.failed()) return rc;
    if (at < size) {  // it ends with a hole
        LIBSSH2_SFTP_ATTRIBUTES whole{};
        whole.flags = LIBSSH2_SFTP_ATTR_SIZE;
        whole.filesize = static_cast<std::uint64_t>(size);
        if (libssh2_sftp_fstat_ex(file, &whole, 1) != 0) return rc::writeFailed;
    }
    return file.close() ? rc::success : rc::writeFailed;
}

Rc SftpWay::add(archive_entry* entry, archive* source) {
    const std::string name = archive_entry_pathname(entry), path = folder_ + name;
    Item item{name,
              archive_entry_filetype(entry) == AE_IFDIR,
              {static_cast<unsigned long>(archive_entry_perm(entry)),
               static_cast<unsigned long>(archive_entry_uid(entry)),
               static_cast<unsigned long>(archive_entry_gid(entry)),
               static_cast<unsigned long>(archive_entry_atime(entry)),
               static_cast<unsigned long>(archive_entry_mtime(entry))}};
    if (item.isFolder) {
        if (libssh2_sftp_mkdir_ex(files_, path.c_str(), lengthOf(path), ownFolder) != 0)
            return rc::writeFailed;
    } else if (archive_entry_filetype(entry) == AE_IFLNK) {
        const std::string to = archive_entry_symlink(entry);
        // Its answer is about links that are read.
        (void)libssh2_sftp_symlink_ex(files_, to.c_str(), lengthOf(to), const_cast<char*>(path.c_str()),
                                      lengthOf(path), LIBSSH2_SFTP_SYMLINK);
        if (!exists(path)) return rc::writeFailed;
    } else if (archive_entry_filetype(entry) == AE_IFREG) {
        if (const Rc rc = send(path, source, archive_entry_size(entry)); rc.failed()) return rc;
        if (!setFacts(path, item.facts)) return rc::writeFailed;
    } else {
        refused_.push_back({name, name, false});
        return {};
    }
    items_.push_back(std::move(item));
    return {};
}

// What a folder is, it becomes where it stays: until then others come into it.
bool SftpWay::put(const Item& item, std::size_t index, const std::string& place) {
    const std::string from = folder_ + item.name, to = base_ + place;
    // Servers refuse a name that is there; of an empty folder not all do.
    if (item.isFolder && exists(to)) return false;
    constexpr long plain = 0;
    if (libssh2_sftp_rename_ex(files_, from.c_str(), lengthOf(from), to.c_str(), lengthOf(to), plain) != 0)
        return false;
    if (!item.isFolder) return true;
    std::size_t end = index + 1;
    while (end < items_.size() && isBelow(items_[end].name, item.name)) ++end;
    while (end-- > index)
        if (items_[end].isFolder)
            (void)setFacts(to + items_[end].name.substr(item.name.size()), items_[end].facts);
    return true;
}

Rc SftpWay::settle(std::vector<UnsettledFile>& unsettled) {
    unsettled = std::move(refused_);
    for (std::size_t i = 0; i < items_.size(); ++i) {
        const Item& item = items_[i];
        if (!goesOn(0)) return rc::abortedByUser;
        bool isFolder = false;
        if (item.isFolder && exists(base_ + item.name, &isFolder) && isFolder) continue;  // its content joins
        if (!put(item, i, item.name))
            unsettled.push_back({item.name, std::to_string(i), exists(base_ + item.name)});
        while (i + 1 < items_.size() && isBelow(items_[i + 1].name, item.name)) ++i;
    }
    return {};
}

Rc SftpWay::settleAs(std::span<const UnsettledFile> files, std::vector<UnsettledFile>& unsettled) {
    for (const UnsettledFile& file : files) {
        const std::size_t index = std::stoul(file.key);
        if (!put(items_.at(index), index, file.name))
            unsettled.push_back({file.name, file.key, exists(base_ + file.name)});
    }
    return {};
}

void SftpWay::removeAll(const std::string& path) {
    {
        RemoteHandle folder(
            libssh2_sftp_open_ex(files_, path.c_str(), lengthOf(path), 0, 0, LIBSSH2_SFTP_OPENDIR));
        char name[4096];
        LIBSSH2_SFTP_ATTRIBUTES facts{};
        int length = 0;
        while (folder &&
               (length = libssh2_sftp_readdir_ex(folder, name, sizeof name, nullptr, 0, &facts)) > 0) {
            const std::string one(name, static_cast<std::size_t>(length)), inside = path + '/' + one;
            if (one == "." || one == "..") continue;
            if (facts.flags & LIBSSH2_SFTP_ATTR_PERMISSIONS &&
                (facts.permissions & typeBits) == LIBSSH2_SFTP_S_IFDIR)
                removeAll(inside);
            else
                (void)libssh2_sftp_unlink_ex(files_, inside.c_str(), lengthOf(inside));
        }
    }
    (void)libssh2_sftp_rmdir_ex(files_, path.c_str(), lengthOf(path));
}

void SftpWay::end() {
    if (!folder_.empty()) removeAll(folder_.substr(0, folder_.size() - 1));
    folder_.clear();
    items_.clear();
}

}  // namespace zar
