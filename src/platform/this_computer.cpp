#include "platform/this_computer.h"

#include <linux/ethtool.h>
#include <linux/sockios.h>
#include <net/if.h>
#include <stdio.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <system_error>
#include <utility>
#include <vector>

#include "platform/files/descriptor.h"
#include "platform/machine.h"
#include "platform/text/checksum.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"

namespace zar {
namespace {

std::string markOf(std::string_view text) {
    char mark[17];
    snprintf(mark, sizeof mark, "%016llx", static_cast<unsigned long long>(checksumOf(text)));
    return mark;
}

std::string machineId() {
    std::string id;
    (void)readWholeFile("/etc/machine-id", id);
    return id;
}

// "52:54:00:12:34:56\n". What a card shows a network is often made up, as for wireless ones.
std::string builtInAddress(const std::string& card) {
    constexpr unsigned length = 6;
    const ethtool_perm_addr asked{.cmd = ETHTOOL_GPERMADDR, .size = length};
    std::array<unsigned char, sizeof asked + length> answer{};
    memcpy(answer.data(), &asked, sizeof asked);
    ifreq question{};
    card.copy(question.ifr_name, sizeof question.ifr_name - 1);
    question.ifr_data = reinterpret_cast<char*>(answer.data());
    const Descriptor line(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    const bool isTold = line.open() && ioctl(line.number(), SIOCETHTOOL, &question) == 0;
    const unsigned char* const of = answer.data() + sizeof asked;
    if (!isTold || std::all_of(of, of + length, [](unsigned char byte) { return byte == 0; })) return {};
    char text[3 * length + 1];
    snprintf(text, sizeof text, "%02x:%02x:%02x:%02x:%02x:%02x\n", of[0], of[1], of[2], of[3], of[4], of[5]);
    return text;
}

// Of the cards that are a part of the computer. What is plugged in, as a dock or a telephone, counts only
// where there is no other: it comes and goes, and serves several computers.
std::vector<std::string> addressesOfCards() {
    std::vector<std::string> own, plugged;
    std::error_code ignored;
    for (std::filesystem::directory_iterator card("/sys/class/net", ignored), end; !ignored && card != end;
         card.increment(ignored)) {
        std::error_code none;
        const std::filesystem::path device = std::filesystem::canonical(card->path() / "device", none);
        std::string address, how;
        if (none || readWholeFile(card->path() / "address", address) != 0 ||
            readWholeFile(card->path() / "addr_assign_type", how) != 0)
            continue;
        if (how != "0\n") address = builtInAddress(card->path().filename());
        if (address.empty()) continue;
        (device.string().find("/usb") == std::string::npos ? own : plugged).push_back(address);
    }
    return own.empty() ? plugged : own;
}

// Those of virtual machines are chosen by whoever starts them, and may be the same for all copies.
bool isMadeForOne(const std::string& address) {
    constexpr std::array<std::string_view, 7> ofVirtualMachines = {
        "00:05:69", "00:0c:29", "00:15:5d", "00:16:3e", "00:1c:42", "00:50:56", "08:00:27"};
    constexpr unsigned chosen = 2;
    unsigned first = chosen;
    return sscanf(address.c_str(), "%2x", &first) == 1 && !(first & chosen) &&
           std::ranges::none_of(ofVirtualMachines,
                                [&](std::string_view begin) { return address.starts_with(begin); });
}

}  // namespace

std::string systemName() {
    char name[256] = "";
    gethostname(name, sizeof name - 1);
    return name;
}

std::u16string hostName() {
    std::string name = systemName();
    if (name.empty()) name = "linux";
    // Many machines have this one.
    if (const std::string id = machineId(); name.starts_with("localhost") && !id.empty()) name += "." + id;
    return toUtf16(name);
}

std::u16string hostNameAmongCopies() {
    return toUtf16(systemName() + "." + machineId());
}

ComputersOfHome::ComputersOfHome(const std::string& machineDirectory, bool begins)
    : file_(machineDirectory + "/computer-marks") {
    (void)readWholeFile(file_, before_);
    isOfEarlierVersion_ = !begins && before_.empty();
    lines_ = begins ? "unused\n" : before_;
    std::vector<std::string> cards = addressesOfCards();
    std::string id = machineId();
    // Some virtual machines have others at each start, which tell nothing.
    constexpr std::ptrdiff_t most = 20;
    if (std::ranges::count(lines_, '\n') > most) {
        cards.clear();
        id.clear();
    }
    if (!id.empty()) system_ = markOf(id);
    const bool areMade = !cards.empty() && std::ranges::all_of(cards, isMadeForOne);
    for (std::string& card : cards) card = markOf(card);
    // A name or a card changes now and then; with both it is another computer. Without any card nobody can
    // tell.
    const std::string name = "at " + markOf(toUtf8(hostName()));
    const auto isKnownCard = [&](const std::string& card) { return has("at " + card); };
    bool isKnown = cards.empty() || lines_.find("at ") == lines_.npos ||
                   std::ranges::any_of(cards, isKnownCard) || has(name);
    // A system that was installed anew has another machine-id, and the cards that were there before. Where
    // nothing was backed up it may as well be a template's copy.
    const bool isSameMachine = areMade && !isUnused() && std::ranges::all_of(cards, isKnownCard);
    if (!system_.empty() && !isSameMachine) isKnown &= has(system_);
    cameHere_ = !begins && !before_.empty() && !isKnown;
    if (cameHere_ && isUnused()) lines_ = "unused\n";
    if (cameHere_ && !isUnused()) noteCopy();
    noteCards(cards);
    add(name);
    if (!system_.empty()) add(system_);
}

void ComputersOfHome::noteCards(const std::vector<std::string>& cards) {
    const auto isOfHere = [&](const std::string& card) { return has("card " + card); };
    if (cards.empty() || std::ranges::any_of(cards, isOfHere)) return;
    erase("card ");
    for (const std::string& card : cards) {
        add("card " + card);
        add("at " + card);
    }
}

std::string ComputersOfHome::card() const {
    constexpr std::string_view begin = "card ";
    const std::size_t line = ('\n' + lines_).find('\n' + std::string(begin));
    if (line == lines_.npos) return {};
    const std::size_t mark = line + begin.size();
    return "at " + lines_.substr(mark, lines_.find('\n', mark) - mark);
}

std::vector<std::string> ComputersOfHome::knownMarks() const {
    constexpr std::size_t length = 16;
    std::vector<std::string> cards = {""}, systems = {""}, known;
    for (std::string_view rest = lines_; !rest.empty();) {
        const std::string_view line = takePart(rest, '\n');
        if (line.starts_with("at ")) cards.emplace_back(line);
        if (line.size() == length && line.find(' ') == line.npos) systems.emplace_back(line);
    }
    for (const std::string& card : cards)
        for (const std::string& system : systems) known.push_back(card + system);
    return known;
}

void ComputersOfHome::noteCopy() {
    add("unsure");
}

void ComputersOfHome::doubt(const std::string& backups) {
    if (isUnsure(backups)) return;
    add("unsure " + backups);
    add("asked " + backups);
    save();
}

void ComputersOfHome::forgetAnswer(const std::string& backups) {
    erase("asked " + backups + '\n');
    save();
}

void ComputersOfHome::noteUse() {
    erase("unused\n");
    save();
}

void ComputersOfHome::save() {
    if (lines_ != before_ && replaceFile(file_, lines_) == 0) before_ = lines_;
}

void ComputersOfHome::add(const std::string& line) {
    if (!has(line)) lines_ += line + '\n';
}

void ComputersOfHome::erase(std::string_view begin) {
    std::string kept;
    for (std::string_view rest = lines_; !rest.empty();) {
        const std::string_view line = rest.substr(0, rest.find('\n') + 1);
        if (line.empty()) break;
        if (!line.starts_with(begin)) kept += line;
        rest.remove_prefix(line.size());
    }
    lines_ = std::move(kept);
}

bool ComputersOfHome::has(std::string_view line) const {
    return ('\n' + lines_).find('\n' + std::string(line) + '\n') != std::string::npos;
}

}  // namespace zar
