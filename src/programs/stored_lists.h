// Lists of what the server has under the names that a person typed.
#pragma once

#include <cstddef>
#include <optional>
#include <string_view>

#include "object/file_spec.h"
#include "programs/command_line.h"
#include "programs/console.h"
#include "programs/stored_objects.h"
#include "restore/choosing/selection.h"
#include "verbs/backup_answers.h"

namespace zar {

class SessionObject;

// The answer to a query: lines on the console.
class StoredList {
public:
    virtual ~StoredList() = default;
    virtual Rc show(const fileSpec_t& spec) = 0;  // what it asks the store for
    virtual bool isOfVolumes() const { return false; }

protected:
    friend Rc showNamed(SessionObject&, Console&, const CommandLine&, const StoredQuestion&, StoredList&);
    // False for answers that nobody means, and for those that came before.
    bool isMeant(const BackupObject& object);

    std::size_t shown_ = 0;
    bool hasFolders_ = false;

private:
    std::optional<Selection> selection_;  // none: all that there is
    bool leavesOutItself_ = false, isOfFolder_ = false;
    AnsweredOnce once_;
};
// Shows what the operands name, and the files of a list. abortReason::noMatch when there is nothing of one.
Rc showNamed(SessionObject& session, Console& console, const CommandLine& line,
             const StoredQuestion& question, StoredList& list);
// All that there is, in every file space of a node; empty: the session's.
Rc showAll(SessionObject& session, std::u16string_view node, StoredList& list);

}  // namespace zar
