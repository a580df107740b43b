// A text file that stays below a size: when it is full, writing goes on at its
// top, over the oldest lines. The first line tells where the next text goes,
// and the end-of-data text stands there. Traces and logs are such files.
//
//     HEADER 212         1000 ...   <- where the next text goes, in 12 characters
//     ... newest lines ...
//     END OF DATA                   <- at byte 212
//     ... oldest lines ...
//     continued at the beginning
//
// The text and the mark behind it are one write, the offset another: a process
// killed between the two loses nothing, because open() looks for the mark.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/files/files.h"

namespace zar {

class WrappingFile {
public:
    // All texts as they stand in the file, line ends included.
    struct Format {
        std::string headerStart;  // the offset follows it
        std::string endOfData;
        std::string wrapped;       // ends the file where writing went back to the top
        bool fillWrapped = false;  // after it blanks and "*" up to exactly the maximum size
    };
    static constexpr std::size_t offsetWidth = 12;

    // The numbers in the first line; nothing for a line that begins otherwise.
    struct Header {
        std::uint64_t next = 0;
        std::uint64_t maximumSize = 0;
        std::uint64_t length = 0;  // of the line, with its end
    };
    static std::optional<Header> readHeader(const FileHandle& file, std::string_view start);

    // The header as it stands at byte 0; "rest" ends with its line end.
    static std::string header(const Format& format, std::uint64_t next, std::string_view rest);

    WrappingFile() = default;

    // A new header in an empty file.
    Rc create(FileHandle file, Format format, std::uint64_t maximumSize, std::string_view headerRest);
    // A file that has its header, whose lines begin at "start".
    Rc open(FileHandle file, Format format, std::uint64_t maximumSize, std::uint64_t start);
    bool isOpen() const { return file_.isOpen(); }
    Rc close() { return file_.close(); }

    HANDLE handle() const { return file_.get(); }
    std::uint64_t next() const { return next_; }
    bool fits(std::size_t length) const;

    // Another process may have written since: takes the offset from the header.
    void refresh();

    // Writes at the place for it, after going back to the top when it does not
    // fit. After a failure the file ends where it ended before.
    Rc write(std::string_view text);

    // A last text in place of the mark, before the file is closed for good.
    Rc finish(std::string_view text) { return put(next_, text); }
    // Goes on behind such a text, so that it stays.
    void skip(std::string_view text);

private:
    Rc put(std::uint64_t at, std::string_view text);
    Rc putOffset();
    Rc goToTop();
    std::uint64_t findEnd(std::uint64_t recorded);

    FileHandle file_;
    Format format_;
    std::uint64_t maximumSize_ = 0;
    std::uint64_t start_ = 0;
    std::uint64_t next_ = 0;
};

}  // namespace zar
