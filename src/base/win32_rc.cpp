/*
 * Turns a Win32 error code into a return code by a binary search in a sorted table of ranges.
 * TransWin32Err is the bare search and has three outcomes: the code of a row, systemError for a
 * gap between rows, and unmappedError above the last mapped number. TransWin32RC builds on it: it
 * traces the result, tells the user about system errors, and then lets a test flag and the
 * snapshot setting replace the result, in this order.
 */
#include "base/win32_rc.h"

#include <algorithm>
#include <iterator>
#include <source_location>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "platform/text/error_texts.h"
#include "platform/text/unicode.h"

namespace zar {

namespace {

// The border between the two kinds of unknown code: 15999 is a system error and is told to the
// user, 16000 is unmapped and only traced.
constexpr std::uint32_t lastMappedError = 15999;

// Both ends belong to the range, so {23, 27, 164} stands for five codes.
struct Row {
    std::uint32_t first, last;
    std::int32_t rc;
};

// clang-format off
// By error code. Codes between the rows are system errors.
constexpr Row rows[] = {
    {0, 0, 0},
    {2, 3, 104},
    {4, 4, 107},
    {5, 5, 106},
    {6, 6, 110},
    {8, 8, 102},
    {12, 12, 106},
    {14, 14, 102},
    {15, 15, 133},
    {18, 18, 104},
    {19, 19, 158},
    {20, 20, 106},
    {21, 21, 162},
    {23, 27, 164},
    {29, 29, 165},
    {30, 30, 152},
    {32, 33, 933},
    {34, 35, 164},
    {36, 36, 106},
    {38, 38, 164},
    {39, 39, 111},
    {50, 50, 106},
    {53, 53, 210},
    {54, 54, 162},
    {58, 58, 106},
    {59, 59, 210},
    {64, 64, 210},
    {65, 65, 106},
    {67, 67, 264},
    {80, 80, 108},
    {82, 82, 106},
    {83, 83, 164},
    {88, 88, 165},
    {107, 107, 164},
    {108, 108, 120},
    {109, 109, 164},
    {110, 110, 108},
    {111, 111, 151},
    {112, 112, 111},
    {113, 113, 107},
    {123, 123, 935},
    {126, 126, 988},
    {127, 127, 989},
    {131, 131, 164},
    {142, 142, 106},
    {143, 143, 164},
    {145, 145, 164},
    {148, 148, 106},
    {161, 161, 935},
    {163, 163, 164},
    {167, 167, 164},
    {170, 170, 162},
    {183, 183, 108},
    {206, 206, 119},
    {212, 212, 106},
    {223, 223, 166},
    {230, 231, 164},
    {232, 232, 152},
    {233, 233, 164},
    {234, 234, 119},
    {240, 240, 211},
    {255, 255, 291},
    {275, 275, 165},
    {276, 278, 164},
    {448, 448, 286},
    {994, 994, 106},
    {995, 995, 164},
    {999, 999, 152},
    {1005, 1005, 162},
    {1006, 1006, 164},
    {1009, 1021, 263},
    {1111, 1111, 164},
    {1112, 1112, 162},
    {1117, 1117, 164},
    {1122, 1125, 164},
    {1127, 1128, 164},
    {1130, 1130, 6710},
    {1132, 1132, 164},
    {1167, 1167, 162},
    {1200, 1214, 262},
    {1216, 1220, 262},
    {1222, 1222, 262},
    {1224, 1224, 106},
    {1232, 1232, 106},
    {1236, 1236, 210},
    {1305, 1308, 260},
    {1313, 1313, 260},
    {1314, 1314, 268},
    {1326, 1326, 106},
    {1333, 1338, 260},
    {1343, 1343, 260},
    {1361, 1361, 260},
    {1369, 1369, 263},
    {1389, 1389, 260},
    {1392, 1393, 164},
    {1500, 1503, 261},
    {1920, 1920, 106},
    {1921, 1921, 104},
    {2202, 2202, 262},
    {2250, 2250, 262},
    {2401, 2401, 262},
    {2404, 2404, 262},
    {4350, 4350, 164},
    {6000, 6008, 106},
    {6010, 6016, 106},
};
// clang-format on

constexpr bool ascending() {
    // The search relies on rows that are sorted and do not overlap. A row put in the wrong place,
    // or {3, 4} behind {2, 3}, stops the build.
    for (std::size_t i = 1; i < std::size(rows); ++i)
        if (rows[i - 1].last >= rows[i].first) return false;
    return true;
}
static_assert(ascending());

void tellUser(std::uint32_t error, std::u16string_view caller) {
    // This is the place of this function, not of the operation that failed; that one is named only
    // by the caller text.
    const std::source_location here = std::source_location::current();
    std::u16string description = psGetErrorText(error);
    if (description.empty()) description = u"Unable to obtain error description";
    nlPrintf(9999, here.file_name(), here.line(),
             formatText(u"Received Win32 RC %lu (%#8.8x) from %s. Error description: %s", error, error,
                        caller, description));
}

}  // namespace

std::u16string psGetErrorText(std::uint32_t error) {
    std::u16string text = toUtf16(errorText(error));
    if (text.ends_with(u'.')) text.pop_back();  // it becomes a part of a sentence
    return text;
}

Rc TransWin32Err(std::uint32_t error) {
    if (error > lastMappedError) return rc::unmappedError;
    // Finds the first row that does not end before the code, which may still begin behind it. For
    // 3 that is {2, 3}, a match; for 7 it is {8, 8}, which begins too late, so 7 is a system
    // error. Above 6016 there is no row left.
    const Row* row = std::lower_bound(std::begin(rows), std::end(rows), error,
                                      [](const Row& each, std::uint32_t code) { return each.last < code; });
    return row != std::end(rows) && row->first <= error ? Rc(row->rc) : rc::systemError;
}

Rc TransWin32RC(std::uint32_t error, std::u16string_view caller, SnapshotErrors snapshot) {
    Rc rc = TransWin32Err(error);
    if (rc == rc::unmappedError) {
        ZAR_TRACE(TR_ERROR, "TransWin32Err(): Unmapped Win32 RC %lu (%#8.8x)\n", error, error);
    } else {
        ZAR_TRACE(TR_ERROR, "TransWin32RC(): Translated Win32 RC %lu (%#8.8x) from %s to KRV RC %d\n", error,
                  error, caller, rc);
    }
    if (rc == rc::privilegeNotHeld)
        ZAR_TRACE(TR_ERROR, "TransWin32RC(): A Required Privilege/User Right is not held.\n");
    // Comes before the replacements below, so the user hears of the error even when the caller
    // gets another code.
    if (rc == rc::systemError) tellUser(error, caller);

    // Has to come before the snapshot rule, which then no longer finds a system error. Code 485
    // from a snapshot gives accessDenied with the flag and snapshotFailed without it.
    if (testFlag(TEST_CONTINUEWITHUNKNOWNRC) && (rc == rc::systemError || rc == rc::unmappedError)) {
        ZAR_TRACE(TR_ERROR, "TransWin32RC(): Remapped RC %d to RC %d (unknown Win32 error code = %d)\n", rc,
                  rc::accessDenied, error);
        rc = rc::accessDenied;
    }
    // Only a system error is replaced. Codes with a row keep their meaning, and an unmapped code
    // stays unmapped.
    if (snapshot == SnapshotErrors::yes && rc == rc::systemError) {
        ZAR_TRACE(
            TR_SNAPSHOT,
            "TransWin32RC(): SnapshotErrMode = bTrue; transforming dwWin32RC = %d to RC_SNAP_FAILED from "
            "RC_SYSTEM_ERROR \n",
            error);
        return rc::snapshotFailed;
    }
    return rc;
}

}  // namespace zar
