#include "backup/sealed_notes.h"

#include <array>
#include <chrono>
#include <vector>

#include "backup/transactions/consumer_context.h"
#include "base/codes.h"
#include "base/threads/named_mutex.h"
#include "filespace/attribute_updates.h"
#include "object/file_names.h"
#include "options/statements/include_exclude.h"
#include "options/table/option_engine.h"
#include "reduction/cipher.h"
#include "reduction/key_ring.h"
#include "reduction/sealing/sealed_note.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/data_sealing.h"
#include "system/paths/file_space_info.h"

namespace zar {
namespace {

// Also what takes files out again. Those that the client adds by itself are the same everywhere.
std::u16string linesOf(const clientOptions& options) {
    std::u16string lines;
    for (const ieEntry& entry : statementsOf(options)->fileList)
        if (entry.kind == IeKind::encryption &&
            entry.sourceId != static_cast<std::uint32_t>(StatementOrigin::generated))
            lines.append(1, entry.mode == IeMode::include ? u'+' : u'-')
                .append(mxDisplayPattern(entry.pattern))
                .append(1, u'\n');
    return lines;
}

// What fails here is missed by nobody but who looks for it, and the next run writes it.
void writeNote(SessionObject& session, const funcSpecInfo& funcSpec) {
    const Options options = session.options();
    if (!sealsData(*options) || options->encryptKey == EncryptKey::generate) return;
    // Done for another computer, which has the key.
    if (options->encryptKey == EncryptKey::none && !options->asNodeName.empty()) return;
    const bool isSaved =
        options->encryptKey == EncryptKey::save && options->passwordAccess == PasswordAccess::generate;
    keyRingObj ring({session.attr.names.authorizingNode(), session.attr.serverName},
                    isSaved ? KeysSaved::yes : KeysSaved::no, MayPrompt::no);
    std::vector<Secret> keys;
    for (Secret key = ring.keyGetKeyFromRing(); !key.empty(); key = ring.keyGetKeyFromRing())
        keys.push_back(std::move(key));
    FileSpaceRecord record;
    if (keys.empty() || fsQueryByName(session, fmGetRealFsName(funcSpec.request.fileSpec), record).failed() ||
        record.fsInfo.size() < fsInfoSize)
        return;
    const std::u16string& node = session.attr.names.node();
    const NotePlace place{node, record.fsName};
    SealedNote note;
    note.lines = linesOf(*options);
    if (note.lines.empty() && !hasNote(record.fsInfo)) return;
    if (const auto before = openNote(record.fsInfo, place, amongKeys(keys)))
        note.number = before->number, note.runs = before->runs;
    std::array<std::uint8_t, 8> number{};
    if (note.number == 0 && utRand(number).ok()) note.number = ByteReader(number).u64();
    ++note.runs;
    if (sealNote(note, place, keys.front(), saltForNewData(), record.fsInfo).failed()) return;
    (void)cuFSUpdEnhanced(session, {.fsID = record.fsID,
                                    .actions = fsUpdate::info,
                                    .unicode = record.isUnicode(),
                                    .fsInfo = record.fsInfo});
}

}  // namespace

void SealedNotes::noted(txnConCtx& ctx, const funcSpecInfo& funcSpec) {
    psMutex turn;  // of two runs that end at once each counts
    const bool isTaken = turn.init(u"SEALED_NOTES").ok() && turn.lock(std::chrono::seconds(10)).ok();
    writeNote(*ctx.session, funcSpec);
    if (isTaken) (void)turn.unlock();
}

}  // namespace zar
