#include "vm/host/guest/guest_agent.h"

#include <libvirt/libvirt-qemu.h>

#include <algorithm>
#include <fstream>
#include <thread>

#include "base/codes.h"
#include "base/text/base64.h"
#include "platform/text/digits.h"
#include "vm/host/libvirt/json_text.h"
#include "vm/model/codes.h"
#include "vm/model/machine_records.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr int secondsForAnswer = 60;
constexpr auto toCopy = 1h;
constexpr std::size_t pieceSize = 64 << 10;  // agents do not answer to commands of half a megabyte

// The agent's answers are flat, and their texts Base64 or names of ours: "name":value.
std::string_view valueOf(std::string_view json, std::string_view name) {
    const std::size_t at = json.find("\"" + std::string(name) + "\"");
    if (at == json.npos) return {};
    json.remove_prefix(at + name.size() + 2);
    json.remove_prefix(std::min(json.find_first_not_of(" :"), json.size()));
    if (!json.starts_with('"')) return json.substr(0, json.find_first_of(",}"));
    json.remove_prefix(1);
    return json.substr(0, json.find('"'));
}
std::int64_t numberOf(std::string_view json, std::string_view name) {
    return leadingNumber<std::int64_t>(valueOf(json, name), -1);
}

}  // namespace

Rc GuestAgent::ask(const std::string& command, std::string& answer) {
    if (!domain_) return failure();
    const LibvirtText text(virDomainQemuAgentCommand(domain_.get(), command.c_str(), secondsForAnswer, 0));
    if (!text) return failure();
    answer = text.get();
    return {};
}

bool GuestAgent::isWindows() {
    std::string answer;
    if (!isWindows_)
        isWindows_ =
            ask(R"({"execute":"guest-get-osinfo"})", answer).ok() && valueOf(answer, "id") == "mswindows";
    return *isWindows_;
}

Rc GuestAgent::start(const Words& words, std::string_view input, std::int64_t& process) {
    std::string command =
        R"({"execute":"guest-exec","arguments":{"capture-output":true,"path":)" + quotedJson(words.at(0));
    if (!input.empty()) command += ",\"input-data\":\"" + toBase64(input) + '"';
    command += ",\"arg\":[";
    for (std::size_t i = 1; i < words.size(); ++i) command += (i > 1 ? "," : "") + quotedJson(words[i]);
    std::string answer;
    const Rc rc = ask(command + "]}}", answer);
    process = rc.ok() ? numberOf(answer, "pid") : -1;
    return rc.ok() && process < 0 ? failure(rc::hostRefused, "the guest's agent has started nothing") : rc;
}

Rc GuestAgent::ended(std::int64_t process, Ended& ended) {
    std::string answer;
    if (ask(R"({"execute":"guest-exec-status","arguments":{"pid":)" + std::to_string(process) + "}}", answer)
            .failed())
        return rc::guestProcessMissing;
    if (valueOf(answer, "exited") != "true") return rc::guestProcessRuns;
    constexpr std::int32_t bySignal = 128;
    ended.exitCode = static_cast<std::int32_t>(numberOf(answer, "exitcode"));
    if (ended.exitCode < 0) ended.exitCode = bySignal + static_cast<std::int32_t>(numberOf(answer, "signal"));
    ended.output = fromBase64(valueOf(answer, "out-data")).value_or("");
    return {};
}

Rc GuestAgent::run(const Words& words, std::string_view input, Ended& result, std::chrono::seconds limit) {
    std::int64_t process = 0;
    const Rc rc = start(words, input, process);
    return rc.ok() ? wait(process, result, limit) : rc;
}

Rc GuestAgent::wait(std::int64_t process, Ended& result, std::chrono::seconds limit) {
    const auto end = std::chrono::steady_clock::now() + limit;
    for (auto pause = 2ms;; pause = std::min<std::chrono::milliseconds>(pause * 2, 200ms)) {
        const Rc rc = ended(process, result);
        if (rc != rc::guestProcessRuns) return rc;
        if (std::chrono::steady_clock::now() >= end) break;
        std::this_thread::sleep_for(pause);
    }
    std::int64_t killer = 0;
    const std::string number = std::to_string(process);
    (void)start(
        isWindows() ? Words{"taskkill.exe", "/F", "/T", "/PID", number} : Words{"/bin/kill", "-KILL", number},
        {}, killer);
    return rc::timedOut;
}

Rc GuestAgent::script(const char* text, Words arguments, std::string_view input, Ended& ended,
                      std::chrono::seconds limit) {
    Words words{"/bin/sh", "-c", text, "sh"};
    words.insert(words.end(), std::make_move_iterator(arguments.begin()),
                 std::make_move_iterator(arguments.end()));
    return run(words, input, ended, limit);
}

Rc GuestAgent::open(const std::string& file, const char* mode, std::int64_t& handle) {
    std::string answer;
    const Rc rc = ask(R"({"execute":"guest-file-open","arguments":{"path":)" + quotedJson(file) +
                          ",\"mode\":\"" + mode + "\"}}",
                      answer);
    handle = rc.ok() ? numberOf(answer, "return") : -1;
    return rc;
}

Rc GuestAgent::write(const std::string& guestFile, const std::string& localFile) {
    std::ifstream in(localFile, std::ios::binary);
    std::int64_t handle = 0;
    if (!in) return rc::notFound;
    if (const Rc rc = open(guestFile, "w", handle); rc.failed()) return rc;
    const std::string which = "\"arguments\":{\"handle\":" + std::to_string(handle);
    std::string piece(pieceSize, '\0'), answer;
    Rc rc;
    while (rc.ok() && in) {
        in.read(piece.data(), static_cast<std::streamsize>(pieceSize));
        const std::string some = piece.substr(0, static_cast<std::size_t>(in.gcount()));
        if (some.empty()) break;
        rc = ask(R"({"execute":"guest-file-write",)" + which + ",\"buf-b64\":\"" + toBase64(some) + "\"}}",
                 answer);
        if (rc.ok() && numberOf(answer, "count") != static_cast<std::int64_t>(some.size())) rc = rc::diskFull;
    }
    const Rc closed = ask(R"({"execute":"guest-file-close",)" + which + "}}", answer);
    return rc.failed() ? rc : in.bad() ? rc::readFailed : closed;
}

Rc GuestAgent::read(const std::string& guestFile, const std::string& localFile) {
    std::ofstream out(localFile, std::ios::binary | std::ios::trunc);
    std::int64_t handle = 0;
    if (!out) return rc::accessDenied;
    if (const Rc rc = open(guestFile, "r", handle); rc.failed()) return rc;
    const std::string which = "\"arguments\":{\"handle\":" + std::to_string(handle);
    const auto end = std::chrono::steady_clock::now() + toCopy;
    std::uint64_t room = mostGuestBytes;
    std::string answer;
    Rc rc;
    while (rc.ok()) {
        rc =
            ask(R"({"execute":"guest-file-read",)" + which + ",\"count\":" + std::to_string(pieceSize) + "}}",
                answer);
        if (rc.failed()) break;
        const std::string some = fromBase64(valueOf(answer, "buf-b64")).value_or("");
        if (static_cast<std::int64_t>(some.size()) != numberOf(answer, "count")) rc = rc::readFailed;
        if (some.size() > room) rc = rc::limitReached;
        if (std::chrono::steady_clock::now() >= end) rc = rc::timedOut;
        if (rc.failed()) break;
        room -= some.size();
        if (!out.write(some.data(), static_cast<std::streamsize>(some.size()))) rc = rc::diskFull;
        if (valueOf(answer, "eof") == "true" || some.empty()) break;
    }
    (void)ask(R"({"execute":"guest-file-close",)" + which + "}}", answer);
    out.close();
    if (rc.ok() && !out) rc = rc::diskFull;
    if (rc.failed()) std::ofstream(localFile, std::ios::trunc).flush();  // a part of it is of no use
    return rc;
}

GuestAgent::Words splitParameters(std::string_view text) {
    GuestAgent::Words words;
    bool inWord = false;
    char quote = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (!quote && (c == ' ' || c == '\t')) {
            inWord = false;
            continue;
        }
        if (!inWord) words.emplace_back();
        inWord = true;
        if (quote ? c == quote : c == '"' || c == '\'')
            quote = quote ? '\0' : c;
        else if (c == '\\' && quote != '\'' && i + 1 < text.size() &&
                 (text[i + 1] == '"' || text[i + 1] == '\\'))
            words.back() += text[++i];
        else
            words.back() += c;
    }
    return words;
}

}  // namespace zar
