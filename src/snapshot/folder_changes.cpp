#include "snapshot/folder_changes.h"

#include <algorithm>

#include "backup/walk/earlier_backups.h"
#include "base/current.h"
#include "base/trace/trace_flags.h"
#include "filespace/snapshot_report.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"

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

}  // namespace zar
