/*
 * Opens and probes files for callers with wide names and the modes of the C run-time library. In
 * binary mode the descriptor goes straight into a stdio stream; otherwise the stream runs through
 * callbacks that write LF as CR LF and read CR LF as LF. Both entry points turn the name into a
 * LinuxPath first and set errno where that fails.
 */
#include "platform/files/run_time_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <memory>
#include <string>

#include "platform/errors.h"
#include "platform/names/path_map.h"

using namespace zar;

namespace {

int errnoOf(DWORD error) {
    return error == ERROR_INVALID_NAME ? EINVAL : error == ERROR_FILENAME_EXCED_RANGE ? ENAMETOOLONG : ENOENT;
}

// A file in text mode behind the C library's own buffer.
struct TextFile {
    int file;
    bool afterReturn = false;  // the last byte read was a CR that may belong to a line end
};

// The result counts the caller's bytes, not those that went to the file: "a\nb" puts four bytes
// there and returns 3. A cookie stream expects 0 for a failed write, so an error gives 0 and not
// -1.
ssize_t writeText(void* cookie, const char* bytes, std::size_t size) {
    const auto* text = static_cast<TextFile*>(cookie);
    std::string lines;
    lines.reserve(size + size / 16);
    for (std::size_t i = 0; i < size; ++i) {
        if (bytes[i] == '\n') lines += '\r';
        lines += bytes[i];
    }
    for (std::size_t at = 0; at < lines.size();) {
        const ssize_t written = ::write(text->file, lines.data() + at, lines.size() - at);
        if (written < 0 && errno != EINTR) return 0;
        if (written > 0) at += static_cast<std::size_t>(written);
    }
    return static_cast<ssize_t>(size);
}

// A CR at the end of one read waits for the next: from "a\r" and then "\nb" the caller gets "a"
// and "\nb". The text is squeezed in place, which works because out never passes i.
ssize_t readText(void* cookie, char* room, std::size_t size) {
    auto* text = static_cast<TextFile*>(cookie);
    while (true) {
        // A CR that was held back takes one place.
        const std::size_t held = text->afterReturn ? 1 : 0;
        const ssize_t got = ::read(text->file, room + held, size - held);
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return -1;
        if (got == 0 && !held) return 0;
        if (held) room[0] = '\r';
        text->afterReturn = false;
        std::size_t out = 0;
        const std::size_t all = held + static_cast<std::size_t>(got);
        for (std::size_t i = 0; i < all; ++i) {
            // At the end of the file nothing can follow, so a CR goes out as it is.
            if (room[i] == '\r' && i + 1 == all && got > 0 && size > 1) {
                text->afterReturn = true;
                break;
            }
            if (room[i] == '\r' && i + 1 < all && room[i + 1] == '\n') continue;
            room[out++] = room[i];
        }
        // When the read brought only a CR that is now held back, there is nothing to return yet,
        // and 0 would mean the end of the file.
        if (out > 0) return static_cast<ssize_t>(out);
    }
}

int seekText(void* cookie, off64_t* position, int from) {
    auto* text = static_cast<TextFile*>(cookie);
    text->afterReturn = false;
    const off_t reached = lseek(text->file, *position, from);
    if (reached < 0) return -1;
    *position = reached;
    return 0;
}

int closeText(void* cookie) {
    const std::unique_ptr<TextFile> text(static_cast<TextFile*>(cookie));
    return ::close(text->file);
}

}  // namespace

std::FILE* _wfopen(const WCHAR* name, const WCHAR* mode) {
    std::string kind;
    bool binary = false;
    for (; *mode && *mode != u','; ++mode) {
        if (*mode == u'b') binary = true;
        if (*mode == u'r' || *mode == u'w' || *mode == u'a' || *mode == u'+')
            kind += static_cast<char>(*mode);
    }
    // The b is not in kind, so "rb" counts as "r" here; a mode that can write takes
    // Links::trusted.
    const LinuxPath path(name, kind == "r" ? Folder::Links::follow : Folder::Links::trusted);
    if (path.error()) {
        errno = errnoOf(path.error());
        return nullptr;
    }
    const bool both = kind.find('+') != std::string::npos;
    const int access = both ? O_RDWR : kind.starts_with('r') ? O_RDONLY : O_WRONLY;
    const int making = kind.starts_with('w')   ? O_CREAT | O_TRUNC
                       : kind.starts_with('a') ? O_CREAT | O_APPEND
                                               : 0;
    const int file = path.open(access | making, 0666);
    if (file < 0) return nullptr;
    if (binary) return fdopen(file, kind.c_str());
    auto text = std::make_unique<TextFile>(TextFile{file});
    std::FILE* stream = fopencookie(text.get(), kind.c_str(), {readText, writeText, seekText, closeText});
    if (stream) {
        // From here on closeText frees it and closes the descriptor; without a stream both are
        // given up here.
        text.release();
    } else {
        ::close(file);
    }
    return stream;
}

// Mode 0 asks only whether the name exists; bits other than those for reading and writing are
// dropped.
int _waccess(const WCHAR* name, int mode) {
    const LinuxPath path(name);
    if (path.error()) {
        errno = errnoOf(path.error());
        SetLastError(path.error());
        return -1;
    }
    // A link is there even when its target is not.
    return faccessat(AT_FDCWD, path.c_str(), mode & (R_OK | W_OK), mode ? 0 : AT_SYMLINK_NOFOLLOW) == 0
               ? 0
               : (failWithErrno(), -1);
}
