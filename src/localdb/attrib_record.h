// An object's attributes as a database record keeps them, in 320 bytes. The
// binding to a management class is not kept: policy sets come and go.
#pragma once

#include "localdb/record.h"
#include "object/attributes.h"

namespace zar {

struct AttribRecord {
    static constexpr std::size_t size = 320;

    attrib_t attrib;

    void fields(auto&& field) {
        field("os", attrib.os);
        field("fs", attrib.fs);
        field("client", attrib.client);
        field("", Gap<5>{});
        field("fileSize", attrib.fileSize);
        field("type", attrib.type);
        field("", Gap<14>{});
        field("mcNum", attrib.mcNum);
        field("cgNum", attrib.cgNum);
        field("flags", attrib.flags);
        field("encrAlg", attrib.encrAlg);
        field("flags2", attrib.flags2);
        field("build", attrib.build);
        field("mod", attrib.mod);
        field("attrOnly", attrib.attrOnly);
        field("", Gap<17>{});

        field("attribVersion", attrib.dep.attribVersion);
        std::uint8_t specialSize = 0;
        if (attrib.dep.special) specialSize = static_cast<std::uint8_t>(attrib.dep.special->size());
        field("specialSize", specialSize);
        if (specialSize == 0)
            dependentFields(field, attrib.dep);
        else
            specialFields(field, specialSize);
    }

private:
    static constexpr std::size_t dependentSize = 246;  // behind its version and special size

    static void dependentFields(auto&& field, depAttrib_t& dep) {
        field("securityCRC", dep.securityCRC);
        field("legacySecurityCRC", dep.legacySecurityCRC);
        field("dwOwnerSidSize", dep.SDSizes.dwOwnerSidSize);
        field("dwGroupSidSize", dep.SDSizes.dwGroupSidSize);
        field("dwDaclSize", dep.SDSizes.dwDaclSize);
        field("dwSaclSize", dep.SDSizes.dwSaclSize);
        field("dwSecDescSize", dep.dwSecDescSize);
        field("dwFileAttributes", dep.dwFileAttributes);
        field("ftCreationTime", dep.ftCreationTime);
        field("ftLastAccessTime", dep.ftLastAccessTime);
        field("ftLastWriteTime", dep.ftLastWriteTime);
        field("DOW_wr_time", dep.DOW_wr_time);
        field("DOW_wr_date", dep.DOW_wr_date);
        field("changeMark", dep.changeMark);
        field("dwAfpResourceSize", dep.AltStreamSizes.dwAfpResourceSize);
        field("dwAfpAfpInfoSize", dep.AltStreamSizes.dwAfpAfpInfoSize);
        field("dwAfpInfoSize", dep.AltStreamSizes.dwAfpInfoSize);
        field("dwAfpIndIndexSize", dep.AltStreamSizes.dwAfpIndIndexSize);
        field("dwAfpDesktopSize", dep.AltStreamSizes.dwAfpDesktopSize);
        field("bInUTF8", dep.bInUTF8);
        field("bDblByteChars", dep.bDblByteChars);
        field("shareCRC", dep.shareCRC);
        field("dwMachNameLen", dep.ShrSizes.dwMachNameLen);
        field("dwShrNameLen", dep.ShrSizes.dwShrNameLen);
        field("dwShrBuffLen", dep.ShrSizes.dwShrBuffLen);
        field("sparseSDBSize", dep.sparseSDBSize);
        field("bVolMountPoint", dep.bVolMountPoint);
        field("repasrseSDBSize", dep.repasrseSDBSize);
        field("MSDfsSDBSize", dep.MSDfsSDBSize);
        field("bMSDfsJunction", dep.bMSDfsJunction);
        field("bNTBackupFormat", dep.bNTBackupFormat);
        field("bContainsSecurity", dep.bContainsSecurity);
        field("totalBackupStreamSize", dep.totalBackupStreamSize);
        field("numberOfNamedStreams", dep.numberOfNamedStreams);
        field("totalNamedStreamSize", dep.totalNamedStreamSize);
        field("objFileType", dep.objFileType);
        field("objDrive", dep.objDrive);
        field("cAlternateFileName", dep.cAlternateFileName);
        field("vorrelChangeTime", dep.vorrelChangeTime);
        field("hardLinksHash", dep.hardLinksHash);
        field("parvexReparceCRC", dep.parvexReparceCRC);
        field("", Gap<dependentSize - 190>{});
    }

    void specialFields(auto&& field, std::size_t specialSize) {
        std::array<std::uint8_t, depAttrib_t::specialLimit> bytes{};
        specialSize = std::min(specialSize, bytes.size());
        auto& special = attrib.dep.special;
        if (special) std::copy_n(special->begin(), specialSize, bytes.begin());
        field("special", bytes);
        field("", Gap<dependentSize - depAttrib_t::specialLimit>{});
        if (!special)
            special =
                std::make_shared<const std::vector<std::uint8_t>>(bytes.begin(), bytes.begin() + specialSize);
    }
};

}  // namespace zar
