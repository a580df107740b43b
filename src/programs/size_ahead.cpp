/*
 * Adds up, beside a running restore, the sizes of the files it should bring, and tells the output
 * that sum as the bytes to expect. ofFolder and ofSet each hand ask a function that opens a
 * session of its own, queries the server and counts. ask runs it in a background task and passes
 * the sum on when the function returns true, so a part of a sum is not shown. The destructor sets
 * isOver_, which the reading loops test before each answer.
 */
#include "programs/size_ahead.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "filespace/server_corr_table.h"
#include "platform/processes/console.h"
#include "restore/choosing/selection.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/sign_on/sign_on.h"
#include "verbs/backup_answers.h"
#include "verbs/object_sets.h"
#include "verbs/tables_of_contents.h"

namespace zar {

// The future of std::async waits for its task when it is destroyed. asked_ is the last member, so
// it goes first, while the members that the task uses through `this` still live.
void SizeAhead::ask(auto sum) {
    if (!outputTakesCodes() || wantedDetail() == Detail::quiet) return;
    asked_ = std::async(std::launch::async, [this, sum = std::move(sum)]() mutable {
        std::uint64_t bytes = 0;
        if (sum(bytes)) output_.expectBytes(bytes);
    });
}

// Adds to what `bytes` holds already, so that several queries make one sum. noMatch is a good end
// that adds nothing; after another failure the sum is not to be used.
bool SizeAhead::add(SessionObject& session, const BackupQuery& query, std::uint64_t& bytes) {
    if (cuBackQryEnh(session, query).failed()) return false;
    BackupAnswers answers(session);
    BackupObject object;
    Rc rc;
    while (!isOver_ && (rc = cuGetBackQryResp(answers, object)).ok()) bytes += object.attrib.fileSize;
    if (isOver_) session.breakOff();
    return rc == rc::finished || rc == Rc(abortReason::noMatch);
}

// The second query goes one level deeper: beside `\docs` it asks for `\docs\*`. The first that
// fails ends the count.
void SizeAhead::ofFolder(const restoreSpec& request) {
    ask([this, folder = request.srcFileSpec, node = request.nodeName](std::uint64_t& bytes) {
        std::shared_ptr<SessionObject> session;
        if (client_.openSession(session).failed()) return false;
        const SessionLock lock(*session);
        fileSpec_t below = folder;
        below.hl = folder.hl.str() + u"\\*";
        return std::ranges::all_of(std::array{folder, below}, [&](const fileSpec_t& part) {
            return add(*session, {.spec = part, .objType = ObjType::file, .node = node}, bytes);
        });
    });
}

void SizeAhead::ofSet(const SetVolumes& set, std::span<const std::shared_ptr<restoreSpec>> requests,
                      const ServerCorrTable& table) {
    // Names and selections are taken out before the task starts, since `table` and `requests` are
    // the caller's and the task may outlast this call.
    std::vector<std::pair<std::u16string, std::shared_ptr<const Selection>>> wanted;
    for (const auto& request : requests)
        if (const ServerCorrEntryPtr fileSpace = table.ctFindCorrItem(request->srcFileSpec.fsID))
            wanted.emplace_back(fileSpace->fsName, request->selection);
    ask([this, volumes = set, wanted = std::move(wanted)](std::uint64_t& bytes) mutable {
        volumes.next = {};  // the restore asks for the next one
        const std::shared_ptr<SessionObject> beside = client_.newSession();
        const auto session = beside ? scNewObjectSetSession(*beside) : nullptr;
        if (!session || checkSession(*session).failed()) return false;
        const std::unique_ptr<SessionObject, void (*)(SessionObject*)> closed(
            session.get(), [](SessionObject* ended) { CloseSess(*ended); });
        const SessionLock lock(*session);
        if (cuObjectSetContentsQuery(*session, {.spec = fileSpec_t()}).failed()) return false;
        AnswerLoop answers(*session, answeringVolumes(*session, volumes));
        TocEntry found;
        Rc rc;
        // A file that several requests mean is counted once, as any_of asks whether at least one
        // does.
        while (!isOver_ && (rc = cuGetObjectSetTocResp(answers, *session, found)).ok())
            if (std::ranges::any_of(wanted, [&](const auto& one) {
                    return one.first == found.fsName && one.second->means(found.object.hl, found.object.ll);
                }))
                bytes += found.object.attrib.fileSize;
        if (isOver_) session->breakOff();
        return rc == rc::finished;
    });
}

}  // namespace zar
