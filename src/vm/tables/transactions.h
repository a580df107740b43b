// Many objects of a machine's backup on their way to the server, in as few transactions as it takes. When the
// line is lost, the session is opened again and all that the open transaction held goes once more: it counts
// only when its end was answered.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>

#include "base/rc.h"
#include "vm/mover/backup_context.h"

namespace zar {

// Sends, or assigns, one object, and tells the bytes that this took.
using PutObject = std::function<Rc(std::size_t index, std::uint64_t& bytes)>;

// The first failure ends it. So does a line that is lost again and again before a transaction ends well.
Rc inTransactions(vmBackupData_t& backup, std::size_t count, const PutObject& put);

// Of those whom several sessions share, each takes the next object until there is none.
using TakeObject = std::function<std::optional<std::size_t>()>;
Rc inTransactions(vmBackupData_t& backup, vmAPISendData& api, const TakeObject& take, const PutObject& put);

// Seconds that the flag names, or 75: a server ends a transaction that has waited too long.
void vmDelayForTest(TestFlag flag);

}  // namespace zar
