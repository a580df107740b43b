// Whom the numbers in a folder mean: the people of this computer, of another root that lies there (a
// container's, one on a new disk), of the machine whose disks are mounted here, or of the computer whose
// snapshot is read.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "platform/types.h"

namespace zar {

enum class AccountKind : BYTE { user = 1, group = 2 };

class People {
public:
    People() = default;  // of this computer
    // What `text` has made of them, on another computer.
    explicit People(std::string_view text);
    // Of the system with this root, "/mnt/web", or this folder "etc": its files are data of somebody else.
    // Nobody, where they can't be read.
    static People ofSystem(const std::string& root);
    static People ofSystem(int etc);

    bool areHere() const { return !known_; }
    std::string nameOf(AccountKind kind, std::uint32_t number) const;  // empty: nobody has it
    std::optional<std::uint32_t> numberOf(AccountKind kind, const std::string& name) const;
    // Tells computers of one name apart; 0: unknown.
    std::uint32_t computer() const;

    std::string text() const;

    friend bool operator==(const People&, const People&) = default;

private:
    struct Known {
        std::map<std::pair<AccountKind, std::uint32_t>, std::string> names;
        std::uint32_t computer = 0;
    };
    std::shared_ptr<const Known> known_;
};

struct PeopleThere {
    People people;
    std::size_t below = 0;  // so many folders above is the root of their system, where that is another one
    std::uint32_t computer = 0;  // whose disk it is
};
// Another root counts only where nobody but its root could have put its accounts.
PeopleThere peopleOf(std::u16string_view folder);

// From now on this process goes by another computer's name, to bring its files back. It has other people.
void beAnotherComputer(std::u16string_view name);
bool isAnotherComputer();

// As long as it stands, numbers in this folder, "/mnt/web", mean these people.
class OtherPeople : NoCopy {
public:
    OtherPeople(std::string folder, People people);
    ~OtherPeople();

private:
    const std::string folder_;
};

}  // namespace zar
