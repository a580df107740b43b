/*
 * Shows a storage agent that it shares a folder with the server. On the server leave() writes a
 * file with a random name and gives that name away; on the agent areThoseOf() asks for such a name
 * over the network and deletes the file in its own folder. If that works, both look at the same
 * place.
 */
#include "storage/server_mark.h"

#include <array>
#include <vector>

#include "base/files/file_replacement.h"
#include "base/files/files.h"
#include "base/files/long_path.h"
#include "base/files/private_files.h"
#include "base/text/format.h"
#include "platform/files/directory_reader.h"
#include "platform/text/text.h"
#include "platform/time.h"
#include "reduction/cipher.h"
#include "session/transport/comm_object.h"
#include "settings/current_options.h"
#include "storage/catalogue/catalogue.h"
#include "wire/all_verbs.h"

namespace zar {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

constexpr std::size_t mostMarks = 100;  // strangers may ask for them
// Two hex digits for each of 16 random bytes. leave() writes just this form, and areThoseOf()
// takes no other.
constexpr std::size_t markLetters = 32;
// Serves twice: as the age at which clear() removes a mark, and as the time for which a yes in
// areThoseOf() holds.
constexpr auto goodFor = 60s;

// Fails only where the server can't be asked. One that answers without a mark gives success and
// leaves `mark` as it was.
Rc askForMark(std::u16string_view host, std::uint16_t port, bool ssl, std::u16string& mark) {
    CommInfo info;
    CommObject server;
    Rc rc = setCommInfo(info, *optGetCurrentOptions(), CommMethod::tcpip, ssl, {toUtf8(host), port, {}});
    info.shmPort = 0;
    if (rc.ok()) rc = server.open(info);
    Received<verb::IdentifyResp> identity;
    Received<verb::QueryConfigResp> configuration;
    if (rc.ok()) rc = ask(server, verb::Identify(), identity);
    if (rc.failed()) return rc;
    server.text.serverCharSet = identity->charSet;
    if (rc = ask(server, verb::QueryConfig(), configuration); rc.failed()) return rc;
    if (configuration->hlAddress.empty()) mark = configuration->ssName.text(server.textRules());
    if (send(server, verb::SignOff()).ok()) (void)server.flushVerbs();
    return {};
}

}  // namespace

// Those that no agent has taken away in time go.
std::size_t ServerMarks::clear() const {
    std::vector<std::u16string> old;
    std::size_t left = 0;
    DirectoryReader reader;
    DirectoryEntry entry;
    if (reader.open(folder()) != 0) return 0;
    while (reader.next(entry)) {
        if (unixSeconds(steps(entry.lastWriteTime)) + goodFor.count() < secondsNow())
            old.push_back(entry.name);
        else
            ++left;
    }
    // Deleted only after the listing, so that the folder does not change while it is read.
    for (const std::u16string& name : old) {
        DWORD ignored = 0;
        uc_DeleteFile(pathOf(name), ignored);
    }
    return left;
}

std::u16string ServerMarks::leave() const {
    // Old marks are cleared before the rest is counted, so abandoned ones don't block new ones for
    // good.
    if (psCreatePrivateDir(folder()).failed() || clear() >= mostMarks) return {};
    std::array<std::uint8_t, markLetters / 2> random;
    if (utRand(random).failed()) return {};
    std::u16string mark;
    for (const std::uint8_t byte : random) mark += formatText(u"%02X", byte);
    return replaceFile(pathOf(mark), std::string_view("\n")).ok() ? mark : std::u16string();
}

bool ServerMarks::areThoseOf(std::u16string_view host, std::uint16_t port) {
    const std::lock_guard lock(mutex_);
    // Only a yes is remembered; after a no the next call asks again. The lock is held while
    // asking, so callers who wait can use the answer.
    if (steady_clock::now() < knownUntil_) return true;
    std::u16string mark;
    if (askForMark(host, port, false, mark).failed()) (void)askForMark(host, port, true, mark);
    // It becomes a path here.
    if (mark.size() != markLetters || mark.find_first_not_of(u"0123456789ABCDEF") != mark.npos) return false;
    DWORD error = 0;
    // Deleting is the proof, and uses the mark up.
    if (!uc_DeleteFile(pathOf(mark), error)) return false;
    knownUntil_ = steady_clock::now() + goodFor;
    return true;
}

}  // namespace zar
