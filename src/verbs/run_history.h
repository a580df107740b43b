// What the server has noted of the runs in a file space. A day means what there was before the backup that
// was on its way then, of which there would be a part. Only runs count that meet the folder in question: a
// long one of another folder holds nothing back. All dates are the server's.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "base/text/ds_date.h"

namespace zar {

class SessionObject;

// What a run is for: a folder ("\\home\\anna"; empty: the whole file space), of an archive with its
// description. The server compares names as they are: what lies below a folder begins with its name and a
// "\\".
std::string runName(std::u16string_view folder);
std::string archiveName(std::u16string_view description, std::u16string_view folder);
// What an image of the volume there lacked: all else is in that.
std::string runAfterImage(std::u16string_view folder);
// In place of the folder, for files of a list: they lie anywhere, and end no archive of a folder.
inline constexpr std::u16string_view listedFiles = u"\\*";

struct NotedRun {
    std::string name;  // empty: an earlier client's, which has not told it
    dsDate before;     // the last moment before it began
    dsDate ended;      // zero: it is on its way, or was cut off
};

class RunHistory {
public:
    // Of a file space, as far as a moment needs it; zero: now. Empty from a server that can't tell.
    Rc ask(SessionObject& session, std::uint32_t fsID, std::u16string_view node, const dsDate& moment);
    void add(NotedRun run) { runs_.push_back(std::move(run)); }

    struct Day {
        dsDate moment;        // that is meant; zero: now
        bool isPart = false;  // the first backup of something had not ended by then
    };
    Day dayOf(std::u16string_view folder, const dsDate& asked) const;
    // The last backup there that has begun and not ended; null when there is none.
    const NotedRun* openOne(std::u16string_view folder) const;
    // The same of what came after an image of the volume there, as far as `asked` means it; zero: now.
    const NotedRun* openAfterImage(std::u16string_view folder, const dsDate& taken,
                                   const dsDate& asked) const;
    // Backups of it have ended that took only what an image lacked, and none that took all.
    bool needsImage(std::u16string_view folder, const dsDate& asked) const;
    // The archives of something there that have not ended. The description may be a pattern; empty: any, or
    // anywhere.
    std::vector<std::u16string> openArchives(std::u16string_view description,
                                             std::u16string_view folder) const;

private:
    // When the last backup of all of it had ended by then that began after this one: what that found is
    // there, also while this one goes on, or was cut off. Zero: there is none.
    dsDate wholeSince(const NotedRun& run, std::string_view name, const dsDate& then) const;

    std::vector<NotedRun> runs_;
};

}  // namespace zar
