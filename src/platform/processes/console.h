// The console: control events, keys, passwords. Signals become events on a thread of
// their own, where a handler may write logs and take locks.
#pragma once

#include <cstdio>
#include <optional>
#include <string>

#include "platform/types.h"

inline constexpr DWORD CTRL_C_EVENT = 0;         // SIGINT
inline constexpr DWORD CTRL_BREAK_EVENT = 1;     // SIGQUIT
inline constexpr DWORD CTRL_CLOSE_EVENT = 2;     // SIGHUP
inline constexpr DWORD CTRL_LOGOFF_EVENT = 5;    // nothing here raises it
inline constexpr DWORD CTRL_SHUTDOWN_EVENT = 6;  // SIGTERM

// Answers whether the event is dealt with; if no handler does, the process ends.
using PHANDLER_ROUTINE = BOOL (*)(DWORD event);

// The last one added is asked first. Taking the last one away gives the signals back.
// A signal that the process was started to ignore stays ignored.
BOOL SetConsoleCtrlHandler(PHANDLER_ROUTINE handler, BOOL add);
BOOL GenerateConsoleCtrlEvent(DWORD event, DWORD group);

BOOL SetConsoleTitleW(const WCHAR* title);  // nothing without a terminal

namespace zar {

// What a program inherits can be odd. Without standard streams it would write its messages into a file that
// it opens later; a write beyond 'ulimit -f' would end it, and fails now like any other; and where the umask
// leaves everything open, others could change what it makes. Called first.
void beginInOrder();

// For work that goes on when whoever reads its output has seen enough, as with "| head".
void outliveReaders();

bool hasConsole();       // the process has a terminal of its own
bool inputIsTerminal();  // standard input is one
bool outputIsTerminal();
bool outputTakesCodes();  // a terminal that obeys control codes; a dumb one shows them
unsigned outputWidth();   // columns of the terminal's window, as it is now

struct ScreenSize {
    int columns = 0, rows = 0;
};
// Of the terminal that standard output is; nothing when it is none.
std::optional<ScreenSize> screenSize();

// Keys that are no characters.
enum class EditKey : char32_t { left = 0x110000, right, insert, erase };

// Keys one by one, without echo and with Ctrl-C as a key, while the object lives.
class KeyInput : NoCopy {
public:
    KeyInput();
    ~KeyInput();

    // Waits for a character; 0 is a key that is none. Nothing at the end of input, and
    // at once when standard input is no terminal.
    std::optional<char32_t> next();
    std::optional<char32_t> nextIfPressed();
    // The same for who edits a line: an EditKey comes as its number.
    std::optional<char32_t> nextOrEditKey();

    // For who ends the process while another thread waits for a key, or is about to: the terminal is
    // as it was, and stays so.
    static void giveTerminalBack();
    // For who ends it in order: whoever waits for a key gets none, and nobody does later.
    static void endInput();

private:
    bool waiting() const;
    std::optional<unsigned char> byte();

    bool isTerminal_ = false;
    std::optional<unsigned char> ahead_;  // read, and not of the last letter
};

// What was printed may still be on its way, and the disk behind it full. Sends the rest. Empty when all has
// arrived or nobody reads it any more, else why not: "No space left on device". A stream tells of each
// failure once.
std::string lossOf(std::FILE* stream);

}  // namespace zar
