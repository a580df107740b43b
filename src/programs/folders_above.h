// What is kept of files has the folders above them, too. Who asks for all of it has named none of those:
// where they are here, they stay as they are by now, and the others come.
#pragma once

#include <cstddef>
#include <string>

namespace zar {

struct restoreSpec;

class FoldersAbove {
public:
    void add(const std::string& file);  // that comes back, as people type it
    // The folder that all of them lie in, or the only one.
    std::string top() const { return top_.empty() ? "/" : top_; }
    void stay(restoreSpec& request) const;

private:
    std::string top_;
    std::size_t nearest_ = std::string::npos;  // so long is the shortest path to one
};

}  // namespace zar
