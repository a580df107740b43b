// Restore lists of objects that belong together at the server, and are named by their group.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "restore/choosing/selection.h"
#include "restore/restore_kind.h"
#include "restore/restore_object.h"
#include "restore/restore_spec.h"
#include "system/codes.h"

namespace zar {

struct piImgQueryResp;  // restore/image_record.h

// A component that a writer has backed up.
struct VssComponent {
    std::u16string name;
    std::array<std::uint64_t, 5> groups{};  // by kind of restore
    bool hasSubgroups = true;
    bool tellsWhenEmpty = false;
};

// Where what was below a path goes: "C:\\srv\\db" to a folder here.
struct RestoredPlace {
    std::u16string from;
    fileSpec_t to;
};

// Among the extras of a request for groups.
struct GroupRestore {
    std::uint64_t leader = 0;  // 0: the newest complete group of the request's name
    std::vector<VssComponent> components;
    std::size_t kind = 0;                 // of restore
    std::vector<RestoredPlace> places;    // of components; none: each file goes back to its own
    std::vector<std::u16string> without;  // "C:\\srv\\db\\pid": stays behind, with all below it
    std::uint32_t componentClass = 0;     // vssCompInfo::sysStateRestoreBits of all of them
    std::u16string alternateStagingRoot;  // metadata documents go there, when it is set
};

// Files of this machine's drives return to them, also when they were backed up under the name of a cluster or
// a former one.
std::u16string placeHere(std::u16string_view fileSpace);
// That a group of the name is for, whatever became of the delimiter in front of it.
std::u16string fileSpaceOfGroup(std::u16string_view group);

// All members of a group, and of those in it. abortReason::noMatch when the request names no complete one.
Rc rpBuildGroupList(restoreObj& restObj, restoreSpec& spec);

// The files of components, abortReason::noMatch without any; their metadata documents; of the directory
// service its database alone.
Rc rpBuildVssFileList(restoreObj& restObj, restoreSpec& spec);
Rc rpBuildVssXmlFileList(restoreObj& restObj, restoreSpec& spec);
Rc rpBuildVssComponentFileList(restoreObj& restObj, restoreSpec& spec);

// All that lies in the request's places, of who can be asked for objects by their names.
using AskForPlace = std::function<Rc(const Selection& place, const Selection::Question& question,
                                     const RestoreKind::Take& take)>;
Rc rpBuildPlaceList(restoreObj& restObj, restoreSpec& spec, const AskForPlace& ask);

// Of the last image among the components. rc::pathTooLong for names that the record has no room for.
Rc GetVSSImageInfo(restoreObj& restObj, const restoreSpec& spec, piImgQueryResp& image);

}  // namespace zar
