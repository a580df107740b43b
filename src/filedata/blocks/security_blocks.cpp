// The two blocks that carry an object's security descriptor. One is written, whole or in
// the four parts of old backups; either is taken back.
#include "base/text/format.h"
#include "base/trace/failed_step.h"
#include "base/trace/trace_flags.h"
#include "base/win32_rc.h"
#include "filedata/attributes/change_mark.h"
#include "filedata/blocks/mechanism.h"
#include "filedata/blocks/security_access.h"
#include "filedata/codes.h"
#include "filedata/data_handle.h"
#include "filedata/owners_back.h"
#include "platform/files/open_file.h"
#include "platform/security/security.h"

namespace zar {
namespace {

constexpr std::size_t largestDescriptor = 1 << 20;

// What the walk has read owner, group and mode for, when there was no more and nothing has changed since.
// Else empty.
std::vector<std::uint8_t> knownSecurityOf(const DataHandle& object) {
    const depAttrib_t& seen = object.attrib.dep;
    const DiskFile* const file = objectOf<DiskFile>(object.file.get());
    const bool isKnown = seen.changeMark != 0 && !(seen.changeMark & justChanged) && seen.securityCRC != 0;
    if (!file || !isKnown || !fioHadMark(object.file.get(), seen.changeMark)) return {};
    std::vector<std::uint8_t> plain = securityOf(file->openedAs().posix);
    const SecurityFacts facts = securityFactsOf(plain);
    const bool isAll = facts.size == seen.dwSecDescSize && facts.crc == seen.securityCRC;
    return isAll ? std::move(plain) : std::vector<std::uint8_t>();
}

class SecurityDescriptorBlock : public MetadataBlock {
public:
    explicit SecurityDescriptorBlock(DataHandle& object) : MetadataBlock(object, largestDescriptor) {}

private:
    Rc collect(std::vector<std::uint8_t>& block) override {
        if (testFlag(TEST_LEGACYNTSECURITY)) return {};
        block = knownSecurityOf(object_);
        const Rc rc = block.empty()
                          ? TransWin32RC(readFileSecurity(object_.file.get(), block),
                                         u"NTSecurityReadV2(): GetSecurityInfo", object_.snapshotErrors())
                          : Rc();
        if (rc.failed())
            return failedStep(TR_ACL, "GetFileSecurityInfo",
                              formatText(u"the rights of '%s' can't be read", object_.name), rc);
        const std::vector<std::uint8_t> names = namesForBackup(object_, block);
        block.insert(block.end(), names.begin(), names.end());
        return rc;
    }
    Rc restore(ByteView block) override {
        if (!IsValidSecurityDescriptor(block)) return rc::attributesUnreadable;
        takeSecurity(object_, {block.begin(), block.end()});
        return {};
    }
};

class LegacySecurityBlock : public MetadataBlock {
public:
    explicit LegacySecurityBlock(DataHandle& object) : MetadataBlock(object, largestDescriptor) {}

private:
    Rc collect(std::vector<std::uint8_t>& block) override {
        if (!testFlag(TEST_LEGACYNTSECURITY)) return {};
        LegacySecurity security;
        const Rc rc = readLegacySecurity(object_.file.get(), security);
        if (rc.ok()) block = packSecuritySDB(security);
        return rc;
    }
    Rc restore(ByteView block) override {
        std::vector<std::uint8_t> descriptor;
        const Rc rc = unpackSecuritySDB(block, descriptor);
        if (rc.ok()) takeSecurity(object_, std::move(descriptor));
        return rc;
    }
};

template <class Block>
std::unique_ptr<Mechanism> make(DataHandle& object) {
    if (!object.keepsSecurity) return nullptr;
    return std::make_unique<Block>(object);
}

}  // namespace

std::unique_ptr<Mechanism> newSecurityDescriptorBlock(DataHandle& object) {
    return make<SecurityDescriptorBlock>(object);
}

std::unique_ptr<Mechanism> newLegacySecurityBlock(DataHandle& object) {
    // Only NTFS takes this form back.
    if (!object.reading() && object.fsType.code != FsCode::ntfs) return nullptr;
    return make<LegacySecurityBlock>(object);
}

}  // namespace zar
