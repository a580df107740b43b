// What the host of virtual machines takes and answers: machines, their devices and settings, and what the
// computer offers them. All of it is listed in one table (host_objects_table.h).
//
//     if (const auto* disk = host::as<host::VirtualDisk>(device)) size += disk->capacityInKB;
//
// An object owns none of those that it points to. Types are told by their code, never by dynamic_cast: the
// host stands in a library of its own.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace zar::host {

template <class T>
using Optional = const T*;

enum class HostType : std::uint16_t {
    HostObject,
#define TYPE(name, ...) name,
#include "vm/model/host_objects_table.h"
#undef TYPE
    count
};

struct HostObject {
    static constexpr HostType code = HostType::HostObject;
    HostObject() = default;
    HostObject(const HostObject&) = default;
    HostObject& operator=(const HostObject&) = default;
    virtual ~HostObject() = default;
    virtual HostType typeCode() const { return code; }
};

#define TYPE(name, ...) struct name;
#include "vm/model/host_objects_table.h"
#undef TYPE

#define TYPE(name, base, ...)                               \
    struct name : base {                                    \
        static constexpr HostType code = HostType::name;    \
        HostType typeCode() const override { return code; } \
        __VA_ARGS__                                         \
    };
#define HAS(type, name) type name{};
#include "vm/model/host_objects_table.h"
#undef TYPE
#undef HAS

// Values of properties. The engine passes them on as they are.
namespace deviceOperation {
inline constexpr std::int32_t add = 0, remove = 1, edit = 2;
}
namespace fileOperation {
inline constexpr std::int32_t create = 0, destroy = 1, replace = 2;
}
namespace sharesLevel {
inline constexpr std::int32_t low = 0, normal = 1, high = 2, custom = 3;
}
namespace taskState {
inline constexpr std::int32_t queued = 0, running = 1, success = 2, error = 3;
}
namespace powerState {
inline constexpr std::int32_t unknown = -1, off = 0, on = 1, suspended = 2;
}

bool isA(HostType type, HostType wanted);  // the same, or derived from it
std::string_view nameOf(HostType type);    // "VirtualDisk"

// Null when it is of another type, or null itself.
template <class T>
T* as(HostObject* object) {
    return object && isA(object->typeCode(), T::code) ? static_cast<T*>(object) : nullptr;
}
template <class T>
const T* as(const HostObject* object) {
    return object && isA(object->typeCode(), T::code) ? static_cast<const T*>(object) : nullptr;
}

// All that an object has, with what it points to, a line for each property: so tests compare two of them.
std::string describe(const HostObject& object);

// Owns objects, and the values that their optional properties point to.
class ObjectStore {
public:
    template <class T, class... Arguments>
    T* make(Arguments&&... arguments) {
        auto object = std::make_shared<T>(std::forward<Arguments>(arguments)...);
        T* const made = object.get();
        kept_.push_back(std::move(object));
        return made;
    }
    template <class T>
    Optional<T> keep(T value) {
        return make<T>(std::move(value));
    }
    XsdString* text(std::string value) {
        auto* const object = make<XsdString>();
        object->text = std::move(value);
        return object;
    }

private:
    std::vector<std::shared_ptr<void>> kept_;
};

// What the host answers. All that can be reached from it lives as long as somebody has it.
template <class T>
using Answer = std::shared_ptr<const T>;
template <class T>
Answer<T> answer(std::shared_ptr<ObjectStore> store, const T* object) {
    return Answer<T>(std::move(store), object);
}

}  // namespace zar::host
