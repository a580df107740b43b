// Whether a home is still on the computer where it was made. Homes are copied: with a disk, a virtual
// machine, or the template of a company's computers. What no copy brings along tells: /etc/machine-id, the
// network cards, and the name that the system has. The machine directory notes them in "computer-marks", a
// line each:
//
//   0123456789abcdef       the machine-id of a computer that the home was on
//   at 0123456789abcdef    a network card of it, or its name
//   unused                 nothing has been backed up from this home
//   unsure                 it came here with its backups, and nobody has said yet whose they are
#pragma once

#include <string>
#include <string_view>

#include "platform/no_copy.h"

namespace zar {

// What the system calls itself, whatever a machine directory calls the computer.
std::string systemName();
// The same for a computer that has to be told from others: many are "localhost".
std::u16string hostName();

class ComputersOfHome : NoCopy {
public:
    // `begins`: the home had no name until now, or a person has taken it out.
    ComputersOfHome(const std::string& machineDirectory, bool begins);

    bool cameHere() const { return cameHere_; }  // since its last start
    bool isUnused() const { return has("unused"); }
    // Its backups may also be those of the computer that it came from.
    bool isUnsure() const { return has("unsure"); }
    const std::string& file() const { return file_; }
    // The network card here that the home has known longest, else empty: what a whole copy has anew.
    const std::string& card() const { return card_; }

    void noteUse();  // backups begin
    void save();

private:
    bool has(std::string_view line) const;

    const std::string file_;
    std::string before_, lines_, card_;
    bool cameHere_ = false;
};

}  // namespace zar
