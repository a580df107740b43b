/*
 * Turns what a person typed, or wrote into a list file, into queries, and lets a StoredList print
 * the answers. showNamed finds out for each name whether it is a file or a folder, sets the list's
 * selection from that and calls its show for each question that the selection asks. While answers
 * come in, isMeant holds them against the selection. An operand that raised shown_ by nothing is
 * then explained to the reader. showAll goes through the file spaces without setting a selection.
 */
#include "programs/stored_lists.h"

#include <memory>
#include <vector>

#include "base/codes.h"
#include "filespace/known_names.h"
#include "filespace/server_corr_table.h"
#include "platform/names/path_map.h"
#include "programs/file_lists.h"
#include "programs/subfolders.h"
#include "programs/why_nothing.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/paths/operands.h"
#include "wire/codes.h"

namespace zar {

bool StoredList::isMeant(const BackupObject& object) {
    if (!selection_) return true;
    // A folder stands in the list of the one above it. What was a file of its name before is shown here.
    const bool isLeftOut = leavesOutItself_ && (!isOfFolder_ || objectType::isDirectory(object.attrib.type));
    // A folder that is left out itself still lets through what is inside it. isNew comes last, so
    // that an object which is not meant is not noted as seen.
    return selection_->partOf(object.hl, object.ll) >=
               (isLeftOut ? Selection::Part::inside : Selection::Part::itself) &&
           once_.isNew(object.record.objId);
}

Rc showNamed(SessionObject& session, Console& console, const CommandLine& line,
             const StoredQuestion& question, StoredList& list) {
    std::shared_ptr<FileList> files;
    if (const Rc rc = openFileList(console, line, files); rc.failed()) return rc;
    ServerCorrTable table{std::u16string(question.node)};
    ServerFileSpaces server(table, session);
    if (const Rc rc = server.load(); rc.failed()) return rc;

    const bool subdir = wantedSubfolders().value_or(false);
    const bool olderToo = line.options.has(u"INACTIVE") || line.options.pitDate;
    const bool archived = question.repository == Repository::archive;
    // A folder in a list is itself alone, as for a restore.
    const auto show = [&](std::u16string path, const std::u16string& named, bool isListed) -> Rc {
        fileSpec_t spec;
        if (const Rc rc = parseRestOperand(path, server, spec); rc.failed()) return rc;
        // A path with a backslash at its end, below the root, names what is in the folder.
        // `itself` is then parsed without that backslash, because the folder's own entry has to be
        // looked up.
        const bool namesInside = spec.hl.size() > 1 && path.ends_with(u'\\');
        fileSpec_t itself = spec;
        if (namesInside)
            if (const Rc rc = parseRestOperand(path.substr(0, path.size() - 1), server, itself); rc.failed())
                return rc;
        const Stored stored = storedAs(session, itself, question);
        const bool isFolder = stored == Stored::folder && (namesInside || !isListed);
        // A plain name that proves to be a folder is parsed again as its contents: `C:\docs` goes
        // on as `C:\docs\`, while `itself` still names the folder.
        if (isFolder && !namesInside)
            if (const Rc rc = parseRestOperand(path += u'\\', server, spec); rc.failed()) return rc;
        // shown_ counts over all operands; the difference tells whether this one showed anything.
        const std::size_t before = list.shown_;
        using Contents = Selection::Contents;
        list.isOfFolder_ = isFolder && !namesInside;
        list.leavesOutItself_ = isFolder || path.ends_with(u'\\');
        // As for a restore. Where there is none, its name is looked for in all folders below.
        const bool isAlone = isListed && !list.leavesOutItself_;
        const bool isThatFile = stored == Stored::file && !isPattern(itself);
        // For a folder `docs` that was typed, -subdir=yes gives all below it, and otherwise its
        // files. In a list, `docs` without a backslash stays itself alone. A typed name that is
        // neither a folder nor a stored file is looked for in the subfolders, if those are wanted.
        Selection::Words words{.named = itself,
                               .contents = isAlone                 ? Contents::none
                                           : subdir                ? Contents::all
                                           : list.leavesOutItself_ ? Contents::files
                                                                   : Contents::none,
                               .inSubfolders = subdir && !list.leavesOutItself_ && !isThatFile && !isAlone};
        // Here the path is a root such as `C:\`, where no folder has a name. Both parts are
        // emptied, so that the selection begins at the top and isRoot below holds.
        if (!namesInside && path.ends_with(u'\\') && !isFolder) words.named.hl = words.named.ll = {};
        const bool isRoot = words.named.hl.size() + words.named.ll.size() < 2;
        if (isRoot) list.leavesOutItself_ = false;  // it stands in no other folder's list
        list.selection_.emplace(words);
        // Begins anew with each operand: what two operands name is shown for both, but what two
        // questions of one operand find is shown once.
        list.once_ = {};
        const std::vector<Selection::Question> questions = list.selection_->questions();
        Rc rc;
        for (const Selection::Question& next : questions) {
            // With fsID 0 nothing is asked and rc stays good, so the name goes on to the
            // explanations below.
            if (rc.failed() || spec.fsID == 0) break;  // of some file spaces nothing was ever stored
            fileSpec_t asked = spec;
            asked.hl = next.hl;
            asked.ll = next.ll;
            list.once_.begins(&next == &questions.back());
            rc = list.show(asked);
        }
        if (rc.failed() || list.shown_ > before) return rc;
        const Sought sought{.path = typedPathOf(named),
                            .isOfNow = !archived && !olderToo && line.options.kinds() != ObjType::directory,
                            .isList = true,
                            .isVolume = list.isOfVolumes(),
                            .hasDates = line.options.toDate.has_value()};
        const std::string& name = sought.path;
        const bool isLimited = !question.description.empty() || sought.hasDates;
        // A folder that is stored but has nothing to show is a remark and no failure, unless a
        // description or an end date limits the search, or its first backup is later than the
        // moment asked for.
        if (isFolder && !isLimited && firstBackupText(session, spec, question).empty()) {
            const std::string why = whyEmptyText(session, itself, question, sought);
            console.remark((line.options.fromDate ? "Nothing is new in " + name + " since then."
                                                  : name + " is empty there.") +
                           (why.empty() ? "" : '\n' + why));
            return rc;
        }
        const std::string why = whyNothingText(session, isFolder ? spec : itself, question, sought);
        const std::string what = archived ? "There is no such archive. (" : "There is no such backup. (";
        console.failMissing(isLimited ? why : what + name + ")" + (why.empty() ? "" : '\n' + why));
        return Rc(abortReason::noMatch);
    };
    FirstFailure failure;
    for (const std::string& typed : line.operands)
        failure.note(
            show(storedPath(session, console, server, table, typed, question), changedPath(typed), false));
    // An entry that cannot be read is reported and noted, and the next one is still shown.
    while (const auto entry = files ? files->next() : std::nullopt) {
        if (entry->rc.failed()) console.fail(entry->rc, entry->text);
        failure.note(entry->rc.failed()
                         ? entry->rc
                         : show(exactNameFirst(session, console, server,
                                               pathAtNode(table, entry->path, question.node), question),
                                entry->path, true));
    }
    failure.note(checkListed(console, files, [&](const std::u16string& path) {
        return isStored(session, server, pathAtNode(table, path, question.node), question);
    }));
    if (list.hasFolders_ && files)
        console.remark("A folder in a list means itself: with a / at its end what is in it is shown.");
    else if (list.hasFolders_ && !subdir)
        console.remark("-subdir=yes shows what is in the folders, too.");
    return failure.result();
}

Rc showAll(SessionObject& session, std::u16string_view node, StoredList& list) {
    ServerCorrTable table(node);
    if (const Rc rc = table.ctGetTable(session); rc.failed()) return rc;
    FirstFailure failure;
    for (const ServerCorrEntryPtr& entry : table.ctGetItems()) {
        fileSpec_t spec = fmNewFileSpec(entry->fsName, u"*", u"*");
        spec.fsID = entry->fsID;
        spec.space.edit().fsCSType = entry->isUnicode();
        // A file space that fails does not keep the next ones from being shown; the failure is
        // returned at the end.
        failure.note(list.show(spec));
    }
    return failure.result();
}

}  // namespace zar
