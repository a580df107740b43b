// Which message tells people what an internal return code means.
#pragma once

#include "base/messages/message_number.h"
#include "base/rc.h"

namespace zar {

class QzcRCMap {
public:
    // A code without a message of its own is logged (11573) and gives the general one, 11574.
    static MessageNumber ccMap(Rc rc);
};

}  // namespace zar
