#include "archive/archive_backup.h"
#include "base/codes.h"
#include "base/text/dates.h"
#include "platform/text/text.h"
#include "programs/backup_run.h"
#include "programs/command_line.h"
#include "programs/console.h"

namespace zar {

Rc archiveFiles(Client& client, Console& console, const CommandLine& line) {
    std::u16string description = toUtf16(line.options.value(u"DESCRIPTION"));
    if (description.empty())
        description = u"Archive of " + toUtf16(dateToString(dateGetCurrent()).substr(0, 10));
    if (line.operands.empty() && !line.options.has(u"FILELIST")) {
        console.fail(
            "Archive what? For example: zarc archive /home/anna/accounts -description=\"accounts 2026\"");
        return rc::invalidParameter;
    }
    if (description.find_first_of(u"*?") != description.npos) {
        console.fail("A description can't hold * or ?: with them archives are searched for.");
        return rc::invalidParameter;
    }
    const auto choose = [&](baSpec& request) {
        request.extras.get<ArchiveRequest>() = {.description = description,
                                                .deleteFiles = line.options.has(u"DELETEFILES"),
                                                .withoutDirectories = line.options.has(u"V2ARCHIVE")};
    };
    return runBackup(client, console, line, {RequestType::archive, RunKind::archive, choose});
}

}  // namespace zar
