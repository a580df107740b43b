#include "filedata/data_handle.h"

#include <mutex>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/current.h"
#include "base/files/long_path.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/blocks/mechanism.h"
#include "filedata/blocks/security_access.h"
#include "filedata/codes.h"
#include "filedata/directory_creation.h"
#include "filedata/open_names.h"
#include "localdb/codes.h"
#include "object/file_names.h"
#include "platform/files/disk_sync.h"
#include "platform/files/files.h"
#include "platform/files/restore_notes.h"
#include "platform/files/small_file.h"
#include "platform/files/unfinished_files.h"
#include "platform/files/unnamed_file.h"
#include "platform/security/changed_security.h"
#include "platform/text/unicode.h"
#include "platform/volumes/device_control.h"
#include "platform/volumes/volumes.h"
#include "settings/client_options.h"
#include "system/machine/cluster_attributes.h"
#include "system/machine/file_subsystem.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

constexpr DWORD onObject = FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT;
constexpr std::uint32_t objectsWithoutSecurity = 0x20020;  // kinds of system objects

bool inUse(DWORD error) {
    return error == ERROR_SHARING_VIOLATION || error == ERROR_USER_MAPPED_FILE;
}

bool isReadAtOnce(const DataHandle& object) {
    return object.isFile() && !object.streamFormat && !object.rawEncrypted() &&
           !object.spec.extras->dataSourceInUse && !(object.attrib.flags & attribFlag::sparseRanges) &&
           object.attrib.fileSize > 0 && object.attrib.fileSize <= SmallFile::largest;
}

Rc openToRead(DataHandle& object) {
    if (object.has(FILE_ATTRIBUTE_DEVICE)) return rc::notDiskFile;
    const bool alone = object.mode == OpenMode::readStatic;
    // What a directory or an enciphered file holds is not read here, so it need not be readable.
    const bool dataElsewhere = object.isDirectory() || object.rawEncrypted();
    const DWORD access = dataElsewhere ? READ_CONTROL : GENERIC_READ | READ_CONTROL;
    const DWORD share = alone ? FILE_SHARE_READ : FILE_SHARE_READ | FILE_SHARE_WRITE;
    DWORD error = 0;
    if (isReadAtOnce(object)) {
        SmallFile small{object.attrib.fileSize, object.attrib.dep.ftLastWriteTime, {}};
        object.file = FileHandle(uc_OpenSmallFile(object.openName, access, share, onObject, small, error));
        object.content = std::move(small.content);
    } else {
        object.file = FileHandle(uc_CreateFile(object.openName, access, share, OPEN_EXISTING,
                                               onObject | FILE_FLAG_SEQUENTIAL_SCAN, error));
    }
    if (inUse(error)) {
        ZAR_TRACE(TR_FILEOPS, "HlOpen(): File '%s' is in use by another process.\n", object.name);
        return alone ? rc::fileChanging : rc::fileInUse;
    }
    if (error) return TransWin32RC(error, u"HlOpen(): CreateFile", object.snapshotErrors());
    return GetFileType(object.file.get()) == FILE_TYPE_DISK ? rc::success : rc::notDiskFile;
}

// A file that is in the way: 0 when it may be replaced. It stays as it is.
Rc checkFileInTheWay(const DataHandle& object, DWORD attributes) {
    if (object.mode == OpenMode::writeNew) return rc::alreadyExists;
    if (object.mode == OpenMode::writeCompared) return {};
    // Other threads may look at the same file under another name, or replace that one.
    static std::mutex oneAtATime;
    const auto open = [&] {
        const std::lock_guard guard(oneAtATime);
        DWORD error = 0;
        FileHandle(uc_OpenObject(object.openName, GENERIC_READ | GENERIC_WRITE, error, FILE_SHARE_DELETE));
        return error;
    };
    DWORD error = open();
    if (error == ERROR_ACCESS_DENIED && object.isForced()) {
        DWORD failed = 0;
        if (!uc_SetFileAttributes(object.openName, FILE_ATTRIBUTE_NORMAL, failed)) return rc::accessDenied;
        error = open();
        if (error == ERROR_ACCESS_DENIED) error = ERROR_SUCCESS;  // its mode; the directory decides
        uc_SetFileAttributes(object.openName, attributes, failed);
    }
    if (inUse(error)) return object.mode == OpenMode::writeInUse ? rc::success : rc::fileInUse;
    return error ? TransWin32RC(error, u"HlOpen(): CreateFile") : Rc();
}

// An empty folder gives way to a file where everything is to be replaced, and a link to a folder: nothing is
// lost with them.
bool givesWay(const DataHandle& object, DWORD attributes, const RestoreFolders& folders) {
    DWORD error = 0;
    if (!object.isForced()) return false;
    if (attributes & FILE_ATTRIBUTE_REPARSE_POINT)
        return object.isDirectory() && folders.mayReplaceLink(object.name) &&
               uc_DeleteFile(object.openName, error);
    return (attributes & FILE_ATTRIBUTE_DIRECTORY) && !object.isDirectory() &&
           uc_RemoveDirectory(object.openName, error);
}

// Opens the folder that the object lies in, or for a root the object itself.
Rc goToFolder(DataHandle& object, RestoreFolders& folders) {
    const std::u16string_view name = object.name;
    const std::size_t end = object.isRoot ? name.size() : name.rfind(u'\\');
    const RestoreFolders::Way way{
        .makes = true, .replaces = object.isForced(), .whom = fioDirectoryFor(object.spec)};
    const Rc rc = folders.find(name.substr(0, end), way, object.spec.folder);
    if (rc.failed()) return rc;
    object.above = object.spec.folder;
    object.openName = object.above->nameOf(name.substr(std::min(end + 1, name.size())));
    return {};
}

// Somebody has removed the folder meanwhile.
Rc goBackToFolder(DataHandle& object) {
    RestoreFolders anywhere({}, {});
    RestoreFolders& folders = object.run ? object.run->folders : anywhere;
    folders.forget(std::u16string_view(object.name).substr(0, object.name.rfind(u'\\')));
    return goToFolder(object, folders);
}

// What was asked for may be a link by now.
Rc goThroughLink(DataHandle& object, RestoreFolders& folders) {
    const Rc rc = folders.find(object.name, {}, object.spec.folder);
    if (rc.ok()) object.openName = object.spec.folder->nameOf();
    return rc;
}

// One that is there, also when this restore or an interrupted one has made it for what came into it.
Rc takeFolder(DataHandle& object, RestoreFolders& folders) {
    const bool isOwn = folders.entryCame(object.name);
    if (object.openName != object.spec.folder->nameOf()) {  // unless a link or the file space has led to it
        if (const Rc rc = folders.hold(*object.above, object.name, object.spec.folder); rc.failed())
            return rc;
        object.openName = object.spec.folder->nameOf();
    }
    object.stoodBefore = !isOwn && !isUnfinished(object.openName, object.name);
    return {};
}

Rc makeFolder(DataHandle& object, RestoreFolders& folders) {
    const DirectoryFor whom = object.getsSecurity() ? DirectoryFor::restore : fioDirectoryFor(object.spec);
    const Rc rc = folders.make(*object.above, object.name, whom, object.spec.folder);
    if (rc == rc::alreadyExists) return takeFolder(object, folders);
    if (rc.ok()) object.openName = object.spec.folder->nameOf();
    return rc;
}

Rc makeReadyToWrite(DataHandle& object) {
    const fileSpec_t& spec = object.spec;
    std::u16string below = spec.hl.str();
    if (below == u"\\") below.clear();
    below += spec.ll;
    if (below == u"\\") below.clear();  // the top of a file space
    if (!fioIsPlainPath(below)) return rc::invalidParameter;
    RestoreFolders anywhere({}, {});
    RestoreFolders& folders = object.run ? object.run->folders : anywhere;
    if (const Rc rc = folders.isInside(object.name) ? goToFolder(object, folders) : rc::directoryExpected;
        rc.failed()) {
        traceErrorMsg(TR_FILEOPS, "fioOpen(): '%s' does not lie where this restore may write: rc = %d\n",
                      object.name, rc);
        return rc;
    }

    // Whether there is one the disk tells again when a new file takes its name. For a small
    // one that is soon enough.
    constexpr std::uint64_t small = 1 << 20;
    if (object.mode == OpenMode::writeNew && object.isFile() && object.attrib.fileSize < small) return {};

    WIN32_FILE_ATTRIBUTE_DATA there;
    DWORD error = uc_GetFileAttributesEx(object.openName, there);
    if (!error && there.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT && object.isDirectory() &&
        folders.leadsOn(object.name)) {
        if (const Rc rc = goThroughLink(object, folders); rc.failed()) return rc;
        error = uc_GetFileAttributesEx(object.openName, there);
    }
    if (error == ERROR_SUCCESS && givesWay(object, there.dwFileAttributes, folders))
        error = ERROR_FILE_NOT_FOUND;
    if (error == ERROR_SUCCESS) {
        const bool directory = there.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY;
        object.stoodBefore = true;
        if (!object.isDirectory())
            return directory ? rc::folderInTheWay : checkFileInTheWay(object, there.dwFileAttributes);
        return directory ? takeFolder(object, folders) : rc::directoryExpected;
    }
    // What a user has mounted there may answer him alone. The folder lies below it.
    if (error == ERROR_ACCESS_DENIED && object.isDirectory() && takeFolder(object, folders).ok()) return {};
    if (error != ERROR_FILE_NOT_FOUND) return TransWin32RC(error, u"HlOpen(): GetFileAttributes");
    return object.isDirectory() ? makeFolder(object, folders) : Rc();
}

// The folder that an entry belongs to, or one above it, was not where it should be: nobody has asked whose
// the one is that has its name later, and nothing comes into that.
void noteElsewhere(const std::u16string& folder, Rc rc, RestoreFolders& folders) {
    if (rc == rc::directoryExpected) folders.isNoFolder(folder);
    if (rc == rc::folderExchanged || rc == rc::pathNotFound || rc == rc::accessDenied)
        folders.know(folder, nullptr);
}

void setCompression(const DataHandle& object) {
    if (!(object.fsType.flags & FILE_FILE_COMPRESSION) || object.streamFormat) return;
    const WORD format =
        object.has(FILE_ATTRIBUTE_COMPRESSED) ? COMPRESSION_FORMAT_DEFAULT : COMPRESSION_FORMAT_NONE;
    if (!DeviceIoControl(object.file.get(), FSCTL_SET_COMPRESSION, &format, sizeof format, nullptr, 0,
                         nullptr, nullptr))
        ZAR_TRACE(TR_FILEOPS, "HlClose(): setting compression for '%s': error %u\n", object.name,
                  GetLastError());
}

}  // namespace

std::u16string freeNameBeside(std::u16string_view name) {
    return std::u16string(name.substr(0, name.rfind(u'\\') + 1)) + toUtf16(unfinishedFileName());
}

DWORD moveAtRestart(const std::u16string& beside, const std::u16string& name) {
    const std::u16string directory = name.substr(0, name.rfind(u'\\'));
    const std::u16string waiting = directory + psGetAccessibleTempName(directory, {});
    DWORD error = 0;
    if (!uc_MoveFileEx(beside, waiting, 0, error)) return error;
    if (uc_MoveFileEx(waiting, name, MOVEFILE_REPLACE_EXISTING | MOVEFILE_DELAY_UNTIL_REBOOT, error))
        return ERROR_SUCCESS;
    DWORD ignored = 0;
    uc_MoveFileEx(waiting, beside, 0, ignored);
    return error;
}

DataHandle::~DataHandle() {
    if (besideIt.empty()) return;
    static_cast<void>(file.close());
    DWORD error = 0;
    if (uc_DeleteFile(besideIt, error)) return;
    uc_SetFileAttributes(besideIt, FILE_ATTRIBUTE_NORMAL, error);
    uc_DeleteFile(besideIt, error);
}

// Until its protection is set a file is its owner's alone.
DWORD DataHandle::accessToWrite() const {
    return GENERIC_READ | GENERIC_WRITE | (security.empty() ? 0 : WRITE_DAC | WRITE_OWNER);
}

Rc DataHandle::create() {
    if (file.isOpen()) return {};
    const Rc rc = make();
    if (rc.failed() || clusterAttributes.empty()) return rc;
    // They decide where its data will lie.
    return current<ClusterAttributes>()->psVorrelPutAttrib(file, nameNow(), clusterAttributes);
}

Rc DataHandle::make() {
    const bool directory = isDirectory();
    if (!directory && security.empty() && !streamFormat) keepOldSecurity();
    const DWORD access = accessToWrite();
    if (!directory) {
        Rc rc = createHidden(access);
        if (rc == rc::notFound && (rc = goBackToFolder(*this)).ok()) rc = createHidden(access);
        if (rc != rc::accessDenied) return rc;
        if (mode == OpenMode::writeCompared) return rc::alreadyExists;  // nothing could be compared
        // The directory takes nothing new. The file that is there may still be written to.
    }
    DWORD error = 0;
    if (!directory && isForced()) uc_SetFileAttributes(openName, FILE_ATTRIBUTE_NORMAL, error);
    const DWORD disposition = directory                    ? OPEN_EXISTING
                              : mode == OpenMode::writeNew ? CREATE_NEW
                                                           : CREATE_ALWAYS;
    error = 0;
    file = FileHandle(uc_CreateFile(openName, access, 0, disposition, onObject, error));
    if (inUse(error)) return rc::fileInUse;
    if (error) return TransWin32RC(error, u"FileOpen(): CreateFile");
    if (!directory) setCompression(*this);
    // A file is a new one; a directory that is to be replaced loses what the backup has not got.
    if (directory && stoodBefore && isForced() && !streamFormat) removeNamedStreams(*this);
    return {};
}

Rc DataHandle::createBy(const std::function<Rc(const std::u16string& name)>& make) {
    if (const Rc rc = create(); rc.failed()) return rc;
    const std::u16string now = nameNow();
    if (const Rc rc = file.close(); rc.failed()) return rc;
    if (const Rc rc = make(now); rc.failed()) return rc;
    DWORD error = 0;
    file = FileHandle(uc_OpenObject(now, accessToWrite(), error, 0));
    if (error) return TransWin32RC(error, u"FileOpen(): CreateFile");
    if (!besideIt.empty()) holdUnfinishedFile(file.get());
    return {};
}

Rc DataHandle::createHidden(std::uint32_t access) {
    DWORD error = ERROR_NOT_SUPPORTED;
    if (!has(FILE_ATTRIBUTE_REPARSE_POINT)) {  // what becomes a link needs a name
        file = FileHandle(createUnnamedFile(*spec.folder, access));
        unnamed = file.isOpen();
        error = unnamed ? ERROR_SUCCESS : GetLastError();
    }
    if (error == ERROR_NOT_SUPPORTED) {
        std::u16string beside = freeNameBeside(openName);
        file = FileHandle(uc_CreateFile(beside, access, 0, CREATE_NEW, onObject, error));
        if (!error) {
            holdUnfinishedFile(file.get());
            willBeCalled(beside, name);
            besideIt = std::move(beside);
        }
    }
    if (error) return TransWin32RC(error, u"FileOpen(): CreateFile");
    setCompression(*this);
    return {};
}

const std::u16string& DataHandle::nameNow() {
    if (std::exchange(unnamed, false)) {
        besideIt = freeNameBeside(openName);
        holdUnfinishedFile(file.get());
        willBeCalled(besideIt, name);
        if (const DWORD error = giveName(file.get(), besideIt))
            ZAR_TRACE(TR_FILEOPS, "'%s' gets no name: error %u\n", besideIt, error);  // nobody finds it then
    }
    return besideIt.empty() ? openName : besideIt;
}

// Who could not read the old file can't read the new one, unless the backup says otherwise.
void DataHandle::keepOldSecurity() {
    DWORD error = 0;
    const DWORD attributes = uc_GetFileAttributes(openName, error);
    if (error || (attributes | attrib.dep.dwFileAttributes) & FILE_ATTRIBUTE_REPARSE_POINT) return;
    const FileHandle old(
        uc_OpenObject(openName, READ_CONTROL, error, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE));
    if (!error && readFileSecurity(old.get(), security)) security.clear();
}

Rc DataHandle::close() {
    if (unnamed) {
        DWORD error = giveName(file.get(), openName);
        if (error == ERROR_FILE_NOT_FOUND || error == ERROR_PATH_NOT_FOUND) {
            if (const Rc rc = goBackToFolder(*this); rc.failed()) return rc;
            error = giveName(file.get(), openName);
        }
        if (error == ERROR_ALREADY_EXISTS && mode != OpenMode::writeNew) {
            static_cast<void>(nameNow());
        } else if (error) {
            return TransWin32RC(error, u"HlClose(): giveName");
        } else if (run && run->notes) {
            run->notes->stands(file.get());
            noted = true;
        }
        unnamed = false;
    }
    // Some file systems (xfs) would have its name on the disk at once, and its content half a minute later: a
    // power cut would leave neither the old file nor the new one.
    if (stoodBefore && !besideIt.empty()) startWriteBack(file.get(), 0, 0);
    const Rc rc = file.close();
    return rc.ok() && !besideIt.empty() ? takeName() : rc;
}

Rc DataHandle::takeName() {
    const DWORD flags = mode == OpenMode::writeNew ? 0 : MOVEFILE_REPLACE_EXISTING;
    DWORD error = 0;
    bool moved = uc_MoveFileEx(besideIt, openName, flags, error);
    if (!moved && error == ERROR_ACCESS_DENIED && isForced()) {
        DWORD failed = 0;
        const DWORD attributes = uc_GetFileAttributes(openName, failed);
        uc_SetFileAttributes(openName, FILE_ATTRIBUTE_NORMAL, failed);
        moved = uc_MoveFileEx(besideIt, openName, flags, error);
        if (!moved) uc_SetFileAttributes(openName, attributes, failed);
    }
    Rc rc;
    if (!moved && inUse(error) && mode == OpenMode::writeInUse &&
        moveAtRestart(name.substr(0, name.rfind(u'\\')) + besideIt.substr(besideIt.rfind(u'\\')), name) == 0)
        rc = rc::replacedAtRestart;
    if (!moved && rc.ok())
        return inUse(error) ? rc::fileInUse : TransWin32RC(error, u"HlClose(): MoveFileEx");
    besideIt.clear();
    return rc;
}

Rc HlOpen(const fileSpec_t& spec, const attrib_t& attrib, OpenMode mode, RestoreRun* run,
          std::unique_ptr<DataHandle>& out) {
    auto object = std::make_unique<DataHandle>();
    object->spec = fmResolved(spec);
    object->name = fmGetFullName(object->spec);
    object->mode = mode;
    if (object->reading()) object->openName = fioOpenName(object->spec);
    object->attrib = attrib;
    object->options = optGetCurrentOptions();
    object->run = run;
    object->isRoot = fmIsRootName(spec);
    if (const Rc rc = FioGetFsType(spec, object->fsType); rc.failed()) return rc;
    object->streamFormat =
        object->reading() ? getFileSubsystemInfoHandle().ntBackupFormat : attrib.dep.bNTBackupFormat != 0;
    object->keepsSecurity =
        !object->streamFormat && isNtfsLike(object->fsType.code) && !(spec.objType & objectsWithoutSecurity);
    const Rc rc = object->reading() ? openToRead(*object) : makeReadyToWrite(*object);
    if (!object->reading() && object->isDirectory() && run) noteElsewhere(object->name, rc, run->folders);
    ZAR_TRACE(TR_SDB, "HlOpen(%s): mode %d, rc = %d\n", object->name, static_cast<int>(mode), rc);
    if (rc.ok()) out = std::move(object);
    return rc;
}

}  // namespace zar
