// Where disks are mounted for this thread in such a way that nobody tells its table when others unmount them.
#pragma once

#include <string>
#include <vector>

namespace zar {

std::vector<std::string> privateMountsOfDisks();

}  // namespace zar
