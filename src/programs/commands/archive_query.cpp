#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/display_names.h"
#include "base/text/display_numbers.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/console.h"
#include "programs/shown_names.h"
#include "programs/stored_objects.h"
#include "session/conversation/server_clock.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "settings/current_options.h"
#include "system/paths/operands.h"
#include "verbs/archive_queries.h"
#include "verbs/backup_answers.h"

namespace zar {
namespace {

class ArchiveList : public StoredList {
public:
    ArchiveList(SessionObject& session, Console& console, const CommandOptions& options, std::u16string node)
        : session_(session),
          console_(console),
          options_(options),
          node_(std::move(node)),
          description_(toUtf16(options.value(u"DESCRIPTION"))),
          clock_(session) {}

    Rc show(const fileSpec_t& spec) override {
        const DateRange inserted{.from = clock_.toTheirs(options_.fromDate.value_or(dsDate())),
                                 .to = options_.toDate ? clock_.toTheirs(*options_.toDate) : neverDate};
        const ArchiveQuery query{.spec = spec,
                                 .objType = options_.kinds(),
                                 .node = node_,
                                 .description = description_,
                                 .inserted = inserted};
        if (Rc rc = cuArchQry(session_, query); rc.failed()) return rc;
        BackupAnswers answers(session_);
        BackupObject object;
        Rc rc;
        while ((rc = cuGetArchQryResp(answers, object)).ok())
            if (isMeant(object)) show(spec, object);
        return rc == rc::finished || rc == Rc(abortReason::noMatch) ? Rc() : rc;
    }
    std::size_t shown() const { return shown_; }

private:
    std::string lastDay(const qryRespObj_t& record) const {
        if (record.objHeld) return "held";
        if (record.retentionInitiated == retention::waitsForEvent) return "waits";
        return record.expDate.year() == neverDate.year() ? "for ever"
                                                         : dateToStrings(clock_.toOurs(record.expDate)).date;
    }
    void show(const fileSpec_t& spec, const BackupObject& object) {
        if (shown_++ == 0)
            console_.say(formatNarrow("%14s  %-19s  %-10s  %-24s  %s", "Size", "Archived", "Kept until",
                                      "Description", "Name"));
        const bool directory = objectType::isDirectory(object.attrib.type);
        hasFolders_ |= directory;
        console_.row(formatNarrow("%14s  %-19s  %-10s  %-24s  %s%s",
                                  utFormatByteCount(object.attrib.fileSize),
                                  dateToString(clock_.toOurs(object.record.insDate)), lastDay(object.record),
                                  withoutControls(toUtf8(object.description)),
                                  shownPath({spec.fs.str(), object.hl, object.ll}), directory ? "/" : ""));
    }

    SessionObject& session_;
    Console& console_;
    const CommandOptions& options_;
    const std::u16string node_, description_;
    const ServerClock clock_;
};

Rc showDescriptions(SessionObject& session, Console& console, std::u16string_view node) {
    std::vector<ArchiveDescription> descriptions;
    if (const Rc rc = hlQryArchDescr(session, {.description = u"*", .node = node}, descriptions); rc.failed())
        return rc;
    if (descriptions.empty()) console.say("The server has no archives.");
    const ServerClock clock(session);
    for (const ArchiveDescription& archive : descriptions)
        console.say(formatNarrow("%-19s  %s", dateToString(clock.toOurs(archive.insDate)),
                                 withoutControls(toUtf8(archive.description))));
    return {};
}

}  // namespace

Rc queryArchive(Client& client, Console& console, const CommandLine& line) {
    std::shared_ptr<SessionObject> signedOn;
    if (const Rc rc = client.openSession(signedOn); rc.failed()) return rc;
    SessionObject& session = *signedOn;
    const SessionLock lock(session);
    const std::u16string node = upperNode(toUtf16(line.options.value(u"FROMNODE")));
    const bool namesFiles = !line.operands.empty() || line.options.has(u"FILELIST");
    if (!namesFiles && !line.options.has(u"DESCRIPTION")) return showDescriptions(session, console, node);
    ArchiveList list(session, console, line.options, node);
    if (namesFiles) return showNamed(session, console, line, {Repository::archive, node}, list);

    const Rc rc = showAll(session, node, list);
    if (list.shown() == 0 && rc.ok()) {
        console.failMissing("There is no archive of this description.");
        return Rc(abortReason::noMatch);
    }
    return rc;
}

}  // namespace zar
