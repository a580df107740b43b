#include "snapshot/folder_changes.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "backup/walk/earlier_backups.h"
#include "base/current.h"
#include "base/text/name_tests.h"
#include "base/trace/trace_flags.h"
#include "filespace/snapshot_report.h"
#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/snapshots/texts.h"
#include "platform/text/text.h"
#include "versions/policy_manager.h"
#include "versions/version_files.h"

namespace zar {
namespace {

std::u16string logDirectory() {
    return windowsPathOf(current<Machine>()->file("changes"));
}

SnapdiffChange entryOf(const Difference& difference) {
    using What = Difference::What;
    SnapdiffChange entry;
    entry.type = difference.isDirectory ? SnapdiffType::directory : SnapdiffType::file;
    entry.action = difference.what == What::came      ? SnapdiffAction::create
                   : difference.what == What::changed ? SnapdiffAction::modify
                   : difference.what == What::went    ? SnapdiffAction::remove
                                                      : SnapdiffAction::other;
    return entry;
}

ChangedObject objectOf(std::u16string_view path, const SnapdiffChange& entry) {
    ChangedObject object;
    object.withAllBelow = entry.type == SnapdiffType::directory && entry.action != SnapdiffAction::modify;
    const std::size_t name = path.rfind(u'\\');
    object.hl = path.substr(0, name);
    object.ll = path.substr(name);
    return object;
}

// What lies in a directory follows it at once.
bool comesBefore(const ChangedObject& one, const ChangedObject& other) {
    const std::u16string a = one.hl + one.ll, b = other.hl + other.ll;
    const auto rank = [](char16_t unit) { return unit == u'\\' ? u'\0' : unit; };
    return std::ranges::lexicographical_compare(a, b, {}, rank, rank);
}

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

DWORD readBook(std::vector<DifferenceBase>& bases) {
    std::string text;
    if (const DWORD error = readWholeFile(bookFile(), text))
        return error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND ? 0 : error;
    for (const TextPart& part : readText(text, {"folder"})) {
        if (part.values().empty()) continue;
        bases.push_back({part.get("server"), part.get("folder"), part.get("rules"), part.get("snapshot"),
                         std::strtoll(part.get("used").c_str(), nullptr, 10)});
    }
    return 0;
}

// What has changed in a folder between two snapshots that are kept. False when only a walk can tell.
bool compareSnapshots(const std::string& earlier, const std::string& later, const std::string& folder,
                      std::vector<Difference>& found) {
    const std::vector<SetRecord> kept = SnapshotSet::kept();
    const auto before = std::ranges::find(kept, earlier, &SetRecord::id);
    const auto after = std::ranges::find(kept, later, &SetRecord::id);
    return before != kept.end() && after != kept.end() &&
           SnapshotSet::differences(*before, *after, folder, found) == 0;
}

}  // namespace

FolderChanges::FolderChanges(DifferenceBase line, std::string rules, std::u16string hl)
    : base_(std::move(line)),
      rules_(std::move(rules)),
      hl_(hl == u"\\" ? u"" : std::move(hl)),
      directory_(logDirectory()),
      volume_(shortDigest(toUtf16(base_.server + "\n" + base_.folder))) {}

void FolderChanges::takeLog(std::u16string directory, std::u16string volume,
                            std::unique_ptr<SnapdiffDB> filled) {
    directory_ = std::move(directory);
    volume_ = std::move(volume);
    isFilled_ = filled && !base_.snapshot.empty() && filled->previousBase() == base_.snapshot;
    if (filled) log_ = std::move(filled);
}

bool FolderChanges::fillLog(const std::string& snapshot) {
    if (isFilled_) return true;
    std::vector<Difference> found;
    if (!compareSnapshots(base_.snapshot, snapshot, base_.folder, found)) return false;
    const std::u16string earlier = toUtf16(base_.snapshot);
    if (SnapdiffCheckDB(volume_, directory_).failed() ||
        log_->snapdiffDBInit(volume_, earlier, toUtf16(snapshot), {}, 256, directory_, false).failed() ||
        log_->previousBase() != base_.snapshot)
        return false;

    for (const Difference& one : found) {
        if (one.path == base_.folder && one.isDirectory && one.what != Difference::What::changed)
            return false;
        std::u16string path = hl_;
        for (std::size_t at = base_.folder.size(); at < one.path.size();) {
            const std::size_t end = std::min(one.path.find('/', at + 1), one.path.size());
            appendWindowsName(path += u'\\', std::string_view(one.path).substr(at + 1, end - at - 1));
            at = end;
        }
        if (path.empty()) path = u"\\";  // the root of the file space
        if (log_->snapdiffDBAddEntry(path, entryOf(one), u'\\', true).failed()) return false;
    }
    return true;
}

bool FolderChanges::find(const std::string& snapshot, std::vector<ChangedObject>& changes) {
    if (!fillLog(snapshot)) return false;
    std::optional<SnapdiffReport> report;
    if (testFlag(TEST_SNAPDIFFCHANGELOG) && report.emplace().SnapdiffDumpDB(*log_, directory_).failed())
        report.reset();
    const Rc rc = log_->SnapdiffDBQuery([&](std::u16string_view path, const SnapdiffChange& entry) -> Rc {
        changes.push_back(objectOf(path, entry));
        if (report) (void)report->SnapdiffPrintHeader(path, entry);
        return {};
    });
    if (report) (void)report->SnapdiffPrintStats();
    std::ranges::sort(changes, comesBefore);
    return rc.ok();
}

void FolderChanges::leave(const fileSpec_t& object, Rc why) {
    std::u16string path = object.hl.str().append(object.ll);
    const std::lock_guard lock(mutex_);
    if (path.starts_with(hl_))
        left_.insert(std::move(path));
    else
        leftElsewhere_ = true;
    failures_ += why.failed();
}

bool FolderChanges::finish(const std::string& snapshot, std::uint32_t failures) {
    const std::lock_guard lock(mutex_);
    if (leftElsewhere_ || failures > failures_) return false;
    // Nobody knows what it was: all below it is looked at.
    std::vector<SnapdiffFailure> left;
    constexpr std::size_t longest = 2000;  // of the log's names; a directory above it does as well
    for (const std::u16string& path : left_)
        left.push_back({path.size() > longest ? path.substr(0, path.rfind(u'\\', longest)) : path, 2});
    Rc rc = log_->SnapdiffDBClose(SnapdiffDB::Closing::reset);
    if (rc.ok()) rc = log_->snapdiffDBInit(volume_, toUtf16(snapshot), {}, {}, 256, directory_, true);
    if (rc.ok()) rc = log_->processSnapdiffFailuresList(left);
    if (rc.ok()) rc = log_->SnapdiffDBClose(SnapdiffDB::Closing::keep);
    return rc.ok();
}

std::vector<DifferenceBase> differenceBases() {
    std::vector<DifferenceBase> bases;
    (void)readBook(bases);
    return bases;
}

bool canTellDifferences(std::u16string_view drive, const std::string& folder) {
    SnapshotSet trial;
    return trial.add(drive, {folder}, SnapshotSet::Of::fileSystems) == 0 && trial.canTellDifferences(folder);
}

VersionToRead versionToRead(std::u16string_view folder, std::u16string_view number) {
    std::vector<CDataContainer> versions;  // the oldest first
    if (CLocalPolicyManager().lpmQuery(versions).failed()) return {};
    const auto fits = [&](const CDataContainer& version) {
        return isWithin(folder, versionFolder(version)) &&
               (number.empty() || toUtf16(std::to_string(version.number())) == number) &&
               !isOfOtherVolume(version, folder);
    };
    const auto last = std::ranges::find_if(versions.rbegin(), versions.rend(), fits);
    if (last == versions.rend()) return {};
    (void)snapshotsOf(*last);  // another node of a cluster may have taken it
    return {toUtf8(last->getProperty(LmProperty::LM_SNAPSHOTSET_ID)), last->number(), last->date()};
}

DWORD changeDifferenceBases(const std::function<void(std::vector<DifferenceBase>&)>& change) {
    const std::string file = bookFile();
    const Descriptor lock = lockOf(file);
    if (!lock.open()) return errorFromErrno(errno);
    std::vector<DifferenceBase> bases;
    if (const DWORD error = readBook(bases)) return error;
    change(bases);
    if (const DWORD error = replaceFile(file, textOf(bases), 0600)) return error;
    std::vector<std::string> wanted;
    for (const DifferenceBase& base : bases) wanted.push_back(base.snapshot);
    SnapshotSet::keepOnly(comparedSnapshot, wanted);
    return 0;
}

}  // namespace zar
