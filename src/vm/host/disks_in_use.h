// Which files machines read from: their disks, all that those lie upon, and copies that are on their way. Who
// is about to delete one asks here.
#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "vm/host/xml_tree.h"

namespace zar {

class DisksInUse {
public:
    // Of all machines but the one with this UUID. Nothing when that can't be told: then nobody may delete.
    static std::optional<DisksInUse> of(virConnect* connection, const std::string& except = "");
    static std::optional<DisksInUse> ofRunning(virConnect* connection, const std::string& except);

    bool has(const std::string& file) const { return own_.has(file); }
    bool grows(const std::string& file) const { return growing_.has(file); }  // a copy on its way

private:
    // Known by what they are: one file may have several names.
    struct Files {
        std::set<std::string> names;
        std::set<std::pair<std::uint64_t, std::uint64_t>> inodes;

        void add(const std::string& file);
        bool has(const std::string& file) const;
    };

    static std::optional<DisksInUse> of(virConnect* connection, const std::string& except, unsigned wanted);
    bool add(const XmlNode& machine, virConnect* connection);  // false when it can't be told

    Files own_, growing_;
};

}  // namespace zar
