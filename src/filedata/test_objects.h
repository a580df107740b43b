// Short ways to objects and their streams for tests of this room.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/fio.h"
#include "filedata/fs_types.h"
#include "object/file_names.h"
#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "platform/time.h"

namespace zar {

using Stream = std::vector<std::uint8_t>;

// "C:\a\b" as a record.
inline fileSpec_t specOf(std::u16string_view name) {
    const std::size_t last = name.rfind(u'\\');
    return fmNewFileSpec(name.substr(0, 2), name.substr(2, last - 2), name.substr(last));
}

inline attrib_t attribOf(std::u16string_view name) {
    attrib_t attrib;
    EXPECT_EQ(fioGetAttrib(specOf(name), attrib), rc::success) << toUtf8(name);
    return attrib;
}

// The whole stream, read in pieces of this size.
inline Rc readStream(fioHandle& file, Stream& stream, std::size_t piece = 1 << 20,
                     sendMarkerState* marker = nullptr) {
    std::vector<std::uint8_t> room(piece);
    while (true) {
        std::size_t count = 0;
        const Rc rc = fioRead(file, room, count, marker);
        if (rc == rc::finished) return {};
        if (rc.failed()) return rc;
        stream.insert(stream.end(), room.begin(), room.begin() + static_cast<std::ptrdiff_t>(count));
    }
}

inline Stream streamOf(const fileSpec_t& spec, const attrib_t& attrib, std::size_t piece = 1 << 20) {
    Stream stream;
    fioHandlePtr file;
    const Rc opened = fioOpen(spec, &attrib, OpenMode::read, file);
    EXPECT_EQ(opened, rc::success) << toUtf8(fmGetFullName(spec)) << ": " << opened.number();
    if (opened.failed()) return stream;
    EXPECT_EQ(readStream(*file, stream, piece), rc::success);
    EXPECT_EQ(fioClose(file), rc::success);
    return stream;
}
inline Stream streamOf(std::u16string_view name, std::size_t piece = 1 << 20) {
    return streamOf(specOf(name), attribOf(name), piece);
}

inline Rc writeStream(std::u16string_view name, const attrib_t& attrib, ByteView stream,
                      std::size_t piece = 1 << 20, RestoreRun* run = nullptr,
                      OpenMode mode = OpenMode::write) {
    fioHandlePtr file;
    Rc rc = fioOpen(specOf(name), &attrib, mode, file, run);
    while (rc.ok() && !stream.empty()) {
        rc = fioWrite(*file, stream.first(std::min(piece, stream.size())));
        stream = stream.subspan(std::min(piece, stream.size()));
    }
    if (!file) return rc;
    const Rc closed = fioClose(file);
    return rc.failed() ? rc : closed;
}

}  // namespace zar
