#include "backup/sending/sent_attributes.h"

#include <utility>

#include "base/text/bytes.h"
#include "base/text/case_map.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/object_names.h"
#include "object/stubs.h"
#include "verbs/network_attributes.h"

namespace zar {
namespace {

// Of attrib_t::flags
constexpr std::uint32_t newFormat = 0x4000;  // of the data; stands in every object that is sent
constexpr std::uint32_t serversKey = 0x10000;

void setBits(std::uint32_t& word, std::uint32_t bits, bool on) {
    word = on ? word | bits : word & ~bits;
}

// A path of more characters may have a map whose length does not fit one byte.
constexpr std::size_t shortPath = 1025;

}  // namespace

void markAttributes(TxnItem& item, bool inChunks) {
    if (item.kind == AddCode::backupMigrated || !rowOf(item.kind).hasData) return;
    attrib_t& attrib = item.attrib;
    attrib.flags |= newFormat;
    setBits(attrib.flags, attribFlag::compressed, item.compress);
    setBits(attrib.flags, attribFlag::encrypted, item.encryption.on());
    setBits(attrib.flags, serversKey, item.encryption.on() && item.encryption.transparent);
    attrib.encrAlg = item.encryption.algorithm;
    setBits(attrib.flags2, attribFlag2::realFSInHL, item.fileSpec.realFSInHl);
    setBits(attrib.flags2, attribFlag2::clientDedup, inChunks);
}

void keepMarks(const attrib_t& stored, attrib_t& attrib) {
    constexpr std::uint32_t ofData = newFormat | attribFlag::compressed | attribFlag::encrypted | serversKey;
    attrib.flags = (attrib.flags & ~ofData) | (stored.flags & ofData);
    attrib.encrAlg = stored.encrAlg;
    attrib.flags2 = stored.flags2;
}

attrib_t asGone(attrib_t stored, std::uint32_t why) {
    constexpr std::uint32_t inexact = attribFlag::legacyDependent | attribFlag::unknownFormat;
    if (stored.client == 1 && !(stored.flags & inexact))  // else the record would not go back as it came
        stored.flags2 |= why;
    return stored;
}

Rc rereadAttributes(const fileSpec_t& spec, attrib_t& attrib) {
    constexpr std::uint32_t decided =
        attribFlag::decision | attribFlag::migrState | attribFlag::encrypted | serversKey;
    attrib_t now;
    if (const Rc rc = fioGetAttrib(spec, now); rc.failed()) return rc;
    now.mgmtClass = std::move(attrib.mgmtClass);
    now.mcNum = attrib.mcNum;
    now.cgNum = attrib.cgNum;
    now.flags = (now.flags & ~decided) | (attrib.flags & decided);
    now.encrAlg = attrib.encrAlg;
    now.dep.objFileType = attrib.dep.objFileType;
    if (psIsParvexStubFile(attrib))  // the walk has decided how it goes
        now.dep.dwFileAttributes = attrib.dep.dwFileAttributes;
    now.flags2 |= attrib.flags2 & attribFlag2::realFSInHL;
    attrib = std::move(now);
    return {};
}

std::vector<std::uint8_t> objInfoOf(const attrib_t& attrib, fileSpec_t& names) {
    std::vector<std::uint8_t> block;
    AttribToNet(attrib, block);
    if (fioFsIsCaseSensitive(names)) return block;

    std::u16string path = names.hl.str(), name = names.ll.str();
    const CaseMap ofPath = UpperCase(path), ofName = UpperCase(name);
    names.hl = path;
    names.ll = name;
    if (path.size() < shortPath) {
        block.push_back(static_cast<std::uint8_t>(ofPath.size()));
    } else {
        block.resize(block.size() + 5);
        ByteWriter length({block.end() - 5, block.end()});
        length.u8(0xFF);
        length.u32(static_cast<std::uint32_t>(ofPath.size()));
    }
    block.insert(block.end(), ofPath.begin(), ofPath.end());
    block.insert(block.end(), ofName.begin(), ofName.end());
    return block;
}

}  // namespace zar
