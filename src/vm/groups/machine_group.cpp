#include "vm/groups/machine_group.h"

#include <algorithm>
#include <chrono>
#include <filesystem>

#include "base/current.h"
#include "base/text/strings.h"
#include "base/win32_rc.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/snapshots/text_writer.h"
#include "platform/system_info.h"
#include "platform/text/text.h"
#include "platform/text/xml.h"
#include "vm/groups/codes.h"
#include "vm/model/machine_folder.h"
#include "vm/mover/server_groups.h"

namespace zar {
namespace {

constexpr auto longestHold = std::chrono::minutes(5);  // until it says that all is still

std::u16string valueOf(const TextPart& text, std::string_view word, std::u16string_view otherwise) {
    const std::string_view value = text.get(word);
    return value.empty() ? std::u16string(otherwise) : toUtf16(value);
}

}  // namespace

struct MachineGroup::Hold {
    std::unique_ptr<Writer::Hold> program;
};

MachineGroup::MachineGroup(std::string_view text)
    : text_(readText(text, {}).front()),
      name_(toUtf16(text_.get("vapp"))),
      organization_(valueOf(text_, "organization", computerName())),
      datacenter_(valueOf(text_, "datacenter", u"ha-datacenter")) {
    for (const std::string& machine : text_.all("machine")) machines_.push_back(toUtf16(machine));
}

void MachineGroup::callAs(const std::vector<std::u16string>& there) {
    std::vector<std::u16string> machines;
    for (std::u16string& name : machines_) {
        const auto alike = [&](const std::u16string& other) { return StriCmp(other, name) == 0; };
        if (std::ranges::find(there, name) == there.end())
            if (const auto found = std::ranges::find_if(there, alike); found != there.end()) name = *found;
        if (std::ranges::find(machines, name) == machines.end()) machines.push_back(name);
    }
    machines_ = std::move(machines);
    text_ = textWith(name_, machines_);
}

TextPart MachineGroup::textWith(std::u16string_view name, const std::vector<std::u16string>& machines) const {
    TextPart text;
    text.set("vapp", toUtf8(name));
    for (const std::u16string& machine : machines) text.set("machine", toUtf8(machine));
    for (const NamedText& one : text_.values())
        if (one.word != "vapp" && one.word != "machine") text.set(one.word, one.value);
    return text;
}

std::u16string MachineGroup::path() const {
    return organization_ + u"::" + datacenter_ + u"::" + name_;
}

std::u16string MachineGroup::fileSpace() const {
    return std::u16string(vappPrefix) + path();
}

std::u16string MachineGroup::fileSpaceOf(std::u16string_view machine) const {
    return std::u16string(vappMemberPrefix) + path() + u"::" + std::u16string(machine);
}

Rc MachineGroup::EnableMaintenance() {
    if (text_.get("hold").empty()) return {};
    TextWriter writer(text_.text());
    Component all;
    all.text = text_;
    auto program = writer.hold(all, std::chrono::steady_clock::now() + longestHold);
    if (!program) return rc::groupNotStill;
    hold_ = std::make_shared<Hold>(std::move(program));
    return {};
}

Rc MachineGroup::DisableMaintenance() {
    const bool wasStill = !hold_ || hold_->program->isStill();
    hold_.reset();
    return wasStill ? rc::success : rc::groupNotStill;
}

std::string MachineGroup::CreateXML() const {
    XmlElement root{"vapp"};
    root.set("name", name_).set("organization", organization_).set("datacenter", datacenter_);
    root.add("text").content = text_.text();
    return root.text();
}

std::unique_ptr<MachineGroup> MachineGroup::fromXML(std::string_view text) {
    const std::optional<XmlElement> root = readXml(text);
    if (!root || root->name != "vapp" || root->elements.empty()) return nullptr;
    auto group = std::make_unique<MachineGroup>(root->elements.front().content);
    if (group->name_.empty()) return nullptr;
    group->organization_ = root->getWide("organization");
    group->datacenter_ = root->getWide("datacenter");
    return group;
}

std::string MachineGroup::dropCommands() {
    constexpr std::string_view names[] = {"vapp", "machine", "organization", "datacenter"};
    TextPart kept, commands;
    for (const NamedText& one : text_.values())
        (std::ranges::find(names, one.word) != std::end(names) ? kept : commands).set(one.word, one.value);
    text_ = std::move(kept);
    return commands.text();
}

Rc MachineGroup::save(std::u16string_view name, const std::vector<std::u16string>& machines) const {
    const Machine* const home = current<Machine>();
    if (!home) return rc::systemError;
    const std::string folder = home->file("outside");
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    // Where a text has it already, that one is replaced.
    std::string file = folder + "/vapp-" + toUtf8(machineFileName(name));
    for (const std::string& other : namesIn(folder, error)) {
        const std::string path = folder + '/' + other;
        std::string there;
        if (readWholeFile(path, there) != 0) continue;
        if (toUtf16(readText(there, {}).front().get("vapp")) == name) file = path;
    }
    return TransWin32RC(replaceFile(file, textWith(name, machines).text(), 0600), u"MachineGroup::save()");
}

std::vector<std::unique_ptr<MachineGroup>> machineGroups() {
    std::vector<std::unique_ptr<MachineGroup>> groups;
    for (const std::string& text : textsOf("vapp")) {
        auto group = std::make_unique<MachineGroup>(text);
        if (!group->name().empty()) groups.push_back(std::move(group));
    }
    std::ranges::sort(groups, {}, [](const auto& group) { return group->name(); });
    return groups;
}

}  // namespace zar
