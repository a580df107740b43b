/*
 * Starts programs with fork and execve and makes processes objects that can be waited for. `run`,
 * `start` and `startReader` prepare the standard streams and then call `launch`, which forks,
 * leaves the child's side to becomeProgram and learns through a pipe whether execve worked. The
 * Process that comes back holds a pidfd, which tells when the program ends, and takes the exit
 * status of a child one time, under its mutex. A child that still runs when its Process goes is
 * left to the Orphans, which `launch` looks through. The functions with Windows names use the same
 * objects, or read /proc.
 */
#include "platform/processes/process.h"

#include <fcntl.h>
#include <linux/keyctl.h>
#include <poll.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <mutex>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/network/pipe_end.h"
#include "platform/network/pipes.h"
#include "platform/processes/handles.h"
#include "platform/security/token.h"
#include "platform/text/buffers.h"
#include "platform/text/unicode.h"

namespace zar {
namespace {

constexpr int stopCheck = 50;                                // ms between looks at a stop request
constexpr auto timeToEnd = std::chrono::milliseconds(5000);  // from being asked to being ended

int openProcessDescriptor(pid_t id) {
    return static_cast<int>(syscall(SYS_pidfd_open, id, 0));
}

// Children that nobody waits for any more; each start of a program looks after them.
class Orphans {
public:
    void add(pid_t id) {
        const std::lock_guard lock(mutex_);
        ids_.push_back(id);
    }
    void bury() {
        const std::lock_guard lock(mutex_);
        // For a child that still runs waitpid gives 0, and it stays in the list. Its own id means
        // that it has just been reaped, -1 that it is no longer ours to wait for: both are
        // dropped.
        std::erase_if(ids_, [](pid_t id) { return waitpid(id, nullptr, WNOHANG) != 0; });
    }

private:
    std::mutex mutex_;
    std::vector<pid_t> ids_;
};
Orphans& orphans() {
    // Never deleted, so that a Process destroyed late, while static objects go, still finds the
    // list.
    static auto* const instance = new Orphans;
    return *instance;
}

// Who has started this process may not care how programs end, and that is inherited: the kernel would tell
// nobody.
void hearOfEnds() {
    struct sigaction now = {};
    // With SIG_IGN the kernel discards the status of children and waitpid fails, so that each
    // program would seem to end with unknownStatus. A handler that somebody has installed is left
    // alone.
    if (sigaction(SIGCHLD, nullptr, &now) == 0 && now.sa_handler == SIG_IGN) ::signal(SIGCHLD, SIG_DFL);
}

constexpr int unknownStatus = 255;  // somebody else in this process has asked first

// A program that calls exit(3) gives 3, one that SIGKILL ended gives 128 + 9 = 137.
int exitStatus(int status) {
    return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
}

// A process: its descriptor becomes readable when it ends and never means another one.
class Process : public KernelObject {
public:
    Process(pid_t id, Descriptor descriptor, bool child)
        : id_(id), descriptor_(std::move(descriptor)), child_(child) {}
    ~Process() override {
        // ended() reaps a child that is already done. One that still runs has to be handed on, or
        // it would stay a zombie after its end.
        if (child_ && !ended()) orphans().add(id_);
    }

    pid_t id() const { return id_; }
    int descriptor() const { return descriptor_.number(); }

    DWORD wait(Deadline until, const std::stop_token& stop) override {
        const DWORD outcome = waitForEvents(descriptor(), POLLIN, until, stop);
        // Takes the status at once, so that a child is reaped even if nobody asks for its exit
        // code.
        if (outcome == WAIT_OBJECT_0) ended();
        return outcome;
    }

    // Looks without waiting. Once the descriptor is readable, waitpid returns immediately; the
    // first caller stores the status and clears child_, so that later ones don't wait for an id
    // that may by then mean another process. For a process that is not our child status_ stays 0.
    bool ended() {
        pollfd end = {descriptor_.number(), POLLIN, 0};
        if (poll(&end, 1, 0) != 1) return false;
        const std::lock_guard lock(mutex_);
        int status = 0;
        if (child_) status_ = waitpid(id_, &status, 0) == id_ ? exitStatus(status) : unknownStatus;
        child_ = false;
        return true;
    }
    int status() const {
        const std::lock_guard lock(mutex_);
        return status_;
    }

    // Through the descriptor and not the id: after the end this fails, where kill() could hit a
    // newer process with the same number.
    bool signal(int number) {
        return syscall(SYS_pidfd_send_signal, descriptor_.number(), number, nullptr, 0) == 0;
    }

private:
    const pid_t id_;
    const Descriptor descriptor_;
    mutable std::mutex mutex_;
    bool child_;  // not waited for yet
    int status_ = 0;
};

std::string findOnPath(const std::string& name) {
    const char* list = getenv("PATH");
    const std::string_view path = list ? list : "/usr/bin:/bin";
    // `at` may equal the size, so that an empty last part counts too. With "/bin:" the parts are
    // "/bin" and, at 5, an empty one, which means the current directory.
    for (std::size_t at = 0; at <= path.size();) {
        const std::size_t end = std::min(path.find(':', at), path.size());
        std::string file(end > at ? path.substr(at, end - at) : ".");
        at = end + 1;
        file += "/" + name;
        if (access(file.c_str(), X_OK) == 0) return file;
    }
    return {};
}

// A name with a slash of either kind is a path, another one is searched for. An empty result
// becomes ERROR_FILE_NOT_FOUND in `launch`.
std::string programPath(const std::u16string& name) {
    if (name.find_first_of(u"\\/") == std::u16string::npos) return findOnPath(toUtf8(name));
    const LinuxPath path(windowsPathOf(toUtf8(name)));
    return path.error() ? std::string() : std::string(path.view());
}

// Where the child's standard streams lead; -1 leaves one as it is, and those of others nowhere.
using Streams = std::array<int, 3>;

// Of our environment others get what is no secret: they can read it, also before they clear it.
std::vector<char*> environmentForOthers() {
    constexpr std::string_view forAll[] = {"PATH=", "LANG=", "LC_", "TZ="};
    std::vector<char*> texts;
    // The pointers lead into `environ` itself; no text is copied. "LC_" has no equals sign, so
    // that it matches LC_ALL as well as LC_CTYPE.
    for (char** text = environ; text && *text; ++text) {
        const auto begins = [&](std::string_view name) { return std::string_view(*text).starts_with(name); };
        if (std::ranges::any_of(forAll, begins)) texts.push_back(*text);
    }
    texts.push_back(nullptr);
    return texts;
}

// Runs between fork and exec, where only plain system calls are allowed. Ends with errno
// of the first that failed.
[[noreturn]] void becomeProgram(const char* path, char* const* arguments, const char* directory,
                                const Streams& streams, const Token* user, char* const* others,
                                pid_t endsWith, int report) {
    const bool isOthers = others != nullptr;
    // Sends errno to `launch`, which waits at the other end of the pipe. _exit and not exit, for
    // the child has copies of the caller's buffers and exit handlers, which must not run twice.
    const auto failed = [report](bool failure) {
        if (!failure) return;
        const int error = errno;
        if (write(report, &error, sizeof error) < 0) _exit(126);
        _exit(127);
    };
    const int nowhere = isOthers ? ::open("/dev/null", O_RDWR | O_CLOEXEC) : -1;
    failed(isOthers && nowhere < 0);
    for (int stream = 0; stream < 3; ++stream) {
        // `nowhere` is -1 for a program that isn't others', so that a stream of -1 is passed over
        // and stays the caller's.
        const int given = streams[static_cast<std::size_t>(stream)], source = given >= 0 ? given : nowhere;
        // The copy that dup2 makes lacks the close-on-exec flag: it outlives execve, while a pipe
        // end opened with O_CLOEXEC does not.
        if (source >= 0) failed(dup2(source, stream) < 0);
    }
    if (isOthers) {
        setsid();
        // Whoever has the keyring of a session may read the keys in it, such as tickets.
        syscall(SYS_keyctl, KEYCTL_JOIN_SESSION_KEYRING, nullptr);
        const auto kept = static_cast<unsigned>(report);
        // Closes what lies on both sides of the report pipe, which is needed until execve. If that
        // is 7, 3 to 6 go here and 8 and above in the next call. If it is 3, there is nothing
        // below it to close.
        if (kept > 3) close_range(3, kept - 1, 0);
        close_range(kept + 1, ~0U, 0);
    }
    if (user) {
        // The user comes last: without root's rights the process could no longer change its
        // groups.
        failed(syscall(SYS_setgroups, user->groups.size(), user->groups.data()) != 0);
        failed(syscall(SYS_setresgid, user->group, user->group, user->group) != 0);
        failed(syscall(SYS_setresuid, user->user, user->user, user->user) != 0);
    }
    // After the change of the user, which would end it.
    if (endsWith && (prctl(PR_SET_PDEATHSIG, SIGTERM) != 0 || getppid() != endsWith)) _exit(127);
    // By now with the rights of the new user, who must be allowed to enter the directory.
    if (directory) failed(chdir(directory) != 0);
    sigset_t none;
    sigemptyset(&none);
    // The mask of the thread that forked outlives execve. If it blocked SIGTERM, the program would
    // not notice a request to end.
    sigprocmask(SIG_SETMASK, &none, nullptr);
    // execve resets handlers but leaves ignored signals ignored. A program that writes into a
    // closed pipe is expected to end by SIGPIPE.
    for (const int number : {SIGPIPE, SIGXFSZ}) signal(number, SIG_DFL);
    execve(path, arguments, isOthers ? others : environ);
    failed(true);
    _exit(127);
}

// Null with the last error set when the program did not start.
std::shared_ptr<Process> launch(const Program& program, const Streams& streams) {
    orphans().bury();
    hearOfEnds();
    if (program.arguments.empty()) return failWith(ERROR_INVALID_PARAMETER), nullptr;
    const std::string path = programPath(program.arguments[0]);
    if (path.empty()) return failWith(ERROR_FILE_NOT_FOUND), nullptr;
    // Whatever allocates happens before fork: another thread may hold the heap's lock at that
    // moment, and in the child nobody would release it.
    std::vector<std::string> texts;
    for (const std::u16string& argument : program.arguments) texts.push_back(toUtf8(argument));
    std::vector<char*> arguments;
    // A loop of its own, once `texts` is complete: while the vector grows its strings move, and
    // pointers into short ones would no longer be valid.
    for (std::string& text : texts) arguments.push_back(text.data());
    arguments.push_back(nullptr);
    // For an empty directory "C:\\" merely keeps the check below content; the child gets null and
    // stays where the caller is.
    const LinuxPath directory(program.directory.empty() ? u"C:\\" : std::u16string_view(program.directory));
    if (directory.error()) return failWith(directory.error()), nullptr;
    const Token* user = nullptr;
    if (program.user && !(user = objectOf<Token>(program.user))) return nullptr;

    const std::vector<char*> forOthers = environmentForOthers();
    int report[2];
    // Close-on-exec makes this pipe the answer: a successful execve closes the child's end and the
    // read below gets 0 bytes, a failure brings the bytes of one errno.
    if (pipe2(report, O_CLOEXEC) != 0) return failWithErrno(), nullptr;
    const Descriptor reading(report[0]);
    Descriptor writing(report[1]);
    // The caller's id is taken before fork. The child compares it with its parent's, to notice a
    // caller that ended before the child had asked for its signal.
    const pid_t caller = getpid(), id = fork();
    if (id == 0)
        becomeProgram(path.c_str(), arguments.data(), program.directory.empty() ? nullptr : directory.c_str(),
                      streams, user, program.isOthers ? forOthers.data() : nullptr,
                      program.endsWithUs ? caller : 0, writing.number());
    if (id < 0) return failWithErrno(), nullptr;
    // Before the read, which would never see the end of the pipe while we hold a writing end
    // ourselves.
    writing.close();
    int error = 0;
    if (read(reading.number(), &error, sizeof error) == sizeof error) {
        // The child has exited or is about to, so this is short. errno is set afterwards because
        // waitpid may change it.
        waitpid(id, nullptr, 0);
        errno = error;
        return failWithErrno(), nullptr;
    }
    // The id can't mean another process yet, since the child has not been waited for.
    Descriptor descriptor(openProcessDescriptor(id));
    if (!descriptor.open()) {  // nobody could tell when it ends
        failWithErrno();
        kill(id, SIGKILL);
        waitpid(id, nullptr, 0);
        return nullptr;
    }
    return std::make_shared<Process>(id, std::move(descriptor), true);
}

// A stream of the program that the caller wants to have.
class Capture {
public:
    explicit Capture(std::size_t most) : most_(most) {}

    bool open(int& stream) {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0) return failWithErrno();
        reading_ = Descriptor(ends[0]);
        writing_ = Descriptor(ends[1]);
        // Our end alone doesn't block, so that read() can stop when the pipe is empty. The
        // program's end blocks as it would expect.
        fcntl(reading_.number(), F_SETFL, O_NONBLOCK);
        stream = ends[1];
        return true;
    }
    // To be called after fork, when the child has its copy: as long as we hold the writing end,
    // the pipe has no end.
    void started() { writing_.close(); }
    int descriptor() const { return reading_.number(); }
    // Takes what is there.
    void read(std::string& text) {
        char buffer[65536];
        // Reads on after `most_` bytes and drops the rest, or the program would hang on a full
        // pipe. With most_ 10 and 8 bytes kept, a read of 5 adds 2 and the next ones 0.
        while (reading_.open()) {
            const ssize_t count = ::read(reading_.number(), buffer, sizeof buffer);
            if (count > 0)
                text.append(buffer, std::min(static_cast<std::size_t>(count), most_ - text.size()));
            else if (count == 0)
                reading_.close();
            else if (errno != EINTR)
                return;
        }
    }

private:
    const std::size_t most_;
    Descriptor reading_;
    Descriptor writing_;
};

// A file without a name: the program reads at its own pace.
Descriptor inputFile(const std::string& text) {
    // Unlike with a pipe, everything can be written before the program starts, however much it is
    // and whether or not it gets read.
    Descriptor file(memfd_create("input", MFD_CLOEXEC));
    for (std::size_t at = 0; file.open() && at < text.size();) {
        const ssize_t count = write(file.number(), text.data() + at, text.size() - at);
        if (count < 0) return {};
        at += static_cast<std::size_t>(count);
    }
    // The child shares the position in the file. Without this it would begin at the end and read
    // nothing.
    lseek(file.number(), 0, SEEK_SET);
    return file;
}

// `file` holds the program's input while it starts.
bool giveInput(const Program& program, Streams& streams, Descriptor& file) {
    if (!program.input) return true;
    file = inputFile(*program.input);
    streams[0] = file.number();
    return file.open() || failWithErrno();
}

// SIGTERM lets the program tidy up; SIGKILL follows if it is still there after 5 seconds. With
// both waits this takes about 10 seconds at most, and a child that remains even then goes to the
// orphans.
void end(Process& process) {
    process.signal(SIGTERM);
    if (process.wait(std::chrono::steady_clock::now() + timeToEnd, {}) == WAIT_OBJECT_0) return;
    process.signal(SIGKILL);
    process.wait(std::chrono::steady_clock::now() + timeToEnd, {});
}

}  // namespace

Program commandLine(std::u16string_view line) {
    // The whole line is a single argument, so that sh alone splits it and reads its quotes.
    return {.arguments = {u"sh", u"-c", std::u16string(line)}};
}

std::optional<ProgramResult> run(const Program& program, const std::stop_token& stop) {
    using Output = Program::Output;
    Streams streams = {-1, -1, -1};
    Descriptor input;
    if (!giveInput(program, streams, input)) return std::nullopt;
    Capture output(program.most), errors(program.most);
    // One pipe for both streams keeps the order of writing, which two could not.
    const bool both = program.output == Output::capture;
    if ((both || program.output == Output::separate) && !output.open(streams[1])) return std::nullopt;
    if (both)
        streams[2] = streams[1];
    else if (program.output != Output::inherit && !errors.open(streams[2]))
        return std::nullopt;

    const std::shared_ptr<Process> process = launch(program, streams);
    output.started();
    errors.started();
    if (!process) return std::nullopt;

    ProgramResult result;
    // With Output::errors the captured standard error becomes `output`, and `errors` stays empty.
    const auto take = [&] {
        output.read(result.output);
        errors.read(program.output == Output::errors ? result.output : result.errors);
    };
    const auto until = std::chrono::steady_clock::now() + program.longest;
    const bool isLimited = program.longest.count() > 0;
    // What the program started may hold the streams open: its own end is what counts.
    while (!process->ended()) {
        pollfd waits[] = {{process->descriptor(), POLLIN, 0},
                          {output.descriptor(), POLLIN, 0},
                          {errors.descriptor(), POLLIN, 0}};
        // Output and the program's end wake poll, a stop request does not. So it looks every 50 ms
        // if there can be one or the time is limited, and otherwise sleeps until something
        // happens.
        poll(waits, 3, stop.stop_possible() || isLimited ? stopCheck : -1);
        take();
        if (isLimited && std::chrono::steady_clock::now() >= until) {
            end(*process);
            return failWith(ERROR_SEM_TIMEOUT), std::nullopt;
        }
        if (stop.stop_requested()) {
            end(*process);
            return failWith(ERROR_OPERATION_ABORTED), std::nullopt;
        }
    }
    // What was written just before the end may still be in the pipes. As reading doesn't block, a
    // process that holds them open can't delay this.
    take();
    result.status = process->status();
    return result;
}

HANDLE start(const Program& program, DWORD* id) {
    Streams streams = {-1, -1, -1};
    Descriptor input;
    if (!giveInput(program, streams, input)) return nullptr;
    const std::shared_ptr<Process> process = launch(program, streams);
    if (!process) return nullptr;
    if (id) *id = static_cast<DWORD>(process->id());
    return openHandle(process);
}

HANDLE startReader(const Program& program, HANDLE* input) {
    HANDLE reading = nullptr;
    if (!CreatePipe(&reading, input, nullptr, 0)) return nullptr;
    const std::shared_ptr<Process> process =
        launch(program, {objectOf<PipeEnd>(reading)->descriptor(), -1, -1});
    // The child has its own copy. With ours still open, a write after the program's end would find
    // a reader that never reads.
    CloseHandle(reading);
    if (process) return openHandle(process);
    // Kept because closing the handle may change the last error, and the caller should learn why
    // `launch` failed.
    const DWORD error = GetLastError();
    CloseHandle(*input);
    *input = nullptr;
    SetLastError(error);
    return nullptr;
}

}  // namespace zar

using zar::Process;

HANDLE GetCurrentProcess() {
    // All bits set and no object behind it: EnumProcessModules and GetModuleBaseNameW compare with
    // it before they look for one.
    return reinterpret_cast<HANDLE>(~std::uintptr_t{0});
}

DWORD GetCurrentProcessId() {
    return static_cast<DWORD>(getpid());
}

// Access and inheritance are not looked at. The process is not marked as a child, even if this
// program started it, so the new object never reaps it.
HANDLE OpenProcess(DWORD, BOOL, DWORD id) {
    zar::Descriptor descriptor(zar::openProcessDescriptor(static_cast<pid_t>(id)));
    if (!descriptor.open()) return zar::failWith(ERROR_INVALID_PARAMETER), nullptr;
    return zar::openHandle(std::make_shared<Process>(static_cast<pid_t>(id), std::move(descriptor), false));
}

// A status is at most 255, so that it can't be mistaken for STILL_ACTIVE, 259.
BOOL GetExitCodeProcess(HANDLE handle, DWORD* code) {
    auto* process = zar::objectOf<Process>(handle);
    if (!process) return FALSE;
    *code = process->ended() ? static_cast<DWORD>(process->status()) : STILL_ACTIVE;
    return TRUE;
}

// The code is not used: a child ended this way reports 137.
BOOL TerminateProcess(HANDLE handle, DWORD) {
    auto* process = zar::objectOf<Process>(handle);
    return process && (process->signal(SIGKILL) || zar::failWithErrno());
}

BOOL EnumProcesses(DWORD* ids, DWORD size, DWORD* used) {
    std::error_code error;
    *used = 0;
    for (const std::string& name : zar::namesIn("/proc", error)) {
        if (name.find_first_not_of("0123456789") != std::string::npos) continue;
        // A list that is too short is filled as far as whole ids fit, and the call still succeeds:
        // 10 bytes take two ids, and `used` is 8.
        if (*used + sizeof(DWORD) > size) break;
        ids[*used / sizeof(DWORD)] = static_cast<DWORD>(std::stoul(name));
        *used += sizeof(DWORD);
    }
    return error ? zar::failWith(ERROR_ACCESS_DENIED) : TRUE;
}

BOOL EnumProcessModules(HANDLE process, HANDLE* modules, DWORD size, DWORD* needed) {
    *needed = sizeof(HANDLE);
    if (process != GetCurrentProcess() && !zar::objectOf<Process>(process)) return FALSE;
    // The process's own handle serves as its module. With too small a size nothing is written, but
    // `needed` tells how much it takes.
    if (size >= sizeof(HANDLE)) modules[0] = process;
    return TRUE;
}

DWORD GetModuleBaseNameW(HANDLE handle, HANDLE, WCHAR* buffer, DWORD size) {
    const Process* process = handle == GetCurrentProcess() ? nullptr : zar::objectOf<Process>(handle);
    if (handle != GetCurrentProcess() && !process) return 0;
    const std::string folder = "/proc/" + (process ? std::to_string(process->id()) : "self");
    std::error_code error;
    std::string name = std::filesystem::read_symlink(folder + "/exe", error).filename();
    if (error) std::getline(std::ifstream(folder + "/comm"), name);  // another user's, or the kernel's own
    if (name.empty()) return zar::failWith(ERROR_INVALID_HANDLE), 0;
    const std::u16string wide = zar::toUtf16(name);
    // A name that doesn't come back in its full length counts as failure, 0.
    return zar::giveText(wide, buffer, size) == wide.size() ? static_cast<DWORD>(wide.size()) : 0;
}

// Nothing is restarted, and both arguments are ignored. The right to it is being root, and without
// a current machine there is no place for the note.
BOOL ExitWindowsEx(UINT, DWORD) {
    if (geteuid() != 0) return zar::failWith(ERROR_PRIVILEGE_NOT_HELD);
    const zar::Machine* machine = zar::current<zar::Machine>();
    if (!machine) return zar::failWith(ERROR_NOT_SUPPORTED);
    const DWORD error =
        zar::replaceFile(machine->file("restart-wanted"), "A restart of this computer was asked for.\n");
    return error ? zar::failWith(error) : TRUE;
}
