/*
 * Builds anonymous and named pipes on local stream sockets. Each end of a named pipe is a numbered
 * shared file with a listening socket beside it, and the file's atomic word says whether a client
 * may take the end. CreateNamedPipeW claims the first unused number and listens; openPipe swaps
 * the word from 1 to 0 and then connects; ConnectNamedPipe accepts that client, and
 * DisconnectNamedPipe sets the word to 1 for the next. Once connected, both sides read, write and
 * peek through PipeEnd.
 */
#include "platform/network/pipes.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <thread>

#include "platform/errors.h"
#include "platform/files/names_in.h"
#include "platform/files/shared_file.h"
#include "platform/machine.h"
#include "platform/network/pipe_end.h"
#include "platform/processes/service_folder.h"
#include "platform/system_info.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"

namespace zar {

// Polls in slices, because poll cannot see a stop request. With 120 ms left and a token that can
// stop, it waits 50, 50 and about 20 ms; with neither deadline nor such a token it sleeps until an
// event.
DWORD waitForEvents(int descriptor, short events, Deadline until, const std::stop_token& stop) {
    using namespace std::chrono;
    constexpr int stopCheck = 50;  // ms between looks at a stop request
    for (;;) {
        int time = stop.stop_possible() ? stopCheck : -1;
        std::int64_t left = INT_MAX;
        if (until) {
            // Rounded up, so a rest of 0.3 ms waits 1 ms instead of spinning with a time of 0. A
            // deadline already past still gets one look.
            left = std::max<std::int64_t>(0, ceil<milliseconds>(*until - steady_clock::now()).count());
            time = static_cast<int>(std::min<std::int64_t>(left, time < 0 ? INT_MAX : time));
        }
        pollfd wait = {descriptor, events, 0};
        // A partner that hung up counts as an event too, whatever was asked for; the read that
        // follows finds out which it was.
        if (poll(&wait, 1, time) > 0) return WAIT_OBJECT_0;
        if (stop.stop_requested()) {
            SetLastError(ERROR_OPERATION_ABORTED);
            return WAIT_FAILED;
        }
        // Uses the rest measured before the poll, so time is up only after a look without waiting.
        // Without a deadline it stays at INT_MAX and never gets here.
        if (left == 0) return WAIT_TIMEOUT;
    }
}

DWORD PipeEnd::wait(Deadline until, const std::stop_token& stop) {
    return waitForEvents(descriptor(), POLLIN, until, stop);
}

// Blocks until something is there and gives what has come, which may be less than the room.
bool PipeEnd::read(std::span<BYTE> room, DWORD& count) {
    count = 0;
    if (!socket_.open()) return failWith(ERROR_PIPE_NOT_CONNECTED);
    ssize_t got;
    do {
        got = recv(descriptor(), room.data(), room.size(), 0);
    } while (got < 0 && errno == EINTR);
    if (got < 0 && errno != ECONNRESET) return failWithErrno();
    // For a stream 0 bytes mean that the other end has closed, but only if there was room to fill.
    if (got <= 0 && !room.empty()) return failWith(ERROR_BROKEN_PIPE);
    count = static_cast<DWORD>(got);
    return true;
}

// Sends until all bytes are taken. After a failure the count still tells how many went before it,
// for instance when limitPipeWrites made a full socket give up.
bool PipeEnd::write(std::span<const BYTE> bytes, DWORD& count) {
    count = 0;
    if (!socket_.open()) return failWith(ERROR_PIPE_NOT_CONNECTED);
    while (count < bytes.size()) {
        // MSG_NOSIGNAL turns the signal for a partner that is gone into EPIPE.
        const ssize_t put = send(descriptor(), bytes.data() + count, bytes.size() - count, MSG_NOSIGNAL);
        if (put < 0 && errno == EINTR) continue;
        if (put < 0)
            return errno == EPIPE || errno == ECONNRESET ? failWith(ERROR_PIPE_NOT_CONNECTED)
                                                         : failWithErrno();
        count += static_cast<DWORD>(put);
    }
    return true;
}

bool PipeEnd::peek(std::span<BYTE> room, DWORD& count, DWORD& available) {
    count = available = 0;
    if (!socket_.open()) return failWith(ERROR_BAD_PIPE);
    int waiting = 0;
    if (ioctl(descriptor(), FIONREAD, &waiting) != 0) return failWithErrno();
    BYTE probe;
    // Without room recv would answer 0 in any case, which could not be told from a closed partner.
    // One byte of our own makes the difference visible.
    if (room.empty()) room = {&probe, 1};
    const ssize_t got = recv(descriptor(), room.data(), room.size(), MSG_PEEK | MSG_DONTWAIT);
    if (got == 0 || (got < 0 && errno == ECONNRESET)) return failWith(ERROR_BROKEN_PIPE);
    // The probe's byte is not the caller's, so the count stays 0. Nothing to read yet is a success
    // with count 0 as well.
    if (got > 0 && room.data() != &probe) count = static_cast<DWORD>(got);
    available = static_cast<DWORD>(waiting);
    return true;
}

namespace {

// Bounds both the creation of ends and the search for them; a search with a lower bound would miss
// ends.
constexpr unsigned mostInstances = 16;

// The socket beside a shared file. Its address goes through the directory's descriptor,
// for an address has only room for a short path.
class SocketAddress {
public:
    explicit SocketAddress(const std::string& sharedFile) {
        // The path must contain a slash. "/x/pipes/ab" splits into the directory "/x/pipes" and
        // "/ab", which becomes "/ab.socket" below that directory's descriptor.
        const std::size_t slash = sharedFile.rfind('/');
        directory_ = Descriptor(::open(sharedFile.substr(0, slash).c_str(), O_PATH | O_CLOEXEC));
        const std::string path = directory_.path() + sharedFile.substr(slash) + ".socket";
        // Cuts off what does not fit; the last byte stays 0 from the initialisation, so the path
        // always ends.
        path.copy(address_.sun_path, sizeof address_.sun_path - 1);
    }
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&address_); }
    const char* path() const { return address_.sun_path; }
    static constexpr socklen_t size = sizeof(sockaddr_un);

private:
    // Must stay open as long as the address is used, for the path in it leads through this
    // descriptor.
    Descriptor directory_;
    sockaddr_un address_ = {.sun_family = AF_UNIX, .sun_path = {}};
};

// One server end. The shared file's word is 1 while the end is free: a client first
// takes that, then connects.
class PipeServer : public PipeEnd {
public:
    // Starts without a connected socket, so reading and writing fail until connect() has accepted
    // a client.
    PipeServer(std::unique_ptr<SharedFile> file, std::string path)
        : PipeEnd({}), file_(std::move(file)), path_(std::move(path)) {}
    // Runs before file_ is released, so the name still belongs to this end when its socket is
    // removed.
    ~PipeServer() override { unlink(SocketAddress(path_).path()); }

    bool listen() {
        const SocketAddress address(path_);
        // A socket file left behind would make bind fail, even with nobody listening on it.
        unlink(address.path());
        listener_ = Descriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
        if (!listener_.open() || bind(listener_.number(), address.get(), address.size) != 0 ||
            ::listen(listener_.number(), 1) != 0)
            return failWithErrno();
        // Only now, since a client that sees 1 connects at once and needs a listening socket.
        becomeFree();
        return true;
    }

    bool connect(const std::stop_token& stop, Deadline until) {
        if (socket_.open()) return failWith(ERROR_PIPE_CONNECTED);
        // Looks without waiting whether a client came before this call. It is accepted all the
        // same, but reported as failure with ERROR_PIPE_CONNECTED, as Windows does; callers must
        // treat that as connected.
        const bool early = waitForEvents(listener_.number(), POLLIN, now(), {}) == WAIT_OBJECT_0;
        for (;;) {
            // Waits a second at most per round, to free the end in between. A limit of 2.5 s gives
            // rounds of 1, 1 and 0.5 s.
            const auto next = now() + std::chrono::seconds(1);
            const DWORD outcome =
                waitForEvents(listener_.number(), POLLIN, until ? std::min(*until, next) : next, stop);
            if (outcome == WAIT_FAILED) return false;
            if (outcome == WAIT_OBJECT_0) break;
            if (until && now() >= *until) return failWith(ERROR_SEM_TIMEOUT);
            becomeFree();  // whoever took the end and never came is gone
        }
        // Its client may have connected after a round had set the word to 1; left so, a second
        // client would take an end in use.
        file_->state().word = 0;  // one who came late found it free again
        socket_ = Descriptor(accept4(listener_.number(), nullptr, nullptr, SOCK_CLOEXEC));
        if (!socket_.open()) return failWithErrno();
        BYTE byte;
        // 0 means that the client has already gone. The end is freed again and the caller may wait
        // anew; a client that is there but silent gives -1 and passes.
        if (recv(descriptor(), &byte, 1, MSG_PEEK | MSG_DONTWAIT) == 0) {
            disconnect();
            return failWith(ERROR_NO_DATA);
        }
        return early ? failWith(ERROR_PIPE_CONNECTED) : true;
    }

    bool disconnect() {
        if (!socket_.open()) return failWith(ERROR_PIPE_NOT_CONNECTED);
        socket_.close();
        // The listener stays open throughout, so the next client can connect before connect() is
        // called again.
        becomeFree();
        return true;
    }

private:
    static std::chrono::steady_clock::time_point now() { return std::chrono::steady_clock::now(); }
    void becomeFree() { file_->state().word = 1; }

    std::unique_ptr<SharedFile> file_;
    const std::string path_;
    Descriptor listener_;
};

// The name behind "\\.\pipe\"; empty for every other name.
std::u16string pipeName(std::u16string_view name) {
    // "\\.\pipe\Jobs\a" gives "JOBS\A": the server is ".", and the 6 characters of "\PIPE\" are
    // cut off. Other computers' names are refused, as is the prefix with nothing behind it.
    if (!name.starts_with(u"\\\\")) return {};
    const std::size_t host = name.find(u'\\', 2);
    if (host == std::u16string_view::npos) return {};
    const std::u16string server = folded(name.substr(2, host - 2));
    const std::u16string rest = folded(name.substr(host));
    if (!rest.starts_with(u"\\PIPE\\") || (server != u"." && server != computerName())) return {};
    return rest.substr(6);
}

// Where the server's ends of one name lie.
class Instances {
public:
    explicit Instances(const std::u16string& name) : name_(name) {
        if (isService_) folder_ = serviceFolder();
    }
    // Empty when there is no place for it.
    std::string path(unsigned instance) const {
        // The third end of "JOBS" is "JOBS\2", as counting starts at 0.
        const std::u16string own = name_ + u"\\" + toUtf16(std::to_string(instance));
        if (!isService_) return sharedFilePath("pipes", own);
        return folder_.empty() ? folder_ : sharedFilePathIn(folder_, own);
    }

private:
    // A reference: the caller's string must outlive this object. It also has to be declared before
    // isService_, whose initial value reads it.
    const std::u16string& name_;
    const bool isService_ = name_.starts_with(u"JNL") || name_ == u"LANFREE";  // for all homes of a user
    std::string folder_;
};

Descriptor connectTo(const std::string& path) {
    const SocketAddress address(path);
    Descriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (socket.open() && connect(socket.number(), address.get(), address.size) != 0) return {};
    return socket;
}

// Goes through the server's ends until one answers true. Error 2 when there is no end,
// 231 when none did.
bool anyInstance(const std::u16string& name, auto visit) {
    const Instances instances(name);
    // One end that could be opened is enough to turn this into "busy". Missing numbers are
    // skipped, not taken for the end of the row, since an earlier end may have closed before a
    // later one.
    DWORD error = ERROR_FILE_NOT_FOUND;
    for (unsigned instance = 0; instance < mostInstances; ++instance) {
        const std::string path = instances.path(instance);
        bool existed = false;
        const auto file =
            path.empty() ? nullptr : SharedFile::open(path, SharedFile::Kind::pipe, {}, false, existed);
        if (!file) continue;
        if (visit(*file, path)) return true;
        error = ERROR_PIPE_BUSY;
    }
    return failWith(error);
}

}  // namespace

bool isPipeName(std::u16string_view name) {
    return !pipeName(name).empty();
}

HANDLE openPipe(std::u16string_view name) {
    Descriptor socket;
    anyInstance(pipeName(name), [&](SharedFile& file, const std::string& path) {
        std::uint32_t free = 1;
        // Of several clients only one swaps the 1 for 0; the rest go on to the next end. If the
        // connection then fails, the search goes on too, and the server frees the word again while
        // it waits in connect().
        if (file.state().word.compare_exchange_strong(free, 0)) socket = connectTo(path);
        return socket.open();
    });
    if (!socket.open()) return INVALID_HANDLE_VALUE;
    return openHandle(std::make_shared<PipeEnd>(std::move(socket)));
}

void removeLeftPipes() {
    const Machine* const machine = current<Machine>();
    for (const std::string& folder : {serviceFolder(), machine ? machine->file("pipes") : std::string()}) {
        std::error_code error;
        for (const std::string& name : namesIn(folder, error)) {
            const std::size_t end = name.rfind(".socket");
            if (end == name.npos && folder == serviceFolder()) continue;  // it has other things, too
            // "ab.socket" and "ab" both lead to "ab"; a name without the ending is kept whole.
            const std::string path = folder + "/" + name.substr(0, end);
            SharedFile::removeLeft(path, path + ".socket");
        }
    }
}

void limitPipeWrites(HANDLE pipe, DWORD milliseconds) {
    const auto* const end = objectOf<PipeEnd>(pipe);
    // 1500 ms become 1 s and 500000 µs. A value of 0 means no limit to the system. The time counts
    // for each send, so a write that gets on in parts may take longer.
    const timeval limit = {.tv_sec = milliseconds / 1000, .tv_usec = milliseconds % 1000 * 1000};
    if (end) setsockopt(end->descriptor(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
}

bool isPipePartnerTrusted(HANDLE pipe) {
    const auto* const end = objectOf<PipeEnd>(pipe);
    ucred partner;
    socklen_t size = sizeof partner;
    // The system noted these credentials when the connection was made; only root and this
    // process's effective user pass. A handle that is no pipe gives false.
    return end && getsockopt(end->descriptor(), SOL_SOCKET, SO_PEERCRED, &partner, &size) == 0 &&
           (partner.uid == 0 || partner.uid == geteuid());
}

}  // namespace zar

BOOL CreatePipe(HANDLE* reading, HANDLE* writing, const void*, DWORD) {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return zar::failWithErrno();
    // A socket pair carries data both ways; this makes it one-way, and writing to the reading end
    // fails.
    shutdown(ends[0], SHUT_WR);
    *reading = zar::openHandle(std::make_shared<zar::PipeEnd>(zar::Descriptor(ends[0])));
    *writing = zar::openHandle(std::make_shared<zar::PipeEnd>(zar::Descriptor(ends[1])));
    return *reading && *writing;
}

HANDLE CreateNamedPipeW(const WCHAR* name, DWORD, DWORD, DWORD instances, DWORD, DWORD, DWORD, const void*) {
    using zar::SharedFile;
    const std::u16string bare = zar::pipeName(name);
    if (bare.empty()) return zar::failWith(ERROR_INVALID_NAME), INVALID_HANDLE_VALUE;
    const zar::Instances ends(bare);
    // However many instances are asked for, 16 is the limit: 255 tries the numbers 0 to 15.
    for (DWORD instance = 0; instance < std::min<DWORD>(instances, zar::mostInstances); ++instance) {
        const std::string path = ends.path(instance);
        if (path.empty()) return zar::failWith(ERROR_NOT_SUPPORTED), INVALID_HANDLE_VALUE;
        bool existed = false;
        auto file = SharedFile::open(path, SharedFile::Kind::pipe, {}, true, existed);
        if (!file) return INVALID_HANDLE_VALUE;
        // This number belongs to an end that exists already, so the next one is tried.
        if (existed) continue;
        const auto server = std::make_shared<zar::PipeServer>(std::move(file), path);
        return server->listen() ? zar::openHandle(server) : INVALID_HANDLE_VALUE;
    }
    return zar::failWith(ERROR_PIPE_BUSY), INVALID_HANDLE_VALUE;
}

BOOL ConnectNamedPipe(HANDLE pipe, const std::stop_token& stop, DWORD milliseconds) {
    auto* server = zar::objectOf<zar::PipeServer>(pipe);
    // Stays empty for an endless wait; 0 ms becomes a deadline that is past after one look.
    zar::Deadline until;
    if (milliseconds != NMPWAIT_WAIT_FOREVER)
        until = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
    return server && server->connect(stop, until);
}

BOOL DisconnectNamedPipe(HANDLE pipe) {
    auto* server = zar::objectOf<zar::PipeServer>(pipe);
    return server && server->disconnect();
}

BOOL WaitNamedPipeW(const WCHAR* name, DWORD milliseconds) {
    using namespace std::chrono;
    const std::u16string bare = zar::pipeName(name);
    const auto until = steady_clock::now() + std::chrono::milliseconds(milliseconds);
    // Only looks at the word and does not take it. Another client may be faster, so opening the
    // pipe afterwards can still find it busy.
    while (!zar::anyInstance(
        bare, [](zar::SharedFile& file, const std::string&) { return file.state().word == 1; })) {
        // No end at all fails at once; waiting is only for ends that are taken.
        if (GetLastError() != ERROR_PIPE_BUSY) return FALSE;
        if (milliseconds != NMPWAIT_WAIT_FOREVER && steady_clock::now() >= until)
            return zar::failWith(ERROR_SEM_TIMEOUT);
        std::this_thread::sleep_for(5ms);
    }
    return TRUE;
}

BOOL PeekNamedPipe(HANDLE pipe, void* buffer, DWORD size, DWORD* read, DWORD* available, DWORD* left) {
    auto* end = zar::objectOf<zar::PipeEnd>(pipe);
    DWORD got = 0;
    DWORD waiting = 0;
    // Without a buffer the size is taken as 0, and peek() still tells how much is waiting and
    // whether the partner is there.
    if (!end || !end->peek({static_cast<BYTE*>(buffer), buffer ? size : 0}, got, waiting)) return FALSE;
    if (read) *read = got;
    if (available) *available = waiting;
    if (left) *left = 0;  // parts of messages, which byte pipes have not
    return TRUE;
}
