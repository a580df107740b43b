#include "restore/failure_actions.h"

#include <algorithm>
#include <cstdint>
#include <span>

#include "base/trace.h"
#include "session/comm_object.h"

namespace zar {
namespace {

template <class Action>
struct Row {
    std::int32_t from, to;
    Action action;
};

// clang-format off
constexpr Row<BatchAction> batchRows[] = {
    {-250, -250, BatchAction::alone},
    {1, 1,       BatchAction::stop},
    {2, 2,       BatchAction::alone},
    {3, 3,       BatchAction::stop},
    {4, 5,       BatchAction::alone},
    {6, 8,       BatchAction::stop},
    {9, 10,      BatchAction::alone},
    {11, 13,     BatchAction::stop},
    {14, 15,     BatchAction::alone},
    {101, 101,   BatchAction::stop},
    {105, 112,   BatchAction::alone},
    {116, 119,   BatchAction::alone},
    {122, 122,   BatchAction::alone},
    {126, 126,   BatchAction::stop},
    {127, 130,   BatchAction::alone},
    {137, 137,   BatchAction::alone},
    {143, 143,   BatchAction::alone},
    {144, 144,   BatchAction::giveUpObject},
    {150, 150,   BatchAction::alone},
    {159, 159,   BatchAction::giveUpObject},
    {164, 166,   BatchAction::alone},
    {167, 167,   BatchAction::giveUpObject},
    {176, 176,   BatchAction::alone},
    {196, 196,   BatchAction::excluded},
    {197, 197,   BatchAction::giveUpObject},
    {204, 204,   BatchAction::giveUpObject},
    {209, 209,   BatchAction::giveUpObject},
    {236, 236,   BatchAction::giveUpObject},
    {274, 274,   BatchAction::alone},
    {288, 288,   BatchAction::giveUpObject},
    {440, 440,   BatchAction::alone},
    {645, 645,   BatchAction::alone},
    {935, 935,   BatchAction::giveUpObject},
    {4580, 4580, BatchAction::giveUpObject},
    {4581, 4581, BatchAction::askToGoOn},
    {4583, 4584, BatchAction::giveUpObject},
    {5801, 5802, BatchAction::askToGoOn},
    {5804, 5804, BatchAction::askToGoOn},
    {6300, 6300, BatchAction::giveUpObject},
};

constexpr Row<ObjectAction> objectRows[] = {
    {-250, -250, ObjectAction::passOver},
    {1, 1,       ObjectAction::stop},
    {2, 2,       ObjectAction::report},
    {3, 4,       ObjectAction::stop},
    {5, 5,       ObjectAction::passOver},
    {6, 8,       ObjectAction::stop},
    {9, 9,       ObjectAction::mountWait},
    {10, 13,     ObjectAction::stop},
    {14, 14,     ObjectAction::dataUnavailable},
    {15, 15,     ObjectAction::stop},
    {101, 101,   ObjectAction::stop},
    {104, 104,   ObjectAction::stop},
    {105, 107,   ObjectAction::passOver},
    {108, 108,   ObjectAction::report},
    {109, 110,   ObjectAction::passOver},
    {111, 111,   ObjectAction::stop},
    {112, 112,   ObjectAction::passOver},
    {116, 119,   ObjectAction::passOver},
    {122, 122,   ObjectAction::passOver},
    {126, 127,   ObjectAction::stop},
    {128, 130,   ObjectAction::passOver},
    {137, 137,   ObjectAction::passOver},
    {143, 143,   ObjectAction::stop},
    {144, 144,   ObjectAction::report},
    {150, 150,   ObjectAction::passOver},
    {159, 159,   ObjectAction::report},
    {164, 166,   ObjectAction::passOver},
    {167, 167,   ObjectAction::report},
    {176, 176,   ObjectAction::passOver},
    {180, 180,   ObjectAction::nullSymlink},
    {196, 197,   ObjectAction::report},
    {204, 204,   ObjectAction::report},
    {209, 209,   ObjectAction::report},
    {236, 236,   ObjectAction::report},
    {274, 274,   ObjectAction::passOver},
    {288, 288,   ObjectAction::report},
    {440, 440,   ObjectAction::passOver},
    {645, 645,   ObjectAction::stop},
    {935, 935,   ObjectAction::report},
    {4580, 4584, ObjectAction::report},
    {5801, 5802, ObjectAction::reportAndStop},
    {5804, 5804, ObjectAction::reportAndStop},
    {6300, 6300, ObjectAction::report},
};
// clang-format on

template <class Action>
Action find(std::span<const Row<Action>> rows, Rc rc, Action testing) {
    const std::int32_t number = rc.number();
    const auto row = std::ranges::find_if(
        rows, [number](const Row<Action>& row) { return number >= row.from && number <= row.to; });
    if (row != rows.end()) return row->action;
    return testFlag(TEST_CONTINUERESTORE) && !isCommFailure(rc) ? testing : Action::stop;
}

}  // namespace

BatchAction batchActionFor(Rc rc) {
    return find<BatchAction>(batchRows, rc, BatchAction::alone);
}

ObjectAction objectActionFor(Rc rc) {
    return find<ObjectAction>(objectRows, rc, ObjectAction::passOver);
}

}  // namespace zar
