/*
 * Turns signals into console events, reads single keys from a terminal, and tells what the
 * standard streams are and whether output was lost. A signal goes from noteSignal through a pipe
 * to a watcher thread, which asks the handlers, newest first; the first handler added starts this
 * and the last one removed ends it. KeyInput puts the terminal into a mode for single keys and
 * shares the saved settings under terminalMutex. Its bytes pass from byte() to nextOrEditKey(),
 * which joins them into characters or edit keys.
 */
#include "platform/processes/console.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "platform/errors.h"
#include "platform/processes/threads.h"
#include "platform/text/unicode.h"

namespace zar {
namespace {

struct SignalEvent {
    int signal;
    DWORD event;
};
constexpr SignalEvent events[] = {{SIGINT, CTRL_C_EVENT},
                                  {SIGQUIT, CTRL_BREAK_EVENT},
                                  {SIGHUP, CTRL_CLOSE_EVENT},
                                  {SIGTERM, CTRL_SHUTDOWN_EVENT}};

// Where the signal handler writes what came; -1 while nobody watches.
std::atomic<int> signalPipe{-1};

// Runs inside whatever the signal interrupted, so it makes one async-signal-safe call and puts
// errno back for the code that may be about to read it.
void noteSignal(int signal) {
    const int error = errno;
    const auto byte = static_cast<unsigned char>(signal);
    if (write(signalPipe, &byte, 1) != 1) {
        // The pipe is full of signals: one more tells nothing new.
    }
    errno = error;
}

class ConsoleEvents {
public:
    // A handler added twice is held twice and has to be removed twice.
    bool add(PHANDLER_ROUTINE handler) {
        const std::lock_guard lock(mutex_);
        if (handlers_.empty() && !watch()) return false;
        handlers_.push_back(handler);
        return true;
    }

    bool remove(PHANDLER_ROUTINE handler) {
        std::unique_lock lock(mutex_);
        const auto found = std::find(handlers_.rbegin(), handlers_.rend(), handler);
        if (found == handlers_.rend()) return zar::failWith(ERROR_INVALID_PARAMETER);
        // The base of a reverse iterator lies one behind its element: with {A, B, A} the search
        // for A stops at index 2, whose base is 3, and the step further gives 2, the one to erase.
        handlers_.erase(std::next(found).base());
        if (!handlers_.empty()) return true;

        // The earlier actions return before the pipe closes, so that later signals no longer come
        // to noteSignal.
        for (std::size_t i = 0; i < std::size(events); ++i) sigaction(events[i].signal, &before_[i], nullptr);
        close(signalPipe.exchange(-1));  // the watcher reads the end of the pipe
        std::thread watcher = std::move(watcher_);
        // The watcher may be waiting for this mutex in tell(), so joining it under the lock would
        // never end. A handler that removes itself runs on the watcher, which cannot join itself
        // and is detached instead.
        lock.unlock();
        if (watcher.get_id() == std::this_thread::get_id())
            watcher.detach();
        else
            watcher.join();
        return true;
    }

private:
    // Expects mutex_ to be held by add().
    bool watch() {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0) return failWithErrno();
        // With a full pipe a blocking write would halt the interrupted thread inside its signal
        // handler.
        fcntl(ends[1], F_SETFL, O_NONBLOCK);
        // Set before the first sigaction, so that noteSignal finds a descriptor as soon as it can
        // be called.
        signalPipe = ends[1];
        for (std::size_t i = 0; i < std::size(events); ++i) {
            // Kept for ignored signals too, since remove() restores the whole table.
            sigaction(events[i].signal, nullptr, &before_[i]);
            if (before_[i].sa_handler == SIG_IGN) continue;
            struct sigaction action = {};
            action.sa_handler = noteSignal;
            action.sa_flags = SA_RESTART;
            sigaction(events[i].signal, &action, nullptr);
        }
        // Closing the write end makes read return 0, which ends the loop; the thread then closes
        // the end that it owns.
        watcher_ = std::thread([this, end = ends[0]] {
            nameCurrentThread(u"signals");
            unsigned char signal;
            while (read(end, &signal, 1) == 1) tell(signal);
            close(end);
        });
        return true;
    }

    void tell(int signal) {
        std::vector<PHANDLER_ROUTINE> handlers;
        {
            // The handlers run on a copy without the lock, so they may add or remove handlers
            // themselves.
            const std::lock_guard lock(mutex_);
            handlers = handlers_;
        }
        const auto* const row = std::find_if(std::begin(events), std::end(events),
                                             [=](const auto& e) { return e.signal == signal; });
        const bool dealtWith = std::any_of(handlers.rbegin(), handlers.rend(), [=](PHANDLER_ROUTINE handler) {
            return handler(row->event) != 0;
        });
        // The list is empty when the last handler left while the signal was still in the pipe; the
        // signal is then dropped.
        if (dealtWith || handlers.empty()) return;
        // What the signal does to a process that has no handler.
        ::signal(signal, SIG_DFL);
        kill(getpid(), signal);
    }

    std::mutex mutex_;
    std::vector<PHANDLER_ROUTINE> handlers_;
    std::thread watcher_;
    struct sigaction before_[std::size(events)];
};

// How the terminal was while keys are read from it.
std::mutex terminalMutex;
// Has a value only while the terminal's settings are changed and still have to be restored.
std::optional<termios> terminalBefore;
// Once set it stays set, and later KeyInput objects leave the terminal as it is.
bool terminalStays = false;

// Can be read once nobody is to wait for a key any more.
int inputEnd() {
    // Nobody reads the counter, so after one write it remains readable and ends present and future
    // waits alike.
    static const int end = eventfd(0, EFD_CLOEXEC);
    return end;
}

void restoreTerminal() {
    if (const auto before = std::exchange(terminalBefore, std::nullopt))
        tcsetattr(STDIN_FILENO, TCSANOW, &*before);
}

// The text lacks the escape character and any "[" or "O", which nextOrEditKey() drops: both ESC [
// D and ESC O D are found as "D".
struct KeySequence {
    std::string_view text;
    EditKey key;
};
constexpr KeySequence editKeys[] = {
    {"D", EditKey::left}, {"C", EditKey::right}, {"2~", EditKey::insert}, {"3~", EditKey::erase}};

ConsoleEvents& consoleEvents() {
    // Never destroyed: the watcher may still run while the process exits, and destroying a
    // joinable std::thread would terminate it.
    static auto* const instance = new ConsoleEvents;
    return *instance;
}

}  // namespace

std::optional<ScreenSize> screenSize() {
    winsize size{};
    if (ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) != 0) return std::nullopt;
    return ScreenSize{size.ws_col, size.ws_row};
}

bool hasConsole() {
    const int terminal = open("/dev/tty", O_RDWR | O_CLOEXEC | O_NOCTTY);
    if (terminal >= 0) close(terminal);
    return terminal >= 0;
}

// Whoever read what is written there has ended.
static bool hasNoReader(int descriptor) {
    struct stat facts;
    // POLLERR is reported without being asked for; on the write end of a pipe it means that no
    // read end is open.
    pollfd end{descriptor, 0, 0};
    return fstat(descriptor, &facts) == 0 && S_ISFIFO(facts.st_mode) && poll(&end, 1, 0) == 1 &&
           (end.revents & POLLERR) != 0;
}

void outliveReaders() {
    // A write to a closed pipe then fails with EPIPE instead of ending the process.
    signal(SIGPIPE, SIG_IGN);
}

void beginInOrder() {
    signal(SIGXFSZ, SIG_IGN);
    // The mask can only be read by setting one. An old mask of 002 already keeps others from
    // writing and is put back; 0 is replaced by 022.
    const mode_t mask = umask(S_IWGRP | S_IWOTH);
    if (mask & S_IWOTH) umask(mask);
    // open() takes the lowest free descriptor, so the loop fills gaps among 0 to 2. If only 1 is
    // closed, it gets 1, then 3, which is closed again.
    int opened = 0;
    while (opened >= 0 && opened <= STDERR_FILENO) opened = open("/dev/null", O_RDWR);
    if (opened > STDERR_FILENO) close(opened);
}

bool inputIsTerminal() {
    return isatty(STDIN_FILENO);
}

bool outputIsTerminal() {
    return isatty(STDOUT_FILENO);
}

bool outputTakesCodes() {
    const char* const kind = std::getenv("TERM");
    return outputIsTerminal() && kind && *kind && std::string_view(kind) != "dumb";
}

unsigned outputWidth() {
    winsize size{};
    return ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_col != 0 ? size.ws_col : 80;
}

// Without ICANON bytes arrive before Enter is pressed, and without ISIG Ctrl-C arrives as byte 3.
KeyInput::KeyInput() {
    termios settings;
    if (tcgetattr(STDIN_FILENO, &settings) != 0) return;
    isTerminal_ = true;
    const std::lock_guard lock(terminalMutex);
    if (terminalStays) return;
    terminalBefore = settings;
    settings.c_lflag &= ~static_cast<tcflag_t>(ICANON | ECHO | ISIG);
    // A read waits for one byte, without a time limit.
    settings.c_cc[VMIN] = 1;
    settings.c_cc[VTIME] = 0;
    tcsetattr(STDIN_FILENO, TCSANOW, &settings);
}

KeyInput::~KeyInput() {
    const std::lock_guard lock(terminalMutex);
    restoreTerminal();
}

void KeyInput::giveTerminalBack() {
    // A constructor on another thread either comes first and is undone here, or comes later and
    // sees the flag.
    const std::lock_guard lock(terminalMutex);
    terminalStays = true;
    restoreTerminal();
}

void KeyInput::endInput() {
    (void)eventfd_write(inputEnd(), 1);
}

bool KeyInput::waiting() const {
    pollfd input = {STDIN_FILENO, POLLIN, 0};
    return isTerminal_ && (ahead_ || poll(&input, 1, 0) == 1);
}

std::optional<unsigned char> KeyInput::byte() {
    if (ahead_) return std::exchange(ahead_, std::nullopt);
    unsigned char byte;
    ssize_t count;
    do {
        pollfd both[] = {{STDIN_FILENO, POLLIN, 0}, {inputEnd(), POLLIN, 0}};
        count = poll(both, std::size(both), -1);
        // The end of input goes before keys that are already waiting.
        if (count > 0 && both[1].revents != 0) return std::nullopt;
        if (count > 0) count = read(STDIN_FILENO, &byte, 1);
    } while (count < 0 && errno == EINTR);
    return count == 1 ? std::optional(byte) : std::nullopt;
}

std::optional<char32_t> KeyInput::next() {
    const std::optional<char32_t> key = nextOrEditKey();
    // Edit keys start just above the last code point, 0x10FFFF, and become 0 here.
    return key && *key >= 0x110000 ? 0 : key;
}

std::optional<char32_t> KeyInput::nextOrEditKey() {
    if (!isTerminal_) return std::nullopt;
    const std::optional<unsigned char> first = byte();
    if (!first) return std::nullopt;
    // An Escape with nothing waiting behind it is the key itself and is returned as 0x1B.
    if (*first == 0x1B && waiting()) {  // a function key sends a sequence that ends with a letter or "~"
        std::string sequence;
        for (auto more = byte(); more; more = byte()) {
            // For ESC [ 3 ~ the bracket is dropped, "3" is below 0x40 and goes on, and "~" ends
            // it: "3~" is erase.
            if (*more != '[' && *more != 'O') sequence += static_cast<char>(*more);
            if (*more >= 0x40 && *more != '[' && *more != 'O') break;
        }
        for (const auto& [text, key] : editKeys)
            if (sequence == text) return static_cast<char32_t>(key);
        return 0;
    }
    std::string character(1, static_cast<char>(*first));
    // The first byte of UTF-8 tells how many follow: 0xC3 one, 0xE2 two, 0xF0 three.
    for (int more = *first >= 0xF0 ? 3 : *first >= 0xE0 ? 2 : *first >= 0xC0 ? 1 : 0; more > 0; --more) {
        ahead_ = byte();
        // The byte that does not continue the character stays in ahead_ for the next call: 0xFC
        // and "." come out as two keys.
        if (!ahead_ || (*ahead_ & 0xC0) != 0x80) return char32_t{*first};  // a terminal with Latin-1
        character += static_cast<char>(*std::exchange(ahead_, std::nullopt));
    }
    const std::u16string units = toUtf16(character);
    const bool pair = units.size() == 2 && (units[0] & 0xFC00) == 0xD800;
    // D83D DE00 gives 0x10000 + (0x3D << 10) + 0x200 = 0x1F600.
    return pair ? 0x10000 + ((units[0] - 0xD800u) << 10) + (units[1] - 0xDC00u) : char32_t{units[0]};
}

std::optional<char32_t> KeyInput::nextIfPressed() {
    return waiting() ? next() : std::nullopt;
}

std::string lossOf(std::FILE* stream) {
    // Asked before the flush, because an earlier failure may have left nothing to flush, and then
    // fflush succeeds.
    const bool failedBefore = std::ferror(stream);
    if (std::fflush(stream) == 0 && !failedBefore) return {};
    int reason = errno;
    if (failedBefore) {  // nobody has kept the reason
        struct statvfs disk;
        // File systems that count no blocks report zero free ones as well, and are not full.
        const bool isFull = fstatvfs(fileno(stream), &disk) == 0 && disk.f_blocks > 0 && disk.f_bavail == 0;
        reason = isFull ? ENOSPC : EIO;
    }
    std::clearerr(stream);
    return hasNoReader(fileno(stream)) ? std::string() : std::strerror(reason);
}

}  // namespace zar

BOOL SetConsoleCtrlHandler(PHANDLER_ROUTINE handler, BOOL add) {
    return add ? zar::consoleEvents().add(handler) : zar::consoleEvents().remove(handler);
}

BOOL GenerateConsoleCtrlEvent(DWORD event, DWORD) {
    // Sends a real signal, so the event takes the same way as one from outside.
    for (const auto& row : zar::events)
        if (row.event == event) return kill(getpid(), row.signal) == 0;
    return zar::failWith(ERROR_INVALID_PARAMETER);
}

BOOL SetConsoleTitleW(const WCHAR* title) {
    if (zar::outputTakesCodes()) {
        std::printf("\033]0;%s\a", zar::toUtf8(title).c_str());
        std::fflush(stdout);
    }
    return TRUE;
}
