// Makes or removes a name in a folder, which is as old as before then: else the next backup would find it
// changed, by this one. Answers what `change` does.
#pragma once

#include <functional>
#include <string>

namespace zar {

bool changeQuietly(const std::string& folder, const std::function<bool()>& change);

}  // namespace zar
