// What makes up the state of this machine beside the files of its users, and what it takes to bring it
// back. Texts describe it, ours and those that people write into `outside`:
//
//     object    PACKAGES                    its keyword
//     title     installed packages          how people call it
//     needs     /usr/bin/dpkg-query         no such file: there is none on this machine
//     writer    System Writer               its files are those of this writer, and
//     files     /etc/apt                    files or folders that belong to it alone
//     export    dpkg-query -W >"$TO/all"    writes down what no file says
//     stop      shopctl stop                before anything returns; a failure keeps all as it is
//     returns   all                         its files go back to their places, but none into the others'
//     activate  shopctl load "$SAID/all"    makes what came back count
//     start     shopctl start               after that, also after a failure
//     rebuild   ...                         lays out an empty disk, see snapshots/disk_texts.h
//
// All commands find the system's root in ROOT, empty for the usual one, and reach programs of that
// system by `here`: "here systemctl daemon-reload". FROM is the folder with the files that came back, SAID
// the one with what `export` had written.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/snapshots/texts.h"
#include "platform/types.h"

namespace zar {

class StateObject {
public:
    explicit StateObject(TextPart text) : text_(std::move(text)) {}

    std::u16string keyword() const;
    std::u16string title() const;
    bool isHere() const;
    // "C:\etc\apt": those that exist. Of a writer they are its own, and may hold files of others; `unknown`:
    // 0, or why it could not tell them.
    std::vector<std::u16string> files(DWORD* unknown = nullptr) const;
    std::vector<std::u16string> ownFiles() const;   // none of a writer
    std::vector<std::u16string> goneFiles() const;  // that belong to it and don't exist now
    bool returns() const { return text_.get("returns") == "all"; }

    // All answer 0 or a Win32 code; `said` gets what the command printed.
    DWORD exportTo(std::u16string_view directory, std::string& said) const;
    DWORD run(std::string_view command, std::u16string_view from, std::u16string_view exported,
              std::string& said) const;

    // An empty disk becomes one of those that were saved.
    struct Rebuild {
        std::u16string disk;           // "sda" of the backup; empty: the one with the root
        std::string device;            // "/dev/sdb"
        std::u16string place;          // where it is mounted afterwards
        std::u16string exported, map;  // what was saved; the list of what is mounted, which comes into being
        bool afterRoot = false;        // the disk with the root is laid out before it
        std::string next = {};         // the line that brings the files
    };
    // Only the last one writes to a disk. `said` is a line for each of the machine's disks, then what would
    // be lost. ERROR_BUSY for a disk in use.
    enum class RebuildStep : std::uint8_t { list, check, make };
    DWORD rebuild(const Rebuild& what, RebuildStep step, std::string& said) const;

private:
    TextPart text_;
};

// What is on the disks and where it is mounted, a line for each. Empty for a system without disks of its own,
// and where a program is missing: `lacking` then says so to people.
std::string disksNow(std::string& lacking);

// The firmware's entry for the system that runs, and what it was on another machine. `said` tells what is
// left to do.
enum class FirmwareEntries : bool { save, restore };
DWORD firmwareEntries(std::u16string_view file, FirmwareEntries what, std::string& said);

// Files that a writer names for a component and that are not there, as "C:\srv\shop\stock".
std::vector<std::u16string> goneFilesOfWriter(std::u16string_view writer, std::u16string_view path);

// In the order in which they return: ours, then others.
std::vector<StateObject> machineState();

}  // namespace zar
