// What a fileSpec_t is called: the name that opens the object, the one that
// people see, its volume; and the edits that names go through.
//
// Snapshots: the volume alias, a snapshot, can stand in the place of the file space.
// The plain names then lead into the snapshot, the "Real" ones still to the object itself.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "object/file_spec.h"

namespace zar {

// --- Names ---

std::u16string fmGetFullName(const fileSpec_t& spec);        // opens the object
std::u16string fmGetPathName(const fileSpec_t& spec);        // opens its directory
std::u16string fmGetUncName(const fileSpec_t& spec);         // with the server in front
std::u16string fmGetServerFormName(const fileSpec_t& spec);  // "{\\host\c$}\dir\name"

std::u16string fmGetRealFullName(const fileSpec_t& spec);
std::u16string fmGetRealPathName(const fileSpec_t& spec);
const SharedText& fmGetRealFsName(const fileSpec_t& spec);

// "C:", "C:\mnt\data" for a volume mounted there, or the file space where no drive leads to it.
std::u16string fmGetRealVolume(const fileSpec_t& spec);
inline std::u16string psFileSpecDriveName(const fileSpec_t& spec) {
    return fmGetRealVolume(spec);
}

// --- Edits ---

enum class NamePart : std::uint8_t { fs = 0, hl = 1, ll = 2, altHl = 5, altLl = 6, serverInFs = 7 };
// serverInFs puts the server in front of the file space and ignores the text.
void fmAppendToName(fileSpec_t& spec, std::u16string_view text, NamePart part);

// The last component of the path becomes the name.
void fmSplitLastComponent(fileSpec_t& spec);

void fmSwapAltNames(fileSpec_t& spec);

// Leaves letters alone that would not come back from upper case.
void fmUpperCaseNames(fileSpec_t& spec);

// ".a.b.c" becomes ".c.b.a"; a single backslash keeps the dot behind it in its component.
std::u16string fmReverseDottedName(std::u16string_view name);

// Delimiters with the escape character in front count as letters; a doubled
// escape character escapes nothing.
bool fmIsUnescapedDelimiter(std::u16string_view text, std::size_t at, char16_t delimiter, char16_t escape);
std::size_t fmCountDelimiters(std::u16string_view text, char16_t delimiter, char16_t escape);
// Counts from 1; 0 gives the first delimiter, escaped or not.
std::optional<std::size_t> fmFindNthDelimiter(std::u16string_view text, std::size_t n, char16_t delimiter,
                                              char16_t escape);

// --- Volumes ---

// What the name of a file space says about it (psParseLocalFS in src/system/).
struct fmFsNameRec {
    std::u16string volume;
    std::u16string serverName;
    std::u16string targetService;
    std::uint64_t connection = 0;
    std::uint16_t tsaType = 9;
    std::uint32_t nameType = 0;
    char16_t driveLetter = 0;
    bool isUncFs = false;
    bool useDriveLetter = false;
    bool useVolumeName = false;
    DfsForm dfsForm = DfsForm::none;
};

// True for a record whose volume is still to be found out from its file space.
bool fmNeedsVolume(const fileSpec_t& spec);
// Takes over what was found. A node that acts for another keeps the file space as it is.
enum class FsName : std::uint8_t { replace, keep };
void fmApplyFsNameRec(fileSpec_t& spec, std::u16string_view fs, const fmFsNameRec& record, FsName name);

// Exchanges the file space and its volume alias. fmSetSpecUseVolAlias in src/system/ is
// the way to ask for one of them; it finds out the record's volume first.
void fmSwapVolAlias(fileSpec_t& spec);

// --- Fileset snapshots of the cluster file system ---
// The server knows an object by its path in the file system, the snapshot by the
// part of it below the fileset.

// The path of the snapshot's root tells whether it belongs to a fileset above the object.
void fmSetIsVorrelFilesetSnapRoot(fileSpec_t& spec, std::u16string_view snapshotRootHl);
void fmSetFsetSnapRootLocAndSrvHl(fileSpec_t& spec);
void fmUseFsetSnapRootLocHl(fileSpec_t& spec);
void fmUseFsetSnapRootSrvHl(fileSpec_t& spec);

}  // namespace zar
