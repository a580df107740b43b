// A connection to the management service, with its failures as return codes.
//
//     WMIUtil host;
//     Rc rc = host.ConnectNamespace(u"root\\virtualization\\v2");
//     std::vector<ManagementRef> disks;
//     if (rc.ok()) rc = host.AssociationQuery(settings, u"", u"Msvm_StorageAllocationSettingData", disks);
//
// One thread at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "platform/management/management.h"
#include "system/machine/companion_products.h"

namespace zar {

// What an answer of the service means; what nobody can work with afterwards is told in the logs, too.
class ProcessWMIRetCode {
public:
    Rc ProcessRetCode(std::string_view step, HRESULT hr);

private:
    bool broken_ = false;
};

class WMIUtil : public ProcessWMIRetCode {
public:
    virtual ~WMIUtil() = default;

    // "\\HOST\root\..." means another computer; user and password are both there or both empty. Where no
    // namespace is a normal answer, nobody is told of it: rc::namespaceMissing.
    enum class Missing { isTold, isQuiet };
    Rc ConnectNamespace(std::u16string_view path, Missing missing = Missing::isTold,
                        std::u16string_view user = {}, std::u16string_view password = {});
    const std::u16string& GetServerName() const { return serverName_; }

    Rc GetObject(std::u16string_view path, ManagementRef& object);

    // A pattern of the engine's ("*", "?") as one of queries, ready to stand between their quotes.
    static std::u16string ConvertMatchString(std::u16string_view match);
    static std::u16string quoted(std::u16string_view text);  // a name as it stands there

    // These add to what the list holds; a failed one adds nothing. A class may be empty: any.
    Rc PerformQuery(std::u16string_view query, std::vector<ManagementRef>& found);
    Rc EnumerateObjectsOfClass(std::u16string_view className, std::vector<ManagementRef>& found);
    Rc AssociationQuery(std::u16string_view path, std::u16string_view association, std::u16string_view result,
                        std::vector<ManagementRef>& found);
    Rc ReferenceQuery(std::u16string_view path, std::u16string_view result,
                      std::vector<ManagementRef>& found);

    // What the method itself answers is in `out`, as "ReturnValue".
    Rc ExecuteMethod(std::u16string_view path, std::u16string_view method, const ManagementObject& in,
                     ManagementObject& out);

private:
    Rc follow(std::u16string_view what, std::u16string_view path, std::u16string_view where,
              std::vector<ManagementRef>& found);

    std::shared_ptr<ManagementNamespace> services_;
    std::u16string serverName_;
};

// Properties by their types. rc::valueMissing for one without a value, rc::wrongValueType, rc::valueTooWide.
struct WMIProperty {
    static Rc GetProperty(const ManagementObject& object, std::u16string_view name, std::u16string& value);
    static Rc GetProperty(const ManagementObject& object, std::u16string_view name, std::uint16_t& value);
    static Rc GetProperty(const ManagementObject& object, std::u16string_view name, std::uint32_t& value);
    static Rc GetProperty(const ManagementObject& object, std::u16string_view name, std::uint64_t& value);
    static Rc GetProperty(const ManagementObject& object, std::u16string_view name, ManagementRef& value);
    // Lists are added to.
    static Rc GetProperty(const ManagementObject& object, std::u16string_view name,
                          std::vector<std::u16string>& values);
    static Rc GetProperty(const ManagementObject& object, std::u16string_view name,
                          std::vector<std::uint32_t>& values);

    // Of the type that the property has already; a parameter may be new.
    static Rc PutProperty(ManagementObject& object, std::u16string_view name, ManagementValue value);
};

// What the system layer asks: how many objects a query finds.
class ManagementCounts : public ManagementQueries {
public:
    Rc count(std::u16string_view nameSpace, std::u16string_view query, std::size_t& objects) override;
};

// The one answer to whether a path lies on a volume that a cluster shares.
bool IsPathOnCluster(std::u16string_view path);

// "20261224163000.000000+060", at UTC.
Rc psConvertUTCTimeStringToGMT(std::u16string_view text, dsDate& time);
std::u16string managementTime(const dsDate& utc);

}  // namespace zar
