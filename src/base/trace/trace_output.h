// Where trace lines go: a file that grows, a file that wraps, a row of segment
// files, a standard stream or a console. One thread at a time; trace.cpp holds
// the lock.
#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <string>
#include <string_view>

#include "base/files/wrapping_file.h"
#include "base/trace/trace.h"

namespace zar {

// How TRACEMAX and TRACESEGSIZE divide a trace into files, in megabytes.
struct TraceSizes {
    static constexpr std::uint32_t largestFile = 1000;
    static constexpr std::uint32_t unbounded = 0xFFFFFFFF;

    std::uint32_t maximum = 0;  // of the whole trace, 0: no limit
    std::uint32_t segment = 0;  // 0: one file
    std::uint32_t segmentCount = 0;
    std::uint32_t lastSegment = 0;  // size of the last one
    bool given = false;

    void setMaximum(std::uint32_t megabytes);
    void setSegment(std::uint32_t megabytes);
    bool wraps() const { return maximum != 0 || segment != 0; }
    bool segmented() const { return segmentCount > 1; }
    std::uint64_t bytesOf(std::uint32_t segmentNumber) const;
};

// As traceOpen, for somebody outside the process: no file behind a link is written.
Rc traceOpenFromOutside(std::string_view name);

class TraceOutput {
public:
    // The name is one that traceOpen takes, files in their absolute form. Else rc::traceNotOpened.
    enum class Links { follow, refuse };
    Rc open(const std::u16string& name, const TraceSizes& sizes, const TraceConsoleCallback& console,
            Links links = Links::follow);
    Rc write(std::string_view text);
    Rc close();

    bool isOpen() const { return kind_ != Kind::none; }
    bool isFile() const { return kind_ == Kind::plain || kind_ == Kind::wrapping; }
    bool isConsole() const { return kind_ == Kind::console; }
    bool isStandardStream() const { return kind_ == Kind::stream; }
    bool isStandardError() const { return kind_ == Kind::console || stream_ == stderr; }
    // With the number of the segment.
    const std::u16string& name() const { return currentName_; }

private:
    enum class Kind { none, stream, console, plain, wrapping };

    Rc openFile(FileHandle& file, DWORD access, DWORD share, DWORD disposition) const;
    Rc openPlain();
    Rc openWrapping();
    bool continueWrapping();
    Rc nextSegment();
    WrappingFile::Format format() const;

    Kind kind_ = Kind::none;
    Links links_ = Links::follow;
    std::FILE* stream_ = nullptr;
    TraceConsoleCallback console_;
    FileHandle plain_;
    WrappingFile wrapping_;
    TraceSizes sizes_;
    std::uint32_t segment_ = 1;
    std::u16string baseName_;
    std::u16string currentName_;
};

}  // namespace zar
