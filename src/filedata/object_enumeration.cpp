#include "filedata/object_enumeration.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/messages/print.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/codes.h"
#include "localdb/codes.h"
#include "platform/text/text.h"
#include "system/codes.h"
#include "system/paths/unc_names.h"

namespace zar {
namespace {

// "C:\data" and "C:\data\" are the same directory.
std::u16string joined(std::u16string_view directory, std::u16string_view name) {
    while (directory.ends_with(u'\\')) directory.remove_suffix(1);
    while (name.starts_with(u'\\')) name.remove_prefix(1);
    std::u16string path(directory);
    if (!name.empty()) path.append(1, u'\\').append(name);
    return path;
}

bool isPrefix(std::u16string_view volume, std::u16string_view path, MatchCase rule) {
    if (path.size() < volume.size()) return false;
    const std::u16string_view start = path.substr(0, volume.size());
    if (rule == MatchCase::exact ? start != volume : StriCmp(start, volume) != 0) return false;
    return path.size() == volume.size() || volume.ends_with(u'\\') || path[volume.size()] == u'\\';
}

}  // namespace

Rc GetBestVolumeMatch(std::u16string_view path, std::span<const SnapVolume> volumes, VolumeMatch& match) {
    match = {};
    for (const SnapVolume& volume : volumes) {
        const std::size_t best = match.volume ? match.volume->volumeName.size() : 0;
        if (volume.volumeName.size() > best && isPrefix(volume.volumeName, path, MatchCase::ignore))
            match = {&volume, path.substr(volume.volumeName.size())};
    }
    ZAR_TRACE(TR_VSS, "GetBestVolumeMatch(): '%s' is in '%s'\n", path,
              match.volume ? match.volume->volumeName : std::u16string());
    return match.volume ? rc::success : rc::pathNotFound;
}

Rc ObjectEnumeration::objEnumGetNextObj(EnumeratedObject& object) {
    while (true) {
        if (nextFound_ == found_.size()) {
            if (next_ == request_.files.size()) return rc::finished;
            if (const Rc rc = expand(request_.files[next_++]); rc.failed()) return rc;
            continue;
        }
        std::u16string& name = found_[nextFound_++];
        bool isExcluded = false;
        if (const Rc rc = ExcludeFile(name, isExcluded); rc.failed())
            return failedStep(TR_VSS, "objEnumGetNextObj", u"ExcludeFile() failed for path " + name, rc);
        if (isExcluded) {
            ZAR_TRACE(TR_VSS, "objEnumGetNextObj(): Skipping excluded file '%s'", name);
            continue;
        }
        object = common_;
        if (!common_.destination.empty())
            object.destination = joined(common_.destination, name.substr(base_.size()));
        object.name = std::move(name);
        return {};
    }
}

// Lists what one entry of the request stands for.
Rc ObjectEnumeration::expand(const EnumeratedFiles& files) {
    found_.clear();
    nextFound_ = 0;
    common_ = {};
    common_.objectKind = files.objectKind;
    const bool isElsewhere = !files.alternateLocation.empty() && !request_.isLocalCopy;
    base_ = joined(isElsewhere ? files.alternateLocation : files.path, {});
    if (request_.isLocalCopy) common_.destination = files.alternateLocation;
    if (request_.alternateVolumeScan) {
        VolumeMatch match;
        if (const Rc rc = GetBestVolumeMatch(base_, volumes_, match); rc.failed())
            return failedStep(TR_VSS, "objEnumGetNextObj", u"No snapshot has the volume of " + base_,
                              volumes_.empty() ? rc::invalidParameter : rc);
        common_.volume = match.volume->volumeName;
        base_ = joined(match.volume->snapVolumeName, match.rest);
    }

    if (files.isOneFile()) {
        found_.push_back(joined(base_, files.filespec));
        return {};
    }
    std::vector<FoundEntry> entries;
    const Rc rc = psFileEnumEntries(entries, base_, files.filespec,
                                    files.recursive ? Subdirectories::yes : Subdirectories::no,
                                    request_.bInclDirEntries ? EntryKinds::all : EntryKinds::files);
    if (rc.failed()) {
        const bool hasNoLetter = request_.isLocalCopy && !request_.writerName.empty() &&
                                 request_.alternateVolumeScan && base_.find(u"\\\\?\\Volume{") != base_.npos;
        if (hasNoLetter) (void)errorLogWrite(nlMsgTextW(16252, base_));
        if (rc != rc::notOpened)
            (void)failedStep(TR_VSS, "objEnumGetNextObj", u"psFileEnumEntries() failed for path " + base_,
                             rc);
        return hasNoLetter ? rc::volumeWithoutLetter : rc;
    }
    if (request_.bInclDirEntries) found_.push_back(base_);
    for (FoundEntry& entry : entries) found_.push_back(std::move(entry.path));
    if (found_.empty() && !files.hasWildcards())
        found_.push_back(joined(base_, files.filespec));  // whoever opens it will tell
    return {};
}

Rc ObjectEnumeration::compileExcludes() {
    if (std::exchange(isCompiled_, true)) return {};
    for (const std::u16string& pattern : request_.excludes)
        if (const Rc rc = mxCompile(pattern, excludes_.emplace_back()); rc.failed()) {
            isCompiled_ = false;
            excludes_.clear();
            return rc;
        }
    return {};
}

// Writers speak of the volumes, and know nothing of their snapshots.
Rc ObjectEnumeration::ExcludeFile(std::u16string_view name, bool& isExcluded) {
    isExcluded = false;
    if (request_.excludes.empty()) return {};
    if (const Rc rc = compileExcludes(); rc.failed()) return rc;
    std::u16string original(name);
    if (request_.alternateVolumeScan) {
        const auto volume = std::ranges::find_if(volumes_, [&](const SnapVolume& one) {
            return one.volumeName == common_.volume && isPrefix(one.snapVolumeName, name, MatchCase::exact);
        });
        if (volume == volumes_.end()) return rc::invalidParameter;
        original = joined(volume->volumeName, name.substr(volume->snapVolumeName.size()));
    }
    LocalName local;
    if (const Rc rc = psGetNonUncName(original, local); rc.failed()) return rc;
    const MatchName matched(local.path, matchCase());
    isExcluded = std::ranges::any_of(
        excludes_, [&](const mxCompiledPattern& pattern) { return mxMatch(pattern, matched); });
    return {};
}

Rc objEnumAuditFileSub(std::u16string_view file, std::span<const SnapVolume> volumes) {
    const StreamPtr old = pkFopen(file, "rb");
    if (!old)
        return failedStep(TR_VSS, "objEnumAuditFileSub", u"Can't open " + std::u16string(file), rc::notFound);
    FileReplacement changed;
    if (const Rc rc = changed.begin(file); rc.failed()) return rc;
    while (const std::optional<std::u16string> line = psFgetws(old.get())) {
        VolumeMatch match;
        if (const Rc rc = GetBestVolumeMatch(*line, volumes, match); rc.failed())
            return failedStep(TR_VSS, "objEnumAuditFileSub", u"No snapshot has the volume of " + *line, rc);
        const std::u16string name = joined(match.volume->snapVolumeName, match.rest) + u'\n';
        if (const Rc rc = changed.write(toUtf8(name)); rc.failed()) return rc;
    }
    return changed.commit();
}

}  // namespace zar
