// The disks of a machine, as its XML lists them.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "vm/host/libvirt/libvirt.h"
#include "vm/host/libvirt/xml_tree.h"

namespace zar {

struct MachineDisk {
    std::string target;  // "vda"
    std::string bus;
    std::string file;        // or device; empty for what lies on a network
    std::string format;      // "qcow2"
    std::string uuid;        // what the disk is known by: its serial number, else its place in the machine
    bool isMapping = false;  // a disk of the computer, handed through
    bool isPassing = false;  // what is written to it goes when the machine ends

    bool isShared = false;  // other machines may write to it at the same time
    bool isEnciphered = false;
    bool isReadOnly = false;  // the machine can't write to it
    bool isAbsent = false;    // the machine starts without it as long as its file is missing
    bool isSlice = false;     // it is a part of the file

    // What a running machine tells of the files below it. Of one that is off libvirt need not know them, or
    // not all.
    std::optional<std::vector<std::string>> below = {};
    std::vector<std::string> formatsBelow = {};  // of each of them; empty where none is told
    bool isToldWhole = false;                    // down to the lowest file, whatever that says itself

    // Only then can the host tell what has changed since a backup.
    bool canTellChanges() const;

    // Of its file, and of what that lies upon, with its state: another one at the same place in the machine
    // has another. Empty when it can't be told.
    std::string identity() const;
    // The files below it, also the lowest. Nothing when one of them can't be read.
    std::optional<std::vector<std::string>> liesUpon() const;

    // It never moves when another disk goes: 1 for "vda", 101 for "sda", 201 for "hda".
    int number() const;
    std::string label() const { return "Hard Disk " + std::to_string(number()); }
    int key() const { return 2000 + number(); }  // of its device
    static std::string targetOf(int key);        // "vda"
};

// Without drives for CDs and floppies. A connection finds the files of volumes.
std::vector<MachineDisk> disksOf(const XmlNode& domain, virConnect* connection);

// The name of what a qcow2 file lies upon, as it stands there; empty for a whole one and for other formats.
// Nothing when that can't be read.
std::optional<std::string> backingNameIn(const std::string& file);
// What such a file says of that one: "raw"; empty when it says nothing.
std::string backingFormatIn(const std::string& file);
// Whether such a file keeps its data in another one, which its head names.
bool keepsDataElsewhere(const std::string& file);
// The path that such a name means; empty for what is no file.
std::string backingPathOf(std::string name, const std::string& above);

// What libvirt enciphers a disk with; it has two places for that.
XmlNode encryptionOf(const XmlNode& disk);
// The file with the variables of a machine's firmware, where its description names one.
std::string variablesIn(const XmlNode& machine);

// How large the guest sees a disk; nothing when that can't be told.
std::optional<std::uint64_t> sizeOf(virDomain* domain, const MachineDisk& disk);

}  // namespace zar
