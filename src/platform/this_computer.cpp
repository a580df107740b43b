#include "platform/this_computer.h"

#include <stdio.h>
#include <unistd.h>

#include <filesystem>
#include <span>
#include <system_error>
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

ComputersOfHome::ComputersOfHome(const std::string& machineDirectory, bool begins)
    : file_(machineDirectory + "/computer-marks") {
    (void)readWholeFile(file_, before_);
    lines_ = begins ? "unused\n" : before_;
    // A name or a card changes now and then; with both it is another computer. Without any card nobody can
    // tell.
    std::vector<std::string> marks = addressesOfCards();
    const std::size_t cards = marks.size();
    const bool hasCards = cards != 0;
    marks.push_back(toUtf8(hostName()));
    bool isKnown = !hasCards || lines_.find("at ") == lines_.npos;
    for (std::string& mark : marks) isKnown |= has(mark = "at " + markOf(mark));
    if (const std::string id = machineId(); !id.empty()) {
        marks.push_back(markOf(id));
        isKnown &= has(marks.back());
    }
    cameHere_ = !begins && !before_.empty() && !isKnown;
    if (cameHere_ && isUnused()) lines_ = "unused\n";
    if (cameHere_ && !isUnused() && !isUnsure()) lines_ += "unsure\n";
    for (const std::string& mark : marks)
        if (!has(mark)) lines_ += mark + '\n';
    for (const std::string& card : std::span(marks).first(cards))
        if (card_.empty() || lines_.find(card) < lines_.find(card_)) card_ = card;
}

void ComputersOfHome::noteUse() {
    const std::size_t line = lines_.find("unused\n");
    if (line == lines_.npos) return;
    lines_.erase(line, sizeof "unused");
    save();
}

void ComputersOfHome::save() {
    if (lines_ != before_ && replaceFile(file_, lines_) == 0) before_ = lines_;
}

bool ComputersOfHome::has(std::string_view line) const {
    return ('\n' + lines_).find('\n' + std::string(line) + '\n') != std::string::npos;
}

}  // namespace zar
