#include "verbs/network_attributes.h"

#include "base/text/case_map.h"
#include "base/trace/trace.h"
#include "filedata/attributes/attribute_block.h"
#include "filedata/codes.h"
#include "platform/table.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "wire/object_info.h"

namespace zar {
namespace {

constexpr std::uint8_t ownSystem = 22, upperCaseSystem = 14;
constexpr std::uint8_t apiClient = 2;
constexpr std::uint32_t ownKeyFlag = 0x10000;     // of attrib_t::flags
constexpr std::uint32_t blockFlags = 0x1FF00;     // what a block says of them
constexpr std::uint32_t travellingFlags2 = 0x37;  // of attrib_t::flags2,
constexpr unsigned flags2Shift = 2;               // in ObjectInfo::moreFlags
constexpr std::uint8_t modBits = 0x7F;

EncrAlg algorithmOf(const ObjectInfo& info) {
    if (!(info.flags & ObjectInfo::encrypted)) return EncrAlg::none;
    if (info.moreFlags & ObjectInfo::aes128) return EncrAlg::aes128;
    return info.moreFlags & ObjectInfo::aes256 ? EncrAlg::aes256 : EncrAlg::des56;
}
const char* algorithmName(EncrAlg algorithm) {
    constexpr std::pair<EncrAlg, const char*> names[] = {
        {EncrAlg::aes256, "OKV_256BIT_AES"},
        {EncrAlg::aes128, "OKV_128BIT_AES"},
        {EncrAlg::des56, "OKV_56BIT_DES"},
    };
    return valueIn(names, algorithm, "NONE");
}
const char* yesNo(bool yes) {
    return yes ? "YES" : "NO";
}

void trace(const ObjectInfo& info, const attrib_t& attrib) {
    if (!traceOn(TR_VERBINFO)) return;
    ZAR_TRACE(TR_VERBINFO, "NetToAttrib(): maj: %d, min: %d, os: %d, fs: %d, client: %d, fileSize: %s\n",
              info.major, info.minor, info.os, info.fs, info.client, std::to_string(info.fileSize));
    ZAR_TRACE(TR_VERBINFO, "               type: %d, build: %d, mod: %d, attrOnly: %d\n", attrib.type,
              attrib.build, attrib.mod, int{attrib.attrOnly});
    if (info.minor < 9) return;
    ZAR_TRACE(TR_VERBINFO, " compressed: %s, encrypted: %s, encrAlg: %s realFSInHL: %s clientDedup :%s\n",
              yesNo(attrib.flags & attribFlag::compressed), yesNo(attrib.flags & attribFlag::encrypted),
              algorithmName(attrib.encrAlg), yesNo(attrib.flags2 & attribFlag2::realFSInHL),
              yesNo(attrib.flags2 & attribFlag2::clientDedup));
}

// What a program stored through the programming interface is not for the graphical client.
bool isReadable(const ObjectInfo& info) {
    return info.client == 1 ||
           (info.client == apiClient && optGetCurrentOptions()->appType != ProgramType::backupGui);
}

Rc readDependent(const ObjectInfo& info, attrib_t& attrib) {
    if (info.client == apiClient) {
        attrib.dep = {};
        return {};
    }
    if (info.os == ownSystem) return transSrvAttribDep(info.dependent, attrib);
    // Other systems' attributes mean nothing here; the object itself does.
    const Rc rc = psConvertLegacyDepAttrib(info.dependent, info.os, info.major, attrib.dep);
    return rc == rc::otherPlatform ? Rc() : rc;
}

}  // namespace

void AttribToNet(const attrib_t& attrib, std::vector<std::uint8_t>& block) {
    const std::vector<std::uint8_t> dependent = transCliAttribDep(attrib.dep);
    const auto algorithm = static_cast<std::uint32_t>(attrib.encrAlg);
    ObjectInfo info;
    info.os = attrib.os;
    info.fs = static_cast<std::uint8_t>(attrib.fs);
    info.client = attrib.client;
    info.fileSize = attrib.fileSize;
    info.type = attrib.type;
    info.flags = static_cast<std::uint8_t>((attrib.flags & ~attribFlag::unknownFormat) >> 8);
    info.moreFlags = static_cast<std::uint8_t>((attrib.flags2 & travellingFlags2) << flags2Shift);
    if (attrib.flags & ownKeyFlag) info.moreFlags |= ObjectInfo::ownKey;
    if (algorithm & static_cast<std::uint32_t>(EncrAlg::aes128)) info.moreFlags |= ObjectInfo::aes128;
    if (algorithm & static_cast<std::uint32_t>(EncrAlg::aes256)) info.moreFlags |= ObjectInfo::aes256;
    info.build = attrib.build;
    info.mod = static_cast<std::uint8_t>((attrib.mod & modBits) |
                                         (attrib.attrOnly ? ObjectInfo::attributesOnly : 0));
    info.dependent = dependent;
    block.resize(ObjectInfo::headerSize + dependent.size());
    info.write(block);
}

Rc NetToAttrib(ByteView block, attrib_t& attrib) {
    ObjectInfo info;
    const bool readable = info.read(block).ok() && isReadable(info);
    const bool isNewer = info.major > ObjectInfo::currentMajor;
    if (!readable)
        ZAR_TRACE(TR_VERBINFO, "NetToAttrib(): Unknown Attrib format, maj: %d, min: %d, client: %d",
                  info.major, info.minor, info.client);
    if (!readable && !isNewer) return rc::attributesUnreadable;

    attrib.os = info.os;
    attrib.fs = static_cast<FsCode>(info.fs);
    attrib.client = info.client;
    attrib.fileSize = info.fileSize;
    attrib.flags &= ~(blockFlags | attribFlag::legacyDependent);
    if (isNewer) {
        attrib.flags |= attribFlag::unknownFormat;
        attrib.type = newerFormat;
        return rc::attributesUnreadable;
    }
    attrib.type = info.type;
    attrib.flags |= std::uint32_t{info.flags} << 8;
    if (info.moreFlags & ObjectInfo::ownKey) attrib.flags |= ownKeyFlag;
    attrib.encrAlg = algorithmOf(info);
    attrib.flags2 = (info.moreFlags >> flags2Shift) & travellingFlags2;
    attrib.build = info.build;
    attrib.mod = info.mod & modBits;
    attrib.attrOnly = info.mod & ObjectInfo::attributesOnly;
    const Rc dependent = readDependent(info, attrib);
    if (info.isOldForm()) attrib.flags |= attribFlag::legacyDependent;
    trace(info, attrib);
    return dependent;
}

void CnvtName(ByteView block, std::u16string& hl, std::u16string& ll) {
    ObjectInfo info;
    if (info.read(block).failed()) return;
    if (info.client == apiClient) {
        ZAR_TRACE(TR_VERBINFO, "CnvtName(): Do not convert name %s%s from API fs\n", hl, ll);
        return;
    }
    if (info.os == upperCaseSystem) {
        upperCase(hl);
        upperCase(ll);
        return;
    }
    if (testFlag(TEST_CASESENSITIVE) || info.major == 1) return;

    constexpr std::uint8_t longLength = 0xFF;
    ByteReader masks(info.nameCase);
    std::uint32_t size = masks.u8();
    if (size == longLength) size = masks.u32();
    const ByteView path = masks.take(size);
    const ByteView name = masks.take(masks.left());
    if (!masks.ok()) return;  // it has none, or a damaged one
    utConvertNameCase(hl, path, info.minor);
    utConvertNameCase(ll, name, info.minor);
}

}  // namespace zar
