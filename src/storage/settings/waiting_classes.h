// A line CLASS that keeps less than before may be a slip, or the work of somebody who had the disk. For 30
// days it costs no older version: the class stays as it was, as far as that kept more. The catalogue knows
// how that was.
#pragma once

#include <string_view>
#include <vector>

#include "options/policy/policy_set.h"
#include "storage/catalogue/catalogue.h"

namespace zar {

struct WaitingClasses {
    std::vector<MgmtClass> begun;  // as their lines have them, since now
    Seconds left = 0;              // until the first one counts; 0 when none waits
};

// Of a policy that people have written into a file. The wait begins with who stores something, and hears of
// it.
enum class WaitBegins { now, later };
Rc holdBackClasses(SqlDatabase& sql, PolicySet& policy, WaitingClasses& waiting, WaitBegins begins);

// Whoever may has decided how this one keeps. That counts at once.
Rc forgetWaiting(SqlDatabase& sql, std::u16string_view mgmtClass);

}  // namespace zar
