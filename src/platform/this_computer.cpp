#include "platform/this_computer.h"

#include <stdio.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <system_error>
#include <utility>
#include <vector>

#include "platform/machine.h"
#include "platform/text/checksum.h"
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

// Of the cards that have an address of their own, whatever they show a network.
std::vector<std::string> addressesOfCards() {
    std::vector<std::string> addresses;
    std::error_code ignored;
    for (std::filesystem::directory_iterator card("/sys/class/net", ignored), end; !ignored && card != end;
         card.increment(ignored)) {
        std::string address, how;
        if (std::filesystem::exists(card->path() / "device", ignored) &&
            readWholeFile(card->path() / "address", address) == 0 &&
            readWholeFile(card->path() / "addr_assign_type", how) == 0 && how == "0\n")
            addresses.push_back(address);
    }
    return addresses;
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
    // Some virtual machines have another one at each start, which tells nothing.
    constexpr std::ptrdiff_t most = 20;
    if (std::ranges::count(lines_, '\n') > most) cards.clear();
    for (std::string& card : cards) card = markOf(card);
    // A name or a card changes now and then; with both it is another computer. Without any card nobody can
    // tell.
    const std::string name = "at " + markOf(toUtf8(hostName())), id = machineId();
    const bool hasKnownCard =
        std::ranges::any_of(cards, [&](const std::string& card) { return has("at " + card); });
    bool isKnown = cards.empty() || lines_.find("at ") == lines_.npos || hasKnownCard || has(name);
    if (!id.empty()) isKnown &= has(markOf(id));
    cameHere_ = !begins && !before_.empty() && !isKnown;
    if (cameHere_ && isUnused()) lines_ = "unused\n";
    if (cameHere_ && !isUnused()) noteCopy();
    noteCards(cards);
    add(name);
    if (!id.empty()) add(markOf(id));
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
