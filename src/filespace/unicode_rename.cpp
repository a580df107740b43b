/*
 * Decides whether a file space without Unicode names is moved aside, and has the server do it. The
 * session's setting, or the client's option where the server leaves the choice open, gives a first
 * state; a lookup in the server's table gives the ID and state of the one file space; the state
 * that comes out in the end selects the update. The lookup also loads the table, which the search
 * for a free name reads later, so it has to come first. In a session without Unicode each of these
 * steps ends without a request and without an error.
 */
#include "filespace/unicode_rename.h"

#include "base/answer.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "object/file_names.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "system/machine/cluster.h"
#include "wire/codes.h"

namespace zar {
namespace {

constexpr std::size_t longestName = 1024;  // characters

// The name that the server has for the file space of the specification.
std::u16string serverSideName(const fileSpec_t& spec) {
    const std::u16string name = fmGetRealFsName(spec).str();
    const FileSpaceFacts& space = *spec.space;
    // The lookup and the update both take their name from here, so they mean the same file space.
    // Only a tsaType of zero puts a host and the delimiter before the name.
    if (space.tsaType != 0) return name;
    const std::u16string host = psUseClusterNodeName() ? psGetClusterName() : space.serverName;
    return host + space.fsDelimiter + name;
}

// A name that is too long gives up its end; a colon there stays.
std::u16string withSuffix(std::u16string_view name, std::u16string_view suffix) {
    const bool hasColon = name.ends_with(u':');
    // hasColon counts as 1 here, so "ABC:" keeps "ABC" and becomes "ABC_OLD:" with "_OLD".
    std::u16string_view kept = name.substr(0, name.size() - hasColon);
    // As much goes as the suffix brings. A name of 1022 characters would have 1026 with "_OLD", so
    // it gives up 4 and ends at 1022 again.
    if (name.size() + suffix.size() > longestName) kept.remove_suffix(suffix.size());
    // The cut may fall inside a surrogate pair. A first half alone at the end is not valid UTF-16,
    // so it goes too.
    if (!kept.empty() && kept.back() >= 0xD800 && kept.back() < 0xDC00) kept.remove_suffix(1);
    return std::u16string(kept).append(suffix).append(hasColon, u':');
}

Rc fsUpdFsRenameState(SessionObject& session, std::uint64_t actions, std::uint32_t fsID,
                      std::u16string_view name) {
    // A lookup that found nothing leaves the ID zero, and that ends here as success.
    if (fsID == 0 || !sessIsUnicodeEnabled(session)) return {};
    const Rc rc =
        cuFSUpdEnhanced(session, {.fsID = fsID, .actions = actions, .unicode = false, .fsName = name});
    if (rc.failed()) traceMsg(TR_FS, 21620, rc);
    return rc;
}

FsRename clientDecision(const SessionObject& session) {
    switch (session.options()->autoFsRename) {
        case AutoFsRename::no:
            return FsRename::never;
        case AutoFsRename::yes:
            return FsRename::all;
        case AutoFsRename::prompt:
            // A scheduled session has nobody who could answer a prompt, so the state stays
            // undecided.
            return session.attr.sessionType == sessionType::scheduled ? FsRename::undecided
                                                                      : FsRename::prompt;
    }
    return FsRename::never;
}

}  // namespace

FsRename fsGetFsRenameState(SessionObject& session) {
    FsRename state = FsRename::undecided;
    // Undecided is also what remains when the server's setting is none of the three below.
    if (!sessIsUnicodeEnabled(session) || session.options()->appType == ProgramType::api) return state;
    if (session.attr.autoFsRename == serverSetting::yes) state = FsRename::allByServer;
    if (session.attr.autoFsRename == serverSetting::no) state = FsRename::notNow;
    if (session.attr.autoFsRename == serverSetting::asClientWants) state = clientDecision(session);
    ZAR_TRACE(TR_FS, "fsGetFsRenameState: the server says %d, state %d\n", session.attr.autoFsRename, state);
    return state;
}

Rc fsGetFsRenameId(SessionObject& session, const fileSpec_t& spec, ServerCorrTable& table, FsRenameId& id) {
    // Whatever the caller had in `id` is gone from here on, so an early return leaves it as not
    // found, with ID zero.
    id = {};
    if (!sessIsUnicodeEnabled(session)) return {};
    if (Rc rc = table.ctGetTable(session); rc.failed()) return rc;
    const std::u16string name = serverSideName(spec);
    const ServerCorrEntryPtr entry = table.ctFindCorrItem(name);
    if (!entry) {
        ZAR_TRACE(TR_FS, "fsGetFsRenameId: Filespace '%s' not found, rename not needed\n", name);
        return {};
    }
    id.found = true;
    id.fsID = entry->fsID;
    // Unicode is asked first, so the stored rename state counts only for file spaces without it.
    // There 1 leaves the matter open, and another value means setToNone.
    id.state = entry->isUnicode()          ? FsRename::notNeeded
               : entry->fsRenameState == 1 ? FsRename::check
                                           : FsRename::setToNone;
    ZAR_TRACE(TR_FS, "fsGetFsRenameId: '%s', fsID %u, %s, state %d\n", name, id.fsID,
              entry->isUnicode() ? "DS_FS_CS_UCS2" : "DS_FS_CS_MB", id.state);
    return {};
}

FsRename fsMapRenameAnswer(Rc answer) {
    // A code that is none of the four, a failure included, becomes noAnswer, and fsUpdFilespace
    // changes nothing for that.
    return answer == answer::renameThis  ? FsRename::thisOne
           : answer == answer::renameAll ? FsRename::all
           : answer == answer::keepThis  ? FsRename::neverThisOne
           : answer == answer::keepAll   ? FsRename::never
                                         : FsRename::noAnswer;
}

Rc fsUpdFilespace(SessionObject& session, const fileSpec_t& spec, std::uint32_t fsID,
                  const ServerCorrTable& table, FsRename state) {
    const std::u16string name = serverSideName(spec);
    switch (state) {
        case FsRename::neverThisOne:
        case FsRename::never:
            ZAR_TRACE(TR_FS,
                      "fsUpdFilespace: nobody will be asked about '%s' again.\n"
                      "fsUpdFilespace: To convert this filespace to unicode: rename on server - or -\n"
                      "fsUpdFilespace:  force a server rename on client.\n",
                      name);
            // The present name goes along, but without the name action only the rename state is to
            // change.
            return fsUpdFsRenameState(session, fsUpdate::renameState, fsID, name);
        case FsRename::thisOne:
        case FsRename::all:
        case FsRename::allByServer: {
            const std::u16string newName = fsPrepareNewFsName(name, table);
            ZAR_TRACE(TR_FS,
                      "fsUpdFilespace: '%s' becomes '%s'.\n"
                      "fsUpdFilespace: '%s' will be added as a unicode enabled fs.\n",
                      name, newName, name);
            return fsUpdFsRenameState(session, fsUpdate::renameState | fsUpdate::name, fsID, newName);
        }
        // States such as notNow, prompt, noAnswer or undecided leave no mark at the server, so the
        // question can come up again.
        default:
            return {};
    }
}

std::u16string fsPrepareNewFsName(std::u16string_view name, const ServerCorrTable& table) {
    std::u16string newName = withSuffix(name, u"_OLD");
    // Each try starts from the original name, else the endings would pile up. When the table has
    // "X_OLD" and "X_OLD0", the result is "X_OLD1".
    for (std::uint32_t number = 0; table.ctFindCorrItem(newName); ++number)
        newName = withSuffix(name, formatText(u"_OLD%u", number));
    return newName;
}

}  // namespace zar
