// When backups were on their way. A day means what was there before the one that had not ended by then: of a run
// that goes on over midnight there would be a part.
#pragma once

#include <cstdint>
#include <string>

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"

namespace zar {

// What a user has changed in a file space. Whoever looks at somebody else's asks for "*", everybody.
class StoredRuns {
public:
    StoredRuns(SqlDatabase& sql, std::uint32_t fileSpace, const std::u16string& user);

    // With a change. One that was cut off goes on with the next one.
    Rc begin(Seconds now);
    Rc end(Seconds now);

    // The moment that `date` stands for. Before the first one has ended, its part is better than nothing.
    Rc findMoment(Seconds& date);
    // When the last one has begun, unless it has ended; else 0.
    Rc findOpen(Seconds& began);

private:
    SqlDatabase& sql_;
    const std::uint32_t fileSpace_;
    const std::string user_;
};

}  // namespace zar
