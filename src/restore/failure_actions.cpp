#include "restore/failure_actions.h"

#include <algorithm>

#include "base/trace/trace.h"
#include "session/transport/comm_object.h"

namespace zar {
namespace {

struct Row {
    std::int32_t from, to;
    Verdict verdicts[4];  // by MetAt
};

constexpr Verdict goOn = Verdict::goOn, again = Verdict::again, alone = Verdict::alone, stop = Verdict::stop;
constexpr Verdict none{255};  // of its own

// clang-format off
constexpr Row rows[] = {
    // codes       place  batch  alone  stream
    {-250, -250,   {none,  alone, goOn,  goOn}},
    {1, 1,         {none,  stop,  stop,  none}},
    {2, 2,         {none,  alone, goOn,  goOn}},
    {3, 3,         {none,  stop,  stop,  none}},
    {4, 4,         {none,  alone, stop,  none}},
    {5, 5,         {none,  alone, goOn,  goOn}},
    {6, 8,         {none,  stop,  stop,  none}},
    {9, 9,         {none,  alone, again, none}},
    {10, 10,       {none,  alone, stop,  none}},
    {11, 13,       {none,  stop,  stop,  none}},
    {14, 14,       {none,  alone, goOn,  none}},
    {15, 15,       {none,  alone, stop,  none}},
    {40, 40,       {none,  none,  none,  goOn}},
    {101, 101,     {stop,  stop,  stop,  stop}},
    {102, 102,     {stop,  none,  none,  none}},
    {104, 104,     {none,  none,  stop,  goOn}},
    {105, 107,     {none,  alone, goOn,  goOn}},
    {108, 108,     {alone, alone, goOn,  goOn}},
    {109, 110,     {none,  alone, goOn,  goOn}},
    {111, 111,     {none,  alone, stop,  none}},
    {112, 112,     {none,  alone, goOn,  none}},
    {116, 119,     {none,  alone, goOn,  goOn}},
    {122, 122,     {alone, alone, goOn,  goOn}},
    {126, 126,     {none,  stop,  stop,  none}},
    {127, 127,     {none,  alone, stop,  none}},
    {128, 128,     {none,  alone, goOn,  goOn}},
    {129, 130,     {alone, alone, goOn,  goOn}},
    {137, 137,     {none,  alone, goOn,  goOn}},
    {143, 143,     {alone, alone, again, none}},
    {144, 144,     {none,  goOn,  goOn,  goOn}},
    {150, 150,     {alone, alone, goOn,  goOn}},
    {159, 159,     {none,  goOn,  goOn,  goOn}},
    {164, 164,     {none,  alone, goOn,  goOn}},
    {165, 165,     {alone, alone, goOn,  goOn}},
    {166, 166,     {none,  alone, goOn,  goOn}},
    {167, 167,     {none,  goOn,  goOn,  goOn}},
    {172, 172,     {none,  none,  none,  goOn}},
    {176, 176,     {alone, alone, goOn,  goOn}},
    {180, 180,     {none,  none,  goOn,  none}},
    {196, 197,     {none,  goOn,  goOn,  goOn}},
    {204, 204,     {none,  goOn,  goOn,  goOn}},
    {207, 207,     {none,  none,  none,  goOn}},
    {209, 209,     {none,  goOn,  goOn,  goOn}},
    {236, 236,     {none,  goOn,  goOn,  goOn}},
    {274, 274,     {none,  alone, goOn,  goOn}},
    {285, 285,     {none,  none,  none,  goOn}},
    {287, 287,     {none,  none,  none,  goOn}},
    {288, 288,     {none,  goOn,  goOn,  goOn}},
    {435, 435,     {none,  none,  none,  goOn}},
    {440, 440,     {none,  alone, goOn,  goOn}},
    {645, 645,     {none,  alone, stop,  none}},
    {933, 933,     {none,  none,  none,  goOn}},
    {935, 935,     {none,  goOn,  goOn,  goOn}},
    {991, 991,     {none,  none,  none,  goOn}},
    {4221, 4221,   {none,  none,  none,  goOn}},
    {4580, 4581,   {none,  goOn,  goOn,  goOn}},
    {4582, 4582,   {none,  none,  goOn,  goOn}},
    {4583, 4584,   {none,  goOn,  goOn,  goOn}},
    {5751, 5751,   {none,  none,  none,  goOn}},
    {5801, 5802,   {none,  goOn,  stop,  none}},
    {5804, 5804,   {none,  goOn,  stop,  none}},
    {6300, 6300,   {none,  goOn,  goOn,  goOn}},
};
// clang-format on

}  // namespace

// A code without a verdict ends the restore, but for those of a place: there are as many as the
// machine has errors, and the other objects have places of their own.
Verdict verdictOn(Rc rc, MetAt where) {
    const std::int32_t code = rc.number();
    const Row* const row = std::ranges::find_if(rows, [code](const Row& each) { return code <= each.to; });
    if (row != std::end(rows) && code >= row->from) {
        const Verdict verdict = row->verdicts[static_cast<std::size_t>(where)];
        if (verdict != none) return verdict;
    }
    if (where == MetAt::place) return Verdict::goOn;
    if (!testFlag(TEST_CONTINUERESTORE) || isCommFailure(rc)) return Verdict::stop;
    return where == MetAt::batch ? Verdict::alone : Verdict::goOn;
}

}  // namespace zar
