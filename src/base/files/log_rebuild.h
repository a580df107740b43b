// Brings a log into the form that its settings ask for: into or out of wrapping,
// to another size, without its old entries. Lines are chosen from the old file
// and become a new one, which takes the old one's name when it is whole.
#pragma once

#include <string>
#include <string_view>

#include "base/files/log_file.h"
#include "platform/files/files.h"

namespace zar {

// How a wrapping log begins and where its newest and oldest lines meet.
WrappingFile::Format logFormat();

using LogHeader = WrappingFile::Header;
std::optional<LogHeader> readLogHeader(const FileHandle& file);

// The file of a log for one alone: other processes, and other logs of this one, wait.
class LogLock : NoCopy {
public:
    explicit LogLock(HANDLE file);
    ~LogLock();

    // Its name leads to another file by now: the log was rebuilt.
    bool isReplaced() const { return facts_.NumberOfLinks == 0; }
    std::uint64_t size() const { return static_cast<std::uint64_t>(facts_.EndOfFile.QuadPart); }

private:
    HANDLE file_;
    FILE_STANDARD_INFO facts_{};
};

// Creates the file when it is missing.
Rc rebuildLog(const std::u16string& name, const LogSettings& settings);

}  // namespace zar
