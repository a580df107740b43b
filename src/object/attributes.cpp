#include "object/attributes.h"

#include "base/files/file_times.h"
#include "base/trace/trace_flags.h"
#include "platform/files/files.h"

namespace zar {
namespace {

// What the data stream puts around each block.
constexpr std::uint64_t fileBlock = 9, securityBlock = 25, encryptedBlock = 10, shareBlock = 29;
constexpr std::uint64_t namedStreamBlock = 17, namedStreamsBlock = 6;
constexpr std::uint32_t directoryShare = 0xFFFFFFFF;

std::uint64_t metadataSize(const attrib_t& attrib) {
    const depAttrib_t& dep = attrib.dep;
    const auto& sd = dep.SDSizes;
    std::uint64_t size = 0;
    const bool allParts = sd.dwOwnerSidSize && sd.dwGroupSidSize && sd.dwDaclSize && sd.dwSaclSize;
    if (allParts || dep.bContainsSecurity)
        size += std::uint64_t{sd.dwOwnerSidSize} + sd.dwGroupSidSize + sd.dwDaclSize + sd.dwSaclSize +
                securityBlock;
    size += std::uint64_t{dep.sparseSDBSize} + dep.repasrseSDBSize + dep.MSDfsSDBSize;
    if (dep.numberOfNamedStreams)
        size += namedStreamBlock * dep.numberOfNamedStreams + namedStreamsBlock + dep.totalNamedStreamSize;
    if (fioAttribIsEncrypted(attrib) && !(dep.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY)) {
        const std::uint64_t known = static_cast<std::uint32_t>(testFlagNumber(TEST_EFSAPPROXSIZE));
        size += encryptedBlock +
                (testFlag(TEST_EFSAPPROXSIZE) ? known << 10 : rawEfsSizeEstimate(attrib.fileSize));
    }
    return size;
}

std::uint64_t shareSize(const depAttrib_t& dep) {
    const auto& sizes = dep.ShrSizes;
    if (sizes.dwMachNameLen == directoryShare && sizes.dwShrNameLen == directoryShare)
        return sizes.dwShrBuffLen;
    if (!sizes.dwShrNameLen || sizes.dwShrNameLen == directoryShare || sizes.dwMachNameLen == directoryShare)
        return 0;
    return std::uint64_t{sizes.dwMachNameLen} + sizes.dwShrNameLen + sizes.dwShrBuffLen + shareBlock;
}

}  // namespace

bool fioAttribIsEncrypted(const attrib_t& attrib) {
    return attrib.dep.dwFileAttributes & FILE_ATTRIBUTE_ENCRYPTED;
}

bool fioIsDepAttribUnusable(const attrib_t& attrib) {
    constexpr std::uint8_t notDecoded = 255;
    return attrib.client != 2 && attrib.dep.attribVersion == notDecoded;
}

bool fioCmpWriteTime(const attrib_t& a, const attrib_t& b) {
    return a.dep.ftLastWriteTime > b.dep.ftLastWriteTime;
}

std::optional<dsDate> fioGetAttribDate(const attrib_t& attrib, AttribTime which, bool exact) {
    const std::uint64_t time = which == AttribTime::creation     ? attrib.dep.ftCreationTime
                               : which == AttribTime::lastAccess ? attrib.dep.ftLastAccessTime
                                                                 : attrib.dep.ftLastWriteTime;
    const FILETIME steps{static_cast<DWORD>(time), static_cast<DWORD>(time >> 32)};
    std::optional<dsDate> date = fileTimeToDate(steps);
    if (date && !exact) date->second = static_cast<std::uint8_t>(date->second & ~1);
    return date;
}

std::uint64_t fioCalcStreamSize(const attrib_t& attrib) {
    std::uint64_t size = 0;
    if (testFlag(TEST_NTBACKUPFORMAT)) {
        if (attrib.dep.totalBackupStreamSize) size = attrib.dep.totalBackupStreamSize + 10;
    } else {
        const bool directory = objectType::isDirectory(attrib.type);
        if (!directory && attrib.fileSize) size = attrib.fileSize + fileBlock;
        if (isNtfsLike(attrib.fs)) size += metadataSize(attrib);
    }
    size += shareSize(attrib.dep);
    return size ? size + 1 : 0;
}

std::uint64_t rawEfsSizeEstimate(std::uint64_t fileSize) {
    const auto given = static_cast<std::uint32_t>(testFlagNumber(TEST_EFSAPPROXSIZE));
    if (fileSize == 0) return testFlag(TEST_EFSAPPROXSIZE) ? std::uint64_t{given} << 10 : 65536;
    if (testFlag(TEST_EFSSIZEESTIMATE)) return given ? fileSize / given : 0;
    return fileSize / 5;
}

std::string fioAttribsToText(std::uint32_t fileAttributes) {
    static constexpr struct {
        std::uint32_t bit;
        const char* set;
        const char* clear;
    } fields[] = {
        {0x10, "D ", "--"},    {0x80, "N ", "--"},     {0x20, "A ", "--"},    {0x2, "H ", "--"},
        {0x4, "S ", "--"},     {0x1, "R ", "--"},      {0x800, "XC ", "-- "}, {0x200, "XS ", "-- "},
        {0x400, "XR ", "-- "}, {0x4000, "XE ", "-- "},
    };
    std::string text;
    for (const auto& field : fields) text += fileAttributes & field.bit ? field.set : field.clear;
    return text;
}

}  // namespace zar
