#include "vm/model/host_objects.h"

#include <cstddef>

namespace zar::host {
namespace {

constexpr HostType bases[] = {
    HostType::HostObject,
#define TYPE(name, base, ...) HostType::base,
#include "vm/model/host_objects_table.h"
#undef TYPE
};

constexpr std::string_view names[] = {
    "HostObject",
#define TYPE(name, ...) #name,
#include "vm/model/host_objects_table.h"
#undef TYPE
};

// Writes one property after the other. References are followed, but not those to the inventory.
class Writer {
public:
    explicit Writer(std::string& out) : out_(out) {}

    void object(const HostObject& object);

    template <class T>
    void property(std::string_view name, const T& value) {
        if constexpr (std::is_pointer_v<T>) {
            if (value) property(name, *value);
        } else if constexpr (std::is_base_of_v<HostObject, T>) {
            begin(name);
            (out_ += nameOf(value.typeCode())) += '\n';
            ++depth_;
            object(value);
            --depth_;
        } else if constexpr (std::is_same_v<T, std::string>) {
            begin(name);
            ((out_ += '"') += value) += "\"\n";
        } else if constexpr (std::is_arithmetic_v<T>) {
            begin(name);
            (out_ += std::is_same_v<T, bool> ? (value ? "true" : "false") : std::to_string(value)) += '\n';
        } else {
            for (const auto& item : value) property(name, item);
        }
    }

private:
    void begin(std::string_view name) {
        out_.append(std::size_t{2} * depth_, ' ');
        (out_ += name) += ' ';
    }

    std::string& out_;
    unsigned depth_ = 0;
};

#define TYPE(name, base, ...)                              \
    void describe##name(Writer& out, const name& object) { \
        describe##base(out, object);                       \
        __VA_ARGS__                                        \
    }
#define HAS(type, name) out.property(#name, object.name);
void describeHostObject(Writer&, const HostObject&) {}
#include "vm/model/host_objects_table.h"
#undef TYPE
#undef HAS

void Writer::object(const HostObject& object) {
    switch (object.typeCode()) {
#define TYPE(name, ...)  \
    case HostType::name: \
        return describe##name(*this, static_cast<const name&>(object));
#include "vm/model/host_objects_table.h"
#undef TYPE
        default:
            return;
    }
}

}  // namespace

bool isA(HostType type, HostType wanted) {
    for (; type != wanted; type = bases[static_cast<std::size_t>(type)])
        if (type == HostType::HostObject) return false;
    return true;
}

std::string_view nameOf(HostType type) {
    return type < HostType::count ? names[static_cast<std::size_t>(type)] : "?";
}

std::string describe(const HostObject& object) {
    std::string text;
    Writer(text).object(object);
    return text;
}

}  // namespace zar::host
