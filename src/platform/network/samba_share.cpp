#include "platform/network/samba_share.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <string.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>
#include <mutex>
#include <type_traits>
#include <utility>

#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/network/no_pipe_signal.h"
#include "platform/security/access_list.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "platform/time.h"

namespace zar {
namespace {

// --- What the library expects ---

using SMBCCTX = void;
using AskLogin = void (*)(SMBCCTX* context, const char* server, const char* share, char* domain,
                          int domainSize, char* user, int userSize, char* password, int passwordSize);

struct DirectoryEntry {
    unsigned type, size, commentSize;
    char* comment;
    unsigned nameSize;
    char name[1];
};
constexpr unsigned typeFolder = 7;
constexpr int encipherIfPossible = 1;
constexpr int longestWait = 120000;  // milliseconds for an answer

struct Library {
    SMBCCTX* (*new_context)();
    SMBCCTX* (*init_context)(SMBCCTX*);
    int (*free_context)(SMBCCTX*, int endAll);
    SMBCCTX* (*set_context)(SMBCCTX*);
    void (*setTimeout)(SMBCCTX*, int);
    void (*setOptionUserData)(SMBCCTX*, void*);
    void* (*getOptionUserData)(SMBCCTX*);
    void (*setFunctionAuthDataWithContext)(SMBCCTX*, AskLogin);
    void (*setOptionDebugToStderr)(SMBCCTX*, int);
    void (*setOptionFullTimeNames)(SMBCCTX*, int);
    void (*setOptionNoAutoAnonymousLogin)(SMBCCTX*, int);
    void (*setOptionSmbEncryptionLevel)(SMBCCTX*, int);
    int (*open)(const char* url, int flags, mode_t mode);
    off_t (*lseek)(int file, off_t at, int from);
    ssize_t (*write)(int file, const void* bytes, std::size_t size);
    int (*ftruncate)(int file, off_t size);
    int (*close)(int file);
    int (*stat)(const char* url, struct stat* facts);
    int (*mkdir)(const char* url, mode_t mode);
    int (*rename)(const char* from, const char* to);
    int (*unlink)(const char* url);
    int (*rmdir)(const char* url);
    int (*opendir)(const char* url);
    DirectoryEntry* (*readdir)(unsigned folder);
    int (*closedir)(int folder);
    int (*setxattr)(const char* url, const char* name, const void* value, std::size_t size, int flags);

    bool load() {
        void* const library = dlopen("libsmbclient.so.0", RTLD_NOW | RTLD_LOCAL);
        if (!library) return false;
        const auto take = [library](auto& function, const char* name) {
            function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(dlsym(library, name));
            return function != nullptr;
        };
#define ZAR_TAKE(name) take(name, "smbc_" #name)
        return ZAR_TAKE(new_context) && ZAR_TAKE(init_context) && ZAR_TAKE(free_context) &&
               ZAR_TAKE(set_context) && ZAR_TAKE(setTimeout) && ZAR_TAKE(setOptionUserData) &&
               ZAR_TAKE(getOptionUserData) && ZAR_TAKE(setFunctionAuthDataWithContext) &&
               ZAR_TAKE(setOptionDebugToStderr) && ZAR_TAKE(setOptionFullTimeNames) &&
               ZAR_TAKE(setOptionNoAutoAnonymousLogin) && ZAR_TAKE(setOptionSmbEncryptionLevel) &&
               ZAR_TAKE(open) && ZAR_TAKE(lseek) && ZAR_TAKE(write) && ZAR_TAKE(ftruncate) &&
               ZAR_TAKE(close) && ZAR_TAKE(stat) && ZAR_TAKE(mkdir) && ZAR_TAKE(rename) && ZAR_TAKE(unlink) &&
               ZAR_TAKE(rmdir) && ZAR_TAKE(opendir) && ZAR_TAKE(readdir) && ZAR_TAKE(closedir) &&
               ZAR_TAKE(setxattr);
#undef ZAR_TAKE
    }
};

const Library* library() {
    static const struct Loaded {
        Loaded() : isThere(functions.load()) {}
        Library functions{};
        bool isThere;
    } loaded;
    return loaded.isThere ? &loaded.functions : nullptr;
}

// The library has one state for the whole process, and one connection of ours is in place there at a time.
std::mutex& libraryMutex() {
    static auto* const mutex = new std::mutex;
    return *mutex;
}

DWORD failure() {
    return errno == ENOENT ? ERROR_PATH_NOT_FOUND : errorFromErrno(errno);
}

// "REVISION:1,OWNER:S-1-5-18,ACL:S-1-1-0:0/3/2032127". What allows something under conditions is left out;
// empty when somebody is denied something under conditions.
std::string listInWords(SecurityBytes descriptor, bool withOwner) {
    Sid owner, group;
    BOOL present = FALSE;
    SecurityBytes list;
    std::string words = "REVISION:1";
    if (withOwner && GetSecurityDescriptorOwner(descriptor, &owner) && owner.valid())
        words += ",OWNER:" + toUtf8(owner.text());
    if (withOwner && GetSecurityDescriptorGroup(descriptor, &group) && group.valid())
        words += ",GROUP:" + toUtf8(group.text());
    if (!GetSecurityDescriptorDacl(descriptor, &present, &list) || !present) return {};
    const auto entries = readAccessList(list);
    if (!entries) return {};
    for (const AccessEntry& entry : *entries) {
        constexpr BYTE allowObject = 5, allowIf = 9, allowObjectIf = 11;
        if (entry.type == allowObject || entry.type == allowIf || entry.type == allowObjectIf) continue;
        if (entry.type > AccessEntry::deny) return {};
        words += ",ACL:" + toUtf8(entry.sid.text()) + ':' + std::to_string(entry.type) + '/' +
                 std::to_string(entry.flags) + '/' + std::to_string(entry.mask);
    }
    return words;
}

class SambaShare final : public RemoteShare {
public:
    SambaShare(std::string place, const std::string& user, std::string_view password)
        : place_(std::move(place)), password_(password) {
        const std::size_t backslash = user.find('\\');
        if (backslash != user.npos) domain_ = user.substr(0, backslash);
        user_ = user.substr(backslash == user.npos ? 0 : backslash + 1);
    }
    ~SambaShare() override {
        if (context_) {
            const Turn turn(*this);
            if (file_ >= 0) library()->close(file_);
            library()->set_context(nullptr);
            library()->free_context(context_, 1);
        }
        explicit_bzero(password_.data(), password_.size());
    }

    DWORD open() {
        const std::lock_guard lock(libraryMutex());
        const NoPipeSignal none;
        SMBCCTX* const made = library()->new_context();
        if (!made) return ERROR_NOT_ENOUGH_MEMORY;
        library()->setOptionUserData(made, this);
        library()->setFunctionAuthDataWithContext(made, tellLogin);
        library()->setOptionDebugToStderr(made, 1);
        library()->setOptionFullTimeNames(made, 1);
        library()->setOptionNoAutoAnonymousLogin(made, 1);
        library()->setOptionSmbEncryptionLevel(made, encipherIfPossible);
        library()->setTimeout(made, longestWait);
        context_ = library()->init_context(made);
        if (!context_) {
            library()->free_context(made, 1);
            return ERROR_NOT_SUPPORTED;
        }
        library()->set_context(context_);
        struct stat facts;
        errno = 0;
        if (library()->stat(urlOf("").c_str(), &facts) == 0) return ERROR_SUCCESS;
        return errno == EPERM                       ? ERROR_LOGON_FAILURE
               : errno == ENOENT || errno == ENODEV ? ERROR_BAD_NET_NAME
                                                    : failure();
    }

    Kind kindOf(const std::string& name) override {
        const Turn turn(*this);
        struct stat facts;
        if (library()->stat(urlOf(name).c_str(), &facts) != 0)
            return errno == ENOENT || errno == ENOTDIR ? Kind::missing : Kind::file;
        return S_ISDIR(facts.st_mode) ? Kind::folder : Kind::file;
    }

    DWORD list(const std::string& folder, std::vector<Entry>& entries) override {
        const Turn turn(*this);
        const int opened = library()->opendir(urlOf(folder).c_str());
        if (opened < 0) return failure();
        while (const DirectoryEntry* const entry = library()->readdir(static_cast<unsigned>(opened))) {
            const std::string name(entry->name, entry->nameSize);
            if (name != "." && name != "..")
                entries.push_back({name, entry->type == typeFolder ? Kind::folder : Kind::file});
        }
        library()->closedir(opened);
        return ERROR_SUCCESS;
    }

    DWORD look(const std::string& name, Facts& facts) override {
        const Turn turn(*this);
        struct stat found;
        if (library()->stat(urlOf(name).c_str(), &found) != 0) return failure();
        facts = {static_cast<std::uint64_t>(found.st_size), found.st_ctime, found.st_atime, found.st_mtime};
        return ERROR_SUCCESS;
    }

    DWORD makeFolder(const std::string& name) override {
        const Turn turn(*this);
        constexpr mode_t usual = 0755;
        return library()->mkdir(urlOf(name).c_str(), usual) == 0 ? ERROR_SUCCESS : failure();
    }

    DWORD create(const std::string& name) override {
        const Turn turn(*this);
        constexpr mode_t usual = 0644;
        file_ = library()->open(urlOf(name).c_str(), O_WRONLY | O_CREAT | O_EXCL, usual);
        at_ = size_ = 0;
        return file_ >= 0 ? ERROR_SUCCESS : failure();
    }

    DWORD write(std::uint64_t at, std::string_view bytes) override {
        const Turn turn(*this);
        if (at != at_ && library()->lseek(file_, static_cast<off_t>(at), SEEK_SET) < 0) return failure();
        at_ = at;
        while (!bytes.empty()) {
            const ssize_t count = library()->write(file_, bytes.data(), bytes.size());
            if (count <= 0) return count == 0 ? ERROR_DISK_FULL : failure();
            bytes.remove_prefix(static_cast<std::size_t>(count));
            at_ += static_cast<std::uint64_t>(count);
        }
        size_ = std::max(size_, at_);
        return ERROR_SUCCESS;
    }

    DWORD close(std::uint64_t size) override {
        const Turn turn(*this);
        DWORD error = ERROR_SUCCESS;
        if (size > size_ && library()->ftruncate(file_, static_cast<off_t>(size)) != 0) error = failure();
        if (library()->close(std::exchange(file_, -1)) != 0 && !error) error = failure();
        return error;
    }

    // Who may not give files away gets them, and the rights stay.
    DWORD setFacts(const std::string& name, const NtfsFacts& facts) override {
        const Turn turn(*this);
        const std::string url = urlOf(name);
        constexpr DWORD settable = FILE_ATTRIBUTE_READONLY | FILE_ATTRIBUTE_HIDDEN | FILE_ATTRIBUTE_SYSTEM |
                                   FILE_ATTRIBUTE_ARCHIVE | FILE_ATTRIBUTE_NOT_CONTENT_INDEXED;
        char words[200];
        const int size = std::snprintf(
            words, sizeof words, "MODE:0x%x,CREATE_TIME:%lld,ACCESS_TIME:%lld,WRITE_TIME:%lld,CHANGE_TIME:0",
            facts.attributes & settable, static_cast<long long>(unixSeconds(facts.created)),
            static_cast<long long>(unixSeconds(facts.accessed)),
            static_cast<long long>(unixSeconds(facts.written)));
        if (library()->setxattr(url.c_str(), "system.dos_attr.*", words, static_cast<std::size_t>(size) + 1,
                                0) != 0)
            return failure();
        // At last: it may leave us no rights.
        const auto protect = [&](bool withOwner) {
            const std::string list = listInWords(facts.security, withOwner);
            if (list.empty()) errno = ENOTSUP;
            return !list.empty() && library()->setxattr(url.c_str(), "system.nt_sec_desc.*", list.c_str(),
                                                        list.size() + 1, 0) == 0;
        };
        if (!facts.security.empty() && !protect(true) && !protect(false)) return failure();
        return ERROR_SUCCESS;
    }

    // The library writes over what is there. So the new name is ours before: an empty file that nobody else
    // has made.
    DWORD move(const std::string& from, const std::string& to, Kind kind) override {
        const Turn turn(*this);
        const std::string source = urlOf(from), target = urlOf(to);
        struct stat facts;
        if (kind == Kind::file) {
            const int placeholder = library()->open(target.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0600);
            if (placeholder < 0) return failure();
            library()->close(placeholder);
        } else if (library()->stat(target.c_str(), &facts) == 0) {
            return ERROR_ALREADY_EXISTS;
        }
        if (library()->rename(source.c_str(), target.c_str()) == 0) return ERROR_SUCCESS;
        const DWORD error = failure();
        if (kind == Kind::file) library()->unlink(target.c_str());
        return error;
    }

    DWORD remove(const std::string& name, Kind kind) override {
        const Turn turn(*this);
        const std::string url = urlOf(name);
        return (kind == Kind::folder ? library()->rmdir(url.c_str()) : library()->unlink(url.c_str())) == 0
                   ? ERROR_SUCCESS
                   : failure();
    }

private:
    class Turn {
    public:
        explicit Turn(const SambaShare& share) : lock_(libraryMutex()) {
            library()->set_context(share.context_);
            errno = 0;
        }

    private:
        const std::lock_guard<std::mutex> lock_;
        const NoPipeSignal none_;
    };

    static void tellLogin(SMBCCTX* context, const char*, const char*, char* domain, int domainSize,
                          char* user, int userSize, char* password, int passwordSize) {
        const auto& share = *static_cast<const SambaShare*>(library()->getOptionUserData(context));
        const auto put = [](char* room, int size, const std::string& text) {
            std::snprintf(room, static_cast<std::size_t>(size), "%s", text.c_str());
        };
        if (!share.domain_.empty()) put(domain, domainSize, share.domain_);
        put(user, userSize, share.user_);
        put(password, passwordSize, share.password_);
    }

    std::string urlOf(std::string_view name) const {
        std::string url = "smb://" + place_ + '/';
        for (const char c : name) {
            const auto byte = static_cast<unsigned char>(c);
            const bool isPlain = isAsciiLetterOrDigit(c) || c == '/' || c == '.' || c == '-' || c == '_';
            char coded[4];
            std::snprintf(coded, sizeof coded, "%%%02X", unsigned{byte});
            url += isPlain ? std::string(1, c) : coded;
        }
        return url;
    }

    const std::string place_;  // "pc/C$"
    std::string domain_, user_, password_;
    SMBCCTX* context_ = nullptr;
    int file_ = -1;
    std::uint64_t at_ = 0, size_ = 0;
};

}  // namespace

DWORD openSambaShare(std::u16string_view remoteName, std::u16string_view user, std::string_view password,
                     std::unique_ptr<RemoteShare>& share) {
    std::string place = toUtf8(remoteName);
    const std::size_t slash = place.find('\\', 2);
    if (!place.starts_with("\\\\") || slash == place.npos || place.find_first_of("/@?%;:", 2) != place.npos)
        return ERROR_BAD_NETPATH;
    place[slash] = '/';
    if (!library()) return ERROR_NOT_SUPPORTED;
    auto opened = std::make_unique<SambaShare>(place.substr(2), toUtf8(user), password);
    const DWORD error = opened->open();
    if (!error) share = std::move(opened);
    return error;
}

}  // namespace zar
