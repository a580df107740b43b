// Components whose files stay on this machine, in the snapshot of their backup.
//
//     KeptComponents kept;
//     if (kept.has(requestor)) rc = kept.volumeOf(requestor, u"C:\\srv\\db", request.volume);
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "versions/data_container.h"
#include "vss/requestor.h"

namespace zar {

class VersionFiles;

class KeptComponents {
public:
    KeptComponents();
    ~KeptComponents();

    // The requestor knows the documents of a backup, which say what the snapshot is called. Without them
    // here, or while nobody can tell which versions there are, it may well be there.
    // `group`: its leader; 0 for any component of that backup.
    bool has(VssRequestor& requestor, std::uint64_t group = 0);
    bool isHere(VssRequestor& requestor, std::uint64_t group = 0);  // certainly
    // Where people can look into it now, as versions are shown; empty: nowhere.
    std::u16string shownAt(VssRequestor& requestor);
    // What shows the drive of a file or folder as it was. It can be read while this object lives.
    Rc volumeOf(VssRequestor& requestor, std::u16string_view place, std::u16string& volume);

private:
    const std::vector<CDataContainer>& versions();

    bool areKnown_ = false;
    std::optional<std::vector<CDataContainer>> versions_;
    std::vector<std::unique_ptr<VersionFiles>> open_;
};

}  // namespace zar
