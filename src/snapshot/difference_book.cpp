/*
 * Keeps the list of comparison bases in one text file and ties the life of the kept snapshots to
 * it. The list is read whole, changed in memory and written whole; changeDifferenceBases does this
 * under a lock and then drops the snapshots that the written list no longer names. The remaining
 * functions take no lock of their own and only look things up, from this list, the kept sets or
 * the stored versions.
 */
#include "snapshot/difference_book.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "base/current.h"
#include "base/text/name_tests.h"
#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/machine.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/snapshots/texts.h"
#include "platform/text/text.h"
#include "versions/policy_manager.h"
#include "versions/version_files.h"

namespace zar {
namespace {

std::string bookFile() {
    const Machine* const machine = current<Machine>();
    return machine ? machine->file("differences") : std::string();
}

std::string textOf(const std::vector<DifferenceBase>& bases) {
    std::string text;
    for (const DifferenceBase& base : bases) {
        TextPart part;
        part.set("folder", base.folder);
        part.set("server", base.server);
        part.set("rules", base.rules);
        part.set("snapshot", base.snapshot);
        part.set("used", std::to_string(base.used));
        text += part.text();
    }
    return text;
}

// A book that isn't there yet counts as empty and gives 0. Other errors are passed on, so that
// changeDifferenceBases doesn't replace a book it couldn't read.
DWORD readBook(std::vector<DifferenceBase>& bases) {
    std::string text;
    if (const DWORD error = readWholeFile(bookFile(), text))
        return error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND ? 0 : error;
    for (const TextPart& part : readText(text, {"folder"})) {
        const auto get = [&](std::string_view word) { return std::string(part.get(word)); };
        if (part.values().empty()) continue;
        bases.push_back({get("server"), get("folder"), get("rules"), get("snapshot"),
                         std::strtoll(get("used").c_str(), nullptr, 10)});
    }
    return 0;
}

}  // namespace

std::vector<DifferenceBase> differenceBases() {
    std::vector<DifferenceBase> bases;
    (void)readBook(bases);
    return bases;
}

bool canTellDifferences(std::u16string_view drive, const std::string& folder) {
    SnapshotSet trial;
    return trial.add(drive, {folder}, SnapshotSet::Of::fileSystems) == 0 && trial.canTellDifferences(folder);
}

bool compareSnapshots(const std::string& earlier, const std::string& later, const std::string& folder,
                      std::vector<Difference>& found) {
    // Either set may be gone by now, so both have to be among the kept ones before they are
    // compared.
    const std::vector<SetRecord> kept = SnapshotSet::kept();
    const auto before = std::ranges::find(kept, earlier, &SetRecord::id);
    const auto after = std::ranges::find(kept, later, &SetRecord::id);
    return before != kept.end() && after != kept.end() &&
           SnapshotSet::differences(*before, *after, folder, found) == 0;
}

std::string setOfVersion(std::u16string_view folder, std::u16string_view number) {
    std::vector<CDataContainer> versions;  // the oldest first
    if (CLocalPolicyManager().lpmQuery(versions).failed()) return {};
    const auto fits = [&](const CDataContainer& version) {
        return isWithin(folder, versionFolder(version)) &&
               (number.empty() || toUtf16(std::to_string(version.number())) == number) &&
               !isOfOtherVolume(version, folder);
    };
    // Searched from the back, so the newest fitting version wins: of versions 3, 4 and 5 an empty
    // number finds 5, and "4" finds 4.
    const auto last = std::ranges::find_if(versions.rbegin(), versions.rend(), fits);
    return last == versions.rend() ? "" : toUtf8(last->getProperty(LmProperty::LM_SNAPSHOTSET_ID));
}

DWORD changeDifferenceBases(const std::function<void(std::vector<DifferenceBase>&)>& change) {
    const std::string file = bookFile();
    // Taken before the reading and held until the return; else two processes could start from the
    // same list and one would lose the other's line.
    const Descriptor lock = lockOf(file);
    if (!lock.open()) return errorFromErrno(errno);
    std::vector<DifferenceBase> bases;
    if (const DWORD error = readBook(bases)) return error;
    change(bases);
    if (const DWORD error = replaceFile(file, textOf(bases), 0600)) return error;
    // Snapshots go only after the new list is written. If the write fails, the old list still
    // stands and may name them.
    std::vector<std::string> wanted;
    for (const DifferenceBase& base : bases) wanted.push_back(base.snapshot);
    SnapshotSet::keepOnly(comparedSnapshot, wanted);
    return 0;
}

}  // namespace zar
