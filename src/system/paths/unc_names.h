// The forms in which this machine's volumes are named. "C:\dir" opens a directory;
// "\\pc1\c$\dir", the administrative share, is what the server calls it, with the
// name of the cluster or of the node that this client acts for in place of pc1.
//
// Below a share a path keeps its spelling: only host and share are lower-cased.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/codes.h"
#include "object/file_spec.h"
#include "platform/network/network.h"
#include "settings/codes.h"
#include "system/codes.h"
#include "system/paths/unc_parts.h"

namespace zar {

// The administrative-share form of a drive path. A share of this machine gets the
// host that a drive would get; any other name comes back as it is. After a failure
// `name` is the path: rc::invalidParameter for a malformed one, rc::pathTooLong for a long one.
enum class AsNode { use, ignore };  // whether ASNODENAME stands in for this computer
Rc psGetUncName(std::u16string_view path, std::u16string& name, AsNode asNode = AsNode::use,
                std::u16string_view host = {});

// "D:\x" for "\\pc1\d$\x". Drive paths and names that are no administrative share
// come back as they are. Fails for a name that is neither, or has no share.
struct LocalName {
    std::u16string path;
    bool hasPath = false;      // more than the drive
    bool sameComputer = true;  // false: the drive is another machine's
};
Rc psGetNonUncName(std::u16string_view name, LocalName& local);

// The same administrative share with this computer as its host; unchanged when it has
// that host already or is no such share.
Rc psGetLocalUncName(std::u16string_view name, std::u16string& local);

// "c:\dir" for "\\anyhost\c$\dir".
Rc psConvertUNCToLocalPathName(std::u16string_view name, std::u16string& local);

// While a machine is being rebuilt its drives go by COMPUTERNAME; the path is not kept.
std::u16string psGetUncNameInWinPE(std::u16string_view path);

// Gives the record's file space its administrative-share form.
Rc psSetUncFileSpaceName(fileSpec_t& spec);

// The file-space name of a drive, "C:" or "C:\data", or of a share; rc::optionInvalid
// for anything else.
Rc psGetFsNameForDrive(std::u16string_view drive, std::u16string& fsName);

// "\\host\share" behind the letter of a network drive.
std::optional<std::u16string> GetUniversalName(std::u16string_view drive, ResourceScope scope);
// Among the connections in use, then among the remembered ones.
std::optional<std::u16string> universalNameOf(std::u16string_view drive);

// True for a share that people made; "c$" is none.
bool IsValidSharePath(std::u16string_view share);

// Whether the record names a whole fixed volume of this computer: rc::notLocalVolume
// and its neighbours say why not.
Rc psIsValidLVPath(const fileSpec_t& spec);

bool psIsRemovableDrive(std::u16string_view root);  // "A:\"

}  // namespace zar
