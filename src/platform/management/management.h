// The service through which a system is managed: objects with typed properties in namespaces, found by
// queries, changed by their methods.
//
//     std::shared_ptr<ManagementNamespace> host;
//     HRESULT hr = connectManagement(u"root\\virtualization\\v2", host);
//     std::vector<ManagementRef> machines;
//     if (hr >= 0) hr = host->query(u"select * from Msvm_ComputerSystem where ElementName='web'", machines);
//
// Whoever manages something offers a namespace; without one there is none (WBEM_E_INVALID_NAMESPACE).
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>

#include "platform/snapshots/shadow_copies.h"  // HRESULT
#include "platform/types.h"

// clang-format off
inline constexpr HRESULT WBEM_E_FAILED = static_cast<HRESULT>(0x80041001);
inline constexpr HRESULT WBEM_E_NOT_FOUND = static_cast<HRESULT>(0x80041002);
inline constexpr HRESULT WBEM_E_ACCESS_DENIED = static_cast<HRESULT>(0x80041003);
inline constexpr HRESULT WBEM_E_OUT_OF_MEMORY = static_cast<HRESULT>(0x80041006);
inline constexpr HRESULT WBEM_E_INVALID_PARAMETER = static_cast<HRESULT>(0x80041008);
inline constexpr HRESULT WBEM_E_TYPE_MISMATCH = static_cast<HRESULT>(0x80041005);
inline constexpr HRESULT WBEM_E_INVALID_NAMESPACE = static_cast<HRESULT>(0x8004100E);
inline constexpr HRESULT WBEM_E_INVALID_CLASS = static_cast<HRESULT>(0x80041010);
inline constexpr HRESULT WBEM_E_TRANSPORT_FAILURE = static_cast<HRESULT>(0x80041015);
inline constexpr HRESULT WBEM_E_INVALID_QUERY = static_cast<HRESULT>(0x80041017);
inline constexpr HRESULT WBEM_E_INVALID_METHOD = static_cast<HRESULT>(0x8004102E);
inline constexpr HRESULT WBEM_E_INVALID_METHOD_PARAMETERS = static_cast<HRESULT>(0x8004102F);
inline constexpr HRESULT WBEM_E_SHUTTING_DOWN = static_cast<HRESULT>(0x80041033);
inline constexpr HRESULT WBEM_E_INVALID_OBJECT_PATH = static_cast<HRESULT>(0x8004103A);
inline constexpr HRESULT WBEM_E_BUFFER_TOO_SMALL = static_cast<HRESULT>(0x8004103C);
inline constexpr HRESULT WBEM_E_METHOD_NOT_IMPLEMENTED = static_cast<HRESULT>(0x80041055);
inline constexpr HRESULT WBEM_E_METHOD_DISABLED = static_cast<HRESULT>(0x80041056);
inline constexpr HRESULT WBEM_E_LOCAL_CREDENTIALS = static_cast<HRESULT>(0x80041064);
inline constexpr HRESULT E_NOINTERFACE = static_cast<HRESULT>(0x80004002);
inline constexpr HRESULT E_POINTER = static_cast<HRESULT>(0x80004003);
inline constexpr HRESULT DISP_E_BADINDEX = static_cast<HRESULT>(0x8002000B);
inline constexpr HRESULT REGDB_E_CLASSNOTREG = static_cast<HRESULT>(0x80040154);
inline constexpr HRESULT EPT_S_NOT_REGISTERED = static_cast<HRESULT>(0x800706D9);
inline constexpr HRESULT RPC_S_SERVER_UNAVAILABLE = static_cast<HRESULT>(0x800706BA);
// clang-format on

namespace zar {

struct ManagementObject;
using ManagementRef = std::shared_ptr<ManagementObject>;

// Nothing, when a property has no value. Yes or no is a number.
using ManagementValue = std::variant<std::monostate, std::uint64_t, std::u16string,
                                     std::vector<std::uint64_t>, std::vector<std::u16string>, ManagementRef>;

struct ManagementObject {
    std::u16string className;
    std::u16string path;  // finds it again; empty for parameters
    std::map<std::u16string, ManagementValue, std::less<>> properties = {};

    const ManagementValue* find(std::u16string_view property) const;  // null when the class has none such
};

// A namespace, whose objects are all known: in a table, with what connects them.
class ManagementNamespace {
public:
    // Fill it before it is used; then any thread may ask.
    ManagementObject& add(std::u16string_view className, std::u16string_view path);
    // An object of the association's class, which the query for references finds from either end.
    ManagementObject& connect(std::u16string_view one, std::u16string_view association,
                              std::u16string_view other);

    using Method =
        std::function<HRESULT(std::u16string_view path, const ManagementObject& in, ManagementObject& out)>;
    void addMethod(std::u16string_view name, Method method);

    // Each caller gets objects of its own: changing them changes nothing before a method takes them.
    HRESULT get(std::u16string_view path, ManagementRef& object);
    // "select * from CLASS where PROPERTY='TEXT'", also with LIKE and "and"; "associators of {PATH} where
    // AssocClass=A ResultClass=R"; "references of {PATH} where ResultClass=R". Adds what it finds.
    HRESULT query(std::u16string_view text, std::vector<ManagementRef>& found);
    HRESULT call(std::u16string_view path, std::u16string_view method, const ManagementObject& in,
                 ManagementObject& out);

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

// The namespaces of this computer, by names without case.
class ManagementServices {
public:
    using Open = std::function<HRESULT(std::shared_ptr<ManagementNamespace>&)>;
    void offer(std::u16string name, Open open);
    HRESULT connect(std::u16string_view name, std::shared_ptr<ManagementNamespace>& opened) const;

private:
    mutable std::mutex mutex_;
    std::map<std::u16string, Open> offered_;
};

// "\\HOST\root\cimv2" names another computer's; none can be reached from here.
HRESULT connectManagement(std::u16string_view path, std::shared_ptr<ManagementNamespace>& opened);

std::uint64_t physicalMemory();  // bytes, of this computer

}  // namespace zar
