// What one room alone understands of a record that every room handles: a class of its own,
// found again by its type.
//
//     record.extras.get<RoomsPart>().text = text;     // made at first use
//     if (const auto* part = record.extras.find<RoomsPart>()) …
//
// Extras are copied with their owner. A record without any has one empty pointer.
#pragma once

#include <memory>
#include <utility>

namespace zar {

class Extras {
public:
    Extras() = default;
    Extras(const Extras& other) : first_(other.first_ ? other.first_->copy() : nullptr) {}
    Extras(Extras&&) noexcept = default;
    Extras& operator=(Extras other) noexcept {
        first_ = std::move(other.first_);
        return *this;
    }

    template <class T>
    T& get() {
        if (T* found = find<T>()) return *found;
        auto link = std::make_unique<Link<T>>();
        T& value = link->value;
        link->next = std::move(first_);
        first_ = std::move(link);
        return value;
    }

    template <class T>
    const T* find() const {
        for (const AnyLink* link = first_.get(); link; link = link->next.get())
            if (link->type == &typeMark<T>) return &static_cast<const Link<T>*>(link)->value;
        return nullptr;
    }
    template <class T>
    T* find() {
        return const_cast<T*>(std::as_const(*this).find<T>());
    }

private:
    template <class T>
    static constexpr char typeMark = 0;  // its address tells the types apart

    struct AnyLink {
        explicit AnyLink(const char* mark) : type(mark) {}
        virtual ~AnyLink() = default;
        virtual std::unique_ptr<AnyLink> copy() const = 0;

        const char* const type;
        std::unique_ptr<AnyLink> next;
    };
    template <class T>
    struct Link final : AnyLink {
        Link() : AnyLink(&typeMark<T>) {}
        explicit Link(const T& other) : AnyLink(&typeMark<T>), value(other) {}
        std::unique_ptr<AnyLink> copy() const override {
            auto made = std::make_unique<Link>(value);
            if (this->next) made->next = this->next->copy();
            return made;
        }
        T value{};
    };

    std::unique_ptr<AnyLink> first_;
};

}  // namespace zar
