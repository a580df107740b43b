// One conversation with the plug-in for groupware servers. It saves their databases and brings them back by
// itself; the engine names them and tells what it says.
//
//     Rc rc;
//     const auto server = new_TqkObject(session, u"", rc);
//     if (server) rc = server->tqkOpen(message);
//     if (rc.ok()) rc = server->tqkSend({.operation = 1, .database = u"mail\\anna.nsf", .isLast = true},
//     message);
//
// It belongs to one thread at a time.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "image/groupware/groupware_records.h"
#include "image/image_records.h"
#include "image/plugin_start.h"

namespace zar {

// What operations, values and numbers mean is the plug-in's.
struct TqkSending {
    std::uint32_t operation = 0;
    std::u16string database = {};
    std::uint64_t value = 0;
    bool isLast = false;
};
struct TqkReceiving {
    static constexpr std::uint32_t wholeDatabases = 4;

    std::uint32_t operation = wholeDatabases;
    std::u16string database = {}, secondName = {};
    std::uint64_t value = 0;
    std::array<std::uint32_t, 4> values{};
    std::optional<dsDate> pitDate = {};
    bool subdir = false;
    std::array<std::u16string, 4> names = {};  // empty ones are not there
    std::array<std::uint32_t, 3> numbers{};
};
struct TqkQuestion {
    std::uint32_t first = 0, second = 0;
    std::array<std::uint64_t, 3> values{};
    std::u16string database = {};
    std::array<std::uint32_t, 3> numbers{};
};

class TqkObject final {
public:
    TqkObject(SessionObject& session, std::u16string argument);
    ~TqkObject();
    TqkObject(const TqkObject&) = delete;
    TqkObject& operator=(const TqkObject&) = delete;

    // Hears of the plug-in's work; a failure ends it. `bytes`: since the last message.
    std::function<Rc(const piTqkCallbackMsg& message, std::uint64_t bytes)> news;

    // `message` is what the plug-in has said, if anything.
    Rc tqkOpen(std::u16string& message);
    Rc tqkClose();
    Rc tqkSend(const TqkSending& sending, std::u16string& message);
    // `restored`: so many databases.
    Rc tqkRecv(const TqkReceiving& receiving, std::uint32_t& restored, std::u16string& message);

    Rc tqkBeginQuery(const TqkQuestion& question, std::u16string& message);
    Rc tqkGetNextQObj(std::uint32_t value, const std::array<void*, 6>& results);
    Rc tqkEndQuery(std::uint32_t value);

    bool isOpen() const { return open_; }

private:
    friend std::unique_ptr<TqkObject> new_TqkObject(SessionObject&, std::u16string_view, Rc&);
    friend void TqkCallback(piTqkCallbackMsg*, piImgCallbackResp*);

    Rc begin();
    std::uint64_t since(const piTqkCallbackMsg& message);
    template <class Entry, class... Records>
    Rc call(std::size_t slot, Records*... records);
    template <class In, class Out>
    Rc ask(std::size_t slot, const In& in, Out& out) {
        return call<PluginCall<In, Out>>(slot, &in, &out);
    }

    SessionObject& session_;
    const std::u16string argument_;
    std::unique_ptr<PiObj> plugin_;
    std::uint32_t handle_ = 0;
    bool open_ = false;
    std::uint64_t known_ = 0;  // bytes that news have told of
};

// Null with rc::pluginMissing without a plug-in, or its own code. `argument` is for the plug-in.
std::unique_ptr<TqkObject> new_TqkObject(SessionObject& session, std::u16string_view argument, Rc& rc);

// What plug-ins call with their news. The answer goes to the object of the message.
void TqkCallback(piTqkCallbackMsg* message, piImgCallbackResp* answer);

// Which of its own traces the plug-in is to write.
std::u16string_view tqkTraceClasses(std::u16string_view traceFlags);

}  // namespace zar
