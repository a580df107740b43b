// What the engine does for plug-ins that keep objects at the server: they speak to no server themselves,
// so that what they store is compressed, enciphered and deduplicated as everything else. A plug-in finds
// the table in its first record, and calls on the thread on which it was called. All answer return codes.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zar {

// The bytes of an object on their way to the server. `begin` may come again: then the server wants them
// once more from the start. `read` answers 0 with no bytes at the end.
struct PluginSource {
    std::uint64_t size;              // about
    const std::uint8_t* objectInfo;  // what the plug-in wants to know of it later
    std::uint16_t objectInfoLength;  // at most 240
    void* context;
    std::int16_t (*begin)(void* context);
    std::int16_t (*read)(void* context, std::uint8_t* room, std::size_t size, std::size_t* count);
};
// And on their way back. `end` comes when all are there; without it nothing of the object may remain.
struct PluginTarget {
    void* context;
    std::int16_t (*begin)(void* context);
    std::int16_t (*write)(void* context, const std::uint8_t* bytes, std::size_t size);
    std::int16_t (*end)(void* context);
};

struct PluginObject {
    std::uint64_t id, size;
    const char16_t *fsName, *hl, *ll;
    std::uint8_t date[7];  // with the year in the machine's order
    std::uint8_t isActive;
    const std::uint8_t* objectInfo;
    std::uint16_t objectInfoLength;
};

struct ClientUtil {
    std::uint32_t version;  // 4
    std::int16_t (*store)(const PluginSource* source);
    std::int16_t (*fetch)(std::uint64_t id, const PluginTarget* target);
    // Of what the conversation is about. `state`: 1 active versions, 255 all.
    std::int16_t (*list)(std::uint8_t state, void* context, void (*take)(void* context, const PluginObject*));

    // The Linux path of a volume or file, and the code for a failure of the system (a Win32 code).
    std::int16_t (*pathOf)(const char16_t* name, char* room, std::size_t size);
    std::int16_t (*codeOf)(std::uint32_t error);

    // Since version 2. Where the home keeps what belongs to virtual machines, as a Linux path.
    std::int16_t (*stateFolder)(char* room, std::size_t size);
    void (*log)(const char* text);  // a line for the error log

    // Since version 3. People's commands before and after `work`, empty for none. The second one runs also
    // when the first one has failed, or the program is killed meanwhile.
    std::int16_t (*whileQuiet)(const char16_t* before, const char16_t* after, void* context,
                               std::int16_t (*work)(void* context));

    // Since version 4. What an image was written to: its name may lead to another file already. The engine
    // closes the descriptor.
    void (*wroteTo)(int file);
};

}  // namespace zar
