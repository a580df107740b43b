// The two blocks that carry an object's security descriptor. One is written, whole or in
// the four parts of old backups; either is taken back.
#include "base/text/format.h"
#include "base/trace/trace_diagnostics.h"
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

Rc collect(DataHandle& object, std::vector<std::uint8_t>& block) {
    if (testFlag(TEST_LEGACYNTSECURITY)) return {};
    block = knownSecurityOf(object);
    const Rc rc = block.empty()
                      ? TransWin32RC(readFileSecurity(object.file.get(), block),
                                     u"NTSecurityReadV2(): GetSecurityInfo", object.snapshotErrors())
                      : Rc();
    if (rc.failed())
        return failedStep(TR_ACL, "GetFileSecurityInfo",
                          formatText(u"the rights of '%s' can't be read", object.name), rc);
    const std::vector<std::uint8_t> names = namesForBackup(object, block);
    block.insert(block.end(), names.begin(), names.end());
    return rc;
}

Rc restore(DataHandle& object, ByteView block) {
    if (!IsValidSecurityDescriptor(block)) return rc::attributesUnreadable;
    takeSecurity(object, {block.begin(), block.end()});
    return {};
}

Rc collectLegacy(DataHandle& object, std::vector<std::uint8_t>& block) {
    if (!testFlag(TEST_LEGACYNTSECURITY)) return {};
    LegacySecurity security;
    const Rc rc = readLegacySecurity(object.file.get(), security);
    if (rc.ok()) block = packSecuritySDB(security);
    return rc;
}

Rc restoreLegacy(DataHandle& object, ByteView block) {
    std::vector<std::uint8_t> descriptor;
    const Rc rc = unpackSecuritySDB(block, descriptor);
    if (rc.ok()) takeSecurity(object, std::move(descriptor));
    return rc;
}

}  // namespace

std::unique_ptr<Mechanism> newSecurityDescriptorBlock(DataHandle& object) {
    if (!object.keepsSecurity) return nullptr;
    return std::make_unique<MetadataBlock>(object, largestDescriptor, collect, restore);
}

std::unique_ptr<Mechanism> newLegacySecurityBlock(DataHandle& object) {
    // Only NTFS takes this form back.
    if (!object.keepsSecurity || (!object.reading() && object.fsType.code != FsCode::ntfs)) return nullptr;
    return std::make_unique<MetadataBlock>(object, largestDescriptor, collectLegacy, restoreLegacy);
}

}  // namespace zar
