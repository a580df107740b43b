// An object of the client as its backup data stream (backup_stream.h): out of the
// object for a backup, back into it for a restore.
//
//     fioHandlePtr file;                                        fioHandlePtr file;
//     rc = fioOpen(spec, &attrib, OpenMode::read, file);        rc = fioOpen(spec, &attrib, OpenMode::write,
//     file, &run); while ((rc = fioRead(*file, room, count)).ok())           for each piece that arrives, of
//     any size
//         send(room.first(count));                                  rc = fioWrite(*file, piece);
//     rc = fioClose(file);                                      rc = fioClose(file);
//
// The stream of an object that changes while it is read stays whole: every block has
// the size that its header announced. fioChangedWhileRead tells that it happened.
//
// A restored object gets its times, attributes, protection and links from fioClose,
// and only after everything before went well. A file has its name from then on: until it is
// whole, and when it never is, the file that was there before stays as it was. Only in a
// directory that takes no new files it is written over. A handle belongs to one thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/bytes.h"
#include "filedata/backup_stream.h"
#include "filedata/codes.h"
#include "filedata/file_data.h"
#include "filedata/restore_run.h"
#include "object/attributes.h"
#include "object/file_spec.h"

namespace zar {

class fioHandle;
struct fioHandleClose {
    void operator()(fioHandle* handle) const;
};
using fioHandlePtr = std::unique_ptr<fioHandle, fioHandleClose>;

// Without attributes they are read for a backup, and a restore takes the object for a
// file. Missing directories are made. The object is in use: rc::fileInUse.
//
// With a handle that is open already, the data part of its stream follows next. The
// restore calls this where the sender put its marker; nothing breaks when it does not.
Rc fioOpen(const fileSpec_t& spec, const attrib_t* attrib, OpenMode mode, fioHandlePtr& handle,
           RestoreRun* run = nullptr);
Rc fioResetHandleMarkers(fioHandle& handle);

// The next bytes; rc::finished without any when the stream is complete. Room for fewer
// than 9 bytes gets none.
Rc fioRead(fioHandle& handle, std::span<std::uint8_t> room, std::size_t& count,
           sendMarkerState* marker = nullptr);

// Takes all of the bytes or fails.
Rc fioWrite(fioHandle& handle, ByteView bytes);

// All of one stream into another. The kernel copies the data of a file, so that both share it where the
// disk can; `copied` hears of them meanwhile, and a failure of it ends the copy. With the test flag
// ORIGFASTRESTORE they go through the stream as well.
Rc FileBackupCopy(fioHandle& source, fioHandle& target, const FileCopyNews& copied);

// The stream of a read handle begins again.
Rc fioRewind(fioHandle& handle);

// Ends the handle whatever it answers: a failure of fioWrite again, rc::writeFailed for a
// restore whose stream is not whole, rc::replacedAtRestart after OpenMode::writeInUse when
// the old object can't go before the engine starts next. `stands`: a restored object has its
// data and its name, even if the result tells that something about it could not be set.
Rc fioClose(fioHandlePtr& handle, bool* stands = nullptr);

// The object was written to since the attributes were read that it was opened with.
bool fioChangedWhileRead(const fioHandle& handle);
// It did, but only behind what was read: a log. Reads the file once more.
bool fioOnlyGrew(const fioHandle& handle);
// The attributes that it was opened with are of this very file, and not of another one that had its name.
bool fioIsWhatWasSeen(const fioHandle& handle);
bool fioOpenedWhatWasSeen(const fioHandle& handle);  // costs less than a look at what it is now

// --- The data of a file by itself ---

void fioWatchFileData(fioHandle& handle, FileDataWatch watch);

// Fills the room with its first bytes, wherever its stream stands. False when it has fewer, or none to read.
bool fioPeek(const fioHandle& handle, std::span<std::uint8_t> room);

// The object is one that is restored.
void fioMakeFileData(fioHandle& handle, std::unique_ptr<FileDataMaker> maker);

// Whether what has the name of a restored object, all of which has come, is the same already. Sizes and dates
// are not compared.
bool fioIsWhatStandsThere(fioHandle& handle);

// False when nothing has the name of a restored object with one of these ends: a quick look, before others.
bool fioMayStandBeside(const fioHandle& handle, std::initializer_list<std::u16string_view> ends);

// Whose it is and with which rights, as the stream of a restored object has said.
std::vector<std::uint8_t> fioSecurityOf(const fioHandle& handle);

// Ends the stream of a restored object before fioClose does. Its data can be read from `file`, and is gone
// with the handle unless that is closed.
Rc fioEndStream(fioHandle& handle, const FileHandle*& file);

// What is written from here on is `size` bytes of the file's data without any header.
Rc fioStartFileDataBlock(fioHandle& handle, std::uint64_t size);

}  // namespace zar
