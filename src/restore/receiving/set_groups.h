// What a backup set of another server holds beside files: its file spaces, and groups with members that may
// come from several of them.
#pragma once

#include <cstdint>
#include <list>
#include <string>
#include <string_view>

#include "base/codes.h"
#include "restore/receiving/system_objects.h"
#include "restore/restore_spec.h"
#include "wire/object_set_verbs.h"

namespace zar {

struct BackupObject;

class SetGroups {
public:
    // False for an entry that is no object to restore. `told`: why something of it can't come.
    Rc take(restoreObj& restObj, const restoreSpec& spec, const verb::ObjectInsNorm& entry,
            const BackupObject& object, bool& isFile, Rc& told);

    // The file space that an object of a group comes from; empty for the request's. Its path loses the name.
    struct Origin {
        std::u16string fileSpace, here;
    };
    const Origin* originOf(const verb::ObjectInsNorm& entry, BackupObject& object);

    Rc finish(Rc data) { return systemObjects_.finishObjects(data); }

private:
    struct Member {
        std::u16string name;
        std::uint64_t id = 0;
    };
    struct Group {
        std::u16string fsName;
        std::uint64_t leader = 0;
        std::list<Member> members;
    };
    const Origin& originNamed(std::u16string_view fileSpace);

    std::list<Group> groups_;
    std::list<Origin> origins_;
    QzcSystemObjectList systemObjects_;
};

}  // namespace zar
