#include "vm/guest/archives.h"

#include <archive.h>
#include <archive_entry.h>

#include <memory>
#include <string>

#include "base/codes.h"
#include "base/files/files.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/text/parts.h"
#include "vm/guest/guest_files.h"

namespace zar {
namespace {

constexpr std::size_t piece = 64 << 10;
using Reader = std::unique_ptr<archive, decltype(&archive_read_free)>;

// The folders above it are made. rc::invalidParameter for a name that is no plain one.
Rc placeOf(std::string_view name, bool isFolder, std::u16string& path) {
    int depth = 0;
    while (!name.empty()) {
        const std::string_view part = takePart(name, '/');
        if (part.empty() || part == ".") continue;
        if (!isPlainGuestName(part)) return rc::invalidParameter;
        if (++depth > deepestGuestFolder) return rc::limitReached;
        appendWindowsName(path += u'\\', part);
        if (isFolder || !name.empty())
            if (const Rc rc = psFileCreateDir(path); rc.failed()) return rc;
    }
    return {};
}

Rc write(archive* reader, const std::u16string& path, std::uint64_t& room) {
    FileHandle file;
    Rc rc = psFileOpen(file, path, GENERIC_WRITE, 0, CREATE_ALWAYS);
    std::uint8_t bytes[piece];
    while (rc.ok()) {
        const la_ssize_t count = archive_read_data(reader, bytes, sizeof bytes);
        if (count < 0) rc = rc::readFailed;
        if (count <= 0) break;
        const auto size = static_cast<std::size_t>(count);
        if (size > room) return rc::limitReached;
        room -= size;
        rc = psFileWrite(file, std::span(bytes).first(size));
    }
    const Rc closed = file.isOpen() ? file.close() : Rc();
    return rc.failed() ? rc : closed;
}

Rc copy(const std::u16string& from, const std::u16string& to, std::uint64_t& room) {
    std::uint64_t size = 0;
    if (psFileGetFileSize(from, size).failed()) return rc::invalidParameter;
    if (size > room) return rc::limitReached;
    room -= size;
    return CopyFileW(from.c_str(), to.c_str(), FALSE) ? rc::success : rc::writeFailed;
}

}  // namespace

Rc UnZipFile(std::u16string_view archive, std::u16string_view destination) {
    const Reader reader(archive_read_new(), archive_read_free);
    archive_read_support_filter_gzip(reader.get());
    archive_read_support_format_tar(reader.get());
    archive_read_support_format_zip(reader.get());
    const LinuxPath file(archive);
    if (file.error() || archive_read_open_filename(reader.get(), file.c_str(), piece) != ARCHIVE_OK)
        return rc::notFound;
    FirstFailure failure;
    std::uint64_t room = mostGuestBytes;
    while (true) {
        archive_entry* entry = nullptr;
        const int answer = archive_read_next_header(reader.get(), &entry);
        if (answer == ARCHIVE_EOF) return failure.result();
        if (answer < ARCHIVE_WARN) return rc::readFailed;
        const bool isFolder = archive_entry_filetype(entry) == AE_IFDIR;
        const char* const name = archive_entry_pathname(entry);
        const char* const sameAs = archive_entry_hardlink(entry);  // a second name of one that has come
        if (!isFolder && !sameAs && archive_entry_filetype(entry) != AE_IFREG) continue;
        std::u16string path(destination), other(destination);
        Rc rc = name ? placeOf(name, isFolder, path) : rc::invalidParameter;
        if (rc.ok() && sameAs) rc = placeOf(sameAs, false, other);
        if (rc.ok() && !isFolder) rc = sameAs ? copy(other, path, room) : write(reader.get(), path, room);
        if (rc.failed() && rc != rc::invalidParameter) return rc;
        failure.note(rc);
    }
}

}  // namespace zar
