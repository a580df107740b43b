// Virtual machines that are backed up as one. A text in `outside` names them:
//
//     vapp      Shop
//     machine   web
//     machine   db
//     hold      shopctl pause; echo still; cat; shopctl go
//
// `hold` keeps them still together: it says something once they are, and goes on when its input ends.
// `organization` and `datacenter` are parts of the group's name at the server.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "platform/snapshots/texts.h"

namespace zar {

class MachineGroup {
public:
    explicit MachineGroup(std::string_view text);

    const std::u16string& name() const { return name_; }
    const std::u16string& organization() const { return organization_; }
    const std::u16string& datacenter() const { return datacenter_; }
    const std::vector<std::u16string>& machines() const { return machines_; }

    // Each machine is called as those that are there are, whatever its case in the text, and counts once.
    void callAs(const std::vector<std::u16string>& there);

    // "HOME::ha-datacenter::Shop"
    std::u16string path() const;
    std::u16string fileSpace() const;
    std::u16string fileSpaceOf(std::u16string_view machine) const;  // as a member

    // All of the group stand still together, also when this process dies. rc::groupNotStill when they can't.
    Rc EnableMaintenance();
    // rc::groupNotStill when they were not still until now.
    Rc DisableMaintenance();

    // All that is known of it, to be made anew on another computer.
    std::string CreateXML() const;
    static std::unique_ptr<MachineGroup> fromXML(std::string_view text);

    // Its backups run commands: whoever has written the text has chosen them. Answers those that go.
    std::string dropCommands();
    // Under another name and with other machines it gets a text of its own.
    Rc save(std::u16string_view name, const std::vector<std::u16string>& machines) const;

private:
    TextPart textWith(std::u16string_view name, const std::vector<std::u16string>& machines) const;

    TextPart text_;
    std::u16string name_, organization_, datacenter_;
    std::vector<std::u16string> machines_;
    struct Hold;
    std::shared_ptr<Hold> hold_;
};

// Those that texts describe here.
std::vector<std::unique_ptr<MachineGroup>> machineGroups();

}  // namespace zar
