#include "restore/receiving/readable_files.h"

#include <optional>
#include <utility>

#include "base/current.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "filespace/server_corr_table.h"
#include "object/file_names.h"
#include "reduction/key_ring.h"
#include "reduction/sealing/sealed_note.h"
#include "restore/choosing/restore_list.h"
#include "session/session.h"
#include "system/paths/unc_names.h"

namespace zar {

void ReadableFiles::begin(SessionObject& session) {
    const SessionLock lock(session);
    ServerCorrTable table;
    if (table.ctGetTable(session).failed()) return;
    for (const ServerCorrEntryPtr& fileSpace : table.ctGetItems())
        if (hasNote(fileSpace->fsInfo)) notes_[fileSpace->fsID] = {fileSpace->fsName, fileSpace->fsInfo};
    if (session.attr.mode != SessionMode::objectSet) node_ = session.attr.names.node();
}

void ReadableFiles::add(const restListEntry& file) {
    const auto note = notes_.find(file.fsID);
    if (note == notes_.end()) return;
    std::u16string name = fmGetRealFullName(fmNewFileSpec(file.fs, file.hl, file.ll));
    if (LocalName local; psGetNonUncName(name, local).ok()) name = std::move(local.path);
    const std::lock_guard lock(mutex_);
    if (count_++ < most) note->second.readable.push_back(std::move(name));
}

void ReadableFiles::expectNote(std::uint32_t fileSpace, std::u16string_view node) {
    if (StriCmp(node, node_) != 0) return;
    const auto note = notes_.find(fileSpace);
    const std::lock_guard lock(mutex_);
    ++sealed_;
    if (note == notes_.end())
        isNoteLost_ = true;
    else
        note->second.hasSealed = true;
}

void ReadableFiles::tell(keyRingObj ring) {
    if (isNoteLost_.exchange(false)) nlPrintf(24577);
    if (notes_.empty()) return;
    constexpr std::size_t mostNamed = 100;
    std::vector<Secret> keys;
    ring.keyPurgeKeyRing();
    for (Secret key = ring.keyGetKeyFromRing(); !key.empty(); key = ring.keyGetKeyFromRing())
        keys.push_back(std::move(key));
    std::size_t readable = 0, unsure = 0;
    bool isNoteClosed = false;
    for (auto& [fileSpace, from] : notes_) {
        const std::vector<std::u16string> names = std::exchange(from.readable, {});
        const bool hasSealed = std::exchange(from.hasSealed, false);
        if (names.empty() && !hasSealed) continue;
        const std::optional<SealedNote> note = openNote(from.info, {node_, from.fileSpace}, amongKeys(keys));
        if (!note) {
            isNoteClosed |= hasSealed;
            unsure += names.size();
            continue;
        }
        const EncipheredNames enciphered(note->lines);
        for (const std::u16string& name : names)
            if (enciphered.has(name) && ++readable <= mostNamed) nlPrintf(24572, name);
    }
    if (readable > mostNamed) nlPrintf(24573, static_cast<std::uint32_t>(readable - mostNamed));
    if (unsure != 0) nlPrintf(24574, static_cast<std::uint32_t>(unsure));
    if (isNoteClosed) nlPrintf(24578);
    std::set<std::uint32_t> fileSpaces;
    for (const auto& each : notes_) fileSpaces.insert(each.first);
    if (auto* const backups = current<BackupsAtHand>()) backups->tellIfChanged(keys, fileSpaces, sealed_);
}

}  // namespace zar
