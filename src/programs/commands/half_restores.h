// Restores that have begun and not come to their end: some files are as they were then, and others as before,
// or missing. Each is written down from its first file on. With those that the server sends by itself it can
// go on; the others, and copies of a version that this machine keeps, are typed once more by who goes on.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "base/rc.h"
#include "platform/files/debts.h"

namespace zar {

class CDataContainer;
class Client;
class Console;
struct CommandLine;

// From a store, while it runs.
class HalfRestore {
public:
    enum class By : bool { line, server };  // who goes on with it
    struct Source {
        std::string path, place;  // of all that comes back, and where to
    };
    // `typed`: see typedForLater. `destination` is for people, and may be empty.
    void begin(const std::string& typed, std::span<const Source> sources, const std::string& destination,
               By by);
    void end(Rc result, Console& console);
    const std::string& text() const { return text_; }

private:
    std::string text_;
    Debt debt_;
};

// Where all of them bring something, also those on their way, as "C:\\docs\\".
std::vector<std::u16string> placesOfBegunRestores();

// --- Copies of a version ---

// What it takes to go on with one: the words of its line, from whatever folder it was typed, without what
// makes a volume go back at once: people may have worked there since.
std::string toGoOn(const CommandLine& line, const CDataContainer& version,
                   const std::vector<std::string>& sources, const std::u16string& destination);
// For people, out of that.
std::string notComplete(const std::string& again);
// Whatever state of the same came back whole there, nobody wants the rest of an earlier one.
void endCopiesOf(const std::string& again);

// --- All but those that the server goes on with, one after the other. False when there are none. ---

bool tellOfHalfRestores(Console& console);
bool goOnWithHalfRestores(Client& client, Console& console, FirstFailure& failure);
bool giveUpHalfRestores(Console& console);

}  // namespace zar
