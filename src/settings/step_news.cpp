#include "settings/step_news.h"

#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {

bool wantsSteps() {
    return optGetCurrentOptions()->verbose;
}

}  // namespace zar
