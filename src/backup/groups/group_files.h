// The files of a group at the server, and the keys by which they are compared with those of this machine.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "base/codes.h"
#include "verbs/backup_answers.h"

namespace zar {

class SessionObject;

// "\\PC1\C$|\srv\file": the same for one place, whatever the case of its file space.
std::u16string groupFileKey(std::u16string_view fs, std::u16string_view path, std::u16string_view name);

Rc listGroupFiles(SessionObject& session, std::uint32_t fsID, std::uint64_t group,
                  const std::function<void(const std::u16string& key, const BackupObject& object)>& visit);

}  // namespace zar
