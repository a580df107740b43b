#include <algorithm>
#include <array>
#include <cstring>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/files/private_files.h"
#include "base/files/whole_file.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/uuid.h"
#include "base/trace/trace.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/machine.h"
#include "platform/machine_state.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "platform/volumes/mounts.h"
#include "platform/volumes/volumes.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/machine/file_subsystem.h"
#include "system/paths/directory_listing.h"
#include "system/paths/file_removal.h"
#include "system/paths/unc_names.h"
#include "system/volumes/vss_staging.h"
#include "vss/codes.h"
#include "vss/kept_components.h"
#include "vss/requestor.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

constexpr std::u16string_view base = u"\\vss_staging", backupDocument = u"\\KRV_Backup.xml",
                              volumeMap = u"\\krvvolmap.txt", importFile = u"\\VssImport";
constexpr std::size_t longestDirectory = 1023;
constexpr std::uint64_t largestDocument = 256 << 20;
constexpr auto betweenTries = std::chrono::milliseconds(500);
constexpr int triesToRead = 60, triesToWrite = 32;

// Waits for whoever has the file open for himself.
DWORD openAlone(std::u16string_view path, DWORD access, int tries, const Pause& pause, FileHandle& file) {
    for (int attempt = 1;; ++attempt) {
        if (psFileOpen(file, path, access, 0, OPEN_EXISTING).ok()) return 0;
        const DWORD error = GetLastError();
        if (error != ERROR_SHARING_VIOLATION || attempt == tries) return error;
        if (pause(betweenTries).failed()) return error;
    }
}

// The text before a line's last separator, and behind it.
std::vector<std::u16string> linesOf(std::u16string_view path, Rc& rc) {
    std::vector<std::u16string> lines;
    std::string bytes;
    rc = psReadWholeFile(path, bytes, largestDocument);
    std::string_view text = bytes;
    while (const auto line = StrTok(text, "\n")) lines.push_back(toUtf16(*line));
    return lines;
}

// Lines are added to what is there, and the file is whole at any time.
Rc addLine(const std::u16string& path, const std::u16string& line) {
    Rc rc;
    std::string text;
    for (const std::u16string& one : linesOf(path, rc)) text += toUtf8(one) + '\n';
    if (rc.failed() && rc != rc::notFound) return rc;
    return replaceFile(path, text + toUtf8(line) + '\n', FileReplacement::Readers::owner);
}

}  // namespace

// --- Places ---

std::u16string VssRequestor::root() const {
    std::u16string root = stagingRoot_;
    if (root.empty()) root = optGetCurrentOptions()->vssAltStagingDir;
    if (root.empty() && psGetDefaultVssStagingPath(root).failed())
        root = std::u16string{psGetSystemDriveLetter(), u':'} + u"\\velk.sys";
    return root;
}

std::u16string VssRequestor::getSystemStateDir() const {
    return root() + u"\\xml.state";
}

const std::u16string& VssRequestor::GetStagingDir() {
    if (!stagingDir_.empty()) return stagingDir_;
    std::u16string root = this->root().append(base);
    if (isVssStagingAway(root) || psFileCreateDir(root).failed()) {
        (void)errorLogWrite(nlMsgTextW(5253, root));
        root = std::u16string{psGetSystemDriveLetter(), u':'}.append(base);
    } else if (Machine* const machine = current<Machine>()) {
        machine->mounts().rememberMountOf(typedPathOf(root));
    }
    const std::u16string directory = root + u'\\' + krvNode_ + u'\\' + krvServer_;
    if (directory.size() <= longestDirectory) stagingDir_ = directory;
    return stagingDir_;
}

std::u16string VssRequestor::getStagingDirUnc() {
    const std::u16string& directory = GetStagingDir();
    std::u16string name;
    return psGetUncName(directory, name, AsNode::ignore).ok() ? name : directory;
}

std::u16string VssRequestor::datedStagingDir() {
    const std::u16string& directory = GetStagingDir();
    return directory.empty() || backupTime_.year() == 0 ? directory
                                                        : directory + u'\\' + dateToWString(backupTime_);
}

std::u16string VssRequestor::getBackupDocPath() {
    return rebuildsMachine() ? backupDocPath_ : datedStagingDir().append(backupDocument);
}

std::u16string VssRequestor::getWriterDocPath(std::u16string_view writer) {
    return datedStagingDir() + u'\\' + vssPathElement(writer) + u".xml";
}

std::u16string VssRequestor::getStagingRoot() {
    const std::u16string& directory = GetStagingDir();
    const std::size_t at = directory.rfind(base);
    return at == npos ? std::u16string() : directory.substr(0, at + base.size());
}

Rc VssRequestor::resetStagingDir(std::u16string_view krvNode, std::u16string_view krvServer,
                                 std::u16string_view altStagingLocation) {
    if (krvNode.empty() || krvServer.empty())
        return vssFailed("VssRequestor::resetStagingDir", u"Invalid parameter passed", rc::invalidParameter);
    stagingRoot_ = altStagingLocation;
    setNames(krvNode, krvServer);
    return {};
}

Rc VssRequestor::resetStagingDir(std::u16string_view actualLocation) {
    std::array<WCHAR, 1024> mount{};
    if (GetVolumePathNameW(std::u16string(actualLocation).c_str(), mount.data(), mount.size()) &&
        psFileExists(mount.data())) {
        stagingDir_ = actualLocation;
        return {};
    }
    // The same path in a directory of our own: its disk is not here.
    const std::u16string own =
        getFileSubsystemInfoHandle().temporaryDirectory + u"~velk.sys." + toUtf16(uuidCreate().text());
    if (const Rc rc = psCreatePrivateDir(own); rc.failed())
        return vssFailed("VssRequestor::resetStagingDir",
                         formatText(u"fioMkDirPath() failed for path '%s'", own), rc);
    ownRoot_ = stagingDir_ = own;
    const std::size_t share = actualLocation.find(u'$');
    std::u16string_view below = actualLocation;
    if (below.starts_with(u"\\\\")) below.remove_prefix(share == npos ? 1 : share + 1);
    while (const auto element = StrTok(below, u"\\")) (stagingDir_ += u'\\') += vssPathElement(*element);
    return {};
}

Rc VssRequestor::SetTimestampFromString(std::u16string_view text) {
    if (!vssIsDateText(text))
        return vssFailed("SetTimestampFromString", formatText(u"Invalid timestamp string '%s'", text),
                         rc::invalidParameter);
    backupTime_ = dateFromWString(text);
    return {};
}

Rc VssRequestor::useDocumentsOf(const SessionObject& session, const dsDate& backupTime) {
    const Rc rc = resetStagingDir(session.attr.names.node(), session.attr.serverName, {});
    return rc.ok() ? SetTimestampFromString(dateToWString(backupTime)) : rc;
}

Rc VssRequestor::SetStagingDirImport(std::u16string_view docPath) {
    const std::size_t end = docPath.find(backupDocument);
    const std::u16string_view dated = docPath.substr(0, end);
    const std::size_t slash = dated.rfind(u'\\');
    if (end == npos || slash == npos || dated.size() > longestDirectory)
        return vssFailed("SetStagingDirImport", formatText(u"Invalid backup document path '%s'", docPath),
                         rc::invalidParameter);
    // A place without a date is one all the same.
    static_cast<void>(SetTimestampFromString(dated.substr(slash + 1)));
    return resetStagingDir(dated.substr(0, slash));
}

// --- Documents ---

Rc LoadXmlDocument(std::u16string_view path, std::u16string& document, const Pause& pause) {
    const auto failed = [](const std::u16string& text, Rc rc) {
        return vssFailed("LoadXmlDocument", text, rc);
    };
    FileHandle file;
    if (const DWORD error = openAlone(path, GENERIC_READ, triesToRead, pause, file))
        return failed(formatText(u"CreateFile() failed for file '%s' return code '%d'", path, error),
                      error == ERROR_SHARING_VIOLATION ? rc::fileInUse : rc::notFound);
    LARGE_INTEGER size;
    if (!GetFileSizeEx(file.get(), &size)) return rc::readFailed;
    const auto length = static_cast<std::uint64_t>(size.QuadPart);
    if (length == 0) return rc::invalidParameter;
    if (length % sizeof(char16_t) != 0 || length > largestDocument)
        return failed(formatText(u"Invalid file length '%llu' for file '%s'", length, path),
                      rc::invalidParameter);
    document.resize(length / sizeof(char16_t));
    std::size_t count = 0;
    const Rc rc = psFileReadFull(file, {reinterpret_cast<std::uint8_t*>(document.data()), length}, count);
    if (rc.ok() && count == length) return {};
    return failed(formatText(u"Expecting '%llu' bytes but only able to read '%llu' bytes", length, count),
                  rc.failed() ? rc : rc::readFailed);
}

Rc SaveXmlDocument(std::u16string_view path, std::u16string_view document, const Pause& pause) {
    std::vector<std::uint8_t> bytes((document.size() + 1) * sizeof(char16_t));
    std::memcpy(bytes.data(), document.data(), document.size() * sizeof(char16_t));
    FileHandle before;
    DWORD error = openAlone(path, GENERIC_READ | GENERIC_WRITE, triesToWrite, pause, before);
    if (before.isOpen()) static_cast<void>(before.close());
    const bool free = error == 0 || error == ERROR_FILE_NOT_FOUND;
    const Rc rc = free ? replaceFile(path, bytes, FileReplacement::Readers::owner) : rc::fileInUse;
    if (rc.ok()) return {};
    if (free) error = GetLastError();
    return vssFailed("SaveXmlDocument",
                     formatText(u"CreateFile() failed for file '%s' return code '%d'", path, error), rc);
}

Rc VssRequestor::saveBackupDocument() {
    constexpr std::string_view own = "VssRequestor::saveBackupDocument";
    if (!backupComponents_) return rc::invalidParameter;
    std::u16string document;
    if (const HRESULT hr = backupComponents_->SaveAsXML(document); hr != S_OK)
        return vssFailed(own, formatText(u"SaveAsXML() returned %s", vssHrName(hr)), rc::documentsNotSaved);
    const std::u16string path = getBackupDocPath();
    if (SaveXmlDocument(path, document).ok()) return {};
    return vssFailed(own, formatText(u"SaveXmlDocument() not written to '%s'", path), rc::documentsNotSaved);
}

Rc VssRequestor::saveAuditList(const vssCompInfo& component) {
    const std::u16string path =
        datedStagingDir() + u'\\' + vssPathElement(component.componentName) + u"_Audit.txt";
    std::string list;
    for (const VssFiledesc& file : component.fileList)
        list += toUtf8(file.path + u'\\' + file.filespec) + '\n';
    const Rc rc = replaceFile(path, list, FileReplacement::Readers::owner);
    if (rc.ok()) return {};
    return vssFailed("vssInitBackupSpec",
                     formatText(u"open of audit file '%s' returned invalid file handle", path), rc);
}

void VssRequestor::forgetOldDocuments() {
    constexpr std::size_t kept = 30;
    std::vector<FoundEntry> found;
    static_cast<void>(
        psFileEnumEntries(found, GetStagingDir(), u"*", Subdirectories::no, EntryKinds::directories));
    std::erase_if(found, [](const FoundEntry& entry) {
        return !vssIsDateText(std::u16string_view(entry.path).substr(entry.path.rfind(u'\\') + 1));
    });
    std::ranges::sort(found, {}, &FoundEntry::path);
    KeptComponents versions;
    for (std::size_t i = 0; i + kept < found.size(); ++i) {
        VssRequestor old;
        old.stagingDir_ = GetStagingDir();
        const std::u16string_view date = std::u16string_view(found[i].path).substr(found[i].path.size() - 14);
        const bool isKnown = old.SetTimestampFromString(date).ok() && !old.snapshotSet().empty();
        if (!isKnown || !versions.has(old)) static_cast<void>(psFileRemoveDirEx(found[i].path));
    }
}

Rc VssRequestor::SaveWriterXML(RegisteredWriter& writer) {
    constexpr std::string_view own = "VssRequestor::SaveWriterXML";
    if (!gathered_ || gathered_->empty())
        return vssFailed(own, u"writer count is zero", rc::invalidParameter);
    for (const WriterMetadataPtr& one : *gathered_) {
        if (changeKRVTestWriterName(one->writerName) != writer.name || one->instanceId != writer.instanceId)
            continue;
        writer.document = getWriterDocPath(writer.name);
        if (SaveXmlDocument(writer.document, one->SaveAsXML()).ok()) return {};
        return vssFailed(own, u"SaveXmlDocument() failed", rc::refused);
    }
    return rc::notFound;
}

// --- Volumes ---

Rc VssRequestor::WriteToVolMapFile(std::u16string_view local, std::u16string_view vssVolume) {
    const std::u16string path = datedStagingDir().append(volumeMap);
    if (addLine(path, formatText(u"%s|%s|1", local, vssVolume)).ok()) return {};
    return vssFailed("WriteToVolMapFile",
                     formatText(u"open of volume mapping file '%s' returned invalid file handle", path),
                     rc::dbCannotOpen);
}

std::u16string VssRequestor::snapshotSet() {
    const std::u16string path = datedStagingDir().append(volumeMap);
    std::vector<VolumeMapping> volumes;
    const bool known = psFileExists(path) && LoadVolumeMapping(path, volumes).ok() && !volumes.empty();
    return known ? volumes.front().now : std::u16string();
}

Rc VssRequestor::CreateAsrVolList() {
    const std::u16string path = getStagingRoot().append(u"\\ASR").append(volumeMap);
    asrVolumeList_.clear();
    return psFileExists(path) ? LoadVolumeMapping(path, asrVolumeList_) : rc::volumeMapMissing;
}

Rc VssRequestor::WriteToImportFile(std::u16string_view local, std::u16string_view vssVolume) {
    const std::u16string path = datedStagingDir().append(importFile);
    if (addLine(path, formatText(u"%s=%s", local, vssVolume)).ok()) return {};
    return vssFailed("WriteToImportFile",
                     formatText(u"open of VSS import file '%s' returned invalid file handle", path),
                     rc::dbCannotOpen);
}

Rc VssRequestor::ReadFromImportFile(std::u16string_view path, std::u16string& local,
                                    std::u16string& vssVolume) {
    constexpr std::string_view own = "ReadFromImportFile";
    local.clear();
    vssVolume.clear();
    const std::u16string file = datedStagingDir().append(importFile);
    Rc rc;
    for (const std::u16string& line : linesOf(file, rc)) {
        const std::size_t equals = line.find(u'=');
        const std::u16string_view key = std::u16string_view(line).substr(0, equals);
        if (equals == npos || key.size() <= local.size() || !vssHolds(key, path)) continue;
        local = key;
        vssVolume = line.substr(equals + 1);
    }
    if (rc.failed())
        return vssFailed(own, formatText(u"Read of VSS import file '%s' returned invalid file handle", file),
                         rc::dbCannotOpen);
    if (!local.empty()) return {};
    return vssFailed(own, formatText(u"Read of VSS import file '%s' did not find volume '%s'", file, path),
                     rc::invalidParameter);
}

}  // namespace zar
