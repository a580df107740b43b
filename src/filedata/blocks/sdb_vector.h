// The SDB vector: which blocks a stream may have, in the order in which they are written.
// Blocks that the object's own making needs (protection, sparse ranges) come before its data.
#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>

#include "filedata/backup_stream.h"
#include "filedata/blocks/mechanism.h"

namespace zar {

// The kind of object a row is meant for; "all" is the one value that covers several kinds.
enum class SdbObjects : std::uint8_t { all, files, directories, systemObjects };
// In the table the metadata rows run up to and including metadataEnd, and the data rows follow it.
enum class SdbPart : std::uint8_t { metadata, data };

// The place of a row is part of its meaning, for the table's order is the order of writing. A new
// row must go where its block belongs: sparseRanges, for example, stands before fileData.
struct SdbRow {
    // The key of the search below, which stops at the first match; a second row with the same type
    // would never be found.
    BlockType type;
    SdbObjects objects;
    SdbPart part;
    // A function that is set may still return null for a particular object, as newNamedStreams
    // does where the file system has no named streams. So both the pointer and its result have to
    // be checked.
    NewMechanism make;  // null: this client neither writes such blocks nor applies them
};

// clang-format off
inline constexpr SdbRow sdbVector[] = {
    {BlockType::dfsLink,            SdbObjects::directories,   SdbPart::metadata, newDfsBlock},
    {BlockType::share,              SdbObjects::directories,   SdbPart::metadata, newLocalShareBlock},
    {BlockType::directoryShare,     SdbObjects::directories,   SdbPart::metadata, newOfferedShareBlock},
    {BlockType::securityDescriptor, SdbObjects::all,           SdbPart::metadata, newSecurityDescriptorBlock},
    {BlockType::security,           SdbObjects::all,           SdbPart::metadata, newLegacySecurityBlock},
    {BlockType::vorrelAttributes,   SdbObjects::all,           SdbPart::metadata, newClusterAttributesBlock},
    {BlockType::reparseData,        SdbObjects::all,           SdbPart::metadata, newReparseBlock},
    {BlockType::sparseRanges,       SdbObjects::files,         SdbPart::metadata, newSparseBlock},
    {BlockType::afpAfpInfo,         SdbObjects::all,           SdbPart::metadata, newMacintoshStream<MacintoshStream::afpInfo>},
    {BlockType::afpInfo,            SdbObjects::all,           SdbPart::metadata, newMacintoshStream<MacintoshStream::info>},
    {BlockType::afpResource,        SdbObjects::all,           SdbPart::metadata, newMacintoshStream<MacintoshStream::resource>},
    {BlockType::afpDeskTop,         SdbObjects::all,           SdbPart::metadata, newMacintoshStream<MacintoshStream::deskTop>},
    {BlockType::afpIndIndex,        SdbObjects::all,           SdbPart::metadata, newMacintoshStream<MacintoshStream::indIndex>},
    {BlockType::directoryService,   SdbObjects::systemObjects, SdbPart::metadata, newServiceData<databaseOf::directory>},
    {BlockType::certificateService, SdbObjects::systemObjects, SdbPart::metadata, newServiceData<databaseOf::certificates>},
    {BlockType::hardLinks,          SdbObjects::files,         SdbPart::metadata, newHardLinkBlock},
    {BlockType::metadataEnd,        SdbObjects::all,           SdbPart::metadata, nullptr},
    {BlockType::fileData,           SdbObjects::files,         SdbPart::data,     newFileData},
    {BlockType::rawEncrypted,       SdbObjects::all,           SdbPart::data,     newRawEncryptedData},
    {BlockType::backupRead,         SdbObjects::all,           SdbPart::data,     newBackupReadData},
    {BlockType::namedStreams,       SdbObjects::all,           SdbPart::data,     newNamedStreams},
};
// clang-format on

// Null for a type that no row has.
constexpr const SdbRow* fioFindSdbRow(BlockType type) {
    // Goes through the rows from the start: hardLinks gives the address of sdbVector[15].
    const SdbRow* row = std::find_if(std::begin(sdbVector), std::end(sdbVector),
                                     [type](const SdbRow& candidate) { return candidate.type == type; });
    // The row belongs to the table and stays valid, so nobody frees it. A null here is not the
    // same as a null make: metadataEnd has a row, but nothing to make a block with.
    return row == std::end(sdbVector) ? nullptr : row;
}

}  // namespace zar
