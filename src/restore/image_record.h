// What the image plug-in tells of an image at the server, and is given back to restore it. Plug-ins
// are separately built: every field has its fixed place, text is UTF-16 with a zero at its end.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zar {

#pragma pack(push, 1)
struct piImgQueryResp {
    std::uint16_t version;  // 2
    std::uint8_t reserved1[6];
    std::uint32_t kind;  // 1
    char16_t fsName[1025], hl[1025], ll[257];
    std::uint8_t reserved2;
    std::uint8_t objState;
    std::uint8_t reserved3[4];
    std::uint32_t copyGroup;
    char16_t mgmtClass[96];
    std::uint32_t objIdHigh, objIdLow;
    std::uint8_t mediaClass;
    std::uint8_t reserved4;
    std::uint8_t backupDate[8], expirationDate[8];  // the year in the machine's order
    std::uint8_t reserved5[512];
    std::uint16_t objInfoLength;
    std::uint8_t objInfo[260];
    std::uint32_t listed;  // by a query with filters
    std::uint32_t sizeHigh, sizeLow;
    std::uint32_t fsTypeCode;  // 47: a volume without a file system
    std::uint8_t reserved6[8];
    std::uint32_t usedHigh, usedLow;
    std::uint8_t reserved7[1104];
    std::uint32_t isGroupLeader;
    std::uint8_t reserved8[4];
};
#pragma pack(pop)
static_assert(offsetof(piImgQueryResp, fsName) == 12 && offsetof(piImgQueryResp, hl) == 2062 &&
              offsetof(piImgQueryResp, ll) == 4112 && offsetof(piImgQueryResp, objState) == 4627 &&
              offsetof(piImgQueryResp, copyGroup) == 4632 && offsetof(piImgQueryResp, mgmtClass) == 4636 &&
              offsetof(piImgQueryResp, objIdHigh) == 4828 && offsetof(piImgQueryResp, mediaClass) == 4836 &&
              offsetof(piImgQueryResp, backupDate) == 4838 &&
              offsetof(piImgQueryResp, expirationDate) == 4846 &&
              offsetof(piImgQueryResp, objInfoLength) == 5366 && offsetof(piImgQueryResp, objInfo) == 5368 &&
              offsetof(piImgQueryResp, listed) == 5628 && offsetof(piImgQueryResp, sizeHigh) == 5632 &&
              offsetof(piImgQueryResp, fsTypeCode) == 5640 && offsetof(piImgQueryResp, usedHigh) == 5652 &&
              offsetof(piImgQueryResp, isGroupLeader) == 6764 && sizeof(piImgQueryResp) == 6772);

}  // namespace zar
