#include "backup/sending/subfile_stage.h"

#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/current.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/trace/trace.h"
#include "filespace/server_corr_table.h"
#include "object/file_names.h"
#include "object/stubs.h"
#include "options/statements/include_exclude.h"
#include "options/statements/patterns.h"
#include "options/statements/statement_matching.h"
#include "reduction/codes.h"
#include "session/session.h"
#include "session/sign_on/attribute_ids.h"
#include "settings/client_options.h"
#include "system/machine/file_subsystem.h"

namespace zar {
namespace {

constexpr int subfileAllowed = 60;  // attribute of a session
constexpr std::uint8_t serverTakesDeltas = 2;
constexpr std::uint32_t triesAsDelta = 3;

Rc askFileSpaces(SessionObject& session, std::vector<std::uint32_t>& known) {
    const SessionLock lock(session);
    ServerCorrTable table;
    if (const Rc rc = table.ctGetTable(session); rc.failed()) return rc;
    for (const ServerCorrEntryPtr& fileSpace : table.ctGetItems()) known.push_back(fileSpace->fsID);
    return {};
}

void tellUnusable(Rc why) {
    (void)errorLogWrite(formatNarrow("Unable to use adaptive subfile backup: return code %d.\n", why));
    if (why == rc::cacheDirectoryNotMade)
        nlPrintf(13024);
    else if (why == rc::subfileCacheInUse)
        nlPrintf(13025);
    else if (why == rc::subfileCacheMissing)
        nlPrintf(13027);
    else
        nlPrintf(9167);
}

}  // namespace

std::u16string subfileCacheDirectory(const SessionObject& session) {
    const Options options = session.options();
    std::u16string directory = psGetDeltaCacheDir(options->subfileCachePath, options->configDir);
    if (!options->subfileCachePath.empty()) return directory;
    const std::u16string owner = session.attr.serverName + u'.' + session.attr.names.node();
    const bool isPlain =
        owner.find_first_of(u"\\/:") == owner.npos && owner.find(u"..") == owner.npos && owner.size() < 200;
    return isPlain ? directory + u'\\' + owner : directory;
}

std::shared_ptr<dcObj> RunSubfile::deltas(SessionObject& session) {
    DeltaAnchor* const anchor = current<DeltaAnchor>();
    if (!anchor || !session.options()->subfileBackup) return nullptr;
    const std::lock_guard lock(mutex_);
    if (std::exchange(opened_, true)) return deltas_;
    if (sessGetUint8(session, subfileAllowed) != serverTakesDeltas) {
        nlPrintf(1272);
        return nullptr;
    }
    const Rc rc = anchor->dc_NewDcObj(
        {.directory = subfileCacheDirectory(session),
         .size = session.options()->subfileCacheSize,
         .askFileSpaces =
             [&session](std::vector<std::uint32_t>& known) { return askFileSpaces(session, known); }},
        deltas_);
    if (rc.failed()) tellUnusable(rc);
    return deltas_;
}

bool mayGoAsDelta(const clientOptions& options, const TxnItem& item) {
    if (!options.subfileBackup || item.kind != AddCode::backupFile || psIsParvexStubFile(item.attrib))
        return false;
    if (fioAttribIsEncrypted(item.attrib) && !testFlag(TEST_ENABLEEFSSUBFILE)) return false;
    return !options.inclExcl || mxMatchOptionList(*options.inclExcl, fmGetRealFullName(item.fileSpec),
                                                  IeKind::subfile, matchCase()) != IeMode::exclude;
}

SentSubfilePtr subfileOf(const std::shared_ptr<dcObj>& deltas, const TxnItem& item) {
    const SubfileState* const before = item.extras.find<SubfileState>();
    const bool wanted = deltas && item.subfile && item.retries < triesAsDelta && !(before && before->refused);
    if (!wanted || getFileSubsystemInfoHandle().ntBackupFormat) return nullptr;
    Rc why;
    const std::u16string name = fmGetRealFullName(item.fileSpec);
    SentSubfilePtr sent = prepareSubfile(
        deltas, {name, fmGetFullName(item.fileSpec), item.attrib.fileSize, item.fileSpec.fsID}, why);
    if (why == rc::diskFull) nlPrintf(1684, name);
    return sent;
}

}  // namespace zar
