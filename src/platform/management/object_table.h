// A namespace whose objects are all known: in a table, with what connects them. It evaluates the queries that
// management.h names.
#pragma once

#include <unordered_map>

#include "platform/management/management.h"

namespace zar {

class ObjectTable : public ManagementNamespace {
public:
    // Fill it before it is used; then any thread may ask.
    ManagementObject& add(std::u16string_view className, std::u16string_view path);
    // An object of the association's class, which the query for references finds from either end.
    ManagementObject& connect(std::u16string_view one, std::u16string_view association,
                              std::u16string_view other);

    using Method =
        std::function<HRESULT(std::u16string_view path, const ManagementObject& in, ManagementObject& out)>;
    void addMethod(std::u16string_view name, Method method);

    HRESULT get(std::u16string_view path, ManagementRef& object) override;
    HRESULT query(std::u16string_view text, std::vector<ManagementRef>& found) override;
    HRESULT call(std::u16string_view path, std::u16string_view method, const ManagementObject& in,
                 ManagementObject& out) override;

private:
    struct Link {
        std::u16string one, other;
        ManagementObject object;
    };
    class Words;
    HRESULT select(Words& words, std::vector<ManagementRef>& found) const;
    HRESULT follow(Words& words, bool references, std::vector<ManagementRef>& found) const;

    std::vector<std::unique_ptr<ManagementObject>> objects_;
    std::vector<std::unique_ptr<Link>> links_;
    std::unordered_map<std::u16string, ManagementObject*> byPath_;  // without case, as all names here
    std::unordered_map<std::u16string, std::vector<const Link*>> linksOf_;
    std::map<std::u16string, Method, std::less<>> methods_;
};

}  // namespace zar
