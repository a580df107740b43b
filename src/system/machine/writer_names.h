// The writers of shadow copies that belong to the system: their names, the keywords that
// statements and commands use for them, and how people call them. Without regard to case.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/messages/message_number.h"

namespace zar {

enum class WriterGroup : std::uint8_t { system, service };

struct SystemWriter {
    std::u16string_view name;       // "System Writer"
    std::u16string_view keyword;    // "SYSFILES"
    std::u16string_view component;  // what it writes
    std::optional<WriterGroup> group;
    std::uint32_t title;  // number of a message, for those in a group
};

// Null for a writer that is none of these.
const SystemWriter* clmWriterByName(std::u16string_view name);
const SystemWriter* clmWriterByName(std::u16string_view name, WriterGroup group);
const SystemWriter* clmWriterByKeyword(std::u16string_view keyword);
const SystemWriter* clmWriterByKeyword(std::u16string_view keyword, WriterGroup group);
const SystemWriter* clmWriterByTitle(MessageNumber title, WriterGroup group);

}  // namespace zar
