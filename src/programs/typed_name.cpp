/*
 * Finds out which bracketed names in the INCLUDE and EXCLUDE lines are names of stored objects,
 * and changes the options to match. A first pass over a copy asks the server and notes each name
 * it has. Only if that pass took something are the sets changed, from the notes and without asking
 * again.
 */
#include "programs/typed_name.h"

#include "filespace/known_names.h"
#include "options/statements/bracket_names.h"
#include "options/statements/include_exclude.h"
#include "options/table/option_engine.h"
#include "platform/names/meant_names.h"
#include "programs/stored_objects.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/paths/operands.h"

namespace zar {

void takeStoredNames(SessionObject& session) {
    ServerCorrTable table;
    ServerFileSpaces server(table, session);
    const auto isStored = [&](const std::u16string& path) {
        fileSpec_t spec;
        // A server that can't be loaded and a path that can't be parsed both count as not stored.
        const bool isThere = server.load().ok() && parseRestOperand(path, server, spec).ok() &&
                             storedAs(session, spec) != Stored::nothing;
        if (isThere) noteMeantName(path);
        return isThere;
    };
    ieListAnchor tried = *statementsOf(*session.options());
    if (!mxTakeStoredNames(tried, isStored)) return;
    // The session has a set of its own, so changing the current one alone would leave it behind.
    for (const std::shared_ptr<OptionSet>& options : {optCurrentSet(), session.optionSet})
        (void)options->change([&](clientOptions& changed) {
            OptionInput input(changed);
            (void)mxTakeStoredNames(editStatements(input), wasMeantAsName);
            return Rc();
        });
}

}  // namespace zar
