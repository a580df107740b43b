// Files by their Windows paths, of any length: open, read, write, seek, sizes,
// read-only views, directory paths, temporary names. Failures are the engine's
// return codes; the trace says which step failed.
//
// Beside this: lock_file.h (exclusion between processes) and file_replacement.h
// (new content for a file that must never be found half written).
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "base/codes.h"
#include "platform/types.h"

namespace zar {

// An open file, closed when the object ends.
class FileHandle {
public:
    FileHandle() = default;
    explicit FileHandle(HANDLE handle) : handle_(handle) {}
    FileHandle(FileHandle&& other) noexcept : handle_(other.release()) {}
    FileHandle& operator=(FileHandle&& other) noexcept;
    ~FileHandle() { static_cast<void>(close()); }

    bool isOpen() const { return handle_ != INVALID_HANDLE_VALUE; }
    HANDLE get() const { return handle_; }
    HANDLE release() { return std::exchange(handle_, INVALID_HANDLE_VALUE); }
    // What the file system reports only now is a failure too.
    Rc close();

private:
    HANDLE handle_ = INVALID_HANDLE_VALUE;
};

// Access, sharing, disposition and flags are the numbers of CreateFileW
// (platform/files/files.h). On a failure the handle is left as it was.
Rc psFileOpen(FileHandle& file, std::u16string_view path, DWORD access, DWORD share, DWORD disposition,
              DWORD flags = 0);

// One read; fewer bytes than asked for may come, 0 only at the end of the file.
Rc psFileRead(const FileHandle& file, std::span<std::uint8_t> buffer, std::size_t& bytesRead);
// Reads until the buffer is full or the file ends.
Rc psFileReadFull(const FileHandle& file, std::span<std::uint8_t> buffer, std::size_t& bytesRead);
// All of the bytes, or a failure.
Rc psFileWrite(const FileHandle& file, std::span<const std::uint8_t> bytes);
// Returns when the data lies on the disk.
Rc psFileSync(const FileHandle& file);

enum class SeekFrom : std::uint32_t { begin = 0, current = 1, end = 2 };
Rc psFileSeekEx(const FileHandle& file, std::int64_t offset, SeekFrom from = SeekFrom::begin,
                std::uint64_t* position = nullptr);

struct FileTimes {
    FILETIME creation{};
    FILETIME lastAccess{};
    FILETIME lastWrite{};
};
Rc psFileGetTime(const FileHandle& file, FileTimes& times);
// A time of zero leaves the file's own.
Rc psFileSetTime(const FileHandle& file, const FileTimes& times);

bool psFileExists(std::u16string_view path);
bool psFileExistsA(std::string_view path);
// Fails with rc::alreadyExists when there is an object of the new name.
Rc psFileRename(std::u16string_view from, std::u16string_view to);

Rc psFileGetFileSize(std::u16string_view path, std::uint64_t& size);
// The space that the file takes on the disk.
Rc psFileGetCompressedFileSize(std::u16string_view path, std::uint64_t& size);

// --- Read-only views ---

// A file's bytes in memory, for as long as the object lives.
class FileView {
public:
    FileView() = default;
    FileView(FileView&& other) noexcept;
    FileView& operator=(FileView&& other) noexcept;
    ~FileView();

    std::span<const std::uint8_t> bytes() const { return bytes_; }

private:
    friend Rc psFileMap(FileView&, std::u16string_view, std::uint64_t, std::optional<std::size_t>);
    void* view_ = nullptr;
    std::span<const std::uint8_t> bytes_;
};

// The whole file, or the part that begins at any offset; a part that reaches
// past the end of the file is cut there.
Rc psFileMap(FileView& view, std::u16string_view path, std::uint64_t offset = 0,
             std::optional<std::size_t> length = std::nullopt);

// --- Directories and names ---

// Creates every missing directory of a path: a drive path, one on this
// computer's administrative share, or one relative to the current directory.
// rc::invalidParameter for any other, rc::systemError when a directory can't be
// made; the last error then tells the cause.
Rc psFileCreateDir(std::u16string_view path);
inline bool psFileCreateDirOK(std::u16string_view path) {
    return psFileCreateDir(path).ok();
}

// The local, absolute form of such a path; nothing when it has none.
std::optional<std::u16string> psFileLocalName(std::u16string_view path);

// Writes the path below the base as the file system spells it. rc::spelledOtherwise when a
// component is found under another name only.
Rc psFileCheckPathCase(std::u16string_view base, std::u16string_view path, std::u16string& spelled);

// A name that no object of the directory has, backslash included, for an
// operation that fails when the name is taken meanwhile (rename, link). Files
// come from psCreateTempFile.
std::u16string psGetAccessibleTempName(std::u16string_view directory, std::u16string_view fileName,
                                       bool inUse = false);

// A new file in the given directory, or in the system's one for temporary files.
// Nobody can have put another in its place, and unless the caller asks for what
// the process gives everything it makes, only its owner may read it.
enum class TempFileFor { owner, asUsual };
Rc psCreateTempFile(FileHandle& file, std::u16string& path, std::u16string_view directory = {},
                    TempFileFor readers = TempFileFor::owner);

// --- Volumes ---

// Locks an open volume for this process, trying for ten seconds; rc::ioFailure.
Rc psFileLock(const FileHandle& volume);
Rc psFileUnlock(const FileHandle& volume);

}  // namespace zar
