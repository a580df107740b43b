// The private properties of a resource, by name without case.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "cluster/functions.h"
#include "platform/cluster/value_list.h"

namespace zar {

// Until `visit` answers false. `last`: none follows.
DWORD forEachProperty(
    const OpenedResource& resource,
    const std::function<bool(const std::u16string& name, const ListedValue& value, bool last)>& visit);

std::u16string propertyText(const OpenedResource& resource, std::u16string_view name);  // empty: none

// To be set: texts and numbers.
class PropertyList {
public:
    PropertyList& add(std::u16string_view name, std::u16string_view text);
    PropertyList& add(std::u16string_view name, DWORD number);
    PropertyList& add(std::u16string_view name, const std::vector<std::u16string>& texts);

    // Asks whether the resource takes them, then sets them.
    DWORD setTo(const OpenedResource& resource) const;

private:
    template <class... Value>
    PropertyList& append(std::u16string_view name, Value... value);

    DWORD count_ = 0;
    ValueWriter values_;
};

// A control code that only takes something.
DWORD tellResource(const OpenedResource& resource, DWORD code, const void* data, std::size_t size);

}  // namespace zar
