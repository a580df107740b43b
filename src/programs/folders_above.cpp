#include "programs/folders_above.h"

#include <algorithm>

#include "base/files/long_path.h"
#include "platform/files/folder.h"
#include "platform/names/fences.h"
#include "platform/names/others_around.h"
#include "platform/names/path_map.h"
#include "platform/security/changed_security.h"
#include "programs/shown_names.h"
#include "restore/choosing/object_choice.h"

namespace zar {

// Where others may make folders it may be another one that has got the name: its own entry comes and is
// asked.
static bool isSurelyTheSame(const std::u16string& folder) {
    DWORD error = 0;
    const FolderPtr here =
        Folder::open(w32AddLongPathPrefix(folder + (folder.ends_with(u'\\') ? u"" : u"\\")),
                     Folder::Links::trusted, error);
    return here && (!othersMayHaveMade(here->number()) || isTrusted(here->facts().stx_uid));
}

void FoldersAbove::add(const std::string& file) {
    nearest_ = std::min(nearest_, file.rfind('/') + 1);
    if (top_.empty()) top_ = file;
    while (top_ != "/" && !(file.starts_with(top_) && top_.ends_with('/'))) {
        const std::size_t last = top_.rfind('/', top_.size() - 2);
        top_ = last == top_.npos ? "/" : top_.substr(0, last + 1);
    }
}

void FoldersAbove::stay(restoreSpec& request) const {
    // One that holds files may have been named.
    std::u16string folder = windowsPathOf(nearest_ <= top_.size() ? withoutSlash(top_) : top_);
    constexpr std::size_t drive = 3;  // "C:\\"
    for (std::size_t end; folder.size() > drive && (end = folder.rfind(u'\\')) != folder.npos;) {
        folder.resize(std::max(end, drive));
        if (isSurelyTheSame(folder) && !isUnfinished(w32AddLongPathPrefix(folder), folder))
            request.extras.get<KnownPlaces>().taken.insert(folder.substr(2));
    }
}

}  // namespace zar
