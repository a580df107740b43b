/*
 * Decides whether an object must be sent again, needs new attributes on the server, or is the same
 * as its stored record. fioCmpAttribs first makes sure that the security of both can be compared,
 * then compare collects every difference in a Changes, traceChanges prints them, and decide weighs
 * them. The order matters, because decide may write into the found record what the stored one
 * says. The small functions at the end answer simpler questions about the same records.
 */
#include "filedata/attributes/attribute_comparison.h"

#include <optional>
#include <string_view>

#include "base/trace/trace.h"
#include "filedata/attributes/attribute_record.h"
#include "object/stubs.h"
#include "platform/files/files.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {
namespace {

// Says what differs, not what follows from it: some members count just in certain cases, which
// decide knows.
struct Changes {
    bool size = false;
    bool time = false;
    bool attributes = false;     // those of Win32
    bool extendedState = false;  // sparse, reparse point, encrypted
    bool encryption = false;
    bool dfs = false;
    bool security = false;
    bool namedStreams = false;
    bool share = false;
    bool shortName = false;
    bool clusterTime = false;
    bool hardLinks = false;
    bool otherNames = false;  // it was one name of another file
    bool folder = false;      // it was made anew, as it was
    bool streamSize = false;
    bool believed = false;  // whose it is was its writer's word, and is known now

    // Tells whether the content itself is different. A backup for another reason, such as a
    // changed share, leaves this false.
    bool data() const { return size || time || encryption || namedStreams || dfs; }
};

bool hasLegacySizes(const depAttrib_t& dep) {
    const auto& sizes = dep.SDSizes;
    return sizes.dwOwnerSidSize || sizes.dwGroupSidSize || sizes.dwDaclSize || sizes.dwSaclSize;
}

// The stored record knows only the legacy sizes, the new one only that of the whole descriptor.
bool cannotCompareSecurity(const depAttrib_t& stored, const depAttrib_t& found) {
    // A stored record with an owner size of 28 and no descriptor size, against a found one with
    // 160 and no legacy sizes, has no number in common with it. Comparing them would report a
    // change each time.
    return !stored.dwSecDescSize && hasLegacySizes(stored) && !hasLegacySizes(found) && found.dwSecDescSize;
}

bool securityChanged(const attrib_t& stored, const attrib_t& found) {
    const depAttrib_t &a = stored.dep, &b = found.dep;
    const auto &x = a.SDSizes, &y = b.SDSizes;
    // The whole size decides if the stored record has one, or if neither side has legacy sizes.
    // Otherwise the four single sizes are compared, and one that differs is enough.
    const bool whole = a.dwSecDescSize || (!hasLegacySizes(a) && !hasLegacySizes(b));
    const bool sizes = whole ? a.dwSecDescSize != b.dwSecDescSize
                             : x.dwOwnerSidSize != y.dwOwnerSidSize || x.dwGroupSidSize != y.dwGroupSidSize ||
                                   x.dwDaclSize != y.dwDaclSize || x.dwSaclSize != y.dwSaclSize;
    // Where SKIPNTSECURITYCRC held, a size was stored and no checksum: what has changed meanwhile would
    // stay out for ever.
    const bool hasCrc =
        (a.securityCRC || a.dwSecDescSize) && (stored.fs == FsCode::ntfs || stored.fs == FsCode::csvfs);
    // The found record may have a second checksum in legacySecurityCRC; if it is not 0, it is the
    // one to hold against the stored value.
    return sizes || (hasCrc && a.securityCRC != (b.legacySecurityCRC ? b.legacySecurityCRC : b.securityCRC));
}

// SKIPNTPERMISSIONS leaves access lists alone: then what was read has owner, group and mode only, which
// matter.
bool skipsSecurity() {
    return testFlag(TEST_SKIPNTSECURITYCHANGES);
}

// A file that was written anew under several names, as restores do. In older records the disk may have had
// another number: then the upper bits differ, too, and nothing tells one from the other.
bool isOfOtherFile(const attrib_t& stored, const attrib_t& found) {
    constexpr std::uint64_t ofInode = (std::uint64_t{1} << 48) - 1;
    const std::uint64_t was = stored.dep.hardLinksHash, is = found.dep.hardLinksHash;
    // Both numbers need the mark, or they say nothing about names. Records from levelOfDisks on
    // are judged by any difference; for older ones the upper 16 bits must be equal, so that just
    // the lower 48 differ.
    return was != is && (was & is & markOfNames) &&
           (stored.mod >= levelOfDisks || ((was ^ is) & ~ofInode) == 0);
}

Changes compare(const attrib_t& stored, const attrib_t& found, bool stubMayBeRecalled) {
    const depAttrib_t &a = stored.dep, &b = found.dep;
    const Options options = optGetCurrentOptions();
    // A bit is set here where the two differ: 0x20 against 0x21 leaves 0x01.
    const std::uint32_t bits = a.dwFileAttributes ^ b.dwFileAttributes;
    // The stored object was a stub and the file now found has neither of a stub's marks. Their
    // disappearance is then no change, provided the caller allows for it.
    const bool recalled = stubMayBeRecalled && psIsParvexStubFile(stored) &&
                          !(b.dwFileAttributes & (FILE_ATTRIBUTE_REPARSE_POINT | FILE_ATTRIBUTE_OFFLINE));
    // Sizes of backup streams can be compared only if both records were made from such streams.
    const bool bothStreams = a.bNTBackupFormat && b.bNTBackupFormat;
    const bool ntfs = stored.fs == FsCode::ntfs || stored.fs == FsCode::csvfs;

    Changes changes;
    changes.streamSize = bothStreams && a.totalBackupStreamSize != b.totalBackupStreamSize;
    // File systems unlike NTFS are compared by the coarser DOS time. The file system is that of
    // the stored record, here and for the named streams.
    if (!isNtfsLike(stored.fs) || testFlag(TEST_CMPDOSTIMESTAMP))
        changes.time = a.DOW_wr_date != b.DOW_wr_date || a.DOW_wr_time != b.DOW_wr_time;
    else if (!(testFlag(TEST_IGNOREDIRTIME) && (a.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY)))
        changes.time = a.ftLastWriteTime != b.ftLastWriteTime;
    changes.size = stored.fileSize != found.fileSize;

    constexpr std::uint32_t ofNoInterest = FILE_ATTRIBUTE_ARCHIVE | FILE_ATTRIBUTE_NORMAL;
    constexpr std::uint32_t ofStubs = FILE_ATTRIBUTE_REPARSE_POINT | FILE_ATTRIBUTE_OFFLINE;
    // Archive and normal tell nothing about the object, so 0x20 against 0x80 is no change, while a
    // new read-only bit is one.
    changes.attributes = bits & ~(recalled ? ofNoInterest | ofStubs : ofNoInterest);
    changes.encryption = bits & FILE_ATTRIBUTE_ENCRYPTED;
    // A recalled stub is excused for its reparse point alone; a change of sparse or encrypted
    // still counts.
    changes.extendedState = changes.encryption || (bits & FILE_ATTRIBUTE_SPARSE_FILE) ||
                            (!recalled && (bits & FILE_ATTRIBUTE_REPARSE_POINT));
    changes.dfs = bothStreams && a.MSDfsSDBSize != b.MSDfsSDBSize;
    changes.security = !skipsSecurity() && securityChanged(stored, found);
    changes.namedStreams = ntfs && a.totalNamedStreamSize != b.totalNamedStreamSize;
    changes.share = a.shareCRC != b.shareCRC;
    changes.shortName = options->enable8dot3NameSupport && a.cAlternateFileName != b.cAlternateFileName;
    changes.clusterTime = a.vorrelChangeTime != b.vorrelChangeTime;
    changes.hardLinks = a.hardLinksHash != b.hardLinksHash;
    // True for a stored record below levelOfInodes as long as ownerCounts is set in the found one.
    // The backup that follows stores a newer level, after which this no longer holds.
    changes.believed = stored.mod < levelOfInodes && found.flags & ownerCounts;
    changes.otherNames = isOfOtherFile(stored, found);
    // A mark of 0 in the found record means that there is none to compare, which must not look
    // like a new folder.
    changes.folder = objectType::isDirectory(found.type) && b.changeMark != 0 && a.changeMark != b.changeMark;
    return changes;
}

// Prints differences even where decide will not use them, such as the file size when both records
// have backup streams. `otherNames` and `believed` have no line here, though each can cause a
// backup by itself.
void traceChanges(const attrib_t& stored, const attrib_t& found, const Changes& changes) {
    if (!traceOn(TR_FIOATTRIBS)) return;
    const depAttrib_t &a = stored.dep, &b = found.dep;
    const auto line = [](std::string_view what, bool changed, std::uint64_t was, std::uint64_t is) {
        traceLine(formatNarrow("%s: %s since backup (%llu, %llu)\n", what, changed ? "changed" : "unchanged",
                               was, is));
    };
    traceLine("***** A t r i b  T r a c e *****\n");
    line("size", changes.size, stored.fileSize, found.fileSize);
    line("last write", changes.time, a.ftLastWriteTime, b.ftLastWriteTime);
    line("backup streams", changes.streamSize, a.totalBackupStreamSize, b.totalBackupStreamSize);
    traceLine(formatNarrow("attributes: %s since backup (%s, %s)\n",
                           changes.attributes ? "changed" : "unchanged", fioAttribsToText(a.dwFileAttributes),
                           fioAttribsToText(b.dwFileAttributes)));
    line("security", changes.security, a.dwSecDescSize, b.dwSecDescSize);
    line("security CRC", changes.security, a.securityCRC, b.securityCRC);
    line("named streams", changes.namedStreams, a.totalNamedStreamSize, b.totalNamedStreamSize);
    line("DFS", changes.dfs, a.MSDfsSDBSize, b.MSDfsSDBSize);
    // Shows 1 or 0 for a name that is there or not, so two different names appear as "changed"
    // with 1 and 1.
    line("short name", changes.shortName, a.cAlternateFileName[0] != 0, b.cAlternateFileName[0] != 0);
    line("share", changes.share, a.shareCRC, b.shareCRC);
    line("cluster time", changes.clusterTime, a.vorrelChangeTime, b.vorrelChangeTime);
    line("hard links", changes.hardLinks, a.hardLinksHash, b.hardLinksHash);
    line("folder", changes.folder, a.changeMark, b.changeMark);
    traceLine(formatNarrow("fioCmpAttribs(): old attrib's data from build %d.%d\n", unsigned{stored.build},
                           unsigned{stored.mod}));
    traceLine("***** A t r i b  T r a c e  E n d *****\n");
}

AttribChange decide(const attrib_t& stored, attrib_t& found, const Changes& changes, bool* contentChanged) {
    const bool bothStreams = stored.dep.bNTBackupFormat && found.dep.bNTBackupFormat;
    // By their mark earlier days join the names: it stays in the versions that they use.
    const bool backup = changes.time || changes.share || changes.encryption || changes.dfs ||
                        changes.otherNames || changes.believed ||
                        (bothStreams ? changes.streamSize
                                     : changes.size || changes.security || changes.namedStreams ||
                                           changes.extendedState || changes.clusterTime);
    if (backup) {
        if (contentChanged) *contentChanged = changes.data();
        return AttribChange::backup;
    }
    // A stored record in the legacy form is never equal: it gets at least an update, so that the
    // server has it in the newer form afterwards.
    if (!(stored.flags & attribFlag::legacyDependent) && !changes.attributes && !changes.shortName &&
        !changes.hardLinks && !changes.folder)
        return AttribChange::equal;
    // The data on the server stays that of the client which sent it.
    found.attrOnly = true;
    found.build = stored.build;
    found.mod = stored.mod;
    return AttribChange::update;
}

const char* nameOf(AttribChange change) {
    return change == AttribChange::update   ? "ATTRIBS_UPDATE"
           : change == AttribChange::equal  ? "ATTRIBS_EQUAL"
           : change == AttribChange::backup ? "ATTRIBS_BACKUP"
                                            : "ATTRIBS_ACL_INCOMPAT";
}

}  // namespace

AttribChange fioCmpAttribs(const attrib_t& stored, attrib_t& found, bool* contentChanged) {
    // Set at once, so it is false for every result but a backup.
    if (contentChanged) *contentChanged = false;
    AttribChange change = AttribChange::aclIncompat;
    // With security skipped, sizes that cannot be compared do not matter, and aclIncompat is not
    // returned.
    if (skipsSecurity() || !cannotCompareSecurity(stored.dep, found.dep)) {
        // Asking for `contentChanged` also permits recalled stubs. A caller who passes null sees a
        // recalled stub as changed.
        const Changes changes = compare(stored, found, contentChanged != nullptr);
        traceChanges(stored, found, changes);
        change = decide(stored, found, changes, contentChanged);
    }
    ZAR_TRACE(TR_FIOATTRIBS, "fioCmpAttribs(): returning %s\n", nameOf(change));
    return change;
}

// Compares whole size and checksum as they are, without the legacy sizes and without regard to the
// test flag that skips security.
bool fioHasOtherRights(const attrib_t& stored, const attrib_t& found) {
    return stored.dep.dwSecDescSize != found.dep.dwSecDescSize ||
           stored.dep.securityCRC != found.dep.securityCRC;
}

bool fioIsStill(const attrib_t& read, const attrib_t& now) {
    // A mark of 0 proves nothing, so the answer is no. justChanged is set on both sides before
    // they are compared, which makes a difference in that bit alone count as none.
    return read.dep.changeMark != 0 &&
           (read.dep.changeMark | justChanged) == (now.dep.changeMark | justChanged);
}

// `found` is a copy, because fioCmpAttribs may write into it. Another management class is enough
// for a yes, and so is every result other than equal, aclIncompat included.
bool fioIsNewerOrChanged(const attrib_t& stored, attrib_t found) {
    return stored.mcNum != found.mcNum || fioCmpAttribs(stored, found) != AttribChange::equal;
}

bool fioIsNewer(const attrib_t& found, const dsDate& date) {
    const std::optional<dsDate> written = fioGetAttribDate(found, AttribTime::lastWrite, false);
    // Without a date the object is not newer, and neither is one written at exactly `date`.
    return written && *written > date;
}

}  // namespace zar
