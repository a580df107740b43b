// Folders whose all comes out of a backup while one of these stands, such as a database's: their rights come,
// too, and notes tell afterwards which files did.
#pragma once

#include <sys/stat.h>

#include <compare>
#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "platform/types.h"

namespace zar {

class ReplacedFolders : NoCopy {
public:
    struct Folder {
        std::string path;
        std::uint64_t number;  // that it had when all that was in it went aside
        bool isNew;            // the restore has made it
    };
    ReplacedFolders(const std::vector<Folder>& folders, const std::string& notes);
    ~ReplacedFolders();

    // Only root may enter them until they are opened, with what is in them on the disk. Then they have the
    // rights that they had, or have got from the backup. Answers 0 or a Win32 code.
    void close();
    DWORD open();

    static bool contain(HANDLE folder);
    static bool haveMade(HANDLE folder);  // nobody had it before
    // While one stands, a closed folder has its rights, and may get others.
    class WithRights : NoCopy {
    public:
        explicit WithRights(HANDLE folder) : folder_(folder), isClosed_(change(folder, Door::open)) {}
        ~WithRights() {
            if (isClosed_) change(folder_, Door::closed);
        }

    private:
        const HANDLE folder_;
        const bool isClosed_;
    };
    // A restored file, which is about to take its place.
    static void comes(HANDLE file);

private:
    enum class Door { open, closed };
    static bool change(HANDLE folder, Door door);  // false for other folders
};

// What such notes tell. A file is known by its number and its birth, which nobody can give to another one.
class NotedFiles {
public:
    struct Note {
        std::uint64_t number;
        std::int64_t birth;  // nanoseconds since 1970, 0 where the disk has none
        friend auto operator<=>(const Note&, const Note&) = default;
    };
    static constexpr unsigned facts = STATX_BASIC_STATS | STATX_BTIME;
    static Note noteOf(const struct statx& file);

    explicit NotedFiles(const std::string& notes);
    DWORD error() const { return error_; }       // there may be some that can't be read now
    bool areThere() const { return areThere_; }  // an older program has made none
    bool contain(const struct statx& file) const { return files_.contains(noteOf(file)); }

private:
    DWORD error_ = 0;
    bool areThere_ = true;
    std::set<Note> files_;
};

}  // namespace zar
