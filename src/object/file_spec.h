// fileSpec_t names one object of the client: a file, a directory, a system
// object or a whole file space, as client and server both see it. The name has
// three parts: the file space, the path inside it and the object's own name.
//
// The record is a value that owns what it holds. Lists keep millions of them:
// names are shared texts, and what holds for the whole file space or for few
// objects only stands in two blocks that copies share, so a copy costs some
// counts. Fields without a setter below are set and read as they are; a field
// that a component carries along gets its name here. A record belongs to one
// thread at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/copy_on_write.h"
#include "base/secret.h"
#include "base/text/shared_text.h"

namespace zar {

class Folder;            // an open one, src/platform/files/
struct ClientCorrEntry;  // a file space in the correlation table, src/filespace/

// The two states between which a snapshot-difference backup asks for changes.
struct SnapDiffSession {
    std::u16string baseSnapName;
    std::u16string newSnapName;
    std::uint64_t baseSnapTime = 0;
    std::uint64_t newSnapTime = 0;
    bool baseRun = false;      // everything is sent, a new base comes into being
    bool newSnapMade = false;  // by this run, which removes it again
    std::u16string volumeName;
    std::u16string filerName;
    std::u16string filerUser;
    std::u16string svmName;
    std::u16string svmFilerName;
};

// A name in a distributed file system: its root, or a link below one.
enum class DfsForm : std::uint8_t { none = 0, root = 1, link = 2 };

// What is known of the file space that the object lies in.
struct FileSpaceFacts {
    char16_t dirDelimiter = u'\\';
    char16_t fsDelimiter = u'\\';  // between server and file space
    char16_t escapeCharacter = 0;  // makes a delimiter in `hl` an ordinary character

    std::u16string serverName;
    std::u16string targetService;
    std::uint64_t connection = 0;
    std::uint16_t tsaType = 9;

    std::uint32_t nameType = 0;  // 7 root processing, 8 dotted names
    std::uint32_t srvNameType = 0;
    bool isUncFs = false;
    bool useDriveLetter = false;  // names begin with "X:" in place of `fs`
    bool useVolumeName = false;   // names begin with the volume and ':'
    DfsForm dfsForm = DfsForm::none;

    std::uint32_t fsBasicType = 65535;  // a code of attrib_t::fs, 65535 unknown
    std::u16string fsType;              // as the server knows it
    std::u16string serverFsName;        // its name at the server, where that is not `fs`
    std::u16string origFsName;          // as it was when the request was made
    std::uint8_t fsCSType = 0;          // 1: the server keeps its names as Unicode
    bool bIsFSCaseSensitive = false;
    bool bIsMacHfsFS = false;
    std::u16string macHfsFsName;
    bool vmFileSystem = false;  // the virtual file system of a VM backup
    std::shared_ptr<ClientCorrEntry> corrEntry;

    SharedText volAlias;  // stands in for the file space while a snapshot is read
    std::uint32_t volAliasId = 0;
    std::u16string fsetSnapRootDiffHl;  // the part of `hl` that is the snapshot root's path

    SnapDiffSession snapDiff;
};

// What few objects have.
struct ObjectExtras {
    std::u16string altHl, altLl;  // a second name, see fmSwapAltNames

    std::u16string dataSourceFile;  // sent in place of the object's own data while in use
    std::uint64_t dataSourceSize = 0;
    bool dataSourceInUse = false;
    std::u16string efsTempFile;    // the object's raw encrypted data
    std::uint64_t rawEfsSize = 0;  // not 0: there is such data

    Secret encrKeyPassword;

    std::vector<std::u16string> hardLinkNames;

    std::u16string fsetSnapRootLocHl, fsetSnapRootSrvHl;  // `hl` below a fileset snapshot root
};

// Bits of a file specification's `objType`: parts of the system's state that are objects by themselves.
inline constexpr std::uint32_t systemObjectBits = 0x27FBE0;

struct fileSpec_t {
    SharedText fs;  // file space, for example \\host\c$
    SharedText hl;  // path inside it, begins with a delimiter
    SharedText ll;  // own name, begins with a delimiter

    std::uint32_t fsID = 0;     // the server's number of the file space
    std::uint32_t objType = 0;  // system object type bits

    SharedText volume;         // without a ':' at its end
    char16_t driveLetter = 0;  // upper case, 0 none

    // While the alias stands in `fs`, these keep what stood there.
    bool volAliasInUse = false;
    char16_t realDriveLetter = 0;
    SharedText realFs;
    SharedText realVolume;

    bool systemObject = false;
    bool fileListEntry = false;
    bool groupLeader = false;
    bool bSnapshotRoot = false;
    bool bIsVorrelFilesetSnapRoot = false;
    bool realFSInHl = false;        // the real file space travels inside the path
    bool keepExcludedDirs = false;  // EXCLUDE.DIR leaves directories in the lists, undecided

    // The folder that `hl` names, or the one above it, or the object itself, held open. It counts as long as
    // the names mean it, see filedata/open_names.h.
    std::shared_ptr<const Folder> folder;

    CopyOnWrite<FileSpaceFacts> space;
    CopyOnWrite<ObjectExtras> extras;
};

fileSpec_t fmNewFileSpec(std::u16string_view fs, std::u16string_view hl, std::u16string_view ll);
fileSpec_t fmNewFileSpec(std::string_view fs, std::string_view hl, std::string_view ll);  // UTF-8

// A copy that goes on with the name of another record.
fileSpec_t fmFileSpecDup(const fileSpec_t& spec, const fileSpec_t& nameFrom);

// Writes the record to the trace.
void fmPrintFileSpec(const fileSpec_t& spec);

// Setters that do more than store.
void fmSetVolume(fileSpec_t& spec, std::u16string_view volume);          // drops a ':' at the end
void fmSetRealVolume(fileSpec_t& spec, std::u16string_view volume);      // likewise
void fmSetServerName(fileSpec_t& spec, std::u16string_view name);        // drops a leading '/'
void fmSetTargetService(fileSpec_t& spec, std::u16string_view service);  // likewise
void fmSetDriveLetter(fileSpec_t& spec, char16_t letter);                // makes it upper case, 0 none
void fmSetRealDriveLetter(fileSpec_t& spec, char16_t letter);            // likewise

// True for the top of a file space: path and name have at most one character each.
bool fmIsRootName(const fileSpec_t& spec);

}  // namespace zar
