// Makes an OptionField from a member of clientOptions; only the option table needs it.
#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>

#include "options/table/option_row.h"
#include "platform/text/text.h"
#include "settings/client_options.h"

namespace zar {

template <auto member>
consteval OptionField makeOptionField() {
    using T = std::remove_cvref_t<decltype(std::declval<clientOptions&>().*member)>;
    OptionField field;
    field.copy = [](clientOptions& to, const clientOptions& from) { to.*member = from.*member; };
    if constexpr (std::integral<T> || std::is_enum_v<T>) {
        field.kind = std::same_as<T, bool> ? OptionField::Kind::yesNo
                     : std::integral<T>    ? OptionField::Kind::number
                                           : OptionField::Kind::keyword;
        field.number = [](const clientOptions& options) {
            return static_cast<std::int64_t>(options.*member);
        };
        field.setNumber = [](clientOptions& options, std::int64_t value) {
            options.*member = static_cast<T>(value);
        };
    } else if constexpr (std::same_as<T, std::u16string>) {
        field.kind = OptionField::Kind::text;
        field.text = [](const clientOptions& options) { return options.*member; };
        field.setText = [](clientOptions& options, std::u16string_view value) { options.*member = value; };
    } else if constexpr (std::same_as<T, Secret>) {
        field.kind = OptionField::Kind::secret;
        field.text = [](const clientOptions& options) {
            return std::u16string((options.*member).empty() ? u"" : u"****");
        };
        field.setText = [](clientOptions& options, std::u16string_view value) {
            std::string narrow = toUtf8(value);
            options.*member = Secret(narrow);
            wipe(narrow.data(), narrow.size());
        };
    }
    return field;
}

template <auto member>
inline constexpr OptionField fieldOf = makeOptionField<member>();

// For an option without a member: its value stands in clientOptions::idle.
template <OptionId id, OptionField::Kind kind, std::int64_t usual>
consteval OptionField makeIdleField() {
    OptionField field;
    field.kind = kind;
    field.copy = [](clientOptions& to, const clientOptions& from) {
        to.idle.erase(id);
        if (const auto found = from.idle.find(id); found != from.idle.end()) to.idle.insert(*found);
    };
    if constexpr (kind == OptionField::Kind::text || kind == OptionField::Kind::secret) {
        field.text = [](const clientOptions& options) {
            const auto found = options.idle.find(id);
            return found == options.idle.end() ? std::u16string() : found->second.text;
        };
        field.setText = [](clientOptions& options, std::u16string_view value) {
            // Nobody needs the password.
            options.idle[id].text = kind == OptionField::Kind::secret && !value.empty() ? u"****" : value;
        };
    } else {
        field.number = [](const clientOptions& options) {
            const auto found = options.idle.find(id);
            return found == options.idle.end() ? usual : found->second.number;
        };
        field.setNumber = [](clientOptions& options, std::int64_t value) { options.idle[id].number = value; };
    }
    return field;
}

template <OptionId id, OptionField::Kind kind, std::int64_t usual = 0>
inline constexpr OptionField idleField = makeIdleField<id, kind, usual>();

}  // namespace zar
