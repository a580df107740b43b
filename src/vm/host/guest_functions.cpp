// What the engine does inside machines, for logins that the guest has checked.
#include <algorithm>
#include <cctype>
#include <map>
#include <mutex>
#include <random>
#include <utility>

#include "base/codes.h"
#include "session/session.h"
#include "vm/host/exports.h"
#include "vm/host/guest/guest_login.h"
#include "vm/host/host.h"
#include "vm/host/services.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

// A login that was checked, with the way into its machine.
class Session {
public:
    Session(VimBinding* binding, Reference vm, const std::string& user)
        : agent(Host::of(binding).domainOf(vm)), login(GuestLogin::in(agent, user)) {}
    GuestAgent agent;
    const std::unique_ptr<GuestLogin> login;
};

// Addresses are good once, for one file.
struct Transfer {
    Reference vm = nullptr;
    std::string user, guestFile;
    bool toGuest = false;
};
std::mutex mutex;
std::map<std::string, Transfer> transfers;

Rc addressFor(VimBinding* binding, const Secret& password, Transfer transfer, std::string& url) {
    Session session(binding, transfer.vm, transfer.user);
    if (const Rc rc = session.login->check(password); rc.failed()) return rc;
    std::random_device random;
    url = "guest:";
    for (int i = 0; i < 4; ++i) url += std::to_string(random()) + '.';
    const std::lock_guard lock(mutex);
    transfers[url] = std::move(transfer);
    return {};
}

// The agent tells of an end once; callers may ask again.
std::map<std::pair<Reference, std::int64_t>, std::int32_t> exitCodes;

}  // namespace

Rc visdkStartProgramInGuest(VimBinding* binding, Reference vm, const std::string& user,
                            const Secret& password, const std::string& command, const std::string& parameters,
                            const std::string& directory, bool wait, std::int64_t& process,
                            std::int32_t timeout) {
    Session session(binding, vm, user);
    if (const Rc rc = session.login->check(password); rc.failed()) return rc;
    GuestAgent::Words words = splitParameters(parameters);
    words.insert(words.begin(), command);
    if (const Rc rc = session.agent.start(session.login->command(directory, words), {}, process);
        rc.failed() || !wait)
        return rc;
    GuestAgent::Ended ended;
    const Rc rc = session.agent.wait(process, ended, std::chrono::seconds(timeout));
    if (rc.failed()) return rc;
    const std::lock_guard lock(mutex);
    exitCodes[{vm, process}] = ended.exitCode;
    return {};
}

Rc visdkTerminateProcessInGuest(VimBinding* binding, Reference vm, const std::string& user,
                                const Secret& password, std::int64_t process, const std::string& name) {
    Session session(binding, vm, user);
    if (const Rc rc = session.login->check(password); rc.failed()) return rc;
    return session.login->end(process, name);
}

Rc visdkCopyFileToGuestURL(VimBinding* binding, Reference vm, const std::string& user, const Secret& password,
                           const std::string& to, std::int64_t, std::string& url) {
    return addressFor(binding, password, {vm, user, to, true}, url);
}
Rc visdkCopyFileFromGuestURL(VimBinding* binding, Reference vm, const std::string& user,
                             const Secret& password, const std::string& from, std::string& url) {
    return addressFor(binding, password, {vm, user, from, false}, url);
}

Rc visdkTransferGuestFile(VimBinding* binding, const std::string& url, const std::u16string& file) {
    Transfer transfer;
    {
        const std::lock_guard lock(mutex);
        const auto found = transfers.find(url);
        if (found == transfers.end()) return failure(rc::hostRefused, "the address is not good any more");
        transfer = std::move(found->second);
        transfers.erase(found);
    }
    Session session(binding, transfer.vm, transfer.user);
    return transfer.toGuest ? session.login->put(linuxPath(file), transfer.guestFile)
                            : session.login->get(transfer.guestFile, linuxPath(file));
}

Rc visdkReadEnvironmentVariableInGuest(VimBinding* binding, Reference vm, const std::string& user,
                                       const Secret& password, const std::string& name, std::string& value) {
    const auto belongs = [](char c) { return c == '_' || std::isalnum(static_cast<unsigned char>(c)); };
    if (!std::ranges::all_of(name, belongs)) return rc::notFound;
    Session session(binding, vm, user);
    if (const Rc rc = session.login->check(password); rc.failed()) return rc;
    return session.login->variable(name, value);
}

Rc visdkListProcessesInGuest(VimBinding* binding, Reference vm, const std::string& user,
                             const Secret& password, const std::vector<std::int64_t>& processes,
                             host::Answer<std::vector<host::GuestProcessInfo*>>& answer) {
    Session session(binding, vm, user);
    if (const Rc rc = session.login->check(password); rc.failed()) return rc;
    const auto store = std::make_shared<host::ObjectStore>();
    auto* const found = store->make<std::vector<host::GuestProcessInfo*>>();
    for (const std::int64_t process : processes) {
        const std::lock_guard lock(mutex);
        const auto known = exitCodes.find({vm, process});
        GuestAgent::Ended ended;
        const Rc rc = known == exitCodes.end() ? session.agent.ended(process, ended) : rc::success;
        if (rc == rc::guestProcessMissing) continue;
        host::GuestProcessInfo* const info = found->emplace_back(store->make<host::GuestProcessInfo>());
        info->pid = process;
        if (rc.failed()) continue;
        if (known == exitCodes.end()) exitCodes[{vm, process}] = ended.exitCode;
        info->exitCode = store->keep(exitCodes[{vm, process}]);
    }
    answer = host::answer(store, found);
    return {};
}

Rc visdkListFilesInGuest(VimBinding* binding, Reference vm, const std::string& user, const Secret& password,
                         const std::string& path, host::Answer<std::vector<host::GuestFileInfo*>>& answer) {
    Session session(binding, vm, user);
    if (const Rc rc = session.login->check(password); rc.failed()) return rc;
    std::vector<GuestLogin::File> files;
    if (const Rc rc = session.login->list(path, files); rc.failed()) return rc;
    const auto store = std::make_shared<host::ObjectStore>();
    auto* const found = store->make<std::vector<host::GuestFileInfo*>>();
    for (GuestLogin::File& file : files) {
        host::GuestFileInfo* const info = found->emplace_back(store->make<host::GuestFileInfo>());
        info->type = std::move(file.type);
        info->path = std::move(file.name);
    }
    answer = host::answer(store, found);
    return {};
}

}  // namespace zar
