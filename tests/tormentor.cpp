// Makes life hard for zarc, zarserver and zarjournal: they are killed at any moment, run out of disk,
// find bytes changed, their catalogue gone or an older one in its place, and hear nonsense. Whatever
// happens, each file that was reported as backed up comes back whole or is named as damaged.
//
// Where root runs it, the backups ask the journal what has changed.
//
//     tormentor BIN [SEED [ROUNDS]]
//
// The same seed torments in the same way, as far as processes allow. After a fault the folder
// stays, and the last lines tell what was done.
#include <arpa/inet.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <map>
#include <optional>
#include <random>
#include <set>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Backs up a folder that keeps changing, disturbs the programs and compares what they restore with
// a record of what may come back. Each round changes files, picks one torment and in about one of
// three cases restores everything. reported_ holds the tree of the last backup that succeeded,
// since_ and moved_ what has been there after it, and damage_ what checks have said; verify judges
// each restored file by these. The choices come from one seeded generator, so an added or dropped
// draw changes the rest of a run. The first round with a fault ends a life, and main strings lives
// of up to 30 rounds together.
std::string contentOf(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Owns the folder under /tmp, the small disk in it and the processes of server and journal. The
// constructor starts the journal; a server comes in the middle of run.
class Tormentor {
public:
    Tormentor(fs::path programs, unsigned seed) : programs_(std::move(programs)), random_(seed) {
        char name[] = "/tmp/zar-tormentor.XXXXXX";
        top_ = mkdtemp(name);
        fs::create_directory(source());
        // The backups have a small disk of their own, where that is allowed.
        fs::create_directory(disk());
        // Mounting takes privileges. Without them the disk is a plain folder, and torment leaves
        // out the case that fills it.
        hasDisk_ = mount("tmpfs", disk().c_str(), "tmpfs", 0, "size=500m") == 0;
        // Set before the first program starts, since each child inherits it.
        setenv("ZAR_HOME", (disk() / "home").c_str(), 1);
        startJournal();
    }
    ~Tormentor() {
        stopServer(SIGTERM);
        // Must come before the journal is stopped, as the list is read from the handles of the
        // running process.
        const std::vector<fs::path> left = filesOfJournal();
        stopJournal(SIGTERM);
        close(watch_);
        for (const fs::path& file : left) fs::remove(file);
        // After a fault the folder and the mounted disk stay for whoever looks into it.
        if (!faults_.empty()) return;
        // Unmounted first, so that remove_all finds an empty folder where the disk was. MNT_DETACH
        // works even if something still uses it.
        if (hasDisk_) umount2(disk().c_str(), MNT_DETACH);
        fs::remove_all(top_);
    }

    bool run(int rounds) {
        for (int round = 0; round < rounds && faults_.empty(); ++round) {
            // The first half works with a local store, the second with a server: of 30 rounds, 0
            // to 14 are local. With a single round the server starts at once.
            if (round == rounds / 2) useServer();
            changeFiles();
            torment();
            if (below(3) == 0) verify();
        }
        // The rounds may have ended without a verify, so a quiet backup and a restore close each
        // life that is still free of faults.
        if (faults_.empty()) {
            backUp();
            verify();
        }
        for (const std::string& fault : faults_) std::printf("FAILED: %s\n", fault.c_str());
        std::printf("%zu runs; %zu files came back as they were, %zu were named\n", runs_, whole_, named_);
        if (faults_.empty()) return true;
        std::printf("Everything is in %s. What was done:\n", top_.c_str());
        for (const std::string& deed : deeds_) std::printf("  %s\n", deed.c_str());
        return false;
    }

private:
    // Gives 0 to end - 1. An end of 0 would divide by zero, so callers with a size that may be 0
    // check it first or add 1.
    unsigned below(unsigned end) { return static_cast<unsigned>(random_() % end); }
    fs::path source() const { return top_ / "source"; }
    fs::path disk() const { return top_ / "disk"; }
    // Asks whether server_ holds a value, not whether a server runs: a stopped one has the value
    // 0, and its store is still the one in use.
    fs::path storage() const { return disk() / (server_ ? "server" : "home/storage"); }
    void did(std::string deed) { deeds_.push_back(std::move(deed)); }

    // --- What may come back ---

    using Tree = std::map<std::string, std::string>;
    // Stands in place of a content where a file is missing. changeFiles writes digits and spaces,
    // so no content of its own can equal it.
    static constexpr const char* absent = "(absent)";

    // Maps paths relative to the folder to contents. Just regular files count, so empty folders go
    // unnoticed, and a missing folder gives an empty tree.
    static Tree treeAt(const fs::path& folder) {
        Tree tree;
        if (!fs::exists(folder)) return tree;
        for (const auto& entry : fs::recursive_directory_iterator(folder))
            if (entry.is_regular_file()) tree[entry.path().lexically_relative(folder)] = contentOf(entry);
        return tree;
    }
    // Starts the record anew from a backup that succeeded. What was possible before it no longer
    // excuses anything. seen_ stays, since it tells how the source looked and not what was sent.
    void backedUp(Tree tree) {
        reported_ = std::move(tree);
        damage_.clear();
        since_.clear();
        moved_.clear();
    }
    // A run that was disturbed may have sent anything that was there since the last whole one. What gets
    // another name while it looks may come to where it has looked before.
    enum class During : bool { nothing, backup };
    // Adds the present state to what may come back. If 1/file3 was reported with A and now has B,
    // since_ gets B for it; if it is gone, since_ gets the mark for absent.
    void remember(During during = During::nothing) {
        Tree now = treeAt(source());
        for (const auto& [name, content] : now) since_[name].insert(content);
        for (const auto& [name, content] : reported_)
            if (!now.contains(name)) since_[name].insert(absent);
        // If 1/file3 with content A becomes 2/file3 during a backup, the run may have passed
        // folder 2 already and miss A. moved_ then keeps verify from demanding A.
        if (during == During::backup)
            for (const auto& [name, content] : seen_)
                if (const auto still = now.find(name); still == now.end() || still->second != content)
                    moved_.insert(content);
        seen_ = std::move(now);
    }

    // While a backup runs it may send each state on the way, so all of them are remembered and no file is
    // ever there in part.
    void changeFiles(During during = During::nothing) {
        // Makes 1 to 30 changes. Of 20 equal chances one renames a folder, one moves a file, one
        // makes a hard link, four delete, and the other 13 write.
        for (unsigned changes = 1 + below(30); changes > 0; --changes) {
            if (during == During::backup) remember(during);
            const fs::path folder = source() / std::to_string(below(6));
            const fs::path file = folder / ("file" + std::to_string(below(40)));
            fs::create_directories(folder);
            const fs::path other = source() / std::to_string(below(6));
            // Takes the error of a rename or link that can't work, such as one from a file that
            // isn't there, which would otherwise throw.
            std::error_code refused;  // some of this makes no sense, depending on what is there
            switch (below(20)) {
                case 0:
                    fs::rename(folder, other, refused);
                    continue;
                case 1:
                    fs::rename(file, other / file.filename(), refused);
                    continue;
                case 2:
                    fs::create_hard_link(file, folder / ("file" + std::to_string(below(40))), refused);
                    continue;
                case 3:
                case 4:
                case 5:
                case 6:
                    fs::remove(file);
                    continue;
            }
            const std::string piece = std::to_string(random_()) + " ";
            std::string content;
            // About one file in 20 has some three million bytes, the others fewer than 20,000. The
            // size is drawn once, before the loop, and 0 gives an empty file.
            for (unsigned size = below(20) == 0 ? 3'000'000 : below(20'000); content.size() < size;)
                content += piece;
            // Outside a backup the file is written in place, which changes its hard links as well.
            // During one it is written aside and renamed over the old name, which takes effect at
            // once and leaves the other links with their old content.
            const fs::path written = during == During::backup ? top_ / "written" : file;
            std::ofstream(written, std::ios::binary) << content;
            if (written != file) fs::rename(written, file);
        }
        remember(during);
    }

    // --- Programs ---

    struct Ended {
        int status = -1;  // -1: killed
        std::string said;
    };
    // Starts a program with its output in a file and returns its process id; the caller has to
    // wait for it. prepare runs in the child, so the environment it sets doesn't reach this
    // process. A program that can't be started shows as status 127.
    pid_t start(const std::vector<std::string>& words, const fs::path& output,
                const std::function<void()>& prepare = {}) {
        const pid_t child = fork();
        if (child != 0) return child;
        // Has to come before the files are opened: startJournal's prepare puts a handle at number
        // 3, which open might otherwise have given to the output.
        if (prepare) prepare();
        const int out = open(output.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600),
                  in = open("/dev/null", O_RDONLY);
        dup2(in, 0);
        dup2(out, 1);
        dup2(out, 2);
        std::vector<char*> arguments;
        for (const std::string& word : words) arguments.push_back(const_cast<char*>(word.c_str()));
        arguments.push_back(nullptr);
        execv(arguments[0], arguments.data());
        // _exit leaves out the clean-up of the parent, of which the child has a copy: its buffered
        // output would be written twice.
        _exit(127);
    }
    // Runs zarc to its end and returns its status and words. With killAfter it is killed after
    // that time or, if meanwhile is given, left alive while that runs.
    Ended zarc(std::vector<std::string> words, std::optional<std::chrono::microseconds> killAfter = {},
               const std::function<void()>& meanwhile = {}) {
        words.insert(words.begin(), programs_ / "zarc");
        if (server_) words.insert(words.end(), reach_.begin(), reach_.end());
        words.push_back("-journalpipe=\\\\.\\pipe\\" + pipe());
        const fs::path output =
            fs::temp_directory_path() / ("zar-tormentor-said." + std::to_string(getpid()));
        const auto begun = Clock::now();
        const pid_t child = start(words, output);
        // Nothing has waited for the child yet, so its id can't have gone to another process, even
        // if it ended before the kill.
        if (killAfter) {
            std::this_thread::sleep_for(*killAfter);
            if (meanwhile)
                meanwhile();
            else
                kill(child, SIGKILL);
        }
        int status = 0;
        while (waitpid(child, &status, WNOHANG) == 0) {
            if (Clock::now() - begun > 10min) {
                faults_.push_back("zarc " + words[1] + " does not end");
                kill(child, SIGKILL);
            }
            std::this_thread::sleep_for(1ms);
        }
        Ended ended{WIFEXITED(status) ? WEXITSTATUS(status) : -1, contentOf(output)};
        fs::remove(output);
        // Undisturbed runs alone set the usual time, from which anyMoment draws. A run cut short
        // would shrink it.
        if (!killAfter) usual_ = std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - begun);
        // SIGKILL is what the tormentor sends itself. Another signal, such as one from a bad
        // memory access, is a fault of zarc.
        if (WIFSIGNALED(status) && WTERMSIG(status) != SIGKILL)
            faults_.push_back("zarc " + words[1] + " ended by signal " + std::to_string(WTERMSIG(status)));
        ++runs_;
        did("zarc " + words[1] + ": " + std::to_string(ended.status));
        return ended;
    }

    void useServer() {
        did("from now on there is a server");
        // A value without a process: from here on storage() means the server's folder, and
        // stopServer has nothing to stop.
        server_ = 0;
        // The server's store is empty, so nothing counts as reported. remember below then notes
        // the present files as ones that may come back.
        backedUp({});
        // Gives 20,000 to 31,999, below the range from which Linux by default takes ports for
        // outgoing connections.
        port_ = 20'000 + below(12'000);
        startServer();
        remember();
    }
    void startServer() {
        const fs::path output = top_ / "served";
        while (true) {
            // Built anew in each turn of the loop, because the port may have moved on.
            reach_ = {"-tcpserveraddress=127.0.0.1", "-tcpport=" + std::to_string(port_),
                      "-password=torment-1", "-commrestartinterval=1", "-commrestartduration=1"};
            // An old "Serving" in the file would pass for the new server's word.
            fs::remove(output);
            server_ =
                start({programs_ / "zarserver", disk() / "server", "-port=" + std::to_string(port_)}, output);
            siginfo_t ended{};
            std::string said;  // perhaps first what it has set right
            while (said.find("Serving") == said.npos && ended.si_pid == 0) {
                std::this_thread::sleep_for(1ms);
                // WNOWAIT leaves an ended server to be waited for, which stopServer does later.
                // The output is read after this, so the last words of a server that has ended are
                // seen as well.
                waitid(P_PID, static_cast<id_t>(*server_), &ended, WEXITED | WNOHANG | WNOWAIT);
                said = contentOf(output);
            }
            if (said.find("Serving") != said.npos) return;
            stopServer(SIGKILL);
            // A port in use is no fault, and the next one is tried. Any other reason ends the
            // attempt.
            if (said.find("another program has it") == said.npos) {
                faults_.push_back("the server does not serve: " + said);
                return;
            }
            ++port_;
        }
    }
    void stopServer(int signal) {
        // The check for 0 matters: kill with the id 0 would signal the tormentor's own process
        // group.
        if (!server_ || *server_ == 0) return;
        kill(*server_, signal);
        int status = 0;
        waitpid(*server_, &status, 0);
        *server_ = 0;
    }
    // As systemd does it: what the service hands over goes to the next one, which so misses nothing.
    std::string pipe() const { return "jnl" + top_.filename().string(); }
    // Plays the part of systemd. The journal sends an open handle to the socket named in
    // NOTIFY_SOCKET; it is kept in watch_ and given to the next journal as handle 3.
    void startJournal() {
        const fs::path output = top_ / "watched", keeper = top_ / "keeper";
        const int socket = ::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
        sockaddr_un address{};
        address.sun_family = AF_UNIX;
        // One byte less than the room is copied, so the zeroed address keeps a zero at its end.
        keeper.string().copy(address.sun_path, sizeof address.sun_path - 1);
        // bind fails where the name already exists, and the one from the last start is still
        // there.
        fs::remove(keeper);
        fs::remove(output);
        if (bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) std::abort();
        journal_ = start({programs_ / "zarjournal", "-pipe=" + pipe()}, output, [&] {
            setenv("NOTIFY_SOCKET", keeper.c_str(), 1);
            if (watch_ < 0) return;
            // A handle that is 3 already has to lose its close-on-exec flag, since dup2 onto
            // itself would change nothing. A copy made by dup2 has no such flag.
            watch_ == 3 ? fcntl(3, F_SETFD, 0) : dup2(watch_, 3);
            // Set in the child after the fork, so getpid gives the very id the journal will have
            // after execv.
            setenv("LISTEN_PID", std::to_string(getpid()).c_str(), 1);
            setenv("LISTEN_FDS", "1", 1);
            setenv("LISTEN_FDNAMES", "changes", 1);
        });
        bool ended = false;
        // Waits for a first whole line or the end of the process. The output is read once more
        // afterwards, as words may have come between the last look and the end.
        while (contentOf(output).find('\n') == std::string::npos && !ended) {
            std::this_thread::sleep_for(1ms);
            ended = waitpid(journal_, nullptr, WNOHANG) != 0;
        }
        const std::string said = contentOf(output);
        if (!said.starts_with("Ready")) {
            if (!ended) stopJournal(SIGKILL);
            // The torments go on without a journal, and restartJournal does nothing from now on.
            // Saying why is enough; ending without a word is a fault.
            journal_ = 0;
            std::printf("Without the journal: %s", said.c_str());
            if (said.empty()) faults_.push_back("zarjournal ends without a word");
        } else if (watch_ < 0) {
            // Taken just when none is held. receiveFile doesn't wait, so the journal has to send
            // the handle before it says "Ready".
            watch_ = receiveFile(socket);
        }
        close(socket);
    }
    // Receives one message with the handle that travels beside its text. Gives -1 if no message is
    // there or it brings no handle.
    static int receiveFile(int socket) {
        char text[100];
        alignas(cmsghdr) char room[CMSG_SPACE(sizeof(int))];
        iovec content{text, sizeof text};
        msghdr message{};
        message.msg_iov = &content;
        message.msg_iovlen = 1;
        message.msg_control = room;
        message.msg_controllen = sizeof room;
        int file = -1;
        if (recvmsg(socket, &message, MSG_DONTWAIT | MSG_CMSG_CLOEXEC) > 0 && CMSG_FIRSTHDR(&message))
            std::memcpy(&file, CMSG_DATA(CMSG_FIRSTHDR(&message)), sizeof file);
        return file;
    }
    void stopJournal(int signal) {
        // An id of 0 or below would make kill reach a whole group or more, not one process.
        if (journal_ <= 0) return;
        kill(journal_, signal);
        waitpid(journal_, nullptr, 0);
        journal_ = 0;
    }
    // It keeps them for the next one.
    std::vector<fs::path> filesOfJournal() const {
        std::vector<fs::path> files;
        std::error_code ended;
        // Follows the links in the process's fd folder and keeps those that lead to /run/. Without
        // a journal the id is 0, the folder doesn't exist, and the list stays empty.
        for (const auto& file : fs::directory_iterator("/proc/" + std::to_string(journal_) + "/fd", ended))
            if (const fs::path path = fs::read_symlink(file, ended); path.string().starts_with("/run/"))
                files.push_back(path);
        return files;
    }
    void restartJournal(During during = During::nothing) {
        if (journal_ <= 0) return;
        // One time in three it is asked to end, otherwise it is killed.
        stopJournal(below(3) == 0 ? SIGTERM : SIGKILL);
        if (below(3) == 0) {
            did("nobody watches for a while");
            // Drops the handle, and with it what it held for the next journal. The following
            // changes are seen by nobody, and startJournal will take a new handle.
            close(std::exchange(watch_, -1));
            changeFiles(during);
        }
        // Here no journal runs either, but unless it was just dropped the handle is still open, so
        // the next one can learn of these changes.
        if (below(2) == 0) changeFiles(during);
        startJournal();
    }

    // Without anybody who uses the store.
    void quietly(const std::function<void()>& deed) {
        const bool serves = server_.has_value();
        stopServer(below(2) == 0 ? SIGTERM : SIGKILL);
        deed();
        if (serves) startServer();
    }

    // --- Torments ---

    void backUp() {
        Ended run = zarc({"incremental", source()});
        // Where data was damaged and the catalogue gone, the server may have lost whom it knew.
        constexpr std::string_view way = "'zaradmc register node ";
        // Takes the name from the server's own advice. In "'zaradmc register node anna'" the words
        // up to the name have 23 characters and the closing quote is at 27, which leaves 4 for
        // anna. Without known damage the same answer stays a failure.
        if (const std::size_t at = run.said.find(way); !damage_.empty() && at != run.said.npos) {
            const std::string name =
                run.said.substr(at + way.size(), run.said.find('\'', at + 1) - at - way.size());
            const pid_t child = start({programs_ / "zaradmc", "-storage=" + (disk() / "server").string(),
                                       "register", "node", name, "password=torment-1"},
                                      top_ / "registered");
            waitpid(child, nullptr, 0);
            run = zarc({"incremental", source()});
        }
        // With 0 and with 4 the backup counts as reported, and the tree becomes what must come
        // back. Nothing changes the source in this process meanwhile, so it can be read
        // afterwards.
        if (run.status != 0 && run.status != 4) {
            faults_.push_back("an undisturbed backup fails: " + run.said);
            return;
        }
        backedUp(treeAt(source()));
    }

    // From 0 up to the whole usual time, so a kill may hit the very start or come when the run is
    // just over.
    std::chrono::microseconds anyMoment() {
        return std::chrono::microseconds(below(static_cast<unsigned>(usual_.count()) + 1));
    }

    void torment() {
        // Without a small disk the last number isn't drawn, and starve, the default, is out of
        // reach. Cases 3 and 6 need a server and are plain backups before there is one.
        switch (below(hasDisk_ ? 11 : 10)) {
            case 0:
                return backUp();
            case 7:
                did("the journal is started anew");
                return restartJournal();
            case 8:
                did("the journal is killed within a backup");
                zarc({"incremental", source()}, anyMoment(), [this] { restartJournal(During::backup); });
                return;
            case 1:
            case 2:
                did("killed within a backup");
                // The result isn't used, and reported_ stays as it was. Whatever the run did send
                // is covered by since_, as changeFiles has remembered the present state.
                zarc({"incremental", source()}, anyMoment());
                return;
            case 3:
                if (!server_) return backUp();
                did("the server is killed within a backup");
                // zarc itself is left alive here and has to cope with a connection that breaks
                // while the server is started anew.
                zarc({"incremental", source()}, anyMoment(), [this] {
                    stopServer(SIGKILL);
                    startServer();
                });
                return;
            case 4:
                return quietly([this] { changeByte(); });
            case 5:
                return quietly([this] { loseCatalogue(); });
            case 6:
                return server_ ? talkNonsense() : backUp();
            case 9:
                return archive();
            default:
                return starve();
        }
    }

    // None before the first backup: without its catalogue such a store counts as emptied, and nothing is
    // used.
    std::vector<fs::path> filesOfStore() const {
        std::vector<fs::path> files;
        if (fs::exists(storage() / "data"))
            for (const auto& entry : fs::directory_iterator(storage() / "data")) files.push_back(entry);
        if (files.empty()) return files;
        if (fs::exists(storage() / "catalogue.db")) files.push_back(storage() / "catalogue.db");
        // A folder is listed in no fixed order. Sorted, the same seed picks the same file again.
        std::ranges::sort(files);
        return files;
    }

    void changeByte() {
        const std::vector<fs::path> files = filesOfStore();
        if (files.empty()) return;
        const fs::path& path = files[below(static_cast<unsigned>(files.size()))];
        const auto size = static_cast<unsigned>(fs::file_size(path));
        if (size == 0) return;
        const unsigned place = below(size);
        std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
        file.seekg(place);
        // Flipping one bit makes sure that the byte differs: 0x41 with bit 1 flipped is 0x43.
        const char changed = static_cast<char>(file.get() ^ (1 << below(8)));
        // Reading has moved the place on by one, and a stream needs a seek between reading and
        // writing.
        file.seekp(place);
        file.put(changed);
        // Closed first, so the check finds the change in the file and not in a buffer.
        file.close();
        did("byte " + std::to_string(place) + " of " + path.filename().string() + " is another one");
        check();
    }

    // Does one of three things: puts an older copy back, keeps a copy for later, or removes the
    // catalogue and has it checked. After the older copy no check follows, so the next run meets
    // it unprepared.
    void loseCatalogue() {
        if (filesOfStore().empty() || !fs::exists(storage() / "catalogue.db")) return;
        const fs::path kept = top_ / "catalogue.older";
        // The copy must be of the same store, since the one kept from the local store would not
        // fit the server's.
        if (below(2) == 0 && fs::exists(kept) && keptFrom_ == storage()) {
            did("an older catalogue takes the place of the newest");
            // These belong to the newest catalogue. Left there, SQLite might apply their newer
            // pages to the older file.
            for (const char* log : {"catalogue.db-wal", "catalogue.db-shm"}) fs::remove(storage() / log);
            fs::copy_file(kept, storage() / "catalogue.db", fs::copy_options::overwrite_existing);
        } else if (below(2) == 0 && !fs::exists(storage() / "catalogue.db-wal")) {
            fs::copy_file(storage() / "catalogue.db", kept, fs::copy_options::overwrite_existing);
            keptFrom_ = storage();
            if (journal_ > 0) std::this_thread::sleep_for(1s);  // it knows the copy by the second
        } else {
            did("the catalogue is gone");
            for (const char* file : {"catalogue.db", "catalogue.db-wal", "catalogue.db-shm"})
                fs::remove(storage() / file);
            check();
        }
    }

    // Damage is named; a catalogue that is damaged or gone is made anew.
    void check() {
        // Read before server_ is emptied in the next line, since storage() depends on it.
        const std::string folder = storage();
        const std::optional<pid_t> server = std::exchange(server_, std::nullopt);  // it needs none
        Ended result = zarc({"check", folder});
        // This status leads to a repair. In half the cases a first one is killed on the way, and
        // the second has to finish on what it left.
        if (result.status == 12) {
            if (below(2) == 0) zarc({"check", "-repair", folder}, anyMoment());
            result = zarc({"check", "-repair", folder});
        }
        if (result.status < 0 || result.status > 8) faults_.push_back("a check fails: " + result.said);
        if (result.status != 0) damage_ += result.said;
        server_ = server;
    }

    // Sends up to 4,999 random bytes over each of 20 connections. The backup at the end shows that
    // the server still serves, since backUp takes a failure for a fault.
    void talkNonsense() {
        did("strangers talk nonsense");
        for (int stranger = 0; stranger < 20; ++stranger) {
            const int line = socket(AF_INET, SOCK_STREAM, 0);
            sockaddr_in address{};
            address.sin_family = AF_INET;
            address.sin_port = htons(static_cast<std::uint16_t>(port_));
            address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
            if (connect(line, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0) {
                std::string bytes(below(5000), '\0');
                for (char& byte : bytes) byte = static_cast<char>(random_());
                (void)!::send(line, bytes.data(), bytes.size(), MSG_NOSIGNAL);
            }
            close(line);
        }
        backUp();
    }

    void starve() {
        did("the disk is full");
        const fs::path filler = disk() / "filler";
        {
            std::ofstream file(filler, std::ios::binary);
            // Writes until the disk takes no more, then the filler is cut by less than three
            // million bytes. So the backup can begin, and runs out of room at a place that differs
            // from time to time.
            while (file << std::string(65536, 'f') << std::flush) {
            }
        }
        std::error_code ignored;
        fs::resize_file(
            filler, fs::file_size(filler) - std::min<std::uintmax_t>(fs::file_size(filler), below(3'000'000)),
            ignored);
        const Ended run = zarc({"incremental", source()});
        // A run that fails for want of room is no fault. It leaves the record as it was.
        if (run.status == 0) backedUp(treeAt(source()));
        fs::remove(filler);
    }

    // --- The proof ---

    // With or without the name of the folder itself.
    static Tree cameTo(const fs::path& target) {
        return treeAt(fs::exists(target / "source") ? target / "source" : target);
    }

    // One that was cut off says so, or somebody deletes what he takes for archived.
    void archive() {
        did("killed within an archive");
        // runs_ grows with each call of zarc, so no two archives of a life share a description.
        const std::string description = "-description=" + std::to_string(runs_);
        const std::vector<std::string> line = {"archive", source().string() + "/", description};
        (void)zarc(line, anyMoment());
        const Tree tree = treeAt(source());
        // The first turn looks at what the killed run left, the second at the same description
        // after a run to its end.
        for (const bool isWhole : {false, true}) {
            if (isWhole) (void)zarc(line);
            const fs::path target = top_ / "retrieved";
            const Ended run = zarc({"retrieve", source().string() + "/", target.string() + "/", description});
            const bool isCutOff = run.said.find("not complete") != run.said.npos;
            // A retrieve that ends with 0 must bring the exact tree and not speak of an incomplete
            // archive. Any other status is accepted after the killed run; after the whole one it
            // must not come with those words.
            if (run.status == 0 ? isCutOff || cameTo(target) != tree : isWhole && isCutOff)
                faults_.push_back("an archive has " + std::to_string(cameTo(target).size()) + " of " +
                                  std::to_string(tree.size()) + " files, status " +
                                  std::to_string(run.status) + "\n" + run.said);
            fs::remove_all(target);
        }
    }

    // A restore that is killed goes on until it has come to its end.
    Ended restore(std::vector<std::string> line) {
        line.push_back("-replace=all");
        if (below(2) == 0) return zarc(line);
        did("killed within a restore");
        Ended run = zarc(line, anyMoment());
        // A restart is killed again in about a third of the turns, so the loop ends sooner or
        // later with one that was left alone.
        while (run.status < 0) {
            const bool again = below(3) == 0;
            run = zarc({"restart", "restore"}, again ? std::optional(anyMoment()) : std::nullopt);
        }
        // Nothing to restart means that the kill came before the restore was noted or after it was
        // done. In the second case a full run must change nothing. If some files were there and
        // the full run changes them, a half-done restore was forgotten.
        if (run.said.find("No restore was interrupted") == run.said.npos) return run;
        const Tree before = treeAt(top_ / "restored");  // it had come to its end, or not begun
        run = zarc(line);
        if (!before.empty() && treeAt(top_ / "restored") != before)
            faults_.push_back("a restore that was killed half done is not known any more");
        return run;
    }

    void verify() {
        const fs::path target = top_ / "restored";
        fs::remove_all(target);
        const fs::path set = top_ / "set";
        // One time in four the restore reads from a backup set made just now. If making it fails,
        // the usual restore is tried instead.
        const bool asSet = below(4) == 0 && zarc({"make", "backupset", set, "-replace=all"}).status == 0;
        std::vector<std::string> line = {"restore", source().string() + "/", target.string() + "/"};
        // The words go behind the command: restore backupset SET SOURCE/ TARGET/.
        if (asSet) line.insert(line.begin() + 1, {"backupset", set});
        const Ended run = restore(std::move(line));
        if (run.status < 0) return;
        const Tree restored = cameTo(target);
        // What only a damaged part of the backups told of has no name any more.
        const std::string said = run.said + damage_;
        // A file counts as named if its path is in the words of this restore or of the checks
        // since the last backup. The message that nobody can say which files are hit excuses every
        // name.
        const auto isNamed = [&](const std::string& name) {
            return said.find("/" + name) != said.npos || said.find("nobody can say which") != said.npos;
        };
        std::set<std::string> names, here, back;
        // First the contents are compared without their names. A reported content that is still in
        // the source has to come back somewhere, unless it moved during a backup or its file is
        // named as damaged.
        for (const auto& [name, content] : treeAt(source())) here.insert(content);
        for (const auto& [name, content] : restored) back.insert(content);
        // Whatever it is called by now: runs that were cut off since take nothing away.
        for (const auto& [name, content] : reported_)
            if (here.contains(content) && !back.contains(content) && !moved_.contains(content) &&
                !isNamed(name))
                faults_.push_back(name + " is still there, and came back by none of its names, status " +
                                  std::to_string(run.status) + "\n" + run.said);
        // Takes the names of both trees, so a file that came back but was not reported is judged
        // as well.
        for (const auto& [name, content] : reported_) names.insert(name);
        for (const auto& [name, content] : restored) names.insert(name);
        for (const std::string& name : names) {
            const auto found = restored.find(name);
            // The two choices differ in type, so this makes a new string, which lives as long as
            // the reference.
            const std::string& now = found == restored.end() ? absent : found->second;
            const auto reported = reported_.find(name);
            const std::string& expected = reported == reported_.end() ? absent : reported->second;
            const auto since = since_.find(name);
            // With A reported and B and a deletion since, the file may come back as A, as B or not
            // at all. Another content is a fault, unless the file is named.
            if (now == expected || (since != since_.end() && since->second.contains(now))) {
                ++whole_;
                continue;
            }
            if (isNamed(name)) {
                ++named_;
                continue;
            }
            faults_.push_back(
                name + " came back " +
                (now == absent ? "not at all" : "with " + std::to_string(now.size()) + " other bytes") +
                ", status " + std::to_string(run.status) + "\n" + run.said);
            // Six faults are enough to see the pattern. What was restored stays in its folder to
            // be looked at.
            if (faults_.size() > 5) return;
        }
        fs::remove_all(target);
    }

    const fs::path programs_;
    // The standard fixes the numbers this generator gives for a seed, so they are the same
    // everywhere.
    std::mt19937 random_;
    fs::path top_, keptFrom_;
    bool hasDisk_ = false;

    // Has three states: empty for the local store, 0 for a server's store without a running
    // server, and otherwise the process id.
    std::optional<pid_t> server_;
    pid_t journal_ = 0;
    int watch_ = -1;  // of the journal, kept open for the next one
    unsigned port_ = 0;
    std::vector<std::string> reach_;

    // The sources of truth for verify: what was reported, what else was there by name, and which
    // contents moved.
    Tree reported_;                                       // as of the last backup that said so
    std::map<std::string, std::set<std::string>> since_;  // what else there was
    std::set<std::string> moved_;                         // while a backup ran
    Tree seen_;                                           // the last that was remembered
    std::string damage_;                                  // what checks have said since that backup
    std::chrono::microseconds usual_{100'000};            // how long a run takes
    std::vector<std::string> deeds_, faults_;
    std::size_t runs_ = 0, whole_ = 0, named_ = 0;
};

}  // namespace

int main(int argc, char** argv) {
    if (argc < 2) {
        std::fprintf(stderr, "tormentor BIN [SEED [ROUNDS]]\n");
        return 2;
    }
    const unsigned seed = argc > 2 ? static_cast<unsigned>(std::atoi(argv[2])) : std::random_device()();
    const int rounds = argc > 3 ? std::atoi(argv[3]) : 100;
    std::printf("seed %u, %d rounds\n", seed, rounds);
    // Each life begins with nothing, so that its disk suffices.
    constexpr int longestLife = 30;
    // Splits the rounds into lives, each with a seed one higher: 70 rounds from seed 5 are 30 with
    // 5, 30 with 6 and 10 with 7.
    for (int done = 0; done < rounds; done += longestLife) {
        const unsigned life = seed + static_cast<unsigned>(done / longestLife);
        const int end = std::min(longestLife, rounds - done);
        // The object is gone at the end of this condition, so its processes, and after a good life
        // its disk, are away before the next begins.
        if (Tormentor(fs::absolute(argv[1]), life).run(end)) continue;
        // Names the seed and the rounds of this life alone. The rounds matter too, since half of
        // them decides when the server comes in.
        std::printf("Again: tormentor %s %u %d\n", argv[1], life, end);
        return 1;
    }
    return 0;
}
