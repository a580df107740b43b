// How one kind of data becomes a block of an object's stream, and an object again.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "base/files/files.h"
#include "base/text/bytes.h"
#include "filedata/file_data.h"
#include "options/codes.h"

namespace zar {

struct DataHandle;

// An object lives for one row of the SDB vector and one pass over the stream.
class Mechanism {
public:
    explicit Mechanism(DataHandle& object) : object_(object) {}
    virtual ~Mechanism() = default;
    Mechanism(const Mechanism&) = delete;
    Mechanism& operator=(const Mechanism&) = delete;

    // --- Backup ---

    // Tells how many bytes the block will have; with 0 there is none and nothing follows.
    virtual Rc beginRead(std::uint64_t& size) = 0;
    // Reads straight into the caller's room, which never reaches beyond the block. A count
    // of 0 means that no more will come: the stream fills up with zeros what it promised.
    virtual Rc read(std::span<std::uint8_t> room, std::size_t& count) = 0;

    // --- Restore ---

    // A block begins; it may be one more of the same kind.
    virtual Rc beginWrite(std::uint64_t size) = 0;
    // The next bytes, in pieces of any size.
    virtual Rc write(ByteView bytes) = 0;

    // All that the block holds, out of another file. Only the data of a file can come so.
    virtual Rc copy(const FileHandle&, std::uint64_t /*size*/, const FileCopyNews&) { return rc::notOffered; }

    // After the last byte, in either direction.
    virtual Rc end() { return {}; }

protected:
    DataHandle& object_;
};

// A block that says something about the object: short, and whole before anybody uses it.
class MetadataBlock final : public Mechanism {
public:
    // Leaves the block empty when the object has nothing of this kind.
    using Collect = Rc (*)(DataHandle& object, std::vector<std::uint8_t>& block);
    // Keeps what the block says in the data handle, for the time when the object is made
    // and finished. The bytes are from outside.
    using Restore = Rc (*)(DataHandle& object, ByteView block);

    // Larger blocks are refused when they arrive.
    MetadataBlock(DataHandle& object, std::size_t limit, Collect collect, Restore restore)
        : Mechanism(object), limit_(limit), collect_(collect), restore_(restore) {}

    Rc beginRead(std::uint64_t& size) override;
    Rc read(std::span<std::uint8_t> room, std::size_t& count) override;
    Rc beginWrite(std::uint64_t size) override;
    Rc write(ByteView bytes) override;

private:
    const std::size_t limit_;
    const Collect collect_;
    const Restore restore_;
    std::vector<std::uint8_t> block_;
    std::size_t done_ = 0;      // reading: bytes handed out
    std::size_t expected_ = 0;  // writing: size of the whole
};

// Makes a mechanism for an object; null when it has nothing of this kind, or can't take it.
using NewMechanism = std::unique_ptr<Mechanism> (*)(DataHandle& object);

std::unique_ptr<Mechanism> newDfsBlock(DataHandle& object);
std::unique_ptr<Mechanism> newLocalShareBlock(DataHandle& object);
std::unique_ptr<Mechanism> newOfferedShareBlock(DataHandle& object);
std::unique_ptr<Mechanism> newClusterAttributesBlock(DataHandle& object);
std::unique_ptr<Mechanism> newSecurityDescriptorBlock(DataHandle& object);
std::unique_ptr<Mechanism> newLegacySecurityBlock(DataHandle& object);
std::unique_ptr<Mechanism> newReparseBlock(DataHandle& object);
std::unique_ptr<Mechanism> newSparseBlock(DataHandle& object);
std::unique_ptr<Mechanism> newHardLinkBlock(DataHandle& object);
std::unique_ptr<Mechanism> newFileData(DataHandle& object);
// What a service has written down of its database travels in blocks of its kind. As FileSpec::objType has
// them.
namespace databaseOf {
inline constexpr std::uint32_t directory = 0x200, certificates = 0x10000;
}
template <std::uint32_t service>
std::unique_ptr<Mechanism> newServiceData(DataHandle& object);
std::unique_ptr<Mechanism> newRawEncryptedData(DataHandle& object);
std::unique_ptr<Mechanism> newBackupReadData(DataHandle& object);
std::unique_ptr<Mechanism> newNamedStreams(DataHandle& object);
enum class MacintoshStream : std::uint8_t { afpInfo, info, resource, deskTop, indIndex };
template <MacintoshStream stream>
std::unique_ptr<Mechanism> newMacintoshStream(DataHandle& object);

// One of the object's named streams.
Rc openNamedStream(DataHandle& object, std::u16string_view stream, DWORD access, DWORD disposition,
                   FileHandle& file);
// All of them.
void removeNamedStreams(const DataHandle& object);

}  // namespace zar
