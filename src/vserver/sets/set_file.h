// A backup set on its way from the server into a file.
//
//     BackupSetFile set;
//     if (Rc rc = set.begin(path); rc.failed()) return rc;
//     rc = set.add(session, {.spec = spec, .objType = ObjType::filespace});   // first
//     ...                                                                    // directories, files
//     return set.commit();
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/ds_date.h"
#include "base/file_replacement.h"
#include "base/rc.h"
#include "session/session.h"
#include "verbs/restore_queries.h"
#include "wire/header.h"

namespace zar {

// Whether a set begins in this file.
bool isBackupSet(std::u16string_view path);

class BackupSetFile {
public:
    // For its owner alone: nothing protects what is in it.
    Rc begin(std::u16string_view path);
    // What the server sends for the request. All are of the moment of the first one.
    Rc add(SessionObject& session, ObjectSetRestoreRequest request);
    // Without it nothing stays.
    Rc commit();

    std::uint64_t files() const { return files_; }
    std::uint64_t damaged() const { return damaged_; }  // at the server: they are not in the set
    std::uint64_t leftOut() const { return leftOut_; }  // enciphered with keys that the server keeps
    std::uint64_t bytes() const { return bytes_; }

private:
    Rc put(const VerbView& verb);
    Rc write(ByteView bytes);

    FileReplacement file_;
    std::vector<std::uint8_t> waiting_;
    dsDate moment_;
    std::uint64_t files_ = 0, damaged_ = 0, leftOut_ = 0, bytes_ = 0;
    bool staysOut_ = false;  // the object at hand
};

}  // namespace zar
