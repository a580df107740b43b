/*
 * Translates a raw status change into the kind and values that a status report carries, and gives
 * system object types their display names. statusOfChange looks the kind up in a sorted table,
 * then adds what depends on the change's selector and values. Whatever no rule sets keeps the
 * defaults of StatusOfChange.
 */
#include "base/messages/messages.h"
#include "status/messages_of.h"

namespace zar {
namespace {

using To = StatusChange::To;

// Rows are found by binary search on `to`, so a new one must go in at its number's place or
// lookups can miss it.
struct Row {
    To to;
    StatusKind kind;
};

// In the order of their numbers. Those without a name come from plug-ins alone.
constexpr Row kindOfChange[] = {
    {To::systemObjectBegins, StatusKind::systemObject},
    {To::systemObject, StatusKind::systemObject},
    {To::requestEnded, StatusKind::requestEnded},
    {To::snapDiffQuery, StatusKind::snapDiffQuery},
    {To::operationPrepares, StatusKind::operationPrepares},
    {To::text, StatusKind::text},
    {To::operationMoves, StatusKind::operationMoves},
    {To::operationFinishes, StatusKind::operationFinishes},
    {To::journalBackup, StatusKind::journalBackup},
    {To{15}, StatusKind{20}},
    {To{16}, StatusKind{21}},
    {To{17}, StatusKind{23}},
    {To{18}, StatusKind{24}},
    {To::requestAborted, StatusKind::requestAborted},
    {To::writersWait, StatusKind::writersWait},
    {To{34}, StatusKind{26}},
    {To{35}, StatusKind{27}},
    {To::systemCommand, StatusKind::systemCommand},
    {To{37}, StatusKind{29}},
    {To::cacheBegins, StatusKind{35}},
    {To::serverWaits, StatusKind::serverWaits},
    {To::snapDiffEnded, StatusKind::snapDiffEnded},
    {To{49}, StatusKind{38}},
    {To{50}, StatusKind{39}},
    {To{51}, StatusKind{40}},
};

// Must stay ascending for binary_search. A selector that is not listed here is not passed on.
constexpr std::uint32_t reasonsOfAnEnd[] = {1, 3, 12, 16, 17, 18, 24, 25, 29, 30, 38, 125, 241};
// Also searched by halves, so it has to stay sorted by enum value.
constexpr To withExtraText[] = {To::text, To{35}, To::systemCommand, To{37}, To{49}};

}  // namespace

StatusOfChange statusOfChange(const StatusChange& change) {
    StatusOfChange status;
    const auto row = std::ranges::lower_bound(kindOfChange, change.to, {}, &Row::to);
    // lower_bound stops at the first row that is not smaller, so a number without a row lands on
    // the next one; the comparison keeps it from taking that row's kind.
    if (row != std::end(kindOfChange) && row->to == change.to) status.kind = row->kind;
    // Volume changes have no row; selectors 1 to 5 become kinds 30 to 34, so 3 gives 32.
    if (change.to == To::volume && change.selector >= 1 && change.selector <= 5)
        status.kind = static_cast<StatusKind>(29 + change.selector);

    if (change.to == To::systemObjectBegins) status.firstValue = 265;
    if (change.to == To::requestAborted && change.selector == 101) status.firstValue = 101;
    if (change.to == To{16}) status.thirdValue = change.secondArgument;
    if (change.to == To::requestEnded) {
        // The order matters: a secondValue of zero wins over a positive value, and the selector
        // counts only when neither applies. With secondValue 1 and value 0, selector 12 gives 12,
        // while 13 leaves the default.
        if (change.secondValue == 0)
            status.firstValue = 104;
        else if (change.value > 0)
            status.firstValue = 0xFFFFFFFF;
        else if (std::ranges::binary_search(reasonsOfAnEnd, change.selector))
            status.firstValue = change.selector;
    }
    status.hasExtraText = std::ranges::binary_search(withExtraText, change.to);
    return status;
}

// Matches whole values, not single bits, so a combination such as 96 (32 and 64) gets the general
// name 13013. Two of the names are each shared by two types.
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
