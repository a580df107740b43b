/*
 * Carries out the single steps of a restore over SFTP: it looks at paths, makes folders, links and
 * files, sets owner, mode and times, renames, lists and removes. All of them share the one SFTP
 * channel in files_. What a file holds comes out of an archive in pieces with offsets, so that
 * holes need not be sent. Most failures come back as a plain false or as rc::writeFailed.
 */
#include "vm/files_back/sftp_way.h"

#include <archive.h>
#include <archive_entry.h>
#include <libssh2_sftp.h>

#include <utility>

#include "base/codes.h"

namespace zar {
namespace {

// Until setFacts gives the real mode, nobody but the login's own user may read what is made.
constexpr long ownFolder = 0700, ownFile = 0600;

unsigned lengthOf(const std::string& text) {
    return static_cast<unsigned>(text.size());
}

// Owns an SFTP handle, so that every early return closes it.
class RemoteHandle {
public:
    explicit RemoteHandle(LIBSSH2_SFTP_HANDLE* handle) : handle_(handle) {}
    ~RemoteHandle() { (void)close(); }
    RemoteHandle(const RemoteHandle&) = delete;
    RemoteHandle& operator=(const RemoteHandle&) = delete;

    // The handle is taken out first, so the destructor does nothing after an explicit close. An
    // empty one counts as closed well.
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

// Without `follows` a link to a folder is a file, which keeps removeAll out of the link's target.
// A stat that fails for whatever reason gives `missing`.
NetworkWay::Kind SftpWay::kindOf(const std::string& path, bool follows) {
    LIBSSH2_SFTP_ATTRIBUTES found{};
    if (libssh2_sftp_stat_ex(files_, path.c_str(), lengthOf(path),
                             follows ? LIBSSH2_SFTP_STAT : LIBSSH2_SFTP_LSTAT, &found) != 0)
        return Kind::missing;
    return LIBSSH2_SFTP_S_ISDIR(found.permissions) ? Kind::folder : Kind::file;
}

// SFTP has no request that makes devices, pipes or sockets.
bool SftpWay::canMake(archive_entry* entry) const {
    const auto type = archive_entry_filetype(entry);
    return type == AE_IFDIR || type == AE_IFLNK || type == AE_IFREG;
}

bool SftpWay::makeFolder(const std::string& path) {
    return libssh2_sftp_mkdir_ex(files_, path.c_str(), lengthOf(path), ownFolder) == 0;
}

bool SftpWay::makeLink(const std::string& path, const std::string& to) {
    // Its answer is about links that are read.
    (void)libssh2_sftp_symlink_ex(files_, to.c_str(), lengthOf(to), const_cast<char*>(path.c_str()),
                                  lengthOf(path), LIBSSH2_SFTP_SYMLINK);
    // The link itself is looked at, so one whose target is absent counts as made too.
    return kindOf(path) != Kind::missing;
}

// Owners can only be given by root: who may not is not asked again.
bool SftpWay::setFacts(const std::string& path, const Facts& facts) {
    constexpr unsigned long usual = LIBSSH2_SFTP_ATTR_PERMISSIONS | LIBSSH2_SFTP_ATTR_ACMODTIME;
    // Owner, mode and times go in one request. If it is refused with the owner, the second round
    // sends mode and times alone.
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
            // A mode of 04755 has 04000 among these bits and is sent once more; 0644 has none and
            // is done.
            return !withOwner || !(facts.mode & 07000) ||
                   libssh2_sftp_stat_ex(files_, path.c_str(), lengthOf(path), LIBSSH2_SFTP_SETSTAT,
                                        &wanted) == 0;
        }
        // One refusal holds for all later files of this object.
        if (withOwner) givesOwners_ = false;
    }
    return false;
}

// LIBSSH2_FXF_EXCL makes a name that is there an error. A file that fails half-way is closed but
// stays; removing it is left to the caller.
Rc SftpWay::makeFile(const std::string& path, archive* source, std::int64_t size) {
    RemoteHandle file(libssh2_sftp_open_ex(files_, path.c_str(), lengthOf(path),
                                           LIBSSH2_FXF_WRITE | LIBSSH2_FXF_CREAT | LIBSSH2_FXF_EXCL, ownFile,
                                           LIBSSH2_SFTP_OPENFILE));
    if (!file) return rc::writeFailed;
    std::uint64_t end = 0;
    const auto send = [&](std::uint64_t at, const std::string& piece) -> Rc {
        // With 4096 bytes written and the next piece at 8192, the seek leaves a hole between them.
        if (at != end) libssh2_sftp_seek64(file, at);
        // A write may take less than it is offered. No progress counts as failure, or the loop
        // would not end.
        for (std::size_t done = 0; done < piece.size();) {
            const ssize_t count = libssh2_sftp_write(file, piece.data() + done, piece.size() - done);
            if (count <= 0) return rc::writeFailed;
            done += static_cast<std::size_t>(count);
        }
        end = at + piece.size();
        return {};
    };
    if (size > 0)
        if (const Rc rc = eachPiece(source, underWay, send); rc.failed()) return rc;
    // With a size of 10000 and the last data ending at 4096, the length has to be set, as no write
    // reaches it.
    if (end < static_cast<std::uint64_t>(size)) {  // it ends with a hole
        LIBSSH2_SFTP_ATTRIBUTES whole{};
        whole.flags = LIBSSH2_SFTP_ATTR_SIZE;
        whole.filesize = static_cast<std::uint64_t>(size);
        if (libssh2_sftp_fstat_ex(file, &whole, 1) != 0) return rc::writeFailed;
    }
    // The server may report a failed write as late as here, so the answer to the close counts.
    return file.close() ? rc::success : rc::writeFailed;
}

bool SftpWay::move(const std::string& from, const std::string& to, bool isFolder) {
    // Servers refuse a name that is there; of an empty folder not all do.
    if (isFolder && kindOf(to) != Kind::missing) return false;
    // No flag asks the server to overwrite.
    constexpr long plain = 0;
    return libssh2_sftp_rename_ex(files_, from.c_str(), lengthOf(from), to.c_str(), lengthOf(to), plain) == 0;
}

std::vector<std::string> SftpWay::namesIn(const std::string& folder) {
    std::vector<std::string> names;
    const RemoteHandle list(
        libssh2_sftp_open_ex(files_, folder.c_str(), lengthOf(folder), 0, 0, LIBSSH2_SFTP_OPENDIR));
    char name[4096];
    int length = 0;
    // Zero is the end and a negative length an error; either one ends the list with what it has.
    while (list && (length = libssh2_sftp_readdir_ex(list, name, sizeof name, nullptr, 0, nullptr)) > 0)
        names.emplace_back(name, static_cast<std::size_t>(length));
    // With ".." among the names, removeAll would climb out of its folder.
    std::erase_if(names, [](const std::string& one) { return one == "." || one == ".."; });
    return names;
}

// Unlinking comes first, as it does for files and links alike. A folder is emptied before rmdir,
// which takes empty ones only; what can't be removed stays.
void SftpWay::removeAll(const std::string& path) {
    if (libssh2_sftp_unlink_ex(files_, path.c_str(), lengthOf(path)) == 0 || kindOf(path) != Kind::folder)
        return;
    for (const std::string& name : namesIn(path)) removeAll(path + '/' + name);
    (void)libssh2_sftp_rmdir_ex(files_, path.c_str(), lengthOf(path));
}

}  // namespace zar
