// When backups and archives were on their way, and what for: clients understand days by that
// (verbs/run_history.h).
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"

namespace zar {

// What a user has changed in a file space. Whoever looks at somebody else's asks for "*", everybody.
class StoredRuns {
public:
    StoredRuns(SqlDatabase& sql, std::uint32_t fileSpace, const std::u16string& user);

    // With a change. One that was cut off goes on with the next one of its name. Earlier clients give no
    // names.
    Rc begin(ByteView name, Seconds now);
    // It has done what others below its folder have left, too.
    Rc end(ByteView name, Seconds now);

    struct Run {
        std::vector<std::uint8_t> name;
        Seconds began = 0, ended = 0;  // 0: not yet
    };
    // Those that were on their way at that moment, or when one of them began, all that have not ended since,
    // and of each name the first and the last one that had ended by then.
    Rc list(Seconds moment, std::vector<Run>& runs);

private:
    SqlDatabase& sql_;
    const std::uint32_t fileSpace_;
    const std::string user_;
};

}  // namespace zar
