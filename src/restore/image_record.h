// What the image plug-in tells of an image at the server, and is given back to restore it. Plug-ins
// are separately built: every field has its fixed place, text is UTF-16 with a zero at its end.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "system/plugins/plugin_description.h"

namespace zar {

struct piImgQueryResp {
    std::uint16_t version;  // 2
    std::uint8_t reserved1[6];
    std::uint32_t kind;  // 1
    char16_t fsName[1025], hl[1025], ll[257];
    std::uint8_t reserved2;
    std::uint8_t objState;  // an ObjState
    std::uint8_t reserved3[4];
    std::uint32_t copyGroup;
    char16_t mgmtClass[96];
    WordPair objectId;
    std::uint8_t mediaClass, reserved4;
    HostDate date;
    std::uint8_t reserved5;
    HostDate expirationDate;
    std::uint8_t reserved6[513];
    std::uint16_t objectInfoLength;
    std::uint8_t objectInfo[260];
    std::uint32_t isFiltered;  // listed by a query with filters
    WordPair firstSize;        // of what is stored of the volume
    std::uint32_t fsType;      // 47: a volume without a file system
    std::uint32_t reserved7[2];
    WordPair secondSize;  // of the volume
    HostDate taken;       // the moment that it shows, by the server's clock
    char folder[257];     // where it was mounted then; empty when it was not. Then its parts (file_mount.h)
    WordPair firstLater;  // the number that the next version got after that moment; 0: unknown
    std::uint32_t computer;    // whose users its files have (People::computer); 0: unknown, or no files
    char folderDrive;          // the letter of that folder, which is a file space of its own; 0: none
    std::uint8_t driveFolder;  // how much of the folder's name it stood for
    std::uint8_t reserved8[826];
    std::uint32_t value;  // whether it leads a group
    std::uint32_t reserved9;
};

// What an image shows. Clocks go wrong: the number tells what came afterwards, where it is known.
struct ImageMoment {
    dsDate taken;  // by the server's clock
    std::uint64_t firstLater = 0;
};
inline ImageMoment momentOf(const piImgQueryResp& image) {
    return {dateIn(image.taken), image.firstLater.value()};
}

// clang-format off
#define ZAR_AT(field, place) static_assert(offsetof(piImgQueryResp, field) == (place))
static_assert(sizeof(piImgQueryResp) == 6772);
ZAR_AT(fsName, 12); ZAR_AT(hl, 2062); ZAR_AT(ll, 4112); ZAR_AT(objState, 4627); ZAR_AT(copyGroup, 4632);
ZAR_AT(mgmtClass, 4636); ZAR_AT(objectId, 4828); ZAR_AT(mediaClass, 4836); ZAR_AT(date, 4838);
ZAR_AT(expirationDate, 4846); ZAR_AT(objectInfoLength, 5366); ZAR_AT(objectInfo, 5368);
ZAR_AT(isFiltered, 5628); ZAR_AT(firstSize, 5632); ZAR_AT(fsType, 5640); ZAR_AT(secondSize, 5652);
ZAR_AT(taken, 5660); ZAR_AT(firstLater, 5924); ZAR_AT(computer, 5932); ZAR_AT(value, 6764);
#undef ZAR_AT
// clang-format on

}  // namespace zar
