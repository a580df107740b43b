// What backups remember here of the server, so that less has to travel.
#include "backup/sending/consumer_dedup.h"
#include "backup/sending/subfile_stage.h"
#include "base/files/files.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/console.h"
#include "session/session.h"
#include "settings/client_options.h"

namespace zar {

static Rc showChunks(Console& console, const SessionObject& session, const std::string& dump) {
    const std::shared_ptr<DedupDB> database = openDedupDatabase(session);
    if (!database) {
        console.say("Chunks of the server: none are remembered here, it is asked for each.");
        return {};
    }
    DedupDB::Attributes known;
    if (const Rc rc = database->GetAttributes(known); rc.failed()) return rc;
    console.say(formatNarrow("Chunks of the server: %llu, %s of data, since %s", known.entries,
                             utFormatByteCount(known.chunkBytes), dateToString(known.reset)));
    if (dump.empty()) return {};
    const Rc rc = database->Dump(changedPath(dump));
    if (rc.failed()) console.fail(rc, changedPath(dump));
    return rc;
}

Rc queryCache(Client& client, Console& console, const CommandLine& line) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    FirstFailure failure;
    failure.note(showChunks(console, *session, line.operands.empty() ? "" : line.operands.front()));
    const std::u16string directory = subfileCacheDirectory(*session);
    if (!psFileExists(directory + u"\\.client_cache_db")) {
        console.say("Subfile backups: nothing is kept for them here.");
        return failure.result();
    }
    const Rc rc = dcQueryCache({.directory = directory, .size = session->options()->subfileCacheSize},
                               [&](const std::u16string& text) { console.say(toUtf8(text)); });
    if (rc.failed()) console.fail("What subfile backups keep can't be shown while one of them runs.");
    failure.note(rc);
    return failure.result();
}

}  // namespace zar
