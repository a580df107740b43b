#include "cluster/properties.h"

#include "base/text/strings.h"

namespace zar {

DWORD forEachProperty(const OpenedResource& resource,
                      const std::function<bool(const std::u16string&, const ListedValue&, bool)>& visit) {
    std::vector<BYTE> list;
    if (const DWORD error = askResource(resource, resourceControl::getPrivateProperties, list)) return error;
    ValueReader reader(list);
    const DWORD count = reader.count().value_or(0);
    for (DWORD i = 0; i < count; ++i) {
        const std::optional<ListedValue> name = reader.next();
        const std::optional<ListedValue> value = name ? reader.next() : std::nullopt;
        if (!value || name->syntax != valueSyntax::name) break;
        if (!visit(name->text(), *value, i + 1 == count)) break;
        while (reader.next()) {
        }  // further values, up to the end mark
    }
    return ERROR_SUCCESS;
}

std::u16string propertyText(const OpenedResource& resource, std::u16string_view name) {
    std::u16string text;
    (void)forEachProperty(resource, [&](const std::u16string& one, const ListedValue& value, bool) {
        if (StriCmp(one, name) != 0) return true;
        text = value.text();
        return false;
    });
    return text;
}

template <class... Value>
PropertyList& PropertyList::append(std::u16string_view name, Value... value) {
    ++count_;
    values_.add(valueSyntax::name, name);
    values_.add(value...);
    values_.end();
    return *this;
}

PropertyList& PropertyList::add(std::u16string_view name, std::u16string_view text) {
    return append(name, valueSyntax::text, text);
}

PropertyList& PropertyList::add(std::u16string_view name, DWORD number) {
    return append(name, valueSyntax::number, &number, sizeof number);
}

PropertyList& PropertyList::add(std::u16string_view name, const std::vector<std::u16string>& texts) {
    std::u16string all;
    for (const std::u16string& text : texts) (all += text) += u'\0';
    return append(name, valueSyntax::texts, std::u16string_view(all));
}

DWORD PropertyList::setTo(const OpenedResource& resource) const {
    ValueWriter list;
    list.addNumber(count_);
    std::vector<BYTE> bytes = list.bytes();
    bytes.insert(bytes.end(), values_.bytes().begin(), values_.bytes().end());
    for (const DWORD code :
         {resourceControl::validatePrivateProperties, resourceControl::setPrivateProperties})
        if (const DWORD error = tellResource(resource, code, bytes.data(), bytes.size())) return error;
    return ERROR_SUCCESS;
}

DWORD tellResource(const OpenedResource& resource, DWORD code, const void* data, std::size_t size) {
    return callCluster(clusterFunctions().ClusterResourceControl, resource.get(), nullptr, code, data,
                       static_cast<DWORD>(size), nullptr, DWORD{0}, nullptr);
}

}  // namespace zar
