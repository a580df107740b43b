/*
 * Hands the snapshots of a version to another machine and shows such snapshots here. The giving
 * side writes two files with a common stem, a document and a list of snapshot ids, and then marks
 * the version with the server's name. The receiving side checks the two against each other,
 * imports the snapshot set, exposes the folder and keeps the place in the set's record. Each side
 * has its way back: one clears the mark, the other finds the record by its place and takes the
 * exposure down.
 */
#include "vss/remote_exposure.h"

#include <algorithm>
#include <optional>

#include "base/codes.h"
#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/win32_rc.h"
#include "filedata/codes.h"
#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/exposure.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/text/text.h"
#include "platform/text/xml.h"
#include "versions/policy_manager.h"
#include "versions/version_files.h"
#include "vss/codes.h"
#include "vss/component_record.h"
#include "vss/requestor.h"
#include "vss/shadow_copy_service.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

using enum LmProperty;

// What the snapshots of another machine are kept as while they are seen here.
constexpr std::string_view foreignVersion = "foreign version";

// Both sides rely on these: the name of the list is made from that of the document by exchanging
// the ending.
constexpr std::u16string_view documentEnd = u"_KRV_Backup", snapshotsEnd = u"_SNAPS";

Rc notShown(std::u16string_view folder, const char16_t* why, Rc rc = rc::snapshotNotExposed) {
    return vssFailed("exposeSnapshotForRemoteServer", formatText(u"The version of '%s' %s", folder, why), rc);
}

// "{id}" as the files hold it.
std::u16string quoted(std::u16string id) {
    // "{1a}" becomes "1a" with its quotation marks, which later delimit the id in the list.
    std::ranges::replace(id, u'{', u'"');
    std::ranges::replace(id, u'}', u'"');
    return id;
}

// The set is given without braces, while the snapshots hold it with them. A query that succeeds
// but finds none is a failure here, so no files are written for an empty set.
Rc snapshotsOf(std::u16string_view set, std::vector<std::u16string>& ids) {
    std::vector<winSnapEntry> all;
    const Rc rc = vssQuerySnapshot(all);
    for (const winSnapEntry& one : all)
        if (StriCmp(one.snapShotSetIdP, formatText(u"{%s}", set)) == 0)
            ids.push_back(quoted(one.snapShotIdP));
    return rc.ok() && ids.empty() ? rc::notFound : rc;
}

Rc writeDocument(const CDataContainer& version, const std::vector<std::u16string>& ids,
                 const std::u16string& path) {
    XmlElement document{"BACKUP_COMPONENTS"};
    document.set("kind", "version");
    XmlElement& set = document.add("SNAPSHOT_SET");
    set.set("id", version.getProperty(LM_SNAPSHOTSET_ID)).set("folder", versionFolder(version));
    // The document holds the bare id, so the first and last characters, the quotation marks, are
    // cut off.
    for (const std::u16string& id : ids)
        set.add("SNAPSHOT").set("id", std::u16string_view(id).substr(1, id.size() - 2));
    return SaveXmlDocument(path, toUtf16(document.text()));
}

std::optional<SetRecord> importForeign(std::string_view id) {
    std::optional<SetRecord> found = importSet(id);
    // Only a record that isn't kept under any name yet gets this one. forgetForeign() can then
    // tell it from sets that this machine keeps for itself, which must stay.
    if (found && found->keptAs.empty()) found->keptAs = foreignVersion;
    return found;
}

// Its disk knows it.
void forgetForeign(const SetRecord& record) {
    if (record.keptAs == foreignVersion) (void)SnapshotSet::forget(record);
}

}  // namespace

Rc writeSnapIdsFile(const std::vector<std::u16string>& ids, const std::u16string& path) {
    // One id to a line, written as raw UTF-16 without a byte order mark; hence the size in bytes
    // below.
    std::u16string text;
    for (const std::u16string& id : ids) text += id + u'\n';
    return replaceFile(path,
                       {reinterpret_cast<const std::uint8_t*>(text.data()), text.size() * sizeof(char16_t)},
                       FileReplacement::Readers::asBefore);
}

Rc exposeSnapshotForRemoteServer(const CDataContainer& version, std::u16string_view server,
                                 std::u16string_view directory) {
    const std::u16string name = versionFolder(version);
    if (server.empty() || directory.empty()) return notShown(name, u"has no place to be shown");
    // A version has room for one exposed name, so one that is shown already is refused before any
    // file is written.
    if (!version.getProperty(LM_EXPOSED_NAME).empty()) {
        (void)errorLogWrite(nlMsgTextW(5229, name));
        return rc::snapshotNotExposed;
    }

    // Only the file names use this form, in which "srv:1500" turns into "srv_1500". The exposed
    // name keeps the server as it was given, and unexposeSnapshotForRemoteServer() compares with
    // that.
    std::u16string element(server);
    std::ranges::replace(element, u':', u'_');
    const std::u16string path = std::u16string(directory) + u'\\' + vssPathElement(element);
    std::vector<std::u16string> ids;
    Rc rc = snapshotsOf(version.getProperty(LM_SNAPSHOTSET_ID), ids);
    if (rc.ok()) rc = psFileCreateDir(directory);
    if (rc.ok()) rc = writeDocument(version, ids, path + std::u16string(documentEnd));
    if (rc.ok()) rc = writeSnapIdsFile(ids, path + std::u16string(snapshotsEnd));
    // Comes last, so that a version is marked as shown only when both files are there.
    if (rc.ok())
        rc = CLocalPolicyManager().lpmSetSnapshotExposedName(version.getDcId(),
                                                             std::u16string(forRemoteServer).append(server));
    if (rc.ok()) return rc;
    (void)errorLogWrite(nlMsgTextW(1742, name));
    return notShown(name, u"cannot be shared");
}

Rc unexposeSnapshotForRemoteServer(std::u16string_view server) {
    CLocalPolicyManager manager;
    std::vector<CDataContainer> versions;
    if (const Rc rc = manager.lpmQuery(versions); rc.failed()) return rc;
    std::erase_if(versions, [name = std::u16string(forRemoteServer).append(server)](const auto& version) {
        return StriCmp(version.getProperty(LM_EXPOSED_NAME), name) != 0;
    });
    if (versions.empty()) return rc::notFound;
    // A version that fails doesn't keep the others from being cleared.
    FirstFailure failure;
    for (const CDataContainer& version : versions)
        failure.note(manager.lpmSetSnapshotExposedName(version.getDcId(), {}));
    return failure.result();
}

// Above its copies a record leads through folders of this machine, which are no part of it.
static bool isInCopy(const SetRecord& record, std::u16string_view folder) {
    const LinuxPath path(folder);
    // The root becomes an empty text, so that no path ends with a separator.
    const std::string top(path.view() == "/" ? "" : path.view());
    // Each matching piece overrides the one before, so the last one decides. If the folder lies
    // below a piece without a maker and then below one with a maker, it is in a copy.
    bool isCopy = false;
    for (const SnapshotPiece& piece : record.pieces())
        if (isBelow(top, piece.at)) isCopy = !piece.maker.empty();
    return isCopy && !path.error();
}

Rc exposeTransportableSnapshot(std::u16string_view document, std::u16string_view at) {
    // A file that isn't there stays rc::notFound for the caller; other reasons become
    // rc::snapshotNotExposed. The log names the document even when the list is at fault.
    const auto unusable = [&](std::u16string_view file, Rc rc) {
        (void)vssFailed("exposeTransportableSnapshot", formatText(u"Unable to load file '%s'", file),
                        rc::invalidParameter);
        (void)errorLogWrite(nlMsgTextW(3014, document));
        return rc == rc::notFound ? rc : rc::snapshotNotExposed;
    };
    std::u16string text, ids;
    if (!document.ends_with(documentEnd)) return unusable(document, rc::invalidParameter);
    // "x_KRV_Backup" leads to "x_SNAPS" in the same folder.
    const std::u16string list =
        std::u16string(document.substr(0, document.size() - documentEnd.size())).append(snapshotsEnd);
    if (const Rc rc = LoadXmlDocument(document, text); rc.failed()) return unusable(document, rc);
    // The list isn't XML; only its text is wanted, and nothing parses it.
    if (const Rc rc = LoadXmlDocument(list, ids); rc.failed()) return unusable(list, rc);
    while (text.ends_with(u'\0')) text.pop_back();
    const std::optional<XmlElement> root = readXml(toUtf8(text));
    if (!root || root->elements.empty() || root->elements[0].name != "SNAPSHOT_SET")
        return unusable(document, rc::invalidParameter);
    const XmlElement& set = root->elements[0];
    // Each snapshot of the document has to be in the list. The quotation marks are part of the
    // search, so that an id can't match a piece of a longer one.
    for (const XmlElement& snapshot : set.elements)
        if (ids.find(u'"' + snapshot.getWide("id") + u'"') == ids.npos)
            return unusable(list, rc::invalidParameter);

    // Imported only now that both files have been read and agree, so the failures above leave no
    // record behind.
    std::optional<SetRecord> record = importForeign(set.get("id"));
    if (!record || record->volumes.empty()) return rc::snapshotGone;
    // The record has room for one place, so a set that is shown already has to be taken down
    // first.
    if (!record->volumes[0].exposed.empty()) {
        (void)errorLogWrite(nlMsgTextW(5229, set.getWide("folder")));
        return rc::busy;
    }
    // With the separator a drive such as "C:" means its root.
    const std::u16string folder = set.getWide("folder") + u'\\';
    // A folder outside the copies would be one of this machine's own, so it counts as not found.
    DWORD error = isInCopy(*record, folder) ? exposeSnapshots(*record, folder, at) : ERROR_PATH_NOT_FOUND;
    if (!error) {
        // The place is noted in a copy of the record and kept once the exposure stands. If it
        // can't be kept, the exposure is undone, since unexposeTransportableSnapshot() would not
        // find it without the record.
        SetRecord shown = *record;
        shown.volumes[0].exposed = LinuxPath(at).view();
        error = SnapshotSet::keepAs(shown, shown.keptAs);
        if (error) (void)unexposeSnapshots(at);
    }
    if (error) {
        (void)errorLogWrite(nlMsgTextW(3014, document));
        forgetForeign(*record);
    }
    return error == ERROR_DIR_NOT_EMPTY ? rc::alreadyExists : TransWin32Err(error);
}

Rc unexposeTransportableSnapshot(std::u16string_view at) {
    const LinuxPath place(at);
    for (SetRecord& record : SnapshotSet::kept()) {
        // Places are compared in the form in which exposeTransportableSnapshot() stored them, not
        // as they were typed.
        if (record.volumes.empty() || place.error() || record.volumes[0].exposed != place.view()) continue;
        // On failure the record keeps its place, so the call can be repeated.
        if (const DWORD error = unexposeSnapshots(at)) {
            (void)errorLogWrite(nlMsgTextW(1743, at));
            return TransWin32Err(error);
        }
        // A set that this machine keeps for itself stays, without a place, and can be shown again;
        // a foreign one is forgotten once that is stored.
        record.volumes[0].exposed.clear();
        const Rc rc = TransWin32Err(SnapshotSet::keepAs(record, record.keptAs));
        if (rc.ok()) forgetForeign(record);
        return rc;
    }
    return rc::notFound;
}

}  // namespace zar
