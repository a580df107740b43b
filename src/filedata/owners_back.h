// Whose a restored object becomes, and with which rights.
#pragma once

#include <cstdint>
#include <vector>

namespace zar {

struct DataHandle;

// Keeps the descriptor of the backup for the object, as far as it may be believed here.
void takeSecurity(DataHandle& object, std::vector<std::uint8_t> descriptor);

}  // namespace zar
