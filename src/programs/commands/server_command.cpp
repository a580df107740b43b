/*
 * Turns the words of the command line into a ServerCommand and runs the storage server from it
 * until a signal, a halt or a change of its store ends it. Parsing only notes a problem as text,
 * and serve looks neither at that nor at wantsHelp, so both have to be looked at before serve is
 * called. serve checks the folder before it starts the engine, and takes a port only when the
 * store is open. Whatever fails on the way prints one text and gives the status 12. What serve
 * makes lives in its locals, whose order therefore matters, until serveClients returns.
 */
#include "programs/commands/server_command.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <new>
#include <optional>

#include "admin/crash_report.h"
#include "base/codes.h"
#include "base/files/files.h"
#include "base/files/log_file.h"
#include "base/files/long_path.h"
#include "base/text/format.h"
#include "base/threads/mutex.h"
#include "base/threads/shutdown.h"
#include "engine/engine.h"
#include "localdb/codes.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/files/links.h"
#include "platform/files/open_file_limit.h"
#include "platform/names/path_map.h"
#include "platform/processes/service_output.h"
#include "platform/text/digits.h"
#include "platform/text/text.h"
#include "programs/known_stores.h"
#include "programs/orderly_end.h"
#include "programs/own_certificate.h"
#include "programs/shown_names.h"
#include "session/prompts.h"
#include "session/transport/tls.h"
#include "storage/containers/strange_parts.h"
#include "storage/disk_failures.h"
#include "storage/storage_server.h"
#include "storage/store_folder.h"

namespace zar {
namespace {

constexpr std::string_view firstOptions = "* Options of the storage server's own engine\n";

// Returns the status, so that a caller can print and leave in one statement.
int fail(const std::string& why) {
    std::fprintf(stderr, "%s\n", why.c_str());
    return 12;
}

// Also true of one that can't be looked at for a moment: without it other rules would hold, and delete what
// its own keep.
bool mayBeThere(const std::u16string& file) {
    // Errors that say nothing about whether the file exists. With another error it counts as
    // missing.
    constexpr DWORD passing[] = {ERROR_TOO_MANY_OPEN_FILES, ERROR_NOT_ENOUGH_MEMORY, ERROR_NETNAME_DELETED};
    DWORD error = 0;
    // The order matters: the call fills error before the right side reads it.
    return uc_GetFileAttributes(file, error) != INVALID_FILE_ATTRIBUTES ||
           std::ranges::find(passing, error) != std::end(passing);
}

bool readPort(const std::string& typed, std::uint16_t& port) {
    constexpr std::uint16_t highest = 32767;  // that clients know
    // 1500 passes, 0 and 40000 don't. After a false answer port can still hold the number that was
    // refused, so a caller has to note the problem.
    return readNumber(typed, port) && port > 0 && port <= highest;
}

// By one name, also with a "/" at its end and while it is missing.
std::string realFolder(const std::string& typed, std::error_code& denied) {
    // Adding "data" and taking the parent again drops a slash at the end: "/b/" and "/b" both
    // become "/b/data" and then "/b". The second step resolves links in the part of the path that
    // exists, and keeps the rest.
    const std::filesystem::path inside = std::filesystem::absolute(typed, denied) / "data";
    return std::filesystem::weakly_canonical(inside.parent_path(), denied);
}

void rememberStore(const std::string& home, const std::string& folder, const std::string& opened) {
    const LeftToOwner left(home);
    std::error_code failed;  // without a home nothing is remembered
    // True only for a folder that was made just now. One that was there already keeps the rights
    // that it has.
    if (std::filesystem::create_directories(home, failed))
        std::filesystem::permissions(home, std::filesystem::perms::owner_all, failed);
    KnownStores(home).remember(folder, opened);
}

// An agent tells its server nothing, and believes only what that has written into their folder.
class MeetsAnybody final : public SessionPrompts {
    // Success without a question. This is in force only when serve has been given the address of
    // another server.
    Rc meetServer(const ServerMeeting&) override { return {}; }
};

// Once in its log, which has everything else already.
class TellsRepair final : public DiskWatcher {
public:
    explicit TellsRepair(std::string folder) : folder_(std::move(folder)) {}
    void failed(const std::string&) override {}
    void catalogueDamaged() override {
        // The exchange lets one caller write, also when several threads meet the damage at once.
        if (!told_.exchange(true)) (void)errorLogWrite(damagedCatalogueText(folder_));
    }

private:
    const std::string folder_;
    std::atomic<bool> told_{false};
};

// All of its log: 'journalctl -u zarserver' shows it also when the disk fails that the log lies on.
class SaysAloud final : public LogListener {
public:
    // Keeps references to the output and the other listener, so both must live longer than this.
    SaysAloud(ServiceOutput& output, LogListener& administrators, std::string log)
        : output_(output), administrators_(administrators), log_(std::move(log)) {}
    void wrote(std::string_view text) override {
        while (text.ends_with('\n')) text.remove_suffix(1);
        // One line break ends the text whatever it came with: "a" and "a\n\n" both go out as
        // "a\n".
        std::string line = std::string(text) + '\n';
        // The notice goes out in the same write as the text, so the count is forgotten only when
        // the notice got through, too.
        if (missed_ != 0)
            line.insert(
                0, formatNarrow("Nobody has read this for a while: what is missing here (%u) stands in %s.\n",
                                missed_, log_));
        // After three writes that failed, the next one begins with a notice of 3. The texts
        // themselves are not kept for later, which is why the notice names the log.
        missed_ = output_.write(line) ? 0 : missed_ + 1;
        // Told whether the output took the line or not.
        administrators_.wrote(text);
    }

private:
    ServiceOutput& output_;
    LogListener& administrators_;
    const std::string log_;
    unsigned missed_ = 0;  // lines
};

// Its own, where the owner has given none.
std::shared_ptr<const TlsServer> certificateOf(const ServerCommand& command) {
    // The key has a default of its own: with a certificate named and no key, "server.key" in the
    // directory is still the one that is tried.
    const std::string key = command.key.empty() ? command.directory + "/server.key" : command.key;
    // A key named without a certificate goes with the server's own "server.pem". The result can be
    // null, and serve then refuses to start.
    return command.certificate.empty() ? ownCertificate(command.directory + "/server.pem", key)
                                       : loadCertificate(command.certificate, key);
}

// Until somebody stops it, or it can't go on.
int serveClients(StorageServer& server, pkCondBlock& wished, const ServerCommand& command,
                 const std::string& folder, const std::string& fingerprint) {
    // The handler only wakes the loop below; the server is stopped on this thread.
    const StopAtInterrupt interrupt([&] { wished.post(); });
    std::printf("Serving %s at port %u\nCertificate %s\n", command.directory.c_str(), server.port(),
                fingerprint.c_str());
    // Into a pipe or a file, stdout would hold these lines back, and whoever waits for the port
    // would not see it.
    std::fflush(stdout);
    const auto waits = [&] {
        const pkMutexGuard hold(wished.mutex());
        // True when two seconds went by without a post: then the loop looks at the store again. A
        // post, from a signal or from the server's halt, gives another result and ends the loop.
        return wished.timedWait(std::chrono::seconds(2)) == rc::timedOut;
    };
    bool isOutdated = false, isGone = false;
    while (!isOutdated && !isGone && waits()) {
        try {
            // When a look throws, both flags are still false, and the loop waits for its next
            // turn.
            isOutdated = server.isOutdated();
            isGone = server.isGone();
        } catch (const std::bad_alloc&) {  // clients are served: it looks again
        }
    }
    // Comes before the reason is told, whichever way the loop ended.
    server.stop();
    // A store that is both gone and outdated is told of as gone. A stop that was asked for has
    // neither flag and gives 0.
    if (isGone) return fail(KnownStores::goneText(folder));
    // The system's service then starts the newer program, and clients go on with that.
    return isOutdated ? fail(failureText(rc::dbDownlevel, command.directory, Issue::shown)) : 0;
}

}  // namespace

std::u16string copiedSettingsOf(const std::u16string& folder) {
    return folder + u"\\copied.opt";
}

std::u16string settingsFileOf(const std::u16string& folder) {
    const std::u16string copied = copiedSettingsOf(folder);
    // The copy wins over "server.opt", also when it could not be looked at for a passing reason.
    // The path returned is therefore no promise that the file can be read, or, for "server.opt",
    // that it exists.
    return mayBeThere(copied) ? copied : folder + u"\\server.opt";
}

Rc readSettingsOfStore(const std::u16string& file, StorageSettings& settings, std::string& problem) {
    std::u16string wrong;
    // Set before the file is looked for, so that it holds for a store without one, too.
    settings.isWritten = true;
    // A missing file is no failure: the settings stay as the caller gave them.
    const Rc rc = mayBeThere(file) ? readStorageSettings(file, settings, wrong) : rc::success;
    // When the reader leaves wrong empty, it has found no fault to name in the text, and the
    // problem speaks of reading instead.
    if (rc.failed())
        problem = typedPathOf(file) + (wrong.empty() ? " can't be read now." : ": " + toUtf8(wrong));
    return rc;
}

// Goes through all arguments even after a problem. A later fault in an option replaces the text of
// an earlier one, while the texts about two directories or none give way to what is there already.
ServerCommand readServerCommand(const std::vector<std::string>& arguments) {
    ServerCommand command;
    for (std::string argument : arguments) {
        // Two dashes count as one: "--port=1600" is read as "-port=1600".
        if (argument.starts_with("--")) argument.erase(0, 1);
        const std::size_t equals = argument.find('=');
        const std::string name = argument.substr(0, equals);
        // Divided at the first "=", so "-key=a=b" has the value "a=b". Without one the value is
        // empty, and "-settings" alone counts as not given.
        const std::string value = equals == argument.npos ? "" : argument.substr(equals + 1);
        // Reading goes on after this. Help alone also ends with the problem "Which directory?", so
        // wantsHelp has to be asked for before the problem is.
        if (argument == "help" || argument == "-h" || argument == "-help") {
            command.wantsHelp = true;
        } else if (!argument.starts_with('-')) {
            constexpr std::string_view ofService[] = {"start", "stop", "restart", "status"};
            std::error_code unseen;
            // A folder that really has such a name here is taken as the directory. Only when
            // nothing of that name exists is it a mistaken command.
            if (std::ranges::find(ofService, argument) != std::end(ofService) &&
                !std::filesystem::exists(argument, unseen))
                command.problem = "'sudo systemctl " + argument +
                                  " zarserver' does that. What follows zarserver itself is a directory.";
            // Must stand before the assignment, as directory still has the earlier operand here.
            if (!command.directory.empty() && command.problem.empty())
                command.problem = "One directory has all backups, not two.";
            command.directory = argument;
        } else if (name == "-port") {
            if (!readPort(value, command.port))
                command.problem =
                    "\"" + value + "\" is no port that clients can reach: they take 1 to 32767.";
        } else if (name == "-agentof") {
            // The last colon divides them: "srv:1600" gives "srv" and 1600. Without a colon the
            // whole value is the address, and the port stays at 1500.
            const std::size_t colon = value.rfind(':');
            command.agentOf = value.substr(0, colon);
            if (colon != value.npos && !readPort(value.substr(colon + 1), command.agentOfPort))
                command.problem = "\"" + value + "\" names no server.";
        } else if (name == "-settings") {
            command.settings = value;
        } else if (name == "-certificate") {
            command.certificate = value;
        } else if (name == "-key") {
            command.key = value;
        } else if (name == "-tls" && (value == "required" || value == "optional")) {
            // Another value than these two ends in the last branch as an unknown argument. Without
            // the option the demand stays at otherMachines.
            command.tlsDemand = value == "required" ? TlsDemand::everybody : TlsDemand::nobody;
        } else {
            command.problem = "What is \"" + argument + "\"?";
        }
    }
    if (command.directory.empty() && command.problem.empty()) command.problem = "Which directory?";
    return command;
}

int serve(const ServerCommand& command) {
    raiseOpenFileLimit();  // each client needs some
    if (const std::string lacking = lackingMeansText(); !lacking.empty()) return fail(lacking);
    std::error_code denied;
    const std::string home = homeDirectory(), folder = realFolder(command.directory, denied);
    const KnownStores known(home);
    if (const StoreState state = known.stateOf(folder, StoreUse::change); state.rc.failed())
        return fail(state.refusal);
    // Missing only when the look itself worked. With an error in denied the data may be there
    // unseen, and a known store must not be called gone for that. The look has to come first,
    // since it sets denied.
    const bool isMissing = !std::filesystem::exists(folder + "/data", denied) && !denied;
    // Only a store that is known can be gone. An unknown folder without data passes, as a new
    // store.
    if (known.has(folder) && (isMissing || KnownStores::isEmptied(folder)))
        return fail(KnownStores::goneText(folder) + known.beginAnewText(folder));
    // What is asked of it from now on is true of what is served.
    StoreFolder store(followLinks(windowsPathOf(command.directory)));
    // A folder that exists has to open already here; one that is still missing is left to the
    // second open further down.
    if (std::filesystem::exists(folder, denied) && store.open().failed()) return fail(unreadableText(folder));
    if (const std::string held = heldPartText(store.nameOf({})); !held.empty()) return fail(held);
    if (const std::string owner = strangerOwning(store.linuxName() + "/data"); !owner.empty())
        return fail(
            "Machines' backups don't go to " + folder + ": " + owner +
            " could read them there. Give that folder, with all that is in it, to root alone, or name "
            "another one.");
    // Asked before the store is opened for serving, as it tells a new store from one that has
    // something. Exposed, a new one is refused, and an old one is served with a warning.
    const bool begins = KnownStores::look(folder).failed();
    if (const std::string exposed = KnownStores::exposedText(folder, store.linuxName()); !exposed.empty()) {
        if (begins) return fail(exposed);
        std::printf("%s\n", exposed.c_str());
    }
    // Advice for a new store: none of the three texts stops the start.
    if (begins)
        for (const std::string& text : {KnownStores::sharedText(folder), KnownStores::readableText(folder),
                                        KnownStores::ownDiskText(folder)})
            if (!text.empty()) std::printf("%s\n", text.c_str());
    // Stands before the engine, whose outputs refer to it: locals end in reverse order, so the
    // engine goes first.
    ServiceOutput output;
    Engine engine;
    EngineSettings settings;
    settings.outputs.fill([&](std::u16string_view text) { (void)output.write(toUtf8(text)); });
    // A server and its agent can share the directory, so each has a home of its own in it, with
    // its own log.
    const std::string own = command.directory + (command.agentOf.empty() ? "/engine" : "/agent");
    settings.home = own;
    settings.firstOptions = firstOptions;
    if (Rc rc = engine.dsInitProgram(std::move(settings)); rc.failed())
        return fail("Nothing can be written to " + command.directory + ".");
    const CrashReports crashReports(windowsPathOf(own));

    StorageSettings storage;
    const std::u16string& directory = store.path();
    std::string problem;
    const bool hasOwnFile = command.settings.empty();
    const std::u16string copy = copiedSettingsOf(directory);
    // Named here directly and not through settingsFileOf: a copy left by a run with -settings must
    // not hold when the store's own file is in use again.
    const std::u16string settingsFile =
        hasOwnFile ? directory + u"\\server.opt" : windowsPathOf(command.settings);
    // A file that was named has to exist, whereas without "server.opt" the server starts with its
    // defaults. readSettingsOfStore would let both pass.
    if (!command.settings.empty() && !psFileExists(settingsFile))
        return fail(command.settings + " is missing.");
    if (readSettingsOfStore(settingsFile, storage, problem).failed()) return fail(problem);
    if (!storage.authentication)
        std::printf(
            "AUTHENTICATION OFF lets older programs sign on as any node, without its password. Those of "
            "this version refuse to sign on, since somebody in the server's place would ask for that.\n");
    const std::shared_ptr<const TlsServer> tls = certificateOf(command);
    if (!tls)
        return fail((command.certificate.empty() ? command.directory + "/server.pem" : command.certificate) +
                    " and its key are missing, or no pair." +
                    (command.certificate.empty()
                         ? " When both are gone, new ones are made, which each machine "
                           "is asked to accept."
                         : ""));

    MeetsAnybody prompts;
    // Filled for an agent only, and declared out here so that the prompts stay in force until
    // serve returns.
    std::optional<Present<SessionPrompts>> present;
    if (!command.agentOf.empty()) {
        present.emplace(prompts);
        storage.agentOf = toUtf16(command.agentOf);
        storage.agentOfPort = command.agentOfPort;
        // It does not stream what a server has begun: clients ask for each object by its number.
        storage.functions.set(ServerFunction::version4_2, false);
    }
    // In force before the store is opened, so that damage found then can reach it.
    TellsRepair tellsRepair(folder);
    const Present<DiskWatcher> watched(tellsRepair);
    // Must live longer than the server, whose halt handler refers to it.
    pkCondBlock wished;  // that it ends
    if (const Rc rc = store.open(); rc.failed())
        return fail(failureText(rc, command.directory, Issue::shown));
    // The settings are moved away here, so what changes them has to stand above, and nothing may
    // read them below.
    StorageServer server(store, std::move(storage));
    server.onHalt([&] { wished.post(); });
    // Follows the log before the server opens, so that what opening writes there is heard, too.
    SaysAloud saysAloud(output, server.messages(), own + "/zarerror.log");
    const Present<LogListener> followed(saysAloud);
    if (Rc rc = server.open(); rc.failed())
        return fail(rc == rc::dbCorrupt ? damagedCatalogueText(folder)
                                        : failureText(rc, command.directory, Issue::shown));
    (void)server.beginChanges({});                  // its clients have the keys
    const bool isAgent = !command.agentOf.empty();  // what holds in the folder is its server's decision
    // Removed only when the server has opened with "server.opt". If it went earlier, a start that
    // fails would already have changed what settingsFileOf answers.
    if (hasOwnFile && !isAgent) DeleteFileW(copy.c_str());
    // A copy is named only for a server that runs with -settings; an agent never leaves one.
    server.followSettings(settingsFile, hasOwnFile || isAgent ? std::u16string() : copy);
    // Only after the store has opened: a folder that never worked would otherwise be called gone
    // at the next start.
    rememberStore(home, folder, store.linuxName());
    if (Rc rc = server.listenTcp(command.port, tls, command.tlsDemand); rc.failed())
        return fail("Port " + std::to_string(command.port) +
                    " can't be used: another program has it, or it is only root's.");
    (void)server.listenSharedMemory(server.port());  // without it clients here use the network, too
    // The pipe is tried for an agent only. When it can't be had, the agent goes on, and the text
    // names the port that still leads to it.
    if (isAgent && server.listenPipe(u"\\\\.\\pipe\\lanfree").failed())  // where ENABLELANFREE alone leads
        std::printf(
            "Another storage agent answers clients that only have ENABLELANFREE YES. To this one "
            "LANFREECOMMMETHOD TCPIP and LANFREETCPPORT %u lead.\n",
            server.port());
    return serveClients(server, wished, command, folder, tls->fingerprint());
}

}  // namespace zar
