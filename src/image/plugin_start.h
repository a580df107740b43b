// What plug-ins of all types are told when work with them begins, and who answers what they ask meanwhile.
//
//     Wiped<piImgInitBlock> in;
//     std::unique_ptr<PiObj> plugin = startPlugin(PluginType::image, in, answer, session, rc);
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"
#include "image/plugin_services.h"
#include "platform/files/descriptor.h"
#include "session/session.h"
#include "snapshot/plugin_records.h"
#include "system/codes.h"
#include "system/machine/installation.h"
#include "system/machine/sys_info.h"
#include "system/plugins/plugins.h"

namespace zar {

// Most of a plug-in's entries read one record and fill another.
template <class In, class Out>
using PluginCall = std::int16_t(const In*, Out*);

// For texts that are cut nowhere: a name that does not fit is refused.
template <class Character, std::size_t size>
void put(Character (&field)[size], std::u16string_view text, Rc& rc) {
    if (!putText(field, text) && rc.ok()) rc = rc::nameTooLong;
}
template <std::size_t size>
void putPassword(char16_t (&field)[size], const Secret& password, Rc& rc) {
    std::u16string text = toUtf16(password.reveal());
    put(field, text, rc);
    wipe(text.data(), text.size() * sizeof(char16_t));
}

// What a plug-in reads as options. Nothing of it is left out for want of room.
class OptionString {
public:
    void add(std::u16string_view name, std::u16string_view value);
    void addQuoted(std::u16string_view name, std::u16string_view value);
    void addArguments();  // those of the process, "-name=value"
    const std::u16string& text() const { return text_; }

    // rc::invalidParameter when it is too long.
    template <std::size_t size>
    Rc putInto(char16_t (&field)[size]) const {
        return putText(field, text_) ? rc::success : rc::invalidParameter;
    }

private:
    std::u16string text_;
};

// What the options in force name.
struct OptionFiles {
    std::u16string options, logDirectory, errorLog;
};
OptionFiles optionFiles(const SessionObject& session);

// The first plug-in of the type, or none: rc::pluginMissing, or its own code.
std::unique_ptr<PiObj> beginWith(PluginType type, const void* in, void* out, Rc& rc);

template <class Start, class Answer>
std::unique_ptr<PiObj> startPlugin(PluginType type, Start& in, Answer& answer, const SessionObject& session,
                                   Rc& rc) {
    const OptionFiles files = optionFiles(session);
    constexpr std::uint16_t interface[] = {1, 7, 1, 4};
    std::ranges::copy(interface, in.version);
    rc = {};
    put(in.programDirectory, psGetProgramDir(), rc);
    put(in.optionsFile, files.options, rc);
    put(in.logDirectory, files.logDirectory, rc);
    put(in.errorLogName, files.errorLog, rc);
    std::vector<const char*> arguments;  // for the plug-in's beginning only
    for (const std::string& argument : psGetSysInfo().arguments) arguments.push_back(argument.c_str());
    arguments.push_back(nullptr);
    in.arguments = arguments.data();
    return rc.ok() ? beginWith(type, &in, &answer, rc) : nullptr;
}

// Who answers a plug-in while it is called. Plug-ins call on the thread that called them, so the thread
// knows whose conversation it is:
//
//     const ServesPlugin serves(*this);
//     rc = entry(&in, &out);         may call store, fetch and list of this object
class PluginServer {
public:
    virtual ~PluginServer() = default;
    using Take = std::function<void(const PluginObject&)>;

    virtual Rc store(const PluginSource& source) = 0;
    virtual Rc fetch(std::uint64_t id, const PluginTarget& target) = 0;
    virtual Rc list(std::uint8_t state, const Take& take) = 0;
    virtual void wroteTo(Descriptor) {}
};

class ServesPlugin {
public:
    explicit ServesPlugin(PluginServer& server);
    ~ServesPlugin();
    ServesPlugin(const ServesPlugin&) = delete;
    ServesPlugin& operator=(const ServesPlugin&) = delete;

private:
    PluginServer* const before_;
};

// What plug-ins get of the engine.
const ClientUtil& clientUtil();

// Plug-ins answer 16 bits, which count as a signed number.
template <class Entry, class... Records>
Rc callPlugin(PluginServer& server, Entry* entry, Records*... records) {
    if (!entry) return rc::functionMissing;
    const ServesPlugin serves(server);
    return Rc(std::int32_t{entry(records...)});
}

}  // namespace zar
