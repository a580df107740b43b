// The backup data stream: all that an object holds, its data and what is known
// about it, as one run of bytes. It is what a storage server keeps, so its bytes
// depend on the object alone.
//
//   main header    1 byte   version of the stream: 5 is written, 1 to 5 are read
//   block, again and again
//     header       1 byte   BlockType
//                  8 bytes  size of what follows, big-endian (version 1: 4 bytes)
//     bytes                 as the block's mechanism made them
//
// Blocks that describe the object come first, its data last. When the sender keeps
// the two apart (sendMarkerState), an empty block of type metadataEnd closes the
// first part and the second begins with a main header of its own. In front of the
// data part a sender may put a stream data header: 0x80, its version and 10 bytes
// (9 in its versions 1 to 3), the last of them the main header.
//
// An object without any block has an empty stream.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace zar {

inline constexpr std::uint8_t streamVersion = 5;
inline constexpr std::size_t blockHeaderSize = 9;

enum class BlockType : std::uint8_t {
    endOfStream = 0,
    fileData = 2,
    security = 14,  // in four parts
    afpAfpInfo = 19,
    afpInfo = 20,
    afpResource = 21,
    afpDeskTop = 22,
    afpIndIndex = 23,
    share = 26,
    sparseRanges = 29,
    reparseData = 30,
    backupRead = 31,  // everything, as BackupRead gives it
    namedStreams = 32,
    directoryService = 33,
    dfsLink = 34,
    rawEncrypted = 36,
    certificateService = 37,
    directoryShare = 40,
    securityDescriptor = 41,  // in one piece
    hardLinks = 42,
    vorrelAttributes = 44,  // of the cluster file system
    metadataEnd = 99,
};

// Where the two parts of an object's stream meet. The sender keeps one for each
// object and passes it to every fioRead; no call then returns bytes of both parts.
struct sendMarkerState {
    // --- Set by the sender, before the first call ---
    bool markerProtocol = false;  // the parts travel apart, with markers between them
    // The sender writes `dataHeader` in front of the data part itself.
    bool dataHeaderApart = false;
    // The sender puts zeros into the one part that it sends: see `zeros`.
    bool passesHoles = false;

    // --- Set by fioRead ---
    enum class Part : std::uint8_t { none, metadata, data };
    Part part = Part::none;  // what the bytes of the last call belong to
    bool bHasMetadata = false;
    bool bHasData = false;
    bool hasManyHoles = false;  // see mostPackedHoles

    // A part begins with these bytes: its marker is due before them. Cleared by who sends it.
    bool metadataMarker = false;
    bool dataMarker = false;

    // So many zeros of a hole stand behind these bytes, and were not read. Cleared by who puts them there.
    std::uint64_t zeros = 0;

    // Main header and first block header of the data part.
    std::array<std::uint8_t, 1 + blockHeaderSize> dataHeader{};
};

}  // namespace zar
