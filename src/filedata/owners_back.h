// Whose a restored object becomes, and with which rights.
#pragma once

#include <cstdint>
#include <vector>

namespace zar {

struct DataHandle;

// What a backup keeps behind the object's descriptor: who its accounts are.
std::vector<std::uint8_t> namesForBackup(const DataHandle& object,
                                         const std::vector<std::uint8_t>& descriptor);

// Keeps the descriptor of the backup for the object, as far as it may be believed here.
void takeSecurity(DataHandle& object, std::vector<std::uint8_t> descriptor);

}  // namespace zar
