// What a restored object gets besides its data.
#include "base/codes.h"
#include "base/files/long_path.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/attributes/attribute_record.h"
#include "filedata/attributes/attribute_setting.h"
#include "filedata/blocks/hard_links.h"
#include "filedata/blocks/security_access.h"
#include "filedata/codes.h"
#include "filedata/data_handle.h"
#include "object/file_names.h"
#include "platform/files/files.h"
#include "platform/files/object_ref.h"
#include "platform/files/open_file.h"
#include "platform/files/restore_notes.h"
#include "platform/files/run_time_files.h"
#include "platform/names/path_map.h"
#include "platform/security/accounts.h"
#include "platform/security/changed_security.h"
#include "platform/snapshots/replaced_folders.h"
#include "platform/text/unicode.h"
#include "platform/time.h"
#include "platform/volumes/device_control.h"
#include "platform/volumes/volumes.h"
#include "settings/client_options.h"
#include "system/machine/cluster_attributes.h"
#include "system/machine/file_subsystem.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

Rc setReparsePoint(DataHandle& object) {
    if (object.reparseData.empty() || !object.has(FILE_ATTRIBUTE_REPARSE_POINT)) return {};
    // It is made as its owner's: root's own links lead root.
    if (!object.security.empty())
        SetKernelObjectSecurity(object.file.get(), OWNER_SECURITY_INFORMATION | GROUP_SECURITY_INFORMATION,
                                object.security);
    const auto size = static_cast<DWORD>(object.reparseData.size());
    if (DeviceIoControl(object.file.get(), FSCTL_SET_REPARSE_POINT, object.reparseData.data(), size, nullptr,
                        0, nullptr, nullptr))
        return {};
    const DWORD error = GetLastError();
    traceErrorMsg(TR_FILEOPS,
                  "HlClose(): Setting reparse point for '%s' failed, DeviceIoControl: Win32 RC=%u .\n",
                  object.name, error);
    return error == ERROR_NOT_SUPPORTED ? rc::keepsNoLinks
                                        : TransWin32RC(error, u"HlClose(): DeviceIoControl");
}

Rc setTimes(const DataHandle& object) {
    const FILETIME creation = fileTime(object.attrib.dep.ftCreationTime);
    const FILETIME lastAccess = fileTime(object.attrib.dep.ftLastAccessTime);
    FILETIME lastWrite;
    if (const Rc rc = lastWriteOf(object.attrib, lastWrite); rc.failed()) return rc;
    if (SetFileTime(object.file.get(), &creation, &lastAccess, &lastWrite)) return {};
    return TransWin32RC(GetLastError(), u"HlClose(): SetFileTime");
}

Rc setAttributes(const DataHandle& object) {
    constexpr DWORD ofEveryNewFile = FILE_ATTRIBUTE_NORMAL | FILE_ATTRIBUTE_REPARSE_POINT |
                                     FILE_ATTRIBUTE_SPARSE_FILE | FILE_ATTRIBUTE_COMPRESSED;
    const DWORD attributes = object.attrib.dep.dwFileAttributes;
    if (!object.isDirectory() && !(attributes & ~ofEveryNewFile)) return {};
    FILE_BASIC_INFO wanted;
    wanted.FileAttributes = attributes ? attributes : FILE_ATTRIBUTE_NORMAL;
    return SetFileInformationByHandle(object.file.get(), FileBasicInfo, &wanted, sizeof wanted)
               ? Rc()
               : TransWin32RC(GetLastError(), u"HlClose(): SetFileAttributes");
}

constexpr std::uint32_t everyRight = 0777, others = 077;

std::uint32_t rightsOf(const DataHandle& object) {
    const OpenFile* const opened = openFile(object.file.get());
    struct statx facts;
    return opened && opened->object().status(facts) == 0 ? facts.stx_mode & everyRight : 0;
}

// Who may enter a folder now that could not before, or can't any more.
void tellRights(const DataHandle& object, std::uint32_t before, std::uint32_t wanted) {
    const std::uint32_t now = rightsOf(object);
    const auto text = [](std::uint32_t mode) { return formatNarrow("%3.3o", mode); };
    if (now & ~before)
        nlPrintf(17205, object.name, text(now), text(before));
    else if (before & ~now)
        nlPrintf(17203, object.name, text(now), text(before));
    else if (wanted & ~now && object.isForced())
        nlPrintf(27000, object.name, text(now), text(wanted));
    else if (wanted & ~now)
        nlPrintf(17204, object.name, text(now), text(wanted));
}

// Whether it comes out of a closed folder into one that is not. One that this restore has made there is as
// closed as it has to be.
bool isOpenedByPlace(const DataHandle& object) {
    RestoreRun& run = *object.run;
    if (run.isFromClosed(object.name)) return true;
    const std::u16string_view name = object.name, destination = run.destination();
    const std::u16string_view folder = name.substr(0, name.rfind(u'\\'));
    const bool isTop = folder == destination.substr(0, destination.find_last_not_of(u'\\') + 1);
    return (isTop || !run.folders.isNew(folder)) && run.folders.opens(name, object.above);
}

// Its owner's alone, whatever it was where nobody else could get.
void closeToOthers(DataHandle& object) {
    Sid owner, group;
    GetSecurityDescriptorOwner(object.security, &owner);
    GetSecurityDescriptorGroup(object.security, &group);
    const std::uint32_t mode = modeOfSecurity(object.security);
    if ((mode & others) == 0) return;
    object.security = securityOf(
        {uidOf(owner).value_or(0), gidOf(group).value_or(0), static_cast<std::uint32_t>(mode & ~others)});
    if (object.run->closesFirst()) nlPrintf(26200, object.name);
}

// A folder that was there keeps its owner, and a restore opens it to nobody unless it is to replace
// everything, and is surely the one that is meant. What the backup did not allow ends all the same.
Rc setSecurity(DataHandle& object) {
    if (object.security.empty()) return {};
    if (object.options->skipNtPermissions) object.security = withoutLists(object.file.get(), object.security);
    const ReplacedFolders::WithRights withRights(object.file.get());
    const bool isOld =
        object.isDirectory() && !object.has(FILE_ATTRIBUTE_REPARSE_POINT) && object.stoodBefore;
    const std::uint32_t before = isOld ? rightsOf(object) : 0,
                        wanted = isOld ? modeOfSecurity(object.security) & everyRight : 0;
    const bool isNew = !isOld || ReplacedFolders::haveMade(object.file.get());
    if (object.run && isNew && !object.has(FILE_ATTRIBUTE_REPARSE_POINT) && isOpenedByPlace(object))
        closeToOthers(object);
    if (isOld && !ReplacedFolders::contain(object.file.get()) &&
        (!object.isForced() || opensOther(object.file.get(), object.security)))
        object.security = withRightsOfBoth(object.file.get(), object.security);
    if (object.isDirectory() && !isOld) markFinished(object.file.get());
    const DWORD error = SetFileSecurityInfo(object.file.get(), object.security);
    if (!error && isOld && !ReplacedFolders::haveMade(object.file.get())) tellRights(object, before, wanted);
    if (!error) return {};
    ZAR_TRACE(TR_FILEOPS,
              "HlClose(): Win32 RC %d occured restoring NTFS Security Attributes on object '%s'.\n", error,
              object.name);
    if (error != ERROR_PRIVILEGE_NOT_HELD || !object.run)
        nlPrintf(2627, typedPathOf(object.name), error, psGetErrorText(error));
    else if (object.run->notGivenAway())
        nlPrintf(15642);
    return TransWin32RC(error, u"HlClose(): SetFileSecurityInfo");
}

// Root's own links lead root, also in later restores.
Rc giveLinkAway(DataHandle& object) {
    constexpr PosixFacts nobodys{65534, 65534, 0120777};
    BY_HANDLE_FILE_INFORMATION facts;
    const bool isLink = GetFileInformationByHandle(object.file.get(), &facts) &&
                        (facts.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT) != 0;
    if (!isLink || !object.run->leadsAway(object.name, object.nameNow())) return {};
    const DWORD error = SetFileSecurityInfo(object.file.get(), securityOf(nobodys));
    return error ? TransWin32RC(error, u"HlClose(): SetFileSecurityInfo") : Rc();
}

// A directory that its owner may not write to, or not enter, would stay without its files.
void keepWritable(const DataHandle& object) {
    constexpr int toWrite = 2;
    constexpr std::uint32_t ownerEnters = 0100;
    if (!object.run || object.security.empty()) return;
    const bool isEntered = RunningAsAdministrator() || (modeOfSecurity(object.security) & ownerEnters) != 0;
    if (isEntered && _waccess(object.openName.c_str(), toWrite) == 0) return;
    if (SetFileSecurityInfo(object.file.get(), unfinishedFolderSecurity()) != 0) return;
    if (const OpenFile* const file = openFile(object.file.get())) markUnfinished(file->object(), object.name);
    object.run->protectAtEnd(object.name, object.security);
}

// Anybody can make a folder that is missing where all may write, and waits for what comes into it. Entries of
// earlier versions don't prove whose it was.
// The other way round, a closed folder of somebody's may have got the name of one that is gone: he would find
// another one's files in it, and -replace=all would give it away.
bool isOfSomebodyShutOut(const DataHandle& object) {
    return object.stoodBefore && object.attrib.mod >= levelOfInodes &&
           !object.has(FILE_ATTRIBUTE_REPARSE_POINT) && !object.security.empty() &&
           !ReplacedFolders::contain(object.file.get()) &&
           shutsOutOwner(object.file.get(), object.security, object.run->hasDestination(),
                         RunningAsAdministrator());
}

// Some disks don't tell when a folder was made, nor do older records: then its date has to do.
bool hasDateOfBackup(const DataHandle& object) {
    FILETIME created{};
    return object.attrib.dep.changeMark == 0 && GetFileTime(object.file.get(), &created, nullptr, nullptr) &&
           created == fileTime(object.attrib.dep.ftCreationTime);
}

// Another folder than the one that was backed up, which has got its name: -replace=all would give it, with
// what others have in it, to who could only look at that. The same one is given back, as after a slip with
// 'chown'.
bool wouldGiveAway(const DataHandle& object) {
    return object.stoodBefore && object.isForced() && !object.security.empty() &&
           !object.has(FILE_ATTRIBUTE_REPARSE_POINT) && !ReplacedFolders::contain(object.file.get()) &&
           !hasDateOfBackup(object) && givesAway(object.file.get(), object.security);
}

// What comes into a folder that does not is for nobody else, either.
bool liesWhereItBelongs(const DataHandle& object) {
    if (!object.run || object.isRoot || object.run->isFolderOfBackup(object.file.get(), object.attrib))
        return true;
    if (!isOfSomebodyShutOut(object) && !wouldGiveAway(object)) return true;
    object.run->folders.know(object.name, nullptr);
    return false;
}

void noteComing(const DataHandle& object, RestoreNotes& notes) {
    if (object.stoodBefore) notes.replaces(object.openName);
    if (object.besideIt.empty())
        notes.comes(object.file.get());
    else
        notes.comes(object.besideIt);
}

}  // namespace

Rc HlClose(DataHandle& object) {
    if (object.reading()) {
        const Rc rc = object.file.close();
        if (object.options->preserveLastAccessDate && object.isFile())
            fioResetBackupDate(object.spec, object.attrib);
        // What was read in place of the object has served; a rewind would still have needed it.
        const ObjectExtras& extras = *object.spec.extras;
        if (extras.dataSourceInUse && !testFlag(TEST_SAVEDELTAFILE))
            DeleteFileW(extras.dataSourceFile.c_str());
        return rc;
    }
    if (const Rc rc = object.create(); rc.failed()) return rc;
    if (object.isDirectory() && !liesWhereItBelongs(object)) return rc::folderExchanged;
    // The file keeps its data when something else about it can't be had.
    FirstFailure whole, described;
    if (!object.isRoot) {
        // A directory of somebody else that was there keeps its date: nothing of the backup is lost.
        const Rc dated = setTimes(object);
        if (dated != rc::accessDenied || !object.isDirectory() || !object.stoodBefore) described.note(dated);
        if (!object.streamFormat) whole.note(setReparsePoint(object));
        described.note(setAttributes(object));
    }
    described.note(setSecurity(object));  // last: what writes to a file takes set-id bits away
    if (object.run && WithoutSpecialRights::stands()) described.note(giveLinkAway(object));
    if (object.isDirectory()) {
        keepWritable(object);
        if (object.run) object.run->folders.know(object.name, object.file.get());
    }
    RestoreNotes* const notes = object.run ? object.run->notes.get() : nullptr;
    if (notes && whole.result().ok() && !object.isDirectory()) noteComing(object, *notes);
    if (!object.isDirectory()) ReplacedFolders::comes(object.file.get());
    if (whole.result().ok()) whole.note(object.close());
    object.stands = whole.result().ok() || whole.result() == rc::replacedAtRestart;
    const Rc missing = described.result();
    if (whole.result().ok() && (missing.ok() || missing == rc::privilegeNotHeld)) linkToOtherName(object);
    if (notes && object.stands && (!object.noted || object.attrib.dep.hardLinksHash != 0))
        object.isDirectory() ? notes->standsFolder(object.name, object.openName)
                             : notes->stands(object.openName);
    whole.note(described.result());
    ZAR_TRACE(TR_SDB, "HlClose(%s): rc = %d\n", object.name, whole.result());
    return whole.result();
}

}  // namespace zar
