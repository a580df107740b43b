// A container as a file, and the way from one description in it to the one before. A
// description ends in a trailer:
//
//     8   number        of the transaction, in the order of all
//     8   dataStart     where its data begins: mostly where the description before ends
//     8   factsStart    the data ends here
//     4   checksum      of the facts and of what stands above
//     16  mark
//
// The mark is a secret of the container, so that nothing that a client sends can be taken for a
// description.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "base/files/files.h"
#include "base/rc.h"
#include "base/text/bytes.h"

namespace zar {

using ContainerMark = std::array<std::uint8_t, 16>;

// All of the room. rc::crcMismatch when the file ends before. Any other failure says nothing of what lies
// there: it may be read another day.
Rc readAt(const FileHandle& file, std::uint64_t position, std::span<std::uint8_t> room);
// Appends the bytes. Pages of zeros are left out, all but the last: nothing lies there yet, so
// the file reads as zeros without taking room for them. Sparse disk images live by it.
Rc writeOn(const FileHandle& file, std::uint64_t position, ByteView bytes);
Rc writeAt(const FileHandle& file, std::uint64_t position, ByteView bytes);  // also zeros
Rc cutAt(const FileHandle& file, std::uint64_t size);
Rc sizeOf(const FileHandle& file, std::uint64_t& size);
// The disk gets this part back. False where files can't have holes.
bool freePart(const FileHandle& file, std::uint64_t start, std::uint64_t end);

struct DescriptionPlace {
    std::uint64_t number = 0;
    std::uint64_t dataStart = 0, factsStart = 0;
    std::uint64_t end = 0;  // behind the trailer
};
constexpr std::size_t descriptionTrailer = 44;

// Facts with their trailer, to lie at factsStart.
std::vector<std::uint8_t> describedBytes(const ContainerMark& mark, std::uint64_t number,
                                         std::uint64_t dataStart, std::uint64_t factsStart, ByteView facts);

// From the last description of a container to the first. What is damaged is passed over.
class DescriptionWalk {
public:
    // None that lies before `from`. The file may end before `end`.
    DescriptionWalk(const FileHandle& file, const ContainerMark& mark, std::uint64_t end,
                    std::uint64_t from = 0);

    bool next();
    // Whether one ends right where the walk stands.
    bool isHere() { return !isCut_ && endsAt(end_); }
    // A failure when something could not be read: there may be descriptions that were not found.
    Rc result() const { return failure_.result(); }
    // Some that were passed over had been written: they are damaged.
    bool sawDamage() const { return sawDamage_; }
    const DescriptionPlace& place() const { return place_; }
    ByteView facts() const { return ByteView(bytes_).first(bytes_.size() - descriptionTrailer); }

private:
    bool endsAt(std::uint64_t end);
    bool read(std::uint64_t position, std::span<std::uint8_t> room);
    void readPages(std::uint64_t position, std::span<std::uint8_t> room);

    const FileHandle& file_;
    const ContainerMark mark_;
    std::uint64_t end_;
    bool isCut_ = false, sawDamage_ = false;
    const std::uint64_t from_;
    DescriptionPlace place_;
    std::vector<std::uint8_t> bytes_;
    FirstFailure failure_;
};

}  // namespace zar
