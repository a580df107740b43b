#include "backup/sealed_notes.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "backup/transactions/consumer_context.h"
#include "backup/walk/listed_objects.h"
#include "base/current.h"
#include "base/threads/named_mutex.h"
#include "filespace/attribute_updates.h"
#include "filespace/server_corr_table.h"
#include "object/file_names.h"
#include "options/statements/include_exclude.h"
#include "options/statements/statement_matching.h"
#include "options/table/option_engine.h"
#include "reduction/cipher.h"
#include "reduction/key_ring.h"
#include "reduction/sealing/sealed_note.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/data_sealing.h"
#include "system/paths/file_space_info.h"
#include "system/paths/unc_names.h"
#include "verbs/server_names.h"

namespace zar {
namespace {

// Also what takes files out again. Those that the client adds by itself are the same everywhere.
std::u16string linesOf(const clientOptions& options) {
    std::u16string lines;
    if (!mxEnciphersSome(*statementsOf(options))) return lines;
    for (const ieEntry& entry : statementsOf(options)->fileList)
        if (entry.kind == IeKind::encryption &&
            entry.sourceId != static_cast<std::uint32_t>(StatementOrigin::generated))
            lines.append(1, entry.mode == IeMode::include ? u'+' : u'-')
                .append(mxDisplayPattern(entry.pattern))
                .append(1, u'\n');
    return lines;
}

// Also such as have opened older files of this server.
std::vector<Secret> knownKeys(const SessionObject& session) {
    const Options options = session.options();
    const KeysSaved saved = options->passwordAccess != PasswordAccess::generate ? KeysSaved::no
                            : options->encryptKey == EncryptKey::save           ? KeysSaved::yes
                            : options->encryptKey == EncryptKey::generate       ? KeysSaved::before
                                                                                : KeysSaved::no;
    keyRingObj ring({session.attr.names.authorizingNode(), session.attr.serverName}, saved, MayPrompt::no);
    std::vector<Secret> keys;
    for (Secret key = ring.keyGetKeyFromRing(); !key.empty(); key = ring.keyGetKeyFromRing())
        keys.push_back(std::move(key));
    return keys;
}

// Which has the key.
bool isForOtherComputer(const clientOptions& options) {
    return options.encryptKey == EncryptKey::none && !options.asNodeName.empty();
}

// A person's lines do, also with the one that nothing is.
bool sayWhatToEncipher(const clientOptions& options) {
    return std::ranges::any_of(statementsOf(options)->fileList, [](const ieEntry& line) {
        return line.kind == IeKind::encryption && (line.mode == IeMode::include || !mxIsOfServer(line));
    });
}

void tellReadable() {
    if (NoteKeeper* const keeper = current<NoteKeeper>()) keeper->storedReadable();
}

// Whether files go readable into a file space where others are enciphered with a key that is not known here.
bool isReadableAmongSealed(const SessionObject& session, const ServerCorrEntry& fileSpace) {
    const Options options = session.options();
    return hasNote(fileSpace.fsInfo) && !isForOtherComputer(*options) && !sayWhatToEncipher(*options) &&
           !openNote(fileSpace.fsInfo, {session.attr.names.node(), fileSpace.fsName},
                     amongKeys(knownKeys(session)));
}

class Turn {  // of two runs that end at once each counts
public:
    Turn() : isTaken_(mutex_.init(u"SEALED_NOTES").ok() && mutex_.lock(std::chrono::seconds(10)).ok()) {}
    ~Turn() {
        if (isTaken_) (void)mutex_.unlock();
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

private:
    psMutex mutex_;
    const bool isTaken_;
};

// What fails here is missed by nobody but who looks for it, and the next run writes it. `image` is the volume
// of one that was stored.
void writeNote(SessionObject& session, std::u16string_view fileSpace, std::u16string_view image = {}) {
    const Options options = session.options();
    if (isForOtherComputer(*options)) return;
    SealedNote note;
    note.lines = linesOf(*options);
    // Who seals nothing any more says so where there is a note.
    const bool seals =
        !note.lines.empty() && sealsData(*options) && options->encryptKey != EncryptKey::generate;
    FileSpaceRecord record;
    const auto belongsThere = [&] {
        return fsQueryByName(session, fileSpace, record).ok() && record.fsInfo.size() >= fsInfoSize &&
               (seals || hasNote(record.fsInfo));
    };
    const std::vector<Secret> keys = knownKeys(session);
    if (keys.empty() || (!seals && !belongsThere())) return;  // most encipher nothing: they wait for nobody
    SealingKey key;  // takes its time once, in which others may write notes
    if (seals && sealingKeyOf(keys.front(), saltForNewData(), key).failed()) return;
    const Turn turn;
    if (!belongsThere()) return;
    const std::u16string& node = session.attr.names.node();
    const NotePlace place{node, record.fsName};
    const auto before = openNote(record.fsInfo, place, amongKeys(keys));
    // It is enciphered where anything is.
    if (seals) note.lines += linesOfImages(before ? before->lines : std::u16string(), image);
    if (before) {
        note.number = before->number, note.runs = before->runs;
        // Its lines go, so that this is told once.
        if (!seals && !before->lines.empty() && !sayWhatToEncipher(*options)) tellReadable();
    }
    std::array<std::uint8_t, 8> number{};
    if (note.number == 0 && utRand(number).ok()) note.number = ByteReader(number).u64();
    ++note.runs;
    if (sealNote(note, place, keys.front(), saltForNewData(), record.fsInfo).failed()) return;
    const Rc rc = cuFSUpdEnhanced(session, {.fsID = record.fsID,
                                            .actions = fsUpdate::info,
                                            .unicode = record.isUnicode(),
                                            .fsInfo = record.fsInfo});
    if (NoteKeeper* const keeper = current<NoteKeeper>(); keeper && rc.ok()) keeper->noted(session, note);
}

// Databases and the system state have file spaces of their own.
bool isOfComponents(const baSpec& request) {
    return request.opType == RequestType::vssGroup;
}

// They are enciphered as long as there is a key, and tell nothing of files.
bool isOfImages(const baSpec& request) {
    return request.opType == RequestType::image || request.opType == RequestType::imageOffline ||
           request.opType == RequestType::vssImage;
}

// Those of groups lie in the file space of their group.
std::u16string storedImage(const funcSpecInfo& funcSpec) {
    const baSpec& request = funcSpec.request;
    if (!isOfImages(request) || request.opType == RequestType::vssImage || funcSpec.failCount != 0) return {};
    std::u16string name = fmGetRealFullName(request.fileSpec);
    if (LocalName local; psGetNonUncName(name, local).ok()) name = std::move(local.path);
    return name;
}

}  // namespace

void SealedNotes::noted(txnConCtx& ctx, const funcSpecInfo& funcSpec) {
    const baSpec& request = funcSpec.request;
    const fileSpec_t& from = request.fileSpec;
    const auto* const listed = request.extras.find<FileListRequest>();
    std::vector<ServerCorrEntryPtr> fileSpaces;
    if (request.srvCorrTable)
        for (const std::uint32_t id : listed ? *listed->fileSpaces : std::set{from.fsID})
            if (auto fileSpace = request.srvCorrTable->ctFindCorrItem(id))
                fileSpaces.push_back(std::move(fileSpace));
    for (const ServerCorrEntryPtr& fileSpace : fileSpaces)
        if (isReadableAmongSealed(*ctx.session, *fileSpace)) tellReadable();
    if (isOfImages(request) && !sayWhatToEncipher(*ctx.session->options())) return;
    if (listed)
        for (const ServerCorrEntryPtr& fileSpace : fileSpaces) writeNote(*ctx.session, fileSpace->fsName);
    else
        writeNote(*ctx.session, isOfComponents(request) ? serverFsName(from) : fmGetRealFsName(from).view(),
                  storedImage(funcSpec));
}

void noteBeforeSending(txnConCtx& ctx, const txnSpec& spec) {
    ServerCorrTable* const table = spec.funcSpec->request.srvCorrTable.get();
    if (!table || ctx.noNotes) return;
    // What else belongs to others, as members of groups do, may lie in a file space that says nothing of
    // files.
    const bool hasOwn = isOfComponents(spec.funcSpec->request);
    const auto fileSpaceWithoutNote = [&](const TxnItem& item) {
        const bool isSealed = item.encryption.sealed && !item.encryption.transparent;
        if (!isSealed || (hasOtherFsName(item.fileSpec) && !hasOwn)) return ServerCorrEntryPtr();
        if (table->ctGetCount() == 0) (void)table->ctGetTable(*ctx.session);
        ServerCorrEntryPtr fileSpace = table->ctFindCorrItem(item.fileSpec.fsID);
        if (fileSpace && hasNote(fileSpace->fsInfo)) fileSpace.reset();
        return fileSpace;
    };
    for (const TxnItem& item : spec.items) {
        if (!fileSpaceWithoutNote(item)) continue;
        const Turn turn;
        const ServerCorrEntryPtr known = fileSpaceWithoutNote(item);
        if (!known) continue;  // another session of this run has written it
        writeNote(*ctx.session, known->fsName);
        FileSpaceRecord now;
        const Rc rc = fsQueryByName(*ctx.session, known->fsName, now);
        ctx.noNotes = rc.failed() || !hasNote(now.fsInfo);
        if (ctx.noNotes) return;
        FileSpaceRecord noted = *known;  // with the dates from which this run counts
        noted.fsInfo = std::move(now.fsInfo);
        table->ctTakeAnswer(*ctx.session, std::move(noted), true);
    }
}

}  // namespace zar
