// Components of writers, and objects of the system state, that come out of a backup set. Their groups are
// announced before their files: the writers are asked before the first file is written, and hear of the end.
//
//     list.addVssObject(restObj, {.fs = fs, .hl = hl, .ll = ll, .leader = id});    for each group
//     list.startVssRequest(fs);                                                    before its first file
//     list.finishObjects(rc);
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <string>
#include <string_view>

#include "base/codes.h"
#include "base/text/ds_date.h"
#include "object/file_spec.h"

namespace zar {

struct restoreObj;

struct SetComponent {
    std::u16string fs, hl, ll;  // of its group
    std::uint64_t leader = 0;
    dsDate date;
};

// Who knows writers joins RestoreKinds::writers. One for each file space of a set.
class SetWriters {
public:
    virtual ~SetWriters() = default;
    // abortReason::noMatch for a name that is no component's.
    virtual Rc add(const SetComponent& component) = 0;
    // The writers make way for the files of `date`, by the documents that this machine has of the backup.
    virtual Rc begin(const dsDate& date) = 0;
    virtual Rc end(Rc data) = 0;
};

class QzcSystemObjectList {
public:
    // Each kind once.
    Rc addSystemObject(std::u16string_view name, std::uint64_t leader);
    Rc addVssObject(restoreObj& restObj, const SetComponent& component);
    Rc startVssRequest(std::u16string_view fs);
    Rc finishObjects(Rc data);

    bool getGroupInfo(std::uint64_t leader) const;  // whether it is known
    const SetComponent* findVssComponent(std::u16string_view fs, std::uint64_t leader) const;

private:
    struct Item {
        std::uint32_t kind = 0;  // of a system object
        std::u16string fs;
        std::list<SetComponent> components;
        std::unique_ptr<SetWriters> writers;
        bool isBegun = false;
    };
    Item* find(std::u16string_view fs);

    std::list<Item> items_;
};

}  // namespace zar
