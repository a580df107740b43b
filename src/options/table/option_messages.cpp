#include "options/table/option_messages.h"

#include <algorithm>

#include "base/messages/messages.h"
#include "base/product.h"
#include "system/codes.h"
#include "system/machine/cluster.h"

namespace zar {
namespace {

struct MessageOfCode {
    std::int32_t rc;
    MessageNumber message;
};

// These say all by themselves.
constexpr MessageOfCode whole[] = {
    {102, 1098},  {162, 1251},  {405, 1218},  {409, 1217},  {421, 1156},  {424, 1465},
    {425, 1466},  {430, 7904},  {441, 2174},  {448, 2111},  {600, 1131},  {601, 1130},
    {4600, 1476}, {4601, 1477}, {4602, 1478}, {4603, 1479}, {4604, 1480}, {4605, 1481},
};
// These name the file.
constexpr MessageOfCode ofFile[] = {{401, 990}, {406, 1035}, {4322, 2191}};
// These explain the line that was shown.
constexpr MessageOfCode ofLine[] = {{148, 1041}, {149, 1042}, {400, 1038}, {402, 1043}, {408, 1219},
                                    {410, 1037}, {411, 1039}, {411, 1040}, {412, 1040}, {420, 297}};

template <std::size_t size>
const MessageOfCode* find(const MessageOfCode (&rows)[size], Rc rc) {
    const auto* row = std::ranges::find(rows, rc.number(), &MessageOfCode::rc);
    return row == std::end(rows) ? nullptr : row;
}

}  // namespace

void clcOptionErrorMessage(const OptionError& error) {
    if (const MessageOfCode* row = find(whole, error.rc)) {
        nlPrintf(row->message, error.option);
    } else if (const MessageOfCode* file = find(ofFile, error.rc)) {
        nlPrintf(file->message, error.file);
    } else if (error.rc == rc::clusterNameUnreadable) {
        nlPrintf(1482, psGetClusterInitRc());
    } else {
        nlPrintf(1036, productName, error.file, error.lineNumber, error.line);
        for (const MessageOfCode& row : ofLine)
            if (row.rc == error.rc.number()) nlPrintf(row.message);
    }
}

}  // namespace zar
