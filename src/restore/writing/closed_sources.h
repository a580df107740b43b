// Who could get to what comes to another place: whoever could not shall not by way of that, either. The
// backup tells it of folders that are gone, or that somebody else may have made anew since.
//
//     if (auto insiders = restObj.shared.closedSources->insidersOf(restObj, spec)) keepClosed(*insiders);
//
// All consumers of a run share one; any thread may use it. It asks for each folder once, however many names
// of a list lie there.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace zar {

class restoreObj;
struct restoreSpec;

class ClosedSources {
public:
    // Owners of the folders around what is asked for. None: everybody could get there.
    std::optional<std::vector<std::uint32_t>> insidersOf(restoreObj& restObj, const restoreSpec& spec);

private:
    struct Source {
        bool isClosed = false;
        std::vector<std::uint32_t> owners;

        void add(std::uint32_t owner, std::uint32_t mode);
        void add(const Source& around);
    };
    const Source& find(restoreObj& restObj, const restoreSpec& spec, const std::u16string& path,
                       bool mayBeFile);
    static bool addFormer(restoreObj& restObj, const restoreSpec& spec, const std::u16string& path,
                          Source& source);

    std::mutex mutex_;
    std::map<std::pair<std::u16string, std::u16string>, Source> known_;  // by file space and path
};

}  // namespace zar
