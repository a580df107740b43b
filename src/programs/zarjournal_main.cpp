// The journal service as a program: zarjournal [-pipe=NAME]
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <mutex>
#include <string_view>

#include "base/current.h"
#include "base/threads/shutdown.h"
#include "journal/service.h"
#include "platform/processes/console.h"
#include "platform/processes/service_folder.h"
#include "platform/processes/service_manager.h"
#include "platform/text/text.h"
#include "programs/version.h"

namespace {

// Keeps a journal of file system changes and offers it through a named pipe until an interrupt
// ends it. main settles the pipe's name from the arguments; run then builds watch, journal and
// service, each on the one before. After that a loop collects changes about once a second and
// shares only a stop flag with the interrupt callback.
constexpr char usage[] =
    "zarjournal [-pipe=jnlNAME]\n"
    "Watches the file systems, so that zarc need not look for what has changed.\n"
    "It serves root, and the user that it runs as.\n";

// The watch is taken back and handed over under this one name, so a later start finds it.
constexpr char watchName[] = "changes";
constexpr int neverWorks = 3;  // the system's service does not try again

int run(std::u16string pipe) {
    zar::Shutdown shutdown;
    const zar::Present<zar::Shutdown> present(shutdown);
    zar::Descriptor kept = zar::takeKeptFile(watchName);
    // Asked before the descriptor is moved into the watch.
    const bool goesOn = kept.open();
    zar::ChangeWatch watch(std::move(kept));
    if (!watch.open()) {
        // A shortage of descriptors or memory may pass, so it ends with 12 and not with
        // neverWorks.
        const bool isShort = errno == EMFILE || errno == ENFILE || errno == ENOMEM;
        std::perror("File systems can't be watched (this takes root, and Linux 6.5 or later)");
        return isShort ? 12 : neverWorks;
    }
    zar::ChangeJournal journal(watch);
    // Without somebody who keeps the watch open, nobody knows what happens until the next start.
    if (goesOn || zar::handOverFile(watchName, watch.descriptor()))
        journal.keepIn(zar::serviceFile(pipe + u".changes"), goesOn);
    // The pipe's name is moved away here, so the journal's file must be named before.
    zar::JournalService service(journal, std::move(pipe));
    if (service.start().failed()) {
        std::fputs("Another zarjournal runs already, or /run can't be written to.\n", stderr);
        return 12;
    }
    std::mutex mutex;
    std::condition_variable wished;
    bool stops = false;
    // Declared after the mutex, condition and flag it refers to, and so destroyed before them.
    const zar::StopAtInterrupt interrupt([&] {
        const std::lock_guard lock(mutex);
        stops = true;
        wished.notify_all();
    });
    std::puts("Ready");
    std::fflush(stdout);
    zar::tellReady();
    // What changes again and again meanwhile counts once.
    std::unique_lock lock(mutex);
    // A timeout yields false and runs the body. The flag is tested before waiting, so a stop
    // during collect() isn't missed.
    while (!wished.wait_for(lock, std::chrono::seconds(1), [&] { return stops; })) {
        // Otherwise the interrupt callback would have to wait until collect() is done.
        lock.unlock();
        journal.collect();
        lock.lock();
    }
    return 0;
}

}  // namespace

int main(int argc, char** argv) {
    zar::beginInOrder();
    zar::outliveReaders();
    const std::vector<std::string> arguments(argv + 1, argv + argc);
    if (zar::tellsVersion("zarjournal", arguments)) return 0;
    constexpr std::u16string_view pipes = u"\\\\.\\pipe\\";
    std::u16string pipe = std::u16string(pipes).append(u"jnlSessionMgr");
    for (int i = 1; i < argc; ++i) {
        const std::string_view argument = argv[i];
        // Only pipes with such names lie where nobody else can pose as the service.
        if (!argument.starts_with("-pipe=jnl") && !argument.starts_with("-pipe=\\\\.\\pipe\\jnl")) {
            const bool helps = argument.ends_with("help") || argument == "-h";
            std::fputs(usage, helps ? stdout : stderr);
            return helps ? 0 : 12;
        }
        // Skips the six characters of "-pipe=". With -pipe=jnlA the name becomes \\.\pipe\jnlA; of
        // several such arguments the last counts.
        pipe = zar::toUtf16(argument.substr(6));
        if (!pipe.starts_with(pipes)) pipe.insert(0, pipes);  // zarc's option names it whole
    }
    return run(std::move(pipe));
}
