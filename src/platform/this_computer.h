// Whether a home is still on the computer where it was made. Homes are copied: with a disk, a virtual
// machine, or the template of a company's computers. What no copy brings along tells: /etc/machine-id, the
// network cards, and the name that the system has. The machine directory notes them in "computer-marks", a
// line each:
//
//   0123456789abcdef       the machine-id of a computer that the home was on
//   at 0123456789abcdef    a network card of it, or its name
//   card 0123456789abcdef  a card of the computer where the home is: what a whole copy has anew
//   unused                 nothing has been backed up from this home
//   unsure                 it came here with its backups, and nobody has said yet whose they are
//   unsure PC in /mnt      another computer writes these, too, and the same has not been said
//   asked PC in /mnt       ... or has been, if the other line is gone
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/no_copy.h"

namespace zar {

// What the system calls itself, whatever a machine directory calls the computer.
std::string systemName();
// The same for a computer that has to be told from others: many are "localhost".
std::u16string hostName();
// For one of several that have the same name.
std::u16string hostNameAmongCopies();

class ComputersOfHome : NoCopy {
public:
    // `begins`: the home had no name until now, or a person has taken it out.
    ComputersOfHome(const std::string& machineDirectory, bool begins);

    bool cameHere() const { return cameHere_; }  // since its last start
    bool isOfEarlierVersion() const { return isOfEarlierVersion_; }
    bool isUnused() const { return has("unused"); }
    // Its backups may also be those of the computer that it came from.
    bool isCopy() const { return has("unsure"); }
    // `backups` are "PC in /mnt/disk", say. They may be another computer's.
    bool isUnsure(const std::string& backups) const { return isCopy() || has("unsure " + backups); }
    const std::string& file() const { return file_; }
    // Of its computer, else empty. It stays the same while others come and go, as a dock's does.
    std::string card() const;
    // With the system there: two may have copies of one home, and one card.
    std::string mark() const { return card() + system_; }
    // Also those that it has had.
    std::vector<std::string> knownMarks() const;

    void noteUse();  // backups begin
    void doubt(const std::string& backups);
    bool hasAnswered(const std::string& backups) const {
        return has("asked " + backups) && !isUnsure(backups);
    }
    void forgetAnswer(const std::string& backups);  // it counts for what others have written until then
    void noteCopy();                                // an earlier version tells that it is one
    void save();

private:
    bool has(std::string_view line) const;
    void add(const std::string& line);
    void erase(std::string_view begin);  // lines that begin so
    void noteCards(const std::vector<std::string>& cards);

    const std::string file_;
    std::string system_;  // what is noted of its machine-id
    std::string before_, lines_;
    bool cameHere_ = false, isOfEarlierVersion_ = false;
};

}  // namespace zar
