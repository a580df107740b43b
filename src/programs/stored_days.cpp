/*
 * Tells what a moment means for stored folders, whether their last backup has ended, and which
 * archives are still open. The constructor turns the moment into the server's time once. The
 * questions then go through historyOf, which fetches the runs of a file space at its first use and
 * keeps them, and through pathOf, which makes the path that the history is searched for.
 */
#include "programs/stored_days.h"

#include "base/text/dates.h"
#include "base/text/display_names.h"
#include "platform/text/text.h"
#include "programs/shown_names.h"
#include "session/conversation/server_clock.h"
#include "session/session.h"

namespace zar {
namespace {

// With a pattern the path ends at the folder before it: `\docs\*` becomes `\docs`, and `\*`
// becomes empty. A name of one character adds nothing.
std::u16string pathOf(const fileSpec_t& place) {
    const std::u16string name = place.ll.str();
    std::u16string path = place.hl.str();
    if (name.size() > 1) path += name;
    const std::size_t pattern = path.find_first_of(u"*?");
    if (pattern == path.npos) return path;
    const std::size_t end = path.rfind(u'\\', pattern);
    return end == path.npos ? std::u16string() : path.substr(0, end);
}

}  // namespace

StoredDays::StoredDays(SessionObject& session, std::u16string_view node, const std::optional<dsDate>& typed)
    : session_(session), node_(node) {
    const SessionLock lock(session_);
    if (typed) typed_ = ServerClock(session_).toTheirs(*typed);
}

const RunHistory& StoredDays::historyOf(std::uint32_t fileSpace) {
    // The entry is made before the server is asked, so a query that failed is not repeated for
    // that file space either. References into a std::map stay valid when later file spaces are
    // added.
    const auto [known, isNew] = histories_.try_emplace(fileSpace);
    const SessionLock lock(session_);
    // Without an answer a day means itself.
    if (isNew && fileSpace != 0) (void)known->second.ask(session_, fileSpace, node_, typed_);
    return known->second;
}

RunHistory::Day StoredDays::of(const fileSpec_t& place) {
    return historyOf(place.fsID).dayOf(pathOf(place), typed_);
}

std::string StoredDays::openRunText(const fileSpec_t& place, const std::string& folder) {
    const NotedRun* const open = historyOf(place.fsID).openOne(pathOf(place));
    if (!open) return {};
    // Taken after historyOf, which has locked the session for itself and let it go again. The time
    // goes back to this machine's clock for the reader.
    const SessionLock lock(session_);
    return "The last backup of " + folder + " has not ended: it began at " +
           dateToString(ServerClock(session_).toOurs(open->before)) + ".";
}

std::string StoredDays::imageText(const fileSpec_t& place) {
    if (!historyOf(place.fsID).needsImage(pathOf(place), typed_)) return {};
    return "Of " + shownPath({place.fs.str(), pathOf(place), {}}) +
           " only what changed after an image of its volume was backed up as files. The rest is in that "
           "image: 'zarc query image' names it, and 'zarc restore image' with -incremental brings both.";
}

std::vector<std::u16string> StoredDays::openArchives(std::u16string_view description,
                                                     const fileSpec_t& place) {
    return historyOf(place.fsID).openArchives(description, pathOf(place));
}

std::string openArchiveText(std::u16string_view description) {
    return "The archive \"" + withoutControls(toUtf8(description)) +
           "\" is not complete: it was cut off, or is still being made.";
}

std::string firstRunText(const fileSpec_t& place) {
    return "The first backup of " + shownPath({place.fs.str(), pathOf(place), {}}) +
           " had not ended then: only a part of it is stored, and more may be missing.";
}

}  // namespace zar
