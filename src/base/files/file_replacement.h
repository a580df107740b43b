// New content for a file that matters. It is written to a file beside, brought
// to the disk and renamed: whatever happens, a reader finds the old content or
// the new, whole.
//
//     FileReplacement options;
//     if (Rc rc = options.begin(path); rc.failed()) return rc;
//     if (Rc rc = options.write(bytes); rc.failed()) return rc;
//     return options.commit();
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "base/files/files.h"

namespace zar {

class FileReplacement : NoCopy {
public:
    // Who may read the new file: who could read the old one (everybody, for a
    // file that did not exist), or its owner alone.
    enum class Readers { asBefore, owner };

    // Without a commit the old file stays and the new one is removed.
    ~FileReplacement();

    // In folders that nobody else clears up, what killed processes have left of such files goes first.
    enum class Folder { ours, anybodys };
    Rc begin(std::u16string_view path, Readers readers = Readers::asBefore, Folder folder = Folder::ours);
    Rc write(std::span<const std::uint8_t> bytes);
    Rc write(std::string_view text);
    // Fails when any write did.
    Rc commit();

    // The file beside, for code that writes by itself.
    const FileHandle& file() const { return file_; }

private:
    void discard();

    FileHandle file_;
    std::u16string path_;
    std::u16string beside_;
    FirstFailure failure_;
};

// All at once.
Rc replaceFile(std::u16string_view path, std::span<const std::uint8_t> bytes,
               FileReplacement::Readers readers = FileReplacement::Readers::asBefore);
Rc replaceFile(std::u16string_view path, std::string_view text,
               FileReplacement::Readers readers = FileReplacement::Readers::asBefore);

}  // namespace zar
