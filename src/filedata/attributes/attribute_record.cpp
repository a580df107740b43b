/*
 * Turns what a directory entry tells into an attribute record, and looks at the object itself
 * where the entry isn't enough. begin has to come first and settles what holds for a whole walk:
 * file system, options, start time and the offset to local time. make then runs for each object
 * and adds times, marks, security and streams. Answers that neighbouring files tend to share, such
 * as the number of their file system, are kept in members between calls, so one maker can't serve
 * several threads at once.
 */
#include "filedata/attributes/attribute_record.h"

#include <algorithm>
#include <vector>

#include "base/current.h"
#include "base/files/long_path.h"
#include "base/trace/trace.h"
#include "filedata/attributes/change_mark.h"
#include "filedata/blocks/named_stream_list.h"
#include "filedata/blocks/sparse_ranges.h"
#include "filedata/codes.h"
#include "object/file_names.h"
#include "platform/files/files.h"
#include "platform/names/volume_names.h"
#include "platform/network/network.h"
#include "platform/security/security.h"
#include "platform/time.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/machine/cluster_attributes.h"
#include "system/machine/file_subsystem.h"
#include "system/paths/reparse_points.h"
#include "system/paths/system_state_names.h"

namespace zar {
namespace {

constexpr std::uint16_t notDiskFile = 6;
constexpr std::uint32_t objectsWithoutSecurity = 0x20 | systemObject::registry;

// The letter of the drive; for a share the first one of its name.
std::uint8_t driveOf(const fileSpec_t& spec) {
    const std::u16string name = fmGetRealFullName(spec);
    // For C:\f the letter is C. For \\srv\data the search from 2 finds the backslash at 5, so the
    // d at 6 is taken.
    std::size_t at = 0;
    if (name.starts_with(u"\\\\")) at = name.find(u'\\', 2) + 1;
    return at < name.size() ? static_cast<std::uint8_t>(name[at]) : 0;
}

}  // namespace

SnapshotErrors snapshotErrorsOf(const fileSpec_t& spec) {
    return spec.volAliasInUse && !spec.bSnapshotRoot ? SnapshotErrors::yes : SnapshotErrors::no;
}

Rc RecordMaker::begin(const fileSpec_t& spec) {
    if (const Rc rc = FioGetFsType(spec, fsType_); rc.failed()) {
        ZAR_TRACE(TR_FILEOPS, "FioGetAttrib(): FioGetFsType failed, rc = %d\n", rc);
        return rc;
    }
    const Options options = optGetCurrentOptions();
    streamFormat_ = getFileSubsystemInfoHandle().ntBackupFormat;
    wantsSecurity_ = isNtfsLike(fsType_.code) && !(spec.objType & objectsWithoutSecurity);
    isRoot_ = fmIsRootName(spec);
    hasStreams_ = (isNtfsLike(fsType_.code) || streamFormat_) &&
                  !(spec.objType & (systemObject::activeDirectory | systemObject::certServerDb));
    wantsDfs_ = options->dfsBackupMntPnt && !spec.volAliasInUse && !streamFormat_;
    hsmTag_ = options->hsmReparseTag;
    drive_ = driveOf(spec);
    FILETIME now, local;
    GetSystemTimeAsFileTime(&now);
    begun_ = steps(now);
    // One offset serves all dates: in a zone two hours ahead, each DOS time made below lies two
    // hours after its UTC time, in summer and winter alike.
    toLocalTime_ = FileTimeToLocalFileTime(&now, &local) ? steps(local) - begun_ : 0;  // ahead of UTC, today
    lastSecurity_ = {};
    return {};
}

Rc RecordMaker::make(std::u16string_view name, const DirectoryEntry& entry, attrib_t& attrib,
                     std::u16string_view open) {
    if (open.empty()) open = name;
    attrib = {};
    attrib.fs = fsType_.code;
    // Says how the marks below were made, so that a comparison can judge differing marks by the
    // level of the stored record.
    attrib.mod = levelOfDisks;
    setSizeAndTimes(entry, attrib);
    const bool directory = entry.attributes & FILE_ATTRIBUTE_DIRECTORY;
    attrib.type = directory ? objectType::directory : objectType::file;

    depAttrib_t& dep = attrib.dep;
    dep.dwFileAttributes = entry.attributes;
    dep.bNTBackupFormat = streamFormat_;
    dep.bContainsSecurity = wantsSecurity_;
    dep.objDrive = drive_;
    // A device gets no marks, security or streams; its times and attributes are already in place.
    if (entry.attributes & FILE_ATTRIBUTE_DEVICE) {
        attrib.type = notDiskFile;
        return {};
    }
    // Octal 06000 is set-user-ID and set-group-ID together: a mode of 4755 has one of them, 0755
    // neither. For a link the mode says nothing of the kind, so there an owner other than root
    // counts.
    constexpr std::uint32_t root = 0, asItsOwner = 06000;
    const bool isLink = entry.attributes & FILE_ATTRIBUTE_REPARSE_POINT;
    if (!directory && (isLink ? entry.posix.owner != root : entry.posix.mode & asItsOwner))
        attrib.flags |= ownerCounts;
    // One name leaves 0, so a second name shows as a difference. Directories are left out, as
    // their link count may grow with their subdirectories.
    if (!directory && entry.links > 1) dep.hardLinksHash = markOfLinkedFile(open, entry);
    dep.changeMark = directory ? markOfFolder(open, entry) : markOfChange(open, entry);

    // Failures are noted and the steps after them still run, so the caller gets a record as full
    // as possible along with the failure.
    FirstFailure result;
    if (wantsSecurity_ && !streamFormat_) result.note(readSecurity(open, entry, attrib));
    if (fsType_.code == FsCode::vorrel || (directory && name.starts_with(u"\\\\")))
        result.note(readOfFileSystem(name, attrib));
    if (!entry.plain || (entry.attributes & (FILE_ATTRIBUTE_SPARSE_FILE | FILE_ATTRIBUTE_REPARSE_POINT)) ||
        streamFormat_)
        readStreams(open, entry, attrib);
    return result.result();
}

// What only some file systems know.
Rc RecordMaker::readOfFileSystem(std::u16string_view name, attrib_t& attrib) const {
    DfsEntry entry;
    if (wantsDfs_ && name.starts_with(u"\\\\") && NetDfsGetInfo(name, {}, {}, entry) == NERR_Success) {
        // Two storages give 4 + 2 * 96 = 196.
        constexpr std::size_t around = 4, each = 96;
        attrib.dep.MSDfsSDBSize = static_cast<std::uint16_t>(around + each * entry.storages.size());
        attrib.dep.bMSDfsJunction = 1;
    }
    auto* const cluster = fsType_.code == FsCode::vorrel ? current<ClusterAttributes>() : nullptr;
    return cluster && cluster->loadVorrelFunctions()
               ? cluster->getVorrelChangeTime(name, attrib.dep.vorrelChangeTime)
               : Rc();
}

// All names of a file have the same mark, whichever of them a walk meets, and in which order. It
// stays when names come and go.
std::uint64_t RecordMaker::markOfLinkedFile(std::u16string_view name, const DirectoryEntry& entry) {
    // A number of 0 counts as not known yet and is asked for again. The file's directory stands
    // for it: C:\a\f gives C:\a\.
    if (lastFileSystem_ == 0 || entry.volume != lastVolume_) {
        const std::u16string_view directory = name.substr(0, name.rfind(u'\\') + 1);
        lastFileSystem_ = fileSystemNumberOf(w32AddLongPathPrefix(directory));
        lastVolume_ = entry.volume;
    }
    return fioMarkOfNames(lastFileSystem_, entry.fileIndex);
}

std::uint64_t fioMarkOfNames(std::uint64_t fileSystem, std::uint64_t fileIndex) {
    // File system 0x12 and index 0x10 give 0x02 with markOfNames added. That addition keeps the
    // mark apart from the 0 of a file with one name, even when both numbers are equal.
    return markOfNames | (fileSystem ^ fileIndex);
}

// Asked again whenever the volume differs from the last one. Where file numbers don't last,
// markOfFolder makes no mark and markOfChange puts 0 in place of the number.
bool RecordMaker::keepsNumbers(std::u16string_view name, const DirectoryEntry& entry) {
    if (entry.volume != markedVolume_) {
        markedVolume_ = entry.volume;
        keepsNumbers_ =
            keepsFileNumbers(w32AddLongPathPrefix(name.substr(0, name.rfind(u'\\') + 1)), entry.volume);
    }
    return keepsNumbers_;
}

std::uint64_t RecordMaker::markOfFolder(std::u16string_view name, const DirectoryEntry& entry) {
    const std::uint64_t made = steps(entry.madeTime);
    // Uses the time the folder was made, since that of its last change moves whenever an entry
    // comes or goes. Without such a time the result is 0, no mark.
    return made != 0 && keepsNumbers(name, entry) ? fioMarkOfChange(made, entry.fileIndex) : 0;
}

// The time of a file's last change comes from a clock that ticks: until its next tick, changes leave no mark.
std::uint64_t RecordMaker::markOfChange(std::u16string_view name, const DirectoryEntry& entry) {
    constexpr std::uint64_t hour = 3600 * stepsPerSecond, tick = stepsPerSecond / 50;
    const std::uint64_t changed = steps(entry.changeTime);
    // A tick is 20 ms. A time on a full second may come from a file system that keeps whole
    // seconds, so it gets 2 seconds instead. Changed 30 ms before the start, a file with a
    // fraction in its time isn't new; one on a full second still is after 1.5 seconds.
    const std::uint64_t ticks = changed % stepsPerSecond == 0 ? 2 * stepsPerSecond : tick;
    // Changes during the walk count as new as well. The hour keeps times far in the future, as a
    // wrong clock leaves them, from being new at every reading.
    const bool isNew = changed + ticks > begun_ && changed < begun_ + hour;
    return fioMarkOfChange(changed, keepsNumbers(name, entry) ? entry.fileIndex : 0) |
           (isNew ? justChanged : 0);
}

void RecordMaker::setSizeAndTimes(const DirectoryEntry& entry, attrib_t& attrib) const {
    attrib.fileSize = entry.size;
    depAttrib_t& dep = attrib.dep;
    dep.ftCreationTime = steps(entry.creationTime);
    dep.ftLastAccessTime = steps(entry.lastAccessTime);
    dep.ftLastWriteTime = steps(entry.lastWriteTime);
    const FILETIME localWrite = fileTime(dep.ftLastWriteTime + toLocalTime_);
    // DOS dates begin in 1980, so a file written in 1975 gets 0 for both.
    if (!FileTimeToDosDateTime(&localWrite, &dep.DOW_wr_date, &dep.DOW_wr_time))
        dep.DOW_wr_date = dep.DOW_wr_time = 0;
}

Rc RecordMaker::readSecurity(std::u16string_view name, const DirectoryEntry& entry, attrib_t& attrib) {
    depAttrib_t& dep = attrib.dep;
    if (testFlag(TEST_LEGACYNTSECURITY)) {
        LegacySecurityFacts facts;
        const Rc rc = GetFileSecurityInfo(name, facts);
        dep.SDSizes = {facts.sizes[0], facts.sizes[1], facts.sizes[2], facts.sizes[3]};
        dep.securityCRC = facts.crc;
        return rc;
    }
    SecurityFacts facts;
    if (entry.plainSecurity && !testFlag(TEST_SKIPNTSECURITYCHANGES)) {
        // Files with equal owner and mode that follow each other share the facts; a size of 0
        // means that none are kept yet.
        if (!lastSecurity_.size || entry.posix != lastPosix_) {
            lastSecurity_ = securityFactsOf(securityOf(entry.posix));
            lastPosix_ = entry.posix;
        }
        facts = lastSecurity_;
    } else if (const Rc rc = GetFileSecurityInfo(name, facts); rc.failed()) {
        return rc;
    }
    dep.dwSecDescSize = facts.size;
    dep.securityCRC = facts.crc;
    return {};
}

// What takes a look at the object itself.
void RecordMaker::readStreams(std::u16string_view name, const DirectoryEntry& entry, attrib_t& attrib) const {
    depAttrib_t& dep = attrib.dep;
    const bool stub = psAttribHasHSMReparseTag(entry.attributes, entry.reparseTag, hsmTag_);
    if ((entry.attributes & FILE_ATTRIBUTE_SPARSE_FILE) && !streamFormat_ && !stub) {
        constexpr std::uint32_t around = 6, each = 16;
        std::vector<SparseRange> ranges;
        if (QueryAllocatedRanges(name, ranges).ok()) {
            attrib.flags |= attribFlag::sparseRanges;
            // Three ranges give 3 * 16 + 6 = 54.
            dep.sparseSDBSize = static_cast<std::uint32_t>(ranges.size()) * each + around;
        } else {
            // Without its ranges the file is recorded as an ordinary one. Just the record loses
            // the bit; entry keeps it, and the test for ownStub below reads it there.
            dep.dwFileAttributes &= ~FILE_ATTRIBUTE_SPARSE_FILE;
        }
    }
    if (entry.attributes & FILE_ATTRIBUTE_REPARSE_POINT) {
        ReparsePoint point;
        if (GetReparsePoint(name, point).ok()) {
            if (!streamFormat_) dep.repasrseSDBSize = static_cast<std::uint16_t>(point.data.size() + 4);
            dep.bVolMountPoint = point.isLink;
        }
    }
    constexpr std::uint32_t ofStubs = FILE_ATTRIBUTE_SPARSE_FILE | FILE_ATTRIBUTE_OFFLINE;
    const bool ownStub = (entry.attributes & ofStubs) == ofStubs &&
                         psAttribHasParvexReparseTag(entry.attributes, entry.reparseTag);
    if (!hasStreams_) return;
    if (ownStub) attrib.flags = (attrib.flags & ~attribFlag::migrState) | attribFlag::migrated;
    // A stub with the tag of the options that isn't our own ends here, its streams not asked for.
    // So does a plain entry that came here for its ranges or its link.
    if ((stub && !ownStub) || (entry.plain && !streamFormat_)) return;
    BackupStreamInfo info;
    const Rc rc = streamFormat_ ? GetBackupStreamInfo(name, isRoot_, info) : GetNamedStreamInfo(name, info);
    if (rc == rc::notDiskFile) attrib.type = notDiskFile;
    // Whoever sends the object asks for its streams again, and tells why they can't be read.
    if (rc.failed() && !streamFormat_) dep.numberOfNamedStreams = 1;
    if (rc.failed()) return;
    if (streamFormat_) {
        dep.totalBackupStreamSize = info.totalBytes;
    } else {
        dep.numberOfNamedStreams = static_cast<std::uint16_t>(info.streams.size());
        dep.totalNamedStreamSize = info.namedStreamBytes;
        // Capabilities give a program rights much as set-user-ID does, so its owner counts as
        // well.
        if (std::ranges::find(info.streams, capabilitiesStream, &NamedStreamInfo::name) != info.streams.end())
            attrib.flags |= ownerCounts;
        // Another value of the same length changes neither size nor write time. This field, which
        // few objects need for a share, makes one go to the server again, too.
        dep.shareCRC = info.checksum;
    }
}

}  // namespace zar
