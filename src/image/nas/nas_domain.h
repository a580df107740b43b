// The file systems that a domain of a file server names, one after the other: operands such as "{/vol/vol0}",
// or what the plug-in has answered for an option.
//
//     nasDomainIterator domain({.operands = line.operands});
//     for (Rc rc = domain.StartNasDomainIterator(); rc.ok(); rc = domain.GetNextnasDomain())
//         use(domain.fsName());
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "image/nas/nas_records.h"

namespace zar {

enum class NasName : bool { fileSpace, qualified };

struct NasDomain {
    enum class Operation : std::uint32_t { eachOperand = 0, oneFileSpace = 7, oneFileSpaceToo = 12 };

    std::vector<std::u16string> operands = {};
    Operation operation = Operation::eachOperand;
    std::u16string nasNode = {}, fsName = {};
    std::vector<nasQueryResp> list = {};
    NasName name = NasName::fileSpace;  // that the list is read by
};

class nasDomainIterator {
public:
    explicit nasDomainIterator(NasDomain domain) : domain_(std::move(domain)) {}

    // rc::nameInvalid for an operand without braces, -1 when nothing is named.
    Rc StartNasDomainIterator();
    Rc GetNextnasDomain();  // rc::finished at the end; rc::nameInvalid and the name itself without braces
    const std::u16string& fsName() const { return fsName_; }

private:
    Rc takeOperand(const std::u16string& operand);
    bool takeFromList();

    const NasDomain domain_;
    std::size_t index_ = 0, left_ = 0;
    std::u16string fsName_;
};

// Of an option's value, "/vol/vol0" or "NODE/vol/vol0"; nothing for another node's.
std::optional<std::u16string> getNasFSName(std::u16string_view value, std::u16string_view nasNode);

bool SearchFSInList(const std::vector<nasQueryResp>& list, std::u16string_view name, bool ignoreCase,
                    NasName by);

}  // namespace zar
