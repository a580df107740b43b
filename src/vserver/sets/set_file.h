// A backup set on its way from the server into a file.
//
//     BackupSetFile set;
//     if (std::string why = set.refusal(path); !why.empty()) return tell(why);
//     if (Rc rc = set.begin(path); rc.failed()) return rc;
//     if (Rc rc = set.takeAll(session, wanted); rc.failed()) return rc;
//     rc = set.commit();                    // without it nothing stays
//
// Until then it lies beside, in files that end in ".unfinished". Those of a killed run go with the next set
// that is made there; has the run begun to put them in place, it is ended.
//     for (const std::string& line : set.describe()) say(line);
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/secret.h"
#include "base/text/ds_date.h"
#include "object/file_spec.h"
#include "verbs/restore_queries.h"
#include "wire/header.h"

namespace zar {

class SessionObject;
namespace verb {
struct ObjectInsNorm;
}

// Whether a set begins in this file.
bool isBackupSet(std::u16string_view path);

// Where a set that began in `first` goes on: its volumes are numbered from 1.
std::u16string volumeOfSet(std::u16string_view first, std::size_t number);

class BackupSetFile {
public:
    BackupSetFile() = default;
    ~BackupSetFile();
    BackupSetFile(const BackupSetFile&) = delete;
    BackupSetFile& operator=(const BackupSetFile&) = delete;

    // What a killed run has left of a set in this place. rc::fileInUse while somebody makes one.
    static Rc settle(std::u16string_view path);
    // Why no set can stand there: a set takes the place of an older one, and of nothing else.
    static std::string refusal(std::u16string_view path);
    static constexpr std::size_t mostVolumes = 255;  // who reads them asks for each by a number of one byte
    // For its owner alone: nothing protects what is in it. Where no file may be larger than
    // `volumeSize`, it goes on in others beside it; rc::limitReached when they would be too many.
    Rc begin(std::u16string_view path, std::uint64_t volumeSize = 0);

    // What is below these names, all as it was at one moment. Another node's only for who
    // administers the server.
    Rc takeAll(SessionObject& session, std::span<const fileSpec_t> wanted, std::u16string_view node = {});
    // What the server sends for one request. A set begins with file spaces, then directories.
    Rc add(SessionObject& session, ObjectSetRestoreRequest request);
    // One verb of that.
    Rc put(const VerbView& verb);
    Rc commit();
    // The file behind its last one; rc::alreadyExists is about it.
    std::u16string nextVolume() const { return volumeOfSet(path_, volumes_.size() + 1); }

    std::vector<fileSpec_t> images = {};  // of volumes, which takeAll() takes as well
    // takeAll() takes how the machine's disks were laid out as well, as files in "C:\velk.sys\ASR".
    bool withDisks = false;
    std::function<Rc()> written = {};  // now and then; a failure ends the work
    // How a server keeps keys of its own in the set. Without it what has such a key stays out.
    std::function<Rc(const Secret& key, std::vector<std::uint8_t>& kept)> keepKey = {};

    std::uint64_t files() const { return files_; }
    // Whether takeAll() found files, or an empty folder, for the one of its names that has this index.
    bool hasAnyOf(std::size_t wanted) const { return hasAnyOf_.at(wanted); }
    std::uint64_t bytes() const { return bytes_; }
    bool isWhole() const { return damaged_ + leftOut_ == 0; }
    // What it holds, then what it lacks.
    std::vector<std::string> describe() const;

private:
    Rc writeProtected(ByteView bytes, std::uint32_t code);
    Rc write(ByteView bytes);
    Rc flush();
    Rc beginVolume();
    // As the set calls it; null for one that has no files there.
    const std::vector<std::uint8_t>* driveOf(const verb::ObjectInsNorm& object) const;

    std::vector<FileHandle> volumes_;
    std::map<std::u16string, std::vector<std::uint8_t>, std::less<>> drives_;
    std::u16string path_;
    bool isPlaced_ = false;                    // some of it: the rest must follow
    std::uint64_t volumeSize_ = 0, room_ = 0;  // in the last one
    std::size_t older_ = 0;                    // volumes of the set that was there
    std::size_t marked_ = 0;                   // the last of those that go
    std::vector<std::uint8_t> waiting_;
    dsDate moment_;
    std::uint64_t entries_ = 0, files_ = 0, bytes_ = 0;
    std::uint64_t damaged_ = 0;     // at the server
    std::uint64_t leftOut_ = 0;     // enciphered with keys that the server keeps
    std::uint64_t enciphered_ = 0;  // with a key that people know
    std::vector<bool> hasAnyOf_;
    std::unordered_set<std::uint64_t> taken_;  // of several names, which may have objects in common
    std::uint64_t again_ = 0;                  // files that were in it already
    std::u16string folder_;                    // that is asked for, until it has come
    bool staysOut_ = false;                    // the object at hand
};

}  // namespace zar
