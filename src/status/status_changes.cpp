#include <algorithm>

#include "base/messages/messages.h"
#include "status/messages_of.h"

namespace zar {
namespace {

struct Row {
    std::uint32_t subCode;
    std::uint16_t kind;
};

// Sorted by sub-code.
constexpr Row kindOfSubCode[] = {
    {6, 7},   {7, 7},   {8, 12},  {9, 14},  {10, 15}, {11, 16}, {12, 17}, {13, 18}, {14, 19},
    {15, 20}, {16, 21}, {17, 23}, {18, 24}, {32, 22}, {33, 25}, {34, 26}, {35, 27}, {36, 28},
    {37, 29}, {39, 35}, {40, 36}, {48, 37}, {49, 38}, {50, 39}, {51, 40},
};

constexpr std::uint32_t selectorsOfSubCode8[] = {1, 3, 12, 16, 17, 18, 24, 25, 29, 30, 38, 125, 241};
constexpr std::uint32_t withExtraText[] = {11, 35, 36, 37, 49};

}  // namespace

StatusOfChange statusOfChange(const StatusChange& change) {
    StatusOfChange status;
    const auto row = std::ranges::lower_bound(kindOfSubCode, change.subCode, {}, &Row::subCode);
    if (row != std::end(kindOfSubCode) && row->subCode == change.subCode) status.kind = row->kind;
    if (change.subCode == 38 && change.selector >= 1 && change.selector <= 5)
        status.kind = static_cast<std::uint16_t>(29 + change.selector);

    if (change.subCode == 6) status.firstValue = 265;
    if (change.subCode == 32 && change.selector == 101) status.firstValue = 101;
    if (change.subCode == 16) status.thirdValue = change.secondArgument;
    if (change.subCode == 8) {
        if (change.secondValue == 0)
            status.firstValue = 104;
        else if (change.value > 0)
            status.firstValue = 0xFFFFFFFF;
        else if (std::ranges::binary_search(selectorsOfSubCode8, change.selector))
            status.firstValue = change.selector;
    }
    status.hasExtraText = std::ranges::binary_search(withExtraText, change.subCode);
    return status;
}

std::u16string systemObjectTypeName(std::uint32_t type) {
    switch (type) {
        case 32:
        case 0x20000:
            return nlMsgTextW(13008);
        case 64:
        case 0x40000:
            return nlMsgTextW(13004);
        case 128:
            return nlMsgTextW(13009);
        case 256:
            return nlMsgTextW(13010);
        case 512:
            return nlMsgTextW(13006);
        case 4096:
            return nlMsgTextW(13005);
        case 8192:
            return nlMsgTextW(13007);
        case 16384:
            return nlMsgTextW(13012);
        case 32768:
            return nlMsgTextW(13011);
        case 0x10000:
            return nlMsgTextW(13003);
        case 0x200000:
            return nlMsgTextW(13014);
        default:
            return nlMsgTextW(13013);
    }
}

}  // namespace zar
