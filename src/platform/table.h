// Small tables that lead from one thing to another.
#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

namespace zar {

// What stands beside the key; `otherwise` where it has no row.
template <class Key, class Value, std::size_t rows>
constexpr Value valueIn(const std::pair<Key, Value> (&table)[rows], const std::type_identity_t<Key>& key,
                        const std::type_identity_t<Value>& otherwise) {
    for (const auto& [each, value] : table)
        if (each == key) return value;
    return otherwise;
}

}  // namespace zar
