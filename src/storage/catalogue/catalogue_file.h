// The file below the catalogue's SQLite. Each of its pages ends in a checksum: a page that was
// damaged is an error where it is read, and never an answer.
//
// A catalogue can also be read where nothing can be written, from a full disk or one that is
// mounted read-only: without a lock file and without a log of its own. What a writer that was
// killed has left in the log counts all the same.
//
// Names are taken as they are, for they lie in a folder that is open: SQLite would look for its path, and
// find whatever has that by then.
#pragma once

namespace zar::catalogueFile {

// The last bytes of each page, kept free for us. A file that was made without them has no
// checksums until it is rewritten.
inline constexpr int reservedBytes = 4;

// For sqlite3_file_control, with a bool: whether the file has checksums.
inline constexpr int hasChecks = 0x5A41;

// Names for sqlite3_open_v2.
const char* forAll();
// The connection must be in exclusive locking mode before it reads.
const char* onlyToRead();

}  // namespace zar::catalogueFile
