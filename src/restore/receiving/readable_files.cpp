/*
 * Collects what came back readable and what came back sealed, per file space, and reports at the
 * end which readable files a note lists as enciphered. expect() sets up the file spaces, the add
 * methods fill them, and look() compares the collected names with the opened note. tell() runs
 * last, because a note can only be opened with a key, and sums up the counts in messages.
 */
#include "restore/receiving/readable_files.h"

#include <utility>

#include "base/current.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "filespace/server_corr_table.h"
#include "object/file_names.h"
#include "reduction/key_ring.h"
#include "restore/choosing/restore_list.h"
#include "restore/restore_spec.h"
#include "system/paths/unc_names.h"

namespace zar {
namespace {

constexpr std::size_t mostKept = 100'000, mostNamed = 100;

// Takes a copy of the ring, because walking it changes its position and the shared one is const.
std::vector<Secret> keysOf(keyRingObj ring) {
    std::vector<Secret> keys;
    ring.keyPurgeKeyRing();
    for (Secret key = ring.keyGetKeyFromRing(); !key.empty(); key = ring.keyGetKeyFromRing())
        keys.push_back(std::move(key));
    return keys;
}

}  // namespace

// Other nodes have keys of their own.
void ReadableFiles::expect(const restoreSpec& spec, std::u16string_view node,
                           std::shared_ptr<const keyRingObj> ring) {
    const std::lock_guard lock(mutex_);
    const bool isFromSet = spec.corrTable->ctGetVolumes().has_value();
    const bool isOthers = !isFromSet && StriCmp(spec.nodeName, node) != 0;
    if (isOthers || !ring || table_ == spec.corrTable) return;
    table_ = spec.corrTable;
    ring_ = std::move(ring);
    node_ = isFromSet ? std::u16string() : spec.nodeName;
    // A file space already known keeps its entry, with the files and flags gathered so far.
    for (const ServerCorrEntryPtr& one : table_->ctGetItems())
        fileSpaces_.try_emplace(one->fsID, one->fsName, one->fsInfo);
}

// Null for one of which nothing is known.
ReadableFiles::FileSpace* ReadableFiles::find(std::uint32_t fileSpace) {
    // The pointer stays valid after the lock is gone, since a map doesn't move its elements and
    // none are erased.
    const std::lock_guard lock(mutex_);
    const auto found = fileSpaces_.find(fileSpace);
    return found == fileSpaces_.end() ? nullptr : &found->second;
}

void ReadableFiles::add(const restListEntry& file) {
    FileSpace* const from = find(file.fsID);
    if (!from) return;
    std::u16string name;
    if (hasNote(from->info)) {
        name = fmGetRealFullName(fmNewFileSpec(file.fs, file.hl, file.ll));
        if (LocalName local; psGetNonUncName(name, local).ok()) name = std::move(local.path);
    }
    const std::lock_guard lock(mutex_);
    from->hasReadable = true;
    // Without a note there is nothing to compare the name with, so the flag alone is kept.
    if (name.empty()) return;
    from->readable.push_back({std::move(name), file.objType == ObjType::image});
    // Bounds the memory: the names are checked early with the keys known by now, and the list
    // starts again from empty.
    if (from->readable.size() == mostKept) look(*from, keysOf(*ring_));
}

void ReadableFiles::addCovered(std::u16string name) {
    const std::lock_guard lock(mutex_);
    if (covered_++ == 0) firstCovered_ = std::move(name);
}

void ReadableFiles::addSealed(std::uint32_t fileSpace, std::u16string_view node, bool hadNote) {
    FileSpace* const from = find(fileSpace);
    // Locked only now, since find() takes the same mutex, which can't be locked twice by one
    // thread.
    const std::lock_guard lock(mutex_);
    if (!from || StriCmp(node, node_) != 0) return;
    from->hasSealed = true;
    if (!hadNote) return;
    ++sealed_;
    from->hadNote = true;
}

// At those that have come since the last call.
void ReadableFiles::look(FileSpace& from, const std::vector<Secret>& keys) {
    const std::vector<File> files = std::exchange(from.readable, {});
    // A note once opened stays open, and it isn't tried when nothing depends on it.
    if (!from.enciphered && (from.hadNote || !files.empty()))
        if (const auto note = openNote(from.info, {node_, from.name}, amongKeys(keys)))
            from.enciphered.emplace(note->lines);
    if (!from.enciphered) unsure_ += files.size();
    // The count goes on after the names stop: of 250 such files 100 are named, and tell() reports
    // 250.
    for (const auto& [name, isImage] : files)
        if (from.enciphered && from.enciphered->has(name, isImage) && ++exposed_ <= mostNamed)
            nlPrintf(24572, name);
}

void ReadableFiles::tell() {
    if (!ring_ && covered_ == 0) return;  // nothing was expected
    auto* const backups = node_.empty() ? nullptr : current<BackupsAtHand>();
    const std::vector<Secret> keys = ring_ ? keysOf(*ring_) : std::vector<Secret>();
    std::set<std::uint32_t> noted, unnoted;
    bool isNoteLost = false, isNoteClosed = false;
    for (auto& [id, from] : fileSpaces_) {
        const bool isNoted = hasNote(from.info);
        if (isNoted) look(from, keys);
        // Sealed files came with a note, but the file space's info has none now.
        isNoteLost |= !isNoted && from.hadNote;
        isNoteClosed |= isNoted && from.hadNote && !from.enciphered;
        mayBeStrangers_ |= !isNoted && from.hasSealed && from.hasReadable;
        if (isNoted || from.hasReadable) (isNoted ? noted : unnoted).insert(id);
    }
    if (exposed_ == 0 && covered_ != 0) {  // else notes have named them
        nlPrintf(24572, firstCovered_);
        exposed_ = covered_;
    }
    if (exposed_ != 0) nlPrintf(24573, static_cast<std::uint32_t>(exposed_));
    if (unsure_ != 0) nlPrintf(24574, static_cast<std::uint32_t>(unsure_));
    // Whoever has the backups is only asked if the sealed files haven't already shown the loss.
    if (!isNoteLost && backups && !unnoted.empty()) isNoteLost = backups->isNoteLost(unnoted);
    mayBeStrangers_ |= exposed_ + unsure_ != 0 || (isNoteLost && !unnoted.empty());
    if (isNoteLost) nlPrintf(24577);
    if (isNoteClosed) nlPrintf(24578);
    if (backups && !noted.empty()) backups->tellIfChanged(keys, noted, sealed_);
    // With the ring gone and the count at zero, another call returns at the top.
    ring_.reset();  // told once
    covered_ = 0;
}

}  // namespace zar
