// The process return code: how badly the work has gone, as 0, 4, 8 or 12.
// Every numbered message that is issued raises it; the program that runs the
// engine reads the highest code at the end.
#pragma once

#include <cstdint>
#include <mutex>

#include "base/messages/message_number.h"
#include "base/threads/thread_data.h"

namespace zar {

// Any thread may call any operation.
class GlobalRC {
public:
    std::int32_t get() const;          // of the current command
    std::int32_t getMacroMax() const;  // highest since clearMacroRC
    std::int32_t getMax() const;       // highest of the process

    // Raises the codes to what the message stands for. True when get() rose.
    bool set(MessageNumber message);

    void overrideMaxRCs(std::int32_t code);
    void clearRC();
    void clearMacroRC();
    void clearAllRC() { overrideMaxRCs(0); }

private:
    mutable std::mutex mutex_;
    std::int32_t rc_ = 0;
    std::int32_t rcMacroMax_ = 0;
    std::int32_t rcMax_ = 0;
};

// The codes that the calling thread's work raises: its own, else those of the running engine. Null without
// any.
GlobalRC* globalRC();

// Codes of their own for the calling thread and those that it creates: how work for one goes says nothing of
// the work for another.
using OwnGlobalRC = OwnThreadValue<GlobalRC, ThreadSlot::codes>;

// Raises them, when there are some.
void raiseGlobalRC(MessageNumber message);

// Raises it to 4, whatever it was that was left out.
constexpr MessageNumber somethingLeftOut = 1413;

}  // namespace zar
