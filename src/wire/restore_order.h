// Where an object's data lies at the server: restores ask for objects in this order.
#pragma once

#include <array>
#include <cstdint>

namespace zar::verb {

using RestoreOrder = std::array<std::uint32_t, 5>;  // one number, in old answers

template <class Visitor>
void restoreOrderField(Visitor&& field, RestoreOrder& order) {
    field("restoreOrder", order);
}
template <class Visitor>
void restoreOrderField(Visitor&& field, std::uint64_t& order) {
    field("restoreOrderHi", "restoreOrderLo", order);
}

}  // namespace zar::verb
