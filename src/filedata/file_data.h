// How an object is opened for its stream, and who takes part in the data of a file.
#pragma once

#include <cstdint>
#include <functional>

#include "base/rc.h"
#include "base/text/bytes.h"

namespace zar {

enum class OpenMode : std::uint16_t {
    read = 1,           // others may go on writing
    readStatic = 8,     // others may read only
    write = 2,          // replaces the object
    writeCompared = 3,  // like write; the caller compares before, see fioIsWhatStandsThere
    writeNew = 4,       // rc::alreadyExists when there is one, at the latest from fioClose
    writeForced = 64,   // like write, and attributes of the object that deny it give way
    writeInUse = 65,    // like writeForced, and whoever has the object open keeps the old one
};

// Hears of bytes that the kernel copies; a failure ends the copy.
using FileCopyNews = std::function<Rc(std::uint64_t bytes)>;

// Sees the file's own data, as it stands in the stream that is read.
using FileDataWatch = std::function<void(ByteView)>;

// Makes a restored file's data of what its stream holds in the place of them.
class FileDataMaker {
public:
    using Put = std::function<Rc(ByteView)>;
    virtual ~FileDataMaker() = default;
    virtual Rc write(ByteView bytes, const Put& put) = 0;  // in pieces of any size
    virtual Rc end(const Put& put) = 0;
};

}  // namespace zar
