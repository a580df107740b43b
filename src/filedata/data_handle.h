// An object while its stream is read or written: what all of its mechanisms work on, and
// what they leave for each other. HlOpen makes it ready, HlClose finishes a restored object.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/files.h"
#include "base/rc.h"
#include "base/win32_rc.h"
#include "filedata/blocks/sparse_ranges.h"
#include "filedata/codes.h"
#include "filedata/file_data.h"
#include "filedata/fs_types.h"
#include "filedata/restore_run.h"
#include "object/attributes.h"
#include "object/file_spec.h"
#include "settings/current_options.h"

namespace zar {

struct DataHandle {
    fileSpec_t spec;
    std::u16string name;
    std::u16string openName;  // the same by way of its folder, which `spec` holds open
    FolderPtr above;          // that a restored one lies in
    // A restored file until it is whole: it has no name yet, or another one in its directory.
    bool unnamed = false;
    std::u16string besideIt;
    OpenMode mode = OpenMode::read;
    attrib_t attrib;
    Options options;
    FsType fsType;
    RestoreRun* run = nullptr;

    bool isRoot = false;         // the top of a file space
    bool streamFormat = false;   // the object travels as one BackupRead block
    bool keepsSecurity = false;  // the file system has descriptors

    // The object. Open from the start for reading; for writing from create() on.
    FileHandle file;

    // Reading: it is no longer what was announced.
    bool changed = false;
    std::vector<std::uint8_t> content;  // of a small file, as announced; else empty
    std::uint32_t checksum = 0;         // crc32c of the file's data so far
    FileDataWatch watch;                // may be empty

    // Writing: what blocks said before the object was made. Empty: nothing was said.
    std::vector<std::uint8_t> security;  // a whole descriptor
    std::vector<std::uint8_t> reparseData;
    std::vector<std::uint8_t> clusterAttributes;
    std::vector<std::u16string> hardLinkNames;  // the object's own first, as it was when backed up
    std::vector<SparseRange> ranges;
    bool sparse = false;
    bool copiesFile = false;               // the data come out of another file, see FileBackupCopy
    bool stoodBefore = false;              // something of this name was there, before this restore
    bool withoutSpecialRights = false;     // it gets no capabilities
    bool stands = false;                   // complete, under its name
    bool noted = false;                    // as one that does
    std::unique_ptr<FileDataMaker> maker;  // null: the stream has the data as they are

    bool reading() const { return mode == OpenMode::read || mode == OpenMode::readStatic; }
    // Read as the file system keeps it (encrypted_files.h), its streams included.
    bool rawEncrypted() const {
        return reading() && !streamFormat && !isDirectory() && fioAttribIsEncrypted(attrib) &&
               !spec.extras->dataSourceInUse;
    }
    bool isDirectory() const { return objectType::isDirectory(attrib.type); }
    bool isFile() const { return objectType::isFile(attrib.type) || objectType::isForeignLink(attrib.type); }
    bool has(std::uint32_t fileAttribute) const { return attrib.dep.dwFileAttributes & fileAttribute; }
    SnapshotErrors snapshotErrors() const {
        return spec.volAliasInUse && !spec.bSnapshotRoot ? SnapshotErrors::yes : SnapshotErrors::no;
    }

    // The backup tells who may do what with the restored object.
    bool getsSecurity() const { return keepsSecurity && attrib.dep.dwSecDescSize != 0; }
    // What is there is to be as in the backup.
    bool isForced() const { return mode == OpenMode::writeForced || mode == OpenMode::writeInUse; }

    DataHandle() = default;
    ~DataHandle();  // a file that was not finished goes
    DataHandle(const DataHandle&) = delete;
    DataHandle& operator=(const DataHandle&) = delete;

    // Opens the object as it is at this moment. One without a name gets another one first.
    const std::u16string& nameNow();

    // Makes the restored file, empty, or opens the directory. Does nothing the second time.
    Rc create();
    // The same for a file that somebody else makes. `make` gets its name.
    Rc createBy(const std::function<Rc(const std::u16string& name)>& make);
    // Closes the object. A file that is whole takes the place of the one that was there.
    Rc close();

private:
    DWORD accessToWrite() const;
    Rc make();
    Rc createHidden(std::uint32_t access);
    Rc takeName();
    void keepOldSecurity();
};

// For reading the object is open afterwards; for writing nothing happened to it yet.
Rc HlOpen(const fileSpec_t& spec, const attrib_t& attrib, OpenMode mode, RestoreRun* run,
          std::unique_ptr<DataHandle>& object);

// For what stands beside its place until it is whole, see platform/files/unfinished_files.h.
std::u16string freeNameBeside(std::u16string_view name);
// Its place is in use: it takes it when the engine starts next. 0, or a Win32 code.
DWORD moveAtRestart(const std::u16string& beside, const std::u16string& name);

// Gives a restored object what belongs to it besides its data. Answers the first failure;
// no step keeps the others from being tried.
Rc HlClose(DataHandle& object);

}  // namespace zar
