// An object's attributes as a database record keeps them, in 320 bytes. The
// binding to a management class is not kept: policy sets come and go.
#pragma once

#include "localdb/record.h"
#include "object/attributes.h"

namespace zar {

// One description serves both directions: `field` is handed each member in turn, to store or to
// fill it. The order of the members and the gaps is the layout, so moving one makes existing
// records unreadable.
struct AttribRecord {
    static constexpr std::size_t size = 320;

    attrib_t attrib;

    void fields(auto&& field) {
        field(attrib.os, attrib.fs, attrib.client, Gap<5>{}, attrib.fileSize, attrib.type, Gap<14>{},
              attrib.mcNum, attrib.cgNum, attrib.flags, attrib.encrAlg, attrib.flags2, attrib.build,
              attrib.mod, attrib.attrOnly, Gap<17>{});

        field(attrib.dep.attribVersion);
        // When storing, this is the size of the special bytes; when reading, field() replaces it
        // with the recorded one. The branch therefore has to come after the call. Zero means the
        // ordinary fields follow; both branches take 246 bytes.
        std::uint8_t specialSize = 0;
        if (attrib.dep.special) specialSize = static_cast<std::uint8_t>(attrib.dep.special->size());
        field(specialSize);
        if (specialSize == 0)
            dependentFields(field, attrib.dep);
        else
            specialFields(field, specialSize);
    }

private:
    static constexpr std::size_t dependentSize = 246;  // behind its version and special size

    static void dependentFields(auto&& field, depAttrib_t& dep) {
        // The gap counts these members as 190 bytes and adds 56. A member added here has to be
        // taken off the gap.
        field(dep.securityCRC, dep.legacySecurityCRC, dep.SDSizes.dwOwnerSidSize, dep.SDSizes.dwGroupSidSize,
              dep.SDSizes.dwDaclSize, dep.SDSizes.dwSaclSize, dep.dwSecDescSize, dep.dwFileAttributes,
              dep.ftCreationTime, dep.ftLastAccessTime, dep.ftLastWriteTime, dep.DOW_wr_time, dep.DOW_wr_date,
              dep.changeMark, dep.AltStreamSizes.dwAfpResourceSize, dep.AltStreamSizes.dwAfpAfpInfoSize,
              dep.AltStreamSizes.dwAfpInfoSize, dep.AltStreamSizes.dwAfpIndIndexSize,
              dep.AltStreamSizes.dwAfpDesktopSize, dep.bInUTF8, dep.bDblByteChars, dep.shareCRC,
              dep.ShrSizes.dwMachNameLen, dep.ShrSizes.dwShrNameLen, dep.ShrSizes.dwShrBuffLen,
              dep.sparseSDBSize, dep.bVolMountPoint, dep.repasrseSDBSize, dep.MSDfsSDBSize,
              dep.bMSDfsJunction, dep.bNTBackupFormat, dep.bContainsSecurity, dep.totalBackupStreamSize,
              dep.numberOfNamedStreams, dep.totalNamedStreamSize, dep.objFileType, dep.objDrive,
              dep.cAlternateFileName, dep.vorrelChangeTime, dep.hardLinksHash, dep.parvexReparceCRC,
              Gap<dependentSize - 190>{});
    }

    void specialFields(auto&& field, std::size_t specialSize) {
        std::array<std::uint8_t, depAttrib_t::specialLimit> bytes{};
        // The recorded size is one byte and could exceed the array, so it is capped before
        // anything is copied by it.
        specialSize = std::min(specialSize, bytes.size());
        auto& special = attrib.dep.special;
        if (special) std::copy_n(special->begin(), specialSize, bytes.begin());
        field(bytes, Gap<dependentSize - depAttrib_t::specialLimit>{});
        // Only an attribute without special bytes gets those read; ones already there are kept, so
        // reading needs a fresh record. With a size of 20, the first 20 bytes are taken and the
        // padding is left behind.
        if (!special)
            special =
                std::make_shared<const std::vector<std::uint8_t>>(bytes.begin(), bytes.begin() + specialSize);
    }
};

}  // namespace zar
