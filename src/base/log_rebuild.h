// Brings a log into the form that its settings ask for: into or out of wrapping,
// to another size, without its old entries. Lines are chosen from the old file
// and become a new one, which takes the old one's name when it is whole.
#pragma once

#include <string>
#include <string_view>

#include "base/log_file.h"

namespace zar {

// How a wrapping log begins and where its newest and oldest lines meet.
WrappingFile::Format logFormat();

// The numbers in the first line of a wrapping log; nothing for another first line.
struct LogHeader {
    std::uint64_t next = 0;
    std::uint64_t maximumSize = 0;
    std::uint64_t length = 0;  // of the line, with its end
};
std::optional<LogHeader> readLogHeader(const FileHandle& file);

// Creates the file when it is missing.
Rc rebuildLog(const std::u16string& name, const LogSettings& settings);

}  // namespace zar
