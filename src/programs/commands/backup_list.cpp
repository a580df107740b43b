#include "programs/commands/backup_list.h"

#include "backup/walk/migrated_files.h"
#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "platform/text/text.h"
#include "programs/shown_names.h"
#include "programs/stored_days.h"
#include "programs/stored_objects.h"
#include "session/conversation/server_clock.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"
#include "wire/codes.h"

namespace zar {
namespace {

class BackupList : public StoredList {
public:
    BackupList(SessionObject& session, const CommandOptions& options,
               const std::function<Rc(const FoundBackup&)>& take)
        : session_(session),
          options_(options),
          take_(take),
          node_(upperNode(toUtf16(options.value(u"FROMNODE")))),
          clock_(session),
          moment_(storedMoment(session, node_, options.pitDate)) {}

    Rc show(const fileSpec_t& spec) override {
        const bool versions = options_.has(u"INACTIVE") || options_.pitDate;
        const BackupQuery query{.spec = spec,
                                .objType = options_.kinds(),
                                .node = node_,
                                .objState = versions ? ObjState::any : ObjState::active,
                                .pitDate = moment_};
        if (Rc rc = cuBackQryEnh(session_, query); rc.failed()) return rc;
        BackupAnswers answers(session_);
        BackupObject object;
        Rc rc;
        while ((rc = cuGetBackQryResp(answers, object)).ok()) {
            const dsDate date = clock_.toOurs(object.record.insDate);
            if (!isFromThen(date) || !isMeant(object)) continue;
            if (rc = take(spec.fs.str(), object, date); rc.failed()) return rc;
        }
        return rc == rc::finished || rc == Rc(abortReason::noMatch) ? Rc() : rc;
    }

    StoredQuestion question() const { return {.node = node_, .pitDate = moment_}; }

private:
    bool isFromThen(const dsDate& date) const {
        return (!options_.fromDate || date >= *options_.fromDate) &&
               (!options_.toDate || date <= *options_.toDate);
    }

    Rc take(const std::u16string& fileSpace, const BackupObject& object, const dsDate& date) {
        ++shown_;
        FoundBackup backup;
        backup.folder = objectType::isDirectory(object.attrib.type);
        if (!backup.folder) backup.path = psParvexListMark(object.attrib, object.record.isDelta());
        backup.path += shownPath({fileSpace, object.hl, object.ll});
        if (object.attrib.mgmtClass) backup.className = toUtf8(object.attrib.mgmtClass->name);
        backup.size = object.attrib.fileSize;
        backup.date = date;
        backup.active = object.record.isActive();
        hasFolders_ |= backup.folder;
        return take_(backup);
    }

    SessionObject& session_;
    const CommandOptions& options_;
    const std::function<Rc(const FoundBackup&)>& take_;
    const std::u16string node_;  // whose they are; empty: this machine's
    const ServerClock clock_;
    const dsDate moment_;  // that is asked for
};

}  // namespace

Rc listBackups(SessionObject& session, Console& console, const CommandLine& line,
               const std::function<Rc(const FoundBackup&)>& take) {
    BackupList list(session, line.options, take);
    return showNamed(session, console, line, list.question(), list);
}

void BackupLines::show(const FoundBackup& backup) {
    if (!std::exchange(begun_, true))
        console_.say(
            formatNarrow("%14s  %-19s  %-12s  %s  %s", "Size", "Backup date", "Class", "A/I", "Name"));
    console_.row(formatNarrow("%14s  %-19s  %-12s  %s    %s%s", utFormatByteCount(backup.size),
                              dateToString(backup.date), backup.className.empty() ? "-" : backup.className,
                              backup.active ? "A" : "I", backup.path,
                              backup.folder && !backup.path.ends_with('/') ? "/" : ""));
}

}  // namespace zar
