// What people hear of restores that have not come to their end, and what it takes to go on with one.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "platform/current.h"
#include "restore/writing/begun_restores.h"

namespace zar {

class CDataContainer;
class Client;
class Console;
class SessionObject;
struct CommandLine;

struct SourceAndPlace {
    std::string path, place;  // of all that comes back, and where to
};
// `typed`: see typedForLater. `destination` is for people, and may be empty.
std::string toGoOn(const std::string& typed, std::span<const SourceAndPlace> sources,
                   const std::string& destination);
// With a copy of a version that this machine keeps: the words of its line, from whatever folder it was typed,
// without what makes a volume go back at once: people may have worked there since.
std::string toGoOn(const CommandLine& line, const CDataContainer& version,
                   const std::vector<std::string>& sources, const std::u16string& destination);
bool isOfVersion(const std::string& text, const CDataContainer& version);  // later ones get the same numbers

inline constexpr std::string_view damagedNoteText =
    "A restore was interrupted, and the note of it is damaged: nobody knows any more what it was to "
    "bring. Type the same restore again. 'zarc cancel restore' with the number that 'zarc query restore' "
    "shows forgets it.";

// Disks take turns at one place, and options change: why it can't go on with the backups that they lead to
// now. Empty when they are the same ones.
std::string otherStoreText(const std::string& text);

// "/home/anna to /tmp/old/"
std::string placesOf(const std::string& text);
// Where all of them bring something, also those on their way, as "C:\\docs\\"; empty for anywhere.
std::vector<std::u16string> placesOfBegunRestores();
void tellOfHalfRestores(Console& console);

// The oldest first. Of several of the same the last one brings all.
std::vector<LeftRestore> unendedRestores();
// While its line is carried out once more, the command asks for it.
using GoesOn = std::shared_ptr<BegunRestore>;
inline GoesOn restoreToGoOnWith() {
    const GoesOn* const present = current<GoesOn>();
    return present ? *present : nullptr;
}
// `typed`, by the server's clock. What goes on brings nothing that was stored after it had begun.
std::optional<dsDate> momentAtServer(SessionObject& session, const std::optional<dsDate>& typed);
// Before the first file changes.
void noteBegin(Console& console, BegunRestore& begun);
// Tells of what is left. One that has come whole brought all that earlier ones of the same had left.
void endRestore(Client& client, Console& console, BegunRestore& begun, Rc result);
// With earlier ones of the same.
void giveUpRestore(Client& client, const std::string& text);

}  // namespace zar
