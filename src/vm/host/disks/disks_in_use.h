// Who uses a file. Whoever is about to delete or replace one that may belong to a machine asks here, and does
// it only when it is `onlyOurs`.
//
//     const FileUse use = DisksInUse(connection, uuid).of(file);
//     if (use.answer != FileUse::onlyOurs) return failure(rc::machineBusy, file + " stays: " + use.why);
//
// A computer may have several libvirts, the system's and one of each account. So the files are asked, too:
// QEMU locks those that it works with, and each image names the one that it lies upon.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "vm/host/disks/datastores.h"
#include "vm/host/libvirt/xml_tree.h"

namespace zar {

struct FileUse {
    enum Answer : std::uint8_t { onlyOurs, used, unknown } answer = onlyOurs;
    std::string why;  // "the machine 'clone' uses it"
};

class DisksInUse {
public:
    // By all machines but the one with this UUID.
    explicit DisksInUse(virConnect* connection, const std::string& except = "");
    // By those that run here. Nothing when that can't be told.
    static std::optional<DisksInUse> ofRunning(virConnect* connection, const std::string& except);

    FileUse of(const std::string& file) const;
    bool has(const std::string& file) const { return own_.userOf(file); }        // a machine has it
    bool grows(const std::string& file) const { return growing_.userOf(file); }  // a copy on its way

private:
    // Known by what they are: one file may have several names.
    class Files {
    public:
        void add(const std::string& file, const std::string& user);
        const std::string* userOf(const std::string& file) const;

    private:
        std::map<std::string, std::string> names_;
        std::map<std::pair<std::uint64_t, std::uint64_t>, std::string> inodes_;
    };
    enum class Owner : std::uint8_t { here, elsewhere };  // of whom not all can be known

    DisksInUse(virConnect* connection, std::string except, unsigned wanted);
    void addMachines(virConnect* connection, unsigned wanted, Owner owner);
    void add(const XmlNode& machine, virConnect* connection, Owner owner);

    std::string except_;
    Datastores datastores_;
    Files own_, growing_;
    std::set<std::string> folders_;  // with disks of machines
    std::string doubt_;              // why a machine may use any file
};

}  // namespace zar
