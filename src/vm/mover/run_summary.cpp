#include "vm/mover/run_summary.h"

#include "session/session.h"
#include "session/session_functions.h"

namespace zar {

void tellFigures(SessionObject& session, const RunFigures& figures) {
    if (!sessTestFuncMap(session, ServerFunction::version6_3_3)) return;
    const auto seconds =
        std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - figures.begin)
            .count();
    tellServer(session, 14180, figures.bytes);
    tellServer(session, 14183, figures.machine);
    tellServer(session, 14184, figures.activity);
    tellServer(session, 14181, figures.product);
    tellServer(session, 14186, session.attr.names.authorizingNode());
    tellServer(session, 14182, session.attr.names.node());
    tellServer(session, 14185, figures.code);
    tellServer(session, 14188, figures.examined);
    tellServer(session, 14189, figures.affected);
    tellServer(session, 14190, figures.failed);
    tellServer(session, 14192, 0, 0, 0, seconds / 3600, seconds / 60 % 60, seconds % 60);
    tellServer(session, 14286, session.attr.label);
}

}  // namespace zar
